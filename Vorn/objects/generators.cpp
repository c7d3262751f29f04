/* Generators: resuming and ending them, delegation by `yield from`, the class Generator and iteration over it.

   The frame lives on the heap from its call on. To resume a generator is to make that frame current and run it until it halts: at a
   yield, at a `yield from`, or at its end. Calls that it was preparing then leave the machine's stack for the heap.
   A `yield from` another generator makes that one run in place of the first, without anything in between, however long the chain is.
   When it ends, the next in the chain goes on with its return value, or with the exception that ended it. */
#include "Vorn/objects/generators.h"

#include "Vorn/api/class_builder.h"
#include "Vorn/api/native_object.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/objects/closures.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/gc.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/observer.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/operands.h"

vorn_class_entry* vorn_ce_generator;
bool vorn_generators_exist;
vorn_class_entry* vorn_ce_ClosedGeneratorException;

namespace {

vorn_object_handlers generator_handlers;

vorn_generator* generator_of(vorn_object* object) { return reinterpret_cast<vorn_generator*>(object); }

/// Releases something that a suspended generator holds. Destructors cannot resume it meanwhile.
template <typename Release> void release_of(vorn_generator* generator, Release release)
{
    generator->flags |= VORN_GENERATOR_RUNNING;
    release();
    generator->flags &= ~VORN_GENERATOR_RUNNING;
}

/// The number of the instruction at which a suspended frame waits: it goes on behind that.
uint32_t suspended_at(const vorn_execute_data* frame) { return uint32_t(frame->opline - frame->func->op_array.opcodes) - 1; }

// --- Chains of delegation

void forget_partner(vorn_generator* generator)
{
    if (!generator->node.partner) return;
    generator->node.partner->node.partner = nullptr;
    generator->node.partner = nullptr;
}

vorn_generator* make_partners(vorn_generator* leaf, vorn_generator* runner)
{
    forget_partner(leaf);
    forget_partner(runner);
    if (leaf != runner) {
        leaf->node.partner = runner;
        runner->node.partner = leaf;
    }
    return runner;
}

/// The caller owns the reference to the former parent.
vorn_generator* take_from_parent(vorn_generator* generator)
{
    vorn_generator* parent = generator->node.parent;
    generator->node.parent = nullptr;
    parent->node.children--;
    parent->node.only_child = nullptr;
    if (generator->node.partner == parent) forget_partner(generator);
    return parent;
}

void release_generator(vorn_generator* generator)
{
    // Not vorn_object_release: chains can be long.
    qval cell;
    qval_set_object(&cell, &generator->std);
    qval_release(&cell);
}

/// The delegate has ended: what it returned is the value of the `yield from`, what it threw is thrown there.
void end_delegation(vorn_generator* generator)
{
    vorn_generator* delegate = take_from_parent(generator);
    vorn_execute_data* frame = generator->execute_data;
    const vorn_op* yield_from = frame->opline - 1;
    if (executor_globals.exception) {
        frame->opline = yield_from;
        vorn_rethrow_error(frame);
    } else if (delegate->retval.type == QVAL_TYPE_UNDEF) {
        frame->opline = yield_from;
        vorn_throw_exception(vorn_ce_ClosedGeneratorException, "Generator yielded from aborted, no return value available", 0);
    } else if (vm::result_is_used(yield_from))
        qval_copy(vm::result(frame, yield_from), &delegate->retval);
    release_generator(delegate);
}

// --- Delegation to arrays and iterators

bool next_of_array(vorn_generator* generator, qval* value, qval* key)
{
    const vorn_array* array = generator->values.arr;
    uint32_t& position = generator->values.position;
    for (; position < array->used; position++) {
        const vorn_element element = element_at(array, position);
        const qval* current = qval_follow_indirect(&element.val);
        if (current->type == QVAL_TYPE_UNDEF) continue;
        copy_element(value, current);
        copy_key(key, element.h, element.key);
        position++;
        return true;
    }
    return false;
}

bool next_of_iterator(vorn_generator* generator, qval* value, qval* key)
{
    auto* iterator = reinterpret_cast<vorn_object_iterator*>(generator->values.obj);
    const vorn_object_iterator_funcs* funcs = iterator->funcs;
    if (iterator->index++ > 0) funcs->move_forward(iterator);
    if (executor_globals.exception || funcs->valid(iterator) != 0 || executor_globals.exception) return false;
    const qval* current = funcs->get_current_data(iterator);
    if (!current || executor_globals.exception) return false;
    copy_element(value, current);
    qval_set_int(key, int64_t(iterator->index - 1));
    if (funcs->get_current_key) funcs->get_current_key(iterator, key);
    if (!executor_globals.exception) return true;
    qval_release(value);
    return false;
}

/// The source's next element becomes the current one. False at its end, and after an exception, which the `yield from` then throws.
bool take_next_element(vorn_generator* generator)
{
    vorn_execute_data* frame = generator->execute_data;
    frame->opline--;
    qval value, key;
    const bool found = generator->values.type == QVAL_TYPE_ARRAY ? next_of_array(generator, &value, &key) : next_of_iterator(generator, &value, &key);
    if (found) {
        qval_replace(&generator->value, &value);
        qval_replace(&generator->key, &key);
    }
    if (!found || executor_globals.exception) qval_clear(&generator->values);
    if (executor_globals.exception) {
        vorn_rethrow_error(frame);
        return false;
    }
    frame->opline++;
    return found;
}

// --- Running

/// Lets the runner go on, on behalf of `generator`, until it has a value, delegates to another generator or ends.
void run(vorn_generator* runner, vorn_generator* generator)
{
    vorn_execute_data *frame = runner->execute_data, *caller = executor_globals.current_execute_data;
    const uint32_t trace = executor_globals.jit_trace_num;
    frame->prev_execute_data = caller;
    if (runner != generator) {
        generator->execute_fake.prev_execute_data = caller;
        frame->prev_execute_data = &generator->execute_fake;
    }
    executor_globals.current_execute_data = frame;
    executor_globals.jit_trace_num = 0;
    runner->flags = (runner->flags & ~VORN_GENERATOR_AT_YIELD) | VORN_GENERATOR_RUNNING;

    if (runner->node.parent) end_delegation(runner);
    do {
        if (runner->values.type != QVAL_TYPE_UNDEF && take_next_element(runner)) break;
        if (runner->frozen_call_stack) vorn_generator_restore_call_stack(runner);
        if (vorn_observer_fcall_enabled()) vorn_observer_generator_resume(frame);
        vorn_execute_ex(frame);
        if (runner->execute_data && frame->call) runner->frozen_call_stack = vorn_generator_freeze_call_stack(frame);
    } while (runner->execute_data && runner->values.type != QVAL_TYPE_UNDEF);
    if (runner->execute_data && vorn_observer_fcall_enabled()) vorn_observer_generator_rest(frame);

    runner->flags &= ~VORN_GENERATOR_RUNNING;
    executor_globals.jit_trace_num = trace;
    executor_globals.current_execute_data = caller;
}

/// Whether the runner stands at a yield of its own.
bool has_value(const vorn_generator* runner) { return runner->value.type != QVAL_TYPE_UNDEF && !runner->node.parent; }

/// A delegate that is ending still runs: what its frame held is being released.
bool is_running(const vorn_generator* runner)
{
    return runner->flags & VORN_GENERATOR_RUNNING || (runner->node.parent && runner->node.parent->flags & VORN_GENERATOR_RUNNING);
}

/// Whose value the generator shows; null behind its end, and after an exception. One that has not reached a yield yet runs up to there.
vorn_generator* arrive(vorn_generator* generator)
{
    vorn_generator* runner = vorn_generator_get_current(generator);
    if (!has_value(runner) && runner->execute_data) [[unlikely]] {
        const bool is_new = generator->value.type == QVAL_TYPE_UNDEF && !generator->node.parent;
        vorn_generator_resume(generator);
        if (is_new) generator->flags |= VORN_GENERATOR_AT_FIRST_YIELD;
        runner = vorn_generator_get_current(generator);
    }
    return runner->execute_data ? runner : nullptr;
}

/// As arrive(), for one that is resumed next: a delegate that ended elsewhere is left to that.
vorn_generator* start(vorn_generator* generator)
{
    if (generator->value.type == QVAL_TYPE_UNDEF && !generator->node.parent) return arrive(generator);
    vorn_generator* runner = vorn_generator_get_current(generator);
    return runner->execute_data ? runner : nullptr;
}

// --- The end

/// Releases what the suspended frame was in the middle of, up to the block that takes over (0: all).
void abandon_suspension(vorn_generator* generator, uint32_t target)
{
    vorn_execute_data* frame = generator->execute_data;
    if (generator->frozen_call_stack) vorn_generator_restore_call_stack(generator);
    vorn_cleanup_unfinished_execution(frame, suspended_at(frame), target);
}

/// Lets go of what a `yield from` takes its values from.
void give_up_source(vorn_generator* generator)
{
    qval_clear(&generator->values);
    if (generator->node.parent) release_generator(take_from_parent(generator));
}

/// A generator that is given up while it waits inside of try still runs the finally blocks around.
void destroy_generator(vorn_object* object)
{
    vorn_generator* generator = generator_of(object);
    if (generator->flags & VORN_GENERATOR_RUNNING) return;
    // At the script's end others may still take their values from it; else the walk to the runner is saved.
    forget_partner(generator->node.children ? vorn_generator_get_current(generator) : generator);
    release_of(generator, [=] { give_up_source(generator); });
    vorn_execute_data* frame = generator->execute_data;
    if (!frame || !(frame->func->common.fn_flags & VORN_FN_HAS_FINALLY)) return;
    if (!executor_globals.active || executor_globals.flags & VORN_EXECUTOR_GIVEN_UP) return;

    const vorn_exception_aside pending = vorn_exception_put_aside();
    if (const vorn_op* block = vorn_finally_of_abandoned_frame(frame, suspended_at(frame))) {
        release_of(generator, [=] { abandon_suspension(generator, uint32_t(block - frame->func->op_array.opcodes)); });
        if (executor_globals.exception && vorn_is_unwind_exit(executor_globals.exception)) {
            frame->opline = block + 1; // the rest is released from there
        } else {
            // What a destructor threw does not keep the block from running.
            const vorn_exception_aside thrown = vorn_exception_put_aside();
            frame->opline = block;
            generator->flags |= VORN_GENERATOR_FORCED_CLOSE;
            vorn_generator_resume(generator);
            vorn_exception_bring_back(thrown);
        }
    }
    vorn_exception_bring_back(pending);
}

void free_generator(vorn_object* object)
{
    vorn_generator* generator = generator_of(object);
    vorn_object_std_dtor(object);
    forget_partner(generator);
    give_up_source(generator); // it may use the frame's variables
    vorn_generator_close(generator, false);
    for (qval* cell : { &generator->value, &generator->key, &generator->retval }) qval_clear(cell);
}

vorn_object* create_object(vorn_class_entry* ce)
{
    vorn_generators_exist = true;
    auto* generator = static_cast<vorn_generator*>(_emalloc(sizeof(vorn_generator)));
    memset(static_cast<void*>(generator), 0, sizeof(vorn_generator));
    vorn_object_std_init(&generator->std, ce);
    generator->std.handlers = &generator_handlers;
    generator->largest_used_integer_key = -1;
    qval_set_object(&generator->execute_fake.This, &generator->std);
    return &generator->std;
}

// --- What it holds, for the cycle collector

void add_frame(vorn_get_gc_buffer* buffer, vorn_generator* generator)
{
    vorn_execute_data* frame = generator->execute_data;
    const vorn_op_array& code = frame->func->op_array;
    const uint32_t info = frame->This.type_info, passed = vorn_frame_num_args(frame), op_num = suspended_at(frame);
    for (uint32_t i = 0; i < code.last_var; i++) vorn_get_gc_buffer_add(buffer, vorn_frame_variable(frame, i));
    if (info & VORN_CALL_FREE_EXTRA_ARGS)
        for (uint32_t i = code.num_args; i < passed; i++) vorn_get_gc_buffer_add(buffer, vorn_frame_argument(frame, i));
    if (info & VORN_CALL_RELEASE_THIS) vorn_get_gc_buffer_add_object(buffer, frame->This.obj);
    if (info & VORN_CALL_CLOSURE) vorn_get_gc_buffer_add_object(buffer, vorn_closure_object(frame->func));
    if (info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS) {
        qval named;
        qval_set_array(&named, frame->extra_named_params);
        vorn_get_gc_buffer_add(buffer, &named);
    }
    if (info & VORN_CALL_HAS_SYMBOL_TABLE)
        for (vorn_element variable : elements(frame->symbol_table))
            if (variable.val.type != QVAL_TYPE_INDIRECT) vorn_get_gc_buffer_add(buffer, &variable.val);

    vorn_unfinished_execution_gc(frame, generator->frozen_call_stack, op_num, buffer);
}

vorn_array* get_gc(vorn_object* object, qval** slots, int* count)
{
    vorn_generator* generator = generator_of(object);
    *slots = nullptr;
    *count = 0;
    if (generator->flags & VORN_GENERATOR_RUNNING) return object->properties;
    vorn_get_gc_buffer* buffer = vorn_get_gc_buffer_create();
    for (const qval* cell : { &generator->values, &generator->value, &generator->key, &generator->retval }) vorn_get_gc_buffer_add(buffer, cell);
    if (generator->node.parent) vorn_get_gc_buffer_add_object(buffer, &generator->node.parent->std);
    if (generator->execute_data) add_frame(buffer, generator);
    vorn_get_gc_buffer_use(buffer, slots, count);
    return object->properties;
}

// --- Methods

void rewind(vorn_generator* generator)
{
    arrive(generator);
    if (!executor_globals.exception && !(generator->flags & VORN_GENERATOR_AT_FIRST_YIELD))
        vorn_throw_exception(nullptr, "Cannot rewind a generator that was already run", 0);
}

void move_forward(vorn_generator* generator)
{
    start(generator);
    if (!executor_globals.exception) vorn_generator_resume(generator);
}

void rewind_method(vorn_object* self) { rewind(generator_of(self)); }
bool valid(vorn_object* self) { return arrive(generator_of(self)) != nullptr; }
void next(vorn_object* self) { move_forward(generator_of(self)); }

template <qval vorn_generator::*cell> void show(vorn_object* self, qval* return_value)
{
    vorn_generator* runner = arrive(generator_of(self));
    if (runner && !executor_globals.exception) qval_copy_deref(return_value, &(runner->*cell));
}

void send(vorn_object* self, qval* value, qval* return_value)
{
    vorn_generator* runner = start(generator_of(self));
    if (!runner || executor_globals.exception) return;
    if (runner->send_target && !is_running(runner)) qval_copy_deref(runner->send_target, value);
    vorn_generator_resume(generator_of(self));
    show<&vorn_generator::value>(self, return_value);
}

void throw_into(vorn_object* self, vorn_object* exception, qval* return_value)
{
    vorn_generator *generator = generator_of(self), *runner = start(generator);
    if (executor_globals.exception) return;
    vorn_object_hold(exception);
    if (!runner) return vorn_throw_exception_internal(exception);
    if (!is_running(runner)) {
        vorn_execute_data *frame = runner->execute_data, *caller = executor_globals.current_execute_data;
        executor_globals.current_execute_data = frame;
        frame->prev_execute_data = caller;
        frame->opline--;
        release_of(runner, [=] { give_up_source(runner); }); // a delegate that ended elsewhere
        vorn_throw_exception_internal(exception);
        executor_globals.current_execute_data = caller;
    } else
        vorn_object_release(exception);
    vorn_generator_resume(generator);
    show<&vorn_generator::value>(self, return_value);
}

void get_return(vorn_object* self, qval* return_value)
{
    vorn_generator* generator = generator_of(self);
    arrive(generator);
    if (executor_globals.exception) return;
    if (generator->retval.type != QVAL_TYPE_UNDEF)
        qval_copy(return_value, &generator->retval);
    else
        vorn_throw_exception(nullptr, "Cannot get return value of a generator that hasn't returned", 0);
}

vorn_function* get_constructor(vorn_object*)
{
    vorn_throw_error(nullptr, "The \"Generator\" class is reserved for internal use and cannot be manually instantiated");
    return nullptr;
}

// --- foreach

vorn_generator* iterated(vorn_object_iterator* iterator) { return generator_of(iterator->data.obj); }

vorn_object_iterator* get_iterator(vorn_class_entry*, qval* object, int by_reference)
{
    const vorn_execute_data* frame = generator_of(object->obj)->execute_data;
    const char* refusal = nullptr;
    if (!frame)
        refusal = "Cannot traverse an already closed generator";
    else if (by_reference && !(frame->func->common.fn_flags & VORN_FN_RETURNS_REFERENCE))
        refusal = "You can only iterate a generator by-reference if it declared that it yields by-reference";
    if (refusal) {
        vorn_throw_exception(nullptr, refusal, 0);
        return nullptr;
    }
    auto* iterator = static_cast<vorn_object_iterator*>(_emalloc(sizeof(vorn_object_iterator)));
    vorn_iterator_init(iterator);
    iterator->funcs = &vorn_generator_iterator_funcs;
    qval_copy(&iterator->data, object);
    return iterator;
}

constexpr vorn_function_entry generator_methods[] = {
    method<"rewind(): void", rewind_method>,
    method<"valid(): bool", valid>,
    method<"current(): mixed", show<&vorn_generator::value>>,
    method<"key(): mixed", show<&vorn_generator::key>>,
    method<"next(): void", next>,
    method<"send(mixed $value): mixed", send>,
    method<"throw(Throwable $exception): mixed", throw_into>,
    method<"getReturn(): mixed", get_return>,
    {},
};

constexpr class_description generator_class = {
    .name = "Generator",
    .interfaces = { &vorn_ce_iterator },
    .flags = VORN_CLASS_FINAL,
    .methods = generator_methods,
    .create_object = create_object,
    .get_iterator = get_iterator,
    .serialize = vorn_class_serialize_deny,
    .unserialize = vorn_class_unserialize_deny,
};

} // namespace

