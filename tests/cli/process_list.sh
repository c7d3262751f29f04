# What other processes see of the command line: a title that the script sets, and no arguments with -H.
cd "$SCRATCH"
seen='echo str_replace("\0", "|", rtrim(file_get_contents("/proc/self/cmdline"), "\0")), "\n";'
"$QEL" -n -H -r "$seen"' echo $argv[1], "\n";' secret | sed "s|^.*/qel|qel|"
"$QEL" -n -r '
var_dump(QEL_CLI_PROCESS_TITLE, cli_get_process_title());
cli_set_process_title("working");
echo cli_get_process_title(), " ", rtrim(file_get_contents("/proc/self/cmdline"), "\0"), "\n";
var_dump(cli_set_process_title(str_repeat("x", 100000)), strlen(cli_get_process_title()) < 100000, getenv("PATH") === $_SERVER["PATH"]);
echo $argv[1], "\n";' argument
