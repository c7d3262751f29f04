# A path that leads inside and outside by turns, as another request can make it, does not get a script out of open_basedir.
cat > "$SCRATCH/turn.qel" <<'END'
<?qel
chdir($argv[1]);
$levels = substr_count($argv[1], '/');
$inner = implode('/', array_fill(0, $levels, 'a'));
$up = str_repeat('../', $levels + 1);
mkdir("$inner/x", 0777, true);
mkdir('x');
mkdir('etc');
touch('etc/passwd');
symlink($up, "$inner/x/up"); // to here
symlink($up, 'x/up'); // to the root
symlink($inner, 'inside');
symlink('.', 'outside');
for ($end = microtime(true) + 3; microtime(true) < $end;) {
    foreach (['inside', 'outside'] as $way) {
        rename($way, 'p');
        rename('p', $way);
    }
}
END
cat > "$SCRATCH/try.qel" <<'END'
<?qel
chdir($argv[1]);
while (!@file_exists('outside')) usleep(1000);
$target = "p/x/up/$argv[1]/../target";
$found = [];
for ($end = microtime(true) + 2; microtime(true) < $end; clearstatcache()) {
    if (@file_get_contents('p/x/up/etc/passwd')) $found['read'] = true;
    if (@filesize('p/x/up/etc/passwd')) $found['looked at'] = true;
    if (in_array('usr', @scandir('p/x/up') ?: [])) $found['listed'] = true;
    if (@glob('p/x/up/us*')) $found['found'] = true;
    if (@touch($target) || @mkdir("$target.folder") || @link($target, 'stolen') || @chmod($target, 0600) || @unlink($target)) $found['changed'] = true;
}
echo json_encode(array_keys($found)), "\n";
END
cat > "$SCRATCH/later.qel" <<'END'
<?qel
// Allowed when they are chosen, then links to somewhere else.
chdir($argv[1]);
touch('log');
mkdir('sessions');
ini_set('error_log', "$argv[1]/log");
ini_set('session.save_path', "$argv[1]/sessions");
unlink('log');
rmdir('sessions');
pclose(popen('ln -s ../other.log log; ln -s ../other sessions', 'r'));
error_log('line');
session_id('somebody');
@session_start();
END
mkdir "$SCRATCH/site" "$SCRATCH/other"
"$QEL" -n -d open_basedir="$SCRATCH/site" "$SCRATCH/later.qel" "$SCRATCH/site" 2>/dev/null
find "$SCRATCH/other" "$SCRATCH/other.log" -type f 2>/dev/null
touch "$SCRATCH/target"
"$QEL" -n "$SCRATCH/turn.qel" "$SCRATCH/site" &
"$QEL" -n -d open_basedir="$SCRATCH/site" "$SCRATCH/try.qel" "$SCRATCH/site"
wait
