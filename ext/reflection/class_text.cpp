/* What __toString() of classes, objects, modules and engine extensions shows. */
#include "Vorn/api/parse.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/extensions.h"
#include "ext/reflection/module_members.h"
#include "ext/reflection/text.h"

namespace {

/// Takes a part that was built to be counted first.
void append_part(smart_str* text, smart_str* part)
{
    if (part->s) smart_str_append(text, part->s);
    smart_str_free(part);
}

void dump_headline(smart_str* text, const vorn_class_entry* ce, bool is_object, const char* indent)
{
    const uint32_t flags = ce->ce_flags;
    const bool is_interface = flags & VORN_CLASS_INTERFACE, is_trait = flags & VORN_CLASS_TRAIT, is_user = ce->type == VORN_USER_CLASS;
    const char* kind = is_object ? "Object of class" : is_interface ? "Interface" : is_trait ? "Trait" : "Class";
    smart_str_append_printf(text, "%s%s [ %s", indent, kind, is_user ? "<user" : "<internal");
    if (const vorn_module_entry* module = reflection_module_of(ce)) smart_str_append_printf(text, ":%s", module->name);
    smart_str_appends(text, "> ");
    if (ce->get_iterator) smart_str_appends(text, "<iterateable> ");
    if (is_interface || is_trait)
        smart_str_appends(text, is_interface ? "interface " : "trait ");
    else {
        if (flags & (VORN_CLASS_IMPLICIT_ABSTRACT | VORN_CLASS_EXPLICIT_ABSTRACT)) smart_str_appends(text, "abstract ");
        if (flags & VORN_CLASS_FINAL) smart_str_appends(text, "final ");
        smart_str_appends(text, "class ");
    }
    smart_str_append(text, ce->name);
    if (ce->parent) smart_str_append_printf(text, " extends %s", ce->parent->name->val);
    for (uint32_t index = 0; index < ce->num_interfaces; index++)
        smart_str_append_printf(text, "%s%s", index ? ", " : is_interface ? " extends " : " implements ", ce->interfaces[index]->name->val);
    smart_str_appends(text, " ] {\n");
    if (is_user)
        smart_str_append_printf(
            text, "%s  @@ %s %d-%d\n", indent, ce->info.user.filename->val, int(ce->info.user.line_start), int(ce->info.user.line_end));
    smart_str_appendc(text, '\n');
}

/// The static properties of a class, or the others.
void dump_properties(smart_str* text, const vorn_class_entry* ce, bool is_static, const char* indent, const char* inner)
{
    smart_str part = {};
    int count = 0;
    for (vorn_element bucket : elements(&ce->properties_info)) {
        const auto* info = static_cast<const vorn_property_info*>(bucket.val.ptr);
        if (reflection_is_hidden(info, ce) || bool(info->flags & VORN_ACC_STATIC) != is_static) continue;
        reflection_dump_property(&part, info, bucket.key, inner);
        count++;
    }
    smart_str_append_printf(text, "\n%s  - %s [%d] {\n", indent, is_static ? "Static properties" : "Properties", count);
    append_part(text, &part);
    smart_str_append_printf(text, "%s  }\n", indent);
}

void dump_dynamic_properties(smart_str* text, vorn_object* object, const char* indent, const char* inner)
{
    smart_str part = {};
    int count = 0;
    if (const vorn_array* properties = object->handlers->get_properties(object))
        for (vorn_element bucket : elements(properties)) {
            const bool is_named = bucket.key && bucket.key->len && bucket.key->val[0];
            if (!is_named || vorn_hash_exists(&object->ce->properties_info, bucket.key)) continue;
            reflection_dump_property(&part, nullptr, bucket.key, inner);
            count++;
        }
    smart_str_append_printf(text, "\n%s  - Dynamic properties [%d] {\n", indent, count);
    append_part(text, &part);
    smart_str_append_printf(text, "%s  }\n", indent);
}

void dump_methods(smart_str* text, const vorn_class_entry* ce, bool is_static, const char* indent, const char* inner)
{
    smart_str part = {};
    int count = 0;
    for (vorn_element bucket : elements(&ce->function_table)) {
        const vorn_function* method = bucket.val.func;
        if (reflection_is_hidden(method, ce) || bool(method->common.fn_flags & VORN_ACC_STATIC) != is_static) continue;
        smart_str_appendc(&part, '\n');
        reflection_dump_function(&part, method, ce, inner);
        count++;
    }
    smart_str_append_printf(text, "\n%s  - %s [%d] {%s", indent, is_static ? "Static methods" : "Methods", count, count ? "" : "\n");
    append_part(text, &part);
    smart_str_append_printf(text, "%s  }\n", indent);
}

void reflection_dump_class(smart_str* text, vorn_class_entry* ce, const qval* object, const char* indent)
{
    const string_ref inner(vorn_string_concat2(indent, strlen(indent), VORN_LITERAL("    ")));
    if (ce->type == VORN_USER_CLASS && ce->info.user.doc_comment) smart_str_append_printf(text, "%s%s\n", indent, ce->info.user.doc_comment->val);
    dump_headline(text, ce, object, indent);
    smart_str_append_printf(text, "%s  - Constants [%d] {\n", indent, int(ce->constants_table.element_count));
    for (vorn_element bucket : elements(&ce->constants_table)) {
        reflection_dump_class_constant(text, bucket.key, static_cast<vorn_class_constant*>(bucket.val.ptr), inner->val);
        if (executor_globals.exception) return;
    }
    smart_str_append_printf(text, "%s  }\n", indent);
    dump_properties(text, ce, true, indent, inner->val);
    dump_methods(text, ce, true, indent, inner->val);
    dump_properties(text, ce, false, indent, inner->val);
    if (object) dump_dynamic_properties(text, object->obj, indent, inner->val);
    dump_methods(text, ce, false, indent, inner->val);
    smart_str_append_printf(text, "%s}\n", indent);
}

// --- Modules

void dump_dependencies(smart_str* text, const vorn_module_entry* module)
{
    if (!module->deps) return;
    smart_str_appends(text, "\n  - Dependencies {\n");
    for (const vorn_module_dep* dependency = module->deps; dependency->name; dependency++) {
        const string_ref relation(dependency_text(dependency));
        smart_str_append_printf(text, "    Dependency [ %s (%s) ]\n", dependency->name, relation->val);
    }
    smart_str_appends(text, "  }\n");
}

void dump_ini_entry(smart_str* text, const vorn_ini_entry* entry)
{
    smart_str_append_printf(text, "    Entry [ %s <", entry->name->val);
    if (entry->modifiable == VORN_INI_ALL)
        smart_str_appends(text, "ALL");
    else {
        const char* comma = "";
        for (const auto& [bit, word] : { std::pair(VORN_INI_USER, "USER"), { VORN_INI_PERDIR, "PERDIR" }, { VORN_INI_SYSTEM, "SYSTEM" } }) {
            if (!(entry->modifiable & bit)) continue;
            smart_str_append_printf(text, "%s%s", comma, word);
            comma = ",";
        }
    }
    smart_str_append_printf(text, "> ]\n      Current = '%s'\n", entry->value ? entry->value->val : "");
    if (entry->modified) smart_str_append_printf(text, "      Default = '%s'\n", entry->saved_value ? entry->saved_value->val : "");
    smart_str_appends(text, "    }\n");
}

void dump_constants(smart_str* text, const vorn_module_entry* module)
{
    smart_str part = {};
    int count = 0;
    each_constant_of(module, [&](vorn_constant* constant) {
        smart_str_append_printf(&part, "    Constant [ %s %s ] { ", vorn_qval_type_name(&constant->value), constant->name->val);
        if (constant->value.type == QVAL_TYPE_ARRAY)
            smart_str_appends(&part, "Array");
        else
            append_value(&part, &constant->value);
        smart_str_appends(&part, " }\n");
        count++;
    });
    if (!count) return;
    smart_str_append_printf(text, "\n  - Constants [%d] {\n", count);
    append_part(text, &part);
    smart_str_appends(text, "  }\n");
}

void dump_functions(smart_str* text, const vorn_module_entry* module)
{
    bool is_first = true;
    each_function_of(module, [&](vorn_string*, const vorn_function* function) {
        if (is_first) smart_str_appends(text, "\n  - Functions {\n");
        is_first = false;
        reflection_dump_function(text, function, nullptr, "    ");
    });
    if (!is_first) smart_str_appends(text, "  }\n");
}

void dump_classes(smart_str* text, const vorn_module_entry* module)
{
    smart_str part = {};
    int count = 0;
    each_class_of(module, [&](const vorn_string* key, vorn_class_entry* ce) {
        if (!vorn_string_equals_ci(ce->name, key)) return; // an alias
        smart_str_appendc(&part, '\n');
        reflection_dump_class(&part, ce, nullptr, "    ");
        count++;
    });
    if (!count) return;
    smart_str_append_printf(text, "\n  - Classes [%d] {", count);
    append_part(text, &part);
    smart_str_appends(text, "  }\n");
}

} // namespace

