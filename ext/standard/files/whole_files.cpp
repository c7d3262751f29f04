/* Whole files in one call, from and to anything that a stream can reach. */
#include <errno.h>
#include <string.h>
#include <strings.h>
#include <sys/file.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/owned.h"
#include "ext/standard/files/files.h"
#include "main/errors.h"

namespace {

enum {
    use_include_path = 1,
    ignore_new_lines = 2,
    skip_empty_lines = 4,
    append = 8,
    no_default_context = 16,
    all_file_flags = use_include_path | ignore_new_lines | skip_empty_lines | no_default_context,
};

qel_stream* open(const char* filename, const char* mode, bool search, qel_stream_context* context)
{
    return _qel_stream_open_wrapper_ex(filename, mode, QEL_OPEN_REPORT_ERRORS | (search ? QEL_OPEN_USE_PATH : 0), nullptr, context);
}

vorn_string* file_get_contents(path filename, bool search, vorn_resource* given_context, int64_t offset, std::optional<int64_t> length)
{
    if (length && *length < 0) {
        vorn_argument_value_error(5, "must be greater than or equal to 0");
        return nullptr;
    }
    qel_stream_context* context;
    if (!files::find_context(given_context, &context)) return nullptr;
    qel_stream* stream = open(filename, "rb", search, context);
    if (!stream) return nullptr;
    vorn_string* result = nullptr;
    if (offset && _qel_stream_seek(stream, offset, offset > 0 ? SEEK_SET : SEEK_END) < 0) {
        qel_error_docref(nullptr, E_WARNING, "Failed to seek to position %ld in the stream", long(offset));
    } else {
        result = _qel_stream_copy_to_mem(stream, length ? size_t(*length) : QEL_STREAM_COPY_ALL, 0);
        if (!result) result = vorn_empty_string;
    }
    files::close(stream);
    return result;
}

// --- Writing

/// A file is not touched before its new content is known, so this comes first. Null after throwing, or when an object has no text.
vorn_string* as_text(qval* value)
{
    if (value->type != QVAL_TYPE_OBJECT) return qval_get_string_func(value);
    qval text;
    if (value->obj->handlers->cast_object(value->obj, &text, QVAL_TYPE_STRING) != 0) return nullptr;
    return text.str;
}

/// The same for the elements of an array; a table of its own, or null after throwing.
vorn_array* as_texts(vorn_array* pieces)
{
    const array_ref held(vorn_array_hold(pieces)); // the conversions can run script code
    array_ref texts(vorn_new_array(pieces->element_count));
    for (uint32_t position = 0; position < pieces->used && !executor_globals.exception; position++) {
        qval* piece = vorn_hash_value_at(pieces, position);
        if (piece->type == QVAL_TYPE_UNDEF) continue;
        qval text;
        qval_set_string(&text, qval_get_string_func(piece));
        vorn_hash_next_index_insert(texts, &text);
    }
    return executor_globals.exception ? nullptr : texts.give_away();
}

int64_t write_text(qel_stream* stream, const vorn_string* text)
{
    if (!text->len) return 0;
    const ssize_t written = _qel_stream_write(stream, text->val, text->len);
    if (written == ssize_t(text->len)) return written;
    if (written != -1)
        qel_error_docref(nullptr, E_WARNING, "Only %zd of %zd bytes written, possibly out of free disk space", written, ssize_t(text->len));
    return -1;
}

/// In large pieces: that is faster, and others who append to the same file do not get between the parts of a line.
int64_t write_texts(qel_stream* stream, const vorn_array* texts, const char* filename)
{
    char piece[0x10000];
    size_t length = 0;
    int64_t total = 0;
    const auto write = [&](const char* bytes, size_t count) {
        total += int64_t(count);
        if (_qel_stream_write(stream, bytes, count) == ssize_t(count)) return true;
        qel_error_docref(nullptr, E_WARNING, "Failed to write %zd bytes to %s", ssize_t(count), filename);
        return false;
    };
    for (uint32_t position = 0; position < texts->used; position++) {
        const vorn_string* text = vorn_hash_value_at(texts, position)->str;
        if (length + text->len > sizeof piece) {
            if (!write(piece, length)) return -1;
            length = 0;
        }
        if (text->len > sizeof piece) {
            if (!write(text->val, text->len)) return -1;
        } else {
            memcpy(piece + length, text->val, text->len);
            length += text->len;
        }
    }
    return write(piece, length) ? total : -1;
}

int64_t write_stream(qel_stream* stream, qel_stream* source)
{
    size_t copied;
    if (_qel_stream_copy_to_stream_ex(source, stream, QEL_STREAM_COPY_ALL, &copied) != 0) return -1;
    if (copied <= size_t(INT64_MAX)) return int64_t(copied);
    qel_error_docref(nullptr, E_WARNING, "content truncated from %zu to %ld bytes", copied, long(INT64_MAX));
    return INT64_MAX;
}

bool is_remote(const vorn_string* filename)
{
    return filename->len > 2 && strstr(filename->val, "://") && strncasecmp(filename->val, VORN_LITERAL("file://")) != 0;
}

/// The file with the lock and the emptiness that the flags ask for; null after a warning.
qel_stream* open_for_writing(vorn_string* filename, int64_t flags, qel_stream_context* context)
{
    const bool exclusive = flags & LOCK_EX;
    const char* mode = flags & append ? "ab" : exclusive ? "cb" : "wb";
    if (*mode == 'c' && is_remote(filename)) {
        qel_error_docref(nullptr, E_WARNING, "Exclusive locks may only be set for regular files");
        return nullptr;
    }
    qel_stream* stream = open(filename->val, mode, flags & use_include_path, context);
    if (!stream || !exclusive) return stream;
    const bool locked = _qel_stream_set_option(stream, QEL_STREAM_OPTION_LOCKING, 0, QEL_STREAM_LOCK_SUPPORTED) == 0
        && _qel_stream_set_option(stream, QEL_STREAM_OPTION_LOCKING, LOCK_EX, nullptr) == 0;
    if (!locked) {
        files::close(stream);
        if (!executor_globals.exception) qel_error_docref(nullptr, E_WARNING, "Exclusive locks are not supported for this stream");
        return nullptr;
    }
    if (*mode != 'c' || _qel_stream_truncate_set_size(stream, 0) == 0 || errno == EINVAL) return stream; // pipes and devices keep nothing
    const int error = errno;
    files::close(stream);
    qel_error_docref(nullptr, E_WARNING, "Cannot empty the file: %s", strerror(error));
    return nullptr;
}

std::optional<int64_t> file_put_contents(path filename, qval* data, int64_t flags, vorn_resource* given_context)
{
    qel_stream* source = data->type == QVAL_TYPE_RESOURCE ? files::stream_of(data->res) : nullptr;
    if (data->type == QVAL_TYPE_RESOURCE && !source) return {};
    std::optional<stream_hold> hold; // opening the file can run script code
    if (source) hold.emplace(source);
    qel_stream_context* context;
    if (!files::find_context(given_context, &context, flags & no_default_context)) return {};

    const array_ref texts(data->type == QVAL_TYPE_ARRAY ? as_texts(data->arr) : nullptr);
    const string_ref text(source || data->type == QVAL_TYPE_ARRAY ? nullptr : as_text(data));
    if (!texts && !text && !source) return {};
    int64_t written = -1;
    if (qel_stream* stream = open_for_writing(filename, flags, context)) {
        written = texts ? write_texts(stream, texts, filename) : text ? write_text(stream, text) : write_stream(stream, source);
        if (!files::close(stream)) written = -1;
    }
    return unless_negative(written);
}

// --- Reading

vorn_array* split_lines(const vorn_string* content, char separator, int64_t flags)
{
    vorn_array* lines = vorn_new_array(0);
    vorn_hash_real_init_packed(lines);
    const char *start = content->val, *const end = start + content->len;
    while (start < end) {
        auto* found = static_cast<const char*>(memchr(start, separator, size_t(end - start)));
        const char *line_end = found ? found + 1 : end, *next = line_end;
        if (flags & ignore_new_lines && found) {
            line_end = found;
            if (separator == '\n' && line_end > start && line_end[-1] == '\r') line_end--;
        }
        if (!(flags & ignore_new_lines && flags & skip_empty_lines && line_end == start)) {
            qval line;
            qval_set_bytes(&line, start, size_t(line_end - start));
            vorn_hash_next_index_insert_new(lines, &line);
        }
        start = next;
    }
    return lines;
}

vorn_array* file(path filename, int64_t flags, vorn_resource* given_context)
{
    if (flags < 0 || flags > all_file_flags) {
        vorn_argument_value_error(2, "must be a valid flag value");
        return nullptr;
    }
    qel_stream_context* context;
    if (!files::find_context(given_context, &context, flags & no_default_context)) return nullptr;
    qel_stream* stream = open(filename, "rb", flags & use_include_path, context);
    if (!stream) return nullptr;
    string_ref content(_qel_stream_copy_to_mem(stream, QEL_STREAM_COPY_ALL, 0));
    if (content) qel_stream_locate_eol(stream, content); // may find out how lines end
    vorn_array* lines = content ? split_lines(content, stream->flags & QEL_STREAM_FLAG_EOL_MAC ? '\r' : '\n', flags) : vorn_new_array(0);
    content = string_ref(); // a script's stream wants memory, too, when it is closed
    files::close(stream);
    return lines;
}

std::optional<int64_t> readfile(path filename, bool search, vorn_resource* given_context)
{
    qel_stream_context* context;
    if (!files::find_context(given_context, &context)) return {};
    qel_stream* stream = open(filename, "rb", search, context);
    if (!stream) return {};
    const ssize_t sent = _qel_stream_passthru(stream);
    files::close(stream);
    return unless_negative(sent);
}

} // namespace

extern constexpr vorn_function_entry whole_file_functions[]
    = { fn<"file_get_contents(string $filename, bool $use_include_path = false, $context = null, int $offset = 0, ?int $length = null): string|false",
            file_get_contents>,
          fn<"file_put_contents(string $filename, mixed $data, int $flags = 0, $context = null): int|false", file_put_contents>,
          fn<"file(string $filename, int $flags = 0, $context = null): array|false", file>,
          fn<"readfile(string $filename, bool $use_include_path = false, $context = null): int|false", readfile>, {} };
