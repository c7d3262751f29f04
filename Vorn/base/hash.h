/* The ordered hash table behind every array, symbol table and registry.

   Three forms:
   - uninitialised: nothing stored yet.
   - packed, the lists of scripts: `cells`, and nothing else. Element k lies at position k; there are no string keys.
   - hashed: `buckets` in insertion order, each a cell with its key. In front of them lie 2 * table_size slots with the heads of the chains,
     addressed by negative indices.
   In both, `used` positions are taken, and a deleted one has type 0.

   Who reads `cells` has asked vorn_hash_is_packed. Who reads `buckets` knows that the table is hashed: registries, variables and properties
   have string keys only, and vorn_hash_real_init_mixed settles it. Everybody else, loadable modules too, takes elements as they come:

       for (vorn_element element : elements(table)) use(element.key, element.h, element.val);      C++

       for (uint32_t position = 0; position < table->used; position++)                             C
           if (vorn_hash_is_live(table, position)) use(vorn_hash_key_at(table, position), vorn_hash_value_at(table, position));

   Storing takes over the caller's reference to the value; string keys are counted by the table itself.
   A cell of type INDIRECT stands for the cell it points to (symbol and property tables that reach into frames and objects).
   Traps: any insertion can move the elements; replacing or deleting a value can run script code. An array shared by two holders
   (immutable ones always count as such) is separated before it is written: vorn_array_separate. */
#pragma once

#include "Vorn/base/sort.h"
#include "Vorn/base/string.h"

enum {
    VORN_HASH_UPDATE = 1,
    VORN_HASH_ADD = 2,
    VORN_HASH_UPDATE_INDIRECT = 4,
    VORN_HASH_ADD_NEW = 8,
    VORN_HASH_ADD_NEXT = 16,
};
enum { VORN_HASH_APPLY_KEEP = 0, VORN_HASH_APPLY_REMOVE = 1, VORN_HASH_APPLY_STOP = 2 };
enum { VORN_HASH_KEY_IS_STRING = 1, VORN_HASH_KEY_IS_LONG = 2, VORN_HASH_KEY_NON_EXISTENT = 3 };

typedef struct vorn_hash_key {
    uint64_t h;
    vorn_string* key;
} vorn_hash_key;

typedef int (*vorn_apply_func)(qval* value);
typedef int (*vorn_apply_func_arg)(qval* value, void* argument);
typedef int (*vorn_apply_func_args)(qval* value, int count, va_list arguments, vorn_hash_key* key);
typedef void (*vorn_copy_ctor)(qval* value);
typedef bool (*vorn_merge_checker)(vorn_array* target, qval* source, vorn_hash_key* key, void* parameter);
typedef int (*vorn_bucket_compare)(vorn_bucket* a, vorn_bucket* b);
typedef int (*vorn_value_compare)(qval* a, qval* b);

/* Shared, immutable, appends at 0. */
VORN_API const vorn_array vorn_empty_array;
#define VORN_EMPTY_ARRAY ((vorn_array*)&vorn_empty_array)

/* --- Making, growing, changing form */
VORN_API void _vorn_hash_init(vorn_array* table, uint32_t size, vorn_destructor destructor, bool persistent);
VORN_API vorn_array* _vorn_new_array_0(void);
VORN_API vorn_array* _vorn_new_array(uint32_t size);
VORN_API vorn_array* vorn_new_pair(qval* first, qval* second);
/* A table whose values go with `destructor`, which may be null. vorn_array_destroy() drops it. */
vorn_array* vorn_new_table(uint32_t size, vorn_destructor destructor);
VORN_API void vorn_hash_real_init(vorn_array* table, bool packed);
VORN_API void vorn_hash_real_init_packed(vorn_array* table);
VORN_API void vorn_hash_real_init_mixed(vorn_array* table);
VORN_API void vorn_hash_packed_to_hash(vorn_array* table);
VORN_API void vorn_hash_to_packed(vorn_array* table);
VORN_API void vorn_hash_extend(vorn_array* table, uint32_t size, bool packed);
VORN_API void vorn_hash_rehash(vorn_array* table);
VORN_API void vorn_hash_discard(vorn_array* table, uint32_t used);

