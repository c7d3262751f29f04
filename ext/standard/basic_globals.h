/* The state that the components of the "standard" module keep for one request. */
#pragma once

#include <sys/stat.h>

#include "Vorn/api/module.h"

typedef struct qel_var_serialize_state qel_var_serialize_state;
typedef struct qel_var_unserialize_state qel_var_unserialize_state;

typedef struct basic_globals_record {
    /* What scripts have asked to be called (core/shutdown.cpp); null until the first one. */
    vorn_array* shutdown_functions;
    vorn_llist* tick_functions;
    /* Variables that putenv() has changed, with their old values. */
    vorn_array changed_environment;
    /* Of the main script; -1: not known yet. */
    int64_t page_uid;
    int64_t page_gid;
    int64_t page_inode;
    int64_t page_mtime;

    /* strtok(): the string being cut, a reference to it, and what is left of it. The flags are all clear between calls. */
    vorn_string* strtok_subject;
    /* The LC_CTYPE locale that a script has set; null while each byte is in it what it is in "C". */
    vorn_string* ctype_locale_name;
    uint8_t locale_was_changed;
    const char* strtok_cursor;
    uint8_t strtok_delimiter_table[256];
    size_t strtok_length;

    /* serialize() and unserialize(). Script code can run anywhere in them, and what it serializes has a numbering of its own: the lock is
       above 0. Only methods in which a class writes or reads its own record go on with the numbering of these states. */
    uint32_t serialize_lock;
    qel_var_serialize_state* serialize_state;
    qel_var_unserialize_state* unserialize_state;
    int64_t unserialize_max_depth;

    /* The last file asked about, with and without following a link at its end; request-heap copies of the paths, or null. The stream
       layer reads and fills this. */
    char* stat_path;
    char* lstat_path;
    struct stat stat_buffer;
    struct stat lstat_buffer;
    /* The process's mask before the first umask() of a script, put back after each request; -1: there was none. */
    int32_t umask_before;
} basic_globals_record;

VORN_API basic_globals_record basic_globals;
