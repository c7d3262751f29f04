/* Paths and URLs: which wrapper serves them, opening them, and the operations on their names.

   A wrapper does not warn by itself while it opens something: it logs, and the one who asked gives a single warning with all reasons. */
#include <ctype.h>
#include <errno.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>

#include <initializer_list>
#include <utility>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/owned.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/path_text.h"
#include "main/paths.h"
#include "main/services.h"
#include "main/streams/globals.h"
#include "main/streams/internal.h"

file_globals_record file_globals = { .def_chunk_size = 8192, .default_socket_timeout = 60 };

namespace {

vorn_array wrappers; // scheme -> qel_stream_wrapper*

/// The length of the scheme in "scheme://…" or "data:…"; 0 when there is none.
size_t length_of_scheme(const char* path) { return strncmp(path, VORN_LITERAL("data:")) == 0 ? 4 : scheme_length(path); }

bool is_valid_scheme(const char* scheme, size_t length)
{
    for (size_t i = 0; i < length; i++)
        if (!isalnum(static_cast<unsigned char>(scheme[i])) && !strchr("+-.", scheme[i])) return false;
    return length > 0;
}

/// As written, then in lower case.
qel_stream_wrapper* find_wrapper(vorn_array* registry, const char* scheme, size_t length)
{
    void* found = vorn_hash_str_find_ptr(registry, scheme, length);
    if (!found) {
        char* lower = _estrndup(scheme, length);
        for (char* letter = lower; *letter; letter++) *letter = vorn_tolower_ascii(*letter);
        found = vorn_hash_str_find_ptr(registry, lower, length);
        _efree(lower);
    }
    return static_cast<qel_stream_wrapper*>(found);
}

/// A path, or "file://" in front of one.
qel_stream_wrapper* locate_file(const char* path, size_t scheme, qel_stream_wrapper* found, const char** path_for_open, int options)
{
    if (scheme) {
        const bool is_localhost = strncasecmp(path, VORN_LITERAL("file://localhost/")) == 0;
        if (!is_localhost && path[scheme + 3] && path[scheme + 3] != '/') {
            if (options & QEL_OPEN_REPORT_ERRORS) qel_error_docref(nullptr, E_WARNING, "Remote host file access not supported, %s", path);
            return nullptr;
        }
        if (path_for_open) {
            const char* local = path + scheme + 1 + (is_localhost ? 11 : 0);
            while (local[0] == '/' && local[1] == '/') local++;
            *path_for_open = local;
        }
    }
    if (options & QEL_OPEN_LOCATE_WRAPPERS_ONLY) return nullptr;
    if (!file_globals.stream_wrappers) return &qel_plain_files_wrapper;
    if (found) return found;
    if (void* registered = vorn_hash_str_find_ptr(file_globals.stream_wrappers, VORN_LITERAL("file")))
        return static_cast<qel_stream_wrapper*>(registered);
    if (options & QEL_OPEN_REPORT_ERRORS) qel_error_docref(nullptr, E_WARNING, "file:// wrapper is disabled in the server configuration");
    return nullptr;
}

/// URLs lead to data of others: the configuration says whether scripts may read them, and whether they may run them.
const char* forbidden_by(const qel_stream_wrapper* wrapper, int options)
{
    if (!wrapper->is_url || options & QEL_OPEN_DISABLE_URL_PROTECTION) return nullptr;
    if (!core_globals.allow_url_fopen) return "allow_url_fopen";
    const bool including = options & QEL_OPEN_FOR_INCLUDE || core_globals.in_user_include;
    return including && !core_globals.allow_url_include ? "allow_url_include" : nullptr;
}

// --- What went wrong, by wrapper

/// The messages of a failed operation, as the text of its warning.
vorn_string* logged_errors(qel_stream_wrapper* wrapper, int error)
{
    const auto* messages = static_cast<vorn_array*>(
        file_globals.wrapper_errors ? vorn_hash_index_find_ptr(file_globals.wrapper_errors, reinterpret_cast<uintptr_t>(wrapper)) : nullptr);
    if (!messages) return vorn_string_from_text(wrapper == &qel_plain_files_wrapper ? strerror(error) : "operation failed");
    smart_str text = {};
    for (uint32_t position = 0; position < messages->used; position++) {
        if (position) smart_str_appends(&text, core_globals.html_errors ? "<br />\n" : "\n");
        smart_str_append(&text, vorn_hash_value_at(messages, position)->str);
    }
    return smart_str_extract(&text);
}

void display_errors(qel_stream_wrapper* wrapper, const char* path, const char* caption, int error)
{
    if (executor_globals.exception) return;
    const string_ref reasons(wrapper ? logged_errors(wrapper, error) : vorn_string_from_text("no suitable wrapper could be found"));
    char* shown = qel_strip_url_passwd(_estrdup(path));
    qel_error_docref1(nullptr, shown, E_WARNING, "%s: %s", caption, reasons->val);
    _efree(shown);
}

void set_path(qel_stream* stream, const char* path)
{
    const size_t size = strlen(path) + 1;
    auto* copy = static_cast<char*>(memcpy(vorn_pemalloc(size, stream->is_persistent), path, size));
    if (stream->orig_path) vorn_pefree(stream->orig_path, stream->is_persistent);
    stream->orig_path = copy;
}

/// The stream as one that can seek, or null: it is closed then.
qel_stream* make_seekable(qel_stream* stream, const char* path, int* options)
{
    qel_stream* copy;
    const int status = _qel_stream_make_seekable(stream, &copy, *options & QEL_OPEN_WILL_CAST ? QEL_STREAM_PREFER_STDIO : 0);
    if (status == QEL_STREAM_UNCHANGED) return stream;
    if (copy) {
        set_path(copy, path);
        return copy;
    }
    if (status != QEL_STREAM_RELEASED) _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE);
    if (*options & QEL_OPEN_REPORT_ERRORS) {
        char* shown = qel_strip_url_passwd(_estrdup(path));
        qel_error_docref1(nullptr, shown, E_WARNING, "could not make seekable - %s", shown);
        _efree(shown);
        *options &= ~QEL_OPEN_REPORT_ERRORS;
    }
    return nullptr;
}