/* --- Storing under a string key. The result is the stored cell, null when an add finds the key. */
VORN_API qval* vorn_hash_add(vorn_array* table, vorn_string* key, qval* value);
VORN_API qval* vorn_hash_update(vorn_array* table, vorn_string* key, qval* value);
VORN_API qval* vorn_hash_update_ind(vorn_array* table, vorn_string* key, qval* value);
VORN_API qval* vorn_hash_add_new(vorn_array* table, vorn_string* key, qval* value);
VORN_API qval* vorn_hash_add_empty_element(vorn_array* table, vorn_string* key);
VORN_API qval* vorn_hash_add_or_update(vorn_array* table, vorn_string* key, qval* value, uint32_t mode);
VORN_API vorn_bucket* vorn_hash_set_bucket_key(vorn_array* table, vorn_bucket* bucket, vorn_string* key);
VORN_API qval* vorn_hash_str_update(vorn_array* table, const char* key, size_t length, qval* value);
VORN_API qval* vorn_hash_str_update_ind(vorn_array* table, const char* key, size_t length, qval* value);
VORN_API qval* vorn_hash_str_add(vorn_array* table, const char* key, size_t length, qval* value);
VORN_API qval* vorn_hash_str_add_new(vorn_array* table, const char* key, size_t length, qval* value);
VORN_API qval* vorn_hash_str_add_empty_element(vorn_array* table, const char* key, size_t length);
VORN_API qval* vorn_hash_str_add_or_update(vorn_array* table, const char* key, size_t length, qval* value, uint32_t mode);

/* --- Storing under an integer key */
VORN_API qval* vorn_hash_index_add(vorn_array* table, uint64_t key, qval* value);
VORN_API qval* vorn_hash_index_add_new(vorn_array* table, uint64_t key, qval* value);
VORN_API qval* vorn_hash_index_update(vorn_array* table, uint64_t key, qval* value);
VORN_API qval* vorn_hash_index_add_empty_element(vorn_array* table, uint64_t key);
VORN_API qval* vorn_hash_next_index_insert(vorn_array* table, qval* value);
VORN_API qval* vorn_hash_next_index_insert_new(vorn_array* table, qval* value);
VORN_API qval* vorn_hash_index_add_or_update(vorn_array* table, uint64_t key, qval* value, uint32_t mode);

/* --- Finding */
VORN_API qval* vorn_hash_find(const vorn_array* table, vorn_string* key);
VORN_API qval* _vorn_hash_find_known_hash(const vorn_array* table, const vorn_string* key);
VORN_API qval* vorn_hash_str_find(const vorn_array* table, const char* key, size_t length);
VORN_API qval* vorn_hash_index_find(const vorn_array* table, uint64_t key);
VORN_API qval* _vorn_hash_index_find(const vorn_array* table, uint64_t key);
VORN_API void* vorn_hash_find_ptr_lc(const vorn_array* table, vorn_string* key);
VORN_API void* vorn_hash_str_find_ptr_lc(const vorn_array* table, const char* key, size_t length);

/* --- Deleting: 0, or -1 when the key is absent. Can run script code. */
VORN_API int vorn_hash_del(vorn_array* table, vorn_string* key);
VORN_API int vorn_hash_del_ind(vorn_array* table, vorn_string* key);
VORN_API int vorn_hash_str_del(vorn_array* table, const char* key, size_t length);
VORN_API int vorn_hash_str_del_ind(vorn_array* table, const char* key, size_t length);
VORN_API int vorn_hash_index_del(vorn_array* table, uint64_t key);
VORN_API void vorn_hash_del_at(vorn_array* table, uint32_t position); /* where a live element is */
VORN_API void vorn_hash_del_bucket(vorn_array* table, vorn_bucket* bucket);

