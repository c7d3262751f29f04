/* Values to JSON text.

   Containers are walked with a list of open levels, not by recursion: data may nest as deeply as memory allows, and the depth is measured when
   a container closes.
   Invariant: every table on the list is marked, and objects that have no table to mark are listed, so that what contains itself is noticed, also
   by an encoder that a method starts. Everything on the list is held, because the methods can drop or change what is being walked.
   Trap: the list moves when a level is added. */
#include <array>
#include <string_view>

#include "Vorn/api/call.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"
#include "ext/json/codec.h"
#include "ext/standard/strings/utf8.h"
#include "main/format.h"
#include "main/globals.h"

vorn_array* qel_json_listed_objects;

namespace {

struct level {
    enum form : uint8_t { list, map, properties, serialized };
    union {
        vorn_array* table; // what is walked
        vorn_object* object; // serialized
    };
    qval holder; // the array or object itself; of a serialized one the value that stands for it
    uint32_t position;
    form kind;
    bool has_elements;
    vorn_refcounted* marked; // as being walked; null when it is immutable or its object is listed
    uint64_t listed; // 0 when not
};

/// An object can be inside its jsonSerialize and have its properties written, both at once.
uint64_t list_entry(const vorn_object* object, level::form kind) { return uint64_t(kind) << 32 | object->handle; }

bool has_lasting_table(const vorn_object* object)
{
    return object->handlers->get_properties == vorn_std_get_properties && !object->handlers->get_properties_for;
}

constexpr auto needs_attention = [] {
    std::array<bool, 256> table = {};
    for (unsigned byte = 0; byte < 256; byte++)
        table[byte] = byte < 0x20 || byte >= 0x80 || std::string_view("\"&'/<>\\").find(char(byte)) != std::string_view::npos;
    return table;
}();

char* put_unit(char* out, uint32_t unit)
{
    *out++ = '\\';
    *out++ = 'u';
    for (int shift = 12; shift >= 0; shift -= 4) *out++ = ascii::lower_hex_digits[unit >> shift & 15];
    return out;
}
/// As one UTF-16 unit or as two, in the buffer.
std::string_view escape_by_number(uint32_t character, char* buffer)
{
    char* end = buffer;
    if (character > 0xFFFF) {
        end = put_unit(end, 0xD7C0 + (character >> 10));
        character = 0xDC00 | (character & 0x3FF);
    }
    end = put_unit(end, character);
    return { buffer, size_t(end - buffer) };
}

/// How an ASCII character is written: a null view when it stays as it is.
std::string_view escape(unsigned char character, int options, char* buffer)
{
    const auto when = [=](int option, const char* sequence) { return options & option ? std::string_view(sequence) : std::string_view(); };
    switch (character) {
    case '"': return options & JSON_HEX_QUOT ? "\\u0022" : "\\\"";
    case '\\': return "\\\\";
    case '/': return options & JSON_UNESCAPED_SLASHES ? std::string_view() : "\\/";
    case '\b': return "\\b";
    case '\f': return "\\f";
    case '\n': return "\\n";
    case '\r': return "\\r";
    case '\t': return "\\t";
    case '<': return when(JSON_HEX_TAG, "\\u003C");
    case '>': return when(JSON_HEX_TAG, "\\u003E");
    case '&': return when(JSON_HEX_AMP, "\\u0026");
    case '\'': return when(JSON_HEX_APOS, "\\u0027");
    default: return escape_by_number(character, buffer);
    }
}

bool is_list(const vorn_array* array)
{
    if (vorn_hash_is_packed(array) && array->used == array->element_count) return true;
    uint64_t expected = 0;
    for (const auto [h, key, value] : followed_elements(array))
        if (key || h != expected++) return false;
    return true;
}

struct writer {
    smart_str* text;
    int options;
    qel_json_encoder* encoder;
    level* levels;
    uint32_t open, room;

    bool has(int option) const { return options & option; }
    void append(std::string_view bytes) { smart_str_appendl(text, bytes.data(), bytes.size()); }

