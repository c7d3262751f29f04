# Where little is left: no descriptors, and a root folder that has neither libraries nor time zones.
ulimit -n 40
digests='echo openssl_digest("a", "md5"), " ", sodium_bin2hex("a"), "\n";'
"$QEL" -n -r "while (\$all[] = @stream_socket_server('tcp://127.0.0.1:0')); $digests"
# For anybody but root that takes a user namespace, which containers may deny: nothing can be tried there.
[ "$(id -u)" = 0 ] || jail='unshare -r'
$jail true 2>/dev/null || { tail -n +2 surroundings.out; exit; }
$jail "$QEL" -n -d log_errors=1 -d error_log=/log -d display_errors=0 -r "chroot('$SCRATCH'); trigger_error('logged'); $digests"
sed 's/^\[.*UTC\]/[now]/' "$SCRATCH/log"
