/* Response headers as scripts set them, and cookies. What a header line may be is the server interface's business (main/sapi.cpp). */
#include "ext/standard/http/headers.h"

#include <string.h>
#include <time.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/smart_str.h"
#include "main/output.h"
#include "main/sapi.h"
#include "main/services.h"
#include "main/url.h"

int qel_header() { return sapi_send_headers() == 0 && !sapi_globals.request.headers_only; }

// --- Cookies

namespace {

#define SEPARATORS ",; \t\r\n\013\014"
#define SEPARATORS_IN_WORDS "\",\", \";\", \" \", \"\\t\", \"\\r\", \"\\n\", \"\\013\", or \"\\014\""

bool has_any(const vorn_string* text, const char* characters) { return text && strpbrk(text->val, characters); }

bool is_valid_option(const char* option, const vorn_string* text)
{
    if (!has_any(text, SEPARATORS)) return true;
    vorn_value_error("%s(): \"%s\" option cannot contain " SEPARATORS_IN_WORDS, get_active_function_name(), option);
    return false;
}

/// "; expires=" and the date. False when its year has more than four digits.
bool append_expiry(smart_str* line, int64_t time)
{
    constexpr char format[] = "D, d-M-Y H:i:s T";
    const string_ref date(qel_format_date(format, sizeof format - 1, time, false));
    const char* year = strrchr(date->val, '-');
    const bool valid = year && strlen(year) > 5 && year[5] == ' ';
    smart_str_appends(line, "; expires=");
    smart_str_append(line, date);
    if (!valid) vorn_value_error("%s(): \"expires\" option cannot have a year greater than 9999", get_active_function_name());
    return valid;
}

bool append_value(smart_str* line, vorn_string* value, int64_t expires, bool url_encode)
{
    if (!value || !value->len) {
        smart_str_appends(line, "=deleted");
        append_expiry(line, 1);
        smart_str_appends(line, "; Max-Age=0");
        return true;
    }
    smart_str_appendc(line, '=');
    const string_ref encoded(url_encode ? qel_raw_url_encode(value->val, value->len) : vorn_string_hold(value));
    smart_str_append(line, encoded);
    if (expires <= 0) return true;
    if (!append_expiry(line, expires)) return false;
    const int64_t seconds = expires - time(nullptr);
    smart_str_appends(line, "; Max-Age=");
    smart_str_append_long(line, seconds > 0 ? seconds : 0);
    return true;
}

void append_option(smart_str* line, const char* name, const vorn_string* text)
{
    if (!text || !text->len) return;
    smart_str_appends(line, name);
    smart_str_append(line, text);
}

} // namespace

int qel_setcookie(vorn_string* name, vorn_string* value, int64_t expires, vorn_string* path, vorn_string* domain, bool secure, bool httponly,
    vorn_string* samesite, bool url_encode)
{
    if (!name->len)
        vorn_argument_value_error(1, "cannot be empty");
    else if (has_any(name, "=" SEPARATORS))
        vorn_argument_value_error(1, "cannot contain \"=\", " SEPARATORS_IN_WORDS);
    else if (!url_encode && has_any(value, SEPARATORS))
        vorn_argument_value_error(2, "cannot contain " SEPARATORS_IN_WORDS);
    else if (is_valid_option("path", path) && is_valid_option("domain", domain)) {
        smart_str line = {};
        smart_str_appends(&line, "Set-Cookie: ");
        smart_str_append(&line, name);
        int result = -1;
        if (append_value(&line, value, expires, url_encode)) {
            append_option(&line, "; path=", path);
            append_option(&line, "; domain=", domain);
            if (secure) smart_str_appends(&line, "; secure");
            if (httponly) smart_str_appends(&line, "; HttpOnly");
            append_option(&line, "; SameSite=", samesite);
            smart_str_0(&line);
            sapi_header_line header = { line.s->val, line.s->len, 0 };
            result = sapi_header_op(SAPI_HEADER_ADD, &header);
        }
        smart_str_free(&line);
        return result;
    }
    return -1;
}

// --- Functions of scripts

