/* Values as text for people: var_dump, debug_qval_dump and var_export.

   Invariant: whatever is being walked is held. __debugInfo, error handlers and output callbacks are script code, and can drop the array or
   the object that contains what is printed next. A held array is copied by whoever writes to it, so its elements stay as well.
   The dumps recurse once for each level of the data: their frames stay small, buffers belong into the functions that they call. */
#include "Vorn/api/engine.h"
#include "Vorn/api/function.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/property_names.h"
#include "Vorn/base/walk_mark.h"
#include "Vorn/compiler/types.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/properties.h"
#include "ext/standard/variables/variables.h"
#include "main/globals.h"

namespace {

/// A piece of a line: text or a number.
struct piece {
    std::string_view text;
    char digits[24];
    piece(const char* text)
        : text(text)
    {
    }
    piece(std::string_view text)
        : text(text)
    {
    }
    piece(const vorn_string* string)
        : text(string->val, string->len)
    {
    }
    template <std::integral Number> piece(Number number)
    {
        char* end = digits + sizeof digits - 1;
        const char* first = vorn_print_long_to_buf(end, int64_t(number));
        text = { first, size_t(end - first) };
    }
};

/// One dump on its way out. Lines are gathered, and written before script code can run.
struct dumper {
    const bool with_counts;
    size_t length = 0;
    char gathered[4000];

    explicit dumper(bool with_counts)
        : with_counts(with_counts)
    {
    }
    void flush()
    {
        const size_t size = length;
        length = 0;
        if (size) vorn_write(gathered, size);
    }
    void put(std::string_view text)
    {
        if (text.size() > sizeof gathered - length) flush();
        if (text.size() > sizeof gathered) {
            vorn_write(text.data(), text.size());
            return;
        }
        memcpy(gathered + length, text.data(), text.size());
        length += text.size();
    }
    /// `indent` blanks and the pieces.
    template <typename... Pieces> [[gnu::noinline]] void print(int indent, const Pieces&... pieces)
    {
        for (; indent > 0; indent--) put(" ");
        (put(piece(pieces).text), ...);
    }

