# User handlers see every instruction, an exception may come between any two of them, and functions run one instruction at a time.
# A checked program reports the temporaries that nobody released.
gcc -std=gnu11 -Wall -Wextra -Werror -shared -fPIC -I../../include -I../.. machine.c -o "$SCRATCH/machine.so" || exit
cat > "$SCRATCH/use.qel" <<'END'
<?qel
class Item
{
    function __construct(public $value) { }
    function next(...$values) { return new Item($values[0]); }
    function __toString() { return 's'; }
}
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
        switch (id($k)) { case 0: $total .= 'zero'; break; default: $total .= 'other'; }
    }
    foreach (pairs([new Item(8), new Item(9)]) as $k => $pair) $total .= $k . $pair->value . id($pair);
    return $total . id(id(6) + id(7) * 2);
}
function pairs($items)
{
    try {
        foreach ($items as $item) {
            $captured = fn() => $item->next(id(1));
            yield id('k') => id($captured(), yield $item, new Item(0));
        }
        yield from [id(new Item(1)), new Item(2)];
        yield from (function () { yield new Item(id(3)); return id(4); })();
    } finally {
        id(0);
    }
}
$expected = work();
for ($n = 1; ; $n++) {
    try {
        $result = interrupt_after($n, 'work');
        break;
    } catch (Exception $e) {
        if ($e->getMessage() != 'interrupted') echo "$n: ", $e->getMessage(), "\n";
    }
}
echo $result === $expected ? 'same' : 'different', $n > 100 ? ' after many ' : ' after few ', error_reporting(), "\n";
echo step('work') === $expected ? 'same' : 'different', " by steps\n";
END
USE_TRACKED_ALLOC=1 "$QEL" -n -d "extension=$SCRATCH/machine.so" "$SCRATCH/use.qel"
