/* The ordered hash table: storage, the forms, storing, finding, deleting.

   One body serves all kinds of keys of hashed tables: a key type knows its hash, whether a bucket carries it, and how it becomes a bucket's key.
   A new bucket is the head of its chain, so chains run from high positions to low ones. Deleting marks the position; only rehashing
   compacts. While a value's destructor runs, the table is complete and no longer shows that value. */
#include "Vorn/base/hash.h"

#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/services.h"

namespace {

constexpr uint32_t no_position = UINT32_MAX, packed_mask = static_cast<uint32_t>(-2), usual_size = 4, smallest_size = 2, largest_size = 0x80000000u;
/// What a table has whose size nobody has told. A list gets just these cells, which with its head fill a block of 128 bytes.
constexpr uint32_t untold_size = 7;
constexpr uint32_t empty_slots[2] = { no_position, no_position };

/// Where a chain begins.
uint32_t& slot(const vorn_array* table, uint64_t hash)
{
    return (reinterpret_cast<uint32_t*>(table->buckets))[static_cast<int32_t>(static_cast<uint32_t>(hash) | table->table_mask)];
}
uint32_t& slot(const vorn_array* table, const vorn_bucket& bucket) { return slot(table, bucket.key ? bucket.h : vorn_hash_of_index(bucket.h)); }

bool is_persistent(const vorn_array* table) { return (table->header.type_info & VORN_PERSISTENT) != 0; }
bool is_uninitialised(const vorn_array* table) { return (table->flags & VORN_ARRAY_UNINITIALIZED) != 0; }
bool has_counted_keys(const vorn_array* table) { return !(table->flags & (VORN_ARRAY_PACKED | VORN_ARRAY_STATIC_KEYS)); }

[[noreturn, gnu::cold, gnu::noinline]] void too_large(uint32_t size, size_t element)
{
    vorn_error_noreturn(E_ERROR, "Possible integer overflow in memory allocation (%u * %zu + %zu)", size, element, sizeof(vorn_bucket));
}

// --- Sizes. An uninitialised table keeps what was asked for: a list gets just that, a hashed table the next power of two, or the usual size
// when nothing was asked for.

inline uint32_t asked_size(uint32_t request)
{
    if (request == 0) return untold_size;
    if (VORN_UNLIKELY(request >= largest_size)) too_large(request, sizeof(vorn_bucket));
    return request < smallest_size ? smallest_size : request == untold_size ? untold_size + 1 : request;
}
uint32_t hashed_size(uint32_t request)
{
    request = asked_size(request);
    return 2u << (31 - __builtin_clz(request - 1));
}
/// Long lists grow by half: their elements take 24 bytes at most.
uint32_t next_list_size(uint32_t size)
{
    if (VORN_UNLIKELY(size >= largest_size)) too_large(size * 2, sizeof(vorn_bucket));
    return size < 4096 ? size * 2 : size + size / 2 < largest_size ? size + size / 2 : largest_size;
}

// --- Storage blocks. A hashed one is the slots, then the buckets.
// A list has one more cell in front, its head. In place of a type that holds two empty slots: looking for a string finds nothing there and
// need not ask for the form. Its value is the number of free cells before it: a list that loses its first elements begins later from then on, one
// that gets others in front earlier. `table_size` counts from where it begins.

size_t slot_bytes(uint32_t size) { return static_cast<size_t>(size) * 2 * sizeof(uint32_t); }
size_t hashed_bytes(uint32_t size) { return slot_bytes(size) + static_cast<size_t>(size) * sizeof(vorn_bucket); }
size_t list_bytes(uint32_t size) { return sizeof(qval) + static_cast<size_t>(size) * sizeof(qval); }

uint32_t free_before(const vorn_array* list) { return static_cast<uint32_t>(list->cells[-1].value); }
void write_head(qval* cells, uint32_t free_before) { cells[-1] = { .value = free_before, .type_info = no_position, .u2 = no_position }; }
/// Lets a list begin so many cells later, or earlier. The new head must not be written over an element.
void move_begin(vorn_array* list, int32_t cells)
{
    const uint32_t before = free_before(list) + static_cast<uint32_t>(cells);
    list->cells += cells;
    list->table_size -= static_cast<uint32_t>(cells);
    write_head(list->cells, before);
}

/// Calls use(size), for the sizes that most hashed tables have with a constant: all lengths are constants there.
template <class Use> [[gnu::always_inline]] inline auto with_hashed_size(uint32_t size, Use use)
{
    return size == usual_size ? use(usual_size) : size == 2 * usual_size ? use(2 * usual_size) : use(size);
}

char* block(const vorn_array* table)
{
    if (vorn_hash_is_packed(table)) return reinterpret_cast<char*>(table->cells - 1 - free_before(table));
    return reinterpret_cast<char*>(table->buckets) - slot_bytes(table->table_size);
}
void* new_block(size_t bytes, bool persistent)
{
    if (persistent) return __vorn_malloc(bytes);
    return bytes <= VORN_MM_MAX_SMALL ? vorn_emalloc_inline(bytes) : _emalloc(bytes);
}
qval* new_cells(uint32_t size, bool persistent)
{
    auto* cells = static_cast<qval*>(new_block(list_bytes(size), persistent)) + 1;
    write_head(cells, 0);
    return cells;
}
vorn_bucket* new_buckets(uint32_t size, bool persistent)
{
    return with_hashed_size(size, [=](uint32_t known) {
        return reinterpret_cast<vorn_bucket*>(static_cast<char*>(new_block(hashed_bytes(known), persistent)) + slot_bytes(known));
    });
}
void free_block(vorn_array* table)
{
    auto free = [=](size_t bytes) {
        if (bytes <= VORN_MM_MAX_SMALL && !is_persistent(table))
            vorn_efree_size(block(table), bytes);
        else
            vorn_pefree(block(table), is_persistent(table));
    };
    if (vorn_hash_is_packed(table)) return free(list_bytes(table->table_size + free_before(table)));
    with_hashed_size(table->table_size, [=](uint32_t size) { free(hashed_bytes(size)); });
}
void clear_slots(const vorn_array* table)
{
    with_hashed_size(
        table->table_size, [=](uint32_t size) { memset(reinterpret_cast<char*>(table->buckets) - slot_bytes(size), 0xFF, slot_bytes(size)); });
}

void init_packed(vorn_array* table)
{
    table->cells = new_cells(table->table_size, is_persistent(table));
    table->flags = VORN_ARRAY_PACKED | VORN_ARRAY_STATIC_KEYS;
}
void init_hashed(vorn_array* table)
{
    const uint32_t size = table->table_size == untold_size ? usual_size : hashed_size(table->table_size);
    table->buckets = new_buckets(size, is_persistent(table)); /* first: without memory the table stays as it is */
    table->table_size = size;
    table->table_mask = -2 * size;
    table->flags = VORN_ARRAY_STATIC_KEYS;
    clear_slots(table);
}

/// Gives a table other buckets, which hold its elements already.
void become_hashed(vorn_array* table, vorn_bucket* buckets, uint32_t size)
{
    free_block(table);
    table->buckets = buckets;
    table->table_mask = -2 * size;
    table->table_size = size;
    table->flags &= static_cast<uint8_t>(~VORN_ARRAY_PACKED);
    vorn_hash_rehash(table);
}
/// Moves the elements into a fresh hashed block of the given size.
void move_to_hashed(vorn_array* table, uint32_t size)
{
    vorn_bucket* buckets = new_buckets(size, is_persistent(table));
    if (vorn_hash_is_packed(table))
        for (uint32_t position = 0; position < table->used; position++) buckets[position] = { table->cells[position], position, nullptr };
    else
        memcpy(buckets, table->buckets, static_cast<size_t>(table->used) * sizeof(vorn_bucket));
    become_hashed(table, buckets, size);
}
/// Gives a hashed table other cells, those of a packed one.
void become_packed(vorn_array* table, qval* cells)
{
    free_block(table);
    table->cells = cells;
    table->table_mask = packed_mask;
    table->flags |= VORN_ARRAY_PACKED | VORN_ARRAY_STATIC_KEYS;
}

/// Room for `least` elements. A list with many free cells before it goes back there: a queue stays in its block.
[[gnu::noinline]] void grow_list(vorn_array* table, uint32_t least)
{
    if (const uint32_t before = free_before(table)) {
        move_begin(table, -static_cast<int32_t>(before));
        memmove(table->cells, table->cells + before, table->used * sizeof(qval));
        if (before > table->used / 8 + 2 && least <= table->table_size) return;
    }
    uint32_t size = next_list_size(table->table_size);
    if (size < least) size = least;
    const size_t bytes = list_bytes(size);
    void* memory = is_persistent(table) ? __vorn_realloc(block(table), bytes) : _erealloc2(block(table), bytes, list_bytes(table->used));
    table->cells = static_cast<qval*>(memory) + 1;
    table->table_size = size;
}
/// Makes room in a full hashed table: compacts it when more than a 32nd of the positions is deleted, else doubles it.
[[gnu::noinline]] void grow_hashed(vorn_array* table)
{
    if (table->used > table->element_count + (table->element_count >> 5)) {
        vorn_hash_rehash(table);
        return;
    }
    if (VORN_UNLIKELY(table->table_size >= largest_size)) too_large(table->table_size * 2, sizeof(vorn_bucket) + sizeof(uint32_t));
    move_to_hashed(table, table->table_size * 2);
}

// --- Keys

struct string_key {
    vorn_string* string;
    uint64_t h;
    explicit string_key(vorn_string* key)
        : string(key)
        , h(vorn_string_hash(key))
    {
    }
    uint64_t hash() const { return h; }
    bool is(const vorn_bucket* bucket) const
    {
        return bucket->key == string
            || (bucket->h == h && bucket->key && bucket->key->len == string->len && memcmp(bucket->key->val, string->val, string->len) == 0);
    }
    vorn_string* take(vorn_array* table) const
    {
        if (!vorn_string_is_interned(string)) {
            string->header.refcount++;
            table->flags &= static_cast<uint8_t>(~VORN_ARRAY_STATIC_KEYS);
        }
        return string;
    }
};

struct bytes_key {
    const char* bytes;
    size_t length;
    uint64_t h;
    bytes_key(const char* key, size_t key_length)
        : bytes(key)
        , length(key_length)
        , h(vorn_hash_func(key, key_length))
    {
    }
    uint64_t hash() const { return h; }
    bool is(const vorn_bucket* bucket) const { return bucket->h == h && bucket->key && vorn_string_equals_bytes(bucket->key, bytes, length); }
    vorn_string* take(vorn_array* table) const
    {
        vorn_string* string = vorn_string_init(bytes, length, is_persistent(table));
        string->h = h;
        table->flags &= static_cast<uint8_t>(~VORN_ARRAY_STATIC_KEYS);
        return string;
    }
};

struct integer_key {
    uint64_t h;
    uint64_t hash() const { return vorn_hash_of_index(h); }
    bool is(const vorn_bucket* bucket) const { return bucket->h == h && !bucket->key; }
    vorn_string* take(vorn_array* table) const
    {
        if (static_cast<int64_t>(h) >= table->next_free_key)
            table->next_free_key = static_cast<int64_t>(h) < INT64_MAX ? static_cast<int64_t>(h) + 1 : INT64_MAX;
        return nullptr;
    }
};

/// A position in a chain; `link` is what leads to it: the slot or the predecessor's chain word.
template <class Key> vorn_bucket* find(const vorn_array* table, const Key& key, uint32_t** link = nullptr)
{
    vorn_bucket* buckets = table->buckets;
    uint32_t* from = &slot(table, key.hash());
    while (*from != no_position) {
        vorn_bucket* bucket = buckets + *from;
        if (key.is(bucket)) {
            if (link) *link = from;
            return bucket;
        }
        from = &bucket->val.next;
    }
    return nullptr;
}

/// The value under a key, whatever the form.
template <class Key> qval* look_up(const vorn_array* table, const Key& key)
{
    vorn_bucket* bucket = find(table, key);
    return bucket ? &bucket->val : nullptr;
}
qval* look_up(const vorn_array* table, const integer_key& key) { return vorn_hash_index_find_inline(table, key.h); }

// --- Storing

enum class store { add, update, update_indirect, add_new };

[[gnu::always_inline]] inline void destroy_value(vorn_destructor destructor, qval* value)
{
    if (VORN_LIKELY(destructor == qval_ptr_dtor))
        qval_release(value);
    else if (destructor)
        destructor(value);
}

/// Puts a value into a cell of the table. The old one is destroyed last: script code that this runs finds the new value, and what it does to
/// the table cannot hurt the store. False: the cell may be elsewhere by now.
bool exchange(const vorn_array* table, qval* cell, const qval* value)
{
    qval old;
    qval_copy_value(&old, cell);
    qval_copy_value(cell, value);
    if (!table->destructor || (!qval_is_counted(&old) && table->destructor == qval_ptr_dtor)) return true;
    destroy_value(table->destructor, &old);
    return false;
}
template <class Key> qval* replace(vorn_array* table, vorn_bucket* bucket, const Key& key, bool follow, const qval* value)
{
    qval* cell = follow ? qval_follow_indirect(&bucket->val) : &bucket->val;
    const bool own_cell = cell == &bucket->val;
    const uint32_t position = static_cast<uint32_t>(bucket - table->buckets);
    if (exchange(table, cell, value) || !own_cell) return cell;
    if (VORN_LIKELY(!vorn_hash_is_packed(table)) && VORN_LIKELY(position < table->used)) {
        bucket = table->buckets + position;
        if (bucket->val.type != QVAL_TYPE_UNDEF && key.is(bucket)) return &bucket->val;
    }
    return look_up(table, key);
}
qval* replace_in_list(vorn_array* table, uint64_t key, const qval* value)
{
    qval* cell = table->cells + key;
    return exchange(table, cell, value) ? cell : vorn_hash_index_find_inline(table, key);
}

template <class Key> [[gnu::always_inline]] inline qval* append_bucket(vorn_array* table, const Key& key, const qval* value)
{
    vorn_string* name = key.take(table); /* first: it may lack memory */
    uint32_t position = table->used++;
    table->element_count++;
    vorn_bucket* bucket = table->buckets + position;
    bucket->h = key.h;
    bucket->key = name;
    uint32_t& head = slot(table, key.hash());
    bucket->val.next = head;
    head = position;
    qval_copy_value(&bucket->val, value);
    return &bucket->val;
}

void become_hashed(vorn_array* table)
{
    if (is_uninitialised(table)) {
        init_hashed(table);
        return;
    }
    move_to_hashed(table, hashed_size(table->used < table->table_size ? table->table_size : table->used + 1));
}

/// The way of the few that find no room, or another form: kept out of the others' way.
template <class Key> [[gnu::noinline]] qval* make_room_and_append(vorn_array* table, Key key, const qval* value)
{
    qval copy = *value; // it may lie in this table
    table->flags&(VORN_ARRAY_UNINITIALIZED | VORN_ARRAY_PACKED) ? become_hashed(table) : grow_hashed(table);
    return append_bucket(table, key, &copy);
}

template <store mode, class Key> [[gnu::always_inline]] inline qval* store_hashed(vorn_array* table, const Key& key, const qval* value)
{
    if constexpr (mode != store::add_new) {
        if (vorn_bucket* bucket = find(table, key))
            return mode == store::add ? nullptr : replace(table, bucket, key, mode == store::update_indirect, value);
    }
    if (VORN_UNLIKELY(table->used >= table->table_size)) return make_room_and_append(table, key, value);
    return append_bucket(table, key, value);
}

template <store mode, class Key> [[gnu::always_inline]] inline qval* store_string(vorn_array* table, const Key& key, const qval* value)
{
    if (VORN_UNLIKELY(table->flags & (VORN_ARRAY_UNINITIALIZED | VORN_ARRAY_PACKED))) return make_room_and_append(table, key, value);
    return store_hashed<mode>(table, key, value);
}

/// Stores behind the last position of a packed table; those in between become holes.
qval* store_packed(vorn_array* table, uint64_t key, const qval* value)
{
    qval* cell = table->cells + key;
    for (qval* hole = table->cells + table->used; hole < cell; hole++) hole->type_info = QVAL_TYPE_UNDEF;
    qval_copy_value(cell, value);
    table->used = static_cast<uint32_t>(key) + 1;
    table->next_free_key = static_cast<int64_t>(key) + 1; // also when a longer list has lost its end
    table->element_count++;
    return cell;
}

template <store mode> qval* store_index(vorn_array* table, uint64_t key, const qval* value)
{
    if (vorn_hash_is_packed(table)) {
        if (key < table->used) {
            if (table->cells[key].type != QVAL_TYPE_UNDEF) return mode == store::update ? replace_in_list(table, key, value) : nullptr;
            return make_room_and_append(table, integer_key{ key }, value);
        }
        if (VORN_LIKELY(key < table->table_size)) return store_packed(table, key, value);
        if (key >> 1 < table->table_size && table->table_size >> 1 < table->element_count) {
            qval copy = *value;
            grow_list(table, static_cast<uint32_t>(key) + 1);
            return store_packed(table, key, &copy);
        }
        return make_room_and_append(table, integer_key{ key }, value);
    }
    if (VORN_UNLIKELY(is_uninitialised(table))) {
        if (key < table->table_size) {
            init_packed(table);
            return store_packed(table, key, value);
        }
        init_hashed(table);
        return append_bucket(table, integer_key{ key }, value);
    }
    return store_hashed<mode>(table, integer_key{ key }, value);
}

uint64_t free_key(const vorn_array* table) { return table->next_free_key == INT64_MIN ? 0 : static_cast<uint64_t>(table->next_free_key); }

// --- Deleting

/// Deletes the element at a position that has already left its chain. Can run script code.
void remove(vorn_array* table, uint32_t position)
{
    table->element_count--;
    if (table->internal_pointer == position || VORN_UNLIKELY(vorn_hash_has_iterators(table))) {
        uint32_t next = position + 1;
        while (next < table->used && !vorn_hash_is_live(table, next)) next++;
        if (table->internal_pointer == position) table->internal_pointer = next;
        vorn_hash_iterators_update(table, position, next);
    }
    if (table->used - 1 == position) {
        do table->used--;
        while (table->used > 0 && !vorn_hash_is_live(table, table->used - 1));
        if (table->internal_pointer > table->used) table->internal_pointer = table->used;
        if (table->used == 0) table->leading_gap = 0;
        if (VORN_UNLIKELY(vorn_hash_has_iterators(table))) vorn_hash_iterators_clamp(table);
    }
    if (vorn_string* key = vorn_hash_key_at(table, position).key) vorn_string_release(key);
    qval value, *cell = vorn_hash_value_at(table, position);
    qval_copy_value(&value, cell);
    cell->type_info = QVAL_TYPE_UNDEF;
    destroy_value(table->destructor, &value);
}

template <class Key> int del(vorn_array* table, const Key& key)
{
    uint32_t* link;
    vorn_bucket* bucket = find(table, key, &link);
    if (!bucket) return -1;
    *link = bucket->val.next;
    remove(table, static_cast<uint32_t>(bucket - table->buckets));
    return 0;
}

/// Empties the cell behind an INDIRECT element instead of deleting the element.
template <class Key> int del_indirect(vorn_array* table, const Key& key)
{
    vorn_bucket* bucket = find(table, key);
    if (!bucket) return -1;
    if (bucket->val.type != QVAL_TYPE_INDIRECT) return del(table, key);
    qval *cell = bucket->val.indirect, value;
    if (cell->type == QVAL_TYPE_UNDEF) return -1;
    qval_copy_value(&value, cell);
    cell->type_info = QVAL_TYPE_UNDEF;
    table->flags |= VORN_ARRAY_HAS_EMPTY_INDIRECT;
    destroy_value(table->destructor, &value);
    return 0;
}

#ifdef QEL_CHECKED
/// Every live element is counted; in a hashed table it is found in the chain of its hash, behind the heads of higher positions only.
void check(const vorn_array* table)
{
    auto demand = [](bool condition) {
        if (!condition) __builtin_trap();
    };
    uint32_t live = 0;
    for (uint32_t position = 0; position < table->used; position++) {
        if (!vorn_hash_is_live(table, position)) continue;
        demand(live++ > 0 || position >= vorn_hash_leading_gap(table));
        if (vorn_hash_is_packed(table)) continue;
        uint32_t link = slot(table, table->buckets[position]);
        while (link != no_position && link > position) link = table->buckets[link].val.next;
        demand(link == position);
    }
    demand(live == table->element_count && table->used <= table->table_size);
    if (vorn_hash_is_packed(table) || is_uninitialised(table))
        demand(table->table_mask == packed_mask && memcmp(reinterpret_cast<uint32_t*>(table->cells) - 2, empty_slots, sizeof empty_slots) == 0);
    else
        demand(table->table_mask == -2 * table->table_size && !(table->table_size & (table->table_size - 1)));
}
#else
void check(const vorn_array*) { }
#endif

/// --- Destroying all elements; the storage stays. Can run script code.
void destroy_elements(vorn_array* table)
{
    check(table);
    const vorn_destructor destructor = table->destructor;
    if (vorn_hash_is_packed(table)) {
        if (!destructor) return;
        for (qval *cell = table->cells, *end = cell + table->used; cell < end; cell++)
            if (cell->type != QVAL_TYPE_UNDEF) destroy_value(destructor, cell);
        return;
    }
    const bool counted_keys = has_counted_keys(table);
    if (!destructor && !counted_keys) return;
    for (vorn_bucket *bucket = table->buckets, *end = bucket + table->used; bucket < end; bucket++) {
        if (bucket->val.type == QVAL_TYPE_UNDEF) continue;
        destroy_value(destructor, &bucket->val);
        if (counted_keys && bucket->key) vorn_string_release(bucket->key);
    }
}

/// Takes a bucket out of its chain.
void unlink(vorn_array* table, const vorn_bucket* bucket)
{
    uint32_t position = static_cast<uint32_t>(bucket - table->buckets);
    uint32_t* link = &slot(table, *bucket);
    while (*link != position) link = &table->buckets[*link].val.next;
    *link = bucket->val.next;
}
} // namespace