/// Calls the wrapper's opener; `error` receives errno as it was then.
qel_stream* open_with(
    qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context, int* error)
{
    const int quiet = options & ~QEL_OPEN_REPORT_ERRORS;
    if (!wrapper->wops->stream_opener) {
        qel_stream_wrapper_log_error(wrapper, quiet, "wrapper does not support stream open");
        return nullptr;
    }
    qel_stream_tidy_wrapper_error_log(wrapper); // other operations may have left something there
    errno = 0;
    qel_stream* stream = wrapper->wops->stream_opener(wrapper, path, mode, quiet, opened_path, context);
    *error = errno;
    if (!stream) return nullptr;
    if (options & QEL_OPEN_PERSISTENT && !stream->is_persistent) {
        qel_stream_wrapper_log_error(wrapper, quiet, "wrapper does not support persistent streams");
        _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE);
        return nullptr;
    }
    const bool has_closer = stream->wrapper && stream->wrapper->wops->stream_closer; // a redirect has led to another wrapper
    if (!has_closer) stream->wrapper = wrapper;
    return stream;
}

} // namespace

// --- Registry

vorn_array* streams::copy_registry(vorn_array* registry)
{
    vorn_array* copy = vorn_new_table(registry->element_count + 1, nullptr);
    vorn_hash_copy(copy, registry, nullptr);
    return copy;
}

int qel_init_stream_wrappers(int module_number)
{
    streams::register_types(module_number);
    _vorn_hash_init(&wrappers, 8, nullptr, true);
    streams::init_filters();
    _vorn_hash_init(qel_stream_xport_get_hash(), 8, nullptr, true);
    for (const char* transport : { "tcp", "udp", "unix", "udg" })
        if (qel_stream_xport_register(transport, qel_stream_generic_socket_factory) != 0) return -1;
    return 0;
}

