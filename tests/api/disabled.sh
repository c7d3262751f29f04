# Functions and classes that the configuration takes away: function names count as written, class names in any case.
export ASAN_OPTIONS=detect_leaks=0 # the methods that are kept aside are found by pointers that it does not follow
run() { "$QEL" -n "$@" 2>&1; echo; }
run -d 'disable_functions=strrev, ucfirst,StrLen' -r '
function strrev($text) { return "my own"; }
echo strrev("x"), strlen("four"), (int)function_exists("ucfirst"), (int)is_callable("ucfirst");
ucfirst("x");'
run -d disable_classes=arrayobject,Nobody -r '
$object = new ArrayObject([1]);
echo (int)class_exists("ArrayObject"), count(get_class_methods($object)), count((array)$object), "\n";
$object->append(1);'
# Native functions go on to make objects of a disabled class.
run -d disable_classes=DateTime,Generator,VixFileObject,ArrayIterator -r '
function values() { yield 1; }
class Plain { public $number = 1; }
for ($i = 0; $i < 20; $i++) $kept[] = [@date_create(), new Plain, @values(), new Plain, new ArrayObject([1])];
foreach ($kept as [, $plain, $generator, , $list]) {
    $plain->number++;
    foreach ($generator as $value) echo "never";
    foreach (@$list->getIterator() as $value) echo "never";
}
try { @(new VixFileInfo(__FILE__))->openFile()->fgets(); } catch (Error $error) { echo $error->getMessage(), "\n"; }
$heir = new VixTempFileObject;
try { echo $heir->fwrite("text"), $heir->fseek("far"); } catch (Error $error) { echo $error->getMessage(); }'
run -d disable_classes=DateTime -r '
set_error_handler(function ($level, $message) { throw new ErrorException($message); });
class Day extends DateTime { function __construct($a, $b) { } }
function all(...$values) { }
for ($i = 0; $i < 20; $i++) try { all(str_repeat("x", $i), [$i], new Day(str_repeat("y", $i), $i)); } catch (ErrorException $e) { $kept[] = "z$i"; }
echo implode($kept);'
run -d disable_classes=Countable,VixObjectStorage -r 'class Pair implements Countable { function count() { return 2; } } echo count(new Pair), count(@new VixObjectStorage);'
run -d disable_functions=asort,uksort -r '$list = new ArrayObject(["b" => 2, "a" => 1]); var_dump($list->asort(), $list->uksort("strcmp")); echo json_encode($list);'
