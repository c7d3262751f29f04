/* Reading and writing records of comma-separated values.

   A field in quotes may contain delimiters, doubled quotes and line breaks. Nothing is ever unescaped: the escape character only keeps the
   quote after it from ending the field, and both stay in the text. Delimiters are single bytes, and bytes inside of a multibyte character
   of the script's locale are none. */
#include "ext/standard/files/csv.h"

#include <ctype.h>
#include <langinfo.h>
#include <stdlib.h>
#include <string.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/smart_str.h"
#include "ext/standard/arrays/elements.h"
#include "ext/standard/files/files.h"

namespace {

bool is_ascii(int character) { return character < 0x80; }

/// Whether the walk can go byte by byte: each is a character, or those of longer ones look like no delimiter.
bool can_walk_bytes(const csv::format& format)
{
    if (MB_CUR_MAX == 1) return true;
    const bool all_ascii
        = is_ascii(static_cast<unsigned char>(format.delimiter)) && is_ascii(static_cast<unsigned char>(format.enclosure)) && is_ascii(format.escape);
    return all_ascii && strcmp(nl_langinfo(CODESET), "UTF-8") == 0;
}

/// Where the line break at the end of a line begins.
const char* line_end(const char* text, const char* end)
{
    if (end > text && end[-1] == '\n')
        end--;
    else if (end > text && end[-1] == '\r')
        return end - 1;
    else
        return end;
    return end > text && end[-1] == '\r' ? end - 1 : end;
}

class record_parser {
public:
    record_parser(qel_stream* stream, const csv::format& format, const char* text, size_t length)
        : stream(stream)
        , format(format)
        , by_bytes(can_walk_bytes(format))
        , fields(vorn_new_array(0))
    {
        begin_line(text, length);
    }

    vorn_array* read()
    {
        if (!by_bytes) (void)mblen(nullptr, 0);
        bool is_first = true, more = true;
        while (more) {
            const char* quote = find_enclosure();
            if (is_first && (quote ? quote : at) == limit) {
                qval nothing;
                qval_set_null(&nothing);
                vorn_hash_next_index_insert(fields, &nothing);
                break;
            }
            is_first = false;
            if (quote && quote < limit) {
                at = quote + 1;
                read_enclosed();
            } else {
                read_plain();
            }
            more = at < limit;
            if (more) at++;
        }
        vorn_string_release_if_any(line);
        return fields;
    }

private:
    qel_stream* stream;
    const csv::format& format;
    const bool by_bytes;
    vorn_array* fields;
    vorn_string* line = nullptr; // read here, after the first one
    const char *at, *limit, *end; // the text from `limit` to `end` is the line break

    void begin_line(const char* text, size_t length)
    {
        at = text;
        end = text + length;
        limit = line_end(text, end);
    }

    /// Bytes of the character at a place; 0 at the end of the line. What is no character counts as one byte.
    size_t width(const char* place) const
    {
        if (place >= limit) return 0;
        if (by_bytes || is_ascii(static_cast<unsigned char>(*place))) return 1;
        const int length = mblen(place, size_t(limit - place));
        if (length > 0) return size_t(length);
        (void)mblen(nullptr, 0);
        return 1;
    }

    /// The quote that a field begins with, behind blanks at most.
    const char* find_enclosure() const
    {
        if (width(at) != 1 || *at == format.delimiter) return nullptr;
        const char* place = at;
        while (*place != format.delimiter && isspace(static_cast<unsigned char>(*place))) place++;
        return *place == format.enclosure ? place : nullptr;
    }

    const char* find_delimiter() const
    {
        if (by_bytes) {
            auto* found = static_cast<const char*>(memchr(at, format.delimiter, size_t(limit - at)));
            return found ? found : limit;
        }
        const char* place = at;
        for (size_t length; (length = width(place)) && (length > 1 || *place != format.delimiter);) place += length;
        return place;
    }

