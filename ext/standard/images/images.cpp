/* getimagesize() and its kin: what kind of image a file is, how large, and what such files are called elsewhere. */
#include "ext/standard/images/images.h"

#include <stdio.h>
#include <string.h>

#include <iterator>

#include "Vorn/api/builders.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/base/owned.h"
#include "ext/standard/files/files.h"

extern "C" {
const char qel_sig_gif[3] = { 'G', 'I', 'F' };
const char qel_sig_jpg[3] = { '\xFF', '\xD8', '\xFF' };
const char qel_sig_png[8] = { '\x89', 'P', 'N', 'G', '\r', '\n', '\x1A', '\n' };
const char qel_sig_swf[3] = { 'F', 'W', 'S' };
const char qel_sig_swc[3] = { 'C', 'W', 'S' };
const char qel_sig_psd[4] = { '8', 'B', 'P', 'S' };
const char qel_sig_bmp[2] = { 'B', 'M' };
const char qel_sig_jpc[3] = { '\xFF', '\x4F', '\xFF' };
const char qel_sig_tif_ii[4] = { 'I', 'I', '\x2A', '\0' };
const char qel_sig_tif_mm[4] = { 'M', 'M', '\0', '\x2A' };
const char qel_sig_jp2[12] = { 0, 0, 0, 12, 'j', 'P', ' ', ' ', '\r', '\n', '\x87', '\n' };
const char qel_sig_iff[4] = { 'F', 'O', 'R', 'M' };
const char qel_sig_ico[4] = { 0, 0, 1, 0 };
const char qel_sig_riff[4] = { 'R', 'I', 'F', 'F' };
const char qel_sig_webp[4] = { 'W', 'E', 'B', 'P' };
}

namespace {

struct type_row {
    const char* mime_type;
    const char* extension;
};

constexpr const char* unknown_mime_type = "application/octet-stream";

constexpr type_row types[IMAGE_FILETYPE_COUNT] = {
    { unknown_mime_type, nullptr },
    { "image/gif", ".gif" },
    { "image/jpeg", ".jpeg" },
    { "image/png", ".png" },
    { "application/x-shockwave-flash", ".swf" },
    { "image/psd", ".psd" },
    { "image/bmp", ".bmp" },
    { "image/tiff", ".tiff" },
    { "image/tiff", ".tiff" },
    { unknown_mime_type, ".jpc" },
    { "image/jp2", ".jp2" },
    { unknown_mime_type, ".jpx" },
    { unknown_mime_type, ".jb2" },
    { "application/x-shockwave-flash", ".swf" },
    { "image/iff", ".iff" },
    { "image/vnd.wap.wbmp", ".bmp" },
    { "image/xbm", ".xbm" },
    { "image/vnd.microsoft.icon", ".ico" },
    { "image/webp", ".webp" },
};

constexpr constant_row constants[] = {
    { "IMAGETYPE_GIF", IMAGE_FILETYPE_GIF },
    { "IMAGETYPE_JPEG", IMAGE_FILETYPE_JPEG },
    { "IMAGETYPE_PNG", IMAGE_FILETYPE_PNG },
    { "IMAGETYPE_SWF", IMAGE_FILETYPE_SWF },
    { "IMAGETYPE_PSD", IMAGE_FILETYPE_PSD },
    { "IMAGETYPE_BMP", IMAGE_FILETYPE_BMP },
    { "IMAGETYPE_TIFF_II", IMAGE_FILETYPE_TIFF_II },
    { "IMAGETYPE_TIFF_MM", IMAGE_FILETYPE_TIFF_MM },
    { "IMAGETYPE_JPC", IMAGE_FILETYPE_JPC },
    { "IMAGETYPE_JP2", IMAGE_FILETYPE_JP2 },
    { "IMAGETYPE_JPX", IMAGE_FILETYPE_JPX },
    { "IMAGETYPE_JB2", IMAGE_FILETYPE_JB2 },
    { "IMAGETYPE_SWC", IMAGE_FILETYPE_SWC },
    { "IMAGETYPE_IFF", IMAGE_FILETYPE_IFF },
    { "IMAGETYPE_WBMP", IMAGE_FILETYPE_WBMP },
    { "IMAGETYPE_JPEG2000", IMAGE_FILETYPE_JPC },
    { "IMAGETYPE_XBM", IMAGE_FILETYPE_XBM },
    { "IMAGETYPE_ICO", IMAGE_FILETYPE_ICO },
    { "IMAGETYPE_WEBP", IMAGE_FILETYPE_WEBP },
    { "IMAGETYPE_UNKNOWN", IMAGE_FILETYPE_UNKNOWN },
    { "IMAGETYPE_COUNT", IMAGE_FILETYPE_COUNT },
};

template <size_t Length> bool begins_with(const char* bytes, const char (&signature)[Length]) { return memcmp(bytes, signature, Length) == 0; }

/// The first bytes of a stream, read as far as telling the types apart takes.
class beginning {
public:
    beginning(qel_stream* stream, const char* name, char* bytes)
        : stream(stream)
        , name(name)
        , bytes(bytes)
    {
    }

