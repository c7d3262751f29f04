/* What a module is made of: its record, its functions, directives, constants, resources and calls back into scripts. */
#pragma once

#include "Vorn/compiler/services.h"

#define VORN_MODULE_API_NO 20200930
#define VORN_MODULE_BUILD_ID "API20200930,NTS"

typedef struct vorn_function_entry {
    const char* fname; /* null ends the table */
    vorn_native_function handler;
    const vorn_internal_arg_info* arg_info;
    uint32_t num_args;
    uint32_t flags;
} vorn_function_entry;
VORN_ASSERT_LAYOUT(sizeof(vorn_function_entry) == 32);

enum { VORN_MODULE_REQUIRED = 1, VORN_MODULE_CONFLICTS = 2, VORN_MODULE_OPTIONAL = 3 };
typedef struct vorn_module_dep {
    const char* name; /* null ends the table */
    const char* rel;
    const char* version;
    uint8_t type;
} vorn_module_dep;
VORN_ASSERT_LAYOUT(sizeof(vorn_module_dep) == 32);

enum { VORN_MODULE_PERSISTENT = 1, VORN_MODULE_TEMPORARY = 2 };
struct vorn_module_entry {
    uint16_t size;
    uint32_t vorn_api;
    uint8_t vorn_debug;
    uint8_t zts;
    const void* ini_entry;
    const vorn_module_dep* deps;
    const char* name;
    const vorn_function_entry* functions;
    int (*module_startup_func)(int type, int module_number); /* the hooks return 0 or -1 */
    int (*module_shutdown_func)(int type, int module_number);
    int (*request_startup_func)(int type, int module_number);
    int (*request_shutdown_func)(int type, int module_number);
    void (*info_func)(vorn_module_entry* module);
    const char* version;
    size_t globals_size;
    void* globals_ptr;
    void (*globals_ctor)(void* globals);
    void (*globals_dtor)(void* globals);
    int (*post_deactivate_func)(void);
    int32_t module_started;
    uint8_t type;
    void* handle;
    int32_t module_number;
    const char* build_id;
};
VORN_ASSERT_LAYOUT(sizeof(vorn_module_entry) == 168);

/* --- Ini directives */
enum { VORN_INI_USER = 1, VORN_INI_PERDIR = 2, VORN_INI_SYSTEM = 4, VORN_INI_ALL = 7 };
enum {
    VORN_INI_STAGE_STARTUP = 1,
    VORN_INI_STAGE_SHUTDOWN = 2,
    VORN_INI_STAGE_ACTIVATE = 4,
    VORN_INI_STAGE_DEACTIVATE = 8,
    VORN_INI_STAGE_RUNTIME = 16,
    VORN_INI_STAGE_PERDIR_FILE = 32,
    VORN_INI_STAGE_IN_REQUEST = 0x3C,
};
/* Returns 0 to accept the value; sees it before the entry holds it. */
typedef int (*vorn_ini_on_modify)(vorn_ini_entry* entry, vorn_string* new_value, void* arg1, void* arg2, void* arg3, int stage);
typedef void (*vorn_ini_displayer)(vorn_ini_entry* entry, int kind);

typedef struct vorn_ini_entry_def {
    const char* name; /* null ends the table */
    vorn_ini_on_modify on_modify;
    void* handler_arg1; /* standard handlers: byte offset of the field */
    void* handler_arg2; /* standard handlers: the globals record */
    void* handler_arg3;
    const char* value;
    vorn_ini_displayer displayer;
    uint32_t value_length;
    uint16_t name_length;
    uint8_t modifiable;
} vorn_ini_entry_def;

struct vorn_ini_entry {
    vorn_string* name;
    vorn_ini_on_modify on_modify;
    void* handler_arg1;
    void* handler_arg2;
    void* handler_arg3;
    vorn_string* value;
    vorn_string* saved_value;
    vorn_ini_displayer displayer;
    int32_t module_number;
    uint8_t modifiable;
    uint8_t saved_modifiable;
    uint8_t modified;
};

/* --- Calling script code */
typedef struct vorn_fcall_info {
    size_t size; /* 0: an optional callback that was not given */
    qval function_name;
    qval* retval;
    qval* params;
    vorn_object* object;
    uint32_t param_count;
    vorn_array* named_params;
} vorn_fcall_info;
VORN_ASSERT_LAYOUT(sizeof(vorn_fcall_info) == 64);

typedef struct vorn_fcall_info_cache {
    vorn_function* function_handler;
    vorn_class_entry* calling_scope;
    vorn_class_entry* called_scope;
    vorn_object* object;
} vorn_fcall_info_cache;
VORN_ASSERT_LAYOUT(sizeof(vorn_fcall_info_cache) == 32);

/* --- Resources */
typedef void (*vorn_rsrc_dtor)(vorn_resource* resource);
