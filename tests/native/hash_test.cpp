/* The hash table against a plain model, with the changes that scripts cannot time: iterators across compaction, chosen sizes. */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "Vorn/base/convert.h"
#include "Vorn/base/executor_globals.h"

namespace {

// Runs random changes on a hash table and on a vector of pairs side by side, and then checks
// single properties: format and size, room after deletions, length of chains, iterators and
// destructors. The tests read the table's own fields as well as its results, so they depend on its
// layout. Values are plain integers made here, mostly the number of the step, which makes a
// misplaced cell visible. The last two tests work on global state, the iterator list and the
// registry.
qval number(int64_t value)
{
    qval cell;
    qval_set_int(&cell, value);
    return cell;
}

// A string key is kept as the number it spells. The flag keeps "5" and 5 apart, since the table is
// expected to hold both at once.
struct entry {
    bool is_string;
    int64_t key, value;
};

TEST(Hash, AgreesWithAPlainListOfPairs)
{
    // A fixed seed gives the same sequence of changes on each run, so a failure can be repeated.
    std::mt19937 random(7);
    for (int round = 0; round < 300; round++) {
        std::vector<entry> model;
        vorn_array* array = vorn_new_array(0);
        // Keys come from a range of 2 to 1024 values: small ranges hit existing keys often, large
        // ones leave gaps. Two rounds in three, on average, have no string keys, so that packed
        // tables survive for a while.
        int range = 1 << (1 + random() % 10), string_share = random() % 3 ? 0 : 3;
        for (int step = 0; step < 1'000; step++) {
            bool is_string = string_share && random() % string_share == 0;
            // Each fourth round moves the range half below zero: with a range of 8 the keys run
            // from -4 to 3.
            int64_t key = (int64_t)(random() % (unsigned)range) - (round % 4 == 0 ? range / 2 : 0);
            vorn_string* name = vorn_long_to_str(key);
            qval value = number(step);
            switch (random() % 40) { /* what is done to whole tables now and then */
            case 0:
                vorn_hash_make_list(array);
                for (size_t i = 0; i < model.size(); i++) model[i] = { false, (int64_t)i, model[i].value };
                break;
            case 1:
                if (vorn_hash_is_packed(array)) vorn_hash_packed_to_hash(array);
                break;
            case 2: {
                vorn_array* copy = vorn_array_dup(array);
                vorn_array_release(array);
                array = copy;
                break;
            }
            case 3 ... 9: /* array_shift() */
                // The model takes one off each key, which is right only for a list without holes,
                // where the first element has key 0. The deletion empties that cell, and the call
                // after it moves the rest forward.
                if (!vorn_hash_is_packed(array) || array->used < 2 || array->used != array->element_count) break;
                vorn_hash_index_del(array, 0);
                vorn_hash_drop_first(array, 1);
                model.erase(model.begin());
                for (entry& e : model) e.key--;
                break;
            case 10 ... 19: {
                // INT64_MIN stands for a table that has had no integer key yet, where appending
                // starts at 0. The key must be read before the insertion, which moves it on.
                int64_t next = array->next_free_key == INT64_MIN ? 0 : array->next_free_key;
                ASSERT_EQ(vorn_hash_next_index_insert(array, &value)->lval, step);
                model.push_back({ false, next, step });
                break;
            }
            }
            // Looked up after the switch, because the changes there can renumber the model or move
            // its memory.
            auto place = std::find_if(model.begin(), model.end(), [&](entry& e) { return e.is_string == is_string && e.key == key; });
            if (random() % 3) {
                qval* stored = is_string ? vorn_hash_update(array, name, &value) : vorn_hash_index_update(array, (uint64_t)key, &value);
                ASSERT_EQ(stored->lval, step);
                // An existing key keeps its place and changes its value; a new one goes to the
                // end, as in the table.
                if (place == model.end())
                    model.push_back({ is_string, key, step });
                else
                    place->value = step;
            } else {
                int status = is_string ? vorn_hash_del(array, name) : vorn_hash_index_del(array, (uint64_t)key);
                ASSERT_EQ(status, place == model.end() ? -1 : 0);
                if (place != model.end()) model.erase(place);
            }
            // The test gives up its own reference in each step, so a table that stored the name
            // has to hold one itself.
            vorn_string_release(name);
        }
        // The duplicate is compared with the model too, so that an error in copying shows even
        // when the original is right.
        vorn_array* copy = vorn_array_dup(array);
        for (vorn_array* table : { array, copy }) {
            size_t i = 0;
            /* A packed table is in the order of its keys: they are stored in that order only. */
            for (vorn_element bucket : elements(table)) {
                ASSERT_LT(i, model.size());
                EXPECT_EQ(bucket.key != nullptr, model[i].is_string);
                EXPECT_EQ(bucket.key ? atoll(bucket.key->val) : (int64_t)bucket.h, model[i].key);
                EXPECT_EQ(bucket.val.lval, model[i++].value);
            }
            EXPECT_EQ(i, model.size());
            EXPECT_EQ(table->element_count, model.size());
            vorn_array_release(table);
        }
    }
}

TEST(Hash, ChoosesItsFormAndSize)
{
    // Requests are rounded up to a power of two, so 9 gives 16. Asking for 0 gives 4, more than
    // asking for 1.
    for (auto [asked, given] : { std::pair{ 0u, 4u }, { 1u, 2u }, { 8u, 8u }, { 9u, 16u }, { 1000u, 1024u } }) {
        vorn_array* array = _vorn_new_array(asked);
        vorn_hash_real_init_mixed(array);
        EXPECT_EQ(array->table_size, given);
        vorn_array_release(array);
    }
    // Key 9 after 0 to 4 leaves the table packed, with 14 cells instead of 7, while key 10 after 0
    // to 2 turns it into a hash of 8. Keys that go down, as 5 and 3, cannot be packed.
    const struct {
        std::initializer_list<uint64_t> keys;
        bool packed;
        uint32_t size;
    } cases[] = { { { 0, 1, 2 }, true, 7 }, { { 0, 1, 2, 10 }, false, 8 }, { { 0, 1, 2, 3, 4, 9 }, true, 14 }, { { 5, 3 }, false, 8 },
        { { 8 }, false, 4 }, { { (uint64_t)-1 }, false, 4 } };
    for (auto& test : cases) {
        vorn_array* array = vorn_new_array(0);
        qval value = number(0);
        for (uint64_t key : test.keys) vorn_hash_index_add(array, key, &value);
        EXPECT_EQ(vorn_hash_is_packed(array), test.packed) << *test.keys.begin();
        EXPECT_EQ(array->table_size, test.size) << *test.keys.begin();
        vorn_array_release(array);
    }
}

/* A copy needs no more room than what is left, whichever elements went, and its iterators stand where those of the original do. */
TEST(Hash, CopiesFewElementsIntoLittleRoom)
{
    qval value = number(0);
    for (bool packed : { true, false }) {
        vorn_array* array = vorn_new_array(0);
        for (uint64_t key = 0; key < 1000; key++) vorn_hash_index_add(array, packed ? key : key * 1000, &value);
        // The packed table keeps keys 0 to 2. The other keeps what stood at 7 and 507, that is
        // keys 7000 and 507000.
        for (uint64_t key = 0; key < 1000; key++)
            if (packed ? key > 2 : key % 500 != 7) vorn_hash_index_del(array, packed ? key : key * 1000);
        // Both positions hold a surviving element. In the copy of the hash the one at 507 is the
        // second of two, hence position 1 below.
        array->internal_pointer = packed ? 2 : 507;
        vorn_array* copy = vorn_array_dup(array);
        EXPECT_LE(copy->table_size, 3u);
        EXPECT_EQ(copy->element_count, array->element_count);
        EXPECT_EQ(vorn_hash_get_current_pos(copy), packed ? 2u : 1u);
        EXPECT_TRUE(vorn_hash_index_find(copy, packed ? 2 : 507000));
        EXPECT_FALSE(vorn_hash_index_find(copy, packed ? 3 : 508000));
        vorn_hash_fit(array);
        EXPECT_EQ(array->table_size, copy->table_size);
        EXPECT_TRUE(vorn_hash_index_find(array, packed ? 2 : 507000));
        vorn_array_release(array);
        vorn_array_release(copy);
    }
}

/* A list of which only the end is left needs no cells for the rest. */
TEST(Hash, FitsFewElementsFarApart)
{
    vorn_array* array = vorn_new_array(0);
    for (int i = 0; i < 1000; i++) {
        qval value = number(i);
        vorn_hash_next_index_insert(array, &value);
    }
    for (uint64_t key = 0; key < 999; key++) vorn_hash_index_del(array, key);
    vorn_hash_fit(array);
    EXPECT_LE(array->table_size, 2u);
    ASSERT_TRUE(vorn_hash_index_find(array, 999));
    EXPECT_EQ(vorn_hash_index_find(array, 999)->lval, 999);
    // Shrinking must not turn this back, or the next append would use a key that the list has
    // already given out.
    EXPECT_EQ(array->next_free_key, 1000);
    vorn_array_release(array);
}

/* Whatever somebody sends: no chain gets long. */
TEST(Hash, SpreadsPreparedKeys)
{
    constexpr uint32_t count = 4096;
    auto longest_chain = [](auto store) {
        vorn_array* array = vorn_new_array(count);
        vorn_hash_real_init_mixed(array);
        for (uint32_t i = 0; i < count; i++) store(array, i);
        uint32_t longest = 0;
        // The heads of the chains lie in front of the buckets, at negative indexes. The mask is
        // the lowest of these as an unsigned number, so counting up wraps to 0 just after the last
        // head, -1.
        for (uint32_t mask = array->table_mask; mask != 0; mask++) {
            uint32_t length = 0;
            for (uint32_t at = ((uint32_t*)array->buckets)[(int32_t)mask]; at != UINT32_MAX; at = array->buckets[at].val.next) length++;
            longest = std::max(longest, length);
        }
        vorn_array_release(array);
        return longest;
    };
    qval value = number(0);
    // There are 4096 = 2^12 keys, so a shift of 52 just fits into 64 bits and the keys stay
    // distinct. Shifted by 20 they agree in their low 20 bits, and a table that chose chains by
    // those bits alone would put them all into one.
    for (int shift = 0; shift <= 52; shift++)
        EXPECT_LT(longest_chain([&](vorn_array* array, uint64_t i) { vorn_hash_index_add(array, i << shift, &value); }), 24u) << shift;
    auto add_pairs = [&](vorn_array* array, uint32_t i) {
        std::string key;
        // Under a hash that multiplies by 33 and adds, both pairs come to 2399: 69 * 33 + 122 and
        // 70 * 33 + 89. Twelve of them give 4096 different keys of 24 bytes that such a hash
        // cannot tell apart.
        for (int bit = 0; bit < 12; bit++) key += i >> bit & 1 ? "Ez" : "FY";
        vorn_hash_str_add(array, key.data(), key.size(), &value);
    };
    EXPECT_LT(longest_chain(add_pairs), 24u);
}

TEST(Hash, IteratorsFollowTheirElements)
{
    executor_globals.hash_iterators = executor_globals.hash_iterators_slots;
    executor_globals.hash_iterators_count = 16;
    vorn_array* array = vorn_new_array(0);
    qval value = number(0);
    for (uint64_t key = 0; key < 8; key++) vorn_hash_index_add(array, key * 100, &value);
    uint32_t iterators[20];
    // Twenty iterators do not fit into the 16 built-in slots, so the list has to move to the heap.
    // Position 8 is the end, behind the last of the eight elements.
    for (uint32_t i = 0; i < 20; i++) iterators[i] = vorn_hash_iterator_add(array, i % 9);
    EXPECT_GE(executor_globals.hash_iterators_count, 20u);
    for (uint64_t key : { 100, 200, 500 }) vorn_hash_index_del(array, key);
    vorn_hash_index_add(array, 800, &value); /* the table is full: it compacts */
    EXPECT_EQ(array->used, 6u);
    // Positions 1, 2 and 5 were deleted. Iterators on them go on to the next living element: 1 and
    // 2 join 3, which is now 1, and 5 joins 6, now 3. The one at the end finds the new element at
    // 5.
    constexpr uint32_t expected[] = { 0, 1, 1, 1, 2, 3, 3, 4, 5 };
    for (uint32_t i = 0; i < 9; i++) EXPECT_EQ(vorn_hash_iterator_pos(iterators[i], array), expected[i]) << i;
    vorn_array_release(array);
    for (uint32_t iterator : iterators) vorn_hash_iterator_del(iterator);
    EXPECT_EQ(executor_globals.hash_iterators_used, 0u);
    // This is the grown list, allocated from the request heap. The built-in slots are put back so
    // that no pointer to freed memory stays behind.
    _efree(executor_globals.hash_iterators);
    executor_globals.hash_iterators = executor_globals.hash_iterators_slots;
    executor_globals.hash_iterators_count = 16;
}

/* A destructor that changes the table finds the new value, and the update returns the cell where it is by then. */
vorn_array registry;
int64_t seen;
void look_again(qval* old)
{
    // Only the first value sets this off. Destroying the table at the end calls it again for the 2
    // and the zeros, when the table must no longer be searched or filled.
    if (old->lval != 1) return;
    seen = vorn_hash_str_find(&registry, "key", 3)->lval;
    // A hundred additions outgrow the 8 cells, so the buckets move while the update is still
    // running. A cell address taken before that would be stale.
    for (uint64_t key = 0; key < 100; key++) {
        qval value = number(0);
        vorn_hash_index_add(&registry, key, &value);
    }
}
TEST(Hash, StoresBeforeItDestroys)
{
    _vorn_hash_init(&registry, 8, look_again, true);
    qval first = number(1), second = number(2);
    vorn_hash_str_update(&registry, "key", 3, &first);
    qval* stored = vorn_hash_str_update(&registry, "key", 3, &second);
    EXPECT_EQ(seen, 2);
    EXPECT_EQ(stored, vorn_hash_str_find(&registry, "key", 3));
    vorn_hash_destroy(&registry);
}
} // namespace
