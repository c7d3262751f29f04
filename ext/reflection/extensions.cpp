/* ReflectionExtension and ReflectionVornExtension: loaded modules and engine extensions. */
#include "Vorn/compiler/extensions.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/modules.h"
#include "Vorn/api/print.h"
#include "ext/reflection/module_members.h"
#include "main/services.h"

namespace {

vorn_module_entry* find_module(const char* name, size_t length)
{
    return static_cast<vorn_module_entry*>(vorn_hash_str_find_ptr_lc(&module_registry, name, length));
}

void reflect(reflection_record* record, void* target, const char* name)
{
    reflection_set_property(record, 0, vorn_string_from_text(name));
    record->target = target;
}

// --- Modules

void construct(reflection_record* self, vorn_string* name)
{
    if (vorn_module_entry* module = find_module(name->val, name->len))
        reflect(self, module, module->name);
    else
        reflection_throw("Extension \"%s\" does not exist", name->val);
}

const char* get_name(vorn_module_entry* module) { return module->name; }
void get_version(vorn_module_entry* module, qval* result)
{
    if (module->version) qval_set_text(result, module->version);
}

vorn_array* get_functions(vorn_module_entry* module)
{
    vorn_array* found = vorn_new_array(8);
    each_function_of(module, [&](vorn_string* name, vorn_function* function) {
        add_made(found, name, [&](qval* cell) { reflection_make_function(cell, function, nullptr); });
    });
    return found;
}

vorn_array* get_constants(vorn_module_entry* module)
{
    vorn_array* found = vorn_new_array(8);
    each_constant_of(module,
        [&](vorn_constant* constant) { add_made(found, constant->name, [&](qval* cell) { qval_copy_or_duplicate(cell, &constant->value); }); });
    return found;
}

vorn_array* get_ini_entries(vorn_module_entry* module)
{
    vorn_array* found = vorn_new_array(8);
    each_ini_entry_of(module, [&](vorn_ini_entry* entry) {
        qval value;
        qval_set_null(&value);
        if (entry->value) qval_set_string(&value, vorn_string_hold(entry->value));
        vorn_symtable_update(found, entry->name, &value);
    });
    return found;
}

/// A map of names to classes, or the list of the names. Aliases stand under their own name.
template <bool NamesOnly> vorn_array* get_classes(vorn_module_entry* module)
{
    vorn_array* found = vorn_new_array(8);
    each_class_of(module, [&](vorn_string* key, vorn_class_entry* ce) {
        vorn_string* name = vorn_string_equals_ci(ce->name, key) ? ce->name : key;
        if (NamesOnly)
            append_made(found, [&](qval* cell) { qval_set_string(cell, vorn_string_hold(name)); });
        else
            add_made(found, name, [&](qval* cell) { vorn_reflection_class_factory(ce, cell); });
    });
    return found;
}

vorn_array* get_dependencies(vorn_module_entry* module)
{
    if (!module->deps) return VORN_EMPTY_ARRAY;
    qval found;
    qval_set_new_array(&found, 4);
    for (const vorn_module_dep* dependency = module->deps; dependency->name; dependency++)
        add_assoc_str(&found, dependency->name, dependency_text(dependency));
    return found.arr;
}

template <int Type> bool is_of_type(vorn_module_entry* module) { return module->type == Type; }

constexpr vorn_function_entry extension_methods[] = {
    method<"private final __clone()", reflection_refuse_clone>,
    method<"__construct(string $name)", construct>,
    method<"__toString(): string", on<reflection_extension_text>>,
    method<"getName()", on<get_name>>,
    method<"getVersion()", on<get_version>>,
    method<"getFunctions()", on<get_functions>>,
    method<"getConstants()", on<get_constants>>,
    method<"getINIEntries()", on<get_ini_entries>>,
    method<"getClasses()", on<get_classes<false>>>,
    method<"getClassNames()", on<get_classes<true>>>,
    method<"getDependencies()", on<get_dependencies>>,
    method<"info()", on<qel_info_print_module>>,
    method<"isPersistent()", on<is_of_type<VORN_MODULE_PERSISTENT>>>,
    method<"isTemporary()", on<is_of_type<VORN_MODULE_TEMPORARY>>>,
    {},
};
constexpr class_property name_property[] = { property<"public $name = \"\"">, {} };
constexpr class_description extension_class = {
    .name = "ReflectionExtension",
    .interfaces = { &reflector_ptr },
    .methods = extension_methods,
    .properties = name_property,
    REFLECTION_RECORD,
};

// --- Engine extensions

void construct_vorn_extension(reflection_record* self, vorn_string* name)
{
    if (vorn_extension* extension = vorn_get_extension(name->val))
        reflect(self, extension, extension->name);
    else
        reflection_throw("Vorn Extension \"%s\" does not exist", name->val);
}

template <const char* vorn_extension::*Text> const char* get_text(vorn_extension* extension) { return extension->*Text ? extension->*Text : ""; }

constexpr vorn_function_entry vorn_extension_methods[] = {
    method<"private final __clone()", reflection_refuse_clone>,
    method<"__construct(string $name)", construct_vorn_extension>,
    method<"__toString(): string", on<reflection_vorn_extension_text>>,
    method<"getName()", on<get_text<&vorn_extension::name>>>,
    method<"getVersion()", on<get_text<&vorn_extension::version>>>,
    method<"getAuthor()", on<get_text<&vorn_extension::author>>>,
    method<"getURL()", on<get_text<&vorn_extension::URL>>>,
    method<"getCopyright()", on<get_text<&vorn_extension::copyright>>>,
    {},
};
constexpr class_description vorn_extension_class = {
    .name = "ReflectionVornExtension",
    .interfaces = { &reflector_ptr },
    .methods = vorn_extension_methods,
    .properties = name_property,
    REFLECTION_RECORD,
};

} // namespace

vorn_string* dependency_text(const vorn_module_dep* dependency)
{
    constexpr const char* kinds[] = { "Error", "Required", "Conflicts", "Optional" };
    const char* kind = dependency->type < std::size(kinds) ? kinds[dependency->type] : kinds[0];
    return vorn_strpprintf(0, "%s%s%s%s%s", kind, dependency->rel ? " " : "", dependency->rel ? dependency->rel : "", dependency->version ? " " : "",
        dependency->version ? dependency->version : "");
}

void reflection_make_extension(qval* result, const char* name)
{
    if (vorn_module_entry* module = find_module(name, strlen(name))) reflect(reflection_new(result, reflection_extension_ptr), module, module->name);
}

void reflection_register_extensions()
{
    reflection_extension_ptr = register_class(extension_class);
    reflection_vorn_extension_ptr = register_class(vorn_extension_class);
}