    void dump(qval* value, int level);

private:
    void print_scalar(const qval* value, int indent, const char* mark);
    void print_head(const qval* value, vorn_array* table, int indent, const char* mark, uint32_t count);
    void print_key(const vorn_element& element, int indent, bool is_property);
    void print_uninitialized(const vorn_property_info* property, int indent);
    void dump_entries(qval* walked, uint32_t count, int level, const char* mark);
};

void dumper::print_scalar(const qval* value, int indent, const char* mark)
{
    switch (value->type) {
    case QVAL_TYPE_NULL: return print(indent, mark, "NULL\n");
    case QVAL_TYPE_FALSE: return print(indent, mark, "bool(false)\n");
    case QVAL_TYPE_TRUE: return print(indent, mark, "bool(true)\n");
    case QVAL_TYPE_LONG: return print(indent, mark, "int(", value->lval, ")\n");
    case QVAL_TYPE_DOUBLE: {
        smart_str number = {};
        smart_str_append_double(&number, value->dval, int(core_globals.serialize_precision), false);
        print(indent, mark, "float(", number.s, ")\n");
        return smart_str_free(&number);
    }
    case QVAL_TYPE_STRING: {
        vorn_string* string = vorn_string_hold(value->str);
        if (with_counts) {
            const uint32_t count = vorn_string_is_interned(string) ? 1 : string->header.refcount - 1;
            print(indent, mark, "string(", string->len, ") \"", string, "\" refcount(", count, ")\n");
        } else
            print(indent, mark, "string(", string->len, ") \"", string, "\"\n");
        return vorn_string_release(string);
    }
    case QVAL_TYPE_RESOURCE: {
        const char* type = vorn_rsrc_list_get_rsrc_type(value->res);
        const int32_t handle = value->res->handle;
        if (!type) type = "Unknown";
        if (with_counts) return print(indent, mark, "resource(", handle, ") of type (", type, ") refcount(", value->res->header.refcount, ")\n");
        return print(indent, mark, "resource(", handle, ") of type (", type, ")\n");
    }
    default: return print(indent, mark, "UNKNOWN:0\n");
    }
}

void dumper::print_head(const qval* value, vorn_array* table, int indent, const char* mark, uint32_t count)
{
    const uint32_t size = table ? vorn_array_count(table) : 0;
    if (value->type == QVAL_TYPE_ARRAY) {
        if (with_counts) return print(indent, mark, "array(", size, ") refcount(", count, "){\n");
        return print(indent, mark, "array(", size, ") {\n");
    }
    const string_ref name(value->obj->handlers->get_class_name(value->obj));
    // An anonymous class shows the part before its zero byte.
    if (with_counts)
        print(indent, mark, "object(", name->val, ")#", value->obj->handle, " (", size, ") refcount(", count, "){\n");
    else
        print(indent, mark, "object(", name->val, ")#", value->obj->handle, " (", size, ") {\n");
}

void dumper::print_key(const vorn_element& element, int indent, bool is_property)
{
    if (!element.key) return print(indent, "[", int64_t(element.h), "]=>\n");
    // Declared ones are well-formed. Others may be reported.
    if (is_property && element.val.type != QVAL_TYPE_INDIRECT && element.key->val[0] == 0) flush();
    const char *class_name = nullptr, *property = nullptr;
    size_t length = 0;
    if (!is_property || vorn_unmangle_property_name_ex(element.key, &class_name, &property, &length) != 0 || !class_name)
        return print(indent, "[\"", element.key, "\"]=>\n");
    const std::string_view name(property, length);
    if (*class_name == '*') return print(indent, "[\"", name, "\":protected]=>\n");
    print(indent, "[\"", name, "\":\"", class_name, "\":private]=>\n");
}

void dumper::print_uninitialized(const vorn_property_info* property, int indent)
{
    const string_ref type(vorn_type_to_string(property->type));
    print(indent, "uninitialized(", type, ")\n");
}

void dumper::dump(qval* value, int level)
{
    const char* mark = "";
    if (value->type == QVAL_TYPE_REFERENCE) {
        if (value->ref->header.refcount > 1) mark = "&";
        value = &value->ref->val;
    }
    const int indent = level - 1;
    if (value->type != QVAL_TYPE_ARRAY && value->type != QVAL_TYPE_OBJECT) return print_scalar(value, indent, mark);

    vorn_check_nesting();
    // The cell itself may change under the walk. The table of global variables does not look counted, and contains itself.
    qval walked;
    qval_copy_value(&walked, value);
    if (walked.type == QVAL_TYPE_ARRAY) qval_set_array(&walked, walked.arr);
    if (!qval_is_counted(&walked)) return dump_entries(&walked, 1, level, mark);
    if (is_being_walked(walked.counted)) return print(indent, "*RECURSION*\n");
    dump_entries(&walked, walked.counted->refcount++, level, mark);
    if (walked.counted->refcount == 1) flush();
    qval_release(&walked);
}

void dumper::dump_entries(qval* walked, uint32_t count, int level, const char* mark)
{
    const walk_mark inside(qval_is_counted(walked) ? walked->counted : nullptr);
    const int indent = level - 1;
    const bool is_object = walked->type == QVAL_TYPE_OBJECT;
    if (is_object && walked->obj->ce->debuginfo) flush();
    vorn_array* table = is_object ? vorn_get_properties_for(walked, VORN_PROPERTIES_FOR_DEBUG) : walked->arr;
    // Script code adds variables to it at any time, whoever holds it.
    const bool is_globals = table == &executor_globals.symbol_table;
    if (is_globals) table = vorn_array_dup(table);
    print_head(walked, table, indent, mark, count);
    if (table) {
        for (vorn_element element : elements(table)) {
            qval* member = const_cast<qval*>(&element.val);
            vorn_property_info* typed = nullptr;
            if (member->type == QVAL_TYPE_INDIRECT) {
                member = member->indirect;
                if (is_object && member->type == QVAL_TYPE_UNDEF) typed = vorn_get_typed_property_info_for_slot(walked->obj, member);
                if (member->type == QVAL_TYPE_UNDEF && !typed) continue;
            }
            print_key(element, level + 1, is_object);
            if (typed)
                print_uninitialized(typed, level + 1);
            else
                dump(member, level + 2);
        }
        if (is_object && table->header.refcount == 1) flush();
        if (is_object || is_globals) vorn_release_properties(table);
    }
    print(indent, "}\n");
}

// --- var_export

void append_blanks(smart_str* text, int count)
{
    if (count > 0) memset(smart_str_extend(text, size_t(count)), ' ', size_t(count));
}

/// Between single quotes, as source code.
void append_quoted(smart_str* text, std::string_view bytes, bool escape_zero = true)
{
    smart_str_appendc(text, '\'');
    const char *start = bytes.data(), *end = start + bytes.size();
    for (const char* at = start; at != end; at++) {
        if (*at != '\'' && *at != '\\' && (*at || !escape_zero)) continue;
        smart_str_appendl(text, start, size_t(at - start));
        start = at;
        if (*at)
            smart_str_appendc(text, '\\');
        else {
            smart_str_appends(text, "' . \"\\0\" . '");
            start++;
        }
    }
    smart_str_appendl(text, start, size_t(end - start));
    smart_str_appendc(text, '\'');
}

[[gnu::noinline]] void export_scalar(smart_str* text, const qval* value)
{
    switch (value->type) {
    case QVAL_TYPE_FALSE: return smart_str_appends(text, "false");
    case QVAL_TYPE_TRUE: return smart_str_appends(text, "true");
    case QVAL_TYPE_LONG:
        // The digits alone would be read back as a float.
        if (value->lval == INT64_MIN) return smart_str_appends(text, "-9223372036854775807-1");
        return smart_str_append_long(text, value->lval);
    case QVAL_TYPE_DOUBLE: return smart_str_append_double(text, value->dval, int(core_globals.serialize_precision), true);
    case QVAL_TYPE_STRING: return append_quoted(text, { value->str->val, value->str->len });
    default: return smart_str_appends(text, "NULL");
    }
}

[[gnu::noinline]] void export_key(smart_str* text, const vorn_element& element, int indent, bool is_property)
{
    append_blanks(text, indent);
    if (!element.key)
        smart_str_append_long(text, int64_t(element.h));
    else if (is_property) {
        const char *class_name, *property;
        size_t length;
        vorn_unmangle_property_name_ex(element.key, &class_name, &property, &length);
        append_quoted(text, { property, length }, false);
    } else
        append_quoted(text, { element.key->val, element.key->len });
    smart_str_appendl(text, VORN_LITERAL(" => "));
}

[[gnu::noinline]] void export_head(smart_str* text, const vorn_object* object, int indent)
{
    if (indent) smart_str_appendc(text, '\n');
    append_blanks(text, indent);
    if (!object) return smart_str_appends(text, "array (\n");
    if (object->ce == vorn_standard_class_def) return smart_str_appends(text, "(object) array(\n");
    smart_str_append(text, object->ce->name);
    smart_str_appends(text, "::__set_state(array(\n");
}

void export_entries(smart_str* text, qval* walked, int level)
{
    const bool is_object = walked->type == QVAL_TYPE_OBJECT;
    // The object itself is marked: its table of properties may be a new one each time.
    const walk_mark mark(is_object ? &walked->obj->header : &walked->arr->header);
    vorn_array* table = is_object ? vorn_get_properties_for(walked, VORN_PROPERTIES_FOR_VAR_EXPORT) : walked->arr;
    export_head(text, is_object ? walked->obj : nullptr, level - 1);
    if (table) {
        for (vorn_element element : elements(table)) {
            qval* member = qval_follow_indirect(const_cast<qval*>(&element.val));
            if (member->type == QVAL_TYPE_UNDEF) continue;
            export_key(text, element, level + 1 + is_object, is_object);
            qel_var_export_ex(member, level + 2, text);
            smart_str_appendl(text, VORN_LITERAL(",\n"));
        }
    }
    append_blanks(text, level - 1);
    smart_str_appends(text, is_object && walked->obj->ce != vorn_standard_class_def ? "))" : ")");
    if (is_object && table) vorn_release_properties(table);
}

} // namespace

