/* Linking a class: its parent's members come in, then its traits', then its interfaces'.

   Slots of the parent keep their places in the child, so code of the parent finds them in every descendant. A redeclared instance
   property takes the parent's slot; a redeclared static one gets a value of its own, the others are shared (INDIRECT).
   Tables list a class's own members first, then the inherited ones, then those of traits: scripts see that order.
   Faults are fatal errors. Looking up classes runs the autoloader, so it is done before anything is changed. */
#include "Vorn/objects/inheritance.h"

#include "Vorn/api/classes.h"
#include "Vorn/api/register.h"
#include "Vorn/base/arena.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/release.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/linking.h"
#include "Vorn/objects/properties.h"

namespace linking {
namespace {

template <typename Record> Record* copy_member(const vorn_class_entry* ce, const Record* record, size_t size = sizeof(Record))
{
    return static_cast<Record*>(memcpy(allocate_member(ce, size), record, size));
}

void reserve(vorn_array* table, uint32_t more) { vorn_hash_extend(table, table->used + more, false); }

bool is_stricter(uint32_t child_flags, uint32_t parent_flags) { return (child_flags & VORN_ACC_VISIBILITY) > (parent_flags & VORN_ACC_VISIBILITY); }
const char* or_weaker(uint32_t parent_flags) { return parent_flags & VORN_ACC_PUBLIC ? "" : " or weaker"; }

// --- The parent itself

void check_parent(const vorn_class_entry* ce, const vorn_class_entry* parent)
{
    const char *child_name = ce->name->val, *name = parent->name->val;
    if (ce->ce_flags & VORN_CLASS_INTERFACE) {
        if (!(parent->ce_flags & VORN_CLASS_INTERFACE))
            vorn_error_noreturn(E_COMPILE_ERROR, "Interface %s may not inherit from class (%s)", child_name, name);
        return;
    }
    if (parent->ce_flags & VORN_CLASS_INTERFACE) vorn_error_noreturn(E_COMPILE_ERROR, "Class %s cannot extend from interface %s", child_name, name);
    if (parent->ce_flags & VORN_CLASS_TRAIT) vorn_error_noreturn(E_COMPILE_ERROR, "Class %s cannot extend from trait %s", child_name, name);
    if (parent->ce_flags & VORN_CLASS_FINAL) vorn_error_noreturn(E_COMPILE_ERROR, "Class %s may not inherit from final class (%s)", child_name, name);
}

void inherit_hooks(vorn_class_entry* ce, const vorn_class_entry* parent)
{
    if (!(ce->ce_flags & VORN_CLASS_INTERFACE) && !ce->create_object) ce->create_object = parent->create_object;
    if (!ce->get_iterator) ce->get_iterator = parent->get_iterator;
    if (!ce->get_static_method) ce->get_static_method = parent->get_static_method;
    if (!ce->serialize) ce->serialize = parent->serialize;
    if (!ce->unserialize) ce->unserialize = parent->unserialize;
    ce->ce_flags |= parent->ce_flags & (VORN_CLASS_HAS_TYPED_PROPERTIES | VORN_CLASS_USE_GUARDS | VORN_CLASS_HAS_STATIC_IN_METHODS);
}

// --- Properties

void copy_default(const vorn_class_entry* ce, qval* target, const qval* source)
{
    *target = *source; // with the word that tells uninitialised ones
    is_internal(ce) ? qval_hold(target) : qval_copy_or_duplicate(target, source);
}

void check_property(vorn_class_entry* ce, vorn_property_info* child, const vorn_property_info* parent, const vorn_string* name, bool checked)
{
    if (parent->flags & (VORN_ACC_PRIVATE | VORN_ACC_CHANGED)) child->flags |= VORN_ACC_CHANGED;
    if (parent->flags & VORN_ACC_PRIVATE) return;
    if ((parent->flags ^ child->flags) & VORN_ACC_STATIC)
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot redeclare %s%s::$%s as %s%s::$%s", parent->flags & VORN_ACC_STATIC ? "static " : "non static ",
            parent->ce->name->val, name->val, child->flags & VORN_ACC_STATIC ? "static " : "non static ", ce->name->val, name->val);
    if (is_stricter(child->flags, parent->flags))
        vorn_error_noreturn(E_COMPILE_ERROR, "Access level to %s::$%s must be %s (as in class %s)%s", ce->name->val, name->val,
            vorn_visibility_name(parent->flags), parent->ce->name->val, or_weaker(parent->flags));
    if (!checked) check_property_type(ce, child, parent);
}

/// The parent's property that the child's takes the slot of, or null.
vorn_property_info* replaced_property(const vorn_class_entry* parent, vorn_string* name)
{
    auto* info = static_cast<vorn_property_info*>(vorn_hash_find_ptr(&parent->properties_info, name));
    return info && !(info->flags & (VORN_ACC_PRIVATE | VORN_ACC_STATIC)) ? info : nullptr;
}

/// The parent's slots come first, the class's own follow. Runs before the parent's property records are merged in.
void merge_instance_slots(vorn_class_entry* ce, const vorn_class_entry* parent)
{
    const int32_t inherited = parent->default_properties_count;
    if (!inherited) return;
    const int32_t own = ce->default_properties_count;
    qval* old_table = ce->default_properties_table;
    auto* table = static_cast<qval*>(vorn_pemalloc(sizeof(qval) * static_cast<size_t>(inherited + own), is_internal(ce)));
    for (int32_t i = 0; i < inherited; i++) copy_default(ce, table + i, parent->default_properties_table + i);

    int32_t count = inherited;
    for (vorn_element entry : elements(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(entry.val.ptr);
        if (info->flags & VORN_ACC_STATIC) continue;
        const qval* value = old_table + vorn_property_slot_index(info);
        if (const vorn_property_info* replaced = replaced_property(parent, entry.key)) {
            qval* slot = table + vorn_property_slot_index(replaced);
            qval_release(slot);
            *slot = *value;
            info->offset = replaced->offset;
        } else {
            table[count] = *value;
            info->offset = static_cast<uint32_t>(offsetof(vorn_object, properties_table) + sizeof(qval) * static_cast<size_t>(count++));
        }
    }
    if (old_table) vorn_pefree(old_table, is_internal(ce));
    ce->default_properties_table = table;
    ce->default_properties_count = count;
}

void merge_static_slots(vorn_class_entry* ce, vorn_class_entry* parent)
{
    const int32_t inherited = parent->default_static_members_count;
    if (!inherited) return;
    const int32_t own = ce->default_static_members_count;
    auto* table = static_cast<qval*>(vorn_pemalloc(sizeof(qval) * static_cast<size_t>(inherited + own), is_internal(ce)));
    for (int32_t i = 0; i < inherited; i++) qval_set_indirect(table + i, qval_follow_indirect(parent->default_static_members_table + i));
    if (own) memcpy(table + inherited, ce->default_static_members_table, sizeof(qval) * static_cast<size_t>(own));
    if (ce->default_static_members_table) vorn_pefree(ce->default_static_members_table, is_internal(ce));
    ce->default_static_members_table = table;
    ce->default_static_members_count = inherited + own;
    for (vorn_element entry : elements(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(entry.val.ptr);
        if (info->flags & VORN_ACC_STATIC) info->offset += static_cast<uint32_t>(inherited);
    }
    vorn_class_reserve_statics(ce);
}

/// User classes share the records of their parents; each internal class frees its own.
vorn_property_info* inherited_property(const vorn_class_entry* ce, vorn_property_info* info)
{
    if (!is_internal(ce)) return info;
    info = copy_member(ce, info);
    vorn_string_hold(info->name);
    info->type = copy_type(info->type, [ce](size_t size) { return allocate_member(ce, size); });
    return info;
}

void inherit_properties(vorn_class_entry* ce, vorn_class_entry* parent, bool checked)
{
    for (vorn_element entry : elements(&parent->properties_info))
        if (auto* own = static_cast<vorn_property_info*>(vorn_hash_find_ptr(&ce->properties_info, entry.key)))
            check_property(ce, own, static_cast<const vorn_property_info*>(entry.val.ptr), entry.key, checked);
    merge_instance_slots(ce, parent);
    merge_static_slots(ce, parent);
    reserve(&ce->properties_info, parent->properties_info.element_count);
    for (vorn_element entry : elements(&parent->properties_info))
        if (!vorn_hash_exists(&ce->properties_info, entry.key))
            vorn_hash_add_ptr(&ce->properties_info, entry.key, inherited_property(ce, static_cast<vorn_property_info*>(entry.val.ptr)));
}

// --- Constants

void add_constant(vorn_class_entry* ce, vorn_string* name, vorn_class_constant* constant)
{
    if (constant->value.type == QVAL_TYPE_CONSTANT_AST) ce->ce_flags &= ~static_cast<uint32_t>(VORN_CLASS_CONSTANTS_UPDATED);
    vorn_hash_add_ptr(&ce->constants_table, name, constant);
}

[[noreturn, gnu::cold]] void refuse_constant(const vorn_string* name, const vorn_class_entry* interface)
{
    vorn_error_noreturn(
        E_COMPILE_ERROR, "Cannot inherit previously-inherited or override constant %s from interface %s", name->val, interface->name->val);
}

void inherit_constants(vorn_class_entry* ce, vorn_class_entry* parent)
{
    reserve(&ce->constants_table, parent->constants_table.element_count);
    for (vorn_element entry : elements(&parent->constants_table)) {
        auto* theirs = static_cast<vorn_class_constant*>(entry.val.ptr);
        const uint32_t flags = theirs->value.access_flags;
        if (const auto* own = static_cast<const vorn_class_constant*>(vorn_hash_find_ptr(&ce->constants_table, entry.key))) {
            if (theirs->ce->ce_flags & VORN_CLASS_INTERFACE) refuse_constant(entry.key, theirs->ce);
            if (is_stricter(own->value.access_flags, flags))
                vorn_error_noreturn(E_COMPILE_ERROR, "Access level to %s::%s must be %s (as in class %s)%s", ce->name->val, entry.key->val,
                    vorn_visibility_name(flags), parent->name->val, or_weaker(flags));
        } else if (!(flags & VORN_ACC_PRIVATE)) {
            add_constant(ce, entry.key, theirs);
        }
    }
}

// --- Methods

/// An inherited method: shared, unless it is native or has static variables.
vorn_function* inherited_method(vorn_class_entry* ce, vorn_function* method)
{
    if (method->type == VORN_INTERNAL_FUNCTION || method->op_array.static_variables) return duplicate_method(ce, method);
    if (method->op_array.refcount) ++*method->op_array.refcount;
    if (method->common.function_name) vorn_string_hold(method->common.function_name);
    return method;
}

bool is_magic_name(const vorn_string* key) { return key->val[0] == '_' && key->val[1] == '_'; }

void inherit_methods(vorn_class_entry* ce, vorn_class_entry* from, bool checked)
{
    reserve(&ce->function_table, from->function_table.element_count);
    for (vorn_element entry : elements(&from->function_table)) {
        auto* theirs = entry.val.func;
        if (qval* own = vorn_hash_find(&ce->function_table, entry.key))
            check_override(ce, own, { theirs, from }, checked);
        else
            add_method(ce, entry.key, inherited_method(ce, theirs));
    }
}

// --- Interfaces

void inherit_interface_constants(vorn_class_entry* ce, vorn_class_entry* interface)
{
    for (vorn_element entry : elements(&interface->constants_table)) {
        auto* theirs = static_cast<vorn_class_constant*>(entry.val.ptr);
        const auto* present = static_cast<const vorn_class_constant*>(vorn_hash_find_ptr(&ce->constants_table, entry.key));
        if (!present)
            add_constant(ce, entry.key, theirs);
        else if (present->ce != theirs->ce)
            refuse_constant(entry.key, interface);
    }
}

void call_interface_hook(vorn_class_entry* ce, vorn_class_entry* interface)
{
    if (ce->ce_flags & VORN_CLASS_INTERFACE || !interface->interface_gets_implemented) return;
    if (interface->interface_gets_implemented(interface, ce) != 0)
        vorn_error_noreturn(E_ERROR, "Class %s could not implement interface %s", ce->name->val, interface->name->val);
}

bool contains(vorn_class_entry** list, uint32_t count, const vorn_class_entry* ce)
{
    for (uint32_t i = 0; i < count; i++)
        if (list[i] == ce) return true;
    return false;
}

/// What the parent implements, the class implements too. Their methods and constants came with the parent's.
void inherit_interfaces(vorn_class_entry* ce, const vorn_class_entry* parent)
{
    if (!parent->num_interfaces) return;
    ce->interfaces = static_cast<vorn_class_entry**>(vorn_pemalloc(sizeof(vorn_class_entry*) * parent->num_interfaces, is_internal(ce)));
    memcpy(ce->interfaces, parent->interfaces, sizeof(vorn_class_entry*) * parent->num_interfaces);
    ce->num_interfaces = parent->num_interfaces;
    ce->ce_flags |= VORN_CLASS_RESOLVED_INTERFACES;
}

void call_inherited_hooks(vorn_class_entry* ce)
{
    if (!ce->parent) return;
    for (uint32_t i = 0; i < ce->parent->num_interfaces; i++) call_interface_hook(ce, ce->interfaces[i]);
}

// --- The classes that a declaration names

struct named_classes {
    vorn_class_entry** entries;
    uint32_t count;
};

/// False with an exception pending.
bool load_classes(named_classes* classes, const vorn_class_name* names, uint32_t count, uint32_t flags)
{
    classes->count = count;
    classes->entries = count ? static_cast<vorn_class_entry**>(_safe_emalloc(count, sizeof(vorn_class_entry*), 0)) : nullptr;
    for (uint32_t i = 0; i < count; i++) {
        classes->entries[i] = vorn_fetch_class_by_name(names[i].name, names[i].lc_name, flags);
        if (classes->entries[i]) continue;
        _efree(classes->entries);
        return false;
    }
    return true;
}

/// A class that has a __toString is Stringable without saying so, wherever the method came from.
void add_stringable(vorn_class_entry* ce)
{
    if (ce->ce_flags & VORN_CLASS_TRAIT || !ce->tostring || vorn_class_implements_interface(ce, vorn_ce_stringable)) return;
    add_interfaces(ce, &vorn_ce_stringable, 1);
}

/// The last steps, when all members have come together.
void complete(vorn_class_entry* ce)
{
    add_stringable(ce);
    const bool may_be_abstract = ce->ce_flags & (VORN_CLASS_INTERFACE | VORN_CLASS_TRAIT);
    if (ce->ce_flags & VORN_CLASS_IMPLICIT_ABSTRACT && !may_be_abstract) vorn_verify_abstract_class(ce);
    vorn_build_property_slot_table(ce);
    settle_obligations(ce);
}

/// True when no test would have to wait for a class.
bool all_is_known(vorn_class_entry* ce, vorn_class_entry* parent)
{
    for (vorn_element entry : elements(&parent->function_table)) {
        auto* own = static_cast<vorn_function*>(vorn_hash_find_ptr(&ce->function_table, entry.key));
        if (own && compare_signatures({ own, ce }, { entry.val.func, parent }) == fit::unknown) return false;
    }
    for (vorn_element entry : elements(&parent->properties_info)) {
        auto* own = static_cast<const vorn_property_info*>(vorn_hash_find_ptr(&ce->properties_info, entry.key));
        if (own && compare_property_types(own, static_cast<const vorn_property_info*>(entry.val.ptr)) == fit::unknown) return false;
    }
    return true;
}

} // namespace

void* allocate_member(const vorn_class_entry* ce, size_t size)
{
    return is_internal(ce) ? __vorn_malloc(size) : vorn_arena_alloc(&compiler_globals.arena, size);
}

void add_method(vorn_class_entry* ce, vorn_string* key, vorn_function* method)
{
    if (method->common.fn_flags & VORN_ACC_ABSTRACT) ce->ce_flags |= VORN_CLASS_IMPLICIT_ABSTRACT;
    vorn_hash_update_ptr(&ce->function_table, key, method);
    if (is_magic_name(key)) vorn_add_magic_method(ce, method, key);
}

vorn_function* duplicate_method(vorn_class_entry* ce, vorn_function* method)
{
    if (method->type == VORN_INTERNAL_FUNCTION) {
        auto* copy = reinterpret_cast<vorn_function*>(copy_member(ce, &method->internal_function));
        if (!is_internal(ce)) copy->common.fn_flags |= VORN_FN_DONE; // arena memory: not to be freed
        return copy;
    }
    auto* copy = reinterpret_cast<vorn_function*>(copy_member(ce, &method->op_array));
    function_add_ref(copy);
    return copy;
}

void check_override(vorn_class_entry* ce, qval* entry, declared_method parent, bool checked, bool is_demand)
{
    if (entry->func == parent.function) return;
    const vorn_function_common& theirs = parent.function->common;
    vorn_function_common& ours = entry->func->common;
    const bool is_constructor = theirs.fn_flags & VORN_FN_CONSTRUCTOR;
    if (theirs.fn_flags & (VORN_ACC_PRIVATE | VORN_ACC_CHANGED) && !is_demand) ours.fn_flags |= VORN_ACC_CHANGED;
    if (theirs.fn_flags & VORN_ACC_PRIVATE && !(theirs.fn_flags & VORN_ACC_ABSTRACT) && !is_constructor) return;

    const char *name = ours.function_name->val, *parent_name = theirs.scope->name->val;
    if (theirs.fn_flags & VORN_ACC_FINAL)
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot override final method %s::%s()", parent_name, theirs.function_name->val);
    if ((ours.fn_flags ^ theirs.fn_flags) & VORN_ACC_STATIC) {
        if (ours.fn_flags & VORN_ACC_STATIC)
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot make non static method %s::%s() static in class %s", parent_name, name, ce->name->val);
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot make static method %s::%s() non static in class %s", parent_name, name, ce->name->val);
    }
    if (ours.fn_flags & VORN_ACC_ABSTRACT && !(theirs.fn_flags & VORN_ACC_ABSTRACT))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot make non abstract method %s::%s() abstract in class %s", parent_name, name, ce->name->val);
    if (is_stricter(ours.fn_flags, theirs.fn_flags) && !is_demand)
        vorn_error_noreturn(E_COMPILE_ERROR, "Access level to %s::%s() must be %s (as in class %s)%s", ce->name->val, name,
            vorn_visibility_name(theirs.fn_flags), parent_name, or_weaker(theirs.fn_flags));

    vorn_function* prototype = theirs.prototype ? theirs.prototype : parent.function;
    if (is_constructor) {
        // Constructors are free, except where somebody demanded one.
        if (!(prototype->common.fn_flags & VORN_ACC_ABSTRACT)) return;
        parent.function = prototype;
    }
    if (ours.prototype != prototype && !is_demand) {
        const bool is_shared = ours.scope != ce && ours.type != VORN_INTERNAL_FUNCTION && !entry->func->op_array.static_variables;
        // An inherited record goes on belonging to the ancestor, too: what this class makes of it is written into a copy.
        if (is_shared) entry->func = reinterpret_cast<vorn_function*>(copy_member(ce, &entry->func->op_array));
        entry->func->common.prototype = prototype;
    }
    if (!checked) check_signature(ce, { entry->func, ce }, parent);
}

void add_interfaces(vorn_class_entry* ce, vorn_class_entry** interfaces, uint32_t count)
{
    const uint32_t present = ce->num_interfaces;
    uint32_t room = present + count;
    for (uint32_t i = 0; i < count; i++) room += interfaces[i]->num_interfaces;
    auto** list = static_cast<vorn_class_entry**>(vorn_perealloc(ce->interfaces, sizeof(vorn_class_entry*) * room, is_internal(ce)));
    ce->interfaces = list;
    ce->ce_flags |= VORN_CLASS_RESOLVED_INTERFACES;

    uint32_t total = present;
    for (uint32_t i = 0; i < count; i++) {
        vorn_class_entry* interface = interfaces[i];
        if (!(interface->ce_flags & VORN_CLASS_INTERFACE))
            vorn_error_noreturn(E_ERROR, "%s cannot implement %s - it is not an interface", ce->name->val, interface->name->val);
        if (contains(list + present, total - present, interface))
            vorn_error_noreturn(
                E_COMPILE_ERROR, "Class %s cannot implement previously implemented interface %s", ce->name->val, interface->name->val);
        if (contains(list, present, interface))
            inherit_interface_constants(ce, interface);
        else
            list[total++] = interface;
    }
    for (uint32_t i = 0; i < count; i++)
        for (uint32_t j = 0; j < interfaces[i]->num_interfaces; j++)
            if (!contains(list, total, interfaces[i]->interfaces[j])) list[total++] = interfaces[i]->interfaces[j];
    ce->num_interfaces = total;

    for (uint32_t i = present; i < total; i++) {
        vorn_class_entry* interface = ce->interfaces[i];
        inherit_interface_constants(ce, interface);
        inherit_methods(ce, interface, false);
        // Hooks may add to the list: it is read afresh.
        call_interface_hook(ce, interface);
    }
}

} // namespace linking

using namespace linking;

namespace {

/// What a class named in its declaration.
struct ancestors {
    vorn_class_entry* parent;
    named_classes interfaces, traits;
};

/// Everything that can load code comes before the class changes. False when something is missing.
bool load_ancestors(vorn_class_entry* ce, vorn_string* lower_case_parent_name, ancestors* from)
{
    if (ce->parent_name && !(ce->ce_flags & VORN_CLASS_RESOLVED_PARENT)) {
        from->parent = vorn_fetch_class_by_name(ce->parent_name, lower_case_parent_name, VORN_LOOKUP_ALLOW_NEARLY_LINKED | VORN_LOOKUP_EXCEPTION);
        if (!from->parent) return false;
    }
    const uint32_t interface_count = ce->ce_flags & VORN_CLASS_RESOLVED_INTERFACES ? 0 : ce->num_interfaces;
    if (!load_classes(
            &from->interfaces, ce->interface_names, interface_count, VORN_LOOKUP_INTERFACE | VORN_LOOKUP_ALLOW_NEARLY_LINKED | VORN_LOOKUP_EXCEPTION))
        return false;
    if (load_classes(&from->traits, ce->trait_names, ce->num_traits, VORN_LOOKUP_TRAIT | VORN_LOOKUP_ALLOW_NEARLY_LINKED)) return true;
    if (from->interfaces.entries) _efree(from->interfaces.entries);
    return false;
}

} // namespace

void vorn_do_inheritance_ex(vorn_class_entry* ce, vorn_class_entry* parent, bool checked)
{
    check_parent(ce, parent);
    if (ce->parent_name && !(ce->ce_flags & VORN_CLASS_RESOLVED_PARENT)) vorn_string_release(ce->parent_name);
    ce->parent = parent;
    ce->ce_flags |= VORN_CLASS_RESOLVED_PARENT;

    inherit_hooks(ce, parent);
    inherit_interfaces(ce, parent);
    inherit_properties(ce, parent, checked);
    inherit_constants(ce, parent);
    inherit_methods(ce, parent, checked);
    if (!(parent->ce_flags & VORN_CLASS_CONSTANTS_UPDATED)) ce->ce_flags &= ~static_cast<uint32_t>(VORN_CLASS_CONSTANTS_UPDATED);
    if (is_internal(ce)) call_inherited_hooks(ce);
}

void vorn_do_implement_interface(vorn_class_entry* ce, vorn_class_entry* interface) { add_interfaces(ce, &interface, 1); }

void vorn_verify_abstract_class(vorn_class_entry* ce)
{
    // A class declared abstract may leave methods open, but nobody else can fill in a private one.
    const bool is_abstract = ce->ce_flags & VORN_CLASS_EXPLICIT_ABSTRACT;
    constexpr int named = 3;
    const vorn_function* open[named];
    int count = 0;
    for (vorn_element entry : elements(&ce->function_table)) {
        const uint32_t flags = entry.val.func->common.fn_flags;
        if (!(flags & VORN_ACC_ABSTRACT) || (is_abstract && !(flags & VORN_ACC_PRIVATE))) continue;
        if (count < named) open[count] = entry.val.func;
        count++;
    }
    if (!count) {
        if (!is_abstract) ce->ce_flags &= ~static_cast<uint32_t>(VORN_CLASS_IMPLICIT_ABSTRACT);
        return;
    }
    smart_str names = {};
    for (int i = 0; i < count && i < named; i++) {
        if (i) smart_str_appends(&names, ", ");
        smart_str_append(&names, open[i]->common.scope->name);
        smart_str_appends(&names, "::");
        smart_str_append(&names, open[i]->common.function_name);
    }
    if (count > named) smart_str_appends(&names, ", ...");
    smart_str_0(&names);
    const char* plural = count > 1 ? "s" : "";
    if (is_abstract)
        vorn_error_noreturn(E_ERROR, "Class %s must implement %d abstract private method%s (%s)", ce->name->val, count, plural, names.s->val);
    vorn_error_noreturn(E_ERROR,
        "Class %s contains %d abstract method%s and must therefore be declared abstract or implement the remaining methods (%s)", ce->name->val,
        count, plural, names.s->val);
}

void vorn_build_property_slot_table(vorn_class_entry* ce)
{
    const int32_t count = ce->default_properties_count;
    if (is_internal(ce) && ce->property_slot_table) __builtin_free(ce->property_slot_table);
    ce->property_slot_table = nullptr;
    if (!count) return;
    const size_t size = sizeof(vorn_property_info*) * static_cast<size_t>(count);
    auto** table = static_cast<vorn_property_info**>(memset(allocate_member(ce, size), 0, size));
    ce->property_slot_table = table;
    if (ce->parent && ce->parent->property_slot_table)
        memcpy(table, ce->parent->property_slot_table, sizeof(vorn_property_info*) * static_cast<size_t>(ce->parent->default_properties_count));
    for (vorn_element entry : elements(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(entry.val.ptr);
        if (info->ce == ce && !(info->flags & VORN_ACC_STATIC)) table[vorn_property_slot_index(info)] = info;
    }
}

vorn_class_entry* vorn_do_link_class(vorn_class_entry* ce, vorn_string* lower_case_parent_name)
{
    ancestors from = {};
    {
        temporarily waiting(compiler_globals.waiting_declarations, compiler_globals.waiting_declarations + 1);
        if (!load_ancestors(ce, lower_case_parent_name, &from)) return nullptr;
    }
    const auto& [parent, interfaces, traits] = from;
    if (!(ce->ce_flags & VORN_CLASS_RESOLVED_INTERFACES) && ce->num_interfaces) release_interface_names(ce);
    ce->ce_flags |= VORN_CLASS_RESOLVED_INTERFACES;

    if (parent) vorn_do_inheritance_ex(ce, parent, false);
    if (traits.count) {
        bind_traits(ce, traits.entries);
        _efree(traits.entries);
    }
    call_inherited_hooks(ce);
    if (interfaces.count) {
        add_interfaces(ce, interfaces.entries, interfaces.count);
        _efree(interfaces.entries);
    }
    complete(ce);
    return ce;
}

bool vorn_try_early_binding(vorn_class_entry* ce, vorn_class_entry* parent, vorn_string* lower_case_name, qval* delayed_early_binding)
{
    if (!(parent->ce_flags & VORN_CLASS_LINKED) || !all_is_known(ce, parent)) return false;

    vorn_array* table = compiler_globals.class_table;
    const bool is_free = delayed_early_binding
        ? vorn_hash_set_bucket_key(table, reinterpret_cast<vorn_bucket*>(delayed_early_binding), lower_case_name) != nullptr
        : vorn_hash_add_ptr(table, lower_case_name, ce) != nullptr;
    if (!is_free)
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare %s %s, because the name is already in use", vorn_get_object_type(ce), ce->name->val);

    vorn_do_inheritance_ex(ce, parent, false);
    call_inherited_hooks(ce);
    complete(ce);
    return true;
}
