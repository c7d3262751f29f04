/* Traits: their methods and properties become the using class's own, by its rules of precedence and aliases.

   A class's own method wins over a trait's, a trait's over an inherited one. An abstract method of a trait is a demand on the method
   the class ends up with. Two concrete methods of different traits under one name are an error, unless a rule leaves one out. */
#include "Vorn/api/classes.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/properties.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/language/ast.h"
#include "Vorn/objects/linking.h"

namespace linking {
namespace {

/// The rules of one class, resolved. Everything here is request memory.
struct composition {
    vorn_class_entry* ce;
    vorn_class_entry** traits;
    uint32_t count;
    vorn_array** excluded; // per trait: lower-case names of the methods left out; null for none
    vorn_class_entry** alias_traits; // per alias: the trait it takes from
    vorn_array* added; // lower-case names of the methods that came from a trait -> the trait's method
};

vorn_function* find_method(const vorn_class_entry* trait, vorn_string* name)
{
    return static_cast<vorn_function*>(vorn_hash_find_ptr_lc(&trait->function_table, name));
}

/// The trait that a rule names: it must be one, and be used.
uint32_t trait_of_rule(const composition& work, vorn_string* name)
{
    vorn_class_entry* trait = vorn_lookup_class_ex(name, nullptr, VORN_LOOKUP_TRAIT | VORN_LOOKUP_ALLOW_NEARLY_LINKED);
    if (!trait) vorn_error_noreturn(E_COMPILE_ERROR, "Could not find trait %s", name->val);
    if (!(trait->ce_flags & VORN_CLASS_TRAIT))
        vorn_error_noreturn(E_COMPILE_ERROR, "Class %s is not a trait, Only traits may be used in 'as' and 'insteadof' statements", trait->name->val);
    for (uint32_t i = 0; i < work.count; i++)
        if (work.traits[i] == trait) return i;
    vorn_error_noreturn(E_COMPILE_ERROR, "Required Trait %s wasn't added to %s", trait->name->val, work.ce->name->val);
}

void resolve_precedence(composition& work, const vorn_trait_precedence* rule)
{
    vorn_string* method = rule->trait_method.method_name;
    const vorn_class_entry* trait = work.traits[trait_of_rule(work, rule->trait_method.class_name)];
    if (!find_method(trait, method))
        vorn_error_noreturn(
            E_COMPILE_ERROR, "A precedence rule was defined for %s::%s but this method does not exist", trait->name->val, method->val);

    vorn_string* key = vorn_string_tolower(method);
    for (uint32_t i = 0; i < rule->num_excludes; i++) {
        const uint32_t loser = trait_of_rule(work, rule->exclude_class_names[i]);
        if (work.traits[loser] == trait)
            vorn_error_noreturn(E_COMPILE_ERROR,
                "Inconsistent insteadof definition. The method %s is to be used from %s, but %s is also on the exclude list", method->val,
                trait->name->val, trait->name->val);
        if (!work.excluded[loser]) work.excluded[loser] = vorn_new_array(0);
        if (!vorn_hash_add_empty_element(work.excluded[loser], key))
            vorn_error_noreturn(E_COMPILE_ERROR,
                "Failed to evaluate a trait precedence (%s). Method of trait %s was defined to be excluded multiple times", method->val,
                work.traits[loser]->name->val);
    }
    vorn_string_release(key);
}

vorn_class_entry* resolve_alias(const composition& work, const vorn_trait_alias* rule)
{
    vorn_string* method = rule->trait_method.method_name;
    if (rule->trait_method.class_name) {
        vorn_class_entry* trait = work.traits[trait_of_rule(work, rule->trait_method.class_name)];
        if (!find_method(trait, method))
            vorn_error_noreturn(E_COMPILE_ERROR, "An alias was defined for %s::%s but this method does not exist", trait->name->val, method->val);
        return trait;
    }
    vorn_class_entry* found = nullptr;
    for (uint32_t i = 0; i < work.count; i++) {
        vorn_class_entry* trait = work.traits[i];
        if (trait == found || !find_method(trait, method)) continue;
        if (found)
            vorn_error_noreturn(E_COMPILE_ERROR,
                "An alias was defined for method %s(), which exists in both %s and %s. Use %s::%s or %s::%s to resolve the ambiguity", method->val,
                found->name->val, trait->name->val, found->name->val, method->val, trait->name->val, method->val);
        found = trait;
    }
    if (found) return found;
    if (rule->alias)
        vorn_error_noreturn(
            E_COMPILE_ERROR, "An alias (%s) was defined for method %s(), but this method does not exist", rule->alias->val, method->val);
    vorn_error_noreturn(E_COMPILE_ERROR, "The modifiers of the trait method %s() are changed, but this method does not exist. Error", method->val);
}

template <typename Rule> uint32_t rule_count(Rule** rules)
{
    uint32_t count = 0;
    while (rules && rules[count]) count++;
    return count;
}

// --- Methods

uint32_t with_modifiers(uint32_t flags, uint32_t modifiers)
{
    if (modifiers & VORN_ACC_VISIBILITY) flags &= ~static_cast<uint32_t>(VORN_ACC_VISIBILITY);
    return flags | modifiers;
}

/// Enters a copy of a trait's method under a name, unless the class has a better claim to it.
void add_trait_method(composition& work, vorn_string* name, vorn_function* method, uint32_t modifiers)
{
    vorn_class_entry* ce = work.ce;
    vorn_string* key = vorn_string_tolower(name);
    vorn_function* copy = duplicate_method(ce, method);
    copy->common.fn_flags = with_modifiers(method->common.fn_flags, modifiers);
    if (copy->common.function_name != name) {
        vorn_string_release(copy->common.function_name);
        copy->common.function_name = vorn_string_hold(name);
    }

    qval* entry = vorn_hash_find(&ce->function_table, key);
    auto* rival = static_cast<const vorn_function*>(vorn_hash_find_ptr(work.added, key));
    bool takes_over = true;
    if (rival) {
        const bool same = rival->type != VORN_INTERNAL_FUNCTION && rival->op_array.opcodes == method->op_array.opcodes;
        if (copy->common.fn_flags & VORN_ACC_ABSTRACT) {
            if (!same) check_override(ce, entry, { method, ce }, false, true);
            takes_over = false;
        } else if (rival->common.fn_flags & VORN_ACC_ABSTRACT) {
            copy->common.scope = ce;
            qval own = {};
            own.func = copy;
            check_override(ce, &own, { entry->func, ce }, false, true);
        } else if (same) {
            takes_over = false;
        } else {
            vorn_error_noreturn(E_COMPILE_ERROR, "Trait method %s::%s has not been applied as %s::%s, because of collision with %s::%s",
                method->common.scope->name->val, method->common.function_name->val, ce->name->val, name->val, rival->common.scope->name->val,
                rival->common.function_name->val);
        }
    } else if (entry && (entry->func->common.scope == ce || copy->common.fn_flags & VORN_ACC_ABSTRACT)) {
        // The class's own, or an inherited one that a demand is made on: its `self` may then stand for what the trait's means, too.
        if (copy->common.fn_flags & VORN_ACC_ABSTRACT) {
            const auto fit_with = [&](vorn_class_entry* self) { return compare_signatures({ entry->func, ce }, { method, self }); };
            vorn_class_entry* declarer = entry->func->common.scope;
            const fit inherited = fit_with(declarer), own = inherited == fit::yes ? inherited : fit_with(ce);
            check_override(ce, entry, { method, own == fit::no || own == inherited ? declarer : ce }, inherited == fit::yes, true);
        }
        takes_over = false;
    }
    if (!takes_over) {
        destroy_vorn_function(copy);
        vorn_string_release(key);
        return;
    }

    copy->common.scope = ce;
    if (entry && !rival) {
        // The table lets go of its record of the inherited method: the copy refers to the one of the declaring class.
        vorn_class_entry* ancestor = entry->func->common.scope;
        qval replacement;
        qval_set_ptr(&replacement, copy);
        check_override(ce, &replacement, { static_cast<vorn_function*>(vorn_hash_find_ptr(&ancestor->function_table, key)), ancestor }, false);
    }
    add_method(ce, key, copy);
    if (copy->type != VORN_INTERNAL_FUNCTION && copy->op_array.static_variables) ce->ce_flags |= VORN_CLASS_HAS_STATIC_IN_METHODS;
    vorn_hash_update_ptr(work.added, key, method);
    vorn_string_release(key);
}

void add_methods(composition& work, uint32_t number)
{
    vorn_class_entry* trait = work.traits[number];
    vorn_trait_alias** aliases = work.ce->trait_aliases;
    for (vorn_element entry : elements(&trait->function_table)) {
        vorn_function* method = entry.val.func;
        uint32_t modifiers = 0;
        for (uint32_t i = 0; aliases && aliases[i]; i++) {
            if (work.alias_traits[i] != trait || !vorn_string_equals_ci(entry.key, aliases[i]->trait_method.method_name)) continue;
            if (aliases[i]->alias)
                add_trait_method(work, aliases[i]->alias, method, aliases[i]->modifiers);
            else
                modifiers = aliases[i]->modifiers;
        }
        if (!work.excluded[number] || !vorn_hash_exists(work.excluded[number], entry.key))
            add_trait_method(work, method->common.function_name, method, modifiers);
    }
}

// --- Properties

qval* default_of(const vorn_class_entry* ce, const vorn_property_info* info)
{
    if (info->flags & VORN_ACC_STATIC) return qval_follow_indirect(ce->default_static_members_table + info->offset);
    return ce->default_properties_table + vorn_property_slot_index(info);
}

bool written_alike(const qval* one, const qval* other)
{
    const auto text = [](const qval* value) { return string_ref(vorn_ast_export("", vorn_ast_ref_tree(value->ast), "")); };
    return one->type == QVAL_TYPE_CONSTANT_AST && other->type == QVAL_TYPE_CONSTANT_AST && vorn_string_equals(text(one), text(other));
}

bool same_default(vorn_class_entry* ce, const vorn_property_info* info, vorn_class_entry* trait, const vorn_property_info* other)
{
    const qval *present = default_of(ce, info), *added = default_of(trait, other);
    if (present->type == QVAL_TYPE_UNDEF) return added->type == QVAL_TYPE_UNDEF;
    // Constants may come later: from an interface, or from the class that uses this trait.
    if (info->ce == ce && written_alike(present, added)) return true;
    qval values[2];
    qval_copy(&values[0], present);
    qval_copy(&values[1], added);
    const bool same = qval_update_constant_ex(&values[0], info->ce) == 0 && qval_update_constant_ex(&values[1], ce) == 0
        && vorn_is_identical(&values[0], &values[1]);
    qval_release(&values[0]);
    qval_release(&values[1]);
    return same;
}

void check_property(
    const composition& work, vorn_class_entry* trait, vorn_string* name, const vorn_property_info* info, const vorn_property_info* present)
{
    constexpr uint32_t compared = VORN_ACC_VISIBILITY | VORN_ACC_STATIC;
    if ((info->flags & compared) == (present->flags & compared) && compare_property_types(info, present) == fit::yes
        && same_default(work.ce, present, trait, info))
        return;
    // The other party is the first trait that brought the name, or the class that has it.
    const vorn_class_entry* other = present->ce;
    if (other == work.ce)
        for (uint32_t i = 0; i < work.count && work.traits[i] != trait; i++)
            if (vorn_hash_exists(&work.traits[i]->properties_info, name)) {
                other = work.traits[i];
                break;
            }
    vorn_error_noreturn(E_COMPILE_ERROR,
        "%s and %s define the same property ($%s) in the composition of %s. However, the definition differs and is considered incompatible. "
        "Class was composed",
        other->name->val, info->ce->name->val, name->val, work.ce->name->val);
}

vorn_type type_in_arena(vorn_type type)
{
    type = copy_type(type, [](size_t size) { return vorn_arena_alloc(&compiler_globals.arena, size); });
    if (type.type_mask & VORN_TYPE_LIST) type.type_mask |= VORN_TYPE_ARENA;
    return type;
}

void add_properties(composition& work, vorn_class_entry* trait)
{
    vorn_class_entry* ce = work.ce;
    for (vorn_element entry : elements(&trait->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(entry.val.ptr);
        uint32_t flags = info->flags;
        if (const auto* present = static_cast<const vorn_property_info*>(vorn_hash_find_ptr(&ce->properties_info, entry.key))) {
            const bool is_parents = present->ce != ce;
            if (!is_parents || !(present->flags & VORN_ACC_PRIVATE)) {
                check_property(work, trait, entry.key, info, present);
                if (!is_parents || !(flags & VORN_ACC_STATIC) || same_type(info->type, ce, info->type, present->ce)) continue;
            }
            // A parent's private property of that name stays the parent's, and so does a static one with an object of that class.
            vorn_hash_del(&ce->properties_info, entry.key);
            flags |= VORN_ACC_CHANGED;
        }
        qval value = *default_of(trait, info);
        qval_hold(&value);
        vorn_string* doc_comment = hold(info->doc_comment);
        vorn_property_info* own = vorn_declare_typed_property(
            ce, entry.key, &value, static_cast<int>(flags & ~static_cast<uint32_t>(VORN_ACC_CHANGED)), doc_comment, type_in_arena(info->type));
        own->flags |= flags & VORN_ACC_CHANGED;
        if (info->attributes) own->attributes = vorn_array_hold(info->attributes);
    }
}

} // namespace

void bind_traits(vorn_class_entry* ce, vorn_class_entry** traits)
{
    composition work = { ce, traits, ce->num_traits, nullptr, nullptr, vorn_new_array(0) };
    for (uint32_t i = 0; i < work.count; i++)
        if (!(traits[i]->ce_flags & VORN_CLASS_TRAIT))
            vorn_error_noreturn(E_ERROR, "%s cannot use %s - it is not a trait", ce->name->val, traits[i]->name->val);

    const uint32_t aliases = rule_count(ce->trait_aliases), precedences = rule_count(ce->trait_precedences);
    work.excluded = static_cast<vorn_array**>(_ecalloc(work.count, sizeof(vorn_array*)));
    work.alias_traits = static_cast<vorn_class_entry**>(_ecalloc(aliases + 1, sizeof(vorn_class_entry*)));
    for (uint32_t i = 0; i < precedences; i++) resolve_precedence(work, ce->trait_precedences[i]);
    for (uint32_t i = 0; i < aliases; i++) work.alias_traits[i] = resolve_alias(work, ce->trait_aliases[i]);

    for (uint32_t i = 0; i < work.count; i++) add_methods(work, i);
    for (uint32_t i = 0; i < work.count; i++) add_properties(work, traits[i]);

    for (uint32_t i = 0; i < work.count; i++)
        if (work.excluded[i]) vorn_array_release(work.excluded[i]);
    vorn_array_release(work.added);
    _efree(work.excluded);
    _efree(work.alias_traits);
}

} // namespace linking
