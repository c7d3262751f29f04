/* The standard property operations.

   One question stands before all of them: who is asking for which name on which class? find_property() answers it for instances,
   statics and enumerations alike. The answer for an instance is a slot's distance from the object, "dynamic" (the object's own
   table), or "refused".
   Traps: magic methods, error handlers, conversions and destructors run script code that may change or drop the object. Callers
   keep the object alive across a call; slots and table entries are looked up again after such code. */
#include "Vorn/objects/properties.h"

#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/base/arena.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/property_names.h"
#include "Vorn/compiler/services.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/typed.h"

namespace {

qval* uninitialised() { return &executor_globals.null_qval; }
qval* failed() { return &executor_globals.error_qval; }

const char* plain_name(const vorn_property_info* info)
{
    const char *class_name, *property;
    size_t length;
    vorn_unmangle_property_name_ex(info->name, &class_name, &property, &length);
    return property;
}

[[gnu::cold]] void refuse(const vorn_property_info* info, const vorn_class_entry* ce, const vorn_string* name)
{
    vorn_throw_error(nullptr, "Cannot access %s property %s::$%s", vorn_visibility_name(info->flags), ce->name->val, name->val);
}

[[gnu::cold]] void not_initialised(const vorn_property_info* info, const char* kind)
{
    vorn_throw_error(nullptr, "%s property %s::$%s must not be accessed before initialization", kind, info->ce->name->val, plain_name(info));
}

/// The private property that code of an ancestor means when a descendant declared the name again.
vorn_property_info* shadowing_private(vorn_class_entry* scope, const vorn_class_entry* ce, vorn_string* name, const vorn_property_info* redeclared)
{
    if (!scope || scope == ce || !vorn_is_descendant(ce, scope)) return nullptr;
    auto* info = static_cast<vorn_property_info*>(vorn_hash_find_ptr(&scope->properties_info, name));
    if (!info || !(info->flags & VORN_ACC_PRIVATE) || info->ce != scope) return nullptr;
    // A private static property is no match for an instance property.
    return !(info->flags & VORN_ACC_STATIC) || redeclared->flags & VORN_ACC_STATIC ? info : nullptr;
}

enum class asked { for_instance, for_class };

template <asked kind> vorn_property_info* find_property(vorn_class_entry* ce, vorn_string* name, bool silent)
{
    auto* info = ce->properties_info.element_count ? static_cast<vorn_property_info*>(vorn_hash_find_ptr(&ce->properties_info, name)) : nullptr;
    if (!info) {
        if (name->val[0] || !name->len) [[likely]]
            return nullptr;
        if (!silent) vorn_throw_error(nullptr, "Cannot access property starting with \"\\0\"");
        return VORN_WRONG_PROPERTY_INFO;
    }
    if (!(info->flags & (VORN_ACC_CHANGED | VORN_ACC_PRIVATE | VORN_ACC_PROTECTED))) return info;
    vorn_class_entry* scope = vorn_property_scope();
    if (info->ce == scope) return info;

    if (kind == asked::for_instance && info->flags & VORN_ACC_CHANGED)
        if (vorn_property_info* own = shadowing_private(scope, ce, name, info)) return own;
    if (info->flags & VORN_ACC_PRIVATE) {
        // A parent's private property does not exist for others.
        if (kind == asked::for_instance && info->ce != ce) return nullptr;
    } else if (!(info->flags & VORN_ACC_PROTECTED) || vorn_check_protected(info->ce, scope)) {
        return info;
    }
    if (!silent) refuse(info, ce, name);
    return VORN_WRONG_PROPERTY_INFO;
}

/// What locate() answers beside the distance of a declared slot, which is greater than 0. A cache then remembers the bucket where the table
/// had the name: at distance d it says -2 - d.
enum : intptr_t { out_of_scope = 0, in_table = -1 };

/// Where an instance keeps a name.
/// `typed` receives the property when it has a type.
intptr_t locate(vorn_class_entry* ce, vorn_string* name, bool silent, void** cache, vorn_property_info** typed)
{
    if (cache && cache[0] == ce) [[likely]] {
        *typed = static_cast<vorn_property_info*>(cache[2]);
        return reinterpret_cast<intptr_t>(cache[1]);
    }
    *typed = nullptr;
    vorn_property_info* info = vorn_get_property_info(ce, name, silent);
    if (info == VORN_WRONG_PROPERTY_INFO) return out_of_scope;
    if (info && info->flags & VORN_ACC_STATIC) return in_table; // not cached: every such access is reported
    intptr_t offset = in_table;
    if (info) {
        offset = info->offset;
        if (vorn_type_is_set(info->type)) *typed = info;
    }
    if (cache) {
        cache[0] = ce;
        cache[1] = reinterpret_cast<void*>(offset);
        cache[2] = *typed;
    }
    return offset;
}

/// A property that stands in the object's own table.
inline qval* find_in_table(const vorn_object* object, vorn_string* name, void** cache)
{
    if (!object->properties) return nullptr;
    return vorn_find_dynamic_property(object->properties, name, cache && cache[0] == object->ce ? cache : nullptr);
}

// --- The magic methods. Each runs once at a time for an object and name: the guard's bit tells.

bool is_guarded(vorn_object* object, vorn_string* name, uint32_t bit) { return (*vorn_get_property_guard(object, name) & bit) != 0; }

/// The guard is looked up again after the call: script code may have made the object keep several.
void call_magic(vorn_object* object, vorn_function* method, uint32_t bit, vorn_string* name, qval* value, qval* result)
{
    qval arguments[2];
    qval_set_string(&arguments[0], name);
    if (value) qval_copy_value(&arguments[1], value);
    *vorn_get_property_guard(object, name) |= bit;
    at_scope_end called([=] { *vorn_get_property_guard(object, name) &= ~bit; });
    vorn_call_known_function(method, object, object->ce, result, value ? 2 : 1, arguments, nullptr);
}

bool ask_isset(vorn_object* object, vorn_string* name)
{
    qval answer;
    qval_set_undef(&answer);
    call_magic(object, object->ce->isset, VORN_GUARD_ISSET, name, nullptr, &answer);
    bool result = qval_is_true(&answer);
    qval_release(&answer);
    return result;
}

/// A read that found nothing: the magic methods, or the message. `reachable`: the scope may use the name; `magic`: __get and __isset
/// may be asked.
[[gnu::noinline]] qval* read_missing(
    vorn_object* object, vorn_string* name, int mode, qval* buffer, const vorn_property_info* typed, bool reachable, bool magic)
{
    vorn_class_entry* ce = object->ce;
    if (magic && mode == VORN_ACCESS_ISSET && ce->isset) {
        if (is_guarded(object, name, VORN_GUARD_ISSET)) {
            if (!ce->get || is_guarded(object, name, VORN_GUARD_GET)) return uninitialised();
        } else {
            vorn_object_hold(object);
            bool set = ask_isset(object, name) && !executor_globals.exception && ce->get && !is_guarded(object, name, VORN_GUARD_GET);
            vorn_object_release(object);
            if (!set) return uninitialised();
        }
    }
    if (magic && ce->get && !is_guarded(object, name, VORN_GUARD_GET)) {
        vorn_object_hold(object);
        qval_set_undef(buffer);
        call_magic(object, ce->get, VORN_GUARD_GET, name, nullptr, buffer);
        if (buffer->type != QVAL_TYPE_UNDEF) {
            bool for_change = mode == VORN_ACCESS_WRITE || mode == VORN_ACCESS_READ_WRITE || mode == VORN_ACCESS_UNSET;
            if (for_change && buffer->type != QVAL_TYPE_REFERENCE && buffer->type != QVAL_TYPE_OBJECT)
                vorn_error(E_NOTICE, "Indirect modification of overloaded property %s::$%s has no effect", ce->name->val, name->val);
            if (typed) vorn_verify_prop_assignable_by_ref(typed, buffer, (ce->get->common.fn_flags & VORN_FN_STRICT_TYPES) != 0);
        }
        vorn_object_release(object);
        return buffer->type != QVAL_TYPE_UNDEF ? buffer : uninitialised();
    }
    if (!reachable) {
        if (mode != VORN_ACCESS_ISSET) vorn_get_property_info(ce, name, 0);
    } else if (mode != VORN_ACCESS_ISSET) {
        if (typed)
            not_initialised(typed, "Typed");
        else
            vorn_error(E_WARNING, "Undefined property: %s::$%s", ce->name->val, name->val);
    }
    return uninitialised();
}

/// The value as it goes into a typed property: a copy that fits the type, or false.
bool fitting_copy(qval* copy, const qval* value, const vorn_property_info* typed)
{
    qval_copy_deref(copy, value);
    if (!typed || vorn_verify_property_type(typed, copy, vorn_frame_is_strict(executor_globals.current_execute_data))) return true;
    qval_release(copy);
    return false;
}

qval* write_slot(vorn_object* object, intptr_t offset, const vorn_property_info* typed, qval* value)
{
    qval copy;
    if (!fitting_copy(&copy, value, typed)) return failed();
    qval* slot = vorn_property_slot(object, static_cast<uint32_t>(offset));
    slot->uninitialised = 0;
    assign(slot, &copy, vorn_frame_is_strict(executor_globals.current_execute_data));
    return slot;
}

/// A write that found nothing to overwrite.
[[gnu::noinline]] qval* write_missing(vorn_object* object, vorn_string* name, qval* value, intptr_t offset, const vorn_property_info* typed)
{
    vorn_class_entry* ce = object->ce;
    if (ce->set && !is_guarded(object, name, VORN_GUARD_SET)) {
        vorn_object_hold(object);
        qval argument;
        qval_copy_value(&argument, qval_deref(value));
        call_magic(object, ce->set, VORN_GUARD_SET, name, &argument, nullptr);
        vorn_object_release(object);
        return value;
    }
    if (offset > 0) return write_slot(object, offset, typed, value);
    if (offset == out_of_scope) {
        vorn_get_property_info(ce, name, 0);
        return failed();
    }
    if (ce->ce_flags & VORN_CLASS_NO_DYNAMIC_PROPERTIES) {
        vorn_throw_error(nullptr, "Cannot create dynamic property %s::$%s", ce->name->val, name->val);
        return failed();
    }
    if (!object->properties) rebuild_object_properties(object);
    qval copy;
    qval_copy_deref(&copy, value);
    return vorn_hash_update(object->properties, name, &copy);
}

// --- Guards that several names need at once

/// The first name's word stays in the slot, marked by the low bit of the pointer; the others are allocated.
void free_guard_word(qval* entry)
{
    if (!(reinterpret_cast<uintptr_t>(entry->ptr) & 1)) _efree(entry->ptr);
}

[[gnu::noinline]] uint32_t* guard_in_table(qval* slot, vorn_string* name)
{
    vorn_array* table;
    if (slot->type == QVAL_TYPE_STRING) {
        vorn_string* first = slot->str;
        table = vorn_new_table(8, free_guard_word);
        vorn_hash_add_ptr(table, first, reinterpret_cast<void*>(reinterpret_cast<uintptr_t>(&slot->guard) | 1));
        vorn_string_release(first);
        slot->arr = table;
        slot->type_info = QVAL_ARRAY; // leaves the first name's word alone
    } else {
        table = slot->arr;
        if (void* word = vorn_hash_find_ptr(table, name))
            return reinterpret_cast<uint32_t*>(reinterpret_cast<uintptr_t>(word) & ~static_cast<uintptr_t>(1));
    }
    auto* word = static_cast<uint32_t*>(_emalloc(sizeof(uint32_t)));
    *word = 0;
    vorn_hash_add_ptr(table, name, word);
    return word;
}

void add_indirect(vorn_object* object, const vorn_property_info* info, bool unless_present)
{
    if (info->flags & VORN_ACC_STATIC) return;
    qval entry;
    qval* slot = vorn_property_slot(object, info->offset);
    qval_set_indirect(&entry, slot);
    if (unless_present)
        vorn_hash_add(object->properties, info->name, &entry);
    else
        vorn_hash_update(object->properties, info->name, &entry);
    if (slot->type == QVAL_TYPE_UNDEF) object->properties->flags |= VORN_ARRAY_HAS_EMPTY_INDIRECT;
}

} // namespace

