/* The registry of global constants, and the lookup of constants of every kind.

   A persistent constant's value holds persistent or interned payloads only. Records never move: compiled code and caches keep
   pointers to the values. */
#include "Vorn/api/constants.h"

#include <stdlib.h>

#include <string_view>

#include "Vorn/api/cells.h"
#include "Vorn/api/classes.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/property_names.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/release.h"
#include "Vorn/language/ast.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/properties.h"

namespace {

constexpr std::string_view halt_offset = "__COMPILER_HALT_OFFSET__";
vorn_constant *null_constant, *true_constant, *false_constant;

/// Stands beside the access flags of a class constant while its expression is evaluated.
constexpr uint32_t being_evaluated = 0x80000000;

bool is_halt_offset(const char* name, size_t length) { return std::string_view(name, length) == halt_offset; }

vorn_constant* find_record(const char* name, size_t length)
{
    return static_cast<vorn_constant*>(vorn_hash_str_find_ptr(executor_globals.constants_table, name, length));
}

/// The key of a name: its namespace part in lower case. Held for the caller.
vorn_string* key_of(vorn_string* name, bool persistent)
{
    const char* slash = static_cast<const char*>(memrchr(name->val, '\\', name->len));
    if (!slash) return vorn_string_hold(name);
    vorn_string* key = vorn_string_init(name->val, name->len, persistent);
    vorn_str_tolower(key->val, size_t(slash - name->val));
    return vorn_new_interned_string(key);
}

/// The value that __halt_compiler() left for the running file.
vorn_constant* find_halt_offset(const char* name, size_t length)
{
    if (!vorn_is_executing() || !is_halt_offset(name, length)) return nullptr;
    const char* file = vorn_get_executed_filename();
    vorn_string* key = vorn_mangle_property_name(name, length, file, strlen(file), false);
    vorn_constant* found = find_record(key->val, key->len);
    vorn_string_release(key);
    return found;
}

vorn_constant* find_global(const char* name, size_t length)
{
    if (vorn_constant* found = find_record(name, length)) return found;
    if (vorn_constant* found = find_halt_offset(name, length)) return found;
    return _vorn_get_special_const(name, length);
}

void register_value(const char* name, size_t length, qval value, int flags, int module_number)
{
    vorn_constant constant = { value, vorn_string_init_interned(name, length, flags & VORN_CONSTANT_PERSISTENT) };
    vorn_constant_set_flags(&constant, uint32_t(flags), module_number);
    vorn_register_constant(&constant);
}

qval interned_text(const char* text, size_t length, bool persistent)
{
    qval cell;
    qval_set_string(&cell, vorn_string_init_interned(text, length, persistent));
    return cell;
}

vorn_class_entry* class_of_constant(vorn_string* name, vorn_class_entry* scope, uint32_t flags)
{
    const uint32_t kind = vorn_get_class_fetch_type(name);
    if (kind != VORN_LOOKUP_DEFAULT) return class_in_scope(kind, scope, VORN_LOOKUP_EXCEPTION);
    // For classes this bit would mean something else.
    return vorn_fetch_class(name, flags & ~uint32_t(VORN_CONSTANT_UNQUALIFIED_IN_NAMESPACE));
}

/// Evaluates a constant that is still an expression. The mark on its name finds constants that need themselves.
bool evaluate(vorn_class_constant* constant, const char* class_name, const char* name)
{
    qval* value = &constant->value;
    if (value->type != QVAL_TYPE_CONSTANT_AST) return true;
    if (value->access_flags & being_evaluated) {
        vorn_throw_error(nullptr, "Cannot declare self-referencing constant %s::%s", class_name, name);
        return false;
    }
    value->access_flags |= being_evaluated;
    at_scope_end evaluated([=] { value->access_flags &= ~being_evaluated; });
    return qval_update_constant_ex(value, constant->ce) == 0;
}

qval* find_class_constant(vorn_string* class_name, vorn_string* name, vorn_class_entry* scope, uint32_t flags)
{
    const bool silent = flags & VORN_LOOKUP_SILENT;
    vorn_class_entry* ce = class_of_constant(class_name, scope, flags);
    if (!ce) return nullptr;
    auto* constant = static_cast<vorn_class_constant*>(vorn_hash_find_ptr(&ce->constants_table, name));
    if (!constant) {
        if (!silent) vorn_throw_error(nullptr, "Undefined constant %s::%s", class_name->val, name->val);
        return nullptr;
    }
    if (!vorn_verify_const_access(constant, scope)) {
        if (!silent)
            vorn_throw_error(
                nullptr, "Cannot access %s constant %s::%s", vorn_visibility_name(constant->value.access_flags), class_name->val, name->val);
        return nullptr;
    }
    return evaluate(constant, class_name->val, name->val) ? &constant->value : nullptr;
}

/// `slash` is the last backslash of the name.
vorn_constant* find_namespaced(const char* name, size_t length, const char* slash, uint32_t flags)
{
    vorn_string* key = vorn_string_init(name, length, false);
    vorn_str_tolower(key->val, size_t(slash - name));
    vorn_constant* found = find_record(key->val, key->len);
    vorn_string_release(key);
    if (!found && flags & VORN_CONSTANT_UNQUALIFIED_IN_NAMESPACE) found = find_global(slash + 1, length - size_t(slash + 1 - name));
    return found;
}

} // namespace