extern "C" const vorn_array vorn_empty_array = {
    .header = { 2, VORN_IMMUTABLE_ARRAY_INFO },
    .flags = VORN_ARRAY_UNINITIALIZED,
    .iterators_count = 0,
    .leading_gap = 0,
    .table_mask = packed_mask,
    .buckets = const_cast<vorn_bucket*>(reinterpret_cast<const vorn_bucket*>(empty_slots + 2)),
    .used = 0,
    .element_count = 0,
    .table_size = untold_size,
    .internal_pointer = 0,
    .next_free_key = 0,
    .destructor = qval_ptr_dtor,
};

// --- Making, growing, changing form

void _vorn_hash_init(vorn_array* table, uint32_t size, vorn_destructor destructor, bool persistent)
{
    *table = {
        .header = { 1, persistent ? VORN_PERSISTENT_ARRAY_INFO : VORN_ARRAY_INFO },
        .flags = VORN_ARRAY_UNINITIALIZED,
        .iterators_count = 0,
        .leading_gap = 0,
        .table_mask = packed_mask,
        .buckets = const_cast<vorn_bucket*>(reinterpret_cast<const vorn_bucket*>(empty_slots + 2)),
        .used = 0,
        .element_count = 0,
        .table_size = asked_size(size),
        .internal_pointer = 0,
        .next_free_key = INT64_MIN,
        .destructor = destructor,
    };
}
vorn_array* _vorn_new_array_0() { return _vorn_new_array(0); }
vorn_array* _vorn_new_array(uint32_t size)
{
    vorn_array* array = static_cast<vorn_array*>(_emalloc(sizeof(vorn_array)));
    _vorn_hash_init(array, size, qval_ptr_dtor, false);
    return array;
}
vorn_array* vorn_new_table(uint32_t size, vorn_destructor destructor)
{
    vorn_array* table = _vorn_new_array(size);
    table->destructor = destructor;
    return table;
}
vorn_array* vorn_new_pair(qval* first, qval* second)
{
    vorn_array* array = vorn_new_packed_array(2);
    qval_copy_value(vorn_packed_next(array), first);
    qval_copy_value(vorn_packed_next(array), second);
    return array;
}

