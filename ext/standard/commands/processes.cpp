/* proc_open(): a child process with descriptors of the script's choice, and its end.

   The record of a process is a resource before anything is opened, so that an error at any point lets go of all descriptors. What is given
   back through a reference is set before there is a child. Nothing of the engine runs between the fork and the child's own program. */
#include <errno.h>
#include <fcntl.h>
#include <pty.h>
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/smart_str.h"
#include "ext/standard/arrays/elements.h"
#include "ext/standard/commands/commands.h"
#include "ext/standard/files/files.h"
#include "main/errors.h"
#include "main/network.h"
#include "main/processes.h"
#include "main/streams/globals.h"

namespace {

int process_type;

/// One descriptor of the child. -1: there is none.
struct descriptor {
    int index; // its number in the child
    int child_end;
    int parent_end; // owned by the stream as soon as there is one
    const char* mode; // of the parent's stream; null: it is a socket
    vorn_resource* stream; // the parent's, held
};

/// In request memory, like everything it points to.
struct process {
    pid_t child; // 0: not started
    bool ended; // its id can be that of another process by now
    int status; // as the system told it last; -1: not at all
    vorn_string* command; // or the program's name
    int terminal, terminal_slave;
    size_t count;
    descriptor* descriptors;
};

void close_descriptor(int& descriptor)
{
    if (descriptor != -1) close(descriptor);
    descriptor = -1;
}

/// What the parent has no use for once the child runs.
void close_child_ends(process* process)
{
    close_descriptor(process->terminal);
    close_descriptor(process->terminal_slave);
    for (size_t i = 0; i < process->count; i++) close_descriptor(process->descriptors[i].child_end);
}

/// -1 when the process goes on, or cannot be waited for.
int exit_status_of(const process* process)
{
    const int status = process->ended ? process->status : processes::wait_for(process->child, file_globals.pclose_wait);
    return status >= 0 && WIFEXITED(status) ? WEXITSTATUS(status) : status;
}

/// The pipes are closed first: a child that reads from one ends then.
void end_process(vorn_resource* resource)
{
    auto* process = static_cast<struct process*>(resource->ptr);
    close_child_ends(process);
    for (size_t i = 0; i < process->count; i++) {
        descriptor& descriptor = process->descriptors[i];
        if (!descriptor.stream)
            close_descriptor(descriptor.parent_end);
        else {
            vorn_list_close(descriptor.stream);
            vorn_list_delete(descriptor.stream);
        }
    }
    file_globals.pclose_ret = process->child ? exit_status_of(process) : -1;
    vorn_string_release_if_any(process->command);
    if (process->descriptors) _efree(process->descriptors);
    _efree(process);
}

// --- The command and its environment: texts that end with null

struct text_list {
    vorn_string** texts;
    char** pointers; // into the texts, for the system

    explicit text_list(size_t size)
        : texts(static_cast<vorn_string**>(_safe_emalloc(size + 1, sizeof(vorn_string*), 0)))
        , pointers(static_cast<char**>(_safe_emalloc(size + 1, sizeof(char*), 0)))
    {
        *pointers = nullptr;
    }
    text_list(const text_list&) = delete;
    ~text_list()
    {
        while (count) vorn_string_release(texts[--count]);
        _efree(texts);
        _efree(pointers);
    }
    void add(vorn_string* text)
    {
        texts[count] = text;
        pointers[count++] = text->val;
        pointers[count] = nullptr;
    }

private:
    size_t count = 0;
};

/// False after throwing.
bool read_command(text_list& arguments, vorn_array* command)
{
    int number = 0;
    for (vorn_element element : elements(command)) {
        vorn_string* argument = qval_try_get_string_func(&element.val);
        if (!argument) return false;
        arguments.add(argument);
        number++;
        if (strlen(argument->val) != argument->len) {
            vorn_value_error("Command array element %d contains a null byte", number);
            return false;
        }
    }
    return true;
}

bool read_environment(text_list& environment, vorn_array* variables)
{
    for (vorn_element element : elements(variables)) {
        string_ref value(qval_try_get_string_func(&element.val));
        if (!value) return false;
        if (!value->len) continue;
        const bool has_name = element.key && element.key->len;
        environment.add(has_name ? vorn_string_concat3(element.key->val, element.key->len, "=", 1, value->val, value->len) : value.give_away());
    }
    return true;
}

// --- Descriptors. Functions return false after a warning or after throwing.

bool duplicate(int source, descriptor& target)
{
    target.child_end = fcntl(source, F_DUPFD_CLOEXEC, 0);
    if (target.child_end != -1) return true;
    qel_error_docref(nullptr, E_WARNING, "Failed to dup() for descriptor %ld: %s", long(target.index), strerror(errno));
    return false;
}

/// An element of a specification as text; null after throwing.
vorn_string* part_of(vorn_array* specification, uint64_t position, const char* name)
{
    qval* value = vorn_hash_index_find(specification, position);
    if (value) return qval_try_get_string_func(value);
    vorn_value_error("Missing %s", name);
    return nullptr;
}

bool open_pipe(descriptor& target, vorn_array* specification)
{
    const string_ref mode(part_of(specification, 1, "mode parameter for 'pipe'"));
    if (!mode) return false;
    const bool child_writes = mode->val[0] == 'w';
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) {
        qel_error_docref(nullptr, E_WARNING, "Unable to create pipe %s", strerror(errno));
        return false;
    }
    target.child_end = ends[child_writes];
    target.parent_end = ends[!child_writes];
    target.mode = child_writes ? "r" : "w";
    return true;
}

