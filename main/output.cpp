/* The output layer: the stack of buffers and the way of bytes through it.

   `deliver` is the way down: each handler gets what the one above it produced, and what leaves the lowest goes to the front end.
   A handler whose function fails is disabled: its bytes and all that follow pass it by. That also happens when a fatal error or exit
   leaves the function by a long jump, so the end of the request finds a stack that works and loses nothing. */
#include "main/output.h"

#include <stdio.h>
#include <stdlib.h>

#include <utility>

#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/language/highlight.h"
#include "Vorn/language/source.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/sapi.h"
#include "main/services.h"

output_globals_record output_globals;

namespace {

constexpr char reference[] = "ref.outcontrol", default_handler_name[] = "default output handler", null_handler_name[] = "null output handler";
constexpr size_t page = 4096, default_buffer_size = 4 * page;

vorn_array aliases, conflicts, reverse_conflicts;

size_t write_to_stderr(const char* bytes, size_t length)
{
    fwrite(bytes, 1, length, stderr);
    return length;
}
size_t write_to_stdout(const char* bytes, size_t length)
{
    fwrite(bytes, 1, length, stdout);
    return length;
}

// --- Contexts: what a handler receives and what it gave

void drop(qel_output_buffer& buffer)
{
    if (buffer.owned) _efree(buffer.data);
    buffer = {};
}
qel_output_context make_context(int operation, const char* bytes = nullptr, size_t length = 0)
{
    return { operation, { const_cast<char*>(bytes), length, length, 0 }, {} };
}
void pass(qel_output_context& context)
{
    context.out = context.in;
    context.in = {};
}
/// The output of one handler becomes the input of the next.
void swap(qel_output_context& context)
{
    drop(context.in);
    context.in = context.out;
    context.out = {};
}
void release(qel_output_context& context)
{
    drop(context.in);
    drop(context.out);
}

// --- The stack

qel_output_handler* handler_at(int level) { return static_cast<qel_output_handler**>(output_globals.handlers.elements)[level]; }
void set_active_to_top() { output_globals.active = output_globals.handlers.top ? handler_at(output_globals.handlers.top - 1) : nullptr; }

size_t size_for(size_t chunk_size) { return chunk_size > 1 ? chunk_size / page * page + page : default_buffer_size; }

/// The short way of nearly all output: the buffer has room, and the handler's function is not due.
bool only_collects(const qel_output_handler* handler, size_t length)
{
    const size_t used = handler->buffer.used + length;
    return used < handler->buffer.size && (!handler->chunk_size || used < handler->chunk_size) && !(handler->flags & QEL_OUTPUT_HANDLER_DISABLED);
}

void make_room(qel_output_handler* handler, size_t length)
{
    qel_output_buffer& buffer = handler->buffer;
    size_t more = size_for(handler->chunk_size);
    const size_t needed = size_for(length - (buffer.size - buffer.used));
    if (needed > more) more = needed;
    if (buffer.size > 256 * page && buffer.size / 4 > more) more = buffer.size / 4 / page * page; // a long text is not copied at every step
    buffer.data = static_cast<char*>(_safe_erealloc(buffer.data, 1, buffer.size, more));
    buffer.size += more;
}

/// A long page passes through buffers in its own block, to which little is added in front. What is left in `bytes` is to be dropped.
bool take_block(qel_output_buffer& buffer, qel_output_buffer& bytes)
{
    if (!bytes.owned || bytes.size - bytes.used < buffer.used) return false;
    if (buffer.used) {
        memmove(bytes.data + buffer.used, bytes.data, bytes.used);
        memcpy(bytes.data, buffer.data, buffer.used);
    }
    const qel_output_buffer emptied = { buffer.data, buffer.size, 0, buffer.data != nullptr };
    buffer = { bytes.data, bytes.size, buffer.used + bytes.used, 0 };
    bytes = emptied;
    return true;
}

void send(const qel_output_buffer& bytes);

/// True when the handler's function is due. While an exception is on its way, nothing can be called.
bool append(qel_output_handler* handler, qel_output_buffer& bytes)
{
    if (!bytes.used) return false;
    output_globals.flags |= QEL_OUTPUT_WRITTEN;
    qel_output_buffer& buffer = handler->buffer;
    if (buffer.size - buffer.used > bytes.used || !take_block(buffer, bytes)) {
        if (buffer.size - buffer.used <= bytes.used && !guarded([&] { make_room(handler, bytes.used); })) {
            // The page cannot be put together, but it can be sent in pieces. What a script is just printing is not yet part of it.
            if (qel_output_send_plain_buffers() > handler->level && bytes.owned) send(bytes);
            vorn_bailout();
        }
        memcpy(buffer.data + buffer.used, bytes.data, bytes.used);
        buffer.used += bytes.used;
    }
    return handler->chunk_size && buffer.used >= handler->chunk_size && !output_globals.running && !executor_globals.exception;
}

void copy_contents(qval* text, const qel_output_handler* handler)
{
    const char* bytes = handler->buffer.data ? handler->buffer.data : ""; // a disabled handler has no buffer
    qval_set_new_string(text, vorn_string_init(bytes, handler->buffer.used, false));
}

/// Fatal. The layer is taken down first, so that the message is printed at once. The running handler's function is still on the stack:
/// its record stays until the request's memory goes.
void qel_output_reentry_error()
{
    qel_output_deactivate();
    qel_error_docref(reference, E_ERROR, "Cannot use output buffering in output buffering display handlers");
}

enum class outcome { output, no_data, failure };

outcome call_script_handler(qel_output_handler* handler, qel_output_context& context)
{
    qel_output_user_handler* user = handler->func.user;
    qval arguments[2], result;
    copy_contents(&arguments[0], handler);
    qval_set_int(&arguments[1], context.op);
    qval_set_undef(&result);
    user->call.params = arguments;
    user->call.param_count = 2;
    const int status = vorn_fcall_info_call(&user->call, &user->cache, &result, nullptr);
    qval_release(&arguments[0]);
    const uint8_t type = qval_deref(&result)->type;
    if (status != 0 || type == QVAL_TYPE_UNDEF || type == QVAL_TYPE_FALSE) return outcome::failure;
    if (type == QVAL_TYPE_TRUE) return outcome::no_data;
    const string_ref text(qval_get_string(&result));
    qval_release(&result);
    if (executor_globals.exception) return outcome::failure; // an object that cannot be a string
    if (!text->len) return outcome::no_data;
    context.out = { _estrndup(text->val, text->len), text->len, text->len, 1 };
    return outcome::output;
}

outcome call_native_handler(qel_output_handler* handler, const qel_output_buffer& collected, qel_output_context& context)
{
    drop(context.in);
    context.in = { collected.data, collected.size, collected.used, 0 };
    if (handler->func.internal(&handler->opaque, &context) != 0) return outcome::failure;
    return context.out.used ? outcome::output : outcome::no_data;
}

/// A fatal error or exit left the handler's function. What was to be thrown away goes, the error's message stays.
void abandon(qel_output_handler* handler, int operation, size_t collected)
{
    handler->flags |= QEL_OUTPUT_HANDLER_DISABLED;
    if (!(operation & QEL_OUTPUT_HANDLER_CLEAN)) return;
    handler->buffer.used -= collected;
    memmove(handler->buffer.data, handler->buffer.data + collected, handler->buffer.used);
}

outcome run_handler(qel_output_handler* handler, qel_output_context& context)
{
    if (context.op && output_globals.active && output_globals.running) {
        qel_output_reentry_error();
        return outcome::failure;
    }
    if (!append(handler, context.in) && !context.op) return outcome::no_data;

    const int operation = context.op;
    if (!(handler->flags & QEL_OUTPUT_HANDLER_STARTED)) context.op |= QEL_OUTPUT_HANDLER_START;
    output_globals.running = handler;
    const bool is_script = handler->flags & QEL_OUTPUT_HANDLER_USER;
    const qel_output_buffer collected = handler->buffer;
    // A native function works on the bytes themselves. What it prints meanwhile (a warning) could move them.
    if (!is_script) handler->buffer = {};
    outcome how = outcome::failure;
    const bool returned
        = guarded([&] { how = is_script ? call_script_handler(handler, context) : call_native_handler(handler, collected, context); });
    if (!(output_globals.flags & QEL_OUTPUT_ACTIVATED)) vorn_bailout(); // the layer was taken down inside
    output_globals.running = nullptr;
    handler->flags |= QEL_OUTPUT_HANDLER_STARTED;
    if (!is_script) {
        qel_output_buffer printed = handler->buffer;
        handler->buffer = collected;
        printed.owned = printed.data != nullptr;
        if (how == outcome::failure) append(handler, printed); // else what the function gave may lie in there
        drop(printed);
    }
    if (!returned) {
        abandon(handler, operation, collected.used);
        vorn_bailout();
    }
    context.op = operation;
    if (how == outcome::failure) {
        handler->flags |= QEL_OUTPUT_HANDLER_DISABLED;
        drop(context.out);
        context.out = { handler->buffer.data, handler->buffer.size, handler->buffer.used, 1 };
        handler->buffer = {};
        return how;
    }
    handler->flags |= QEL_OUTPUT_HANDLER_PROCESSED;
    if (how == outcome::no_data)
        release(context);
    else if (context.out.data == handler->buffer.data && (handler->level || !sapi_globals.headers_sent)) {
        context.out.owned = 1; // for the buffer below, or because a callback that runs before the headers may print into this one
        handler->buffer = {};
    }
    handler->buffer.used = 0;
    return how;
}

/// Where output first left, for "headers already sent"; then the headers. False when exit or a fatal error came in between, which
/// is for the caller to pass on: what ends the script does not keep back the response.
bool qel_output_begin_sending()
{
    if (sapi_globals.headers_sent) return true;
    if (!output_globals.start_filename) {
        vorn_string* filename = nullptr;
        if (vorn_is_compiling()) {
            filename = vorn_get_compiled_filename();
            output_globals.start_lineno = vorn_get_compiled_lineno();
        } else if (vorn_is_executing()) {
            filename = vorn_get_executed_filename_ex();
            output_globals.start_lineno = int32_t(vorn_get_executed_lineno());
        }
        if (filename) output_globals.start_filename = vorn_string_hold(filename);
    }
    auto send_headers = [] {
        if (!qel_header()) output_globals.flags |= QEL_OUTPUT_DISABLED;
    };
    if (guarded(send_headers)) return true;
    guarded(send_headers);
    return false;
}

void send_now(const char* bytes, size_t length)
{
    const bool goes_on = qel_output_begin_sending();
    if (!(output_globals.flags & QEL_OUTPUT_DISABLED)) {
        sapi_module.write_unbuffered(bytes, length);
        if (output_globals.flags & QEL_OUTPUT_IMPLICIT_FLUSH) sapi_flush();
        output_globals.flags |= QEL_OUTPUT_SENT;
    }
    if (!goes_on) vorn_bailout();
}

void send(const qel_output_buffer& bytes)
{
    if (!bytes.used) return;
    if (bytes.owned || sapi_globals.callback_func.type == QVAL_TYPE_UNDEF) return send_now(bytes.data, bytes.used);
    // The header callback may drop the variable that holds them. The request's memory may have no room for a copy.
    char* copy = vorn_strndup(bytes.data, bytes.used);
    at_scope_end free_it([=] { free(copy); });
    send_now(copy, bytes.used);
}

/// A disabled handler holds bytes only when a fatal error ended its function: they go first.
void pass_disabled(qel_output_handler* handler, qel_output_context& context)
{
    if (!handler->buffer.used) return;
    append(handler, context.in);
    drop(context.in);
    context.in = { handler->buffer.data, handler->buffer.size, handler->buffer.used, 1 };
    handler->buffer = {};
}

/// The handler's whole buffer, worked on, becomes the context's input.
void empty(qel_output_handler* handler, qel_output_context& context)
{
    if (handler->flags & QEL_OUTPUT_HANDLER_DISABLED) return pass_disabled(handler, context);
    run_handler(handler, context);
    swap(context);
}

/// Takes the context's input from the handler at `level` down to the front end, and releases it.
void deliver(qel_output_context& context, int level)
{
    for (; level >= 0; level--) {
        qel_output_handler* handler = handler_at(level);
        if (handler->flags & QEL_OUTPUT_HANDLER_DISABLED)
            pass_disabled(handler, context);
        else if (run_handler(handler, context) == outcome::no_data) {
            release(context);
            return;
        } else
            swap(context);
    }
    send(context.in);
    release(context);
}

enum { QEL_OUTPUT_POP_FORCE = 0x01, QEL_OUTPUT_POP_DISCARD = 0x10 };

bool qel_output_pop(int how)
{
    const bool discard = how & QEL_OUTPUT_POP_DISCARD;
    const char* word = discard ? "discard" : "send";
    qel_output_handler* handler = output_globals.active;
    if (!handler) {
        qel_error_docref(reference, E_NOTICE, "Failed to %s buffer. No buffer to %s", word, word);
        return false;
    }
    if (!(how & QEL_OUTPUT_POP_FORCE) && !(handler->flags & QEL_OUTPUT_HANDLER_REMOVABLE)) {
        qel_error_docref(reference, E_NOTICE, "Failed to %s buffer of %s (%d)", word, handler->name->val, handler->level);
        return false;
    }
    if (output_globals.running) { // it may be this one
        qel_output_reentry_error();
        return false;
    }
    qel_output_context context = make_context(QEL_OUTPUT_HANDLER_FINAL | (discard ? QEL_OUTPUT_HANDLER_CLEAN : 0));
    empty(handler, context);
    vorn_stack_del_top(&output_globals.handlers);
    set_active_to_top();
    if (!discard && context.in.used) {
        context.op = QEL_OUTPUT_HANDLER_WRITE;
        deliver(context, output_globals.handlers.top - 1);
    }
    release(context);
    qel_output_handler_free(&handler);
    return true;
}

// --- Built-in handlers

int qel_output_default_func(void**, qel_output_context* context)
{
    pass(*context);
    return 0;
}
int qel_output_null_func(void**, qel_output_context*) { return 0; }

int qel_output_legacy_adapter(void** opaque, qel_output_context* context)
{
    auto function = reinterpret_cast<qel_output_handler_legacy_func>(*opaque);
    if (!function) return -1;
    char* output = nullptr;
    size_t length = 0;
    function(context->in.data, context->in.used, &output, &length, context->op);
    if (output)
        context->out = { output, length, length, 1 };
    else
        pass(*context);
    return 0;
}

qel_output_handler* new_handler(vorn_string* name, size_t chunk_size, int flags)
{
    auto* handler = static_cast<qel_output_handler*>(_ecalloc(1, sizeof(qel_output_handler)));
    handler->name = name;
    handler->chunk_size = chunk_size;
    handler->flags = flags;
    handler->buffer.size = size_for(chunk_size);
    handler->buffer.data = static_cast<char*>(_emalloc(handler->buffer.size));
    return handler;
}
qel_output_handler* new_default_handler(size_t chunk_size, int flags)
{
    return qel_output_handler_create_internal(default_handler_name, sizeof default_handler_name - 1, qel_output_default_func, chunk_size, flags);
}
int start_or_free(qel_output_handler* handler)
{
    if (handler && qel_output_handler_start(handler) == 0) return 0;
    qel_output_handler_free(&handler);
    return -1;
}

/// Handlers belong to the process: they are registered while a module starts, or not at all.
bool outside_of_module_startup(const char* what)
{
    if (executor_globals.current_module) return false;
    vorn_error(E_ERROR, "Cannot register %s outside of MINIT", what);
    return true;
}

template <typename Function> int keep(vorn_array* registry, const char* name, size_t length, Function function)
{
    vorn_string* key = vorn_string_init_interned(name, length, true);
    vorn_hash_update_ptr(registry, key, reinterpret_cast<void*>(function));
    vorn_string_release(key);
    return 0;
}

} // namespace

