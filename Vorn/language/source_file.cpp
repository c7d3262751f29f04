/* Script file handles: opening, reading whole, closing. */
#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include "Vorn/base/alloc.h"
#include "Vorn/base/string.h"
#include "Vorn/language/source.h"

int (*vorn_stream_open_function)(const char* filename, vorn_file_handle* handle);
FILE* (*vorn_fopen)(const char* filename, vorn_string** opened_path) = vorn_fopen_as_named;

namespace {

constexpr size_t first_chunk = 4096;

ptrdiff_t read_file(void* handle, char* buffer, size_t length)
{
    size_t read = fread(buffer, 1, length, static_cast<FILE*>(handle));
    return read == 0 && ferror(static_cast<FILE*>(handle)) ? -1 : static_cast<ptrdiff_t>(read);
}

size_t size_of_file(void* handle)
{
    struct stat status;
    if (fstat(fileno(static_cast<FILE*>(handle)), &status) != 0) return VORN_UNKNOWN_SIZE;
    return S_ISREG(status.st_mode) ? status.st_size : 0;
}

void close_file(void* handle)
{
    if (handle != stdin) fclose(static_cast<FILE*>(handle));
}

/// Whatever is there; from a terminal one line, so that scripts can be typed.
ptrdiff_t read_some(const vorn_script_stream& stream, char* buffer, size_t length)
{
    if (!stream.isatty) return stream.reader(stream.handle, buffer, length);
    size_t count = 0;
    while (count < length && stream.reader(stream.handle, buffer + count, 1) > 0)
        if (buffer[count++] == '\n') break;
    return count;
}

/// Reads to the end into a block with room for the padding. Null after a failed read.
char* read_all(const vorn_script_stream& stream, size_t expected, size_t* length)
{
    size_t capacity = expected ? expected : first_chunk;
    auto buffer = static_cast<char*>(_emalloc(capacity + VORN_SCANNER_PADDING));
    size_t used = 0;
    for (;;) {
        ptrdiff_t read = read_some(stream, buffer + used, capacity - used);
        if (read < 0) {
            _efree(buffer);
            return nullptr;
        }
        used += read;
        // A file that grows meanwhile is read as far as it went at first; only a pipe has no known end.
        if (read == 0 || (expected && used == capacity)) break;
        if (used == capacity) {
            capacity *= 2;
            buffer = static_cast<char*>(_erealloc2(buffer, capacity + VORN_SCANNER_PADDING, used));
        }
    }
    memset(buffer + used, 0, VORN_SCANNER_PADDING);
    *length = used;
    return buffer;
}

} // namespace

void vorn_stream_init_fp(vorn_file_handle* handle, FILE* fp, const char* filename)
{
    *handle = {};
    handle->kind = VORN_SCRIPT_BY_FILE;
    handle->handle.fp = fp;
    handle->filename = filename;
}

void vorn_stream_init_filename(vorn_file_handle* handle, const char* filename)
{
    *handle = {};
    handle->kind = VORN_SCRIPT_BY_NAME;
    handle->filename = filename;
}

FILE* vorn_fopen_as_named(const char* filename, vorn_string** opened_path)
{
    if (opened_path) *opened_path = vorn_string_from_text(filename);
    return fopen(filename, "rb");
}

int vorn_stream_open(const char* filename, vorn_file_handle* handle)
{
    if (vorn_stream_open_function) return vorn_stream_open_function(filename, handle);
    vorn_string* opened_path = nullptr;
    FILE* fp = vorn_fopen(filename, &opened_path);
    vorn_stream_init_fp(handle, fp, filename);
    handle->opened_path = opened_path;
    return fp ? 0 : -1;
}

int vorn_stream_fixup(vorn_file_handle* handle, char** buf, size_t* len)
{
    if (!handle->buf) {
        if (handle->kind == VORN_SCRIPT_BY_NAME) {
            vorn_string* known_path = handle->opened_path; // opening begins the record anew
            if (vorn_stream_open(handle->filename, handle) != 0) return -1;
            if (known_path) vorn_string_release(known_path);
        }
        if (handle->kind == VORN_SCRIPT_BY_FILE) {
            FILE* fp = handle->handle.fp;
            if (!fp) return -1;
            handle->kind = VORN_SCRIPT_BY_STREAM;
            handle->handle.stream = { fp, isatty(fileno(fp)), read_file, size_of_file, close_file };
        }
        const vorn_script_stream& stream = handle->handle.stream;
        size_t size = stream.isatty ? 0 : stream.fsizer(stream.handle);
        if (size == VORN_UNKNOWN_SIZE) return -1;
        handle->buf = read_all(stream, size, &handle->len);
        if (!handle->buf) return -1;
    }
    *buf = handle->buf;
    *len = handle->len;
    return 0;
}

void vorn_file_handle_dtor(vorn_file_handle* handle)
{
    if (handle->kind == VORN_SCRIPT_BY_FILE && handle->handle.fp) {
        fclose(handle->handle.fp);
        handle->handle.fp = nullptr;
    } else if (handle->kind == VORN_SCRIPT_BY_STREAM) {
        vorn_script_stream& stream = handle->handle.stream;
        if (stream.closer && stream.handle) stream.closer(stream.handle);
        stream.handle = nullptr;
    }
    if (handle->opened_path) vorn_string_release(handle->opened_path);
    handle->opened_path = nullptr;
    if (handle->buf) _efree(handle->buf);
    handle->buf = nullptr;
    if (handle->owns_filename) _efree(const_cast<char*>(handle->filename));
    if (handle->owns_filename) handle->filename = nullptr;
}

int vorn_compare_file_handles(vorn_file_handle* a, vorn_file_handle* b)
{
    if (a->kind != b->kind) return 0;
    if (a->kind == VORN_SCRIPT_BY_NAME) return strcmp(a->filename, b->filename) == 0;
    return a->handle.stream.handle == b->handle.stream.handle;
}

void vorn_destroy_file_handle(vorn_file_handle* handle)
{
    vorn_llist_del_element(&compiler_globals.open_files, handle,
        [](void* a, void* b) { return vorn_compare_file_handles(static_cast<vorn_file_handle*>(a), static_cast<vorn_file_handle*>(b)); });
    // The copy in the list owned these, and is gone.
    handle->opened_path = nullptr;
    if (handle->owns_filename) handle->filename = nullptr;
}
