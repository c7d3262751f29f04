/* Signals wait while the engine is inside a critical section.

   The kernel knows one handler for all of them. It looks the wanted one up in the table and calls it; inside a critical section it puts
   the signal into a queue instead, which is worked off when the section ends. Everything here must be safe inside a signal handler: no
   allocation, and errno as it was. */
#include "Vorn/api/signals.h"

#include <errno.h>
#include <setjmp.h>
#include <string.h>
#include <unistd.h>

#include "Vorn/api/engine.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/executor_globals.h"

// Stands between the kernel and the handlers in the table, and delays signals that arrive in a
// critical section. Startup saves the handlers it finds; each activation copies them into the
// table and installs engine_handler for the engine's signals. From then on engine_handler either
// calls the table's handler or queues the signal, and leaving the section replays the queue
// through vorn_signal_handler_unblock. Queue entries come from a fixed pool and move between a
// free and a pending list.
vorn_signal_state vorn_signal_globals;

namespace {

using handler_function = void (*)(int, siginfo_t*, void*);

/// What scripts and the time limit use; the engine takes these over for each request.
constexpr int engine_signals[] = { SIGPROF, SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGUSR1, SIGUSR2 };
/// Synchronous and job-control signals are never held back.
constexpr int never_blocked[] = { SIGILL, SIGABRT, SIGFPE, SIGKILL, SIGSEGV, SIGCONT, SIGSTOP, SIGTSTP, SIGTTIN, SIGTTOU, SIGBUS, SIGSYS, SIGTRAP };

// Blocked while engine_handler runs and while the queue is being worked off from outside it. Must
// be filled before the first install.
sigset_t global_mask;
// Copied into the table at each activation, so what one request sets does not reach the next.
vorn_signal_entry saved_handlers[VORN_SIGNAL_COUNT];

/// What the kernel is known to do with a signal, so that not every request has to ask or tell it again.
struct kernel_state {
    int flags; // with which it calls engine_handler; 0: it may do something else
    bool unblocked;
};
kernel_state known[VORN_SIGNAL_COUNT];
bool others_install_handlers;

/// Out of a system call that waits: vorn_call_until_signal.
sigjmp_buf* volatile way_out;

/// Not where others may have gone past this file, or somebody wants to know whether they have.
bool is_known(int signal_number) { return known[signal_number - 1].flags && !others_install_handlers && !vorn_signal_globals.check; }

// The table stores handlers as plain pointers, so that those with one and with three arguments fit
// the same field.
void* address(void (*handler)(int)) { return reinterpret_cast<void*>(handler); }
void* handler_of(const struct sigaction& action) { return address(action.sa_handler); } // both kinds share their place

void call_handler(int signal_number, siginfo_t* info, void* context)
{
    const int error = errno;
    vorn_signal_entry& entry = vorn_signal_globals.handlers[signal_number - 1];
    // A copy, because a one-shot handler has its entry overwritten before it is called.
    const vorn_signal_entry wanted = entry;
    if (wanted.handler == address(SIG_DFL)) {
        // The default action can only be carried out by the kernel. So the default is restored,
        // the signal unblocked, since it is blocked while its handler runs, and sent to this
        // process again. The record is cleared because engine_handler is no longer installed.
        known[signal_number - 1] = {};
        struct sigaction action = {};
        action.sa_handler = SIG_DFL;
        sigset_t this_one;
        sigemptyset(&this_one);
        sigaddset(&this_one, signal_number);
        if (sigaction(signal_number, &action, nullptr) == 0) {
            sigprocmask(SIG_UNBLOCK, &this_one, nullptr);
            kill(getpid(), signal_number);
        }
    } else if (wanted.handler != address(SIG_IGN)) {
        // One-shot handlers are imitated here, as vorn_sigaction does not pass SA_RESETHAND on.
        // Resetting before the call lets the handler register itself again without losing that.
        if (wanted.flags & int(SA_RESETHAND)) entry = { 0, address(SIG_DFL) };
        reinterpret_cast<handler_function>(wanted.handler)(signal_number, info, context);
    }
    errno = error;
}

void enqueue(int signal_number, const siginfo_t* info)
{
    vorn_signal_queue* entry = vorn_signal_globals.available;
    // With all 64 places taken the signal is dropped, since nothing may be allocated here.
    if (!entry) return;
    vorn_signal_globals.available = entry->next;
    entry->signal_number = signal_number;
    if (info)
        entry->info = *info;
    else
        memset(&entry->info, 0, sizeof entry->info);
    entry->next = nullptr;
    if (vorn_signal_globals.pending_tail)
        vorn_signal_globals.pending_tail->next = entry;
    else
        vorn_signal_globals.pending_head = entry;
    vorn_signal_globals.pending_tail = entry;
}

/// Takes the oldest signal out of the queue and gives its place back.
bool dequeue(int* signal_number, siginfo_t* info)
{
    vorn_signal_queue* entry = vorn_signal_globals.pending_head;
    if (!entry) return false;
    vorn_signal_globals.pending_head = entry->next;
    // Otherwise the next enqueue would append to an entry that has gone back to the free list.
    if (!entry->next) vorn_signal_globals.pending_tail = nullptr;
    *signal_number = entry->signal_number;
    *info = entry->info;
    entry->next = vorn_signal_globals.available;
    vorn_signal_globals.available = entry;
    return true;
}

void engine_handler(int signal_number, siginfo_t* info, void* context)
{
    const int error = errno;
    vorn_signal_state& state = vorn_signal_globals;
    if (!state.active)
        call_handler(signal_number, info, context);
    else if (state.depth > 0) {
        // Tells vorn_leave_critical_section that there is something to replay.
        state.blocked = true;
        enqueue(signal_number, info);
    } else {
        state.blocked = false;
        if (!state.running) {
            state.running = true;
            call_handler(signal_number, info, context);
            // Replayed signals get no context, because the place they interrupted is gone.
            int queued;
            siginfo_t queued_info;
            while (dequeue(&queued, &queued_info)) call_handler(queued, &queued_info, nullptr);
            state.running = false;
        }
    }
    errno = error;
    // Jumps only when no handler is running further out: leaving one this way would keep running
    // set, and later signals would not be handled.
    if (way_out && !state.running && vorn_signals_end_waits && executor_globals.vm_interrupt) siglongjmp(*way_out, true);
}

// The flag is needed to know which kind of handler the shared field holds.
bool is_ours(const struct sigaction& action) { return action.sa_flags & SA_SIGINFO && action.sa_sigaction == engine_handler; }

int install(int signal_number, int flags)
{
    struct sigaction action = {};
    action.sa_flags = flags | SA_SIGINFO;
    action.sa_sigaction = engine_handler;
    action.sa_mask = global_mask;
    const int status = sigaction(signal_number, &action, nullptr);
    // SA_SIGINFO is always among the flags, so a successful install never records 0. Installing
    // does not change the signal mask, hence unblocked starts as false.
    known[signal_number - 1] = { status == 0 ? action.sa_flags : 0, false };
    return status;
}

void empty_queue()
{
    vorn_signal_globals.pending_head = vorn_signal_globals.pending_tail = vorn_signal_globals.available = nullptr;
    for (vorn_signal_queue& entry : vorn_signal_globals.storage) {
        entry.next = vorn_signal_globals.available;
        vorn_signal_globals.available = &entry;
    }
}

} // namespace

