# Generated code: chains of 10,000 operators, calls and elements, and thousands of cases, variables and constants.
repeat() { printf -- "$1%.0s" $(seq "$2"); }
numbered() { seq "$2" | sed "s/.*/$1/" | tr -d '\n'; }
{
    echo '<?qel function one() { return 1; } class O { public $x = "end"; function f() { return $this; } } $a = 1; $o = new O;'
    echo "echo strlen(\$a$(repeat ' . $a' 9999)), ' ', 1$(repeat ' + $a' 9999), ' ', strlen('x'$(repeat " . 'x'" 9999)), ' ', 0$(repeat ' || 0' 9999) || 5, \"\\n\";"
    echo "const SUM = QEL_INT_SIZE$(repeat ' + QEL_INT_SIZE' 9999); echo SUM, ' ', \$o$(repeat '->f()' 10000)->x, \"\\n\";"
    echo "\$list = [$(seq -s, 20000)]; echo count(\$list), ' '; \$text = \"$(repeat '{$a}-' 10000)\"; echo strlen(\$text), ' ';"
    echo "switch (7777) { $(numbered 'case &: $hit = &; break; ' 10000) } echo \$hit, ' ';"
    echo "$(numbered '$v& = &; ' 5000) echo \$v4999, ' ', one()$(repeat ' + one()' 9999), \"\\n\";"
} > "$SCRATCH/long.qel"
"$QEL" -n "$SCRATCH/long.qel"
# A chain that no stack is deep enough for.
(
    ulimit -s 4096
    echo "<?qel echo \$o$(repeat '->f()' 200000);" > "$SCRATCH/endless.qel"
    "$QEL" -n "$SCRATCH/endless.qel" | sed -n 's/ in .*//p'
)
