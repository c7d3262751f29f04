/* From the start of a session to its end: settling the id, reading the data into $_SESSION, writing it back.

   While a session is active its save handler is open, and often holds a lock. So every way out closes the handler, also the ones that a
   fatal error takes. Any callback can end the session: look at ps_globals again after each. */
#include <string.h>

#include "Vorn/api/classes.h"
#include "Vorn/api/ini.h"
#include "Vorn/compiler/auto_globals.h"
#include "Vorn/vm/variables.h"
#include "ext/session/running_session.h"
#include "ext/standard/random/random.h"
#include "main/globals.h"
#include "main/sapi.h"

using namespace sessions;

namespace {

constexpr const char* variable_name = "_SESSION";
constexpr size_t variable_length = 8;

/// The session is on its way out: what it stores runs script code, which may try to end it, too.
bool is_ending;

/// $_SESSION does not hold the stored data yet. A script that ends the session now, or dies, leaves that as it is.
bool is_loading;

/// A script's handler refuses by itself to write while it is writing, and says so.
bool handler_refuses() { return ps_globals.in_user_callback && ps_globals.user_handler_open; }

bool is_handler_open() { return ps_globals.handler_data || ps_globals.user_handler_open; }

/// The id came with the request.
bool is_id_sent;

void session_globals_reset()
{
    ps_globals.id = nullptr;
    ps_globals.status = QEL_SESSION_NONE;
    ps_globals.in_user_callback = ps_globals.handler_being_set = is_ending = is_loading = 0;
    ps_globals.handler_data = nullptr;
    ps_globals.parent_handler_open = 0;
    ps_globals.sid_constant_wanted = 1;
    ps_globals.read_data = nullptr;
    qval_set_undef(&ps_globals.session_vars_ref);
}

/// Undoes a start that has not come far.
int give_up(const char* problem)
{
    session_abort_active();
    if (!executor_globals.exception) {
        const ps_module* handler = ps_globals.handler;
        qel_error_docref(nullptr, E_WARNING, "%s: %s (path: %s)", problem, handler ? handler->name : "", ps_globals.save_path);
    }
    return -1;
}

// --- Where the id comes from

bool take_sent_id(const char* superglobal)
{
    qval* table = vorn_hash_str_find(&executor_globals.symbol_table, superglobal, strlen(superglobal));
    if (table) table = qval_deref(qval_follow_indirect(table));
    qval* value = table && table->type == QVAL_TYPE_ARRAY ? sent_value(table->arr) : nullptr;
    if (!value) return false;
    value = qval_deref(value);
    const bool usable = value->type == QVAL_TYPE_STRING;
    replace_string(ps_globals.id, usable ? vorn_string_hold(value->str) : nullptr);
    ps_globals.cookie_pending = !usable;
    return true;
}

/// A text among the server variables, or null.
const vorn_string* server_text(const char* name)
{
    vorn_is_auto_global_str(VORN_LITERAL("_SERVER"));
    const qval& server = core_globals.http_globals[QEL_TRACK_SERVER];
    qval* value = server.type == QVAL_TYPE_ARRAY ? vorn_hash_str_find(server.arr, name, strlen(name)) : nullptr;
    if (value) value = qval_deref(value);
    return value && value->type == QVAL_TYPE_STRING ? value->str : nullptr;
}

/// The id as a part of the path: "/NAME=id/page".
void take_id_from_path()
{
    const vorn_string* uri = server_text("REQUEST_URI");
    const char* start = uri ? strstr(uri->val, ps_globals.name) : nullptr;
    if (!start || start[strlen(ps_globals.name)] != '=') return;
    start += strlen(ps_globals.name) + 1;
    const char* end = strpbrk(start, "/?\\");
    if (end) replace_string(ps_globals.id, vorn_string_init(start, size_t(end - start), false));
}

void find_id()
{
    if (ps_globals.use_cookies && take_sent_id("_COOKIE")) ps_globals.cookie_pending = ps_globals.sid_constant_wanted = 0;
    if (ps_globals.use_only_cookies) return;
    if (!ps_globals.id) take_sent_id("_GET");
    if (!ps_globals.id) take_sent_id("_POST");
    if (!ps_globals.id) take_id_from_path();
    if (!ps_globals.id || !is_set(ps_globals.referer_check)) return;
    const vorn_string* referer = server_text("HTTP_REFERER");
    if (referer && referer->len && !strstr(referer->val, ps_globals.referer_check)) replace_string(ps_globals.id, nullptr);
}

/// False after a warning. A front end may have configured what was not there when the request began.
bool find_services()
{
    const char* name = vorn_ini_string(VORN_LITERAL("session.save_handler"), false);
    if (!ps_globals.handler && name && *name && !(ps_globals.handler = _qel_find_ps_module(name))) {
        qel_error_docref(nullptr, E_WARNING, "Cannot find session save handler \"%s\" - session startup failed", name);
        return false;
    }
    name = vorn_ini_string(VORN_LITERAL("session.serialize_handler"), false);
    if (!ps_globals.serializer && name && *name && !(ps_globals.serializer = _qel_find_ps_serializer(name))) {
        qel_error_docref(nullptr, E_WARNING, "Cannot find session serialization handler \"%s\" - session startup failed", name);
        return false;
    }
    return true;
}

int fail_start()
{
    ps_globals.status = QEL_SESSION_NONE;
    replace_string(ps_globals.id, nullptr);
    return -1;
}

// --- Writing back

/// Without changes only the session's age is renewed, by handlers that can.
int store(vorn_string* data)
{
    const ps_module* handler = ps_globals.handler;
    const bool unchanged = ps_globals.lazy_write && ps_globals.read_data && handler->update_timestamp
        && handler->update_timestamp != qel_session_update_timestamp && vorn_string_equals(data, ps_globals.read_data);
    return (unchanged ? handler->update_timestamp : handler->write)(&ps_globals.handler_data, held_id(), data, ps_globals.gc_maxlifetime);
}

/// False after a warning or an exception.
bool write_session()
{
    int result = -1;
    const bool by_callbacks = ps_globals.user_handler_open;
    if (is_handler_open()) {
        bool failed;
        const string_ref data(session_encode_vars(&failed));
        if (data)
            result = store(data);
        else if (!failed) // else overwriting the stored data would lose it
            result = ps_globals.handler->write(&ps_globals.handler_data, held_id(), vorn_empty_string, ps_globals.gc_maxlifetime);
    }
    if (result != 0) warn_of_failed_write(by_callbacks);
    return result == 0;
}

} // namespace

