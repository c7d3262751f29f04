/* IPTC data, the captions and keywords of press photographs: reading a block of it, and putting one into a JPEG file.

   Such a block is an image resource inside an APP13 segment of the file. */
#include <stdio.h>
#include <string.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/smart_str.h"
#include "ext/standard/files/files.h"
#include "main/output.h"
#include "main/paths.h"

namespace {

enum marker : uint8_t { end_of_image = 0xD9, start_of_scan = 0xDA, app0 = 0xE0, app1 = 0xE1, app13 = 0xED };

constexpr char segment_head[] = "Photoshop 3.0\0"
                                "8BIM\x04\x04\0"; // with the resource's empty name, the final NUL included
constexpr size_t segment_overhead = 2 + sizeof segment_head + 4; // the lengths of segment and resource

void append_big16(smart_str* out, size_t value)
{
    smart_str_appendc(out, char(value >> 8));
    smart_str_appendc(out, char(value));
}

void append_block(smart_str* out, const vorn_string* data)
{
    const size_t even_length = data->len + data->len % 2;
    smart_str_appendl(out, VORN_LITERAL("\xFF\xED"));
    append_big16(out, even_length + segment_overhead);
    smart_str_appendl(out, segment_head, sizeof segment_head);
    append_big16(out, 0);
    append_big16(out, even_length);
    smart_str_append(out, data);
    if (data->len % 2) smart_str_appendc(out, '\0');
}

/// The file with the block in place of an earlier one. It stands after the segment that says what kind of file this is, or first without one.
void embed(smart_str* out, const vorn_string* file, const vorn_string* data)
{
    const char *bytes = file->val, *limit = bytes + file->len, *at = bytes + 2;
    smart_str_appendl(out, bytes, 2);
    bool is_written = false;
    for (;;) {
        const char* marker = static_cast<const char*>(memchr(at, 0xFF, size_t(limit - at)));
        while (marker && marker < limit && *marker == '\xFF') marker++;
        const uint8_t kind = marker && marker < limit ? uint8_t(*marker) : uint8_t(end_of_image);
        const bool has_length = marker && limit - marker >= 3 && kind != end_of_image && kind != start_of_scan;
        if (!has_length) break;
        const size_t length = 1 + (size_t(uint8_t(marker[1])) << 8 | uint8_t(marker[2]));
        const char* next = length > size_t(limit - marker) ? limit : marker + length;
        if (kind == app13) {
            at = next;
            break;
        }
        const bool tells_kind = kind == app0 || kind == app1;
        if (!is_written && !tells_kind) append_block(out, data);
        smart_str_appendl(out, at, size_t(next - at));
        if (!is_written && tells_kind) append_block(out, data);
        is_written = true;
        at = next;
    }
    if (!is_written) append_block(out, data);
    smart_str_appendl(out, at, size_t(limit - at));
}

void iptcembed(vorn_string* iptc_data, path filename, int64_t spool, qval* return_value)
{
    qval_set_bool(return_value, false);
    if (iptc_data->len > 0xFFFF - 1 - segment_overhead) {
        vorn_argument_value_error(1, "is too large");
        return;
    }
    if (qel_check_open_basedir(filename) != 0) return;
    qel_stream* stream = _qel_stream_fopen(filename, "rb", nullptr, 0);
    if (!stream) {
        qel_error_docref(nullptr, E_WARNING, "Unable to open %s", static_cast<const char*>(filename));
        return;
    }
    vorn_string* file = _qel_stream_copy_to_mem(stream, QEL_STREAM_COPY_ALL, 0);
    files::close(stream);
    if (!file) return;
    if (file->len >= 2 && memcmp(file->val, VORN_LITERAL("\xFF\xD8")) == 0) {
        smart_str out = {};
        embed(&out, file, iptc_data);
        vorn_string* result = smart_str_extract(&out);
        if (spool > 0) qel_output_write(result->val, result->len);
        if (spool < 2) {
            qval_set_string(return_value, result);
        } else {
            vorn_string_release_if_any(result);
            qval_set_bool(return_value, true);
        }
    }
    vorn_string_release_if_any(file);
}

/// Data sets by "record#number"; each can occur more than once.
vorn_array* iptcparse(vorn_string* iptc_block)
{
    const auto* bytes = reinterpret_cast<const uint8_t*>(iptc_block->val);
    const size_t size = iptc_block->len;
    size_t at = 0;
    while (at + 1 < size && !(bytes[at] == 0x1C && (bytes[at + 1] == 1 || bytes[at + 1] == 2))) at++;
    vorn_array* result = nullptr;
    while (at + 5 < size && bytes[at] == 0x1C) {
        size_t data = at + 5, length = size_t(bytes[at + 3]) << 8 | bytes[at + 4];
        if (bytes[at + 3] & 0x80) {
            data = at + 9;
            if (data >= size) break;
            length = size_t(bytes[at + 5]) << 24 | size_t(bytes[at + 6]) << 16 | size_t(bytes[at + 7]) << 8 | bytes[at + 8];
        }
        if (length > size - data) break;
        char key[16];
        const int key_length = snprintf(key, sizeof key, "%d#%03d", bytes[at + 1], bytes[at + 2]);
        if (!result) result = vorn_new_array(0);
        qval* sets = vorn_hash_str_find(result, key, size_t(key_length));
        if (!sets) {
            qval empty;
            qval_set_array(&empty, vorn_new_array(0));
            sets = vorn_hash_str_add(result, key, size_t(key_length), &empty);
        }
        add_next_index_stringl(sets, iptc_block->val + data, length);
        at = data + length;
    }
    return result;
}

} // namespace

extern constexpr vorn_function_entry iptc_functions[] = {
    fn<"iptcembed(string $iptc_data, string $filename, int $spool = 0): string|bool", iptcembed>,
    fn<"iptcparse(string $iptc_block): array|false", iptcparse>,
    {},
};
