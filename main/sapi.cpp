/* The layer between the runtime and its front end: the request as reported, the response headers, and the reading of the request body.

   Headers collect until the first output or the end of the request; after that every change is refused with a warning. */
#include "main/sapi.h"

#include <ctype.h>
#include <pwd.h>
#include <stdio.h>
#include <strings.h>
#include <sys/time.h>
#include <time.h>

#include <string_view>

#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/globals.h"
#include "main/output.h"
#include "main/request_variables.h"
#include "main/services.h"
#include "main/streams/stream.h"

sapi_module_record sapi_module;
sapi_globals_record sapi_globals;

namespace {

constexpr size_t post_block_size = 0x4000;

constexpr sapi_post_entry built_in_post_entries[] = {
    { VORN_LITERAL("application/x-www-form-urlencoded"), sapi_read_standard_form_data, qel_std_post_handler },
    { VORN_LITERAL("multipart/form-data"), nullptr, rfc1867_post_handler },
    {},
};

template <typename T> void release(T*& text)
{
    if (text) _efree(const_cast<char*>(text));
    text = nullptr;
}

void warn(const char* message) { sapi_module.report_error(E_WARNING, "%s", message); }

bool starts_with(const char* text, size_t length, const char* start)
{
    return length >= strlen(start) && strncasecmp(text, start, strlen(start)) == 0;
}

// --- Request

void begin_request()
{
    sapi_request_record& request = sapi_globals.request;
    vorn_llist_init(
        &sapi_globals.headers.headers, sizeof(sapi_header), [](void* header) { sapi_free_header(static_cast<sapi_header*>(header)); }, false);
    sapi_globals.headers.send_default_content_type = true;
    sapi_globals.headers.mime_type = sapi_globals.headers.http_status_line = nullptr;
    sapi_globals.post_read = sapi_globals.post_lost = sapi_globals.headers_sent = false;
    qval_set_undef(&sapi_globals.callback_func);
    request.request_body = nullptr;
    request.current_user = nullptr;
    request.current_user_length = 0;
    request.no_headers = false;
    request.post_entry = nullptr;
    sapi_globals.global_request_time = 0;
    sapi_get_request_time(); // for whoever asks later
    sapi_globals.read_post_bytes = 0;
    sapi_globals.rfc1867_uploaded_files = nullptr;
    request.headers_only = request.request_method && strcmp(request.request_method, "HEAD") == 0;
}

/// Chooses the entry for the body's type and lets its reader, then the default one, read.
void read_post_data()
{
    sapi_request_record& request = sapi_globals.request;
    const size_t length = strlen(request.content_type), type_length = strcspn(request.content_type, ";, ");
    char* type = _estrndup(request.content_type, length);
    for (size_t i = 0; i < type_length; i++) type[i] = vorn_tolower_ascii(type[i]);
    request.post_entry = static_cast<sapi_post_entry*>(vorn_hash_str_find_ptr(&sapi_globals.known_post_content_types, type, type_length));
    if (!request.post_entry && !sapi_module.default_post_reader) {
        request.content_type_dup = nullptr;
        sapi_module.report_error(E_WARNING, "Unsupported content type:  '%.*s'", int(type_length), type);
        _efree(type);
        return;
    }
    request.content_type_dup = type;
    if (request.post_entry && request.post_entry->post_reader) request.post_entry->post_reader();
    if (sapi_module.default_post_reader) sapi_module.default_post_reader();
}

void activate_front_end()
{
    if (sapi_module.activate) sapi_module.activate();
    if (sapi_module.input_filter_init) sapi_module.input_filter_init();
}

// --- Headers

void set_response_code(int code)
{
    sapi_header_list& headers = sapi_globals.headers;
    if (headers.http_response_code == code) return;
    release(headers.http_status_line);
    headers.http_response_code = code;
}

bool has_name(const sapi_header& header, const char* name, size_t length)
{
    return header.header_len > length && header.header[length] == ':' && strncasecmp(header.header, name, length) == 0;
}

/// But not the one whose own text the name is.
void remove_headers(const char* name, size_t length)
{
    const sapi_header wanted = { const_cast<char*>(name), length };
    vorn_llist* list = &sapi_globals.headers.headers;
    for (size_t before = list->count + 1; list->count < before;) { // the list's own function takes out one at a time
        before = list->count;
        vorn_llist_del_element(list, const_cast<sapi_header*>(&wanted), [](void* element, void* searched) -> int {
            const auto *name = static_cast<sapi_header*>(searched), *header = static_cast<sapi_header*>(element);
            return header->header != name->header && has_name(*header, name->header, name->header_len);
        });
    }
}

void add_header(int operation, sapi_header header)
{
    if (sapi_module.header_handler && !(sapi_module.header_handler(&header, operation, &sapi_globals.headers) & SAPI_HEADER_KEEP)) {
        sapi_free_header(&header);
        return;
    }
    vorn_llist_add_element(&sapi_globals.headers.headers, &header); // when there is no memory for it the old one stays
    if (operation == SAPI_HEADER_REPLACE)
        if (const char* colon = static_cast<char*>(memchr(header.header, ':', header.header_len)))
            remove_headers(header.header, size_t(colon - header.header));
}

int refuse_after_output()
{
    if (const char* filename = qel_output_get_start_filename())
        sapi_module.report_error(E_WARNING, "Cannot modify header information - headers already sent by (output started at %s:%d)", filename,
            qel_output_get_start_lineno());
    else
        warn("Cannot modify header information - headers already sent");
    return -1;
}

int delete_header(sapi_header header)
{
    int result = 0;
    if (memchr(header.header, ':', header.header_len)) {
        warn("Header to delete may not contain colon.");
        result = -1;
    } else {
        if (sapi_module.header_handler) sapi_module.header_handler(&header, SAPI_HEADER_DELETE, &sapi_globals.headers);
        remove_headers(header.header, header.header_len);
    }
    sapi_free_header(&header);
    return result;
}

/// The number behind the first blank that something follows.
int code_of_status_line(const char* line)
{
    for (; *line; line++)
        if (*line == ' ' && line[1] != ' ') return atoi(line + 1);
    return 200;
}

/// The type in the header's value, which gets the default character set when it names none. For _efree.
char* complete_content_type(sapi_header& header, const char* value)
{
    while (*value == ' ') value++;
    char* type = _estrdup(value);
    if (sapi_apply_default_charset(&type, strlen(type))) {
        char* line;
        const size_t length = vorn_spprintf(&line, 0, "Content-Type: %s", type);
        _efree(header.header);
        header = { line, length };
    }
    return type;
}

void set_content_type(char* type)
{
    if (!sapi_globals.headers.mime_type)
        sapi_globals.headers.mime_type = type;
    else
        _efree(type);
    sapi_globals.headers.send_default_content_type = false;
}

/// A declared length is wrong once the body is compressed.
void turn_compression_off()
{
    const string_ref name(vorn_string_from_text("zlib.output_compression"));
    vorn_alter_ini_entry_chars(name, "0", 1, VORN_INI_USER, VORN_INI_STAGE_RUNTIME);
}

void redirect(int64_t wanted_code)
{
    const int code = sapi_globals.headers.http_response_code;
    if (code == 201 || (code >= 300 && code <= 399)) return;
    const char* method = sapi_globals.request.request_method;
    const bool see_other = sapi_globals.request.proto_num > 1000 && method && strcmp(method, "HEAD") != 0 && strcmp(method, "GET") != 0;
    set_response_code(wanted_code ? int(wanted_code) : see_other ? 303 : 302);
}

int store_header(int operation, sapi_header header, int64_t response_code)
{
    if (memchr(header.header, 0, header.header_len) || strpbrk(header.header, "\r\n")) {
        warn(strlen(header.header) < header.header_len ? "Header may not contain NUL bytes"
                                                       : "Header may not contain more than a single header, new line detected");
        sapi_free_header(&header);
        return -1;
    }
    if (starts_with(header.header, header.header_len, "HTTP/")) {
        set_response_code(code_of_status_line(header.header));
        release(sapi_globals.headers.http_status_line);
        sapi_globals.headers.http_status_line = header.header;
        return 0;
    }
    const char* colon = strchr(header.header, ':');
    const std::string_view name(header.header, colon ? size_t(colon - header.header) : 0);
    auto is = [=](const char* other) { return name.size() == strlen(other) && strncasecmp(name.data(), other, name.size()) == 0; };
    const bool redirects = is("Location"), asks_for_login = is("WWW-Authenticate");
    if (is("Content-Length")) turn_compression_off();
    char* type = is("Content-Type") ? complete_content_type(header, colon + 1) : nullptr;
    add_header(operation, header);
    // What follows from it takes no memory: a full one leaves no redirection without its target.
    if (type) set_content_type(type);
    if (redirects) redirect(response_code);
    if (asks_for_login) set_response_code(401);
    if (response_code) set_response_code(int(response_code));
    return 0;
}

/// Runs once. It may set headers, and print: then the headers are sent before it returns.
void call_header_callback()
{
    qval callback, result;
    qval_copy_value(&callback, &sapi_globals.callback_func);
    qval_set_undef(&sapi_globals.callback_func);
    if (call_user_function(nullptr, &callback, &result, 0, nullptr) == 0)
        qval_release(&result);
    else
        warn("Could not call the sapi_header_callback");
    qval_release(&callback);
}

void send_one_by_one()
{
    if (!sapi_module.send_header) return;
    char status[256];
    sapi_header line = { sapi_globals.headers.http_status_line, 0 };
    if (line.header)
        line.header_len = strlen(line.header);
    else {
        line.header = status;
        line.header_len = size_t(ap_qel_slprintf(status, sizeof status, "HTTP/1.0 %d X", sapi_globals.headers.http_response_code));
    }
    sapi_module.send_header(&line, sapi_globals.server_context);
    for (vorn_llist_element* element = sapi_globals.headers.headers.head; element; element = element->next)
        sapi_module.send_header(reinterpret_cast<sapi_header*>(element->data), sapi_globals.server_context);
    if (sapi_globals.headers.send_default_content_type) {
        sapi_header type;
        sapi_get_default_content_type_header(&type);
        sapi_module.send_header(&type, sapi_globals.server_context);
        sapi_free_header(&type);
    }
    sapi_module.send_header(nullptr, sapi_globals.server_context);
}

int send_headers()
{
    sapi_globals.headers_sent = true;
    int result = -1;
    switch (sapi_module.send_headers ? sapi_module.send_headers(&sapi_globals.headers) : SAPI_HEADER_DO_SEND) {
    case SAPI_HEADER_SENT_SUCCESSFULLY: result = 0; break;
    case SAPI_HEADER_DO_SEND:
        send_one_by_one();
        result = 0;
        break;
    case SAPI_HEADER_SEND_FAILED: sapi_globals.headers_sent = false; break;
    }
    release(sapi_globals.headers.http_status_line);
    return result;
}

bool a_script_runs() { return sapi_globals.sapi_started && executor_globals.current_execute_data; }

} // namespace

