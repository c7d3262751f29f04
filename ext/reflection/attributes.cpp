/* ReflectionAttribute, and the listing of attributes behind every getAttributes(). */
#include "Vorn/api/call.h"
#include "Vorn/base/opcodes.h"
#include "Vorn/vm/execute.h"
#include "ext/reflection/records.h"

namespace {

vorn_string* get_name(reflected_attribute* self) { return vorn_string_hold(self->attribute->name); }
int64_t get_target(reflected_attribute* self) { return self->target; }
bool is_repeated(reflected_attribute* self) { return vorn_is_attribute_repeated(self->list, self->attribute); }

void get_arguments(reflected_attribute* self, qval* result)
{
    vorn_attribute* attribute = self->attribute;
    qval_set_new_array(result, attribute->argc);
    for (uint32_t index = 0; index < attribute->argc; index++) {
        qval value;
        if (vorn_get_attribute_value(&value, attribute, index, self->scope) != 0) return;
        if (attribute->args[index].name)
            vorn_hash_update(result->arr, attribute->args[index].name, &value);
        else
            vorn_hash_next_index_insert(result->arr, &value);
    }
}

// --- Making the object

/// Whether a class of the script's allows the attribute where it stands; false after throwing.
bool is_allowed(const reflected_attribute* self, vorn_class_entry* ce, vorn_attribute* marker)
{
    int64_t allowed = VORN_ATTRIBUTE_TARGET_ALL;
    if (marker->argc) {
        qval flags;
        if (vorn_get_attribute_value(&flags, marker, 0, ce) != 0) return false;
        allowed = qval_get_long(&flags);
        qval_release(&flags);
    }
    const char* name = self->attribute->name->val;
    if (!(allowed & self->target)) {
        vorn_string *target = vorn_get_attribute_target_names(self->target), *targets = vorn_get_attribute_target_names(uint32_t(allowed));
        vorn_throw_error(nullptr, "Attribute \"%s\" cannot target %s (allowed targets: %s)", name, target->val, targets->val);
        vorn_string_release(target);
        vorn_string_release(targets);
        return false;
    }
    if (allowed & VORN_ATTRIBUTE_IS_REPEATABLE || !vorn_is_attribute_repeated(self->list, self->attribute)) return true;
    vorn_throw_error(nullptr, "Attribute \"%s\" must not be repeated", name);
    return false;
}

/// The class that an attribute names, if it may be used so; null after throwing. Runs the autoloader.
vorn_class_entry* attribute_class(const reflected_attribute* self)
{
    const char* name = self->attribute->name->val;
    vorn_class_entry* ce = vorn_lookup_class(self->attribute->name);
    if (!ce) {
        if (!executor_globals.exception) vorn_throw_error(nullptr, "Attribute class \"%s\" not found", name);
        return nullptr;
    }
    vorn_attribute* marker = vorn_get_attribute_str(ce->attributes, "attribute", strlen("attribute"));
    if (!marker) {
        vorn_throw_error(nullptr, "Attempting to use non-attribute class \"%s\" as attribute", name);
        return nullptr;
    }
    return ce->type != VORN_USER_CLASS || is_allowed(self, ce, marker) ? ce : nullptr;
}

/// A frame at the place of the attribute, so that errors of its constructor are reported there, and the types of its arguments are checked
/// as strictly as that file wants it.
struct attribute_frame {
    vorn_function function = { .op_array = {} }; // the whole union
    vorn_op call[2] = {}; // whoever looks for an instruction's data reads the next one, too
    vorn_execute_data* frame = nullptr;