/* --- Destroying. Can run script code. */
VORN_API void vorn_hash_destroy(vorn_array* table);
VORN_API void vorn_array_destroy(vorn_array* array);
VORN_API void vorn_hash_clean(vorn_array* table);
VORN_API void vorn_symtable_clean(vorn_array* table);
VORN_API void vorn_hash_graceful_destroy(vorn_array* table);
VORN_API void vorn_hash_graceful_reverse_destroy(vorn_array* table);

VORN_API uint32_t vorn_array_count(vorn_array* table);
VORN_API uint32_t vorn_array_recount(vorn_array* table);
VORN_API bool _vorn_handle_numeric_str_ex(const char* key, size_t length, uint64_t* index);

/* --- Positions kept by the caller. `used` is the end. */
/* The first live one. The table remembers it roughly: whoever takes elements away from the front, one by one, passes no gap twice. */
uint32_t vorn_hash_first_position(vorn_array* table);
/* That of the live element with a number, counted from 0; at once when there are no gaps. */
uint32_t vorn_hash_position_of(vorn_array* table, uint32_t number);
VORN_API uint32_t vorn_hash_get_current_pos(const vorn_array* table);
VORN_API void vorn_hash_internal_pointer_reset_ex(vorn_array* table, uint32_t* position);
VORN_API void vorn_hash_internal_pointer_end_ex(vorn_array* table, uint32_t* position);
VORN_API int vorn_hash_move_forward_ex(vorn_array* table, uint32_t* position);
VORN_API int vorn_hash_move_backwards_ex(vorn_array* table, uint32_t* position);
VORN_API int vorn_hash_get_current_key_ex(const vorn_array* table, vorn_string** string_key, uint64_t* integer_key, const uint32_t* position);
VORN_API void vorn_hash_get_current_key_qval_ex(const vorn_array* table, qval* key, const uint32_t* position);
VORN_API int vorn_hash_get_current_key_type_ex(vorn_array* table, uint32_t* position);
VORN_API qval* vorn_hash_get_current_data_ex(vorn_array* table, uint32_t* position);

/* --- External iterators: positions that survive every change of their table (foreach by reference) */
VORN_API uint32_t vorn_hash_iterator_add(vorn_array* table, uint32_t position);
VORN_API uint32_t vorn_hash_iterator_pos(uint32_t iterator, vorn_array* table);
VORN_API uint32_t vorn_hash_iterator_pos_ex(uint32_t iterator, qval* array);
void vorn_hash_iterator_set_pos(uint32_t iterator, uint32_t position);
VORN_API void vorn_hash_iterator_del(uint32_t iterator);
VORN_API uint32_t vorn_hash_iterators_lower_pos(vorn_array* table, uint32_t start);
VORN_API void _vorn_hash_iterators_update(vorn_array* table, uint32_t from, uint32_t to);
VORN_API void vorn_hash_iterators_advance(vorn_array* table, uint32_t step);
/* In a table without gaps, `inserted` elements take the place of `removed` ones: iterators on those go to the next that stays. */
void vorn_hash_iterators_splice(vorn_array* table, uint32_t offset, uint32_t removed, uint32_t inserted);
VORN_API void vorn_hash_iterators_remove(vorn_array* table);
/* No iterator stands beyond the end, or it would miss what is appended. */
VORN_API void vorn_hash_iterators_clamp(vorn_array* table);
VORN_API void _vorn_hash_iterators_copy(vorn_array* source, vorn_array* copy);
static inline bool vorn_hash_has_iterators(const vorn_array* table) { return table->iterators_count != 0; }
/* `copy` has the same positions as `source`. */
static inline void vorn_hash_iterators_copy(vorn_array* source, vorn_array* copy)
{
    if (VORN_UNLIKELY(vorn_hash_has_iterators(source))) _vorn_hash_iterators_copy(source, copy);
}
static inline void vorn_hash_iterators_update(vorn_array* table, uint32_t from, uint32_t to)
{
    if (VORN_UNLIKELY(vorn_hash_has_iterators(table))) _vorn_hash_iterators_update(table, from, to);
}

