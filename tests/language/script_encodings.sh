# With script encodings on, a byte-order mark is no output, zero bytes behind the code do no harm, and wide text needs a provider.
run() { printf "$1" > "$SCRATCH/a.qel"; "$QEL" -n -d vorn.multibyte="$2" "$SCRATCH/a.qel"; }
run '\xef\xbb\xbf<?qel echo 1;' 0 | od -An -tx1
run '\xef\xbb\xbf<?qel echo 1;' 1 | od -An -tx1
run '<?qel echo defined("__COMPILER_HALT_OFFSET__"); __halt_compiler(); \0\0\0' 1 | od -An -tx1
run '\xff\xfe<\0?\0q\0e\0l\0' 1 | grep -o 'Could not.*' | sed "s,$SCRATCH/,,"
run '<\0?\0q\0e\0l\0\n\0' 1 | grep -o 'Could not.*"UTF-16LE"'
