/* Session ids: making them, checking them, telling the client about them with a cookie, the constant SID and the rewriter of URLs. */
#include <string.h>
#include <strings.h>
#include <time.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/constants.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/smart_str.h"
#include "ext/session/running_session.h"
#include "ext/standard/http/url_rewriter.h"
#include "ext/standard/random/random.h"
#include "main/sapi.h"
#include "main/url.h"

using namespace sessions;

// --- Ids

vorn_string* qel_session_create_id(void**)
{
    static constexpr char alphabet[] = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ,-";
    unsigned char bytes[256];
    if (qel_random_bytes(bytes, size_t(ps_globals.sid_length), true) != 0) return nullptr;
    vorn_string* id = vorn_string_alloc(size_t(ps_globals.sid_length), false);
    const unsigned width = unsigned(ps_globals.sid_bits_per_character);
    unsigned bits = 0, available = 0;
    const unsigned char* next = bytes;
    for (size_t i = 0; i < id->len; i++) {
        if (available < width) {
            bits |= unsigned(*next++) << available;
            available += 8;
        }
        id->val[i] = alphabet[bits & ((1u << width) - 1)];
        bits >>= width;
        available -= width;
    }
    id->val[id->len] = 0;
    return id;
}

int qel_session_valid_key(const char* key)
{
    const size_t length = strspn(key, "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ,-");
    return !key[length] && length >= 1 && length <= 256 ? 0 : -1;
}

int qel_session_validate_sid(void**, vorn_string*) { return 0; }
int qel_session_update_timestamp(void**, vorn_string*, vorn_string*, int64_t) { return 0; }

vorn_string* sessions::create_sid() { return ps_globals.handler->create_sid(&ps_globals.handler_data); }

namespace {

/// Whether the handler can tell which ids it knows.
bool can_validate()
{
    if (!ps_globals.handler->validate_sid) return false;
    return !ps_globals.user_handler_open || ps_globals.user_callbacks[PS_USER_VALIDATE_SID].type != QVAL_TYPE_UNDEF;
}

// --- Telling the client

/// Removes this session's cookie from the response, when an earlier id has left one there.
void session_drop_cookie_headers()
{
    smart_str prefix = {};
    smart_str_append_printf(&prefix, "Set-Cookie: %s=", ps_globals.name);
    smart_str_0(&prefix);
    vorn_llist_del_element(&sapi_globals.headers.headers, prefix.s, [](void* element, void* wanted) -> int {
        const auto* header = static_cast<const sapi_header*>(element);
        const auto* start = static_cast<const vorn_string*>(wanted);
        return header->header_len >= start->len && memcmp(header->header, start->val, start->len) == 0;
    });
    smart_str_free(&prefix);
}

void append_attribute(smart_str* line, const char* name, const char* value)
{
    if (!is_set(value)) return;
    smart_str_appends(line, name);
    smart_str_appends(line, value);
}

void session_send_cookie_header()
{
    if (sapi_globals.headers_sent) return warn_headers_sent("Session cookie");
    if (strpbrk(ps_globals.name, "=,; \t\r\n\013\014")) {
        qel_error_docref(nullptr, E_WARNING, "session.name cannot contain any of the following '=,; \\t\\r\\n\\013\\014'");
        return;
    }
    smart_str line = {};
    const string_ref id(qel_url_encode(ps_globals.id->val, ps_globals.id->len));
    smart_str_append_printf(&line, "Set-Cookie: %s=%s", ps_globals.name, id->val);
    if (const int64_t lifetime = ps_globals.cookie_lifetime; lifetime > 0) {
        int64_t end;
        if (!__builtin_add_overflow(int64_t(time(nullptr)), lifetime, &end)) {
            const string_ref date(qel_format_date(VORN_LITERAL("D, d-M-Y H:i:s T"), end, false));
            append_attribute(&line, "; expires=", date->val);
            smart_str_appends(&line, "; Max-Age=");
            smart_str_append_long(&line, lifetime);
        }
    }
    append_attribute(&line, "; path=", ps_globals.cookie_path);
    append_attribute(&line, "; domain=", ps_globals.cookie_domain);
    if (ps_globals.cookie_secure) smart_str_appends(&line, "; secure");
    if (ps_globals.cookie_httponly) smart_str_appends(&line, "; HttpOnly");
    append_attribute(&line, "; SameSite=", ps_globals.cookie_samesite);
    smart_str_0(&line);
    session_drop_cookie_headers();
    sapi_add_header_ex(line.s->val, line.s->len, true, false);
    smart_str_free(&line);
}

/// SID is "name=id", or nothing when the client sends the id by itself.
void set_sid_constant()
{
    vorn_string* text = vorn_empty_string;
    if (ps_globals.sid_constant_wanted)
        text = vorn_string_concat3(ps_globals.name, strlen(ps_globals.name), "=", 1, ps_globals.id->val, strlen(ps_globals.id->val));
    if (qval* constant = vorn_get_constant_str(VORN_LITERAL("SID"))) {
        qval value;
        qval_set_string(&value, text);
        qval_replace(constant, &value);
        return;
    }
    vorn_constant constant = { {}, vorn_string_init(VORN_LITERAL("SID"), false) };
    qval_set_string(&constant.value, text);
    vorn_constant_set_flags(&constant, 0, ps_globals.module_number);
    vorn_register_constant(&constant);
}

bool client_sends_cookie()
{
    qval* cookies = ps_globals.use_cookies ? vorn_hash_str_find(&executor_globals.symbol_table, VORN_LITERAL("_COOKIE")) : nullptr;
    if (cookies) cookies = qval_deref(qval_follow_indirect(cookies));
    return cookies && cookies->type == QVAL_TYPE_ARRAY && sent_value(cookies->arr);
}

} // namespace

