/* ReflectionClass and ReflectionObject: a class by itself, its relations and its objects. The members are in class_members.cpp. */
#include "Vorn/objects/properties.h"
#include "ext/reflection/class_members.h"
#include "ext/reflection/records.h"

namespace {

void reflection_construct_class(reflection_record* self, qval* object_or_class, bool keeps_object)
{
    vorn_class_entry* ce = reflection_class_of(object_or_class, -1);
    if (!ce) return;
    qval object;
    qval_set_undef(&object);
    if (keeps_object) qval_copy(&object, object_or_class);
    reflection_forget(self);
    reflection_set_property(self, 0, vorn_string_hold(ce->name));
    self->target = ce;
    self->ce = ce;
    self->kind = REFLECTION_KIND_OTHER;
    qval_copy_value(&self->held, &object);
}

void construct(reflection_record* self, qval* object_or_class) { reflection_construct_class(self, object_or_class, false); }
void construct_object(reflection_record* self, vorn_object* object)
{
    qval value;
    qval_set_object(&value, object);
    reflection_construct_class(self, &value, true);
}

// --- Names and places

template <uint32_t Flags> bool has_flag(vorn_class_entry* ce) { return ce->ce_flags & Flags; }
template <int Type> bool is_of_kind(vorn_class_entry* ce) { return ce->type == Type; }

vorn_string* get_name(vorn_class_entry* ce) { return vorn_string_hold(ce->name); }
bool in_namespace(vorn_class_entry* ce) { return !reflection_namespace_of(ce->name).empty(); }
std::string_view get_namespace_name(vorn_class_entry* ce) { return reflection_namespace_of(ce->name); }
std::string_view get_short_name(vorn_class_entry* ce) { return reflection_short_name_of(ce->name); }
vorn_string* get_file_name(vorn_class_entry* ce) { return hold(reflection_file_of(ce)); }
vorn_string* get_doc_comment(vorn_class_entry* ce) { return ce->type == VORN_USER_CLASS ? hold(ce->info.user.doc_comment) : nullptr; }

template <bool Last> void get_line(vorn_class_entry* ce, qval* result)
{
    if (ce->type == VORN_USER_CLASS)
        qval_set_int(result, Last ? ce->info.user.line_end : ce->info.user.line_start);
    else
        qval_set_bool(result, false);
}

int64_t get_modifiers(vorn_class_entry* ce) { return ce->ce_flags & (VORN_CLASS_FINAL | VORN_CLASS_EXPLICIT_ABSTRACT); }

bool is_instantiable(vorn_class_entry* ce)
{
    if (ce->ce_flags & VORN_CLASS_NOT_INSTANTIABLE) return false;
    return !ce->constructor || ce->constructor->common.fn_flags & VORN_ACC_PUBLIC;
}

/// An object that no destructor hears of; false after throwing.
bool make_sample(vorn_class_entry* ce, qval* object)
{
    if (object_init_ex(object, ce) != 0) return false;
    object->obj->header.type_info |= VORN_DESTRUCTOR_CALLED;
    return true;
}

bool is_cloneable(reflection_record* self, vorn_class_entry* ce)
{
    if (ce->ce_flags & VORN_CLASS_NOT_INSTANTIABLE) return false;
    if (ce->clone) return ce->clone->common.fn_flags & VORN_ACC_PUBLIC;
    if (self->held.type == QVAL_TYPE_OBJECT) return self->held.obj->handlers->clone_obj;
    qval sample;
    if (!make_sample(ce, &sample)) return false;
    const bool has_clone = sample.obj->handlers->clone_obj;
    qval_release(&sample);
    return has_clone;
}

bool is_iterable(vorn_class_entry* ce)
{
    if (ce->ce_flags & VORN_CLASS_NOT_INSTANTIABLE) return false;
    return ce->get_iterator || instanceof_function(ce, vorn_ce_traversable);
}

vorn_string* to_string(reflection_record* self, vorn_class_entry* ce)
{
    return reflection_class_text(ce, self->held.type == QVAL_TYPE_OBJECT ? &self->held : nullptr);
}

vorn_array* get_attributes(vorn_class_entry* ce, vorn_string* name, int64_t flags)
{
    return reflection_read_attributes({ ce->attributes, 0, ce, VORN_ATTRIBUTE_TARGET_CLASS, reflection_file_of(ce), nullptr }, name, flags);
}

// --- Relations

bool is_instance(vorn_class_entry* ce, vorn_object* object) { return instanceof_function(object->ce, ce); }

/// The class that an argument stands for: a ReflectionClass, or a name. Null after throwing.
vorn_class_entry* class_argument(qval* argument, const char* missing)
{
    if (argument->type == QVAL_TYPE_OBJECT) {
        void* target = reflection_record::from(argument->obj)->target;
        if (!target) vorn_throw_error(nullptr, "Internal error: Failed to retrieve the argument's reflection object");
        return static_cast<vorn_class_entry*>(target);
    }
    vorn_class_entry* ce = vorn_lookup_class(argument->str);
    if (!ce && !executor_globals.exception) reflection_throw("%s \"%s\" does not exist", missing, argument->str->val);
    return ce;
}

bool is_subclass_of(reflection_record* self, qval* class_or_name)
{
    const vorn_class_entry* other = class_argument(class_or_name, "Class");
    if (!other) return false;
    const auto* ce = static_cast<vorn_class_entry*>(reflection_target(self));
    return ce && ce != other && instanceof_function(ce, other);
}

bool implements_interface(reflection_record* self, qval* interface_or_name)
{
    const vorn_class_entry* interface = class_argument(interface_or_name, "Interface");
    if (!interface) return false;
    const auto* ce = static_cast<vorn_class_entry*>(reflection_target(self));
    if (!ce) return false;
    if (interface->ce_flags & VORN_CLASS_INTERFACE) return instanceof_function(ce, interface);
    reflection_throw("%s is not an interface", interface->name->val);
    return false;
}

void get_parent_class(vorn_class_entry* ce, qval* result)
{
    if (ce->parent)
        vorn_reflection_class_factory(ce->parent, result);
    else
        qval_set_bool(result, false);
}

/// A map of names to classes, or the list of the names.
template <bool NamesOnly> vorn_array* get_interfaces(vorn_class_entry* ce)
{
    vorn_array* found = ce->num_interfaces ? vorn_new_array(ce->num_interfaces) : VORN_EMPTY_ARRAY;
    for (uint32_t index = 0; index < ce->num_interfaces; index++) {
        vorn_class_entry* interface = ce->interfaces[index];
        if (NamesOnly)
            append_made(found, [&](qval* cell) { qval_set_string(cell, vorn_string_hold(interface->name)); });
        else
            add_made(found, interface->name, [&](qval* cell) { vorn_reflection_class_factory(interface, cell); });
    }
    return found;
}

vorn_array* get_traits(vorn_class_entry* ce)
{
    vorn_array* found = ce->num_traits ? vorn_new_array(ce->num_traits) : VORN_EMPTY_ARRAY;
    for (uint32_t index = 0; index < ce->num_traits; index++) {
        const vorn_class_name& name = ce->trait_names[index];
        vorn_class_entry* trait = vorn_fetch_class_by_name(name.name, name.lc_name, VORN_LOOKUP_TRAIT);
        if (!trait) break;
        add_made(found, name.name, [&](qval* cell) { vorn_reflection_class_factory(trait, cell); });
    }
    return found;
}

vorn_array* get_trait_names(vorn_class_entry* ce)
{
    vorn_array* found = ce->num_traits ? vorn_new_array(ce->num_traits) : VORN_EMPTY_ARRAY;
    for (uint32_t index = 0; index < ce->num_traits; index++)
        append_made(found, [&](qval* cell) { qval_set_string(cell, vorn_string_hold(ce->trait_names[index].name)); });
    return found;
}

/// The trait that an alias takes its method from; rules need not say it when only one has the method.
const vorn_string* trait_of(const vorn_class_entry* ce, const vorn_trait_method_reference& method)
{
    if (method.class_name) return method.class_name;
    for (uint32_t index = 0; index < ce->num_traits; index++) {
        const vorn_class_name& name = ce->trait_names[index];
        const vorn_class_entry* trait = vorn_lookup_class_ex(name.name, name.lc_name, VORN_LOOKUP_NO_AUTOLOAD);
        if (trait && vorn_hash_find_ptr_lc(&trait->function_table, method.method_name)) return name.name;
    }
    return vorn_empty_string;
}

vorn_array* get_trait_aliases(vorn_class_entry* ce)
{
    if (!ce->trait_aliases) return VORN_EMPTY_ARRAY;
    vorn_array* found = vorn_new_array(4);
    for (vorn_trait_alias** alias = ce->trait_aliases; *alias; alias++) {
        if (!(*alias)->alias) continue; // changes the visibility only
        const vorn_trait_method_reference& method = (*alias)->trait_method;
        const vorn_string* trait = trait_of(ce, method);
        add_made(found, (*alias)->alias, [&](qval* cell) {
            qval_set_string(cell, vorn_string_concat3(trait->val, trait->len, VORN_LITERAL("::"), method.method_name->val, method.method_name->len));
        });
    }
    return found;
}

// --- Making objects

void make_object(vorn_class_entry* ce, arguments list, qval* result)
{
    if (object_init_ex(result, ce) != 0) return;
    vorn_function* constructor = as_class(ce, [=] { return result->obj->handlers->get_constructor(result->obj); });

    const bool has_arguments = list.count || (list.named && list.named->element_count);
    if (constructor && constructor->common.fn_flags & VORN_ACC_PUBLIC) {
        qval* object = result;
        vorn_call_known_function(constructor, object->obj, ce, nullptr, list.count, list.values, list.named);
        if (executor_globals.exception) object->obj->header.type_info |= VORN_DESTRUCTOR_CALLED;
        return;
    }
    if (constructor)
        reflection_throw("Access to non-public constructor of class %s", ce->name->val);
    else if (has_arguments && !executor_globals.exception)
        reflection_throw("Class %s does not have a constructor, so you cannot pass any constructor arguments", ce->name->val);
    if (!executor_globals.exception) return;
    vorn_object* object = result->obj;
    qval_set_null(result);
    object->header.type_info |= VORN_DESTRUCTOR_CALLED; // it never came to life
    vorn_object_release(object);
}

void make_object_with_table(vorn_class_entry* ce, vorn_array* table, qval* result) { make_object(ce, { nullptr, 0, table }, result); }

void make_object_without_constructor(vorn_class_entry* ce, qval* result)
{
    if (ce->type == VORN_INTERNAL_CLASS && ce->create_object && ce->ce_flags & VORN_CLASS_FINAL)
        return reflection_throw(
            "Class %s is an internal class marked as final that cannot be instantiated without invoking its constructor", ce->name->val);
    object_init_ex(result, ce);
}

constexpr vorn_function_entry own_methods[] = {
    method<"private final __clone()", reflection_refuse_clone>,
    method<"__construct(object|string $objectOrClass)", construct>,
    method<"__toString(): string", on<to_string>>,
    method<"getName()", on<get_name>>,
    method<"isInternal()", on<is_of_kind<VORN_INTERNAL_CLASS>>>,
    method<"isUserDefined()", on<is_of_kind<VORN_USER_CLASS>>>,
    method<"isAnonymous()", on<has_flag<VORN_CLASS_ANONYMOUS>>>,
    method<"isInstantiable()", on<is_instantiable>>,
    method<"isCloneable()", on<is_cloneable>>,
    method<"getFileName()", on<get_file_name>>,
    method<"getStartLine()", on<get_line<false>>>,
    method<"getEndLine()", on<get_line<true>>>,
    method<"getDocComment()", on<get_doc_comment>>,
    method<"getInterfaces()", on<get_interfaces<false>>>,
    method<"getInterfaceNames()", on<get_interfaces<true>>>,
    method<"isInterface()", on<has_flag<VORN_CLASS_INTERFACE>>>,
    method<"getTraits()", on<get_traits>>,
    method<"getTraitNames()", on<get_trait_names>>,
    method<"getTraitAliases()", on<get_trait_aliases>>,
    method<"isTrait()", on<has_flag<VORN_CLASS_TRAIT>>>,
    method<"isAbstract()", on<has_flag<VORN_CLASS_IMPLICIT_ABSTRACT | VORN_CLASS_EXPLICIT_ABSTRACT>>>,
    method<"isFinal()", on<has_flag<VORN_CLASS_FINAL>>>,
    method<"getModifiers()", on<get_modifiers>>,
    method<"isInstance(object $object)", on<is_instance>>,
    method<"newInstance(mixed ...$args)", on<make_object>>,
    method<"newInstanceWithoutConstructor()", on<make_object_without_constructor>>,
    method<"newInstanceArgs(array $args = [])", on<make_object_with_table>>,
    method<"getParentClass()", on<get_parent_class>>,
    method<"isSubclassOf(ReflectionClass|string $class)", is_subclass_of>,
    method<"isIterable()", on<is_iterable>>,
    method<"isIterateable()", on<is_iterable>>,
    method<"implementsInterface(ReflectionClass|string $interface)", implements_interface>,
    method<"getExtension()", on<reflection_get_extension<vorn_class_entry>>>,
    method<"getExtensionName()", on<reflection_get_extension_name<vorn_class_entry>>>,
    method<"inNamespace()", on<in_namespace>>,
    method<"getNamespaceName()", on<get_namespace_name>>,
    method<"getShortName()", on<get_short_name>>,
    method<"getAttributes(?string $name = null, int $flags = 0)", on<get_attributes>>,
};
constexpr auto class_methods = reflection_with_member_methods(own_methods);
constexpr class_property class_properties[] = { property<"public $name = \"\"">, {} };
constexpr class_constant class_constants[] = {
    { "IS_IMPLICIT_ABSTRACT", VORN_CLASS_IMPLICIT_ABSTRACT },
    { "IS_EXPLICIT_ABSTRACT", VORN_CLASS_EXPLICIT_ABSTRACT },
    { "IS_FINAL", VORN_CLASS_FINAL },
    {},
};
constexpr class_description class_class = {
    .name = "ReflectionClass",
    .interfaces = { &reflector_ptr },
    .methods = class_methods.data(),
    .properties = class_properties,
    .constants = class_constants,
    REFLECTION_RECORD,
};

constexpr vorn_function_entry object_methods[] = { method<"__construct(object $object)", construct_object>, {} };
constexpr class_description object_class
    = { .name = "ReflectionObject", .parent = &reflection_class_ptr, .methods = object_methods, REFLECTION_RECORD };

} // namespace

void vorn_reflection_class_factory(vorn_class_entry* ce, qval* result)
{
    reflection_record* record = reflection_new(result, reflection_class_ptr);
    reflection_set_property(record, 0, vorn_string_hold(ce->name));
    record->target = record->ce = ce;
}

void reflection_register_classes()
{
    reflection_class_ptr = register_class(class_class);
    reflection_object_ptr = register_class(object_class);
}
