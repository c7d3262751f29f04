/* Scripts in encodings that the scanner cannot read.

   With the directive "vorn.multibyte" on, an input filter converts the whole script before it is scanned, and an output filter
   converts inline HTML and string literals back. The conversions belong to a module that installs its functions here; without one
   nothing is detected but wide text, and nothing can be converted. */
#pragma once

#include "Vorn/base/value.h"

typedef struct vorn_encoding vorn_encoding;

/* Converts into a new buffer on the request heap. The converted length, or VORN_CONVERSION_FAILED. */
typedef size_t (*vorn_encoding_filter)(char** to, size_t* to_length, const char* from, size_t from_length);
#define VORN_CONVERSION_FAILED ((size_t)-1)

typedef struct vorn_multibyte_functions {
    const char* provider_name; /* null: no provider */
    const vorn_encoding* (*encoding_fetcher)(const char* name);
    const char* (*encoding_name_getter)(const vorn_encoding* encoding);
    bool (*lexer_compatibility_checker)(const vorn_encoding* encoding);
    const vorn_encoding* (*encoding_detector)(const char* text, size_t length, const vorn_encoding** list, size_t list_size);
    size_t (*encoding_converter)(
        char** to, size_t* to_length, const char* from, size_t from_length, const vorn_encoding* encoding_to, const vorn_encoding* encoding_from);
    int (*encoding_list_parser)(const char* text, size_t length, const vorn_encoding*** list, size_t* list_size, bool persistent);
    const vorn_encoding* (*internal_encoding_getter)(void);
    int (*internal_encoding_setter)(const char* name, size_t length);
} vorn_multibyte_functions;

VORN_API const vorn_encoding* vorn_multibyte_encoding_utf32be;
VORN_API const vorn_encoding* vorn_multibyte_encoding_utf32le;
VORN_API const vorn_encoding* vorn_multibyte_encoding_utf16be;
VORN_API const vorn_encoding* vorn_multibyte_encoding_utf16le;
VORN_API const vorn_encoding* vorn_multibyte_encoding_utf8;

/* Installs a provider; -1 when it lacks one of the five encodings above. */
VORN_API int vorn_multibyte_set_functions(const vorn_multibyte_functions* functions);
VORN_API void vorn_multibyte_restore_functions(void);
/* Null when no provider is installed. */
VORN_API const vorn_multibyte_functions* vorn_multibyte_get_functions(void);

VORN_API const vorn_encoding* vorn_multibyte_fetch_encoding(const char* name);
VORN_API const char* vorn_multibyte_get_encoding_name(const vorn_encoding* encoding);
VORN_API int vorn_multibyte_check_lexer_compatibility(const vorn_encoding* encoding);
VORN_API const vorn_encoding* vorn_multibyte_encoding_detector(const char* text, size_t length, const vorn_encoding** list, size_t list_size);
VORN_API size_t vorn_multibyte_encoding_converter(
    char** to, size_t* to_length, const char* from, size_t from_length, const vorn_encoding* encoding_to, const vorn_encoding* encoding_from);
VORN_API int vorn_multibyte_parse_encoding_list(const char* text, size_t length, const vorn_encoding*** list, size_t* list_size, bool persistent);
VORN_API const vorn_encoding* vorn_multibyte_get_internal_encoding(void);
VORN_API int vorn_multibyte_set_internal_encoding(const char* name, size_t length);
VORN_API const vorn_encoding* vorn_multibyte_get_script_encoding(void);
/* Takes over the list, which comes from the system allocator. */
VORN_API int vorn_multibyte_set_script_encoding(const vorn_encoding** list, size_t list_size);
/* The directive "vorn.script_encoding": a list of names, or null for none. */
VORN_API int vorn_multibyte_set_script_encoding_by_string(const char* text, size_t length);

/* Chooses the filters for the text at the scanner; `declared` is null when the encoding has to be found out. */
VORN_API int vorn_multibyte_set_filter(const vorn_encoding* declared);
/* Converts the text again after a declaration in it has changed the filters. */
VORN_API void vorn_multibyte_yyinput_again(vorn_encoding_filter previous_filter, const vorn_encoding* previous_encoding);
