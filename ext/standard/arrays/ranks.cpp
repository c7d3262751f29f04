/* Each element gets a rank, a number with the same order: the number itself, or the first bytes of the text. So most comparisons need neither
   the element nor a call. */
#include "ext/standard/arrays/ranks.h"

#include <math.h>

#include <algorithm>
#include <bit>

#include "Vorn/base/convert.h"
#include "Vorn/base/operators.h"
#include "ext/standard/strings/characters.h"

namespace ranks {

namespace {

constexpr size_t fewest = 24; // below, ranks cost more than they save
constexpr uint64_t highest_bit = 1ull << 63;

uint64_t rank_of(int64_t number) { return uint64_t(number) ^ highest_bit; }
uint64_t rank_of(double number)
{
    const auto bits = std::bit_cast<uint64_t>(number + 0.0); // -0.0 equals 0.0
    return bits & highest_bit ? ~bits : bits | highest_bit;
}

uint8_t number_in(const vorn_string* text, int64_t* integer) { return vorn_numeric_string(text->val, text->len, integer, nullptr, false, nullptr); }

struct item {
    uint64_t rank;
    uint32_t position;
};

/// Texts compare from their byte `skipped` on: those before are the same in all.
struct texts {
    const vorn_bucket* buckets;
    bool by_key, folded;
    size_t skipped = 0;

    const vorn_string* at(uint32_t position) const
    {
        const vorn_bucket& bucket = buckets[position];
        return by_key ? bucket.key : bucket.val.type == QVAL_TYPE_STRING ? bucket.val.str : nullptr;
    }

    /// Seven bytes, and how many there are: 8 says more than that.
    uint64_t rank(const vorn_string* text) const
    {
        const size_t left = text->len - skipped;
        uint64_t rank = 0;
        if (left >= 8)
            memcpy(&rank, text->val + skipped, 8);
        else
            memcpy(&rank, text->val + skipped, left);
        if (folded) {
            char* bytes = reinterpret_cast<char*>(&rank);
            std::transform(bytes, bytes + 8, bytes, characters::to_lower);
        }
        return (__builtin_bswap64(rank) & ~0xFFull) | std::min<size_t>(left, 8);
    }

    /// The order of two texts with the same rank.
    int compare(const item& a, const item& b) const
    {
        if ((a.rank & 0xFF) < 8) return 0;
        const vorn_string *first = at(a.position), *second = at(b.position);
        const size_t from = skipped + 7;
        return (folded ? vorn_binary_strcasecmp_l : vorn_binary_strcmp)(first->val + from, first->len - from, second->val + from, second->len - from);
    }

