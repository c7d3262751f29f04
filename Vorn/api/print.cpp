/* The forms in which values are printed: their text, print_r's indented tree, and the one line of backtraces. And the displayers that
   ini directives of several modules share.

   An array or object carries a mark while its entries are being printed, which shows where it contains itself. It is held for as long:
   __debugInfo, __toString and error handlers are script code, and can drop it. */
#include "Vorn/api/print.h"

#include <stdlib.h>

#include "Vorn/api/engine.h"
#include "Vorn/api/ini.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/property_names.h"
#include "Vorn/base/walk_mark.h"
#include "Vorn/objects/handlers.h"

namespace {

constexpr char recursion[] = " *RECURSION*";

/// Of an array or object whose entries are being printed.
class printing {
public:
    explicit printing(vorn_refcounted* payload)
        : held(hold(payload))
        , mark(payload)
    {
        vorn_check_nesting();
    }

private:
    payload_ref held;
    walk_mark mark;

    static vorn_refcounted* hold(vorn_refcounted* payload)
    {
        if (!(payload->type_info & VORN_IMMUTABLE)) payload->refcount++;
        return payload;
    }
};

void append_blanks(smart_str* text, int count) { memset(smart_str_extend(text, size_t(count)), ' ', size_t(count)); }

/// "name", "name:protected" or "name:Class:private".
void append_property_name(smart_str* text, const vorn_string* key)
{
    const char *class_name, *name;
    size_t length;
    if (vorn_unmangle_property_name_ex(key, &class_name, &name, &length) != 0) {
        smart_str_append(text, key);
        return;
    }
    smart_str_appendl(text, name, length);
    if (!class_name) return;
    if (*class_name == '*') {
        smart_str_appends(text, ":protected");
        return;
    }
    smart_str_appendc(text, ':');
    smart_str_appends(text, class_name);
    smart_str_appends(text, ":private");
}

void append_key(smart_str* text, int64_t index, const vorn_string* key, bool is_property)
{
    smart_str_appendc(text, '[');
    if (!key)
        smart_str_append_long(text, index);
    else if (is_property)
        append_property_name(text, key);
    else
        smart_str_append(text, key);
    smart_str_appends(text, "] => ");
}

void append_tree(smart_str* text, qval* value, int indent);

void append_entries(smart_str* text, const vorn_array* entries, int indent, bool are_properties)
{
    append_blanks(text, indent);
    smart_str_appends(text, "(\n");
    if (entries)
        for (auto [index, key, value] : followed_elements(entries)) {
            append_blanks(text, indent + 4);
            append_key(text, int64_t(index), key, are_properties);
            append_tree(text, value, indent + 8);
            smart_str_appendc(text, '\n');
        }
    append_blanks(text, indent);
    smart_str_appends(text, ")\n");
}

void append_object(smart_str* text, qval* value, int indent)
{
    vorn_object* object = value->obj;
    smart_str_appends(text, string_ref(object->handlers->get_class_name(object))->val); // of an anonymous class the part before its zero byte
    smart_str_appends(text, " Object\n");
    if (is_being_walked(&object->header)) {
        smart_str_appends(text, recursion);
        return;
    }
    const printing here(&object->header);
    vorn_array* properties = vorn_get_properties_for(value, VORN_PROPERTIES_FOR_DEBUG);
    append_entries(text, properties, indent, true);
    vorn_release_properties(properties);
}

void append_tree(smart_str* text, qval* value, int indent)
{
    value = qval_deref(value);
    switch (value->type) {
    case QVAL_TYPE_ARRAY: {
        vorn_array* array = value->arr;
        smart_str_appends(text, "Array\n");
        if (is_being_walked(&array->header)) {
            smart_str_appends(text, recursion);
            return;
        }
        const printing here(&array->header);
        append_entries(text, array, indent, false);
        break;
    }
    case QVAL_TYPE_OBJECT: append_object(text, value, indent); break;
    case QVAL_TYPE_LONG: smart_str_append_long(text, value->lval); break;
    default: {
        vorn_string* temporary;
        smart_str_append(text, qval_get_tmp_string(value, &temporary));
        vorn_string_release_if_any(temporary);
    }
    }
}

void write(const char* text) { vorn_write(text, strlen(text)); }

void print_flat_entries(const vorn_array* entries, bool are_properties)
{
    bool first = true;
    if (entries)
        for (auto [index, key, value] : followed_elements(entries)) {
            smart_str text = {};
            if (!first) smart_str_appendc(&text, ',');
            first = false;
            append_key(&text, int64_t(index), key, are_properties);
            vorn_write(text.s->val, text.s->len);
            smart_str_free(&text);
            vorn_print_flat_qval_r(value);
        }
    write(")");
}

/// Fit for an attribute, too.
void write_as_html(const char* text)
{
    for (; *text; text++)
        if (strchr("<>&\"'", *text))
            vorn_printf("&#%d;", *text);
        else
            vorn_write(text, 1);
}

const vorn_string* shown_value(const vorn_ini_entry* entry, int kind)
{
    return kind == VORN_INI_DISPLAY_ORIG && entry->modified ? entry->saved_value : entry->value;
}

} // namespace

