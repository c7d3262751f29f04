/* The life of op arrays, function-table entries and classes, and the opcode table.

   Copies of a function (closures, inherited methods) share everything behind `refcount`; what each copy owns is its name, its
   static variables and, on request, its run-time cache. Classes and op arrays made by the compiler, closures excepted, live in its
   arena, so only what they point at is released here. Releasing values can run script code. */
#include <stdlib.h>

#include <span>

#include "Vorn/base/operators.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/compiler/release.h"
#include "Vorn/compiler/services.h"
#include "Vorn/language/source.h"

namespace {

constexpr const char* opcode_names[VORN_OPCODE_COUNT] = {
#define OP(number, name, flags, rules) #name,
#include "Vorn/base/opcodes.def"
#undef OP
};
constexpr uint32_t opcode_flags[VORN_OPCODE_COUNT] = {
#define OP(number, name, flags, rules) flags,
#include "Vorn/base/opcodes.def"
#undef OP
};

/// The entries of a user function's parameter table, the return type's and the variadic one's included.
void free_arg_info(vorn_op_array* op_array)
{
    if (!op_array->arg_info) return;
    bool has_return = op_array->fn_flags & VORN_FN_HAS_RETURN_TYPE;
    vorn_arg_info* first = op_array->arg_info - has_return;
    uint32_t count = op_array->num_args + has_return + ((op_array->fn_flags & VORN_FN_VARIADIC) != 0);
    for (vorn_arg_info& argument : std::span(first, count)) {
        release_if_set(argument.name);
        vorn_type_release(argument.type, false);
    }
    _efree(first);
}

enum class hook { constructor, destructor };
void call_extensions(vorn_op_array* op_array, hook which)
{
    for (vorn_llist_element* element = vorn_extensions.head; element; element = element->next) {
        auto* extension = reinterpret_cast<vorn_extension*>(element->data);
        auto* function = which == hook::constructor ? extension->op_array_ctor : extension->op_array_dtor;
        if (function) function(op_array);
    }
}

} // namespace

const char* vorn_get_opcode_name(uint8_t opcode) { return opcode < VORN_OPCODE_COUNT ? opcode_names[opcode] : nullptr; }
uint32_t vorn_get_opcode_flags(uint8_t opcode) { return opcode < VORN_OPCODE_COUNT ? opcode_flags[opcode] : 0; }

binary_op_type get_binary_op(int opcode)
{
    switch (opcode) {
    case VORN_ADD: return add_function;
    case VORN_SUB: return sub_function;
    case VORN_MUL: return mul_function;
    case VORN_DIV: return div_function;
    case VORN_MOD: return mod_function;
    case VORN_SL: return shift_left_function;
    case VORN_SR: return shift_right_function;
    case VORN_CONCAT:
    case VORN_FAST_CONCAT: return concat_function;
    case VORN_BW_OR: return bitwise_or_function;
    case VORN_BW_AND: return bitwise_and_function;
    case VORN_BW_XOR: return bitwise_xor_function;
    case VORN_POW: return pow_function;
    case VORN_BOOL_XOR: return boolean_xor_function;
    case VORN_IS_NOT_IDENTICAL: return is_not_identical_function;
    case VORN_IS_EQUAL:
    case VORN_CASE: return is_equal_function;
    case VORN_IS_NOT_EQUAL: return is_not_equal_function;
    case VORN_IS_SMALLER: return is_smaller_function;
    case VORN_IS_SMALLER_OR_EQUAL: return is_smaller_or_equal_function;
    case VORN_SPACESHIP: return compare_function;
    default:
#ifdef QEL_CHECKED
        if (vorn_is_arithmetic(uint8_t(opcode))) __builtin_trap(); // an operator that this list lacks
#endif
        return is_identical_function;
    }
}

unary_op_type get_unary_op(int opcode)
{
    switch (opcode) {
    case VORN_BW_NOT: return bitwise_not_function;
    case VORN_BOOL_NOT: return boolean_not_function;
    default: return nullptr;
    }
}

void init_op_array(vorn_op_array* op_array, uint8_t type, int initial_ops_size)
{
    *op_array = {};
    op_array->type = type;
    op_array->opcodes = static_cast<vorn_op*>(_emalloc(initial_ops_size * sizeof(vorn_op)));
    op_array->refcount = static_cast<uint32_t*>(_emalloc(2 * sizeof(uint32_t) + sizeof(void*)));
    *op_array->refcount = 1;
    *shared_cache_slot(op_array) = nullptr;
    op_array->static_variables_ptr = &op_array->static_variables;
    op_array->filename = vorn_string_hold(vorn_get_compiled_filename());
    op_array->cache_size = vorn_op_array_extension_handles * sizeof(void*);
    if (vorn_extension_flags & VORN_EXTENSION_HAS_OP_ARRAY_CTOR) call_extensions(op_array, hook::constructor);
}

