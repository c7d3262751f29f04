/* Uploads: the body of a "multipart/form-data" request, read piece by piece as it arrives.

   Fields become elements of $_POST. Files go to temporary files, of which $_FILES tells; those that the script does not move away are
   deleted when the request ends, also one whose upload a fatal error has cut short.
   The trap is the delimiter "\r\n--boundary", which any edge of the buffer can split: see body_reader::next_piece. */
#include <ctype.h>
#include <stdlib.h>
#include <string.h>
#include <string_view>
#include <unistd.h>

#include <algorithm>
#include <atomic>

#include "Vorn/api/constants.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/print.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/smart_str.h"
#include "main/globals.h"
#include "main/paths.h"
#include "main/request_variables.h"
#include "main/sapi.h"

int (*qel_rfc1867_callback)(unsigned event, void* event_data, void** extra);

namespace {

/// A body whose length nobody knew before.
bool is_too_long() { return sapi_globals.post_max_size > 0 && sapi_globals.read_post_bytes > sapi_globals.post_max_size; }

/// The body behind a buffer of at least twice the delimiter's length: what stays in it, because it may begin the delimiter, is the smaller part.
struct body_reader {
    char* buffer;
    size_t size;
    char* at;
    size_t available;
    char* delimiter; // "\n--" and the boundary
    size_t delimiter_length;

