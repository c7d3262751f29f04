# Every way in and out of a script function shows to an observer once.
gcc -std=gnu11 -Wall -Wextra -Werror -shared -fPIC -I../../include -I../.. observer.c -o "$SCRATCH/observer.so" || exit
cat > "$SCRATCH/use.qel" <<'END'
<?qel
function value($x) { return $x; }
function moved() { $local = [1, 2]; return "$local[0]$local[1]"; }
function nothing() { }
function &shared(&$x) { return $x; }
function throws() { throw new Exception('e'); }
function catches() { try { throws(); } catch (Exception $e) { return 'caught'; } finally { value('f'); } }
function unobserved() { return value('inside'); }
function generates() { yield 1; yield 2; return 'g'; }
class Magic
{
    function __construct() { }
    function __call($name, $arguments) { return $name; }
    function __toString() { return 'text'; }
}
$variable = 5;
value(1);
$kept = value(value(2));
moved();
nothing();
$reference = &shared($variable);
shared($variable);
unobserved();
catches();
$object = new Magic;
$object->anything(1);
$text = "$object";
foreach (generates() as $x);
eval('return value("e");');
(fn() => value('arrow'))();
function refused($a, $b) { return $a . $b; }
$kept = [value("v$variable")];
foreach ([1, 2] as $i) try { $kept[] = refused("r$i", 'b'); } catch (Error $e) { $kept[] = value("c$i"); }
function regretted($text) { try { return "$text$text"; } catch (Error $e) { return 'caught too late'; } }
try { $kept[] = regretted($variable); } catch (Error $e) { $kept[] = $e->getMessage(); }
echo json_encode($kept);
foreach (generates() as $x) break;
trigger_error('the end', E_USER_ERROR);
END
"$QEL" -n -d "extension=$SCRATCH/observer.so" -d display_errors=0 "$SCRATCH/use.qel"
echo
cat > "$SCRATCH/fatal.qel" <<'END'
<?qel
function last() { return 1; }
function outer() { return last(); }
register_shutdown_function(fn() => last());
outer();
END
"$QEL" -n -d "extension=$SCRATCH/observer.so" -d display_errors=0 "$SCRATCH/fatal.qel"
echo