int vorn_register_constant(vorn_constant* constant)
{
    const bool persistent = vorn_constant_get_flags(constant) & VORN_CONSTANT_PERSISTENT;
    vorn_string* key = key_of(constant->name, persistent);
    const bool refused = is_halt_offset(key->val, key->len) || (!persistent && _vorn_get_special_const(key->val, key->len))
        || vorn_hash_exists(executor_globals.constants_table, key);
    if (refused) {
        vorn_error(E_WARNING, "Constant %s already defined", key->val);
        vorn_string_release(constant->name);
        if (!persistent) qval_release(&constant->value);
    } else {
        auto* record = static_cast<vorn_constant*>(persistent ? __vorn_malloc(sizeof(vorn_constant)) : _emalloc(sizeof(vorn_constant)));
        *record = *constant;
        vorn_hash_add_ptr(executor_globals.constants_table, key, record);
    }
    vorn_string_release(key);
    return refused ? -1 : 0;
}

void vorn_register_null_constant(const char* name, size_t length, int flags, int module_number)
{
    register_value(name, length, cell_of(false), flags, module_number);
}

void vorn_register_bool_constant(const char* name, size_t length, bool value, int flags, int module_number)
{
    register_value(name, length, cell_of(false, value), flags, module_number);
}

void vorn_register_long_constant(const char* name, size_t length, int64_t value, int flags, int module_number)
{
    register_value(name, length, cell_of(false, value), flags, module_number);
}

void vorn_register_double_constant(const char* name, size_t length, double value, int flags, int module_number)
{
    register_value(name, length, cell_of(false, value), flags, module_number);
}

void vorn_register_stringl_constant(const char* name, size_t length, const char* value, size_t value_length, int flags, int module_number)
{
    register_value(name, length, interned_text(value, value_length, flags & VORN_CONSTANT_PERSISTENT), flags, module_number);
}

void vorn_register_string_constant(const char* name, size_t length, const char* value, int flags, int module_number)
{
    vorn_register_stringl_constant(name, length, value, strlen(value), flags, module_number);
}

qval constant_row::cell() const
{
    switch (kind) {
    case boolean: return cell_of(true, i != 0);
    case integer: return cell_of(true, i);
    case number: return cell_of(true, d);
    case text: return interned_text(s, strlen(s), true);
    default: return cell_of(true);
    }
}

[[gnu::visibility("default")]] void register_constant_rows(const constant_row* rows, size_t count, int module_number)
{
    for (const constant_row* row = rows; row != rows + count && row->name; row++)
        register_value(row->name, strlen(row->name), row->cell(), VORN_CONSTANT_PERSISTENT, module_number);
}

void vorn_unregister_module_constants(int module_number)
{
    vorn_hash_apply_with_argument(
        executor_globals.constants_table,
        [](qval* entry, void* wanted) -> int {
            return vorn_constant_get_module_number(static_cast<vorn_constant*>(entry->ptr)) == *static_cast<uint32_t*>(wanted)
                ? VORN_HASH_APPLY_REMOVE
                : VORN_HASH_APPLY_KEEP;
        },
        &module_number);
}

vorn_constant* _vorn_get_special_const(const char* name, size_t length)
{
    if (length != 4 && length != 5) return nullptr;
    char lower[5];
    for (size_t i = 0; i < length; i++) lower[i] = char(name[i] | 0x20);
    const std::string_view word(lower, length);
    if (word == "true") return true_constant;
    if (word == "null") return null_constant;
    return word == "false" ? false_constant : nullptr;
}

qval* vorn_get_constant_str(const char* name, size_t length)
{
    vorn_constant* found = find_global(name, length);
    return found ? &found->value : nullptr;
}

