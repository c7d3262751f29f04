/* Child processes; see the header. */
#include "main/processes.h"

#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "Vorn/api/engine.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/executor_globals.h"
#include "main/network.h"

namespace {

/// A child that native code has started, and will ask for. What scripts call can outlive requests.
struct own_child {
    pid_t number;
    FILE* pipe; // of a command, or null
    bool has_ended; // somebody else has got its status
    int status;
};
std::vector<own_child>& own_children()
{
    static auto& children = *new std::vector<own_child>;
    return children;
}
std::vector<pid_t>& abandoned()
{
    static auto& children = *new std::vector<pid_t>;
    return children;
}

own_child* find(pid_t number)
{
    const auto found = std::ranges::find(own_children(), number, &own_child::number);
    return found == own_children().end() ? nullptr : &*found;
}

void forget(pid_t number)
{
    std::erase_if(own_children(), [=](const own_child& child) { return child.number == number; });
}

/// Starts a shell that has `end` as its standard input or output. An error number.
int start_shell(const char* command, int end, int standard_stream, pid_t* child)
{
    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
    sigset_t defaults;
    sigemptyset(&defaults);
    for (int signal : processes::signals_of_writes) sigaddset(&defaults, signal);
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, end, standard_stream);
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setsigdefault(&attributes, &defaults);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF);
    const char* arguments[] = { "sh", "-c", command, nullptr };
    const int error = posix_spawn(child, "/bin/sh", &actions, &attributes, const_cast<char**>(arguments), environ);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    return error;
}

/// False when a signal's handler has thrown. Waiting for a child itself cannot be interrupted: the system starts it again.
bool wait_for_end(pid_t child)
{
    if (!vorn_signals_end_waits) return true;
    const int descriptor = int(syscall(SYS_pidfd_open, child, 0));
    if (descriptor < 0) return true;
    at_scope_end close_it([=] { close(descriptor); });
    on_bailout abandon_it([=] { processes::wait_for(child, false); });
    return network::time_limit(nullptr).wait(descriptor, POLLIN) >= 0 || errno != EINTR;
}

} // namespace

bool processes::may_wait_on()
{
    const vorn_object* before = executor_globals.exception;
    while (executor_globals.vm_interrupt) vorn_heed_interrupt();
    return executor_globals.exception == before;
}

bool processes::may_call_again()
{
    const bool ends = ends_calls; // handlers can wait, too
    return may_wait_on() && !ends;
}

FILE* qel_popen(const char* command, const char* mode)
{
    const bool reads = *mode == 'r';
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return nullptr;
    const int own = ends[!reads], others = ends[reads];
    pid_t child;
    const int error = start_shell(command, others, reads ? STDOUT_FILENO : STDIN_FILENO, &child);
    close(others);
    FILE* file = error ? nullptr : fdopen(own, reads ? "r" : "w");
    if (!file) {
        close(own);
        errno = error;
        return nullptr;
    }
    processes::have_started(child, file);
    return file;
}

int qel_pclose(FILE* pipe, bool waits)
{
    const auto found = std::ranges::find(own_children(), pipe, &own_child::pipe);
    if (found == own_children().end()) return pclose(pipe); // somebody else's
    const pid_t child = found->number;
    found->pipe = nullptr;
    fclose(pipe); // the command's own end tells whether it has got what it needs
    return processes::wait_for(child, waits);
}

void processes::have_started(pid_t child, FILE* pipe)
{
    forget(child);
    std::erase(abandoned(), child);
    own_children().push_back({ child, pipe, false, 0 });
}

void processes::has_ended(pid_t number, int status)
{
    own_child* child = find(number);
    if (!child) return;
    child->has_ended = true;
    child->status = status;
}

pid_t processes::ask_for(pid_t number, int* status, int options)
{
    const own_child* child = find(number);
    const pid_t result = child && child->has_ended ? number : waitpid(number, status, options);
    if (child && child->has_ended) *status = child->status;
    if (result == number && !WIFSTOPPED(*status)) forget(number);
    return result;
}

int processes::wait_for(pid_t number, bool until_it_ends)
{
    int status;
    pid_t result = ask_for(number, &status, WNOHANG); // fails in a copy of this process, whose child it is not
    if (result == 0 && until_it_ends && wait_for_end(number)) do {
            result = ask_for(number, &status, 0);
        } while (result == -1 && errno == EINTR && may_wait_on());
    if (result > 0) return status;
    if (result == 0 || errno == EINTR) abandoned().push_back(number);
    forget(number);
    return -1;
}

void processes::forget_ended()
{
    std::erase_if(abandoned(), [](pid_t child) { return waitpid(child, nullptr, WNOHANG) != 0; });
}
