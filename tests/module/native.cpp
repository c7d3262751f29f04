// A loadable module in C++, written like the built-in ones: functions, constants and classes from their signatures.
#include "qel_module.h"

#include "Vorn/api/class_builder.h"
#include "Vorn/api/native_object.h"

namespace {

int64_t twice(int64_t number) { return 2 * number; }
std::string_view first_word(std::string_view text, native::reference length)
{
    text = text.substr(0, text.find(' '));
    length.set(int64_t(text.size()));
    return text;
}
void apply(native::callable& callback, std::span<qval> values, qval* result) { callback.call(result, values.data(), uint32_t(values.size())); }
void publish(std::string_view name, qval* value) { vorn_set_hash_symbol(value, name.data(), name.size(), false, 1, &executor_globals.symbol_table); }

constexpr vorn_function_entry functions[] = {
    fn<"twice(int $number): int", twice>,
    fn<"first_word(string $text, &$length = null): string", first_word>,
    fn<"apply(callable $callback, mixed ...$values): mixed", apply>,
    fn<"publish(string $name, mixed $value): void", publish>,
    {},
};

struct meter : native::native_state<meter> {
    int64_t total;
    vorn_object std;
};
vorn_object_handlers meter_handlers;
vorn_object* create(vorn_class_entry* ce) { return &meter::create(ce, &meter_handlers)->std; }
void add(meter* self, int64_t amount) { self->total += amount; }
int64_t count(meter* self) { return self->total; }

constexpr vorn_function_entry meter_methods[] = { method<"add(int $amount): void", add>, method<"count(): int", count>, {} };
constexpr class_constant meter_constants[] = { { "UNIT", "steps" }, {} };
constexpr constant_row constants[] = { { "NATIVE_LIMIT", 10 } };

int start(int, int module_number)
{
    register_constants(constants, module_number);
    meter_handlers = meter::standard_handlers();
    register_class(
        { .name = "Meter", .interfaces = { &vorn_ce_countable }, .methods = meter_methods, .constants = meter_constants, .create_object = create });
    return 0;
}

vorn_module_entry module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "native",
    .functions = functions,
    .module_startup_func = start,
    .build_id = VORN_MODULE_BUILD_ID,
};

} // namespace

extern "C" __attribute__((visibility("default"))) vorn_module_entry* get_module() { return &module_entry; }