void vorn_hash_real_init(vorn_array* table, bool packed) { packed ? init_packed(table) : init_hashed(table); }
void vorn_hash_real_init_packed(vorn_array* table) { init_packed(table); }
void vorn_hash_real_init_mixed(vorn_array* table) { init_hashed(table); }
void vorn_hash_packed_to_hash(vorn_array* table) { move_to_hashed(table, hashed_size(table->table_size)); }

void vorn_hash_to_packed(vorn_array* table)
{
    qval* cells = new_cells(table->table_size, is_persistent(table));
    for (uint32_t position = 0; position < table->used; position++) cells[position] = table->buckets[position].val;
    become_packed(table, cells);
}

void vorn_hash_extend(vorn_array* table, uint32_t size, bool packed)
{
    if (size == 0) return;
    if (is_uninitialised(table)) {
        if (size > table->table_size) table->table_size = asked_size(size);
        vorn_hash_real_init(table, packed);
    } else if (size > table->table_size) {
        if (vorn_hash_is_packed(table))
            grow_list(table, asked_size(size));
        else
            move_to_hashed(table, hashed_size(size));
    }
}

namespace {

/// Moves the elements together. Each is given to place(from, to), also when it stays. Iterators and the internal pointer follow the element
/// they stand on; from a deleted position they go to the next live element.
template <class Element, class Place> void close_gaps(vorn_array* table, const Element* elements, Place place)
{
    auto is_live = [=](uint32_t position) { return reinterpret_cast<const qval*>(elements + position)->type != QVAL_TYPE_UNDEF; };
    const uint32_t used = table->used;
    uint32_t to = 0;
    for (; to < used && is_live(to); to++) place(to, to);
    if (to == used) return;
    table->leading_gap = 0;
    while (table->internal_pointer < used && !is_live(table->internal_pointer)) table->internal_pointer++;

    const bool has_iterators = vorn_hash_has_iterators(table);
    uint32_t iterator = has_iterators ? vorn_hash_iterators_lower_pos(table, to) : used;
    for (uint32_t from = to + 1; from < used; from++) {
        if (!is_live(from)) continue;
        place(from, to);
        if (table->internal_pointer == from) table->internal_pointer = to;
        for (; iterator <= from && iterator < used; iterator = vorn_hash_iterators_lower_pos(table, iterator + 1))
            _vorn_hash_iterators_update(table, iterator, to);
        to++;
    }
    table->used = to;
    if (table->internal_pointer > to) table->internal_pointer = to;
    if (has_iterators) _vorn_hash_iterators_update(table, used, to);
}
} // namespace

