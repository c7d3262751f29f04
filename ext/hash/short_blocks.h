/* C++ only. Collecting input for the digests with blocks of 32 bytes. An unfinished block has zeros behind its bytes. */
#pragma once

#include <string.h>

#include <algorithm>

#include "Vorn/base/export.h"

namespace digests {

template <auto Process, typename Context> void feed_short(Context* context, uint32_t& low, uint32_t& high, const void* data, size_t size)
{
    if (!size) return;
    auto* bytes = static_cast<const uint8_t*>(data);
    const uint64_t bits = (uint64_t(high) << 32 | low) + uint64_t(size) * 8;
    low = uint32_t(bits);
    high = uint32_t(bits >> 32);
    if (context->pending) {
        const size_t part = std::min(size, size_t(32 - context->pending));
        memcpy(context->buffer + context->pending, bytes, part);
        context->pending = uint8_t(context->pending + part);
        if (context->pending < 32) return;
        Process(context, context->buffer);
        bytes += part;
        size -= part;
    }
    for (; size >= 32; bytes += 32, size -= 32) Process(context, bytes);
    memcpy(context->buffer, bytes, size);
    memset(context->buffer + size, 0, 32 - size);
    context->pending = uint8_t(size);
}

} // namespace digests