const vorn_object_iterator_funcs vorn_generator_iterator_funcs = {
    .dtor = [](vorn_object_iterator* iterator) { qval_clear(&iterator->data); },
    .valid = [](vorn_object_iterator* iterator) { return arrive(iterated(iterator)) ? 0 : -1; },
    .get_current_data = [](vorn_object_iterator* iterator) -> qval* {
        vorn_generator* runner = arrive(iterated(iterator));
        return runner ? &runner->value : nullptr;
    },
    .get_current_key =
        [](vorn_object_iterator* iterator, qval* key) {
            qval_set_null(key);
            if (vorn_generator* runner = arrive(iterated(iterator))) qval_copy_deref(key, &runner->key);
        },
    .move_forward = [](vorn_object_iterator* iterator) { move_forward(iterated(iterator)); },
    .rewind = [](vorn_object_iterator* iterator) { rewind(iterated(iterator)); },
    .invalidate_current = nullptr,
    .get_gc = native::iterated_object,
};

vorn_generator* vorn_generator_update_root(vorn_generator* generator)
{
    vorn_generator* runner = generator;
    while (runner->node.parent && runner->node.parent->execute_data) runner = runner->node.parent;
    return make_partners(generator, runner);
}

vorn_generator* vorn_generator_update_current(vorn_generator* generator)
{
    vorn_generator* waiting = generator->node.partner->node.only_child;
    return waiting && waiting->execute_data ? make_partners(generator, waiting) : vorn_generator_update_root(generator);
}

