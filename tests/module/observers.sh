# Observers see user functions begin and end, in generators each time they run, and errors before anybody else.
gcc -std=gnu11 -Wall -Wextra -Werror -shared -fPIC -I../../include -I../.. observers.c -o "$SCRATCH/observers.so" || exit
cat > "$SCRATCH/use.qel" <<'END'
<?qel
function plain($x) { return $x; }
function Capital() { return plain('text'); }
function numbers() { yield 1; yield 2; }
function fails() { throw new Exception; }
class Magic { function __call($name, $arguments) { return 5; } }
echo "\n"; plain(1);
echo "\n"; Capital();
echo "\n"; foreach (numbers() as $n) echo $n;
echo "\n"; try { fails(); } catch (Exception $e) {}
echo "\n"; (new Magic)->anything();
echo "\n"; (fn() => plain(3))();
echo "\n"; echo @$missing;
echo "\n"; function ends() { exit; } ends();
END
"$QEL" -n -d "extension=$SCRATCH/observers.so" "$SCRATCH/use.qel"
