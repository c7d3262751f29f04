/* What the functions on files and streams share. */
#pragma once

#include "Vorn/api/function.h"
#include "Vorn/api/resources.h"
#include "main/streams/stream.h"

/* The body of flock(), also for file objects. `operation_arg_num` is the parameter that errors name; `would_block` a reference or null. */
VORN_API void qel_flock_common(qel_stream* stream, int64_t operation, uint32_t operation_arg_num, qval* would_block, qval* return_value);

VORN_API int qel_file_module_startup(int type, int module_number);
VORN_API int qel_file_request_startup(int type, int module_number);
VORN_API int qel_file_module_shutdown(int type, int module_number);

/* 0 or -1. The options are those of opening the source. */
VORN_API int qel_copy_file_ex(const char* source, const char* destination, int source_open_options);

namespace files {

/// The open stream behind a script's handle; null after throwing.
inline qel_stream* stream_of(vorn_resource* handle, const char* type_name = "stream")
{
    return static_cast<qel_stream*>(vorn_fetch_resource2(handle, type_name, qel_file_le_stream(), qel_file_le_pstream()));
}

/// A stream on its way to a script, which will close it.
inline vorn_resource* hand_out(qel_stream* stream)
{
    if (!stream) return nullptr;
    stream->exposed = 1;
    return stream->res;
}

/// The request's own context, made when it is first needed.
inline qel_stream_context* default_context()
{
    if (!file_globals.default_context) file_globals.default_context = qel_stream_context_alloc();
    return file_globals.default_context;
}

/// False after throwing. No context given: the default one, or none with `no_default`.
inline bool find_context(vorn_resource* given, qel_stream_context** context, bool no_default = false)
{
    if (!given) {
        *context = no_default ? nullptr : default_context();
        return true;
    }
    *context = static_cast<qel_stream_context*>(vorn_fetch_resource(given, "Stream-Context", qel_le_stream_context()));
    return *context != nullptr;
}

inline int close(qel_stream* stream)
{
    return _qel_stream_free(stream, stream->is_persistent ? QEL_STREAM_FREE_CLOSE_PERSISTENT : QEL_STREAM_FREE_CLOSE);
}

} // namespace files
