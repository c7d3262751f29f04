/* Parts of strings: taking them, replacing them by position, repeating and reversing. */
#include <algorithm>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "ext/standard/strings/strings.h"

namespace {

/// Where a part begins: negative offsets count from the end.
int64_t start_of(int64_t offset, int64_t size)
{
    if (offset > size) return size;
    return offset >= 0 ? offset : offset < -size ? 0 : size + offset;
}

/// Valid UTF-8 cut between characters stays valid. Whoever goes through a text by cutting off its beginning need not have all the rest checked
/// each time.
void mark_part(vorn_string* part, const vorn_string* string, int64_t start)
{
    const auto is_continuation = [](char byte) { return (byte & 0xC0) == 0x80; };
    const char* first = string->val + start;
    if (string->header.type_info & VORN_VALID_UTF8 && !is_continuation(*first) && !is_continuation(first[part->len]))
        part->header.type_info |= VORN_VALID_UTF8;
}

vorn_string* substr(vorn_string* string, int64_t offset, std::optional<int64_t> length)
{
    const auto size = int64_t(string->len);
    const int64_t start = start_of(offset, size), left = size - start;
    int64_t wanted = left;
    if (length) wanted = *length < 0 ? left + *length : std::min(*length, left);
    if (wanted <= 0) return vorn_empty_string;
    if (wanted == size) return vorn_string_hold(string);
    vorn_string* part = vorn_string_init_fast(string->val + start, size_t(wanted));
    mark_part(part, string, start);
    return part;
}

// --- substr_replace

/// The string with its part from offset on replaced; a length that is not given means the rest.
vorn_string* replace_part(const vorn_string* string, std::string_view replacement, int64_t offset, std::optional<int64_t> length)
{
    const auto size = int64_t(string->len);
    const int64_t start = start_of(offset, size), left = size - start;
    int64_t removed = length.value_or(left);
    removed = removed < 0 ? std::max<int64_t>(left + removed, 0) : std::min(removed, left);
    const size_t end = size_t(start + removed);
    return vorn_string_concat3(string->val, size_t(start), replacement.data(), replacement.size(), string->val + end, string->len - end);
}

/// An argument that is one value for all strings, or an array with one for each.
struct value_cursor {
    qval* argument;
    uint32_t position = 0;
    bool is_array() const { return argument->type == QVAL_TYPE_ARRAY; }
    /// Null behind the last one.
    qval* next()
    {
        if (!is_array()) return argument;
        while (position < argument->arr->used) {
            qval* value = qval_follow_indirect(vorn_hash_value_at(argument->arr, position++));
            if (value->type != QVAL_TYPE_UNDEF) return qval_deref(value);
        }
        return nullptr;
    }
};

/// Null with an exception pending.
vorn_string* replace_next(vorn_string* string, value_cursor* replacements, value_cursor* offsets, value_cursor* lengths)
{
    qval* value = offsets->next();
    const int64_t offset = value ? qval_get_long(value) : 0;
    value = executor_globals.exception ? nullptr : lengths->next();
    std::optional<int64_t> length;
    if (value && (lengths->is_array() || value->type != QVAL_TYPE_NULL)) length = qval_get_long(value);
    value = executor_globals.exception ? nullptr : replacements->next();
    const string_ref replacement(value ? qval_try_get_string_func(value) : vorn_empty_string);
    return executor_globals.exception ? nullptr : replace_part(string, replacement.view(), offset, length);
}

void substr_replace(qval* string, qval* replace, qval* offset, qval* length, qval* return_value)
{
    qval null;
    qval_set_null(&null);
    value_cursor replacements = { replace }, offsets = { offset }, lengths = { length ? length : &null };
    if (string->type == QVAL_TYPE_STRING) {
        if (offsets.is_array() || lengths.is_array())
            return vorn_argument_type_error(offsets.is_array() ? 3 : 4, "cannot be an array when working on a single string");
        if (vorn_string* result = replace_next(string->str, &replacements, &offsets, &lengths)) qval_set_string(return_value, result);
        return;
    }
    vorn_array* results = vorn_new_array(vorn_array_count(string->arr));
    for (auto [h, key, value] : followed_elements(string->arr)) {
        const string_ref each(qval_try_get_string_func(value));
        vorn_string* result = each ? replace_next(each, &replacements, &offsets, &lengths) : nullptr;
        if (!result) return vorn_array_release(results);
        qval cell;
        qval_set_string(&cell, result);
        key ? vorn_symtable_update(results, key, &cell) : vorn_hash_index_update(results, h, &cell);
    }
    qval_set_array(return_value, results);
}

// --- Whole strings

vorn_string* str_repeat(vorn_string* string, int64_t times)
{
    if (times < 0) {
        vorn_argument_value_error(2, "must be greater than or equal to 0");
        return nullptr;
    }
    if (!string->len || !times) return vorn_empty_string;
    vorn_string* result = vorn_string_safe_alloc(size_t(times), string->len, 0);
    if (string->len == 1)
        memset(result->val, string->val[0], result->len);
    else {
        memcpy(result->val, string->val, string->len);
        for (size_t filled = string->len; filled < result->len;) {
            const size_t more = std::min(filled, result->len - filled);
            memcpy(result->val + filled, result->val, more);
            filled += more;
        }
    }
    result->val[result->len] = 0;
    return result;
}

vorn_string* strrev(vorn_string* string)
{
    vorn_string* result = vorn_string_alloc(string->len, false);
    std::reverse_copy(string->val, string->val + string->len, result->val);
    result->val[result->len] = 0;
    return result;
}

} // namespace

extern constexpr vorn_function_entry substring_functions[] = {
    fn<"substr(string $string, int $offset, ?int $length = null): string", substr>,
    fn<"substr_replace(string|array $string, string|array $replace, int|array $offset, int|array|null $length = null): string|array", substr_replace>,
    fn<"str_repeat(string $string, int $times): string", str_repeat>,
    fn<"strrev(string $string): string", strrev>,
    {},
};