size_t (*qel_output_direct)(const char* bytes, size_t length) = write_to_stderr;

// --- Life

void qel_output_startup()
{
    output_globals = {};
    _vorn_hash_init(&aliases, 8, nullptr, true);
    _vorn_hash_init(&conflicts, 8, nullptr, true);
    _vorn_hash_init(
        &reverse_conflicts, 8,
        [](qval* list) {
            vorn_hash_destroy(static_cast<vorn_array*>(list->ptr));
            free(list->ptr);
        },
        true);
    qel_output_direct = write_to_stdout;
}

void qel_output_shutdown()
{
    qel_output_direct = write_to_stderr;
    vorn_hash_destroy(&aliases);
    vorn_hash_destroy(&conflicts);
    vorn_hash_destroy(&reverse_conflicts);
}

int qel_output_activate()
{
    output_globals = {};
    vorn_stack_init(&output_globals.handlers, sizeof(qel_output_handler*));
    output_globals.flags = QEL_OUTPUT_ACTIVATED;
    return 0;
}

void qel_output_deactivate()
{
    if (output_globals.flags & QEL_OUTPUT_ACTIVATED) {
        qel_output_begin_sending();
        output_globals.flags &= ~QEL_OUTPUT_ACTIVATED;
        const qel_output_handler* running = output_globals.running;
        output_globals.active = output_globals.running = nullptr;
        while (output_globals.handlers.top) {
            qel_output_handler* handler = handler_at(output_globals.handlers.top - 1);
            vorn_stack_del_top(&output_globals.handlers);
            if (handler != running) qel_output_handler_free(&handler);
        }
        vorn_stack_destroy(&output_globals.handlers);
    }
    if (output_globals.start_filename) vorn_string_release(output_globals.start_filename);
    output_globals.start_filename = nullptr;
}