vorn_class_entry* vorn_property_scope() { return executor_globals.fake_scope ? executor_globals.fake_scope : vorn_get_executed_scope(); }

bool vorn_scope_may_use(uint32_t flags, const vorn_class_entry* ce, const vorn_class_entry* scope)
{
    return flags & VORN_ACC_PUBLIC || ce == scope || (!(flags & VORN_ACC_PRIVATE) && vorn_check_protected(ce, scope));
}

const char* vorn_visibility_name(uint32_t flags) { return flags & VORN_ACC_PUBLIC ? "public" : flags & VORN_ACC_PRIVATE ? "private" : "protected"; }

vorn_property_info* vorn_get_property_info(vorn_class_entry* ce, vorn_string* name, int silent)
{
    vorn_property_info* info = find_property<asked::for_instance>(ce, name, silent);
    if (info && info != VORN_WRONG_PROPERTY_INFO && info->flags & VORN_ACC_STATIC && !silent)
        vorn_error(E_NOTICE, "Accessing static property %s::$%s as non static", ce->name->val, name->val);
    return info;
}

int vorn_check_property_access(const vorn_object* object, vorn_string* key, bool is_dynamic)
{
    vorn_property_info* info;
    if (key->val[0] || !key->len) {
        info = find_property<asked::for_instance>(object->ce, key, true);
    } else {
        if (is_dynamic) return 0;
        const char *class_name, *property;
        size_t length;
        vorn_unmangle_property_name_ex(key, &class_name, &property, &length);
        vorn_string* name = vorn_string_init(property, length, false);
        info = find_property<asked::for_instance>(object->ce, name, true);
        vorn_string_release(name);
    }
    if (!info) return is_dynamic ? 0 : -1;
    // The scope sees this entry when the plain name leads it here, not to a namesake of another class.
    return info != VORN_WRONG_PROPERTY_INFO && vorn_string_equals(info->name, key) ? 0 : -1;
}

