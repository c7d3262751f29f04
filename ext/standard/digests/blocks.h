/* C++ only. What digests of the MD4 family share: collecting input until a block is full, the bit count, and the padding at the end.

   A context begins with the fields state, count (in bits, low word first) and buffer. Process takes (context, blocks, number of blocks). */
#pragma once

#include <string.h>

#include <algorithm>
#include <bit>
#include <type_traits>

#include "Vorn/base/export.h"

namespace digests {

template <typename Word> constexpr Word swap_bytes(Word word)
{
    if constexpr (sizeof(Word) == 8) return __builtin_bswap64(word);
    return __builtin_bswap32(word);
}

/// Between memory and a word: no change, or the bytes turned around.
template <std::endian Order, typename Word> constexpr Word in_order(Word word) { return Order == std::endian::native ? word : swap_bytes(word); }

template <std::endian Order, typename Word> Word load(const uint8_t* bytes)
{
    Word word;
    memcpy(&word, bytes, sizeof word);
    return in_order<Order>(word);
}

template <std::endian Order, typename Word> void store(uint8_t* bytes, Word word)
{
    word = in_order<Order>(word);
    memcpy(bytes, &word, sizeof word);
}

template <typename Context> size_t pending_bytes(const Context* context) { return context->count[0] / 8 % sizeof context->buffer; }

/// Whole blocks go straight from the caller's memory; only what begins or ends within a block is copied.
template <auto Process, typename Context> void feed(Context* context, const void* data, size_t size)
{
    constexpr size_t block = sizeof context->buffer;
    using word = std::remove_extent_t<decltype(context->count)>;
    if (!size) return;
    auto* bytes = static_cast<const uint8_t*>(data);
    const size_t pending = pending_bytes(context);
    const word low = context->count[0] + word(size << 3);
    context->count[1] += word(uint64_t(size) >> (sizeof(word) * 8 - 3)) + (low < context->count[0]);
    context->count[0] = low;
    if (pending) {
        const size_t part = std::min(size, block - pending);
        memcpy(context->buffer + pending, bytes, part);
        if (pending + part < block) return;
        Process(context, context->buffer, 1);
        bytes += part;
        size -= part;
    }
    if (size >= block) Process(context, bytes, size / block);
    memcpy(context->buffer, bytes + size / block * block, size % block);
}

/// The marker byte, zeros, and then `trailer` bytes, which `write` puts at the end of the last block.
template <auto Process, typename Context> void pad(Context* context, uint8_t marker, size_t trailer, auto write)
{
    constexpr size_t block = sizeof context->buffer;
    size_t used = pending_bytes(context);
    context->buffer[used++] = marker;
    if (used > block - trailer) {
        memset(context->buffer + used, 0, block - used);
        Process(context, context->buffer, 1);
        used = 0;
    }
    memset(context->buffer + used, 0, block - trailer - used);
    write(context->buffer + block - trailer);
    Process(context, context->buffer, 1);
}

/// The first `size` bytes of the state; wipes the context.
template <std::endian Order, typename Context> void hand_out(uint8_t* digest, size_t size, Context* context)
{
    for (auto& word : context->state) word = in_order<Order>(word);
    memcpy(digest, context->state, size);
    explicit_bzero(context, sizeof *context);
}

/// The usual end: 0x80, the bit count in two words, the digest.
template <auto Process, std::endian Order, typename Context> void finish(uint8_t* digest, size_t size, Context* context)
{
    pad<Process>(context, 0x80, sizeof context->count, [context](uint8_t* end) {
        constexpr size_t word = sizeof context->count[0];
        constexpr bool low_first = Order == std::endian::little;
        store<Order>(end, context->count[!low_first]);
        store<Order>(end + word, context->count[low_first]);
    });
    hand_out<Order>(digest, size, context);
}

} // namespace digests