// --- Process and request

void sapi_startup(sapi_module_record* record)
{
    record->ini_entries = nullptr;
    sapi_module = *record;
    sapi_globals = {};
    _vorn_hash_init(
        &sapi_globals.known_post_content_types, 8, [](qval* entry) { free(entry->ptr); }, true);
    sapi_register_post_entries(built_in_post_entries);
}

void sapi_shutdown() { vorn_hash_destroy(&sapi_globals.known_post_content_types); }

void sapi_initialize_empty_request()
{
    sapi_globals.server_context = nullptr;
    sapi_request_record& request = sapi_globals.request;
    request.request_method = nullptr;
    request.content_type_dup = request.auth_user = request.auth_password = request.auth_digest = nullptr;
}

void sapi_activate()
{
    begin_request();
    sapi_request_record& request = sapi_globals.request;
    request.proto_num = 1000;
    request.content_type_dup = nullptr;
    if (sapi_globals.server_context) {
        const bool is_post = request.request_method && strcmp(request.request_method, "POST") == 0;
        if (core_globals.enable_post_data_reading && request.content_type && is_post) read_post_data();
        request.cookie_data = sapi_module.read_cookies ? sapi_module.read_cookies() : nullptr;
    }
    activate_front_end();
}

void sapi_activate_headers_only()
{
    if (sapi_globals.request.headers_read) return;
    sapi_globals.request.headers_read = true;
    begin_request();
    if (sapi_globals.server_context) sapi_globals.request.cookie_data = sapi_module.read_cookies ? sapi_module.read_cookies() : nullptr;
    activate_front_end();
}

