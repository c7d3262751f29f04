# Serving a site: files, scripts, odd requests, clients that vanish.
cd "$SCRATCH"
mkdir -p site/folder site/v1.2 site/scripts
echo 'a { }' > site/style.css
echo 'folder page' > site/folder/index.html
echo 'version page' > site/v1.2/index.html
printf 'plain' > 'site/a+b c.txt'
head -c 3000000 /dev/zero > site/big.bin
cat > site/index.qel <<'END'
<?qel echo $_SERVER['SCRIPT_NAME'], ' ', $_SERVER['PATH_INFO'] ?? 'no path info', ' ', $_SERVER['QEL_SELF'], ' ', $_SERVER['QUERY_STRING'] ?? 'no query';
END
cat > site/post.qel <<'END'
<?qel
$body = file_get_contents('qel://input');
foreach ($_FILES as $name => $file) $body .= "$name={$file['name']}:" . file_get_contents($file['tmp_name']);
echo $_SERVER['REQUEST_METHOD'], ' ', $_SERVER['SERVER_PROTOCOL'], ' ', $body, ' ', json($_POST), json($_COOKIE), ' ', getallheaders()['X-Long'] ?? '-', ' ', $_SERVER['HTTP_X_LONG'] ?? '-';
function json($array) { return '[' . implode(',', array_map(fn($key, $value) => "$key=$value", array_keys($array), $array)) . ']'; }
END
cat > site/answer.qel <<'END'
<?qel
header('X-Set:  by script');
switch ($_GET['how']) {
case 'status': http_response_code(404); break;
case 'line': header('HTTP/1.1 299 My Own'); break;
case 'redirect': header('Location: /'); break;
case 'unchanged': http_response_code(304); exit;
case 'exit': echo 'left'; exit(3);
case 'callback': header_register_callback(function () { header('X-Late: 1'); exit; }); header('Location: /'); break;
case 'callback, text': ini_set('display_errors', 0); ob_start(); header_register_callback(function () { header('X-Late: 1'); throw new Exception('late'); }); echo 'text'; break;
case 'early': flush(); echo 'text'; break;
case 'colours': ini_set('highlight.string', '"><u>'); ob_start(); qelinfo(INFO_CONFIGURATION); preg_match('/highlight.string.*/', ob_get_clean(), $row); echo $row[0]; break;
case 'end':
    class Notes { public $context; function stream_open() { return true; } function stream_close() { echo ' closed in ', basename(getcwd()); } }
    stream_wrapper_register('notes', 'Notes');
    register_shutdown_function(function () { echo ' ended in ', basename(getcwd()); });
    ob_start(fn($page) => "($page)");
    $open = [fopen('notes://', 'w'), fopen('qel://output', 'w')];
    stream_filter_append($open[1], 'convert.base64-encode');
    fwrite($open[1], 'text');
    break;
case 'headers': echo implode('|', apache_response_headers()); break;
}
END
cat > site/dirty.qel <<'END'
<?qel
declare(ticks=1);
$kept = pfsockopen('127.0.0.1', $_SERVER['SERVER_PORT']); // with a filter that another request has put on it
if ($_GET['how'] == 'look') {
    fclose($kept);
    echo ini_get('precision'), ' ', basename(getcwd()), ' ', var_export(getenv('DIRT'), true), ' ', umask(), ' ', http_response_code(), ' ', (int)class_exists('Dirt'), ob_get_level(),
        ' ', var_export(error_get_last(), true), ' ', var_export(openssl_error_string(), true), ' ', error_reporting(), ' ', pcntl_alarm(0), ' ', gc_status()['threshold'];
    $open = count(scandir('/proc/self/fd'));
    if (!file_exists('../open')) file_put_contents('../open', $open);
    if ($open != file_get_contents('../open')) echo ' files that nobody has closed: ', $open - file_get_contents('../open');
    syslog(LOG_INFO, 'not for the first request');
    exit;
}
openlog('first request', LOG_PERROR, LOG_USER);
stream_filter_append($kept, 'string.rot13'); ini_set('precision', '5'); ini_set('display_errors', '0'); chdir('/'); putenv('DIRT=1'); umask(0); http_response_code(418); if (true) { class Dirt {} } ob_start();
for ($i = 0; $i < 20000; $i++) $alive[] = $last = new stdClass;
pcntl_signal(SIGTERM, fn() => 1); pcntl_alarm(1000);
register_shutdown_function(function () { chdir('/'); });
openssl_pkey_get_private('none');
if ($_GET['how'] == 'fatal') undefined();
if ($_GET['how'] == 'memory') { ini_set('memory_limit', '8M'); str_repeat('x', 100000000); }
if ($_GET['how'] == 'full') { ini_set('memory_limit', '8M'); while (true) $rows[] = @str_repeat('y', 1500); }
if ($_GET['how'] == 'filter') {
    class F extends qel_user_filter {
        function filter($in, $out, &$consumed, $closing): int { if ($closing) throw new Exception('at the end'); return PSFS_FEED_ME; }
    }
    stream_filter_register('f', 'F');
    foreach ([1, 2] as $i) { $files[] = $f = fopen(__DIR__ . "/../filtered$i", 'w'); stream_filter_append($f, 'f'); fwrite($f, 'x'); }
}
if ($_GET['how'] == 'late') {
    class Late extends SessionHandler {
        public $context;
        function open($path, $name): bool { return true; }
        function read($id): string { return ''; }
        function write($id, $data): bool { return $this->stream_close(); }
        function close(): bool { return true; }
        function stream_open() { return true; }
        function stream_close() { umask(0); putenv('DIRT=2'); vix_autoload_register(fn() => 1); register_tick_function(fn() => 1); return stream_filter_register(uniqid(), 'Late'); }
    }
    stream_wrapper_register('late', 'Late');
    $late = fopen('late://', 'w');
    session_set_save_handler(new Late, false);
    session_start();
}
if ($_GET['how'] == 'fork' && !pcntl_fork()) { ob_end_clean(); exit; }
pcntl_wait($status); // a child holds $kept, too
echo 'dirty';
END
cat > site/endless.qel <<'END'
<?qel
if (isset($_GET['alone'])) ignore_user_abort(true);
for ($i = 0; $i < 200; $i++) { echo str_repeat('x', 100000); if (connection_aborted()) break; }
file_put_contents($_GET['file'], 'went on to ' . ($i < 200 ? 'the abort' : 'the end'));
END
cat > client.qel <<'END'
<?qel
require $argv[2];
echo "--- files\n";
foreach (['/style.css', '/folder', '/folder/', '/v1.2/', '/a+b%20c.txt', '/folder/../../style.css', '/%2e%2e/%2e%2e/style.css', '/none.css', '/style.css%00', '/style.css%00.qel'] as $path) get($path);
get('/big.bin', '', 'HEAD');
get('/none.css', '', 'HEAD');
echo 'big: ', strlen(talk("GET /big.bin HTTP/1.0\r\n\r\n")) > 3000000 ? 'all of it' : 'cut', "\n";

