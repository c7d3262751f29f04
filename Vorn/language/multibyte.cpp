/* Which encoding a script is in, and how it gets to an encoding that the scanner can read. */
#include "Vorn/language/multibyte.h"

#include <stdlib.h>
#include <string.h>
#include <strings.h>

#include "Vorn/base/alloc.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/services.h"
#include "Vorn/language/characters.h"
#include "Vorn/language/scanning.h"
#include "Vorn/language/source.h"

#define VORN_ENCODINGS(X) X(utf32be, "UTF-32BE") X(utf32le, "UTF-32LE") X(utf16be, "UTF-16BE") X(utf16le, "UTF-16LE") X(utf8, "UTF-8")

/// Without a provider an encoding is nothing but its own name.
#define VORN_ENCODING(name, text) const vorn_encoding* vorn_multibyte_encoding_##name = (const vorn_encoding*)text;
VORN_ENCODINGS(VORN_ENCODING)
#undef VORN_ENCODING

namespace {

const vorn_multibyte_functions no_provider = {
    .provider_name = nullptr,
    .encoding_fetcher = [](const char*) -> const vorn_encoding* { return nullptr; },
    .encoding_name_getter = [](const vorn_encoding* encoding) { return reinterpret_cast<const char*>(encoding); },
    .lexer_compatibility_checker = [](const vorn_encoding*) { return false; },
    .encoding_detector = [](const char*, size_t, const vorn_encoding**, size_t) -> const vorn_encoding* { return nullptr; },
    .encoding_converter = [](char**, size_t*, const char*, size_t, const vorn_encoding*, const vorn_encoding*) { return VORN_CONVERSION_FAILED; },
    .encoding_list_parser =
        [](const char*, size_t, const vorn_encoding*** list, size_t* list_size, bool persistent) {
            *list = static_cast<const vorn_encoding**>(vorn_pemalloc(0, persistent));
            *list_size = 0;
            return 0;
        },
    .internal_encoding_getter = []() -> const vorn_encoding* { return nullptr; },
    .internal_encoding_setter = [](const char*, size_t) { return -1; },
};
vorn_multibyte_functions functions = no_provider;
vorn_multibyte_functions previous_functions = no_provider;

// --- Filters

using scanning::scanner;

const vorn_encoding* internal_encoding() { return vorn_multibyte_get_internal_encoding(); }

template <const vorn_encoding* (*to_encoding)(), const vorn_encoding* (*from_encoding)()>
size_t convert(char** to, size_t* to_length, const char* from, size_t from_length)
{
    return functions.encoding_converter(to, to_length, from, from_length, to_encoding(), from_encoding());
}
const vorn_encoding* script() { return scanner.script_encoding; }
const vorn_encoding* utf8() { return vorn_multibyte_encoding_utf8; }

// --- Finding out the encoding

bool contains_halt_compiler(const char* text, size_t length)
{
    using namespace source_bytes;
    constexpr char words[] = "__HALT_COMPILER";
    constexpr size_t words_length = sizeof words - 1;
    const char* end = text + length;
    while (end - text > 17) {
        text = static_cast<const char*>(memchr(text, '_', end - text - 17));
        if (!text) return false;
        if (strncasecmp(text, words, words_length) != 0) {
            text++;
            continue;
        }
        text += words_length;
        for (char wanted : { '(', ')', ';' }) {
            while (text < end && is(whitespace, *text)) text++;
            if (text == end || *text != wanted) break;
            text++;
            if (wanted == ';') return true;
        }
    }
    return false;
}

/// Text that holds zero bytes is in units of two or four bytes; which end comes first shows at the first plain character.
const vorn_encoding* wide_encoding(const char* text, size_t length)
{
    const char* end = text + length;
    size_t unit = 2;
    for (auto zero = static_cast<const char*>(memchr(text, 0, length)); zero && end - zero > 2;) {
        if (!zero[1] && !zero[2]) {
            unit = 4;
            break;
        }
        if (end - zero <= 4) break;
        zero = static_cast<const char*>(memchr(zero + 4, 0, end - zero - 4));
    }
    bool little = false;
    for (const char* p = text; p + unit <= end; p += unit) {
        if (!p[0] == !p[unit - 1]) continue;
        little = p[0] != 0;
        break;
    }
    if (unit == 2) return little ? vorn_multibyte_encoding_utf16le : vorn_multibyte_encoding_utf16be;
    return little ? vorn_multibyte_encoding_utf32le : vorn_multibyte_encoding_utf32be;
}

/// By a byte-order mark, which is taken off the text, or by its zero bytes.
const vorn_encoding* detect_unicode()
{
    const char* text = scanner.unconverted;
    size_t length = scanner.unconverted_size;
    if (length <= 3) return nullptr;
    const struct {
        const char* mark;
        size_t length;
        const vorn_encoding* encoding;
    } marks[] = {
        { "\0\0\xFE\xFF", 4, vorn_multibyte_encoding_utf32be },
        { "\xFF\xFE\0\0", 4, vorn_multibyte_encoding_utf32le },
        { "\xFE\xFF", 2, vorn_multibyte_encoding_utf16be },
        { "\xFF\xFE", 2, vorn_multibyte_encoding_utf16le },
        { "\xEF\xBB\xBF", 3, vorn_multibyte_encoding_utf8 },
    };
    for (const auto& row : marks) {
        if (memcmp(text, row.mark, row.length) != 0) continue;
        scanner.unconverted += row.length;
        scanner.unconverted_size -= row.length;
        return row.encoding;
    }
    auto zero = static_cast<const char*>(memchr(text, 0, length));
    if (!zero || contains_halt_compiler(text, zero - text)) return nullptr;
    return wide_encoding(text, length);
}

const vorn_encoding* find_encoding()
{
    if (compiler_globals.detect_unicode)
        if (const vorn_encoding* encoding = detect_unicode()) return encoding;
    auto list = reinterpret_cast<const vorn_encoding**>(compiler_globals.script_encoding_list);
    size_t size = compiler_globals.script_encoding_list_size;
    if (!list || !size) return nullptr;
    return size == 1 ? list[0] : functions.encoding_detector(scanner.unconverted, scanner.unconverted_size, list, size);
}

} // namespace

