# A fatal error on the way into a session or out of it leaves what is stored, and the request can go on with another session.
cd "$SCRATCH"
cat > visit.qel <<'END_OF_PAGE'
<?qel
ob_start();
session_save_path('.');
class Fragile { function __wakeup() { trigger_error('stop', E_USER_ERROR); } }
function in_session($id, $fill = null) {
    session_id($id);
    session_start();
    if ($fill) $_SESSION['data'] = $fill;
    echo "$id ";
    session_write_close();
}
if ($argv[1] === 'fill') {
    in_session('long', $argv[2] ? str_repeat('x', $argv[2]) : new Fragile);
    exit;
}
register_shutdown_function(function () {
    session_abort();
    in_session('other', 'new');
    echo file_get_contents('sess_other'), "\n";
});
$taken = str_repeat('x', $argv[1]);
in_session('long');
END_OF_PAGE
"$QEL" -n visit.qel fill 8000000
for taken in 10000000 18000000 26000000; do # there is no room for the text to be stored, for the value, for the text that is read
    "$QEL" -n -d memory_limit=32M visit.qel $taken | sed 's/ (tried.*//'
    wc -c < sess_long
done
"$QEL" -n visit.qel fill 0
"$QEL" -n visit.qel 1 | sed 's/ in .*//'
cat sess_long; echo
"$QEL" -n -d assert.bail=1 -r 'session_save_path("."); session_id("other"); session_start(); register_shutdown_function(fn() => assert(!$_SESSION));' | sed 's/ in .*//;/^[# ]/d'
cat sess_other
echo
"$QEL" -n -r 'session_set_save_handler(fn() => true, fn() => (bool)print("closed\n"), fn() => "", fn() => exit("no room, "), fn() => true, fn() => 0); session_start();'
