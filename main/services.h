/* What the runtime core needs of the modules above it. The "standard", "date" and "session" modules are in every program and define these. */
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include "Vorn/api/module.h"

/* Sends the response headers. 0: no output may follow, because that failed or the request asked for headers only. */
VORN_API int qel_header(void);

/* At the end of the request: calls the functions that scripts have registered for it; stores the session that is still active. */
VORN_API void qel_call_shutdown_functions(void);
VORN_API void qel_end_session(void);

/* Loads a module from its file. 0 or -1 after a warning. */
VORN_API int qel_load_extension(const char* filename, int type, int start_now);
/* A handle, or null and a request-heap text. */
VORN_API void* qel_load_shlib(const char* path, char** error);

/* Variables that the output rewriter adds to the page's links and forms. */
VORN_API int qel_url_scanner_add_var(const char* name, size_t name_length, const char* value, size_t value_length, int encode);
VORN_API int qel_url_scanner_reset_vars(void);

/* Forgets what stat() said; with the switch also the real path of the file, or of all files when it is null. */
VORN_API void qel_clear_stat_cache(bool clear_realpath_cache, const char* filename, size_t length);
#ifdef __cplusplus
/// What stat() said last: the path, null or in request memory, and the answer. `flags` are those of url_stat.
struct cached_stat {
    char** path;
    struct stat* buffer;
};
cached_stat stat_cache(int flags);
#endif
/* 0, or -1; the first two warn then. */
VORN_API int qel_mkdir(const char* path, int mode);
VORN_API int qel_copy_file(const char* source, const char* destination);
VORN_API int qel_get_uid_by_name(const char* name, uid_t* uid);
VORN_API int qel_get_gid_by_name(const char* name, gid_t* gid);

/* 1 when the mail program has taken the message, else 0. The last two may be null. */
VORN_API int qel_mail(const char* to, const char* subject, const char* message, const char* headers, const char* extra_parameters);

/* New strings. */
enum { QEL_TRIM_LEFT = 1, QEL_TRIM_RIGHT = 2, QEL_TRIM_BOTH = 3 };
/* `characters` null: blanks. Ranges are written "a..z". */
VORN_API vorn_string* qel_trim(vorn_string* string, const char* characters, size_t characters_length, int mode);
VORN_API vorn_string* qel_basename(const char* path, size_t length, const char* suffix, size_t suffix_length);
VORN_API vorn_string* qel_escape_html_entities_ex(
    const unsigned char* text, size_t length, int all, int flags, const char* charset, bool double_encode, bool quiet);
VORN_API vorn_string* qel_base64_encode(const unsigned char* bytes, size_t length);
VORN_API vorn_string* qel_base64_decode_ex(const unsigned char* text, size_t length, bool strict);
VORN_API vorn_string* qel_format_date(const char* format, size_t length, int64_t time, bool local);
enum { ENT_HTML_QUOTE_SINGLE = 1, ENT_HTML_QUOTE_DOUBLE = 2, ENT_QUOTES = 3, ENT_IGNORE = 4, ENT_SUBSTITUTE = 8 };

/* The handler of the "browscap" directive. */
VORN_API int qel_on_browscap(vorn_ini_entry* entry, vorn_string* value, void* arg1, void* arg2, void* arg3, int stage);

/* What the command line shows: the information page (INFO_… bits), a module's section of it, the names of all
   modules, the colours of highlighted source. */
struct vorn_highlight_colours;
VORN_API int qel_print_info(int sections);
VORN_API void qel_info_print_module(vorn_module_entry* module);
VORN_API void qel_print_modules(void);
VORN_API void qel_get_highlight_struct(struct vorn_highlight_colours* colours);
enum { INFO_ALL = -1, INFO_CREDITS = 2 };

/* Tables of the information page. */
VORN_API void qel_info_print_table_start(void);
VORN_API void qel_info_print_table_end(void);
VORN_API void qel_info_print_table_header(int count, ...);
VORN_API void qel_info_print_table_row(int count, ...);
/* The directives of a module (null: of the core) on the information page. */
VORN_API void display_ini_entries(vorn_module_entry* module);
