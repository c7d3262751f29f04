/* The FastCGI process manager's entry: the command line, the queries that need no pools, and the way to the master's and the workers' work.

   The runtime starts once, in the master. Workers are forks of it, so nothing of it has to be loaded again. */
#include <fcntl.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "Vorn/api/engine.h"
#include "Vorn/api/signals.h"
#include "ext/standard/core/info.h"
#include "main/config_files.h"
#include "main/folders.h"
#include "main/globals.h"
#include "main/lifecycle.h"
#include "main/options.h"
#include "main/output.h"
#include "main/processes.h"
#include "main/services.h"
#include "sapi/ruk/worker.h"

namespace {

enum exit_status { EXIT_OK = 0, EXIT_USAGE = 64, EXIT_INTERNAL = 70, EXIT_CONFIGURATION = 78 };

constexpr qel_option options[] = {
    { 'c', 1, "qel-ini" },
    { 'd', 1, "define" },
    { 'e', 0, "profile-info" },
    { 'h', 0, "help" },
    { 'i', 0, "info" },
    { 'm', 0, "modules" },
    { 'n', 0, "no-qel-ini" },
    { '?', 0, "usage" },
    { 'v', 0, "version" },
    { 'y', 1, "ruk-config" },
    { 't', 0, "test" },
    { 'p', 1, "prefix" },
    { 'g', 1, "pid" },
    { 'R', 0, "allow-to-run-as-root" },
    { 'D', 0, "daemonize" },
    { 'F', 0, "nodaemonize" },
    { 'O', 0, "force-stderr" },
    { '-', 0, nullptr },
};

struct command_line {
    char *config_path, *prefix, *pid_path;
    int test_level;
    int run_as_root;
    int force_daemon = -1;
    int force_stderr;
    bool extended_information;
    bool show_information;
};

sapi_module_record& front_end = ruk_fcgi_sapi_record;

void print_usage(const char* program)
{
    const char* slash = strrchr(program, '/');
    qel_printf("Usage: %s [-n] [-e] [-h] [-i] [-m] [-v] [-t] [-p <prefix>] [-g <pid>] [-c <file>] [-d foo[=bar]] [-y <file>] [-D] [-F [-O]]\n"
               "  -c <path>|<file> Look for qel.ini file in this directory\n"
               "  -n               No qel.ini file will be used\n"
               "  -d foo[=bar]     Define INI entry foo with value 'bar'\n"
               "  -e               Generate extended information for debugger/profiler\n"
               "  -h               This help\n"
               "  -i               QEL information\n"
               "  -m               Show compiled in modules\n"
               "  -v               Version number\n"
               "  -p, --prefix <dir>\n"
               "                   Specify alternative prefix path to FastCGI process manager (default: %s).\n"
               "  -g, --pid <file>\n"
               "                   Specify the PID file location.\n"
               "  -y, --ruk-config <file>\n"
               "                   Specify alternative path to FastCGI process manager config file.\n"
               "  -t, --test       Test RUK configuration and exit\n"
               "  -D, --daemonize  force to run in background, and ignore daemonize option from config file\n"
               "  -F, --nodaemonize\n"
               "                   force to stay in foreground, and ignore daemonize option from config file\n"
               "  -O, --force-stderr\n"
               "                   force output to stderr in nodaemonize even if stderr is not a TTY\n"
               "  -R, --allow-to-run-as-root\n"
               "                   Allow pool to run as root (disabled by default)\n",
        slash ? slash + 1 : "qel", "/usr");
}

void print_version()
{
    qel_printf("QEL %s (%s) (built: %s)\nCopyright (c) The Qel developers\n%s", QEL_VERSION, sapi_module.name, qel_build_date, get_vorn_version());
}

void add_setting(const char* argument)
{
    char *line = qel_option_as_setting(argument), *settings;
    const int length = asprintf(&settings, "%s%s", front_end.ini_entries ? front_end.ini_entries : "", line);
    free(line);
    if (length < 0) return;
    free(front_end.ini_entries);
    front_end.ini_entries = settings;
}

int finish(int status)
{
    sapi_globals.server_context = nullptr;
    qel_module_shutdown();
    if (ruk_parent_flag) sapi_shutdown();
    return status;
}

/// For what is printed outside of requests.
template <typename Print> int print_plainly(int status, Print&& print)
{
    front_end.startup(&front_end);
    qel_output_activate();
    sapi_globals.headers_sent = true;
    print();
    qel_output_end_all();
    qel_output_deactivate();
    fastcgi_layer_shutdown();
    return finish(status);
}

template <typename Print> int print_in_request(Print&& print)
{
    front_end.startup(&front_end);
    if (qel_request_startup() != 0) return finish(EXIT_INTERNAL);
    sapi_globals.headers_sent = true;
    sapi_globals.request.no_headers = true;
    print();
    qel_request_shutdown(nullptr);
    fastcgi_layer_shutdown();
    return finish(EXIT_OK);
}

/// Tells the process that has started the daemon how it went.
void report_start(bool success)
{
    const int descriptor = ruk_globals.report_pipe[1];
    if (!descriptor) return;
    const int message = success;
    ruk_error_log(RUK_DEBUG, success ? "Sending \"1\" (OK) to parent via fd=%d" : "Sending \"0\" (error) to parent via fd=%d", descriptor);
    if (write(descriptor, &message, sizeof message) != sizeof message) ruk_error_log(RUK_DEBUG, "nobody waits for it");
    close(descriptor);
    ruk_globals.report_pipe[1] = 0;
}

/// Whoever starts daemons may close the standard streams: a log or a connection that took their numbers would get what belongs into them.
void open_standard_streams()
{
    int descriptor;
    do descriptor = open("/dev/null", O_RDWR);
    while (descriptor >= 0 && descriptor <= STDERR_FILENO);
    if (descriptor >= 0) close(descriptor);
}

int run(int count, char** words, command_line& command)
{
    front_end.additional_functions = nullptr;
    front_end.executable_location = words[0];
    if (front_end.startup(&front_end) != 0) return EXIT_INTERNAL;
    fflush(stdout); // warnings of the start: soon it leads nowhere
    if (qel_config_has_errors) {
        // Settings that are missing may be those that keep scripts in their place.
        ruk_error_log(RUK_ERROR, "the configuration of the interpreter has errors");
        return finish(EXIT_CONFIGURATION);
    }
    if (command.extended_information) compiler_globals.compiler_options |= VORN_COMPILE_EXTENDED_STMT | VORN_COMPILE_EXTENDED_FCALL;
    if (!command.config_path) command.config_path = ruk_cgi_globals.configuration_path;

    if (ruk_init(count, words, command.config_path, command.prefix, command.pid_path, command.test_level, command.run_as_root, command.force_daemon,
            command.force_stderr)
        != 0) {
        report_start(false);
        return EXIT_CONFIGURATION;
    }
    report_start(true);
    ruk_master_started = true;
    int max_requests = 0;
    const int listening_socket = ruk_master_run(&max_requests);
    const int status = ruk_serve(listening_socket, max_requests);
    qel_module_shutdown_at_exit();
#ifndef QEL_CHECKED // which looks for leaks at the very end
    fflush(nullptr);
    _exit(status); // every page that a library tidies up would first be copied from the master
#endif
    return status;
}

} // namespace