/* --- Whole tables. Callbacks of the apply family return VORN_HASH_APPLY_ bits. */
VORN_API void vorn_hash_apply(vorn_array* table, vorn_apply_func function);
VORN_API void vorn_hash_apply_with_argument(vorn_array* table, vorn_apply_func_arg function, void* argument);
VORN_API void vorn_hash_apply_with_arguments(vorn_array* table, vorn_apply_func_args function, int count, ...);
VORN_API void vorn_hash_reverse_apply(vorn_array* table, vorn_apply_func function);
VORN_API void vorn_hash_copy(vorn_array* target, vorn_array* source, vorn_copy_ctor copy_constructor);
VORN_API vorn_array* vorn_array_dup(vorn_array* source);
/* Gives back the room that most elements have left, as a copy does by itself. */
VORN_API void vorn_hash_fit(vorn_array* table);
/* With every hole in its place: for tables of variables, which are addressed by position. */
vorn_array* vorn_array_dup_positions(vorn_array* source);
VORN_API void vorn_hash_merge(vorn_array* target, vorn_array* source, vorn_copy_ctor copy_constructor, bool overwrite);
VORN_API void vorn_hash_merge_ex(
    vorn_array* target, vorn_array* source, vorn_copy_ctor copy_constructor, vorn_merge_checker checker, void* parameter);
/* Property tables keep numeric names as strings, arrays as integers. The result is held for the caller; it may be the table itself. */
VORN_API vorn_array* vorn_symtable_to_proptable(vorn_array* table);
VORN_API vorn_array* vorn_proptable_to_symtable(vorn_array* table, bool always_copy);

/* Moves the elements together and gives them the keys 0, 1, 2, … Iterators go along. */
void vorn_hash_make_list(vorn_array* table);
/* For a packed table without gaps whose first elements have been taken out: the others move up, in constant time. */
void vorn_hash_drop_first(vorn_array* list, uint32_t count);
/* Lets a packed table begin with so many cells more, which the caller fills and counts. Mostly in constant time. */
void vorn_hash_open_front(vorn_array* list, uint32_t count);
/* With `renumber` the table becomes a list first, and `sort` gets its cells: a comparison then sees values only. Else it gets buckets. */
VORN_API void vorn_hash_sort_ex(vorn_array* table, vorn_sort_func sort, vorn_bucket_compare compare, bool renumber);
VORN_API void vorn_hash_bucket_swap(vorn_bucket* a, vorn_bucket* b);
VORN_API void vorn_hash_bucket_packed_swap(vorn_bucket* a, vorn_bucket* b);
VORN_API void vorn_hash_bucket_renum_swap(vorn_bucket* a, vorn_bucket* b);
VORN_API int vorn_hash_compare(vorn_array* first, vorn_array* second, vorn_value_compare compare, bool ordered);
VORN_API qval* vorn_hash_minmax(const vorn_array* table, vorn_bucket_compare compare, uint32_t maximum);
static inline void vorn_hash_sort(vorn_array* table, vorn_bucket_compare compare, bool renumber)
{
    vorn_hash_sort_ex(table, vorn_sort, compare, renumber);
}