void vorn_signal_expect_other_handlers() { others_install_handlers = true; }

int vorn_call_until_signal(int (*call)(void*), void* data)
{
    if (!vorn_signals_end_waits) return call(data);
    sigjmp_buf place;
    if (sigsetjmp(place, true) == 0) {
        // Set before vm_interrupt is tested. A signal that came earlier is seen by the test, a
        // later one jumps out; the other way round, one arriving in between could leave the call
        // waiting.
        way_out = &place;
        if (!executor_globals.vm_interrupt) {
            const int result = call(data);
            // The jump target dies with this function, so it must not stay set.
            way_out = nullptr;
            return result;
        }
    }
    // Reached by the jump and also when an interrupt was already waiting, in which case the call
    // is never made.
    way_out = nullptr;
    errno = EINTR;
    return -1;
}

void vorn_signal_save_global_handlers()
{
    // Forgotten so that the next activation asks the kernel again.
    memset(known, 0, sizeof known);
    for (int signal_number = 1; signal_number <= VORN_SIGNAL_COUNT; signal_number++) {
        struct sigaction action;
        if (sigaction(signal_number, nullptr, &action) == 0) saved_handlers[signal_number - 1] = { action.sa_flags, handler_of(action) };
    }
}

void vorn_signal_startup()
{
    vorn_signal_globals = {};
    vorn_signal_globals.reset = true;
    empty_queue();
    sigfillset(&global_mask);
    for (int signal_number : never_blocked) sigdelset(&global_mask, signal_number);
    vorn_signal_save_global_handlers();
}

