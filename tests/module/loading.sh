# A loadable module, compiled against the one header, does what a built-in one does.
gcc -std=gnu11 -Wall -Wextra -Werror -shared -fPIC -I../../include -I../.. sample.c -o "$SCRATCH/sample.so" || exit
cat > "$SCRATCH/use.qel" <<'END'
<?qel
echo sample_repeat('ab', 3), sample_repeat(times: 1, text: 'x'), ' ', SAMPLE_ANSWER, ' ', sample_status(), "\n";
foreach ([['a', 9], [], ['a', 'b']] as $arguments) {
    try {
        sample_repeat(...$arguments);
    } catch (Error $error) {
        echo $error->getMessage(), "\n";
    }
}
$counter = sample_open(5);
echo sample_next($counter), sample_next($counter), ' ', get_resource_type($counter), "\n";
$counter = null;
echo sample_call('strcmp', 'a', 'b'), sample_call(fn(...$values) => count($values)), "\n";
echo sample_pairs([7, 8, 9]), sample_pairs(['a' => 1, 5 => 2]), "\n";
class Steps extends SampleCounter {
    function total() { return $this->total . self::UNIT; }
}
$steps = new Steps;
echo $steps->add(4)->add(5)->total(), $steps instanceof Countable ? ' countable' : '', "\n";
foreach (get_extension_funcs('sample') as $name) echo $name, ' ';
foreach (get_defined_constants(true)['sample'] as $name => $value) echo $name, "\n";
$left = sample_open(7);
END
"$QEL" -n -d "extension=$SCRATCH/sample.so" -d sample.greeting=welcome "$SCRATCH/use.qel"