/* --- The table of the extension interface that other builds guard with a lock */
typedef struct vorn_ts_hash {
    vorn_array hash;
    uint32_t reader;
} vorn_ts_hash;
VORN_API void vorn_ts_hash_init(vorn_ts_hash* table, uint32_t size, vorn_destructor destructor, bool persistent);
VORN_API void vorn_ts_hash_destroy(vorn_ts_hash* table);
VORN_API void vorn_ts_hash_clean(vorn_ts_hash* table);
VORN_API qval* vorn_ts_hash_add(vorn_ts_hash* table, vorn_string* key, qval* value);
VORN_API qval* vorn_ts_hash_update(vorn_ts_hash* table, vorn_string* key, qval* value);
VORN_API qval* vorn_ts_hash_next_index_insert(vorn_ts_hash* table, qval* value);
VORN_API qval* vorn_ts_hash_index_update(vorn_ts_hash* table, uint64_t key, qval* value);
VORN_API qval* vorn_ts_hash_add_empty_element(vorn_ts_hash* table, vorn_string* key);
VORN_API void vorn_ts_hash_graceful_destroy(vorn_ts_hash* table);
VORN_API void vorn_ts_hash_apply(vorn_ts_hash* table, vorn_apply_func function);
VORN_API void vorn_ts_hash_apply_with_argument(vorn_ts_hash* table, vorn_apply_func_arg function, void* argument);
VORN_API void vorn_ts_hash_apply_with_arguments(vorn_ts_hash* table, vorn_apply_func_args function, int count, ...);
VORN_API void vorn_ts_hash_reverse_apply(vorn_ts_hash* table, vorn_apply_func function);
VORN_API int vorn_ts_hash_del(vorn_ts_hash* table, vorn_string* key);
VORN_API int vorn_ts_hash_index_del(vorn_ts_hash* table, uint64_t key);
VORN_API qval* vorn_ts_hash_find(vorn_ts_hash* table, vorn_string* key);
VORN_API qval* vorn_ts_hash_index_find(vorn_ts_hash* table, uint64_t key);
VORN_API void vorn_ts_hash_copy(vorn_ts_hash* target, vorn_ts_hash* source, vorn_copy_ctor copy_constructor);
VORN_API void vorn_ts_hash_copy_to_hash(vorn_array* target, vorn_ts_hash* source, vorn_copy_ctor copy_constructor);
VORN_API void vorn_ts_hash_merge(vorn_ts_hash* target, vorn_ts_hash* source, vorn_copy_ctor copy_constructor, int overwrite);
VORN_API void vorn_ts_hash_merge_ex(
    vorn_ts_hash* target, vorn_ts_hash* source, vorn_copy_ctor copy_constructor, vorn_merge_checker checker, void* parameter);
VORN_API void vorn_ts_hash_sort(vorn_ts_hash* table, vorn_sort_func sort, vorn_bucket_compare compare, int renumber);
VORN_API int vorn_ts_hash_compare(vorn_ts_hash* first, vorn_ts_hash* second, vorn_value_compare compare, bool ordered);
VORN_API qval* vorn_ts_hash_minmax(vorn_ts_hash* table, vorn_bucket_compare compare, int maximum);
VORN_API int vorn_ts_hash_num_elements(vorn_ts_hash* table);
VORN_API void vorn_ts_hash_rehash(vorn_ts_hash* table);
VORN_API qval* vorn_ts_hash_str_find(vorn_ts_hash* table, const char* key, size_t length);
VORN_API qval* vorn_ts_hash_str_update(vorn_ts_hash* table, const char* key, size_t length, qval* value);
VORN_API qval* vorn_ts_hash_str_add(vorn_ts_hash* table, const char* key, size_t length, qval* value);

/* ================ The inline vocabulary ================ */

static inline bool vorn_hash_is_packed(const vorn_array* table) { return (table->flags & VORN_ARRAY_PACKED) != 0; }
/* No live element lies before this position, which is a number of 11 bits, shifted left by up to 31. */
static inline uint32_t vorn_hash_leading_gap(const vorn_array* table) { return (uint32_t)(table->leading_gap & 0x7FF) << (table->leading_gap >> 11); }
/* The element at a position below `used`, whatever the form. */
static inline qval* vorn_hash_value_at(const vorn_array* table, uint32_t position)
{
    return vorn_hash_is_packed(table) ? table->cells + position : &table->buckets[position].val;
}
static inline bool vorn_hash_is_live(const vorn_array* table, uint32_t position)
{
    return vorn_hash_value_at(table, position)->type != QVAL_TYPE_UNDEF;
}
static inline vorn_hash_key vorn_hash_key_at(const vorn_array* table, uint32_t position)
{
    vorn_hash_key key = { position, 0 };
    if (!vorn_hash_is_packed(table)) {
        key.h = table->buckets[position].h;
        key.key = table->buckets[position].key;
    }
    return key;
}