    void open(std::string_view boundary)
    {
        delimiter_length = boundary.size() + 3;
        delimiter = static_cast<char*>(_emalloc(delimiter_length + 1));
        memcpy(delimiter, "\n--", 3);
        memcpy(delimiter + 3, boundary.data(), boundary.size());
        delimiter[delimiter_length] = 0;
        size = std::max<size_t>(5120, 2 * delimiter_length);
        at = buffer = static_cast<char*>(_emalloc(size + 1));
        available = 0;
    }
    void close()
    {
        _efree(delimiter);
        _efree(buffer);
    }
    /// Reads until the buffer is full or the body at its end. False when nothing came.
    bool fill()
    {
        memmove(buffer, at, available);
        at = buffer;
        const size_t before = available;
        while (available < size && !is_too_long()) {
            const size_t length = sapi_read_post_block(buffer + available, size - available);
            if (!length) break;
            available += length;
        }
        return available > before;
    }
    bool at_end() { return !available && !fill(); }
    /// The next line without its end, or null. A full buffer without a line end counts as a line.
    char* next_line()
    {
        char* end;
        while (!(end = static_cast<char*>(memchr(at, '\n', available))))
            if (available == size)
                break;
            else if (!fill())
                return nullptr;
        char* line = at;
        if (end) {
            available -= size_t(end + 1 - at);
            at = end + 1;
            if (end > line && end[-1] == '\r') end--;
        } else {
            end = at += available;
            available = 0;
        }
        *end = 0;
        return line;
    }
    /// More of the part's body. Nothing at its end: `complete` tells whether the delimiter was there.
    std::string_view next_piece(bool* complete)
    {
        if (available <= delimiter_length) fill();
        auto* found = static_cast<char*>(memmem(at, available, delimiter, delimiter_length));
        size_t length = available;
        if (found)
            length = size_t(found - at);
        else if (available > delimiter_length)
            length -= delimiter_length; // the rest may be the beginning of "\r\n--boundary"
        const std::string_view piece(at, length);
        at += length;
        available -= length;
        *complete = found != nullptr;
        return found && piece.ends_with('\r') ? piece.substr(0, length - 1) : piece;
    }
};

struct part_headers {
    smart_string disposition;
    smart_string type;
};

/// What has to survive a fatal error in the middle of an upload.
int open_file = -1;
pid_t received_by; // a child of this process ends its own copy of the request, and must leave the files alone
/// The files' paths once more, each with its zero, for whoever interrupts the request and can trust no table.
char all_paths[1 << 16];
std::atomic<size_t> all_paths_length;

void note_path(const vorn_string* path)
{
    const size_t start = all_paths_length;
    if (start + path->len >= sizeof all_paths) return;
    memcpy(all_paths + start, path->val, path->len + 1);
    all_paths_length = start + path->len + 1;
}

/// False when the disk takes back what it has accepted.
bool close_open_file()
{
    const bool closed = open_file < 0 || close(open_file) == 0;
    open_file = -1;
    return closed;
}

struct upload {
    body_reader body;
    void* extra; // the progress callback's own
    int64_t max_file_size = 0; // the form's wish
    int64_t files_left;
    int64_t fields = 0;
    unsigned anonymous_files = 0;
    bool warned_about_files = false;
};

template <typename Event> bool refused(upload& upload, rfc1867_progress_event kind, Event&& event)
{
    return qel_rfc1867_callback && qel_rfc1867_callback(kind, &event, &upload.extra) == -1;
}

size_t bytes_read() { return size_t(sapi_globals.read_post_bytes); }

/// The boundary in the content type; empty after a warning.
std::string_view find_boundary(const char* content_type)
{
    const char* boundary = strstr(content_type, "boundary");
    if (!boundary) boundary = strcasestr(content_type, "boundary");
    if (boundary) boundary = strchr(boundary, '=');
    if (!boundary) {
        sapi_module.report_error(E_WARNING, "Missing boundary in multipart/form-data POST data");
        return {};
    }
    boundary++;
    if (*boundary != '"') return { boundary, strcspn(boundary, ",;") };
    const size_t length = strcspn(++boundary, "\"");
    if (boundary[length]) return { boundary, length };
    sapi_module.report_error(E_WARNING, "Invalid boundary in multipart/form-data POST data");
    return {};
}

// --- Headers of a part

/// Goes to the next part and reads its headers. False when there is none.
bool read_headers(body_reader& body, part_headers* headers)
{
    char* line;
    do {
        if (!(line = body.next_line())) return false;
    } while (strcmp(line, body.delimiter + 1));
    smart_string* current = nullptr; // the header that the next line may continue
    while ((line = body.next_line()) && *line) {
        char* colon = isspace(static_cast<unsigned char>(*line)) ? nullptr : strchr(line, ':');
        if (colon) {
            *colon++ = 0;
            while (isspace(static_cast<unsigned char>(*colon))) colon++;
            current = !strcasecmp(line, "Content-Disposition") ? &headers->disposition : !strcasecmp(line, "Content-Type") ? &headers->type : nullptr;
            if (current && current->c) current = nullptr; // the first one counts
            line = colon;
        }
        if (current) smart_string_appends(current, line);
    }
    smart_string_0(&headers->disposition);
    smart_string_0(&headers->type);
    return line != nullptr;
}

/// The end of the text up to `stop`, which does not count inside quotes.
char* skip_to(char* text, char stop)
{
    char quote = 0;
    for (; *text && (quote || *text != stop); text++) {
        if (quote && *text == '\\' && text[1])
            text++;
        else if (quote ? *text == quote : *text == '"' || *text == '\'')
            quote = quote ? 0 : *text;
    }
    return text;
}

/// Takes quotes, and the backslashes that protect them, off a value.
char* unquote(char* text)
{
    while (isspace(static_cast<unsigned char>(*text))) text++;
    const char quote = *text;
    if (quote != '"' && quote != '\'') {
        text[strcspn(text, " \t\r\n")] = 0;
        return text;
    }
    char* to = text;
    for (const char* from = text + 1; *from && *from != quote; from++) {
        if (*from == '\\' && (from[1] == quote || from[1] == '\\')) from++;
        *to++ = *from;
    }
    *to = 0;
    return text;
}

/// Finds name and filename; both stay null when absent.
void read_disposition(char* text, char** name, char** filename)
{
    while (*text) {
        char* end = skip_to(text, ';');
        char* next = *end ? end + 1 : end;
        *end = 0;
        while (isspace(static_cast<unsigned char>(*text))) text++;
        if (char* equals = strchr(text, '=')) {
            *equals = 0;
            if (!strcasecmp(text, "name"))
                *name = unquote(equals + 1);
            else if (!strcasecmp(text, "filename"))
                *filename = unquote(equals + 1);
        }
        text = next;
    }
}

// --- Form fields

/// Names that scripts might take for those of an uploaded file. No form field is stored under them.
vorn_string* normalized_name(const char* name)
{
    while (*name == ' ') name++;
    vorn_string* result = vorn_string_from_text(name);
    char* to = result->val;
    for (bool in_base = true; *name; name++) {
        if (*name == '[') in_base = false;
        *to++ = in_base && (*name == ' ' || *name == '.') ? '_' : *name;
        if (*name == '[' && isspace(static_cast<unsigned char>(name[1]))) name++;
    }
    *to = 0;
    result->len = size_t(to - result->val);
    return result;
}

void protect(const char* name)
{
    const string_ref key(normalized_name(name));
    vorn_hash_add_empty_element(&core_globals.rfc1867_protected_variables, key);
}

bool is_protected(const char* name)
{
    const string_ref key(normalized_name(name));
    return vorn_hash_exists(&core_globals.rfc1867_protected_variables, key);
}

void read_field(upload& upload, const char* name, qval* post)
{
    smart_string data = {};
    bool complete = false;
    while (!complete) {
        const std::string_view piece = upload.body.next_piece(&complete);
        if (piece.empty() && !complete) break;
        smart_string_appendl(&data, piece.data(), piece.size());
    }
    smart_string_appendc(&data, 0);
    char* value = data.c;
    size_t length = data.len - 1, new_length = length;
    const bool is_cut = !complete && (sapi_globals.post_lost || is_too_long());
    // An input filter may store the value itself, so it does not even see the names that are taken.
    const bool allowed = !is_cut && ++upload.fields <= core_globals.max_input_vars && !is_protected(name);
    if (allowed && sapi_module.input_filter(SAPI_SOURCE_POST, name, &value, length, &new_length)) {
        length = new_length;
        const bool skipped = refused(upload, RFC1867_FORM_FIELD, rfc1867_form_field_event{ bytes_read(), name, &value, length, &new_length });
        if (!skipped) qel_register_variable_safe(name, value, new_length, post);
    } else {
        if (upload.fields == core_globals.max_input_vars + 1)
            sapi_module.report_error(
                E_WARNING, "Input variables exceeded %ld. To increase the limit change max_input_vars in qel.ini.", core_globals.max_input_vars);
        refused(upload, RFC1867_FORM_FIELD, rfc1867_form_field_event{ bytes_read(), name, &value, length, nullptr });
    }
    if (!strcasecmp(name, "MAX_FILE_SIZE")) upload.max_file_size = strtoll(value, nullptr, 10);
    _efree(value);
}

// --- Files

bool has_proper_brackets(const char* name)
{
    bool open = false;
    for (; *name; name++) {
        if (*name == '[' && !open)
            open = true;
        else if (*name == '[' || (*name == ']' && !open))
            return false;
        else if (*name == ']') {
            open = false;
            if (name[1] && name[1] != '[') return false;
        }
    }
    return !open;
}

/// Copies the body into the file; what does not fit is read all the same. The error, or UPLOAD_ERR_OK.
int copy_to_file(upload& upload, int error, int64_t* size)
{
    bool complete = false;
    *size = 0;
    while (!complete) {
        const std::string_view piece = upload.body.next_piece(&complete);
        if (piece.empty() && !complete) return error ? error : UPLOAD_ERR_PARTIAL;
        size_t length = piece.size();
        if (error || !length) continue;
        auto* data = const_cast<char*>(piece.data());
        if (refused(upload, RFC1867_FILE_DATA, rfc1867_file_data_event{ bytes_read(), *size, data, length, &length }))
            error = UPLOAD_ERR_EXTENSION;
        else if (core_globals.upload_max_filesize > 0 && *size + int64_t(length) > core_globals.upload_max_filesize)
            error = UPLOAD_ERR_INI_SIZE;
        else if (upload.max_file_size && *size + int64_t(length) > upload.max_file_size)
            error = UPLOAD_ERR_FORM_SIZE;
        else if (write(open_file, data, length) != ssize_t(length))
            error = UPLOAD_ERR_CANT_WRITE;
        else
            *size += int64_t(length);
    }
    return error;
}

/// "field[a]" and "size" make "field[size][a]" of $_FILES.
void describe(const char* field, const char* property, qval* value)
{
    const size_t base = strcspn(field, "[");
    char* name;
    vorn_spprintf(&name, 0, "%.*s[%s]%s", int(base), field, property, field + base);
    qel_register_variable_ex(name, value, &core_globals.http_globals[QEL_TRACK_FILES]);
    if (!strcmp(property, "tmp_name")) protect(name);
    _efree(name);
}

void describe_text(const char* field, const char* property, std::string_view text)
{
    qval value;
    qval_set_bytes(&value, text.data(), text.size());
    describe(field, property, &value);
}

void read_file(upload& upload, const char* field, char* filename, const smart_string& type)
{
    vorn_string* path = nullptr;
    int error = *filename ? UPLOAD_ERR_OK : UPLOAD_ERR_NO_FILE;
    if (!error) {
        open_file = qel_open_temporary_fd_ex(core_globals.upload_tmp_dir, "qel", &path, QEL_TMP_FILE_CHECK_FALLBACK);
        upload.files_left--;
        if (open_file < 0) {
            sapi_module.report_error(E_WARNING, "File upload error - unable to create a temporary file");
            error = UPLOAD_ERR_NO_TMP_DIR;
        }
    }
    if (path) {
        on_bailout remove([=] { unlink(path->val); });
        note_path(path);
        vorn_hash_add_empty_element(sapi_globals.rfc1867_uploaded_files, path); // whose files the request's end removes
    }
    int64_t size;
    error = copy_to_file(upload, error, &size);
    if (!close_open_file() && !error) error = UPLOAD_ERR_CANT_WRITE;
    if (refused(upload, RFC1867_FILE_END, rfc1867_file_end_event{ bytes_read(), path ? path->val : nullptr, error })) error = UPLOAD_ERR_EXTENSION;
    if (error && path) {
        unlink(path->val);
        vorn_hash_del(sapi_globals.rfc1867_uploaded_files, path);
    }

    protect(field);
    const char* name = filename;
    for (const char* c = filename; *c; c++)
        if (*c == '/' || *c == '\\') name = c + 1;
    describe_text(field, "name", name);
    describe_text(field, "type", error || !type.c ? std::string_view() : std::string_view(type.c, strcspn(type.c, ";")));
    describe_text(field, "tmp_name", error || !path ? std::string_view() : std::string_view(path->val, path->len));
    qval number;
    qval_set_int(&number, error);
    describe(field, "error", &number);
    qval_set_int(&number, error ? 0 : size);
    describe(field, "size", &number);
    if (path) vorn_string_release(path);
}

/// True when the file is wanted.
bool accepts_file(upload& upload, const char* name, char** filename)
{
    if (!core_globals.file_uploads) return false;
    if (upload.files_left <= 0) {
        if (!upload.warned_about_files) sapi_module.report_error(E_WARNING, "Maximum number of allowable file uploads has been exceeded");
        upload.warned_about_files = true;
        return false;
    }
    return has_proper_brackets(name) && !refused(upload, RFC1867_FILE_START, rfc1867_file_start_event{ bytes_read(), name, filename });
}

/// False: nothing more can be made of the body.
bool read_part(upload& upload, const part_headers& headers, qval* post)
{
    if (!headers.disposition.c) return true;
    char *name = nullptr, *filename = nullptr, number[12];
    read_disposition(headers.disposition.c, &name, &filename);
    if (!name && !filename) {
        sapi_module.report_error(E_WARNING, "File Upload Mime headers garbled");
        return false;
    }
    if (!filename) {
        read_field(upload, name, post);
        return true;
    }
    if (!name) {
        snprintf(number, sizeof number, "%u", upload.anonymous_files++);
        name = number;
    }
    if (accepts_file(upload, name, &filename)) read_file(upload, name, filename, headers.type);
    return true;
}

} // namespace