namespace {

/// Closures of code that nobody can run any more: closure objects hold copies of their own.
void drop_closures(const vorn_op_array* op_array)
{
    if (!(op_array->fn_flags & VORN_FN_DONE)) return;
    for (const vorn_op& op : std::span(op_array->opcodes, op_array->last))
        if (op.opcode == VORN_DECLARE_LAMBDA_FUNCTION) vorn_hash_del(executor_globals.function_table, vorn_op_literal(&op, op.op1)->str);
}
} // namespace

void destroy_op_array(vorn_op_array* op_array)
{
    if (op_array->static_variables) {
        vorn_array* variables = vorn_map_ptr_get(op_array->static_variables_ptr);
        if (variables && !vorn_array_is_immutable(variables) && --variables->header.refcount == 0) vorn_array_destroy(variables);
    }
    if (op_array->fn_flags & VORN_FN_HEAP_CACHE && op_array->run_time_cache) _efree(op_array->run_time_cache);
    release_if_set(op_array->function_name);
    if (!op_array->refcount || --*op_array->refcount) return;

    // The hooks see a whole op array, so they come before anything shared is freed.
    if (vorn_extension_flags & VORN_EXTENSION_HAS_OP_ARRAY_DTOR && op_array->fn_flags & VORN_FN_DONE) call_extensions(op_array, hook::destructor);
    drop_closures(op_array);
    if (void* cache = *shared_cache_slot(op_array)) _efree(cache);
    _efree(op_array->refcount);
    if (op_array->vars) {
        for (uint32_t i = op_array->last_var; i-- > 0;) vorn_string_release(op_array->vars[i]);
        _efree(op_array->vars);
    }
    if (op_array->literals) {
        for (int32_t i = 0; i < op_array->last_literal; i++) qval_release_plain(&op_array->literals[i]);
        if (!(op_array->fn_flags & VORN_FN_DONE)) _efree(op_array->literals);
    }
    _efree(op_array->opcodes);
    vorn_string_release(op_array->filename);
    release_if_set(op_array->doc_comment);
    release_attributes(op_array->attributes);
    if (op_array->live_range) _efree(op_array->live_range);
    if (op_array->try_catch_array) _efree(op_array->try_catch_array);
    free_arg_info(op_array);
}

void vorn_type_release(vorn_type type, bool persistent)
{
    if (type.type_mask & VORN_TYPE_LIST) {
        auto* list = static_cast<vorn_type_list*>(type.ptr);
        for (uint32_t i = 0; i < list->num_types; i++)
            if (list->types[i].type_mask & VORN_TYPE_NAME) vorn_string_release(static_cast<vorn_string*>(list->types[i].ptr));
        if (!(type.type_mask & VORN_TYPE_ARENA)) vorn_pefree(list, persistent);
    } else if (type.type_mask & VORN_TYPE_NAME) {
        vorn_string_release(static_cast<vorn_string*>(type.ptr));
    }
}

void vorn_free_internal_arg_info(vorn_internal_function* function)
{
    bool has_return = function->fn_flags & VORN_FN_HAS_RETURN_TYPE;
    if (!(has_return || function->fn_flags & VORN_FN_HAS_TYPE_HINTS) || !function->arg_info) return;
    // The return entry stands in front in any case: its name slot counts the required parameters.
    vorn_internal_arg_info* first = function->arg_info - 1;
    uint32_t count = function->num_args + 1 + ((function->fn_flags & VORN_FN_VARIADIC) != 0);
    for (uint32_t i = 0; i < count; i++) vorn_type_release(first[i].type, true);
    free(first);
}

void vorn_function_dtor(qval* slot)
{
    vorn_function* function = slot->func;
    if (function->type != VORN_INTERNAL_FUNCTION) {
        bool is_closure = function->common.fn_flags & VORN_FN_CLOSURE;
        destroy_op_array(&function->op_array);
        if (is_closure) _efree(function);
        return;
    }
    vorn_string_release(function->common.function_name);
    if (!function->common.scope) {
        vorn_free_internal_arg_info(&function->internal_function);
        release_attributes(function->common.attributes);
        function->common.attributes = nullptr;
    }
    if (!(function->common.fn_flags & VORN_FN_DONE)) free(function);
}

void destroy_vorn_function(vorn_function* function)
{
    qval slot;
    qval_set_ptr(&slot, function);
    vorn_function_dtor(&slot);
}
