/* gzip files as streams: the wrapper "compress.zlib://", gzopen() and its family.

   The library reads and writes a descriptor of its own. The stream underneath stays open beside it, so that whatever it stands for (a
   temporary copy of a URL) lives as long. What is no gzip file is read as it is. */
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <strings.h>
#include <unistd.h>

#include <string>
#include <tuple>

#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "ext/standard/files/files.h"
#include "ext/zlib/codec.h"
#include "main/errors.h"
#include "main/streams/internal.h"

using namespace zlib;

namespace {

struct qel_gz_stream_data {
    gzFile gz_file;
    qel_stream* stream;
    int descriptor; // the library's
    bool is_loss_told; // by flushing, which closing does, too
};
qel_gz_stream_data* data_of(const qel_stream* stream) { return static_cast<qel_gz_stream_data*>(stream->abstract); }

/// What one call of the library can count.
unsigned one_piece(size_t count) { return unsigned(count < INT32_MAX ? count : INT32_MAX); }

bool is_for_writing(const char* mode) { return strpbrk(mode, "waxc"); }

void report_lost(const qel_stream* stream, size_t count)
{
    if (is_for_writing(stream->mode)) streams::report_failure(stream, "Write", count);
}

void report_damage(const qel_stream* stream, const char* what)
{
    if (!(stream->flags & QEL_STREAM_FLAG_SUPPRESS_ERRORS)) qel_error_docref(nullptr, E_NOTICE, "zlib: %s", what);
}

ssize_t write(qel_stream* stream, const char* buffer, size_t count)
{
    const int written = gzwrite(data_of(stream)->gz_file, buffer, one_piece(count));
    if (written > 0 || !count) return written;
    report_lost(stream, count);
    return -1;
}

ssize_t read(qel_stream* stream, char* buffer, size_t count)
{
    gzFile file = data_of(stream)->gz_file;
    const int got = gzread(file, buffer, one_piece(count));
    int status;
    const char* message = gzerror(file, &status);
    const bool has_failed = got < 0 || (got == 0 && status < 0);
    stream->eof = has_failed || (status >= 0 && gzeof(file));
    if (!has_failed) return got;
    // Behind the file's name, which is only a number here. A file that is open for writing has no words.
    if (const char* words = strstr(message, ": ")) report_damage(stream, words + 2);
    return -1;
}

int flush(qel_stream* stream)
{
    qel_gz_stream_data* data = data_of(stream);
    if (gzflush(data->gz_file, Z_SYNC_FLUSH) == Z_OK) return 0;
    if (!std::exchange(data->is_loss_told, true)) report_lost(stream, size_t(gztell(data->gz_file)));
    return -1;
}

int seek(qel_stream* stream, int64_t offset, int whence, int64_t* new_offset)
{
    if (whence == SEEK_END) {
        qel_error_docref(nullptr, E_WARNING, "SEEK_END is not supported");
        return -1;
    }
    const gzFile file = data_of(stream)->gz_file;
    if (gztell(file) == 0) gzprintf(file, "%s", ""); // takes the library's buffer: a gap that it has none for yet would be filled with old memory
    const z_off_t place = gztell(file);
    *new_offset = gzseek(file, offset, whence);
    if (*new_offset >= 0) return 0;
    *new_offset = gzseek(file, place, SEEK_SET); // a refused one makes the library forget a gap
    return -1;
}

/// The library ends each file with a compressed text, even an empty one. In the mode "c" that would overwrite what is there.
void keep_untouched_file(const qel_stream* stream)
{
    const qel_gz_stream_data* data = data_of(stream);
    if (!strchr(stream->mode, 'c') || gztell(data->gz_file) != 0) return;
    const int nowhere = ::open("/dev/null", O_WRONLY | O_CLOEXEC);
    if (nowhere < 0) return;
    dup2(nowhere, data->descriptor);
    ::close(nowhere);
}

/// Always the file too: nobody else can have it, and what the library still holds back must be written.
int close(qel_stream* stream, int)
{
    keep_untouched_file(stream);
    const qel_gz_stream_data data = *data_of(stream);
    const bool is_written = is_for_writing(stream->mode);
    const auto length = size_t(gztell(data.gz_file));
    const bool is_reported = !is_written && qel_stream_read_failed(stream), is_incomplete = gzclose(data.gz_file) != Z_OK;
    const int error = errno;
    _efree(data_of(stream));
    const bool is_lost = _qel_stream_free_enclosed(data.stream, QEL_STREAM_FREE_CLOSE) < 0;
    // Only now: the script's handler can end the request.
    errno = error;
    if (is_incomplete && is_written && !data.is_loss_told)
        report_lost(stream, length);
    else if (is_incomplete && !is_written && !is_reported)
        report_damage(stream, "unexpected end of file");
    return is_incomplete || is_reported || is_lost ? -1 : 0;
}

constexpr qel_stream_ops file_ops = { .write = write, .read = read, .close = close, .flush = flush, .label = "ZLIB", .seek = seek };

const char* without_scheme(const char* path)
{
    for (const char* scheme : { "compress.zlib://", "zlib:" })
        if (strncasecmp(path, scheme, strlen(scheme)) == 0) return path + strlen(scheme);
    return path;
}

/// The library's own descriptor and its handle for it, which is null when there is none.
std::pair<int, gzFile> open_descriptor(int descriptor, std::string mode)
{
    for (char& letter : mode)
        if (letter == 'x' || letter == 'c') letter = 'w'; // the file is open: how that came about does not matter any more
    const int copy = fcntl(descriptor, F_DUPFD_CLOEXEC, 0);
    gzFile file = copy < 0 ? nullptr : gzdopen(copy, mode.c_str());
    if (!file && copy >= 0) ::close(copy);
    return { copy, file };
}

qel_stream* open(qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context)
{
    if (strchr(mode, '+')) {
        qel_stream_wrapper_log_error(wrapper, options, "Cannot open a zlib stream for reading and writing at the same time!");
        return nullptr;
    }
    const int inner_options = options | QEL_OPEN_WILL_CAST | (is_for_writing(mode) ? 0 : QEL_OPEN_MUST_SEEK);
    qel_stream* inner = _qel_stream_open_wrapper_ex(without_scheme(path), mode, inner_options, opened_path, context);
    if (!inner) return nullptr;
    int descriptor;
    gzFile file = nullptr;
    if (_qel_stream_cast(inner, QEL_STREAM_AS_FD, reinterpret_cast<void**>(&descriptor), true) == 0) {
        std::tie(descriptor, file) = open_descriptor(descriptor, mode);
        if (!file) qel_stream_wrapper_log_error(wrapper, options, "gzopen failed");
    }
    if (!file) {
        _qel_stream_free(inner, QEL_STREAM_FREE_CLOSE);
        return nullptr;
    }
    qel_stream* stream;
    {
        on_bailout close_it([=] { gzclose(file); });
        auto* data = static_cast<qel_gz_stream_data*>(_emalloc(sizeof(qel_gz_stream_data)));
        *data = { .gz_file = file, .stream = inner, .descriptor = descriptor };
        stream = _qel_stream_alloc(&file_ops, data, nullptr, mode);
    }
    stream->flags |= QEL_STREAM_FLAG_NO_BUFFER;
    qel_stream_encloses(stream, inner);
    // Converting the level and the warning run script code: the stream is complete.
    if (qval* option = context ? qel_stream_context_get_option(context, "zlib", "level") : nullptr) {
        const int64_t level = qval_get_long(qval_deref(option));
        if (level < -1 || level > 9 || gzsetparams(file, int(level), Z_DEFAULT_STRATEGY) != Z_OK)
            vorn_error(E_WARNING, "failed setting compression level");
    }
    return stream;
}

constexpr qel_stream_wrapper_ops wrapper_ops = { .stream_opener = open, .label = "ZLIB" };
qel_stream_wrapper wrapper = { .wops = &wrapper_ops };

qel_stream* open_for_script(const char* filename, const char* mode, int64_t use_include_path)
{
    return open(&wrapper, filename, mode, QEL_OPEN_REPORT_ERRORS | (use_include_path ? QEL_OPEN_USE_PATH : 0), nullptr, nullptr);
}

vorn_resource* open_resource(path filename, vorn_string* mode, int64_t use_include_path)
{
    return files::hand_out(open_for_script(filename, mode->val, use_include_path));
}

std::optional<int64_t> readgzfile(path filename, int64_t use_include_path)
{
    qel_stream* stream = open_for_script(filename, "rb", use_include_path);
    if (!stream) return std::nullopt;
    const ssize_t size = _qel_stream_passthru(stream);
    files::close(stream);
    return unless_negative(size);
}

vorn_array* gzfile(path filename, int64_t use_include_path)
{
    qel_stream* stream = open_for_script(filename, "rb", use_include_path);
    if (!stream) return nullptr;
    vorn_array* lines = vorn_new_array(0);
    while (vorn_string* line = qel_stream_get_line_string(stream, 0)) {
        qval cell;
        qval_set_string(&cell, line);
        vorn_hash_next_index_insert(lines, &cell);
    }
    files::close(stream);
    return lines;
}

} // namespace

