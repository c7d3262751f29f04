# A temporary stream tells late, but it does tell, what the disk has not taken. (A limit stands for the full disk.)
cd "$SCRATCH"
head -c 5000 /dev/zero > source
cat > full.qel <<'QEL'
<?qel
set_error_handler(fn() => true);
$new = fn() => fopen('qel://temp/maxmemory:0', 'w+');
echo json_encode([
    'copied' => stream_copy_to_stream(fopen('source', 'r'), $new()),
    'flushed' => [fwrite($file = $new(), str_repeat('x', 5000)), fflush($file)],
    'sought' => [fwrite($file = $new(), str_repeat('x', 5000)), rewind($file)],
    'read' => [fwrite($file = $new(), str_repeat('x', 5000)), fread($file, 10)],
    'closed' => [fwrite($file = $new(), str_repeat('x', 5000)), fclose($file)],
]), "\n";
QEL
(ulimit -f 1; "$QEL" -n full.qel)
