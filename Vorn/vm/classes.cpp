/* Classes and constants while running: finding them by name, asking what an object is, cloning, and the declarations that run where
   the program reaches them.

   A class operand is a constant name with its lower-case form behind it, a slot that holds the class itself, or a word that
   says self, parent or static. Class lookups can run the autoloader. */
#include "Vorn/api/classes.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/objects/closures.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/inheritance.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/errors.h"
#include "Vorn/vm/operands.h"
#include "Vorn/vm/properties.h"

void vorn_clone_visibility_error(const vorn_function* clone, const vorn_class_entry* scope)
{
    vorn_throw_error(nullptr, "Call to %s %s::__clone() from %s%s", vorn_visibility_name(clone->common.fn_flags), clone->common.scope->name->val,
        scope ? "scope " : "global scope", scope ? scope->name->val : "");
}

namespace {
using namespace vm;

void set_name(qval* target, const vorn_class_entry* ce) { qval_set_string(target, vorn_string_hold(ce->name)); }

// --- Fetching a class for the instructions that follow

void fetch_class(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    vorn_class_entry* ce = nullptr;
    if (op->op2_type == VORN_OPERAND_UNUSED) {
        ce = vorn_fetch_class(nullptr, op->op1.num);
    } else if (op->op2_type == VORN_OPERAND_CONST) {
        void** cache = cache_slot(frame, op->extended_value);
        const qval* name = vorn_op_literal(op, op->op2);
        if (!cache[0]) cache[0] = vorn_fetch_class_by_name(name[0].str, name[1].str, op->op1.num);
        ce = static_cast<vorn_class_entry*>(cache[0]);
    } else {
        qval* given = value(frame, op, op->op2_type, op->op2);
        if (given->type == QVAL_TYPE_OBJECT)
            ce = given->obj->ce;
        else if (given->type == QVAL_TYPE_STRING)
            ce = vorn_fetch_class(given->str, op->op1.num);
        else if (!executor_globals.exception)
            vorn_throw_error(nullptr, "Class name must be a valid object or a string");
    }
    qval_set_ptr(result(frame, op), ce); // null for a class that instanceof asks for in vain
    release(frame, op->op2_type, op->op2);
}

// --- Names of classes

void fetch_class_name_of_scope(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const uint32_t kind = op->op1.num & VORN_LOOKUP_KIND;
    const vorn_class_entry* scope = frame->func->common.scope;
    if (!scope)
        vorn_throw_error(nullptr, "Cannot use \"%s\" in the global scope",
            kind == VORN_LOOKUP_SELF         ? "self"
                : kind == VORN_LOOKUP_PARENT ? "parent"
                                             : "static");
    else if (kind == VORN_LOOKUP_SELF)
        set_name(result(frame, op), scope);
    else if (kind != VORN_LOOKUP_PARENT)
        set_name(result(frame, op), called_class(frame));
    else if (scope->parent)
        set_name(result(frame, op), scope->parent);
    else
        vorn_throw_error(nullptr, "Cannot use \"parent\" when current class scope has no parent");
}

/// `$object::class` and get_class($object): the same but for the complaint.
template <bool is_function> void class_name_of_value(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const qval* given = value(frame, op, op->op1_type, op->op1);
    if (given->type == QVAL_TYPE_OBJECT)
        set_name(result(frame, op), given->obj->ce);
    else if (executor_globals.exception)
        ;
    else if (is_function)
        vorn_type_error("get_class(): Argument #1 ($object) must be of type object, %s given", vorn_qval_type_name(given));
    else
        vorn_type_error("Cannot use \"::class\" on value of type %s", vorn_qval_type_name(given));
    release(frame, op->op1_type, op->op1);
}

/// get_class() without an argument: the class that the running method stands in.
void get_class_of_scope(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    if (const vorn_class_entry* ce = frame->func->common.scope)
        set_name(result(frame, op), ce);
    else
        vorn_throw_error(nullptr, "get_class() without arguments must be called from within a class");
}

void get_called_class(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    if (const vorn_class_entry* ce = called_class(frame))
        set_name(result(frame, op), ce);
    else
        vorn_throw_error(nullptr, "get_called_class() must be called from within a class");
}

// --- instanceof

/// instanceof_function without a call, so that the test needs no stack frame.
inline bool is_instance(const vorn_class_entry* ce, const vorn_class_entry* target)
{
    if (ce == target) return true;
    if (target->ce_flags & VORN_CLASS_INTERFACE) {
        for (uint32_t i = 0; i < ce->num_interfaces; i++)
            if (ce->interfaces[i] == target) return true;
        return false;
    }
    while ((ce = ce->parent))
        if (ce == target) return true;
    return false;
}

bool instanceof_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const qval* given = value(frame, op, op->op1_type, op->op1);
    bool outcome = false;
    if (given->type == QVAL_TYPE_OBJECT) {
        const vorn_class_entry* target;
        if (op->op2_type == VORN_OPERAND_CONST) {
            void** cache = cache_slot(frame, op->extended_value);
            const qval* name = vorn_op_literal(op, op->op2);
            // A class that nobody has loaded has no instances: neither autoloaded nor reported.
            if (!cache[0]) cache[0] = vorn_lookup_class_ex(name[0].str, name[1].str, VORN_LOOKUP_NO_AUTOLOAD);
            target = static_cast<const vorn_class_entry*>(cache[0]);
        } else if (op->op2_type == VORN_OPERAND_UNUSED) {
            target = vorn_fetch_class(nullptr, op->op2.num);
        } else {
            target = vorn_frame_slot(frame, op->op2.var)->ce;
        }
        outcome = target && is_instance(given->obj->ce, target);
    }
    release(frame, op->op1_type, op->op1);
    return outcome;
}

