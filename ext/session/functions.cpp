/* The session as scripts steer it: session_start() to session_gc(), and the functions that read and change a setting. */
#include <strings.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/convert.h"
#include "ext/session/running_session.h"
#include "ext/standard/core/core.h"
#include "main/output.h"
#include "main/sapi.h"

using namespace sessions;

bool sessions::refuse_change(const char* what)
{
    if (is_active())
        qel_error_docref(nullptr, E_WARNING, "%s cannot be changed when a session is active", what);
    else if (sapi_globals.headers_sent)
        qel_error_docref(nullptr, E_WARNING, "%s cannot be changed after headers have already been sent", what);
    else
        return false;
    return true;
}

void sessions::warn_headers_sent(const char* what)
{
    if (const char* file = qel_output_get_start_filename())
        qel_error_docref(nullptr, E_WARNING, "%s cannot be sent after headers have already been sent (output started at %s:%d)", what, file,
            qel_output_get_start_lineno());
    else
        qel_error_docref(nullptr, E_WARNING, "%s cannot be sent after headers have already been sent", what);
}

bool sessions::change_setting(std::string_view name, vorn_string* value)
{
    const string_ref key(vorn_string_concat2(VORN_LITERAL("session."), name.data(), name.size()));
    const int result = vorn_alter_ini_entry(key, value, VORN_INI_USER, VORN_INI_STAGE_RUNTIME);
    return result == 0;
}

namespace {

/// Applies the options of session_start(); false after throwing.
bool apply_options(vorn_array* options, bool* read_and_close)
{
    for (auto [h, key, cell] : followed_elements(options)) {
        if (!key) continue;
        qval value;
        qval_copy_deref(&value, cell);
        if (value.type != QVAL_TYPE_STRING && value.type != QVAL_TYPE_LONG && value.type != QVAL_TYPE_TRUE && value.type != QVAL_TYPE_FALSE) {
            vorn_type_error(
                "%s(): Option \"%s\" must be of type string|int|bool, %s given", get_active_function_name(), key->val, vorn_qval_type_name(&value));
            qval_release(&value);
            return false;
        }
        if (vorn_string_equals_literal(key, "read_and_close"))
            *read_and_close = qval_get_long(&value) != 0;
        else {
            const string_ref text(qval_get_string(&value));
            if (!change_setting({ key->val, key->len }, text)) qel_error_docref(nullptr, E_WARNING, "Setting option \"%s\" failed", key->val);
        }
        qval_release(&value);
        if (executor_globals.exception) return false;
    }
    return true;
}

/// Destructors of what was in it find $_SESSION empty, and may fill it.
void remove_entries()
{
    if (!session_array()) return;
    qval empty;
    qval_set_new_array(&empty, 0);
    qval_replace(&ps_globals.session_vars_ref.ref->val, &empty);
}

bool session_start(vorn_array* options)
{
    if (is_active()) {
        qel_error_docref(nullptr, E_NOTICE, "Ignoring session_start() because a session is already active");
        return true;
    }
    if (ps_globals.use_cookies && sapi_globals.headers_sent) {
        qel_error_docref(nullptr, E_WARNING, "Session cannot be started after headers have already been sent");
        return false;
    }
    bool read_and_close = false;
    if (!apply_options(options, &read_and_close)) return false;
    qel_session_start();
    if (!is_active()) {
        remove_entries();
        return false;
    }
    if (read_and_close) qel_session_flush(0);
    return true;
}

bool session_write_close() { return qel_session_flush(1) == 0; }
bool session_abort() { return session_abort_active() == 0; }
bool session_destroy() { return qel_session_destroy() == 0; }
int64_t session_status() { return ps_globals.status; }

bool session_reset()
{
    if (!is_active()) return false;
    session_activate();
    return true;
}

bool session_unset()
{
    if (!is_active()) return false;
    remove_entries();
    return true;
}

std::optional<int64_t> session_gc()
{
    if (!is_active()) {
        qel_error_docref(nullptr, E_WARNING, "Session cannot be garbage collected when there is no active session");
        return {};
    }
    const int64_t count = session_run_gc(true);
    return count >= 0 ? std::optional(count) : std::nullopt;
}

/// Runs as a shutdown function and puts the writing behind all others that the script has registered.
void session_register_shutdown()
{
    user_shutdown_function_entry entry = {};
    qval_set_text(&entry.callable, "session_write_close");
    if (append_user_shutdown_function(&entry)) return;
    qval_release(&entry.callable);
    qel_session_flush(1);
    qel_error_docref(nullptr, E_WARNING, "Session shutdown function cannot be registered");
}

// --- Functions that give a setting's value and take a new one

/// Null after a warning.
vorn_string* exchange_setting(const char* name, const char* in_messages, char* const& current, vorn_string* value)
{
    if (value && refuse_change(in_messages)) return nullptr;
    vorn_string* before = vorn_string_from_text(current ? current : "");
    if (value) change_setting(name, value);
    return before;
}

vorn_string* session_name(vorn_string* name) { return exchange_setting("name", "Session name", ps_globals.name, name); }
vorn_string* session_save_path(std::optional<path> path)
{
    return exchange_setting("save_path", "Session save path", ps_globals.save_path, path ? path->string : nullptr);
}
vorn_string* session_cache_limiter(vorn_string* value)
{
    return exchange_setting("cache_limiter", "Session cache limiter", ps_globals.cache_limiter, value);
}

std::optional<int64_t> session_cache_expire(std::optional<int64_t> value)
{
    const int64_t before = ps_globals.cache_expire;
    if (value && is_active()) {
        qel_error_docref(nullptr, E_WARNING, "Session cache expiration cannot be changed when a session is active");
        return before;
    }
    if (value && refuse_change("Session cache expiration")) return {};
    if (value) {
        const string_ref text(vorn_long_to_str(*value));
        change_setting("cache_expire", text);
    }
    return before;
}

vorn_string* session_module_name(vorn_string* name)
{
    if (name && refuse_change("Session save handler module")) return nullptr;
    const char* before = ps_globals.handler ? ps_globals.handler->name : "";
    if (name) {
        if (strcasecmp(name->val, "user") == 0) {
            vorn_argument_value_error(1, "cannot be \"user\"");
            return nullptr;
        }
        if (!_qel_find_ps_module(name->val)) {
            qel_error_docref(nullptr, E_WARNING, "Session handler module \"%s\" cannot be found", name->val);
            return nullptr;
        }
        close_handler();
        ps_globals.handler_data = nullptr;
        change_setting("save_handler", name);
    }
    return vorn_string_from_text(before);
}

} // namespace

const vorn_function_entry sessions::lifecycle_functions[] = {
    fn<"session_name(?string $name = null): string|false", session_name>,
    fn<"session_module_name(?string $module = null): string|false", session_module_name>,
    fn<"session_save_path(?string $path = null): string|false", session_save_path>,
    fn<"session_start(array $options = []): bool", session_start>,
    fn<"session_write_close(): bool", session_write_close>,
    fn<"session_commit(): bool", session_write_close>,
    fn<"session_abort(): bool", session_abort>,
    fn<"session_reset(): bool", session_reset>,
    fn<"session_destroy(): bool", session_destroy>,
    fn<"session_unset(): bool", session_unset>,
    fn<"session_gc(): int|false", session_gc>,
    fn<"session_status(): int", session_status>,
    fn<"session_register_shutdown(): void", session_register_shutdown>,
    fn<"session_cache_limiter(?string $value = null): string|false", session_cache_limiter>,
    fn<"session_cache_expire(?int $value = null): int|false", session_cache_expire>,
    {},
};
