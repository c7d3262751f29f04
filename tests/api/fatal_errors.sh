# A fatal error in the middle of a piece of work: shutdown functions find everything usable.
cd "$SCRATCH"
cat > prelude.inc <<'END'
<?qel
function stop() { trigger_error('stop', E_USER_ERROR); }
class Trap { function __debugInfo() { stop(); } function __toString() { stop(); } function __get($name) { stop(); } }
function then($action) { register_shutdown_function(fn() => [$action(), print("\n")]); }
END
printf '<?qel function half($text = NO_SUCH_CONSTANT) { echo "half"; continue; }' > loop.inc
printf '<?qel function half() { goto nowhere; fn() => 1; }' > goto.inc
printf '<?qel function half($text = "default" . nothing()) { }' > default.inc
try() {
    echo "--- $1"
    "$QEL" -n -r "require \"prelude.inc\"; $2" 2>&1 | sed "s,$PWD/,," | grep .
}
for file in loop goto default; do
    try "a file that does not compile: $file" 'then(function () { var_dump(function_exists("half")); eval("function half(\$x = E_ALL) { echo \"whole\"; }"); half(); }); include "'$file'.inc";'
done
try 'print_r' '$s = (object)["name" => 1, "trap" => new Trap]; then(function () use ($s) { unset($s->trap); print_r($s); }); print_r($s, true);'
try 'var_dump' '$s = (object)["name" => 1, "trap" => new Trap]; then(function () use ($s) { unset($s->trap); var_dump($s); }); ob_start(); var_dump($s);'
try 'var_export' '$s = (object)["name" => 1]; $s->self = $s; set_error_handler("stop"); then(function () use ($s) { unset($s->self); var_export($s); }); var_export($s, true);'
try 'count' '$s = [1]; $s[] = &$s; set_error_handler("stop"); then(function () use (&$s) { unset($s[1]); echo count($s, COUNT_RECURSIVE); }); count($s, COUNT_RECURSIVE);'
try 'comparison' 'class P { public $trap; } $s = new P; $s->trap = new Trap; $t = new P; $t->trap = "x"; then(function () use ($s, $t) { $s->trap = "x"; var_dump($s == $t); }); $s == $t;'
try 'ArrayObject' '$s = new ArrayObject([2, 1]); then(function () use ($s) { $s[] = 3; echo count($s); }); $s->uasort("stop");'
try 'heap' 'class H extends VixMinHeap { function compare($a, $b): int { if ($b == 0) stop(); return $b <=> $a; } }
    $s = new H; $s->insert(2); $s->insert(1); then(function () use ($s) { $s->recoverFromCorruption(); echo count($s), $s->extract(); }); $s->insert(0);'
try 'autoloading' 'vix_autoload_register(function ($class) { if (!@$GLOBALS["n"]++) stop(); eval("class $class { }"); }); then(function () { echo get_class(new Logger); }); new Logger;'
try 'class constant' 'class C { const A = Missing::A; } vix_autoload_register("stop"); then(function () { vix_autoload_unregister("stop"); try { C::A; } catch (Error $e) { echo $e->getMessage(); } }); C::A;'
try 'magic method' 'class M { public $fails = true; function __get($name) { if ($this->fails) stop(); return "asked for $name"; } }
    $s = new M; then(function () use ($s) { $s->fails = false; echo $s->missing; }); $s->missing;'
try 'error handler' 'set_error_handler(function ($type, $text) { echo "handler: $text"; if ($text == "first") stop(); }); then(function () { trigger_error("second"); }); trigger_error("first");'
try 'signal handler' 'pcntl_signal(SIGUSR1, function () { if (!@$GLOBALS["n"]++) stop(); echo "again"; }); then(function () { exec("kill -USR1 " . getmypid()); pcntl_signal_dispatch(); }); exec("kill -USR1 " . getmypid()); pcntl_signal_dispatch();'
try 'stream filter' 'class F extends qel_user_filter { function filter($in, $out, &$consumed, $closing): int { $GLOBALS["kept"] ??= $in; if (!@$GLOBALS["n"]++) stop(); return PSFS_FEED_ME; } }
    stream_filter_register("f", "F"); $f = fopen("out", "w"); stream_filter_append($f, "f");
    then(function () use ($f) { try { stream_bucket_make_writeable($GLOBALS["kept"]); } catch (TypeError $e) { echo $e->getMessage(), " "; } var_dump(fclose($f)); }); fwrite($f, "x");'
try 'shutdown function' 'ob_start(fn($text) => $text . "reporting " . error_reporting()); then(function () { @stop(); });'
try 'stream wrapper' 'class W { public $context; function stream_open($path, $mode, $options, &$opened) { return true; } function stream_write($text) { return strlen($text); }
    function stream_flush() { return true; } function stream_close() { echo "closed"; } }
    stream_wrapper_register("ww", "W"); then(function () { $f = fopen("ww://x", "w"); fwrite($f, "x"); fclose($f); }); stop();'
try 'generator' 'function numbers() { try { yield 1; } finally { echo "finally"; } } then(function () { foreach (numbers() as $n) break; }); stop();'
