/* The class of objects that were read while their own class was not there. Such an object keeps its properties or payload and the name of its
   class, so it can be stored again without loss. Whatever would use it as an object of its class is refused. */
#include "Vorn/api/builders.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/api/native_object.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/objects/gc.h"
#include "Vorn/objects/handlers.h"
#include "ext/standard/variables/variables.h"
#include "main/errors.h"

vorn_class_entry* qel_ce_incomplete_class;

namespace {

struct incomplete_object : native::native_state<incomplete_object> {
    qel_incomplete_payload payload;
    vorn_object std;
};

constexpr char refusal[] = "The script tried to %s on an incomplete object. Please ensure that the class definition \"%s\" of the object you are "
                           "trying to operate on was loaded _before_ unserialize() gets called or provide an autoloader to load the class "
                           "definition";

void refuse(vorn_object* object, const char* action, bool throws)
{
    const string_ref name(qel_lookup_class_name(object));
    const char* text = name ? name->val : "unknown";
    if (throws)
        vorn_throw_error(nullptr, refusal, action, text);
    else
        qel_error_docref(nullptr, E_WARNING, refusal, action, text);
}

void refuse_access(vorn_object* object) { refuse(object, "access a property", false); }
void refuse_change(vorn_object* object) { refuse(object, "modify a property", true); }

vorn_object* create(vorn_class_entry* ce);

void free(vorn_object* object)
{
    vorn_object_std_dtor(object);
    qel_incomplete_payload& payload = *qel_payload_of_incomplete(object);
    if (payload.text) vorn_string_release(payload.text);
    qval_release(&payload.value);
}

vorn_object* clone(vorn_object* object)
{
    vorn_object* copy = create(object->ce);
    const qel_incomplete_payload& payload = *qel_payload_of_incomplete(object);
    *qel_payload_of_incomplete(copy) = payload;
    if (payload.text) vorn_string_hold(payload.text);
    qval_hold(&payload.value);
    vorn_objects_clone_members(copy, object);
    return copy;
}

int compare(qval* first, qval* second)
{
    const int order = vorn_std_compare_objects(first, second);
    if (order || first->type != QVAL_TYPE_OBJECT || second->type != QVAL_TYPE_OBJECT) return order;
    qel_incomplete_payload &a = *qel_payload_of_incomplete(first->obj), &b = *qel_payload_of_incomplete(second->obj);
    if (a.text || b.text) return !a.text || !b.text || !vorn_string_equals(a.text, b.text);
    return vorn_compare(&a.value, &b.value);
}

vorn_array* get_gc(vorn_object* object, qval** slots, int* count)
{
    *slots = &qel_payload_of_incomplete(object)->value;
    *count = 1;
    return object->properties;
}

const vorn_object_handlers incomplete_handlers = [] {
    vorn_object_handlers handlers = incomplete_object::standard_handlers();
    handlers.free_obj = free;
    handlers.clone_obj = clone;
    handlers.compare = compare;
    handlers.get_gc = get_gc;
    handlers.read_property = [](vorn_object* object, vorn_string*, int mode, void**, qval*) {
        refuse_access(object);
        return mode == VORN_ACCESS_WRITE || mode == VORN_ACCESS_READ_WRITE ? &executor_globals.error_qval : &executor_globals.null_qval;
    };
    handlers.write_property = [](vorn_object* object, vorn_string*, qval* value, void**) {
        refuse_change(object);
        return value;
    };
    handlers.get_property_ptr_ptr = [](vorn_object* object, vorn_string*, int, void**) {
        refuse_change(object);
        return &executor_globals.error_qval;
    };
    handlers.has_property = [](vorn_object* object, vorn_string*, int, void**) {
        refuse_access(object);
        return 0;
    };
    handlers.unset_property = [](vorn_object* object, vorn_string*, void**) { refuse_change(object); };
    handlers.get_method = [](vorn_object** object, vorn_string*, const qval*) -> vorn_function* {
        refuse(*object, "call a method", true);
        return nullptr;
    };
    return handlers;
}();

vorn_object* create(vorn_class_entry* ce) { return &incomplete_object::create(ce, &incomplete_handlers)->std; }

constexpr class_description incomplete_class = { .name = QEL_INCOMPLETE_CLASS, .flags = VORN_CLASS_FINAL, .create_object = create };

} // namespace

vorn_class_entry* qel_register_incomplete_class() { return qel_ce_incomplete_class = register_class(incomplete_class); }

vorn_string* qel_lookup_class_name(vorn_object* object)
{
    if (!object->properties) return nullptr;
    const qval* name = vorn_hash_str_find(object->properties, QEL_INCOMPLETE_CLASS_NAME_PROPERTY, sizeof QEL_INCOMPLETE_CLASS_NAME_PROPERTY - 1);
    return name && name->type == QVAL_TYPE_STRING ? vorn_string_hold(name->str) : nullptr;
}

void qel_store_class_name(vorn_object* object, vorn_string* name)
{
    qval cell;
    qval_set_string(&cell, vorn_string_hold(name));
    vorn_hash_str_update(
        object->handlers->get_properties(object), QEL_INCOMPLETE_CLASS_NAME_PROPERTY, sizeof QEL_INCOMPLETE_CLASS_NAME_PROPERTY - 1, &cell);
}

qel_incomplete_payload* qel_payload_of_incomplete(vorn_object* object) { return &incomplete_object::from(object)->payload; }