int vorn_make_printable_qval(qval* value, qval* copy)
{
    if (value->type == QVAL_TYPE_STRING) return 0;
    qval_set_string(copy, qval_get_string_func(value));
    return 1;
}

size_t vorn_print_qval(qval* value, int)
{
    vorn_string* text = qval_get_string(value);
    const size_t length = text->len;
    if (length) vorn_write(text->val, length);
    vorn_string_release(text);
    return length;
}

vorn_string* vorn_print_qval_r_to_str(qval* value, int indent)
{
    smart_str text = {};
    append_tree(&text, value, indent);
    return smart_str_extract(&text);
}

void vorn_print_qval_r(qval* value, int indent)
{
    vorn_string* text = vorn_print_qval_r_to_str(value, indent);
    vorn_write(text->val, text->len);
    vorn_string_release(text);
}

void vorn_print_flat_qval_r(qval* value)
{
    value = qval_deref(value);
    if (value->type != QVAL_TYPE_ARRAY && value->type != QVAL_TYPE_OBJECT) {
        vorn_print_qval(value, 0);
        return;
    }
    const bool is_object = value->type == QVAL_TYPE_OBJECT;
    vorn_refcounted* payload = value->counted;
    if (is_object) write(string_ref(value->obj->handlers->get_class_name(value->obj))->val);
    write(is_object ? " Object (" : "Array (");
    if (is_being_walked(payload)) {
        write(recursion);
        return;
    }
    const printing here(payload);
    vorn_array* entries = is_object ? value->obj->handlers->get_properties(value->obj) : value->arr;
    if (entries) vorn_array_hold(entries);
    print_flat_entries(entries, is_object);
    if (entries) vorn_array_release(entries);
}

void vorn_ini_boolean_displayer_cb(vorn_ini_entry* entry, int kind)
{
    const vorn_string* value = shown_value(entry, kind);
    write(value && vorn_ini_parse_bool(value) ? "On" : "Off");
}

void vorn_ini_color_displayer_cb(vorn_ini_entry* entry, int kind)
{
    const vorn_string* value = shown_value(entry, kind);
    if (!value)
        write(vorn_uv.html_errors ? "<i>no value</i>" : "no value");
    else if (vorn_uv.html_errors) {
        write("<font style=\"color: ");
        write_as_html(value->val);
        write("\">");
        write_as_html(value->val);
        write("</font>");
    } else
        write(value->val);
}

void display_link_numbers(vorn_ini_entry* entry, int kind)
{
    const vorn_string* value = shown_value(entry, kind);
    if (value) write(atoi(value->val) == -1 ? "Unlimited" : value->val);
}
