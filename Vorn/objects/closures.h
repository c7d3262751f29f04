/* Closures: a copy of a function together with its scope and its $this. */
#pragma once

#include "Vorn/base/frame.h"
#include "Vorn/base/services.h"

typedef struct vorn_closure {
    vorn_object std;
    vorn_function func; /* directly behind the 56-byte object: reflection steps back from it */
    qval this_ptr; /* undefined when unbound */
    vorn_class_entry* called_scope;
    vorn_native_function original_handler; /* of an internal function */
} vorn_closure;
VORN_ASSERT_LAYOUT(offsetof(vorn_closure, func) == sizeof(vorn_object));

VORN_API void vorn_register_closure_ce(void);

/* `this_value` may be null. A fake closure is one made from a function or method: its scope cannot change. */
VORN_API void vorn_create_closure(qval* result, vorn_function* function, vorn_class_entry* scope, vorn_class_entry* called_scope, qval* this_value);
VORN_API void vorn_create_fake_closure(
    qval* result, vorn_function* function, vorn_class_entry* scope, vorn_class_entry* called_scope, qval* this_value);
/* A trampoline for one call of __invoke(). Whoever does not call it releases it as such. */
VORN_API vorn_function* vorn_get_closure_invoke_method(vorn_object* closure);
VORN_API const vorn_function* vorn_get_closure_method_def(vorn_object* closure);
VORN_API qval* vorn_get_closure_this_ptr(qval* closure);
/* Captures a variable: `slot` is the byte position in the closure's table of static variables. Takes over the value. */
VORN_API void vorn_closure_bind_var(qval* closure, uint32_t slot, qval* value);

/* The handler of native functions in closures. */
void vorn_closure_call_internal(vorn_execute_data* frame, qval* return_value);

/* The closure object whose function a frame runs. */
static inline vorn_object* vorn_closure_object(const vorn_function* function) { return (vorn_object*)((char*)function - sizeof(vorn_object)); }
