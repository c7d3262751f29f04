# What a script changes in its environment, and how it reads its options.
export KNOWN=before
cat > "$SCRATCH/options.qel" <<'SCRIPT'
<?qel
var_dump(getopt('ab:c::v1', ['long', 'need:', 'may::'], $rest), $rest);
$_SERVER['argv'] = ['program', '-x', '--name=me'];
echo json_encode(getopt('x', ['name:']));
unset($_SERVER['argv']);
$argv = ['program', new class { function __toString() { unset($GLOBALS['argv']); return '-y'; } }, '-z'];
echo json_encode([getopt('yz'), getopt('y')]), "\n";
SCRIPT
"$QEL" -n "$SCRATCH/options.qel" -a -b x -cy -v -v -1 --long --need=1 --need 2 --may -x rest -a
"$QEL" -n -r '
    var_dump(putenv("KNOWN=1"), putenv("KNOWN=2"), getenv("KNOWN"), putenv("KNOWN"), getenv("KNOWN"), getenv("TERM_NOT_SET"), putenv("NEW=3"), getenv()["NEW"]);
    try { putenv("=x"); } catch (ValueError $e) { echo $e->getMessage(), "\n"; }
    putenv("KNOWN=4"); echo shell("echo \$KNOWN");
    function shell($command) { return file_get_contents("/proc/self/stat") ? getenv("KNOWN") . "\n" : ""; }'

# What a script sets is for the programs that it starts: the libraries of its own process load no code by it, and their settings stay.
cat > "$SCRATCH/own.cnf" <<'SETTINGS'
openssl_conf = start
[start]
alg_section = algorithms
[algorithms]
default_properties = "missing=yes"
SETTINGS
"$QEL" -n -r 'putenv("OPENSSL_CONF=$argv[1]"); var_dump(openssl_digest("a", "md5"));' "$SCRATCH/own.cnf"
"$QEL" -n -r 'putenv("OPENSSL_MODULES=/missing"); var_dump(openssl_digest("a", "md4") === hash("md4", "a"));'

TMPDIR=$SCRATCH/ "$QEL" -n -r 'echo sys_get_temp_dir() === getenv("SCRATCH") ? "temporary files go to TMPDIR\n" : sys_get_temp_dir();'

# Files that the C library would read by itself.
"$QEL" -n -d open_basedir=/tmp -r 'foreach (["HOSTALIASES", "RESOLV_HOST_CONF", "KNOWN"] as $name) var_dump(@putenv("$name=/etc/passwd"), getenv($name));'