// --- $_SESSION

vorn_array* sessions::session_array()
{
    const qval& variable = ps_globals.session_vars_ref;
    return variable.type == QVAL_TYPE_REFERENCE && variable.ref->val.type == QVAL_TYPE_ARRAY ? variable.ref->val.arr : nullptr;
}

vorn_array* sessions::session_array_to_change() { return session_array() ? vorn_array_separate(&ps_globals.session_vars_ref.ref->val) : nullptr; }

void sessions::bind_session_vars(qval* value)
{
    qval variable, old;
    qval_copy_value(&variable, value);
    make_reference(&variable);
    qval_copy_value(&old, &ps_globals.session_vars_ref);
    qval_copy(&ps_globals.session_vars_ref, &variable);
    vorn_hash_str_update_ind(&executor_globals.symbol_table, variable_name, variable_length, &variable);
    qval_release(&old);
}

void sessions::session_vars_reset()
{
    qval empty;
    qval_set_new_array(&empty, 0);
    bind_session_vars(&empty);
}

void qel_add_session_var(vorn_string* name)
{
    if (!session_array() || vorn_hash_exists(session_array(), name)) return;
    qval nothing;
    qval_set_null(&nothing);
    vorn_hash_add(session_array_to_change(), name, &nothing);
}

qval* qel_set_session_var(vorn_string* name, qval* value, void*)
{
    vorn_array* array = session_array_to_change();
    return array ? vorn_hash_update(array, name, value) : nullptr;
}

