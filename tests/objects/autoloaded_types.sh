# Classes that only signatures name are loaded when an override depends on them, before it is judged.
f=$SCRATCH/class.qel
cat > "$f" <<'C'
<?qel
$sources = [
    'Shape' => 'class Shape {}', 'Square' => 'class Square extends Shape {}', 'Ink' => 'class Ink {}', 'Red' => 'class Red extends Ink {}',
    'Finds' => 'interface Finds { function find(Square $s): Ink; }',
    'Finder' => 'class Finder implements Finds { function find(Shape $s): Red { return new Red; } }',
    'Draws' => 'abstract class Draws { public Shape|Ink $last; abstract function draw(Square $a, Red $b, Never $c): Shape|Gone|Ink; }',
    'Drawer' => 'class Drawer extends Draws { public Ink|Shape $last; function draw(Shape|Gone $a, Ink $b, Never $c): Red|Square {} }',
    'Alias' => 'class_alias("Ink", "Alias");',
    'Renamed' => 'class Renamed implements Finds { function find(Square $s): Alias { return new Ink; } }',
    'Wrong' => 'class Wrong implements Finds { function find(Shape $s): Square {} }',
    'Unknown' => 'class Unknown implements Finds { function find(Shape $s): Gone {} }',
    'Fails' => 'class Fails implements Finds { function find(Shape $s): Thrown {} }',
    'Thrown' => 'throw new Exception("not today");',
    'Tree' => 'class Tree { function up(): Tree {} function leaf(): Tree {} }',
    'Oak' => 'class Oak extends Tree { function up(): Oak {} function leaf(): Leaf {} }',
    'Leaf' => 'class Leaf extends Oak { function up(): Leaf {} function leaf(): Leaf {} }',
    'Node' => 'interface Node { function owner(): Node; }',
    'Element' => 'class Element implements Node { use Owned; }',
    'Owned' => 'trait Owned { function owner(): Page { return new Page; } }',
    'Document' => 'class Document extends Element { }',
    'Page' => 'class Page extends Document { }',
    'Place' => 'interface Place { }',
    'Lies' => 'trait Lies { abstract function around(): ?Place; }',
    'Parted' => 'trait Parted { use Lies; function around(): ?Town { return null; } }',
    'Town' => 'class Town implements Place { use Parted { Parted::around as outer; } }',
    'Street' => 'class Street implements Place { use Parted; }',
];
vix_autoload_register(function ($name) use ($sources) { echo "[$name]"; if (isset($sources[$name])) { eval($sources[$name]); class_exists($name, false) or interface_exists($name, false) or trait_exists($name, false) or print '!'; } });
echo ' ', get_class(new $argv[1]), "\n";
C
for class in Finder Drawer Renamed Wrong Unknown Fails Oak Leaf Element Document Page Street; do
    "$QEL" -n "$f" $class 2>&1 | sed -E '/^$/d; s/ in [^ ]+class.qel.*//; /^(Stack trace|#[0-9]|  thrown)/d'
done
for class in '{ use Missing; }' 'extends Oak { function up(): Missing { } }'; do
    "$QEL" -n -r 'vix_autoload_register(function ($name) { echo "$name, "; exit(5); }); register_shutdown_function(fn() => print("ends with "));
        class Oak { function up(): Oak { } } class Ends '"$class"; echo $?
done
