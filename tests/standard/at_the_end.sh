# Functions that run when the script is over: in order, also those registered meanwhile; exit ends the rest, a missing function does not.
run() { "$QEL" -n -r "$1"; echo " [$?]"; }
run 'function f($x, $y = "") { echo "$x$y "; if ($x == 2) register_shutdown_function("f", 4); }
     register_shutdown_function("f", 1, "a"); register_shutdown_function(fn() => f(2)); register_shutdown_function("f", 3);'
run 'register_shutdown_function(function () { echo "first"; exit(7); }); register_shutdown_function(function () { echo "never"; });'
run 'class C { static function __callStatic($name, $a) { echo $name; } } register_shutdown_function("C::any"); nothing();' 2>&1 | tail -1
run 'register_shutdown_function(function () { throw new Exception("late"); }); register_shutdown_function(function () { echo "never"; });' | grep -o 'Exception: late'
# The last streams are closed when all else is over.
cd "$SCRATCH"
echo '<?qel function f() { $this = 1; }' > broken
echo '<?qel assert(!"late");' > late
run 'ini_set("assert.bail", 1); set_error_handler(fn() => include "late"); fwrite($file = fopen("compress.zlib:///dev/full", "w"), "text"); include "broken";' | grep -o 'Uncaught.*)'
run 'class store {
         public $context;
         function stream_open() { return true; }
         function stream_close() { static $log; fwrite($log ??= fopen("log", "a"), "closed, "); }
     }
     stream_wrapper_register("store", "store"); $a = fopen("store://a", "r"); $b = fopen("store://b", "r"); $c = fopen("store://c", "r");'
cat log