void zlib::register_wrapper() { qel_register_url_stream_wrapper("compress.zlib", &wrapper); }
void zlib::unregister_wrapper() { qel_unregister_url_stream_wrapper("compress.zlib"); }

extern constexpr vorn_function_entry zlib_file_functions[] = {
    fn<"gzopen(string $filename, string $mode, int $use_include_path = 0)", open_resource>,
    fn<"readgzfile(string $filename, int $use_include_path = 0): int|false", readgzfile>,
    fn<"gzfile(string $filename, int $use_include_path = 0): array|false", gzfile>,
    fn<"gzclose($stream): bool", script::fclose>,
    fn<"gzeof($stream): bool", script::feof>,
    fn<"gzgetc($stream): string|false", script::fgetc>,
    fn<"gzgets($stream, ?int $length = null): string|false", script::fgets>,
    fn<"gzpassthru($stream): int", script::fpassthru>,
    fn<"gzputs($stream, string $data, ?int $length = null): int|false", script::fwrite>,
    fn<"gzread($stream, int $length): string|false", script::fread>,
    fn<"gzrewind($stream): bool", script::rewind>,
    fn<"gzseek($stream, int $offset, int $whence = SEEK_SET): int", script::fseek>,
    fn<"gztell($stream): int|false", script::ftell>,
    fn<"gzwrite($stream, string $data, ?int $length = null): int|false", script::fwrite>,
    {},
};
