# What does not go together, and what is not there, is said clearly.
cd "$SCRATCH"
echo '<?qel echo "ran\n";' >a.qel
while read -r options; do
    printf '%s: ' "$options"
    eval "\"\$QEL\" -n $options" </dev/null 2>&1 | head -1
    eval "\"\$QEL\" -n $options" </dev/null >/dev/null 2>&1 || echo "  status $?"
done <<'END'
-r 1 -r 2
-f a.qel -f a.qel
-R 1 -F a.qel
-B 1 -B 2 -R 3
-E 1 -E 2
-r 1 -R 2
-a -r 1
-s -r 1
-r 1 -s
-R 1 -w
-r
-X
--nosuch
none.qel
.
--ri nosuch
-m
-i
-h
END
version=$("$QEL" -n -r 'echo QEL_VERSION;')
"$QEL" -n -v | sed "s/^QEL $version (cli) .*/-v: its version/; q"