int qel_shutdown_stream_wrappers(int)
{
    vorn_hash_destroy(&wrappers);
    streams::shutdown_filters();
    vorn_hash_destroy(qel_stream_xport_get_hash());
    return 0;
}

void qel_shutdown_stream_hashes()
{
    file_globals.user_stream_current_filename = nullptr;
    for (vorn_array** table : { &file_globals.stream_wrappers, &file_globals.stream_filters, &file_globals.wrapper_errors }) {
        if (*table) vorn_array_destroy(*table);
        *table = nullptr;
    }
    streams::release_user_wrappers();
}

vorn_array* _qel_stream_get_url_stream_wrappers_hash() { return file_globals.stream_wrappers ? file_globals.stream_wrappers : &wrappers; }
vorn_array* qel_stream_get_url_stream_wrappers_hash_global() { return &wrappers; }

int qel_register_url_stream_wrapper(const char* scheme, const qel_stream_wrapper* wrapper)
{
    const size_t length = strlen(scheme);
    if (!is_valid_scheme(scheme, length)) return -1;
    return vorn_hash_add_ptr(&wrappers, vorn_string_init_interned(scheme, length, true), const_cast<qel_stream_wrapper*>(wrapper)) ? 0 : -1;
}

int qel_unregister_url_stream_wrapper(const char* scheme) { return vorn_hash_str_del(&wrappers, scheme, strlen(scheme)); }

int qel_register_url_stream_wrapper_volatile(vorn_string* scheme, qel_stream_wrapper* wrapper)
{
    if (!is_valid_scheme(scheme->val, scheme->len)) return -1;
    if (!file_globals.stream_wrappers) file_globals.stream_wrappers = streams::copy_registry(&wrappers);
    return vorn_hash_add_ptr(file_globals.stream_wrappers, scheme, wrapper) ? 0 : -1;
}

int qel_unregister_url_stream_wrapper_volatile(vorn_string* scheme)
{
    if (!file_globals.stream_wrappers) file_globals.stream_wrappers = streams::copy_registry(&wrappers);
    return vorn_hash_del(file_globals.stream_wrappers, scheme);
}

qel_stream_wrapper* qel_stream_locate_url_wrapper(const char* path, const char** path_for_open, int options)
{
    if (path_for_open) *path_for_open = path;
    if (options & QEL_OPEN_IGNORE_URL) return options & QEL_OPEN_LOCATE_WRAPPERS_ONLY ? nullptr : &qel_plain_files_wrapper;
    size_t scheme = length_of_scheme(path);
    qel_stream_wrapper* wrapper = nullptr;
    if (scheme) {
        wrapper = find_wrapper(_qel_stream_get_url_stream_wrappers_hash(), path, scheme);
        if (!wrapper) {
            qel_error_docref(nullptr, E_WARNING, "Unable to find the wrapper \"%.*s\" - did you forget to enable it when you configured QEL?",
                int(scheme < 31 ? scheme : 31), path);
            scheme = 0;
        }
    }
    if (!scheme || (scheme == 4 && strncasecmp(path, VORN_LITERAL("file")) == 0)) return locate_file(path, scheme, wrapper, path_for_open, options);
    if (const char* setting = forbidden_by(wrapper, options)) {
        if (options & QEL_OPEN_REPORT_ERRORS)
            qel_error_docref(nullptr, E_WARNING, "%.*s:// wrapper is disabled in the server configuration by %s=0", int(scheme), path, setting);
        return nullptr;
    }
    return wrapper;
}

// --- Errors

void qel_stream_wrapper_log_error(const qel_stream_wrapper* wrapper, int options, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vorn_string* message = vorn_vstrpprintf(0, format, arguments);
    va_end(arguments);
    if (options & QEL_OPEN_REPORT_ERRORS || !wrapper) {
        qel_error_docref(nullptr, E_WARNING, "%s", message->val);
        vorn_string_release(message);
        return;
    }
    if (!file_globals.wrapper_errors) file_globals.wrapper_errors = vorn_new_table(8, [](qval* messages) { vorn_array_destroy(messages->arr); });
    const auto key = reinterpret_cast<uintptr_t>(wrapper);
    auto* messages = static_cast<vorn_array*>(vorn_hash_index_find_ptr(file_globals.wrapper_errors, key));
    if (!messages) messages = static_cast<vorn_array*>(vorn_hash_index_update_ptr(file_globals.wrapper_errors, key, vorn_new_array(0)));
    qval text;
    qval_set_string(&text, message);
    vorn_hash_next_index_insert(messages, &text);
}

