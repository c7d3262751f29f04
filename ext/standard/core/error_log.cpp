/* Messages that scripts send to a log, and the record of the last error. */
#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/base/hash.h"
#include "ext/standard/core/core.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/sapi.h"
#include "main/services.h"
#include "main/streams/stream.h"

namespace {

enum { to_system_log = 0, by_mail = 1, over_tcp = 2, to_file = 3, to_front_end = 4 };

int append_to_file(const char* filename, const char* message, size_t length)
{
    qel_stream* stream = _qel_stream_open_wrapper_ex(filename, "a", QEL_OPEN_REPORT_ERRORS, nullptr, nullptr);
    if (!stream) return -1;
    const bool written = _qel_stream_write(stream, message, length) == ssize_t(length);
    return _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE) >= 0 && written ? 0 : -1;
}

bool error_log(vorn_string* message, int64_t message_type, std::optional<path> destination, vorn_string* additional_headers)
{
    const char* target = destination ? destination->string->val : nullptr;
    const char* headers = additional_headers ? additional_headers->val : nullptr;
    return _qel_error_log_ex(int(message_type), message->val, message->len, target, headers) == 0;
}

void error_get_last(qval* result)
{
    const vorn_string* message = core_globals.last_error_message;
    if (!message) return;
    qval_set_new_array(result, 4);
    add_assoc_long_ex(result, VORN_LITERAL("type"), core_globals.last_error_type);
    add_assoc_stringl_ex(result, VORN_LITERAL("message"), message->val, message->len);
    add_assoc_string_ex(result, VORN_LITERAL("file"), core_globals.last_error_file ? core_globals.last_error_file : "-");
    add_assoc_long_ex(result, VORN_LITERAL("line"), core_globals.last_error_lineno);
}

} // namespace

int _qel_error_log_ex(int type, const char* message, size_t length, const char* destination, const char* headers)
{
    switch (type) {
    case by_mail: return destination && *destination && qel_mail(destination, "QEL error_log message", message, headers, nullptr) ? 0 : -1;
    case over_tcp: vorn_value_error("TCP/IP option is not available for error logging"); return -1;
    case to_file: return append_to_file(destination ? destination : "", message, length);
    case to_front_end:
        if (!sapi_module.log_message) return -1;
        sapi_module.log_message(message, -1);
        return 0;
    default: qel_log_err_with_severity(message, 5); return 0;
    }
}

int _qel_error_log(int type, const char* message, const char* destination, const char* headers)
{
    return _qel_error_log_ex(type, message, type == to_file ? strlen(message) : 0, destination, headers);
}

extern constexpr vorn_function_entry error_functions[] = {
    fn<"error_log(string $message, int $message_type = 0, ?string $destination = null, ?string $additional_headers = null): bool", error_log>,
    fn<"error_get_last(): ?array", error_get_last>,
    fn<"error_clear_last(): void", qel_clear_last_error>,
    {},
};
