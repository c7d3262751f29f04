/* Releasing and copying values.

   What nests in the data must not nest here without end: a list of a million linked objects is released from its first one. Past some
   depth of the stack, payloads wait in a list until the outermost release comes back to them. */
#include "Vorn/base/value.h"

#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/heap.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/services.h"

namespace {

constexpr ptrdiff_t deepest = 1 << 20; // bytes of stack: some 10,000 levels

/// Where the outermost release stands on the stack. A bailout leaves it behind; the next release from further out replaces it.
char* outermost;

struct {
    vorn_refcounted** payloads; // in memory of the system: a release does not fail because the request's is full
    uint32_t count, capacity;
} waiting;

void destroy(vorn_refcounted* payload)
{
    switch (payload->type_info & 0xF) {
    case QVAL_TYPE_STRING: return _efree(payload);
    case QVAL_TYPE_ARRAY: return vorn_array_destroy(reinterpret_cast<vorn_array*>(payload));
    case QVAL_TYPE_OBJECT: return vorn_objects_store_del(reinterpret_cast<vorn_object*>(payload));
    case QVAL_TYPE_RESOURCE: return vorn_list_free(reinterpret_cast<vorn_resource*>(payload));
    case QVAL_TYPE_REFERENCE: return vorn_reference_destroy(reinterpret_cast<vorn_reference*>(payload));
    case QVAL_TYPE_CONSTANT_AST: return vorn_ast_ref_destroy(reinterpret_cast<vorn_ast_ref*>(payload));
    default: return vorn_empty_destroy(payload);
    }
}

[[gnu::noinline]] void wait(vorn_refcounted* payload)
{
    if (waiting.count == waiting.capacity) {
        waiting.capacity = waiting.capacity ? waiting.capacity * 2 : 64;
        waiting.payloads = static_cast<vorn_refcounted**>(__vorn_realloc(waiting.payloads, waiting.capacity * sizeof(vorn_refcounted*)));
    }
    payload->refcount = 1; // the list's own: until its turn comes, a weak reference may still give it out
    waiting.payloads[waiting.count++] = payload;
}

[[gnu::noinline]] void destroy_from_outside(vorn_refcounted* payload, char* here)
{
    outermost = here;
    destroy(payload);
    if (VORN_UNLIKELY(waiting.payloads)) {
        while (waiting.count > 0) {
            vorn_refcounted* next = waiting.payloads[--waiting.count];
            if (--next->refcount == 0)
                destroy(next);
            else
                vorn_check_possible_root(next);
        }
        __builtin_free(waiting.payloads);
        waiting = {};
    }
    outermost = nullptr;
}
} // namespace

void heap::forget_waiting_payloads()
{
    __builtin_free(waiting.payloads);
    waiting = {};
    outermost = nullptr;
}

void rc_dtor_func(vorn_refcounted* payload)
{
    if ((payload->type_info & 0xF) == QVAL_TYPE_STRING) return _efree(payload);
    auto* here = static_cast<char*>(__builtin_frame_address(0));
    if (here >= outermost)
        destroy_from_outside(payload, here);
    else if (VORN_LIKELY(outermost - here < deepest && here >= vorn_deepest_stack))
        destroy(payload);
    else
        wait(payload);
}

void qval_ptr_dtor(qval* cell) { qval_release(cell); }

void qval_internal_ptr_dtor(qval* cell)
{
    if (!qval_is_counted(cell) || --cell->counted->refcount != 0) return;
    if (cell->type != QVAL_TYPE_STRING) vorn_error_noreturn(E_CORE_ERROR, "Internal qval's can't be arrays, objects, resources or reference");
    __builtin_free(cell->str);
}

void qval_add_ref(qval* cell)
{
    if (cell->type == QVAL_TYPE_REFERENCE && cell->ref->header.refcount == 1)
        qval_copy(cell, &cell->ref->val);
    else
        qval_hold(cell);
}

void qval_copy_ctor_func(qval* cell)
{
    if (cell->type == QVAL_TYPE_ARRAY) {
        cell->arr = vorn_array_dup(cell->arr);
        cell->type_info = QVAL_ARRAY;
    } else if (cell->type == QVAL_TYPE_STRING) {
        qval_set_new_string(cell, vorn_string_init(cell->str->val, cell->str->len, false));
    }
}

void vorn_reference_destroy(vorn_reference* reference)
{
    qval_release(&reference->val);
    vorn_efree_size(reference, sizeof *reference);
}
void vorn_empty_destroy(vorn_refcounted*) { }
