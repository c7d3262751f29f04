/* ReflectionType, ReflectionNamedType and ReflectionUnionType: declared types of parameters, results and properties. */
#include <bit>

#include "Vorn/compiler/types.h"
#include "ext/reflection/records.h"

namespace {

constexpr uint32_t value_types = 0xFFFFF, one_class = VORN_TYPE_CLASS_ENTRY | VORN_TYPE_NAME;

bool is_mixed(const vorn_type& type) { return (type.type_mask & value_types) == VORN_TYPE_MAY_BE_ANY; }

bool is_union(const vorn_type& type)
{
    const uint32_t types = type.type_mask & value_types & ~VORN_TYPE_MAY_BE_NULL;
    if (type.type_mask & VORN_TYPE_LIST) return true;
    if (type.type_mask & one_class) return types != 0;
    return types != VORN_TYPE_MAY_BE_BOOL && !is_mixed(type) && std::popcount(types) > 1;
}

bool allows_null(reflected_type* self) { return self->type.type_mask & VORN_TYPE_MAY_BE_NULL; }
vorn_string* to_string(reflected_type* self) { return vorn_type_to_string(self->type); }

vorn_string* get_name(reflected_type* self)
{
    vorn_type type = self->type;
    if (self->legacy) type.type_mask &= ~uint32_t(VORN_TYPE_MAY_BE_NULL);
    return vorn_type_to_string(type);
}

bool is_builtin(reflected_type* self) { return !(self->type.type_mask & (VORN_TYPE_CLASS_KINDS | VORN_TYPE_MAY_BE_STATIC)); }

vorn_array* get_types(reflection_record* self, reflected_type* target)
{
    vorn_array* types = vorn_new_array(4);
    const auto append = [&](void* pointer, uint32_t mask) {
        append_made(types, [&](qval* cell) { reflection_make_type(cell, { pointer, mask }, false, self->keeper); });
    };
    const vorn_type& type = target->type;
    if (type.type_mask & VORN_TYPE_LIST) {
        const auto* list = static_cast<const vorn_type_list*>(type.ptr);
        for (uint32_t index = 0; index < list->num_types; index++) append(list->types[index].ptr, list->types[index].type_mask);
    } else if (type.type_mask & one_class)
        append(type.ptr, type.type_mask & one_class);
    for (uint32_t bit : { VORN_TYPE_MAY_BE_STATIC, VORN_TYPE_MAY_BE_CALLABLE, VORN_TYPE_MAY_BE_ITERABLE, VORN_TYPE_MAY_BE_OBJECT,
             VORN_TYPE_MAY_BE_ARRAY, VORN_TYPE_MAY_BE_STRING, VORN_TYPE_MAY_BE_LONG, VORN_TYPE_MAY_BE_DOUBLE })
        if (type.type_mask & bit) append(nullptr, bit);
    if (const uint32_t truth = type.type_mask & VORN_TYPE_MAY_BE_BOOL; truth & VORN_TYPE_MAY_BE_FALSE) append(nullptr, truth);
    if (type.type_mask & VORN_TYPE_MAY_BE_NULL) append(nullptr, VORN_TYPE_MAY_BE_NULL);
    return types;
}

constexpr vorn_function_entry type_methods[] = {
    method<"private final __clone()", reflection_refuse_clone>,
    method<"allowsNull()", on<allows_null>>,
    method<"__toString(): string", on<to_string>>,
    {},
};
constexpr vorn_function_entry named_type_methods[] = {
    method<"getName()", on<get_name>>,
    method<"isBuiltin()", on<is_builtin>>,
    {},
};
constexpr vorn_function_entry union_type_methods[] = { method<"getTypes()", on<get_types>>, {} };

constexpr class_description type_class = {
    .name = "ReflectionType",
    .interfaces = { &vorn_ce_stringable },
    .flags = VORN_CLASS_EXPLICIT_ABSTRACT,
    .methods = type_methods,
    REFLECTION_RECORD,
};
constexpr class_description named_type_class
    = { .name = "ReflectionNamedType", .parent = &reflection_type_ptr, .methods = named_type_methods, REFLECTION_RECORD };
constexpr class_description union_type_class
    = { .name = "ReflectionUnionType", .parent = &reflection_type_ptr, .methods = union_type_methods, REFLECTION_RECORD };

} // namespace

void reflection_make_type(qval* result, vorn_type type, bool legacy, vorn_object* keeper)
{
    type.type_mask &= VORN_TYPE_MASK;
    const bool has_members = is_union(type);
    reflection_record* record = reflection_new(result, has_members ? reflection_union_type_ptr : reflection_named_type_ptr);
    auto* target = static_cast<reflected_type*>(_emalloc(sizeof(reflected_type)));
    *target = { type, legacy && !has_members && !is_mixed(type) };
    if (type.type_mask & VORN_TYPE_NAME) vorn_string_hold(static_cast<vorn_string*>(type.ptr));
    record->target = target;
    record->kind = REFLECTION_KIND_TYPE;
    reflection_keep(record, keeper);
}

void reflection_register_types()
{
    reflection_type_ptr = register_class(type_class);
    reflection_named_type_ptr = register_class(named_type_class);
    reflection_union_type_ptr = register_class(union_type_class);
}
