/* Engine extensions: shared objects that hook into compiling and executing, below the level of modules. */
#pragma once

#include "Vorn/base/executor_globals.h"

#define VORN_EXTENSION_API_NO 420200930
#define VORN_EXTENSION_BUILD_ID "API420200930,NTS"

typedef struct vorn_extension_version_info {
    int32_t vorn_extension_api_no;
    const char* build_id;
} vorn_extension_version_info;

typedef struct vorn_extension vorn_extension;
struct vorn_extension {
    const char* name;
    const char* version;
    const char* author;
    const char* URL;
    const char* copyright;
    int (*startup)(vorn_extension* extension);
    void (*shutdown)(vorn_extension* extension);
    void (*activate)(void);
    void (*deactivate)(void);
    void (*message_handler)(int message, void* argument);
    void (*op_array_handler)(vorn_op_array* op_array);
    void (*statement_handler)(vorn_execute_data* frame);
    void (*fcall_begin_handler)(vorn_execute_data* frame);
    void (*fcall_end_handler)(vorn_execute_data* frame);
    void (*op_array_ctor)(vorn_op_array* op_array);
    void (*op_array_dtor)(vorn_op_array* op_array);
    int (*api_no_check)(int api_no);
    int (*build_id_check)(const char* build_id);
    size_t (*op_array_persist_calc)(vorn_op_array* op_array);
    size_t (*op_array_persist)(vorn_op_array* op_array, void* memory);
    void* reserved[4];
    void* handle;
    int32_t resource_number;
};
VORN_ASSERT_LAYOUT(sizeof(vorn_extension) == 208);

enum {
    VORN_EXTENSION_HAS_OP_ARRAY_CTOR = 1,
    VORN_EXTENSION_HAS_OP_ARRAY_DTOR = 2,
    VORN_EXTENSION_HAS_OP_ARRAY_HANDLER = 4,
    VORN_EXTENSION_HAS_PERSIST_CALC = 8,
    VORN_EXTENSION_HAS_PERSIST = 16,
};
VORN_API vorn_llist vorn_extensions; /* of vorn_extension */
VORN_API uint32_t vorn_extension_flags;
VORN_API int32_t vorn_op_array_extension_handles;

enum { VORN_EXTENSION_MESSAGE_NEW_EXTENSION = 1 };

VORN_API int vorn_load_extension(const char* path);
VORN_API int vorn_load_extension_handle(void* handle, const char* path);
VORN_API void vorn_register_extension(vorn_extension* extension, void* handle);
VORN_API vorn_extension* vorn_get_extension(const char* name);
VORN_API void vorn_extension_dispatch_message(int message, void* argument);
VORN_API void vorn_startup_extensions_mechanism(void);
VORN_API void vorn_startup_extensions(void);
VORN_API void vorn_shutdown_extensions(void);
VORN_API void vorn_append_version_info(const vorn_extension* extension);
VORN_API int vorn_get_resource_handle(const char* module_name);
VORN_API int vorn_get_op_array_extension_handle(const char* module_name);
VORN_API int vorn_get_op_array_extension_handles(const char* module_name, int count);
VORN_API size_t vorn_extensions_op_array_persist_calc(vorn_op_array* op_array);
VORN_API size_t vorn_extensions_op_array_persist(vorn_op_array* op_array, void* memory);
