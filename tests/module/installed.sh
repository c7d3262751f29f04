# What gets installed is enough to compile a module outside of the tree, and to run it.
DESTDIR=$SCRATCH cmake --install "$(dirname "$QEL")" >/dev/null || exit
cp sample.c "$SCRATCH" && cd "$SCRATCH" || exit
cc -shared -fPIC -I usr/include/qel sample.c -o sample.so && usr/bin/qel -n -d extension="$PWD/sample.so" -r 'echo sample_repeat("ab", 3), "\n";'
