/* The system log. A record there is one line of text: longer messages become several, and bytes that terminals and log readers act on are
   written as \xNN, as far as the "syslog.filter" setting asks for it. */
#include <syslog.h>

#include "Vorn/base/characters.h"
#include "Vorn/base/smart_str.h"
#include "main/errors.h"
#include "main/globals.h"

namespace {

void send(int priority, smart_string* line)
{
    syslog(priority, "%.*s", int(line->len), line->c ? line->c : "");
    line->len = 0;
}

void append_escaped(smart_string* line, unsigned char byte)
{
    constexpr auto& digits = ascii::lower_hex_digits;
    const char text[] = { '\\', 'x', digits[byte >> 4], digits[byte & 15] };
    smart_string_appendl(line, text, sizeof text);
}

bool is_kept(unsigned char byte, int64_t filter)
{
    if (byte < 32) return filter == QEL_SYSLOG_FILTER_ALL;
    return byte < 127 || (byte >= 128 && filter != QEL_SYSLOG_FILTER_ASCII);
}

} // namespace

void qel_openlog(const char* ident, int option, int facility)
{
    openlog(ident, option, facility);
    core_globals.have_called_openlog = true;
}

void qel_closelog()
{
    closelog();
    core_globals.have_called_openlog = false;
}

void qel_syslog(int priority, const char* format, ...)
{
    if (!core_globals.have_called_openlog) qel_openlog(core_globals.syslog_ident, 0, int(core_globals.syslog_facility));
    smart_string message = {}, line = {};
    va_list arguments;
    va_start(arguments, format);
    vorn_printf_to_smart_string(&message, format, arguments);
    va_end(arguments);
    const int64_t filter = core_globals.syslog_filter;
    if (filter == QEL_SYSLOG_FILTER_RAW)
        send(priority, &message);
    else {
        for (size_t i = 0; i < message.len; i++) {
            const auto byte = static_cast<unsigned char>(message.c[i]);
            if (byte == '\n')
                send(priority, &line);
            else if (is_kept(byte, filter))
                smart_string_appendc(&line, char(byte));
            else
                append_escaped(&line, byte);
        }
        send(priority, &line);
    }
    smart_string_free(&line);
    smart_string_free(&message);
}
