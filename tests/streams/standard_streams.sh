# The process's own streams, and what is still open when a script ends.
qel() { timeout 280 "$QEL" -n "$@" 2>&1; }

echo "standard input, twice, and a descriptor:"
printf 'one\ntwo\nthree\n' | qel -r '
    echo fgets(STDIN), fgets(fopen("qel://stdin", "r")) ?: "(the first one has read ahead)\n";
    $h = fopen("qel://fd/1", "w"); fwrite($h, "to descriptor 1\n"); var_dump(stream_get_meta_data(STDIN)["seekable"], ftell(STDIN));'

echo "a script closes its output:"
qel -r 'fclose(STDOUT); $log = fopen("/dev/stderr", "w"); echo "goes where descriptor 1 leads now\n"; fwrite(STDERR, "still here\n");'

echo "the body of no request:"
qel -r 'var_dump(file_get_contents("qel://input"));' < /dev/null

echo "left open at the end:"
cd "$SCRATCH"
qel -r '
    $p = popen("cat > piped", "w"); fwrite($p, "text");
    $f = fopen("filtered", "w"); stream_filter_append($f, "convert.base64-encode"); fwrite($f, "text");
    $t = fopen("qel://temp/maxmemory:0", "w+"); fwrite($t, "text"); $GLOBALS["cycle"] = [$t, &$GLOBALS["cycle"]];
    exit("exit\n");'
echo "$(cat piped) $(cat filtered)"

echo "after a fatal error in the middle of a read:"
qel -r '
    class w { function stream_open($p, $m) { return true; } function stream_read($n) { nothing(); } function stream_eof() { return true; }
        function stream_close() { echo "closed\n"; } }
    stream_wrapper_register("ww", "w");
    register_shutdown_function(function () use (&$h) { var_dump(fclose($h)); });
    $h = fopen("ww://x", "r"); fgets($h);' | grep -v '^$\|^#\|^Stack\|thrown'

echo "shared with programs, as files:"
printf 'a\nb\nc\nd\n' > in
"$QEL" -n -r '
    function run($command) { proc_close(proc_open($command, [STDIN, STDOUT, STDERR], $pipes)); }
    echo "one "; run("printf \"two \""); echo "three "; error_log("first"); run("echo second >&2"); error_log("third");
    echo trim(fgets(STDIN)); run("read line; printf \$line"); run("read line; printf \$line"); echo fgets(STDIN);' < in > out 2> err
echo $(cat out err)

echo "replaced by files, as in the background:"
"$QEL" -n -d log_errors=1 -d display_errors=stderr -r '
    fclose(STDIN); fclose(STDOUT); fclose(STDERR);
    $in = fopen("/dev/null", "r"); $out = fopen("out", "w"); $err = fopen("err", "w");
    echo "printed"; error_log("logged"); trigger_error("shown");'
cat out err

echo "closed from the start:"
"$QEL" -n -d display_errors=0 -d log_errors=1 -r '$file = fopen("out", "w"); fwrite($file, "data"); trigger_error("message"); fwrite($file, " only\n");' 2>&-
cat out

echo "a socket is no connection that can time out:"
python3 -c '
import os, socket, subprocess, time
near, far = socket.socketpair()
program = subprocess.Popen([os.environ["QEL"], "-n", "-d", "default_socket_timeout=0", "-R", "echo \"$argn \";"], stdin=far)
far.close()
for line in b"late\n", b"later\n":
    time.sleep(0.2)
    near.send(line)
near.close()
program.wait()'; echo
