/* Counted strings: hashing, joining, growing, and the two tables of interned strings.

   Strings interned while the process starts live as long as it does; from then on the hooks fill a table that dies with the request. */
#include "Vorn/base/string.h"

#include <stdlib.h>
#include <sys/auxv.h>

#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/heap.h"

uint64_t vorn_hash_secret[2];

/// The system gives each process 16 random bytes; others use them, too, so they are not taken as they are. Strings may be hashed while objects
/// of the program are still being made.
[[gnu::constructor(101)]] static void choose_secret()
{
    uint64_t random[2];
    memcpy(random, reinterpret_cast<const void*>(getauxval(AT_RANDOM)), sizeof random);
    vorn_hash_secret[0] = vorn_hash_fold(random[0] ^ 0x9E3779B97F4A7C15, random[1] ^ 0xC2B2AE3D27D4EB4F);
    vorn_hash_secret[1] = vorn_hash_fold(random[1] ^ 0x9E3779B97F4A7C15, vorn_hash_secret[0]) | 1ull << 63 | 1;
}

namespace {

template <class Word> uint64_t word_at(const char* bytes)
{
    Word word;
    memcpy(&word, bytes, sizeof word);
    return word;
}
} // namespace

/// Sixteen bytes a step, the last ones as two words that may overlap.
uint64_t vorn_hash_func(const char* bytes, size_t length)
{
    uint64_t h = vorn_hash_secret[0], first = 0, last = 0;
    const char* end = bytes + length;
    if (length >= 8) {
        for (; end - bytes > 16; bytes += 16) h = vorn_hash_fold(word_at<uint64_t>(bytes) ^ vorn_hash_secret[1], word_at<uint64_t>(bytes + 8) ^ h);
        first = word_at<uint64_t>(length > 16 ? end - 16 : bytes);
        last = word_at<uint64_t>(end - 8);
    } else if (length >= 4) {
        first = word_at<uint32_t>(bytes);
        last = word_at<uint32_t>(end - 4);
    } else if (length) {
        first = word_at<uint8_t>(bytes) | word_at<uint8_t>(bytes + length / 2) << 8 | word_at<uint8_t>(end - 1) << 16;
    }
    return (vorn_hash_fold(first ^ vorn_hash_secret[1], last ^ h) ^ length) | 1ull << 63;
}

uint64_t vorn_string_hash_func(vorn_string* string) { return string->h = vorn_hash_func(string->val, string->len); }
bool vorn_string_equal_val(const vorn_string* a, const vorn_string* b) { return memcmp(a->val, b->val, a->len) == 0; }

vorn_string* vorn_string_concat2(const char* bytes1, size_t length1, const char* bytes2, size_t length2)
{
    vorn_string* result = vorn_string_alloc(length1 + length2, false);
    memcpy(result->val, bytes1, length1);
    memcpy(result->val + length1, bytes2, length2);
    result->val[length1 + length2] = 0;
    return result;
}
vorn_string* vorn_string_concat3(const char* bytes1, size_t length1, const char* bytes2, size_t length2, const char* bytes3, size_t length3)
{
    vorn_string* result = vorn_string_alloc(length1 + length2 + length3, false);
    auto* end = static_cast<char*>(mempcpy(mempcpy(mempcpy(result->val, bytes1, length1), bytes2, length2), bytes3, length3));
    *end = 0;
    return result;
}

vorn_string* vorn_string_resize(vorn_string* string, size_t length)
{
    size_t kept = string->len < length ? string->len : length;
    if (!vorn_string_is_unshared(string)) {
        vorn_string* copy = vorn_string_alloc(length, false);
        memcpy(copy->val, string->val, kept);
        copy->val[length] = 0;
        if (!vorn_string_is_interned(string)) string->header.refcount--;
        return copy;
    }
    size_t size = vorn_string_block_size(length);
    string = static_cast<vorn_string*>(
        (string->header.type_info & VORN_PERSISTENT ? __vorn_realloc(string, size) : _erealloc2(string, size, VORN_STRING_HEAD + kept)));
    string->len = length;
    string->val[length] = 0;
    vorn_string_changed(string);
    return string;
}

