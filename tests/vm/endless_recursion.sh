# Recursion that nests native code ends in a fatal error, not in the death of the process. What the sanitizers think of it is dropped.
run() { "$QEL" -n -d memory_limit=-1 -r "$1" 2>/dev/null; echo "status $?"; }
run 'class C { function __toString() { return "$this"; } } echo new C;'
run 'function f($list) { return array_map("f", [$list]); } f(1);'
run '$a = $b = []; for ($i = 0; $i < 1500000; $i++) { $a = [$a]; $b = [$b]; } var_dump($a == $b);'
