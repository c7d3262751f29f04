/* The command-line program's entry: options that matter before the runtime starts, the runtime's life, the exit status.

   What is to be done is decided later, by the runner of the front end chosen here, which reads the command line again. */
#include <fcntl.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include <initializer_list>

#include "Vorn/api/signals.h"
#include "Vorn/base/errors.h"
#include "main/lifecycle.h"
#include "main/options.h"
#include "main/processes.h"
#include "sapi/cli/cli.h"

const qel_option cli_options[] = {
    { 'a', 0, "interactive" },
    { 'B', 1, "process-begin" },
    { 'C', 0, "no-chdir" },
    { 'c', 1, "qel-ini" },
    { 'd', 1, "define" },
    { 'E', 1, "process-end" },
    { 'e', 0, "profile-info" },
    { 'F', 1, "process-file" },
    { 'f', 1, "file" },
    { 'h', 0, "help" },
    { 'i', 0, "info" },
    { 'l', 0, "syntax-check" },
    { 'm', 0, "modules" },
    { 'n', 0, "no-qel-ini" },
    { 'q', 0, "no-header" },
    { 'R', 1, "process-code" },
    { 'H', 0, "hide-args" },
    { 'r', 1, "run" },
    { 's', 0, "syntax-highlight" },
    { 's', 0, "syntax-highlighting" },
    { 'S', 1, "server" },
    { 't', 1, "docroot" },
    { 'w', 0, "strip" },
    { '?', 0, "usage" },
    { 'v', 0, "version" },
    { 'z', 1, "vorn-extension" },
    { OPTION_REFLECT_FUNCTION, 1, "rf" },
    { OPTION_REFLECT_FUNCTION, 1, "rfunction" },
    { OPTION_REFLECT_CLASS, 1, "rc" },
    { OPTION_REFLECT_CLASS, 1, "rclass" },
    { OPTION_REFLECT_EXTENSION, 1, "re" },
    { OPTION_REFLECT_EXTENSION, 1, "rextension" },
    { OPTION_REFLECT_VORN_EXTENSION, 1, "rz" },
    { OPTION_REFLECT_VORN_EXTENSION, 1, "rvornextension" },
    { OPTION_EXTENSION_CONFIGURATION, 1, "ri" },
    { OPTION_EXTENSION_CONFIGURATION, 1, "rextinfo" },
    { OPTION_SHOW_INI_FILES, 0, "ini" },
    { '-', 0, nullptr },
};

