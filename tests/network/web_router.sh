# Routers, several processes on one address, and what the command line may say.
cd "$SCRATCH"
mkdir site
echo 'a { }' > site/style.css
cat > site/page.qel <<'END'
<?qel echo 'page after ', $seen ?? 'nothing';
END
cat > site/pid.qel <<'END'
<?qel
touch('../at_work.' . getmypid());
for ($i = 0; $i < 3000 && count(glob('../at_work.*')) < 2; $i++) usleep(10000);
echo getmypid();
END
cat > router.qel <<'END'
<?qel
switch ($path = $_SERVER['REQUEST_URI']) {
case '/own': echo 'own answer in ', getcwd() === getenv('SCRATCH') ? 'the first folder' : getcwd(); return;
case '/large.css': for ($i = 0; $i < 30; $i++) echo str_repeat('x', 100000); return 0;
case '/flushed.css': echo 'on its way'; flush(); return false;
case '/late': ob_start(); register_shutdown_function(fn() => http_response_code(503)); echo 'sorry'; return;
case '/exit.css': echo 'left'; exit;
case '/fatal.css': ini_set('html_errors', 0); echo 'before'; undefined();
case '/page.qel': case '/style.css': case '/none.css': $seen = 'the router'; header('X-Seen: yes'); echo 'printed '; return false;
}
END
cat > client.qel <<'END'
<?qel
require $argv[2];
foreach (['/own', '/page.qel', '/style.css', '/none.css', '/flushed.css', '/late', '/exit.css', '/fatal.css'] as $path) get($path);
echo 'large: ', strlen(explode("\r\n\r\n", talk("GET /large.css HTTP/1.1\r\n\r\n"))[1]), "\n";
END
cat > crowd.qel <<'END'
<?qel
$clients = $seen = [];
for ($i = 0; $i < 30; $i++) fwrite($clients[] = stream_socket_client("tcp://$argv[1]"), "GET /pid.qel HTTP/1.1\r\n\r\n");
foreach ($clients as $client) $seen[explode("\r\n\r\n", stream_get_contents($client))[1]] = true;
echo count($seen) > 1 ? 'several processes answer' : 'one process answers', "\n";

// Connections that are made ahead do not wait for a process that has a long script.
$ahead = [];
for ($i = 0; $i < 30; $i++) $ahead[] = stream_socket_client("tcp://$argv[1]");
fwrite($news = stream_socket_client("tcp://$argv[1]"), "GET /news.qel HTTP/1.1\r\n\r\n");
fgets($news);
foreach ($ahead as $client) {
    fwrite($client, "GET /style.css HTTP/1.1\r\n\r\n");
    if (!$answer = fgets($client)) break;
}
echo 'meanwhile: ', rtrim($answer), "\n";

// Nor do files that are on their way.
for ($i = 0; $i < 10; $i++) {
    fwrite($film = stream_socket_client("tcp://$argv[1]"), "GET /film.mp4 HTTP/1.1\r\n\r\n");
    fgets($film);
    fwrite($news = stream_socket_client("tcp://$argv[1]"), "GET /news.qel HTTP/1.1\r\n\r\n");
    fgets($news);
    while (!feof($film) && fread($film, 1 << 20) !== '') { }
    if (!feof($film)) break;
}
echo "films that came whole: $i\n";
END
truncate -s 20M site/film.mp4
echo '<?qel while (true) { echo "news\n"; flush(); usleep(10000); }' > site/news.qel
serve() { # nobody else uses this address, so that its ports stay free
    : > log
    "$QEL" -n -S 127.0.0.2:0 -t site "$@" > log 2>&1 &
    server=$!
    until address=$(sed -n 's/.*(http:..\(.*\)) started/\1/p' log | head -1); [ "$address" ]; do sleep 0.05; done
}
serve router.qel
"$QEL" -n client.qel "$address" "$OLDPWD/web_client.part" | sed 's/ in [^ ]*router.qel:.*//'
kill -INT $server; wait $server; echo "stopped with $?"
grep -o '\[[0-9]*\]: .*' log | sed 's/ in [^ ]*router.qel:.*//'

export QEL_CLI_SERVER_WORKERS=3
serve
"$QEL" -n crowd.qel "$address"
"$QEL" -n -S "$address" 2>&1 | sed 's/.*\] //; s/:[0-9]* / /'
workers=$(pgrep -P $server | wc -l)
kill $server; wait $server; echo "$workers workers, stopped with $?"
: > log
"$QEL" -n -S "$address" > log 2>&1 &
until grep -q 'started\|Failed' log; do sleep 0.05; done
grep -q started log && echo 'the address is free again'
kill $!; wait $!

export QEL_CLI_SERVER_WORKERS=1
serve; sed 's/.*\] //; s/:[0-9]*)/)/' log; kill $server; wait $server
for address in 127.0.0.1 127.0.0.1: 127.0.0.1:65536 127.0.0.1:80x '[::1:80'; do "$QEL" -n -S "$address"; echo $?; done
"$QEL" -n -S 127.0.0.1:0 -t nowhere; echo $?
"$QEL" -n -S 127.0.0.1:0 -t router.qel; echo $?
"$QEL" -n -S 127.0.0.1:0 ruoter.qel; echo $?
timeout 60 "$QEL" -n -S 127.0.0.1:0 .; echo $?
