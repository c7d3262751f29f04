/* The engine's own module: its functions as scripts see them, stdClass and the built-in classes. Registered before every other one. */
#include "Vorn/api/core/functions.h"

#include "Vorn/api/class_builder.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/modules.h"
#include "Vorn/objects/store.h"

using namespace core;

namespace {

constexpr vorn_function_entry core_functions[] = {
    fn<"vorn_version(): string", engine_version>,
    fn<"func_num_args(): int", func_num_args>,
    fn<"func_get_arg(int $position): mixed", func_get_arg>,
    fn<"func_get_args(): array", func_get_args>,
    fn<"strlen(string $string): int", string_length>,
    fn<"strcmp(string $string1, string $string2): int", compare_strings>,
    fn<"strcasecmp(string $string1, string $string2): int", compare_strings_ignoring_case>,
    fn<"strncmp(string $string1, string $string2, int $length): int", compare_starts>,
    fn<"strncasecmp(string $string1, string $string2, int $length): int", compare_starts_ignoring_case>,
    fn<"error_reporting(?int $error_level = null): int", core::error_reporting>,
    fn<"define(string $constant_name, $value, bool $case_insensitive = false): bool", define>,
    fn<"defined(string $constant_name): bool", defined>,
    fn<"get_class(object $object = ?): string", get_class>,
    fn<"get_called_class(): string", get_called_class>,
    fn<"get_parent_class(object|string $object_or_class = ?): string|false", get_parent_class>,
    fn<"is_subclass_of(mixed $object_or_class, string $class, bool $allow_string = true): bool", is_subclass_of>,
    fn<"is_a(mixed $object_or_class, string $class, bool $allow_string = false): bool", is_a>,
    fn<"get_class_vars(string $class): array", get_class_vars>,
    fn<"get_object_vars(object $object): array", get_object_vars>,
    fn<"get_mangled_object_vars(object $object): array", get_mangled_object_vars>,
    fn<"get_class_methods(object|string $object_or_class): array", get_class_methods>,
    fn<"method_exists($object_or_class, string $method): bool", method_exists>,
    fn<"property_exists($object_or_class, string $property): bool", property_exists>,
    fn<"class_exists(string $class, bool $autoload = true): bool", class_exists>,
    fn<"interface_exists(string $interface, bool $autoload = true): bool", interface_exists>,
    fn<"trait_exists(string $trait, bool $autoload = true): bool", trait_exists>,
    fn<"function_exists(string $function): bool", function_exists>,
    fn<"class_alias(string $class, string $alias, bool $autoload = true): bool", class_alias>,
    fn<"get_included_files(): array", get_included_files>,
    fn<"get_required_files(): array", get_included_files>,
    fn<"trigger_error(string $message, int $error_level = E_USER_NOTICE): bool", trigger_error>,
    fn<"user_error(string $message, int $error_level = E_USER_NOTICE): bool", trigger_error>,
    fn<"set_error_handler(?callable $callback, int $error_levels = E_ALL)", set_error_handler>,
    fn<"restore_error_handler(): bool", restore_error_handler>,
    fn<"set_exception_handler(?callable $callback)", set_exception_handler>,
    fn<"restore_exception_handler(): bool", restore_exception_handler>,
    fn<"get_declared_classes(): array", get_declared_classes>,
    fn<"get_declared_traits(): array", get_declared_traits>,
    fn<"get_declared_interfaces(): array", get_declared_interfaces>,
    fn<"get_defined_functions(bool $exclude_disabled = true): array", get_defined_functions>,
    fn<"get_defined_vars(): array", get_defined_vars>,
    fn<"get_resource_type($resource): string", get_resource_type>,
    fn<"get_resource_id($resource): int", get_resource_id>,
    fn<"get_resources(?string $type = null): array", get_resources>,
    fn<"get_loaded_extensions(bool $vorn_extensions = false): array", get_loaded_extensions>,
    fn<"get_defined_constants(bool $categorize = false): array", get_defined_constants>,
    fn<"debug_backtrace(int $options = DEBUG_BACKTRACE_PROVIDE_OBJECT, int $limit = 0): array", debug_backtrace>,
    fn<"debug_print_backtrace(int $options = 0, int $limit = 0): void", debug_print_backtrace>,
    fn<"extension_loaded(string $extension): bool", extension_loaded>,
    fn<"get_extension_funcs(string $extension): array|false", get_extension_funcs>,
    fn<"gc_mem_caches(): int", free_memory_caches>,
    fn<"gc_collect_cycles(): int", collect_cycles>,
    fn<"gc_enabled(): bool", is_gc_enabled>,
    fn<"gc_enable(): void", enable_gc>,
    fn<"gc_disable(): void", disable_gc>,
    fn<"gc_status(): array", core::gc_status>,
    {},
};

constexpr class_description standard_class = { .name = "stdClass" };

int start_core(int, int)
{
    vorn_standard_class_def = register_class(standard_class);
    vorn_register_default_classes();
    return 0;
}

vorn_module_entry core_module = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "Core",
    .functions = core_functions,
    .module_startup_func = start_core,
    .version = "4.0.27",
    .build_id = VORN_MODULE_BUILD_ID,
};

} // namespace

int vorn_register_core_module()
{
    core_module.module_number = 0;
    core_module.type = VORN_MODULE_PERSISTENT;
    executor_globals.current_module = vorn_register_module_ex(&core_module);
    return executor_globals.current_module ? 0 : -1;
}