qval* vorn_get_constant(vorn_string* name)
{
    if (qval* found = vorn_hash_find(executor_globals.constants_table, name)) return &static_cast<vorn_constant*>(found->ptr)->value;
    return vorn_get_constant_str(name->val, name->len);
}

bool vorn_verify_const_access(const vorn_class_constant* constant, const vorn_class_entry* scope)
{
    return vorn_scope_may_use(constant->value.access_flags, constant->ce, scope);
}

qval* vorn_get_constant_ex(vorn_string* full_name, vorn_class_entry* scope, uint32_t flags)
{
    const char* name = full_name->val;
    size_t length = full_name->len;
    if (*name == '\\') {
        name++;
        length--;
    }
    if (const member_name parts({ name, length }); parts) return find_class_constant(parts.class_name, parts.member, scope, flags);
    const char* slash = static_cast<const char*>(memrchr(name, '\\', length));
    vorn_constant* found = slash ? find_namespaced(name, length, slash, flags) : find_global(name, length);
    const bool silent = flags & VORN_LOOKUP_SILENT;
    if (!found) {
        if (!silent) vorn_throw_error(nullptr, "Undefined constant \"%s\"", name);
        return nullptr;
    }
    if (vorn_constant_get_flags(found) & VORN_CONSTANT_DEPRECATED && !silent) vorn_error(E_DEPRECATED, "Constant %s is deprecated", name);
    return &found->value;
}

int qval_update_constant_ex(qval* value, vorn_class_entry* scope)
{
    if (value->type != QVAL_TYPE_CONSTANT_AST) return 0;
    qval expression, result;
    qval_copy(&expression, value); // a class loader can need the same value, and put it in place of the expression
    vorn_ast* tree = vorn_ast_ref_tree(expression.ast);
    int status = 0;
    if (tree->kind == VORN_AST_CONSTANT) {
        const qval* constant = vorn_get_constant_ex(reinterpret_cast<vorn_ast_qval*>(tree)->val.str, scope, tree->attr);
        if (constant)
            qval_copy_or_duplicate(&result, constant);
        else
            status = -1;
    } else
        status = vorn_ast_evaluate(&result, tree, scope);
    if (status == 0) qval_replace(value, &result);
    qval_release(&expression);
    return status;
}

int qval_update_constant(qval* value)
{
    return qval_update_constant_ex(value, vorn_is_executing() ? vorn_get_executed_scope() : compiler_globals.active_class_entry);
}

void vorn_free_constant(qval* entry)
{
    auto* constant = static_cast<vorn_constant*>(entry->ptr);
    const bool persistent = vorn_constant_get_flags(constant) & VORN_CONSTANT_PERSISTENT;
    release_value(&constant->value, persistent);
    release_if_set(constant->name);
    vorn_pefree(constant, persistent);
}

void vorn_startup_constants()
{
    executor_globals.constants_table = static_cast<vorn_array*>(__vorn_malloc(sizeof(vorn_array)));
    _vorn_hash_init(executor_globals.constants_table, 1024, vorn_free_constant, true);
}

void vorn_shutdown_constants()
{
    vorn_hash_destroy(executor_globals.constants_table);
    free(executor_globals.constants_table);
}

void vorn_register_standard_constants()
{
#define ROW(name)        \
    {                    \
#name, int(name) \
    }
    static constexpr constant_row rows[]
        = { ROW(E_ERROR), ROW(E_RECOVERABLE_ERROR), ROW(E_WARNING), ROW(E_PARSE), ROW(E_NOTICE), ROW(E_STRICT), ROW(E_DEPRECATED), ROW(E_CORE_ERROR),
              ROW(E_CORE_WARNING), ROW(E_COMPILE_ERROR), ROW(E_COMPILE_WARNING), ROW(E_USER_ERROR), ROW(E_USER_WARNING), ROW(E_USER_NOTICE),
              ROW(E_USER_DEPRECATED), ROW(E_ALL), { "DEBUG_BACKTRACE_PROVIDE_OBJECT", 1 }, { "DEBUG_BACKTRACE_IGNORE_ARGS", 2 },
              { "VORN_THREAD_SAFE", false }, { "VORN_DEBUG_BUILD", false }, { "TRUE", true }, { "FALSE", false }, { "NULL", nullptr } };
#undef ROW
    register_constants(rows, 0);
    true_constant = find_record(VORN_LITERAL("TRUE"));
    false_constant = find_record(VORN_LITERAL("FALSE"));
    null_constant = find_record(VORN_LITERAL("NULL"));
}
