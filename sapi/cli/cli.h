/* What the files of the command-line program share: its options, its two front ends, process titles. */
#pragma once

#include "main/options.h"
#include "main/sapi.h"

extern const qel_option cli_options[];
/// Options without a letter.
enum {
    OPTION_REFLECT_FUNCTION = 10,
    OPTION_REFLECT_CLASS = 11,
    OPTION_REFLECT_EXTENSION = 12,
    OPTION_REFLECT_VORN_EXTENSION = 13,
    OPTION_EXTENSION_CONFIGURATION = 14,
    OPTION_SHOW_INI_FILES = 15,
};

/// Running scripts (run_modes.cpp), and serving HTTP (web_scripts.cpp, web_server.cpp). One of the two records is started in each
/// process. The runners read the command line again; the result is the exit status.
extern sapi_module_record cli_module_record;
extern sapi_module_record cli_server_module_record;
int cli_run(int count, char** words);
int cli_server_run(int count, char** words);

/// The libraries that are opened at their first use (lazy_libraries.cpp): what is needed for that later on, and opening all of them now.
void lazy_libraries_start();
void lazy_libraries_open();

/// Functions that scripts have under one front end only.
extern const vorn_function_entry cli_functions[];
extern const vorn_function_entry cli_server_functions[];

/// The web server's log: level 1 is for what must be known, 2 for failures, 3 for every request.
VORN_API void cli_server_logf(int level, const char* format, ...) VORN_FORMAT(2, 3);
/// The running request's headers by their names, and those that its script has set so far.
vorn_array* cli_server_request_headers();
vorn_array* cli_server_response_headers();

/// --- Process title: what process listings show, written over the memory of the arguments and the environment
enum { PROC_TITLE_OK = 0, PROC_TITLE_UNSUPPORTED = 1, PROC_TITLE_NOT_INITIALIZED = 2, PROC_TITLE_NOT_CONTIGUOUS = 3 };
/// To be called first; returns the argument vector to use from then on.
char** proc_title_save_args(int count, char** words);
void proc_title_release_args(char** words);
int proc_title_is_available();
int proc_title_set(const char* title);
int proc_title_get(size_t* length, const char** title);
/// Removes the arguments, but not the program's name, from what process listings show.
void proc_title_hide_args();

/// Interactive shells are loadable modules that fill these.
typedef struct qel_cli_shell_callbacks {
    size_t (*write)(const char* bytes, size_t length); // sees everything on its way to standard output
    size_t (*unbuffered_write)(const char* bytes, size_t length); // anything but -1: the bytes taken, and nothing else is written
    int (*run)(); // the exit status
} qel_cli_shell_callbacks;
VORN_API qel_cli_shell_callbacks* qel_cli_get_shell_callbacks();
VORN_API ptrdiff_t sapi_cli_single_write(const char* bytes, size_t length);
