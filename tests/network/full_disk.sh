# A body that the disk does not take as a whole is not told as whole. (A limit stands for the full disk.)
cd "$SCRATCH"
mkdir site
cat > site/index.qel <<'QEL'
<?qel
echo json_encode($_GET['how'] == 'copy' ? copy('qel://input', '/dev/null') : strlen(file_get_contents('qel://input'))), ' ', error_get_last()['message'] ?? 'in silence';
QEL
cat > client.qel <<'QEL'
<?qel
foreach (['PUT copy', 'PUT read', 'POST read'] as $request) {
    [$method, $how] = explode(' ', $request);
    $context = stream_context_create(['http' => ['method' => $method, 'content' => str_repeat('x', 3000001), 'header' => 'Content-Type: text/plain']]);
    echo "$request: ", file_get_contents("http://$argv[1]/?how=$how", false, $context), "\n";
}
QEL
: > log
(ulimit -f 1000; exec "$QEL" -n -d display_errors=0 -d html_errors=0 -S 127.0.0.1:0 -t site) > log 2>&1 &
server=$!
until address=$(sed -n 's/.*(http:..\(.*\)) started/\1/p' log); [ "$address" ]; do sleep 0.05; done
"$QEL" -n client.qel "$address"
kill $server; wait $server
