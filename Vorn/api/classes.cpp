/* Finding classes by name. The loader runs script code: it sees no pending exception, is never asked twice for the same class at
   once, and gets valid names only, because names end up in file paths. */
#include "Vorn/api/classes.h"

#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/language/source.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/linking.h"

vorn_class_entry* (*vorn_autoload)(vorn_string* name, vorn_string* lower_case_name);

namespace {

bool without_backslash(const vorn_string* name) { return name->val[0] != '\\'; }

vorn_string* lower_case_class_name(vorn_string* name)
{
    if (without_backslash(name)) return vorn_string_tolower(name);
    vorn_string* key = vorn_string_alloc(name->len - 1, false);
    vorn_str_tolower_copy(key->val, name->val + 1, name->len - 1);
    return key;
}

vorn_class_entry* usable(vorn_class_entry* ce, uint32_t flags)
{
    if (ce->ce_flags & VORN_CLASS_LINKED) return ce;
    const bool is_nearly_linked = ce->ce_flags & VORN_CLASS_NEARLY_LINKED;
    if (!(flags & VORN_LOOKUP_ALLOW_UNLINKED) && !(flags & VORN_LOOKUP_ALLOW_NEARLY_LINKED && is_nearly_linked)) {
        if (is_nearly_linked && !vorn_is_compiling()) linking::finish_linking(ce);
        return ce->ce_flags & VORN_CLASS_LINKED ? ce : nullptr;
    }
    ce->ce_flags |= VORN_CLASS_HAS_UNLINKED_USES;
    return ce;
}

vorn_class_entry* load(vorn_string* name, vorn_string* key, uint32_t flags)
{
    if (!executor_globals.in_autoload) executor_globals.in_autoload = vorn_new_table(8, nullptr);
    if (!vorn_hash_add_empty_element(executor_globals.in_autoload, key)) return nullptr; // it is being loaded already
    at_scope_end loaded([=] { vorn_hash_del(executor_globals.in_autoload, key); });

    vorn_string* plain_name = without_backslash(name) ? vorn_string_hold(name) : vorn_string_init(name->val + 1, name->len - 1, false);
    const vorn_exception_aside pending = vorn_exception_put_aside();
    vorn_class_entry* ce = vorn_autoload(plain_name, key);
    vorn_exception_bring_back(pending);
    vorn_string_release(plain_name);
    if (ce) usable(ce, flags);
    return ce;
}

void report_missing(const vorn_string* name, uint32_t flags)
{
    const uint32_t kind = flags & VORN_LOOKUP_KIND;
    const char* what = kind == VORN_LOOKUP_INTERFACE ? "Interface" : kind == VORN_LOOKUP_TRAIT ? "Trait" : "Class";
    vorn_class_fetch_error(int(flags), "%s \"%s\" not found", what, name->val);
}

} // namespace

bool vorn_is_valid_class_name(const vorn_string* name)
{
    for (size_t i = 0; i < name->len; i++) {
        const char c = name->val[i];
        if (!ascii::is_alphanumeric(c) && c != '_' && c != '\\' && static_cast<unsigned char>(c) < 0x80) return false;
    }
    return true;
}

vorn_class_entry* vorn_lookup_class_ex(vorn_string* name, vorn_string* key, uint32_t flags)
{
    vorn_string* made = nullptr;
    if (!key) {
        if (!name || !name->len) return nullptr;
        key = made = lower_case_class_name(name);
    }
    vorn_class_entry* ce = nullptr;
    if (qval* found = vorn_hash_find(executor_globals.class_table, key))
        ce = usable(found->ce, flags);
    else if (!(flags & VORN_LOOKUP_NO_AUTOLOAD) && !vorn_is_compiling() && vorn_autoload && vorn_is_valid_class_name(name))
        ce = load(name, key, flags);
    if (made) vorn_string_release(made);
    return ce;
}

vorn_class_entry* vorn_lookup_class(vorn_string* name) { return vorn_lookup_class_ex(name, nullptr, 0); }

vorn_class_entry* class_in_scope(uint32_t kind, vorn_class_entry* scope, uint32_t flags)
{
    if (kind == VORN_LOOKUP_STATIC) scope = vorn_get_called_scope(executor_globals.current_execute_data);
    const char* name = kind == VORN_LOOKUP_SELF ? "self" : kind == VORN_LOOKUP_PARENT ? "parent" : "static";
    if (!scope) return vorn_class_fetch_error(int(flags), "Cannot access \"%s\" when no class scope is active", name), nullptr;
    if (kind != VORN_LOOKUP_PARENT) return scope;
    if (!scope->parent) vorn_class_fetch_error(int(flags), "Cannot access \"parent\" when current class scope has no parent");
    return scope->parent;
}

vorn_class_entry* vorn_fetch_class(vorn_string* name, uint32_t flags)
{
    uint32_t kind = flags & VORN_LOOKUP_KIND;
    if (kind == VORN_LOOKUP_AUTO) kind = vorn_get_class_fetch_type(name);
    if (kind == VORN_LOOKUP_SELF || kind == VORN_LOOKUP_PARENT || kind == VORN_LOOKUP_STATIC)
        return class_in_scope(kind, vorn_get_executed_scope(), flags);
    vorn_string_hold(name); // the loader may change the variable that it stands in
    vorn_class_entry* ce = vorn_lookup_class_ex(name, nullptr, flags);
    if (!ce && !(flags & (VORN_LOOKUP_NO_AUTOLOAD | VORN_LOOKUP_SILENT)) && !executor_globals.exception)
        report_missing(name, (flags & ~VORN_LOOKUP_KIND) | kind);
    vorn_string_release(name);
    return ce;
}

vorn_class_entry* vorn_fetch_class_by_name(vorn_string* name, vorn_string* key, uint32_t flags)
{
    vorn_class_entry* ce = vorn_lookup_class_ex(name, key, flags);
    if (ce || flags & (VORN_LOOKUP_NO_AUTOLOAD | VORN_LOOKUP_SILENT)) return ce;
    if (!executor_globals.exception)
        report_missing(name, flags);
    else if (!(flags & VORN_LOOKUP_EXCEPTION)) {
        // The loader threw where nothing can catch.
        qval exception;
        qval_set_object(&exception, executor_globals.exception);
        qval_hold(&exception);
        vorn_clear_exception();
        if (vorn_is_unwind_exit(exception.obj)) vorn_bailout();
        vorn_string* text = qval_get_string(&exception); // both go with the request
        vorn_error_noreturn(E_ERROR, "During class fetch: Uncaught %s", text->val);
    }
    return nullptr;
}