echo "--- scripts\n";
foreach (['/', '/news/today?a', '/index.qel/x/y.z?', '/answer.qel?how=status', '/answer.qel?how=line', '/answer.qel?how=redirect', '/answer.qel?how=unchanged', '/answer.qel?how=exit',
    '/answer.qel?how=headers', '/answer.qel?how=colours', '/answer.qel?how=callback', '/answer.qel?how=callback,+text', '/answer.qel?how=end'] as $path) get($path);
get('/', '', 'HEAD');
get('/answer.qel?how=early', '', 'HEAD');

echo "--- requests\n";
$upload = "--B\r\nContent-Disposition: form-data; name=\"f\"; filename=\"n.txt\"\r\n\r\nbytes\r\n--B--\r\n";
$head = "POST /post.qel HTTP/1.1\r\n";
$requests = [
    'form' => $head . "Cookie: c=1\r\nContent-Type: application/x-www-form-urlencoded\r\nContent-Length: 7\r\n\r\na=b&c=d",
    'upload' => $head . "Content-Type: multipart/form-data; boundary=B\r\nContent-Length: " . strlen($upload) . "\r\n\r\n$upload",
    'long address' => 'POST /post.qel?' . str_repeat('a&', 1001) . " HTTP/1.1\r\nContent-Type: application/x-www-form-urlencoded\r\nContent-Length: 3\r\n\r\na=b",
    'large form' => "POST / HTTP/1.1\r\nContent-Type: application/x-www-form-urlencoded\r\nContent-Length: 1001\r\n\r\n" . str_repeat('a', 1001),
    'folded header' => $head . "X-Long: one\r\n\ttwo \r\nx-long: second\r\nContent-Length: 5\r\n\r\nhello",
    'chunks' => $head . "Transfer-Encoding: gzip, Chunked\r\nContent-Length: 99\r\n\r\n5\r\nhello\r\n6;x=y\r\n world\r\n0\r\nTrailer: 1\r\n\r\n",
    'underscores' => $head . "X_Long: forged\r\nX.Long: forged\r\nX-Long: real\r\nContent_Length: 3\r\nContent-Length: 2\r\n\r\nhi",
    'line feeds' => "\r\n\nPUT /post.qel HTTP/1.0\nContent-Length: 2\nContent-Length: 2\n\nhi",
    'no version' => "GET /post.qel\r\n",
    'with host' => "GET http://else.where/post.qel?a#b HTTP/1.1\r\n\r\n",
    'one behind the other' => "GET /post.qel HTTP/1.1\r\n\r\nGET /style.css HTTP/1.1\r\n\r\nnonsense",
];
foreach ($requests as $what => $request) {
    $answer = talk($request);
    show($what, $answer);
    foreach ([1, 7] as $piece) if (explode("\r\n\r\n", talk($request, $piece), 2)[1] !== explode("\r\n\r\n", $answer, 2)[1]) echo "  differs in pieces of $piece\n";
}
$client = stream_socket_client("tcp://$address");
fwrite($client, $head . "Expect: 100-Continue\r\nContent-Length: 5\r\n\r\n");
echo 'asked before the body: ', trim(fgets($client) . fgets($client)), "\n";
fwrite($client, 'large');
show('large body', stream_get_contents($client));
show('unknown method', talk("BREW /post.qel HTTP/1.1\r\n\r\n"));
$refused = [
    'lower case' => "get / HTTP/1.1\r\n\r\n", 'no path' => "GET x HTTP/1.1\r\n\r\n", 'blank in path' => "GET /a b HTTP/1.1\r\n\r\n", 'version' => "GET / HTTP/x\r\n\r\n",
    'blank before colon' => "GET / HTTP/1.1\r\nA : b\r\n\r\n", 'no colon' => "GET / HTTP/1.1\r\nA\r\n\r\n", 'continues nothing' => "GET / HTTP/1.1\r\n A: b\r\n\r\n",
    'NUL' => "GET / HTTP/1.1\r\nA: \0\r\n\r\n", 'two lengths' => "POST / HTTP/1.1\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\nab",
    'length' => "POST / HTTP/1.1\r\nContent-Length: 1x\r\n\r\n", 'no length' => "POST / HTTP/1.1\r\nContent-Length:\r\n\r\n",
    'huge length' => "POST / HTTP/1.1\r\nContent-Length: 99999999999999999999\r\n\r\n", 'chunk' => "POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\nx\r\n",
    'endless head' => "GET / HTTP/1.1\r\nA: " . str_repeat('x', 100000),
];
foreach ($refused as $what => $request) if (!str_starts_with($answer = talk($request), 'HTTP/1.1 400 Bad Request')) show("not refused: $what", $answer);
show('encrypted', talk("\x16\x03\x01\x02\x00\x01"));

