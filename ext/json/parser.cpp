/* Tokens to values: one function for each thing that can follow, and a list of the open containers in place of recursion.

   Invariant: a container is made when its first element or member is known; until then, and while it is open, the list owns it. */
#include "Vorn/api/builders.h"
#include "Vorn/api/engine.h"
#include "Vorn/objects/properties.h"
#include "ext/json/codec.h"

namespace {

// --- The callbacks that build arrays and plain objects

int create_array(qel_json_parser*, qval* array)
{
    qval_set_new_array(array, 0);
    return 0;
}

int append_element(qel_json_parser*, qval* array, qval* element)
{
    vorn_array_append(array->arr, element);
    return 0;
}

int create_object(qel_json_parser* parser, qval* object)
{
    if (parser->scanner.options & JSON_OBJECT_AS_ARRAY)
        qval_set_new_array(object, 0);
    else
        object_init(object);
    return 0;
}

int update_object(qel_json_parser* parser, qval* object, vorn_string* key, qval* member)
{
    int result = 0;
    if (object->type == QVAL_TYPE_ARRAY)
        vorn_symtable_update(object->arr, key, member);
    else {
        if (key->len && !*key->val) { // names of this kind belong to properties that are not public
            parser->scanner.errcode = JSON_ERROR_INVALID_PROPERTY_NAME;
            qval_release(object);
            result = -1;
        } else
            vorn_std_write_property(object->obj, key, member, nullptr);
        qval_release(member);
    }
    vorn_string_release(key);
    return result;
}

constexpr qel_json_parser_methods default_methods = {
    .array_create = create_array,
    .array_append = append_element,
    .object_create = create_object,
    .object_update = update_object,
};

// --- The grammar

struct container {
    qval value; // undefined until the first element or member is known
    vorn_string* key; // of the member whose value is being read
    bool is_object;
    uint32_t entries; // see `most_entries`
};

/// However much depth the caller allows: an open container counts as 2 entries, a list or members before the current one as 2 more, and so do a key
/// and its colon.
constexpr uint32_t most_entries = 10000;

struct builder {
    qel_json_parser* parser;
    container* containers;
    uint32_t open, room;
    bool is_exhausted;
    qel_json_keys keys;

    int scan() { return qel_json_scan(&parser->scanner, nullptr); }
    /// The token that can begin an element or member of the innermost container.
    int scan_element() { return qel_json_scan(&parser->scanner, containers[open - 1].is_object ? &keys : nullptr); }

    bool fail(int error = JSON_ERROR_SYNTAX)
    {
        if (!parser->scanner.errcode) parser->scanner.errcode = error;
        return false;
    }

    uint32_t entries_inside() const
    {
        if (!open) return 1;
        const container& around = containers[open - 1];
        return around.entries + 2 + (around.is_object ? 2 : 0) + (around.value.type != QVAL_TYPE_UNDEF ? 2 : 0);
    }

    bool begin(bool is_object)
    {
        if (parser->max_depth && parser->depth >= parser->max_depth) return fail(JSON_ERROR_DEPTH);
        const uint32_t entries = entries_inside();
        if (entries + 4 > most_entries) {
            is_exhausted = true;
            return fail();
        }
        parser->depth++;
        if (open == room) {
            room = room ? room * 2 : 8;
            containers = static_cast<container*>(_safe_erealloc(containers, room, sizeof(container), 0));
        }
        containers[open++] = { {}, nullptr, is_object, entries };
        const auto start = is_object ? parser->methods.object_start : parser->methods.array_start;
        return !start || start(parser) == 0;
    }

    bool create(container& container)
    {
        const auto& methods = parser->methods;
        return (container.is_object ? methods.object_create : methods.array_create)(parser, &container.value) == 0;
    }

    /// Puts a finished value into the container around it.
    bool add(qval* value)
    {
        container& around = containers[open - 1];
        if (around.value.type == QVAL_TYPE_UNDEF && !create(around)) {
            qval_release(value);
            return false;
        }
        vorn_string* key = around.key;
        around.key = nullptr;
        const auto& methods = parser->methods;
        if ((key ? methods.object_update(parser, &around.value, key, value) : methods.array_append(parser, &around.value, value)) == 0) return true;
        qval_set_undef(&around.value); // the callback has released it
        return false;
    }

