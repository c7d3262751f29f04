/* Checksums and hashes for tables, whose context is a single word. None of them is fit for cryptography. */
#include <span>

#include "ext/hash/hash.h"
#include "ext/standard/digests/blocks.h"

using std::endian;

namespace {

std::span<const uint8_t> bytes_of(const void* data, size_t size) { return { static_cast<const uint8_t*>(data), size }; }

// --- CRC-32: the batch routine takes whole groups of 16 bytes, the table what is left

struct byte_table {
    uint32_t entries[256];
};

template <bool HighBitFirst> constexpr byte_table make_table(uint32_t polynomial)
{
    byte_table table{};
    for (uint32_t byte = 0; byte < 256; byte++) {
        uint32_t remainder = HighBitFirst ? byte << 24 : byte;
        for (int bit = 0; bit < 8; bit++) {
            const bool carry = remainder & (HighBitFirst ? 1u << 31 : 1);
            remainder = (HighBitFirst ? remainder << 1 : remainder >> 1) ^ (carry ? polynomial : 0);
        }
        table.entries[byte] = remainder;
    }
    return table;
}
constexpr byte_table bzip2_table = make_table<true>(0x04c11db7), castagnoli_table = make_table<false>(0x82f63b78);

template <int Kind> void feed(uint32_t* state, const uint32_t (&table)[256], const void* data, size_t size)
{
    auto* bytes = static_cast<const uint8_t*>(data);
    const size_t done = crc32_batch_update(Kind, state, bytes, size);
    uint32_t sum = *state;
    for (const uint8_t byte : bytes_of(bytes + done, size - done))
        sum = Kind == QEL_CRC32_BZIP2 ? sum << 8 ^ table[sum >> 24 ^ byte] : sum >> 8 ^ table[uint8_t(sum ^ byte)];
    *state = sum;
}

/// Multiplies and adds, in this order or the other one.
template <bool AddFirst, typename Word> void feed_fnv(Word* state, const void* data, size_t size)
{
    constexpr Word prime = sizeof(Word) == 8 ? Word(0x100000001b3) : 0x01000193;
    Word sum = *state;
    for (const uint8_t byte : bytes_of(data, size)) sum = AddFirst ? (sum ^ byte) * prime : (sum * prime) ^ byte;
    *state = sum;
}

} // namespace

void QEL_CRC32Init(uint32_t* target) { *target = ~0u; }
void QEL_CRC32Update(uint32_t* target, const void* data, size_t size) { feed<QEL_CRC32_BZIP2>(target, bzip2_table.entries, data, size); }
void QEL_CRC32BUpdate(uint32_t* target, const void* data, size_t size) { feed<QEL_CRC32_ZLIB>(target, crc32_table, data, size); }
void QEL_CRC32CUpdate(uint32_t* target, const void* data, size_t size) { feed<QEL_CRC32_CASTAGNOLI>(target, castagnoli_table.entries, data, size); }

void QEL_CRC32LEFinal(uint8_t* digest, uint32_t* source)
{
    digests::store<endian::little>(digest, ~*source);
    *source = 0;
}

void QEL_CRC32BEFinal(uint8_t* digest, uint32_t* source)
{
    digests::store<endian::big>(digest, ~*source);
    *source = 0;
}

int QEL_CRC32Copy(const qel_hash_ops*, const void* source, void* target)
{
    memcpy(target, source, sizeof(uint32_t));
    return 0;
}

void QEL_ADLER32Init(uint32_t* target) { *target = 1; }

void QEL_ADLER32Update(uint32_t* target, const void* data, size_t size)
{
    constexpr uint32_t modulus = 65521;
    uint32_t first = *target & 0xffff, second = *target >> 16;
    for (auto* bytes = static_cast<const uint8_t*>(data); size;) {
        const size_t part = std::min(size, size_t(5552)); // as many as cannot overflow the sums
        for (const uint8_t byte : bytes_of(bytes, part)) second += first += byte;
        first %= modulus;
        second %= modulus;
        bytes += part;
        size -= part;
    }
    *target = second << 16 | first;
}

void QEL_ADLER32Final(uint8_t* digest, uint32_t* source)
{
    digests::store<endian::big>(digest, *source);
    *source = 0;
}

int QEL_ADLER32Copy(const qel_hash_ops* ops, const void* source, void* target) { return QEL_CRC32Copy(ops, source, target); }

void QEL_FNV132Init(uint32_t* target) { *target = 0x811c9dc5; }
void QEL_FNV132Update(uint32_t* target, const void* data, size_t size) { feed_fnv<false>(target, data, size); }
void QEL_FNV1a32Update(uint32_t* target, const void* data, size_t size) { feed_fnv<true>(target, data, size); }
void QEL_FNV132Final(uint8_t* digest, uint32_t* source) { digests::store<endian::big>(digest, *source); }

void QEL_FNV164Init(uint64_t* target) { *target = 0xcbf29ce484222325; }
void QEL_FNV164Update(uint64_t* target, const void* data, size_t size) { feed_fnv<false>(target, data, size); }
void QEL_FNV1a64Update(uint64_t* target, const void* data, size_t size) { feed_fnv<true>(target, data, size); }
void QEL_FNV164Final(uint8_t* digest, uint64_t* source) { digests::store<endian::big>(digest, *source); }

void QEL_JOAATInit(uint32_t* target) { *target = 0; }

void QEL_JOAATUpdate(uint32_t* target, const void* data, size_t size)
{
    uint32_t sum = *target;
    for (const uint8_t byte : bytes_of(data, size)) {
        sum += byte;
        sum += sum << 10;
        sum ^= sum >> 6;
    }
    *target = sum;
}

void QEL_JOAATFinal(uint8_t* digest, uint32_t* source)
{
    uint32_t sum = *source;
    sum += sum << 3;
    sum ^= sum >> 11;
    sum += sum << 15;
    digests::store<endian::big>(digest, sum);
    *source = 0;
}
