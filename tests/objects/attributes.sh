# The class Attribute, and the rules for the attributes that the engine itself knows.
cd "$SCRATCH" || exit 1
try() {
    printf '<?qel\n%s\n' "$1" >code
    "$QEL" -n code 2>&1 | grep -v '^$' | sed "s| in .*code on| on|; s|$PWD/||"
}
try '#[Attribute(Attribute::TARGET_ALL | Attribute::IS_REPEATABLE)] class Note {}
#[Note("a"), Note(text: "b")] function f(#[Note] $x) { return $x; }
echo f("runs "), (new Attribute)->flags, " ", (new Attribute(Attribute::TARGET_CLASS))->flags, "\n";'
try '#[Attribute(128)] class A {}'
try '#[Attribute(-1)] class A {}'
try '#[Attribute("x")] class A {}'
try '#[Attribute] function f() {}'
try '#[Attribute, Attribute] class A {}'
try 'new Attribute([]);'
