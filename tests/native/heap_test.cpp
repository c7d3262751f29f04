/* The request heap on a heap of its own, which checked builds otherwise replace by the system allocator. */
#include <gtest/gtest.h>

#include <string.h>

#include <algorithm>
#include <random>
#include <vector>

#include "Vorn/base/alloc.h"

namespace {

// Gives each test a fresh heap and makes it the current one, so that _emalloc and its relatives
// work on it. The tests compare two figures: the bytes in use, and the memory held from the
// system, which includes chunks and pages kept for later. Blocks that a test leaves allocated go
// when the destructor shuts the heap down.
struct Heap : testing::Test {
    vorn_mm_heap* heap = vorn_mm_startup();
    vorn_mm_heap* before = vorn_mm_set_heap(heap);
    ~Heap() override
    {
        // The earlier heap comes back first, so the current heap is not one that is being torn
        // down.
        vorn_mm_set_heap(before);
        vorn_mm_shutdown(heap, true, true);
    }
};

TEST_F(Heap, RoundsSizesToBinsPagesAndMappings)
{
    // 0x1FF000 is 511 pages of 4096 bytes, the most that is served from a chunk. One byte more is
    // rounded to 2 MiB and gets a mapping of its own, whose 24-byte record is counted as used as
    // well.
    constexpr struct {
        size_t asked, given;
    } cases[] = { { 0, 8 }, { 8, 8 }, { 9, 16 }, { 64, 64 }, { 65, 80 }, { 3072, 3072 }, { 3073, 4096 }, { 0x1FF000, 0x1FF000 },
        { 0x1FF001, 0x200000 }, { 3 << 20, 3 << 20 } };
    for (auto [asked, given] : cases) {
        size_t used = vorn_memory_usage(false);
        void* block = _emalloc(asked);
        EXPECT_EQ(_vorn_mem_block_size(block), given) << asked;
        EXPECT_EQ(vorn_memory_usage(false) - used, given + (given > VORN_MM_MAX_LARGE ? 24 : 0)) << asked;
        _efree(block);
        EXPECT_EQ(vorn_memory_usage(false), used) << asked;
    }
    void* block = _emalloc(100);
    _efree(block);
    // A freed block is the first to be handed out again for its size.
    EXPECT_EQ(_emalloc(100), block);
}

TEST_F(Heap, KeepsBlocksApartAndTheirBytesWhenTheyMove)
{
    struct block {
        unsigned char* bytes;
        size_t size;
        unsigned char mark;
    };
    std::vector<block> blocks;
    std::mt19937 random(1);
    // Most sizes are below 4,000, some reach 100,000 and a few 5,000,000, so that bins, page runs
    // and mappings lie side by side. Zero occurs too.
    auto some_size = [&] { return (size_t)(random() % (random() % 200 == 0 ? 5'000'000 : random() % 10 == 0 ? 100'000 : 4'000)); };
    auto is_intact = [](const block& b, size_t size) {
        return size == 0 || (b.bytes[0] == b.mark && b.bytes[size / 2] == b.mark && b.bytes[size - 1] == b.mark);
    };
    for (int step = 0; step < 60'000; step++) {
        // Below 50 blocks there is always an allocation, at 1,500 none. In between it is about
        // even, so holes of many sizes arise.
        if (blocks.size() < 50 || (random() % 2 && blocks.size() < 1'500)) {
            size_t size = some_size();
            blocks.push_back({ (unsigned char*)_emalloc(size), size, (unsigned char)random() });
            memset(blocks.back().bytes, blocks.back().mark, size);
            continue;
        }
        std::swap(blocks[random() % blocks.size()], blocks.back());
        block& b = blocks.back();
        ASSERT_TRUE(is_intact(b, b.size)) << step;
        if (random() % 3 == 0) {
            size_t size = some_size();
            b.bytes = (unsigned char*)_erealloc(b.bytes, size);
            // Only the shorter of both lengths can be compared: what a larger block gains has no
            // defined content until it is filled below.
            ASSERT_TRUE(is_intact(b, std::min(b.size, size))) << step;
            memset(b.bytes, b.mark, b.size = size);
        } else {
            _efree(b.bytes);
            blocks.pop_back();
        }
        if (step % 10'000 == 0) vorn_mm_gc(heap);
    }
    for (const block& b : blocks) _efree(b.bytes);
    EXPECT_EQ(vorn_memory_usage(false), 0u);
    // The first collection gives back the emptied chunks down to one, and the second finds nothing
    // more to return.
    EXPECT_GT(vorn_mm_gc(heap), 0u);
    EXPECT_EQ(heap->chunk_count, 1);
    EXPECT_EQ(vorn_mm_gc(heap), 0u);
}

TEST_F(Heap, KeepsPagesOfFreedHugeBlocksForTheNext)
{
    constexpr size_t megabyte = 1 << 20;
    void* block = _emalloc(8 * megabyte);
    _efree(block);
    EXPECT_EQ(vorn_memory_usage(true), VORN_MM_CHUNK + 8 * megabyte);
    // The 3 MiB come from the start of the 8 MiB kept, and growing to 6 MiB takes the pages behind
    // them, so neither the address nor the total changes.
    EXPECT_EQ(_emalloc(3 * megabyte), block);
    EXPECT_EQ(_erealloc(block, 6 * megabyte), block);
    EXPECT_EQ(vorn_memory_usage(true), VORN_MM_CHUNK + 8 * megabyte);
    block = _erealloc(block, 50 * megabyte);
    _efree(block);
    EXPECT_LE(vorn_memory_usage(true), VORN_MM_CHUNK + 32 * megabyte);

    /* They go when they are in the way. */
    vorn_set_memory_limit(VORN_MM_CHUNK + 40 * megabyte);
    block = _emalloc(40 * megabyte);
    _efree(block);
    EXPECT_EQ(vorn_set_memory_limit_ex(VORN_MM_CHUNK), 0);
    EXPECT_EQ(vorn_memory_usage(true), (size_t)VORN_MM_CHUNK);
    vorn_set_memory_limit(64 * megabyte);
    _efree(_emalloc(5 * megabyte));
    EXPECT_GE(vorn_mm_gc(heap), 5 * megabyte);
}

TEST_F(Heap, ResetKeepsAboutAsManyChunksAsRequestsNeed)
{
    for (int i = 0; i < 3; i++) _emalloc(VORN_MM_MAX_LARGE);
    _emalloc(10 << 20);
    EXPECT_EQ(heap->chunk_peak, 4); /* no run of 511 pages fits beside the huge block's record */
    vorn_mm_shutdown(heap, false, true);
    // Halfway between 1 and the peak of 4. It lets one cached chunk stay beside the main one.
    EXPECT_EQ(heap->chunk_average, 2.5);
    EXPECT_EQ(vorn_memory_usage(true), (size_t)(heap->cached_count + 1) * VORN_MM_CHUNK);
    EXPECT_EQ(heap->cached_count, 1);
    EXPECT_EQ(vorn_memory_usage(false), 0u);
    EXPECT_EQ(vorn_memory_peak_usage(false), 0u);

    EXPECT_EQ(vorn_set_memory_limit_ex(1), 0); /* raised to one chunk; the cached one goes */
    EXPECT_EQ(heap->limit, (size_t)VORN_MM_CHUNK);
    EXPECT_EQ(heap->cached_count, 0);
    _emalloc(VORN_MM_MAX_LARGE);
    vorn_set_memory_limit(64 << 20);
    _emalloc(VORN_MM_MAX_LARGE);
    // Two chunks are in use by now, so the limit cannot fall to one. The call fails and leaves the
    // old limit in place.
    EXPECT_EQ(vorn_set_memory_limit_ex(VORN_MM_CHUNK), -1);
    EXPECT_EQ(heap->limit, 64u << 20);
}

/* Empty chunks stay for what comes next, until the limit needs their room. */
TEST_F(Heap, KeepsChunksOnlyWithinTheLimit)
{
    constexpr size_t megabyte = 1 << 20, limit = 40 * megabyte;
    vorn_set_memory_limit(limit);
    void* blocks[18];
    for (void*& block : blocks) block = _emalloc(VORN_MM_MAX_LARGE);
    for (void* block : blocks) _efree(block);
    EXPECT_GE(heap->cached_count, 15);
    // The 15 or more cached chunks hold at least 511 pages each, together nearly 30 MiB. Another
    // 30 MiB fits under the limit of 40 only when some of them go.
    void* large = _emalloc(30 * megabyte);
    EXPECT_LE(heap->mapped, limit);
    _efree(large);

    // Filling the chunks again raises the peak, so the reset that follows keeps more than two for
    // the lower limit to take away.
    for (void*& block : blocks) block = _emalloc(VORN_MM_MAX_LARGE);
    vorn_mm_shutdown(heap, false, true);
    EXPECT_GT(heap->cached_count, 2);
    vorn_set_memory_limit(4 * megabyte);
    EXPECT_LE(heap->mapped, 4 * megabyte);
}
} // namespace
