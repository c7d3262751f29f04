/* Contexts, filters and the state of streams, as scripts see them. */
#include <string.h>
#include <unistd.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/engine.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/owned.h"
#include "ext/standard/files/files.h"
#include "main/errors.h"
#include "main/paths.h"

namespace {

using files::stream_of;

// --- Contexts

/// The script's callable, held: it can give the context another notifier while it runs.
void call_user_notifier(
    qel_stream_context* context, int code, int severity, const char* message, int message_code, size_t bytes_so_far, size_t bytes_max, void*)
{
    qval callable, result, arguments[6];
    qval_copy(&callable, &context->notifier->ptr);
    qval_set_int(&arguments[0], code);
    qval_set_int(&arguments[1], severity);
    qval_set_null(&arguments[2]);
    if (message) qval_set_text(&arguments[2], message);
    qval_set_int(&arguments[3], message_code);
    qval_set_int(&arguments[4], int64_t(bytes_so_far));
    qval_set_int(&arguments[5], int64_t(bytes_max));
    const bool had_exception = executor_globals.exception;
    if (call_user_function(nullptr, &callable, &result, 6, arguments) != 0) {
        if (!had_exception && !executor_globals.exception) qel_error_docref(nullptr, E_WARNING, "Failed to call user notifier");
    } else {
        qval_release(&result);
    }
    qval_release(&arguments[2]);
    qval_release(&callable);
}

void release_callable(qel_stream_notifier* notifier) { qval_clear(&notifier->ptr); }

/// [wrapper => [option => value]]; false after throwing. What stands before the fault is kept. Both levels are held: an option's old value can
/// be an object whose destructor changes a variable that the array refers to.
bool apply_options(qel_stream_context* context, vorn_array* options)
{
    const array_ref all(vorn_array_hold(options));
    for (vorn_element wrapper : elements(options)) {
        qval* values = qval_deref(const_cast<qval*>(&wrapper.val));
        if (!wrapper.key || values->type != QVAL_TYPE_ARRAY) {
            vorn_value_error("Options should have the form [\"wrappername\"][\"optionname\"] = $value");
            return false;
        }
        const array_ref own(vorn_array_hold(values->arr));
        for (vorn_element option : elements(own))
            if (option.key) qel_stream_context_set_option(context, wrapper.key->val, option.key->val, const_cast<qval*>(&option.val));
    }
    return true;
}

bool apply_parameters(qel_stream_context* context, vorn_array* parameters)
{
    if (qval* callable = vorn_hash_str_find(parameters, "notification", strlen("notification"))) {
        qval kept;
        vorn_keep_callable(&kept, callable);
        qel_stream_notifier* old = context->notifier;
        context->notifier = qel_stream_notification_alloc();
        context->notifier->callback = call_user_notifier;
        context->notifier->dtor = release_callable;
        qval_copy_value(&context->notifier->ptr, &kept);
        if (old) qel_stream_notification_free(old);
    }
    qval* options = vorn_hash_str_find(parameters, "options", strlen("options"));
    if (!options) return true;
    options = qval_deref(options);
    if (options->type == QVAL_TYPE_ARRAY) return apply_options(context, options->arr);
    vorn_type_error("Invalid stream/context parameter");
    return false;
}

/// Of a context, or of a stream, which gets one if it has none. Null after throwing.
qel_stream_context* context_of(vorn_resource* handle)
{
    if (void* context = vorn_fetch_resource(handle, nullptr, qel_le_stream_context())) return static_cast<qel_stream_context*>(context);
    auto* stream = static_cast<qel_stream*>(vorn_fetch_resource2(handle, nullptr, qel_file_le_stream(), qel_file_le_pstream()));
    if (!stream) {
        vorn_argument_type_error(1, "must be a valid stream/context");
        return nullptr;
    }
    if (!stream->ctx) stream->ctx = qel_stream_context_alloc()->res;
    return qel_stream_get_context(stream);
}

vorn_resource* stream_context_create(vorn_array* options, vorn_array* parameters)
{
    qel_stream_context* context = qel_stream_context_alloc();
    if (options) apply_options(context, options);
    if (parameters) apply_parameters(context, parameters);
    return context->res;
}

vorn_array* stream_context_get_options(vorn_resource* handle)
{
    const qel_stream_context* context = context_of(handle);
    return context ? vorn_array_hold(context->options.arr) : nullptr;
}

bool stream_context_set_option(vorn_resource* handle, qval* wrapper_or_options, vorn_string* option_name, qval* value)
{
    qel_stream_context* context = context_of(handle);
    if (!context) return false;
    const auto refuse = [](uint32_t number, const char* what, const char* type) {
        vorn_argument_value_error(number, "%s when argument #2 ($wrapper_or_options) is %s", what, type);
        return false;
    };
    if (wrapper_or_options->type == QVAL_TYPE_ARRAY) {
        if (option_name) return refuse(3, "must be null", "an array");
        if (value) return refuse(4, "cannot be provided", "an array");
        return apply_options(context, wrapper_or_options->arr);
    }
    if (!option_name) return refuse(3, "cannot be null", "a string");
    if (!value) return refuse(4, "must be provided", "a string");
    return qel_stream_context_set_option(context, wrapper_or_options->str->val, option_name->val, value) == 0;
}

bool stream_context_set_params(vorn_resource* handle, vorn_array* parameters)
{
    qel_stream_context* context = context_of(handle);
    return context && apply_parameters(context, parameters);
}

vorn_array* stream_context_get_params(vorn_resource* handle)
{
    const qel_stream_context* context = context_of(handle);
    if (!context) return nullptr;
    qval result, shared;
    qval_set_new_array(&result, 0);
    qel_stream_notifier* notifier = context->notifier;
    if (notifier && notifier->callback == call_user_notifier && notifier->ptr.type != QVAL_TYPE_UNDEF) {
        qval_copy(&shared, vorn_callable_as_given(&notifier->ptr));
        add_assoc_qval(&result, "notification", &shared);
    }
    qval_copy(&shared, &context->options);
    add_assoc_qval(&result, "options", &shared);
    return result.arr;
}

vorn_resource* stream_context_get_default(vorn_array* options)
{
    qel_stream_context* context = files::default_context();
    if (options && !apply_options(context, options)) return nullptr;
    context->res->header.refcount++;
    return context->res;
}

// --- Filters

enum { filter_read = 1, filter_write = 2 };

int chains_of(const qel_stream* stream)
{
    return (strpbrk(stream->mode, "r+") ? filter_read : 0) | (strpbrk(stream->mode, "wa+") ? filter_write : 0);
}

template <auto Attach> vorn_resource* attach_filter(vorn_resource* handle, vorn_string* name, int64_t mode, qval* parameters)
{
    qel_stream* stream = stream_of(handle);
    if (!stream) return nullptr;
    const int64_t chains = mode & (filter_read | filter_write) ? mode : chains_of(stream);
    stream_hold hold(stream);
    qel_stream_filter* filter = nullptr;
    for (const int which : { filter_read, filter_write }) {
        if (!(chains & which)) continue;
        filter = qel_stream_filter_create(name->val, parameters, stream->is_persistent);
        if (!filter) return nullptr;
        if (Attach(which == filter_read ? &stream->readfilters : &stream->writefilters, filter) != 0) {
            qel_stream_filter_remove(filter, 1);
            return nullptr;
        }
    }
    if (!filter) return nullptr;
    filter->res = vorn_register_resource(filter, qel_file_le_stream_filter());
    filter->res->header.refcount++; // the filter's own hold
    return filter->res;
}

bool stream_filter_remove(vorn_resource* handle)
{
    auto* filter = static_cast<qel_stream_filter*>(vorn_fetch_resource(handle, "stream filter", qel_file_le_stream_filter()));
    if (!filter) return false;
    const auto refuse = [] {
        qel_error_docref(nullptr, E_WARNING, "Unable to flush filter, not removing");
        return false;
    };
    if (!filter->chain) return refuse();
    stream_hold hold(filter->chain->stream);
    const int status = _qel_stream_filter_flush(filter, 1);
    if (handle->ptr != filter) return true; // script code has done it meanwhile
    if (status != 0) return refuse();
    vorn_list_close(handle);
    qel_stream_filter_remove(filter, 1);
    return true;
}

// --- Content

bool seek_to(qel_stream* stream, int64_t offset)
{
    if (_qel_stream_seek(stream, offset, SEEK_SET) >= 0) return true;
    qel_error_docref(nullptr, E_WARNING, "Failed to seek to position %ld in the stream", long(offset));
    return false;
}

vorn_string* stream_get_contents(vorn_resource* handle, std::optional<int64_t> length, int64_t offset)
{
    if (length && *length < -1) {
        vorn_argument_value_error(2, "must be greater than or equal to -1");
        return nullptr;
    }
    qel_stream* stream = stream_of(handle);
    if (!stream) return nullptr;
    stream_hold hold(stream);
    const int64_t position = _qel_stream_tell(stream);
    if (offset >= 0 && position >= 0 && position != offset && !seek_to(stream, offset)) return nullptr;
    vorn_string* content = _qel_stream_copy_to_mem(stream, size_t(length.value_or(-1)), 0);
    return content ? content : vorn_empty_string;
}

std::optional<int64_t> stream_copy_to_stream(vorn_resource* from, vorn_resource* to, std::optional<int64_t> length, int64_t offset)
{
    qel_stream* source = stream_of(from);
    qel_stream* destination = source ? stream_of(to) : nullptr;
    if (!destination) return {};
    stream_hold hold(source), hold_too(destination);
    if (offset > 0 && !seek_to(source, offset)) return {};
    size_t copied;
    if (_qel_stream_copy_to_stream_ex(source, destination, length ? size_t(*length) : QEL_STREAM_COPY_ALL, &copied) != 0) return {};
    return int64_t(copied);
}

vorn_string* stream_get_line(vorn_resource* handle, int64_t length, vorn_string* ending)
{
    if (length < 0) {
        vorn_argument_value_error(2, "must be greater than or equal to 0");
        return nullptr;
    }
    qel_stream* stream = stream_of(handle);
    return stream ? qel_stream_get_record(stream, length ? size_t(length) : 8192, ending->val, ending->len) : nullptr;
}

// --- State

vorn_array* stream_get_meta_data(vorn_resource* handle)
{
    qel_stream* stream = stream_of(handle);
    if (!stream) return nullptr;
    stream_hold hold(stream);
    qval data;
    qval_set_new_array(&data, 8);
    if (_qel_stream_set_option(stream, QEL_STREAM_OPTION_META_DATA, 0, &data) != QEL_STREAM_OPTION_RETURN_OK) {
        add_assoc_bool(&data, "timed_out", false);
        add_assoc_bool(&data, "blocked", true);
        add_assoc_bool(&data, "eof", _qel_stream_eof(stream));
    }
    if (stream->wrapperdata.type != QVAL_TYPE_UNDEF) {
        qval shared;
        qval_copy(&shared, &stream->wrapperdata);
        add_assoc_qval(&data, "wrapper_data", &shared);
    }
    if (stream->wrapper) add_assoc_string(&data, "wrapper_type", stream->wrapper->wops->label);
    add_assoc_string(&data, "stream_type", stream->ops->label);
    add_assoc_string(&data, "mode", stream->mode);
    add_assoc_long(&data, "unread_bytes", stream->writepos - stream->readpos);
    add_assoc_bool(&data, "seekable", stream->ops->seek && !(stream->flags & QEL_STREAM_FLAG_NO_SEEK));
    if (stream->orig_path) add_assoc_string(&data, "uri", stream->orig_path);
    return data.arr;
}

bool stream_set_blocking(vorn_resource* handle, bool enable)
{
    qel_stream* stream = stream_of(handle);
    return stream && _qel_stream_set_option(stream, QEL_STREAM_OPTION_BLOCKING, enable, nullptr) != -1;
}

bool stream_set_timeout(vorn_resource* handle, int64_t seconds, int64_t microseconds)
{
    qel_stream* stream = stream_of(handle);
    timeval timeout = { 0, microseconds % 1000000 };
    if (__builtin_add_overflow(seconds, microseconds / 1000000, &timeout.tv_sec)) timeout.tv_sec = seconds < 0 ? INT64_MIN : INT64_MAX;
    return stream && _qel_stream_set_option(stream, QEL_STREAM_OPTION_READ_TIMEOUT, 0, &timeout) == QEL_STREAM_OPTION_RETURN_OK;
}

template <int Option> int64_t set_buffer(vorn_resource* handle, int64_t size)
{
    qel_stream* stream = stream_of(handle);
    if (!stream) return -1;
    auto length = size_t(size);
    return _qel_stream_set_option(stream, Option, size ? QEL_STREAM_BUFFER_FULL : QEL_STREAM_BUFFER_NONE, size ? &length : nullptr) == 0 ? 0 : -1;
}

int64_t stream_set_chunk_size(vorn_resource* handle, int64_t size)
{
    if (size <= 0 || size > INT32_MAX) {
        vorn_argument_value_error(2, size <= 0 ? "must be greater than 0" : "is too large");
        return -1;
    }
    qel_stream* stream = stream_of(handle);
    const int old = stream ? _qel_stream_set_option(stream, QEL_STREAM_OPTION_CHUNK_SIZE, int(size), nullptr) : -1;
    return old > 0 ? old : -1;
}

bool stream_is_local(qval* stream_or_path)
{
    const qel_stream_wrapper* wrapper;
    if (stream_or_path->type == QVAL_TYPE_RESOURCE) {
        const qel_stream* stream = stream_of(stream_or_path->res);
        wrapper = stream ? stream->wrapper : nullptr;
    } else {
        const string_ref path(qval_try_get_string_func(stream_or_path));
        if (!path) return false;
        wrapper = qel_stream_locate_url_wrapper(path->val, nullptr, 0);
    }
    return wrapper && !wrapper->is_url;
}

bool stream_isatty(vorn_resource* handle)
{
    qel_stream* stream = stream_of(handle);
    if (!stream) return false;
    stream_hold hold(stream);
    for (const int kind : { QEL_STREAM_AS_FD_FOR_SELECT, QEL_STREAM_AS_FD }) {
        int descriptor = -1;
        if (_qel_stream_cast(stream, kind, nullptr, 0) != 0) continue;
        _qel_stream_cast(stream, kind | QEL_STREAM_CAST_INTERNAL, reinterpret_cast<void**>(&descriptor), 0);
        return isatty(descriptor);
    }
    return false;
}

bool stream_supports_lock(vorn_resource* handle)
{
    qel_stream* stream = stream_of(handle);
    return stream && _qel_stream_set_option(stream, QEL_STREAM_OPTION_LOCKING, 0, QEL_STREAM_LOCK_SUPPORTED) == 0;
}

template <auto Registry> vorn_array* names_in()
{
    vorn_array* names = vorn_new_array(8);
    for (vorn_element entry : elements(Registry())) {
        qval name;
        qval_set_string(&name, vorn_string_hold(entry.key));
        vorn_hash_next_index_insert(names, &name);
    }
    return names;
}

vorn_string* stream_resolve_include_path(path filename)
{
    vorn_string* found = vorn_resolve_path(filename, filename.string->len);
    if (!found || qel_check_open_basedir_ex(found->val, false) == 0) return found;
    vorn_string_release(found);
    return nullptr;
}

} // namespace

