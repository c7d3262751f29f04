/* The "libxml" module: its record, and when the library works for whom.

   The library's callbacks belong to the process. They are this module's during a request and the library's own between requests, unless the
   front end is one that other parts of its process use XML with: then they are installed once. A program that opens the library at its first
   use calls qel_libxml_initialize at that moment; until then this module leaves it alone. */
#include <libxml/relaxng.h>

#include "Vorn/api/constants.h"
#include "ext/libxml/state.h"
#include "ext/standard/core/info.h"
#include "ext/standard/core/load_module.h"
#include "main/globals.h"
#include "main/sapi.h"

xml_module_state xml_state;
xmlExternalEntityLoader libxml_default_entity_loader;

namespace {

constexpr char library_name[] = "libxml2.so.2";
bool per_request_handlers = true, is_started, in_request;

void install_handlers()
{
    xmlSetGenericErrorFunc(nullptr, qel_libxml_error_handler);
    xmlParserInputBufferCreateFilenameDefault(qel_libxml_input_buffer_factory);
    xmlOutputBufferCreateFilenameDefault(qel_libxml_output_buffer_factory);
}

void remove_handlers()
{
    xmlSetGenericErrorFunc(nullptr, nullptr);
    xmlParserInputBufferCreateFilenameDefault(nullptr);
    xmlOutputBufferCreateFilenameDefault(nullptr);
}

constexpr constant_row constants[] = {
    { "LIBXML_VERSION", LIBXML_VERSION },
    { "LIBXML_DOTTED_VERSION", LIBXML_DOTTED_VERSION },
};

constexpr constant_row option_constants[] = {
    { "LIBXML_NOENT", XML_PARSE_NOENT },
    { "LIBXML_DTDLOAD", XML_PARSE_DTDLOAD },
    { "LIBXML_DTDATTR", XML_PARSE_DTDATTR },
    { "LIBXML_DTDVALID", XML_PARSE_DTDVALID },
    { "LIBXML_NOERROR", XML_PARSE_NOERROR },
    { "LIBXML_NOWARNING", XML_PARSE_NOWARNING },
    { "LIBXML_NOBLANKS", XML_PARSE_NOBLANKS },
    { "LIBXML_XINCLUDE", XML_PARSE_XINCLUDE },
    { "LIBXML_NSCLEAN", XML_PARSE_NSCLEAN },
    { "LIBXML_NOCDATA", XML_PARSE_NOCDATA },
    { "LIBXML_NONET", XML_PARSE_NONET },
    { "LIBXML_PEDANTIC", XML_PARSE_PEDANTIC },
    { "LIBXML_COMPACT", XML_PARSE_COMPACT },
    { "LIBXML_NOXMLDECL", 2 }, // of the library's options for saving, like NOEMPTYTAG
    { "LIBXML_PARSEHUGE", XML_PARSE_HUGE },
    { "LIBXML_BIGLINES", XML_PARSE_BIG_LINES },
    { "LIBXML_NOEMPTYTAG", 4 },
    { "LIBXML_SCHEMA_CREATE", 1 },
    { "LIBXML_HTML_NOIMPLIED", 8192 },
    { "LIBXML_HTML_NODEFDTD", 4 },
    { "LIBXML_ERR_NONE", XML_ERR_NONE },
    { "LIBXML_ERR_WARNING", XML_ERR_WARNING },
    { "LIBXML_ERR_ERROR", XML_ERR_ERROR },
    { "LIBXML_ERR_FATAL", XML_ERR_FATAL },
};

/// A module that uses the library brings it along.
void notice_library()
{
    if (!is_started && qel_library_is_loaded(library_name)) qel_libxml_initialize();
}

int start(int, int module_number)
{
    if (sapi_module.name && strcmp(sapi_module.name, "cgi-fcgi") == 0) per_request_handlers = false;
    notice_library();
    qel_libraries_added = notice_library;
    register_constants(constants, module_number);
    // Asking a library that is not there yet would load it.
    const constant_row loaded[] = { { "LIBXML_LOADED_VERSION", is_started ? xmlParserVersion : LIBXML_VERSION_STRING } };
    register_constants(loaded, module_number);
    register_constants(option_constants, module_number);
    libxml_register_error_class();
    return 0;
}

int stop(int, int)
{
    qel_libraries_added = nullptr;
    if (!per_request_handlers && is_started) remove_handlers();
    qel_libxml_shutdown();
    return 0;
}

int start_request(int, int)
{
    in_request = true;
    if (per_request_handlers && is_started) install_handlers();
    xml_state.loader_disabled = false;
    return 0;
}

int stop_request(int, int)
{
    qval_clear(&xml_state.entity_loader);
    return 0;
}

/// The stream context has gone with the request's resources.
int leave_request()
{
    in_request = false;
    if (is_started) {
        if (per_request_handlers) remove_handlers();
        xmlSetStructuredErrorFunc(nullptr, nullptr);
        xmlResetLastError();
    }
    qval_set_undef(&xml_state.streams_context);
    smart_str_free(&xml_state.message_buffer);
    libxml_forget_collected_errors();
    return 0;
}

void print_info(vorn_module_entry*)
{
    qel_info_print_table_start();
    qel_info_print_table_row(2, "libXML support", "active");
    qel_info_print_table_row(2, "libXML Compiled Version", LIBXML_DOTTED_VERSION);
    qel_info_print_table_row(2, "libXML Loaded Version", xmlParserVersion);
    qel_info_print_table_row(2, "libXML streams", "enabled");
    qel_info_print_table_end();
}

} // namespace

void qel_libxml_initialize()
{
    if (is_started) return;
    is_started = true;
    xmlInitParser();
    libxml_default_entity_loader = xmlGetExternalEntityLoader();
    xmlSetExternalEntityLoader(qel_libxml_entity_loader);
    libxml_start_exports();
    if (in_request || !per_request_handlers) install_handlers();
}

void qel_libxml_shutdown()
{
    if (!is_started) return;
    xmlRelaxNGCleanupTypes();
    libxml_stop_exports();
    xmlSetExternalEntityLoader(libxml_default_entity_loader);
    is_started = false;
}

vorn_module_entry libxml_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "libxml",
    .functions = join_function_tables({ libxml_stream_functions, libxml_error_functions }),
    .module_startup_func = start,
    .module_shutdown_func = stop,
    .request_startup_func = start_request,
    .request_shutdown_func = stop_request,
    .info_func = print_info,
    .version = QEL_VERSION,
    .post_deactivate_func = leave_request,
    .build_id = VORN_MODULE_BUILD_ID,
};
