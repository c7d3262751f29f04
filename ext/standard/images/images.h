/* Kinds of images, known by their first bytes, and the sizes that their headers tell. */
#pragma once

#include "main/streams/stream.h"

typedef enum qel_image_type {
    IMAGE_FILETYPE_UNKNOWN = 0,
    IMAGE_FILETYPE_GIF = 1,
    IMAGE_FILETYPE_JPEG = 2,
    IMAGE_FILETYPE_PNG = 3,
    IMAGE_FILETYPE_SWF = 4,
    IMAGE_FILETYPE_PSD = 5,
    IMAGE_FILETYPE_BMP = 6,
    IMAGE_FILETYPE_TIFF_II = 7, // lowest byte first
    IMAGE_FILETYPE_TIFF_MM = 8,
    IMAGE_FILETYPE_JPC = 9,
    IMAGE_FILETYPE_JP2 = 10,
    IMAGE_FILETYPE_JPX = 11, // this and the next are never found
    IMAGE_FILETYPE_JB2 = 12,
    IMAGE_FILETYPE_SWC = 13,
    IMAGE_FILETYPE_IFF = 14,
    IMAGE_FILETYPE_WBMP = 15,
    IMAGE_FILETYPE_XBM = 16,
    IMAGE_FILETYPE_ICO = 17,
    IMAGE_FILETYPE_WEBP = 18,
    IMAGE_FILETYPE_COUNT = 19,
} qel_image_type;

VORN_API const char qel_sig_gif[3];
VORN_API const char qel_sig_jpg[3];
VORN_API const char qel_sig_png[8];
VORN_API const char qel_sig_swf[3];
VORN_API const char qel_sig_swc[3];
VORN_API const char qel_sig_psd[4];
VORN_API const char qel_sig_bmp[2];
VORN_API const char qel_sig_jpc[3];
VORN_API const char qel_sig_tif_ii[4];
VORN_API const char qel_sig_tif_mm[4];
VORN_API const char qel_sig_jp2[12];
VORN_API const char qel_sig_iff[4];
VORN_API const char qel_sig_ico[4];
VORN_API const char qel_sig_riff[4];
VORN_API const char qel_sig_webp[4];

/// Reads at most 12 bytes, but some formats are only told apart by a look at the whole stream from its start. `name` is for messages;
/// `first_bytes` gets the 12 bytes, or is null.
VORN_API int qel_getimagetype(qel_stream* stream, const char* name, char* first_bytes);
VORN_API const char* qel_image_type_to_mime_type(int type);
int image_types_minit(int type, int module_number);

namespace images {

/// 0 where the format does not tell.
struct size {
    uint32_t width, height, bits, channels;
};

/// Reads on until all of it is there: streams of scripts and the network give their bytes in pieces. How many there were, less only at the end.
size_t read_fully(qel_stream* stream, void* bytes, size_t length);

/// The stream stands where qel_getimagetype left it. `segments` gets the application segments of a JPEG file by name, or is null.
bool read_size(qel_stream* stream, int type, size* size, vorn_array* segments);

/// Two formats without a signature; these go back to the start of the stream.
bool read_wbmp(qel_stream* stream, size* size);
bool read_xbm(qel_stream* stream, size* size);

} // namespace images