/// Inlined, because `.=` is what many scripts spend their time on.
[[gnu::always_inline]] static inline vorn_string* extend(vorn_string* string, size_t length)
{
    size_t old_length = string->len, new_length;
    if (VORN_UNLIKELY(__builtin_add_overflow(old_length, length, &new_length)) || VORN_UNLIKELY(new_length > VORN_STRING_MAX_LENGTH))
        vorn_error_noreturn(E_ERROR, "Integer overflow in memory allocation");
    size_t size = vorn_string_block_size(new_length), old_size = vorn_string_block_size(old_length);
    // A block is a whole element of its bin, or whole pages.
    bool same_block = size <= VORN_MM_MAX_SMALL ? vorn_mm_bin_size_of(size) == vorn_mm_bin_size_of(old_size)
                                                : old_size > VORN_MM_MAX_SMALL && (size - 1) / VORN_MM_PAGE == (old_size - 1) / VORN_MM_PAGE;
    bool persistent = (string->header.type_info & VORN_PERSISTENT) != 0;
    if (VORN_UNLIKELY(!same_block) || VORN_UNLIKELY(vorn_mm_current_heap->custom_mode) || VORN_UNLIKELY(persistent)) {
        if (persistent)
            string = static_cast<vorn_string*>(__vorn_realloc(string, size));
        else if (heap::room(string) < size)
            string = static_cast<vorn_string*>(_erealloc2(string, heap::with_reserve(size), VORN_STRING_HEAD + old_length));
    }
    string->val[new_length] = 0;
    string->len = new_length;
    vorn_string_changed(string);
    return string;
}

vorn_string* vorn_string_extend(vorn_string* string, size_t length) { return extend(string, length); }

vorn_string* vorn_string_append(vorn_string* string, const char* bytes, size_t length)
{
    size_t old_length = string->len, inside = static_cast<size_t>(bytes - string->val); // beyond old_length: foreign bytes
    string = extend(string, length);
    memcpy(string->val + old_length, inside <= old_length ? string->val + inside : bytes, length);
    return string;
}

// --- Interning

vorn_string* vorn_empty_string;
vorn_string* vorn_one_char_string[256];
vorn_string** vorn_known_strings;

namespace {

vorn_array permanent_strings, request_strings;

void drop_interned(qval* value) { vorn_string_free(value->str); }

vorn_string* find(const vorn_array* table, const char* bytes, size_t length, uint64_t h)
{
    uint32_t position = (reinterpret_cast<const uint32_t*>(table->buckets))[static_cast<int32_t>(static_cast<uint32_t>(h) | table->table_mask)];
    while (position != UINT32_MAX) {
        const vorn_bucket* bucket = table->buckets + position;
        if (bucket->h == h && vorn_string_equals_bytes(bucket->key, bytes, length)) return bucket->key;
        position = bucket->val.next;
    }
    return nullptr;
}
vorn_string* find(const vorn_array* table, vorn_string* string) { return find(table, string->val, string->len, vorn_string_hash(string)); }

vorn_string* add(vorn_array* table, vorn_string* string)
{
    qval value;
    value.str = string;
    value.type_info = QVAL_INTERNED_STRING;
    string->header.refcount = 1;
    vorn_hash_add_new(table, string, &value);
    return string;
}

/// Makes the string itself the interned one when nobody else holds it, else a copy.
vorn_string* intern(vorn_array* table, vorn_string* string, bool permanent)
{
    uint32_t mark = permanent ? VORN_IMMUTABLE | VORN_PERMANENT : VORN_IMMUTABLE;
    // What is permanent must come from the system allocator.
    if (string->header.refcount > 1 || (permanent && !(string->header.type_info & VORN_PERSISTENT))) {
        vorn_string* copy = vorn_string_init(string->val, string->len, permanent);
        copy->h = string->h;
        vorn_string_release(string);
        string = copy;
    }
    string->header.type_info |= mark;
    return add(table, string);
}

vorn_string* create(vorn_array* table, const char* bytes, size_t length, uint64_t h, bool persistent, uint32_t mark)
{
    vorn_string* string = vorn_string_init(bytes, length, persistent);
    string->h = h;
    string->header.type_info |= mark;
    return add(table, string);
}

vorn_string* new_permanent(vorn_string* string)
{
    if (vorn_string_is_interned(string)) return string;
    if (vorn_string* found = find(&permanent_strings, string)) {
        vorn_string_release(string);
        return found;
    }
    return intern(&permanent_strings, string, true);
}
vorn_string* init_permanent(const char* bytes, size_t length, bool)
{
    uint64_t h = vorn_hash_func(bytes, length);
    if (vorn_string* found = find(&permanent_strings, bytes, length, h)) return found;
    return create(&permanent_strings, bytes, length, h, true, VORN_IMMUTABLE | VORN_PERMANENT);
}

vorn_string* new_for_request(vorn_string* string)
{
    if (vorn_string_is_interned(string)) return string;
    vorn_string* found = find(&request_strings, string); // first: scripts name their own things most
    if (!found) found = find(&permanent_strings, string);
    if (!found) return intern(&request_strings, string, false);
    vorn_string_release(string);
    return found;
}
vorn_string* init_for_request(const char* bytes, size_t length, bool persistent)
{
    uint64_t h = vorn_hash_func(bytes, length);
    if (vorn_string* found = find(&permanent_strings, bytes, length, h)) return found;
    if (vorn_string* found = find(&request_strings, bytes, length, h)) return found;
    return create(&request_strings, bytes, length, h, persistent, VORN_IMMUTABLE);
}

vorn_new_interned_string_func request_new = new_for_request;
vorn_string_init_interned_func request_init = init_for_request;
} // namespace