    void add(vorn_string* field)
    {
        qval value;
        qval_set_string(&value, field);
        vorn_hash_next_index_insert(fields, &value);
    }

    void read_plain()
    {
        const char *start = at, *stop = find_delimiter();
        at = stop;
        add(vorn_string_init_fast(start, size_t(line_end(start, stop) - start)));
    }

    /// What stands between the closing quote and the next delimiter belongs to the field.
    void finish(smart_str* gathered, const char* start, const char* stop)
    {
        const char* rest = at;
        at = find_delimiter();
        if (!gathered->s && rest == at) {
            add(vorn_string_init_fast(start, size_t(stop - start)));
            return;
        }
        smart_str_appendl(gathered, start, size_t(stop - start));
        smart_str_appendl(gathered, rest, size_t(at - rest));
        add(smart_str_extract(gathered));
    }

    /// A field that nothing closes ends with the text.
    void read_enclosed()
    {
        enum { normal, escaped, after_enclosure } state = normal;
        smart_str gathered = {};
        const char* start = at;
        for (;;) {
            const size_t length = width(at);
            if (state == after_enclosure) {
                if (length != 1 || *at != format.enclosure) return finish(&gathered, start, at - 1);
                smart_str_appendl(&gathered, start, size_t(at - start)); // one of the two
                start = ++at;
                state = normal;
            } else if (!length) {
                smart_str_appendl(&gathered, start, size_t(end - start));
                if (!next_line(&start)) return add(smart_str_extract(&gathered));
                state = normal;
            } else {
                if (length > 1 || state == escaped)
                    state = normal;
                else if (*at == format.enclosure)
                    state = after_enclosure;
                else if (static_cast<unsigned char>(*at) == format.escape)
                    state = escaped;
                at += length;
            }
        }
    }

    bool next_line(const char** start)
    {
        vorn_string* next = stream ? qel_stream_get_line_string(stream, 0) : nullptr;
        if (!next) return false;
        vorn_string_release_if_any(line);
        line = next;
        begin_line(next->val, next->len);
        *start = at;
        return true;
    }
};

void append_field(smart_str* line, const vorn_string* field, const csv::format& format)
{
    const auto is_escape = [&](char byte) { return static_cast<unsigned char>(byte) == format.escape; };
    const bool hides_enclosure = field->len && is_escape(field->val[field->len - 1]); // from those who read the record
    const auto is_special = [&](char byte) {
        return byte == format.delimiter || byte == format.enclosure || byte == '\n' || byte == '\r'
            || (!hides_enclosure && (is_escape(byte) || byte == '\t' || byte == ' '));
    };
    const char *byte = field->val, *const end = byte + field->len;
    while (byte < end && !is_special(*byte)) byte++;
    if (byte == end) return smart_str_append(line, field);

    bool escaped = false;
    const int escape = static_cast<unsigned char>(format.enclosure) == format.escape ? -1 : format.escape; // whoever reads it takes it for the quote
    smart_str_appendc(line, format.enclosure);
    for (byte = field->val; byte < end; byte++) {
        if (static_cast<unsigned char>(*byte) == escape) {
            escaped = !escaped; // for readers an escaped one escapes nothing
        } else {
            if (!escaped && *byte == format.enclosure) smart_str_appendc(line, format.enclosure);
            escaped = false;
        }
        smart_str_appendc(line, *byte);
    }
    smart_str_appendc(line, format.enclosure);
}

// --- Script functions

bool read_format(std::string_view separator, std::string_view enclosure, std::string_view escape, csv::format* format)
{
    return csv::read_character(separator, 3, &format->delimiter) && csv::read_character(enclosure, 4, &format->enclosure)
        && csv::read_escape(escape, 5, &format->escape);
}

void read_record(vorn_resource* handle, std::optional<int64_t> length, std::string_view separator, std::string_view enclosure,
    std::string_view escape, qval* return_value)
{
    csv::format format;
    if (!read_format(separator, enclosure, escape, &format)) return;
    if (length && *length < 0) return vorn_argument_value_error(2, "must be a greater than or equal to 0");
    qel_stream* stream = files::stream_of(handle);
    if (!stream) return;
    stream_hold hold(stream);
    const string_ref line(qel_stream_get_line_string(stream, size_t(length.value_or(0))));
    if (!line) return qval_set_bool(return_value, false);
    csv::parse(stream, format, line->val, line->len, return_value);
}

std::optional<int64_t> write_record(
    vorn_resource* handle, qval* fields, std::string_view separator, std::string_view enclosure, std::string_view escape)
{
    csv::format format;
    if (!read_format(separator, enclosure, escape, &format)) return {};
    qel_stream* stream = files::stream_of(handle);
    if (!stream) return {};
    return unless_negative(qel_fputcsv(stream, fields, format.delimiter, format.enclosure, format.escape));
}

void parse_string(vorn_string* string, std::string_view separator, std::string_view enclosure, std::string_view escape, qval* return_value)
{
    csv::format format;
    if (!separator.empty()) format.delimiter = separator[0];
    if (!enclosure.empty()) format.enclosure = enclosure[0];
    format.escape = escape.empty() ? -1 : static_cast<unsigned char>(escape[0]);
    csv::parse(nullptr, format, string->val, string->len, return_value);
}

} // namespace