/* For a known number of elements; 0: unknown. */
static inline vorn_array* vorn_new_array(uint32_t size) { return _vorn_new_array(size); }
static inline void qval_set_empty_array(qval* cell)
{
    cell->arr = VORN_EMPTY_ARRAY;
    cell->type_info = QVAL_IMMUTABLE_ARRAY;
}
static inline vorn_array* qval_set_new_array(qval* cell, uint32_t size)
{
    cell->arr = vorn_new_array(size);
    cell->type_info = QVAL_ARRAY;
    return cell->arr;
}
static inline void vorn_array_release(vorn_array* array)
{
    if (!vorn_array_is_immutable(array) && --array->header.refcount == 0) rc_dtor_func(&array->header);
}

/* What an integer key has in place of a hash. Sixteen neighbours lie together, so that walking through them stays in the cache.
   One multiplication would be too few: it leaves some regular distances regular. */
static inline uint64_t vorn_hash_of_index(uint64_t key)
{
    return vorn_hash_fold(vorn_hash_fold(key >> 4, vorn_hash_secret[1]) ^ vorn_hash_secret[0], vorn_hash_secret[1]) ^ (key & 15);
}

/* --- Finding, for the hottest callers */

/* The element under an integer key, whatever the form. Negative keys fail the packed test by the unsigned comparison. */
static inline qval* vorn_hash_index_find_inline(const vorn_array* table, uint64_t key)
{
    if (vorn_hash_is_packed(table)) {
        if (key >= table->used) return 0;
        qval* value = table->cells + key;
        return value->type != QVAL_TYPE_UNDEF ? value : 0;
    }
    uint32_t position = ((const uint32_t*)table->buckets)[(int32_t)((uint32_t)vorn_hash_of_index(key) | table->table_mask)];
    while (position != UINT32_MAX) {
        vorn_bucket* bucket = table->buckets + position;
        if (bucket->h == key && !bucket->key) return &bucket->val;
        position = bucket->val.next;
    }
    return 0;
}
/* The element whose key is this very string: a fast yes without a call. Null means "ask vorn_hash_find". */
static inline qval* vorn_hash_find_same_key(const vorn_array* table, const vorn_string* key)
{
    uint32_t position = ((const uint32_t*)table->buckets)[(int32_t)((uint32_t)key->h | table->table_mask)];
    while (position != UINT32_MAX) {
        vorn_bucket* bucket = table->buckets + position;
        if (bucket->key == key) return &bucket->val;
        position = bucket->val.next;
    }
    return 0;
}
static inline bool vorn_hash_exists(const vorn_array* table, vorn_string* key) { return vorn_hash_find(table, key) != 0; }
static inline bool vorn_hash_index_exists(const vorn_array* table, uint64_t key) { return vorn_hash_index_find(table, key) != 0; }
static inline qval* vorn_hash_find_ind(const vorn_array* table, vorn_string* key)
{
    qval* value = vorn_hash_find(table, key);
    if (!value || value->type != QVAL_TYPE_INDIRECT) return value;
    return value->indirect->type != QVAL_TYPE_UNDEF ? value->indirect : 0;
}
static inline void* vorn_hash_find_ptr(const vorn_array* table, vorn_string* key)
{
    qval* value = vorn_hash_find(table, key);
    return value ? value->ptr : 0;
}
static inline void* vorn_hash_str_find_ptr(const vorn_array* table, const char* key, size_t length)
{
    qval* value = vorn_hash_str_find(table, key, length);
    return value ? value->ptr : 0;
}
static inline void* vorn_hash_index_find_ptr(const vorn_array* table, uint64_t key)
{
    qval* value = vorn_hash_index_find(table, key);
    return value ? value->ptr : 0;
}
static inline void* vorn_hash_add_ptr(vorn_array* table, vorn_string* key, void* pointer)
{
    qval value;
    qval_set_ptr(&value, pointer);
    return vorn_hash_add(table, key, &value) ? pointer : 0;
}
static inline void* vorn_hash_update_ptr(vorn_array* table, vorn_string* key, void* pointer)
{
    qval value;
    qval_set_ptr(&value, pointer);
    vorn_hash_update(table, key, &value);
    return pointer;
}
static inline void* vorn_hash_index_update_ptr(vorn_array* table, uint64_t key, void* pointer)
{
    qval value;
    qval_set_ptr(&value, pointer);
    vorn_hash_index_update(table, key, &value);
    return pointer;
}

