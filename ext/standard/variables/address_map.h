/* From addresses to words, in request memory: what the serializer has met, which slots are typed properties. */
#pragma once

#include "Vorn/base/alloc.h"

struct address_map {
    struct entry {
        const void* address; // null: free
        int64_t value;
    };
    entry* entries; // a power of two of them, half full at most
    uint32_t count;
    uint32_t size;

    static uint32_t position_of(const void* address, uint32_t size)
    {
        return uint32_t((uint64_t(address) >> 3) * 0x9E3779B97F4A7C15ull >> 32) & (size - 1);
    }
    /// The entry of this address, or the free one that it may take; null in an empty map.
    entry* find(const void* address) const
    {
        if (!size) return nullptr;
        uint32_t position = position_of(address, size);
        while (entries[position].address && entries[position].address != address) position = (position + 1) & (size - 1);
        return entries + position;
    }
    int64_t* value_of(const void* address) const
    {
        entry* found = find(address);
        return found && found->address ? &found->value : nullptr;
    }
    /// The value under the address, made with `initial` when there is none.
    int64_t* take(const void* address, int64_t initial, bool* is_new)
    {
        if (count * 2 >= size) grow();
        entry* found = find(address);
        *is_new = !found->address;
        if (*is_new) {
            *found = { address, initial };
            count++;
        }
        return &found->value;
    }
    void grow()
    {
        const address_map old = *this;
        size = old.size ? old.size * 2 : 16;
        entries = static_cast<entry*>(_ecalloc(size, sizeof(entry)));
        for (uint32_t i = 0; i < old.size; i++)
            if (old.entries[i].address) *find(old.entries[i].address) = old.entries[i];
        if (old.entries) _efree(old.entries);
    }
    void free()
    {
        if (entries) _efree(entries);
        *this = {};
    }
};
