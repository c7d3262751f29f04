# What a visitor brings to a script, and what the answer takes along: variables, a login, files, headers, cookies.
cd "$SCRATCH"
mkdir site
unset HTTP_PROXY
cat > site/page.qel <<'END'
<?qel
function show(...$values) { echo json_encode($values, JSON_UNESCAPED_SLASHES), "\n"; }
$pages = [
    'variables' => function () { show($_GET, $_POST, $_COOKIE, $_REQUEST); },
    'server' => function () {
        foreach (['REQUEST_METHOD', 'REQUEST_URI', 'REMOTE_ADDR', 'SERVER_NAME', 'CONTENT_TYPE', 'CONTENT_LENGTH', 'HTTP_ACCEPT_LANGUAGE', 'HTTP_PROXY',
            'QEL_AUTH_USER', 'QEL_AUTH_PW', 'QEL_AUTH_DIGEST'] as $name) echo "$name=", $_SERVER[$name] ?? 'none', ' ';
        show($_SERVER['SCRIPT_FILENAME'] === __FILE__, $_SERVER['DOCUMENT_ROOT'] === __DIR__, is_int($_SERVER['REQUEST_TIME']),
            abs($_SERVER['REQUEST_TIME'] - time()) < 1000, abs($_SERVER['REQUEST_TIME_FLOAT'] - microtime(true)) < 1000);
    },
    'upload' => function () {
        foreach ($_FILES as $field => $file) show($field, $file['name'], $file['type'], $file['error'], $file['size']);
    },
    'headers' => function () {
        header_remove();
        foreach (['X-One: first', 'x-one: second ', 'X-Two: a', 'X-Gone: 1', 'X-Go: 2'] as $line) header($line);
        header('X-Two: b', false);
        header_remove('x-gone');
        @header("X-Split: 1\r\nX-Forged: 1");
        show(headers_list(), error_get_last()['message'], headers_sent());
    },
    'sent' => function () {
        echo "text\n";
        flush();
        @header('X-Late: 1');
        show(headers_sent($file, $line), $file === __FILE__, $line === __LINE__ - 3, strtok(error_get_last()['message'], '('));
    },
    'login' => function () { header('WWW-Authenticate: Basic realm="x"'); },
    'moved' => function () { header('Location: /new', true, 301); },
    'done' => function () { http_response_code(201); header('Location: /new'); },
    'refused' => function () { header('X-Reason: none', true, 403); },
    'changed' => function () { header('HTTP/1.1 299 My Own'); http_response_code(404); },
    'type' => function () { header('Content-Type: text/plain'); },
    'json' => function () { header('Content-Type: application/json'); },
    'cookies' => function () {
        $end = 4102444800; // 2100 begins
        setcookie('plain', 'a b;%');
        setrawcookie('raw', 'a%20b');
        setcookie('all', 'x', $end, '/path', 'example.org', true, true);
        setcookie('named', 'x', ['expires' => $end, 'path' => '/p', 'domain' => 'd.example', 'secure' => true, 'httponly' => true, 'samesite' => 'Lax']);
        setcookie('gone', '', 0, '/path');
        $seconds = fn($found) => abs($end - time() - $found[1]) < 1000 ? 'Max-Age=right' : $found[0];
        $lines = preg_replace_callback('/Max-Age=(\d{2,})/', $seconds, preg_grep('/^Set-Cookie/', headers_list()));
        header_remove('Set-Cookie');
        echo implode("\n", $lines), "\n";
    },
];
$pages[$_GET['page']]();
END
cat > client.qel <<'END'
<?qel
require $argv[2];
function ask($page, $headers = [], $body = '', $type = 'application/x-www-form-urlencoded') {
    if ($body) array_push($headers, "Content-Type: $type", 'Content-Length: ' . strlen($body));
    $lines = array_merge([($body ? 'POST' : 'GET') . " /page.qel?page=$page HTTP/1.1"], $headers);
    [$head, $text] = explode("\r\n\r\n", talk(implode("\r\n", $lines) . "\r\n\r\n$body"));
    echo '--- ', strtok($page, '&'), "\n";
    foreach (explode("\r\n", $head) as $line) if (!preg_match('/^(Date|Host|Connection|X-Powered-By|Content-type: text\/html)/', $line)) echo $line, "\n";
    echo $text;
}
ask('variables&a.b=1&list[]=x&list[]=y&m[k][l]=a%26b+c%2B&same=1&same=2&%65=coded&none', ['Cookie: c=first; c=second;  plus=a+b%2B; same=cookie; =x'],
    'a b=1&words[]=z&words[5]=a%26b+c%2B&same=3&%66%5B%5D=coded&no=&=x');
ask('server', ['Accept-Language: de', 'Proxy: http://evil/', 'Authorization: Basic ' . base64_encode('me:pass:word')], 'a=1');
ask('server', ['Authorization: Digest username="me"']);
$parts = '';
foreach (['MAX_FILE_SIZE"' => '5', 'photo"; filename="C:\dir\a b.png"' => 'PNG!', 'left"; filename="../../left.txt"' => 'left', 'big"; filename="big"' => 'larger',
    'empty"; filename="empty"' => '', 'none"; filename=""' => ''] as $field => $content)
    $parts .= "--B\r\nContent-Disposition: form-data; name=\"$field\r\nContent-Type: image/png; x=y\r\n\r\n$content\r\n";
ask('upload', [], "$parts--B--\r\n", 'multipart/form-data; boundary=B');
foreach (['headers', 'sent', 'login', 'moved', 'done', 'refused', 'changed', 'type', 'json', 'cookies'] as $page) ask($page);
END
: > log
"$QEL" -n -S 127.0.0.1:0 -t site > log 2>&1 &
until address=$(sed -n 's/.*(http:..\(.*\)) started/\1/p' log | head -1); [ "$address" ]; do sleep 0.05; done
"$QEL" -n client.qel "$address" "$OLDPWD/../network/web_client.part"
kill $!; wait $!