vorn_string* reflection_class_text(vorn_class_entry* ce, const qval* object)
{
    smart_str text = {};
    reflection_dump_class(&text, ce, object, "");
    return smart_str_extract(&text);
}

vorn_string* reflection_extension_text(vorn_module_entry* module)
{
    smart_str text = {}, entries = {};
    const char* life = module->type == VORN_MODULE_PERSISTENT ? "<persistent>" : "<temporary>";
    smart_str_append_printf(&text, "Extension [ %s extension #%d %s version %s ] {\n", life, int(module->module_number), module->name,
        module->version ? module->version : "<no_version>");
    dump_dependencies(&text, module);
    each_ini_entry_of(module, [&](const vorn_ini_entry* entry) { dump_ini_entry(&entries, entry); });
    if (entries.s) {
        smart_str_appends(&text, "\n  - INI {\n");
        append_part(&text, &entries);
        smart_str_appends(&text, "  }\n");
    }
    dump_constants(&text, module);
    dump_functions(&text, module);
    dump_classes(&text, module);
    smart_str_appends(&text, "}\n");
    return smart_str_extract(&text);
}

vorn_string* reflection_vorn_extension_text(const vorn_extension* extension)
{
    smart_str text = {};
    smart_str_append_printf(&text, "Vorn Extension [ %s ", extension->name);
    if (extension->version) smart_str_append_printf(&text, "%s ", extension->version);
    if (extension->copyright) smart_str_append_printf(&text, "%s ", extension->copyright);
    if (extension->author) smart_str_append_printf(&text, "by %s ", extension->author);
    if (extension->URL) smart_str_append_printf(&text, "<%s> ", extension->URL);
    smart_str_appends(&text, "]\n");
    return smart_str_extract(&text);
}
