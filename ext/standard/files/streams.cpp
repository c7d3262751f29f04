/* Open streams in the hands of scripts: fopen() and what comes after it, with the directives and constants of files and streams. */
#include <errno.h>
#include <fnmatch.h>
#include <netinet/in.h>
#include <stdlib.h>
#include <string.h>
#include <sys/file.h>

#include <algorithm>
#include <initializer_list>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/ini.h"
#include "Vorn/base/errors.h"
#include "ext/standard/commands/commands.h"
#include "ext/standard/files/files.h"
#include "main/errors.h"
#include "main/processes.h"
#include "main/streams/globals.h"

namespace script { // whose names the C library has, too

using files::stream_of;

vorn_resource* fopen(path filename, vorn_string* mode, bool use_include_path, vorn_resource* given_context)
{
    qel_stream_context* context;
    if (!files::find_context(given_context, &context)) return nullptr;
    const int options = QEL_OPEN_REPORT_ERRORS | (use_include_path ? QEL_OPEN_USE_PATH : 0);
    return files::hand_out(_qel_stream_open_wrapper_ex(filename, mode->val, options, nullptr, context));
}

bool fclose(vorn_resource* handle)
{
    qel_stream* stream = stream_of(handle);
    return stream && files::may_close(stream, handle) && files::close(stream, QEL_STREAM_FREE_KEEP_RSRC);
}

vorn_resource* popen(path command, vorn_string* mode)
{
    // The C library knows no "b"; "br" and "rbb" pass, as they always have.
    const std::string_view text(mode->val, mode->len);
    const size_t binary = text.find('b'), lead = binary == text.npos ? text.size() : binary;
    const std::string_view before = text.substr(0, lead), after = text.substr(lead < text.size() ? lead + 1 : lead);
    const size_t length = before.size() + after.size();
    const auto at = [&](size_t index) { return index < before.size() ? before[index] : after[index - before.size()]; };
    if (length > 2 || (length && at(0) != 'r' && at(0) != 'w') || (length == 2 && at(1) != 'b')) {
        vorn_argument_value_error(2, "must be one of \"r\", \"rb\", \"w\", or \"wb\"");
        return nullptr;
    }
    const char plain_mode[2] = { length ? at(0) : '\0' };
    FILE* process = qel_popen(command, plain_mode);
    if (!process) {
        qel_error_docref2(nullptr, command, mode->val, E_WARNING, "%s", strerror(errno));
        return nullptr;
    }
    return files::hand_out(_qel_stream_fopen_from_pipe(process, mode->val));
}

int64_t pclose(vorn_resource* handle)
{
    const qel_stream* stream = stream_of(handle);
    if (!stream) return 0;
    if (!files::may_close(stream, handle)) return -1;
    const temporarily waits(file_globals.pclose_wait, 1);
    vorn_list_close(handle);
    return file_globals.pclose_ret;
}

vorn_resource* tmpfile() { return files::hand_out(_qel_stream_fopen_tmpfile()); }

bool feof(vorn_resource* handle)
{
    qel_stream* stream = stream_of(handle);
    return stream && _qel_stream_eof(stream);
}

vorn_string* fgets(vorn_resource* handle, std::optional<int64_t> length)
{
    qel_stream* stream = stream_of(handle);
    if (!stream) return nullptr;
    if (!length) return qel_stream_get_line_string(stream, 0);
    if (*length <= 0) {
        vorn_argument_value_error(2, "must be greater than 0");
        return nullptr;
    }
    return *length > 1 ? qel_stream_get_line_string(stream, size_t(*length) - 1) : nullptr;
}

vorn_string* fgetc(vorn_resource* handle)
{
    qel_stream* stream = stream_of(handle);
    const int character = stream ? _qel_stream_getc(stream) : -1;
    return character < 0 ? nullptr : vorn_one_char_string[character];
}

std::optional<int64_t> fwrite(vorn_resource* handle, vorn_string* data, std::optional<int64_t> length)
{
    size_t count = data->len;
    if (length && *length < int64_t(count)) count = *length > 0 ? size_t(*length) : 0;
    if (!count) return 0;
    qel_stream* stream = stream_of(handle);
    return unless_negative(stream ? _qel_stream_write(stream, data->val, count) : -1);
}

bool fflush(vorn_resource* handle)
{
    qel_stream* stream = stream_of(handle);
    return stream && _qel_stream_flush(stream, 0) == 0;
}

bool rewind(vorn_resource* handle)
{
    qel_stream* stream = stream_of(handle);
    return stream && _qel_stream_seek(stream, 0, SEEK_SET) != -1;
}

std::optional<int64_t> ftell(vorn_resource* handle)
{
    qel_stream* stream = stream_of(handle);
    const int64_t position = stream ? _qel_stream_tell(stream) : -1;
    return position == -1 ? std::nullopt : std::optional<int64_t>(position);
}

int64_t fseek(vorn_resource* handle, int64_t offset, std::optional<int64_t> whence)
{
    qel_stream* stream = stream_of(handle);
    return stream ? _qel_stream_seek(stream, offset, int(whence.value_or(SEEK_SET))) : -1;
}

vorn_string* fread(vorn_resource* handle, int64_t length)
{
    qel_stream* stream = stream_of(handle);
    if (!stream) return nullptr;
    if (length <= 0) {
        vorn_argument_value_error(2, "must be greater than 0");
        return nullptr;
    }
    return qel_stream_read_to_str(stream, size_t(length));
}

int64_t fpassthru(vorn_resource* handle)
{
    qel_stream* stream = stream_of(handle);
    return stream ? std::max(_qel_stream_passthru(stream), ssize_t(0)) : 0;
}

bool ftruncate(vorn_resource* handle, int64_t size)
{
    if (size < 0) {
        vorn_argument_value_error(2, "must be greater than or equal to 0");
        return false;
    }
    qel_stream* stream = stream_of(handle);
    if (!stream) return false;
    if (_qel_stream_set_option(stream, QEL_STREAM_OPTION_TRUNCATE, QEL_STREAM_TRUNCATE_SUPPORTED, nullptr) != QEL_STREAM_OPTION_RETURN_OK) {
        qel_error_docref(nullptr, E_WARNING, "Can't truncate this stream!");
        return false;
    }
    return _qel_stream_truncate_set_size(stream, size_t(size)) == 0;
}

void flock(vorn_resource* handle, int64_t operation, reference would_block, qval* return_value)
{
    qel_stream* stream = stream_of(handle);
    if (!stream) return;
    qval variable;
    if (would_block) qval_set_reference(&variable, would_block.variable);
    qel_flock_common(stream, operation, 2, would_block ? &variable : nullptr, return_value);
}

} // namespace script

