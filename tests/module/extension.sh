# Engine extensions watch the machine at work. One that does not fit is refused, and the program goes on.
build() { gcc -std=gnu11 -Wall -Wextra -Werror -shared -fPIC -I../../include -I../.. "$@" || exit; }
build extension.c -o "$SCRATCH/watcher.so"
build -DAPI_NO=420990101 extension.c -o "$SCRATCH/newer.so"
build -DAPI_NO=420100101 extension.c -o "$SCRATCH/older.so"
build sample.c -o "$SCRATCH/module.so"
cat > "$SCRATCH/use.qel" <<'END'
<?qel
function twice($x) {
    return strrev($x) . $x;
}
echo twice('ab');
echo implode(get_loaded_extensions(true));
END
run() { "$QEL" -n -d extension_dir="$SCRATCH" "$@" 2>&1 | sed "s|$SCRATCH|DIR|g"; echo; }
run -d vorn_extension=watcher "$SCRATCH/use.qel"
run -d vorn_extension=watcher -r 'echo count(get_resources("watch")), gettype($watched), vix_object_id($watched);' # made before the script
run -d vorn_extension=watcher -r 'echo counted(), counted(), (new ReflectionFunction("counted"))->getFileName();' # declared before
run -d vorn_extension="$SCRATCH/watcher.so" -v | tail -2
for refused in newer older module; do run -d vorn_extension=$refused -r 'echo count(get_loaded_extensions(true));'; done
run -d vorn_extension=watcher -d vorn_extension=watcher.so -r 'echo count(get_loaded_extensions(true));'
