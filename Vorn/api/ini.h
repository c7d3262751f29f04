/* Ini directives: registered by modules, changed by configuration, front ends and scripts, restored at request end.

   A handler sees the new value before the entry holds it, and returns 0 to accept. The standard handlers write into the byte at
   handler_arg2 + handler_arg1; the text handlers store a pointer into the entry's own value. */
#pragma once

#include "Vorn/api/module.h"
#include "Vorn/base/services.h"

VORN_API int vorn_register_ini_entries(const vorn_ini_entry_def* definitions, int module_number);
VORN_API void vorn_unregister_ini_entries(int module_number);

/* --- Changing. `level` is VORN_INI_USER, _PERDIR or _SYSTEM. 0, or -1: unknown, not allowed, or refused. */
VORN_API int vorn_alter_ini_entry(vorn_string* name, vorn_string* value, int level, int stage);
VORN_API int vorn_alter_ini_entry_ex(vorn_string* name, vorn_string* value, int level, int stage, bool force);
VORN_API int vorn_alter_ini_entry_chars(vorn_string* name, const char* value, size_t length, int level, int stage);
VORN_API int vorn_alter_ini_entry_chars_ex(vorn_string* name, const char* value, size_t length, int level, int stage, int force);
VORN_API int vorn_restore_ini_entry(vorn_string* name, int stage);
/* Request end gives the entry, which was not modified yet, its present value back. */
VORN_API void vorn_ini_remember(vorn_ini_entry* entry);
/* For the rest of the request, without asking handler or rights. Takes over the value. */
VORN_API void vorn_ini_replace_value(vorn_ini_entry* entry, vorn_string* value);

/* --- Reading. With `orig`, the value from before the request's first change. */
VORN_API int64_t vorn_ini_long(const char* name, size_t length, int orig);
VORN_API double vorn_ini_double(const char* name, size_t length, int orig);
VORN_API char* vorn_ini_string_ex(const char* name, size_t length, int orig, uint8_t* exists); /* null for no value */
VORN_API vorn_string* vorn_ini_get_value(vorn_string* name);
VORN_API bool vorn_ini_parse_bool(const vorn_string* text);
/* What the entry's new value stands for: "8M" is 8388608. Configuration in which more than one letter follows the digits is warned of. */
VORN_API int64_t vorn_ini_size(const vorn_ini_entry* entry, const vorn_string* value, int stage);
VORN_API vorn_ini_entry* vorn_ini_find(const char* name, size_t length);

VORN_API void vorn_ini_sort_entries(void);
VORN_API int vorn_ini_register_displayer(const char* name, uint32_t length, vorn_ini_displayer displayer);
enum { VORN_INI_DISPLAY_ORIG = 1, VORN_INI_DISPLAY_ACTIVE = 2 };

/* --- Standard handlers */
#define VORN_INI_HANDLER(name) VORN_API int name(vorn_ini_entry* entry, vorn_string* new_value, void* arg1, void* arg2, void* arg3, int stage)
VORN_INI_HANDLER(OnUpdateBool);
VORN_INI_HANDLER(OnUpdateLong);
VORN_INI_HANDLER(OnUpdateLongGEZero);
VORN_INI_HANDLER(OnUpdateReal);
VORN_INI_HANDLER(OnUpdateString);
VORN_INI_HANDLER(OnUpdateStringUnempty);

/* --- Life */
VORN_API void vorn_ini_startup(void);
VORN_API void vorn_ini_shutdown(void);
VORN_API void vorn_ini_global_shutdown(void);
VORN_API void vorn_ini_dtor(vorn_array* directives);
VORN_API void vorn_ini_deactivate(void);

/* Rows of definition tables; lengths are those of the literals. The target is a member of a global record:
       const vorn_ini_entry_def date_directives[] = {
           VORN_INI_FIELD("date.timezone", "", VORN_INI_ALL, OnUpdateString, default_timezone, date_globals),
           VORN_INI_ROW("browscap", NULL, VORN_INI_SYSTEM, on_browscap, NULL),
           { 0 } }; */
#define VORN_INI_TEXT_LENGTH(text) ((text) ? (uint32_t)__builtin_strlen((text) ? (text) : "") : 0)
#define VORN_INI_ROW_WITH(name, value, modifiable, handler, displayer, arg1, arg2)                                   \
    {                                                                                                                \
        name, handler, arg1, arg2, NULL, value, displayer, VORN_INI_TEXT_LENGTH(value), sizeof(name) - 1, modifiable \
    }
#define VORN_INI_ROW(name, value, modifiable, handler, displayer) VORN_INI_ROW_WITH(name, value, modifiable, handler, displayer, NULL, NULL)
#define VORN_INI_FIELD(name, value, modifiable, handler, member, record) \
    VORN_INI_ROW_WITH(name, value, modifiable, handler, NULL, (void*)offsetof(__typeof__(record), member), (void*)&record)
#define VORN_INI_BOOLEAN(name, value, modifiable, member, record) \
    VORN_INI_ROW_WITH(                                            \
        name, value, modifiable, OnUpdateBool, vorn_ini_boolean_displayer_cb, (void*)offsetof(__typeof__(record), member), (void*)&record)
/* Displayers shared by modules. */
VORN_API void vorn_ini_boolean_displayer_cb(vorn_ini_entry* entry, int kind);
VORN_API void vorn_ini_color_displayer_cb(vorn_ini_entry* entry, int kind);
VORN_API void vorn_enable_gc_displayer(vorn_ini_entry* entry, int kind);
VORN_API void display_link_numbers(vorn_ini_entry* entry, int kind);
