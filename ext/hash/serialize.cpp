/* Unfinished contexts as arrays, which scripts store and other programs restore: the format stays.

   A spec describes a context's fields in the order of memory: letters with a count behind them. b, s, l (or i) and q are integers of 1, 2, 4
   and 8 bytes; an upper-case letter skips the field. Fields are aligned to their size. A final "." says that the context ends there.
   Several single bytes become a string, everything else integers: the lowest 32 bits of a value, with sign, and for q the upper ones after. */
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "ext/hash/functions.h"

namespace {

struct field {
    size_t position, size, count;
    bool is_skipped;
    bool is_text() const { return size == 1 && count > 1; }
    size_t end() const { return position + size * count; }
};

size_t size_of(char letter)
{
    switch (letter | 0x20) {
    case 's': return 2;
    case 'i':
    case 'l': return 4;
    case 'q': return 8;
    default: return 1;
    }
}

constexpr size_t align(size_t position, size_t size) { return (position + size - 1) / size * size; }

/// Calls take(field) for every field that is stored, until it returns an error. -999: the fields do not fit the context.
int walk(const char* spec, size_t context_size, auto take)
{
    size_t position = 0, alignment = 1;
    while (*spec && *spec != '.') {
        const char letter = *spec++;
        field next = { 0, size_of(letter), 1, letter >= 'A' && letter <= 'Z' };
        if (*spec >= '0' && *spec <= '9')
            for (next.count = 0; *spec >= '0' && *spec <= '9'; spec++) next.count = next.count * 10 + size_t(*spec - '0');
        next.position = align(position, next.size);
        alignment = std::max(alignment, next.size);
        position = next.end();
        if (position > context_size) return -999;
        if (next.is_skipped) continue;
        if (const int error = take(next)) return error;
    }
    return *spec == '.' && align(position, alignment) != context_size ? -999 : 0;
}

void append_number(vorn_array* list, uint32_t bits)
{
    qval value;
    qval_set_int(&value, int32_t(bits));
    vorn_hash_next_index_insert(list, &value);
}

} // namespace

int qel_hash_serialize_spec(const hash_context_state* hash, qval* value, const char* spec)
{
    if (!hash->context) return -1;
    auto* bytes = static_cast<const char*>(hash->context);
    vorn_array* list = vorn_new_array(0);
    qval_set_array(value, list);
    const int error = walk(spec, hash->ops->context_size, [&](const field& part) {
        if (part.is_text()) {
            qval text;
            qval_set_string(&text, vorn_string_init(bytes + part.position, part.count, false));
            vorn_hash_next_index_insert(list, &text);
            return 0;
        }
        for (size_t at = part.position; at < part.end(); at += part.size) {
            uint64_t number = 0;
            memcpy(&number, bytes + at, part.size);
            append_number(list, uint32_t(number));
            if (part.size == 8) append_number(list, uint32_t(number >> 32));
        }
        return 0;
    });
    return error ? -1 : 0;
}

int qel_hash_unserialize_spec(hash_context_state* hash, const qval* value, const char* spec)
{
    if (value->type != QVAL_TYPE_ARRAY) return -1;
    auto* bytes = static_cast<char*>(hash->context);
    uint64_t index = 0;
    auto next = [&](int type) {
        qval* element = vorn_hash_index_find(value->arr, index++);
        if (element) element = qval_deref(element);
        return element && element->type == type ? element : static_cast<qval*>(nullptr);
    };
    return walk(spec, hash->ops->context_size, [&](const field& part) {
        if (part.is_text()) {
            const qval* text = next(QVAL_TYPE_STRING);
            if (!text || text->str->len != part.count) return -1000 - int(part.position);
            memcpy(bytes + part.position, text->str->val, part.count);
            return 0;
        }
        for (size_t at = part.position; at < part.end(); at += part.size) {
            const qval *low = next(QVAL_TYPE_LONG), *high = low && part.size == 8 ? next(QVAL_TYPE_LONG) : low;
            if (!low || !high) return -1000 - int(at);
            const uint64_t number = uint32_t(low->lval) | uint64_t(uint32_t(high->lval)) << 32;
            memcpy(bytes + at, &number, part.size);
        }
        return 0;
    });
}

int qel_hash_serialize(const hash_context_state* hash, int64_t* magic, qval* value)
{
    if (!hash->ops->serialize_spec) return -1;
    *magic = HASH_SERIALIZE_MAGIC_SPEC;
    return qel_hash_serialize_spec(hash, value, hash->ops->serialize_spec);
}

int qel_hash_unserialize(hash_context_state* hash, int64_t magic, const qval* value)
{
    if (magic != HASH_SERIALIZE_MAGIC_SPEC || !hash->ops->serialize_spec) return -1;
    return qel_hash_unserialize_spec(hash, value, hash->ops->serialize_spec);
}
