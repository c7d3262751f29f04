# What clients get: the headers that compression adds, and the body, unpacked when it was packed.
cd "$SCRATCH"
echo '<?qel set_error_handler(fn($level, $message) => print("\n$message")); eval($_SERVER["HTTP_CODE"]);' > index.qel
cat > client.qel <<'END'
<?qel
[, $address, $requests] = $argv;
foreach (explode("\n", trim($requests)) as $request) {
    [$accepted, $code] = explode(' | ', trim($request));
    $connection = stream_socket_client("tcp://$address");
    fwrite($connection, "GET / HTTP/1.0\r\nAccept-Encoding: $accepted\r\nCode: $code\r\n\r\n");
    [$headers, $body] = explode("\r\n\r\n", stream_get_contents($connection), 2);
    $text = @zlib_decode($body);
    echo "--- $accepted | $code\n", implode(', ', preg_grep('/^(Vary|Content-(Enc|Length))/', explode("\r\n", $headers))), "\n", $text === false ? $body : "packed: $text", "\n";
}
END
try() { # settings, requests
    echo "=== $1"
    : > log
    "$QEL" -n $1 -S 127.0.0.1:0 > log 2>&1 &
    until address=$(sed -n 's/.*(http:..\(.*\)) started/\1/p' log | head -1); [ "$address" ]; do sleep 0.05; done
    "$QEL" -n client.qel "$address" "$2"
    kill $!; wait $!
}
try '-d zlib.output_compression=1' '
    deflate, gzip | echo "text ", zlib_get_coding_type();
    deflate | echo "text ", zlib_get_coding_type();
    br | echo "text"; var_dump(zlib_get_coding_type());
    gzip;q=0, deflate;q=0.5 | echo "text ", zlib_get_coding_type();
    identity, gzip;q=0 | echo "text";
    gzip | echo "text"; ob_start("ob_gzhandler");
    gzip | ini_set("zlib.output_compression", "off"); ob_end_clean(); echo "text";
    gzip | echo "text "; ob_end_flush(); echo "without a buffer";
    gzip | header("Content-Encoding: gzip"); echo gzencode("packed once");'
try '-d zlib.output_compression=1 -d zlib.output_handler=str_repeat' '
    gzip | echo "text ";'
try '-d output_handler=ob_gzhandler' '
    gzip | echo "text";
    gzip | while (ob_get_level()) ob_end_flush(); echo "text";'
try '-d output_buffering=4096' '
    gzip | ob_start("ob_gzhandler"); echo "text";
    gzip | ob_start("ob_gzhandler"); echo "te"; ob_flush(); header("Content-Length: 4"); echo "xt";
    gzip | echo "before "; ob_start("ob_gzhandler"); echo "after";
    gzip | echo "before "; ini_set("zlib.output_compression", 1); echo "after";
    gzip | header("Content-Length: 4"); ob_start("ob_gzhandler"); echo "text";
    gzip | header("Content-Length: 4"); ob_start(fn($data, $flags) => ob_gzhandler($data, $flags)); echo "text";'
try '' '
    gzip | ini_set("zlib.output_compression", 5); foreach (range(1, 30) as $i) echo "$i ";
    gzip | ob_start("ob_gzhandler"); echo "gone"; ob_clean(); echo "text"; ob_flush(); echo " and more"; ob_clean();
    br | ob_start("ob_gzhandler"); echo "text";
    br | ob_start("ob_gzhandler"); echo "gone"; ob_end_clean(); echo "text";
    gzip | ob_start(fn($data, $flags) => ob_gzhandler(strtoupper($data), $flags)); echo "text "; ob_flush(); echo "gone"; ob_clean(); echo "and more";
    gzip | echo "text"; flush(); ob_start("ob_gzhandler"); echo " too late"; ob_end_flush(); ini_set("zlib.output_compression", 1);'
