/* Signals wait while the engine is inside a critical section and are replayed when it ends.

   Handlers are installed through vorn_signal and vorn_sigaction only: the kernel knows a single handler, which consults the table. */
#pragma once

#include <signal.h>

#include "Vorn/base/export.h"

enum { VORN_SIGNAL_COUNT = 64 };

typedef struct vorn_signal_entry {
    int32_t flags;
    void* handler;
} vorn_signal_entry;

typedef struct vorn_signal_queue {
    int signal_number;
    siginfo_t info; /* a copy: the kernel's own is gone when the signal is replayed */
    struct vorn_signal_queue* next;
} vorn_signal_queue;

typedef struct vorn_signal_state {
    int32_t depth; /* nesting of critical sections; modules touch these two inline */
    int32_t blocked;
    int32_t running;
    int32_t active;
    uint8_t check;
    uint8_t reset;
    vorn_signal_entry handlers[VORN_SIGNAL_COUNT];
    vorn_signal_queue* pending_head;
    vorn_signal_queue* pending_tail;
    vorn_signal_queue* available;
    vorn_signal_queue storage[VORN_SIGNAL_COUNT];
} vorn_signal_state;
VORN_API vorn_signal_state vorn_signal_globals;

VORN_API void vorn_signal_startup(void);
VORN_API void vorn_signal_save_global_handlers(void);
VORN_API void vorn_signal_activate(void);
VORN_API void vorn_signal_deactivate(void);
VORN_API void vorn_sigaction(int signal_number, const struct sigaction* action, struct sigaction* old_action);
VORN_API void vorn_signal(int signal_number, void (*handler)(int));
VORN_API void vorn_signal_handler_unblock(void);
/* For modules that are loaded: they may install handlers without the functions above, so each request looks at what is in place. */
void vorn_signal_expect_other_handlers(void);
/* -1 with EINTR as soon as a signal has come whose handler a script waits for (vorn_signals_end_waits), even if the system would start the call
   again. The call can have succeeded by then, so it must be one that may be repeated. */
VORN_API int vorn_call_until_signal(int (*call)(void*), void* data);

static inline void vorn_enter_critical_section(void) { vorn_signal_globals.depth++; }
static inline void vorn_leave_critical_section(void)
{
    if (--vorn_signal_globals.depth == 0 && VORN_UNLIKELY(vorn_signal_globals.blocked)) vorn_signal_handler_unblock();
}
