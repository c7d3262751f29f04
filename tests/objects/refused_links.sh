# Declarations that must not link, with what they are told.
f=$SCRATCH/class.qel
while IFS= read -r code; do
    [ -n "$code" ] || continue
    printf '<?qel %s' "$code" > "$f"
    "$QEL" -n "$f" 2>&1 | sed -E '/^$/d; s/ in [^ ]+ on line [0-9]+$//; s/^Fatal error: //'
done <<'C'
final class A {} class B extends A {}
interface A {} class B extends A {}
trait A {} class B extends A {}
interface A {} class B {} class C implements B {}
class A {} class B { use A; }
class A { final function f() {} } class B extends A { function f() {} }
class A { function f() {} } class B extends A { static function f() {} }
class A { static function f() {} } class B extends A { function f() {} }
class A { function f() {} } abstract class B extends A { abstract function f(); }
class A { public function f() {} } class B extends A { protected function f() {} }
class A { protected function f() {} } class B extends A { private function f() {} }
class A { public $p; } class B extends A { protected $p; }
class A { public $p; } class B extends A { public static $p; }
class A { public int $p; } class B extends A { public ?int $p; }
class A { public int $p; } class B extends A { public $p; }
class A { public $p; } class B extends A { public int $p; }
class A { protected const X = 1; } class B extends A { private const X = 1; }
interface A { const X = 1; } class B implements A { const X = 2; }
interface A { const X = 1; } class B implements A {} class C extends B { const X = 2; }
interface A { function f(); function g(); } interface B extends A { function h(); function i(); } class C implements B { function h() {} }
abstract class A { abstract protected function f(); } class B extends A {}
interface A {} class B implements A, A {}
class A implements Iterator, IteratorAggregate { function getIterator() {} function current() {} function key() {} function next() {} function valid() {} function rewind() {} }
class A implements Traversable {}
class A { function f(array $a, ?int $b = null, string $c = "a long default", ...$rest): ?A {} } class B extends A { function f(array $a = [], &$b = M_PI) {} }
trait A { function f() {} } trait B { function f() {} } class C { use A, B; }
trait A { function f() {} } trait B { function f() {} } class C { use A, B { f as g; A::f insteadof B; } }
trait A { function f() {} } class B { use A { A::g insteadof A; } }
trait A { function f() {} } class B { use A { g as h; } }
trait A { function f() {} } class B { use A { A::g as h; } }
trait A { function f() {} } class B { use A { g as private; } }
trait A { function f() {} } trait B {} class C { use A { A::f insteadof B; } }
trait A { abstract static function f(); } trait B { function f() {} } class C { use A, B; }
trait A { abstract function f(); } trait B { static function f() {} } class C { use B, A; }
trait A { public $p = 1; } class B { use A; public $p = 2; }
trait A { private $p; } trait B { public $p; } class C { use A, B; }
trait A { abstract private function f(); } abstract class B { use A; }
interface A { function f(): self; } class B { function f(): self {} } class C extends B implements A {}
class A { public A|iterable $p; } class B extends A { public A $p; }
class A { function __toString() { return ""; } } class B { function f(Missing $a): A {} } class C extends B { function f(Missing $a): Missing {} }
C