void sapi_deactivate_module()
{
    sapi_request_record& request = sapi_globals.request;
    vorn_llist_clean(&sapi_globals.headers.headers); // an error at the very beginning of the next request is sent, too
    if (sapi_globals.server_context && !sapi_globals.post_read) {
        char block[post_block_size];
        while (sapi_read_post_block(block, sizeof block) == sizeof block) { }
    }
    release(request.auth_user);
    release(request.auth_password);
    release(request.auth_digest);
    release(request.content_type_dup);
    release(request.current_user);
    if (sapi_module.deactivate) sapi_module.deactivate();
}

void sapi_deactivate_destroy()
{
    if (sapi_globals.rfc1867_uploaded_files) destroy_uploaded_files_hash();
    release(sapi_globals.headers.mime_type);
    release(sapi_globals.headers.http_status_line);
    sapi_globals.sapi_started = false;
    sapi_globals.headers_sent = false;
    sapi_globals.request.headers_read = false;
    sapi_globals.global_request_time = 0;
}

void sapi_deactivate()
{
    sapi_deactivate_module();
    sapi_deactivate_destroy();
}

// --- Response headers

void sapi_free_header(sapi_header* header) { _efree(header->header); }

int sapi_header_op(int operation, void* argument)
{
    if (sapi_globals.headers_sent && !sapi_globals.request.no_headers) return refuse_after_output();
    if (operation == SAPI_HEADER_SET_STATUS) {
        set_response_code(int(reinterpret_cast<intptr_t>(argument)));
        return 0;
    }
    if (operation == SAPI_HEADER_DELETE_ALL) {
        if (sapi_module.header_handler) {
            sapi_header none = {};
            sapi_module.header_handler(&none, SAPI_HEADER_DELETE_ALL, &sapi_globals.headers);
        }
        vorn_llist_clean(&sapi_globals.headers.headers);
        return 0;
    }
    const auto* line = static_cast<sapi_header_line*>(argument);
    if (operation < 0 || operation > SAPI_HEADER_SET_STATUS || !line->line || !line->line_len) return -1;
    size_t length = line->line_len;
    while (length && isspace(static_cast<unsigned char>(line->line[length - 1]))) length--;
    if (!length) return -1; // an empty line ends the headers
    const sapi_header header = { _estrndup(line->line, length), length };
    if (operation == SAPI_HEADER_DELETE) return delete_header(header);
    return store_header(operation, header, line->response_code);
}

