/* The "json" module: its record, constants, classes and script functions.

   json_globals.error_code tells scripts how the last call ended. Calls that throw instead leave it alone, in success as in failure. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/objects/exceptions.h"
#include "ext/json/codec.h"
#include "ext/standard/core/info.h"
#include "main/globals.h"

json_globals_record json_globals = { .encode_max_depth = 512 };
vorn_class_entry* qel_json_serializable_ce;
vorn_class_entry* qel_json_exception_ce;

namespace {

const char* message_of(int error)
{
    switch (error) {
#define MESSAGE(name, value, message) \
    case value: return message;
        QEL_JSON_ERRORS(MESSAGE)
    default: return "Unknown error";
    }
}

void throw_error(int error) { vorn_throw_exception(qel_json_exception_ce, message_of(error), error); }

// --- Script functions

vorn_string* json_encode(qval* value, int64_t flags, int64_t depth)
{
    qel_json_encoder encoder = { .max_depth = depth };
    smart_str text = {};
    qel_json_encode_value(&text, value, int(flags), &encoder);
    const bool partial = flags & JSON_PARTIAL_OUTPUT_ON_ERROR, throws = flags & JSON_THROW_ON_ERROR && !partial;
    if (!throws) json_globals.error_code = encoder.error_code;
    if (encoder.error_code && !partial) {
        smart_str_free(&text);
        if (throws) throw_error(encoder.error_code);
        return nullptr;
    }
    return smart_str_extract(&text);
}

void json_decode(vorn_string* json, std::optional<bool> associative, int64_t depth, int64_t flags, qval* return_value)
{
    const bool throws = flags & JSON_THROW_ON_ERROR;
    if (!throws) json_globals.error_code = json->len ? JSON_ERROR_NONE : JSON_ERROR_SYNTAX;
    if (!json->len) {
        if (throws) throw_error(JSON_ERROR_SYNTAX);
        return;
    }
    if (depth <= 0) return vorn_argument_value_error(3, "must be greater than 0");
    if (depth > INT32_MAX) return vorn_argument_value_error(3, "must be less than %d", INT32_MAX);
    if (associative) flags = *associative ? flags | JSON_OBJECT_AS_ARRAY : flags & ~int64_t(JSON_OBJECT_AS_ARRAY);
    qel_json_decode_ex(return_value, json->val, json->len, flags, depth);
}

int64_t json_last_error() { return json_globals.error_code; }
const char* json_last_error_msg() { return message_of(json_globals.error_code); }

// --- The module

constexpr vorn_function_entry functions[] = {
    fn<"json_encode(mixed $value, int $flags = 0, int $depth = 512): string|false", json_encode>,
    fn<"json_decode(string $json, ?bool $associative = null, int $depth = 512, int $flags = 0): mixed", json_decode>,
    fn<"json_last_error(): int", json_last_error>,
    fn<"json_last_error_msg(): string", json_last_error_msg>,
    {},
};

constexpr vorn_function_entry serializable_methods[] = { method<"abstract jsonSerialize()">, {} };

#define OPTION(name, value) { "JSON_" #name, value },
#define ERROR(name, value, message) { "JSON_ERROR_" #name, value },
constexpr constant_row constants[] = { QEL_JSON_OPTIONS(OPTION) QEL_JSON_ERRORS(ERROR) };

int start_module(int, int module_number)
{
    qel_json_serializable_ce = register_class({ .name = "JsonSerializable", .flags = VORN_CLASS_INTERFACE, .methods = serializable_methods });
    qel_json_exception_ce = register_class({ .name = "JsonException", .parent = &vorn_ce_exception });
    register_constants(constants, module_number);
    return 0;
}

int start_request(int, int)
{
    json_globals.error_code = JSON_ERROR_NONE;
    qel_json_listed_objects = nullptr; // a fatal error can leave one behind
    return 0;
}

void print_info(vorn_module_entry*)
{
    qel_info_print_table_start();
    qel_info_print_table_row(2, "json support", "enabled");
    qel_info_print_table_end();
}

} // namespace

// --- For other modules

int qel_json_encode_ex(smart_str* text, qval* value, int options, int64_t depth)
{
    qel_json_encoder encoder = { .max_depth = depth };
    const int result = qel_json_encode_value(text, value, options, &encoder);
    json_globals.error_code = encoder.error_code;
    // An infinite number leaves a text as well, which nobody has asked for.
    return encoder.error_code && !(options & JSON_PARTIAL_OUTPUT_ON_ERROR) ? -1 : result;
}

int qel_json_encode(smart_str* text, qval* value, int options) { return qel_json_encode_ex(text, value, options, json_globals.encode_max_depth); }

int qel_json_decode_ex(qval* result, const char* text, size_t length, int64_t options, int64_t depth)
{
    qel_json_parser parser;
    qel_json_parser_init(&parser, result, text, length, int(options), int(depth));
    if (qel_json_parse(&parser) == 0) return 0;
    const int error = qel_json_parser_error_code(&parser);
    if (options & JSON_THROW_ON_ERROR)
        throw_error(error);
    else
        json_globals.error_code = error;
    qval_set_null(result);
    return -1;
}

vorn_module_entry json_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "json",
    .functions = functions,
    .module_startup_func = start_module,
    .request_startup_func = start_request,
    .info_func = print_info,
    .version = QEL_VERSION,
    .build_id = VORN_MODULE_BUILD_ID,
};