// --- Writing

namespace {

/// What is printed when the layer is down still belongs to the page that a visitor is getting.
size_t write_past_layer(const char* bytes, size_t length)
{
    if (output_globals.flags & QEL_OUTPUT_DISABLED) return 0;
    const bool has_visitor = sapi_globals.server_context && sapi_globals.headers_sent;
    return has_visitor ? sapi_module.write_unbuffered(bytes, length) : qel_output_direct(bytes, length);
}

} // namespace

size_t qel_output_write(const char* bytes, size_t length)
{
    if (!length) return 0;
    if (qel_output_handler* handler = output_globals.active; handler && only_collects(handler, length)) {
        memcpy(handler->buffer.data + handler->buffer.used, bytes, length);
        handler->buffer.used += length;
        output_globals.flags |= QEL_OUTPUT_WRITTEN;
        return length;
    }
    if (!(output_globals.flags & QEL_OUTPUT_ACTIVATED)) return write_past_layer(bytes, length);
    qel_output_context context = make_context(QEL_OUTPUT_HANDLER_WRITE, bytes, length);
    deliver(context, output_globals.handlers.top - 1);
    return length;
}

bool qel_output_is_direct() { return !output_globals.active && (sapi_globals.headers_sent || sapi_globals.request.no_headers); }

