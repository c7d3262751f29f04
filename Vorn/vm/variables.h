/* Variables as cells: references between them, `$this` by name, and the checks that fetches for writing share. */
#pragma once

#include "Vorn/base/convert.h"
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

/// `=&`: the cell shares the reference. `result`, if any, gets its copy before the old value is dropped, which can run script code.
inline void bind_reference(qval* cell, vorn_reference* reference, qval* result = nullptr)
{
    qval value;
    qval_set_reference(&value, reference);
    reference->header.refcount++;
    if (result) qval_copy(result, &value);
    qval_replace(cell, &value);
}

/// `$this` reached by name (`$$name`, extract, …) in each fetch mode.
void vorn_fetch_this_var(vorn_execute_data* frame, int mode, qval* result);

/// "Only variables should be assigned by reference": assigns by value instead. `value` stays the caller's. Returns the cell
/// whose value is the outcome.
qval* vorn_wrong_assign_to_variable_reference(qval* variable, qval* value);

#endif