extern constexpr vorn_function_entry stream_control_functions[] = {
    fn<"stream_context_create(?array $options = null, ?array $params = null)", stream_context_create>,
    fn<"stream_context_get_options($stream_or_context): array", stream_context_get_options>,
    fn<"stream_context_set_option($context, array|string $wrapper_or_options, ?string $option_name = null, mixed $value = ?): bool",
        stream_context_set_option>,
    fn<"stream_context_set_params($context, array $params): bool", stream_context_set_params>,
    fn<"stream_context_get_params($context): array", stream_context_get_params>,
    fn<"stream_context_get_default(?array $options = null)", stream_context_get_default>,
    fn<"stream_context_set_default(array $options)", stream_context_get_default>,
    fn<"stream_filter_prepend($stream, string $filter_name, int $mode = 0, mixed $params = ?)", attach_filter<qel_stream_filter_prepend_ex>>,
    fn<"stream_filter_append($stream, string $filter_name, int $mode = 0, mixed $params = ?)", attach_filter<qel_stream_filter_append_ex>>,
    fn<"stream_filter_remove($stream_filter): bool", stream_filter_remove>,
    fn<"stream_get_contents($stream, ?int $length = null, int $offset = -1): string|false", stream_get_contents>,
    fn<"stream_copy_to_stream($from, $to, ?int $length = null, int $offset = 0): int|false", stream_copy_to_stream>,
    fn<"stream_get_line($stream, int $length, string $ending = \"\"): string|false", stream_get_line>,
    fn<"stream_get_meta_data($stream): array", stream_get_meta_data>,
    fn<"socket_get_status($stream): array", stream_get_meta_data>,
    fn<"stream_set_blocking($stream, bool $enable): bool", stream_set_blocking>,
    fn<"socket_set_blocking($stream, bool $enable): bool", stream_set_blocking>,
    fn<"stream_set_timeout($stream, int $seconds, int $microseconds = 0): bool", stream_set_timeout>,
    fn<"socket_set_timeout($stream, int $seconds, int $microseconds = 0): bool", stream_set_timeout>,
    fn<"stream_set_write_buffer($stream, int $size): int", set_buffer<QEL_STREAM_OPTION_WRITE_BUFFER>>,
    fn<"set_file_buffer($stream, int $size): int", set_buffer<QEL_STREAM_OPTION_WRITE_BUFFER>>,
    fn<"stream_set_read_buffer($stream, int $size): int", set_buffer<QEL_STREAM_OPTION_READ_BUFFER>>,
    fn<"stream_set_chunk_size($stream, int $size): int", stream_set_chunk_size>,
    fn<"stream_is_local($stream): bool", stream_is_local>,
    fn<"stream_isatty($stream): bool", stream_isatty>,
    fn<"stream_supports_lock($stream): bool", stream_supports_lock>,
    fn<"stream_get_wrappers(): array", names_in<_qel_stream_get_url_stream_wrappers_hash>>,
    fn<"stream_get_transports(): array", names_in<qel_stream_xport_get_hash>>,
    fn<"stream_resolve_include_path(string $filename): string|false", stream_resolve_include_path>,
    {},
};
