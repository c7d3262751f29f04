# Data and calls that nest without end stop with an error in place of a crash; shutdown functions still run.
ulimit -s 1024
for code in '$list == nested()' 'serialize($list)' 'count($list, COUNT_RECURSIVE)' 'print_r($list, true)' '"a" . new Endless' 'array_map($again, [1])' \
    'iterator_to_array(new Own)' '$all->rewind()'; do
    "$QEL" -n -d memory_limit=-1 -d display_errors=0 -r '
        function nested() { $list = []; for ($i = 0; $i < 300000; $i++) $list = [$list]; return $list; }
        class Endless { function __toString() { return "more " . $this; } }
        class Own extends IteratorIterator { function __construct() { parent::__construct($this); } }
        $all = new MultipleIterator; $all->attachIterator($all);
        register_shutdown_function(function () { echo error_get_last()["message"], "\n"; });
        $again = function () use (&$again) { return array_map($again, [1]); };
        $list = nested(); echo '"'$code'"', ": "; '"$code"';'
done
"$QEL" -n -d memory_limit=-1 -r 'class Node { public $next; } for ($i = 0, $list = null; $i < 100000; $i++) { $node = new Node; $node->next = $list; $list = $node; }
    $node = $list = null; echo "released\n";'
