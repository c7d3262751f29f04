# Settings of the command line: what -d makes of its argument, which files are read, who wins.
cd "$SCRATCH"
show='foreach (["precision", "include_path", "error_log", "memory_limit"] as $name) echo $name, "=", var_export(ini_get($name), true), " "; echo "\n";'
mkdir folder scan
echo 'precision=5' >folder/qel.ini
printf 'precision=6\nerror_log=from-file\n' >folder/qel-cli.ini
echo 'error_log=b' >scan/b.ini
printf 'error_log=a\nmemory_limit=64M\n' >scan/a.ini
export QEL_INI_SCAN_DIR=
"$QEL" -n -d precision=-1 -d include_path=/x:/y -d error_log= -r "$show"
"$QEL" -n -d precision=3 -d precision=4 -d 'error_log="quoted"' -r "$show"
"$QEL" -n -d 'error_log=(a"b"' -d 'precision=1"2' -d memory_limit=9M -r "$show" 2>/dev/null
"$QEL" -n -d short_open_tag -r 'var_dump(ini_get("short_open_tag"), ini_get("max_execution_time"), ini_get("html_errors"));'
"$QEL" -c folder -r "$show"
"$QEL" -c folder/qel.ini -r "$show"
QELRC=folder "$QEL" -r "$show"
QEL_INI_SCAN_DIR=scan "$QEL" -c folder -d precision=7 -r "$show"
QEL_INI_SCAN_DIR=scan "$QEL" -c folder --ini | sed "s|$PWD/||"
# "256MB" has never meant megabytes: whoever writes it into a file is told.
for value in 256M 0x10g -1 '' 8MB 1.5G lots; do "$QEL" -n -d error_log= -d "session.gc_maxlifetime=$value" -r 'echo ini_get("session.gc_maxlifetime"), "\n";'; done
"$QEL" -n -d memory_limit=3000000KB -r 'echo ini_set("memory_limit", "128MB"), "\n";'
