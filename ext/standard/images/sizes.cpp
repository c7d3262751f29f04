/* What the headers of images say about their size, one function a format. Nothing is decoded: each stops at the first answer. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <zlib.h>

#include <algorithm>

#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/string.h"
#include "ext/standard/images/images.h"
#include "main/errors.h"

using images::size;

namespace {

/// A piece of a header. The readers are always inlined: g++ merges those of different lengths otherwise, and warns of its own doing.
template <size_t Length> struct block {
    uint8_t bytes[Length] = {};

    bool read(qel_stream* stream) { return images::read_fully(stream, bytes, Length) == Length; }
    [[gnu::always_inline]] uint16_t little16(size_t at) const { return uint16_t(bytes[at] | bytes[at + 1] << 8); }
    [[gnu::always_inline]] uint32_t little24(size_t at) const { return little16(at) | uint32_t(bytes[at + 2]) << 16; }
    [[gnu::always_inline]] uint32_t little32(size_t at) const { return little16(at) | uint32_t(little16(at + 2)) << 16; }
    [[gnu::always_inline]] uint16_t big16(size_t at) const { return uint16_t(bytes[at] << 8 | bytes[at + 1]); }
    [[gnu::always_inline]] uint32_t big32(size_t at) const { return uint32_t(big16(at)) << 16 | big16(at + 2); }
};

bool skip(qel_stream* stream, int64_t count) { return _qel_stream_seek(stream, count, SEEK_CUR) == 0; }

bool read_gif(qel_stream* stream, size* size)
{
    block<5> header;
    if (!skip(stream, 3) || !header.read(stream)) return false;
    const uint8_t flags = header.bytes[4];
    *size = { header.little16(0), header.little16(2), flags & 0x80 ? (flags & 7u) + 1 : 0, 3 };
    return true;
}

bool read_png(qel_stream* stream, size* size)
{
    block<9> header;
    if (!skip(stream, 8) || !header.read(stream)) return false;
    *size = { header.big32(0), header.big32(4), header.bytes[8], 0 };
    return true;
}

bool read_psd(qel_stream* stream, size* size)
{
    block<8> header;
    if (!skip(stream, 11) || !header.read(stream)) return false;
    *size = { header.big32(4), header.big32(0), 0, 0 };
    return true;
}

bool read_bmp(qel_stream* stream, size* size)
{
    block<16> header;
    if (!skip(stream, 11) || !header.read(stream)) return false;
    const uint32_t length = header.little32(0);
    if (length == 12) {
        *size = { header.little16(4), header.little16(6), header.little16(10), 0 };
        return true;
    }
    if (!(length > 12 && length <= 64) && length != 108 && length != 124) return false;
    // Rows that are stored from the top down have a negative height.
    const int64_t height = int32_t(header.little32(8));
    *size = { header.little32(4), uint32_t(height < 0 ? -height : height), header.little16(14), 0 };
    return true;
}

// --- Flash: a rectangle in twentieths of pixels, in fields of as many bits as its first five say

template <size_t Length> void take_rectangle(const block<Length>& data, size* size)
{
    uint32_t position = 0;
    const auto field = [&](uint32_t bits) {
        uint32_t value = 0;
        for (; bits; bits--, position++) value = value << 1 | (data.bytes[position / 8] >> (7 - position % 8) & 1u);
        return value;
    };
    const uint32_t bits = field(5), left = field(bits), right = field(bits), top = field(bits), bottom = field(bits);
    *size = { (right - left) / 20, (bottom - top) / 20, 0, 0 };
}

bool read_swf(qel_stream* stream, size* size)
{
    block<32> body;
    if (!skip(stream, 5) || !body.read(stream)) return false;
    take_rectangle(body, size);
    return true;
}

/// The first bytes of compressed data; false when they do not suffice for a rectangle.
bool inflate_beginning(const void* packed, size_t length, block<64>* out)
{
    constexpr size_t longest_rectangle = (5 + 4 * 31 + 7) / 8;
    z_stream inflater = {};
    if (inflateInit(&inflater) != Z_OK) return false;
    inflater.next_in = static_cast<Bytef*>(const_cast<void*>(packed));
    inflater.avail_in = uInt(std::min<size_t>(length, UINT32_MAX));
    inflater.next_out = out->bytes;
    inflater.avail_out = sizeof out->bytes;
    const int status = inflate(&inflater, Z_SYNC_FLUSH);
    const bool is_enough = status == Z_STREAM_END || inflater.total_out >= longest_rectangle;
    inflateEnd(&inflater);
    return is_enough;
}

bool read_compressed_swf(qel_stream* stream, size* size)
{
    block<64> packed, body;
    if (!skip(stream, 5) || !packed.read(stream)) return false;
    if (!inflate_beginning(packed.bytes, sizeof packed.bytes, &body)) {
        if (_qel_stream_seek(stream, 8, SEEK_SET) != 0) return false;
        const string_ref whole(_qel_stream_copy_to_mem(stream, QEL_STREAM_COPY_ALL, 0));
        if (!whole || !inflate_beginning(whole->val, whole->len, &body)) return false;
    }
    take_rectangle(body, size);
    return true;
}

// --- TIFF: the first directory has an entry for each property

template <bool IsBig> bool read_tiff(qel_stream* stream, size* size)
{
    const auto word = [](const auto& data, size_t at) { return IsBig ? data.big16(at) : data.little16(at); };
    const auto number = [](const auto& data, size_t at) { return IsBig ? data.big32(at) : data.little32(at); };
    block<4> offset;
    block<2> count;
    if (!offset.read(stream) || _qel_stream_seek(stream, number(offset, 0), SEEK_SET) != 0 || !count.read(stream)) return false;
    for (uint32_t left = word(count, 0); left; left--) {
        block<12> entry;
        if (!entry.read(stream)) return false;
        uint32_t value;
        switch (word(entry, 2)) {
        case 1:
        case 6: value = entry.bytes[8]; break;
        case 3: value = word(entry, 8); break;
        case 8: value = uint32_t(int16_t(word(entry, 8))); break;
        case 4:
        case 9: value = number(entry, 8); break;
        default: continue;
        }
        const uint16_t tag = word(entry, 0);
        if (tag == 256 || tag == 40962) size->width = value;
        if (tag == 257 || tag == 40963) size->height = value;
    }
    return size->width && size->height;
}

// --- JPEG 2000: the bare codestream, and the file format around it

bool read_jpc(qel_stream* stream, size* size)
{
    if (_qel_stream_getc(stream) != 'Q') {
        qel_error_docref(nullptr, E_WARNING, "JPEG2000 codestream corrupt(Expected SIZ marker not found after SOC)");
        return false;
    }
    block<38> header;
    if (!header.read(stream)) return false;
    const uint32_t channels = header.big16(36);
    if (!channels || channels > 256) return false;
    uint32_t bits = 0;
    for (uint32_t i = 0; i < channels; i++) {
        block<3> component;
        if (!component.read(stream)) return false;
        bits = std::max(bits, component.bytes[0] + 1u);
    }
    *size = { header.big32(4), header.big32(8), bits, channels };
    return true;
}

bool read_jp2(qel_stream* stream, size* size)
{
    for (block<8> box; box.read(stream);) {
        const uint32_t length = box.big32(0);
        if (length == 1) return false; // longer than 32 bits can tell
        if (memcmp(box.bytes + 4, VORN_LITERAL("jp2c")) == 0) {
            if (skip(stream, 3) && read_jpc(stream, size)) return true;
            break;
        }
        if (length < 8 || length > INT32_MAX || !skip(stream, length - 8)) break;
    }
    qel_error_docref(nullptr, E_WARNING, "JP2 file has no codestreams at root level");
    return false;
}

bool read_iff(qel_stream* stream, size* size)
{
    block<8> form;
    if (!form.read(stream) || (memcmp(form.bytes + 4, VORN_LITERAL("ILBM")) != 0 && memcmp(form.bytes + 4, VORN_LITERAL("PBM ")) != 0)) return false;
    for (block<8> chunk; chunk.read(stream);) {
        const int32_t length = int32_t(chunk.big32(4));
        if (length < 0) return false;
        if (memcmp(chunk.bytes, VORN_LITERAL("BMHD")) != 0 || length < 9) {
            if (!skip(stream, int64_t(length) + (length & 1))) return false;
            continue;
        }
        block<9> header;
        if (!header.read(stream)) return false;
        const int16_t width = int16_t(header.big16(0)), height = int16_t(header.big16(2));
        const uint8_t bits = header.bytes[8];
        if (width > 0 && height > 0 && bits >= 1 && bits <= 32) {
            *size = { uint32_t(width), uint32_t(height), bits, 0 };
            return true;
        }
    }
    return false;
}

/// The one with the most colours counts.
bool read_ico(qel_stream* stream, size* size)
{
    block<2> count;
    if (!count.read(stream) || count.little16(0) < 1 || count.little16(0) > 255) return false;
    for (uint32_t left = count.little16(0); left; left--) {
        block<16> entry;
        if (!entry.read(stream)) break;
        if (entry.little16(6) >= size->bits) *size = { entry.bytes[0], entry.bytes[1], entry.little16(6), 0 };
    }
    if (!size->width) size->width = 256;
    if (!size->height) size->height = 256;
    return true;
}

bool read_webp(qel_stream* stream, size* size)
{
    block<18> header;
    if (!header.read(stream) || memcmp(header.bytes, VORN_LITERAL("VP8")) != 0) return false;
    switch (header.bytes[3]) {
    case ' ': *size = { header.little16(14) & 0x3FFFu, header.little16(16) & 0x3FFFu, 8, 0 }; return true;
    case 'L': {
        const uint32_t both = header.little32(9);
        *size = { (both & 0x3FFF) + 1, (both >> 14 & 0x3FFF) + 1, 8, 0 };
        return true;
    }
    case 'X': *size = { header.little24(12) + 1, header.little24(15) + 1, 8, 0 }; return true;
    default: return false;
    }
}

// --- JPEG: segments, each after a marker

enum marker : int { start_of_frame = 0xC0, end_of_image = 0xD9, start_of_scan = 0xDA, application = 0xE0 };

int next_marker(qel_stream* stream, bool is_first)
{
    int byte = 0xFF;
    if (!is_first) {
        size_t extraneous = 0;
        while ((byte = _qel_stream_getc(stream)) != 0xFF) {
            if (byte < 0) return end_of_image;
            extraneous++;
        }
        if (extraneous) qel_error_docref(nullptr, E_WARNING, "Corrupt JPEG data: %zu extraneous bytes before marker", extraneous);
    }
    while (byte == 0xFF) byte = _qel_stream_getc(stream);
    return byte < 0 ? int(end_of_image) : byte;
}

/// C4, C8 and CC are none.
bool begins_frame(int marker) { return marker == start_of_frame || (marker > start_of_frame && marker <= 0xCF && marker % 4 != 0); }

/// Keeps the first segment of each kind.
bool keep_segment(qel_stream* stream, int marker, size_t length, vorn_array* segments)
{
    string_ref content(vorn_string_alloc(length, false));
    if (images::read_fully(stream, content->val, length) != length) return false;
    content->val[length] = '\0';
    char name[8];
    const int name_length = snprintf(name, sizeof name, "APP%d", marker - application);
    qval cell;
    qval_set_string(&cell, content);
    if (vorn_hash_str_add(segments, name, size_t(name_length), &cell)) content.give_away();
    return true;
}

bool read_jpeg(qel_stream* stream, size* size, vorn_array* segments)
{
    bool is_found = false;
    for (bool is_first = true;; is_first = false) {
        const int marker = next_marker(stream, is_first);
        if (marker == end_of_image || marker == start_of_scan) return is_found;
        block<2> head;
        if (!head.read(stream)) return is_found;
        size_t length = head.big16(0);
        if (length < 2) return is_found;
        length -= 2;
        if (begins_frame(marker) && !is_found) {
            block<6> frame;
            if (!frame.read(stream)) return false;
            *size = { frame.big16(3), frame.big16(1), frame.bytes[0], frame.bytes[5] };
            is_found = true;
            if (!segments || length < 6) return true;
            length -= 6;
        } else if (segments && marker >= application && marker <= application + 15) {
            if (!keep_segment(stream, marker, length, segments)) return is_found;
            continue;
        }
        if (!skip(stream, int64_t(length))) return is_found;
    }
}

} // namespace

size_t images::read_fully(qel_stream* stream, void* bytes, size_t length)
{
    size_t done = 0;
    while (done < length) {
        const ssize_t got = _qel_stream_read(stream, static_cast<char*>(bytes) + done, length - done);
        if (got <= 0) break;
        done += size_t(got);
    }
    return done;
}

bool images::read_wbmp(qel_stream* stream, size* size)
{
    if (_qel_stream_seek(stream, 0, SEEK_SET) != 0 || _qel_stream_getc(stream) != 0) return false;
    int byte;
    do {
        byte = _qel_stream_getc(stream);
        if (byte < 0) return false;
    } while (byte & 0x80);
    for (uint32_t* side : { &size->width, &size->height }) {
        *side = 0;
        do {
            byte = _qel_stream_getc(stream);
            if (byte < 0) return false;
            *side = *side << 7 | (byte & 0x7F);
            if (*side > 2048) return false;
        } while (byte & 0x80);
        if (!*side) return false;
    }
    return true;
}

/// C source text, whose definitions end in _width and _height. Anything can be asked for its size, so a line may be the whole of a large file: only
/// its beginning is looked at.
bool images::read_xbm(qel_stream* stream, size* size)
{
    if (_qel_stream_seek(stream, 0, SEEK_SET) != 0) return false;
    size->width = size->height = 0;
    bool begins_line = true;
    while (!size->width || !size->height) {
        char line[1024];
        size_t length;
        if (!_qel_stream_get_line(stream, line, sizeof line, &length)) return false;
        int begin = 0, end = 0, value;
        if (begins_line && sscanf(line, "#define %n%*s%n %d", &begin, &end, &value) == 1) {
            line[end] = '\0';
            const char* name = line + begin;
            if (const char* underscore = strrchr(name, '_')) name = underscore + 1;
            if (strcmp(name, "width") == 0) size->width = uint32_t(value);
            if (strcmp(name, "height") == 0) size->height = uint32_t(value);
        }
        begins_line = length && line[length - 1] == '\n';
    }
    return true;
}

bool images::read_size(qel_stream* stream, int type, size* size, vorn_array* segments)
{
    switch (type) {
    case IMAGE_FILETYPE_GIF: return read_gif(stream, size);
    case IMAGE_FILETYPE_JPEG: return read_jpeg(stream, size, segments);
    case IMAGE_FILETYPE_PNG: return read_png(stream, size);
    case IMAGE_FILETYPE_SWF: return read_swf(stream, size);
    case IMAGE_FILETYPE_SWC: return read_compressed_swf(stream, size);
    case IMAGE_FILETYPE_PSD: return read_psd(stream, size);
    case IMAGE_FILETYPE_BMP: return read_bmp(stream, size);
    case IMAGE_FILETYPE_TIFF_II: return read_tiff<false>(stream, size);
    case IMAGE_FILETYPE_TIFF_MM: return read_tiff<true>(stream, size);
    case IMAGE_FILETYPE_JPC: return read_jpc(stream, size);
    case IMAGE_FILETYPE_JP2: return read_jp2(stream, size);
    case IMAGE_FILETYPE_IFF: return read_iff(stream, size);
    case IMAGE_FILETYPE_WBMP: return read_wbmp(stream, size);
    case IMAGE_FILETYPE_XBM: return read_xbm(stream, size);
    case IMAGE_FILETYPE_ICO: return read_ico(stream, size);
    case IMAGE_FILETYPE_WEBP: return read_webp(stream, size);
    default: return false;
    }
}