    /// For steps that fail. Where the rest of the text counts, "null" stands for the value.
    int fail(int error)
    {
        if (error) encoder->error_code = error;
        if (has(JSON_PARTIAL_OUTPUT_ON_ERROR)) append("null");
        return -1;
    }

    // --- Scalars

    void write_double(double number)
    {
        char buffer[1080];
        qel_gcvt(number, int(core_globals.serialize_precision), '.', 'e', buffer);
        append(buffer);
        if (has(JSON_PRESERVE_ZERO_FRACTION) && !strchr(buffer, '.')) append(".0");
    }

    bool write_as_number(const char* bytes, size_t length)
    {
        int64_t integer;
        double number;
        const uint8_t type = vorn_numeric_string(bytes, length, &integer, &number, false, nullptr);
        if (type == QVAL_TYPE_LONG)
            smart_str_append_long(text, integer);
        else if (type == QVAL_TYPE_DOUBLE && isfinite(number))
            write_double(number);
        else
            return false;
        return true;
    }

    /// How the character at the cursor is written, like escape(). False for bad bytes that nothing may replace.
    bool escape_wide(const unsigned char* bytes, size_t length, size_t* cursor, char* buffer, std::string_view* written)
    {
        int status;
        const uint32_t character = qel_next_utf8_char(bytes, length, cursor, &status);
        const bool is_line_end = character == 0x2028 || character == 0x2029;
        if (status == 0) {
            const bool stays = has(JSON_UNESCAPED_UNICODE) && (!is_line_end || has(JSON_UNESCAPED_LINE_TERMINATORS));
            *written = stays ? std::string_view() : escape_by_number(character, buffer);
        } else if (has(JSON_INVALID_UTF8_IGNORE))
            *written = "";
        else if (has(JSON_INVALID_UTF8_SUBSTITUTE))
            *written = has(JSON_UNESCAPED_UNICODE) ? "\xEF\xBF\xBD" : "\\ufffd";
        else
            return false;
        return true;
    }

    /// Letters beyond ASCII come in rows. Writes them by their numbers up to a bad one, or for a while; returns where it ended.
    size_t write_row(const unsigned char* bytes, size_t length, size_t cursor)
    {
        constexpr size_t most = 128, longest = 12; // two bytes become six
        const size_t end = std::min(length, cursor + most), room = (end - cursor) * 3 + longest;
        char *const begin = smart_str_extend(text, room), *to = begin;
        for (size_t next = cursor; cursor < end && bytes[cursor] >= 0x80; cursor = next) {
            int status;
            const uint32_t character = qel_next_utf8_char(bytes, length, &next, &status);
            if (status != 0) break;
            to += escape_by_number(character, to).size();
        }
        text->s->len -= room - size_t(to - begin);
        return cursor;
    }

    int write_string(const char* characters, size_t length)
    {
        const size_t begin = smart_str_length(text);
        const auto* bytes = reinterpret_cast<const unsigned char*>(characters);
        size_t copied = 0, cursor = 0; // in between lies what is written as it is
        smart_str_appendc(text, '"');
        for (;;) {
            while (cursor < length && !needs_attention[bytes[cursor]]) cursor++;
            if (cursor == length) break;
            if (bytes[cursor] >= 0x80 && !has(JSON_UNESCAPED_UNICODE)) {
                smart_str_appendl(text, characters + copied, cursor - copied);
                copied = write_row(bytes, length, cursor);
                if (copied > cursor) {
                    cursor = copied;
                    continue;
                }
            }
            const size_t start = cursor;
            char buffer[12];
            std::string_view written;
            if (bytes[start] < 0x80)
                written = escape(bytes[cursor++], options, buffer);
            else if (!escape_wide(bytes, length, &cursor, buffer, &written)) {
                text->s->len = begin;
                return fail(JSON_ERROR_UTF8);
            }
            if (!written.data()) continue;
            smart_str_appendl(text, characters + copied, start - copied);
            append(written);
            copied = cursor;
        }
        smart_str_appendl(text, characters + copied, length - copied);
        smart_str_appendc(text, '"');
        return 0;
    }