void qel_stream_display_wrapper_errors(qel_stream_wrapper* wrapper, const char* path, const char* caption)
{
    display_errors(wrapper, path, caption, errno);
}

void qel_stream_tidy_wrapper_error_log(qel_stream_wrapper* wrapper)
{
    if (wrapper && file_globals.wrapper_errors) vorn_hash_index_del(file_globals.wrapper_errors, reinterpret_cast<uintptr_t>(wrapper));
}

// --- Opening

qel_stream* _qel_stream_open_wrapper_ex(const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context)
{
    if (opened_path) *opened_path = nullptr;
    if (!path || !*path) {
        vorn_value_error("Path cannot be empty");
        return nullptr;
    }
    const string_ref resolved(options & QEL_OPEN_USE_PATH ? vorn_resolve_path(path, strlen(path)) : nullptr);
    if (options & QEL_OPEN_USE_PATH && executor_globals.exception) return nullptr;
    if (resolved) {
        path = resolved->val;
        options = (options | QEL_OPEN_ASSUME_REALPATH) & ~QEL_OPEN_USE_PATH;
    }

    const char* path_for_open;
    int error = 0;
    qel_stream* stream = nullptr;
    qel_stream_wrapper* wrapper = qel_stream_locate_url_wrapper(path, &path_for_open, options);
    if (options & QEL_OPEN_USE_URL && (!wrapper || !wrapper->is_url)) {
        qel_error_docref(nullptr, E_WARNING, "This function may only be used against URLs");
        return nullptr;
    }
    if (wrapper) stream = open_with(wrapper, path_for_open, mode, options, opened_path, context, &error);
    if (stream) {
        if (opened_path && !*opened_path && resolved) *opened_path = vorn_string_hold(resolved);
        set_path(stream, path);
        if (options & QEL_OPEN_MUST_SEEK) stream = make_seekable(stream, path, &options);
    }
    if (stream && stream->ops->seek && !(stream->flags & QEL_STREAM_FLAG_NO_SEEK) && strchr(stream->mode, 'a') && stream->position == 0) {
        int64_t position = 0;
        if (stream->ops->seek(stream, 0, SEEK_CUR, &position) == 0) stream->position = position;
    }
    if (!stream && options & QEL_OPEN_REPORT_ERRORS) {
        display_errors(wrapper, path, "Failed to open stream", error);
        if (opened_path) vorn_string_release_if_any(std::exchange(*opened_path, nullptr));
    }
    qel_stream_tidy_wrapper_error_log(wrapper);
    if (!stream) errno = error;
    return stream;
}

// --- Operations on names

int _qel_stream_stat_path(const char* path, int flags, qel_stream_statbuf* buffer, qel_stream_context* context)
{
    const cached_stat cache = stat_cache(flags);
    if (!(flags & QEL_STREAM_URL_STAT_NOCACHE) && *cache.path && strcmp(path, *cache.path) == 0) {
        *buffer = *cache.buffer;
        return 0;
    }
    const char* path_for_open;
    qel_stream_wrapper* wrapper = qel_stream_locate_url_wrapper(path, &path_for_open, 0);
    if (!wrapper || !wrapper->wops->url_stat) return -1;
    const int status = wrapper->wops->url_stat(wrapper, path_for_open, flags, buffer, context);
    if (status == 0 && !(flags & QEL_STREAM_URL_STAT_NOCACHE)) {
        char* old = *cache.path;
        *cache.path = _estrdup(path);
        *cache.buffer = *buffer;
        if (old) _efree(old);
    }
    return status;
}

