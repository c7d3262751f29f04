/* ReflectionProperty and ReflectionClassConstant. */
#include "Vorn/objects/properties.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/parse.h"
#include "ext/reflection/records.h"

namespace {

void fill(reflection_record* record, vorn_class_entry* ce, vorn_string* name, vorn_property_info* info)
{
    auto* target = static_cast<reflected_property*>(_emalloc(sizeof(reflected_property)));
    *target = { info, vorn_string_hold(name) };
    reflection_forget(record);
    reflection_set_property(record, 0, vorn_string_hold(name));
    reflection_set_property(record, 1, vorn_string_hold(info ? info->ce->name : ce->name));
    record->target = target;
    record->ce = ce;
    record->kind = REFLECTION_KIND_PROPERTY;
    record->ignores_visibility = false;
}

void construct(reflection_record* self, qval* object_or_class, vorn_string* name)
{
    vorn_class_entry* ce = reflection_class_of(object_or_class);
    if (!ce) return;
    auto* info = static_cast<vorn_property_info*>(vorn_hash_find_ptr(&ce->properties_info, name));
    bool exists = info && !reflection_is_hidden(info, ce);
    if (!info && object_or_class->type == QVAL_TYPE_OBJECT) {
        vorn_array* properties = object_or_class->obj->handlers->get_properties(object_or_class->obj);
        exists = properties && vorn_hash_exists(properties, name);
    }
    if (!exists) return reflection_throw("Property %s::$%s does not exist", ce->name->val, name->val);
    fill(self, ce, name, info);
}

// --- What it is like

template <uint32_t Flag> bool has_flag(reflected_property* self) { return self->flags() & Flag; }
vorn_string* get_name(reflected_property* self) { return vorn_string_hold(self->name); }
bool is_default(reflected_property* self) { return self->info; }
int64_t get_modifiers(reflected_property* self) { return self->flags() & (VORN_ACC_VISIBILITY | VORN_ACC_STATIC); }

void get_declaring_class(reflection_record* self, reflected_property* target, qval* result)
{
    vorn_reflection_class_factory(target->info ? target->info->ce : self->ce, result);
}

vorn_string* get_doc_comment(reflected_property* self) { return self->info ? hold(self->info->doc_comment) : nullptr; }
void set_accessible(reflection_record* self, bool accessible) { self->ignores_visibility = accessible; }
bool has_type(reflected_property* self) { return self->info && vorn_type_is_set(self->info->type); }

void get_type(reflected_property* self, qval* result)
{
    if (has_type(self)) reflection_make_type(result, self->info->type, true, nullptr);
}

bool has_default_value(reflected_property* self) { return self->info && reflection_default_cell(self->info)->type != QVAL_TYPE_UNDEF; }
void get_default_value(reflected_property* self, qval* result)
{
    if (has_default_value(self)) reflection_evaluate(result, reflection_default_cell(self->info), self->info->ce, self->info);
}

vorn_array* get_attributes(reflected_property* self, vorn_string* name, int64_t flags)
{
    const vorn_property_info* info = self->info;
    if (!info) return VORN_EMPTY_ARRAY;
    return reflection_read_attributes(
        { info->attributes, 0, info->ce, VORN_ATTRIBUTE_TARGET_PROPERTY, reflection_file_of(info->ce), nullptr }, name, flags);
}

// --- Its value

bool may_access(const reflection_record* self, const reflected_property* target)
{
    if (target->flags() & VORN_ACC_PUBLIC || self->ignores_visibility) return true;
    reflection_throw("Cannot access non-public property %s::$%s", self->ce->name->val, target->name->val);
    return false;
}

bool accepts(const reflection_record* self, const reflected_property* target, const vorn_object* object)
{
    if (!object)
        vorn_argument_type_error(1, "must be provided for instance properties");
    else if (!instanceof_function(object->ce, target->info ? target->info->ce : self->ce))
        reflection_throw("Given object is not an instance of the class this property was declared in");
    else
        return true;
    return false;
}

void get_value(reflection_record* self, reflected_property* target, vorn_object* object, qval* result)
{
    if (!may_access(self, target)) return;
    if (target->flags() & VORN_ACC_STATIC) {
        if (const qval* value = vorn_read_static_property_ex(self->ce, target->name, false)) qval_copy_deref(result, value);
        return;
    }
    if (!accepts(self, target, object)) return;
    qval buffer;
    qval_set_undef(&buffer);
    const qval* value = vorn_read_property_ex(self->ce, object, target->name, false, &buffer);
    if (value->type != QVAL_TYPE_UNDEF) qval_copy_deref(result, value);
    if (value == &buffer) qval_release(&buffer);
}

/// Static properties take the value alone, or behind an argument that is ignored.
void set_value(vorn_execute_data* frame, qval*)
{
    auto* self = reflection_record::from(frame->This.obj);
    auto* target = static_cast<reflected_property*>(reflection_target(self));
    if (!target || !may_access(self, target)) return;
    const uint32_t count = vorn_frame_num_args(frame);
    qval *object, *value;
    if (target->flags() & VORN_ACC_STATIC) {
        if (vorn_parse_parameters_ex(VORN_PARSE_PARAMS_QUIET, count, "z", &value) != 0 && vorn_parse_parameters(count, "zz", &object, &value) != 0)
            return;
        vorn_update_static_property_ex(self->ce, target->name, value);
    } else if (vorn_parse_parameters(count, "oz", &object, &value) == 0)
        vorn_update_property_ex(self->ce, object->obj, target->name, value);
}

bool is_initialized(reflection_record* self, reflected_property* target, vorn_object* object)
{
    if (!may_access(self, target)) return false;
    if (target->flags() & VORN_ACC_STATIC) {
        const qval* value = vorn_read_static_property_ex(self->ce, target->name, true);
        return value && value->type != QVAL_TYPE_UNDEF;
    }
    if (!accepts(self, target, object)) return false;
    return as_class(self->ce, [=] { return object->handlers->has_property(object, target->name, VORN_PROPERTY_EXISTS, nullptr); });
}

constexpr vorn_function_entry property_methods[] = {
    method<"private final __clone()", reflection_refuse_clone>,
    method<"__construct(object|string $class, string $property)", construct>,
    method<"__toString(): string", on<reflection_property_text>>,
    method<"getName()", on<get_name>>,
    method<"getValue(?object $object = null)", on<get_value>>,
    raw_method<"setValue($objectOrValue, $value = ?)", set_value>,
    method<"isInitialized(?object $object = null)", on<is_initialized>>,
    method<"isPublic()", on<has_flag<VORN_ACC_PUBLIC>>>,
    method<"isPrivate()", on<has_flag<VORN_ACC_PRIVATE>>>,
    method<"isProtected()", on<has_flag<VORN_ACC_PROTECTED>>>,
    method<"isStatic()", on<has_flag<VORN_ACC_STATIC>>>,
    method<"isDefault()", on<is_default>>,
    method<"isPromoted()", on<has_flag<VORN_ACC_PROMOTED>>>,
    method<"getModifiers()", on<get_modifiers>>,
    method<"getDeclaringClass()", on<get_declaring_class>>,
    method<"getDocComment()", on<get_doc_comment>>,
    method<"setAccessible(bool $accessible)", set_accessible>,
    method<"getType()", on<get_type>>,
    method<"hasType()", on<has_type>>,
    method<"hasDefaultValue()", on<has_default_value>>,
    method<"getDefaultValue()", on<get_default_value>>,
    method<"getAttributes(?string $name = null, int $flags = 0)", on<get_attributes>>,
    {},
};
constexpr class_property named_member[] = { property<"public $name = \"\"">, property<"public $class = \"\"">, {} };
constexpr class_constant property_constants[] = {
    { "IS_STATIC", VORN_ACC_STATIC },
    { "IS_PUBLIC", VORN_ACC_PUBLIC },
    { "IS_PROTECTED", VORN_ACC_PROTECTED },
    { "IS_PRIVATE", VORN_ACC_PRIVATE },
    {},
};
constexpr class_description property_class = {
    .name = "ReflectionProperty",
    .interfaces = { &reflector_ptr },
    .methods = property_methods,
    .properties = named_member,
    .constants = property_constants,
    REFLECTION_RECORD,
};

// --- Class constants

void fill(reflection_record* record, vorn_string* name, vorn_class_constant* constant)
{
    reflection_set_property(record, 0, vorn_string_hold(name));
    reflection_set_property(record, 1, vorn_string_hold(constant->ce->name));
    record->target = constant;
    record->ce = constant->ce;
    record->kind = REFLECTION_KIND_CLASS_CONSTANT;
    record->ignores_visibility = false;
}

void construct_constant(reflection_record* self, qval* object_or_class, vorn_string* name)
{
    vorn_class_entry* ce = reflection_class_of(object_or_class);
    if (!ce) return;
    auto* constant = static_cast<vorn_class_constant*>(vorn_hash_find_ptr(&ce->constants_table, name));
    if (!constant) return reflection_throw("Constant %s::%s does not exist", ce->name->val, name->val);
    fill(self, name, constant);
}

void get_constant_name(reflection_record* self, vorn_class_constant*, qval* result)
{
    const qval* name = self->std.properties_table;
    if (name->type == QVAL_TYPE_UNDEF)
        qval_set_bool(result, false);
    else
        qval_copy_deref(result, name);
}

void get_constant_value(vorn_class_constant* self, qval* result) { reflection_evaluate(result, &self->value, self->ce); }
template <uint32_t Flag> bool constant_has_flag(vorn_class_constant* self) { return self->value.access_flags & Flag; }
int64_t get_constant_modifiers(vorn_class_constant* self) { return self->value.access_flags & VORN_ACC_VISIBILITY; }
void get_constant_class(vorn_class_constant* self, qval* result) { vorn_reflection_class_factory(self->ce, result); }
vorn_string* get_constant_comment(vorn_class_constant* self) { return hold(self->doc_comment); }

vorn_array* get_constant_attributes(vorn_class_constant* self, vorn_string* name, int64_t flags)
{
    return reflection_read_attributes(
        { self->attributes, 0, self->ce, VORN_ATTRIBUTE_TARGET_CLASS_CONSTANT, reflection_file_of(self->ce), nullptr }, name, flags);
}

/// Scripts can take the name away.
vorn_string* constant_to_string(reflection_record* self, vorn_class_constant* constant)
{
    const qval* name = qval_deref(self->std.properties_table);
    return reflection_class_constant_text(name->type == QVAL_TYPE_STRING ? name->str : vorn_empty_string, constant);
}

constexpr vorn_function_entry constant_methods[] = {
    method<"private final __clone()", reflection_refuse_clone>,
    method<"__construct(object|string $class, string $constant)", construct_constant>,
    method<"__toString(): string", on<constant_to_string>>,
    method<"getName()", on<get_constant_name>>,
    method<"getValue()", on<get_constant_value>>,
    method<"isPublic()", on<constant_has_flag<VORN_ACC_PUBLIC>>>,
    method<"isPrivate()", on<constant_has_flag<VORN_ACC_PRIVATE>>>,
    method<"isProtected()", on<constant_has_flag<VORN_ACC_PROTECTED>>>,
    method<"getModifiers()", on<get_constant_modifiers>>,
    method<"getDeclaringClass()", on<get_constant_class>>,
    method<"getDocComment()", on<get_constant_comment>>,
    method<"getAttributes(?string $name = null, int $flags = 0)", on<get_constant_attributes>>,
    {},
};
constexpr class_description constant_class = {
    .name = "ReflectionClassConstant",
    .interfaces = { &reflector_ptr },
    .methods = constant_methods,
    .properties = named_member,
    .constants = property_constants + 1,
    REFLECTION_RECORD,
};

} // namespace

const qval* reflection_default_cell(const vorn_property_info* info)
{
    const vorn_class_entry* ce = info->ce;
    if (!(info->flags & VORN_ACC_STATIC)) return ce->default_properties_table + vorn_property_slot_index(info);
    return qval_follow_indirect(ce->default_static_members_table + info->offset);
}

void reflection_make_property(qval* result, vorn_class_entry* ce, vorn_string* name, vorn_property_info* info)
{
    fill(reflection_new(result, reflection_property_ptr), ce, name, info);
}

void reflection_make_class_constant(qval* result, vorn_string* name, vorn_class_constant* constant)
{
    fill(reflection_new(result, reflection_class_constant_ptr), name, constant);
}

void reflection_register_property() { reflection_property_ptr = register_class(property_class); }
void reflection_register_class_constant() { reflection_class_constant_ptr = register_class(constant_class); }