uint32_t* vorn_get_property_guard(vorn_object* object, vorn_string* name)
{
    qval* slot = object->properties_table + object->ce->default_properties_count;
    if (slot->type == QVAL_TYPE_STRING) {
        if (vorn_string_equals(slot->str, name)) return &slot->guard;
        if (slot->guard) return guard_in_table(slot, name);
        vorn_string_release(slot->str);
    } else if (slot->type == QVAL_TYPE_ARRAY) {
        return guard_in_table(slot, name);
    }
    qval_set_string(slot, vorn_string_hold(name));
    slot->guard = 0;
    return &slot->guard;
}

qval* vorn_std_read_property(vorn_object* object, vorn_string* name, int mode, void** cache, qval* buffer)
{
    vorn_class_entry* ce = object->ce;
    vorn_property_info* typed;
    intptr_t offset = locate(ce, name, mode == VORN_ACCESS_ISSET || ce->get, cache, &typed);
    bool magic = true;
    if (offset > 0) {
        qval* slot = vorn_property_slot(object, static_cast<uint32_t>(offset));
        if (slot->type != QVAL_TYPE_UNDEF) [[likely]]
            return slot;
        magic = !slot->uninitialised;
    } else if (offset < 0) {
        if (qval* value = find_in_table(object, name, cache)) return value;
    } else if (executor_globals.exception) {
        return uninitialised();
    }
    return read_missing(object, name, mode, buffer, typed, offset != out_of_scope, magic);
}

