/* Variables as cells: references between them, `$this` by name, and the checks that fetches for writing share. */
#pragma once

#include "Vorn/base/alloc.h"
#include "Vorn/base/frame.h"

#ifdef __cplusplus

/// The reference in a cell; a plain value is moved into a new one first (an undefined variable as null). The cell keeps the
/// one count: whoever stores the reference elsewhere adds its own.
inline vorn_reference* make_reference(qval* cell)
{
    if (cell->type == QVAL_TYPE_REFERENCE) return cell->ref;
    auto* reference = static_cast<vorn_reference*>(_emalloc(sizeof(vorn_reference)));
    reference->header = { 1, VORN_REFERENCE_INFO };
    qval_copy_value(&reference->val, cell);
    if (cell->type == QVAL_TYPE_UNDEF) qval_set_null(&reference->val);
    reference->sources = 0;
    qval_set_reference(cell, reference);
    return reference;
}

/// Turns a reference that a temporary owns into its value: moved out when nobody shares it, else copied.
inline void unwrap_reference(qval* cell)
{
    vorn_reference* reference = cell->ref;
    qval_copy_value(cell, &reference->val);
    if (--reference->header.refcount == 0)
        vorn_efree_size(reference, sizeof *reference);
    else
        qval_hold(cell);
}

/// `$this` reached by name (`$$name`, extract, …) in each fetch mode.
void vorn_fetch_this_var(vorn_execute_data* frame, int mode, qval* result);

/// "Only variables should be assigned by reference": assigns by value instead. `value` stays the caller's. Returns the cell
/// whose value is the outcome.
qval* vorn_wrong_assign_to_variable_reference(qval* variable, qval* value);

#endif
