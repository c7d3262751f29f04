/* Compressed responses: what a request prints, compressed when the client accepts it.

   The directive zlib.output_compression starts an output handler with each request; "ob_gzhandler" names the same handler for
   ob_start(). The function ob_gzhandler() does the work for output callbacks of scripts. The encoding is agreed upon once a request. */
#include <strings.h>

#include "Vorn/api/classes.h"
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/auto_globals.h"
#include "ext/zlib/codec.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/output.h"
#include "main/sapi.h"

using namespace zlib;

namespace {

constexpr std::string_view handler_name = "zlib output compression", script_name = "ob_gzhandler";
constexpr char manual_page[] = "ref.outcontrol";
constexpr int64_t usual_chunk_size = 16384;

/// Whether the client names the coding, and not to refuse it with "q=0".
bool accepts(std::string_view codings, std::string_view coding)
{
    const size_t start = codings.find(coding);
    if (start == codings.npos) return false;
    const std::string_view rest = codings.substr(start), parameters = rest.substr(0, rest.find(','));
    const size_t quality = parameters.find("q=");
    return quality == parameters.npos || parameters.find_first_of("123456789", quality) != parameters.npos;
}

int negotiate_encoding()
{
    int& coding = zlib_globals.compression_coding;
    if (coding) return coding;
    const qval& server = core_globals.http_globals[QEL_TRACK_SERVER];
    if (server.type != QVAL_TYPE_ARRAY) vorn_is_auto_global_str(VORN_LITERAL("_SERVER")); // makes it
    qval* value = server.type == QVAL_TYPE_ARRAY ? vorn_hash_str_find(server.arr, VORN_LITERAL("HTTP_ACCEPT_ENCODING")) : nullptr;
    if (!value) return 0;
    const string_ref text(qval_get_string(qval_deref(value)));
    const std::string_view accepted(text->val, text->len);
    if (accepts(accepted, "gzip"))
        coding = gzip_format;
    else if (accepts(accepted, "deflate"))
        coding = zlib_format;
    return coding;
}

void add_header(std::string_view line, bool replace) { sapi_add_header_ex(const_cast<char*>(line.data()), line.size(), true, replace); }
void add_vary_header() { add_header("Vary: Accept-Encoding", false); }
void add_headers()
{
    add_header(zlib_globals.compression_coding == gzip_format ? "Content-Encoding: gzip" : "Content-Encoding: deflate", true);
    add_vary_header();
}

/// `operation` is what an output handler is asked to do. Everything is flushed each time, so nothing of what is thrown away later has
/// gone into the stream. False ends the stream.
bool compress(z_stream* stream, int operation, std::string_view input, smart_str* output)
{
    if (operation & QEL_OUTPUT_HANDLER_START) {
        deflateEnd(stream);
        if (start_deflate(stream, zlib_globals.output_compression_level, zlib_globals.compression_coding) != Z_OK) return false;
    }
    const bool ends = operation & QEL_OUTPUT_HANDLER_FINAL;
    bool succeeded = true;
    if (!(operation & QEL_OUTPUT_HANDLER_CLEAN)) {
        const int flush = ends ? Z_FINISH : operation & QEL_OUTPUT_HANDLER_FLUSH ? Z_FULL_FLUSH : Z_SYNC_FLUSH;
        const int status = run(stream, deflate, input, flush, output);
        succeeded = ends ? status == Z_STREAM_END : can_go_on(status);
    }
    if (ends || !succeeded) deflateEnd(stream);
    return succeeded;
}

z_stream* new_compression()
{
    auto* stream = static_cast<z_stream*>(_emalloc(sizeof(z_stream)));
    *stream = new_stream();
    return stream;
}
void free_compression(void* stream)
{
    deflateEnd(static_cast<z_stream*>(stream));
    _efree(stream);
}

// --- The output handler

bool has_header(std::string_view name)
{
    for (const vorn_llist_element* element = sapi_globals.headers.headers.head; element; element = element->next) {
        const auto* header = reinterpret_cast<const sapi_header*>(element->data);
        if (header->header_len > name.size() && header->header[name.size()] == ':' && strncasecmp(header->header, name.data(), name.size()) == 0)
            return true;
    }
    return false;
}

/// Whether the running handler has the whole body, and the script has neither encoded it nor declared its length.
bool may_change_body()
{
    if (has_header("Content-Length") || has_header("Content-Encoding")) return false;
    for (int level = 0; level < qel_output_get_level(); level++) {
        const qel_output_handler* handler = static_cast<qel_output_handler**>(output_globals.handlers.elements)[level];
        if (handler == output_globals.running) break;
        if (handler->buffer.used) return false;
    }
    return true;
}

/// What a script declares before the last compressed byte is there cannot be right.
void drop_declared_length()
{
    if (sapi_globals.headers_sent || !has_header("Content-Length")) return;
    constexpr std::string_view name = "Content-Length";
    sapi_header_line line = { name.data(), name.size(), 0 };
    sapi_header_op(SAPI_HEADER_DELETE, &line);
}

/// Before the first compressed bytes leave: false when the client cannot be told about them any more, or would get plain ones as well.
bool announce(int operation)
{
    int flags;
    if (qel_output_handler_hook(QEL_OUTPUT_HOOK_GET_FLAGS, &flags) != 0) return true;
    if (flags & QEL_OUTPUT_HANDLER_STARTED) {
        drop_declared_length();
        return true;
    }
    if (sapi_globals.headers_sent || !zlib_globals.output_compression || !may_change_body()) return false;
    // Scripts end all buffers in order to print without any. Whoever has started "ob_gzhandler" ends it behind the last text.
    const qel_output_handler* handler = output_globals.running;
    const bool is_from_directive = vorn_string_equals_bytes(handler->name, handler_name.data(), handler_name.size())
        || (handler->level == 0 && core_globals.output_handler && core_globals.output_handler == script_name);
    if (is_from_directive && operation & QEL_OUTPUT_HANDLER_FINAL && vorn_is_executing()) return false;
    add_headers();
    qel_output_handler_hook(QEL_OUTPUT_HOOK_IMMUTABLE, nullptr);
    return true;
}

int handle_output(void** opaque, qel_output_context* context)
{
    constexpr int starts = QEL_OUTPUT_HANDLER_START, cleans = QEL_OUTPUT_HANDLER_CLEAN, ends = QEL_OUTPUT_HANDLER_FINAL;
    const int operation = context->op;
    if (!negotiate_encoding()) {
        if (operation & starts && operation != (starts | cleans | ends)) add_vary_header();
        return -1;
    }
    auto* stream = static_cast<z_stream*>(*opaque);
    smart_str output = {};
    bool succeeded = compress(stream, operation, { context->in.data, context->in.used }, &output);
    const bool goes_on = !(operation & cleans) || (operation & starts && !(operation & ends));
    if (succeeded && goes_on && !announce(operation)) {
        deflateEnd(stream);
        succeeded = false;
    }
    if (const size_t length = smart_str_length(&output); length && succeeded) context->out = { _estrndup(output.s->val, length), length, length, 1 };
    smart_str_free(&output);
    return succeeded ? 0 : -1;
}

qel_output_handler* create_handler(const char* name, size_t length, size_t chunk_size, int flags)
{
    if (!zlib_globals.output_compression) zlib_globals.output_compression = chunk_size ? int64_t(chunk_size) : usual_chunk_size;
    zlib_globals.handler_registered = true;
    qel_output_handler* handler = qel_output_handler_create_internal(name, length, handle_output, chunk_size, flags);
    qel_output_handler_set_context(handler, new_compression(), free_compression);
    return handler;
}

/// These change the output too, or expect it readable.
int find_conflict(const char* name, size_t length)
{
    if (!qel_output_get_level()) return 0;
    for (std::string_view other : { handler_name, script_name, std::string_view("mb_output_handler"), std::string_view("URL-Rewriter") })
        if (qel_output_handler_conflict(name, length, other.data(), other.size())) return -1;
    return 0;
}

// --- The function for scripts' own callbacks

vorn_string* ob_gzhandler(std::string_view data, int64_t flags)
{
    if (!negotiate_encoding()) return nullptr;
    if (flags & QEL_OUTPUT_HANDLER_START) {
        if (output_globals.running && !may_change_body()) return nullptr;
        add_headers();
    }
    if (!zlib_globals.ob_gzhandler_context) zlib_globals.ob_gzhandler_context = new_compression();
    smart_str output = {};
    if (compress(zlib_globals.ob_gzhandler_context, int(flags), data, &output)) return smart_str_extract(&output);
    smart_str_free(&output);
    end_output_compression();
    return nullptr;
}

// --- Directives

bool is_too_late(int stage, const char* directive)
{
    if (stage != VORN_INI_STAGE_RUNTIME || !(qel_output_get_status() & QEL_OUTPUT_SENT)) return false;
    qel_error_docref(manual_page, E_WARNING, "Cannot change %s - headers already sent", directive);
    return true;
}

int change_compression(vorn_ini_entry*, vorn_string* text, void*, void*, void*, int stage)
{
    if (!text) return -1;
    const int64_t value = vorn_string_equals_literal_ci(text, "off") ? 0
        : vorn_string_equals_literal_ci(text, "on")                  ? 1
                                                                     : vorn_atoi(text->val, text->len);
    if (value < 0) return -1;
    const char* other_handler = vorn_ini_string(VORN_LITERAL("output_handler"), 0);
    if (value && other_handler && *other_handler) {
        qel_error_docref(manual_page, E_CORE_ERROR, "Cannot use both zlib.output_compression and output_handler together!!");
        return -1;
    }
    if (is_too_late(stage, "zlib.output_compression")) return -1;
    zlib_globals.output_compression = zlib_globals.output_compression_default = value;
    if (stage == VORN_INI_STAGE_RUNTIME && value && !qel_output_handler_started(handler_name.data(), handler_name.size())) start_output_compression();
    return 0;
}

int change_handler(vorn_ini_entry* entry, vorn_string* text, void* member, void* record, void* unused, int stage)
{
    return is_too_late(stage, "zlib.output_handler") ? -1 : OnUpdateString(entry, text, member, record, unused, stage);
}

} // namespace

