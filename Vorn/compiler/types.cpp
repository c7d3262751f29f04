/* Declared types: from the syntax tree to vorn_type, and back to text.

   Value types are bits of the mask; class names hang on the pointer, one by itself, several in a list. */
#include "Vorn/compiler/types.h"

#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/services.h"
#include "Vorn/language/source.h"

namespace {

struct named_type {
    const char* name;
    uint32_t mask;
};
constexpr named_type builtin_types[] = {
    { "null", VORN_TYPE_MAY_BE_NULL },
    { "false", VORN_TYPE_MAY_BE_FALSE },
    { "int", VORN_TYPE_MAY_BE_LONG },
    { "float", VORN_TYPE_MAY_BE_DOUBLE },
    { "string", VORN_TYPE_MAY_BE_STRING },
    { "bool", VORN_TYPE_MAY_BE_BOOL },
    { "void", VORN_TYPE_MAY_BE_VOID },
    { "iterable", VORN_TYPE_MAY_BE_ITERABLE },
    { "object", VORN_TYPE_MAY_BE_OBJECT },
    { "mixed", VORN_TYPE_MAY_BE_ANY },
};

/// Names that look like a type but are classes, and what was probably meant.
struct confusable_type {
    const char* name;
    const char* meant;
};
constexpr confusable_type confusable_types[] = { { "boolean", "bool" }, { "integer", "int" }, { "double", "float" }, { "resource", nullptr } };

uint32_t builtin_type_mask(const vorn_string* name)
{
    for (const named_type& type : builtin_types)
        if (vorn_string_equals_bytes_ci(name, type.name, strlen(type.name))) return type.mask;
    return 0;
}

bool is_imported(const vorn_string* name)
{
    const vorn_array* imports = compiler_globals.file_context.imports;
    return imports && vorn_hash_str_find_ptr_lc(imports, name->val, name->len);
}

void warn_about_confusable_type(const vorn_string* written, const vorn_string* resolved)
{
    for (const confusable_type& type : confusable_types) {
        if (!vorn_string_equals_bytes(written, type.name, strlen(type.name)) || is_imported(written)) continue;
        const char* tail = compiler_globals.file_context.current_namespace ? " or import the class with \"use\"" : "";
        if (type.meant)
            vorn_error(E_COMPILE_WARNING,
                "\"%s\" will be interpreted as a class name. Did you mean \"%s\"? Write \"\\%s\"%s to suppress this warning", written->val,
                type.meant, resolved->val, tail);
        else
            vorn_error(E_COMPILE_WARNING,
                "\"%s\" is not a supported builtin type and will be interpreted as a class name. Write \"\\%s\"%s to suppress this warning",
                written->val, resolved->val, tail);
    }
}

vorn_type type_of_mask(uint32_t mask) { return { nullptr, mask }; }

vorn_type compile_class_type(vorn_ast* ast)
{
    vorn_string* name = vorn_ast_get_str(ast);
    uint32_t fetch_type = vorn_get_class_fetch_type_ast(ast);
    if (fetch_type != VORN_LOOKUP_DEFAULT) {
        vorn_ensure_valid_class_fetch_type(fetch_type);
        return { vorn_string_hold(name), VORN_TYPE_NAME };
    }
    vorn_string* resolved = vorn_resolve_class_name_ast(ast);
    vorn_check_reserved_class_name(resolved);
    if (ast->attr == VORN_NAME_NOT_FULLY_QUALIFIED) warn_about_confusable_type(name, resolved);
    return { vorn_new_interned_string(resolved), VORN_TYPE_NAME };
}

/// The types inside a type, itself included when it names one class.
struct class_types {
    const vorn_type* first;
    uint32_t count;
    const vorn_type* begin() const { return first; }
    const vorn_type* end() const { return first + count; }
};
class_types classes_of(const vorn_type& type)
{
    if (type.type_mask & VORN_TYPE_LIST)
        return { (static_cast<vorn_type_list*>(type.ptr))->types, (static_cast<vorn_type_list*>(type.ptr))->num_types };
    return { &type, type.type_mask & (VORN_TYPE_NAME | VORN_TYPE_CLASS_ENTRY) ? 1u : 0u };
}
const vorn_string* class_name_of(const vorn_type& type)
{
    return type.type_mask & VORN_TYPE_CLASS_ENTRY ? (static_cast<vorn_class_entry*>(type.ptr))->name : static_cast<vorn_string*>(type.ptr);
}
bool names_class(const vorn_type& type, const char* name)
{
    for (const vorn_type& single : classes_of(type))
        if (vorn_string_equals_bytes_ci(class_name_of(single), name, strlen(name))) return true;
    return false;
}

/// Adds a class to a union: the second one turns the type into a list.
void add_class(vorn_type* type, const vorn_type& single, bool use_arena)
{
    class_types present = classes_of(*type);
    if (present.count == 0) {
        type->ptr = single.ptr;
        type->type_mask |= VORN_TYPE_NAME;
        return;
    }
    size_t size = sizeof(vorn_type_list) + present.count * sizeof(vorn_type);
    auto* list = static_cast<vorn_type_list*>(use_arena ? vorn_arena_alloc(&compiler_globals.arena, size) : _emalloc(size));
    list->num_types = present.count + 1;
    for (uint32_t i = 0; i < present.count; i++) list->types[i] = { present.first[i].ptr, VORN_TYPE_NAME };
    list->types[present.count] = { single.ptr, VORN_TYPE_NAME };
    if (type->type_mask & VORN_TYPE_LIST && !use_arena) _efree(type->ptr);
    type->ptr = list;
    type->type_mask = (type->type_mask & ~VORN_TYPE_NAME) | VORN_TYPE_LIST | (use_arena ? VORN_TYPE_ARENA : 0);
}

[[noreturn]] void duplicate_type(const vorn_type& type)
{
    vorn_error_noreturn(E_COMPILE_ERROR, "Duplicate type %s is redundant", vorn_type_to_string(type)->val);
}

vorn_type compile_union(vorn_ast* ast, bool use_arena)
{
    vorn_type type = {};
    for (vorn_ast* member : vorn_ast_list_children(ast)) {
        vorn_type single = vorn_compile_single_typename(member);
        uint32_t mask = single.type_mask & ~static_cast<uint32_t>(VORN_TYPE_NAME);
        if (mask == VORN_TYPE_MAY_BE_ANY) vorn_error_noreturn(E_COMPILE_ERROR, "Type mixed can only be used as a standalone type");
        if (uint32_t twice = type.type_mask & mask) duplicate_type(type_of_mask(twice));
        type.type_mask |= mask;
        if (!(single.type_mask & VORN_TYPE_NAME)) continue;
        if (names_class(type, (static_cast<vorn_string*>(single.ptr))->val)) duplicate_type(single);
        add_class(&type, single, use_arena);
    }
    return type;
}

[[noreturn]] void refuse_type(const vorn_type& type, const char* format)
{
    vorn_error_noreturn(E_COMPILE_ERROR, format, vorn_type_to_string(type)->val);
}

void check_combination(const vorn_type& type, bool is_marked_nullable)
{
    uint32_t mask = type.type_mask & ~(VORN_TYPE_CLASS_KINDS | VORN_TYPE_ARENA);
    bool has_class = classes_of(type).count != 0;
    if (mask & VORN_TYPE_MAY_BE_ITERABLE && mask & VORN_TYPE_MAY_BE_ARRAY)
        refuse_type(type, "Type %s contains both iterable and array, which is redundant");
    if (mask & VORN_TYPE_MAY_BE_ITERABLE && names_class(type, "Traversable"))
        refuse_type(type, "Type %s contains both iterable and Traversable, which is redundant");
    if (mask == VORN_TYPE_MAY_BE_ANY && is_marked_nullable)
        vorn_error_noreturn(E_COMPILE_ERROR, "Type mixed cannot be marked as nullable since mixed already includes null");
    if (mask & VORN_TYPE_MAY_BE_OBJECT && (has_class || mask & VORN_TYPE_MAY_BE_STATIC))
        refuse_type(type, "Type %s contains both object and a class type, which is redundant");
    if (mask & VORN_TYPE_MAY_BE_VOID && (has_class || mask != VORN_TYPE_MAY_BE_VOID))
        vorn_error_noreturn(E_COMPILE_ERROR, "Void can only be used as a standalone type");
    if (has_class) return;
    if (mask == VORN_TYPE_MAY_BE_NULL) vorn_error_noreturn(E_COMPILE_ERROR, "Null can not be used as a standalone type");
    if ((mask & ~VORN_TYPE_MAY_BE_NULL) == VORN_TYPE_MAY_BE_FALSE) vorn_error_noreturn(E_COMPILE_ERROR, "False can not be used as a standalone type");
}

void append_item(smart_str* text, const char* item, size_t length)
{
    if (text->s) smart_str_appendc(text, '|');
    smart_str_appendl(text, item, length);
}
void append_item(smart_str* text, const char* item) { append_item(text, item, strlen(item)); }

const vorn_string* resolve_in_scope(const vorn_string* name, const vorn_class_entry* scope)
{
    if (!scope) return name;
    if (vorn_string_equals_literal_ci(name, "self")) return scope->name;
    if (vorn_string_equals_literal_ci(name, "parent") && scope->parent)
        return scope->ce_flags & VORN_CLASS_RESOLVED_PARENT ? scope->parent->name : scope->parent_name;
    return name;
}

} // namespace

