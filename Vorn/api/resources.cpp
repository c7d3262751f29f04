/* Resource types and the lists of live resources.

   Destructors open and close other resources. So a record is marked closed before its destructor runs, the destructor gets a copy,
   and lists are walked by position. */
#include "Vorn/api/resources.h"

#include <stdlib.h>

#include "Vorn/api/classes.h"
#include "Vorn/api/print.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"

namespace {

// Gives each resource type a number and uses it to find the destructor when a record is closed or
// leaves its list. The table of types therefore has to outlive the records that still need a
// destructor. Regular records are found by integer handle, persistent ones by string key. A
// record's type is also its state: below zero it is closed, and the fetch functions refuse it.
vorn_array list_destructors; // type number -> vorn_rsrc_list_dtors_entry*

vorn_rsrc_list_dtors_entry* type_entry(int type)
{
    // The sign is tested first because the cast would turn -1 into a huge unsigned key.
    return type < 0 ? nullptr : static_cast<vorn_rsrc_list_dtors_entry*>(vorn_hash_index_find_ptr(&list_destructors, uint64_t(type)));
}

// Neither frees the record nor takes it off its list. With the type already at -1, a destructor
// that calls vorn_list_close on the same held resource finds nothing left to do.
void close_resource(vorn_resource* resource)
{
    vorn_resource copy = *resource;
    resource->type = -1;
    resource->ptr = nullptr;
    vorn_rsrc_list_dtors_entry* entry = type_entry(copy.type);
    if (entry && entry->list_dtor_ex) entry->list_dtor_ex(&copy);
}

void regular_list_dtor(qval* slot)
{
    vorn_resource* resource = slot->res;
    // After an earlier vorn_list_close only the memory is left to release.
    if (resource->type >= 0) close_resource(resource);
    vorn_efree_size(resource, sizeof *resource);
}

void persistent_list_dtor(qval* slot)
{
    vorn_resource* resource = slot->res;
    if (resource->type >= 0) {
        vorn_rsrc_list_dtors_entry* entry = type_entry(resource->type);
        if (entry && entry->plist_dtor_ex) entry->plist_dtor_ex(resource);
    }
    free(resource);
}

// The result is null in every case, so callers can return it directly. Without a type name the
// failure is silent. The format must take exactly one string.
void* wrong_resource(const char* format, const char* type_name)
{
    if (type_name) {
        const char* separator;
        const char* class_name = get_active_class_name(&separator);
        vorn_string* message = vorn_strpprintf_unchecked(0, format, type_name);
        vorn_type_error("%s%s%s(): %s", class_name, separator, get_active_function_name(), message->val);
        vorn_string_release(message);
    }
    return nullptr;
}

} // namespace

int vorn_register_list_destructors_ex(vorn_rsrc_dtor dtor, vorn_rsrc_dtor persistent_dtor, const char* type_name, int module_number)
{
    // The number is read before the insert and must equal the key the insert assigns, since
    // type_entry searches by it. Only the pointer to the name is kept, so the text must live as
    // long as the type.
    auto* entry = static_cast<vorn_rsrc_list_dtors_entry*>(__vorn_malloc(sizeof(vorn_rsrc_list_dtors_entry)));
    *entry = { dtor, persistent_dtor, type_name, module_number, int32_t(list_destructors.next_free_key) };
    qval cell;
    qval_set_ptr(&cell, entry);
    if (!vorn_hash_next_index_insert(&list_destructors, &cell)) {
        free(entry);
        return -1;
    }
    return entry->resource_id;
}

// A linear search that returns the first match. 0 means not found, as numbering starts at 1.
int vorn_fetch_list_dtor_id(const char* type_name)
{
    for (vorn_element bucket : elements(&list_destructors)) {
        auto* entry = static_cast<vorn_rsrc_list_dtors_entry*>(bucket.val.ptr);
        if (entry->type_name && strcmp(entry->type_name, type_name) == 0) return entry->resource_id;
    }
    return 0;
}

const char* vorn_rsrc_list_get_rsrc_type(const vorn_resource* resource)
{
    vorn_rsrc_list_dtors_entry* entry = type_entry(resource->type);
    return entry ? entry->type_name : nullptr;
}

qval* vorn_list_insert(void* native, int type)
{
    vorn_array* list = &executor_globals.regular_list;
    // Handle 0 is never given out: a fresh list has next_free_key 0, so its first resource gets 1.
    int64_t id = list->next_free_key > 0 ? list->next_free_key : 1;
    if (id == INT32_MAX) vorn_error_noreturn(E_ERROR, "Resource ID space overflow");
    // The count of one belongs to the caller. The list's own entry is not counted, which is why
    // vorn_list_delete removes it when the count reaches zero.
    auto* resource = static_cast<vorn_resource*>(_emalloc(sizeof(vorn_resource)));
    *resource = { { 1, VORN_RESOURCE_INFO }, int32_t(id), type, native };
    qval cell;
    qval_set_resource(&cell, resource);
    return vorn_hash_index_add_new(list, uint64_t(id), &cell);
}

vorn_resource* vorn_register_resource(void* native, int type) { return vorn_list_insert(native, type)->res; }

