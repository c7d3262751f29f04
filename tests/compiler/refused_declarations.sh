# What the compiler refuses in declarations: one case a line, its first message below it.
while IFS= read -r code; do
    printf '%s\n    %s\n' "$code" "$("$QEL" -n -r "$code" 2>&1 | grep -m1 .)"
done <<'CASES'
function f($a, $a) {}
function f($this) {}
function f($GLOBALS) {}
function f(...$a, $b) {}
function f(...$a = 1) {}
function f(int $a = "x") {}
function f($a = 1, $b) {}
function f(int $a = null, $b) { echo "no complaint"; } f(1, 2);
function f(): void { return 1; }
function f(): void { return null; }
function f(): int { return; }
function f(): ?int { return; }
function f(): int { yield 1; }
function __autoload($c) {}
function assert() {}
function f() {} function F() {}
function strlen() {}
function f() { static $this; }
$f = function () use ($x, $x) {};
$f = function () use ($this) {};
$f = function () use ($GLOBALS) {};
$f = function ($x) use ($x) {};
function f(void $a) {}
function f(?mixed $a) {}
function f(mixed|int $a) {}
function f(int|string|INT $a) {}
function f(A|b|a $a) {}
function f(iterable|array|null $a) {}
function f(iterable|Traversable $a) {}
function f(object|A $a) {}
function f(): void|int {}
function f(null $a) {}
function f(?false $a) {}
function f(\Int $a) {}
function f(): static {}
function f(boolean $a) {} echo "a warning only";
class Bool {}
class A extends self {}
class A { function f() { return new \self; } }
function f() { return self::X; }
class A { function f() { parent::f(); } }
class A { function f() { class B {} } }
class A {} class a {}
class A { public private $x; }
class A { abstract final function f(); }
abstract final class A {}
class A { function f(); }
class A { private final function f() {} } echo "a warning only";
class A { function f() {} function F() {} }
abstract class A { abstract private function f(); }
abstract class A { abstract function f() {} }
interface I { protected function f(); }
interface I { function f() {} }
interface I { public $a; }
interface I { use T; }
class A { public $a, $a; }
class A { abstract public $a; }
class A { final public $a; }
class A { public ?callable $a; }
class A { public int $a = null; }
class A { public int|float $a = "x"; }
class A { static const X = 1; }
trait T { const X = 1; }
class A { use T { f as static g; } }
function f(public $x) {}
class A { function __construct(public ...$x) {} }
abstract class A { abstract function __construct(private $x); }
class A { public $x; function __construct(public $x) {} }
class A { function __construct(public callable $x) {} }
#[A(...[1])] class B {}
#[A(x: 1, x: 2)] class B {}
#[A(x: 1, 2)] class B {}
#[Attribute] function f() {}
#[Attribute, Attribute] class A {}
namespace A; use B\C; class C {}
namespace A; use function B\f; function F() {}
CASES
