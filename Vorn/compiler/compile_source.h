/* The compile entry points: a script file or a string of code to an op array. */
#pragma once

#include "Vorn/base/compiler_globals.h"

/* Null means that an error has been reported or an exception is pending. */
VORN_API vorn_op_array* compile_file(vorn_file_handle* handle, int type);
VORN_API vorn_op_array* compile_filename(int type, qval* filename);
VORN_API vorn_op_array* compile_string(qval* source, const char* description);
/* Parses only. The caller destroys the tree and frees the arena, which is null when there is no tree. */
VORN_API vorn_ast* vorn_compile_string_to_ast(vorn_string* source, vorn_arena** arena, const char* description);

/* The compiler as everybody calls it; engine extensions put their own functions in front. */
VORN_API vorn_op_array* (*vorn_compile_file)(vorn_file_handle* handle, int type);
VORN_API vorn_op_array* (*vorn_compile_string)(qval* source, const char* description);
/* Sees each tree between parser and compiler; null when nobody wants to. */
VORN_API void (*vorn_ast_process)(vorn_ast* ast);