size_t qel_output_write_unbuffered(const char* bytes, size_t length)
{
    return output_globals.flags & QEL_OUTPUT_ACTIVATED ? sapi_module.write_unbuffered(bytes, length) : qel_output_direct(bytes, length);
}

size_t qel_write(const void* bytes, size_t length) { return qel_output_write(static_cast<const char*>(bytes), length); }

namespace {

size_t print(const char* format, va_list arguments)
{
    smart_str text = {};
    qel_printf_to_smart_str(&text, format, arguments);
    const size_t length = smart_str_length(&text);
    if (length) qel_output_write(text.s->val, length);
    smart_str_free(&text);
    return length;
}

} // namespace

size_t qel_printf(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const size_t length = print(format, arguments);
    va_end(arguments);
    return length;
}

size_t qel_printf_unchecked(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const size_t length = print(format, arguments);
    va_end(arguments);
    return length;
}

void qel_html_puts(const char* text, size_t length) { vorn_html_puts(text, length); }

// --- State

void qel_output_set_status(int status) { output_globals.flags = (output_globals.flags & ~0xf) | (status & 0xf); }

int qel_output_get_status()
{
    return (output_globals.flags & 0xff) | (output_globals.active ? QEL_OUTPUT_ACTIVE : 0) | (output_globals.running ? QEL_OUTPUT_RUNNING : 0);
}