qval* sessions::sent_value(const vorn_array* variables)
{
    const string_ref name(vorn_string_from_text(ps_globals.name + strspn(ps_globals.name, " ")));
    for (char* at = name->val; (at = strpbrk(at, " .["));) *at = '_';
    return vorn_hash_find(variables, name);
}

int qel_session_reset_id()
{
    if (!ps_globals.id) {
        qel_error_docref(nullptr, E_WARNING, "Cannot set session ID - session ID is not initialized");
        return -1;
    }
    if (ps_globals.use_cookies && ps_globals.cookie_pending) {
        session_send_cookie_header();
        ps_globals.cookie_pending = 0;
        if (!ps_globals.id) return -1; // the warning's handler has ended the session
    }
    set_sid_constant();
    if (ps_globals.use_trans_sid && !ps_globals.use_only_cookies && !client_sends_cookie()) {
        const string_ref name(vorn_string_from_text(ps_globals.name));
        qel_url_scanner_reset_session_var(name, true);
        qel_url_scanner_add_session_var(name->val, name->len, ps_globals.id->val, ps_globals.id->len, true);
    }
    return 0;
}

int session_adapt_url(const char* url, size_t length, char** new_url, size_t* new_length)
{
    if (!ps_globals.use_trans_sid || ps_globals.use_only_cookies || !is_active()) return 0;
    *new_url = qel_url_scanner_adapt_single_url(url, length, ps_globals.name, ps_globals.id->val, new_length, true);
    return 1;
}

// --- Functions of scripts