vorn_type vorn_compile_single_typename(vorn_ast* ast)
{
    if (ast->kind == VORN_AST_TYPE) {
        uint32_t code = ast->attr & ~VORN_AST_NULLABLE;
        if (code == VORN_AST_TYPE_STATIC) vorn_ensure_valid_class_fetch_type(VORN_LOOKUP_STATIC);
        return type_of_mask(code == VORN_AST_TYPE_MIXED ? static_cast<uint32_t>(VORN_TYPE_MAY_BE_ANY) : 1u << code);
    }
    vorn_string* name = vorn_ast_get_str(ast);
    uint32_t mask = builtin_type_mask(name);
    if (!mask) return compile_class_type(ast);
    if (ast->attr != VORN_NAME_NOT_FULLY_QUALIFIED)
        vorn_error_noreturn(E_COMPILE_ERROR, "Type declaration '%s' must be unqualified", vorn_string_tolower(name)->val);
    return type_of_mask(mask);
}

vorn_type vorn_compile_typename(vorn_ast* ast, bool force_allow_null, bool use_arena)
{
    uint16_t written = ast->attr;
    bool is_marked_nullable = written & VORN_AST_NULLABLE;
    ast->attr &= ~VORN_AST_NULLABLE;
    vorn_type type = ast->kind == VORN_AST_TYPE_UNION ? compile_union(ast, use_arena) : vorn_compile_single_typename(ast);
    ast->attr = written; // promoted parameters compile their type twice
    if (is_marked_nullable || force_allow_null) type.type_mask |= VORN_TYPE_MAY_BE_NULL;
    check_combination(type, is_marked_nullable);
    return type;
}

