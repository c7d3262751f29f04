/* Running scripts on the command line: what is to be run and how, and the front end that connects the runtime with the terminal.

   There is one request in the whole process. Its output goes to standard output by write(), past the C library's buffer. */
#include <errno.h>
#include <poll.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include <initializer_list>

#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/modules.h"
#include "Vorn/api/paths.h"
#include "Vorn/api/print.h"
#include "Vorn/api/properties.h"
#include "Vorn/compiler/auto_globals.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/language/highlight.h"
#include "Vorn/language/source.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/store.h"
#include "ext/standard/core/info.h"
#include "main/config_files.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/lifecycle.h"
#include "main/options.h"
#include "main/output.h"
#include "main/request_variables.h"
#include "main/services.h"
#include "main/streams/globals.h"
#include "main/streams/stream.h"
#include "sapi/cli/cli.h"

// --- The front end

namespace {

qel_cli_shell_callbacks shell;

/// What $_SERVER says about the script.
const char* self_name = "";
const char* script_name = "";

int start(sapi_module_record* record) { return qel_module_startup(record, nullptr, 0) == -1 ? -1 : 0; }

int end_request()
{
    fflush(stdout);
    if (sapi_globals.request.argv0) free(sapi_globals.request.argv0);
    sapi_globals.request.argv0 = nullptr;
    return 0;
}

/// A reader that has gone away knows what it has got; a file would just be shorter.
void report_lost_output()
{
    static bool is_told;
    if (!is_told && errno != EPIPE && errno != EBADF) fprintf(stderr, "Cannot write the output: %s\n", strerror(errno));
    is_told = true;
}

size_t write_output(const char* bytes, size_t length)
{
    if (!length) return 0;
    if (shell.unbuffered_write) {
        const size_t taken = shell.unbuffered_write(bytes, length);
        if (taken != size_t(-1)) return taken;
    }
    size_t written = 0;
    while (written < length) {
        const ptrdiff_t result = sapi_cli_single_write(bytes + written, length - written);
        if (result < 0) {
            report_lost_output();
            executor_globals.exit_status = 255;
            qel_handle_aborted_connection();
            break;
        }
        written += size_t(result);
    }
    return written;
}

void flush_output(void*)
{
    if (fflush(stdout) == EOF && errno != EBADF) qel_handle_aborted_connection();
}

int drop_header(sapi_header*, int, sapi_header_list*) { return 0; }
int send_no_headers(sapi_header_list*) { return SAPI_HEADER_SENT_SUCCESSFULLY; }
void log_message(const char* message, int) { fprintf(stderr, "%s\n", message); }

void register_server_variables(qval* array)
{
    qel_import_environment_variables(array);
    const struct {
        const char *name, *value;
    } variables[] = { { "QEL_SELF", self_name }, { "SCRIPT_NAME", self_name }, { "SCRIPT_FILENAME", script_name }, { "PATH_TRANSLATED", script_name },
        { "DOCUMENT_ROOT", "" } };
    for (const auto& variable : variables)
        register_request_variable(SAPI_SOURCE_SERVER, variable.name, variable.value, strlen(variable.value), array);
}

} // namespace

sapi_module_record cli_module_record = {
    .name = "cli",
    .pretty_name = "Command Line Interface",
    .startup = start,
    .shutdown = qel_module_shutdown_wrapper,
    .deactivate = end_request,
    .write_unbuffered = write_output,
    .flush = flush_output,
    .report_error = vorn_error,
    .header_handler = drop_header,
    .send_headers = send_no_headers,
    .register_server_variables = register_server_variables,
    .log_message = log_message,
};

qel_cli_shell_callbacks* qel_cli_get_shell_callbacks() { return &shell; }

ptrdiff_t sapi_cli_single_write(const char* bytes, size_t length)
{
    if (shell.write) shell.write(bytes, length);
    for (;;) {
        const ptrdiff_t written = write(STDOUT_FILENO, bytes, length);
        if (written > 0 || (errno != EAGAIN && errno != EINTR)) return written;
        pollfd output = { STDOUT_FILENO, POLLOUT, 0 };
        if (errno == EAGAIN && poll(&output, 1, int(file_globals.default_socket_timeout * 1000)) < 0 && errno != EINTR) return written;
    }
}

