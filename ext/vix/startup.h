/* Starting the module: what its files offer to module.cpp, which puts them together. */
#pragma once

#include "Vorn/api/function.h"
#include "ext/vix/vix.h"

/// Start-up routines of the class families; 0 or -1.
int vix_register_exceptions();
int vix_register_iterators();
int vix_register_dual_iterators();
int vix_register_filter_iterators();
int vix_register_caching_iterators();
int vix_register_append_iterator();
int vix_register_regex_iterators();
int vix_register_recursive_iterators();
int vix_register_array_objects();
int vix_register_file_info();
int vix_register_directories();
int vix_register_file_object();
int vix_register_linked_lists();
int vix_register_heaps();
int vix_register_fixed_array();
int vix_register_object_storage();
int vix_register_multiple_iterator();

/// At the end of the process.
void vix_forget_array_objects();

/// The stack of class loaders: from the start of the process, and at the end of each request.
void vix_autoload_start();
void vix_autoload_forget();

extern const vorn_function_entry vix_loader_functions[];
extern const vorn_function_entry vix_traversal_functions[];
