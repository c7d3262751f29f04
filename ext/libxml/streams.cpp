/* The library reads and writes through the program's streams: the same schemes, contexts and permissions as for scripts. A script can say
   where external entities come from, or that there are none. */
#include <libxml/parserInternals.h>
#include <libxml/uri.h>
#include <strings.h>

#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/owned.h"
#include "ext/libxml/state.h"
#include "ext/standard/files/files.h"
#include "main/globals.h"

namespace {

// --- Streams under the library's buffers

int qel_libxml_stream_read(void* stream, char* buffer, int length)
{
    return int(_qel_stream_read(static_cast<qel_stream*>(stream), buffer, size_t(length)));
}
int qel_libxml_stream_write(void* stream, const char* buffer, int length)
{
    return int(_qel_stream_write(static_cast<qel_stream*>(stream), buffer, size_t(length)));
}
int qel_libxml_stream_close(void* stream) { return files::close(static_cast<qel_stream*>(stream)) ? 0 : -1; }

enum class name_kind { no_uri, without_scheme, file_uri, other_uri };

name_kind kind_of(const char* name)
{
    xmlURI* uri = xmlParseURI(name);
    if (!uri) return name_kind::no_uri;
    const name_kind kind = !uri->scheme                       ? name_kind::without_scheme
        : strncasecmp(uri->scheme, VORN_LITERAL("file")) == 0 ? name_kind::file_uri
                                                              : name_kind::other_uri;
    xmlFreeURI(uri);
    return kind;
}

/// Null when the name cannot be unescaped.
vorn_string* unescaped(const char* name)
{
    char* text = xmlURIUnescapeString(name, 0, nullptr);
    if (!text) return nullptr;
    at_scope_end done([=] { free_library_memory(text); });
    return vorn_string_from_text(text);
}

bool has_escaped_zero_byte(const char* name)
{
    if (!strstr(name, "%00")) return false;
    qel_error_docref(nullptr, E_WARNING, "URI must not contain percent-encoded NUL bytes");
    return true;
}

qel_stream_context* current_context()
{
    if (xml_state.streams_context.type == QVAL_TYPE_UNDEF) return files::default_context();
    return static_cast<qel_stream_context*>(vorn_fetch_resource_ex(&xml_state.streams_context, "Stream-Context", qel_le_stream_context()));
}

qel_stream* qel_libxml_open_stream(const char* name, const char* mode, bool read_only)
{
    if (has_escaped_zero_byte(name)) return nullptr;
    const name_kind kind = kind_of(name);
    vorn_string* plain = nullptr;
    if (kind == name_kind::without_scheme || kind == name_kind::file_uri) {
        plain = unescaped(name);
        if (!plain) return nullptr;
        name = plain->val;
    }
    const char* path = name;
    qel_stream* stream = nullptr;
    qel_stream_wrapper* wrapper = qel_stream_locate_url_wrapper(name, &path, 0);
    qel_stream_statbuf status;
    if (!(read_only && wrapper && wrapper->wops->url_stat
            && wrapper->wops->url_stat(wrapper, path, QEL_STREAM_URL_STAT_QUIET, &status, nullptr) == -1))
        stream = _qel_stream_open_wrapper_ex(path, mode, QEL_OPEN_REPORT_ERRORS, nullptr, current_context());
    if (stream) stream->flags |= QEL_STREAM_FLAG_NO_FCLOSE;
    if (plain) vorn_string_release(plain);
    return stream;
}

xmlParserInputBufferPtr input_buffer(qel_stream* stream, xmlCharEncoding encoding)
{
    xmlParserInputBufferPtr buffer = xmlAllocParserInputBuffer(encoding);
    if (!buffer) return nullptr;
    buffer->context = stream;
    buffer->readcallback = qel_libxml_stream_read;
    buffer->closecallback = qel_libxml_stream_close;
    return buffer;
}

/// What the response's "Content-Type: text/xml; charset=…" says. The headers of redirections stand before its own.
xmlCharEncoding encoding_of_response(const qval& headers)
{
    if (headers.type != QVAL_TYPE_ARRAY) return XML_CHAR_ENCODING_NONE;
    for (uint32_t i = headers.arr->used; i--;) {
        constexpr std::string_view status = "HTTP/", name = "Content-Type:", parameter = "charset=";
        const qval& header = *vorn_hash_value_at(headers.arr, i);
        if (header.type != QVAL_TYPE_STRING) continue;
        if (strncasecmp(header.str->val, status.data(), status.size()) == 0) break;
        if (strncasecmp(header.str->val, name.data(), name.size()) != 0) continue;
        const char* found = strcasestr(header.str->val + name.size(), parameter.data());
        if (!found) break;
        std::string_view value = found + parameter.size();
        if (value.starts_with('"')) value.remove_prefix(1);
        value = value.substr(0, value.find(';'));
        while (value.ends_with(' ') || value.ends_with('\t')) value.remove_suffix(1);
        if (value.ends_with('"')) value.remove_suffix(1);
        if (value.size() < 2) continue;
        const string_ref encoding_name(vorn_string_init(value.data(), value.size(), false));
        const xmlCharEncoding encoding = xmlParseCharEncoding(encoding_name->val);
        return encoding > XML_CHAR_ENCODING_NONE ? encoding : XML_CHAR_ENCODING_NONE;
    }
    return XML_CHAR_ENCODING_NONE;
}

// --- External entities

void set_text_or_null(qval* cell, const void* text)
{
    if (text)
        qval_set_text(cell, static_cast<const char*>(text));
    else
        qval_set_null(cell);
}

/// The library's input for a stream that the script opened. The library closes it; until then the script cannot.
xmlParserInputPtr input_of_stream(xmlParserCtxtPtr parser, qel_stream* stream)
{
    xmlParserInputBufferPtr buffer = input_buffer(stream, XML_CHAR_ENCODING_NONE);
    if (!buffer) {
        qel_libxml_ctx_error(parser, "Could not allocate parser input buffer\n");
        return nullptr;
    }
    stream->res->header.refcount++;
    stream->flags |= QEL_STREAM_FLAG_NO_FCLOSE;
    xmlParserInputPtr input = xmlNewIOInputStream(parser, buffer, XML_CHAR_ENCODING_NONE);
    if (!input) xmlFreeParserInputBuffer(buffer);
    return input;
}

/// Asks the script. A result is a stream, or the name of what to load.
xmlParserInputPtr ask_script(const char* url, const char* public_id, xmlParserCtxtPtr parser)
{
    qval arguments[3], result;
    set_text_or_null(&arguments[0], public_id);
    set_text_or_null(&arguments[1], url);
    vorn_array* about = qval_set_new_array(&arguments[2], 4);
    const std::pair<const char*, const void*> details[]
        = { { "directory", parser ? parser->directory : nullptr }, { "intSubName", parser ? parser->intSubName : nullptr },
              { "extSubURI", parser ? parser->extSubURI : nullptr }, { "extSubSystem", parser ? parser->extSubSystem : nullptr } };
    for (auto [name, text] : details) {
        qval value;
        set_text_or_null(&value, text);
        vorn_hash_str_update(about, name, strlen(name), &value);
    }

    qval loader; // stays while it runs, even if it names another one
    qval_copy(&loader, &xml_state.entity_loader);
    vorn_string* loader_name = vorn_get_callable_name(&loader);
    const bool answered = call_user_function(nullptr, &loader, &result, 3, arguments) == 0 && result.type != QVAL_TYPE_UNDEF;

    xmlParserInputPtr input = nullptr;
    vorn_string* name = nullptr;
    if (!answered)
        qel_libxml_ctx_error(parser, "Call to user entity loader callback '%s' has failed\n", loader_name->val);
    else if (result.type == QVAL_TYPE_RESOURCE) {
        if (auto* stream = static_cast<qel_stream*>(vorn_fetch_resource2_ex(&result, nullptr, qel_file_le_stream(), qel_file_le_pstream())))
            input = input_of_stream(parser, stream);
        else
            qel_libxml_ctx_error(parser, "The user entity loader callback '%s' has returned a resource, but it is not a stream\n", loader_name->val);
    } else if (result.type != QVAL_TYPE_NULL)
        name = qval_try_get_string_func(&result);
    if (name) {
        input = xmlNewInputFromFile(parser, name->val);
        vorn_string_release(name);
    } else if (!input)
        qel_libxml_ctx_error(parser, "Failed to load external entity \"%s\"\n", public_id ? public_id : "NULL");

    vorn_string_release(loader_name);
    if (answered) qval_release(&result);
    for (qval& argument : arguments) qval_release(&argument);
    qval_release(&loader);
    return input;
}

// --- Script functions

void set_streams_context(vorn_resource* context)
{
    qval before = xml_state.streams_context;
    context->header.refcount++;
    qval_set_resource(&xml_state.streams_context, context);
    qval_release(&before);
}

bool set_external_entity_loader(callable& resolver_function)
{
    qval loader;
    qval_set_undef(&loader);
    if (resolver_function) vorn_keep_callable(&loader, &resolver_function.info.function_name);
    qval_replace(&xml_state.entity_loader, &loader);
    return true;
}

} // namespace