    /// Writes a scalar, or the beginning of anything else. Calls jsonSerialize.
    int write(qval* value)
    {
        value = qval_deref(value);
        switch (value->type) {
        case QVAL_TYPE_NULL: append("null"); return 0;
        case QVAL_TYPE_FALSE: append("false"); return 0;
        case QVAL_TYPE_TRUE: append("true"); return 0;
        case QVAL_TYPE_LONG: smart_str_append_long(text, value->lval); return 0;
        case QVAL_TYPE_DOUBLE:
            if (isfinite(value->dval)) {
                write_double(value->dval);
            } else {
                encoder->error_code = JSON_ERROR_INF_OR_NAN;
                smart_str_appendc(text, '0');
            }
            return 0;
        case QVAL_TYPE_STRING:
            if (has(JSON_NUMERIC_CHECK) && write_as_number(value->str->val, value->str->len)) return 0;
            return write_string(value->str->val, value->str->len);
        case QVAL_TYPE_ARRAY: return begin(value, value->arr, !has(JSON_FORCE_OBJECT) && is_list(value->arr) ? level::list : level::map);
        case QVAL_TYPE_OBJECT:
            return instanceof_function(value->obj->ce, qel_json_serializable_ce) ? begin_serialized(value->obj) : begin_properties(value);
        default: return fail(JSON_ERROR_UNSUPPORTED_TYPE);
        }
    }

    // --- Containers

    void push(const level& added)
    {
        if (open == room) {
            room = room ? room * 2 : 8;
            levels = static_cast<level*>(_safe_erealloc(levels, room, sizeof(level), 0));
        }
        levels[open++] = added;
    }
    /// 0 when the object is there already.
    static uint64_t enlist(const vorn_object* object, level::form kind)
    {
        qval nothing;
        qval_set_null(&nothing);
        if (!qel_json_listed_objects) qel_json_listed_objects = vorn_new_array(0);
        const uint64_t entry = list_entry(object, kind);
        return vorn_hash_index_add(qel_json_listed_objects, entry, &nothing) ? entry : 0;
    }
    /// Takes the innermost level off the list; it is still held.
    level unmark()
    {
        const level last = levels[--open];
        if (last.listed) {
            vorn_hash_index_del(qel_json_listed_objects, last.listed);
            if (vorn_array_count(qel_json_listed_objects) == 0) {
                vorn_array_release(qel_json_listed_objects);
                qel_json_listed_objects = nullptr;
            }
        }
        if (last.marked) last.marked->type_info &= ~uint32_t(VORN_PROTECTED);
        return last;
    }
    /// Can run destructors.
    void pop()
    {
        level last = unmark();
        if (last.kind == level::serialized) {
            qval_release(&last.holder);
            return vorn_object_release(last.object);
        }
        qval_release_plain(&last.holder); // was only looked at: nothing for the cycle collector to examine
        if (last.kind == level::properties) vorn_release_properties(last.table);
    }

    int begin(qval* value, vorn_array* table, level::form kind)
    {
        vorn_refcounted* walked = &table->header;
        uint64_t listed = 0;
        if (kind == level::properties && !has_lasting_table(value->obj)) {
            walked = nullptr;
            listed = enlist(value->obj, kind);
            if (!listed) return fail(JSON_ERROR_RECURSION);
        } else if (walked->type_info & VORN_PROTECTED) {
            return fail(JSON_ERROR_RECURSION);
        } else if (walked->type_info & VORN_IMMUTABLE) {
            walked = nullptr;
        }
        qval_hold(value);
        push({ { .table = table }, *value, 0, kind, false, walked, listed });
        if (walked) walked->type_info |= VORN_PROTECTED;
        smart_str_appendc(text, kind == level::list ? '[' : '{');
        encoder->depth++;
        return 0;
    }

    int begin_properties(qval* object)
    {
        vorn_array* table = vorn_get_properties_for(object, VORN_PROPERTIES_FOR_JSON);
        if (!table) table = VORN_EMPTY_ARRAY;
        const int result = begin(object, table, level::properties);
        if (result != 0) vorn_release_properties(table);
        return result;
    }

