/* md5(), sha1(), crc32(), and the digests of whole files. */
#include "Vorn/api/function.h"
#include "ext/standard/digests/digests.h"
#include "ext/standard/files/files.h"

void make_digest(char* text, const uint8_t* digest) { make_digest_ex(text, digest, 16); }
void make_sha1_digest(char* text, const uint8_t* digest) { make_digest_ex(text, digest, 20); }

namespace {

using md5 = digest_kind<QEL_MD5Context, QEL_MD5Init, QEL_MD5Update, QEL_MD5Final, 16>;
using sha1 = digest_kind<QEL_SHA1Context, QEL_SHA1Init, QEL_SHA1Update, QEL_SHA1Final, 20>;

template <typename Digest> vorn_string* digest_of_text(std::string_view text, bool binary)
{
    typename Digest::context context;
    uint8_t digest[Digest::size];
    Digest::init(&context);
    Digest::update(&context, text.data(), text.size());
    Digest::finish(digest, &context);
    return digest_result(digest, sizeof digest, binary);
}

template <typename Digest> vorn_string* digest_of_file(path filename, bool binary)
{
    typename Digest::context context;
    uint8_t digest[Digest::size];
    Digest::init(&context);
    const bool is_whole = files::take_whole(filename, file_globals.default_context, [&](std::string_view piece) {
        Digest::update(&context, piece.data(), piece.size());
        return true;
    });
    Digest::finish(digest, &context);
    return is_whole ? digest_result(digest, sizeof digest, binary) : nullptr;
}

int64_t crc32(std::string_view text)
{
    auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
    uint32_t state = ~0u;
    for (size_t i = crc32_batch_update(QEL_CRC32_ZLIB, &state, bytes, text.size()); i < text.size(); i++)
        state = state >> 8 ^ crc32_table[uint8_t(state ^ bytes[i])];
    return ~state;
}

} // namespace

extern constexpr vorn_function_entry digest_functions[] = {
    fn<"md5(string $string, bool $binary = false): string", digest_of_text<md5>>,
    fn<"md5_file(string $filename, bool $binary = false): string|false", digest_of_file<md5>>,
    fn<"sha1(string $string, bool $binary = false): string", digest_of_text<sha1>>,
    fn<"sha1_file(string $filename, bool $binary = false): string|false", digest_of_file<sha1>>,
    fn<"crc32(string $string): int", crc32>,
    {},
};
