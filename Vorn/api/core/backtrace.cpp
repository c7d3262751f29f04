/* Backtraces: built for every exception, so lists are sized up front, keys are known strings, and values are shared.

   A step shows what `call` was and where it was called from: the file and line are those of the frame behind it. Native functions
   have no place of their own, so a callback called by one has neither file nor line. */
#include "Vorn/api/backtrace.h"

#include "Vorn/api/core/functions.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/print.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/opcodes.h"
#include "Vorn/language/ast.h"
#include "Vorn/objects/generators.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/vm/execute.h"

namespace {

bool is_calling(const vorn_execute_data* frame)
{
    const uint8_t opcode = frame->opline->opcode;
    return opcode == VORN_INCLUDE_OR_EVAL || vorn_runs_call(opcode);
}

/// A native frame entered from the middle of user code (a magic method, a destructor) is passed over.
vorn_execute_data* skip_internal_handler(vorn_execute_data* frame)
{
    vorn_execute_data* previous = frame->prev_execute_data;
    const bool pass = !vorn_frame_runs_user_code(frame) && previous && vorn_frame_runs_user_code(previous) && !is_calling(previous);
    return pass ? previous : frame;
}

uint32_t line_of(const vorn_execute_data* frame)
{
    if (frame->opline->opcode != VORN_HANDLE_EXCEPTION) return frame->opline->lineno;
    const vorn_op* interrupted = executor_globals.opline_before_exception;
    return interrupted ? interrupted->lineno : frame->func->op_array.line_end;
}

struct place {
    vorn_string* file; // borrowed; null: none
    uint32_t line;
};

/// The first user code behind a native frame; native functions in between hide it.
place caller_place(vorn_execute_data* frame)
{
    for (vorn_execute_data* previous = frame->prev_execute_data; previous; frame = previous, previous = previous->prev_execute_data) {
        if (frame->func && frame->func->type == VORN_INTERNAL_FUNCTION && !(frame->func->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE)) break;
        if (vorn_frame_runs_user_code(previous)) return { previous->func->op_array.filename, previous->opline->lineno };
    }
    return { nullptr, 0 };
}

/// Declared parameters of a function whose variables have moved into a table.
const qval* argument_from_table(const vorn_execute_data* call, uint32_t index)
{
    qval* entry = vorn_hash_find(call->symbol_table, call->func->op_array.vars[index]);
    return entry ? qval_follow_indirect(entry) : nullptr;
}

void collect_arguments(qval* result, vorn_execute_data* call)
{
    const uint32_t count = vorn_frame_num_args(call);
    if (count) {
        const bool has_table = vorn_frame_runs_user_code(call) && call->This.type_info & VORN_CALL_HAS_SYMBOL_TABLE;
        vorn_array* array = vorn_new_packed_array(count);
        for (uint32_t i = 0; i < count; i++) {
            const bool in_table = has_table && i < call->func->op_array.num_args;
            core::copy_argument(vorn_packed_next(array), in_table ? argument_from_table(call, i) : vorn_frame_argument(call, i));
        }
        qval_set_array(result, array);
    } else
        qval_set_empty_array(result);

    if (!(call->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS)) return;
    vorn_array_separate(result);
    for (vorn_element bucket : elements(call->extra_named_params)) {
        qval value;
        qval_copy_deref(&value, &bucket.val);
        vorn_hash_add_new(result->arr, bucket.key, &value);
    }
}

void add(vorn_array* frame, int known_key, qval* value) { vorn_hash_add_new(frame, vorn_known_string(known_key), value); }
void add_string(vorn_array* frame, int known_key, vorn_string* string)
{
    qval value;
    qval_set_string(&value, string);
    add(frame, known_key, &value);
}

void add_place(vorn_array* frame, const place& where)
{
    if (!where.file) return;
    qval line;
    qval_set_int(&line, where.line);
    add_string(frame, VORN_STR_FILE, vorn_string_hold(where.file));
    add(frame, VORN_STR_LINE, &line);
}

void add_call(vorn_array* frame, vorn_execute_data* call, int options)
{
    vorn_object* object = call->This.type == QVAL_TYPE_OBJECT ? call->This.obj : nullptr;
    const vorn_class_entry* scope = call->func->common.scope;
    add_string(frame, VORN_STR_FUNCTION, vorn_string_hold(call->func->common.function_name));
    if (scope || object) {
        add_string(frame, VORN_STR_CLASS, scope ? vorn_string_hold(scope->name) : object->handlers->get_class_name(object));
        if (object && options & VORN_BACKTRACE_PROVIDE_OBJECT) {
            qval held;
            qval_set_object(&held, object);
            qval_hold(&held);
            add(frame, VORN_STR_OBJECT, &held);
        }
        add_string(frame, VORN_STR_TYPE, vorn_known_string(object ? VORN_STR_OBJECT_OPERATOR : VORN_STR_DOUBLE_COLON));
    }
    if (!(options & VORN_BACKTRACE_IGNORE_ARGS) && call->func->type != VORN_EVAL_CODE) {
        qval arguments;
        collect_arguments(&arguments, call);
        add(frame, VORN_STR_ARGS, &arguments);
    }
}

/// False for a step that shows nothing.
bool add_include(vorn_array* frame, const vorn_execute_data* from, vorn_string* included_file, bool has_place)
{
    vorn_string* name = vorn_include_name(from);
    if (!name && !has_place) return false;
    if (name && included_file && from->opline->extended_value != VORN_EVAL) {
        qval arguments;
        qval_set_array(&arguments, vorn_new_packed_array(1));
        qval_set_string(vorn_packed_next(arguments.arr), vorn_string_hold(included_file));
        add(frame, VORN_STR_ARGS, &arguments);
    }
    add_string(frame, VORN_STR_FUNCTION, name ? name : vorn_known_string(VORN_STR_UNKNOWN));
    return true;
}

/// Gives each step to take(), which owns it, until that answers false: what `call` is and where it was called from. Null for one that shows nothing.
template <typename Take> void walk(vorn_execute_data* call, vorn_execute_data* from, int options, Take take)
{
    vorn_string* included_file = nullptr;
    while (from) {
        from = vorn_generator_check_placeholder_frame(from);
        vorn_execute_data* shown = skip_internal_handler(from);
        place where = { nullptr, 0 };
        if (vorn_frame_runs_user_code(shown)) where = { shown->func->op_array.filename, line_of(shown) };

        const bool has_function = call->func && call->func->common.function_name;
        const bool has_class = has_function && (call->func->common.scope || call->This.type == QVAL_TYPE_OBJECT);
        vorn_array* step = vorn_new_array(has_class ? 7 : 4);
        vorn_hash_real_init_mixed(step);
        add_place(step, where.file ? where : caller_place(shown));
        if (has_function) add_call(step, call, options);
        if (!has_function && !add_include(step, from, included_file, where.file != nullptr)) {
            vorn_array_destroy(step);
            step = nullptr;
        }
        if (!take(step)) break;

        included_file = where.file;
        call = shown;
        from = shown->prev_execute_data;
    }
}

uint32_t count_steps(const vorn_execute_data* frame, int limit)
{
    uint32_t count = 0;
    for (; frame && (!limit || count < uint32_t(limit)); frame = frame->prev_execute_data) count++;
    return count;
}

} // namespace

