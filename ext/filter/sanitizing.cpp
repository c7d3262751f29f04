/* Filters that never fail: they take bytes out of a string or write them in another way. And the filter that asks the script. */
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/smart_str.h"
#include "ext/filter/filter.h"
#include "ext/standard/strings/strings.h"
#include "main/services.h"

namespace {

void filter_map_apply(qval* value, const byte_set& kept)
{
    vorn_string* result = vorn_string_alloc(value->str->len, false);
    size_t length = 0;
    for (char byte : view(value->str))
        if (kept[byte]) result->val[length++] = byte;
    filter_replace(value, vorn_string_resize(result, length));
}

void filter_strip(qval* value, int64_t flags)
{
    if (!(flags & (FILTER_FLAG_STRIP_LOW | FILTER_FLAG_STRIP_HIGH | FILTER_FLAG_STRIP_BACKTICK))) return;
    byte_set kept;
    kept.add(flags & FILTER_FLAG_STRIP_LOW ? 32 : 0, flags & FILTER_FLAG_STRIP_HIGH ? 126 : 255);
    if (flags & FILTER_FLAG_STRIP_BACKTICK) kept.has[int('`')] = false;
    filter_map_apply(value, kept);
}

/// Writes the marked bytes as "&#34;".
void filter_encode_html(qval* value, const byte_set& marked)
{
    if (!value->str->len) return;
    smart_str text = {};
    for (char byte : view(value->str)) {
        if (!marked[byte]) {
            smart_str_appendc(&text, byte);
            continue;
        }
        smart_str_appends(&text, "&#");
        smart_str_append_unsigned(&text, static_cast<unsigned char>(byte));
        smart_str_appendc(&text, ';');
    }
    filter_replace(value, smart_str_extract(&text));
}

/// What the three ENCODE flags ask for.
byte_set bytes_to_encode(int64_t flags)
{
    byte_set marked;
    if (flags & FILTER_FLAG_ENCODE_AMP) marked.add("&");
    if (flags & FILTER_FLAG_ENCODE_LOW) marked.add(0, 31);
    if (flags & FILTER_FLAG_ENCODE_HIGH) marked.add(127, 255);
    return marked;
}

} // namespace

void filter_string(qval* value, int64_t flags, qval*)
{
    filter_strip(value, flags);
    byte_set marked = bytes_to_encode(flags);
    if (!(flags & FILTER_FLAG_NO_ENCODE_QUOTES)) marked.add("\"'");
    filter_encode_html(value, marked);
    vorn_string* text = vorn_string_separate(value->str);
    qval_set_string(value, text);
    qval_set_string(value, vorn_string_resize(text, qel_strip_tags_ex(text->val, text->len, nullptr, 0, true)));
    if (!value->str->len && flags & FILTER_FLAG_EMPTY_STRING_NULL) filter_replace(value, nullptr);
}

void filter_encoded(qval* value, int64_t flags, qval*)
{
    static constexpr byte_set unreserved = byte_set(ascii_letters_and_digits).add("-._");
    filter_strip(value, flags);
    vorn_string* result = vorn_string_safe_alloc(value->str->len, 3, 0);
    char* end = result->val;
    for (char byte : view(value->str)) {
        if (unreserved[byte]) {
            *end++ = byte;
            continue;
        }
        *end++ = '%';
        end = ascii::put_hex(end, static_cast<unsigned char>(byte), ascii::upper_hex_digits);
    }
    filter_replace(value, vorn_string_resize(result, size_t(end - result->val)));
}

void filter_special_chars(qval* value, int64_t flags, qval*)
{
    filter_strip(value, flags);
    filter_encode_html(value, bytes_to_encode(flags | FILTER_FLAG_ENCODE_AMP | FILTER_FLAG_ENCODE_LOW).add("'\"<>"));
}

void filter_full_special_chars(qval* value, int64_t flags, qval*)
{
    const int quotes = flags & FILTER_FLAG_NO_ENCODE_QUOTES ? 0 : ENT_QUOTES;
    const std::string_view text = view(value->str);
    filter_replace(
        value, qel_escape_html_entities_ex(reinterpret_cast<const unsigned char*>(text.data()), text.size(), true, quotes, nullptr, false, false));
}

void filter_unsafe_raw(qval* value, int64_t flags, qval*)
{
    if (value->str->len) {
        filter_strip(value, flags);
        if (flags & (FILTER_FLAG_ENCODE_AMP | FILTER_FLAG_ENCODE_LOW | FILTER_FLAG_ENCODE_HIGH)) filter_encode_html(value, bytes_to_encode(flags));
    } else if (flags & FILTER_FLAG_EMPTY_STRING_NULL)
        filter_replace(value, nullptr);
}

void filter_email(qval* value, int64_t, qval*)
{
    static constexpr byte_set kept = byte_set(ascii_letters_and_digits).add("!#$%&'*+-=?^_`{|}~@.[]");
    filter_map_apply(value, kept);
}

void filter_url(qval* value, int64_t, qval*) { filter_map_apply(value, url_characters); }

void filter_number_int(qval* value, int64_t, qval*) { filter_map_apply(value, byte_set().add("+-0123456789")); }

void filter_number_float(qval* value, int64_t flags, qval*)
{
    byte_set kept = byte_set().add("+-0123456789");
    if (flags & FILTER_FLAG_ALLOW_FRACTION) kept.add(".");
    if (flags & FILTER_FLAG_ALLOW_THOUSAND) kept.add(",");
    if (flags & FILTER_FLAG_ALLOW_SCIENTIFIC) kept.add("eE");
    filter_map_apply(value, kept);
}

void filter_add_slashes(qval* value, int64_t, qval*) { filter_replace(value, qel_addslashes(value->str)); }

void filter_callback(qval* value, int64_t, qval* callback)
{
    if (!callback || !vorn_is_callable(callback, 0, nullptr)) {
        const char* function = get_active_function_name();
        if (!executor_globals.exception) vorn_type_error("%s(): Option must be a valid callback", function ? function : "filter");
        return filter_replace(value, nullptr);
    }
    qval result, argument;
    qval_set_undef(&result);
    qval_copy(&argument, value);
    call_user_function(nullptr, callback, &result, 1, &argument);
    qval_release(&argument);
    if (result.type == QVAL_TYPE_UNDEF) return filter_replace(value, nullptr);
    filter_replace(value, result);
}