void vorn_generator_add_child(vorn_generator* generator, vorn_generator* child)
{
    generator->node.only_child = generator->node.children++ ? nullptr : child;
}

void vorn_generator_yield_from(vorn_generator* generator, vorn_generator* from)
{
    vorn_generator* leaf = generator->node.partner;
    vorn_generator_add_child(from, generator);
    generator->node.parent = from;
    if (leaf) make_partners(leaf, vorn_generator_get_current(from));
}

namespace {

/// `delegated`: the delegate shows the value where it stands, if it has been run before.
void go_on(vorn_generator* generator, bool delegated)
{
    for (;;) {
        vorn_generator* runner = vorn_generator_get_current(generator);
        if (!runner->execute_data) break;
        if (is_running(runner)) {
            vorn_throw_error(nullptr, "Cannot resume an already running generator");
            break;
        }
        if (delegated && runner != generator && has_value(runner)) break;
        vorn_object_hold(&runner->std);
        run(runner, generator);
        // At a yield, or at the end of the generator itself?
        const bool is_done = runner->execute_data ? !runner->node.parent : runner == generator;
        delegated = runner->execute_data != nullptr;
        release_generator(runner);
        if (is_done) break;
    }
    if (!executor_globals.exception) return;
    vorn_execute_data* caller = executor_globals.current_execute_data;
    if (!caller)
        vorn_throw_exception_internal(nullptr);
    else if (vorn_frame_runs_user_code(caller))
        vorn_rethrow_error(caller);
}
} // namespace

