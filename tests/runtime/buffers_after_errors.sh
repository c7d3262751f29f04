# Whatever ends the script inside a handler: what was printed before comes out, once.
try() {
    echo "--- $1"
    "$QEL" -n -d memory_limit=8M -r "$2" 2>&1 | tr -s "~" | sed 's,to allocate [0-9]* bytes,to allocate N bytes,'
    echo
}
try 'fatal error in a handler' 'echo "first "; ob_start(); echo "outer "; ob_start(function ($s) { eval("not code"); }); echo "inner";'
try 'exit in a handler' 'ob_start(); echo "outer "; ob_start(function ($s) { exit; }); echo "inner"; ob_end_flush(); echo "never";'
try 'memory ends in a handler' 'ob_start(function ($s) { while (true) $s .= $s; }); echo "text";'
try 'memory ends in a buffer' 'ob_start(); echo "text"; ob_start(); while (true) echo "~~~~~~~";'
try 'discarded by a handler that fails' 'ob_start(function ($s) { nothing(); }); echo "gone"; ob_end_clean();'
try 'buffering in a handler' 'ob_start(function ($s) { ob_start(); }); echo "x"; ob_end_flush();'
try 'memory ends, then a handler' 'class Loud { public $self; function __construct() { $this->self = $this; } function __destruct() { fwrite(STDERR, "never"); } } ob_start(function ($s) { $a = $b = new stdClass; $b = null; return $s; }, 5); new Loud; while (true) $list[] = str_repeat("~", 3000);'
