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
    const elements& all;
    bool by_key, folded;
    size_t skipped = 0;

    const vorn_string* at(uint32_t position) const
    {
        if (by_key) return all.bucket(position)->key;
        const qval* value = all.value(position);
        return value->type == QVAL_TYPE_STRING ? value->str : nullptr;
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

/// Gives each element the rank that find(position, &rank) sets. False when one has none.
template <class Find> bool rank_all(item* items, const elements& all, Find find)
{
    for (uint32_t position = 0; position < all.count; position++) {
        if (!find(position, &items[position].rank)) return false;
        items[position].position = position;
    }
    return true;
}
template <class Find> bool rank_values(item* items, const elements& all, Find find)
{
    return rank_all(items, all, [&](uint32_t position, uint64_t* rank) { return find(all.value(position), rank); });
}

bool rank_numbers(item* items, const elements& all, kind kind, bool by_key)
{
    if (by_key)
        return rank_all(items, all, [&](uint32_t position, uint64_t* rank) {
            *rank = rank_of(int64_t(all.bucket(position)->h));
            return !all.bucket(position)->key;
        });
    if (kind == kind::number)
        return rank_values(items, all, [](qval* value, uint64_t* rank) {
            if (value->type > QVAL_TYPE_STRING) return false;
            const double number = qval_get_double(value);
            *rank = rank_of(number);
            return !isnan(number);
        });
    switch (all.value(0)->type) {
    case QVAL_TYPE_LONG:
        return rank_values(items, all, [](const qval* value, uint64_t* rank) {
            *rank = rank_of(value->lval);
            return value->type == QVAL_TYPE_LONG;
        });
    case QVAL_TYPE_DOUBLE:
        return rank_values(items, all, [](const qval* value, uint64_t* rank) {
            *rank = rank_of(value->dval);
            return value->type == QVAL_TYPE_DOUBLE && !isnan(value->dval);
        });
    case QVAL_TYPE_STRING: // whole numbers written as text
        return rank_values(items, all, [](const qval* value, uint64_t* rank) {
            int64_t number;
            if (value->type != QVAL_TYPE_STRING || number_in(value->str, &number) != QVAL_TYPE_LONG) return false;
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
        const bool done = rank_all(items, texts->all, [&](uint32_t position, uint64_t* rank) {
            const vorn_string* text = texts->at(position);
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

/// Puts the elements into the order of the items, which are used up: the new values are gathered in their memory, and the new keys where the old
/// values were. So nothing waits for the memory of the element before.
void follow(const elements& all, item* items)
{
    struct key {
        uint64_t h;
        vorn_string* name;
    };
    static_assert(sizeof(item) == sizeof(qval) && sizeof(key) == sizeof(qval));
    for (uint32_t i = 0; i < all.count; i++) memcpy(&items[i], all.value(items[i].position), sizeof(qval));
    if (!all.have_keys()) {
        memcpy(all.base, items, all.count * sizeof(qval));
        return;
    }
    vorn_bucket* buckets = all.bucket(0);
    for (uint32_t i = 0; i < all.count; i++) {
        qval value; // still knows where it was
        memcpy(&value, &items[i], sizeof value);
        const key moved = { buckets[value.u2].h, buckets[value.u2].key };
        memcpy(&buckets[i].val, &moved, sizeof moved);
    }
    for (uint32_t i = 0; i < all.count; i++) {
        key moved;
        memcpy(&moved, &buckets[i].val, sizeof moved);
        buckets[i].h = moved.h;
        buckets[i].key = moved.name;
        memcpy(&buckets[i].val, &items[i], sizeof(qval));
    }
}

} // namespace

bool sort(const elements& all, kind kind, bool by_key, bool reverse)
{
    if (all.count < fewest || kind == kind::none) return false;
    const auto count = uint32_t(all.count);
    auto* items = static_cast<item*>(_safe_emalloc(count, sizeof(item), 0));
    texts texts = { all, by_key, kind == kind::folded_text };
    bool done = false;
    if (kind <= kind::number && rank_numbers(items, all, kind, by_key)) {
        sort_items(items, count, reverse, [](const item&, const item&) { return 0; });
        done = true;
    } else if (kind != kind::number && rank_texts(items, count, &texts, kind)) {
        sort_items(items, count, reverse, [&](const item& a, const item& b) { return texts.compare(a, b); });
        done = true;
    }
    if (done) follow(all, items);
    _efree(items);
    return done;
}

} // namespace ranks