void vorn_hash_rehash(vorn_array* table)
{
    if (table->flags & (VORN_ARRAY_UNINITIALIZED | VORN_ARRAY_PACKED)) return;
    clear_slots(table);
    vorn_bucket* buckets = table->buckets;
    close_gaps(table, buckets, [=](uint32_t from, uint32_t to) {
        if (from != to) buckets[to] = buckets[from];
        uint32_t& head = slot(table, buckets[to]);
        buckets[to].val.next = head;
        head = to;
    });
}

void vorn_hash_make_list(vorn_array* table)
{
    if (vorn_hash_is_packed(table)) {
        qval* cells = table->cells;
        if (table->used != table->element_count) close_gaps(table, cells, [=](uint32_t from, uint32_t to) { cells[to] = cells[from]; });
    } else if (!is_uninitialised(table)) {
        qval* cells = new_cells(table->table_size, is_persistent(table));
        close_gaps(table, table->buckets, [=](uint32_t from, uint32_t to) {
            vorn_bucket& bucket = table->buckets[from];
            cells[to] = bucket.val;
            if (bucket.key) vorn_string_release(bucket.key);
        });
        become_packed(table, cells);
    }
    table->next_free_key = table->used;
}

void vorn_hash_drop_first(vorn_array* list, uint32_t count)
{
    move_begin(list, static_cast<int32_t>(count));
    list->used -= count;
    list->next_free_key = list->used;
}
void vorn_hash_open_front(vorn_array* list, uint32_t count)
{
    if (free_before(list) < count) {
        vorn_hash_extend(list, list->used + count + list->used / 32, true); // with less to spare the elements would move too often
        const uint32_t room = count + (list->table_size - list->used - count) / 4 * 3; // the end keeps some
        memmove(list->cells + room, list->cells, list->used * sizeof(qval));
        move_begin(list, static_cast<int32_t>(room));
    }
    move_begin(list, -static_cast<int32_t>(count));
}

