/* The state of files and streams. The first three fields have their defaults from program load: configuration files are read early. */
#pragma once

#include "Vorn/base/value.h"

typedef struct qel_stream_context qel_stream_context;
typedef struct file_globals_record {
    size_t def_chunk_size;
    int64_t default_socket_timeout; /* seconds */
    uint8_t auto_detect_line_endings;
    int32_t pclose_ret;
    int32_t pclose_wait;
    char* user_agent;
    char* from_address;
    const char* user_stream_current_filename; /* against opening a path from within its own stream_open */
    qel_stream_context* default_context; /* of the request; created by the first who needs it */
    vorn_array* stream_wrappers; /* the request's own copies, once something was registered */
    vorn_array* stream_filters;
    vorn_array* wrapper_errors;
    struct hostent* host_entry; /* qel_network_gethostbyname */
    char* host_buffer;
    size_t host_buffer_size;
} file_globals_record;
VORN_API file_globals_record file_globals;
