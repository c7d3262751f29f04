/* Errors on their way out: the warnings that built-ins raise, the page, the log, the system log.

   A message of the docref family begins with the running function and its parameters: "fopen(/x): Failed to open stream". */
#pragma once

#include "Vorn/base/errors.h"

/* `docref` is a page of the manual, or null: the function's own. */
VORN_API void qel_error_docref(const char* docref, int type, const char* format, ...) VORN_FORMAT(3, 4);
VORN_API void qel_error_docref1(const char* docref, const char* parameter, int type, const char* format, ...) VORN_FORMAT(4, 5);
VORN_API void qel_error_docref2(const char* docref, const char* parameter1, const char* parameter2, int type, const char* format, ...)
    VORN_FORMAT(5, 6);
VORN_API void qel_verror(const char* docref, const char* parameters, int type, const char* format, va_list arguments);

VORN_API void qel_log_err_with_severity(const char* message, int syslog_priority);
/* The engine's callbacks. */
VORN_API void qel_error_cb(int type, const char* file, uint32_t line, vorn_string* message);
VORN_API void qel_engine_message_handler(int64_t message, const void* data);

/* core_globals.last_error_…; scripts get copies of it. */
VORN_API void qel_clear_last_error(void);

VORN_API void _qel_emit_fd_setsize_warning(int highest_descriptor);

/* --- The system log, behind the filter of the "syslog.filter" setting */
enum { QEL_SYSLOG_FILTER_ALL = 0, QEL_SYSLOG_FILTER_NO_CTRL = 1, QEL_SYSLOG_FILTER_ASCII = 2, QEL_SYSLOG_FILTER_RAW = 3 };
VORN_API void qel_openlog(const char* ident, int option, int facility);
VORN_API void qel_closelog(void);
VORN_API void qel_syslog(int priority, const char* format, ...) VORN_FORMAT(2, 3);