void vorn_hash_discard(vorn_array* table, uint32_t used)
{
    while (table->used > used) {
        table->used--;
        if (!vorn_hash_is_live(table, table->used)) continue;
        table->element_count--;
        if (vorn_hash_is_packed(table)) continue;
        const vorn_bucket& bucket = table->buckets[table->used];
        slot(table, bucket) = bucket.val.next;
    }
    table->leading_gap = 0;
}

// --- Copying

namespace {

/// A copy of a value of `source` into another table. A reference that nobody else shares is only its value there, unless that is the source
/// array itself. False: the value is an INDIRECT one that leads nowhere.
inline bool copy_element(const vorn_array* source, qval* target, const qval* value)
{
    if (value->type == QVAL_TYPE_INDIRECT) value = value->indirect;
    if (value->type == QVAL_TYPE_UNDEF) return false;
    if (qval_is_counted(value)) {
        if (value->type == QVAL_TYPE_REFERENCE && value->ref->header.refcount == 1) {
            const qval* inner = &value->ref->val;
            if (inner->type != QVAL_TYPE_ARRAY || inner->arr != source) value = inner;
        }
        qval_hold(value);
    }
    qval_copy_value(target, value);
    return true;
}

constexpr uint32_t worth_fitting = 32;

/// Most of what it has room for is gone.
bool is_mostly_empty(const vorn_array* table)
{
    const bool is_packed = vorn_hash_is_packed(table);
    const uint32_t size = table->table_size + (is_packed ? free_before(table) : 0);
    return size > worth_fitting && (is_packed ? table->used : table->element_count) < size / 4;
}

void duplicate_list(vorn_array* source, vorn_array* target)
{
    const qval *from = source->cells, *end = from + source->used;
    qval* to = target->cells = new_cells(target->table_size, false);
    if (vorn_array_is_immutable(source)) {
        memcpy(to, from, source->used * sizeof(qval));
        return;
    }
    for (; from < end; from++, to++)
        if (!copy_element(source, to, from)) to->type_info = QVAL_TYPE_UNDEF;
}

/// For a hashed table with much more room than it needs: the elements go where they belong in one that fits.
void duplicate_few(vorn_array* source, vorn_array* target)
{
    const uint32_t size = hashed_size(source->element_count);
    target->buckets = new_buckets(size, false);
    target->table_size = size;
    target->table_mask = -2 * size;
    vorn_hash_iterators_copy(source, target);
    close_gaps(target, source->buckets, [=](uint32_t from, uint32_t to) {
        vorn_bucket& bucket = target->buckets[to] = source->buckets[from];
        if (!copy_element(source, &bucket.val, &source->buckets[from].val))
            bucket.val.type_info = QVAL_TYPE_UNDEF;
        else if (bucket.key)
            vorn_string_hold(bucket.key);
    });
    target->element_count = 0;
    for (uint32_t position = 0; position < target->used; position++) target->element_count += vorn_hash_is_live(target, position);
    vorn_hash_rehash(target);
}

/// `squeeze`: what is missing leaves no hole.
template <bool squeeze> vorn_array* duplicate(vorn_array* source)
{
    vorn_array* target = _vorn_new_array_0();
    target->next_free_key = source->next_free_key;
    if (source->element_count == 0 && (squeeze || is_uninitialised(source))) {
        vorn_hash_iterators_copy(source, target);
        return target;
    }

    check(source);
    uint32_t used = source->used;
    target->flags = source->flags & (VORN_ARRAY_PACKED | VORN_ARRAY_STATIC_KEYS);
    target->table_mask = source->table_mask;
    target->table_size = source->table_size;
    target->used = used;
    target->element_count = source->element_count;
    target->internal_pointer = source->internal_pointer < used ? source->internal_pointer : 0;
    if (vorn_hash_is_packed(source)) {
        if (is_mostly_empty(source)) target->table_size = asked_size(used);
        duplicate_list(source, target);
        vorn_hash_iterators_copy(source, target);
        return target;
    }
    if (squeeze && is_mostly_empty(source)) {
        duplicate_few(source, target);
        return target;
    }
    target->buckets = new_buckets(target->table_size, false);
    const size_t heads = slot_bytes(target->table_size);
    if (vorn_array_is_immutable(source)) {
        memcpy(block(target), block(source), heads + used * sizeof(vorn_bucket));
        return target;
    }
    memcpy(block(target), block(source), heads);
    const vorn_bucket* from = source->buckets;
    vorn_bucket *to = target->buckets, *end = to + used;
    // Position for position first; what is missing then goes in one sweep.
    uint32_t copied = 0;
    bool counted_keys = has_counted_keys(source);
    for (; to < end; to++, from++) {
        *to = *from;
        if (!copy_element(source, &to->val, &from->val)) {
            to->val.type_info = QVAL_TYPE_UNDEF;
            continue;
        }
        copied++;
        if (counted_keys && to->key) vorn_string_hold(to->key);
    }
    target->element_count = copied;
    vorn_hash_iterators_copy(source, target);
    if (squeeze && copied != used) vorn_hash_rehash(target);
    return target;
}
} // namespace

