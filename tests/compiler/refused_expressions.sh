# What the compiler refuses in expressions and statements: one case a line, its first message below it.
while IFS= read -r code; do
    printf '%s\n    %s\n' "$code" "$("$QEL" -n -r "$code" 2>&1 | grep -m1 .)"
done <<'CASES'
echo $a[];
unset($a[]);
$a{0} = 1;
[1][0] = 2;
f() = 1;
[&$a] = strlen('x');
$a->f() = 1;
$a?->b = 1;
$r = &$a?->b;
$r = &strlen('x')[0];
$this = 1;
unset($this);
function f() { global $this; }
try { } catch (E $this) { }
isset(f());
(unset)$a;
echo [1, , 2];
[$a, list($b)] = $c;
[$a, array($b)] = $c;
['x' => $a, $b] = $c;
['x' => $a, , 'y' => $b] = $c;
[...$a] = $c;
[] = $c;
[$a->f()->b, 5] = $c;
[&$a] = [1];
echo 1 ? 2 : 3 ? 4 : 5;
echo 1 ? 2 : 3 ?: 4;
echo 1 ?: 2 ? 3 : 4;
echo 1 ?: 2 ?: 'allowed';
f(a: 1, 2);
f(...$a, b: 1);
f(b: 1, ...$a);
f(...$a, $b);
$o->{5}();
echo self::X;
echo \self::X;
echo (5)::X;
function f() { return parent::class; }
const A = f();
const A = $x::B;
const A = (new X)::class;
const A = static::class;
const A = static::B;
const A = [1][];
const TRUE = 1;
yield 1;
function &f() { yield from g(); }
function &f() { return $a?->b; }
function f(): int { try { return; } finally { } }
match (1) { default => 1, default => 2 };
switch (1) { default: default: }
break;
while (1) { break 2; }
while (1) { continue 0; }
while (1) { break $x; }
switch (1) { case 1: continue; }
while (1) { switch (1) { default: continue; } break; }
while (1) { switch (1) { default: while (1) { continue 2; } } break; }
goto nowhere;
here: here:
goto inside; while (1) { inside: }
try { goto inside; } finally { inside: }
try { } finally { goto outside; } outside:
goto fine; try { } finally { } fine: echo 'a jump around it all';
try { }
try { } catch (self $e) { }
foreach ($a as &$k => $v);
foreach ($a as [$k] => $v);
foreach ($a as $this);
echo 1; declare(strict_types=1);
declare(strict_types=2);
declare(strict_types=1) { }
declare(ticks=X);
declare(unknown=1);
echo 1; namespace X;
namespace X; namespace Y { }
namespace X { namespace Y { } }
namespace X { } echo 1;
namespace Namespace;
use Foo;
use Foo as int;
use A\B; use C\B;
use function A\b; use function C\B;
class B { } use A\B;
use const A\B; const B = 1;
CASES
