/* Growth and formatted appends of the two text builders. */
#include "Vorn/base/smart_str.h"

#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/decimal.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/heap.h"

void (*vorn_printf_to_smart_str)(smart_str*, const char*, va_list);
void (*vorn_printf_to_smart_string)(smart_string*, const char*, va_list);

namespace {

constexpr size_t first_block = 256, overhead = VORN_STRING_HEAD + 1;

constexpr size_t to_pages(size_t size) { return (size + VORN_MM_PAGE - 1) & ~static_cast<size_t>(VORN_MM_PAGE - 1); }
/// Long texts grow in proportion, short ones page by page.
size_t with_reserve(size_t size) { return size > 16 * VORN_MM_PAGE ? to_pages(heap::with_reserve(size)) : size; }

void grow(smart_str* builder, size_t length, bool persistent)
{
    if (VORN_UNLIKELY(length > VORN_STRING_MAX_LENGTH - VORN_MM_PAGE)) vorn_error_noreturn(E_ERROR, "String size overflow");
    size_t size = to_pages(length + overhead);
    if (vorn_string* string = builder->s) {
        size = with_reserve(size);
        builder->s = static_cast<vorn_string*>(persistent ? __vorn_realloc(string, size) : _erealloc2(string, size, VORN_STRING_HEAD + string->len));
    } else {
        if (length < first_block - overhead + 1) size = first_block;
        string = static_cast<vorn_string*>(vorn_pemalloc(size, persistent));
        string->header = { 1, persistent ? VORN_PERSISTENT_STRING_INFO : VORN_STRING_INFO };
        string->h = 0;
        string->len = 0;
        builder->s = string;
    }
    builder->a = size - overhead;
}

void grow(smart_string* builder, size_t more, bool persistent)
{
    if (!builder->c) {
        const size_t room = more < first_block ? first_block - 1 : more | (VORN_MM_PAGE - 1);
        builder->c = static_cast<char*>(vorn_pemalloc(room + 1, persistent));
        builder->len = 0;
        builder->a = room;
        return;
    }
    size_t length;
    if (VORN_UNLIKELY(__builtin_add_overflow(builder->len, more, &length)) || VORN_UNLIKELY(length > SIZE_MAX - VORN_MM_PAGE))
        vorn_error_noreturn(E_ERROR, "String size overflow");
    size_t size = with_reserve((length | (VORN_MM_PAGE - 1)) + 1);
    builder->c = static_cast<char*>(persistent ? __vorn_realloc(builder->c, size) : _erealloc2(builder->c, size, builder->len));
    builder->a = size - 1;
}
} // namespace

void smart_str_erealloc(smart_str* builder, size_t length) { grow(builder, length, false); }
void smart_str_realloc(smart_str* builder, size_t length) { grow(builder, length, true); }
void _smart_string_alloc(smart_string* builder, size_t length) { grow(builder, length, false); }
void _smart_string_alloc_persistent(smart_string* builder, size_t length) { grow(builder, length, true); }

void smart_str_append_escaped(smart_str* builder, const char* bytes, size_t length)
{
    // Bytes 9 to 13 and 27 have letters of their own.
    static constexpr char letters[33] = "\0\0\0\0\0\0\0\0\0tnvfr\0\0\0\0\0\0\0\0\0\0\0\0\0e\0\0\0\0";
    auto is_plain = [](unsigned char byte) { return byte >= 32 && byte <= 126 && byte != '\\'; };
    auto letter = [](unsigned char byte) { return byte == '\\' ? '\\' : byte < 32 ? letters[byte] : '\0'; };

    size_t written = 0;
    for (size_t i = 0; i < length; i++)
        written += is_plain(static_cast<unsigned char>(bytes[i])) ? 1 : letter(static_cast<unsigned char>(bytes[i])) ? 2 : 4;
    char* out = smart_str_extend(builder, written);
    for (size_t i = 0; i < length; i++) {
        unsigned char byte = static_cast<unsigned char>(bytes[i]);
        if (is_plain(byte)) {
            *out++ = static_cast<char>(byte);
            continue;
        }
        *out++ = '\\';
        if (char name = letter(byte)) {
            *out++ = name;
        } else {
            *out++ = 'x';
            out = ascii::put_hex(out, byte, ascii::upper_hex_digits);
        }
    }
}

void smart_str_append_printf(smart_str* builder, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vorn_printf_to_smart_str(builder, format, arguments);
    va_end(arguments);
}

void smart_str_append_long(smart_str* builder, int64_t number)
{
    char buffer[24], *end = buffer + sizeof buffer - 1, *digits = vorn_print_long_to_buf(end, number);
    smart_str_appendl(builder, digits, static_cast<size_t>(end - digits));
}
void smart_str_append_unsigned(smart_str* builder, uint64_t number)
{
    char buffer[24], *end = buffer + sizeof buffer - 1, *digits = vorn_print_ulong_to_buf(end, number);
    smart_str_appendl(builder, digits, static_cast<size_t>(end - digits));
}
void smart_str_append_double(smart_str* builder, double number, int precision, bool zero_fraction)
{
    char buffer[600];
    if (precision > 500) precision = 500;
    char* end = vorn_print_double(number, precision ? precision : 1, '.', 'E', buffer);
    smart_str_appendl(builder, buffer, static_cast<size_t>(end - buffer));
    if (zero_fraction && isfinite(number) && !memchr(buffer, '.', static_cast<size_t>(end - buffer))) smart_str_appendl(builder, ".0", 2);
}

vorn_string* smart_str_extract(smart_str* builder)
{
    vorn_string* string = builder->s;
    if (!string) return vorn_empty_string;
    if (!(string->header.type_info & VORN_PERSISTENT))
        string = static_cast<vorn_string*>(_erealloc2(string, vorn_string_block_size(string->len), VORN_STRING_HEAD + string->len));
    string->val[string->len] = 0;
    *builder = {};
    return string;
}
