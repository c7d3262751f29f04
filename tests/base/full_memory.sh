# What runs after the memory has run out finds everything as it was, and has some memory of its own.
try() {
    echo "--- $1"
    "$QEL" -n -d memory_limit=$2 -r "$3" 2>&1 | sed 's/ bytes exhausted.*/ bytes exhausted/I'
}
at_end() { echo "register_shutdown_function(function () { $1 });"; }
try 'a copy for a change' 11M '$list = range(1, 300000);'"$(at_end 'global $list, $copy; $copy = null; $other = array_fill(0, 100, "other"); echo $list[5], "\n";')"'
    $copy = $list; $list[] = 1; while (true) $list[] = 1;'
try 'a memory stream' 32M '$log = fopen("qel://memory", "w+");'"$(at_end 'global $log; for ($i = 0; $i < 5000; $i++) fwrite($log, "a line in the log, number $i\n"); echo "end\n";')"'
    while (true) fwrite($log, str_repeat("x", 1000));'
try 'a heap' 8M '$heap = new VixMinHeap;'"$(at_end 'global $heap; for ($i = 0; $i < 10000; $i++) $heap->insert($i); echo "end\n";')"'
    while (true) $heap->insert(1);'
try 'a sort' 64M "$(at_end 'global $prices; echo count($prices), isset($prices["item 5"]), isset($prices["missing"]) ? "there" : "", "\n";')"'
    for ($i = 0; $i < 200000; $i++) $prices["item $i"] = ($i * 7919) % 1000003 / 8;
    while (memory_get_usage() < (64 << 20) - 3000000) $rows[] = str_repeat("x", 10000);
    asort($prices);'
try 'endless recursion, and a page with a handler' 16M 'ob_start(function ($text) { return strtoupper($text); });'"$(at_end 'echo "sorry\n";')"'
    function f($n) { return f($n + 1) + 1; } f(0);'
try 'many small objects' 16M "$(at_end 'echo "sorry\n";')"'while (true) { $o = new stdClass; $o->a = 1; $rows[] = $o; }'
try 'there is a limit in a handler, too' 16M 'ob_start(function ($text) { $s = str_repeat("x", 1 << 30); return "never"; }); echo "text\n"; str_repeat("x", 1 << 30);'
try 'a page in two buffers' 16M 'ob_start(); echo "the page\n"; ob_start(); for ($i = 0; $i < 10000; $i++) echo str_repeat("x", 1000); ob_end_flush();
    $length = ob_get_length(); ob_clean(); echo "$length\n";'
try 'a page whose weak maps need memory to be let go' 64M 'for ($i = 0; $i < 70000; $i++) $maps[] = new WeakMap;
    $keys = [new ArrayObject];
    foreach ($maps as $map) $map[$keys[0]] = 1;
    $limit = memory_get_usage(true) + 10000;
    $rest = str_repeat("x", max(0, $limit - memory_get_usage() - 1600000));
    ini_set("memory_limit", $limit);
    echo "all of it\n";'

# Not the script's limit is reached, but the system has no more: for the script, or even for the report.
with_room_for() {
    USE_VORN_ALLOC=1 "$QEL" -n -r 'preg_match("/VmSize:\s+(\d+)/", file_get_contents("/proc/self/status"), $size);
        exec("prlimit --pid " . getmypid() . " --as=" . ($size[1] + '$1') * 1024); echo "begun\n";
        while (true) $list[] = str_repeat("x", 4000);' 2> "$SCRATCH/errors" > "$SCRATCH/printed"
}
with_room_for 20000
echo "status $?"; sed 's/ (allocated.*//' "$SCRATCH/printed"
with_room_for -10000 && echo "taken for a success"
cat "$SCRATCH/errors" "$SCRATCH/printed" | grep -o 'Out of memory' # some systems have enough left for a report on standard output
