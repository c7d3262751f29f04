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

/// A child that native code waits for, or will when its pipe is closed. What scripts call can outlive requests.
struct awaited_child {
    pid_t number;
    FILE* pipe; // of a command, or null
    bool has_ended;
    int status;
};
std::vector<awaited_child>& awaited()
{
    static auto& children = *new std::vector<awaited_child>;
    return children;
}
std::vector<pid_t>& abandoned()
{
    static auto& children = *new std::vector<pid_t>;
    return children;
}

/// Takes the status of those that have ended. A signal's handler may ask the system for any child, and would get it in our place.
void collect_ended()
{
    for (awaited_child& child : awaited()) child.has_ended = child.has_ended || waitpid(child.number, &child.status, WNOHANG) > 0;
}

/// Starts a shell that has `end` as its standard input or output. An error number.
int start_shell(const char* command, int end, int standard_stream, pid_t* child)
{
    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
    sigset_t defaults;
    sigemptyset(&defaults);
    sigaddset(&defaults, SIGPIPE);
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
    bool is_interrupted = false;
    const bool finished = guarded([&] { is_interrupted = network::time_limit(nullptr).wait(descriptor, POLLIN) < 0 && errno == EINTR; });
    close(descriptor);
    if (!finished) {
        processes::wait_for(child, false);
        vorn_bailout();
    }
    return !is_interrupted;
}

} // namespace

bool processes::may_wait_on()
{
    if (executor_globals.vm_interrupt) collect_ended();
    const vorn_object* before = executor_globals.exception;
    while (executor_globals.vm_interrupt) vorn_heed_interrupt();
    return executor_globals.exception == before;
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
    processes::have_started(child);
    awaited().push_back({ child, file, false, 0 });
    return file;
}

int qel_pclose(FILE* pipe, bool waits)
{
    const auto found = std::find_if(awaited().begin(), awaited().end(), [=](const awaited_child& child) { return child.pipe == pipe; });
    if (found == awaited().end()) return pclose(pipe); // somebody else's
    const pid_t child = found->number;
    found->pipe = nullptr;
    fclose(pipe); // the command's own end tells whether it has got what it needs
    return processes::wait_for(child, waits);
}

void processes::have_started(pid_t child) { std::erase(abandoned(), child); }

int processes::wait_for(pid_t number, bool until_it_ends)
{
    const auto find
        = [=] { return std::find_if(awaited().begin(), awaited().end(), [=](const awaited_child& child) { return child.number == number; }); };
    if (find() == awaited().end()) awaited().push_back({ number, nullptr, false, 0 });
    const bool waits = until_it_ends && !find()->has_ended && wait_for_end(number);
    pid_t result = 0;
    int status = -1;
    while (!find()->has_ended && (result = waitpid(number, &status, waits ? 0 : WNOHANG)) == -1 && errno == EINTR && may_wait_on()) { }
    const awaited_child child = *find();
    awaited().erase(find());
    if (child.has_ended) return child.status;
    if (result > 0) return status;
    if (result == 0 || errno == EINTR) abandoned().push_back(number);
    return -1;
}

void processes::forget_ended()
{
    std::erase_if(abandoned(), [](pid_t child) { return waitpid(child, nullptr, WNOHANG) != 0; });
}