vorn_new_interned_string_func vorn_new_interned_string = new_permanent;
vorn_string_init_interned_func vorn_string_init_interned = init_permanent;

vorn_string* vorn_interned_string_find_permanent(vorn_string* string) { return find(&permanent_strings, string); }
vorn_string* vorn_interned_string_find(const char* bytes, size_t length)
{
    uint64_t h = vorn_hash_func(bytes, length);
    vorn_string* found = find(&permanent_strings, bytes, length, h);
    return found ? found : find(&request_strings, bytes, length, h);
}

void vorn_interned_strings_init()
{
    request_new = new_for_request;
    request_init = init_for_request;
    _vorn_hash_init(&permanent_strings, 4096, drop_interned, true); // what the modules bring
    vorn_hash_real_init_mixed(&permanent_strings);
    _vorn_hash_init(&request_strings, 1024, drop_interned, false);
    vorn_interned_strings_switch_storage(false);

    vorn_empty_string = init_permanent("", 0, true);
    for (int byte = 0; byte < 256; byte++) {
        char character = static_cast<char>(byte);
        vorn_one_char_string[byte] = init_permanent(&character, 1, true);
    }
#define VORN_KNOWN_STRING_TEXT(name, text) text,
    static constexpr const char* known[] = { VORN_KNOWN_STRINGS(VORN_KNOWN_STRING_TEXT) };
#undef VORN_KNOWN_STRING_TEXT
    vorn_known_strings = static_cast<vorn_string**>(__vorn_malloc(sizeof(vorn_string*) * VORN_KNOWN_STRING_COUNT));
    for (int i = 0; i < VORN_KNOWN_STRING_COUNT; i++) vorn_known_strings[i] = init_permanent(known[i], strlen(known[i]), true);
}

void vorn_interned_strings_activate()
{
    _vorn_hash_init(&request_strings, 1024, drop_interned, false);
    vorn_hash_real_init_mixed(&request_strings);
}
void vorn_interned_strings_deactivate()
{
    vorn_hash_destroy(&request_strings);
    _vorn_hash_init(&request_strings, 1024, drop_interned, false);
}

void vorn_interned_strings_switch_storage(bool request)
{
    vorn_new_interned_string = request ? request_new : new_permanent;
    vorn_string_init_interned = request ? request_init : init_permanent;
}
void vorn_interned_strings_set_request_storage_handlers(vorn_new_interned_string_func handler, vorn_string_init_interned_func init_handler)
{
    request_new = handler;
    request_init = init_handler;
}

void vorn_interned_strings_dtor()
{
    vorn_hash_destroy(&permanent_strings);
    free(vorn_known_strings);
    vorn_known_strings = nullptr;
}