    /// Calls jsonSerialize; the next step writes what it has returned.
    int begin_serialized(vorn_object* object)
    {
        qval returned;
        qval_set_null(&returned);
        const uint64_t listed = enlist(object, level::serialized);
        if (!listed) return fail(JSON_ERROR_RECURSION);
        vorn_object_hold(object);
        push({ { .object = object }, returned, 0, level::serialized, false, nullptr, listed });

        vorn_fcall_info info = { .size = sizeof info, .retval = &returned, .object = object };
        vorn_fcall_info_cache cache = { .called_scope = object->ce, .object = object };
        cache.function_handler = static_cast<vorn_function*>(vorn_hash_str_find_ptr(&object->ce->function_table, VORN_LITERAL("jsonserialize")));
        if (vorn_call_function(&info, &cache) != 0 && !executor_globals.exception)
            vorn_throw_exception_ex(nullptr, 0, "Failed calling %s::jsonSerialize()", object->ce->name->val);
        levels[open - 1].holder = returned;
        if (!executor_globals.exception) return 0;
        pop();
        return fail(JSON_ERROR_NONE); // the exception is the report
    }

    void begin_line()
    {
        if (!has(JSON_PRETTY_PRINT)) return;
        const size_t blanks = size_t(encoder->depth) * 4;
        char* line = smart_str_extend(text, 1 + blanks);
        *line = '\n';
        memset(line + 1, ' ', blanks);
    }

    /// False when a bad key ends the run.
    bool write_key(const vorn_element& element)
    {
        if (!element.key) {
            smart_str_appendc(text, '"');
            smart_str_append_long(text, int64_t(element.h));
            smart_str_appendc(text, '"');
        } else if (write_string(element.key->val, element.key->len) != 0) {
            if (!has(JSON_PARTIAL_OUTPUT_ON_ERROR)) return false;
            text->s->len -= strlen("null");
            append("\"\"");
        }
        smart_str_appendc(text, ':');
        if (has(JSON_PRETTY_PRINT)) smart_str_appendc(text, ' ');
        return true;
    }

    /// Writes elements of the innermost level up to one that is a level itself, or its end. `result` is that of the step before.
    int advance(int result)
    {
        level& current = levels[open - 1];
        if (current.kind == level::serialized) {
            if (current.position++ == 0) {
                qval* value = qval_deref(&current.holder);
                return value->type == QVAL_TYPE_OBJECT && value->obj == current.object ? begin_properties(value) : write(value);
            }
            pop();
            return result;
        }
        const uint32_t depth = open;
        vorn_array* table = current.table;
        while (current.position < table->used) {
            const vorn_element element = element_at(table, current.position++);
            qval* value = qval_follow_indirect(&element.val);
            if (value->type == QVAL_TYPE_UNDEF) continue;
            if (current.kind == level::properties && element.key && element.key->len && !*element.key->val) continue; // not public
            if (current.has_elements) smart_str_appendc(text, ',');
            current.has_elements = true;
            begin_line();
            if (current.kind != level::list && !write_key(element)) return -1;
            result = write(value);
            if (result != 0 || open != depth) return result;
        }
        return end();
    }

    int write_all(qval* value)
    {
        int result = write(value);
        while (open && (result == 0 || has(JSON_PARTIAL_OUTPUT_ON_ERROR))) result = advance(result);
        while (open) pop();
        return result;
    }

    int end()
    {
        const level& current = levels[open - 1];
        if (encoder->depth > encoder->max_depth) {
            encoder->error_code = JSON_ERROR_DEPTH;
            if (!has(JSON_PARTIAL_OUTPUT_ON_ERROR)) return -1;
        }
        encoder->depth--;
        if (current.has_elements) begin_line();
        smart_str_appendc(text, current.kind == level::list ? ']' : '}');
        pop();
        return 0;
    }
};

} // namespace

int qel_json_encode_value(smart_str* text, qval* value, int options, qel_json_encoder* encoder)
{
    writer run = { .text = text, .options = options, .encoder = encoder };
    on_bailout unmark([&] { // shutdown functions may encode the same data
        while (run.open) run.unmark();
    });
    const int result = run.write_all(value);
    if (run.levels) _efree(run.levels);
    return result;
}