vorn_array* vorn_array_dup(vorn_array* source) { return duplicate<true>(source); }
vorn_array* vorn_array_dup_positions(vorn_array* source) { return duplicate<false>(source); }

namespace {

/// A list of a few elements far apart becomes a hashed table, which needs no cells for what is missing.
void drop_missing_cells(vorn_array* list)
{
    const uint32_t size = hashed_size(list->element_count);
    vorn_bucket* buckets = new_buckets(size, is_persistent(list));
    close_gaps(list, list->cells, [=](uint32_t from, uint32_t to) { buckets[to] = { list->cells[from], from, nullptr }; });
    become_hashed(list, buckets, size);
}
} // namespace

void vorn_hash_fit(vorn_array* table)
{
    if (vorn_hash_is_packed(table) && table->used > worth_fitting && table->element_count < table->used / 4) return drop_missing_cells(table);
    if (!is_mostly_empty(table)) return;
    if (is_uninitialised(table)) {
        table->table_size = untold_size;
        return;
    }
    if (!vorn_hash_is_packed(table)) {
        vorn_hash_rehash(table);
        return move_to_hashed(table, hashed_size(table->used));
    }
    const uint32_t size = asked_size(table->used);
    qval* cells = new_cells(size, is_persistent(table));
    memcpy(cells, table->cells, table->used * sizeof(qval));
    free_block(table);
    table->cells = cells;
    table->table_size = size;
}