vm_step instanceof_constant(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* given = read<CV>(frame, op, op->op1);
    const auto* target = static_cast<const vorn_class_entry*>(cache_slot(frame, op->extended_value)[0]);
    if (given->type != QVAL_TYPE_OBJECT || !target) VM_BECOME(answer<instanceof_slow>);
    VM_DELIVER(frame, op, op->result_type, is_instance(given->obj->ce, target));
}

// --- Constants

void fetch_constant_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const qval* names = vorn_op_literal(op, op->op2);
    auto* constant = static_cast<vorn_constant*>(vorn_hash_find_ptr(executor_globals.constants_table, names[1].str));
    if (!constant && op->op1.num & VORN_CONSTANT_UNQUALIFIED_IN_NAMESPACE)
        constant = static_cast<vorn_constant*>(vorn_hash_find_ptr(executor_globals.constants_table, names[2].str));
    if (!constant) {
        vorn_throw_error(nullptr, "Undefined constant \"%s\"", names[0].str->val);
        return;
    }
    qval_copy_or_duplicate(result(frame, op), &constant->value);
    if (vorn_constant_get_flags(constant) & VORN_CONSTANT_DEPRECATED)
        vorn_error(E_DEPRECATED, "Constant %s is deprecated", constant->name->val);
    else
        cache_slot(frame, op->extended_value)[0] = constant;
}

vm_step fetch_constant(vorn_execute_data* frame, const vorn_op* op)
{
    const auto* constant = static_cast<const vorn_constant*>(cache_slot(frame, op->extended_value)[0]);
    if (!constant || reinterpret_cast<uintptr_t>(constant) & 1) VM_BECOME(proceed<fetch_constant_slow>);
    if (qval_is_counted(&constant->value) && constant->value.counted->type_info & VORN_PERSISTENT) VM_BECOME(proceed<fetch_constant_slow>);
    qval_copy(result(frame, op), &constant->value);
    VM_CONTINUE(frame, op + 1);
}

void fetch_class_constant_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    void** cache = cache_slot(frame, op->extended_value);
    vorn_class_entry* ce = class_of(frame, op, op->op1_type, op->op1, cache);
    if (!ce) return;

    vorn_string* name = vorn_op_literal(op, op->op2)->str;
    auto* constant = static_cast<vorn_class_constant*>(vorn_hash_find_ptr(&ce->constants_table, name));
    if (!constant) {
        vorn_throw_error(nullptr, "Undefined constant %s::%s", ce->name->val, name->val);
    } else if (!vorn_verify_const_access(constant, frame->func->common.scope)) {
        vorn_throw_error(nullptr, "Cannot access %s constant %s::%s", vorn_visibility_name(constant->value.access_flags), ce->name->val, name->val);
    } else if (constant->value.type != QVAL_TYPE_CONSTANT_AST || qval_update_constant_ex(&constant->value, constant->ce) == 0) {
        cache[0] = ce;
        cache[1] = &constant->value;
        qval_copy(result(frame, op), &constant->value);
    }
}

template <kind C> vm_step fetch_class_constant(vorn_execute_data* frame, const vorn_op* op)
{
    void** cache = cache_slot(frame, op->extended_value);
    if (!cache[1]) VM_BECOME(proceed<fetch_class_constant_slow>);
    if constexpr (C != CONST) {
        const vorn_class_entry* ce;
        const uint32_t kind = op->op1.num & VORN_LOOKUP_KIND;
        if constexpr (C == VAR)
            ce = vorn_frame_slot(frame, op->op1.var)->ce;
        else
            ce = kind == VORN_LOOKUP_STATIC ? called_class(frame)
                : kind == VORN_LOOKUP_SELF  ? frame->func->common.scope
                                            : frame->func->common.scope->parent;
        if (cache[0] != ce) VM_BECOME(proceed<fetch_class_constant_slow>);
    }
    qval_copy(result(frame, op), static_cast<const qval*>(cache[1]));
    VM_CONTINUE(frame, op + 1);
}

// --- clone

