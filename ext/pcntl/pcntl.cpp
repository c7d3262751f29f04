/* The module "pcntl": processes and signals for command-line scripts.

   A signal's native handler only puts its information into a ring; script handlers run later, when the machine is between two
   instructions: in pcntl_signal_dispatch(), at a tick, or, with pcntl_async_signals(true), at the next jump or call. Never one inside
   another. What a request changes (handlers, dispositions, the signal mask) is as before when it ends and another one may follow. */
#include <errno.h>
#include <sched.h>
#include <signal.h>
#include <string.h>
#include <sys/resource.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/function.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/signals.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/exceptions.h"
#include "ext/standard/core/core.h"
#include "main/errors.h"
#include "main/lifecycle.h"
#include "main/processes.h"
#include "main/sapi.h"

namespace {

// One entry for each signal number. The entry counts as touched by the script as soon as value is
// no longer undefined, and set_handler, execute and end_request all decide by that.
struct script_handler {
    qval value; // undefined: the script has not touched this signal; int: SIG_DFL or SIG_IGN; else a callable
    // The disposition from before the script's first change. Later changes leave it alone, so
    // end_request can go back to the state before the script and not to one in between.
    struct sigaction before;
};

// A power of two, so a place number modulo ring_size stays continuous when the 32-bit counters
// wrap around from 4294967295 (place 255) to 0 (place 0).
constexpr uint32_t ring_size = 256;

struct {
    // One more than there are signals, so that a signal's number is its index; place 0 stays
    // unused.
    script_handler handlers[VORN_SIGNAL_COUNT + 1];
    siginfo_t ring[ring_size];
    // Both counters only grow and are reduced modulo ring_size on access. Their unsigned
    // difference is the number of waiting signals, also across a wrap: written 2 and taken
    // 4294967294 make 4. Equal counters mean an empty ring.
    volatile uint32_t written; // by the native handler only
    volatile uint32_t taken; // by run_handlers only
    bool running, mask_changed;
    // A reference to the engine's own variable: pcntl_async_signals() thereby also changes how
    // waits behave, as wait_for_change shows.
    bool& async = vorn_signals_end_waits;
    // Holds a mask only while mask_changed is true.
    sigset_t mask_before;
    int last_error;
} state;

// Must directly follow the system call, before anything else can overwrite errno. A success leaves
// last_error as it was.
bool failed(int result)
{
    if (result == -1) state.last_error = errno;
    return result == -1;
}

// The result is always false, so that a caller can warn and return in one expression.
bool warn_about_last_error()
{
    qel_error_docref(nullptr, E_WARNING, "Error %d: %s", state.last_error, strerror(state.last_error));
    return false;
}

// --- Signals

/// In a storm equal signals are merged: the last places are for kinds of which none is waiting.
bool has_room_for(int signal)
{
    // If VORN_SIGNAL_COUNT is 64, the first 192 places take any signal. Beyond that a signal is
    // stored only when none of its kind waits, which adds at most 64 more, so the 256 places are
    // enough.
    if (state.written - state.taken < ring_size - VORN_SIGNAL_COUNT) return true;
    for (uint32_t place = state.taken; place != state.written; place++)
        if (state.ring[place % ring_size].si_signo == signal) return false;
    return true;
}

// Runs as a native signal handler, at any point of the program. It therefore only copies the
// information and sets flags, and leaves everything that allocates or runs script code to
// run_handlers.
void on_signal(int signal, siginfo_t* info, void*)
{
    // The engine's table starts at index 0 for signal 1, unlike state.handlers. A signal set up
    // without SA_RESTART is meant to break off a blocking call, and wait_for_change looks at this
    // flag to give up with EINTR.
    if (!(vorn_signal_globals.handlers[signal - 1].flags & int(SA_RESTART))) processes::ends_calls = true;
    // A signal without room is dropped, but one of the same kind is then waiting, so its handler
    // still runs, with the information of the earlier one.
    if (has_room_for(signal)) {
        state.ring[state.written % ring_size] = *info;
        // The entry counts as waiting only from here on, since run_handlers reads no place at or
        // beyond written.
        state.written = state.written + 1;
    }
    // Makes the machine call on_interrupt soon. Without async the entry waits in the ring for a
    // tick or pcntl_signal_dispatch().
    if (state.async) executor_globals.vm_interrupt = true;
}

void describe_signal(qval* array, const siginfo_t& info)
{
    add_assoc_long(array, "signo", info.si_signo);
    add_assoc_long(array, "errno", info.si_errno);
    add_assoc_long(array, "code", info.si_code);
    // In siginfo_t the fields of the different kinds share storage, so only those that belong to
    // the signal may be read. The cases that return have no sender; SIGCHLD goes on to add pid and
    // uid.
    switch (info.si_signo) {
    case SIGCHLD:
        add_assoc_long(array, "status", info.si_status);
        // These times are in clock ticks, not seconds.
        add_assoc_double(array, "utime", double(info.si_utime));
        add_assoc_double(array, "stime", double(info.si_stime));
        break;
    case SIGILL:
    case SIGFPE:
    case SIGSEGV:
    case SIGBUS: add_assoc_long(array, "addr", int64_t(info.si_addr)); return;
    case SIGPOLL:
        add_assoc_long(array, "band", info.si_band);
        add_assoc_long(array, "fd", info.si_fd);
        return;
    }
    add_assoc_long(array, "pid", info.si_pid);
    add_assoc_long(array, "uid", info.si_uid);
}

/// Runs script code.
void call_handler(const siginfo_t& info)
{
    qval handler, arguments[2], result;
    qval_copy(&handler, &state.handlers[info.si_signo].value); // it may install another one
    // Between arrival and this call the script may have changed to SIG_DFL or SIG_IGN. The value
    // is then an integer, which needs no release, and the signal is passed over.
    if (handler.type <= QVAL_TYPE_LONG) return;
    qval_set_int(&arguments[0], info.si_signo);
    // SIGCHLD needs the most entries: three common ones, status, utime and stime, then pid and
    // uid, 8 together.
    qval_set_new_array(&arguments[1], 8);
    describe_signal(&arguments[1], info);
    call_user_function(nullptr, &handler, &result, 2, arguments);
    qval_release(&result);
    qval_release(&arguments[1]);
    qval_release(&handler);
}

/// Calls the handlers of the signals that have arrived, also when one of them throws: the exceptions are chained. One may be on its way
/// already. Runs script code.
void run_handlers()
{
    // A handler that itself dispatches or reaches a tick comes back here with running set and
    // returns at once. This keeps handlers from nesting; what waits stays in the ring.
    if (state.running || state.taken == state.written) return;
    temporarily running(state.running, true);
    // The end is fixed before the first handler runs. Signals that arrive meanwhile are left for
    // the next round, so a handler that signals its own process cannot keep this loop going for
    // ever.
    for (const uint32_t end = state.written; state.taken != end;) {
        // The information is copied out and the place given up before the handler runs, because
        // on_signal may fill that place again in the meantime.
        const siginfo_t info = state.ring[state.taken % ring_size];
        state.taken = state.taken + 1;
        // Once the script is on its way out through exit, no more handlers are called, but the
        // remaining entries up to end are still taken from the ring.
        if (executor_globals.exception && vorn_is_unwind_exit(executor_globals.exception)) continue;
        const vorn_exception_aside pending = vorn_exception_put_aside();
        call_handler(info);
        vorn_exception_bring_back(pending);
    }
    // An interrupt that came while running was set found run_handlers closed and did nothing. The
    // flag has to be raised again, or those signals would wait until another one arrives.
    if (state.async && state.taken != state.written) executor_globals.vm_interrupt = true;
}

// The hook that was installed before this module's; on_interrupt passes each call on to it.
void (*next_interrupt_function)(vorn_execute_data* frame);

void on_interrupt(vorn_execute_data* frame)
{
    // The interrupt flag may have been raised for another reason, or async switched off since, so
    // the mode is checked again here.
    if (state.async) run_handlers();
    if (next_interrupt_function) next_interrupt_function(frame);
}

void on_tick(int, void*) { run_handlers(); }

// The range check also guards the index into state.handlers. False means that an exception has
// been thrown for the given argument.
bool is_signal_number(int64_t signal, uint32_t argument)
{
    if (signal >= 1 && signal <= VORN_SIGNAL_COUNT) return true;
    vorn_argument_value_error(argument, "must be between 1 and %d", VORN_SIGNAL_COUNT);
    return false;
}

// All checks come before the first change, so a refused call leaves both the disposition and the
// stored handler as they were.
bool set_handler(int64_t signal, qval* handler, bool restart_system_calls)
{
    if (!is_signal_number(signal, 1)) return false;
    struct sigaction action = {}, before;
    script_handler chosen = {};
    if (handler->type == QVAL_TYPE_LONG) {
        if (handler->lval != int64_t(SIG_DFL) && handler->lval != int64_t(SIG_IGN)) {
            vorn_argument_value_error(2, "must be either SIG_DFL or SIG_IGN when an integer value is given");
            return false;
        }
        action.sa_handler = reinterpret_cast<void (*)(int)>(handler->lval);
    } else {
        if (!vorn_is_callable(handler, VORN_CALLABLE_SILENT, nullptr)) {
            vorn_argument_type_error(2, "must be of type callable|int, %s given", vorn_qval_type_name(handler));
            return false;
        }
        action.sa_sigaction = on_signal;
        // With SA_SIGINFO the system calls the three-argument form and hands over the siginfo_t
        // that on_signal copies.
        action.sa_flags = SA_SIGINFO;
    }
    // The flag has two readers: the system, which restarts the interrupted call, and on_signal,
    // which sets ends_calls when it is missing.
    if (restart_system_calls) action.sa_flags |= SA_RESTART;
    sigemptyset(&action.sa_mask);
    // The C library keeps those between the plain and the real-time signals for itself.
    if (signal == SIGKILL || signal == SIGSTOP || (signal > SIGSYS && signal < SIGRTMIN)) {
        // No system call has failed here, so the error is set by hand for pcntl_get_last_error().
        state.last_error = EINVAL;
        qel_error_docref(nullptr, E_WARNING, "Error assigning signal");
        return false;
    }
    vorn_keep_callable(&chosen.value, handler);
    // A signal that arrives between this line and the assignment to place is only put into the
    // ring. Its script handler is looked up later, when place holds the new one.
    vorn_sigaction(int(signal), &action, &before);
    script_handler& place = state.handlers[signal];
    qval old;
    qval_copy_value(&old, &place.value);
    // For a script that sets a function and then SIG_IGN on a signal that was at its default, the
    // second call finds on_signal in its local before. The entry's own before, still the default,
    // is kept instead.
    chosen.before = old.type == QVAL_TYPE_UNDEF ? before : place.before;
    place = chosen;
    // The old handler is released last, when the entry is complete, since freeing a callable can
    // set off further code.
    qval_release(&old);
    return true;
}

void get_handler(int64_t signal, qval* return_value)
{
    // Nothing is returned here, as the check has thrown.
    if (!is_signal_number(signal, 1)) return;
    qval& handler = state.handlers[signal].value;
    if (handler.type == QVAL_TYPE_UNDEF)
        qval_set_int(return_value, int64_t(SIG_DFL));
    else
        qval_copy(return_value, vorn_callable_as_given(&handler));
}

bool dispatch_signals()
{
    run_handlers();
    return true;
}

bool switch_async(std::optional<bool> enable)
{
    const bool before = state.async;
    // Null only asks for the present setting.
    if (enable) state.async = *enable;
    // Signals that arrived while async was off raised no interrupt. This makes them run at the
    // next jump or call instead of waiting for another signal.
    if (state.async && state.taken != state.written) executor_globals.vm_interrupt = true;
    return before;
}

// On false an exception is pending and the set may be half filled, so callers must not use it.
bool read_signal_set(vorn_array* signals, uint32_t argument, sigset_t* set)
{
    sigemptyset(set);
    for (auto [h, key, value] : followed_elements(signals)) {
        const int64_t signal = qval_get_long(qval_deref(value));
        // The conversion to an integer may throw; that exception is looked for first, so that no
        // second one is thrown over it.
        if (executor_globals.exception || !is_signal_number(signal, argument)) return false;
        sigaddset(set, int(signal));
    }
    return true;
}

bool change_mask(int64_t mode, vorn_array* signals, reference old_signals)
{
    if (mode != SIG_BLOCK && mode != SIG_UNBLOCK && mode != SIG_SETMASK) {
        vorn_argument_value_error(1, "must be one of SIG_BLOCK, SIG_UNBLOCK, or SIG_SETMASK");
        return false;
    }
    sigset_t set, before;
    if (!read_signal_set(signals, 2, &set)) return false;
    if (failed(sigprocmask(int(mode), &set, &before))) return warn_about_last_error();
    // Only the first change of a request saves the mask. A later call would otherwise save one
    // that the script itself has made.
    if (!state.mask_changed) state.mask_before = before;
    state.mask_changed = true;
    if (old_signals) {
        vorn_array* list = vorn_new_array(0);
        for (int signal = 1; signal <= VORN_SIGNAL_COUNT; signal++) {
            qval number;
            qval_set_int(&number, signal);
            // Compared with 1 because sigismember() gives -1 for a number it does not accept.
            if (sigismember(&before, signal) == 1) vorn_hash_next_index_insert(list, &number);
        }
        old_signals.set(list);
    }
    return true;
}

std::optional<int64_t> wait_for_signal(vorn_array* signals, reference information, const timespec* limit)
{
    sigset_t set;
    siginfo_t info = {};
    if (!read_signal_set(signals, 1, &set)) return std::nullopt;
    // The signals should be blocked with pcntl_sigprocmask() beforehand, or they may go to their
    // normal disposition instead. One that is fetched here bypasses the ring, so its script
    // handler does not run.
    const int signal = limit ? sigtimedwait(&set, &info, limit) : sigwaitinfo(&set, &info);
    if (failed(signal)) {
        // A timeout gives no warning, but last_error still holds EAGAIN, by which the script can
        // tell it from other failures.
        if (state.last_error != EAGAIN) warn_about_last_error(); // the time was up
        return std::nullopt;
    }
    if (information) {
        qval array;
        qval_set_new_array(&array, 8);
        describe_signal(&array, info);
        information.set_value(&array);
    }
    return signal;
}

std::optional<int64_t> wait_without_limit(vorn_array* signals, reference information) { return wait_for_signal(signals, information, nullptr); }

std::optional<int64_t> wait_with_limit(vorn_array* signals, reference information, int64_t seconds, int64_t nanoseconds)
{
    if (seconds < 0) {
        vorn_argument_value_error(3, "must be greater than or equal to 0");
        return std::nullopt;
    }
    // One and a half seconds are 1 and 500000000. A full second of nanoseconds belongs in the
    // other argument. With both at 0 the call only looks whether a signal is pending.
    if (nanoseconds < 0 || nanoseconds > 999'999'999) {
        vorn_argument_value_error(4, "must be between 0 and 1e9");
        return std::nullopt;
    }
    const timespec limit = { seconds, nanoseconds };
    return wait_for_signal(signals, information, &limit);
}

int64_t set_alarm(int64_t seconds) { return alarm(unsigned(seconds)); }

// --- Processes

int64_t fork_process()
{
    const pid_t process = fork();
    // Both sides count the fork: the parent sees the child's number, the child sees 0. A failed
    // one gives -1 and is not counted.
    if (process >= 0) processes::forks++;
    if (failed(process)) warn_about_last_error();
    return process;
}

/// wait4(), while the handlers of signals run that do not end it. A child that has ended comes before them: theirs may ask for any.
pid_t wait_for_change(pid_t process, int* state_change, int flags, rusage* usage)
{
    // Without async no handler has to run during the wait, and with WNOHANG there is no wait, so
    // the plain call is enough.
    if (!vorn_signals_end_waits || flags & WNOHANG) return wait4(process, state_change, flags, usage);
    // Translates wait4()'s single number into the pair that waitid() wants: 500 is that process,
    // -1 any child, 0 the caller's own group and -500 the group 500.
    const idtype_t kind = process > 0 ? P_PID : process == -1 ? P_ALL : P_PGID;
    const id_t id = process == 0 ? id_t(getpgrp()) : id_t(abs(process));
    // WNOWAIT makes waitid() only look. The child stays to be collected by wait4() below, which
    // also supplies the status and resource usage.
    const int changes = WEXITED | WNOWAIT | (flags & WUNTRACED ? WSTOPPED : 0) | (flags & WCONTINUED);
    for (;;) {
        siginfo_t child;
        const bool is_there = processes::until_signal([&] { return waitid(kind, id, &child, changes); }) == 0;
        // Asked after every wake-up, also when a signal caused it. A positive result is a child
        // and -1 an error such as ECHILD; both end the wait. 0 means that there is nothing to
        // collect at the moment.
        const pid_t result = wait4(process, state_change, flags | WNOHANG, usage);
        if (result != 0) return result;
        // If waitid() saw a child that wait4() no longer finds, the loop simply looks again.
        // Otherwise it goes on only while no signal has asked to end calls and may_wait_on()
        // agrees.
        if (is_there || (!processes::ends_calls && processes::may_wait_on())) continue;
        // Looks to the caller like an interrupted wait4(), so that failed() records the usual
        // error.
        errno = EINTR;
        return -1;
    }
}

int64_t wait_for_process(int64_t process, reference status, int64_t flags, reference resource_usage)
{
    int state_change = 0;
    rusage usage = {};
    const pid_t result = wait_for_change(pid_t(process), &state_change, int(flags), &usage);
    // Called only to record errno. There is no warning: the script learns of the failure from the
    // result -1.
    failed(result);
    // A child's end can be collected only once, so it is reported to processes here. A child that
    // was merely stopped or continued is still alive and is not reported.
    if (result > 0 && (WIFEXITED(state_change) || WIFSIGNALED(state_change))) processes::has_ended(result, state_change);
    // Set on every path: 0 when no child was collected.
    status.set(int64_t(state_change));
    if (resource_usage) resource_usage.set(result > 0 ? qel_describe_usage(&usage) : vorn_new_array(0));
    return result;
}

int64_t wait_for_any_process(reference status, int64_t flags, reference resource_usage)
{
    return wait_for_process(-1, status, flags, resource_usage);
}

// These take the raw status that pcntl_waitpid() stored. On Linux, exit(3) gives 768, which is 3
// times 256, and exit_status makes it 3 again; death by SIGKILL gives 9.
bool has_exited(int64_t status) { return WIFEXITED(int(status)); }
bool has_stopped(int64_t status) { return WIFSTOPPED(int(status)); }
bool was_killed(int64_t status) { return WIFSIGNALED(int(status)); }
bool has_continued(int64_t status) { return WIFCONTINUED(int(status)); }

using optional_int = std::optional<int64_t>;
// No value becomes false in the script, which keeps a process that exited with 0 apart from one
// that has not exited at all.
optional_int exit_status(int64_t status) { return has_exited(status) ? optional_int(WEXITSTATUS(int(status))) : std::nullopt; }
optional_int killing_signal(int64_t status) { return was_killed(status) ? optional_int(WTERMSIG(int(status))) : std::nullopt; }
optional_int stopping_signal(int64_t status) { return has_stopped(status) ? optional_int(WSTOPSIG(int(status))) : std::nullopt; }

// Relies on the null pointer at the end. Vectors come zeroed from _ecalloc, so one that was only
// partly filled can be freed in the same way.
void free_vector(char** vector)
{
    for (char** text = vector; *text; text++) _efree(*text);
    _efree(vector);
}

/// Appends the values as C strings, with "name=" in front of each when `named`. False after throwing. Runs script code.
bool add_to_vector(char** end, vorn_array* values, bool named, uint32_t argument)
{
    for (auto [h, key, value] : followed_elements(values)) {
        vorn_string* string = qval_try_get_string_func(qval_deref(value));
        if (!string) return false;
        smart_string text = {};
        if (named) {
            char number[24];
            // An element without a string key is named by its index: ["A" => "1", 5 => "x"]
            // becomes "A=1" and "5=x". The digits are written backwards from the end of the
            // buffer, and 24 bytes hold the longest number, 20 characters with its sign.
            smart_string_appends(&text, key ? key->val : vorn_print_long_to_buf(number + sizeof number - 1, int64_t(h)));
            smart_string_appendc(&text, '=');
        }
        smart_string_appendl(&text, string->val, string->len);
        smart_string_0(&text);
        vorn_string_release(string);
        *end++ = text.c;
        // A C string would end at the first null byte and the new program would get a shortened
        // value. The text is already in the vector at this point, so free_vector releases it.
        if (strlen(text.c) != text.len) {
            vorn_argument_value_error(argument, "must not contain any null bytes");
            return false;
        }
    }
    return true;
}

/// Without variables the new program gets this one's environment; an empty list is an empty environment.
bool execute(vorn_execute_data* frame, path program, vorn_array* arguments, vorn_array* variables)
{
    // Room for the program's name, the arguments and the closing null pointer: three arguments
    // need 5 places. The environment has no name in front and needs one place less.
    char** words = static_cast<char**>(_ecalloc(2 + arguments->element_count, sizeof(char*)));
    char** environment = static_cast<char**>(_ecalloc(1 + variables->element_count, sizeof(char*)));
    words[0] = _estrdup(program);
    if (add_to_vector(words + 1, arguments, false, 2) && add_to_vector(environment, variables, true, 3)) {
        itimerval off = {}, limit; // the new program must not inherit this one's time limit
        setitimer(ITIMER_PROF, &off, &limit);
        // execve() resets caught signals to their default but leaves ignored ones ignored. The
        // signals that are ignored here on behalf of writes are therefore set to the default
        // first, except those for which the script has made its own choice.
        const auto set_signals_of_writes = [](void (*handler)(int)) {
            for (int number : processes::signals_of_writes)
                if (state.handlers[number].value.type == QVAL_TYPE_UNDEF) signal(number, handler);
        };
        set_signals_of_writes(SIG_DFL);
        // The count of arguments tells an empty list that was given from the default one. A
        // successful call does not return, so everything below it deals with failure.
        execve(program, words, vorn_frame_num_args(frame) > 2 ? environment : environ);
        // Saved at once, as the calls that put the signals and the timer back may change errno.
        state.last_error = errno;
        set_signals_of_writes(SIG_IGN);
        setitimer(ITIMER_PROF, &limit, nullptr);
        qel_error_docref(nullptr, E_WARNING, "Error has occurred: (errno %d) %s", state.last_error, strerror(state.last_error));
    }
    free_vector(words);
    free_vector(environment);
    return false;
}

bool is_priority_mode(int64_t mode, uint32_t argument)
{
    if (mode == PRIO_PROCESS || mode == PRIO_PGRP || mode == PRIO_USER) return true;
    vorn_argument_value_error(argument, "must be one of PRIO_PGRP, PRIO_USER, or PRIO_PROCESS");
    return false;
}

std::optional<int64_t> get_priority(std::optional<int64_t> process, std::optional<int64_t> mode)
{
    if (!is_priority_mode(mode.value_or(PRIO_PROCESS), 2)) return std::nullopt;
    errno = 0; // -1 is a priority, too
    // Without a process the number is 0, which means the caller itself, its group or its user,
    // depending on the mode.
    const int priority = getpriority(__priority_which_t(mode.value_or(PRIO_PROCESS)), id_t(process.value_or(0)));
    // Here errno decides and not the result, so failed() cannot be used: it would take a priority
    // of -1 for an error.
    if (!errno) return priority;
    state.last_error = errno;
    warn_about_last_error();
    return std::nullopt;
}

bool set_priority(int64_t priority, std::optional<int64_t> process, std::optional<int64_t> mode)
{
    if (!is_priority_mode(mode.value_or(PRIO_PROCESS), 3)) return false;
    // setpriority() returns only 0 or -1, so failed() fits here.
    return !failed(setpriority(__priority_which_t(mode.value_or(PRIO_PROCESS)), id_t(process.value_or(0)), int(priority))) || warn_about_last_error();
}

// Keeps the last failure even after later successes; start_request sets it back to 0.
int64_t last_error() { return state.last_error; }
const char* error_text(int64_t error) { return strerror(int(error)); }
bool leave_namespaces(int64_t flags) { return !failed(unshare(int(flags))) || warn_about_last_error(); }

// --- The module

constexpr vorn_function_entry functions[] = {
    fn<"pcntl_fork(): int", fork_process>,
    fn<"pcntl_waitpid(int $process_id, &$status, int $flags = 0, &$resource_usage = []): int", wait_for_process>,
    fn<"pcntl_wait(&$status, int $flags = 0, &$resource_usage = []): int", wait_for_any_process>,
    fn<"pcntl_wifexited(int $status): bool", has_exited>,
    fn<"pcntl_wifstopped(int $status): bool", has_stopped>,
    fn<"pcntl_wifsignaled(int $status): bool", was_killed>,
    fn<"pcntl_wifcontinued(int $status): bool", has_continued>,
    fn<"pcntl_wexitstatus(int $status): int|false", exit_status>,
    fn<"pcntl_wtermsig(int $status): int|false", killing_signal>,
    fn<"pcntl_wstopsig(int $status): int|false", stopping_signal>,
    fn<"pcntl_exec(string $path, array $args = [], array $env_vars = []): bool", execute>,
    fn<"pcntl_alarm(int $seconds): int", set_alarm>,
    fn<"pcntl_getpriority(?int $process_id = null, int $mode = PRIO_PROCESS): int|false", get_priority>,
    fn<"pcntl_setpriority(int $priority, ?int $process_id = null, int $mode = PRIO_PROCESS): bool", set_priority>,
    fn<"pcntl_get_last_error(): int", last_error>,
    fn<"pcntl_errno(): int", last_error>,
    fn<"pcntl_strerror(int $error_code): string", error_text>,
    fn<"pcntl_unshare(int $flags): bool", leave_namespaces>,
    fn<"pcntl_signal(int $signal, $handler, bool $restart_syscalls = true): bool", set_handler>,
    fn<"pcntl_signal_get_handler(int $signal)", get_handler>,
    fn<"pcntl_signal_dispatch(): bool", dispatch_signals>,
    fn<"pcntl_async_signals(?bool $enable = null): bool", switch_async>,
    fn<"pcntl_sigprocmask(int $mode, array $signals, &$old_signals = null): bool", change_mask>,
    fn<"pcntl_sigwaitinfo(array $signals, &$info = []): int|false", wait_without_limit>,
    fn<"pcntl_sigtimedwait(array $signals, &$info = [], int $seconds = 0, int $nanoseconds = 0): int|false", wait_with_limit>,
    {},
};

// The # operator takes the name before it is expanded, so AS_IT_IS(SIGTERM) gives the row
// "SIGTERM", 15. The cast also accepts SIG_DFL and its like, which are pointers to functions.
#define AS_IT_IS(name) { #name, int64_t(name) },
#define ERROR(name) { "PCNTL_" #name, int64_t(name) },
/// Some of these are no constants for the compiler: real-time signals, and casts of pointers.
const constant_row constants[] = {
    // clang-format off
    AS_IT_IS(WNOHANG) AS_IT_IS(WUNTRACED) AS_IT_IS(WCONTINUED)
    AS_IT_IS(SIG_DFL) AS_IT_IS(SIG_IGN) AS_IT_IS(SIG_ERR) AS_IT_IS(SIG_BLOCK) AS_IT_IS(SIG_UNBLOCK) AS_IT_IS(SIG_SETMASK)
    AS_IT_IS(SIGHUP) AS_IT_IS(SIGINT) AS_IT_IS(SIGQUIT) AS_IT_IS(SIGILL) AS_IT_IS(SIGTRAP) AS_IT_IS(SIGABRT) AS_IT_IS(SIGIOT) AS_IT_IS(SIGBUS)
    AS_IT_IS(SIGFPE) AS_IT_IS(SIGKILL) AS_IT_IS(SIGUSR1) AS_IT_IS(SIGSEGV) AS_IT_IS(SIGUSR2) AS_IT_IS(SIGPIPE) AS_IT_IS(SIGALRM)
    AS_IT_IS(SIGTERM) AS_IT_IS(SIGSTKFLT) AS_IT_IS(SIGCLD) AS_IT_IS(SIGCHLD) AS_IT_IS(SIGCONT) AS_IT_IS(SIGSTOP) AS_IT_IS(SIGTSTP)
    AS_IT_IS(SIGTTIN) AS_IT_IS(SIGTTOU) AS_IT_IS(SIGURG) AS_IT_IS(SIGXCPU) AS_IT_IS(SIGXFSZ) AS_IT_IS(SIGVTALRM) AS_IT_IS(SIGPROF)
    AS_IT_IS(SIGWINCH) AS_IT_IS(SIGPOLL) AS_IT_IS(SIGIO) AS_IT_IS(SIGPWR) AS_IT_IS(SIGSYS) AS_IT_IS(SIGRTMIN) AS_IT_IS(SIGRTMAX)
    AS_IT_IS(PRIO_PROCESS) AS_IT_IS(PRIO_PGRP) AS_IT_IS(PRIO_USER)
    AS_IT_IS(SI_USER) AS_IT_IS(SI_KERNEL) AS_IT_IS(SI_QUEUE) AS_IT_IS(SI_TIMER) AS_IT_IS(SI_MESGQ) AS_IT_IS(SI_ASYNCIO) AS_IT_IS(SI_SIGIO)
    AS_IT_IS(SI_TKILL)
    AS_IT_IS(CLD_EXITED) AS_IT_IS(CLD_KILLED) AS_IT_IS(CLD_DUMPED) AS_IT_IS(CLD_TRAPPED) AS_IT_IS(CLD_STOPPED) AS_IT_IS(CLD_CONTINUED)
    AS_IT_IS(TRAP_BRKPT) AS_IT_IS(TRAP_TRACE)
    AS_IT_IS(POLL_IN) AS_IT_IS(POLL_OUT) AS_IT_IS(POLL_MSG) AS_IT_IS(POLL_ERR) AS_IT_IS(POLL_PRI) AS_IT_IS(POLL_HUP)
    AS_IT_IS(ILL_ILLOPC) AS_IT_IS(ILL_ILLOPN) AS_IT_IS(ILL_ILLADR) AS_IT_IS(ILL_ILLTRP) AS_IT_IS(ILL_PRVOPC) AS_IT_IS(ILL_PRVREG)
    AS_IT_IS(ILL_COPROC) AS_IT_IS(ILL_BADSTK)
    AS_IT_IS(FPE_INTDIV) AS_IT_IS(FPE_INTOVF) AS_IT_IS(FPE_FLTDIV) AS_IT_IS(FPE_FLTOVF) AS_IT_IS(FPE_FLTUND) AS_IT_IS(FPE_FLTRES)
    AS_IT_IS(FPE_FLTINV) AS_IT_IS(FPE_FLTSUB)
    AS_IT_IS(SEGV_MAPERR) AS_IT_IS(SEGV_ACCERR) AS_IT_IS(BUS_ADRALN) AS_IT_IS(BUS_ADRERR) AS_IT_IS(BUS_OBJERR)
    AS_IT_IS(CLONE_NEWNS) AS_IT_IS(CLONE_NEWIPC) AS_IT_IS(CLONE_NEWUTS) AS_IT_IS(CLONE_NEWNET) AS_IT_IS(CLONE_NEWPID) AS_IT_IS(CLONE_NEWUSER)
    AS_IT_IS(CLONE_NEWCGROUP)
    ERROR(EINTR) ERROR(ECHILD) ERROR(EINVAL) ERROR(EAGAIN) ERROR(ESRCH) ERROR(EACCES) ERROR(EPERM) ERROR(ENOMEM) ERROR(E2BIG) ERROR(EFAULT)
    ERROR(EIO) ERROR(EISDIR) ERROR(ELIBBAD) ERROR(ELOOP) ERROR(EMFILE) ERROR(ENAMETOOLONG) ERROR(ENFILE) ERROR(ENOENT) ERROR(ENOEXEC)
    ERROR(ENOTDIR) ERROR(ETXTBSY) ERROR(ENOSPC) ERROR(EUSERS)
    // clang-format on
};

int start_module(int, int module_number)
{
    register_constants(constants, module_number);
    // The earlier hook must be saved before it is replaced, or on_interrupt could not pass calls
    // on to it.
    next_interrupt_function = vorn_interrupt_function;
    vorn_interrupt_function = on_interrupt;
    return 0;
}

int start_request(int, int)
{
    // If running were left set, run_handlers would return at once for the whole request.
    state.async = state.running = false;
    state.last_error = 0;
    // Drops signals left over from an earlier request, whose handlers are gone. Only taken is
    // moved, because written belongs to the native handler.
    state.taken = state.written;
    qel_add_tick_function(on_tick, nullptr);
    return 0;
}

int end_request(int, int)
{
    // From here on an arriving signal no longer asks the machine to run script handlers.
    state.async = false;
    // A program that ends now must not die of a signal that its script has taken care of.
    const bool is_last = strcmp(sapi_module.name, "cli") == 0;
    for (int signal = 1; signal <= VORN_SIGNAL_COUNT; signal++) {
        script_handler& handler = state.handlers[signal];
        if (handler.value.type == QVAL_TYPE_UNDEF) continue;
        // The disposition goes back before the callable is released. The entry must then count as
        // untouched, or set_handler would keep this request's before in the next one.
        if (!is_last) vorn_sigaction(signal, &handler.before, nullptr);
        qval_clear(&handler.value);
    }
    // Comes after the dispositions, so that a pending signal which the old mask lets through meets
    // the restored disposition and not on_signal.
    if (state.mask_changed && !is_last) sigprocmask(SIG_SETMASK, &state.mask_before, nullptr);
    state.mask_changed = false;
    return 0;
}

} // namespace

vorn_module_entry pcntl_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "pcntl",
    .functions = functions,
    .module_startup_func = start_module,
    .request_startup_func = start_request,
    .request_shutdown_func = end_request,
    .version = "8.0.27",
    .build_id = VORN_MODULE_BUILD_ID,
};
