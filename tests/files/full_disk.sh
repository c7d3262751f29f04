# A temporary stream tells at once what the disk has not taken. (A limit stands for the full disk.)
cd "$SCRATCH"
head -c 5000 /dev/zero > source
cat > full.qel <<'QEL'
<?qel
set_error_handler(fn() => true);
$new = fn() => fopen('qel://temp/maxmemory:0', 'w+');
echo json_encode([
    'copied' => stream_copy_to_stream(fopen('source', 'r'), $new()),
    'written' => [fwrite($file = $new(), str_repeat('x', 1000)), fwrite($file, str_repeat('x', 1000)), fwrite($file, 'x'), fstat($file)['size']],
]), "\n";
QEL
(ulimit -f 1; "$QEL" -n full.qel)
