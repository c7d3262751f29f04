/* Running commands through the system's shell. */
#pragma once

#include "Vorn/api/module.h"
#include "main/services.h" /* qel_mail */

enum {
    QEL_EXEC_LAST_LINE = 0, /* the result is the last line, without blanks at its end */
    QEL_EXEC_PRINT = 1, /* the same, and every line is printed */
    QEL_EXEC_COLLECT = 2, /* the same, and every line is appended to the array, without blanks at its end */
    QEL_EXEC_PASS_THROUGH = 3, /* everything is printed as it comes; no result */
};
/* What the command exits with, or its wait status when a signal ended it. -1 after a warning when it could not be started; the result is
   false then. */
VORN_API int qel_exec(int mode, const char* command, qval* array, qval* result);

/* Text for a command line: a whole command without characters that mean something to the shell or bytes that form no character of the
   locale, and a single argument as it is. Too long ones are fatal errors. */
VORN_API vorn_string* qel_escape_shell_cmd(const char* command);
VORN_API vorn_string* qel_escape_shell_arg(const char* argument);

/* The headers of a message as lines. Null: there are none, or an exception was thrown. */
VORN_API vorn_string* qel_mail_build_headers(vorn_array* headers);

VORN_API void mail_minfo(vorn_module_entry* module);

int qel_exec_module_startup(int type, int module_number);
VORN_API int qel_proc_open_module_startup(int type, int module_number);
int qel_proc_open_request_shutdown(int type, int module_number);
