/* What base and language need of the layers above them: declared here, defined there. The headers of those layers include this one, so
   whoever may include them need not know it.

   Trap: whoever defines one of these includes this header too, or the name loses its C linkage and only the linker notices. */
#pragma once

#include "Vorn/base/object.h"

/* --- The end of payloads */
/* The way of every object whose count reached zero. Runs destructors. */
VORN_API void vorn_objects_store_del(vorn_object* object);
VORN_API void vorn_list_free(vorn_resource* resource);
VORN_API void vorn_ast_ref_destroy(vorn_ast_ref* reference);
VORN_API void gc_remove_from_buffer(vorn_refcounted* payload);
/* Takes a payload about to be freed out of the root buffer. */
static inline void vorn_gc_forget(vorn_refcounted* payload)
{
    if (payload->type_info > 1023) gc_remove_from_buffer(payload);
}

/* --- Objects */
VORN_API void object_init(qval* cell); /* of stdClass */
/* The object's properties for a purpose, with a reference for the caller (vorn_release_properties); may be null. */
VORN_API vorn_array* vorn_get_properties_for(qval* object, int purpose);
VORN_API int vorn_std_cast_object_tostring(vorn_object* object, qval* result, int type);
VORN_API vorn_class_entry* vorn_ce_closure;

/* --- Exceptions */
VORN_API vorn_class_entry* vorn_ce_throwable;
VORN_API vorn_class_entry* vorn_ce_exception;
VORN_API vorn_class_entry* vorn_ce_error_exception;
VORN_API vorn_class_entry* vorn_ce_error;
VORN_API vorn_class_entry* vorn_ce_compile_error;
VORN_API vorn_class_entry* vorn_ce_parse_error;
VORN_API vorn_class_entry* vorn_ce_type_error;
VORN_API vorn_class_entry* vorn_ce_argument_count_error;
VORN_API vorn_class_entry* vorn_ce_value_error;
VORN_API vorn_class_entry* vorn_ce_arithmetic_error;
VORN_API vorn_class_entry* vorn_ce_division_by_zero_error;
VORN_API vorn_class_entry* vorn_ce_unhandled_match_error;

/* The returned object is borrowed: the pending slot owns it. Null when it was dropped because the script is ending. `ce` null: Exception. */
VORN_API vorn_object* vorn_throw_exception(vorn_class_entry* ce, const char* message, int64_t code);
VORN_API vorn_object* vorn_throw_exception_ex(vorn_class_entry* ce, int64_t code, const char* format, ...);
VORN_API void vorn_clear_exception(void);

/* --- Constants and settings */
/* A global constant, without any message; null when there is none. The cell is the constant's own. */
VORN_API qval* vorn_get_constant(vorn_string* name);
/* Evaluates a value that holds a constant expression, in place. -1 with an exception pending. */
VORN_API int qval_update_constant_ex(qval* value, vorn_class_entry* scope);
VORN_API char* vorn_ini_string(const char* name, size_t length, int orig); /* "" for no value, null for no directive */
/* What the configuration files say: a string cell, or null. */
VORN_API qval* vorn_get_configuration_directive(vorn_string* name);

/* --- The outside world, as given to vorn_startup */
VORN_API size_t (*vorn_printf)(const char* format, ...); /* both pass through the output buffers */
VORN_API size_t (*vorn_write)(const char* bytes, size_t length);
VORN_API bool (*vorn_writes_directly)(void); /* whether nobody can tell two writes from one of all the bytes; null: they can */
VORN_API char* (*vorn_getenv)(const char* name, size_t name_length);
VORN_API vorn_string* (*vorn_resolve_path)(const char* filename, size_t length); /* null: not found */
VORN_API int (*vorn_preload_autoload)(vorn_string* filename);

enum {
    VORN_MESSAGE_FAILED_INCLUDE = 1,
    VORN_MESSAGE_FAILED_REQUIRE = 2,
    VORN_MESSAGE_FAILED_HIGHLIGHT = 3,
    VORN_MESSAGE_MEMORY_LEAKS_IN_SCRIPT = 6,
};
VORN_API void vorn_message_dispatcher(int64_t message, const void* data);