/* --- Arrays of the language: a string that is the plain decimal form of an integer is that integer as a key */

static inline bool vorn_is_numeric_key(const char* key, size_t length, uint64_t* index)
{
    if (VORN_LIKELY(*key > '9')) return false;
    if (*key < '0' && (*key != '-' || key[1] < '0' || key[1] > '9')) return false;
    return _vorn_handle_numeric_str_ex(key, length, index);
}
static inline qval* vorn_symtable_find(const vorn_array* table, vorn_string* key)
{
    uint64_t index;
    return vorn_is_numeric_key(key->val, key->len, &index) ? vorn_hash_index_find(table, index) : vorn_hash_find(table, key);
}
static inline qval* vorn_symtable_update(vorn_array* table, vorn_string* key, qval* value)
{
    uint64_t index;
    return vorn_is_numeric_key(key->val, key->len, &index) ? vorn_hash_index_update(table, index, value) : vorn_hash_update(table, key, value);
}
static inline int vorn_symtable_del(vorn_array* table, vorn_string* key)
{
    uint64_t index;
    return vorn_is_numeric_key(key->val, key->len, &index) ? vorn_hash_index_del(table, index) : vorn_hash_del(table, key);
}
static inline qval* vorn_symtable_str_find(const vorn_array* table, const char* key, size_t length)
{
    uint64_t index;
    return vorn_is_numeric_key(key, length, &index) ? vorn_hash_index_find(table, index) : vorn_hash_str_find(table, key, length);
}
static inline qval* vorn_symtable_str_update(vorn_array* table, const char* key, size_t length, qval* value)
{
    uint64_t index;
    return vorn_is_numeric_key(key, length, &index) ? vorn_hash_index_update(table, index, value) : vorn_hash_str_update(table, key, length, value);
}

/* --- Writing */

/* The array of a cell, made private when somebody else holds it too. */
static inline vorn_array* vorn_array_separate(qval* cell)
{
    vorn_array* array = cell->arr;
    if (VORN_UNLIKELY(array->header.refcount > 1)) {
        const bool is_counted = qval_is_counted(cell);
        cell->arr = vorn_array_dup(array);
        cell->type_info = QVAL_ARRAY;
        if (is_counted) array->header.refcount--;
    }
    return cell->arr;
}
/* The next cell of a packed table that has room for it: the caller fills it at once. For lists of known length:
   array = vorn_new_packed_array(n), then n times vorn_packed_next. */
static inline qval* vorn_packed_next(vorn_array* array)
{
#ifdef QEL_CHECKED
    if (array->used >= array->table_size) __builtin_trap();
#endif
    qval* cell = array->cells + array->used;
    array->element_count++;
    array->next_free_key = ++array->used;
    return cell;
}
static inline vorn_array* vorn_new_packed_array(uint32_t size)
{
    vorn_array* array = vorn_new_array(size);
    vorn_hash_real_init_packed(array);
    return array;
}
/* $array[] = value in a private array, the packed case without a call. False: no free key is left, the value stays the caller's. */
static inline bool vorn_array_append(vorn_array* array, qval* value)
{
    if (VORN_LIKELY(vorn_hash_is_packed(array)) && array->used < array->table_size && array->next_free_key == array->used) {
        qval_copy_value(vorn_packed_next(array), value);
        return true;
    }
    return vorn_hash_next_index_insert(array, value) != 0;
}

