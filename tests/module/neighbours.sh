# Modules start after those they need, wherever the configuration names them; and not at all next to one they cannot stand.
build() { gcc -std=gnu11 -Wall -Wextra -Werror -shared -fPIC -I../../include -I../.. neighbour.c -o "$SCRATCH/$1.so" -DNAME="$1" -DRELATION="$2" -DOTHER="$3" || exit; }
build first REQUIRED Second
build second OPTIONAL third
build third OPTIONAL nobody
build lost REQUIRED nobody
build enemy CONFLICTS First
build left REQUIRED right
build right REQUIRED left
run() {
    for name in "$@"; do set -- "$@" -d "extension=$name"; shift; done
    "$QEL" -n -d extension_dir="$SCRATCH" "$@" -r '
        echo implode(" ", array_intersect(get_loaded_extensions(), explode(" ", "first second third lost enemy left right"))), "\n";
        foreach (get_defined_constants(true) as $module => $constants) if (isset($constants[$module])) echo "$module ";' 2>&1
    echo
}
run first second third
run lost third
run first second enemy
run left right
