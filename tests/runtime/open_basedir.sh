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

# Sessions lie where the server says, out of the script's reach. Itself it can choose only what it reaches.
"$QEL" -n -d "open_basedir=$SCRATCH/site" -d "session.save_path=$SCRATCH/outside" -r '
ob_start();
session_id("visitor");
echo "sessions: ", session_start() && session_write_close() ? "kept" : "lost", "\n";
foreach (["outside", "1;site/way_out", "site/sub"] as $folder) {
    @session_save_path($folder);
    echo "sessions in $folder: ", session_save_path() === $folder ? "set" : "refused", "\n";
}'
ls outside

# Files that the library for certificates would open by itself.
cat > site/request.qel <<'SCRIPT'
<?qel
set_error_handler(function ($level, $message) { echo '  ! ', $message, "\n"; return true; });
chdir('site');
$key = openssl_pkey_new(['private_key_bits' => 2048]);
$usual = "[req]\ndistinguished_name = dn\nreq_extensions = e\n[dn]\ncommonName_default = name\n[e]\n";
foreach (["subjectAltName = DNS:www.includes.com", "# .include ../outside/file", "proxyCertInfo = language:id-ppl-anyLanguage,policy:file:../outside/file", "\n.include ../outside/file", "\n.incl\\\nude ../outside/file", "\nx::.include ../outside/file"] as $line) {
    file_put_contents('request.cnf', $usual . $line);
    echo json_encode($line), ' ', is_object(openssl_csr_new([], $key, ['config' => 'request.cnf'])) ? 'used' : 'refused', "\n";
}
file_put_contents('random', 'x');
foreach (['', "[req]\nRANDFILE = random"] as $text) {
    file_put_contents('request.cnf', $text);
    echo json_encode($text), ' ', is_object(openssl_pkey_new(['config' => 'request.cnf', 'private_key_bits' => 512])) ? 'used' : 'refused', "\n";
}
echo file_get_contents('random'), "\n";
openssl_x509_export(openssl_csr_sign(openssl_csr_new(['CN' => 'x'], $key), null, $key, 1), $certificate);
openssl_pkey_export($key, $text);
openssl_pkey_export($key, $locked, 'phrase');
foreach (['own.pem' => $certificate, 'both.pem' => $certificate . $text, 'key.pem' => $text, 'locked.pem' => $locked, 'later.pem' => ''] as $name => $text) file_put_contents($name, $text);
$cases = [
    ['local_cert' => '../outside/file'],
    ['local_cert' => 'own.pem', 'local_pk' => '../outside/file'],
    ['SNI_server_certs' => ['x' => '../outside/file']],
    ['local_cert' => 'both.pem'],
    ['local_cert' => 'own.pem', 'local_pk' => 'key.pem'],
    ['local_cert' => 'own.pem', 'local_pk' => 'locked.pem', 'passphrase' => 'phrase'],
    ['SNI_server_certs' => ['x' => ['local_cert' => 'own.pem', 'local_pk' => 'locked.pem']], 'passphrase' => 'phrase'],
    ['SNI_server_certs' => ['x' => ['local_cert' => 'pipe', 'local_pk' => 'later.pem']]], // which is a link to a key outside as soon as the pipe is read
];
foreach ($cases as $options) {
    $server = stream_socket_server('tcp://127.0.0.1:0', $error, $message, 12, stream_context_create(['ssl' => $options]));
    $client = stream_socket_client('tcp://' . stream_socket_get_name($server, false), $error, $message, 9, 4, stream_context_create(['ssl' => ['peer_name' => 'x', 'cafile' => 'own.pem']]));
    $accepted = stream_socket_accept($server);
    foreach ([$client, $accepted] as $end) stream_set_blocking($end, false);
    do {
        $result = stream_socket_enable_crypto($accepted, true, STREAM_CRYPTO_METHOD_TLS_SERVER);
        if ($result !== false) stream_socket_enable_crypto($client, true, STREAM_CRYPTO_METHOD_TLS_CLIENT);
    } while ($result === 0);
    echo json_encode($options), ' ', json_encode($result), "\n";
}
SCRIPT
mkfifo site/pipe
{ exec 3> site/pipe; cp site/key.pem outside; ln -sf ../outside/key.pem site/later.pem; cat site/own.pem >&3; } &
"$QEL" -n -d "open_basedir=$SCRATCH/site" site/request.qel 2>&1 | sed "s,$SCRATCH,SCRATCH,g"
kill $! 2> /dev/null
