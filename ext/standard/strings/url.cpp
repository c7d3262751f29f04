/* The functions of scripts on URLs. */
#include "main/url.h"

#include <ctype.h>
#include <string.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "ext/standard/files/files.h"
#include "main/sapi.h"

namespace {

enum component { SCHEME, HOST, PORT, USER, PASS, PATH, QUERY, FRAGMENT };

constexpr struct {
    const char* name;
    vorn_string* qel_url::*member; // null: the port
} components[] = { { "scheme", &qel_url::scheme }, { "host", &qel_url::host }, { "port", nullptr }, { "user", &qel_url::user },
    { "pass", &qel_url::pass }, { "path", &qel_url::path }, { "query", &qel_url::query }, { "fragment", &qel_url::fragment } };

/// False when the URL has no such part.
bool get_component(const qel_url* url, bool has_port, int64_t number, qval* result)
{
    if (number == PORT) {
        if (has_port) qval_set_int(result, url->port);
        return has_port;
    }
    vorn_string* string = url->*components[number].member;
    if (string) qval_set_string(result, vorn_string_hold(string));
    return string != nullptr;
}

void parse_url(std::string_view text, int64_t component, qval* return_value)
{
    bool has_port;
    qel_url* url = qel_url_parse_ex2(text.data(), text.size(), &has_port);
    if (!url) {
        qval_set_bool(return_value, false);
        return;
    }
    if (component >= SCHEME && component <= FRAGMENT)
        get_component(url, has_port, component, return_value);
    else if (component == -1) {
        qval_set_new_array(return_value, 8);
        qval value;
        for (int i = SCHEME; i <= FRAGMENT; i++)
            if (get_component(url, has_port, i, &value)) add_assoc_qval(return_value, components[i].name, &value);
    } else
        vorn_argument_value_error(2, "must be a valid URL component identifier, %ld given", component);
    qel_url_free(url);
}

vorn_string* url_encode(std::string_view text) { return qel_url_encode(text.data(), text.size()); }
vorn_string* raw_url_encode(std::string_view text) { return qel_raw_url_encode(text.data(), text.size()); }

template <size_t (*Decode)(char* bytes, size_t length)> vorn_string* decoded(std::string_view text)
{
    vorn_string* copy = vorn_string_init(text.data(), text.size(), false);
    return vorn_string_resize(copy, Decode(copy->val, copy->len));
}

/// The variables of a query string, as a request brings them. The array is shared last: a warning's handler must not change it meanwhile.
void parse_query(std::string_view text, reference result)
{
    qval variables;
    qval_set_new_array(&variables, 0);
    sapi_module.treat_data(SAPI_SOURCE_STRING, _estrndup(text.data(), text.size()), &variables);
    result.set_value(&variables);
}

/// "Name: value" under its name; a name that comes again collects its values in an array. What has no colon is appended.
void add_header(vorn_array* headers, vorn_string* line)
{
    const char *colon = strchr(line->val, ':'), *value = colon ? colon + 1 : nullptr;
    qval text;
    if (!colon) {
        qval_set_string(&text, vorn_string_hold(line));
        vorn_hash_next_index_insert(headers, &text);
        return;
    }
    while (isspace(static_cast<unsigned char>(*value))) value++;
    qval_set_text(&text, value);
    const size_t length = size_t(colon - line->val);
    qval* existing = vorn_symtable_str_find(headers, line->val, length);
    if (!existing)
        vorn_symtable_str_update(headers, line->val, length, &text);
    else {
        convert_to_array(existing);
        vorn_hash_next_index_insert(existing->arr, &text);
    }
}

vorn_array* get_headers(path url, bool associative, vorn_resource* given_context)
{
    qel_stream_context* context;
    if (!files::find_context(given_context, &context)) return nullptr;
    qel_stream* stream
        = _qel_stream_open_wrapper_ex(url, "r", QEL_OPEN_REPORT_ERRORS | QEL_OPEN_USE_URL | QEL_OPEN_ONLY_GET_HEADERS, nullptr, context);
    if (!stream) return nullptr;
    vorn_array* headers = nullptr;
    if (stream->wrapperdata.type == QVAL_TYPE_ARRAY) {
        headers = vorn_new_array(0);
        for (auto [h, key, value] : followed_elements(stream->wrapperdata.arr)) {
            if (value->type != QVAL_TYPE_STRING) continue;
            if (associative) {
                add_header(headers, value->str);
                continue;
            }
            qval line;
            qval_copy(&line, value);
            vorn_hash_next_index_insert(headers, &line);
        }
    }
    _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE);
    return headers;
}

} // namespace

extern constexpr vorn_function_entry url_functions[] = {
    fn<"get_headers(string $url, bool $associative = false, $context = null): array|false", get_headers>,
    fn<"parse_str(string $string, &$result): void", parse_query>,
    fn<"parse_url(string $url, int $component = -1): string|int|array|false|null", parse_url>,
    fn<"urlencode(string $string): string", url_encode>,
    fn<"rawurlencode(string $string): string", raw_url_encode>,
    fn<"urldecode(string $string): string", decoded<qel_url_decode>>,
    fn<"rawurldecode(string $string): string", decoded<qel_raw_url_decode>>,
    {},
};