namespace {

enum { script_lock_unlock = 3, script_lock_no_wait = 4 };

constexpr constant_row constants[] = {
    { "SEEK_SET", SEEK_SET },
    { "SEEK_CUR", SEEK_CUR },
    { "SEEK_END", SEEK_END },
    { "LOCK_SH", LOCK_SH },
    { "LOCK_EX", LOCK_EX },
    { "LOCK_UN", script_lock_unlock },
    { "LOCK_NB", script_lock_no_wait },
    { "STREAM_NOTIFY_CONNECT", STREAM_NOTIFY_CONNECT },
    { "STREAM_NOTIFY_AUTH_REQUIRED", STREAM_NOTIFY_AUTH_REQUIRED },
    { "STREAM_NOTIFY_AUTH_RESULT", STREAM_NOTIFY_AUTH_RESULT },
    { "STREAM_NOTIFY_MIME_TYPE_IS", STREAM_NOTIFY_MIME_TYPE_IS },
    { "STREAM_NOTIFY_FILE_SIZE_IS", STREAM_NOTIFY_FILE_SIZE_IS },
    { "STREAM_NOTIFY_REDIRECTED", STREAM_NOTIFY_REDIRECTED },
    { "STREAM_NOTIFY_PROGRESS", STREAM_NOTIFY_PROGRESS },
    { "STREAM_NOTIFY_FAILURE", STREAM_NOTIFY_FAILURE },
    { "STREAM_NOTIFY_COMPLETED", STREAM_NOTIFY_COMPLETED },
    { "STREAM_NOTIFY_RESOLVE", STREAM_NOTIFY_RESOLVE },
    { "STREAM_NOTIFY_SEVERITY_INFO", STREAM_NOTIFY_SEVERITY_INFO },
    { "STREAM_NOTIFY_SEVERITY_WARN", STREAM_NOTIFY_SEVERITY_WARN },
    { "STREAM_NOTIFY_SEVERITY_ERR", STREAM_NOTIFY_SEVERITY_ERR },
    { "STREAM_FILTER_READ", 1 },
    { "STREAM_FILTER_WRITE", 2 },
    { "STREAM_FILTER_ALL", 3 },
    { "STREAM_CLIENT_PERSISTENT", 1 },
    { "STREAM_CLIENT_ASYNC_CONNECT", 2 },
    { "STREAM_CLIENT_CONNECT", 4 },
    { "STREAM_CRYPTO_METHOD_ANY_CLIENT", 127 },
    { "STREAM_CRYPTO_METHOD_SSLv2_CLIENT", 3 },
    { "STREAM_CRYPTO_METHOD_SSLv3_CLIENT", 5 },
    { "STREAM_CRYPTO_METHOD_SSLv23_CLIENT", 57 },
    { "STREAM_CRYPTO_METHOD_TLS_CLIENT", 121 },
    { "STREAM_CRYPTO_METHOD_TLSv1_0_CLIENT", 9 },
    { "STREAM_CRYPTO_METHOD_TLSv1_1_CLIENT", 17 },
    { "STREAM_CRYPTO_METHOD_TLSv1_2_CLIENT", 33 },
    { "STREAM_CRYPTO_METHOD_TLSv1_3_CLIENT", 65 },
    { "STREAM_CRYPTO_METHOD_ANY_SERVER", 126 },
    { "STREAM_CRYPTO_METHOD_SSLv2_SERVER", 2 },
    { "STREAM_CRYPTO_METHOD_SSLv3_SERVER", 4 },
    { "STREAM_CRYPTO_METHOD_SSLv23_SERVER", 120 },
    { "STREAM_CRYPTO_METHOD_TLS_SERVER", 120 },
    { "STREAM_CRYPTO_METHOD_TLSv1_0_SERVER", 8 },
    { "STREAM_CRYPTO_METHOD_TLSv1_1_SERVER", 16 },
    { "STREAM_CRYPTO_METHOD_TLSv1_2_SERVER", 32 },
    { "STREAM_CRYPTO_METHOD_TLSv1_3_SERVER", 64 },
    { "STREAM_CRYPTO_PROTO_SSLv3", 4 },
    { "STREAM_CRYPTO_PROTO_TLSv1_0", 8 },
    { "STREAM_CRYPTO_PROTO_TLSv1_1", 16 },
    { "STREAM_CRYPTO_PROTO_TLSv1_2", 32 },
    { "STREAM_CRYPTO_PROTO_TLSv1_3", 64 },
    { "STREAM_SHUT_RD", SHUT_RD },
    { "STREAM_SHUT_WR", SHUT_WR },
    { "STREAM_SHUT_RDWR", SHUT_RDWR },
    { "STREAM_PF_INET", PF_INET },
    { "STREAM_PF_INET6", PF_INET6 },
    { "STREAM_PF_UNIX", PF_UNIX },
    { "STREAM_IPPROTO_IP", IPPROTO_IP },
    { "STREAM_IPPROTO_TCP", IPPROTO_TCP },
    { "STREAM_IPPROTO_UDP", IPPROTO_UDP },
    { "STREAM_IPPROTO_ICMP", IPPROTO_ICMP },
    { "STREAM_IPPROTO_RAW", IPPROTO_RAW },
    { "STREAM_SOCK_STREAM", SOCK_STREAM },
    { "STREAM_SOCK_DGRAM", SOCK_DGRAM },
    { "STREAM_SOCK_RAW", SOCK_RAW },
    { "STREAM_SOCK_SEQPACKET", SOCK_SEQPACKET },
    { "STREAM_SOCK_RDM", SOCK_RDM },
    { "STREAM_PEEK", STREAM_PEEK },
    { "STREAM_OOB", STREAM_OOB },
    { "STREAM_SERVER_BIND", STREAM_XPORT_BIND },
    { "STREAM_SERVER_LISTEN", STREAM_XPORT_LISTEN },
    { "FILE_USE_INCLUDE_PATH", 1 },
    { "FILE_IGNORE_NEW_LINES", 2 },
    { "FILE_SKIP_EMPTY_LINES", 4 },
    { "FILE_APPEND", 8 },
    { "FILE_NO_DEFAULT_CONTEXT", 16 },
    { "FILE_TEXT", 0 },
    { "FILE_BINARY", 0 },
    { "FNM_NOESCAPE", FNM_NOESCAPE },
    { "FNM_PATHNAME", FNM_PATHNAME },
    { "FNM_PERIOD", FNM_PERIOD },
    { "FNM_CASEFOLD", FNM_CASEFOLD },
};

const vorn_ini_entry_def directives[] = {
    VORN_INI_FIELD("user_agent", nullptr, VORN_INI_ALL, OnUpdateString, user_agent, file_globals),
    VORN_INI_FIELD("from", nullptr, VORN_INI_ALL, OnUpdateString, from_address, file_globals),
    VORN_INI_FIELD("default_socket_timeout", "60", VORN_INI_ALL, OnUpdateLong, default_socket_timeout, file_globals),
    VORN_INI_BOOLEAN("auto_detect_line_endings", "0", VORN_INI_ALL, auto_detect_line_endings, file_globals),
    {},
};

int context_type;

} // namespace

