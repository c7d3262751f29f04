# Texts of a script in a wide encoding are converted, its names are not; data behind the code is found where it lies in the file.
gcc -std=gnu11 -Wall -Wextra -Werror -shared -fPIC -I../../include -I../.. encodings.c -o "$SCRATCH/encodings.so" || exit
cat > "$SCRATCH/script" <<'END'
<?qel
namespace Names;
class Box { public $value = 'é'; const SIZE = 2; }
function shown($text) { return strlen($text) . bin2hex($text); }
$box = new Box;
$list = ['key' => 'x'];
echo \bin2hex(shown($box->value) . "$list[key]{$box->value}" . Box::SIZE), "\n";
$file = fopen(__FILE__, 'r');
fseek($file, __COMPILER_HALT_OFFSET__);
echo \bin2hex(fread($file, 8)), "\n";
__halt_compiler();data
END
run() { # the script's encoding, its mark, the internal encoding
    { printf "$2"; iconv -f UTF-8 -t "$1" "$SCRATCH/script"; } > "$SCRATCH/script.qel"
    echo "$1, internally ${3:-none}"
    INTERNAL=$3 "$QEL" -n -d extension="$SCRATCH/encodings.so" -d vorn.multibyte=1 "$SCRATCH/script.qel" | tr -d '\0'
}
run UTF-8 '\xef\xbb\xbf'
run UTF-16LE '\xff\xfe'
run UTF-16BE '\xfe\xff' UTF-8
run UTF-8 '\xef\xbb\xbf' UTF-16LE
