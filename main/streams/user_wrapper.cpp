/* Wrappers written by scripts: a class whose methods open, read and change what lies behind a scheme.

   Each stream, folder and path operation gets an object of its own. Its methods can do anything, close the stream included; the callers in
   the stream layer hold the stream meanwhile. A method that throws ends the operation as failed, and the exception stays pending. */
#include <string.h>
#include <sys/file.h>
#include <utime.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/api/properties.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/store.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/globals.h"
#include "main/streams/globals.h"
#include "main/streams/internal.h"
#include "main/streams/script_object.h"

namespace {

using script::outcome;

/// Lives until the request's last stream has gone: the scheme may have been given back long before.
struct user_wrapper {
    qel_stream_wrapper wrapper; // its `abstract` leads here
    vorn_class_entry* ce;
    user_wrapper* next;
};
user_wrapper* user_wrappers;

const char* class_name(const vorn_object* object) { return object->ce->name->val; }

/// An object for one stream or operation; null when it could not be made.
vorn_object* make_object(const qel_stream_wrapper* wrapper, qel_stream_context* context)
{
    vorn_class_entry* ce = static_cast<user_wrapper*>(wrapper->abstract)->ce;
    qval object, result;
    if (object_init_ex(&object, ce) != 0) return nullptr;
    qval resource = script::of(context ? context->res : nullptr);
    vorn_update_property(ce, object.obj, "context", strlen("context"), &resource);
    qval_release(&resource);
    if (ce->constructor) {
        vorn_call_known_function(ce->constructor, object.obj, ce, &result, 0, nullptr, nullptr);
        if (!executor_globals.exception) qval_release(&result);
    }
    if (!executor_globals.exception) return object.obj;
    qval_release(&object);
    return nullptr;
}

enum class if_missing { warn, accept };

/// Calls a method; what is missing is reported or not. The result is null unless the outcome is `done`.
outcome call(vorn_object* object, const char* method, qval* result, std::initializer_list<qval> arguments, if_missing missing = if_missing::warn)
{
    const outcome how = script::call(object, method, result, arguments);
    if (how == outcome::missing && missing == if_missing::warn)
        qel_error_docref(nullptr, E_WARNING, "%s::%s is not implemented!", class_name(object), method);
    return how;
}

/// The same for methods that answer yes or no.
bool is_true(vorn_object* object, const char* method, std::initializer_list<qval> arguments, if_missing missing = if_missing::warn)
{
    qval result;
    const bool done = call(object, method, &result, arguments, missing) == outcome::done;
    const bool answer = done && vorn_is_true(&result);
    qval_release(&result);
    return answer;
}

// --- Streams

vorn_object* object_of(const qel_stream* stream) { return static_cast<vorn_object*>(stream->abstract); }

void ask_for_end(qel_stream* stream)
{
    vorn_object* object = object_of(stream);
    qval result;
    const outcome how = script::call(object, "stream_eof", &result, {});
    if (how == outcome::missing) qel_error_docref(nullptr, E_WARNING, "%s::stream_eof is not implemented! Assuming EOF", class_name(object));
    stream->eof = how != outcome::done || vorn_is_true(&result);
    qval_release(&result);
}

/// A method said that it moved more than it was asked to.
void report_excess(
    const vorn_object* object, const char* method, const char* did, const char* done, size_t moved, size_t wanted, const char* consequence)
{
    qel_error_docref(nullptr, E_WARNING, "%s::%s - %s %ld bytes more data than requested (%ld %s, %ld max)%s", class_name(object), method, did,
        long(moved - wanted), long(moved), done, long(wanted), consequence);
}

/// Code that a local wrapper offers to include must not come from the network in truth.
struct include_protection : temporarily<uint8_t> {
    explicit include_protection(bool including)
        : temporarily(core_globals.in_user_include, including || core_globals.in_user_include)
    {
    }
};

ssize_t read_stream(qel_stream* stream, char* buffer, size_t count)
{
    include_protection protection(stream->wrapperthis); // a mark of open_stream
    vorn_object* object = object_of(stream);
    qval result;
    ssize_t got = -1;
    if (call(object, "stream_read", &result, { script::of(int64_t(count)) }) != outcome::done) return -1;
    if (result.type != QVAL_TYPE_FALSE) {
        vorn_string* bytes = qval_try_get_string_func(&result);
        if (!bytes) {
            qval_release(&result);
            return -1;
        }
        size_t length = bytes->len;
        if (length > count) {
            report_excess(object, "stream_read", "read", "read", length, count, " - excess data will be lost");
            length = count;
        }
        memcpy(buffer, bytes->val, length);
        got = ssize_t(length);
        vorn_string_release(bytes);
    }
    qval_release(&result);
    if (!executor_globals.exception) ask_for_end(stream);
    return got;
}

ssize_t write_stream(qel_stream* stream, const char* buffer, size_t count)
{
    vorn_object* object = object_of(stream);
    qval result;
    if (call(object, "stream_write", &result, { script::of(buffer, count) }) != outcome::done) return -1;
    ssize_t written = result.type == QVAL_TYPE_FALSE ? -1 : ssize_t(qval_get_long(&result));
    qval_release(&result);
    if (written > ssize_t(count)) {
        report_excess(object, "stream_write", "wrote", "written", size_t(written), count, "");
        written = ssize_t(count);
    }
    return written;
}

/// 1: it has not said whether all is stored, which is no failure when the stream is closed.
int flush_stream(qel_stream* stream)
{
    qval result;
    const outcome how = script::call(object_of(stream), "stream_flush", &result, {});
    const bool is_silent = how == outcome::done && result.type == QVAL_TYPE_NULL;
    const bool flushed = how == outcome::missing || (how == outcome::done && vorn_is_true(&result));
    qval_release(&result);
    return flushed ? 0 : is_silent ? 1 : -1;
}

int close_stream(qel_stream* stream, int)
{
    qval result;
    vorn_object* object = object_of(stream);
    if (!(executor_globals.flags & VORN_EXECUTOR_GIVEN_UP)) {
        script::call(object, "stream_close", &result, {});
        qval_release(&result);
    }
    vorn_object_release(object);
    return 0;
}

int seek_stream(qel_stream* stream, int64_t offset, int whence, int64_t* new_offset)
{
    vorn_object* object = object_of(stream);
    qval result;
    const outcome how = script::call(object, "stream_seek", &result, { script::of(offset), script::of(int64_t(whence)) });
    const bool moved = how == outcome::done && vorn_is_true(&result);
    qval_release(&result);
    if (how == outcome::missing) stream->flags |= QEL_STREAM_FLAG_NO_SEEK;
    if (!moved || call(object, "stream_tell", &result, {}) != outcome::done) return -1;
    const bool known = result.type == QVAL_TYPE_LONG;
    if (known) *new_offset = result.lval;
    qval_release(&result);
    return known ? 0 : -1;
}

bool read_status(qval* result, qel_stream_statbuf* buffer)
{
    if (result->type != QVAL_TYPE_ARRAY) return false;
    const auto number = [&](const char* name) -> int64_t {
        qval* value = vorn_hash_str_find(result->arr, name, strlen(name));
        return value ? qval_get_long(qval_deref(value)) : 0;
    };
    *buffer = {};
    buffer->st_dev = dev_t(number("dev"));
    buffer->st_ino = ino_t(number("ino"));
    buffer->st_mode = mode_t(number("mode"));
    buffer->st_nlink = nlink_t(number("nlink"));
    buffer->st_uid = uid_t(number("uid"));
    buffer->st_gid = gid_t(number("gid"));
    buffer->st_rdev = dev_t(number("rdev"));
    buffer->st_size = number("size");
    buffer->st_atime = number("atime");
    buffer->st_mtime = number("mtime");
    buffer->st_ctime = number("ctime");
    buffer->st_blksize = blksize_t(number("blksize"));
    buffer->st_blocks = number("blocks");
    return true;
}

int stat_stream(qel_stream* stream, qel_stream_statbuf* buffer)
{
    qval result;
    call(object_of(stream), "stream_stat", &result, {});
    const bool known = read_status(&result, buffer);
    qval_release(&result);
    return known ? 0 : -1;
}

/// The stream that the method names stands in for this one.
int cast_stream(qel_stream* stream, int kind, void** descriptor)
{
    vorn_object* object = object_of(stream);
    qval result;
    const int64_t wanted = kind == QEL_STREAM_AS_FD_FOR_SELECT ? QEL_STREAM_AS_FD_FOR_SELECT : QEL_STREAM_AS_STDIO;
    if (call(object, "stream_cast", &result, { script::of(wanted) }) != outcome::done) return -1;
    int status = -1;
    if (result.type != QVAL_TYPE_FALSE) {
        auto* other = static_cast<qel_stream*>(vorn_fetch_resource2_ex(&result, nullptr, qel_file_le_stream(), qel_file_le_pstream()));
        if (!other)
            qel_error_docref(nullptr, E_WARNING, "%s::stream_cast must return a stream resource", class_name(object));
        else if (other == stream)
            qel_error_docref(nullptr, E_WARNING, "%s::stream_cast must not return itself", class_name(object));
        else
            status = _qel_stream_cast(other, kind, descriptor, 1);
    }
    qval_release(&result);
    return status;
}

int lock_stream(vorn_object* object, int operation, const void* parameter)
{
    if (!operation && parameter == QEL_STREAM_LOCK_SUPPORTED) return script::has_method(object, "stream_lock") ? 0 : -1;
    const int64_t kind = operation & LOCK_SH ? 1 : operation & LOCK_EX ? 2 : operation & LOCK_UN ? 3 : 0; // the numbers that scripts know
    return is_true(object, "stream_lock", { script::of(kind | (operation & LOCK_NB)) }) ? 0 : -1;
}

int truncate_stream(vorn_object* object, int what, const void* parameter)
{
    if (what == QEL_STREAM_TRUNCATE_SUPPORTED) return script::has_method(object, "stream_truncate") ? 0 : -1;
    const ptrdiff_t size = *static_cast<const ptrdiff_t*>(parameter);
    return size >= 0 && is_true(object, "stream_truncate", { script::of(int64_t(size)) }) ? 0 : -1;
}

int set_option(qel_stream* stream, int option, int value, void* parameter)
{
    qval first = script::of(int64_t(value)), second = script::of(static_cast<vorn_resource*>(nullptr));
    switch (option) {
    case QEL_STREAM_OPTION_LIVENESS: ask_for_end(stream); return stream->eof ? -1 : 0;
    case QEL_STREAM_OPTION_LOCKING: return lock_stream(object_of(stream), value, parameter);
    case QEL_STREAM_OPTION_TRUNCATE: return truncate_stream(object_of(stream), value, parameter);
    case QEL_STREAM_OPTION_READ_TIMEOUT:
        first = script::of(int64_t(static_cast<timeval*>(parameter)->tv_sec));
        second = script::of(int64_t(static_cast<timeval*>(parameter)->tv_usec));
        break;
    case QEL_STREAM_OPTION_READ_BUFFER:
    case QEL_STREAM_OPTION_WRITE_BUFFER:
        if (parameter) second = script::of(int64_t(*static_cast<size_t*>(parameter)));
        break;
    case QEL_STREAM_OPTION_BLOCKING: break;
    default: return QEL_STREAM_OPTION_RETURN_NOTIMPL;
    }
    qval result;
    const outcome how = script::call(object_of(stream), "stream_set_option", &result, { script::of(int64_t(option)), first, second });
    const bool accepted = how == outcome::done && vorn_is_true(&result);
    qval_release(&result);
    return how == outcome::missing ? QEL_STREAM_OPTION_RETURN_NOTIMPL : accepted ? 0 : -1;
}

constexpr qel_stream_ops user_stream_ops = {
    .write = write_stream,
    .read = read_stream,
    .close = close_stream,
    .flush = flush_stream,
    .label = "user-space",
    .seek = seek_stream,
    .cast = cast_stream,
    .stat = stat_stream,
    .set_option = set_option,
};

/// Takes over the object, which is the stream's wrapper data, too.
qel_stream* stream_over(const qel_stream_ops* ops, vorn_object* object, const char* mode)
{
    qel_stream* stream = _qel_stream_alloc(ops, object, nullptr, mode);
    object->header.refcount++;
    qval_set_object(&stream->wrapperdata, object);
    return stream;
}

qel_stream* open_object(
    qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context)
{
    vorn_object* object = make_object(wrapper, context);
    if (!object) return nullptr;
    vorn_reference* opened = script::variable();
    const bool accepted = is_true(
        object, "stream_open", { script::of(path), script::of(mode), script::of(int64_t(options)), script::of(opened) }, if_missing::accept);
    if (accepted && opened_path && opened->val.type == QVAL_TYPE_STRING) *opened_path = vorn_string_hold(opened->val.str);
    qval variable;
    qval_set_reference(&variable, opened);
    qval_release(&variable);
    if (accepted) return stream_over(&user_stream_ops, object, mode);
    qel_stream_wrapper_log_error(wrapper, options, "\"%s::stream_open\" call failed", class_name(object));
    vorn_object_release(object);
    return nullptr;
}

qel_stream* open_stream(
    qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context)
{
    const char*& current_path = file_globals.user_stream_current_filename;
    if (current_path && strcmp(current_path, path) == 0) {
        qel_stream_wrapper_log_error(wrapper, options, "infinite recursion prevented");
        return nullptr;
    }
    const bool local_include = options & QEL_OPEN_FOR_INCLUDE && !wrapper->is_url;
    temporarily opening(current_path, path);
    include_protection protection(local_include);
    qel_stream* stream = open_object(wrapper, path, mode, options, opened_path, context);
    if (stream && local_include) stream->wrapperthis = wrapper;
    return stream;
}

// --- Folders

ssize_t read_name(qel_stream* stream, char* buffer, size_t count)
{
    if (count != sizeof(qel_stream_dirent)) return -1;
    qval result;
    call(object_of(stream), "dir_readdir", &result, {});
    vorn_string* name = result.type == QVAL_TYPE_FALSE || result.type == QVAL_TYPE_NULL ? nullptr : qval_try_get_string_func(&result);
    qval_release(&result);
    if (!name) return 0;
    const ssize_t size = streams::fill_entry(buffer, name->val);
    vorn_string_release(name);
    return size;
}

int close_directory(qel_stream* stream, int)
{
    vorn_object* object = object_of(stream);
    if (!(executor_globals.flags & VORN_EXECUTOR_GIVEN_UP)) is_true(object, "dir_closedir", {}, if_missing::accept);
    vorn_object_release(object);
    return 0;
}

int rewind_directory(qel_stream* stream, int64_t, int, int64_t* new_offset)
{
    is_true(object_of(stream), "dir_rewinddir", {}, if_missing::accept);
    *new_offset = 0;
    return 0;
}

constexpr qel_stream_ops user_directory_ops = { .read = read_name, .close = close_directory, .label = "user-space-dir", .seek = rewind_directory };

qel_stream* open_directory(qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string**, qel_stream_context* context)
{
    vorn_object* object = make_object(wrapper, context);
    if (!object) return nullptr;
    if (is_true(object, "dir_opendir", { script::of(path), script::of(int64_t(options)) }, if_missing::accept))
        return stream_over(&user_directory_ops, object, mode);
    qel_stream_wrapper_log_error(wrapper, options, "\"%s::dir_opendir\" call failed", class_name(object));
    vorn_object_release(object);
    return nullptr;
}

// --- Operations on paths

int change_path(qel_stream_wrapper* wrapper, qel_stream_context* context, const char* method, std::initializer_list<qval> arguments)
{
    vorn_object* object = make_object(wrapper, context);
    if (!object) {
        for (qval argument : arguments) qval_release(&argument);
        return 0;
    }
    const bool changed = is_true(object, method, arguments);
    vorn_object_release(object);
    return changed;
}

int delete_path(qel_stream_wrapper* wrapper, const char* path, int, qel_stream_context* context)
{
    return change_path(wrapper, context, "unlink", { script::of(path) });
}

int rename_path(qel_stream_wrapper* wrapper, const char* from, const char* to, int, qel_stream_context* context)
{
    return change_path(wrapper, context, "rename", { script::of(from), script::of(to) });
}

int make_directory(qel_stream_wrapper* wrapper, const char* path, int mode, int options, qel_stream_context* context)
{
    return change_path(wrapper, context, "mkdir", { script::of(path), script::of(int64_t(mode)), script::of(int64_t(options)) });
}

int remove_directory(qel_stream_wrapper* wrapper, const char* path, int options, qel_stream_context* context)
{
    return change_path(wrapper, context, "rmdir", { script::of(path), script::of(int64_t(options)) });
}

int change_metadata(qel_stream_wrapper* wrapper, const char* path, int option, void* value, qel_stream_context* context)
{
    qval argument;
    switch (option) {
    case QEL_STREAM_META_TOUCH:
        qval_set_new_array(&argument, 2);
        if (const auto* times = static_cast<utimbuf*>(value)) {
            add_next_index_long(&argument, times->modtime);
            add_next_index_long(&argument, times->actime);
        }
        break;
    case QEL_STREAM_META_OWNER_NAME:
    case QEL_STREAM_META_GROUP_NAME: argument = script::of(static_cast<const char*>(value)); break;
    case QEL_STREAM_META_OWNER:
    case QEL_STREAM_META_GROUP:
    case QEL_STREAM_META_ACCESS: argument = script::of(*static_cast<int64_t*>(value)); break;
    default: vorn_value_error("Unknown option %d for stream_metadata", option); return 0;
    }
    return change_path(wrapper, context, "stream_metadata", { script::of(path), script::of(int64_t(option)), argument });
}

int stat_path(qel_stream_wrapper* wrapper, const char* path, int flags, qel_stream_statbuf* buffer, qel_stream_context* context)
{
    vorn_object* object = make_object(wrapper, context);
    if (!object) return -1;
    qval result;
    call(object, "url_stat", &result, { script::of(path), script::of(int64_t(flags)) },
        flags & QEL_STREAM_URL_STAT_QUIET ? if_missing::accept : if_missing::warn);
    const bool known = read_status(&result, buffer);
    qval_release(&result);
    vorn_object_release(object);
    return known ? 0 : -1;
}

constexpr qel_stream_wrapper_ops user_wrapper_ops = {
    .stream_opener = open_stream,
    .url_stat = stat_path,
    .dir_opener = open_directory,
    .label = "user-space",
    .unlink = delete_path,
    .rename = rename_path,
    .stream_mkdir = make_directory,
    .stream_rmdir = remove_directory,
    .stream_metadata = change_metadata,
};

// --- What scripts can do

enum { script_is_url = 1 };

bool stream_wrapper_register(vorn_string* protocol, vorn_string* class_name, int64_t flags)
{
    vorn_class_entry* ce = vorn_lookup_class(class_name);
    if (!ce) {
        if (!executor_globals.exception) vorn_argument_type_error(2, "must be a valid class name, %s given", class_name->val);
        return false;
    }
    auto* record = static_cast<user_wrapper*>(_ecalloc(1, sizeof(user_wrapper)));
    record->wrapper = { &user_wrapper_ops, record, flags & script_is_url ? 1 : 0 };
    record->ce = ce;
    if (qel_register_url_stream_wrapper_volatile(protocol, &record->wrapper) == 0) {
        record->next = user_wrappers;
        user_wrappers = record;
        return true;
    }
    _efree(record);
    if (vorn_hash_exists(_qel_stream_get_url_stream_wrappers_hash(), protocol))
        qel_error_docref(nullptr, E_WARNING, "Protocol %s:// is already defined.", protocol->val);
    else
        qel_error_docref(
            nullptr, E_WARNING, "Invalid protocol scheme specified. Unable to register wrapper class %s to %s://", ce->name->val, protocol->val);
    return false;
}

bool stream_wrapper_unregister(vorn_string* protocol)
{
    if (qel_unregister_url_stream_wrapper_volatile(protocol) == 0) return true;
    qel_error_docref(nullptr, E_WARNING, "Unable to unregister %s://", protocol->val);
    return false;
}

bool stream_wrapper_restore(vorn_string* protocol)
{
    auto* original = static_cast<qel_stream_wrapper*>(vorn_hash_find_ptr(qel_stream_get_url_stream_wrappers_hash_global(), protocol));
    if (!original) {
        qel_error_docref(nullptr, E_WARNING, "%s:// never existed, nothing to restore", protocol->val);
        return false;
    }
    if (vorn_hash_find_ptr(_qel_stream_get_url_stream_wrappers_hash(), protocol) == original) {
        qel_error_docref(nullptr, E_NOTICE, "%s:// was never changed, nothing to restore", protocol->val);
        return true;
    }
    qel_unregister_url_stream_wrapper_volatile(protocol); // an own one, or none
    return qel_register_url_stream_wrapper_volatile(protocol, original) == 0;
}

constexpr constant_row constants[] = {
    { "STREAM_USE_PATH", QEL_OPEN_USE_PATH },
    { "STREAM_IGNORE_URL", QEL_OPEN_IGNORE_URL },
    { "STREAM_REPORT_ERRORS", QEL_OPEN_REPORT_ERRORS },
    { "STREAM_MUST_SEEK", QEL_OPEN_MUST_SEEK },
    { "STREAM_URL_STAT_LINK", QEL_STREAM_URL_STAT_LINK },
    { "STREAM_URL_STAT_QUIET", QEL_STREAM_URL_STAT_QUIET },
    { "STREAM_MKDIR_RECURSIVE", QEL_STREAM_MKDIR_RECURSIVE },
    { "STREAM_IS_URL", script_is_url },
    { "STREAM_OPTION_BLOCKING", QEL_STREAM_OPTION_BLOCKING },
    { "STREAM_OPTION_READ_TIMEOUT", QEL_STREAM_OPTION_READ_TIMEOUT },
    { "STREAM_OPTION_READ_BUFFER", QEL_STREAM_OPTION_READ_BUFFER },
    { "STREAM_OPTION_WRITE_BUFFER", QEL_STREAM_OPTION_WRITE_BUFFER },
    { "STREAM_BUFFER_NONE", QEL_STREAM_BUFFER_NONE },
    { "STREAM_BUFFER_LINE", QEL_STREAM_BUFFER_LINE },
    { "STREAM_BUFFER_FULL", QEL_STREAM_BUFFER_FULL },
    { "STREAM_CAST_AS_STREAM", QEL_STREAM_AS_STDIO },
    { "STREAM_CAST_FOR_SELECT", QEL_STREAM_AS_FD_FOR_SELECT },
    { "STREAM_META_TOUCH", QEL_STREAM_META_TOUCH },
    { "STREAM_META_OWNER", QEL_STREAM_META_OWNER },
    { "STREAM_META_OWNER_NAME", QEL_STREAM_META_OWNER_NAME },
    { "STREAM_META_GROUP", QEL_STREAM_META_GROUP },
    { "STREAM_META_GROUP_NAME", QEL_STREAM_META_GROUP_NAME },
    { "STREAM_META_ACCESS", QEL_STREAM_META_ACCESS },
};

} // namespace

extern constexpr vorn_function_entry user_wrapper_functions[] = {
    fn<"stream_wrapper_register(string $protocol, string $class, int $flags = 0): bool", stream_wrapper_register>,
    fn<"stream_register_wrapper(string $protocol, string $class, int $flags = 0): bool", stream_wrapper_register>,
    fn<"stream_wrapper_unregister(string $protocol): bool", stream_wrapper_unregister>,
    fn<"stream_wrapper_restore(string $protocol): bool", stream_wrapper_restore>,
    {},
};

void streams::release_user_wrappers()
{
    while (user_wrapper* record = user_wrappers) {
        user_wrappers = record->next;
        _efree(record);
    }
}

int qel_user_streams_module_startup(int, int module_number)
{
    register_constants(constants, module_number);
    return 0;
}