vorn_resource* vorn_register_persistent_resource_ex(vorn_string* key, void* native, int type)
{
    // The handle is -1 because persistent records are found by key.
    auto* resource = static_cast<vorn_resource*>(__vorn_malloc(sizeof(vorn_resource)));
    *resource = { { 1, uint32_t(VORN_RESOURCE_INFO) | VORN_PERSISTENT }, -1, type, native };
    qval cell;
    qval_set_resource(&cell, resource);
    return vorn_hash_update(&executor_globals.persistent_list, key, &cell)->res;
}

vorn_resource* vorn_register_persistent_resource(const char* key, size_t length, void* native, int type)
{
    vorn_string* name = vorn_string_init(key, length, true);
    vorn_resource* resource = vorn_register_persistent_resource_ex(name, native, type);
    vorn_string_release(name);
    return resource;
}

// With a count of 2 this leaves 1, returns 0 and does not touch the list. Only the last reference
// removes the entry.
int vorn_list_delete(vorn_resource* resource)
{
    return --resource->header.refcount ? 0 : vorn_hash_index_del(&executor_globals.regular_list, uint64_t(resource->handle));
}

void vorn_list_free(vorn_resource* resource) { vorn_hash_index_del(&executor_globals.regular_list, uint64_t(resource->handle)); }

void vorn_list_close(vorn_resource* resource)
{
    if (resource->header.refcount == 0)
        vorn_list_free(resource);
    else if (resource->type >= 0)
        close_resource(resource);
}

void* vorn_fetch_resource2(vorn_resource* resource, const char* type_name, int type1, int type2)
{
    // The test for a closed record is needed even though types are compared: a caller whose
    // registration failed would pass -1, which equals the type of a closed record.
    if (resource && resource->type >= 0 && (resource->type == type1 || resource->type == type2)) return resource->ptr;
    return wrong_resource("supplied resource is not a valid %s resource", type_name);
}

void* vorn_fetch_resource(vorn_resource* resource, const char* type_name, int type) { return vorn_fetch_resource2(resource, type_name, type, type); }

void* vorn_fetch_resource2_ex(qval* value, const char* type_name, int type1, int type2)
{
    if (!value) return wrong_resource("no %s resource supplied", type_name);
    if (value->type != QVAL_TYPE_RESOURCE) return wrong_resource("supplied argument is not a valid %s resource", type_name);
    return vorn_fetch_resource2(value->res, type_name, type1, type2);
}

void* vorn_fetch_resource_ex(qval* value, const char* type_name, int type) { return vorn_fetch_resource2_ex(value, type_name, type, type); }

void vorn_init_rsrc_list()
{
    _vorn_hash_init(&executor_globals.regular_list, 8, regular_list_dtor, false);
    executor_globals.regular_list.next_free_key = 0;
}

void vorn_init_rsrc_plist() { _vorn_hash_init(&executor_globals.persistent_list, 8, persistent_list_dtor, true); }

void vorn_close_rsrc_list(vorn_array* list)
{
    bool found = true;
    for (int rounds = 0; found && rounds < 3; rounds++) { // what is opened meanwhile serves the others to the last; some always open another one
        found = false;
        // Backwards, so that the newest resources close first. Records stay in the list, marked
        // closed, until the list is destroyed.
        for (uint32_t position = list->used; position-- > 0;) {
            // A destructor may have shortened the list: if used falls from 5 to 3, position 3 is
            // skipped.
            if (position >= list->used) continue;
            // Looked up anew each time, since a destructor that opens resources can make the table
            // move.
            const qval* cell = vorn_hash_value_at(list, position);
            if (cell->type == QVAL_TYPE_UNDEF || cell->res->type < 0) continue;
            found = true;
            guarded([=] { close_resource(cell->res); });
        }
    }
}

void vorn_destroy_rsrc_list(vorn_array* list) { vorn_hash_graceful_reverse_destroy(list); }

void vorn_init_rsrc_list_dtors()
{
    // The table owns its entries, so removing a type also frees its entry.
    _vorn_hash_init(
        &list_destructors, 64, [](qval* slot) { free(slot->ptr); }, true);
    list_destructors.next_free_key = 1; // 0 is no type
}

void vorn_destroy_rsrc_list_dtors() { vorn_hash_destroy(&list_destructors); }

void vorn_clean_module_rsrc_dtors(int module_number)
{
    for (uint32_t position = 0; position < list_destructors.used; position++) {
        const qval* slot = vorn_hash_value_at(&list_destructors, position);
        if (slot->type == QVAL_TYPE_UNDEF) continue;
        auto* entry = static_cast<vorn_rsrc_list_dtors_entry*>(slot->ptr);
        if (entry->module_number != module_number) continue;
        int type = entry->resource_id;
        // Persistent resources go before their type, because persistent_list_dtor still has to
        // find the destructor in the table. Regular resources are not touched here.
        vorn_hash_apply_with_argument(
            &executor_globals.persistent_list,
            [](qval* resource, void* wanted) -> int {
                return resource->res->type == *static_cast<int*>(wanted) ? VORN_HASH_APPLY_REMOVE : VORN_HASH_APPLY_KEEP;
            },
            &type);
        vorn_hash_index_del(&list_destructors, uint64_t(type));
    }
}