qval* vorn_std_write_property(vorn_object* object, vorn_string* name, qval* value, void** cache)
{
    vorn_property_info* typed;
    intptr_t offset = locate(object->ce, name, object->ce->set, cache, &typed);
    if (offset > 0) {
        const qval* slot = vorn_property_slot(object, static_cast<uint32_t>(offset));
        if (slot->type != QVAL_TYPE_UNDEF || slot->uninitialised) return write_slot(object, offset, typed, value);
    } else if (offset < 0) {
        vorn_separate_object_properties(object);
        if (qval* found = find_in_table(object, name, cache)) {
            qval copy;
            qval_copy_deref(&copy, value);
            const bool converts = found->type == QVAL_TYPE_REFERENCE && vorn_reference_is_typed(found->ref);
            assign(found, &copy, vorn_frame_is_strict(executor_globals.current_execute_data));
            // The old value's destructor can have moved the table.
            qval* stored = converts && object->properties ? vorn_hash_find(object->properties, name) : nullptr;
            return stored ? stored : value;
        }
    } else if (executor_globals.exception) {
        return failed();
    }
    return write_missing(object, name, value, offset, typed);
}

qval* vorn_std_get_property_ptr_ptr(vorn_object* object, vorn_string* name, int mode, void** cache)
{
    vorn_class_entry* ce = object->ce;
    bool reads = mode == VORN_ACCESS_READ || mode == VORN_ACCESS_READ_WRITE;
    vorn_property_info* typed;
    intptr_t offset = locate(ce, name, ce->get, cache, &typed);
    if (offset == out_of_scope) return ce->get && !executor_globals.exception ? nullptr : failed();

    if (offset > 0) {
        qval* slot = vorn_property_slot(object, static_cast<uint32_t>(offset));
        if (slot->type != QVAL_TYPE_UNDEF) return slot;
        if (!slot->uninitialised && ce->get && !is_guarded(object, name, VORN_GUARD_GET)) return nullptr;
        if (!reads) return slot;
        if (typed) {
            not_initialised(typed, "Typed");
            return failed();
        }
        qval_set_null(slot);
        vorn_error(E_WARNING, "Undefined property: %s::$%s", ce->name->val, name->val);
        return slot;
    }

    vorn_separate_object_properties(object);
    if (qval* found = find_in_table(object, name, cache)) return found;
    if (ce->get && !is_guarded(object, name, VORN_GUARD_GET)) return nullptr;
    if (ce->ce_flags & VORN_CLASS_NO_DYNAMIC_PROPERTIES) {
        vorn_throw_error(nullptr, "Cannot create dynamic property %s::$%s", ce->name->val, name->val);
        return failed();
    }
    // The warning comes first: its handler may add properties, which moves the table.
    if (reads) vorn_error(E_WARNING, "Undefined property: %s::$%s", ce->name->val, name->val);
    if (executor_globals.exception) return failed();
    if (!object->properties) rebuild_object_properties(object);
    vorn_separate_object_properties(object);
    qval* added = vorn_hash_add_empty_element(object->properties, name);
    return added ? added : vorn_hash_find(object->properties, name);
}