void vorn_generator_resume(vorn_generator* generator)
{
    generator->flags &= ~VORN_GENERATOR_AT_FIRST_YIELD;
    go_on(generator, false);
}
void vorn_generator_follow_delegation(vorn_generator* generator) { go_on(generator, true); }

void vorn_generator_close(vorn_generator* generator, bool finished_execution)
{
    vorn_execute_data* frame = generator->execute_data;
    if (!frame) return;
    // Nobody knows what a frame holds that a fatal error has interrupted; the heap goes as a whole.
    if (executor_globals.flags & VORN_EXECUTOR_GIVEN_UP || (generator->flags & VORN_GENERATOR_RUNNING && !finished_execution)) {
        generator->execute_data = nullptr;
        return;
    }
    if (!finished_execution) abandon_suspension(generator, 0);
    generator->execute_data = nullptr;
    generator->send_target = nullptr;
    generator->flags &= ~VORN_GENERATOR_AT_YIELD;
    const uint32_t info = frame->This.type_info;
    vorn_free_frame_contents(frame);
    if (info & VORN_CALL_RELEASE_THIS) vorn_object_release(frame->This.obj);
    if (info & VORN_CALL_CLOSURE) vorn_object_release(vorn_closure_object(frame->func));
    _efree(frame);
}