void clone_object(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const qval* given = op->op1_type == VORN_OPERAND_UNUSED ? &frame->This : value(frame, op, op->op1_type, op->op1);
    if (op->op1_type != VORN_OPERAND_UNUSED && given->type != QVAL_TYPE_OBJECT) {
        if (!executor_globals.exception) vorn_throw_error(nullptr, "__clone method called on non-object");
        release(frame, op->op1_type, op->op1);
        return;
    }
    vorn_object* object = given->obj;
    const vorn_function* clone = object->ce->clone;
    vorn_class_entry* scope = frame->func->common.scope;
    if (!object->handlers->clone_obj) {
        vorn_throw_error(nullptr, "Trying to clone an uncloneable object of class %s", object->ce->name->val);
    } else if (clone && !vorn_scope_may_call(clone, scope)) {
        vorn_clone_visibility_error(clone, scope);
    } else {
        vorn_object_hold(object); // __clone() may change the variable
        qval_set_object(result(frame, op), object->handlers->clone_obj(object));
        vorn_object_release(object);
    }
    release(frame, op->op1_type, op->op1);
}

// --- Declarations

vorn_string* parent_name(const vorn_op* op) { return op->op2_type == VORN_OPERAND_CONST ? vorn_op_literal(op, op->op2)->str : nullptr; }

void declare_class(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    do_bind_class(vorn_op_literal(op, op->op1), parent_name(op));
}

void declare_class_delayed(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    void** cache = cache_slot(frame, op->extended_value);
    if (cache[0]) return;
    qval* names = vorn_op_literal(op, op->op1);
    const qval* definition = vorn_hash_find(executor_globals.class_table, names[1].str);
    vorn_class_entry* ce = definition ? definition->ce : nullptr;
    if (ce && do_bind_class(names, parent_name(op)) == 0) cache[0] = ce;
}

void declare_anonymous_class(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    void** cache = cache_slot(frame, op->extended_value);
    auto* ce = static_cast<vorn_class_entry*>(cache[0]);
    if (!ce) {
        ce = static_cast<vorn_class_entry*>(vorn_hash_find_ptr(executor_globals.class_table, vorn_op_literal(op, op->op1)->str));
        if (!ce) vorn_error_noreturn(E_ERROR, "Anonymous class wasn't preloaded");
        if (!(ce->ce_flags & VORN_CLASS_LINKED)) ce = vorn_do_link_class(ce, parent_name(op));
        cache[0] = ce;
    }
    qval_set_ptr(result(frame, op), ce); // null for a class that instanceof asks for in vain
}

void declare_function(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    do_bind_function(vorn_op_literal(op, op->op1));
}

void declare_closure(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    void** cache = cache_slot(frame, op->extended_value);
    if (!cache[0]) cache[0] = vorn_hash_find_ptr(executor_globals.function_table, vorn_op_literal(op, op->op1)->str);
    auto* function = static_cast<vorn_function*>(cache[0]);
    const bool binds_this = frame->This.type == QVAL_TYPE_OBJECT && !((function->common.fn_flags | frame->func->common.fn_flags) & VORN_ACC_STATIC);
    vorn_create_closure(result(frame, op), function, frame->func->common.scope, called_class(frame), binds_this ? &frame->This : nullptr);
}

void declare_constant(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    vorn_constant constant;
    qval_copy(&constant.value, vorn_op_literal(op, op->op2));
    if (constant.value.type == QVAL_TYPE_CONSTANT_AST && qval_update_constant_ex(&constant.value, frame->func->common.scope) != 0) {
        qval_release_plain(&constant.value);
        return;
    }
    vorn_constant_set_flags(&constant, 0, VORN_USER_CONSTANT);
    constant.name = vorn_string_hold(vorn_op_literal(op, op->op1)->str);
    vorn_register_constant(&constant);
}

} // namespace

VM_HANDLERS(VORN_FETCH_CLASS, true, proceed<fetch_class>)
VM_HANDLERS(VORN_FETCH_CLASS_NAME, v.op1 != CONST, v.op1 == UNUSED ? proceed<fetch_class_name_of_scope> : proceed<class_name_of_value<false>>)
VM_HANDLERS(VORN_GET_CLASS, true, v.op1 == UNUSED ? proceed<get_class_of_scope> : proceed<class_name_of_value<true>>)
VM_HANDLER(VORN_GET_CALLED_CLASS, proceed<get_called_class>)
VM_HANDLERS(VORN_INSTANCEOF, is_value(v.op1) && v.op1 != CONST && v.op2 != TMP && v.op2 != CV,
    v.op1 == CV && v.op2 == CONST ? instanceof_constant : answer<instanceof_slow>)
VM_HANDLER(VORN_FETCH_CONSTANT, fetch_constant)
VM_HANDLERS(VORN_FETCH_CLASS_CONSTANT, v.op1 != TMP && v.op1 != CV, fetch_class_constant<v.op1>)
VM_HANDLERS(VORN_CLONE, true, proceed<clone_object>)
VM_HANDLER(VORN_DECLARE_CLASS, proceed<declare_class>)
VM_HANDLER(VORN_DECLARE_CLASS_DELAYED, proceed<declare_class_delayed>)
VM_HANDLER(VORN_DECLARE_ANON_CLASS, proceed<declare_anonymous_class>)
VM_HANDLER(VORN_DECLARE_FUNCTION, proceed<declare_function>)
VM_HANDLER(VORN_DECLARE_LAMBDA_FUNCTION, proceed<declare_closure>)
VM_HANDLER(VORN_DECLARE_CONST, proceed<declare_constant>)
