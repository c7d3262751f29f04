/* Contexts: the options that wrappers read, by wrapper and name, and the notifier that hears how a transfer goes. */
#include <string.h>

#include "Vorn/api/resources.h"
#include "main/streams/globals.h"
#include "main/streams/internal.h"

qel_stream_context* qel_stream_context_alloc()
{
    auto* context = static_cast<qel_stream_context*>(_ecalloc(1, sizeof(qel_stream_context)));
    qval_set_empty_array(&context->options);
    context->res = vorn_register_resource(context, qel_le_stream_context());
    return context;
}

void qel_stream_context_free(qel_stream_context* context)
{
    if (file_globals.default_context == context) file_globals.default_context = nullptr; // scripts still close their streams
    qval_clear(&context->options);
    if (qel_stream_notifier* notifier = context->notifier) {
        context->notifier = nullptr;
        qel_stream_notification_free(notifier);
    }
    _efree(context);
}

qel_stream_context* qel_stream_context_set(qel_stream* stream, qel_stream_context* context)
{
    vorn_resource* old = stream->ctx;
    auto* old_context = old ? static_cast<qel_stream_context*>(old->ptr) : nullptr;
    stream->ctx = context ? context->res : nullptr;
    if (context) context->res->header.refcount++;
    if (old) vorn_list_delete(old);
    return old_context;
}

qval* qel_stream_context_get_option(qel_stream_context* context, const char* wrapper, const char* option)
{
    if (context->options.type != QVAL_TYPE_ARRAY) return nullptr;
    qval* options = vorn_hash_str_find(context->options.arr, wrapper, strlen(wrapper));
    if (options) options = qval_deref(options);
    return options && options->type == QVAL_TYPE_ARRAY ? vorn_hash_str_find(options->arr, option, strlen(option)) : nullptr;
}

int qel_stream_context_set_option(qel_stream_context* context, const char* wrapper, const char* option, qval* value)
{
    qval copy;
    qval_copy_deref(&copy, value);
    vorn_array* all = vorn_array_separate(&context->options);
    qval* options = vorn_hash_str_find(all, wrapper, strlen(wrapper));
    if (options) options = qval_deref(options);
    if (!options || options->type != QVAL_TYPE_ARRAY) {
        qval fresh;
        qval_set_new_array(&fresh, 0);
        options = vorn_hash_str_update(all, wrapper, strlen(wrapper), &fresh);
    }
    vorn_hash_str_update(vorn_array_separate(options), option, strlen(option), &copy);
    return 0;
}

qel_stream_notifier* qel_stream_notification_alloc() { return static_cast<qel_stream_notifier*>(_ecalloc(1, sizeof(qel_stream_notifier))); }

void qel_stream_notification_free(qel_stream_notifier* notifier)
{
    if (notifier->dtor) notifier->dtor(notifier);
    _efree(notifier);
}

void qel_stream_notification_notify(
    qel_stream_context* context, int code, int severity, const char* message, int message_code, size_t bytes_so_far, size_t bytes_max, void* extra)
{
    if (context && context->notifier) context->notifier->callback(context, code, severity, message, message_code, bytes_so_far, bytes_max, extra);
}

void streams::start_progress(qel_stream* stream, size_t expected)
{
    qel_stream_context* context = qel_stream_get_context(stream);
    qel_stream_notifier* notifier = context ? context->notifier : nullptr;
    if (!notifier) return;
    notifier->progress = 0;
    notifier->progress_max = expected;
    notifier->mask |= QEL_STREAM_NOTIFIER_PROGRESS;
    stream->flags |= QEL_STREAM_FLAG_PROGRESS;
    qel_stream_notification_notify(context, STREAM_NOTIFY_PROGRESS, STREAM_NOTIFY_SEVERITY_INFO, nullptr, 0, 0, expected, nullptr);
    if (qel_stream_has_buffered(stream)) add_progress(stream, size_t(stream->writepos - stream->readpos));
}

void streams::add_progress(const qel_stream* stream, size_t bytes)
{
    if (!(stream->flags & QEL_STREAM_FLAG_PROGRESS)) return;
    qel_stream_context* context = qel_stream_get_context(stream);
    qel_stream_notifier* notifier = context ? context->notifier : nullptr;
    if (!notifier || !(notifier->mask & QEL_STREAM_NOTIFIER_PROGRESS)) return;
    notifier->progress += bytes;
    qel_stream_notification_notify(
        context, STREAM_NOTIFY_PROGRESS, STREAM_NOTIFY_SEVERITY_INFO, nullptr, 0, notifier->progress, notifier->progress_max, nullptr);
}
