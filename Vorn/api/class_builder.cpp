/* Registers a built-in class from its description. */
#include "Vorn/api/class_builder.h"

#include "Vorn/api/properties.h"
#include "Vorn/api/register.h"
#include "Vorn/base/hash.h"

void native::intern_class_names(vorn_type& type)
{
    const char* names = static_cast<const char*>(type.ptr);
    if (!strchr(names, '|')) {
        type.ptr = vorn_string_init_interned(names, strlen(names), true);
        return;
    }
    uint32_t count = 1;
    for (const char* c = names; *c; c++) count += *c == '|';
    auto* list = static_cast<vorn_type_list*>(__vorn_malloc(sizeof(vorn_type_list) + (count - 1) * sizeof(vorn_type)));
    list->num_types = count;
    for (uint32_t i = 0; i < count; i++) {
        const size_t length = strcspn(names, "|");
        list->types[i] = { vorn_string_init_interned(names, length, true), VORN_TYPE_NAME };
        names += length + 1;
    }
    type.ptr = list;
    type.type_mask = (type.type_mask & ~uint32_t(VORN_TYPE_CLASS_KINDS)) | VORN_TYPE_LIST;
}

namespace {

qval default_of(const class_property& property)
{
    qval value;
    const char* text = property.default_text;
    switch (property.kind) {
    case native::default_kind::required:
        if (vorn_type_is_set(property.type))
            qval_set_undef(&value);
        else
            qval_set_null(&value);
        break;
    case native::default_kind::literal:
        if (property.type.type_mask & VORN_TYPE_MAY_BE_DOUBLE)
            qval_set_double(&value, std::bit_cast<double>(property.literal));
        else if (*text == '[')
            qval_set_empty_array(&value);
        else if (*text == '"')
            qval_set_empty_string(&value);
        else if (*text == 't' || *text == 'f')
            qval_set_bool(&value, property.literal);
        else
            qval_set_int(&value, property.literal);
        break;
    case native::default_kind::string: qval_set_string(&value, vorn_string_init_interned(text + 1, strlen(text) - 2, true)); break;
    default: qval_set_null(&value);
    }
    return value;
}

void declare(vorn_class_entry* ce, const class_property& property)
{
    qval value = default_of(property);
    vorn_type type = property.type;
    type.type_mask &= VORN_TYPE_MASK;
    if (type.ptr) native::intern_class_names(type);
    vorn_string* name = vorn_string_init_interned(property.name, strlen(property.name), true);
    vorn_declare_typed_property(ce, name, &value, int(property.flags), nullptr, type);
}

} // namespace

[[gnu::visibility("default")]] vorn_class_entry* register_class(const class_description& description)
{
    vorn_class_entry template_class;
    vorn_init_class_template(&template_class, description.name, description.methods);
    template_class.ce_flags = description.flags;
    template_class.create_object = description.create_object;
    if (description.interface_gets_implemented) template_class.interface_gets_implemented = description.interface_gets_implemented;
    template_class.get_iterator = description.get_iterator;
    template_class.serialize = description.serialize;
    template_class.unserialize = description.unserialize;
    vorn_class_entry* ce = vorn_register_internal_class_ex(&template_class, description.parent ? *description.parent : nullptr);

    for (const class_constant* constant = description.constants; constant && constant->name; constant++) {
        qval value = constant->cell();
        vorn_declare_class_constant(ce, constant->name, strlen(constant->name), &value);
    }
    for (const class_property* property = description.properties; property && property->name; property++) declare(ce, *property);
    for (vorn_class_entry** interface : description.interfaces)
        if (interface) vorn_class_implements(ce, 1, *interface);
    return ce;
}