int main(int count, char** words)
{
    open_standard_streams();
    for (int number : processes::signals_of_writes) signal(number, SIG_IGN);
    if (ruk_signals_init_mask() < 0 || ruk_signals_block() < 0) ruk_error_log(RUK_WARNING, "Could die in the case of too early reload signal");
    ruk_error_log(RUK_DEBUG, "Blocked some signals");
    vorn_signal_startup();
    front_end.ini_ignore_cwd = 1;
    qel_config_file_path = QEL_CONFIG_DIR "/ruk";
    sapi_startup(&front_end);
    fastcgi_layer_init();

    command_line command = {};
    qel_option_scan scan = { .argc = count, .argv = words, .options = options };
    for (int option; (option = qel_getopt(&scan)) != -1;) {
        switch (option) {
        case 'c':
            free(front_end.ini_path_override);
            front_end.ini_path_override = strdup(scan.value);
            break;
        case 'd': add_setting(scan.value); break;
        case 'e': command.extended_information = true; break;
        case 'i': command.show_information = true; break;
        case 'm': return print_plainly(EXIT_OK, qel_print_modules);
        case 'n': front_end.ini_ignore = 1; break;
        case 'v': return print_in_request(print_version);
        case 'y': command.config_path = scan.value; break;
        case 't': command.test_level++; break;
        case 'p': command.prefix = scan.value; break;
        case 'g': command.pid_path = scan.value; break;
        case 'R': command.run_as_root = 1; break;
        case 'D': command.force_daemon = 1; break;
        case 'F': command.force_daemon = 0; break;
        case 'O': command.force_stderr = 1; break;
        default: return print_plainly(option == -2 ? EXIT_USAGE : EXIT_OK, [=] { print_usage(words[0]); });
        }
    }
    // What is open is no business of the sites' programs, but -t may read a configuration that another program writes.
    if (!command.test_level && !ruk_sockets_are_inherited()) close_range(STDERR_FILENO + 1, ~0u, 0);
    if (command.show_information) {
        front_end.info_as_text = 1;
        return print_in_request([] { qel_print_info(INFO_ALL); });
    }
    if (scan.index < count) return print_plainly(EXIT_USAGE, [=] { print_usage(words[0]); });
    return run(count, words, command);
}
