# The commented qel.ini shows the defaults: with all its lines switched on, nothing changes.
sed 's/^;\([^ ]\)/\1/' ../../main/qel.ini > "$SCRATCH/qel.ini"
show='foreach (ini_get_all(null, false) as $name => $value) echo "$name = $value\n";'
export QEL_INI_SCAN_DIR=
"$QEL" -n -r "$show" > "$SCRATCH/without"
"$QEL" -c "$SCRATCH" -r "$show" | diff "$SCRATCH/without" - && echo the same