void rfc1867_post_handler(char* content_type, qval* array)
{
    const int64_t limit = sapi_globals.post_max_size, length = sapi_globals.request.content_length;
    if (limit > 0 && length > limit) {
        sapi_module.report_error(E_WARNING, "POST Content-Length of %ld bytes exceeds the limit of %ld bytes", length, limit);
        return;
    }
    const std::string_view boundary = find_boundary(content_type);
    if (!boundary.data()) return;

    _vorn_hash_init(&core_globals.rfc1867_protected_variables, 8, nullptr, false);
    sapi_globals.rfc1867_uploaded_files = vorn_new_array(8);
    received_by = getpid();
    qval* files = &core_globals.http_globals[QEL_TRACK_FILES];
    if (files->type != QVAL_TYPE_ARRAY) qval_set_new_array(files, 0);
    upload upload = {};
    upload.files_left = vorn_ini_long(VORN_LITERAL("max_file_uploads"), 0);
    if (!refused(upload, RFC1867_START, rfc1867_start_event{ size_t(length) })) {
        upload.body.open(boundary);
        for (bool more = true; more && !upload.body.at_end();) {
            part_headers headers = {};
            more = read_headers(upload.body, &headers) && read_part(upload, headers, array);
            smart_string_free(&headers.disposition);
            smart_string_free(&headers.type);
        }
        if (is_too_long()) sapi_module.report_error(E_WARNING, "Actual POST length does not match Content-Length, and exceeds %ld bytes", limit);
        refused(upload, RFC1867_END, rfc1867_end_event{ bytes_read() });
        upload.body.close();
    }
    vorn_hash_destroy(&core_globals.rfc1867_protected_variables);
}

