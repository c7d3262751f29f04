# What open_basedir lets a script reach: through links, upwards, new names, and after the script has narrowed it.
cd "$SCRATCH" && mkdir -p site/sub site2 outside && echo secret > outside/file && echo page > site/page
ln -s ../outside site/way_out
ln -s ../outside/new site/dangling
ln -s sub site/inner
cat > site/script.qel <<'SCRIPT'
<?qel
function reaches($path) { return @file_get_contents($path) !== false; }
function creates($path) { return @file_put_contents($path, 'x') !== false; }
foreach (['site/page', 'site/inner/../page', 'site2/../site/page', 'outside/file', 'site/way_out/file', 'site/../outside/file'] as $path)
    echo $path, ' ', reaches($path) ? 'read' : 'refused', "\n";
foreach (['site/new', 'site/way_out/new', 'site/dangling', 'site2/new', 'site/none/../../outside/new'] as $path)
    echo $path, ' ', creates($path) ? 'written' : 'refused', "\n";
foreach (['site/page', 'outside/file', 'outside/none', 'site/way_out/file'] as $path)
    echo $path, ' ', stream_resolve_include_path($path) ? 'found' : 'not found', "\n";
include 'outside/file';
include_once 'site/way_out/file';
foreach (['', '/', 'outside', 'site:outside', 'site/sub/../sub', 'site'] as $wider)
    echo "'$wider' ", ini_set('open_basedir', $wider) === false ? 'refused' : 'set', "\n";
echo reaches('site/page') ? 'read' : 'refused', ' ', creates('site/sub/new') ? 'written' : 'refused', "\n";
SCRIPT
"$QEL" -n -d "open_basedir=$SCRATCH/site" site/script.qel 2>&1 | sed "s,$SCRATCH,SCRATCH,g"
"$QEL" -n -d open_basedir=. -r 'mkdir("gone"); chdir("gone"); rmdir("../gone"); var_dump(@file_get_contents("./../outside/file"));'