extern constexpr vorn_function_entry stream_functions[]
    = { fn<"fopen(string $filename, string $mode, bool $use_include_path = false, $context = null)", script::fopen>,
          fn<"fclose($stream): bool", script::fclose>, fn<"popen(string $command, string $mode)", script::popen>,
          fn<"pclose($handle): int", script::pclose>, fn<"tmpfile()", script::tmpfile>, fn<"feof($stream): bool", script::feof>,
          fn<"fgets($stream, ?int $length = null): string|false", script::fgets>, fn<"fgetc($stream): string|false", script::fgetc>,
          fn<"fwrite($stream, string $data, ?int $length = null): int|false", script::fwrite>,
          fn<"fputs($stream, string $data, ?int $length = null): int|false", script::fwrite>, fn<"fflush($stream): bool", script::fflush>,
          fn<"rewind($stream): bool", script::rewind>, fn<"ftell($stream): int|false", script::ftell>,
          fn<"fseek($stream, int $offset, int $whence = SEEK_SET): int", script::fseek>,
          fn<"fread($stream, int $length): string|false", script::fread>, fn<"fpassthru($stream): int", script::fpassthru>,
          fn<"ftruncate($stream, int $size): bool", script::ftruncate>,
          fn<"flock($stream, int $operation, &$would_block = null): bool", script::flock>, {} };