xmlParserInputBufferPtr qel_libxml_input_buffer_factory(const char* name, xmlCharEncoding encoding)
{
    if (xml_state.loader_disabled || !name) return nullptr;
    qel_stream* stream = qel_libxml_open_stream(name, "rb", true);
    if (!stream) return nullptr;
    if (encoding == XML_CHAR_ENCODING_NONE) encoding = encoding_of_response(stream->wrapperdata);
    xmlParserInputBufferPtr buffer = input_buffer(stream, encoding);
    if (!buffer) files::close(stream);
    return buffer;
}

xmlOutputBufferPtr qel_libxml_output_buffer_factory(const char* name, xmlCharEncodingHandlerPtr encoder, int)
{
    if (!name || has_escaped_zero_byte(name)) return nullptr;
    qel_stream* stream = nullptr;
    const name_kind kind = kind_of(name);
    if (kind == name_kind::file_uri || kind == name_kind::other_uri)
        if (vorn_string* plain = unescaped(name)) {
            stream = qel_libxml_open_stream(plain->val, "wb", false);
            vorn_string_release(plain);
        }
    if (!stream) stream = qel_libxml_open_stream(name, "wb", false); // a file's name may only look escaped
    if (!stream) return nullptr;
    xmlOutputBufferPtr buffer = xmlAllocOutputBuffer(encoder);
    if (!buffer) {
        files::close(stream);
        return nullptr;
    }
    buffer->context = stream;
    buffer->writecallback = qel_libxml_stream_write;
    buffer->closecallback = qel_libxml_stream_close;
    return buffer;
}