// --- The provider

int vorn_multibyte_set_functions(const vorn_multibyte_functions* provider)
{
#define VORN_ENCODING(name, text)                                       \
    const vorn_encoding* new_##name = provider->encoding_fetcher(text); \
    if (!new_##name) return -1;
    VORN_ENCODINGS(VORN_ENCODING)
#undef VORN_ENCODING
#define VORN_ENCODING(name, text) vorn_multibyte_encoding_##name = new_##name;
    VORN_ENCODINGS(VORN_ENCODING)
#undef VORN_ENCODING
    previous_functions = functions;
    functions = *provider;
    // The directive may name encodings that nobody knew until this moment.
    if (const char* setting = vorn_ini_string(VORN_LITERAL("vorn.script_encoding"), 0)) {
        vorn_multibyte_set_script_encoding_by_string(setting, strlen(setting));
    }
    return 0;
}

void vorn_multibyte_restore_functions() { functions = previous_functions; }
const vorn_multibyte_functions* vorn_multibyte_get_functions() { return functions.provider_name ? &functions : nullptr; }

const vorn_encoding* vorn_multibyte_fetch_encoding(const char* name) { return functions.encoding_fetcher(name); }
const char* vorn_multibyte_get_encoding_name(const vorn_encoding* encoding) { return functions.encoding_name_getter(encoding); }
int vorn_multibyte_check_lexer_compatibility(const vorn_encoding* encoding) { return functions.lexer_compatibility_checker(encoding); }
const vorn_encoding* vorn_multibyte_encoding_detector(const char* text, size_t length, const vorn_encoding** list, size_t list_size)
{
    return functions.encoding_detector(text, length, list, list_size);
}
size_t vorn_multibyte_encoding_converter(
    char** to, size_t* to_length, const char* from, size_t from_length, const vorn_encoding* encoding_to, const vorn_encoding* encoding_from)
{
    return functions.encoding_converter(to, to_length, from, from_length, encoding_to, encoding_from);
}
int vorn_multibyte_parse_encoding_list(const char* text, size_t length, const vorn_encoding*** list, size_t* list_size, bool persistent)
{
    return functions.encoding_list_parser(text, length, list, list_size, persistent);
}
const vorn_encoding* vorn_multibyte_get_internal_encoding() { return functions.internal_encoding_getter(); }
int vorn_multibyte_set_internal_encoding(const char* name, size_t length) { return functions.internal_encoding_setter(name, length); }
const vorn_encoding* vorn_multibyte_get_script_encoding() { return scanner.script_encoding; }

int vorn_multibyte_set_script_encoding(const vorn_encoding** list, size_t list_size)
{
    free(compiler_globals.script_encoding_list);
    compiler_globals.script_encoding_list = reinterpret_cast<const void**>(list);
    compiler_globals.script_encoding_list_size = list_size;
    return 0;
}

int vorn_multibyte_set_script_encoding_by_string(const char* text, size_t length)
{
    if (!text) return vorn_multibyte_set_script_encoding(nullptr, 0);
    const vorn_encoding** list;
    size_t size;
    if (vorn_multibyte_parse_encoding_list(text, length, &list, &size, true) != 0) return -1;
    if (size == 0) {
        free(list);
        return -1;
    }
    return vorn_multibyte_set_script_encoding(list, size);
}

// --- The scanner's filters

int vorn_multibyte_set_filter(const vorn_encoding* declared)
{
    const vorn_encoding* internal = vorn_multibyte_get_internal_encoding();
    const vorn_encoding* encoding = declared ? declared : find_encoding();
    if (!encoding) return -1;
    scanner.script_encoding = encoding;
    scanner.input_filter = scanner.output_filter = nullptr;
    bool readable = encoding == vorn_multibyte_encoding_utf8 || vorn_multibyte_check_lexer_compatibility(encoding); // without a provider, too
    if (internal && internal != encoding) {
        if (vorn_multibyte_check_lexer_compatibility(internal)) {
            scanner.input_filter = convert<internal_encoding, script>;
        } else if (readable) {
            scanner.output_filter = convert<internal_encoding, script>;
        } else {
            scanner.input_filter = convert<utf8, script>;
            scanner.output_filter = convert<internal_encoding, utf8>;
        }
    } else if (!readable) {
        scanner.input_filter = convert<utf8, script>;
        scanner.output_filter = convert<script, utf8>;
    }
    return 0;
}

char* scanning::convert_input(size_t* length)
{
    char* converted;
    if (scanner.input_filter(&converted, length, scanner.unconverted, scanner.unconverted_size) == VORN_CONVERSION_FAILED) {
        compiler_globals.in_compilation = true; // the message names the file
        vorn_error_noreturn(E_COMPILE_ERROR, "Could not convert the script from the detected encoding \"%s\" to a compatible encoding",
            vorn_multibyte_get_encoding_name(scanner.script_encoding));
    }
    converted = static_cast<char*>(_erealloc(converted, *length + VORN_SCANNER_PADDING));
    memset(converted + *length, 0, VORN_SCANNER_PADDING);
    return converted;
}

void vorn_multibyte_yyinput_again(vorn_encoding_filter, const vorn_encoding*)
{
    const char* text = scanner.unconverted;
    size_t length = scanner.unconverted_size;
    char* converted = nullptr;
    if (scanner.input_filter) text = converted = scanning::convert_input(&length);
    auto moved = [&](const char* place) { return text + (place - scanner.buffer_start); };
    scanner.token_start = moved(scanner.token_start);
    scanner.cursor = moved(scanner.cursor);
    scanner.marker = moved(scanner.marker);
    scanner.buffer_start = text;
    scanner.limit = text + length;
    if (scanner.converted) _efree(scanner.converted);
    scanner.converted = converted;
    scanner.converted_size = converted ? length : 0;
}
