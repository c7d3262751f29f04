/* http_build_query(): arrays and objects as the query string of a URL. What lies deeper gets keys like a[b][0]. */
#include <string.h>

#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/property_names.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/base/walk_mark.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"
#include "ext/standard/strings/strings.h"
#include "main/url.h"

namespace {

struct query_writer {
    struct written_object {
        const vorn_object* object;
        const written_object* outer;
    };
    const written_object* innermost; // of those that may have no lasting table
    smart_str* query;
    std::string_view separator;
    decltype(&qel_url_encode) encode;
    smart_str prefix = {}; // of the current level: what deeper ones add goes again behind them

    static void append(smart_str* target, std::string_view text)
    {
        if (!text.empty()) smart_str_appendl(target, text.data(), text.size());
    }
    void append_encoded(smart_str* target, std::string_view text) const
    {
        const string_ref encoded(encode(text.data(), text.size()));
        smart_str_append(target, encoded);
    }

    /// The table is held meanwhile: the notice about a malformed property name can run script code.
    void write(vorn_array* table, std::string_view number_prefix, std::string_view suffix, vorn_object* object)
    {
        if (!table || is_being_walked(&table->header)) return;
        vorn_check_nesting();
        vorn_array_hold(table);
        for (vorn_element element : elements(table)) {
            qval* value = qval_follow_indirect(&element.val);
            if (value->type == QVAL_TYPE_UNDEF) continue;
            const bool is_dynamic = value == &element.val;
            if (element.key && object && vorn_check_property_access(object, element.key, is_dynamic) != 0) continue;
            value = qval_deref(value);
            if (value->type == QVAL_TYPE_NULL || value->type == QVAL_TYPE_RESOURCE) continue;
            if (value->type == QVAL_TYPE_ARRAY || value->type == QVAL_TYPE_OBJECT) {
                const size_t length = smart_str_length(&prefix);
                append_key(&prefix, element, number_prefix);
                append(&prefix, suffix);
                append(&prefix, "%5B");
                write_nested(table, value);
                prefix.s->len = length;
                continue;
            }
            if (smart_str_length(query)) append(query, separator);
            if (prefix.s) smart_str_append(query, prefix.s);
            append_key(query, element, number_prefix);
            append(query, suffix);
            smart_str_appendc(query, '=');
            append_value(value);
        }
        vorn_array_release(table);
    }

private:
    void append_key(smart_str* target, const vorn_element& element, std::string_view number_prefix) const
    {
        if (!element.key) {
            append(target, number_prefix);
            smart_str_append_long(target, int64_t(element.h));
            return;
        }
        const char *class_name, *name = element.key->val;
        size_t length = element.key->len;
        if (length && !*name) vorn_unmangle_property_name_ex(element.key, &class_name, &name, &length);
        append_encoded(target, { name, length });
    }

    void append_value(qval* value) const
    {
        switch (value->type) {
        case QVAL_TYPE_FALSE: smart_str_appendc(query, '0'); return;
        case QVAL_TYPE_TRUE: smart_str_appendc(query, '1'); return;
        case QVAL_TYPE_LONG: smart_str_append_long(query, value->lval); return;
        }
        vorn_string* temporary;
        const vorn_string* text = qval_get_tmp_string(value, &temporary);
        append_encoded(query, { text->val, text->len });
        vorn_string_release_if_any(temporary);
    }

    /// Tables on the way down are marked, so that circles end. Some objects have another table each time they are asked.
    void write_nested(vorn_array* table, qval* value)
    {
        const walk_mark mark(&table->header);
        if (value->type == QVAL_TYPE_ARRAY)
            write(value->arr, {}, "%5D", nullptr);
        else {
            vorn_object* object = value->obj;
            vorn_object_hold(object);
            write_object(object);
            vorn_object_release(object);
        }
    }
    void write_object(vorn_object* object)
    {
        for (const written_object* outer = innermost; outer; outer = outer->outer)
            if (outer->object == object) return;
        const written_object here = { object, innermost };
        if (object->handlers->get_properties != vorn_std_get_properties) innermost = &here;
        write(object->handlers->get_properties(object), {}, "%5D", object);
        innermost = here.outer;
    }
};

} // namespace

int qel_url_encode_hash_ex(vorn_array* table, smart_str* builder, const char* number_prefix, size_t number_prefix_length, const char* key_prefix,
    size_t key_prefix_length, const char* key_suffix, size_t key_suffix_length, vorn_object* object, const char* separator, int encoding)
{
    if (!separator) {
        separator = vorn_ini_string_ex(VORN_LITERAL("arg_separator.output"), 0, nullptr);
        if (!separator || !*separator) separator = "&";
    }
    vorn_string* held = vorn_string_init_fast(separator, strlen(separator)); // script code can change the setting meanwhile
    const query_writer::written_object outermost = { object, nullptr };
    query_writer writer = { &outermost, builder, { held->val, held->len }, encoding == QEL_QUERY_RFC3986 ? qel_raw_url_encode : qel_url_encode };
    query_writer::append(&writer.prefix, { key_prefix, key_prefix_length });
    writer.write(table, { number_prefix, number_prefix_length }, { key_suffix, key_suffix_length }, object);
    smart_str_free(&writer.prefix);
    vorn_string_release(held);
    return 0;
}

namespace {

vorn_string* build_query(qval* data, std::string_view numeric_prefix, vorn_string* separator, std::optional<int64_t> encoding)
{
    vorn_object* object = data->type == QVAL_TYPE_OBJECT ? data->obj : nullptr;
    vorn_array* table = object ? object->handlers->get_properties(object) : data->arr;
    smart_str query = {};
    qel_url_encode_hash_ex(table, &query, numeric_prefix.data(), numeric_prefix.size(), nullptr, 0, nullptr, 0, object,
        separator ? separator->val : nullptr, encoding == QEL_QUERY_RFC3986 ? QEL_QUERY_RFC3986 : QEL_QUERY_RFC1738);
    return smart_str_extract(&query);
}

} // namespace

extern constexpr vorn_function_entry query_functions[] = {
    fn<"http_build_query(array|object $data, string $numeric_prefix = \"\", ?string $arg_separator = null, "
       "int $encoding_type = QEL_QUERY_RFC1738): string",
        build_query>,
    {},
};
