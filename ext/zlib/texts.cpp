/* Whole strings compressed and decompressed, and the loop around the library that all of the module uses. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/errors.h"
#include "ext/zlib/codec.h"
#include "main/errors.h"

using namespace zlib;

namespace {

void* allocate(void* persistent, unsigned count, unsigned size) { return vorn_pemalloc(size_t(count) * size, persistent != nullptr); }
void release(void* persistent, void* memory) { vorn_pefree(memory, persistent != nullptr); }

vorn_string* warn(int status)
{
    qel_error_docref(nullptr, E_WARNING, "%s", zError(status));
    return nullptr;
}

vorn_string* encode(std::string_view data, int64_t level, uint32_t level_argument, int64_t encoding, uint32_t encoding_argument)
{
    if (level < -1 || level > 9) return vorn_argument_value_error(level_argument, "must be between -1 and 9"), nullptr;
    if (!is_encoding(encoding)) return vorn_argument_value_error(encoding_argument, encoding_names), nullptr;
    z_stream stream = new_stream();
    int status = start_deflate(&stream, level, int(encoding));
    if (status != Z_OK) return warn(status);
    smart_str output = {};
    smart_str_erealloc(&output, compressed_size_limit(data.size()));
    status = run(&stream, deflate, data, Z_FINISH, &output);
    deflateEnd(&stream);
    if (status == Z_STREAM_END) return smart_str_extract(&output);
    smart_str_free(&output);
    return warn(status);
}

vorn_string* zlib_encode(std::string_view data, int64_t encoding, int64_t level) { return encode(data, level, 3, encoding, 2); }
template <encoding Usual> vorn_string* encode_as(std::string_view data, int64_t level, std::optional<int64_t> encoding)
{
    return encode(data, level, 2, encoding.value_or(Usual), 3);
}

bool starts_gzip(std::string_view data) { return data.starts_with("\x1f\x8b\b"); }

/// The status is Z_STREAM_END when all went well. What follows the compressed data does not matter, unless both are gzip.
int decode(std::string_view data, int encoding, size_t limit, smart_str* output)
{
    z_stream stream = new_stream();
    int status = start_inflate(&stream, encoding);
    if (status != Z_OK) return status;
    smart_str_erealloc(output, data.size() < limit ? data.size() : limit);
    const bool is_gzip = encoding >= gzip_format && starts_gzip(data);
    do {
        status = run(&stream, inflate, data, Z_NO_FLUSH, output, limit);
    } while (status == Z_STREAM_END && is_gzip && starts_gzip(data) && inflateReset(&stream) == Z_OK);
    inflateEnd(&stream);
    return can_go_on(status) ? Z_DATA_ERROR : status; // the end is missing
}

template <encoding Encoding> vorn_string* decode_as(std::string_view data, int64_t max_length)
{
    if (max_length < 0) return vorn_argument_value_error(2, "must be greater than or equal to 0"), nullptr;
    const size_t limit = max_length ? size_t(max_length) : SIZE_MAX;
    smart_str output = {};
    int status = data.empty() ? Z_DATA_ERROR : decode(data, Encoding, limit, &output);
    if (Encoding == zlib_or_gzip && status == Z_DATA_ERROR && !data.empty()) {
        smart_str_free(&output);
        status = decode(data, raw_deflate, limit, &output);
    }
    if (status == Z_STREAM_END) return smart_str_extract(&output);
    smart_str_free(&output);
    return warn(status);
}

} // namespace

z_stream zlib::new_stream(bool persistent)
{
    static char mark;
    return { .zalloc = allocate, .zfree = release, .opaque = persistent ? &mark : nullptr };
}

namespace {

/// When memory runs out in there, the library's half-made state must not be found by whoever ends the stream.
template <typename Start> int start(z_stream* stream, Start library_function)
{
    on_bailout forget([=] { stream->state = nullptr; });
    return library_function();
}
} // namespace

int zlib::start_deflate(z_stream* stream, int64_t level, int encoding, int64_t memory, int64_t strategy)
{
    return start(stream, [=] { return deflateInit2(stream, int(level), Z_DEFLATED, encoding, int(memory), int(strategy)); });
}
int zlib::start_inflate(z_stream* stream, int encoding)
{
    return start(stream, [=] { return inflateInit2(stream, encoding); });
}

int zlib::run(z_stream* stream, int (*step)(z_stream*, int), std::string_view& input, int flush, smart_str* output, size_t limit)
{
    constexpr size_t most = UINT32_MAX; // the library counts in 32 bits
    for (;;) {
        const size_t used = smart_str_length(output);
        if (used >= limit) return Z_MEM_ERROR;
        if (!output->s || used == output->a) smart_str_erealloc(output, used + used / 2 + 64);
        const size_t room = (output->a < limit ? output->a : limit) - used;
        const auto given = unsigned(input.size() < most ? input.size() : most), wanted = unsigned(room < most ? room : most);
        stream->next_in = reinterpret_cast<Bytef*>(const_cast<char*>(input.data()));
        stream->avail_in = given;
        stream->next_out = reinterpret_cast<Bytef*>(output->s->val + used);
        stream->avail_out = wanted;
        const int status = step(stream, given == input.size() ? flush : Z_NO_FLUSH);
        input.remove_prefix(given - stream->avail_in);
        output->s->len = used + wanted - stream->avail_out;
        if (!can_go_on(status)) return status;
        if (stream->avail_out && (input.empty() || status == Z_BUF_ERROR)) return status;
    }
}

extern constexpr vorn_function_entry zlib_text_functions[] = {
    fn<"zlib_encode(string $data, int $encoding, int $level = -1): string|false", zlib_encode>,
    fn<"zlib_decode(string $data, int $max_length = 0): string|false", decode_as<zlib_or_gzip>>,
    fn<"gzdeflate(string $data, int $level = -1, int $encoding = ZLIB_ENCODING_RAW): string|false", encode_as<raw_deflate>>,
    fn<"gzencode(string $data, int $level = -1, int $encoding = ZLIB_ENCODING_GZIP): string|false", encode_as<gzip_format>>,
    fn<"gzcompress(string $data, int $level = -1, int $encoding = ZLIB_ENCODING_DEFLATE): string|false", encode_as<zlib_format>>,
    fn<"gzinflate(string $data, int $max_length = 0): string|false", decode_as<raw_deflate>>,
    fn<"gzdecode(string $data, int $max_length = 0): string|false", decode_as<gzip_format>>,
    fn<"gzuncompress(string $data, int $max_length = 0): string|false", decode_as<zlib_format>>,
    {},
};
