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