// --- The command line

namespace {

enum class run_mode { standard, highlight, lint, strip, direct_code, input_lines, reflect, extension_configuration, ini_files };

/// What the command line asks for, and what the request holds for it. It outlives fatal errors.
struct command {
    run_mode mode;
    bool interactive;
    bool hide_arguments;
    bool request_started;
    char* script_file;
    char* code;
    char* begin_code;
    char* line_code;
    char* end_code;
    char* subject; // of a query
    const char* reflection_class;
    const char* error; // the last one found
    char real_path[VORN_MAX_PATH]; // of the script; empty when unknown
    vorn_file_handle handle;
    const vorn_resource* input; // STDIN, which the script may close
};

constexpr const char* either = "Either execute direct code, process stdin or use a file.\n";
constexpr const char* standard_input_name = "Standard input code";

bool runs_code(const command& command) { return command.mode == run_mode::direct_code || command.mode == run_mode::input_lines; }

/// -B, -E, -R and -F say what to do with the lines of standard input.
void take_for_lines(command& command, char** place, char* value, bool taken, const char* twice)
{
    if (command.mode == run_mode::input_lines && taken)
        command.error = twice;
    else if (command.mode != run_mode::standard && command.mode != run_mode::input_lines)
        command.error = either;
    else {
        command.mode = run_mode::input_lines;
        *place = value;
    }
}

void take_direct_code(command& command, char* code)
{
    if (command.mode == run_mode::direct_code)
        command.error = "You can use -r only once.\n";
    else if (command.mode != run_mode::standard || command.interactive)
        command.error = either;
    else {
        command.mode = run_mode::direct_code;
        command.code = code;
    }
}

void take_query(command& command, run_mode mode, char* subject, const char* reflection_class = nullptr)
{
    command.mode = mode;
    command.subject = subject;
    command.reflection_class = reflection_class;
}

void take_option(command& command, int option, char* value)
{
    switch (option) {
    case 'a':
        if (command.mode == run_mode::standard)
            command.interactive = true;
        else if (!command.interactive)
            command.error = either;
        break;
    case 'B':
    case 'E':
        if (command.interactive)
            command.error = either;
        else if (option == 'B')
            take_for_lines(command, &command.begin_code, value, command.begin_code, "You can use -B only once.\n");
        else
            take_for_lines(command, &command.end_code, value, command.end_code, "You can use -E only once.\n");
        break;
    case 'R':
    case 'F':
        take_for_lines(command, option == 'R' ? &command.line_code : &command.script_file, value, command.line_code || command.script_file,
            "You can use -R or -F only once.\n");
        break;
    case 'f':
        if (runs_code(command))
            command.error = either;
        else if (command.script_file)
            command.error = "You can use -f only once.\n";
        else
            command.script_file = value;
        break;
    case 'r': take_direct_code(command, value); break;
    case 'l':
        if (command.mode == run_mode::standard) command.mode = run_mode::lint;
        break;
    case 's':
        if (runs_code(command))
            command.error = "Source highlighting only works for files.\n";
        else
            command.mode = run_mode::highlight;
        break;
    case 'w':
        if (runs_code(command))
            command.error = "Source stripping only works for files.\n";
        else
            command.mode = run_mode::strip;
        break;
    case 'H': command.hide_arguments = true; break;
    case 'z': vorn_load_extension(value); break;
    case OPTION_REFLECT_FUNCTION:
        take_query(command, run_mode::reflect, value, strstr(value, "::") ? "reflectionmethod" : "reflectionfunction");
        break;
    case OPTION_REFLECT_CLASS: take_query(command, run_mode::reflect, value, "reflectionclass"); break;
    case OPTION_REFLECT_EXTENSION: take_query(command, run_mode::reflect, value, "reflectionextension"); break;
    case OPTION_REFLECT_VORN_EXTENSION: take_query(command, run_mode::reflect, value, "reflectionvornextension"); break;
    case OPTION_EXTENSION_CONFIGURATION: take_query(command, run_mode::extension_configuration, value); break;
    case OPTION_SHOW_INI_FILES: command.mode = run_mode::ini_files; break;
    }
}

// --- Queries that run no script

void print_version()
{
    qel_printf(
        "QEL %s (%s) (built: %s) ( NTS )\nCopyright (c) The Qel developers\n%s", QEL_VERSION, sapi_module.name, qel_build_date, get_vorn_version());
}

/// Shows what a class of the module "Reflection" says about the subject. Runs script code.
void reflect(const command& command)
{
    const char* name = command.reflection_class;
    auto* ce = static_cast<vorn_class_entry*>(vorn_hash_str_find_ptr(executor_globals.class_table, name, strlen(name)));
    if (!ce) {
        qel_printf("Extension '%s' not present.\n", "Reflection");
        executor_globals.exit_status = 1;
        return;
    }
    vorn_execute_data frame = {}; // nothing can be thrown outside of a frame
    executor_globals.current_execute_data = &frame;
    qval object, subject;
    object_init_ex(&object, ce);
    qval_set_text(&subject, command.subject);
    vorn_call_known_function(ce->constructor, object.obj, ce, nullptr, 1, &subject, nullptr);
    if (vorn_object* exception = executor_globals.exception) {
        executor_globals.exception = nullptr;
        qval unused;
        qval* message = vorn_read_property(vorn_get_exception_base(exception), exception, VORN_LITERAL("message"), false, &unused);
        qel_printf("Exception: %s\n", message->str->val);
        vorn_object_release(exception);
        executor_globals.exit_status = 1;
    } else {
        vorn_print_qval(&object, 0);
        qel_write("\n", 1);
    }
    qval_release(&object);
    qval_release(&subject);
    executor_globals.current_execute_data = nullptr;
}

void print_extension_configuration(const char* name)
{
    if (void* module = vorn_hash_str_find_ptr_lc(&module_registry, name, strlen(name)))
        qel_info_print_module(static_cast<vorn_module_entry*>(module));
    else if (!strcmp(name, "main"))
        display_ini_entries(nullptr);
    else {
        qel_printf("Extension '%s' not present.\n", name);
        executor_globals.exit_status = 1;
    }
}

void print_ini_files()
{
    const auto or_none = [](const char* text) { return text ? text : "(none)"; };
    qel_printf("Configuration File (qel.ini) Path: %s\n", qel_config_file_path);
    qel_printf("Loaded Configuration File:         %s\n", or_none(qel_ini_opened_path));
    qel_printf("Scan for additional .ini files in: %s\n", or_none(qel_ini_scanned_path));
    qel_printf("Additional .ini files parsed:      %s\n", or_none(qel_ini_scanned_files));
}

// --- Scripts

/// False after a message.
bool open_script(vorn_file_handle* handle, const char* name)
{
    FILE* file = fopen(name, "rb");
    struct stat status;
    if (file && fstat(fileno(file), &status) == 0 && S_ISDIR(status.st_mode)) { // opens, but there is nothing to read
        fclose(file);
        file = nullptr;
    }
    if (!file) {
        qel_printf("Could not open input file: %s\n", name);
        return false;
    }
    vorn_stream_init_fp(handle, file, name);
    handle->primary_script = true;
    return true;
}

/// STDIN, STDOUT and STDERR: all of them or none.
void register_standard_streams(command& command)
{
    const struct {
        const char *url, *mode, *constant;
    } rows[] = { { "qel://stdin", "rb", "STDIN" }, { "qel://stdout", "wb", "STDOUT" }, { "qel://stderr", "wb", "STDERR" } };
    qel_stream* streams[3];
    for (int i = 0; i < 3; i++) {
        streams[i] = _qel_stream_open_wrapper_ex(rows[i].url, rows[i].mode, 0, nullptr, nullptr);
        if (streams[i]) continue;
        while (i--) _qel_stream_free(streams[i], QEL_STREAM_FREE_CLOSE);
        return;
    }
    for (int i = 0; i < 3; i++) {
        streams[i]->exposed = true;
        vorn_constant constant;
        qval_set_resource(&constant.value, streams[i]->res);
        vorn_constant_set_flags(&constant, 0, 0);
        constant.name = vorn_string_init_interned(rows[i].constant, strlen(rows[i].constant), false);
        vorn_register_constant(&constant);
    }
    command.input = streams[0]->res;
}

void set_global(const char* name, qval* value) { vorn_hash_str_update_ind(&executor_globals.symbol_table, name, strlen(name), value); }

/// Null at the end of the input. Reading also stops early: for a signal, or because the input does not block.
vorn_string* next_line(qel_stream* input)
{
    smart_str line = {};
    for (;;) {
        errno = 0;
        if (vorn_string* piece = qel_stream_get_line_string(input, 0)) {
            smart_str_append(&line, piece);
            vorn_string_release(piece);
        }
        const bool is_complete = line.s && line.s->val[line.s->len - 1] == '\n';
        if (is_complete || (errno != EAGAIN && errno != EINTR) || _qel_stream_eof(input)) return line.s ? smart_str_extract(&line) : nullptr;
        pollfd entry = { STDIN_FILENO, POLLIN, 0 };
        poll(&entry, 1, -1);
    }
}

/// Runs the code or the file of the command line once for each line of standard input.
void process_lines(command& command)
{
    if (command.begin_code) vorn_eval_string_ex(command.begin_code, nullptr, "Command line begin code", true);
    for (int64_t number = 1; executor_globals.exit_status == 0 && command.input && command.input->type >= 0; number++) {
        vorn_string* line = next_line(static_cast<qel_stream*>(command.input->ptr));
        if (!line) break;
        size_t length = line->len;
        while (length && (line->val[length - 1] == '\n' || line->val[length - 1] == '\r')) length--;
        qval value;
        qval_set_bytes(&value, line->val, length);
        vorn_string_release(line);
        set_global("argn", &value);
        qval_set_int(&value, number);
        set_global("argi", &value);
        if (command.line_code)
            vorn_eval_string_ex(command.line_code, nullptr, "Command line run code", true);
        else if (command.script_file) {
            if (open_script(&command.handle, command.script_file)) {
                compiler_globals.skip_shebang = true;
                qel_execute_script(&command.handle);
            } else
                executor_globals.exit_status = 1;
        }
    }
    if (command.end_code) vorn_eval_string_ex(command.end_code, nullptr, "Command line end code", true);
}

void run(command& command)
{
    vorn_file_handle* handle = &command.handle;
    switch (command.mode) {
    case run_mode::standard:
        if (strcmp(handle->filename, standard_input_name)) register_standard_streams(command);
        if (command.interactive && shell.run)
            executor_globals.exit_status = shell.run();
        else
            qel_execute_script(handle);
        break;
    case run_mode::highlight:
        if (open_file_for_scanning(handle) == 0) {
            vorn_highlight_colours colours;
            qel_get_highlight_struct(&colours);
            vorn_highlight(&colours);
        }
        break;
    case run_mode::strip:
        if (open_file_for_scanning(handle) == 0) vorn_strip();
        break;
    case run_mode::lint: {
        const char* name = handle->filename;
        executor_globals.exit_status = qel_lint_script(handle);
        vorn_printf(executor_globals.exit_status == 0 ? "No syntax errors detected in %s\n" : "Errors parsing %s\n", name);
        break;
    }
    case run_mode::direct_code:
        register_standard_streams(command);
        vorn_eval_string_ex(command.code, nullptr, "Command line code", true);
        break;
    case run_mode::input_lines:
        register_standard_streams(command);
        process_lines(command);
        break;
    case run_mode::reflect: reflect(command); break;
    case run_mode::extension_configuration: print_extension_configuration(command.subject); break;
    case run_mode::ini_files: print_ini_files(); break;
    }
}

void fail()
{
    sapi_deactivate();
    vorn_ini_deactivate();
    executor_globals.exit_status = 1;
}

/// The request's end is due from here on, even after a failure.
bool start_request(command& command)
{
    command.request_started = true;
    if (qel_request_startup() == 0) return true;
    executor_globals.exit_status = 1;
    return false;
}

/// -m, -v or -i, whichever comes first. False when there is none.
bool answer_simple_query(command& command, int count, char** words)
{
    qel_option_scan scan = { .argc = count, .argv = words, .options = cli_options };
    int option;
    do {
        option = qel_getopt(&scan);
        if (option == -1) return false;
    } while (option != 'm' && option != 'v' && option != 'i');
    if (option == 'v') {
        print_version();
        sapi_deactivate();
    } else if (start_request(command)) {
        if (option == 'm')
            qel_print_modules();
        else
            qel_print_info(INFO_ALL & ~INFO_CREDITS);
        qel_output_end_all();
        executor_globals.exit_status = 0;
    }
    return true;
}

/// Opens the script, or standard input in its place. False after a message.
bool find_script(command& command, int count, char** words, int* next_word)
{
    const bool may_be_named = *next_word < count && !command.script_file && !runs_code(command);
    if (may_be_named && strcmp(words[*next_word - 1], "--")) command.script_file = words[(*next_word)++];
    if (!command.script_file) {
        vorn_stream_init_fp(&command.handle, stdin, standard_input_name);
        return true;
    }
    if (!open_script(&command.handle, command.script_file)) return false;
    if (!tsrm_realpath(command.script_file, command.real_path)) command.real_path[0] = 0;
    return true;
}

/// Takes the arguments out of the sight of other processes. What the run still needs has been copied.
void hide_arguments(int count, char** words)
{
    for (int i = 1; i < count; i++) memset(words[i], 0, strlen(words[i]));
    proc_title_hide_args();
}

void execute(command& command, int count, char** words)
{
    if (answer_simple_query(command, count, words)) return;
    sapi_globals.options |= SAPI_OPTION_NO_CHDIR;
    qel_option_scan scan = { .argc = count, .argv = words, .options = cli_options };
    for (int option; (option = qel_getopt(&scan)) != -1;) take_option(command, option, scan.value);
    int next_word = scan.index;
    if (command.error) {
        qel_output_write(command.error, strlen(command.error));
        fail();
        return;
    }
    if (command.interactive) {
        puts("Interactive mode enabled\n");
        fflush(stdout);
    }
    if (!find_script(command, count, words, &next_word)) {
        fail();
        return;
    }
    if (command.hide_arguments)
        for (char** text : { &command.script_file, &command.code, &command.begin_code, &command.line_code, &command.end_code, &command.subject })
            if (*text) *text = strdup(*text);
    if (command.script_file) script_name = command.handle.filename = command.script_file;
    self_name = command.handle.filename;

    // The script's own name takes the place of the word before its arguments.
    char*& name_word = words[next_word - 1];
    char* const replaced = name_word;
    name_word = const_cast<char*>(self_name);
    sapi_globals.request.argc = count - next_word + 1;
    sapi_globals.request.argv = words + next_word - 1;
    sapi_globals.request.path_translated = command.real_path[0] ? command.real_path : name_word;
    const bool started = start_request(command);
    name_word = replaced;
    if (!started) {
        qel_output_write(VORN_LITERAL("Could not startup.\n"));
        return;
    }

    compiler_globals.skip_shebang = !runs_code(command);
    vorn_register_bool_constant(VORN_LITERAL("QEL_CLI_PROCESS_TITLE"), proc_title_is_available() == PROC_TITLE_OK, 0, 0);
    if (command.hide_arguments) hide_arguments(count, words);
    vorn_is_auto_global_str(VORN_LITERAL("_SERVER"));
    core_globals.during_request_startup = false;
    run(command);
}

} // namespace

int cli_run(int count, char** words)
{
    static command command;
    compiler_globals.in_compilation = false;
    guarded([&] { execute(command, count, words); }); // exit() and fatal errors have set the status
    if (command.request_started) qel_request_shutdown(nullptr);
    return executor_globals.exit_status;
}