#ifdef __cplusplus
struct vorn_element {
    qval& val;
    uint64_t h; /* the integer key, or the string key's hash */
    vorn_string* key; /* null for an integer key */
};
inline vorn_element element_at(const vorn_array* table, uint32_t position)
{
    const auto [h, key] = vorn_hash_key_at(table, position);
    return { *vorn_hash_value_at(table, position), h, key };
}

/* Puts a held copy of an element into a cell of another table, or wherever else it lives on. A reference that nobody else shares counts as its
   value: after a foreach by reference every element is one, and a copy of that would stay tied to the source. */
inline void copy_element(qval* target, const qval* source)
{
    if (source->type == QVAL_TYPE_REFERENCE && source->ref->header.refcount == 1) source = &source->ref->val;
    qval_copy(target, source);
}

/* An element's key: the integer counts when there is no string. */
inline void copy_key(qval* target, uint64_t h, vorn_string* key)
{
    if (!key) return qval_set_int(target, (int64_t)h);
    qval_set_string(target, key);
    qval_hold(target);
}
inline qval* store_under(vorn_array* table, uint64_t h, vorn_string* key, qval* value)
{
    return key ? vorn_hash_update(table, key, value) : vorn_hash_index_update(table, h, value);
}

/* for (vorn_element element : elements(array)) visits the live elements in order; for (auto [h, key, value] : followed_elements(array)) goes
   through INDIRECT cells, and skips those that lead nowhere. The position is an index that is looked up afresh at each step, so the table may
   grow or lose elements meanwhile (it must not compact or die). */
struct vorn_followed_element {
    uint64_t h;
    vorn_string* key;
    qval* value;
};
struct vorn_element_end { };
template <bool follows> struct vorn_element_walker {
    const vorn_array* table;
    uint32_t position;
    qval* value() const
    {
        qval* cell = vorn_hash_value_at(table, position);
        return follows ? qval_follow_indirect(cell) : cell;
    }
    void skip()
    {
        while (position < table->used && value()->type == QVAL_TYPE_UNDEF) position++;
    }
    auto operator*() const
    {
        if constexpr (!follows)
            return element_at(table, position);
        else {
            const auto [h, key] = vorn_hash_key_at(table, position);
            return vorn_followed_element{ h, key, value() };
        }
    }
    void operator++()
    {
        position++;
        skip();
    }
    bool operator!=(vorn_element_end) const { return position < table->used; }
};
using vorn_followed_walker = vorn_element_walker<true>;
template <bool follows> struct vorn_element_range {
    const vorn_array* table;
    vorn_element_walker<follows> begin() const
    {
        vorn_element_walker<follows> walker{ table, 0 };
        walker.skip();
        return walker;
    }
    vorn_element_end end() const { return {}; }
};
inline vorn_element_range<false> elements(const vorn_array* table) { return { table }; }
inline vorn_element_range<true> followed_elements(const vorn_array* table) { return { table }; }

/* Puts copies of a part of a list behind the elements of another list, at once. False, with nothing done, when one of them has gaps or is no
   list. */
template <class Copy> bool append_part(vorn_array* list, const vorn_array* source, uint32_t first, uint32_t count, Copy copy)
{
    if (!vorn_hash_is_packed(source) || source->element_count != source->used || count == 0) return false;
    if (!(list->flags & (VORN_ARRAY_PACKED | VORN_ARRAY_UNINITIALIZED)) || list->element_count != list->used) return false;
    if (list->next_free_key != list->used && (list->used || list->next_free_key > 0)) return false;
    vorn_hash_extend(list, list->used + count, true);
    qval* to = list->cells + list->used;
    for (const qval *from = source->cells + first, *end = from + count; from < end; from++) copy(to++, from);
    list->used += count;
    list->element_count = list->used;
    list->next_free_key = list->used;
    return true;
}

#endif
