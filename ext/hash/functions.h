/* C++ only. What the module's files offer each other. */
#pragma once

#include <string.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "ext/hash/hash.h"
#include "ext/standard/files/files.h"

namespace hashing {

void register_algorithms();
void forget_algorithms();
vorn_array* names(bool cryptographic_only);
void register_context_class();

/// An algorithm's context, zeroed. Free it with _efree.
inline void* new_context(const qel_hash_ops* ops) { return _ecalloc(1, ops->context_size); }

/// A result to be filled. It ends with a zero byte, up to which functions of C read raw digests, too.
inline vorn_string* new_result(size_t length)
{
    vorn_string* result = vorn_string_alloc(length, false);
    result->val[length] = 0;
    return result;
}

inline const uint8_t* bytes_of(std::string_view text) { return reinterpret_cast<const uint8_t*>(text.data()); }
inline void feed(const qel_hash_ops* ops, void* context, std::string_view text) { ops->hash_update(context, bytes_of(text), text.size()); }

inline void wipe_and_free(void* memory, size_t size)
{
    explicit_bzero(memory, size);
    _efree(memory);
}

/// What HMAC hashes first: the key, or its digest when it is longer than a block, with zeros behind it, combined with the inner pad.
/// `context` is scratch space.
uint8_t* new_inner_pad(const qel_hash_ops* ops, void* context, std::string_view key);
/// Combines the pad with the outer one in its place and finishes: digest = hash(outer pad, digest).
void finish_hmac(const qel_hash_ops* ops, void* context, uint8_t* pad, uint8_t* digest);

/// The hexadecimal text in place of the digest.
vorn_string* as_text(vorn_string* digest);
/// As scripts get it; null after throwing.
vorn_string* hash_text(vorn_string* algo, std::string_view data, bool binary);
vorn_string* hmac_text(vorn_string* algo, std::string_view data, std::string_view key, bool binary);

} // namespace hashing

extern const vorn_function_entry hash_functions[], hmac_functions[], mhash_functions[];
void mhash_register_constants(int module_number);