/// One block, the innermost call first.
vorn_execute_data* vorn_generator_freeze_call_stack(vorn_execute_data* frame)
{
    auto slots_of = [](const vorn_execute_data* call) { return VORN_FRAME_SLOTS + vorn_frame_num_args(call); };
    size_t slots = 0;
    for (const vorn_execute_data* call = frame->call; call; call = call->prev_execute_data) slots += slots_of(call);
    auto* block = static_cast<qval*>(_emalloc(slots * sizeof(qval)));
    qval* next = block;
    while (vorn_execute_data* call = frame->call) {
        auto* frozen = reinterpret_cast<vorn_execute_data*>(next);
        next += slots_of(call);
        memcpy(static_cast<void*>(frozen), call, slots_of(call) * sizeof(qval));
        frame->call = call->prev_execute_data;
        if (frame->call) frozen->prev_execute_data = reinterpret_cast<vorn_execute_data*>(next);
        vorn_vm_stack_free_call_frame(call);
    }
    return reinterpret_cast<vorn_execute_data*>(block);
}

void vorn_generator_restore_call_stack(vorn_generator* generator)
{
    vorn_execute_data *block = generator->frozen_call_stack, *outermost = nullptr;
    generator->frozen_call_stack = nullptr;
    // They go back in the order in which they came: the links are turned round first.
    for (vorn_execute_data *call = block, *outer; call; call = outer) {
        outer = call->prev_execute_data;
        call->prev_execute_data = outermost;
        outermost = call;
    }
    vorn_execute_data* frame = generator->execute_data;
    for (const vorn_execute_data* frozen = outermost; frozen; frozen = frozen->prev_execute_data) {
        const uint32_t count = vorn_frame_num_args(frozen);
        vorn_execute_data* call
            = vorn_vm_stack_push_call_frame(frozen->This.type_info & ~uint32_t{ VORN_CALL_ALLOCATED }, frozen->func, count, frozen->This.ptr);
        call->extra_named_params = frozen->extra_named_params;
        memcpy(static_cast<void*>(vorn_frame_variable(call, 0)), frozen + 1, count * sizeof(qval));
        call->prev_execute_data = frame->call;
        frame->call = call;
    }
    _efree(block);
}

vorn_execute_data* vorn_generator_check_placeholder_frame(vorn_execute_data* frame)
{
    if (frame->func || frame->This.type != QVAL_TYPE_OBJECT || frame->This.obj->ce != vorn_ce_generator) return frame;
    vorn_generator* generator = generator_of(frame->This.obj);
    if (frame != &generator->execute_fake) return frame;
    // From the leaf to the one before the runner, each is called by the one outside of it.
    vorn_execute_data* outer = frame->prev_execute_data;
    for (; generator->node.parent; generator = generator->node.parent) {
        generator->execute_data->prev_execute_data = outer;
        outer = generator->execute_data;
    }
    return outer;
}

void vorn_register_generator_ce()
{
    generator_handlers = std_object_handlers;
    generator_handlers.free_obj = free_generator;
    generator_handlers.dtor_obj = destroy_generator;
    generator_handlers.clone_obj = nullptr;
    generator_handlers.get_gc = get_gc;
    generator_handlers.compare = vorn_compare_object_identity;
    generator_handlers.get_constructor = get_constructor;
    vorn_ce_generator = register_class(generator_class);
    vorn_ce_ClosedGeneratorException = register_class({ .name = "ClosedGeneratorException", .parent = &vorn_ce_exception });
}