void qel_remove_uploads()
{
    if (received_by != getpid()) return;
    for (size_t at = 0; at < all_paths_length; at += strlen(all_paths + at) + 1) unlink(all_paths + at);
}

void destroy_uploaded_files_hash()
{
    close_open_file();
    if (!sapi_globals.rfc1867_uploaded_files) return;
    if (received_by == getpid())
        for (vorn_element bucket : elements(sapi_globals.rfc1867_uploaded_files)) unlink(bucket.key->val);
    all_paths_length = 0;
    vorn_array_release(sapi_globals.rfc1867_uploaded_files);
    sapi_globals.rfc1867_uploaded_files = nullptr;
}

void rfc1867_register_constants()
{
#define ROW(name)   \
    {               \
#name, name \
    }
    static constexpr constant_row constants[] = { ROW(UPLOAD_ERR_OK), ROW(UPLOAD_ERR_INI_SIZE), ROW(UPLOAD_ERR_FORM_SIZE), ROW(UPLOAD_ERR_PARTIAL),
        ROW(UPLOAD_ERR_NO_FILE), ROW(UPLOAD_ERR_NO_TMP_DIR), ROW(UPLOAD_ERR_CANT_WRITE), ROW(UPLOAD_ERR_EXTENSION) };
#undef ROW
    register_constants(constants, 0);
}