void qel_output_set_implicit_flush(int on)
{
    if (on)
        output_globals.flags |= QEL_OUTPUT_IMPLICIT_FLUSH;
    else
        output_globals.flags &= ~QEL_OUTPUT_IMPLICIT_FLUSH;
}

const char* qel_output_get_start_filename() { return output_globals.start_filename ? output_globals.start_filename->val : nullptr; }
int qel_output_get_start_lineno() { return output_globals.start_lineno; }
int qel_output_get_level() { return output_globals.active ? vorn_stack_count(&output_globals.handlers) : 0; }
qel_output_handler* qel_output_get_active_handler() { return output_globals.active; }

int qel_output_get_contents(qval* result)
{
    if (!output_globals.active) {
        qval_set_null(result);
        return -1;
    }
    copy_contents(result, output_globals.active);
    return 0;
}

int qel_output_get_length(qval* result)
{
    if (!output_globals.active) {
        qval_set_null(result);
        return -1;
    }
    qval_set_int(result, int64_t(output_globals.active->buffer.used));
    return 0;
}

// --- The stack

int qel_output_flush()
{
    qel_output_handler* handler = output_globals.active;
    if (!handler || !(handler->flags & QEL_OUTPUT_HANDLER_FLUSHABLE)) return -1;
    qel_output_context context = make_context(QEL_OUTPUT_HANDLER_FLUSH);
    empty(handler, context);
    if (context.in.used) {
        context.op = QEL_OUTPUT_HANDLER_WRITE;
        deliver(context, output_globals.handlers.top - 2);
    }
    release(context);
    return 0;
}