    void enter(const reflected_attribute* self)
    {
        if (!self->file) return;
        call->opcode = VORN_DO_FCALL;
        call->lineno = self->attribute->lineno;
        function.type = VORN_USER_FUNCTION;
        function.common.fn_flags = VORN_FN_CALL_VIA_TRAMPOLINE;
        if (self->attribute->flags & VORN_ATTRIBUTE_STRICT_TYPES) function.common.fn_flags |= VORN_FN_STRICT_TYPES;
        function.op_array.filename = self->file;
        function.op_array.opcodes = call;
        function.op_array.last = 1;
        frame = vorn_vm_stack_push_call_frame(0, &function, 0, nullptr);
        frame->opline = call;
        frame->call = nullptr;
        frame->return_value = nullptr;
        frame->symbol_table = nullptr;
        frame->run_time_cache = nullptr;
        frame->extra_named_params = nullptr;
        frame->prev_execute_data = executor_globals.current_execute_data;
        executor_globals.current_execute_data = frame;
    }
    void leave()
    {
        if (!frame) return;
        executor_globals.current_execute_data = frame->prev_execute_data;
        // The instruction goes with this record.
        if (executor_globals.opline_before_exception == call) executor_globals.opline_before_exception = nullptr;
        vorn_vm_stack_free_call_frame(frame);
    }
};

/// False after throwing.
bool construct(const reflected_attribute* self, vorn_object* object, uint32_t count, qval* values, vorn_array* named)
{
    vorn_class_entry* ce = object->ce;
    if (!ce->constructor) {
        if (!count && !named) return true;
        vorn_throw_error(nullptr, "Attribute class %s does not have a constructor, cannot pass arguments", ce->name->val);
        return false;
    }
    if (!(ce->constructor->common.fn_flags & VORN_ACC_PUBLIC)) {
        vorn_throw_error(nullptr, "Attribute constructor of class %s must be public", ce->name->val);
        return false;
    }
    attribute_frame place;
    place.enter(self);
    vorn_call_known_function(ce->constructor, object, ce, nullptr, count, values, named);
    place.leave();
    return !executor_globals.exception;
}

void new_instance(reflected_attribute* self, qval* result)
{
    vorn_attribute* attribute = self->attribute;
    vorn_class_entry* ce = attribute_class(self);
    qval object;
    if (!ce || object_init_ex(&object, ce) != 0) return;
    auto* values = static_cast<qval*>(_safe_emalloc(attribute->argc, sizeof(qval), 0));
    array_ref named;
    uint32_t count = 0;
    bool succeeds = true;
    for (uint32_t index = 0; succeeds && index < attribute->argc; index++) {
        qval value;
        succeeds = vorn_get_attribute_value(&value, attribute, index, self->scope) == 0;
        if (!succeeds) break;
        if (vorn_string* name = attribute->args[index].name) {
            if (!named) named = array_ref(vorn_new_array(0));
            vorn_hash_update(named, name, &value);
        } else
            qval_copy_value(values + count++, &value);
    }
    succeeds = succeeds && construct(self, object.obj, count, values, named);
    for (uint32_t index = 0; index < count; index++) qval_release(values + index);
    _efree(values);
    if (succeeds) return qval_copy_value(result, &object);
    object.obj->header.type_info |= VORN_DESTRUCTOR_CALLED; // it never came to life
    qval_release(&object);
}

void construct_nothing(vorn_object*) { }

constexpr vorn_function_entry attribute_methods[] = {
    method<"getName()", on<get_name>>,
    method<"getTarget()", on<get_target>>,
    method<"isRepeated()", on<is_repeated>>,
    method<"getArguments()", on<get_arguments>>,
    method<"newInstance()", on<new_instance>>,
    method<"private __clone()", reflection_refuse_clone>,
    method<"private __construct()", construct_nothing>,
    {},
};
constexpr class_constant attribute_constants[] = { { "IS_INSTANCEOF", 2 }, {} };
constexpr class_description attribute_class_description
    = { .name = "ReflectionAttribute", .methods = attribute_methods, .constants = attribute_constants, REFLECTION_RECORD };

void reflection_make_attribute(qval* result, const attribute_place& place, vorn_attribute* attribute)
{
    reflection_record* record = reflection_new(result, reflection_attribute_ptr);
    auto* target = static_cast<reflected_attribute*>(_emalloc(sizeof(reflected_attribute)));
    *target = { place.list, attribute, place.scope, hold(place.file), place.target };
    record->target = target;
    record->kind = REFLECTION_KIND_ATTRIBUTE;
    reflection_keep(record, place.keeper);
}

} // namespace

vorn_array* reflection_read_attributes(const attribute_place& place, vorn_string* name, int64_t flags)
{
    constexpr int64_t is_instanceof = 2;
    if (flags & ~is_instanceof) {
        vorn_argument_value_error(2, "must be a valid attribute filter flag");
        return nullptr;
    }
    vorn_class_entry* base = nullptr;
    if (name && flags) {
        base = vorn_lookup_class(name);
        if (!base) {
            if (!executor_globals.exception) vorn_throw_error(nullptr, "Class \"%s\" not found", name->val);
            return nullptr;
        }
        name = nullptr;
    }
    if (!place.list) return VORN_EMPTY_ARRAY;

    vorn_array* found = vorn_new_array(0);
    for (vorn_element bucket : elements(place.list)) {
        auto* attribute = static_cast<vorn_attribute*>(bucket.val.ptr);
        if (attribute->offset != place.offset || (name && !vorn_string_equals_ci(attribute->lcname, name))) continue;
        if (base) {
            const vorn_class_entry* ce = vorn_lookup_class_ex(attribute->name, attribute->lcname, 0);
            if (executor_globals.exception) break;
            if (!ce || !instanceof_function(ce, base)) continue;
        }
        append_made(found, [&](qval* cell) { reflection_make_attribute(cell, place, attribute); });
    }
    return found;
}

void reflection_register_attribute() { reflection_attribute_ptr = register_class(attribute_class_description); }
