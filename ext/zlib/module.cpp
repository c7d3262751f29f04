/* The "zlib" module: its record, constants, and what it does at the beginning and end of a request. */
#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "ext/standard/core/info.h"
#include "ext/zlib/codec.h"
#include "main/errors.h"
#include "main/globals.h"

zlib_globals_record zlib_globals;

extern const vorn_function_entry zlib_text_functions[], zlib_file_functions[], zlib_context_functions[], zlib_response_functions[];

namespace {

#define LIBRARY_VALUE(name) { "ZLIB_" #name, Z_##name },
constexpr constant_row constants[] = {
    // clang-format off
    { "FORCE_GZIP", zlib::gzip_format },
    { "FORCE_DEFLATE", zlib::zlib_format },
    { "ZLIB_ENCODING_RAW", zlib::raw_deflate },
    { "ZLIB_ENCODING_GZIP", zlib::gzip_format },
    { "ZLIB_ENCODING_DEFLATE", zlib::zlib_format },
    LIBRARY_VALUE(NO_FLUSH) LIBRARY_VALUE(PARTIAL_FLUSH) LIBRARY_VALUE(SYNC_FLUSH) LIBRARY_VALUE(FULL_FLUSH) LIBRARY_VALUE(BLOCK)
    LIBRARY_VALUE(FINISH)
    LIBRARY_VALUE(FILTERED) LIBRARY_VALUE(HUFFMAN_ONLY) LIBRARY_VALUE(RLE) LIBRARY_VALUE(FIXED) LIBRARY_VALUE(DEFAULT_STRATEGY)
    { "ZLIB_VERSION", ZLIB_VERSION },
    { "ZLIB_VERNUM", ZLIB_VERNUM },
    LIBRARY_VALUE(OK) LIBRARY_VALUE(STREAM_END) LIBRARY_VALUE(NEED_DICT) LIBRARY_VALUE(ERRNO) LIBRARY_VALUE(STREAM_ERROR)
    LIBRARY_VALUE(DATA_ERROR) LIBRARY_VALUE(MEM_ERROR) LIBRARY_VALUE(BUF_ERROR) LIBRARY_VALUE(VERSION_ERROR)
    // clang-format on
};

int start_module(int, int module_number)
{
    zlib::register_wrapper();
    zlib::register_filters();
    zlib::register_output_handler();
    zlib::register_context_classes();
    register_constants(constants, module_number);
    return vorn_register_ini_entries(zlib::directives, module_number);
}

int stop_module(int, int module_number)
{
    zlib::unregister_wrapper();
    zlib::unregister_filters();
    vorn_unregister_ini_entries(module_number);
    return 0;
}

/// The core's "output_handler" may have started compressing already.
int start_request(int, int)
{
    zlib_globals.compression_coding = 0;
    if (zlib_globals.handler_registered) return 0;
    zlib_globals.output_compression = zlib_globals.output_compression_default;
    zlib::start_output_compression();
    return 0;
}

int end_request(int, int)
{
    zlib::end_output_compression();
    zlib_globals.handler_registered = false;
    return 0;
}

const char* coding_type()
{
    switch (zlib_globals.compression_coding) {
    case zlib::gzip_format: return "gzip";
    case zlib::zlib_format: return "deflate";
    default: return nullptr;
    }
}

void print_info(vorn_module_entry* module)
{
    qel_info_print_table_start();
    qel_info_print_table_header(2, "ZLib Support", "enabled");
    qel_info_print_table_row(2, "Stream Wrapper", "compress.zlib://");
    qel_info_print_table_row(2, "Stream Filter", "zlib.inflate, zlib.deflate");
    qel_info_print_table_row(2, "Compiled Version", ZLIB_VERSION);
    qel_info_print_table_row(2, "Linked Version", zlibVersion());
    qel_info_print_table_end();
    display_ini_entries(module);
}

constexpr vorn_function_entry module_functions[] = { fn<"zlib_get_coding_type(): string|false", coding_type>, {} };

} // namespace

vorn_module_entry zlib_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "zlib",
    .functions
    = join_function_tables({ module_functions, zlib_text_functions, zlib_file_functions, zlib_context_functions, zlib_response_functions }),
    .module_startup_func = start_module,
    .module_shutdown_func = stop_module,
    .request_startup_func = start_request,
    .request_shutdown_func = end_request,
    .info_func = print_info,
    .version = QEL_VERSION,
    .build_id = VORN_MODULE_BUILD_ID,
};