void qel_output_flush_all()
{
    if (!output_globals.active) return;
    qel_output_context context = make_context(QEL_OUTPUT_HANDLER_FLUSH);
    deliver(context, output_globals.handlers.top - 1);
}

int qel_output_clean()
{
    qel_output_handler* handler = output_globals.active;
    if (!handler || !(handler->flags & QEL_OUTPUT_HANDLER_CLEANABLE)) return -1;
    if (handler->flags & QEL_OUTPUT_HANDLER_DISABLED) return 0;
    qel_output_context context = make_context(QEL_OUTPUT_HANDLER_CLEAN);
    run_handler(handler, context);
    release(context);
    return 0;
}

void qel_output_clean_all()
{
    if (!output_globals.active) return;
    for (int level = output_globals.handlers.top - 1; level >= 0; level--) {
        qel_output_context context = make_context(QEL_OUTPUT_HANDLER_CLEAN);
        qel_output_handler* handler = handler_at(level);
        if (handler->flags & QEL_OUTPUT_HANDLER_DISABLED) continue;
        handler->buffer.used = 0;
        run_handler(handler, context);
        release(context);
    }
}

int qel_output_end() { return qel_output_pop(0) ? 0 : -1; }
int qel_output_discard() { return qel_output_pop(QEL_OUTPUT_POP_DISCARD) ? 0 : -1; }

void qel_output_end_all()
{
    while (output_globals.active && qel_output_pop(QEL_OUTPUT_POP_FORCE)) { }
}

int qel_output_send_plain_buffers()
{
    int level = 0;
    for (; level < qel_output_get_level(); level++) {
        qel_output_handler* handler = handler_at(level);
        if (handler->flags & QEL_OUTPUT_HANDLER_USER || handler->func.internal != qel_output_default_func) break;
        qel_output_buffer text = std::exchange(handler->buffer, {}); // a fatal error in the headers may print into the handler's
        text.owned = text.data != nullptr;
        send(text);
        drop(text);
    }
    return level;
}

