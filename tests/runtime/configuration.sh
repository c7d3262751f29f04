# Which text wins: the main file, the scan folders in order, then -d. And what a broken line does: nothing but a message, except in a server.
cd "$SCRATCH" && mkdir main scan more
cat > main/qel-cli.ini <<'INI'
precision = 5
serialize_precision = 5
user_ini.cache_ttl = 5
memory_limit = 64M
[PATH=/]
precision = 3
[HOST=example.org]
precision = 3
[any other section]
include_path = "/one:${SCRATCH}/two"
INI
echo 'precision = 1' > main/qel.ini
printf 'precision = 6\nserialize_precision = 6\n' > scan/a.ini
echo 'serialize_precision = 7' > scan/b.ini
printf 'precision = 9\n= broken\nuser_ini.cache_ttl = 8\n' > scan/0.ini
printf 'memory_limit = (unfinished\ninclude_path = "open\nuser_ini.cache_ttl = 9\n' > scan/1.ini
echo 'precision = 8' > scan/z.ini.bak
echo 'memory_limit = 65M' > more/c.ini
run() { "$QEL" "$@" --ri main 2>&1 | grep -E '^(precision|serialize_precision|user_ini.cache_ttl|memory_limit|include_path) |QEL: ' | sed -E "s,$SCRATCH,SCRATCH,g; s/^([^ ]+) => (.*) => .*/\1 \2/"; echo; }
export QEL_INI_SCAN_DIR=scan:$SCRATCH/more SCRATCH
run -c main
run -c main/qel-cli.ini -d precision=17
QELRC=$SCRATCH/main run
QEL_INI_SCAN_DIR= run -c main/qel.ini
run -n
QEL_INI_SCAN_DIR= run -c main/no.ini
for file in main/qel.ini main/no.ini scan/0.ini; do
    printf '[global]\nerror_log = %s/log\n[www]\nlisten = 9000\npm = static\npm.max_children = 1\n' "$SCRATCH" > ruk.conf
    QEL_INI_SCAN_DIR= "$QEL_RUK" -c $file -R -t -y ruk.conf 2>/dev/null; echo "qel-ruk -t: $?"
done
"$QEL" -n -d safe_mode=1 -r 'echo "never";'
"$QEL" -n -d allow_url_include=1 -r 'echo "runs\n";'