bool open_socket(descriptor& target)
{
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
        qel_error_docref(nullptr, E_WARNING, "Unable to create socket pair: %s", strerror(errno));
        return false;
    }
    target.parent_end = ends[0];
    target.child_end = ends[1];
    return true;
}

/// All of a call share one terminal.
bool open_terminal(process* process, descriptor& target)
{
    if (process->terminal == -1) {
        if (openpty(&process->terminal, &process->terminal_slave, nullptr, nullptr, nullptr) != 0) {
            qel_error_docref(nullptr, E_WARNING, "Could not open PTY (pseudoterminal): %s", strerror(errno));
            return false;
        }
        for (const int end : { process->terminal, process->terminal_slave }) fcntl(end, F_SETFD, FD_CLOEXEC);
    }
    if (!duplicate(process->terminal_slave, target)) return false;
    target.parent_end = fcntl(process->terminal, F_DUPFD_CLOEXEC, 0);
    target.mode = "r+";
    return target.parent_end != -1;
}

bool open_file(descriptor& target, vorn_array* specification)
{
    const string_ref name(part_of(specification, 1, "file name parameter for 'file'"));
    if (!name) return false;
    if (strlen(name->val) != name->len) {
        vorn_argument_value_error(2, "must not contain any null bytes");
        return false;
    }
    const string_ref mode(part_of(specification, 2, "mode parameter for 'file'"));
    qel_stream* stream
        = mode ? _qel_stream_open_wrapper_ex(name->val, mode->val, QEL_OPEN_REPORT_ERRORS | QEL_OPEN_WILL_CAST, nullptr, nullptr) : nullptr;
    int file = -1;
    if (!stream || _qel_stream_cast(stream, QEL_STREAM_AS_FD | QEL_STREAM_CAST_RELEASE, reinterpret_cast<void**>(&file), 1) != 0) return false;
    target.child_end = file;
    return true;
}

bool open_null_device(descriptor& target)
{
    target.child_end = open("/dev/null", O_RDWR | O_CLOEXEC);
    if (target.child_end != -1) return true;
    qel_error_docref(nullptr, E_WARNING, "Failed to open /dev/null: %s", strerror(errno));
    return false;
}

bool redirect(const process* process, descriptor& target, vorn_array* specification)
{
    qval* number = vorn_hash_index_find(specification, 1);
    if (!number) {
        vorn_value_error("Missing redirection target");
        return false;
    }
    number = qval_deref(number);
    if (number->type != QVAL_TYPE_LONG) {
        vorn_value_error("Redirection target must be of type int, %s given", vorn_qval_type_name(number));
        return false;
    }
    for (const descriptor* other = process->descriptors; other < &target; other++)
        if (other->index == number->lval) return duplicate(other->child_end, target);
    if (number->lval >= STDIN_FILENO && number->lval <= STDERR_FILENO) return duplicate(int(number->lval), target);
    qel_error_docref(nullptr, E_WARNING, "Redirection target %d not found", int(number->lval));
    return false;
}

bool open_by_specification(process* process, descriptor& target, vorn_array* specification)
{
    const string_ref kind(part_of(specification, 0, "handle qualifier"));
    if (!kind) return false;
    const auto is = [&](const char* name) { return !strcmp(kind->val, name); };
    if (is("pipe")) return open_pipe(target, specification);
    if (is("file")) return open_file(target, specification);
    if (is("redirect")) return redirect(process, target, specification);
    if (is("null")) return open_null_device(target);
    if (is("pty")) return open_terminal(process, target);
    if (is("socket")) return open_socket(target);
    qel_error_docref(nullptr, E_WARNING, "%s is not a valid descriptor spec/mode", kind->val);
    return false;
}

