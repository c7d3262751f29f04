/* Finding classes by name, with autoloading, and asking what is executing.

   Looking up a class can run the autoloader, that is script code; flag VORN_LOOKUP_NO_AUTOLOAD prevents it. */
#pragma once

#include "Vorn/base/executor_globals.h"
#include "Vorn/base/operators.h"
#include "Vorn/compiler/services.h"

/* --- Classes. The fetch flags are in object.h. */
VORN_API vorn_class_entry* vorn_lookup_class(vorn_string* name);
VORN_API bool vorn_is_valid_class_name(const vorn_string* name);
/* These report when there is no such class. */
VORN_API vorn_class_entry* vorn_fetch_class(vorn_string* name, uint32_t flags);
VORN_API vorn_class_entry* vorn_fetch_class_by_name(vorn_string* name, vorn_string* key, uint32_t flags);
/* What "self", "parent" or "static" names; the last does not need the scope. */
vorn_class_entry* class_in_scope(uint32_t kind, vorn_class_entry* scope, uint32_t flags);
/* Gets the name as written, without a leading backslash, and in lower case. */
VORN_API vorn_class_entry* (*vorn_autoload)(vorn_string* name, vorn_string* lower_case_name);

/* --- What is executing */
VORN_API bool vorn_is_executing(void);
VORN_API const char* vorn_get_executed_filename(void); /* "[no active file]" when there is none */
VORN_API vorn_string* vorn_get_executed_filename_ex(void); /* null when there is none; borrowed */
VORN_API uint32_t vorn_get_executed_lineno(void);
VORN_API vorn_class_entry* vorn_get_executed_scope(void);
VORN_API vorn_object* vorn_get_this_object(vorn_execute_data* frame);
/* Two texts that print as "Class::" or as nothing. */
VORN_API const char* get_active_class_name(const char** separator);
VORN_API const char* get_active_function_name(void);
VORN_API const char* get_active_function_arg_name(uint32_t number);
VORN_API const char* get_function_arg_name(const vorn_function* function, uint32_t number);
/* New strings: "Class::method" or "function". */
VORN_API vorn_string* get_active_function_or_method_name(void);
VORN_API vorn_string* get_function_or_method_name(const vorn_function* function);

/* --- Variables by name */
/* The running function's variables as a table; its entries point into the frame. */
VORN_API vorn_array* vorn_rebuild_symbol_table(void);
VORN_API void vorn_attach_symbol_table(vorn_execute_data* frame);
VORN_API void vorn_detach_symbol_table(vorn_execute_data* frame);
/* Take over a reference to the value. 0, or -1 when there is no such variable and `force` is not set. */
VORN_API int vorn_set_local_var(vorn_string* name, qval* value, bool force);
VORN_API int vorn_set_local_var_str(const char* name, size_t length, qval* value, bool force);
VORN_API int vorn_delete_global_variable(vorn_string* name);