bool csv::read_character(std::string_view text, uint32_t argument_number, char* character)
{
    if (text.size() != 1) return vorn_argument_value_error(argument_number, "must be a single character"), false;
    *character = text[0];
    return true;
}

bool csv::read_escape(std::string_view text, uint32_t argument_number, int* escape)
{
    if (text.size() > 1) return vorn_argument_value_error(argument_number, "must be empty or a single character"), false;
    *escape = text.empty() ? -1 : static_cast<unsigned char>(text[0]);
    return true;
}

void csv::parse(qel_stream* stream, const format& format, const char* text, size_t length, qval* return_value)
{
    std::optional<stream_hold> hold;
    if (stream) hold.emplace(stream);
    qval_set_array(return_value, record_parser(stream, format, text, length).read());
}

void qel_fgetcsv(qel_stream* stream, char delimiter, char enclosure, int escape, size_t length, char* text, qval* return_value)
{
    csv::parse(stream, { delimiter, enclosure, escape }, text, length, return_value);
    if (stream) _efree(text);
}

ssize_t qel_fputcsv(qel_stream* stream, qval* fields, char delimiter, char enclosure, int escape)
{
    stream_hold hold(stream);
    const still_array array(fields->arr);
    smart_str line = {};
    bool is_first = true;
    for (auto [h, key, value] : followed_elements(array)) {
        if (!is_first) smart_str_appendc(&line, delimiter);
        is_first = false;
        vorn_string *temporary, *text = qval_try_get_tmp_string(qval_deref(value), &temporary);
        if (text) append_field(&line, text, { delimiter, enclosure, escape });
        vorn_string_release_if_any(temporary);
        if (executor_globals.exception) {
            smart_str_free(&line);
            return -1;
        }
    }
    smart_str_appendc(&line, '\n');
    const ssize_t written = _qel_stream_write(stream, line.s->val, line.s->len);
    smart_str_free(&line);
    return written;
}

extern constexpr vorn_function_entry csv_functions[] = {
    fn<"fgetcsv($stream, ?int $length = null, string $separator = \",\", string $enclosure = \"\\\"\", string $escape = \"\\\\\"): array|false",
        read_record>,
    fn<"fputcsv($stream, array $fields, string $separator = \",\", string $enclosure = \"\\\"\", string $escape = \"\\\\\"): int|false",
        write_record>,
    fn<"str_getcsv(string $string, string $separator = \",\", string $enclosure = \"\\\"\", string $escape = \"\\\\\"): array", parse_string>,
    {},
};