int vorn_std_has_property(vorn_object* object, vorn_string* name, int check, void** cache)
{
    vorn_class_entry* ce = object->ce;
    vorn_property_info* typed;
    intptr_t offset = locate(ce, name, true, cache, &typed);
    qval* value = nullptr;
    if (offset > 0) {
        value = vorn_property_slot(object, static_cast<uint32_t>(offset));
        if (value->type == QVAL_TYPE_UNDEF) {
            if (value->uninitialised) return false;
            value = nullptr;
        }
    } else if (offset < 0) {
        value = find_in_table(object, name, cache);
    } else if (executor_globals.exception) {
        return false;
    }
    if (value) {
        if (check == VORN_PROPERTY_NOT_EMPTY) return qval_is_true(value);
        return check == VORN_PROPERTY_EXISTS || qval_deref(value)->type != QVAL_TYPE_NULL;
    }

    if (check == VORN_PROPERTY_EXISTS || !ce->isset || executor_globals.exception || is_guarded(object, name, VORN_GUARD_ISSET)) return false;
    vorn_object_hold(object);
    bool result = ask_isset(object, name);
    if (check == VORN_PROPERTY_NOT_EMPTY && result) {
        result = false;
        if (!executor_globals.exception && ce->get && !is_guarded(object, name, VORN_GUARD_GET)) {
            qval answer;
            qval_set_undef(&answer);
            call_magic(object, ce->get, VORN_GUARD_GET, name, nullptr, &answer);
            result = qval_is_true(&answer);
            qval_release(&answer);
        }
    }
    vorn_object_release(object);
    return result;
}

