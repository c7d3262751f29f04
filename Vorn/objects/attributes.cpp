/* Lists of attributes, the attribute classes that the engine itself knows, and the class Attribute.

   A list holds the attributes of an element and of its parameters, told apart by their offset. Its records and strings live as long as
   the list: in the request heap for scripts, in system memory for built-in classes. */
#include "Vorn/compiler/attributes.h"

#include <stdlib.h>

#include "Vorn/api/class_builder.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/compiler/release.h"

vorn_class_entry* vorn_ce_attribute;

namespace {

vorn_array internal_attributes; // lower-case class name -> vorn_internal_attribute*

void free_attribute(qval* entry)
{
    auto* attribute = static_cast<vorn_attribute*>(entry->ptr);
    const bool persistent = attribute->flags & VORN_ATTRIBUTE_PERSISTENT;
    vorn_string_release(attribute->name);
    vorn_string_release(attribute->lcname);
    for (uint32_t i = 0; i < attribute->argc; i++) {
        release_if_set(attribute->args[i].name);
        release_value(&attribute->args[i].value, persistent);
    }
    vorn_pefree(attribute, persistent);
}

vorn_array* new_list(bool persistent)
{
    auto* list = static_cast<vorn_array*>(vorn_pemalloc(sizeof(vorn_array), persistent));
    _vorn_hash_init(list, 8, free_attribute, persistent);
    return list;
}

vorn_string* in_memory_of_record(vorn_string* string, bool persistent)
{
    const bool is_persistent = string->header.type_info & VORN_PERSISTENT;
    if (vorn_string_is_interned(string) || is_persistent == persistent) return vorn_string_hold(string);
    return vorn_string_init(string->val, string->len, persistent);
}

vorn_attribute* find(vorn_array* attributes, std::string_view name, uint32_t offset)
{
    if (!attributes) return nullptr;
    for (vorn_element bucket : elements(attributes)) {
        auto* attribute = static_cast<vorn_attribute*>(bucket.val.ptr);
        if (attribute->offset == offset && vorn_string_equals_bytes(attribute->lcname, name.data(), name.size())) return attribute;
    }
    return nullptr;
}

// --- The class Attribute

void validate_flags(vorn_attribute* attribute, uint32_t, vorn_class_entry*)
{
    qval flags;
    if (attribute->argc == 0 || vorn_get_attribute_value(&flags, attribute, 0, nullptr) != 0) return;
    if (flags.type != QVAL_TYPE_LONG)
        vorn_error_noreturn(E_ERROR, "Attribute::__construct(): Argument #1 ($flags) must be of type int, %s given", vorn_qval_type_name(&flags));
    if (uint64_t(flags.lval) > VORN_ATTRIBUTE_FLAGS) vorn_error_noreturn(E_ERROR, "Invalid attribute flags specified");
}

void construct(vorn_object* self, std::optional<int64_t> flags)
{
    qval* property = &self->properties_table[0];
    qval_set_int(property, flags.value_or(VORN_ATTRIBUTE_TARGET_ALL));
    property->uninitialised = 0;
}

constexpr vorn_function_entry attribute_methods[] = { method<"__construct(int $flags = Attribute::TARGET_ALL)", construct>, {} };
constexpr class_property attribute_properties[] = { property<"public int $flags">, {} };
constexpr class_constant attribute_constants[] = {
    { "TARGET_CLASS", VORN_ATTRIBUTE_TARGET_CLASS },
    { "TARGET_FUNCTION", VORN_ATTRIBUTE_TARGET_FUNCTION },
    { "TARGET_METHOD", VORN_ATTRIBUTE_TARGET_METHOD },
    { "TARGET_PROPERTY", VORN_ATTRIBUTE_TARGET_PROPERTY },
    { "TARGET_CLASS_CONSTANT", VORN_ATTRIBUTE_TARGET_CLASS_CONSTANT },
    { "TARGET_PARAMETER", VORN_ATTRIBUTE_TARGET_PARAMETER },
    { "TARGET_ALL", VORN_ATTRIBUTE_TARGET_ALL },
    { "IS_REPEATABLE", VORN_ATTRIBUTE_IS_REPEATABLE },
    {},
};
constexpr class_description attribute_class = {
    .name = "Attribute",
    .flags = VORN_CLASS_FINAL,
    .methods = attribute_methods,
    .properties = attribute_properties,
    .constants = attribute_constants,
};

} // namespace