void qel_output_discard_all()
{
    while (output_globals.active) qel_output_pop(QEL_OUTPUT_POP_FORCE | QEL_OUTPUT_POP_DISCARD);
}

int qel_output_start_default() { return start_or_free(new_default_handler(0, QEL_OUTPUT_HANDLER_STDFLAGS)); }

int qel_output_start_devnull()
{
    return start_or_free(
        qel_output_handler_create_internal(null_handler_name, sizeof null_handler_name - 1, qel_output_null_func, default_buffer_size, 0));
}

int qel_output_start_user(qval* callable, size_t chunk_size, int flags)
{
    return start_or_free(callable ? qel_output_handler_create_user(callable, chunk_size, flags) : new_default_handler(chunk_size, flags));
}

int qel_output_start_internal(const char* name, size_t length, qel_output_handler_legacy_func function, size_t chunk_size, int flags)
{
    qel_output_handler* handler = qel_output_handler_create_internal(name, length, qel_output_legacy_adapter, chunk_size, flags);
    qel_output_handler_set_context(handler, reinterpret_cast<void*>(function), nullptr);
    return start_or_free(handler);
}

// --- Handlers

qel_output_handler* qel_output_handler_create_internal(
    const char* name, size_t length, qel_output_handler_func function, size_t chunk_size, int flags)
{
    qel_output_handler* handler = new_handler(vorn_string_init(name, length, false), chunk_size, (flags & ~0xf) | QEL_OUTPUT_HANDLER_INTERNAL);
    handler->func.internal = function;
    return handler;
}

qel_output_handler* qel_output_handler_create_user(qval* callable, size_t chunk_size, int flags)
{
    callable = qval_deref(callable);
    if (callable->type == QVAL_TYPE_NULL) return new_default_handler(chunk_size, flags);
    if (callable->type == QVAL_TYPE_STRING && callable->str->len)
        if (qel_output_handler_alias_ctor constructor = qel_output_handler_alias(callable->str->val, callable->str->len))
            return constructor(callable->str->val, callable->str->len, chunk_size, flags);

    qel_output_handler* handler = nullptr;
    vorn_string* name;
    char* error;
    if (vorn_is_callable_ex(callable, nullptr, 0, &name, nullptr, &error)) {
        auto* user = static_cast<qel_output_user_handler*>(_ecalloc(1, sizeof(qel_output_user_handler)));
        vorn_keep_callable(&user->callable, callable);
        vorn_fcall_info_init(&user->callable, 0, &user->call, &user->cache, nullptr, nullptr);
        handler = new_handler(name, chunk_size, (flags & ~0xf) | QEL_OUTPUT_HANDLER_USER);
        handler->func.user = user;
    } else
        vorn_string_release(name);
    if (error) {
        qel_error_docref(reference, E_WARNING, "%s", error);
        _efree(error);
    }
    return handler;
}

void qel_output_handler_set_context(qel_output_handler* handler, void* opaque, qel_output_handler_context_dtor dtor)
{
    if (handler->opaque_dtor && handler->opaque) handler->opaque_dtor(handler->opaque);
    handler->opaque = opaque;
    handler->opaque_dtor = dtor;
}

int qel_output_handler_start(qel_output_handler* handler)
{
    if (output_globals.active && output_globals.running) {
        qel_output_reentry_error();
        return -1;
    }
    // Destructors of streams can still ask for a buffer when the request's output has ended.
    if (!handler || !(output_globals.flags & QEL_OUTPUT_ACTIVATED)) return -1;
    const char* name = handler->name->val;
    const size_t length = handler->name->len;
    auto refuses = [=](void* check) { return reinterpret_cast<qel_output_handler_conflict_check>(check)(name, length) != 0; };
    void* conflict = vorn_hash_find_ptr(&conflicts, handler->name);
    if (conflict && refuses(conflict)) return -1;
    if (auto* list = static_cast<vorn_array*>(vorn_hash_find_ptr(&reverse_conflicts, handler->name)))
        for (vorn_element check : elements(list))
            if (refuses(check.val.ptr)) return -1;
    handler->level = vorn_stack_push(&output_globals.handlers, &handler);
    output_globals.active = handler;
    return 0;
}