void zlib::start_output_compression()
{
    int64_t& chunk_size = zlib_globals.output_compression;
    if (!chunk_size) return;
    if (chunk_size == 1) chunk_size = usual_chunk_size;
    if (!negotiate_encoding()) return;
    constexpr int flags = QEL_OUTPUT_HANDLER_STDFLAGS;
    qel_output_handler* handler = create_handler(handler_name.data(), handler_name.size(), size_t(chunk_size), flags);
    if (qel_output_handler_start(handler) != 0) return qel_output_handler_free(&handler);
    if (!zlib_globals.output_handler || !*zlib_globals.output_handler) return;
    qval name;
    qval_set_new_string(&name, vorn_string_from_text(zlib_globals.output_handler));
    qel_output_start_user(&name, size_t(chunk_size), flags);
    qval_release(&name);
}

void zlib::end_output_compression()
{
    if (zlib_globals.ob_gzhandler_context) free_compression(zlib_globals.ob_gzhandler_context);
    zlib_globals.ob_gzhandler_context = nullptr;
}

void zlib::register_output_handler()
{
    qel_output_handler_alias_register(script_name.data(), script_name.size(), create_handler);
    for (std::string_view name : { script_name, handler_name }) qel_output_handler_conflict_register(name.data(), name.size(), find_conflict);
}

const vorn_ini_entry_def zlib::directives[] = {
    VORN_INI_ROW("zlib.output_compression", "0", VORN_INI_ALL, change_compression, vorn_ini_boolean_displayer_cb),
    VORN_INI_FIELD("zlib.output_compression_level", "-1", VORN_INI_ALL, OnUpdateLong, output_compression_level, zlib_globals),
    VORN_INI_FIELD("zlib.output_handler", "", VORN_INI_ALL, change_handler, output_handler, zlib_globals),
    {},
};

extern constexpr vorn_function_entry zlib_response_functions[] = {
    fn<"ob_gzhandler(string $data, int $flags): string|false", ob_gzhandler>,
    {},
};
