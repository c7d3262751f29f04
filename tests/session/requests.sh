# Sessions over HTTP: cookies, headers, ids in URLs, the progress of uploads, requests that wait for each other.
cd "$SCRATCH"
mkdir site stored
cat > site/count.qel <<'END_OF_PAGE'
<?qel
session_start(['use_strict_mode' => isset($_GET['strict'])]);
$_SESSION['n'] = ($_SESSION['n'] ?? 0) + 1;
echo session_id(), ' ', $_SESSION['n'], ' [', SID, '] <a href="count.qel?x=1">again</a>';
END_OF_PAGE
cat > site/cookie.qel <<'END_OF_PAGE'
<?qel
header('Set-Cookie: other=1');
session_set_cookie_params(['lifetime' => 3600, 'path' => '/a', 'domain' => 'example.com', 'secure' => true, 'httponly' => true, 'samesite' => 'Lax']);
session_cache_limiter($_GET['cache']);
session_id('a,b');
session_start();
session_regenerate_id();
session_id() === 'a,b' and print 'kept';
END_OF_PAGE
cat > site/late.qel <<'END_OF_PAGE'
<?qel
echo 'printed';
flush();
echo json_encode([@session_start(), error_get_last()['message']]);
END_OF_PAGE
cat > site/slow.qel <<'END_OF_PAGE'
<?qel
session_start();
$n = $_SESSION['n'] ?? 0;
usleep(20000);
$_SESSION['n'] = $n + 1;
END_OF_PAGE
cat > site/away.qel <<'END_OF_PAGE'
<?qel
class Away extends SessionHandler { function validateId($id) { throw new Exception('The store does not answer'); } }
session_set_save_handler(new Away);
try { session_start(['use_strict_mode' => true]); } catch (Exception $e) { echo $e->getMessage(); }
END_OF_PAGE
cat > site/upload.qel <<'END_OF_PAGE'
<?qel
session_start();
foreach ($_SESSION as $name => $value) {
    if (is_array($value)) {
        echo $name, ' ', abs(time() - ($value['start_time'] ?? 0)) < 60 ? 'now' : 'some time', ' ';
        unset($value['start_time'], $value['files'][0]['start_time'], $value['files'][1]['start_time'], $value['files'][0]['tmp_name'], $value['files'][1]['tmp_name']);
    }
    echo $name, ' ', json_encode($value), "\n";
}
echo json_encode(array_map(fn($file) => $file['error'], $_FILES)), json_encode($_POST);
END_OF_PAGE
cat > client.qel <<'END_OF_CLIENT'
<?qel
require $argv[2];
function ask($path, $headers = '') {
    $answer = talk("GET $path HTTP/1.1\r\n$headers\r\n");
    $answer = preg_replace(['/^(Date|Host|Connection|X-Powered-By|Content-type|HTTP).*\r\n/mi', '/\b[0-9a-f]{32}\b/', '/(expires=)\w{3}, \d\d-\w{3}-\d{4} \d\d:\d\d:\d\d GMT/', '/(Expires|Last-Modified): (?!.*1981).*GMT/'],
        ['', 'ID', '$1DATE', '$1: DATE'], $answer);
    echo "* $path ", trim($headers), "\n", trim(str_replace("\r", '', $answer)), "\n";
}
function upload($cookie, $fields) {
    $body = '';
    foreach ($fields as $name => $value)
        $body .= "--limit\r\nContent-Disposition: form-data; name=\"" . rtrim($name, '*') . '"' . (str_ends_with($name, '*') ? '; filename="f.txt"' : '') . "\r\n\r\n$value\r\n";
    $body .= "--limit--\r\n";
    $answer = talk("POST /upload.qel HTTP/1.1\r\nCookie: QELSESSID=$cookie\r\nContent-Type: multipart/form-data; boundary=limit\r\nContent-Length: " . strlen($body) . "\r\n\r\n$body");
    echo explode("\r\n\r\n", $answer, 2)[1], "\n";
}
switch ($argv[3]) {
case 'cookies':
    ask('/count.qel');
    foreach (['QELSESSID=known', 'QELSESSID=known', 'QELSESSID[]=known', 'QELSESSID=a%3Cb', 'QELSESSID=a_b', 'QELSESSID=' . str_repeat('a', 251)] as $cookie) ask('/count.qel', "Cookie: $cookie\r\n");
    $count = fn($id, $query) => substr_count(talk("GET /count.qel$query HTTP/1.1\r\nCookie: QELSESSID=$id\r\n\r\n"), 'Set-Cookie');
    rename('stored', 'away'); // for a moment: visitors keep their ids
    foreach (['', '?strict=1'] as $query) echo $count('known', $query), "\n";
    rename('away', 'stored');
    foreach (['' => 0700, '?strict=1' => 0] as $query => $rights) { // the same for a folder that only root can enter
        chmod('stored', $rights);
        echo $count('other', $query), "\n";
    }
    chmod('stored', 0700);
    ask('/count.qel?QELSESSID=known');
    foreach (['public', 'private', 'private_no_expire', '', 'unknown'] as $cache) ask("/cookie.qel?cache=$cache");
    ask('/late.qel');
    ask('/away.qel', "Cookie: QELSESSID=known\r\n");
    break;
case 'names':
    foreach (['my.site', 'my_site'] as $name) ask('/count.qel', "Cookie: $name=known\r\n");
    break;
case 'urls':
    ask('/count.qel');
    ask('/count.qel?QELSESSID=known');
    ask('/count.qel?QELSESSID=known', "Referer: http://elsewhere/\r\n");
    ask('/count.qel/QELSESSID=path/');
    ask('/count.qel', "Cookie: QELSESSID=known\r\n");
    break;
case 'crowd':
    for ($i = 0; $i < 10; $i++) fwrite($clients[] = stream_socket_client("tcp://$address"), "GET /slow.qel HTTP/1.1\r\nCookie: QELSESSID=crowd\r\n\r\n");
    foreach ($clients as $client) stream_get_contents($client);
    echo file_get_contents('stored/sess_crowd'), "\n";
    break;
case 'uploads':
    $field = 'QEL_SESSION_UPLOAD_PROGRESS';
    file_put_contents('stored/sess_up', 'kept|b:1;');
    upload('up', [$field => 'one', 'a*' => 'first', 'b*' => str_repeat('x', 50000)]);
    upload('up', ['a*' => 'too early', $field => 'two']);
    upload('up', [$field => 'three']);
    file_put_contents('stored/sess_cancel', 'upload_progress_four|a:1:{s:13:"cancel_upload";b:1;}');
    upload('cancel', [$field => 'four', 'a*' => 'first']);
    echo implode(' ', array_diff(scandir('stored'), ['.', '..'])), "\n";
    break;
case 'full':
    file_put_contents('stored/sess_big', 'x|s:20000000:"' . str_repeat('x', 20000000) . '";');
    ob_start();
    upload('big', ['QEL_SESSION_UPLOAD_PROGRESS' => 'one', 'a*' => 'first']);
    echo strpos(ob_get_clean(), 'Allowed memory size') ? 'no room, ' : '', flock(fopen('stored/sess_big', 'r'), LOCK_EX | LOCK_NB) ? 'free' : 'locked', "\n";
}
END_OF_CLIENT
with() {
    what=$1; shift
    echo "--- $what $*"
    : > log
    "$QEL" -n -d "session.save_path=$SCRATCH/stored" -d session.gc_probability=0 "$@" -S 127.0.0.1:0 -t site > log 2>&1 &
    server=$!
    until address=$(sed -n 's/.*(http:..\(.*\)) started/\1/p' log | head -1); [ "$address" ]; do sleep 0.05; done
    "$QEL" -n client.qel "$address" "$OLDPWD/../network/web_client.part" $what
    kill $server; wait $server
    rm -f stored/*
}
with cookies
with names -d session.name=my.site
with urls -d session.use_trans_sid=1 -d session.use_only_cookies=0 -d session.referer_check=example
export QEL_CLI_SERVER_WORKERS=4
with crowd
unset QEL_CLI_SERVER_WORKERS
with uploads
with uploads -d session.upload_progress.cleanup=0 -d session.upload_progress.freq=0 -d session.upload_progress.min_freq=0
with uploads -d session.upload_progress.enabled=0
with full -d memory_limit=16M
echo "--- a warning is shown while the data is read"
printf 's|C:7:"Missing":4:{data}' > stored/sess_known
"$QEL" -n -d "session.save_path=$SCRATCH/stored" -r 'session_id("known"); session_start(); $_SESSION["n"] = 1;'
cat stored/sess_known; echo
echo "--- started by itself"
"$QEL" -n -d session.auto_start=1 -d "session.save_path=$SCRATCH/stored" -r '$_SESSION["n"] = 1; var_dump(session_commit()); readfile("stored/sess_" . session_id());'; echo
