# What a script does with the files of a form, when they wait on another file system and on the same.
cd "$SCRATCH"
mkdir site waiting
cat > site/store.qel <<'END_OF_PAGE'
<?qel
function show($name, ...$values) { echo $name, ': ', json_encode($values), "\n"; }
[$first, $second, $left] = $_FILES['f']['tmp_name'];
umask(027);
touch('../stored/old');
chmod('../stored/old', 0600);
show('uploaded', is_uploaded_file($first), is_uploaded_file(__FILE__));
show('no upload', move_uploaded_file(__FILE__, '../stored/script'), file_exists(__FILE__), file_exists('../stored/script'));
show('no such folder', @move_uploaded_file($first, '../none/new'), error_get_last()['type'] === E_WARNING, file_exists($first));
foreach (['new' => $first, 'old' => $second] as $name => $file)
    show($name, move_uploaded_file($file, "../stored/$name"), file_get_contents("../stored/$name"), decoct(fileperms("../stored/$name") & 0777), file_exists($file));
show('once more', is_uploaded_file($first), move_uploaded_file($first, '../stored/again'));
file_put_contents('../left', $left);
show('not moved', file_get_contents($left));
END_OF_PAGE
cat > client.qel <<'END_OF_CLIENT'
<?qel
require $argv[2];
$body = '';
foreach (['one', 'two', 'three'] as $text) $body .= "--B\r\nContent-Disposition: form-data; name=\"f[]\"; filename=\"$text.txt\"\r\n\r\n$text\r\n";
$body .= "--B--\r\n";
echo explode("\r\n\r\n", talk("POST /store.qel HTTP/1.1\r\nContent-Type: multipart/form-data; boundary=B\r\nContent-Length: " . strlen($body) . "\r\n\r\n$body"), 2)[1];
echo 'afterwards: ', json_encode(file_exists(file_get_contents('left'))), "\n";
END_OF_CLIENT
other=/dev/shm
[ -w $other ] || other=$SCRATCH/waiting # there is no other
for folder in $other "$SCRATCH/waiting"; do
    rm -rf stored; mkdir stored
    : > log
    "$QEL" -n -d upload_tmp_dir="$folder" -S 127.0.0.1:0 -t site > log 2>&1 &
    server=$!
    until address=$(sed -n 's/.*(http:..\(.*\)) started/\1/p' log | head -1); [ "$address" ]; do sleep 0.05; done
    "$QEL" -n client.qel "$address" "$OLDPWD/../network/web_client.part"
    kill $server; wait $server
done