int sapi_add_header_ex(char* header, size_t length, bool duplicate, bool replace)
{
    sapi_header_line line = { header, length, 0 };
    const int result = sapi_header_op(replace ? SAPI_HEADER_REPLACE : SAPI_HEADER_ADD, &line);
    if (!duplicate) _efree(header);
    return result;
}

int sapi_send_headers()
{
    if (sapi_globals.headers_sent || sapi_globals.request.no_headers) return 0;
    if (sapi_globals.headers.send_default_content_type && sapi_module.send_headers) {
        char* type = sapi_get_default_content_type();
        if (*type) {
            char* line;
            const size_t length = vorn_spprintf(&line, 0, "Content-type: %s", type);
            sapi_add_header_ex(line, length, false, false);
        }
        _efree(type);
        sapi_globals.headers.send_default_content_type = false;
    }
    // An exit or a fatal error in the callback ends the script once the response is on its way.
    const bool goes_on = sapi_globals.callback_func.type == QVAL_TYPE_UNDEF || guarded(call_header_callback);
    const int result = sapi_globals.headers_sent ? 0 : send_headers();
    if (sapi_globals.request.headers_only) qel_output_set_status(QEL_OUTPUT_DISABLED);
    if (!goes_on) vorn_bailout();
    return result;
}

char* sapi_get_default_content_type()
{
    const char* mimetype = sapi_globals.default_mimetype ? sapi_globals.default_mimetype : "text/html";
    const char* charset = sapi_globals.default_charset ? sapi_globals.default_charset : "UTF-8";
    if (!*charset || !starts_with(mimetype, strlen(mimetype), "text/")) return _estrdup(mimetype);
    char* type;
    vorn_spprintf(&type, 0, "%s; charset=%s", mimetype, charset);
    return type;
}

void sapi_get_default_content_type_header(sapi_header* header)
{
    char* type = sapi_get_default_content_type();
    header->header_len = vorn_spprintf(&header->header, 0, "Content-Type: %s", type);
    _efree(type);
}

size_t sapi_apply_default_charset(char** mimetype, size_t length)
{
    const char* charset = sapi_globals.default_charset ? sapi_globals.default_charset : "UTF-8";
    if (!*charset || !starts_with(*mimetype, length, "text/") || strstr(*mimetype, "charset=")) return 0;
    char* with_charset;
    const size_t new_length = vorn_spprintf(&with_charset, 0, "%s;charset=%s", *mimetype, charset);
    _efree(*mimetype);
    *mimetype = with_charset;
    return new_length;
}

// --- Request body

