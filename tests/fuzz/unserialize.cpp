/* Any bytes as serialized text, read beside classes whose methods change what has been read so far. */
#include "tests/fuzz/script.h"

static constexpr char script[] = R"(
function change(&$value, $depth) {
    if (is_array($value)) {
        if ($depth) foreach ($value as &$element) change($element, $depth - 1);
        for ($i = 0; $i < 9; $i++) $value[] = $i;
    } elseif (is_object($value) && !$value instanceof Typed) {
        for ($i = 0; $i < 9; $i++) $value->{"new$i"} = $i;
        if ($depth) foreach ($value as &$element) change($element, $depth - 1);
    } else $value = null;
}
class Custom implements Serializable {
    public $inner;
    function serialize() { return serialize($this->inner); }
    function unserialize($text) { $this->inner = unserialize($text); change($this->inner, 2); }
}
class Typed { public int $i = 0; public ?Typed $next = null; public array $list = []; protected $p = 'x'; private $q = [1]; }
class Wakes { public $x = [1]; function __wakeup() { $this->x = [$this, unserialize('a:1:{i:0;i:5;}')]; } function __destruct() { unserialize('i:1;'); } }
class Data { public $data; function __unserialize(array $data): void { $this->data = $data; } function __serialize(): array { return [$this->data, $this]; } }
class Sleeps { public $a = 1; protected $b = 2; private $c = 3; function __sleep() { return ['a', 'b', 'c', 'd']; } }
set_error_handler(fn() => unserialize('a:1:{i:0;r:1;}'));
try {
    $value = unserialize($text);
    unserialize(serialize($value));
} catch (Throwable $e) {
}
$value = $e = null;
gc_collect_cycles(); // calls destructors
gc_collect_cycles();
)";

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) { return run_script(script, data, size); }