vorn_attribute* vorn_add_attribute(vorn_array** attributes, vorn_string* name, uint32_t argc, uint32_t flags, uint32_t offset, uint32_t lineno)
{
    const bool persistent = flags & VORN_ATTRIBUTE_PERSISTENT;
    if (!*attributes) *attributes = new_list(persistent);
    auto* attribute = static_cast<vorn_attribute*>(vorn_pemalloc(offsetof(vorn_attribute, args) + argc * sizeof(vorn_attribute_arg), persistent));
    attribute->name = in_memory_of_record(name, persistent);
    attribute->lcname = vorn_string_tolower_ex(attribute->name, persistent);
    attribute->flags = flags;
    attribute->lineno = lineno;
    attribute->offset = offset;
    attribute->argc = argc;
    for (uint32_t i = 0; i < argc; i++) {
        attribute->args[i].name = nullptr;
        qval_set_undef(&attribute->args[i].value);
    }
    qval entry;
    qval_set_ptr(&entry, attribute);
    vorn_hash_next_index_insert(*attributes, &entry);
    return attribute;
}

vorn_attribute* vorn_get_attribute(vorn_array* attributes, vorn_string* lcname) { return find(attributes, view(lcname), 0); }
vorn_attribute* vorn_get_attribute_str(vorn_array* attributes, const char* name, size_t length) { return find(attributes, { name, length }, 0); }
vorn_attribute* vorn_get_parameter_attribute(vorn_array* attributes, vorn_string* lcname, uint32_t offset)
{
    return find(attributes, view(lcname), offset + 1);
}
vorn_attribute* vorn_get_parameter_attribute_str(vorn_array* attributes, const char* name, size_t length, uint32_t offset)
{
    return find(attributes, { name, length }, offset + 1);
}

int vorn_get_attribute_value(qval* result, vorn_attribute* attribute, uint32_t i, vorn_class_entry* scope)
{
    if (i >= attribute->argc) return -1;
    qval_copy_or_duplicate(result, &attribute->args[i].value);
    if (result->type != QVAL_TYPE_CONSTANT_AST || qval_update_constant_ex(result, scope) == 0) return 0;
    qval_release(result);
    return -1;
}

vorn_string* vorn_get_attribute_target_names(uint32_t targets)
{
    constexpr const char* names[] = { "class", "function", "method", "property", "class constant", "parameter" };
    smart_str text = {};
    for (uint32_t i = 0; i < std::size(names); i++) {
        if (!(targets & 1u << i)) continue;
        if (text.s) smart_str_appends(&text, ", ");
        smart_str_appends(&text, names[i]);
    }
    return smart_str_extract(&text);
}

bool vorn_is_attribute_repeated(vorn_array* attributes, vorn_attribute* attribute)
{
    for (vorn_element bucket : elements(attributes)) {
        auto* other = static_cast<vorn_attribute*>(bucket.val.ptr);
        if (other != attribute && other->offset == attribute->offset && vorn_string_equals(other->lcname, attribute->lcname)) return true;
    }
    return false;
}

vorn_internal_attribute* vorn_internal_attribute_register(vorn_class_entry* ce, uint32_t flags)
{
    if (ce->type != VORN_INTERNAL_CLASS) vorn_error_noreturn(E_ERROR, "Only internal classes can be registered as compiler attribute");
    auto* record = static_cast<vorn_internal_attribute*>(__vorn_malloc(sizeof(vorn_internal_attribute)));
    *record = { ce, flags, nullptr };
    vorn_string* lcname = vorn_string_tolower_ex(ce->name, true);
    vorn_hash_update_ptr(&internal_attributes, lcname, record);
    vorn_string_release(lcname);
    vorn_attribute* mark = vorn_add_attribute(&ce->attributes, vorn_ce_attribute->name, 1, VORN_ATTRIBUTE_PERSISTENT, 0, 0);
    qval_set_int(&mark->args[0].value, flags);
    return record;
}

vorn_internal_attribute* vorn_internal_attribute_get(vorn_string* lcname)
{
    return static_cast<vorn_internal_attribute*>(vorn_hash_find_ptr(&internal_attributes, lcname));
}

void vorn_attributes_shutdown() { vorn_hash_destroy(&internal_attributes); }

void vorn_register_attribute_ce()
{
    _vorn_hash_init(
        &internal_attributes, 8, [](qval* entry) { free(entry->ptr); }, true);
    vorn_ce_attribute = register_class(attribute_class);
    vorn_internal_attribute_register(vorn_ce_attribute, VORN_ATTRIBUTE_TARGET_CLASS)->validator = validate_flags;
}
