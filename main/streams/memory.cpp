/* Streams without a file: memory, temp (memory that moves to a file once it grows) and "data:" URLs, which carry their own content.

   A temp stream owns its inner stream, which is on the list of resources like any other: see qel_stream_encloses. */
#include <string.h>
#include <strings.h>
#include <unistd.h>

#include "Vorn/api/builders.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/heap.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/services.h"
#include "main/streams/internal.h"
#include "main/url.h"

namespace {

struct qel_stream_memory_data {
    char* data;
    size_t fpos;
    size_t fsize;
    size_t room; // of a buffer that is ours to grow
    int mode;
};

qel_stream_memory_data* memory_of(const qel_stream* stream) { return static_cast<qel_stream_memory_data*>(stream->abstract); }

/// Makes the buffer hold `size` bytes; it grows in proportion, so that many small writes take linear time, and by less where memory ends.
void grow(qel_stream_memory_data* memory, size_t size)
{
    if (size <= memory->room) return;
    const size_t room = size < 64 ? 64 : size > VORN_MM_MAX_LARGE ? heap::with_reserve(size) : size + size / 2;
    memory->data = static_cast<char*>(_erealloc2(memory->data, room, memory->fsize));
    memory->room = room;
}

ssize_t memory_write(qel_stream* stream, const char* buffer, size_t count)
{
    qel_stream_memory_data* memory = memory_of(stream);
    if (memory->mode & TEMP_STREAM_READONLY) return -1;
    if (memory->mode & TEMP_STREAM_APPEND) stream->position = int64_t(memory->fpos = memory->fsize);
    if (count > SIZE_MAX / 4 - memory->fpos) return -1;
    grow(memory, memory->fpos + count);
    memcpy(memory->data + memory->fpos, buffer, count);
    memory->fpos += count;
    if (memory->fpos > memory->fsize) memory->fsize = memory->fpos;
    return ssize_t(count);
}

ssize_t memory_read(qel_stream* stream, char* buffer, size_t count)
{
    qel_stream_memory_data* memory = memory_of(stream);
    if (memory->fpos >= memory->fsize) {
        stream->eof = 1;
        return 0;
    }
    if (count > memory->fsize - memory->fpos) count = memory->fsize - memory->fpos;
    memcpy(buffer, memory->data + memory->fpos, count);
    memory->fpos += count;
    return ssize_t(count);
}

int memory_close(qel_stream* stream, int)
{
    qel_stream_memory_data* memory = memory_of(stream);
    if (memory->data && !(memory->mode & TEMP_STREAM_READONLY)) _efree(memory->data);
    _efree(memory);
    return 0;
}

/// Outside of the data the position stops at the nearest end, and the call fails.
int memory_seek(qel_stream* stream, int64_t offset, int whence, int64_t* new_offset)
{
    qel_stream_memory_data* memory = memory_of(stream);
    const int64_t size = int64_t(memory->fsize);
    int64_t wanted;
    const bool overflow = __builtin_add_overflow(whence == SEEK_SET ? 0 : whence == SEEK_CUR ? int64_t(memory->fpos) : size, offset, &wanted);
    const bool inside = !overflow && wanted >= 0 && wanted <= size;
    if (!inside) wanted = (overflow ? offset : wanted) < 0 ? 0 : size;
    memory->fpos = size_t(wanted);
    *new_offset = wanted;
    if (!inside) return -1;
    stream->eof = 0;
    return 0;
}

int memory_stat(qel_stream* stream, qel_stream_statbuf* buffer)
{
    const qel_stream_memory_data* memory = memory_of(stream);
    *buffer = {};
    buffer->st_mode = S_IFREG | (memory->mode & TEMP_STREAM_READONLY ? 0444 : 0666);
    buffer->st_size = off_t(memory->fsize);
    buffer->st_nlink = 1;
    buffer->st_dev = 12; // no file has this pair
    buffer->st_ino = 0;
    buffer->st_rdev = dev_t(-1);
    buffer->st_blksize = -1;
    buffer->st_blocks = -1;
    return 0;
}

int memory_truncate(qel_stream* stream, int what, void* parameter)
{
    qel_stream_memory_data* memory = memory_of(stream);
    if (what == QEL_STREAM_TRUNCATE_SUPPORTED) return QEL_STREAM_OPTION_RETURN_OK;
    const ptrdiff_t wanted = *static_cast<ptrdiff_t*>(parameter);
    if (wanted < 0 || memory->mode & TEMP_STREAM_READONLY) return QEL_STREAM_OPTION_RETURN_ERR;
    const auto size = size_t(wanted);
    if (size > memory->fsize) {
        grow(memory, size);
        memset(memory->data + memory->fsize, 0, size - memory->fsize);
    }
    memory->fsize = size;
    if (memory->fpos > size) stream->position = int64_t(memory->fpos = size);
    return QEL_STREAM_OPTION_RETURN_OK;
}

int memory_set_option(qel_stream* stream, int option, int value, void* parameter)
{
    return option == QEL_STREAM_OPTION_TRUNCATE ? memory_truncate(stream, value, parameter) : QEL_STREAM_OPTION_RETURN_NOTIMPL;
}

// --- temp

struct qel_stream_temp_data {
    qel_stream* innerstream;
    size_t smax; // the size at which memory becomes a file
    int mode;
    qval meta; // what a "data:" URL says about itself
    char* tmpdir;
};

qel_stream_temp_data* temp_of(const qel_stream* stream) { return static_cast<qel_stream_temp_data*>(stream->abstract); }

/// The inner stream has always moved to where the outer one shall be.
void enclose(qel_stream* stream, qel_stream* inner)
{
    temp_of(stream)->innerstream = inner;
    qel_stream_encloses(stream, inner);
}

/// Puts a file with the same content and position in place of the memory; false when there is none to be had.
bool move_to_file(qel_stream* stream)
{
    qel_stream_temp_data* temp = temp_of(stream);
    qel_stream* memory = temp->innerstream;
    qel_stream* file = _qel_stream_fopen_temporary_file(temp->tmpdir, "qel", nullptr);
    if (!file) return false;
    unlink(file->orig_path); // which nobody can ask for, and which would stay when the process is killed
    size_t length;
    const char* bytes = _qel_stream_memory_get_buffer(memory, &length);
    const int64_t position = memory->position;
    if (length && _qel_stream_write(file, bytes, length) != ssize_t(length)) {
        _qel_stream_free(file, QEL_STREAM_FREE_CLOSE);
        return false;
    }
    enclose(stream, file);
    _qel_stream_free_enclosed(memory, QEL_STREAM_FREE_CLOSE);
    _qel_stream_seek(file, position, SEEK_SET);
    return true;
}

ssize_t temp_write(qel_stream* stream, const char* buffer, size_t count)
{
    qel_stream_temp_data* temp = temp_of(stream);
    if (!temp->innerstream || temp->mode & TEMP_STREAM_READONLY) return -1;
    if (temp->mode & TEMP_STREAM_APPEND) {
        _qel_stream_seek(temp->innerstream, 0, SEEK_END);
        stream->position = temp->innerstream->position;
    }
    if (temp->innerstream->ops == &qel_stream_memory_ops && size_t(temp->innerstream->position) + count >= temp->smax && !move_to_file(stream)) {
        qel_error_docref(nullptr, E_WARNING, "Unable to create temporary file, Check permissions in temporary files directory.");
        return 0;
    }
    return _qel_stream_write(temp->innerstream, buffer, count);
}

ssize_t temp_read(qel_stream* stream, char* buffer, size_t count)
{
    qel_stream* inner = temp_of(stream)->innerstream;
    if (!inner) return -1;
    const ssize_t got = _qel_stream_read(inner, buffer, count);
    if (got <= 0) stream->eof |= inner->eof;
    return got;
}

int temp_close(qel_stream* stream, int close_handle)
{
    qel_stream_temp_data* temp = temp_of(stream);
    const int result = temp->innerstream
        ? _qel_stream_free_enclosed(temp->innerstream, QEL_STREAM_FREE_CLOSE | (close_handle ? 0 : QEL_STREAM_FREE_PRESERVE_HANDLE))
        : 0;
    qval_release(&temp->meta);
    if (temp->tmpdir) _efree(temp->tmpdir);
    _efree(temp);
    return result;
}

int temp_flush(qel_stream* stream)
{
    qel_stream* inner = temp_of(stream)->innerstream;
    return inner ? _qel_stream_flush(inner, 0) : -1;
}

int temp_seek(qel_stream* stream, int64_t offset, int whence, int64_t* new_offset)
{
    qel_stream* inner = temp_of(stream)->innerstream;
    if (!inner) return -1;
    const int status = _qel_stream_seek(inner, offset, whence);
    *new_offset = inner->position;
    stream->eof = inner->eof;
    return status;
}

int temp_cast(qel_stream* stream, int kind, void** result)
{
    const qel_stream_temp_data* temp = temp_of(stream);
    if (!temp->innerstream) return -1;
    if (temp->innerstream->ops == &qel_stream_memory_ops) {
        if (!result && kind == QEL_STREAM_AS_STDIO) return 0;
        if (!result) return -1;
        if (!move_to_file(stream)) {
            qel_error_docref(nullptr, E_WARNING, "Unable to create temporary file.");
            return -1;
        }
    }
    return _qel_stream_cast(temp->innerstream, kind, result, 0);
}

int temp_stat(qel_stream* stream, qel_stream_statbuf* buffer)
{
    qel_stream* inner = temp_of(stream)->innerstream;
    return inner ? _qel_stream_stat(inner, buffer) : -1;
}

int temp_set_option(qel_stream* stream, int option, int value, void* parameter)
{
    const qel_stream_temp_data* temp = temp_of(stream);
    if (option == QEL_STREAM_OPTION_META_DATA) {
        if (temp->meta.type == QVAL_TYPE_ARRAY) vorn_hash_copy(static_cast<qval*>(parameter)->arr, temp->meta.arr, qval_add_ref);
        return QEL_STREAM_OPTION_RETURN_OK;
    }
    if (!temp->innerstream) return QEL_STREAM_OPTION_RETURN_NOTIMPL;
    const int answer = _qel_stream_set_option(temp->innerstream, option, value, parameter);
    if (option == QEL_STREAM_OPTION_TRUNCATE && value == QEL_STREAM_TRUNCATE_SET_SIZE) stream->position = temp->innerstream->position;
    return answer;
}

// --- data:

constexpr char base64_mark[] = "base64";

/// "type/subtype;name=value;…;base64", the part before the comma. The error, or null.
const char* read_media_type(const char* text, size_t length, qval* meta, bool* base64)
{
    const char *end = text + length, *semicolon = static_cast<const char*>(memchr(text, ';', length));
    if (!length) return nullptr;
    if (!semicolon && !memchr(text, '/', length)) return "rfc2397: illegal media type";
    if (const char* type_end = semicolon ? semicolon : end; type_end > text) {
        if (!memchr(text, '/', size_t(type_end - text))) return "rfc2397: illegal media type";
        add_assoc_stringl(meta, "mediatype", text, size_t(type_end - text));
        text = type_end;
    }
    while (text < end && *text == ';') {
        text++;
        auto* next = static_cast<const char*>(memchr(text, ';', size_t(end - text)));
        const char* parameter_end = next ? next : end;
        auto* equals = static_cast<const char*>(memchr(text, '=', size_t(parameter_end - text)));
        if (!equals) {
            if (parameter_end != end || end - text != sizeof base64_mark - 1 || memcmp(text, base64_mark, sizeof base64_mark - 1) != 0)
                return "rfc2397: illegal parameter";
            *base64 = true;
            return nullptr;
        }
        const auto name_length = size_t(equals - text);
        if (name_length != 9 || memcmp(text, VORN_LITERAL("mediatype")) != 0)
            add_assoc_stringl_ex(meta, text, name_length, equals + 1, size_t(parameter_end - equals) - 1);
        text = parameter_end;
    }
    return text == end ? nullptr : "rfc2397: illegal URL";
}

vorn_string* decode(const char* bytes, size_t length, bool base64)
{
    vorn_string* text = vorn_string_init(bytes, length, false);
    text->len = (base64 ? qel_raw_url_decode : qel_url_decode)(text->val, text->len); // "+" is a digit of base64
    if (!base64) return text;
    vorn_string* decoded = qel_base64_decode_ex(reinterpret_cast<const unsigned char*>(text->val), text->len, true);
    vorn_string_release(text);
    return decoded;
}

qel_stream* open_data_url(qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string**, qel_stream_context*)
{
    const auto fail = [&](const char* reason) -> qel_stream* {
        qel_stream_wrapper_log_error(wrapper, options, "%s", reason);
        return nullptr;
    };
    if (strncasecmp(path, VORN_LITERAL("data:")) != 0) return nullptr;
    path += 5;
    if (strncmp(path, VORN_LITERAL("//")) == 0) path += 2;
    const char* comma = strchr(path, ',');
    if (!comma) return fail("rfc2397: no comma in URL");

    qval meta;
    qval_set_new_array(&meta, 0);
    bool base64 = false;
    const char* error = read_media_type(path, size_t(comma - path), &meta, &base64);
    vorn_string* content = error ? nullptr : decode(comma + 1, strlen(comma + 1), base64);
    if (!content) {
        qval_release(&meta);
        return fail(error ? error : "rfc2397: unable to decode");
    }
    add_assoc_bool(&meta, "base64", base64);

    qel_stream* stream = _qel_stream_temp_create_ex(TEMP_STREAM_DEFAULT, UINT32_MAX, nullptr);
    (void)_qel_stream_write(stream, content->val, content->len);
    vorn_string_release(content);
    _qel_stream_seek(stream, 0, SEEK_SET);
    temp_of(stream)->mode = *mode == 'r' && mode[1] != '+' ? TEMP_STREAM_READONLY : TEMP_STREAM_DEFAULT;
    temp_of(stream)->meta = meta;
    stream->ops = &qel_stream_rfc2397_ops;
    qel_strlcpy(stream->mode, mode, sizeof stream->mode);
    return stream;
}

constexpr qel_stream_wrapper_ops data_wrapper_ops = { .stream_opener = open_data_url, .label = "RFC2397" };

} // namespace

