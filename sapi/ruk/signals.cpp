/* Signals. The master's handler only passes a letter on to the event loop, where the work is done in ordinary code. A worker ends at once, but
   finishes its request first when the signal is SIGQUIT.

   The masks keep signals waiting until the process that they are meant for has its handlers in place. */
#include <errno.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <initializer_list>

#include "Vorn/api/signals.h"
#include "main/request_variables.h"
#include "sapi/ruk/ruk.h"

const char* const ruk_signal_names[32] = { nullptr, "SIGHUP", "SIGINT", "SIGQUIT", "SIGILL", "SIGTRAP", "SIGABRT", "SIGBUS", "SIGFPE", "SIGKILL",
    "SIGUSR1", "SIGSEGV", "SIGUSR2", "SIGPIPE", "SIGALRM", "SIGTERM", nullptr, "SIGCHLD", "SIGCONT", "SIGSTOP", "SIGTSTP", "SIGTTIN", "SIGTTOU",
    "SIGURG", "SIGXCPU", "SIGXFSZ", "SIGVTALRM", "SIGPROF", "SIGWINCH", "SIGIO", "SIGPWR", "SIGSYS" };

namespace {

int ends[2] = { -1, -1 }; // the event loop reads the first, the handler writes the second
sigset_t start_mask, child_mask;

constexpr struct {
    int signal;
    char letter;
} handled[] = { { SIGTERM, 'T' }, { SIGINT, 'I' }, { SIGUSR1, '1' }, { SIGUSR2, '2' }, { SIGHUP, 'H' }, { SIGCHLD, 'C' }, { SIGQUIT, 'Q' } };

void ruk_signal_handler(int signal)
{
    if (!ruk_is_master()) return; // a worker that has no handlers of its own yet
    int error = errno;
    char letter = 0;
    for (const auto& row : handled)
        if (row.signal == signal) letter = row.letter;
    if (write(ends[1], &letter, 1) < 0) { } // when the socket is full, the loop has enough to do already
    errno = error;
}

void sig_soft_quit(int)
{
    int error = errno;
    // A new socket takes the number of the listening one: accept() returns, and nothing else can get that number.
    close(ruk_globals.listening_socket);
    if (socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0) < 0) ruk_error_log(RUK_WARNING | RUK_SYSTEM_ERROR, "failed to create a new socket");
    ruk_qel_soft_quit();
    errno = error;
}

void end_at_once(int signal)
{
    qel_remove_uploads();
    ::signal(signal, SIG_DFL);
    raise(signal);
}

void bury_children(ruk_event*, short, void*) { ruk_children_bury(); }

void reopen_logs()
{
    ruk_stdio_restore_original_stderr(false);
    if (!ruk_stdio_open_error_log(true))
        ruk_error_log(RUK_NOTICE, "error log file re-opened");
    else
        ruk_error_log(RUK_ERROR, "unable to re-opened error log file");
    int opened = ruk_log_open(true);
    if (!opened)
        ruk_error_log(RUK_NOTICE, "access log file re-opened");
    else if (opened < 0)
        ruk_error_log(RUK_ERROR, "unable to re-opened access log file");
    ruk_stdio_redirect_stderr_to_error_log();
}

void change(const char* signal, const char* notice, int state)
{
    ruk_error_log(RUK_DEBUG, "received %s", signal);
    ruk_error_log(RUK_NOTICE, "%s", notice);
    ruk_pctl(state, RUK_PCTL_SET);
}

void act(char letter)
{
    static ruk_event burial;
    switch (letter) {
    case 'C':
        ruk_error_log(RUK_DEBUG, "received SIGCHLD");
        // Later in this turn of the loop: what the children have written is read first.
        ruk_event_fill(&burial, -1, RUK_EVENT_TIMEOUT, bury_children, nullptr);
        ruk_event_arm(&burial, 0);
        break;
    case 'I': change("SIGINT", "Terminating ...", RUK_PCTL_TERMINATING); break;
    case 'T': change("SIGTERM", "Terminating ...", RUK_PCTL_TERMINATING); break;
    case 'Q': change("SIGQUIT", "Finishing ...", RUK_PCTL_FINISHING); break;
    case '2': change("SIGUSR2", "Reloading in progress ...", RUK_PCTL_RELOADING); break;
    case 'H': change("SIGHUP", "Reloading in progress ...", RUK_PCTL_RELOADING); break;
    case '1':
        ruk_error_log(RUK_DEBUG, "received SIGUSR1");
        reopen_logs();
        break;
    }
}

} // namespace