// --- Storing

qval* vorn_hash_add(vorn_array* table, vorn_string* key, qval* value) { return store_string<store::add>(table, string_key(key), value); }
qval* vorn_hash_update(vorn_array* table, vorn_string* key, qval* value) { return store_string<store::update>(table, string_key(key), value); }
qval* vorn_hash_update_ind(vorn_array* table, vorn_string* key, qval* value)
{
    return store_string<store::update_indirect>(table, string_key(key), value);
}
qval* vorn_hash_add_new(vorn_array* table, vorn_string* key, qval* value) { return store_string<store::add_new>(table, string_key(key), value); }

qval* vorn_hash_str_add(vorn_array* table, const char* key, size_t length, qval* value)
{
    return store_string<store::add>(table, bytes_key(key, length), value);
}
qval* vorn_hash_str_update(vorn_array* table, const char* key, size_t length, qval* value)
{
    return store_string<store::update>(table, bytes_key(key, length), value);
}
qval* vorn_hash_str_update_ind(vorn_array* table, const char* key, size_t length, qval* value)
{
    return store_string<store::update_indirect>(table, bytes_key(key, length), value);
}
qval* vorn_hash_str_add_new(vorn_array* table, const char* key, size_t length, qval* value)
{
    return store_string<store::add_new>(table, bytes_key(key, length), value);
}

namespace {

template <class Key> qval* store_string_by_mode(vorn_array* table, const Key& key, const qval* value, uint32_t mode)
{
    switch (mode) {
    case VORN_HASH_UPDATE: return store_string<store::update>(table, key, value);
    case VORN_HASH_ADD: return store_string<store::add>(table, key, value);
    case VORN_HASH_ADD_NEW: return store_string<store::add_new>(table, key, value);
    default: return store_string<store::update_indirect>(table, key, value);
    }
}
} // namespace

qval* vorn_hash_add_or_update(vorn_array* table, vorn_string* key, qval* value, uint32_t mode)
{
    return store_string_by_mode(table, string_key(key), value, mode);
}
qval* vorn_hash_str_add_or_update(vorn_array* table, const char* key, size_t length, qval* value, uint32_t mode)
{
    return store_string_by_mode(table, bytes_key(key, length), value, mode);
}

namespace {

constexpr qval null_value = { .value = 0, .type_info = QVAL_TYPE_NULL, .u2 = 0 };
}

qval* vorn_hash_add_empty_element(vorn_array* table, vorn_string* key) { return store_string<store::add>(table, string_key(key), &null_value); }
qval* vorn_hash_str_add_empty_element(vorn_array* table, const char* key, size_t length)
{
    return store_string<store::add>(table, bytes_key(key, length), &null_value);
}
qval* vorn_hash_index_add_empty_element(vorn_array* table, uint64_t key) { return store_index<store::add>(table, key, &null_value); }

qval* vorn_hash_index_add(vorn_array* table, uint64_t key, qval* value) { return store_index<store::add>(table, key, value); }
qval* vorn_hash_index_add_new(vorn_array* table, uint64_t key, qval* value) { return store_index<store::add_new>(table, key, value); }
qval* vorn_hash_index_update(vorn_array* table, uint64_t key, qval* value) { return store_index<store::update>(table, key, value); }
qval* vorn_hash_next_index_insert(vorn_array* table, qval* value) { return store_index<store::add>(table, free_key(table), value); }
qval* vorn_hash_next_index_insert_new(vorn_array* table, qval* value) { return store_index<store::add_new>(table, free_key(table), value); }
qval* vorn_hash_index_add_or_update(vorn_array* table, uint64_t key, qval* value, uint32_t mode)
{
    switch (mode) {
    case VORN_HASH_ADD: return vorn_hash_index_add(table, key, value);
    case VORN_HASH_ADD | VORN_HASH_ADD_NEW: return vorn_hash_index_add_new(table, key, value);
    case VORN_HASH_ADD | VORN_HASH_ADD_NEXT: return vorn_hash_next_index_insert(table, value);
    case VORN_HASH_ADD | VORN_HASH_ADD_NEXT | VORN_HASH_ADD_NEW: return vorn_hash_next_index_insert_new(table, value);
    default: return vorn_hash_index_update(table, key, value);
    }
}

