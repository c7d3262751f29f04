# Where an error shows and what it looks like there.
script=$SCRATCH/script.qel
cat > "$script" <<'SCRIPT'
<?qel
$a = [];
$a['<b>'];
trigger_error('<i>mine</i>', E_USER_WARNING);
ob_clean();
ob_clean();
SCRIPT
run() {
    echo "--- ${*//$SCRATCH\//}"
    for setting; do set -- "$@" -d "$setting"; shift; done
    "$QEL" -n "$@" "$script" 2>&1 | sed "s,$SCRATCH/,,"
    echo
}
run html_errors=1 docref_root=/manual/ docref_ext=.html
run ignore_repeated_errors=1 ignore_repeated_source=1 error_prepend_string='<<' error_append_string='>>'
run xmlrpc_errors=1 xmlrpc_error_number=7 error_reporting=512
run display_errors=0 log_errors=1 error_log="$SCRATCH/log" html_errors=1 docref_root=/manual/
sed "s,$SCRATCH/,,; s/^\[[^]]*\]/[time]/" "$SCRATCH/log"
echo '--- stderr'
"$QEL" -n -d display_errors=stderr -r 'ob_start(); ob_end_clean(); ob_clean();' 2>&1 >/dev/null