    /// Nothing is allocated for an empty array.
    bool can_share_empty_array(const container& container) const
    {
        if (!container.is_object) return parser->methods.array_create == create_array;
        return parser->methods.object_create == create_object && parser->scanner.options & JSON_OBJECT_AS_ARRAY;
    }

    /// The innermost container becomes a value itself, if this is the token that closes it.
    bool end(int token, qval* value)
    {
        container& last = containers[open - 1];
        if (token != (last.is_object ? '}' : ']')) return fail(token == '}' || token == ']' ? JSON_ERROR_STATE_MISMATCH : JSON_ERROR_SYNTAX);
        if (last.value.type == QVAL_TYPE_UNDEF) {
            if (can_share_empty_array(last))
                qval_set_empty_array(&last.value);
            else if (!create(last))
                return false;
        }
        parser->depth--;
        const auto finish = last.is_object ? parser->methods.object_end : parser->methods.array_end;
        if (finish && finish(parser, &last.value) != 0) return false;
        qval_copy_value(value, &last.value);
        open--;
        return true;
    }

    /// The token's value, taken over from the scanner.
    bool take(int token, qval* value)
    {
        if (token < JSON_TOKEN_NULL || token > JSON_TOKEN_EMPTY_STRING) return fail();
        qval_copy_value(value, &parser->scanner.value);
        qval_set_null(&parser->scanner.value);
        return true;
    }

    /// Reads a member's key and colon, if it is a member that begins with this token. The token that begins the value.
    int begin_element(int token)
    {
        container& around = containers[open - 1];
        if (!around.is_object) return token;
        qval key;
        if ((token != JSON_TOKEN_STRING && token != JSON_TOKEN_EMPTY_STRING) || !take(token, &key)) return JSON_TOKEN_ERROR;
        around.key = key.str;
        return scan() == ':' ? scan() : JSON_TOKEN_ERROR;
    }

    bool parse(qval* value)
    {
        int token = scan();
        for (;;) {
            if (token == '[' || token == '{') {
                if (!begin(token == '{')) return false;
                token = scan_element();
                if (token != ']' && token != '}') {
                    token = begin_element(token);
                    continue;
                }
                if (!end(token, value)) return false;
            } else if (!take(token, value))
                return false;

            // With the value what is around it can be complete, too.
            for (;;) {
                if (!open) {
                    if (scan() == JSON_TOKEN_END) return true;
                    qval_release(value);
                    return fail();
                }
                if (!add(value)) return false;
                token = scan();
                if (token == ',') break;
                if (!end(token, value)) return false;
            }
            token = begin_element(scan_element());
        }
    }

    /// What a failed parse leaves behind.
    void release()
    {
        while (open) {
            container& last = containers[--open];
            if (last.key) vorn_string_release(last.key);
            qval_release(&last.value);
        }
        qval_release(&parser->scanner.value);
        qval_set_null(&parser->scanner.value);
    }
};

} // namespace

void qel_json_parser_init_ex(
    qel_json_parser* parser, qval* result, const char* text, size_t length, int options, int max_depth, const qel_json_parser_methods* methods)
{
    const auto* start = reinterpret_cast<const unsigned char*>(text);
    *parser = { .scanner = { .cursor = start, .limit = start + length, .options = options },
        .return_value = result,
        .depth = 1,
        .max_depth = max_depth,
        .methods = *methods };
}

void qel_json_parser_init(qel_json_parser* parser, qval* result, const char* text, size_t length, int options, int max_depth)
{
    qel_json_parser_init_ex(parser, result, text, length, options, max_depth, &default_methods);
}

int qel_json_parse(qel_json_parser* parser)
{
    builder run = { .parser = parser };
    qval value;
    const bool is_complete = run.parse(&value);
    if (is_complete)
        qval_copy_value(parser->return_value, &value);
    else
        run.release();
    if (run.containers) {
        _efree(run.containers);
        for (vorn_string* key : run.keys.strings)
            if (key) vorn_string_release(key);
    }
    return is_complete ? 0 : run.is_exhausted ? 2 : 1;
}

int qel_json_parser_error_code(const qel_json_parser* parser) { return parser->scanner.errcode; }