vorn_bucket* vorn_hash_set_bucket_key(vorn_array* table, vorn_bucket* bucket, vorn_string* key)
{
    string_key new_key(key);
    if (vorn_bucket* found = find(table, new_key)) return found == bucket ? bucket : nullptr;
    unlink(table, bucket);
    vorn_string* old_key = bucket->key;
    bucket->key = new_key.take(table);
    bucket->h = new_key.h;
    vorn_string_release(old_key);
    uint32_t position = static_cast<uint32_t>(bucket - table->buckets);
    uint32_t* link = &slot(table, *bucket);
    while (*link != no_position && *link > position) link = &table->buckets[*link].val.next;
    bucket->val.next = *link;
    *link = position;
    return bucket;
}

// --- Finding

qval* vorn_hash_find(const vorn_array* table, vorn_string* key) { return look_up(table, string_key(key)); }
qval* _vorn_hash_find_known_hash(const vorn_array* table, const vorn_string* key)
{
    return look_up(table, string_key(const_cast<vorn_string*>(key)));
}
qval* vorn_hash_str_find(const vorn_array* table, const char* key, size_t length) { return look_up(table, bytes_key(key, length)); }
qval* vorn_hash_index_find(const vorn_array* table, uint64_t key) { return vorn_hash_index_find_inline(table, key); }
qval* _vorn_hash_index_find(const vorn_array* table, uint64_t key) { return vorn_hash_index_find_inline(table, key); }

void* vorn_hash_find_ptr_lc(const vorn_array* table, vorn_string* key)
{
    vorn_string* lower = vorn_string_tolower(key);
    void* pointer = vorn_hash_find_ptr(table, lower);
    vorn_string_release(lower);
    return pointer;
}
void* vorn_hash_str_find_ptr_lc(const vorn_array* table, const char* key, size_t length)
{
    char buffer[256], *lower = length < sizeof buffer ? buffer : static_cast<char*>(_emalloc(length + 1));
    void* pointer = vorn_hash_str_find_ptr(table, vorn_str_tolower_copy(lower, key, length), length);
    if (lower != buffer) _efree(lower);
    return pointer;
}

// --- Deleting

int vorn_hash_del(vorn_array* table, vorn_string* key) { return del(table, string_key(key)); }
int vorn_hash_del_ind(vorn_array* table, vorn_string* key) { return del_indirect(table, string_key(key)); }
int vorn_hash_str_del(vorn_array* table, const char* key, size_t length) { return del(table, bytes_key(key, length)); }
int vorn_hash_str_del_ind(vorn_array* table, const char* key, size_t length) { return del_indirect(table, bytes_key(key, length)); }
int vorn_hash_index_del(vorn_array* table, uint64_t key)
{
    if (!vorn_hash_is_packed(table)) return del(table, integer_key{ key });
    if (key >= table->used || table->cells[key].type == QVAL_TYPE_UNDEF) return -1;
    remove(table, static_cast<uint32_t>(key));
    return 0;
}
void vorn_hash_del_at(vorn_array* table, uint32_t position)
{
    if (!vorn_hash_is_packed(table)) unlink(table, table->buckets + position);
    remove(table, position);
}
void vorn_hash_del_bucket(vorn_array* table, vorn_bucket* bucket) { vorn_hash_del_at(table, static_cast<uint32_t>(bucket - table->buckets)); }

// --- Destroying

void vorn_hash_destroy(vorn_array* table)
{
    destroy_elements(table);
    if (vorn_hash_has_iterators(table)) vorn_hash_iterators_remove(table);
    if (!is_uninitialised(table)) free_block(table);
}

void vorn_array_destroy(vorn_array* array)
{
    if (array->header.type_info & VORN_GC_INFO) gc_remove_from_buffer(&array->header);
    array->header.type_info = static_cast<uint32_t>(QVAL_TYPE_NULL) | VORN_NOT_COLLECTABLE; // nobody takes it for an array while its values go
    vorn_hash_destroy(array);
    vorn_efree_size(array, sizeof(vorn_array));
}

void vorn_hash_clean(vorn_array* table)
{
    destroy_elements(table);
    if (!vorn_hash_is_packed(table) && !is_uninitialised(table)) clear_slots(table);
    table->used = table->element_count = 0;
    table->next_free_key = INT64_MIN;
    table->internal_pointer = 0;
    table->leading_gap = 0;
}
void vorn_symtable_clean(vorn_array* table) { vorn_hash_clean(table); }

void vorn_hash_graceful_destroy(vorn_array* table)
{
    for (uint32_t position = 0; position < table->used; position++)
        if (vorn_hash_is_live(table, position)) vorn_hash_del_at(table, position);
    if (!is_uninitialised(table)) free_block(table);
}
void vorn_hash_graceful_reverse_destroy(vorn_array* table)
{
    for (uint32_t position = table->used; position-- > 0;)
        if (position < table->used && vorn_hash_is_live(table, position)) vorn_hash_del_at(table, position);
    if (!is_uninitialised(table)) free_block(table);
}

bool _vorn_handle_numeric_str_ex(const char* key, size_t length, uint64_t* index)
{
    const char *digit = key, *end = key + length;
    bool negative = *digit == '-';
    digit += negative;
    if (end - digit > 19 || end == digit) return false;
    if (*digit == '0' && (end - digit > 1 || negative)) return false;
    uint64_t number = 0;
    for (; digit < end; digit++) {
        if (*digit < '0' || *digit > '9') return false;
        number = number * 10 + static_cast<uint64_t>(*digit - '0');
    }
    if (number > (uint64_t)INT64_MAX + negative) return false;
    *index = negative ? 0 - number : number;
    return true;
}