namespace {

void print_usage(const char* program)
{
    const char* slash = strrchr(program, '/');
    const char* name = slash ? slash + 1 : "qel";
    for (const char* line : {
             "Usage: %s [options] [-f] <file> [--] [args...]\n",
             "   %s [options] -r <code> [--] [args...]\n",
             "   %s [options] [-B <begin_code>] -R <code> [-E <end_code>] [--] [args...]\n",
             "   %s [options] [-B <begin_code>] -F <file> [-E <end_code>] [--] [args...]\n",
             "   %s [options] -S <addr>:<port> [-t docroot] [router]\n",
             "   %s [options] -- [args...]\n",
             "   %s [options] -a\n",
         })
        printf(line, name);
    fputs("\n"
          "  -a               Run interactively\n"
          "  -c <path>|<file> Look for qel.ini file in this directory\n"
          "  -n               No configuration (ini) files will be used\n"
          "  -d foo[=bar]     Define INI entry foo with value 'bar'\n"
          "  -e               Generate extended information for debugger/profiler\n"
          "  -f <file>        Parse and execute <file>.\n"
          "  -h               This help\n"
          "  -i               QEL information\n"
          "  -l               Syntax check only (lint)\n"
          "  -m               Show compiled in modules\n"
          "  -r <code>        Run QEL <code> without using script tags <?..?>\n"
          "  -B <begin_code>  Run QEL <begin_code> before processing input lines\n"
          "  -R <code>        Run QEL <code> for every input line\n"
          "  -F <file>        Parse and execute <file> for every input line\n"
          "  -E <end_code>    Run QEL <end_code> after processing all input lines\n"
          "  -H               Hide any passed arguments from external tools.\n"
          "  -S <addr>:<port> Run with built-in web server.\n"
          "  -t <docroot>     Specify document root <docroot> for built-in web server.\n"
          "  -s               Output HTML syntax highlighted source.\n"
          "  -v               Version number\n"
          "  -w               Output source with stripped comments and whitespace.\n"
          "  -z <file>        Load Vorn extension <file>.\n"
          "\n"
          "  args...          Arguments passed to script. Use -- args when first argument\n"
          "                   starts with - or script is read from stdin\n"
          "\n"
          "  --ini            Show configuration file names\n"
          "\n"
          "  --rf <name>      Show information about function <name>.\n"
          "  --rc <name>      Show information about class <name>.\n"
          "  --re <name>      Show information about extension <name>.\n"
          "  --rz <name>      Show information about Vorn extension <name>.\n"
          "  --ri <name>      Show configuration for extension <name>.\n"
          "\n",
        stdout);
}

/// What scripts on the command line expect, whatever the configuration files say. The web server goes by the files.
constexpr const char* cli_settings = "html_errors=0\n"
                                     "register_argc_argv=1\n"
                                     "implicit_flush=1\n"
                                     "output_buffering=0\n"
                                     "max_execution_time=0\n"
                                     "max_input_time=-1\n";

/// What the command line says about the start of the runtime.
struct start_options {
    sapi_module_record* front_end = &cli_module_record;
    char* ini_path = nullptr;
    char* settings = nullptr; // configuration text: cli_settings, then the -d options
    size_t settings_length = 0;
    bool extended_information = false;
    bool no_ini_files = false;
};

void add_setting(FILE* settings, const char* argument)
{
    char* line = qel_option_as_setting(argument);
    fputs(line, settings);
    free(line);
}

/// 0 to go on, 1 after an error, -1 when the help was all that was wanted.
int read_start_options(int count, char** words, start_options* options, FILE* settings)
{
    qel_option_scan scan = { .argc = count, .argv = words, .options = cli_options, .shows_errors = true };
    for (int option; (option = qel_getopt(&scan)) != -1;) {
        switch (option) {
        case 'h':
        case '?': print_usage(words[0]); return -1;
        case -2: print_usage(words[0]); return 1;
        case 'S': options->front_end = &cli_server_module_record; break;
        case 'c':
            free(options->ini_path);
            options->ini_path = strdup(scan.value);
            break;
        case 'd': add_setting(settings, scan.value); break;
        case 'e': options->extended_information = true; break;
        case 'n': options->no_ini_files = true; break;
        case 'i':
        case 'm':
        case 'v': options->front_end = &cli_module_record; return 0;
        }
    }
    return 0;
}

void set_ini_defaults(vorn_array* configuration)
{
    qval on;
    qval_set_string(&on, vorn_string_init("1", 1, true));
    vorn_hash_str_update(configuration, VORN_LITERAL("display_errors"), &on);
}

int run(int count, char** words, const start_options& options)
{
    sapi_module_record* front_end = options.front_end;
    const bool serves = front_end == &cli_server_module_record;
    front_end->additional_functions = serves ? cli_server_functions : cli_functions;
    front_end->ini_defaults = set_ini_defaults;
    front_end->info_as_text = 1;
    front_end->ini_path_override = options.ini_path;
    front_end->ini_ignore_cwd = 1;
    sapi_startup(front_end);
    front_end->ini_ignore = options.no_ini_files;
    front_end->executable_location = words[0];
    front_end->ini_entries = options.settings + (serves ? strlen(cli_settings) : 0);

    int status = 1;
    if (front_end->startup(front_end) == 0) {
        if (options.extended_information) compiler_globals.compiler_options |= VORN_COMPILE_EXTENDED_STMT | VORN_COMPILE_EXTENDED_FCALL;
        if (!guarded([&] { status = (serves ? cli_server_run : cli_run)(count, words); }))
            status = executor_globals.exit_status ? executor_globals.exit_status : 255;
    }
    qel_module_shutdown_at_exit();
    sapi_shutdown();
    return status;
}

/// Where a standard stream is closed, the next file or connection would get its number, and with it the messages meant for the stream.
/// What stands there instead refuses them.
void fill_standard_descriptors()
{
    for (int descriptor = STDIN_FILENO; descriptor <= STDERR_FILENO; descriptor++)
        if (fcntl(descriptor, F_GETFD) < 0) open("/dev/null", descriptor == STDIN_FILENO ? O_WRONLY : O_RDONLY);
}

} // namespace

int main(int count, char** words)
{
    fill_standard_descriptors();
    lazy_libraries_start();
    words = proc_title_save_args(count, words);
    for (int number : processes::signals_of_writes) signal(number, SIG_IGN);
    vorn_signal_startup();

    start_options options;
    FILE* settings = open_memstream(&options.settings, &options.settings_length);
    fputs(cli_settings, settings);
    int status = read_start_options(count, words, &options, settings);
    fclose(settings);
    status = status ? status > 0 : run(count, words, options);

    free(options.ini_path);
    free(options.settings);
    proc_title_release_args(words);
    exit(status);
}
