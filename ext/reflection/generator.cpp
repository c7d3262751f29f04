/* ReflectionGenerator: where a generator stands while it waits. */
#include "Vorn/api/backtrace.h"
#include "Vorn/base/opcodes.h"
#include "Vorn/objects/generators.h"
#include "ext/reflection/records.h"

namespace {

void construct(reflection_record* self, vorn_object* generator)
{
    if (!reinterpret_cast<vorn_generator*>(generator)->execute_data)
        return reflection_throw("Cannot create ReflectionGenerator based on a terminated Generator");
    vorn_object_hold(generator);
    reflection_forget(self);
    qval_set_object(&self->held, generator);
    self->kind = REFLECTION_KIND_GENERATOR;
    self->ce = vorn_ce_generator;
}

/// Null after throwing.
vorn_generator* living_generator(const reflection_record* self)
{
    if (self->held.type == QVAL_TYPE_OBJECT) {
        auto* generator = reinterpret_cast<vorn_generator*>(self->held.obj);
        if (generator->execute_data) return generator;
    }
    reflection_throw("Cannot fetch information from a terminated Generator");
    return nullptr;
}

/// Methods written for a generator that has not finished.
template <void (*Function)(vorn_generator*, qval*)> void living(reflection_record* self, qval* result)
{
    if (vorn_generator* generator = living_generator(self)) Function(generator, result);
}

void get_executing_line(vorn_generator* generator, qval* result)
{
    const vorn_op* op = generator->execute_data->opline;
    // One that waits at a yield goes on behind it.
    const bool is_behind_yield = op[-1].opcode == VORN_YIELD || op[-1].opcode == VORN_YIELD_FROM;
    if (is_behind_yield && !(generator->flags & VORN_GENERATOR_RUNNING)) op--;
    qval_set_int(result, op->lineno);
}
void get_executing_file(vorn_generator* generator, qval* result)
{
    qval_set_string(result, vorn_string_hold(generator->execute_data->func->op_array.filename));
}

void get_this(vorn_generator* generator, qval* result)
{
    const qval& object = generator->execute_data->This;
    if (object.type != QVAL_TYPE_OBJECT) return;
    vorn_object_hold(object.obj);
    qval_set_object(result, object.obj);
}

void get_function(vorn_generator* generator, qval* result)
{
    vorn_function* function = generator->execute_data->func;
    if (function->common.fn_flags & VORN_FN_CLOSURE)
        reflection_make_function(result, function, vorn_closure_object(function));
    else if (function->common.scope)
        reflection_make_method(result, function->common.scope, function, nullptr);
    else
        reflection_make_function(result, function, nullptr);
}

void get_executing_generator(vorn_generator* generator, qval* result)
{
    vorn_object* runner = &vorn_generator_get_current(generator)->std;
    vorn_object_hold(runner);
    qval_set_object(result, runner);
}

/// The frames are linked for a moment as if the generator ran, called by a frame that shows nothing.
void get_trace(reflection_record* self, std::optional<int64_t> options, qval* result)
{
    vorn_generator* generator = living_generator(self);
    if (!generator) return;
    vorn_generator* runner = vorn_generator_get_current(generator);
    vorn_execute_data caller = {}, *current = executor_globals.current_execute_data;
    vorn_execute_data *own = generator->execute_data, *running = runner->execute_data, *placeholder = &generator->execute_fake;
    temporarily own_caller(own->prev_execute_data, own->prev_execute_data); // the backtrace links the frames of a delegation anew
    temporarily placeholder_caller(placeholder->prev_execute_data, &caller);
    temporarily running_caller(running->prev_execute_data, runner == generator ? &caller : placeholder);
    executor_globals.current_execute_data = running;
    vorn_fetch_debug_backtrace(result, 0, int(options.value_or(VORN_BACKTRACE_PROVIDE_OBJECT)), 0);
    executor_globals.current_execute_data = current;
}

constexpr vorn_function_entry generator_methods[] = {
    method<"__construct(Generator $generator)", construct>,
    method<"getExecutingLine()", living<get_executing_line>>,
    method<"getExecutingFile()", living<get_executing_file>>,
    method<"getTrace(int $options = DEBUG_BACKTRACE_PROVIDE_OBJECT)", get_trace>,
    method<"getFunction()", living<get_function>>,
    method<"getThis()", living<get_this>>,
    method<"getExecutingGenerator()", living<get_executing_generator>>,
    {},
};
constexpr class_description generator_class
    = { .name = "ReflectionGenerator", .flags = VORN_CLASS_FINAL, .methods = generator_methods, REFLECTION_RECORD };

} // namespace

void reflection_register_generator() { reflection_generator_ptr = register_class(generator_class); }