bool open_descriptor(process* process, descriptor& target, qval* value)
{
    if (value->type == QVAL_TYPE_RESOURCE) {
        qel_stream* stream = files::stream_of(value->res);
        int source;
        return stream && _qel_stream_cast(stream, QEL_STREAM_AS_FD, reinterpret_cast<void**>(&source), 1) == 0 && duplicate(source, target);
    }
    if (value->type != QVAL_TYPE_ARRAY) {
        vorn_argument_value_error(2, "must only contain arrays and streams");
        return false;
    }
    return open_by_specification(process, target, array_ref(vorn_array_hold(value->arr)));
}

bool open_descriptors(process* process, vorn_array* specifications)
{
    process->descriptors = static_cast<descriptor*>(_safe_emalloc(specifications->element_count + 1, sizeof(descriptor), 0));
    for (vorn_element element : elements(specifications)) {
        if (element.key) {
            vorn_argument_value_error(2, "must be an integer indexed array");
            return false;
        }
        descriptor& target = process->descriptors[process->count];
        target = { element.h <= INT32_MAX ? int(element.h) : -1, -1, -1, nullptr, nullptr };
        process->count++;
        if (!open_descriptor(process, target, qval_deref(&element.val))) return false;
    }
    return true;
}

/// The parent's ends as streams, by the child's numbers.
vorn_array* make_streams(process* process)
{
    vorn_array* streams = vorn_new_array(0);
    for (size_t i = 0; i < process->count; i++) {
        descriptor& descriptor = process->descriptors[i];
        if (descriptor.parent_end == -1) continue;
        const int end = std::exchange(descriptor.parent_end, -1); // when memory runs out in there, it has been closed
        qel_stream* stream
            = descriptor.mode ? _qel_stream_fopen_from_fd(end, descriptor.mode, nullptr) : _qel_stream_sock_open_from_socket(end, nullptr);
        descriptor.parent_end = end;
        if (!stream) continue;
        stream->flags |= QEL_STREAM_FLAG_NO_SEEK;
        qval value;
        qval_set_resource(&value, files::hand_out(stream));
        descriptor.stream = value.res;
        descriptor.stream->header.refcount++;
        vorn_hash_index_update(streams, uint64_t(descriptor.index), &value);
    }
    return streams;
}

// --- The child

/// One write, whatever becomes of it: the engine's own ways to report something could end up in the script, a second time.
[[noreturn]] void give_up(const char* message, const char* name = "")
{
    char line[256];
    const int length = snprintf(line, sizeof line, "proc_open(): %s%.120s: %s\n", message, name, strerror(errno));
    [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, line, size_t(length));
    _exit(127);
}

/// Puts the descriptors in their places. All of them go out of the way first: one can stand where another belongs.
void arrange(process* process)
{
    int highest = 0;
    for (size_t i = 0; i < process->count; i++) {
        descriptor& descriptor = process->descriptors[i];
        if (descriptor.parent_end != -1) close(descriptor.parent_end);
        if (descriptor.index > highest) highest = descriptor.index;
    }
    const auto fail = [](const descriptor& descriptor) {
        const int error = errno;
        char message[100];
        snprintf(
            message, sizeof message, "Unable to copy file descriptor %d (for pipe) into file descriptor %d", descriptor.child_end, descriptor.index);
        errno = error;
        give_up(message);
    };
    for (size_t i = 0; i < process->count; i++) {
        descriptor& descriptor = process->descriptors[i];
        const int moved = fcntl(descriptor.child_end, F_DUPFD_CLOEXEC, highest + 1);
        if (moved == -1) fail(descriptor);
        close(descriptor.child_end);
        descriptor.child_end = moved;
    }
    for (size_t i = 0; i < process->count; i++)
        if (dup2(process->descriptors[i].child_end, process->descriptors[i].index) == -1) fail(process->descriptors[i]);
}

[[noreturn]] void run_child(process* process, const char* directory, char** arguments, char** environment)
{
    arrange(process);
    for (int number : processes::signals_of_writes) signal(number, SIG_DFL);
    if (directory && *directory && chdir(directory) != 0) give_up("Cannot change to the working directory ", directory);
    if (environment) environ = environment;
    if (arguments)
        execvp(*arguments, arguments);
    else
        execl("/bin/sh", "sh", "-c", process->command->val, nullptr);
    give_up("Exec failed: ", arguments ? *arguments : "/bin/sh");
}

// --- Functions of scripts