vorn_string* vorn_type_to_string_resolved(vorn_type type, vorn_class_entry* scope)
{
    smart_str text = {};
    for (const vorn_type& single : classes_of(type)) {
        const vorn_string* name = resolve_in_scope(class_name_of(single), scope);
        append_item(&text, name->val, name->len);
    }

    uint32_t mask = type.type_mask;
    if (mask & VORN_TYPE_MAY_BE_STATIC) {
        // While a function runs, static means the class it was called on.
        vorn_class_entry* called = scope && !vorn_is_compiling() ? vorn_get_called_scope(executor_globals.current_execute_data) : nullptr;
        called ? append_item(&text, called->name->val, called->name->len) : append_item(&text, "static");
    }
    if ((mask & VORN_TYPE_MAY_BE_ANY) == VORN_TYPE_MAY_BE_ANY) {
        append_item(&text, "mixed");
        return smart_str_extract(&text);
    }
    constexpr named_type order[] = {
        { "callable", VORN_TYPE_MAY_BE_CALLABLE },
        { "iterable", VORN_TYPE_MAY_BE_ITERABLE },
        { "object", VORN_TYPE_MAY_BE_OBJECT },
        { "array", VORN_TYPE_MAY_BE_ARRAY },
        { "string", VORN_TYPE_MAY_BE_STRING },
        { "int", VORN_TYPE_MAY_BE_LONG },
        { "float", VORN_TYPE_MAY_BE_DOUBLE },
    };
    for (const named_type& item : order)
        if (mask & item.mask) append_item(&text, item.name);
    if ((mask & VORN_TYPE_MAY_BE_BOOL) == VORN_TYPE_MAY_BE_BOOL)
        append_item(&text, "bool");
    else if (mask & VORN_TYPE_MAY_BE_FALSE)
        append_item(&text, "false");
    if (mask & VORN_TYPE_MAY_BE_VOID) append_item(&text, "void");

    if (mask & VORN_TYPE_MAY_BE_NULL) {
        bool is_single = text.s && !memchr(text.s->val, '|', text.s->len);
        if (!is_single) {
            append_item(&text, "null");
        } else {
            vorn_string* nullable = vorn_string_concat2("?", 1, text.s->val, text.s->len);
            smart_str_free(&text);
            return nullable;
        }
    }
    return smart_str_extract(&text);
}

vorn_string* vorn_type_to_string(vorn_type type) { return vorn_type_to_string_resolved(type, nullptr); }

void vorn_mark_function_as_generator()
{
    vorn_op_array* function = compiler_globals.active_op_array;
    if (!function->function_name) vorn_error_noreturn(E_COMPILE_ERROR, "The \"yield\" expression can only be used inside a function");
    if (function->fn_flags & VORN_FN_HAS_RETURN_TYPE) {
        vorn_type type = function->arg_info[-1].type;
        bool valid = type.type_mask & (VORN_TYPE_MAY_BE_ITERABLE | VORN_TYPE_MAY_BE_OBJECT);
        for (const char* name : { "Traversable", "Iterator", "Generator" }) valid = valid || names_class(type, name);
        if (!valid)
            vorn_error_noreturn(E_COMPILE_ERROR, "Generator return type must be a supertype of Generator, %s given", vorn_type_to_string(type)->val);
    }
    function->fn_flags |= VORN_FN_GENERATOR;
}
