# No handler may call the next one: it has to jump. g++ makes a call of a jump in silence, for instance when the address of a local
# escapes, and then the stack grows with every instruction. clang refuses to compile that; here is the proof for g++.
cd "$(dirname "$0")/../.." || exit 1
compile="$(command -v ccache) g++" # this takes a minute of processor time, and the machine's sources rarely change
check() {
    assembly=$SCRATCH/$(basename "$1").s
    $compile -S -o "$assembly" -DVM_MARK_DISPATCH -std=gnu++20 -O2 -fno-exceptions -fno-strict-aliasing -fno-pie -fvisibility=hidden -w -I. -Iinclude "$1" &&
        c++filt < "$assembly" | awk -v file="$1" '
            /^[^ \t.].*:$/ { handler = $0; register = "" }
            /# dispatch/ { register = $3; marks++ }
            register && $1 ~ /^(call|jmp)/ && $2 == "*" register { if ($1 ~ /^call/) print file ": " handler " calls"; register = "" }
            END { if (!marks && file ~ /calls.cpp/) print file ": no dispatch found" }'
}
export -f check
export compile
printf '%s\n' Vorn/vm/*.cpp | xargs -P "$(nproc)" -I{} bash -c 'check {}'
echo done