xmlParserInputPtr qel_libxml_entity_loader(const char* url, const char* public_id, xmlParserCtxtPtr parser)
{
    const bool in_request = xmlGenericError == qel_libxml_error_handler && core_globals.modules_activated;
    const bool asks = in_request && xml_state.entity_loader.type != QVAL_TYPE_UNDEF;
    return asks ? ask_script(url, public_id, parser) : libxml_default_entity_loader(url, public_id, parser);
}

void qel_libxml_switch_context(qval* context, qval* old_context)
{
    if (old_context) *old_context = xml_state.streams_context;
    if (context) xml_state.streams_context = *context;
}

bool qel_libxml_disable_entity_loader(bool disable) { return std::exchange(xml_state.loader_disabled, disable); }

int qel_libxml_xmlCheckUTF8(const unsigned char* text)
{
    while (unsigned char lead = *text++) {
        int following = 0;
        if (lead >= 0x80) {
            following = (lead & 0xE0) == 0xC0 ? 1 : (lead & 0xF0) == 0xE0 ? 2 : (lead & 0xF8) == 0xF0 ? 3 : 0;
            if (!following) return 0;
        }
        for (; following; following--)
            if ((*text++ & 0xC0) != 0x80) return 0;
    }
    return 1;
}

constexpr vorn_function_entry libxml_stream_functions[] = {
    fn<"libxml_set_streams_context($context): void", set_streams_context>,
    fn<"deprecated libxml_disable_entity_loader(bool $disable = true): bool", qel_libxml_disable_entity_loader>,
    fn<"libxml_set_external_entity_loader(?callable $resolver_function): bool", set_external_entity_loader>,
    {},
};
