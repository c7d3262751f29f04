/* The save handler "user": the script's own callbacks store the sessions. And what such a script builds on: the interfaces, and the class
   SessionHandler, which stands for the handler that was in use before.

   Callbacks give true or false for success. A fatal error in open or close goes on to whoever is outside, but leaves no session behind that
   counts as open. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/call.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/exceptions.h"
#include "ext/session/running_session.h"
#include "ext/standard/core/core.h"

vorn_class_entry* qel_session_class_entry;
vorn_class_entry* qel_session_iface_entry;
vorn_class_entry* qel_session_id_iface_entry;
vorn_class_entry* qel_session_update_timestamp_iface_entry;

using namespace sessions;

namespace {

bool is_defined(int slot) { return ps_globals.user_callbacks[slot].type != QVAL_TYPE_UNDEF; }

/// Releases the arguments. The result is undefined when nothing was called, or the callback threw. False: it was not called.
template <size_t Count> bool user_call_callback(int slot, qval (&arguments)[Count], uint32_t count, qval* result)
{
    qval_set_undef(result);
    const bool refused = ps_globals.in_user_callback;
    if (refused) {
        ps_globals.in_user_callback = 0;
        qel_error_docref(nullptr, E_WARNING, "Cannot call session save handler in a recursive manner");
    } else {
        temporarily calling(ps_globals.in_user_callback, 1);
        qval callback; // the script can install another one meanwhile
        qval_copy(&callback, &ps_globals.user_callbacks[slot]);
        call_user_function(nullptr, &callback, result, count, arguments);
        qval_release(&callback);
    }
    for (uint32_t i = 0; i < count; i++) qval_release(&arguments[i]);
    return !refused;
}

void set_text(qval* argument, vorn_string* text) { qval_set_string(argument, vorn_string_hold(text)); }

/// 0 or -1, from what a callback returned.
int success_of(qval* result)
{
    const bool is_number = result->type == QVAL_TYPE_LONG && (result->lval == 0 || result->lval == -1);
    if (result->type == QVAL_TYPE_UNDEF || result->type == QVAL_TYPE_FALSE) return -1;
    if (result->type == QVAL_TYPE_TRUE) return 0;
    if (!executor_globals.exception) {
        if (is_number)
            qel_error_docref(
                nullptr, E_DEPRECATED, "Session callback must have a return value of type bool, %s returned", vorn_qval_type_name(result));
        else
            vorn_type_error("Session callback must have a return value of type bool, %s returned", vorn_qval_type_name(result));
    }
    if (is_number) return int(result->lval);
    qval_release(result);
    return -1;
}

int user_open(void**, const char* save_path, const char* session_name)
{
    if (!is_defined(PS_USER_OPEN)) {
        qel_error_docref(nullptr, E_WARNING, "User session functions are not defined");
        return -1;
    }
    qval result, arguments[2];
    qval_set_text(&arguments[0], save_path);
    qval_set_text(&arguments[1], session_name);
    on_bailout end([] { ps_globals.status = QEL_SESSION_NONE; });
    if (user_call_callback(PS_USER_OPEN, arguments, 2, &result)) ps_globals.user_handler_open = 1;
    return success_of(&result);
}

int user_close(void**)
{
    if (!ps_globals.user_handler_open) return 0;
    ps_globals.user_handler_open = 0; // the callback may end the session, too
    on_bailout end([] { ps_globals.status = QEL_SESSION_NONE; });
    const vorn_exception_aside pending = vorn_exception_put_aside(); // whatever went wrong, the script has locks to give back
    qval result, none[1];
    user_call_callback(PS_USER_CLOSE, none, 0, &result);
    const int success = success_of(&result);
    vorn_exception_bring_back(pending);
    return success;
}

int user_read(void**, vorn_string* id, vorn_string** value, int64_t)
{
    qval result, arguments[1];
    set_text(&arguments[0], id);
    user_call_callback(PS_USER_READ, arguments, 1, &result);
    if (result.type == QVAL_TYPE_STRING) {
        *value = result.str;
        return 0;
    }
    qval_release(&result);
    return -1;
}

int call_with_data(int slot, vorn_string* id, vorn_string* value)
{
    qval result, arguments[2];
    set_text(&arguments[0], id);
    set_text(&arguments[1], value);
    user_call_callback(slot, arguments, 2, &result);
    return success_of(&result);
}
int user_write(void**, vorn_string* id, vorn_string* value, int64_t) { return call_with_data(PS_USER_WRITE, id, value); }
int user_update_timestamp(void**, vorn_string* id, vorn_string* value, int64_t)
{
    return call_with_data(is_defined(PS_USER_UPDATE_TIMESTAMP) ? PS_USER_UPDATE_TIMESTAMP : PS_USER_WRITE, id, value);
}

int call_with_id(int slot, vorn_string* id)
{
    qval result, arguments[1];
    set_text(&arguments[0], id);
    user_call_callback(slot, arguments, 1, &result);
    return success_of(&result);
}
int user_destroy(void**, vorn_string* id) { return call_with_id(PS_USER_DESTROY, id); }
int user_validate_sid(void** data, vorn_string* id)
{
    return is_defined(PS_USER_VALIDATE_SID) ? call_with_id(PS_USER_VALIDATE_SID, id) : qel_session_validate_sid(data, id);
}

int64_t user_gc(void**, int64_t max_lifetime, int64_t* count)
{
    qval result, arguments[1];
    qval_set_int(&arguments[0], max_lifetime);
    user_call_callback(PS_USER_GC, arguments, 1, &result);
    *count = result.type == QVAL_TYPE_LONG ? result.lval : result.type == QVAL_TYPE_TRUE ? 1 : -1;
    qval_release(&result);
    return *count;
}

vorn_string* user_create_sid(void** data)
{
    if (!is_defined(PS_USER_CREATE_SID)) return qel_session_create_id(data);
    qval result, none[1];
    user_call_callback(PS_USER_CREATE_SID, none, 0, &result);
    if (result.type == QVAL_TYPE_STRING) return result.str;
    if (!executor_globals.exception)
        vorn_throw_error(nullptr, result.type == QVAL_TYPE_UNDEF ? "No session id returned by function" : "Session id must be a string");
    qval_release(&result);
    return nullptr;
}

} // namespace

const ps_module sessions::user_handler
    = { "user", user_open, user_close, user_read, user_write, user_destroy, user_gc, user_create_sid, user_validate_sid, user_update_timestamp };

// --- session_set_save_handler()

namespace {

void set_callback(int slot, const qval* value) { qval_replace(&ps_globals.user_callbacks[slot], value); }

void switch_to_user_handler()
{
    if (ps_globals.handler == &user_handler) return;
    temporarily setting(ps_globals.handler_being_set, 1);
    const string_ref name(vorn_string_from_text("user"));
    change_setting("save_handler", name);
}

constexpr const char shutdown_name[] = "session_shutdown";
constexpr size_t shutdown_length = sizeof shutdown_name - 1;

bool install_object(qval* object, bool register_shutdown)
{
    static constexpr const char* methods[PS_USER_CALLBACKS]
        = { "open", "close", "read", "write", "destroy", "gc", "create_sid", "validateid", "updatetimestamp" };
    for (int slot = 0; slot < PS_USER_CALLBACKS; slot++) {
        qval callback = {}; // undefined without such a method
        if (vorn_hash_str_find(&object->obj->ce->function_table, methods[slot], strlen(methods[slot]))) {
            qval receiver, method;
            qval_copy(&receiver, object);
            qval_set_text(&method, methods[slot]);
            qval_set_array(&callback, vorn_new_pair(&receiver, &method));
        }
        set_callback(slot, &callback);
    }
    if (register_shutdown) {
        user_shutdown_function_entry entry = {};
        qval_set_text(&entry.callable, "session_register_shutdown");
        if (!register_user_shutdown_function(shutdown_name, shutdown_length, &entry)) {
            qval_release(&entry.callable);
            qel_error_docref(nullptr, E_WARNING, "Unable to register session shutdown function");
            return false;
        }
    } else
        remove_user_shutdown_function(shutdown_name, shutdown_length);
    switch_to_user_handler();
    return true;
}

bool install_callbacks(qval* callbacks, uint32_t count)
{
    for (uint32_t i = 0; i < count; i++) {
        if (vorn_is_callable(&callbacks[i], 0, nullptr)) continue;
        const string_ref name(vorn_get_callable_name(&callbacks[i]));
        vorn_argument_type_error(i + 1, "must be a valid callback, function \"%s\" not found or invalid function name", name->val);
        return false;
    }
    if (refuse_change("Session save handler")) return false;
    remove_user_shutdown_function(shutdown_name, shutdown_length);
    switch_to_user_handler();
    for (uint32_t i = 0; i < count; i++) {
        qval callback;
        vorn_keep_callable(&callback, &callbacks[i]);
        set_callback(int(i), &callback);
    }
    return true;
}

void session_set_save_handler(vorn_execute_data* frame, qval* return_value)
{
    const uint32_t count = vorn_frame_num_args(frame);
    qval_set_bool(return_value, false);
    if (count == 1 || count == 2) {
        qval* object;
        bool register_shutdown = true;
        if (vorn_parse_parameters(count, "O|b", &object, qel_session_iface_entry, &register_shutdown) != 0) return;
        if (!refuse_change("Session save handler")) qval_set_bool(return_value, install_object(object, register_shutdown));
    } else if (count >= 6 && count <= PS_USER_CALLBACKS)
        qval_set_bool(return_value, install_callbacks(vorn_frame_variable(frame, 0), count));
    else
        vorn_wrong_param_count();
}

// --- SessionHandler

/// The handler before this one, or null after a warning or throwing.
const ps_module* parent_handler(bool must_be_open = true)
{
    if (!is_active())
        qel_error_docref(nullptr, E_WARNING, "Session is not active");
    else if (!ps_globals.previous_handler)
        vorn_throw_error(nullptr, "Cannot call default session handler");
    else if (must_be_open && !ps_globals.parent_handler_open)
        qel_error_docref(nullptr, E_WARNING, "Parent session handler is not open");
    else
        return ps_globals.previous_handler;
    return nullptr;
}

/// Runs an operation; when a fatal error ends it, no session counts as active any more.
template <typename Operation> bool succeeds(Operation operation)
{
    on_bailout end([] { ps_globals.status = QEL_SESSION_NONE; });
    return operation(&ps_globals.handler_data) == 0;
}

bool open(vorn_object*, vorn_string* path, vorn_string* name)
{
    const ps_module* parent = parent_handler(false);
    if (!parent) return false;
    ps_globals.parent_handler_open = 1;
    return succeeds([&](void** data) { return parent->open(data, path->val, name->val); });
}
bool close(vorn_object*)
{
    const ps_module* parent = parent_handler();
    if (!parent) return false;
    ps_globals.parent_handler_open = 0;
    return succeeds([&](void** data) { return parent->close(data); });
}
vorn_string* read(vorn_object*, vorn_string* id)
{
    const ps_module* parent = parent_handler();
    vorn_string* value = nullptr;
    if (!parent) return nullptr;
    const int result = parent->read(&ps_globals.handler_data, id, &value, ps_globals.gc_maxlifetime);
    string_ref data(value ? value : vorn_empty_string);
    return result == 0 ? data.give_away() : nullptr;
}
bool write(vorn_object*, vorn_string* id, vorn_string* data)
{
    const ps_module* parent = parent_handler();
    return parent && parent->write(&ps_globals.handler_data, id, data, ps_globals.gc_maxlifetime) == 0;
}
bool destroy(vorn_object*, vorn_string* id)
{
    const ps_module* parent = parent_handler();
    return parent && parent->destroy(&ps_globals.handler_data, id) == 0;
}
void gc(vorn_object*, int64_t max_lifetime, qval* return_value)
{
    const ps_module* parent = parent_handler();
    int64_t count = -1;
    if (parent && parent->gc(&ps_globals.handler_data, max_lifetime, &count) != -1)
        qval_set_int(return_value, count);
    else
        qval_set_bool(return_value, false);
}
vorn_string* create_session_id(vorn_object*)
{
    const ps_module* parent = parent_handler(false);
    return parent ? parent->create_sid(&ps_globals.handler_data) : nullptr;
}

constexpr vorn_function_entry handler_interface_methods[] = {
    method<"abstract open(string $path, string $name)">,
    method<"abstract close()">,
    method<"abstract read(string $id)">,
    method<"abstract write(string $id, string $data)">,
    method<"abstract destroy(string $id)">,
    method<"abstract gc(int $max_lifetime)">,
    {},
};
constexpr vorn_function_entry id_interface_methods[] = { method<"abstract create_sid()">, {} };
constexpr vorn_function_entry timestamp_interface_methods[]
    = { method<"abstract validateId(string $id)">, method<"abstract updateTimestamp(string $id, string $data)">, {} };
constexpr vorn_function_entry handler_methods[] = {
    method<"open(string $path, string $name)", open>,
    method<"close()", close>,
    method<"read(string $id)", read>,
    method<"write(string $id, string $data)", write>,
    method<"destroy(string $id)", destroy>,
    method<"gc(int $max_lifetime)", gc>,
    method<"create_sid()", create_session_id>,
    {},
};

} // namespace

void sessions::register_handler_classes()
{
    const auto interface = [](const char* name, const vorn_function_entry* methods) {
        return register_class({ .name = name, .flags = VORN_CLASS_INTERFACE, .methods = methods });
    };
    qel_session_iface_entry = interface("SessionHandlerInterface", handler_interface_methods);
    qel_session_id_iface_entry = interface("SessionIdInterface", id_interface_methods);
    qel_session_update_timestamp_iface_entry = interface("SessionUpdateTimestampHandlerInterface", timestamp_interface_methods);
    qel_session_class_entry = register_class(
        { .name = "SessionHandler", .interfaces = { &qel_session_iface_entry, &qel_session_id_iface_entry }, .methods = handler_methods });
}

const vorn_function_entry sessions::handler_functions[] = {
    raw<"session_set_save_handler($open, $close = ?, callable $read = ?, callable $write = ?, callable $destroy = ?, callable $gc = ?, "
        "callable $create_sid = ?, callable $validate_sid = ?, callable $update_timestamp = ?): bool",
        session_set_save_handler>,
    {},
};