    bool read(size_t end)
    {
        length += images::read_fully(stream, bytes + length, end - length);
        return length == end;
    }
    bool must_read(size_t end) { return read(end) || fail(); }
    bool fail() const
    {
        qel_error_docref(nullptr, E_NOTICE, "Error reading from %s!", name);
        return false;
    }

private:
    qel_stream* stream;
    const char* name;
    char* bytes;
    size_t length = 0;
};

vorn_array* size_of(qel_stream* stream, const char* name, reference segments)
{
    array_ref found(segments ? vorn_new_array(0) : nullptr);
    images::size size = {};
    const int type = qel_getimagetype(stream, name, nullptr);
    const bool is_image = images::read_size(stream, type, &size, found);
    files::close(stream);
    if (found && found->element_count) segments.set(found.give_away());
    if (!is_image) return nullptr;

    qval result;
    qval_set_array(&result, vorn_new_array(7));
    add_index_long(&result, 0, size.width);
    add_index_long(&result, 1, size.height);
    add_index_long(&result, 2, type);
    char attributes[64];
    snprintf(attributes, sizeof attributes, "width=\"%d\" height=\"%d\"", int(size.width), int(size.height));
    add_index_string(&result, 3, attributes);
    if (size.bits) add_assoc_long(&result, "bits", size.bits);
    if (size.channels) add_assoc_long(&result, "channels", size.channels);
    add_assoc_string(&result, "mime", qel_image_type_to_mime_type(type));
    return result.arr;
}

vorn_array* getimagesize(path filename, reference image_info)
{
    if (image_info && !image_info.set(vorn_new_array(0))) return nullptr;
    qel_stream* stream
        = _qel_stream_open_wrapper_ex(filename, "rb", QEL_OPEN_REPORT_ERRORS | QEL_OPEN_MUST_SEEK, nullptr, file_globals.default_context);
    return stream ? size_of(stream, filename, image_info) : nullptr;
}

vorn_array* getimagesizefromstring(vorn_string* string, reference image_info)
{
    if (image_info && !image_info.set(vorn_new_array(0))) return nullptr;
    qel_stream* stream = _qel_stream_memory_open(TEMP_STREAM_READONLY, string->val, string->len);
    return stream ? size_of(stream, string->val, image_info) : nullptr;
}

const char* image_type_to_mime_type(int64_t image_type)
{
    return image_type >= 0 && image_type < IMAGE_FILETYPE_COUNT ? types[image_type].mime_type : unknown_mime_type;
}

vorn_string* image_type_to_extension(int64_t image_type, bool include_dot)
{
    const char* extension = image_type >= 0 && image_type < IMAGE_FILETYPE_COUNT ? types[image_type].extension : nullptr;
    return extension ? vorn_string_from_text(extension + !include_dot) : nullptr;
}

} // namespace

int qel_getimagetype(qel_stream* stream, const char* name, char* first_bytes)
{
    char own_bytes[12];
    char* bytes = first_bytes ? first_bytes : own_bytes;
    beginning start(stream, name, bytes);
    if (!start.must_read(3)) return IMAGE_FILETYPE_UNKNOWN;
    if (begins_with(bytes, qel_sig_gif)) return IMAGE_FILETYPE_GIF;
    if (begins_with(bytes, qel_sig_jpg)) return IMAGE_FILETYPE_JPEG;
    if (memcmp(bytes, qel_sig_png, 3) == 0) {
        if (!start.must_read(8)) return IMAGE_FILETYPE_UNKNOWN;
        if (begins_with(bytes, qel_sig_png)) return IMAGE_FILETYPE_PNG;
        qel_error_docref(nullptr, E_WARNING, "PNG file corrupted by ASCII conversion");
        return IMAGE_FILETYPE_UNKNOWN;
    }
    if (begins_with(bytes, qel_sig_swf)) return IMAGE_FILETYPE_SWF;
    if (begins_with(bytes, qel_sig_swc)) return IMAGE_FILETYPE_SWC;
    if (memcmp(bytes, qel_sig_psd, 3) == 0) return IMAGE_FILETYPE_PSD;
    if (begins_with(bytes, qel_sig_bmp)) return IMAGE_FILETYPE_BMP;
    if (begins_with(bytes, qel_sig_jpc)) return IMAGE_FILETYPE_JPC;
    if (memcmp(bytes, qel_sig_riff, 3) == 0)
        return start.must_read(12) && begins_with(bytes + 8, qel_sig_webp) ? IMAGE_FILETYPE_WEBP : IMAGE_FILETYPE_UNKNOWN;

    if (!start.must_read(4)) return IMAGE_FILETYPE_UNKNOWN;
    if (begins_with(bytes, qel_sig_tif_ii)) return IMAGE_FILETYPE_TIFF_II;
    if (begins_with(bytes, qel_sig_tif_mm)) return IMAGE_FILETYPE_TIFF_MM;
    if (begins_with(bytes, qel_sig_iff)) return IMAGE_FILETYPE_IFF;
    if (begins_with(bytes, qel_sig_ico)) return IMAGE_FILETYPE_ICO;

    const bool has_twelve = start.read(12);
    if (has_twelve && begins_with(bytes, qel_sig_jp2)) return IMAGE_FILETYPE_JP2;
    images::size size = {};
    if (images::read_wbmp(stream, &size)) return IMAGE_FILETYPE_WBMP;
    if (!has_twelve)
        start.fail();
    else if (images::read_xbm(stream, &size))
        return IMAGE_FILETYPE_XBM;
    return IMAGE_FILETYPE_UNKNOWN;
}

const char* qel_image_type_to_mime_type(int type) { return image_type_to_mime_type(type); }

int image_types_minit(int, int module_number)
{
    register_constants(constants, module_number);
    return 0;
}

extern constexpr vorn_function_entry image_functions[] = {
    fn<"getimagesize(string $filename, &$image_info = null): array|false", getimagesize>,
    fn<"getimagesizefromstring(string $string, &$image_info = null): array|false", getimagesizefromstring>,
    fn<"image_type_to_mime_type(int $image_type): string", image_type_to_mime_type>,
    fn<"image_type_to_extension(int $image_type, bool $include_dot = true): string|false", image_type_to_extension>,
    {},
};