void vorn_std_unset_property(vorn_object* object, vorn_string* name, void** cache)
{
    vorn_class_entry* ce = object->ce;
    vorn_property_info* typed;
    intptr_t offset = locate(ce, name, ce->unset, cache, &typed);
    if (offset > 0) {
        qval* slot = vorn_property_slot(object, static_cast<uint32_t>(offset));
        if (slot->type != QVAL_TYPE_UNDEF) {
            if (slot->type == QVAL_TYPE_REFERENCE && typed && slot->ref->sources) vorn_ref_del_type_source(&slot->ref->sources, typed);
            qval old;
            qval_copy_value(&old, slot);
            qval_set_undef(slot);
            slot->uninitialised = 0;
            if (object->properties) object->properties->flags |= VORN_ARRAY_HAS_EMPTY_INDIRECT;
            qval_release(&old);
            return;
        }
        if (slot->uninitialised) {
            slot->uninitialised = 0;
            return;
        }
    } else if (offset < 0) {
        if (object->properties) {
            vorn_separate_object_properties(object);
            if (vorn_hash_del(object->properties, name) == 0) return;
        }
    } else if (executor_globals.exception) {
        return;
    }

    if (!ce->unset) return;
    if (!is_guarded(object, name, VORN_GUARD_UNSET)) {
        vorn_object_hold(object);
        call_magic(object, ce->unset, VORN_GUARD_UNSET, name, nullptr, nullptr);
        vorn_object_release(object);
    } else if (offset == out_of_scope) {
        vorn_get_property_info(ce, name, 0);
    }
}