const qel_stream_ops qel_stream_memory_ops = {
    .write = memory_write,
    .read = memory_read,
    .close = memory_close,
    .flush = [](qel_stream*) { return 0; },
    .label = "MEMORY",
    .seek = memory_seek,
    .cast = [](qel_stream*, int, void**) { return -1; },
    .stat = memory_stat,
    .set_option = memory_set_option,
};

const qel_stream_ops qel_stream_temp_ops = {
    .write = temp_write,
    .read = temp_read,
    .close = temp_close,
    .flush = temp_flush,
    .label = "TEMP",
    .seek = temp_seek,
    .cast = temp_cast,
    .stat = temp_stat,
    .set_option = temp_set_option,
};

const qel_stream_ops qel_stream_rfc2397_ops = {
    .read = temp_read,
    .close = temp_close,
    .flush = temp_flush,
    .label = "RFC2397",
    .seek = temp_seek,
    .cast = temp_cast,
    .stat = temp_stat,
    .set_option = temp_set_option,
};

qel_stream_wrapper qel_stream_rfc2397_wrapper = { &data_wrapper_ops, nullptr, 1 };

int qel_stream_mode_from_str(const char* mode)
{
    if (strchr(mode, 'a')) return TEMP_STREAM_APPEND;
    return strpbrk(mode, "w+") ? TEMP_STREAM_DEFAULT : TEMP_STREAM_READONLY;
}