int streams::changed(int done)
{
    if (done) qel_clear_stat_cache(false, nullptr, 0);
    return done;
}

int _qel_stream_mkdir(const char* path, int mode, int options, qel_stream_context* context)
{
    qel_stream_wrapper* wrapper = qel_stream_locate_url_wrapper(path, nullptr, 0);
    return wrapper && wrapper->wops->stream_mkdir ? streams::changed(wrapper->wops->stream_mkdir(wrapper, path, mode, options, context)) : 0;
}

int _qel_stream_rmdir(const char* path, int options, qel_stream_context* context)
{
    qel_stream_wrapper* wrapper = qel_stream_locate_url_wrapper(path, nullptr, 0);
    return wrapper && wrapper->wops->stream_rmdir ? streams::changed(wrapper->wops->stream_rmdir(wrapper, path, options, context)) : 0;
}

qel_stream* _qel_stream_opendir(const char* path, int options, qel_stream_context* context)
{
    if (!path || !*path) return nullptr;
    const char* path_for_open;
    qel_stream* stream = nullptr;
    int error = 0;
    qel_stream_wrapper* wrapper = qel_stream_locate_url_wrapper(path, &path_for_open, options);
    if (wrapper && wrapper->wops->dir_opener) {
        qel_stream_tidy_wrapper_error_log(wrapper);
        errno = 0;
        stream = wrapper->wops->dir_opener(wrapper, path_for_open, "r", options & ~QEL_OPEN_REPORT_ERRORS, nullptr, context);
        error = errno;
        if (stream) {
            stream->wrapper = wrapper;
            stream->flags |= QEL_STREAM_FLAG_NO_BUFFER | QEL_STREAM_FLAG_IS_DIR;
        }
    } else if (wrapper) {
        qel_stream_wrapper_log_error(wrapper, options & ~QEL_OPEN_REPORT_ERRORS, "not implemented");
    }
    if (!stream && options & QEL_OPEN_REPORT_ERRORS) display_errors(wrapper, path, "Failed to open directory", error);
    qel_stream_tidy_wrapper_error_log(wrapper);
    if (!stream) errno = error;
    return stream;
}

ssize_t streams::fill_entry(char* buffer, const char* name)
{
    auto* entry = reinterpret_cast<qel_stream_dirent*>(buffer);
    const size_t length = strnlen(name, sizeof entry->d_name - 1);
    memcpy(entry->d_name, name, length);
    entry->d_name[length] = 0;
    return sizeof *entry;
}

int _qel_stream_scandir(const char* path, vorn_string*** names, int, qel_stream_context* context, qel_stream_dirent_compare compare)
{
    qel_stream* directory = _qel_stream_opendir(path, QEL_OPEN_REPORT_ERRORS, context);
    if (!directory) return -1;
    size_t count = 0, room = 0;
    vorn_string** list = nullptr;
    auto* entry = static_cast<qel_stream_dirent*>(_emalloc(sizeof(qel_stream_dirent)));
    while (_qel_stream_readdir(directory, entry)) {
        if (count == room) {
            room = room ? room * 2 : 10;
            list = static_cast<vorn_string**>(_safe_erealloc(list, room, sizeof *list, 0));
        }
        list[count++] = vorn_string_from_text(entry->d_name);
    }
    const int error = errno;
    const bool is_complete = !qel_stream_read_failed(directory);
    _efree(entry);
    _qel_stream_free(directory, QEL_STREAM_FREE_CLOSE);
    if (!is_complete) { // who compares two folders would take the missing names for deleted files
        while (count) vorn_string_release(list[--count]);
        if (list) _efree(list);
        errno = error;
        return -1;
    }
    if (count && compare) qsort(list, count, sizeof *list, reinterpret_cast<int (*)(const void*, const void*)>(compare));
    *names = list;
    return int(count);
}

int qel_stream_dirent_alphasort(const vorn_string** a, const vorn_string** b) { return strcoll((*a)->val, (*b)->val); }
int qel_stream_dirent_alphasortr(const vorn_string** a, const vorn_string** b) { return strcoll((*b)->val, (*a)->val); }