int sapi_register_post_entry(const sapi_post_entry* entry)
{
    if (a_script_runs()) return -1;
    vorn_string* key = vorn_string_init(entry->content_type, entry->content_type_len, true);
    auto* copy = static_cast<sapi_post_entry*>(__vorn_malloc(sizeof *entry));
    *copy = *entry;
    const bool added = vorn_hash_add_ptr(&sapi_globals.known_post_content_types, key, copy);
    vorn_string_release(key);
    if (!added) free(copy);
    return added ? 0 : -1;
}

int sapi_register_post_entries(const sapi_post_entry* entries)
{
    for (; entries->content_type; entries++)
        if (sapi_register_post_entry(entries) != 0) return -1;
    return 0;
}

void sapi_unregister_post_entry(const sapi_post_entry* entry)
{
    if (!a_script_runs()) vorn_hash_str_del(&sapi_globals.known_post_content_types, entry->content_type, entry->content_type_len);
}

int sapi_register_default_post_reader(void (*reader)())
{
    if (a_script_runs()) return -1;
    sapi_module.default_post_reader = reader;
    return 0;
}

int sapi_register_treat_data(void (*treat_data)(int source, char* text, qval* array))
{
    if (a_script_runs()) return -1;
    sapi_module.treat_data = treat_data;
    return 0;
}

int sapi_register_input_filter(sapi_input_filter filter, unsigned (*init)())
{
    if (a_script_runs()) return -1;
    sapi_module.input_filter = filter;
    sapi_module.input_filter_init = init;
    return 0;
}

void sapi_handle_post(qval* array)
{
    sapi_request_record& request = sapi_globals.request;
    if (!request.post_entry || !request.content_type_dup) return;
    request.post_entry->post_handler(request.content_type_dup, array);
    release(request.content_type_dup);
}

size_t sapi_read_post_block(char* buffer, size_t count)
{
    if (!sapi_module.read_post) return 0;
    const size_t read = sapi_module.read_post(buffer, count);
    if (read > 0) sapi_globals.read_post_bytes += int64_t(read);
    if (read < count) sapi_globals.post_read = true;
    return read;
}

void sapi_discard_post_data(const char* reason)
{
    sapi_globals.post_lost = true;
    if (qel_stream* body = sapi_globals.request.request_body) (void)_qel_stream_truncate_set_size(body, 0); // nobody reads it any more
    qel_error_docref(nullptr, E_WARNING, "%s; all data discarded", reason);
}

qel_stream* sapi_receive_post_data(int64_t wanted)
{
    qel_stream*& body = sapi_globals.request.request_body;
    if (!body) body = _qel_stream_temp_create_ex(TEMP_STREAM_DEFAULT, post_block_size, core_globals.upload_tmp_dir);
    char block[post_block_size];
    while (!sapi_globals.post_read && !sapi_globals.post_lost && sapi_globals.read_post_bytes < wanted) {
        const size_t received = sapi_read_post_block(block, size_t(std::min(wanted - sapi_globals.read_post_bytes, int64_t(sizeof block))));
        if (!received) break;
        _qel_stream_seek(body, 0, SEEK_END);
        if (!sapi_globals.post_lost && _qel_stream_write(body, block, received) != ptrdiff_t(received))
            sapi_discard_post_data("POST data can't be buffered");
    }
    return body;
}

void sapi_read_standard_form_data()
{
    sapi_request_record& request = sapi_globals.request;
    const int64_t limit = sapi_globals.post_max_size;
    if (limit > 0 && request.content_length > limit) {
        qel_error_docref(nullptr, E_WARNING, "POST Content-Length of %ld bytes exceeds the limit of %ld bytes", request.content_length, limit);
        return;
    }
    sapi_receive_post_data(limit > 0 && limit < INT64_MAX ? limit + 1 : INT64_MAX);
    if (limit > 0 && sapi_globals.read_post_bytes > limit) {
        qel_error_docref(nullptr, E_WARNING, "Actual POST length does not match Content-Length, and exceeds %ld bytes", limit);
        release(request.content_type_dup); // no form is made of a part of it
    }
    _qel_stream_seek(request.request_body, 0, SEEK_SET);
}

void qel_default_post_reader()
{
    const char* method = sapi_globals.request.request_method;
    if (method && strcmp(method, "POST") == 0 && !sapi_globals.request.post_entry) sapi_read_standard_form_data();
}

// --- Services of the front end

int sapi_flush()
{
    if (!sapi_module.flush) return -1;
    sapi_module.flush(sapi_globals.server_context);
    return 0;
}

