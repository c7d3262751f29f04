/* Path names as text, and bytes as hexadecimal digits. */
#include <wchar.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "ext/standard/strings/strings.h"
#include "main/errors.h"

vorn_string* qel_basename(const char* path, size_t length, const char* suffix, size_t suffix_length)
{
    const char *at = path, *end = path + length, *start = path, *last = path;
    bool is_inside = false;
    mbstate_t state = {};
    while (at < end) {
        // Separators within a multibyte character are none.
        size_t step = static_cast<unsigned char>(*at) < 0x80 ? 1 : mbrlen(at, size_t(end - at), &state);
        if (step == 0 || step > size_t(end - at)) {
            step = 1;
            state = {};
        }
        if (step == 1 && *at == '/') {
            if (is_inside) last = at;
            is_inside = false;
        } else if (!is_inside) {
            is_inside = true;
            start = at;
        }
        at += step;
    }
    if (is_inside) last = end;
    size_t size = size_t(last - start);
    if (suffix && suffix_length < size && memcmp(last - suffix_length, suffix, suffix_length) == 0) size -= suffix_length;
    return vorn_string_init_fast(start, size);
}

size_t qel_dirname(char* path, size_t length)
{
    length = vorn_dirname(path, length);
    path[length] = 0;
    return length;
}

namespace {

vorn_string* basename_of_script(std::string_view path, std::string_view suffix)
{
    return qel_basename(path.data(), path.size(), suffix.data(), suffix.size());
}

vorn_string* dirname(vorn_string* path, int64_t levels)
{
    if (levels < 1) {
        vorn_argument_value_error(2, "must be greater than or equal to 1");
        return nullptr;
    }
    vorn_string* result = vorn_string_init(path->val, path->len, false);
    size_t length = result->len, before;
    do {
        before = length;
        length = qel_dirname(result->val, length);
    } while (--levels && length < before);
    return vorn_string_resize(result, length);
}

void pathinfo(vorn_string* path, std::optional<int64_t> flags, qval* return_value)
{
    enum { has_dirname = 1, has_basename = 2, has_extension = 4, has_filename = 8, all = 15 };
    const int64_t wanted = flags.value_or(all);
    qval parts;
    qval_set_new_array(&parts, 4);
    if (wanted & has_dirname) {
        vorn_string* folder = dirname(path, 1);
        if (folder->len)
            add_assoc_str(&parts, "dirname", folder);
        else
            vorn_string_release(folder);
    }
    vorn_string* name = qel_basename(path->val, path->len, nullptr, 0);
    if (wanted & has_basename) add_assoc_str(&parts, "basename", vorn_string_hold(name));
    const char* point = static_cast<const char*>(memrchr(name->val, '.', name->len));
    const size_t stem = point ? size_t(point - name->val) : name->len;
    if (wanted & has_extension && point) add_assoc_stringl(&parts, "extension", point + 1, name->len - stem - 1);
    if (wanted & has_filename) add_assoc_stringl(&parts, "filename", name->val, stem);
    vorn_string_release(name);

    if (wanted == all) return qval_copy_value(return_value, &parts);
    qval_set_empty_string(return_value);
    for (vorn_element element : elements(parts.arr)) {
        qval_copy(return_value, &element.val);
        break;
    }
    vorn_array_release(parts.arr);
}

vorn_string* bin2hex(vorn_string* string)
{
    vorn_string* result = vorn_string_safe_alloc(string->len, 2, 0);
    char* at = result->val;
    for (size_t i = 0; i < string->len; i++) at = ascii::put_hex(at, static_cast<unsigned char>(string->val[i]), ascii::lower_hex_digits);
    *at = 0;
    return result;
}

vorn_string* hex2bin(vorn_string* string)
{
    if (string->len % 2) {
        qel_error_docref(nullptr, E_WARNING, "Hexadecimal input string must have an even length");
        return nullptr;
    }
    vorn_string* result = vorn_string_alloc(string->len / 2, false);
    for (size_t i = 0; i < result->len; i++) {
        const int high = vorn_hex_digit(string->val[2 * i]), low = vorn_hex_digit(string->val[2 * i + 1]);
        if (high < 0 || low < 0) {
            vorn_string_release(result);
            qel_error_docref(nullptr, E_WARNING, "Input string must be hexadecimal string");
            return nullptr;
        }
        result->val[i] = char(high * 16 + low);
    }
    result->val[result->len] = 0;
    return result;
}

} // namespace

extern constexpr vorn_function_entry path_functions[] = {
    fn<"basename(string $path, string $suffix = \"\"): string", basename_of_script>,
    fn<"dirname(string $path, int $levels = 1): string", dirname>,
    fn<"pathinfo(string $path, int $flags = PATHINFO_ALL): string|array", pathinfo>,
    fn<"bin2hex(string $string): string", bin2hex>,
    fn<"hex2bin(string $string): string|false", hex2bin>,
    {},
};
