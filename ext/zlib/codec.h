/* What the files of the "zlib" module share: one way of driving the library, and the module's state. */
#pragma once

#include <zlib.h>

#include <string_view>

#include "Vorn/api/module.h"
#include "Vorn/base/smart_str.h"
#include "main/streams/stream.h"

struct zlib_globals_record {
    int64_t output_compression; // of this request: 0 off, else how many bytes are compressed at a time
    int64_t output_compression_level;
    char* output_handler; // runs in front of the compression
    z_stream* ob_gzhandler_context; // of the script function, from its first call in a request
    int64_t output_compression_default;
    bool handler_registered; // in this request
    int compression_coding; // agreed upon with the client: 0 none, else an encoding
};
extern zlib_globals_record zlib_globals;

namespace zlib {

/// The library's "window bits".
enum encoding { raw_deflate = -15, zlib_format = 15, gzip_format = 31, zlib_or_gzip = 47 };
constexpr bool is_encoding(int64_t value) { return value == raw_deflate || value == zlib_format || value == gzip_format; }
constexpr char encoding_names[] = "must be one of ZLIB_ENCODING_RAW, ZLIB_ENCODING_GZIP, or ZLIB_ENCODING_DEFLATE";

/// Ready for the two below. Its memory is the request's, unless persistent.
z_stream new_stream(bool persistent = false);
/// Start compressing and decompressing; the defaults are what the module uses nearly everywhere.
int start_deflate(z_stream* stream, int64_t level, int encoding, int64_t memory = MAX_MEM_LEVEL, int64_t strategy = Z_DEFAULT_STRATEGY);
int start_inflate(z_stream* stream, int encoding);
/// Room that compressed data never exceeds.
constexpr size_t compressed_size_limit(size_t length) { return length + length / 64 + 64; }

/// Runs `step` (deflate or inflate) until it has used up the input and has nothing more to put out, and takes what was used off
/// the input. The status is that of the last call. Z_BUF_ERROR is no failure: there was nothing left to do. With `limit` bytes of
/// output and more to come it is Z_MEM_ERROR.
int run(z_stream* stream, int (*step)(z_stream*, int), std::string_view& input, int flush, smart_str* output, size_t limit = SIZE_MAX);
constexpr bool can_go_on(int status) { return status == Z_OK || status == Z_BUF_ERROR; }

// --- What each file gives the module

void register_context_classes();
void register_wrapper();
void unregister_wrapper();
void register_filters();
void unregister_filters();

void register_output_handler();
void start_output_compression();
void end_output_compression();
extern const vorn_ini_entry_def directives[];

} // namespace zlib
