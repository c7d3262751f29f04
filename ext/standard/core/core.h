/* The module's core as other modules see it: functions that run at the end of a request, the error log, who owns the page. */
#pragma once

#include <sys/resource.h>
#include <time.h>

#include "ext/standard/basic_globals.h"

/* --- Shutdown functions. The registry takes over the references that an entry holds. */
typedef struct user_shutdown_function_entry {
    qval callable;
    qval* arguments; /* request heap; null: none */
    int32_t argument_count;
} user_shutdown_function_entry;

/* Under a name of its own an entry can be replaced and removed again. */
VORN_API bool register_user_shutdown_function(const char* name, size_t length, user_shutdown_function_entry* entry);
VORN_API bool remove_user_shutdown_function(const char* name, size_t length);
VORN_API bool append_user_shutdown_function(user_shutdown_function_entry* entry);

/* --- Messages. 0 or -1. The types are those of error_log(). */
VORN_API int _qel_error_log(int type, const char* message, const char* destination, const char* headers);
VORN_API int _qel_error_log_ex(int type, const char* message, size_t length, const char* destination, const char* headers);

/* --- An element of $_SERVER as the script has it by now, or null */
qval* qel_server_variable(const char* name);

/* --- The main script; -1 when it is unknown */
VORN_API void qel_statpage(void);
VORN_API int64_t qel_getlastmod(void);
VORN_API int64_t qel_getuid(void);
VORN_API int64_t qel_getgid(void);

VORN_API double qel_get_nan(void);
VORN_API double qel_get_inf(void);

/* --- Environment. Some variables name code to run. What a script sets must count for the programs that it starts, not for this process nor
   for the mail program, which also runs where scripts may start none. */
/* Called before a script changes "OPENSSL_…", so that the library has read its settings by then; null: there is no such library. */
VORN_API void (*qel_before_openssl_putenv)(void);
/* Puts the variables that the script has changed back to what they were before the request, or to what it has made of them. */
VORN_API void qel_hide_changed_variables(bool hide);

/* --- Clocks */
VORN_API uint64_t qel_hrtime_current(void); /* nanoseconds on a clock that nobody sets */
VORN_API vorn_array* qel_describe_usage(const struct rusage* usage); /* as scripts see it */
VORN_API char* qel_std_date(time_t time); /* "Thu, 01 Jan 1970 00:00:00 GMT", for _efree */

/* --- Hooks for the module */
int hrtime_minit(int type, int module_number);
int shutdown_rinit(int type, int module_number);
int shutdown_rshutdown(int type, int module_number);
int environment_rinit(int type, int module_number);
int environment_rshutdown(int type, int module_number);
/* The running script's owner and times, at both ends of a request. */
int forget_page(int type, int module_number);