int ruk_signals_init_mask()
{
    if (ruk_check(!sigemptyset(&start_mask) && !sigemptyset(&child_mask), "failed to prepare signal block mask: sigemptyset()")) return -1;
    for (int signal : { SIGUSR1, SIGUSR2, SIGCHLD }) {
        if (!sigaddset(&start_mask, signal)) continue;
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "failed to prepare signal block mask: sigaddset(%s)", ruk_signal_names[signal]);
        return -1;
    }
    for (int signal : { SIGUSR1, SIGUSR2, SIGCHLD, SIGTERM, SIGQUIT })
        if (ruk_check(!sigaddset(&child_mask, signal), "failed to prepare child signal block mask: sigaddset()")) return -1;
    return 0;
}

int ruk_signals_block() { return ruk_check(!sigprocmask(SIG_BLOCK, &start_mask, nullptr), "failed to block signals"); }
int ruk_signals_child_block() { return ruk_check(!sigprocmask(SIG_BLOCK, &child_mask, nullptr), "failed to block child signals"); }

int ruk_signals_hand_over()
{
    sigset_t all;
    sigfillset(&all);
    if (ruk_check(!sigprocmask(SIG_BLOCK, &all, nullptr), "failed to block signals")) return -1;
    for (char letter; read(ends[0], &letter, 1) == 1;)
        for (const auto& row : handled)
            if (row.letter == letter) raise(row.signal);
    return 0;
}

int ruk_signals_unblock()
{
    sigset_t all;
    sigfillset(&all);
    return ruk_check(!sigprocmask(SIG_UNBLOCK, &all, nullptr), "failed to unblock signals");
}

int ruk_signals_init_main()
{
    if (ruk_check(!socketpair(AF_UNIX, SOCK_STREAM, 0, ends), "failed to init signals: socketpair()")) return -1;
    for (int end : ends)
        if (ruk_check(!fcntl(end, F_SETFL, fcntl(end, F_GETFL) | O_NONBLOCK), "failed to init signals: fd_set_blocked()")) return -1;
    for (int end : ends)
        if (ruk_check(!fcntl(end, F_SETFD, FD_CLOEXEC), "failed to init signals: fcntl(F_SETFD, FD_CLOEXEC)")) return -1;
    struct sigaction action = {};
    action.sa_handler = ruk_signal_handler;
    sigfillset(&action.sa_mask);
    for (const auto& row : handled)
        if (ruk_check(!sigaction(row.signal, &action, nullptr), "failed to init signals: sigaction()")) return -1;
    ruk_error_log(RUK_DEBUG, "Unblocking all signals");
    return ruk_signals_unblock();
}

int ruk_signals_init_child()
{
    for (int& end : ends) {
        close(end);
        end = -1;
    }
    for (const auto& row : handled) {
        struct sigaction action = {};
        action.sa_handler = row.signal == SIGQUIT ? sig_soft_quit : row.signal == SIGTERM ? end_at_once : SIG_DFL;
        action.sa_flags = row.signal == SIGQUIT ? SA_RESTART : 0;
        if (ruk_check(!sigaction(row.signal, &action, nullptr), "failed to init child signals: sigaction()")) return -1;
    }
    vorn_signal_save_global_handlers();
    return ruk_signals_unblock();
}

int ruk_signals_get_fd() { return ends[0]; }

void ruk_got_signal(ruk_event* event, short, void*)
{
    while (ruk_is_master()) {
        char letter;
        ssize_t length = read(event->descriptor, &letter, 1);
        if (length < 0 && errno == EINTR) continue;
        if (length < 0 && errno != EAGAIN && errno != EWOULDBLOCK) ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "unable to read from the signal pipe");
        if (length <= 0) return;
        act(letter);
    }
}
