/* May one declaration stand in for another? Parameters may accept more, returns may promise more, property types stay the same.

   Types name classes, and a class can be unknown, or known and not linked yet. Then the answer can be `unknown`: the pair of
   declarations becomes an obligation of the class being linked, kept in compiler_globals.delayed_variance_obligations under the
   class's address. When everything else about the class is done, its obligations are judged again, and now every class they need
   gets loaded: at once, or, when another declaration waits for this class, after that one, because what is loaded may descend from both.
   Who uses the class earlier has it done then. What still waits for a class that is being linked is looked at after every class that gets
   linked. */
#include "Vorn/api/classes.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/property_names.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/compiler/types.h"
#include "Vorn/language/ast.h"
#include "Vorn/language/source.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/linking.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"

namespace linking {
namespace {

// --- Classes inside types

struct type_in_scope {
    vorn_type type;
    vorn_class_entry* scope; // what "self" means
    vorn_class_entry* called = nullptr; // what "static" means
    uint32_t mask() const { return type.type_mask; }
};

/// A class as a type names it; the entry is null while nobody has declared it.
struct class_reference {
    vorn_string* name;
    vorn_class_entry* ce;
};

vorn_class_entry* known_class(vorn_string* name, vorn_class_entry* scope)
{
    // A class being compiled is in no table yet.
    if (vorn_string_equals_ci(name, scope->name)) return scope;
    return vorn_lookup_class_ex(name, nullptr, VORN_LOOKUP_ALLOW_UNLINKED | VORN_LOOKUP_NO_AUTOLOAD);
}

class_reference refer_to(vorn_type type, vorn_class_entry* scope)
{
    if (type.type_mask & VORN_TYPE_CLASS_ENTRY) return { (static_cast<vorn_class_entry*>(type.ptr))->name, static_cast<vorn_class_entry*>(type.ptr) };
    auto* name = static_cast<vorn_string*>(type.ptr);
    if (vorn_string_equals_literal_ci(name, "self")) return { scope->name, scope };
    if (vorn_string_equals_literal_ci(name, "parent") && scope->parent) {
        if (scope->ce_flags & VORN_CLASS_RESOLVED_PARENT) return { scope->parent->name, scope->parent };
        name = scope->parent_name;
    }
    return { name, known_class(name, scope) };
}

/// Calls visit(class_reference) for each class of a type until it answers true.
template <typename Visit> bool any_class(const type_in_scope& of, Visit&& visit)
{
    if (!(of.mask() & VORN_TYPE_CLASS_KINDS)) return false;
    if (!(of.mask() & VORN_TYPE_LIST)) return visit(refer_to(of.type, of.scope));
    auto* list = static_cast<const vorn_type_list*>(of.type.ptr);
    for (uint32_t i = 0; i < list->num_types; i++)
        if (visit(refer_to(list->types[i], of.scope))) return true;
    return false;
}

/// instanceof for classes that may not be linked: parents and interfaces are then known by name only.
fit descends_from(vorn_class_entry* ce, const vorn_class_entry* target)
{
    if (ce == target) return fit::yes;
    if (ce->ce_flags & VORN_CLASS_LINKED) return instanceof_function_slow(ce, target) ? fit::yes : fit::no;
    fit answer = fit::no;
    const auto ask = [&](vorn_class_entry* ancestor) {
        const fit found = ancestor ? descends_from(ancestor, target) : fit::unknown;
        if (found != fit::no) answer = found;
        return found == fit::yes;
    };
    if (ce->parent && ask(ce->ce_flags & VORN_CLASS_RESOLVED_PARENT ? ce->parent : known_class(ce->parent_name, ce))) return fit::yes;
    for (uint32_t i = 0; i < ce->num_interfaces; i++)
        if (ask(ce->ce_flags & VORN_CLASS_RESOLVED_INTERFACES ? ce->interfaces[i] : known_class(ce->interface_names[i].name, ce))) return fit::yes;
    // While it inherits from its parent, the interfaces that it names itself are still to come.
    const bool is_inheriting = ce->ce_flags & VORN_CLASS_RESOLVED_INTERFACES && !(ce->ce_flags & VORN_CLASS_NEARLY_LINKED);
    return answer == fit::no && is_inheriting ? fit::unknown : answer;
}

[[noreturn, gnu::cold]] void report_exception(const vorn_class_entry* ce)
{
    vorn_object* exception = executor_globals.exception;
    vorn_object_hold(exception);
    vorn_clear_exception();
    if (vorn_is_unwind_exit(exception)) vorn_bailout();
    qval text;
    const bool readable = exception->handlers->cast_object(exception, &text, QVAL_TYPE_STRING) == 0;
    vorn_error_noreturn(E_ERROR, "During inheritance of %s with variance dependencies: Uncaught %s", ce->name->val,
        readable ? text.str->val : exception->ce->name->val);
}

void load(class_reference* reference, const class_loading& loading)
{
    if (reference->ce) return;
    vorn_lookup_class_ex(reference->name, nullptr, VORN_LOOKUP_ALLOW_NEARLY_LINKED);
    if (executor_globals.exception) report_exception(loading.ce);
    reference->ce = vorn_lookup_class_ex(reference->name, nullptr, VORN_LOOKUP_ALLOW_UNLINKED | VORN_LOOKUP_NO_AUTOLOAD);
}

/// Whether the autoloader is at work on a class, which may still come.
bool is_being_loaded(vorn_string* name)
{
    if (!executor_globals.in_autoload) return false;
    const string_ref key(vorn_string_tolower(name));
    return vorn_hash_exists(executor_globals.in_autoload, key);
}

fit class_fits(class_reference child, const type_in_scope& parent, class_loading* loading)
{
    if (parent.mask() & VORN_TYPE_MAY_BE_OBJECT) return fit::yes;
    if (parent.mask() & VORN_TYPE_MAY_BE_CALLABLE && vorn_string_equals_literal_ci(child.name, "closure")) return fit::yes;
    if (loading) {
        // Nothing is loaded when what is known decides.
        const fit known = class_fits(child, parent, nullptr);
        if (known != fit::unknown) return known;
    }
    fit answer = fit::no;
    vorn_string* missing = nullptr;
    bool is_waiting = false; // for a class that is being linked or loaded
    const auto ask = [&](class_reference wanted) {
        if (vorn_string_equals_ci(child.name, wanted.name)) return true;
        if (loading) {
            load(&child, *loading);
            load(&wanted, *loading);
        }
        const fit found = child.ce && wanted.ce ? descends_from(child.ce, wanted.ce) : fit::unknown;
        if (found != fit::unknown) return found == fit::yes;
        answer = fit::unknown;
        vorn_string* unknown = !child.ce ? child.name : !wanted.ce ? wanted.name : nullptr;
        if (!unknown || (loading && is_being_loaded(unknown)))
            is_waiting = true;
        else
            missing = unknown;
        return false;
    };
    if (parent.mask() & VORN_TYPE_MAY_BE_ITERABLE && ask({ vorn_ce_traversable->name, vorn_ce_traversable })) return fit::yes;
    if (any_class(parent, ask)) return fit::yes;
    if (loading && missing && !is_waiting) loading->missing = missing;
    return answer;
}

/// Is every value of the child's type one of the parent's?
fit type_fits(const type_in_scope& child, const type_in_scope& parent, class_loading* loading)
{
    constexpr uint32_t plain
        = VORN_TYPE_MAY_BE_ANY | VORN_TYPE_MAY_BE_CALLABLE | VORN_TYPE_MAY_BE_ITERABLE | VORN_TYPE_MAY_BE_VOID | VORN_TYPE_MAY_BE_STATIC;
    uint32_t added = child.mask() & plain & ~parent.mask();
    if ((parent.mask() & VORN_TYPE_MAY_BE_ANY) == VORN_TYPE_MAY_BE_ANY) return added & VORN_TYPE_MAY_BE_VOID ? fit::no : fit::yes;
    if (parent.mask() & VORN_TYPE_MAY_BE_ITERABLE) added &= ~static_cast<uint32_t>(VORN_TYPE_MAY_BE_ARRAY);
    if (added & VORN_TYPE_MAY_BE_ITERABLE && parent.mask() & VORN_TYPE_MAY_BE_ARRAY
        && class_fits({ vorn_ce_traversable->name, vorn_ce_traversable }, parent, nullptr) == fit::yes)
        added &= ~static_cast<uint32_t>(VORN_TYPE_MAY_BE_ITERABLE);

    fit answer = fit::yes;
    const auto add = [&](fit part) {
        if (part == fit::no || answer == fit::yes) answer = part;
        return part == fit::no;
    };
    if (added & VORN_TYPE_MAY_BE_STATIC) {
        add(class_fits({ child.called->name, child.called }, parent, loading));
        added &= ~static_cast<uint32_t>(VORN_TYPE_MAY_BE_STATIC);
    }
    if (added) return fit::no;
    any_class(child, [&](const class_reference& part) { return add(class_fits(part, parent, loading)); });
    return answer;
}

// --- Functions

/// "self" is the class that declares the method, also for those that inherit it; in a trait, the class that uses it.
vorn_class_entry* self_of(const declared_method& method)
{
    vorn_class_entry* scope = method.function->common.scope;
    return scope->ce_flags & VORN_CLASS_TRAIT ? method.holder : scope;
}
type_in_scope in_scope(vorn_type type, const declared_method& method) { return { type, self_of(method), method.holder }; }

/// User and native parameters differ in the names only.
const vorn_arg_info* parameter(const vorn_function* function, uint32_t index)
{
    const uint32_t last = function->common.num_args; // the variadic one, which stands for all behind it
    return function->common.arg_info + (index < last ? index : last);
}

fit parameter_fits(const declared_method& child, const declared_method& parent, uint32_t index, class_loading* loading)
{
    const vorn_arg_info *ours = parameter(child.function, index), *theirs = parameter(parent.function, index);
    if ((ours->type.type_mask ^ theirs->type.type_mask) & VORN_ARG_SEND_MODE) return fit::no;
    if (!vorn_type_is_set(ours->type)) return fit::yes;
    if (!vorn_type_is_set(theirs->type)) {
        // No type is mixed.
        return (ours->type.type_mask & VORN_TYPE_MAY_BE_ANY) == VORN_TYPE_MAY_BE_ANY ? fit::yes : fit::no;
    }
    return type_fits(in_scope(theirs->type, parent), in_scope(ours->type, child), loading);
}

fit return_fits(const declared_method& child, const declared_method& parent, class_loading* loading)
{
    if (!(parent.function->common.fn_flags & VORN_FN_HAS_RETURN_TYPE)) return fit::yes;
    if (!(child.function->common.fn_flags & VORN_FN_HAS_RETURN_TYPE)) return fit::no;
    return type_fits(in_scope(child.function->common.arg_info[-1].type, child), in_scope(parent.function->common.arg_info[-1].type, parent), loading);
}

// --- Declarations as text

void append_default(smart_str* text, const vorn_op_array* function, uint32_t index)
{
    const vorn_op* receive = function->opcodes + index;
    if (index >= function->last || receive->opcode != VORN_RECV_INIT) return smart_str_appends(text, "<default>");
    qval* value = vorn_op_literal(receive, receive->op2);
    switch (value->type) {
    case QVAL_TYPE_NULL: return smart_str_appends(text, "null");
    case QVAL_TYPE_FALSE: return smart_str_appends(text, "false");
    case QVAL_TYPE_TRUE: return smart_str_appends(text, "true");
    case QVAL_TYPE_ARRAY: return smart_str_appends(text, value->arr->element_count ? "[...]" : "[]");
    case QVAL_TYPE_STRING:
        smart_str_appendc(text, '\'');
        smart_str_appendl(text, value->str->val, value->str->len < 10 ? value->str->len : 10);
        if (value->str->len > 10) smart_str_appends(text, "...");
        return smart_str_appendc(text, '\'');
    case QVAL_TYPE_CONSTANT_AST: {
        const vorn_ast* expression = vorn_ast_ref_tree(value->ast);
        if (expression->kind == VORN_AST_CONSTANT) return smart_str_append(text, (reinterpret_cast<const vorn_ast_qval*>(expression))->val.str);
        return smart_str_appends(text, "<expression>");
    }
    }
    vorn_string* number = qval_get_string(value);
    smart_str_append(text, number);
    vorn_string_release(number);
}

void append_type(smart_str* text, vorn_type type, vorn_class_entry* scope)
{
    vorn_string* name = vorn_type_to_string_resolved(type, scope);
    smart_str_append(text, name);
    vorn_string_release(name);
}

vorn_string* declaration_text(const declared_method& method)
{
    const vorn_function* function = method.function;
    const vorn_function_common& common = function->common;
    smart_str text = {};
    if (common.fn_flags & VORN_FN_RETURNS_REFERENCE) smart_str_appends(&text, "& ");
    if (common.scope) {
        smart_str_appends(&text, common.scope->name->val);
        smart_str_appends(&text, "::");
    }
    smart_str_append(&text, common.function_name);
    smart_str_appendc(&text, '(');
    const uint32_t count = common.num_args + (common.fn_flags & VORN_FN_VARIADIC ? 1 : 0);
    for (uint32_t i = 0; i < count; i++) {
        const vorn_arg_info* info = common.arg_info + i;
        if (i) smart_str_appends(&text, ", ");
        if (vorn_type_is_set(info->type)) {
            append_type(&text, info->type, self_of(method));
            smart_str_appendc(&text, ' ');
        }
        if (info->type.type_mask & VORN_ARG_SEND_MODE) smart_str_appendc(&text, '&');
        if (info->type.type_mask & VORN_ARG_VARIADIC) smart_str_appends(&text, "...");
        smart_str_appendc(&text, '$');
        const bool native = function->type == VORN_INTERNAL_FUNCTION;
        smart_str_appends(&text, native ? (reinterpret_cast<const vorn_internal_arg_info*>(info))->name : info->name->val);
        if (i < common.required_num_args || info->type.type_mask & VORN_ARG_VARIADIC) continue;
        smart_str_appends(&text, " = ");
        if (!native)
            append_default(&text, &function->op_array, i);
        else
            smart_str_appends(&text,
                (reinterpret_cast<const vorn_internal_arg_info*>(info))->default_value
                    ? (reinterpret_cast<const vorn_internal_arg_info*>(info))->default_value
                    : "<default>");
    }
    smart_str_appendc(&text, ')');
    if (common.fn_flags & VORN_FN_HAS_RETURN_TYPE) {
        smart_str_appends(&text, ": ");
        append_type(&text, common.arg_info[-1].type, self_of(method));
    }
    smart_str_0(&text);
    return text.s;
}

[[noreturn, gnu::cold]] void report_signature(const declared_method& child, const declared_method& parent, const vorn_string* missing)
{
    const vorn_string *ours = declaration_text(child), *theirs = declaration_text(parent);
    const bool is_user_code = child.function->type != VORN_INTERNAL_FUNCTION;
    const char* file = is_user_code ? child.function->op_array.filename->val : nullptr;
    const uint32_t line = is_user_code ? child.function->op_array.line_start : 0;
    if (missing)
        vorn_error_at_noreturn(E_COMPILE_ERROR, file, line, "Could not check compatibility between %s and %s, because class %s is not available",
            ours->val, theirs->val, missing->val);
    vorn_error_at_noreturn(E_COMPILE_ERROR, file, line, "Declaration of %s must be compatible with %s", ours->val, theirs->val);
}

[[noreturn, gnu::cold]] void report_property_type(const vorn_property_info* child, const vorn_property_info* parent)
{
    const char *class_name, *name;
    size_t length;
    vorn_unmangle_property_name_ex(parent->name, &class_name, &name, &length);
    if (!vorn_type_is_set(parent->type))
        vorn_error_noreturn(
            E_COMPILE_ERROR, "Type of %s::$%s must not be defined (as in class %s)", child->ce->name->val, name, parent->ce->name->val);
    vorn_error_noreturn(E_COMPILE_ERROR, "Type of %s::$%s must be %s (as in class %s)", child->ce->name->val, name,
        vorn_type_to_string_resolved(parent->type, parent->ce)->val, parent->ce->name->val);
}

// --- Obligations

struct obligation {
    obligation* next;
    declared_method child, parent;
    const vorn_property_info *child_property, *parent_property; // null for methods
    bool has_loaded; // the classes it needs
};

uint64_t key_of(const vorn_class_entry* ce) { return reinterpret_cast<uintptr_t>(ce) >> 3; }

void free_obligations(qval* entry)
{
    for (auto* item = static_cast<obligation*>(entry->ptr); item;) {
        obligation* next = item->next;
        _efree(item);
        item = next;
    }
}

obligation* obligations_of(const vorn_class_entry* ce)
{
    vorn_array* table = compiler_globals.delayed_variance_obligations;
    qval* first = table ? vorn_hash_index_find(table, key_of(ce)) : nullptr;
    return first ? static_cast<obligation*>(first->ptr) : nullptr;
}

void add_obligation(vorn_class_entry* ce, const obligation& wanted)
{
    vorn_array*& table = compiler_globals.delayed_variance_obligations;
    if (!table) table = vorn_new_table(8, free_obligations);
    auto* item = static_cast<obligation*>(_emalloc(sizeof(obligation)));
    *item = wanted;
    qval* first = vorn_hash_index_find(table, key_of(ce));
    item->next = first ? static_cast<obligation*>(first->ptr) : nullptr;
    if (first)
        first->ptr = item;
    else
        vorn_hash_index_update_ptr(table, key_of(ce), item);
    ce->ce_flags |= VORN_CLASS_UNRESOLVED_VARIANCE;
}

/// True when the pair is settled, false when it waits. One that does not fit is fatal, as is one whose class could not be loaded.
bool settle(const obligation& pair, class_loading* loading)
{
    const fit answer = pair.child_property ? compare_property_types(pair.child_property, pair.parent_property, loading)
                                           : compare_signatures(pair.child, pair.parent, loading);
    if (answer == fit::yes) return true;
    const vorn_string* missing = answer == fit::unknown && loading ? loading->missing : nullptr;
    if (answer == fit::unknown && !missing) return false;
    if (pair.child_property) report_property_type(pair.child_property, pair.parent_property);
    report_signature(pair.child, pair.parent, missing);
}

/// Judges a class's obligations with all that they need; false when that had been done.
bool load_needs(vorn_class_entry* ce)
{
    for (bool has_loaded = false;; has_loaded = true) {
        // Loading may link this very class on the way: the list is looked up again for every pair.
        obligation* item = obligations_of(ce);
        while (item && item->has_loaded) item = item->next;
        if (!item) return has_loaded;
        item->has_loaded = true;
        const obligation pair = *item;
        class_loading loading = { ce, nullptr };
        settle(pair, &loading);
    }
}

/// The class is linked when all its obligations are settled.
void settle_class(vorn_class_entry* ce)
{
    obligation* first = obligations_of(ce);
    if (!first) return;
    for (const obligation* item = first; item; item = item->next)
        if (!settle(*item, nullptr)) return;
    vorn_hash_index_del(compiler_globals.delayed_variance_obligations, key_of(ce));
    ce->ce_flags = (ce->ce_flags & ~static_cast<uint32_t>(VORN_CLASS_UNRESOLVED_VARIANCE | VORN_CLASS_NEARLY_LINKED)) | VORN_CLASS_LINKED;
}

} // namespace

fit compare_signatures(declared_method child, declared_method parent, class_loading* loading)
{
    const vorn_function_common &ours = child.function->common, &theirs = parent.function->common;
    const bool is_variadic = ours.fn_flags & VORN_FN_VARIADIC;
    if (ours.required_num_args > theirs.required_num_args) return fit::no;
    if (ours.num_args < theirs.num_args && !is_variadic) return fit::no;
    if (theirs.fn_flags & VORN_FN_RETURNS_REFERENCE && !(ours.fn_flags & VORN_FN_RETURNS_REFERENCE)) return fit::no;
    uint32_t count = theirs.num_args;
    if (theirs.fn_flags & VORN_FN_VARIADIC) {
        if (!is_variadic) return fit::no;
        count = 1 + (ours.num_args > theirs.num_args ? ours.num_args : theirs.num_args);
    }
    fit answer = fit::yes;
    for (uint32_t i = 0; i < count; i++) {
        const fit part = parameter_fits(child, parent, i, loading);
        if (part == fit::no) return part;
        if (part == fit::unknown) answer = part;
    }
    const fit returned = return_fits(child, parent, loading);
    return returned == fit::yes ? answer : returned;
}

bool same_type(vorn_type one, vorn_class_entry* scope, vorn_type other, vorn_class_entry* other_scope)
{
    return vorn_string_equals_ci(string_ref(vorn_type_to_string_resolved(one, scope)), string_ref(vorn_type_to_string_resolved(other, other_scope)));
}

fit compare_property_types(const vorn_property_info* child, const vorn_property_info* parent, class_loading* loading)
{
    if (!vorn_type_is_set(child->type) && !vorn_type_is_set(parent->type)) return fit::yes;
    if (!vorn_type_is_set(child->type) || !vorn_type_is_set(parent->type)) return fit::no;
    // `self` counts as what it is in the parent: each class can keep an object of its own.
    if (child->type.type_mask & VORN_TYPE_CLASS_KINDS && same_type(child->type, parent->ce, parent->type, parent->ce)) return fit::yes;
    const type_in_scope ours = { child->type, child->ce }, theirs = { parent->type, parent->ce };
    const fit narrower = type_fits(ours, theirs, loading);
    if (narrower == fit::no) return narrower;
    const fit wider = type_fits(theirs, ours, loading);
    return wider == fit::yes ? narrower : wider;
}

void check_signature(vorn_class_entry* ce, declared_method child, declared_method parent)
{
    const fit answer = compare_signatures(child, parent);
    if (answer == fit::no) report_signature(child, parent, nullptr);
    if (answer == fit::unknown) add_obligation(ce, { .child = child, .parent = parent });
}

void check_property_type(vorn_class_entry* ce, const vorn_property_info* child, const vorn_property_info* parent)
{
    const fit answer = compare_property_types(child, parent);
    if (answer == fit::no) report_property_type(child, parent);
    if (answer == fit::unknown) add_obligation(ce, { .child_property = child, .parent_property = parent });
}

void settle_obligations(vorn_class_entry* ce)
{
    const bool may_load = !compiler_globals.waiting_declarations && !vorn_is_compiling();
    if (ce->ce_flags & VORN_CLASS_UNRESOLVED_VARIANCE) {
        ce->ce_flags |= VORN_CLASS_NEARLY_LINKED;
        if (may_load) load_needs(ce);
        settle_class(ce);
    } else {
        ce->ce_flags |= VORN_CLASS_LINKED;
    }
    vorn_array* table = compiler_globals.delayed_variance_obligations;
    if (!table || !table->element_count) return;
    const auto class_at
        = [=](uint32_t i) { return vorn_hash_is_live(table, i) ? reinterpret_cast<vorn_class_entry*>(vorn_hash_key_at(table, i).h << 3) : nullptr; };
    // This declaration may have waited for others.
    for (uint32_t i = 0; may_load && i < table->used; i++)
        if (vorn_class_entry* other = class_at(i); other && load_needs(other)) i = UINT32_MAX; // from the start: the table has changed
    // Others may wait for this class. Settling one can settle the next.
    for (uint32_t before = UINT32_MAX; table->element_count < before;) {
        before = table->element_count;
        for (uint32_t i = 0; i < table->used; i++)
            if (vorn_class_entry* other = class_at(i)) settle_class(other);
    }
}

void finish_linking(vorn_class_entry* ce)
{
    // Again for those that it was too early for.
    for (obligation* item = obligations_of(ce); item; item = item->next) item->has_loaded = false;
    load_needs(ce);
    settle_class(ce);
}

} // namespace linking