void rebuild_object_properties(vorn_object* object)
{
    if (object->properties) return;
    vorn_class_entry* ce = object->ce;
    object->properties = vorn_new_array(static_cast<uint32_t>(ce->default_properties_count));
    vorn_hash_real_init_mixed(object->properties); // whatever is stored: instructions remember buckets
    if (!ce->default_properties_count) return;
    uint32_t flags = 0;
    for (vorn_element entry : elements(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(entry.val.ptr);
        flags |= info->flags;
        add_indirect(object, info, false);
    }
    if (!(flags & VORN_ACC_CHANGED)) return;
    // Private properties of ancestors that a namesake hides.
    for (ce = ce->parent; ce && ce->default_properties_count; ce = ce->parent)
        for (vorn_element entry : elements(&ce->properties_info)) {
            auto* info = static_cast<vorn_property_info*>(entry.val.ptr);
            if (info->ce == ce && info->flags & VORN_ACC_PRIVATE) add_indirect(object, info, true);
        }
}

vorn_array* vorn_std_get_properties(vorn_object* object)
{
    if (!object->properties) rebuild_object_properties(object);
    return object->properties;
}

void vorn_separate_object_properties(vorn_object* object)
{
    vorn_array* properties = object->properties;
    if (!properties || properties->header.refcount == 1) return;
    vorn_array* copy = vorn_array_dup_positions(properties);
    // Entries that stand for declared slots still do so in the object's own table.
    for (uint32_t i = 0; i < copy->used; i++) {
        const vorn_bucket* entry = properties->buckets + i;
        if (entry->val.type != QVAL_TYPE_INDIRECT) continue;
        qval* copied = &copy->buckets[i].val;
        if (copied->type == QVAL_TYPE_UNDEF) {
            copy->element_count++;
            vorn_string_hold(entry->key);
        }
        qval_release_plain(copied);
        qval_set_indirect(copied, entry->val.indirect);
    }
    copy->flags |= properties->flags & VORN_ARRAY_HAS_EMPTY_INDIRECT;
    object->properties = copy;
    if (!vorn_array_is_immutable(properties)) properties->header.refcount--;
}

void vorn_class_reserve_statics(vorn_class_entry* ce)
{
    if (ce->static_members_ptr) return;
    if (ce->type == VORN_INTERNAL_CLASS) {
        ce->static_members_ptr = static_cast<qval**>(vorn_map_ptr_new()); // every request starts without values
    } else {
        ce->static_members_ptr = static_cast<qval**>(vorn_arena_alloc(&compiler_globals.arena, sizeof(qval*)));
        *ce->static_members_ptr = nullptr;
    }
}

void vorn_class_init_statics(vorn_class_entry* ce)
{
    if (!ce->default_static_members_count || !ce->static_members_ptr || vorn_map_ptr_get(ce->static_members_ptr)) return;
    if (ce->parent) vorn_class_init_statics(ce->parent);
    auto* table = static_cast<qval*>(_safe_emalloc(static_cast<size_t>(ce->default_static_members_count), sizeof(qval), 0));
    vorn_map_ptr_set(ce->static_members_ptr, table);
    for (int32_t i = 0; i < ce->default_static_members_count; i++) {
        if (ce->default_static_members_table[i].type == QVAL_TYPE_INDIRECT) {
            // Inherited and not redeclared: one value for the whole family. Its number is the same in the parent.
            qval_set_indirect(table + i, qval_follow_indirect(vorn_map_ptr_get(ce->parent->static_members_ptr) + i));
        } else {
            qval_copy_or_duplicate(table + i, ce->default_static_members_table + i);
        }
    }
}

qval* vorn_std_get_static_property_with_info(vorn_class_entry* ce, vorn_string* name, int mode, vorn_property_info** found)
{
    vorn_property_info* info = find_property<asked::for_class>(ce, name, mode == VORN_ACCESS_ISSET);
    *found = info == VORN_WRONG_PROPERTY_INFO ? nullptr : info;
    if (info == VORN_WRONG_PROPERTY_INFO) return nullptr;
    if (info && info->flags & VORN_ACC_STATIC) {
        if (!(ce->ce_flags & VORN_CLASS_CONSTANTS_UPDATED) && vorn_update_class_constants(ce) != 0) return nullptr;
        qval* members = vorn_map_ptr_get(ce->static_members_ptr);
        if (!members) {
            vorn_class_init_statics(ce);
            members = vorn_map_ptr_get(ce->static_members_ptr);
        }
        if (members) {
            qval* slot = qval_follow_indirect(members + info->offset);
            if (slot->type == QVAL_TYPE_UNDEF && (mode == VORN_ACCESS_READ || mode == VORN_ACCESS_READ_WRITE) && vorn_type_is_set(info->type)) {
                not_initialised(info, "Typed static");
                return nullptr;
            }
            return slot;
        }
    }
    if (mode != VORN_ACCESS_ISSET) vorn_throw_error(nullptr, "Access to undeclared static property %s::$%s", ce->name->val, name->val);
    return nullptr;
}

qval* vorn_std_get_static_property(vorn_class_entry* ce, vorn_string* name, int mode)
{
    vorn_property_info* info;
    return vorn_std_get_static_property_with_info(ce, name, mode, &info);
}

bool vorn_std_unset_static_property(vorn_class_entry* ce, vorn_string* name)
{
    vorn_throw_error(nullptr, "Attempt to unset static property %s::$%s", ce->name->val, name->val);
    return false;
}
