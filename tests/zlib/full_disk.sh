# What the disk does not take is not reported as written. (A limit stands for the full disk.)
cat > "$SCRATCH/write.qel" <<'END'
<?qel
set_error_handler(fn($level, $message) => fwrite(STDERR, "$message\n"));
$stream = gzopen("$argv[1]/a", 'w');
fwrite(STDERR, json_encode([gzwrite($stream, 'precious'), gzclose($stream), file_put_contents("compress.zlib://$argv[1]/b", 'precious')]) . "\n");
END
(ulimit -f 0; "$QEL" -n "$SCRATCH/write.qel" "$SCRATCH" 2>&1 | cat)
