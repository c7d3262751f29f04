# dl() finds a module in extension_dir, with and without its suffix, and says why not.
gcc -std=gnu11 -shared -fPIC -I../../include -I../.. sample.c -o "$SCRATCH/sample.so" || exit
echo 'int answer;' | gcc -shared -fPIC -xc - -o "$SCRATCH/other.so"
echo 'int vorn_extension_entry;' | gcc -shared -fPIC -xc - -o "$SCRATCH/deep.so"
build_record() {
    printf '#include "qel_module.h"\nstatic vorn_module_entry module = { .size = sizeof module, .vorn_api = VORN_MODULE_API_NO, %s };\nvorn_module_entry* get_module(void) { return &module; }' "$2" |
        gcc -std=gnu11 -shared -fPIC -I../../include -I../.. -xc - -o "$SCRATCH/$1.so" || exit
}
build_record nameless ''
build_record unmarked '.name = "unmarked"'
run() { "$QEL" -n -d extension_dir="$SCRATCH" "$@" 2>&1 | sed "s|$SCRATCH|DIR|g"; }
run -r 'var_dump(dl("sample"), dl("sample")); echo sample_repeat("ab", 3), "\n";'
run -r 'dl("missing"); dl("./sample.so"); dl("other.so"); dl("deep"); dl("nameless"); dl("unmarked");'
run -d enable_dl=0 -r 'dl("sample");'
run -d extension=sample -r 'echo sample_repeat("x", 2), "\n";'
run -d extension=missing -r 'echo "goes on\n";'

# The program looks after a library that a module brings along.
gcc -std=gnu11 -shared -fPIC -I../../include -I../.. $(xml2-config --cflags) xml.c -o "$SCRATCH/xml.so" -lxml2 || exit
echo '<a><b></a>' > "$SCRATCH/bad.xml"
run -r 'dl("xml"); var_dump(xml_read($argv[1]), xml_read("data:,<a/>"), @libxml_disable_entity_loader(true), @xml_read("data:,<a/>"));' "$SCRATCH/bad.xml"
