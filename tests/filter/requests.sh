# What a request brings: the copies that filter_input() reads, and the default filter for the superglobals.
cd "$SCRATCH"
mkdir site
cat > site/page.qel <<'END_OF_PAGE'
<?qel
function show(...$values) { echo json_encode($values), "\n"; }
show($_GET, filter_input_array(INPUT_GET), filter_input(INPUT_GET, 'n', FILTER_VALIDATE_INT), filter_has_var(INPUT_GET, 'n'), filter_has_var(INPUT_GET, '0'));
show($_POST, filter_input_array(INPUT_POST));
show($_COOKIE, filter_input_array(INPUT_COOKIE));
show($_SERVER['REQUEST_URI'], filter_input(INPUT_SERVER, 'REQUEST_URI'), filter_input_array(INPUT_ENV) == $_ENV);
parse_str('t=<b>&e=', $parsed);
show($parsed);
$_GET['n'] = 'changed';
show(filter_input(INPUT_GET, 'n'));
END_OF_PAGE
cat > client.qel <<'END_OF_CLIENT'
<?qel
require $argv[2];
$body = 'p=%3Cp%3E&q%5B%5D=1';
$request = "POST /page.qel?n=5&t=<i>&a.b[x]=1&0=zero HTTP/1.1\r\nCookie: c.d=first; c.d=second; e=<e>\r\n"
    . "Content-Type: application/x-www-form-urlencoded\r\nContent-Length: " . strlen($body) . "\r\n\r\n$body";
echo explode("\r\n\r\n", talk($request), 2)[1];
END_OF_CLIENT
for settings in filter.default=unsafe_raw filter.default=Special_Chars filter.default=int 'filter.default=string -d filter.default_flags=0'; do
    echo "--- $settings"
    : > log
    "$QEL" -n -d $settings -S 127.0.0.1:0 -t site > log 2>&1 &
    server=$!
    until address=$(sed -n 's/.*(http:..\(.*\)) started/\1/p' log | head -1); [ "$address" ]; do sleep 0.05; done
    "$QEL" -n client.qel "$address" "$OLDPWD/../network/web_client.part"
    kill $server; wait $server
done
