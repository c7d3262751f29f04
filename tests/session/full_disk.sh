# A session that cannot be written keeps what was stored before.
cd "$SCRATCH"
trap '' XFSZ
for length in 5 50; do
    printf 'a|s:10:"0123456789";' > sess_one
    (
        ulimit -f 0 # no file may grow
        "$QEL" -n -r 'ob_start(); session_save_path("."); session_id("one"); session_start(); $_SESSION["a"] = str_repeat("x", $argv[1]); var_dump(session_write_close());' $length 2>&1 | cat
    )
    cat sess_one; echo
done
# One that cannot be read, either: here for want of memory.
printf 'b|s:20000000:"' > sess_big
head -c 20000000 /dev/zero >> sess_big
printf '";' >> sess_big
"$QEL" -n -d memory_limit=16M -r 'session_save_path("."); session_id("big"); session_start();' > /dev/null
wc -c < sess_big
# One that does not fit into memory any more has the reserve of a fatal error.
: > sess_one
"$QEL" -n -d memory_limit=16M -r 'session_save_path("."); session_id("one"); session_start();
    $object = new stdClass; $_SESSION = ["a" => $object, "b" => str_repeat("x", 5000000), "c" => $object]; $other = str_repeat("x", 6000000);' > /dev/null
head -c 28 sess_one; tail -c 10 sess_one