const char* _qel_stream_mode_to_str(int mode) { return mode == TEMP_STREAM_READONLY ? "rb" : mode == TEMP_STREAM_APPEND ? "a+b" : "w+b"; }

qel_stream* _qel_stream_memory_create(int mode)
{
    auto* memory = static_cast<qel_stream_memory_data*>(_ecalloc(1, sizeof(qel_stream_memory_data)));
    memory->mode = mode;
    qel_stream* stream = _qel_stream_alloc(&qel_stream_memory_ops, memory, nullptr, _qel_stream_mode_to_str(mode));
    stream->flags |= QEL_STREAM_FLAG_NO_BUFFER;
    return stream;
}

qel_stream* _qel_stream_memory_open(int mode, char* buffer, size_t length)
{
    qel_stream* stream = _qel_stream_memory_create(mode);
    if (mode == TEMP_STREAM_READONLY || mode == TEMP_STREAM_TAKE_BUFFER) {
        qel_stream_memory_data* memory = memory_of(stream);
        memory->data = buffer;
        memory->fsize = memory->room = length;
    } else if (length) {
        (void)_qel_stream_write(stream, buffer, length);
    }
    return stream;
}

char* _qel_stream_memory_get_buffer(qel_stream* stream, size_t* length)
{
    const qel_stream_memory_data* memory = memory_of(stream);
    *length = memory->fsize;
    return memory->data;
}