qval* qel_get_session_var(vorn_string* name) { return session_array() ? vorn_hash_find(session_array(), name) : nullptr; }

// --- Start

int sessions::open_handler() { return ps_globals.handler->open(&ps_globals.handler_data, ps_globals.save_path, ps_globals.name); }

namespace {

/// A script's handler can open the one behind it and forget to close it, which would keep the session locked.
void close_forgotten_handler()
{
    if (ps_globals.handler_data && ps_globals.parent_handler_open && ps_globals.previous_handler)
        ps_globals.previous_handler->close(&ps_globals.handler_data);
    ps_globals.parent_handler_open = 0;
}
} // namespace

void sessions::close_handler()
{
    if (is_handler_open()) ps_globals.handler->close(&ps_globals.handler_data);
    close_forgotten_handler();
}

void sessions::warn_of_failed_write(bool by_callbacks)
{
    if (executor_globals.exception) return;
    if (by_callbacks)
        qel_error_docref(
            nullptr, E_WARNING, "Failed to write session data using user defined save handler. (session.save_path: %s)", ps_globals.save_path);
    else
        qel_error_docref(nullptr, E_WARNING,
            "Failed to write session data (%s). Please verify that the current setting of session.save_path is correct (%s)",
            ps_globals.handler->name, ps_globals.save_path);
}

namespace {

/// False after a warning, with the session closed: the headers are out.
bool announce_cache_limiter()
{
    if (!is_set(ps_globals.cache_limiter) || !is_active()) return true;
    if (sapi_globals.headers_sent) {
        session_abort_active();
        warn_headers_sent("Session cache limiter");
        return false;
    }
    send_cache_limiter();
    return true;
}

/// Whether the session may have the id that there is. One that a visitor sent and "files" cannot use would lock that visitor out.
bool may_use_id()
{
    const ps_module* handler = ps_globals.handler;
    void** data = &ps_globals.handler_data;
    if (ps_globals.use_strict_mode && handler->validate_sid)
        return handler->validate_sid(data, held_id()) == 0 || (handler == &files_handler && files_are_away(data));
    return !is_id_sent || handler != &files_handler || files_can_hold(data, ps_globals.id);
}

int open_and_read(bool is_start)
{
    ps_globals.status = QEL_SESSION_ACTIVE;
    if (!ps_globals.handler) {
        ps_globals.status = QEL_SESSION_DISABLED;
        qel_error_docref(nullptr, E_WARNING, "No storage module chosen - failed to initialize session");
        return -1;
    }
    if (open_handler() != 0) return give_up("Failed to initialize storage module");
    if (!ps_globals.id || !ps_globals.id->len) {
        replace_string(ps_globals.id, create_sid());
        if (!ps_globals.id) {
            session_abort_active();
            if (!executor_globals.exception)
                vorn_throw_error(nullptr, "Failed to create session ID: %s (path: %s)", ps_globals.handler->name, ps_globals.save_path);
            return -1;
        }
        if (ps_globals.use_cookies) ps_globals.cookie_pending = 1;
    } else if (!may_use_id()) {
        if (executor_globals.exception) return session_abort_active(), -1; // nobody could tell: the visitor keeps the id
        vorn_string* id = create_sid();
        replace_string(ps_globals.id, id ? id : qel_session_create_id(nullptr));
        if (ps_globals.use_cookies) ps_globals.cookie_pending = 1;
    }
    if (qel_session_reset_id() != 0) {
        session_abort_active();
        return -1;
    }

    session_vars_reset();
    vorn_string* stored = nullptr;
    const int result = ps_globals.handler->read(&ps_globals.handler_data, held_id(), &stored, ps_globals.gc_maxlifetime);
    const string_ref data(stored);
    if (result != 0) return give_up("Failed to read session data");
    // before the data is decoded: a class that warns meanwhile sends the headers, and must not cost the visitor the session
    if (is_start && !announce_cache_limiter()) return -1;
    session_run_gc(false);
    if (executor_globals.exception) return session_abort_active(), -1; // objects could not be decoded, as if the data were broken
    replace_string(ps_globals.read_data, data && ps_globals.lazy_write ? vorn_string_hold(data) : nullptr);
    if (data) session_decode_vars(data);
    return 0;
}
} // namespace