int qel_output_handler_started(const char* name, size_t length)
{
    for (int level = 0; level < qel_output_get_level(); level++)
        if (vorn_string_equals_bytes(handler_at(level)->name, name, length)) return 1;
    return 0;
}

void qel_output_handler_dtor(qel_output_handler* handler)
{
    if (handler->name) vorn_string_release(handler->name);
    if (handler->buffer.data) _efree(handler->buffer.data);
    if (handler->flags & QEL_OUTPUT_HANDLER_USER) {
        qval_release(&handler->func.user->callable);
        _efree(handler->func.user);
    }
    if (handler->opaque_dtor && handler->opaque) handler->opaque_dtor(handler->opaque);
    *handler = {};
}

void qel_output_handler_free(qel_output_handler** handler)
{
    if (!*handler) return;
    qel_output_handler_dtor(*handler);
    _efree(*handler);
    *handler = nullptr;
}

int qel_output_handler_hook(int type, void* argument)
{
    qel_output_handler* handler = output_globals.running;
    if (!handler) return -1;
    switch (type) {
    case QEL_OUTPUT_HOOK_GET_OPAQUE: *static_cast<void***>(argument) = &handler->opaque; return 0;
    case QEL_OUTPUT_HOOK_GET_FLAGS: *static_cast<int*>(argument) = handler->flags; return 0;
    case QEL_OUTPUT_HOOK_GET_LEVEL: *static_cast<int*>(argument) = handler->level; return 0;
    case QEL_OUTPUT_HOOK_IMMUTABLE: handler->flags &= ~(QEL_OUTPUT_HANDLER_REMOVABLE | QEL_OUTPUT_HANDLER_CLEANABLE); return 0;
    case QEL_OUTPUT_HOOK_DISABLE: handler->flags |= QEL_OUTPUT_HANDLER_DISABLED; return 0;
    default: return -1;
    }
}

// --- What modules register

int qel_output_handler_alias_register(const char* name, size_t length, qel_output_handler_alias_ctor constructor)
{
    return outside_of_module_startup("an output handler alias") ? -1 : keep(&aliases, name, length, constructor);
}

qel_output_handler_alias_ctor qel_output_handler_alias(const char* name, size_t length)
{
    return reinterpret_cast<qel_output_handler_alias_ctor>(vorn_hash_str_find_ptr(&aliases, name, length));
}

int qel_output_handler_conflict_register(const char* name, size_t length, qel_output_handler_conflict_check check)
{
    return outside_of_module_startup("an output handler conflict") ? -1 : keep(&conflicts, name, length, check);
}

int qel_output_handler_reverse_conflict_register(const char* name, size_t length, qel_output_handler_conflict_check check)
{
    if (outside_of_module_startup("a reverse output handler conflict")) return -1;
    auto* list = static_cast<vorn_array*>(vorn_hash_str_find_ptr(&reverse_conflicts, name, length));
    if (!list) {
        list = static_cast<vorn_array*>(__vorn_malloc(sizeof(vorn_array)));
        _vorn_hash_init(list, 8, nullptr, true);
        keep(&reverse_conflicts, name, length, list);
    }
    qval cell;
    qval_set_ptr(&cell, reinterpret_cast<void*>(check));
    return vorn_hash_next_index_insert(list, &cell) ? 0 : -1;
}

int qel_output_handler_conflict(const char* new_name, size_t new_length, const char* set_name, size_t set_length)
{
    if (!qel_output_handler_started(set_name, set_length)) return 0;
    if (new_length == set_length && memcmp(new_name, set_name, set_length) == 0)
        qel_error_docref(reference, E_WARNING, "Output handler '%s' cannot be used twice", new_name);
    else
        qel_error_docref(reference, E_WARNING, "Output handler '%s' conflicts with '%s'", new_name, set_name);
    return 1;
}