qel_stream* _qel_stream_temp_create(int mode, size_t max_memory) { return _qel_stream_temp_create_ex(mode, max_memory, nullptr); }

qel_stream* _qel_stream_temp_create_ex(int mode, size_t max_memory, const char* directory)
{
    auto* temp = static_cast<qel_stream_temp_data*>(_ecalloc(1, sizeof(qel_stream_temp_data)));
    temp->smax = max_memory;
    temp->mode = mode;
    temp->tmpdir = directory ? _estrdup(directory) : nullptr;
    qel_stream* stream = _qel_stream_alloc(&qel_stream_temp_ops, temp, nullptr, _qel_stream_mode_to_str(mode));
    stream->flags |= QEL_STREAM_FLAG_NO_BUFFER;
    enclose(stream, _qel_stream_memory_create(TEMP_STREAM_DEFAULT));
    return stream;
}

qel_stream* _qel_stream_temp_open(int mode, size_t max_memory, char* buffer, size_t length)
{
    qel_stream* stream = _qel_stream_temp_create(TEMP_STREAM_DEFAULT, max_memory);
    if (length) {
        (void)_qel_stream_write(stream, buffer, length);
        _qel_stream_seek(stream, 0, SEEK_SET);
    }
    temp_of(stream)->mode = mode;
    return stream;
}
