/* Commands run by /bin/sh: their output, and quoting for their arguments. The caller waits until the command has ended. */
#include <ctype.h>
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "ext/standard/commands/commands.h"
#include "main/errors.h"
#include "main/output.h"
#include "main/processes.h"
#include "main/sapi.h"
#include "main/streams/stream.h"

namespace {

constexpr size_t block_size = 4096;

/// The longest command line that the system takes.
size_t longest_command = block_size;

/// The command's output; null when it could not be started. Its resource belongs to the request, should a fatal error leave it behind.
qel_stream* start(const char* command)
{
    FILE* pipe = qel_popen(command, "r");
    return pipe ? _qel_stream_fopen_from_pipe(pipe, "rb") : nullptr;
}

vorn_string* without_blanks_at_end(vorn_string* line)
{
    size_t length = line->len;
    while (length && isspace(static_cast<unsigned char>(line->val[length - 1]))) length--;
    return vorn_string_init(line->val, length, false);
}

void read_lines(qel_stream* output, int mode, qval* array, qval* result)
{
    string_ref last(vorn_empty_string);
    while (const string_ref line = string_ref(qel_stream_get_line_string(output, 0))) {
        if (mode == QEL_EXEC_PRINT) {
            qel_output_write(line->val, line->len);
            if (qel_output_get_level() < 1) sapi_flush();
        }
        last = string_ref(); // lines can be long: two of them at a time
        last = string_ref(without_blanks_at_end(line));
        if (mode != QEL_EXEC_COLLECT) continue;
        qval element;
        qval_set_string(&element, vorn_string_hold(last));
        vorn_hash_next_index_insert(array->arr, &element);
    }
    qval_set_string(result, last.give_away());
}

} // namespace

int qel_exec_module_startup(int, int)
{
    const long limit = sysconf(_SC_ARG_MAX);
    if (limit > 0) longest_command = size_t(limit);
    return 0;
}

int qel_exec(int mode, const char* command, qval* array, qval* result)
{
    qel_stream* output = start(command);
    if (!output) {
        qel_error_docref(nullptr, E_WARNING, "Unable to fork [%s]", command);
        qval_set_bool(result, false);
        return -1;
    }
    {
        // What is printed can reach script code, which can find and close every stream.
        stream_hold hold(output);
        if (mode != QEL_EXEC_PASS_THROUGH)
            read_lines(output, mode, array, result);
        else {
            char block[block_size];
            for (ssize_t length; (length = _qel_stream_read(output, block, sizeof block)) > 0;) qel_output_write(block, size_t(length));
        }
        if (output->flags & QEL_STREAM_FLAG_CLOSE_LATER) return -1;
    }
    return _qel_stream_free(output, QEL_STREAM_FREE_CLOSE);
}

// --- Quoting

namespace {

/// The next character of a text; false for a byte that is none.
bool next_character(const char*& at, const char* end, std::string_view* character)
{
    const int length = mblen(at, size_t(end - at));
    *character = { at, size_t(length > 1 ? length : 1) };
    at += character->size();
    return length >= 0;
}

/// Fatal when it is too long.
void check_length(size_t length, size_t limit, const char* message)
{
    if (length > limit) qel_error_docref(nullptr, E_ERROR, message, longest_command);
}

} // namespace

vorn_string* qel_escape_shell_cmd(const char* command)
{
    const size_t length = strlen(command);
    check_length(length, longest_command - 3, "Command exceeds the allowed length of %zu bytes");
    vorn_string* result = vorn_string_safe_alloc(2, length, 0);
    char* to = result->val;
    const char* closing_quote = nullptr; // where the quote ends that has begun
    std::string_view character;
    for (const char *at = command, *end = command + length; at < end;) {
        const char* start = at;
        if (!next_character(at, end, &character)) continue;
        if (character.size() > 1) {
            to = static_cast<char*>(mempcpy(to, character.data(), character.size()));
            continue;
        }
        bool escape = false;
        if (*start == '\'' || *start == '"') {
            // Only pairs mean what they seem to mean.
            if (closing_quote)
                escape = *closing_quote != *start;
            else
                escape = !(closing_quote = static_cast<const char*>(memchr(at, *start, size_t(end - at))));
            if (closing_quote == start) closing_quote = nullptr;
        } else
            escape = strchr("#&;`|*?~<>^()[]{}$\\\n\xFF", *start) != nullptr;
        if (escape) *to++ = '\\';
        *to++ = *start;
    }
    *to = 0;
    result = vorn_string_resize(result, size_t(to - result->val));
    check_length(result->len, longest_command + 1, "Escaped command exceeds the allowed length of %zu bytes");
    return result;
}