vorn_string* vorn_include_name(const vorn_execute_data* frame)
{
    if (!frame || !vorn_frame_runs_user_code(frame) || !frame->opline || frame->opline->opcode != VORN_INCLUDE_OR_EVAL) return nullptr;
    switch (frame->opline->extended_value) {
    case VORN_EVAL: return vorn_known_string(VORN_STR_EVAL);
    case VORN_INCLUDE: return vorn_known_string(VORN_STR_INCLUDE);
    case VORN_INCLUDE_ONCE: return vorn_known_string(VORN_STR_INCLUDE_ONCE);
    case VORN_REQUIRE: return vorn_known_string(VORN_STR_REQUIRE);
    case VORN_REQUIRE_ONCE: return vorn_known_string(VORN_STR_REQUIRE_ONCE);
    default: return nullptr;
    }
}

void vorn_fetch_debug_backtrace(qval* result, int skip_last, int options, int limit)
{
    vorn_execute_data* call = executor_globals.current_execute_data;
    vorn_execute_data* from = call ? call->prev_execute_data : nullptr;
    if (from && !vorn_frame_runs_user_code(call) && (skip_last || (vorn_frame_runs_user_code(from) && from->opline->opcode == VORN_NEW))) {
        call = from;
        from = from->prev_execute_data;
    }
    if (!from || limit < 0) return qval_set_empty_array(result);

    qval_set_array(result, vorn_new_packed_array(count_steps(from, limit)));
    int steps = 0;
    walk(call, from, options, [&](vorn_array* step) {
        if (step) {
            qval cell;
            qval_set_array(&cell, step);
            vorn_array_append(result->arr, &cell);
        }
        return ++steps != limit;
    });
}

void core::debug_backtrace(std::optional<int64_t> options, int64_t limit, qval* result)
{
    vorn_fetch_debug_backtrace(result, true, int(options.value_or(VORN_BACKTRACE_PROVIDE_OBJECT)), int(limit));
}

namespace {

void print_arguments(const vorn_array* arguments)
{
    bool first = true;
    for (vorn_element bucket : elements(arguments)) {
        if (!first) vorn_write(", ", 2);
        first = false;
        if (bucket.key) vorn_printf("%s: ", bucket.key->val);
        vorn_print_flat_qval_r(&bucket.val);
    }
}

void print_step(int index, const vorn_array* step)
{
    const auto part = [step](int known_key) { return vorn_hash_find(step, vorn_known_string(known_key)); };
    vorn_printf("#%-2d ", index);
    if (const qval* class_name = part(VORN_STR_CLASS)) vorn_printf("%s%s", class_name->str->val, part(VORN_STR_TYPE)->str->val);
    vorn_printf("%s(", part(VORN_STR_FUNCTION)->str->val);
    if (const qval* arguments = part(VORN_STR_ARGS)) print_arguments(arguments->arr);
    if (const qval* file = part(VORN_STR_FILE))
        vorn_printf(") called at [%s:%d]\n", file->str->val, int(part(VORN_STR_LINE)->lval));
    else
        vorn_write(")\n", 2);
}

} // namespace

void core::debug_print_backtrace(int64_t options, int64_t limit)
{
    vorn_execute_data* call = executor_globals.current_execute_data->prev_execute_data;
    int index = 0;
    walk(call, call ? call->prev_execute_data : nullptr, int(options), [&](vorn_array* step) {
        if (step) {
            print_step(index++, step);
            vorn_array_release(step);
        }
        return !limit || index < limit;
    });
}