namespace {

struct cookie_options {
    int64_t expires;
    vorn_string *path, *domain, *samesite; // owned
    bool secure, httponly;
};

/// False after throwing. Runs script code.
bool read_options(vorn_array* array, cookie_options* options)
{
    for (auto [h, key, value] : followed_elements(array)) {
        if (!key) {
            vorn_value_error("%s(): option array cannot have numeric keys", get_active_function_name());
            return false;
        }
        vorn_string** text = vorn_string_equals_literal_ci(key, "path") ? &options->path
            : vorn_string_equals_literal_ci(key, "domain")              ? &options->domain
            : vorn_string_equals_literal_ci(key, "samesite")            ? &options->samesite
                                                                        : nullptr;
        if (text) {
            if (*text) vorn_string_release(*text);
            *text = qval_get_string(qval_deref(value));
        } else if (vorn_string_equals_literal_ci(key, "expires"))
            options->expires = qval_get_long(qval_deref(value));
        else if (vorn_string_equals_literal_ci(key, "secure"))
            options->secure = qval_is_true(qval_deref(value));
        else if (vorn_string_equals_literal_ci(key, "httponly"))
            options->httponly = qval_is_true(qval_deref(value));
        else {
            vorn_value_error("%s(): option \"%s\" is invalid", get_active_function_name(), key->val);
            return false;
        }
        if (executor_globals.exception) return false;
    }
    return true;
}

template <bool UrlEncode> bool set_cookie(vorn_execute_data* frame, vorn_string* name, vorn_string* value, qval* expires_or_options,
    vorn_string* path, vorn_string* domain, bool secure, bool httponly)
{
    if (!expires_or_options || expires_or_options->type != QVAL_TYPE_ARRAY)
        return qel_setcookie(name, value, expires_or_options ? expires_or_options->lval : 0, path, domain, secure, httponly, nullptr, UrlEncode) == 0;
    if (vorn_frame_num_args(frame) > 3) {
        vorn_argument_count_error("%s(): Expects exactly 3 arguments when argument #3 ($expires_or_options) is an array", get_active_function_name());
        return false;
    }
    cookie_options options = {};
    const bool done = read_options(expires_or_options->arr, &options)
        && qel_setcookie(name, value, options.expires, options.path, options.domain, options.secure, options.httponly, options.samesite, UrlEncode)
            == 0;
    for (vorn_string* text : { options.path, options.domain, options.samesite })
        if (text) vorn_string_release(text);
    return done;
}

void add_header(std::string_view line, bool replace, int64_t response_code)
{
    sapi_header_line header = { line.data(), line.size(), response_code };
    sapi_header_op(replace ? SAPI_HEADER_REPLACE : SAPI_HEADER_ADD, &header);
}

void remove_header(vorn_string* name)
{
    sapi_header_line header = { name ? name->val : nullptr, name ? name->len : 0, 0 };
    sapi_header_op(name ? SAPI_HEADER_DELETE : SAPI_HEADER_DELETE_ALL, &header);
}

bool headers_sent(reference filename, reference line)
{
    const char* file = sapi_globals.headers_sent ? qel_output_get_start_filename() : nullptr;
    if (filename) filename.set(file ? file : "");
    if (line) line.set(int64_t(sapi_globals.headers_sent ? qel_output_get_start_lineno() : 0));
    return sapi_globals.headers_sent;
}

vorn_array* list_headers()
{
    vorn_array* list = vorn_new_array(0);
    vorn_llist_position position;
    void* element = vorn_llist_get_first_ex(&sapi_globals.headers.headers, &position);
    for (; element; element = vorn_llist_get_next_ex(&sapi_globals.headers.headers, &position)) {
        const auto* header = static_cast<const sapi_header*>(element);
        qval text;
        qval_set_bytes(&text, header->header, header->header_len);
        vorn_hash_next_index_insert(list, &text);
    }
    return list;
}

/// True stands for "none before".
void response_code(int64_t code, qval* return_value)
{
    const int before = sapi_globals.headers.http_response_code;
    if (before)
        qval_set_int(return_value, before);
    else
        qval_set_bool(return_value, code != 0);
    if (!code) return;
    if (sapi_globals.headers_sent)
        sapi_globals.headers.http_response_code = int32_t(code);
    else // also drops a status line that says something else
        sapi_header_op(SAPI_HEADER_SET_STATUS, reinterpret_cast<void*>(code));
}

} // namespace

extern constexpr vorn_function_entry header_functions[] = {
    fn<"header(string $header, bool $replace = true, int $response_code = 0): void", add_header>,
    fn<"header_remove(?string $name = null): void", remove_header>,
    fn<"headers_sent(&$filename = null, &$line = null): bool", headers_sent>,
    fn<"headers_list(): array", list_headers>,
    fn<"http_response_code(int $response_code = 0): int|bool", response_code>,
    fn<"setcookie(string $name, string $value = \"\", array|int $expires_or_options = 0, string $path = \"\", string $domain = \"\", "
       "bool $secure = false, bool $httponly = false): bool",
        set_cookie<true>>,
    fn<"setrawcookie(string $name, string $value = \"\", array|int $expires_or_options = 0, string $path = \"\", string $domain = \"\", "
       "bool $secure = false, bool $httponly = false): bool",
        set_cookie<false>>,
    {},
};
