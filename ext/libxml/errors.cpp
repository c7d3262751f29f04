/* What the library has to say: reported like other warnings, or collected for the script. */
#include "main/errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/api/properties.h"
#include "ext/libxml/state.h"
#include "main/format.h"

namespace {

vorn_class_entry* libxml_error_ce;

/// Where a message comes from; also how it is reported.
enum class kind { plain, parser_error, parser_warning };

/// Keeps a copy of the library's record, or of a message that has none.
void qel_libxml_collect_error(const xmlError* error, const char* message)
{
    xmlError copy = {};
    if (error) {
        if (xmlCopyError(const_cast<xmlError*>(error), &copy) != 0) return;
    } else {
        copy.code = XML_ERR_INTERNAL_ERROR;
        copy.level = XML_ERR_ERROR;
        copy.message = reinterpret_cast<char*>(xmlStrdup(reinterpret_cast<const xmlChar*>(message)));
    }
    vorn_llist_add_element(xml_state.collected_errors, &copy);
}

void qel_libxml_report_with_position(int level, const xmlParserCtxt* parser, const char* message)
{
    if (!parser || !parser->input) return;
    if (parser->input->filename)
        qel_error_docref(nullptr, level, "%s in %s, line: %d", message, parser->input->filename, parser->input->line);
    else
        qel_error_docref(nullptr, level, "%s in Entity, line: %d", message, parser->input->line);
}

void qel_libxml_message_handler(kind source, void* context, const char* format, va_list arguments)
{
    smart_str piece = {};
    qel_printf_to_smart_str(&piece, format, arguments);
    if (!piece.s) return;
    size_t length = piece.s->len;
    while (length && piece.s->val[length - 1] == '\n') length--;
    const bool is_complete = length < piece.s->len;
    smart_str_appendl(&xml_state.message_buffer, piece.s->val, length);
    smart_str_free(&piece);
    if (!is_complete) return;

    vorn_string* message = smart_str_extract(&xml_state.message_buffer); // reporting can run script code, which may cause more messages
    if (xml_state.collected_errors)
        qel_libxml_collect_error(nullptr, message->val);
    else if (!executor_globals.exception) {
        if (source == kind::plain)
            qel_error_docref(nullptr, E_WARNING, "%s", message->val);
        else
            qel_libxml_report_with_position(
                source == kind::parser_error ? E_WARNING : E_NOTICE, static_cast<const xmlParserCtxt*>(context), message->val);
    }
    vorn_string_release(message);
}

void make_error_object(const xmlError& error, qval* object)
{
    if (object_init_ex(object, libxml_error_ce) != 0) return;
    const auto text = [](const char* value) { return value ? value : ""; };
#define SET(kind, name, value) vorn_update_property_##kind(libxml_error_ce, object->obj, name, strlen(name), value)
    SET(long, "level", error.level);
    SET(long, "code", error.code);
    SET(long, "column", error.int2);
    SET(string, "message", text(error.message));
    SET(string, "file", text(error.file));
    SET(long, "line", error.line);
#undef SET
}

// --- Script functions

bool use_internal_errors(std::optional<bool> use_errors)
{
    const bool before = xmlStructuredError == qel_libxml_structured_error_handler;
    if (!use_errors) return before;
    xmlSetStructuredErrorFunc(nullptr, *use_errors ? qel_libxml_structured_error_handler : nullptr);
    if (!*use_errors)
        libxml_forget_collected_errors();
    else if (!xml_state.collected_errors) {
        auto* list = static_cast<vorn_llist*>(_emalloc(sizeof(vorn_llist)));
        vorn_llist_init(
            list, sizeof(xmlError), [](void* error) { xmlResetError(static_cast<xmlError*>(error)); }, false);
        xml_state.collected_errors = list;
    }
    return before;
}

vorn_array* get_errors()
{
    if (!xml_state.collected_errors) return VORN_EMPTY_ARRAY;
    vorn_array* errors = vorn_new_array(uint32_t(xml_state.collected_errors->count));
    for (vorn_llist_element* element = xml_state.collected_errors->head; element; element = element->next) {
        qval object;
        make_error_object(*reinterpret_cast<xmlError*>(element->data), &object);
        vorn_hash_next_index_insert(errors, &object);
    }
    return errors;
}

void get_last_error(qval* return_value)
{
    if (const xmlError* error = xmlGetLastError())
        make_error_object(*error, return_value);
    else
        qval_set_bool(return_value, false);
}

void clear_errors()
{
    xmlResetLastError();
    if (xml_state.collected_errors) vorn_llist_clean(xml_state.collected_errors);
}

constexpr class_property error_properties[] = {
    property<"public int $level">,
    property<"public int $code">,
    property<"public int $column">,
    property<"public string $message">,
    property<"public string $file">,
    property<"public int $line">,
    {},
};

} // namespace

#define MESSAGE_CALLBACK(name, source)                                   \
    void name(void* context, const char* message, ...)                   \
    {                                                                    \
        va_list arguments;                                               \
        va_start(arguments, message);                                    \
        qel_libxml_message_handler(source, context, message, arguments); \
        va_end(arguments);                                               \
    }
MESSAGE_CALLBACK(qel_libxml_error_handler, kind::plain)
MESSAGE_CALLBACK(qel_libxml_ctx_error, kind::parser_error)
MESSAGE_CALLBACK(qel_libxml_ctx_warning, kind::parser_warning)

void qel_libxml_structured_error_handler(void*, xmlErrorPtr error)
{
    if (xml_state.collected_errors) qel_libxml_collect_error(error, nullptr);
}

void qel_libxml_issue_error(int level, const char* message)
{
    if (xml_state.collected_errors)
        qel_libxml_collect_error(nullptr, message);
    else
        qel_error_docref(nullptr, level, "%s", message);
}

void libxml_register_error_class() { libxml_error_ce = register_class({ .name = "LibXMLError", .properties = error_properties }); }

void libxml_forget_collected_errors()
{
    vorn_llist* list = xml_state.collected_errors;
    if (!list) return;
    xml_state.collected_errors = nullptr;
    vorn_llist_destroy(list);
    _efree(list);
}

constexpr vorn_function_entry libxml_error_functions[] = {
    fn<"libxml_use_internal_errors(?bool $use_errors = null): bool", use_internal_errors>,
    fn<"libxml_get_last_error(): LibXMLError|false", get_last_error>,
    fn<"libxml_get_errors(): array", get_errors>,
    fn<"libxml_clear_errors(): void", clear_errors>,
    {},
};