/// Fills the record and starts the child; false after a warning or after throwing.
bool start(process* process, qval* command, vorn_array* descriptors, reference pipes, const char* directory, vorn_array* variables)
{
    const bool is_list = command->type == QVAL_TYPE_ARRAY;
    const still_array words(is_list ? command->arr : VORN_EMPTY_ARRAY), settings(variables ? variables : VORN_EMPTY_ARRAY);
    if (is_list && !words->element_count) {
        vorn_argument_value_error(1, "must have at least one element");
        return false;
    }
    text_list arguments(words->element_count), environment(settings->element_count);
    if (!read_command(arguments, words) || !read_environment(environment, settings)) return false;
    process->command = is_list ? vorn_string_hold(arguments.texts[0]) : vorn_string_hold(command->str);
    if (!open_descriptors(process, still_array(descriptors)) || executor_globals.exception) return false;
    if (!pipes.set(make_streams(process)) || executor_globals.exception) return false;
    processes::forget_ended();
    const pid_t child = fork();
    if (child == 0) run_child(process, directory, is_list ? arguments.pointers : nullptr, variables ? environment.pointers : nullptr);
    if (child == -1) {
        qel_error_docref(nullptr, E_WARNING, "Fork failed: %s", strerror(errno));
        return false;
    }
    process->child = child;
    processes::have_started(child);
    close_child_ends(process);
    return true;
}

vorn_resource* open_process(qval* command, vorn_array* descriptors, reference pipes, std::optional<path> directory, vorn_array* environment,
    [[maybe_unused]] vorn_array* options)
{
    if (command->type == QVAL_TYPE_STRING && strlen(command->str->val) != command->str->len) {
        vorn_argument_value_error(1, "must not contain any null bytes");
        return nullptr;
    }
    auto* process = static_cast<struct process*>(_emalloc(sizeof(struct process)));
    *process
        = { .child = 0, .ended = false, .status = -1, .command = nullptr, .terminal = -1, .terminal_slave = -1, .count = 0, .descriptors = nullptr };
    vorn_resource* resource = vorn_register_resource(process, process_type);
    if (start(process, command, descriptors, pipes, directory ? directory->string->val : nullptr, environment)) return resource;
    vorn_list_close(resource);
    vorn_list_delete(resource);
    return nullptr;
}

/// Null after throwing. Script code can get hold of a process that is only being started.
process* process_of(vorn_resource* resource)
{
    auto* process = static_cast<struct process*>(vorn_fetch_resource(resource, "process", process_type));
    if (!process || process->child) return process;
    vorn_type_error("supplied resource is not a valid process resource");
    return nullptr;
}

int64_t close_process(vorn_resource* resource)
{
    if (!process_of(resource)) return 0;
    const temporarily waits(file_globals.pclose_wait, 1);
    vorn_list_close(resource);
    return file_globals.pclose_ret;
}

bool terminate_process(vorn_resource* resource, int64_t signal)
{
    const process* process = process_of(resource);
    return process && !process->ended && kill(process->child, int(signal)) == 0;
}

void describe_process(vorn_resource* resource, qval* result)
{
    process* process = process_of(resource);
    if (!process) return;
    int& status = process->status;
    if (!process->ended) {
        status = -1; // neither of the three
        process->ended = processes::ask_for(process->child, &status, WNOHANG | WUNTRACED) == -1 || WIFEXITED(status) || WIFSIGNALED(status);
    }
    const bool exited = WIFEXITED(status), signaled = WIFSIGNALED(status), stopped = WIFSTOPPED(status);
    qval_set_new_array(result, 8);
    add_assoc_string(result, "command", process->command->val);
    add_assoc_long(result, "pid", process->child);
    add_assoc_bool(result, "running", !process->ended);
    add_assoc_bool(result, "signaled", signaled);
    add_assoc_bool(result, "stopped", stopped);
    add_assoc_long(result, "exitcode", exited ? WEXITSTATUS(status) : -1);
    add_assoc_long(result, "termsig", signaled ? WTERMSIG(status) : 0);
    add_assoc_long(result, "stopsig", stopped ? WSTOPSIG(status) : 0);
}

} // namespace

int qel_proc_open_module_startup(int, int module_number)
{
    process_type = vorn_register_list_destructors_ex(end_process, nullptr, "process", module_number);
    return 0;
}

int qel_proc_open_request_shutdown(int, int)
{
    processes::forget_ended();
    return 0;
}

extern constexpr vorn_function_entry child_process_functions[] = {
    fn<"proc_open(array|string $command, array $descriptor_spec, &$pipes, ?string $cwd = null, ?array $env_vars = null, ?array $options = null)",
        open_process>,
    fn<"proc_close($process): int", close_process>,
    fn<"proc_terminate($process, int $signal = 15): bool", terminate_process>,
    fn<"proc_get_status($process): array", describe_process>,
    {},
};