    /// A guess from three of them; whoever goes through all has to check it.
    void guess_skipped(uint32_t count)
    {
        const vorn_string *first = at(0), *middle = at(count / 2), *last = at(count - 1);
        if (folded || !middle || !last) return;
        const size_t most = std::min({ first->len, middle->len, last->len });
        while (skipped < most && first->val[skipped] == middle->val[skipped] && first->val[skipped] == last->val[skipped]) skipped++;
    }
    bool has_skipped(const vorn_string* text) const { return text->len >= skipped && memcmp(text->val, at(0)->val, skipped) == 0; }
};

/// Gives each element the rank that find(bucket, &rank) sets. False when one has none.
template <class Find> bool rank_all(item* items, const vorn_bucket* buckets, uint32_t count, Find find)
{
    for (uint32_t position = 0; position < count; position++) {
        if (!find(buckets[position], &items[position].rank)) return false;
        items[position].position = position;
    }
    return true;
}

bool rank_numbers(item* items, const vorn_bucket* buckets, uint32_t count, kind kind, bool by_key)
{
    if (by_key)
        return rank_all(items, buckets, count, [](const vorn_bucket& bucket, uint64_t* rank) {
            *rank = rank_of(int64_t(bucket.h));
            return !bucket.key;
        });
    if (kind == kind::number)
        return rank_all(items, buckets, count, [](const vorn_bucket& bucket, uint64_t* rank) {
            if (bucket.val.type > QVAL_TYPE_STRING) return false;
            const double number = qval_get_double(const_cast<qval*>(&bucket.val));
            *rank = rank_of(number);
            return !isnan(number);
        });
    switch (buckets->val.type) {
    case QVAL_TYPE_LONG:
        return rank_all(items, buckets, count, [](const vorn_bucket& bucket, uint64_t* rank) {
            *rank = rank_of(bucket.val.lval);
            return bucket.val.type == QVAL_TYPE_LONG;
        });
    case QVAL_TYPE_DOUBLE:
        return rank_all(items, buckets, count, [](const vorn_bucket& bucket, uint64_t* rank) {
            *rank = rank_of(bucket.val.dval);
            return bucket.val.type == QVAL_TYPE_DOUBLE && !isnan(bucket.val.dval);
        });
    case QVAL_TYPE_STRING: // whole numbers written as text
        return rank_all(items, buckets, count, [](const vorn_bucket& bucket, uint64_t* rank) {
            int64_t number;
            if (bucket.val.type != QVAL_TYPE_STRING || number_in(bucket.val.str, &number) != QVAL_TYPE_LONG) return false;
            *rank = rank_of(number);
            return true;
        });
    default: return false;
    }
}

bool rank_texts(item* items, uint32_t count, texts* texts, kind kind)
{
    if (!texts->at(0)) return false;
    texts->guess_skipped(count);
    for (;;) {
        bool is_skipped_everywhere = true;
        const bool done = rank_all(items, texts->buckets, count, [&](const vorn_bucket& bucket, uint64_t* rank) {
            const vorn_string* text = texts->at(uint32_t(&bucket - texts->buckets));
            if (!text || (kind == kind::regular && number_in(text, nullptr))) return false;
            is_skipped_everywhere = texts->has_skipped(text);
            if (is_skipped_everywhere) *rank = texts->rank(text);
            return is_skipped_everywhere;
        });
        if (done || is_skipped_everywhere) return done;
        texts->skipped = 0;
    }
}

template <class Tie> void sort_items(item* items, uint32_t count, bool reverse, Tie tie)
{
    const auto before = [=](const item& a, const item& b) {
        if (a.rank != b.rank) return (a.rank < b.rank) != reverse;
        if (const int order = tie(a, b)) return (order < 0) != reverse;
        return a.position < b.position;
    };
    if (!std::is_sorted(items, items + count, before)) std::sort(items, items + count, before);
}

/// Puts the buckets into the order of the items, which are used up: the new values are gathered in their memory, and the new keys where the old
/// values were. So nothing waits for the memory of the element before.
void follow(vorn_bucket* buckets, item* items, uint32_t count, bool with_keys)
{
    struct key {
        uint64_t h;
        vorn_string* name;
    };
    static_assert(sizeof(item) == sizeof(qval) && sizeof(key) == sizeof(qval));
    for (uint32_t i = 0; i < count; i++) memcpy(&items[i], &buckets[items[i].position].val, sizeof(qval));
    for (uint32_t i = 0; i < count && with_keys; i++) {
        qval value; // still knows where it was
        memcpy(&value, &items[i], sizeof value);
        const key moved = { buckets[value.u2].h, buckets[value.u2].key };
        memcpy(&buckets[i].val, &moved, sizeof moved);
    }
    for (uint32_t i = 0; i < count; i++) {
        if (with_keys) {
            key moved;
            memcpy(&moved, &buckets[i].val, sizeof moved);
            buckets[i].h = moved.h;
            buckets[i].key = moved.name;
        }
        memcpy(&buckets[i].val, &items[i], sizeof(qval));
    }
}

} // namespace

bool sort(vorn_bucket* buckets, size_t size, kind kind, bool by_key, bool reverse, bool with_keys)
{
    if (size < fewest || kind == kind::none) return false;
    const auto count = uint32_t(size);
    auto* items = static_cast<item*>(_safe_emalloc(count, sizeof(item), 0));
    texts texts = { buckets, by_key, kind == kind::folded_text };
    bool done = false;
    if (kind <= kind::number && rank_numbers(items, buckets, count, kind, by_key)) {
        sort_items(items, count, reverse, [](const item&, const item&) { return 0; });
        done = true;
    } else if (kind != kind::number && rank_texts(items, count, &texts, kind)) {
        sort_items(items, count, reverse, [&](const item& a, const item& b) { return texts.compare(a, b); });
        done = true;
    }
    if (done) follow(buckets, items, count, with_keys);
    _efree(items);
    return done;
}

} // namespace ranks