vorn_string* qel_escape_shell_arg(const char* argument)
{
    const size_t length = strlen(argument);
    check_length(length, longest_command - 3, "Argument exceeds the allowed length of %zu bytes");
    vorn_string* result = vorn_string_safe_alloc(4, length, 2);
    char* to = result->val;
    *to++ = '\'';
    for (const char* at = argument; *at; at++) {
        if (*at == '\'')
            to = static_cast<char*>(mempcpy(to, "'\\''", 4));
        else
            *to++ = *at;
    }
    *to++ = '\'';
    *to = 0;
    result = vorn_string_resize(result, size_t(to - result->val));
    check_length(result->len, longest_command + 1, "Escaped argument exceeds the allowed length of %zu bytes");
    return result;
}

// --- Functions of scripts

namespace {

bool is_command(path command)
{
    if (!command.string->len) vorn_argument_value_error(1, "cannot be empty");
    return command.string->len != 0;
}

template <int Mode> void run_and_print(path command, reference result_code, qval* return_value)
{
    if (!is_command(command)) return;
    const int status = qel_exec(Mode, command, nullptr, return_value);
    if (result_code) result_code.set(int64_t(status));
}

/// Lines are appended to what the variable holds when the command has ended, since anything can have happened to it in between.
void run(path command, reference output, reference result_code, qval* return_value)
{
    if (!is_command(command)) return;
    qval lines;
    int status;
    if (!output)
        status = qel_exec(QEL_EXEC_LAST_LINE, command, nullptr, return_value);
    else {
        if (output.value()->type != QVAL_TYPE_ARRAY && !output.set(vorn_new_array(0))) return;
        qval_set_new_array(&lines, 0);
        status = qel_exec(QEL_EXEC_COLLECT, command, &lines, return_value);
        qval* variable = output.value();
        if (variable->type == QVAL_TYPE_ARRAY) {
            vorn_array* array = vorn_array_separate(variable);
            for (vorn_element element : elements(lines.arr)) {
                qval line;
                qval_copy(&line, &element.val);
                vorn_hash_next_index_insert(array, &line);
            }
        }
        qval_release(&lines);
    }
    if (result_code) result_code.set(int64_t(status));
}

void run_for_output(path command, qval* return_value)
{
    if (!is_command(command)) return;
    qel_stream* output = start(command);
    if (!output) {
        qel_error_docref(nullptr, E_WARNING, "Unable to execute '%s'", command.string->val);
        qval_set_bool(return_value, false);
        return;
    }
    vorn_string* text = _qel_stream_copy_to_mem(output, QEL_STREAM_COPY_ALL, 0);
    _qel_stream_free(output, QEL_STREAM_FREE_CLOSE);
    if (text && text->len)
        qval_set_string(return_value, text);
    else if (text)
        vorn_string_release(text);
}

vorn_string* escape_command(path command) { return qel_escape_shell_cmd(command); }
vorn_string* escape_argument(path argument) { return qel_escape_shell_arg(argument); }

bool change_priority(int64_t difference)
{
    errno = 0;
    [[maybe_unused]] const int priority = nice(int(difference)); // -1 can be the new priority
    if (!errno) return true;
    qel_error_docref(nullptr, E_WARNING, "Only a super user may attempt to increase the priority of a process");
    return false;
}

} // namespace

extern constexpr vorn_function_entry command_functions[] = {
    fn<"exec(string $command, &$output = null, &$result_code = null): string|false", run>,
    fn<"system(string $command, &$result_code = null): string|false", run_and_print<QEL_EXEC_PRINT>>,
    fn<"passthru(string $command, &$result_code = null): ?bool", run_and_print<QEL_EXEC_PASS_THROUGH>>,
    fn<"escapeshellcmd(string $command): string", escape_command>,
    fn<"escapeshellarg(string $arg): string", escape_argument>,
    fn<"shell_exec(string $command): string|false|null", run_for_output>,
    fn<"proc_nice(int $priority): bool", change_priority>,
    {},
};
