/* ReflectionReference: which elements of arrays share a value by reference. Their ids are digests, so that no address gets out. */
#include "ext/reflection/records.h"
#include "ext/standard/digests/digests.h"
#include "ext/standard/random/random.h"

namespace {

void refuse_construction(vorn_object*)
{
    reflection_throw("Cannot directly instantiate ReflectionReference. Use ReflectionReference::fromArrayElement() instead");
}

void from_array_element(vorn_array* array, qval* key, qval* result)
{
    const qval* element = key->type == QVAL_TYPE_LONG ? vorn_hash_index_find(array, uint64_t(key->lval)) : vorn_hash_find(array, key->str);
    if (element && element->type == QVAL_TYPE_INDIRECT) element = element->indirect->type == QVAL_TYPE_UNDEF ? nullptr : element->indirect;
    if (!element) return reflection_throw("Array key not found");
    if (element->type != QVAL_TYPE_REFERENCE) return;
    // With one holder it is no more than a value, unless it is the way back into this very array.
    const qval& value = element->ref->val;
    if (element->ref->header.refcount == 1 && !(value.type == QVAL_TYPE_ARRAY && value.arr == array)) return;
    qval_copy(&reflection_new(result, reflection_reference_ptr)->held, element);
}

vorn_string* get_id(reflection_record* self)
{
    if (self->held.type != QVAL_TYPE_REFERENCE) {
        reflection_throw("Corrupted ReflectionReference object");
        return nullptr;
    }
    if (!reflection_globals.id_key_ready) {
        if (qel_random_bytes(reflection_globals.id_key, sizeof reflection_globals.id_key, true) != 0) return nullptr;
        reflection_globals.id_key_ready = 1;
    }
    vorn_string* id = vorn_string_alloc(20, false);
    QEL_SHA1Context context;
    QEL_SHA1Init(&context);
    QEL_SHA1Update(&context, &self->held.ref, sizeof self->held.ref);
    QEL_SHA1Update(&context, reflection_globals.id_key, sizeof reflection_globals.id_key);
    QEL_SHA1Final(reinterpret_cast<uint8_t*>(id->val), &context);
    id->val[20] = 0;
    return id;
}

constexpr vorn_function_entry reference_methods[] = {
    method<"static fromArrayElement(array $array, int|string $key)", from_array_element>,
    method<"getId()", get_id>,
    method<"private __clone()", reflection_refuse_clone>,
    method<"private __construct()", refuse_construction>,
    {},
};
constexpr class_description reference_class
    = { .name = "ReflectionReference", .flags = VORN_CLASS_FINAL, .methods = reference_methods, REFLECTION_RECORD };

} // namespace

void reflection_register_reference() { reflection_reference_ptr = register_class(reference_class); }
