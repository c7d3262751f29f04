/* Values put into arrays and properties: one body for each way of storing, one row for each kind of value. */
#include "Vorn/api/builders.h"

#include "Vorn/api/cells.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/vm/dimensions.h"

namespace {

void write_property(qval* object, const char* name, size_t length, qval value)
{
    add_property_qval_ex(object, name, length, &value);
    qval_release(&value); // the property has its own count
}

int append(qval* array, qval value)
{
    if (vorn_hash_next_index_insert(array->arr, &value)) return 0;
    qval_release(&value);
    return -1;
}

} // namespace

#define DEFINE(kind, parameters, arguments)                                                                      \
    void add_assoc_##kind##_ex(qval* array, const char* key, size_t key_length VORN_AND parameters)              \
    {                                                                                                            \
        qval cell = CELL(false, arguments);                                                                      \
        vorn_symtable_str_update(array->arr, key, key_length, &cell);                                            \
    }                                                                                                            \
    void add_index_##kind(qval* array, uint64_t index VORN_AND parameters)                                       \
    {                                                                                                            \
        qval cell = CELL(false, arguments);                                                                      \
        vorn_hash_index_update(array->arr, index, &cell);                                                        \
    }                                                                                                            \
    int add_next_index_##kind(qval* array VORN_AND parameters) { return append(array, CELL(false, arguments)); } \
    void add_property_##kind##_ex(qval* object, const char* name, size_t name_length VORN_AND parameters)        \
    {                                                                                                            \
        write_property(object, name, name_length, CELL(false, arguments));                                       \
    }
VORN_BUILDER_KINDS(DEFINE)
#undef DEFINE

void add_assoc_qval_ex(qval* array, const char* key, size_t key_length, qval* value) { vorn_symtable_str_update(array->arr, key, key_length, value); }

void add_property_qval_ex(qval* object, const char* name, size_t name_length, qval* value)
{
    vorn_string* key = vorn_string_init(name, name_length, false);
    object->obj->handlers->write_property(object->obj, key, value, nullptr);
    vorn_string_release(key);
}

int array_set_qval_key(vorn_array* array, qval* key, qval* value)
{
    qval_hold(value); // first: the old value's destructor can change the array
    const array_key place = normalise_key(key);
    if (place.usable)
        store_under(array, place.index, place.name, value);
    else
        qval_release(value);
    return place.usable ? 0 : -1;
}