void qel_var_dump(qval* value, int level)
{
    dumper out(false);
    out.dump(value, level);
    out.flush();
}
void qel_debug_qval_dump(qval* value, int level)
{
    dumper out(true);
    out.dump(value, level);
    out.flush();
}

void qel_var_export_ex(qval* value, int level, smart_str* text)
{
    value = qval_deref(value);
    if (value->type != QVAL_TYPE_ARRAY && value->type != QVAL_TYPE_OBJECT) return export_scalar(text, value);

    qval walked;
    qval_copy(&walked, value);
    vorn_check_nesting();
    if (is_being_walked(walked.type == QVAL_TYPE_OBJECT ? &walked.obj->header : &walked.arr->header)) {
        smart_str_appends(text, "NULL");
        vorn_error(E_WARNING, "var_export does not handle circular references");
    } else
        export_entries(text, &walked, level);
    qval_release(&walked);
}

void qel_var_export(qval* value, int level)
{
    smart_str text = {};
    qel_var_export_ex(value, level, &text);
    vorn_write(text.s->val, text.s->len);
    smart_str_free(&text);
}

namespace {

template <void (*Dump)(qval*, int)> void dump_all(qval* value, std::span<qval> values)
{
    Dump(value, 1);
    for (qval& each : values) Dump(&each, 1);
}

vorn_string* var_export(qval* value, bool give_back)
{
    if (!give_back) {
        qel_var_export(value, 1);
        return nullptr;
    }
    smart_str text = {};
    qel_var_export_ex(value, 1, &text);
    return smart_str_extract(&text);
}

int64_t memory_get_usage(bool real_usage) { return int64_t(vorn_memory_usage(real_usage)); }
int64_t memory_get_peak_usage(bool real_usage) { return int64_t(vorn_memory_peak_usage(real_usage)); }

} // namespace

extern constexpr vorn_function_entry dump_functions[] = {
    fn<"var_dump(mixed $value, mixed ...$values): void", dump_all<qel_var_dump>>,
    fn<"debug_qval_dump(mixed $value, mixed ...$values): void", dump_all<qel_debug_qval_dump>>,
    fn<"var_export(mixed $value, bool $return = false): ?string", var_export>,
    fn<"memory_get_usage(bool $real_usage = false): int", memory_get_usage>,
    fn<"memory_get_peak_usage(bool $real_usage = false): int", memory_get_peak_usage>,
    {},
};
