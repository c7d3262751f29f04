# Every way to say what is to be run: what the script gets, and the exit status.
cd "$SCRATCH"
show='echo implode(" ", $argv), " ", $argc;'
printf '#!/usr/bin/env qel\n<?qel\n%s exit(3);' "$show" >script.qel
try() { "$@" </dev/null; echo " [$?]"; }
try "$QEL" -n script.qel one -n two
try "$QEL" -n -f script.qel -- -x
try "$QEL" -n -r "$show" one two
try "$QEL" -n -r 'throw new Exception("out");'
try "$QEL" -n -r 'set_exception_handler(function ($e) { echo "handled ", $e->getMessage(); }); throw new Exception("out");'
try "$QEL" -n -r 'set_exception_handler(function ($e) { exit(4); }); throw new Exception("out");'
echo "<?qel $show" | "$QEL" -n; echo
echo "<?qel $show" | "$QEL" -n -- -x; echo

lines() { printf 'a\n\nc\r\nlast'; }
lines | "$QEL" -n -B '$n = 0;' -R '$n++; echo "$argi=$argn ";' -E 'echo "$n lines\n";'
echo '<?qel echo "[$argn]";' >line.qel
lines | "$QEL" -n -F line.qel -E 'echo "\n";'
printf '#!tool\n<?qel echo "$argi\\n";' >tool
lines | "$QEL" -n -R 'if ($argi < 3) include "tool";'
lines | "$QEL" -n -R 'echo $argn; if ($argi == 2) exit(5);'; echo "[$?]"

echo '<?qel echo (;' >broken.qel
try "$QEL" -n -l script.qel
try "$QEL" -n -l broken.qel
try "$QEL" -n broken.qel | sed "s|$PWD|.|"
echo '<?qel echo get_included_files() === [__FILE__] && __FILE__ === getcwd() . "/place.qel" && $_SERVER["SCRIPT_FILENAME"] === "place.qel"
    && $_SERVER["argv"] === ["place.qel", "-a"] ? "knows its place" : __FILE__;' >place.qel
try "$QEL" -n place.qel -a
mkdir folder
echo '<?qel include "part.inc";' >folder/page.qel
echo '<?qel echo "finds what lies beside it";' >folder/part.inc
try "$QEL" -n folder/page.qel
printf '<?qel\n/* away */ echo 1; // away\n' >comments.qel
try "$QEL" -n -w comments.qel
try "$QEL" -n -s comments.qel

echo "lines that come slowly, through an input that does not block:"
python3 -c '
import os, subprocess, time
out, into = os.pipe()
os.set_blocking(out, False)
program = subprocess.Popen([os.environ["QEL"], "-n", "-R", "echo \"[$argn]\";"], stdin=out)
os.close(out)
for text in b"on", b"e\ntwo\n", b"three":
    time.sleep(0.2)
    os.write(into, text)
os.close(into)
program.wait()'; echo
seq 3 | "$QEL" -n -R 'echo "$argn, and no more\n"; fclose(STDIN);'
seq 30000 | "$QEL" -n -d memory_limit=6M -R '$last = array_map(function ($n) { return fn() => fn() => $n; }, [$argn]);' -E 'echo $last[0]()(), " lines with closures\n";'
