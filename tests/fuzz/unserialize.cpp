/* Any bytes as serialized text, read beside classes whose methods change what has been read so far. */
#include "Vorn/api/signals.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/compile_source.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/vm/execute.h"
#include "main/globals.h"

namespace {

constexpr char script[] = R"(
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

sapi_module_record front_end = {
    .name = "fuzz",
    .startup = [](sapi_module_record* record) { return qel_module_startup(record, nullptr, 0); },
    .write_unbuffered = [](const char*, size_t length) { return length; },
    .report_error = vorn_error,
    .log_message = [](const char*, int) {},
};

bool start()
{
    static char settings[] = "display_errors=0\n";
    vorn_signal_startup();
    sapi_startup(&front_end);
    front_end.ini_ignore = true;
    front_end.ini_entries = settings;
    return front_end.startup(&front_end) == 0;
}

void run(const uint8_t* data, size_t size)
{
    qval text, source;
    qval_set_new_string(&text, vorn_string_init((const char*)data, size, false));
    vorn_hash_str_update(&executor_globals.symbol_table, "text", 4, &text);
    qval_set_new_string(&source, vorn_string_init(script, sizeof script - 1, false));
    vorn_op_array* op_array = vorn_compile_string(&source, "fuzz");
    qval_release_plain(&source);
    vorn_execute(op_array, nullptr);
    destroy_op_array(op_array);
    _efree(op_array);
}

} // namespace

/// USE_TRACKED_ALLOC=1 reports what a text leaves behind.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const bool started = start();
    qel_request_startup();
    guarded([&] { run(data, size); });
    qel_request_shutdown(nullptr);
    return started ? 0 : -1;
}
