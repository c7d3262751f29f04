# User handlers see every instruction, a signal may come between any two of them, and functions run one instruction at a time.
# A checked program reports the temporaries that nobody released.
gcc -std=gnu11 -Wall -Wextra -Werror -shared -fPIC -I../../include -I../.. machine.c -o "$SCRATCH/machine.so" || exit
cat > "$SCRATCH/use.qel" <<'END'
<?qel
class Item
{
    function __construct(public $value) { }
    function next(...$values) { return new Item($values[0]); }
    function __toString() { return 's'; }
    function __call($name, $arguments) { return $name . $arguments[0] . $arguments[1]; }
}
function item(): Item { return new Item(7); }
function id($x) { return $x; }
function fails($item) { throw new LengthError("no $item"); }
class LengthError extends Exception { }
function work()
{
    $total = '';
    foreach ([new Item(1), new Item(2)] as $k => $item) {
        $total .= "$k{$item->value}" . id(new Item(3)) . "x{$item->next(id(5))}y" . ($item ? id($item) : 'never');
        try { $total = @id($total . new Item(4)); } finally { $total .= id('f'); }
        try { fails(new Item(6)); } catch (LengthError $e) { $total .= $e->getMessage(); }
        $list = [id(1), 'a' => new Item(5), ...[id(2)]];
        if ($k && id(0) || !id($item)) continue;
        $total .= $item->missing($total, id('m')) . item() . first([new Item(1)]);
        switch (id($k)) { case 0: $total .= 'zero'; break; default: $total .= 'other'; }
    }
    foreach (pairs([new Item(8), new Item(9)]) as $k => $pair) $total .= $k . $pair->value . id($pair);
    return $total . id(id(6) + id(7) * 2);
}
function first($items) { foreach ($items as $item) try { return id($item); } finally { id(0); } }
function pairs($items)
{
    try {
        foreach ($items as $item) {
            $captured = fn() => $item->next(id(1));
            yield id('k') => id($captured(), yield $item, new Item(0));
        }
        yield from [id(new Item(1)), new Item(2)];
        yield from (function () { yield new Item(id(3)); return id(4); })();
        try { yield from (function () { yield new Item(5); throw new LengthError('end'); })(); } catch (LengthError $e) { yield 1 => new Item($e->getMessage()); }
    } finally {
        id(0);
    }
}
$expected = work();
pcntl_async_signals(true);
pcntl_signal(SIGUSR1, function () { $GLOBALS['caught']++; throw new Exception('interrupted'); });
for ($n = 1, $caught = 0; ; $n++) {
    try {
        $result = signal_after($n, 'work');
        break;
    } catch (Exception $e) {
        if ($e->getMessage() != 'interrupted') echo "$n: ", $e->getMessage(), "\n";
    }
}
echo $result === $expected ? 'same' : 'different', $caught > 100 ? ' after many ' : ' after few ', error_reporting(), "\n";

// One that looks around and catches an exception of its own leaves no trace.
pcntl_signal(SIGUSR1, function () {
    $GLOBALS['caught']++;
    foreach (debug_backtrace() as $call) if ($call['function'] === 'missing' && $call['args'][1] !== 'm') echo 'other arguments ';
    try { foreach (pairs([]) as $pair) throw new Exception($pair); } catch (Exception $e) { }
});
for ($n = 1, $caught = 0; $caught === $n - 1; $n++) if (signal_after($n, 'work') !== $expected) echo "$n: different\n";
echo $n > 100 ? 'many' : 'few', " without a trace\n";
echo step('work') === $expected ? 'same' : 'different', " by steps\n";
END
USE_TRACKED_ALLOC=1 "$QEL" -n -d "extension=$SCRATCH/machine.so" "$SCRATCH/use.qel"