namespace {

vorn_string* session_id(vorn_string* id)
{
    if (id && is_active()) {
        qel_error_docref(nullptr, E_WARNING, "Session ID cannot be changed when a session is active");
        return nullptr;
    }
    if (id && ps_globals.use_cookies && refuse_change("Session ID")) return nullptr;
    const vorn_string* current = ps_globals.id;
    vorn_string* before = current ? vorn_string_init_fast(current->val, strlen(current->val)) : vorn_empty_string;
    if (id) replace_string(ps_globals.id, vorn_string_hold(id));
    return before;
}

/// An id that no stored session has, or null.
vorn_string* create_unused_id()
{
    for (int tries = 0; tries < 3; tries++) {
        string_ref id(create_sid());
        if (!id || !can_validate() || ps_globals.handler->validate_sid(&ps_globals.handler_data, id) != 0) return id.give_away();
    }
    return nullptr;
}

vorn_string* session_create_id(vorn_string* prefix)
{
    if (prefix->len && (strlen(prefix->val) != prefix->len || qel_session_valid_key(prefix->val) != 0)) {
        qel_error_docref(
            nullptr, E_WARNING, "Prefix cannot contain special characters. Only the A-Z, a-z, 0-9, \"-\", and \",\" characters are allowed");
        return nullptr;
    }
    const string_ref id(!ps_globals.in_user_callback && is_active() ? create_unused_id() : qel_session_create_id(nullptr));
    if (!id) {
        if (!executor_globals.exception) qel_error_docref(nullptr, E_WARNING, "Failed to create new ID");
        return nullptr;
    }
    return vorn_string_concat2(prefix->val, prefix->len, id->val, id->len);
}

/// Ends the session, whose data stays as it is, and throws or warns unless something was thrown already. Always false.
bool give_up(const char* problem, bool throws)
{
    close_handler();
    ps_globals.status = QEL_SESSION_NONE;
    const char* handler = ps_globals.handler->name;
    if (executor_globals.exception) return false;
    if (throws)
        vorn_throw_error(nullptr, "%s: %s (path: %s)", problem, handler, ps_globals.save_path);
    else
        qel_error_docref(nullptr, E_WARNING, "%s. ID: %s (path: %s)", problem, handler, ps_globals.save_path);
    return false;
}

/// Stores the data under the old id, for requests that are still on their way with it. False when that fails.
bool leave_data_behind()
{
    bool failed;
    vorn_string* data = session_encode_vars(&failed);
    if (failed) {
        warn_of_failed_write(ps_globals.user_handler_open);
        return true; // what was stored before stays there
    }
    const int result = ps_globals.handler->write(&ps_globals.handler_data, held_id(), data ? data : vorn_empty_string, ps_globals.gc_maxlifetime);
    if (data) vorn_string_release(data);
    return result == 0;
}

bool session_regenerate_id(bool delete_old_session)
{
    if (!is_active()) {
        qel_error_docref(nullptr, E_WARNING, "Session ID cannot be regenerated when there is no active session");
        return false;
    }
    if (sapi_globals.headers_sent) {
        qel_error_docref(nullptr, E_WARNING, "Session ID cannot be regenerated after headers have already been sent");
        return false;
    }
    if (delete_old_session) {
        if (ps_globals.handler->destroy(&ps_globals.handler_data, held_id()) != 0) return give_up("Session object destruction failed", false);
    } else if (!leave_data_behind())
        return give_up("Session write failed", false);
    close_handler();
    replace_string(ps_globals.read_data, nullptr);
    replace_string(ps_globals.id, nullptr);

    if (open_handler() != 0) return give_up("Failed to open session", true);
    replace_string(ps_globals.id, create_sid());
    if (!ps_globals.id) return give_up("Failed to create new session ID", true);
    if (ps_globals.use_strict_mode && can_validate())
        for (int tries = 0; tries < 3 && ps_globals.handler->validate_sid(&ps_globals.handler_data, held_id()) == 0; tries++) {
            replace_string(ps_globals.id, create_sid());
            if (!ps_globals.id) return give_up("Failed to create session ID by collision", true);
        }
    vorn_string* data = nullptr;
    const int result = ps_globals.handler->read(&ps_globals.handler_data, held_id(), &data, ps_globals.gc_maxlifetime);
    if (data) vorn_string_release(data);
    if (result != 0) return give_up("Failed to create(read) session ID", true);
    if (ps_globals.use_cookies) ps_globals.cookie_pending = 1;
    return qel_session_reset_id() == 0;
}

// --- Parameters of the cookie

constexpr struct {
    const char* name;
    const char* setting;
    bool is_switch;
} cookie_parameters[] = { { "lifetime", "cookie_lifetime", false }, { "path", "cookie_path", false }, { "domain", "cookie_domain", false },
    { "secure", "cookie_secure", true }, { "httponly", "cookie_httponly", true }, { "samesite", "cookie_samesite", false } };
constexpr int parameter_count = 6;

vorn_string* switch_text(bool on) { return vorn_one_char_string[int(on ? '1' : '0')]; }
/// A new string of the value as its setting wants it.
vorn_string* parameter_text(int index, qval* value)
{
    return cookie_parameters[index].is_switch ? switch_text(qval_is_true(value)) : qval_get_string(value);
}

void read_parameters(vorn_array* options, vorn_string** texts)
{
    for (auto [h, key, value] : followed_elements(options)) {
        if (!key) {
            qel_error_docref(nullptr, E_WARNING, "Argument #1 ($lifetime_or_options) cannot contain numeric keys");
            continue;
        }
        int index = 0;
        while (index < parameter_count && strcasecmp(key->val, cookie_parameters[index].name) != 0) index++;
        if (index == parameter_count) {
            qel_error_docref(nullptr, E_WARNING, "Argument #1 ($lifetime_or_options) contains an unrecognized key \"%s\"", key->val);
            continue;
        }
        qval own;
        qval_copy_deref(&own, value);
        replace_string(texts[index], parameter_text(index, &own));
        qval_release(&own);
    }
}

void session_set_cookie_params(
    qval* lifetime_or_options, vorn_string* path, vorn_string* domain, std::optional<bool> secure, std::optional<bool> httponly, qval* return_value)
{
    qval_set_bool(return_value, false);
    if (refuse_change("Session cookie parameters")) return;
    vorn_string* texts[parameter_count] = {};
    if (lifetime_or_options->type == QVAL_TYPE_ARRAY) {
        const bool given[] = { path != nullptr, domain != nullptr, secure.has_value(), httponly.has_value() };
        for (uint32_t i = 0; i < 4; i++)
            if (given[i]) return vorn_argument_value_error(i + 2, "must be null when argument #1 ($lifetime_or_options) is an array");
        read_parameters(lifetime_or_options->arr, texts);
        bool any = false;
        for (const vorn_string* text : texts) any |= text != nullptr;
        if (!any && !executor_globals.exception) vorn_argument_value_error(1, "must contain at least 1 valid key");
    } else {
        texts[0] = vorn_long_to_str(lifetime_or_options->lval);
        if (path) texts[1] = vorn_string_hold(path);
        if (domain) texts[2] = vorn_string_hold(domain);
        if (secure) texts[3] = switch_text(*secure);
        if (httponly) texts[4] = switch_text(*httponly);
    }
    bool done = !executor_globals.exception;
    for (int i = 0; i < parameter_count; i++) {
        if (!texts[i]) continue;
        done = done && change_setting(cookie_parameters[i].setting, texts[i]);
        vorn_string_release(texts[i]);
    }
    qval_set_bool(return_value, done);
}

vorn_array* session_get_cookie_params()
{
    vorn_array* result = vorn_new_array(parameter_count);
    qval values[parameter_count];
    qval_set_int(&values[0], ps_globals.cookie_lifetime);
    qval_set_text(&values[1], ps_globals.cookie_path ? ps_globals.cookie_path : "");
    qval_set_text(&values[2], ps_globals.cookie_domain ? ps_globals.cookie_domain : "");
    qval_set_bool(&values[3], ps_globals.cookie_secure);
    qval_set_bool(&values[4], ps_globals.cookie_httponly);
    qval_set_text(&values[5], ps_globals.cookie_samesite ? ps_globals.cookie_samesite : "");
    for (int i = 0; i < parameter_count; i++) vorn_hash_str_update(result, cookie_parameters[i].name, strlen(cookie_parameters[i].name), &values[i]);
    return result;
}

constexpr vorn_function_entry setting_cookie_params
    = fn<"session_set_cookie_params(array|int $lifetime_or_options, ?string $path = null, ?string $domain = null, ?bool $secure = null, "
         "?bool $httponly = null): ?bool",
        session_set_cookie_params>;

/// Without cookies not even the arguments are looked at.
constexpr vorn_function_entry setting_cookie_params_if_used = [] {
    vorn_function_entry row = setting_cookie_params;
    row.handler = [](vorn_execute_data* frame, qval* return_value) {
        if (ps_globals.use_cookies) setting_cookie_params.handler(frame, return_value);
    };
    return row;
}();

} // namespace

const vorn_function_entry sessions::identity_functions[] = {
    fn<"session_id(?string $id = null): string|false", session_id>,
    fn<"session_create_id(string $prefix = \"\"): string|false", session_create_id>,
    fn<"session_regenerate_id(bool $delete_old_session = false): bool", session_regenerate_id>,
    setting_cookie_params_if_used,
    fn<"session_get_cookie_params(): array", session_get_cookie_params>,
    {},
};
