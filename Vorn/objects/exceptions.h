/* Throwable objects, and the one way by which an exception becomes pending.

   executor_globals.exception holds the pending one. When a frame of user code is current, its instruction is redirected to the
   exception-handling one; a native function just returns and its caller finds the exception. */
#pragma once

#include "Vorn/base/services.h"

/* Sees every exception thrown while a frame executes. */
VORN_API void (*vorn_throw_exception_hook)(vorn_object* exception);

VORN_API void vorn_register_exceptions(void);

/* Takes the message over, which may hold zero bytes. */
VORN_API vorn_object* vorn_throw_exception_string(vorn_class_entry* ce, vorn_string* message, int64_t code);
VORN_API vorn_object* vorn_throw_error_exception(vorn_class_entry* ce, vorn_string* message, int64_t code, int severity);
VORN_API void vorn_throw_exception_object(qval* exception);
/* Takes over the reference. */
VORN_API void vorn_throw_exception_internal(vorn_object* exception);
VORN_API void vorn_throw_unwind_exit(void);
VORN_API bool vorn_is_unwind_exit(const vorn_object* object);

/* Reports an exception that nobody caught, and releases it. Always -1. */
VORN_API int vorn_exception_error(vorn_object* exception, int severity);
VORN_API void vorn_exception_save(void);
VORN_API void vorn_exception_restore(void);
/* Appends to the end of the chain; takes over a reference to `previous`. */
VORN_API void vorn_exception_set_previous(vorn_object* exception, vorn_object* previous);
VORN_API vorn_class_entry* vorn_get_exception_base(const vorn_object* object);
VORN_API vorn_class_entry* vorn_exception_get_default(void);
VORN_API vorn_class_entry* vorn_get_error_exception(void);
/* A pending exception put aside while a destructor runs, and joined with what that one threw. */
typedef struct vorn_exception_aside {
    vorn_object* exception;
    const vorn_op* thrown_at; /* null when the current frame has not heard of it yet */
} vorn_exception_aside;
vorn_exception_aside vorn_exception_put_aside(void);
void vorn_exception_bring_back(vorn_exception_aside aside);
/* Redirects the current frame of user code to the exception-handling instruction, unless it is there already. */
VORN_API void vorn_rethrow_error(vorn_execute_data* frame);