void qel_flock_common(qel_stream* stream, int64_t operation, uint32_t operation_arg_num, qval* would_block, qval* return_value)
{
    constexpr int operations[] = { 0, LOCK_SH, LOCK_EX, LOCK_UN };
    const int64_t wanted = operation & 3;
    if (!wanted) return vorn_argument_value_error(operation_arg_num, "must be one of LOCK_SH, LOCK_EX, or LOCK_UN");
    const stream_hold hold(stream); // what the variable had before may close it
    const reference blocked = { would_block ? would_block->ref : nullptr };
    if (blocked && !blocked.set(int64_t(0))) return;
    const bool no_wait = operation & script_lock_no_wait;
    const bool locked = _qel_stream_set_option(stream, QEL_STREAM_OPTION_LOCKING, operations[wanted] | (no_wait ? LOCK_NB : 0), nullptr) == 0;
    if (!locked && errno == EWOULDBLOCK && blocked) blocked.set(int64_t(1));
    qval_set_bool(return_value, locked);
}

int qel_le_stream_context() { return context_type; }

int qel_file_module_startup(int, int module_number)
{
    context_type
        = vorn_register_list_destructors_ex([](vorn_resource* resource) { qel_stream_context_free(static_cast<qel_stream_context*>(resource->ptr)); },
            nullptr, "stream-context", module_number);
    register_constants(constants, module_number);
    return vorn_register_ini_entries(directives, module_number);
}

int qel_file_request_startup(int, int)
{
    file_globals.default_context = nullptr; // it went with the resources of the last request
    return 0;
}

int qel_file_module_shutdown(int, int)
{
    free(file_globals.host_buffer);
    file_globals.host_buffer = nullptr;
    return 0;
}

/// The same functions for modules that offer them under names of their own.
#define HANDLER(name) VORN_API void qif_##name(vorn_execute_data* frame, qval* return_value);
#define DEFINE_HANDLER(name)                                      \
    void qif_##name(vorn_execute_data* frame, qval* return_value) \
    {                                                             \
        static const vorn_function_entry* const row = [] {        \
            const vorn_function_entry* entry = stream_functions;  \
            while (strcmp(entry->fname, #name) != 0) entry++;     \
            return entry;                                         \
        }();                                                      \
        row->handler(frame, return_value);                        \
    }
#define HANDLERS(X) X(fclose) X(feof) X(fgets) X(fgetc) X(fwrite) X(fflush) X(rewind) X(ftell) X(fseek) X(fread) X(fpassthru)
HANDLERS(HANDLER)
HANDLERS(DEFINE_HANDLER)