void vorn_signal_activate()
{
    memcpy(vorn_signal_globals.handlers, saved_handlers, sizeof saved_handlers);
    if (vorn_signal_globals.reset)
        for (int signal_number : engine_signals) {
            struct sigaction action;
            // If engine_handler is already in place, the saved handler stays in the table.
            // Anything else found there is moved into the table and still gets called, through
            // engine_handler.
            if (is_known(signal_number) || (sigaction(signal_number, nullptr, &action) == 0 && is_ours(action))) continue;
            vorn_signal_globals.handlers[signal_number - 1] = { action.sa_flags, handler_of(action) };
            if (install(signal_number, action.sa_flags & SA_RESTART) != 0)
                vorn_error(E_ERROR, "Error installing signal handler for %d", signal_number);
        }
    vorn_signal_globals.active = true;
    vorn_signal_globals.depth = 0;
}

void vorn_signal_deactivate()
{
    if (vorn_signal_globals.check) {
        if (vorn_signal_globals.depth)
            vorn_error(E_CORE_WARNING, "vorn_signal: shutdown with non-zero blocking depth (%d)", vorn_signal_globals.depth);
        for (int signal_number : engine_signals) {
            struct sigaction action;
            if (sigaction(signal_number, nullptr, &action) == 0 && !is_ours(action) && action.sa_handler != SIG_IGN)
                vorn_error(E_CORE_WARNING, "vorn_signal: handler was replaced for signal (%d) after startup", signal_number);
        }
    }
    // Active is cleared first, as assignment runs from right to left, so engine_handler no longer
    // uses the queue while it is rebuilt. Signals still waiting are discarded.
    vorn_signal_globals.depth = vorn_signal_globals.blocked = vorn_signal_globals.running = vorn_signal_globals.active = 0;
    empty_queue();
}

void vorn_signal_handler_unblock()
{
    if (!vorn_signal_globals.active) return;
    sigset_t previous;
    // Keeps engine_handler from changing the lists in the middle of dequeue.
    sigprocmask(SIG_BLOCK, &global_mask, &previous);
    int signal_number;
    siginfo_t info;
    // One is enough: with three waiting, the first is passed on here and the loop in
    // engine_handler takes the other two.
    if (dequeue(&signal_number, &info)) engine_handler(signal_number, &info, nullptr);
    sigprocmask(SIG_SETMASK, &previous, nullptr);
}

// The signal number must lie between 1 and 64, as it is used as an index unchecked. The old action
// comes from the table, since the kernel would only name engine_handler. A null action just asks.
void vorn_sigaction(int signal_number, const struct sigaction* action, struct sigaction* old_action)
{
    vorn_signal_entry& entry = vorn_signal_globals.handlers[signal_number - 1];
    if (old_action) {
        old_action->sa_flags = entry.flags;
        old_action->sa_handler = reinterpret_cast<void (*)(int)>(entry.handler);
        old_action->sa_mask = global_mask;
    }
    if (!action) return;
    entry = { action->sa_flags, handler_of(*action) };
    kernel_state& kernel = known[signal_number - 1];
    // SA_RESETHAND is handled by call_handler, SA_NODEFER would let engine_handler be interrupted
    // by its own signal, and SA_SIGINFO is added by install.
    const int flags = action->sa_flags & ~int(SA_RESETHAND | SA_NODEFER | SA_SIGINFO);
    int status;
    // An ignored signal is left to the kernel, so it does not even interrupt system calls.
    if (entry.handler == address(SIG_IGN)) {
        struct sigaction ignore = {};
        ignore.sa_handler = SIG_IGN;
        status = sigaction(signal_number, &ignore, nullptr);
        kernel = {};
    } else {
        // The new table entry is enough when the kernel already calls engine_handler with these
        // flags. SA_RESTART with SA_RESETHAND, for example, needs no call if SA_RESTART was
        // installed before.
        if (is_known(signal_number) && kernel.flags == (flags | SA_SIGINFO) && kernel.unblocked) return;
        status = install(signal_number, flags);
    }
    if (status != 0) vorn_error(E_ERROR, "Error installing signal handler for %d", signal_number);
    sigset_t this_one;
    sigemptyset(&this_one);
    sigaddset(&this_one, signal_number);
    sigprocmask(SIG_UNBLOCK, &this_one, nullptr);
    kernel.unblocked = true;
}

// No flags are set, so without SA_RESTART a waiting system call can end with EINTR.
void vorn_signal(int signal_number, void (*handler)(int))
{
    struct sigaction action = {};
    action.sa_handler = handler;
    action.sa_mask = global_mask;
    vorn_sigaction(signal_number, &action, nullptr);
}