echo "--- nothing stays\n";
$long = str_repeat('a', 20000); // the log line of this request needs room, too
foreach (['plain', 'fatal', 'memory', 'full', 'filter', 'late', 'fork'] as $how) { talk("GET /dirty.qel?how=$how&$long HTTP/1.1\r\n\r\n"); get('/dirty.qel?how=look'); }

echo "--- clients that vanish\n";
foreach (['', '&alone'] as $alone) {
    $file = getcwd() . '/end' . strlen($alone);
    $client = stream_socket_client("tcp://$address");
    fwrite($client, "GET /endless.qel?file=$file$alone HTTP/1.1\r\n\r\n");
    fread($client, 1000);
    fclose($client);
    get('/style.css');
    echo file_exists($file) ? file_get_contents($file) : 'ended', "\n";
}
foreach (["GET /big.bin HTTP/1.1\r\n\r\n", 'GET /', ''] as $text) {
    $client = stream_socket_client("tcp://$address");
    if ($text) fwrite($client, $text);
    fclose($client);
}
talk("GET /style.css HTTP/1.1\r\n\r\n"); // when the next one is answered, the server has seen all of them go
get('/style.css');
END
: > log
"$QEL" -n -d post_max_size=1000 -S 127.0.0.1:0 -t site > log 2>&1 &
until address=$(sed -n 's/.*(http:..\(.*\)) started/\1/p' log); [ "$address" ]; do sleep 0.05; done
"$QEL" -n client.qel "$address" "$OLDPWD/web_client.part"
echo '--- log'
sed -n '/first request/p; s/.*\(Invalid request.*\)/\1/p; s/.*\(Closed without.*\)/\1/p' log | sort | uniq -c | sed 's/^ *//'
kill %1; wait %1; echo "status $?"

echo "--- a script that hangs, and the second signal"
echo '<?qel touch("hangs"); while (true) sleep(1);' > site/hang.qel
for workers in '' 2; do
    rm -f hangs; : > log
    QEL_CLI_SERVER_WORKERS=$workers "$QEL" -n -S 127.0.0.1:0 -t site > log 2>&1 &
    server=$!
    until address=$(sed -n 's/.*(http:..\(.*\)) started/\1/p' log | head -n 1); [ "$address" ]; do sleep 0.05; done
    "$QEL" -n -r 'fwrite($s = stream_socket_client("tcp://$argv[1]"), "GET /hang.qel HTTP/1.0\r\n\r\n"); while (!file_exists("site/hangs")) { usleep(10000); clearstatcache(); }' "$address"
    rm site/hangs
    while kill $server 2>/dev/null; do sleep 0.2; done; wait $server; echo "status $?"
done