int sessions::session_activate(bool is_start)
{
    is_loading = true;
    const int result = open_and_read(is_start);
    is_loading = false;
    return result;
}

int qel_session_start()
{
    if (is_active()) {
        vorn_error(E_NOTICE, "Ignoring session_start() because a session has already been started");
        return -1;
    }
    if (ps_globals.status == QEL_SESSION_DISABLED && !find_services()) return -1;
    ps_globals.status = QEL_SESSION_NONE;
    ps_globals.sid_constant_wanted = !ps_globals.use_only_cookies;
    ps_globals.cookie_pending = ps_globals.use_cookies || ps_globals.use_only_cookies;
    is_id_sent = !ps_globals.id;
    if (is_id_sent) find_id();
    if (ps_globals.id && strpbrk(ps_globals.id->val, "\r\n\t <>'\"\\")) replace_string(ps_globals.id, nullptr);

    return session_activate(true) == 0 ? 0 : fail_start();
}

int64_t sessions::session_run_gc(bool immediate)
{
    if (!is_handler_open()) return -1;
    if (!immediate) {
        const int32_t drawn = int32_t(int64_t(double(float(ps_globals.gc_divisor)) * qel_combined_lcg()));
        if (ps_globals.gc_probability <= 0 || drawn >= ps_globals.gc_probability) return -1;
    }
    int64_t count = -1;
    ps_globals.handler->gc(&ps_globals.handler_data, ps_globals.gc_maxlifetime, &count);
    return count;
}

// --- End

int sessions::session_abort_active()
{
    if (!is_active()) return -1;
    close_handler();
    ps_globals.status = QEL_SESSION_NONE;
    return 0;
}

int qel_session_flush(int write)
{
    if (!is_active() || (is_ending && !handler_refuses())) return -1;
    is_ending = true;
    // A memory error opens a reserve, which is there for the next try. Other fatal errors would come again.
    on_bailout may_try_again([errors = vorn_mm_current_heap->overflow] { is_ending = vorn_mm_current_heap->overflow == errors; });
    const bool has_news = ps_globals.id && session_array() && (!is_loading || handler_refuses());
    const bool is_kept = !write || !has_news || write_session();
    session_abort_active();
    is_ending = false;
    return is_kept ? 0 : -1;
}

int qel_session_destroy()
{
    if (!is_active()) {
        qel_error_docref(nullptr, E_WARNING, "Trying to destroy uninitialized session");
        return -1;
    }
    int result = 0;
    if (ps_globals.id && ps_globals.handler->destroy(&ps_globals.handler_data, held_id()) != 0) {
        result = -1;
        if (!executor_globals.exception) qel_error_docref(nullptr, E_WARNING, "Session object destruction failed");
    }
    session_globals_release();
    session_globals_reset();
    return result;
}

void sessions::session_globals_release()
{
    qval_clear(&ps_globals.session_vars_ref);
    if (!guarded(close_handler)) guarded(close_forgotten_handler);
    replace_string(ps_globals.id, nullptr);
    replace_string(ps_globals.read_data, nullptr);
    ps_globals.status = QEL_SESSION_NONE;
}

void sessions::session_request_start(bool auto_start)
{
    session_globals_reset();
    const char* name = vorn_ini_string(VORN_LITERAL("session.save_handler"), false);
    ps_globals.handler = name ? _qel_find_ps_module(name) : nullptr;
    name = vorn_ini_string(VORN_LITERAL("session.serialize_handler"), false);
    if (!ps_globals.serializer && name) ps_globals.serializer = _qel_find_ps_serializer(name);
    if (!ps_globals.handler || !ps_globals.serializer)
        ps_globals.status = QEL_SESSION_DISABLED;
    else if (auto_start)
        qel_session_start();
}