struct stat* sapi_get_stat()
{
    if (sapi_module.get_stat) return sapi_module.get_stat();
    const char* path = sapi_globals.request.path_translated;
    return path && stat(path, &sapi_globals.script_stat) == 0 ? &sapi_globals.script_stat : nullptr;
}

char* sapi_getenv(const char* name, size_t length)
{
    // Not the environment's: it comes from the request's "Proxy" header.
    if (strncasecmp(name, "HTTP_PROXY", length) == 0 && length == 10) return nullptr;
    const char* value = sapi_module.getenv ? sapi_module.getenv(name, length) : nullptr;
    if (!value) return nullptr;
    char* copy = _estrdup(value);
    size_t new_length;
    if (sapi_module.input_filter) sapi_module.input_filter(SAPI_SOURCE_STRING, name, &copy, strlen(copy), &new_length);
    return copy;
}

int sapi_get_fd(int* descriptor) { return sapi_module.get_fd ? sapi_module.get_fd(descriptor) : -1; }
int sapi_force_http_10() { return sapi_module.force_http_10 ? sapi_module.force_http_10() : -1; }
int sapi_get_target_uid(uid_t* uid) { return sapi_module.get_target_uid ? sapi_module.get_target_uid(uid) : -1; }
int sapi_get_target_gid(gid_t* gid) { return sapi_module.get_target_gid ? sapi_module.get_target_gid(gid) : -1; }
void sapi_terminate_process()
{
    if (sapi_module.terminate_process) sapi_module.terminate_process();
}

double sapi_get_request_time()
{
    if (sapi_globals.global_request_time != 0) return sapi_globals.global_request_time;
    timeval now;
    if (sapi_module.get_request_time && sapi_globals.server_context)
        sapi_globals.global_request_time = sapi_module.get_request_time();
    else
        sapi_globals.global_request_time
            = gettimeofday(&now, nullptr) == 0 ? double(now.tv_sec) + double(now.tv_usec) / 1000000.0 : double(time(nullptr));
    return sapi_globals.global_request_time;
}

void sapi_add_request_header(const char* name, unsigned name_length, const char* value, unsigned value_length, void* array)
{
    if (name_length <= 5) return;
    auto* target = static_cast<qval*>(array);
    if (memcmp(name, VORN_LITERAL("HTTP_")) != 0) {
        const bool is_type = strcmp(name, "CONTENT_TYPE") == 0;
        if (is_type || strcmp(name, "CONTENT_LENGTH") == 0)
            add_assoc_stringl_ex(target, is_type ? "Content-Type" : "Content-Length", is_type ? 12 : 14, value, value_length);
        return;
    }
    const string_ref header(vorn_string_init(name + 5, name_length - 5, false));
    for (size_t i = 1; i < header->len; i++) {
        char& c = header->val[i];
        if (c == '_') {
            c = '-';
            i++; // the letter that begins a word stays
        } else
            c = vorn_tolower_ascii(c);
    }
    add_assoc_stringl_ex(target, header->val, header->len, value, value_length);
}

int qel_handle_auth_data(const char* authorization)
{
    sapi_request_record& request = sapi_globals.request;
    request.auth_user = request.auth_password = request.auth_digest = nullptr;
    if (!authorization || !*authorization) return -1;
    if (strncasecmp(authorization, VORN_LITERAL("Basic ")) == 0) {
        const char* encoded = authorization + 6;
        vorn_string* pair = qel_base64_decode_ex(reinterpret_cast<const unsigned char*>(encoded), strlen(encoded), false);
        const char* colon = pair ? strchr(pair->val, ':') : nullptr;
        if (colon) {
            request.auth_user = _estrndup(pair->val, size_t(colon - pair->val));
            request.auth_password = _estrdup(colon + 1);
        }
        if (pair) vorn_string_release(pair);
        if (colon) return 0;
    }
    if (strncasecmp(authorization, VORN_LITERAL("Digest ")) != 0) return -1;
    request.auth_digest = _estrdup(authorization + 7);
    return 0;
}

char* qel_get_current_user()
{
    sapi_request_record& request = sapi_globals.request;
    if (request.current_user) return request.current_user;
    const struct stat* script = sapi_get_stat();
    const passwd* owner = script ? getpwuid(script->st_uid) : nullptr;
    if (!owner) return const_cast<char*>("");
    request.current_user = _estrdup(owner->pw_name);
    request.current_user_length = int32_t(strlen(owner->pw_name));
    return request.current_user;
}
