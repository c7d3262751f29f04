/* The configuration files: finding and reading them, and what they say. */
#pragma once

#include "Vorn/base/hash.h"

/* Where the configuration lies; "conf.d" below it is the scan folder. Another program sets its own before qel_module_startup. */
VORN_API const char* qel_config_file_path;
VORN_API char* qel_ini_opened_path;
VORN_API char* qel_ini_scanned_path;
VORN_API char* qel_ini_scanned_files;
VORN_API bool qel_config_has_errors; /* which have been reported; what could be read holds */
VORN_API int qel_init_config(void);
VORN_API void qel_shutdown_config(void);
VORN_API void qel_ini_register_extensions(void);
VORN_API vorn_array* qel_ini_get_configuration_hash(void);
VORN_API void config_qval_dtor(qval* value);
VORN_API int qel_parse_user_ini_file(const char* directory, const char* filename, vorn_array* table);
VORN_API void qel_ini_activate_config(vorn_array* table, int modify_level, int stage);
VORN_API int qel_ini_has_per_dir_config(void);
VORN_API int qel_ini_has_per_host_config(void);
VORN_API void qel_ini_activate_per_dir_config(const char* path, size_t length);
VORN_API void qel_ini_activate_per_host_config(const char* host, size_t length);
VORN_API qval* cfg_get_entry(const char* name, size_t length);
VORN_API qval* cfg_get_entry_ex(vorn_string* name);
VORN_API int cfg_get_long(const char* name, int64_t* result);
VORN_API int cfg_get_double(const char* name, double* result);
VORN_API int cfg_get_string(const char* name, char** result);
