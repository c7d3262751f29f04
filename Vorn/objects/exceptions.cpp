/* Throwable objects, throwing, and the report of an exception that nobody caught.

   Exception and Error declare the same seven properties, which take the first seven slots of every object of the tree; so the engine
   reads and writes the slots, whatever the class. A slot can be unset by a subclass: then it counts as null.
   The trap is the unwind-exit object that `exit` throws: no catch sees it, nothing chains to it and it is never reported. */
#include "Vorn/objects/exceptions.h"

#include "Vorn/api/backtrace.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/print.h"
#include "Vorn/api/probes.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/base/walk_mark.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/language/source.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/observer.h"
#include "Vorn/objects/store.h"

vorn_class_entry* vorn_ce_throwable;
vorn_class_entry* vorn_ce_exception;
vorn_class_entry* vorn_ce_error_exception;
vorn_class_entry* vorn_ce_error;
vorn_class_entry* vorn_ce_compile_error;
vorn_class_entry* vorn_ce_parse_error;
vorn_class_entry* vorn_ce_type_error;
vorn_class_entry* vorn_ce_argument_count_error;
vorn_class_entry* vorn_ce_value_error;
vorn_class_entry* vorn_ce_arithmetic_error;
vorn_class_entry* vorn_ce_division_by_zero_error;
vorn_class_entry* vorn_ce_unhandled_match_error;
void (*vorn_throw_exception_hook)(vorn_object* exception);

namespace {

/// Slots in the order of the declared properties.
enum property_slot { MESSAGE, STRING, CODE, FILE_NAME, LINE, TRACE, PREVIOUS, SEVERITY };

vorn_class_entry unwind_exit;
vorn_object_handlers exception_handlers;

qval* field(vorn_object* object, property_slot slot)
{
    qval* cell = qval_deref(&object->properties_table[slot]);
    return cell->type == QVAL_TYPE_UNDEF ? &executor_globals.null_qval : cell;
}

/// Takes over the value's reference. Can run a destructor.
void set_property(vorn_object* object, property_slot slot, qval value)
{
    qval* cell = qval_deref(&object->properties_table[slot]);
    cell->uninitialised = 0;
    qval_replace(cell, &value);
}

void set_text(vorn_object* object, property_slot slot, vorn_string* text)
{
    qval value;
    qval_set_string(&value, text);
    set_property(object, slot, value);
}

void set_number(vorn_object* object, property_slot slot, int64_t number)
{
    qval value;
    qval_set_int(&value, number);
    set_property(object, slot, value);
}

bool is_syntax_error(const vorn_class_entry* ce) { return ce == vorn_ce_parse_error || ce == vorn_ce_compile_error; }

vorn_object* create_object(vorn_class_entry* ce)
{
    vorn_object* object = vorn_objects_new(ce);
    object_properties_init(object, ce);
    object->handlers = &exception_handlers;

    qval trace;
    if (executor_globals.current_execute_data)
        vorn_fetch_debug_backtrace(&trace, ce == vorn_ce_error_exception, executor_globals.exception_ignore_args ? VORN_BACKTRACE_IGNORE_ARGS : 0, 0);
    else
        qval_set_empty_array(&trace);

    vorn_string* file = is_syntax_error(ce) ? vorn_get_compiled_filename() : nullptr;
    if (file) {
        set_text(object, FILE_NAME, vorn_string_hold(file));
        set_number(object, LINE, vorn_get_compiled_lineno());
    } else {
        file = vorn_get_executed_filename_ex();
        set_text(object, FILE_NAME, file ? vorn_string_hold(file) : vorn_string_from_text(vorn_get_executed_filename()));
        set_number(object, LINE, vorn_get_executed_lineno());
    }
    set_property(object, TRACE, trace);
    return object;
}

// --- Methods

void refuse_clone(vorn_object*) { vorn_throw_exception(nullptr, "Cannot clone object using __clone()", 0); }

void construct(vorn_execute_data* frame, vorn_object* self, vorn_string* message, int64_t code, vorn_object* previous)
{
    // A subclass may declare a message of its own.
    if (vorn_frame_num_args(frame) > 0) set_text(self, MESSAGE, vorn_string_hold(message));
    if (code) set_number(self, CODE, code);
    if (previous) {
        vorn_object_hold(previous);
        qval value;
        qval_set_object(&value, previous);
        set_property(self, PREVIOUS, value);
    }
}

void construct_error_exception(vorn_execute_data* frame, vorn_object* self, vorn_string* message, int64_t code, std::optional<int64_t> severity,
    vorn_string* file, std::optional<int64_t> line, vorn_object* previous)
{
    construct(frame, self, message, code, previous);
    set_number(self, SEVERITY, severity.value_or(E_ERROR));
    if (file) set_text(self, FILE_NAME, vorn_string_hold(file));
    if (file || line) set_number(self, LINE, line.value_or(0));
}

/// Text that was stored and read again can hold anything; what has the wrong type goes.
void wake_up(vorn_object* self)
{
    constexpr struct {
        property_slot slot;
        uint8_t type;
    } expected[] = { { MESSAGE, QVAL_TYPE_STRING }, { STRING, QVAL_TYPE_STRING }, { CODE, QVAL_TYPE_LONG }, { FILE_NAME, QVAL_TYPE_STRING },
        { LINE, QVAL_TYPE_LONG } };
    for (auto [slot, type] : expected) {
        qval* value = field(self, slot);
        if (value->type == QVAL_TYPE_NULL || value->type == type) continue;
        qval_clear(&self->properties_table[slot]);
    }
}

template <property_slot slot> vorn_string* get_text(vorn_object* self) { return qval_get_string(field(self, slot)); }
template <property_slot slot> void get_property(vorn_object* self, qval* return_value) { qval_copy(return_value, field(self, slot)); }
int64_t get_line(vorn_object* self) { return qval_get_long(field(self, LINE)); }

// --- The trace as text

void append_argument(smart_str* text, qval* argument)
{
    argument = qval_deref(argument);
    switch (argument->type) {
    case QVAL_TYPE_NULL: smart_str_appends(text, "NULL, "); break;
    case QVAL_TYPE_FALSE: smart_str_appends(text, "false, "); break;
    case QVAL_TYPE_TRUE: smart_str_appends(text, "true, "); break;
    case QVAL_TYPE_LONG:
        smart_str_append_long(text, argument->lval);
        smart_str_appends(text, ", ");
        break;
    case QVAL_TYPE_DOUBLE: smart_str_append_printf(text, "%.*G, ", int(executor_globals.precision), argument->dval); break;
    case QVAL_TYPE_STRING: {
        size_t most = size_t(executor_globals.exception_string_param_max_len);
        bool cut = argument->str->len > most;
        smart_str_appendc(text, '\'');
        smart_str_append_escaped(text, argument->str->val, cut ? most : argument->str->len);
        smart_str_appends(text, cut ? "...', " : "', ");
        break;
    }
    case QVAL_TYPE_ARRAY: smart_str_appends(text, "Array, "); break;
    case QVAL_TYPE_OBJECT:
        smart_str_appends(text, "Object(");
        // An anonymous class shows the part before its zero byte.
        smart_str_appends(text, string_ref(argument->obj->handlers->get_class_name(argument->obj))->val);
        smart_str_appends(text, "), ");
        break;
    case QVAL_TYPE_RESOURCE: smart_str_append_printf(text, "Resource id #%d, ", argument->res->handle); break;
    default: break;
    }
}

/// A class, call type or function name of a frame.
void append_name(smart_str* text, const vorn_array* frame, int name)
{
    qval* value = vorn_hash_find(frame, vorn_known_string(name));
    if (!value) return;
    if (value->type == QVAL_TYPE_STRING)
        smart_str_appends(text, value->str->val);
    else {
        vorn_error(E_WARNING, "Value for %s is not a string", vorn_known_string(name)->val);
        smart_str_appends(text, "[unknown]");
    }
}

void append_frame(smart_str* text, const vorn_array* frame, uint32_t number)
{
    smart_str_appendc(text, '#');
    smart_str_append_long(text, number);
    smart_str_appendc(text, ' ');

    qval* file = vorn_hash_find(frame, vorn_known_string(VORN_STR_FILE));
    if (!file)
        smart_str_appends(text, "[internal function]: ");
    else if (file->type != QVAL_TYPE_STRING) {
        vorn_error(E_WARNING, "File name is not a string");
        smart_str_appends(text, "[unknown file]: ");
    } else {
        int64_t line_number = 0;
        if (qval* line = vorn_hash_find(frame, vorn_known_string(VORN_STR_LINE))) {
            if (line->type == QVAL_TYPE_LONG)
                line_number = line->lval;
            else
                vorn_error(E_WARNING, "Line is not an int");
        }
        smart_str_append(text, file->str);
        smart_str_appendc(text, '(');
        smart_str_append_long(text, line_number);
        smart_str_appends(text, "): ");
    }
    append_name(text, frame, VORN_STR_CLASS);
    append_name(text, frame, VORN_STR_TYPE);
    append_name(text, frame, VORN_STR_FUNCTION);

    smart_str_appendc(text, '(');
    if (qval* arguments = vorn_hash_find(frame, vorn_known_string(VORN_STR_ARGS))) {
        if (arguments->type == QVAL_TYPE_ARRAY) {
            size_t start = text->s->len;
            for (vorn_element bucket : elements(arguments->arr)) {
                if (bucket.key) {
                    smart_str_append(text, bucket.key);
                    smart_str_appends(text, ": ");
                }
                append_argument(text, &bucket.val);
            }
            if (text->s->len > start) text->s->len -= 2;
        } else
            vorn_error(E_WARNING, "args element is not an array");
    }
    smart_str_appends(text, ")\n");
}

vorn_string* get_trace_as_string(vorn_object* self)
{
    // The warnings below can run an error handler that throws the trace away.
    qval trace;
    qval_copy(&trace, field(self, TRACE));
    smart_str text = {};
    uint32_t number = 0;
    if (trace.type == QVAL_TYPE_ARRAY) {
        for (vorn_element bucket : elements(trace.arr)) {
            qval* frame = qval_deref(&bucket.val);
            if (frame->type == QVAL_TYPE_ARRAY)
                append_frame(&text, frame->arr, number++);
            else
                vorn_error(E_WARNING, "Expected array for frame %lu", static_cast<unsigned long>(bucket.h));
        }
    }
    smart_str_append_printf(&text, "#%u {main}", number);
    qval_release(&trace);
    return smart_str_extract(&text);
}

/// One exception of a chain, behind the text of those that it followed.
void describe(smart_str* text, vorn_object* object)
{
    vorn_string* message = qval_get_string(field(object, MESSAGE));
    vorn_string* file = qval_get_string(field(object, FILE_NAME));
    int64_t line = qval_get_long(field(object, LINE));

    vorn_string* trace = get_trace_as_string(object);
    const bool has_call = (object->ce == vorn_ce_type_error || object->ce == vorn_ce_argument_count_error) && strstr(message->val, ", called in ");
    smart_str_append_printf(text, "%s%s%s%s%s in %s:%ld\nStack trace:\n%s", smart_str_length(text) ? "\n\nNext " : "", object->ce->name->val,
        message->len ? ": " : "", message->val, has_call ? " and defined" : "", file->val, long(line), trace->val);
    vorn_string_release(trace);
    vorn_string_release(message);
    vorn_string_release(file);
}

vorn_object* previous_of(vorn_object* object)
{
    qval* previous = field(object, PREVIOUS);
    return previous->type == QVAL_TYPE_OBJECT && instanceof_function(previous->obj->ce, vorn_ce_throwable) ? previous->obj : nullptr;
}

vorn_string* to_string(vorn_object* self)
{
    // Conversions on the way can run script code that changes the chain.
    const array_ref chain(vorn_new_array(0));
    smart_str builder = {};
    {
        at_scope_end unmark([&] {
            for (vorn_element bucket : elements(chain)) bucket.val.obj->header.type_info &= ~uint32_t(VORN_PROTECTED);
        });
        for (vorn_object* object = self; object && !is_being_walked(&object->header); object = previous_of(object)) {
            qval held;
            qval_set_object(&held, object);
            qval_hold(&held);
            vorn_hash_next_index_insert(chain, &held);
            object->header.type_info |= VORN_PROTECTED;
        }
        for (uint32_t i = chain->used; i-- > 0;) describe(&builder, vorn_hash_value_at(chain, i)->obj);
    }
    vorn_string* text = smart_str_extract(&builder);
    set_text(self, STRING, vorn_string_hold(text));
    return text;
}

// --- Classes

int only_for_exceptions(vorn_class_entry* interface, vorn_class_entry* ce)
{
    if (vorn_is_descendant(ce->parent, vorn_ce_exception) || vorn_is_descendant(ce->parent, vorn_ce_error)) return 0;
    // The roots themselves, while they are being registered; interfaces may extend it.
    if (ce->type == VORN_INTERNAL_CLASS || (ce->ce_flags & VORN_CLASS_INTERFACE)) return 0;
    vorn_error_noreturn(E_ERROR, "Class %s cannot implement interface %s, extend Exception or Error instead", ce->name->val, interface->name->val);
}

using namespace native;

constexpr vorn_function_entry throwable_methods[] = {
    method<"abstract getMessage(): string">,
    method<"abstract getCode()">,
    method<"abstract getFile(): string">,
    method<"abstract getLine(): int">,
    method<"abstract getTrace(): array">,
    method<"abstract getPrevious(): ?Throwable">,
    method<"abstract getTraceAsString(): string">,
    {},
};

constexpr vorn_function_entry exception_methods[] = {
    method<"final private __clone(): void", refuse_clone>,
    method<"__construct(string $message = \"\", int $code = 0, ?Throwable $previous = null)", construct>,
    method<"__wakeup()", wake_up>,
    method<"final getMessage(): string", get_text<MESSAGE>>,
    method<"final getCode()", get_property<CODE>>,
    method<"final getFile(): string", get_text<FILE_NAME>>,
    method<"final getLine(): int", get_line>,
    method<"final getTrace(): array", get_property<TRACE>>,
    method<"final getPrevious(): ?Throwable", get_property<PREVIOUS>>,
    method<"final getTraceAsString(): string", get_trace_as_string>,
    method<"__toString(): string", to_string>,
    {},
};

constexpr class_property exception_properties[] = {
    property<"protected $message = \"\"">,
    property<"private $string = \"\"">,
    property<"protected $code = 0">,
    property<"protected $file = null">,
    property<"protected $line = null">,
    property<"private array $trace = []">,
    property<"private ?Throwable $previous = null">,
    {},
};

constexpr vorn_function_entry error_exception_methods[] = {
    method<"__construct(string $message = \"\", int $code = 0, int $severity = E_ERROR, ?string $filename = null, ?int $line = null, "
           "?Throwable $previous = null)",
        construct_error_exception>,
    method<"final getSeverity(): int", get_property<SEVERITY>>,
    {},
};
constexpr class_property error_exception_properties[] = { property<"protected $severity = 1">, {} };

} // namespace

void vorn_register_exceptions()
{
    exception_handlers = std_object_handlers;
    exception_handlers.clone_obj = nullptr;

    vorn_ce_throwable = register_class({ .name = "Throwable",
        .interfaces = { &vorn_ce_stringable },
        .flags = VORN_CLASS_INTERFACE,
        .methods = throwable_methods,
        .interface_gets_implemented = only_for_exceptions });
    for (auto [entry, name] : { std::pair{ &vorn_ce_exception, "Exception" }, { &vorn_ce_error, "Error" } })
        *entry = register_class({ .name = name,
            .interfaces = { &vorn_ce_throwable },
            .methods = exception_methods,
            .properties = exception_properties,
            .create_object = create_object });
    vorn_ce_error_exception = register_class({ .name = "ErrorException",
        .parent = &vorn_ce_exception,
        .methods = error_exception_methods,
        .properties = error_exception_properties,
        .create_object = create_object });

    const struct {
        vorn_class_entry** entry;
        const char* name;
        vorn_class_entry** parent;
    } kinds_of_error[] = {
        { &vorn_ce_compile_error, "CompileError", &vorn_ce_error },
        { &vorn_ce_parse_error, "ParseError", &vorn_ce_compile_error },
        { &vorn_ce_type_error, "TypeError", &vorn_ce_error },
        { &vorn_ce_argument_count_error, "ArgumentCountError", &vorn_ce_type_error },
        { &vorn_ce_value_error, "ValueError", &vorn_ce_error },
        { &vorn_ce_arithmetic_error, "ArithmeticError", &vorn_ce_error },
        { &vorn_ce_division_by_zero_error, "DivisionByZeroError", &vorn_ce_arithmetic_error },
        { &vorn_ce_unhandled_match_error, "UnhandledMatchError", &vorn_ce_error },
    };
    for (auto [entry, name, parent] : kinds_of_error) *entry = register_class({ .name = name, .parent = parent, .create_object = create_object });

    // Never entered into the class table, so no script can name it.
    unwind_exit.type = VORN_INTERNAL_CLASS;
    unwind_exit.name = vorn_string_init_interned(VORN_LITERAL("UnwindExit"), true);
    vorn_initialize_class_data(&unwind_exit, false);
}

vorn_class_entry* vorn_get_exception_base(const vorn_object* object)
{
    return instanceof_function(object->ce, vorn_ce_exception) ? vorn_ce_exception : vorn_ce_error;
}
vorn_class_entry* vorn_exception_get_default() { return vorn_ce_exception; }
vorn_class_entry* vorn_get_error_exception() { return vorn_ce_error_exception; }
bool vorn_is_unwind_exit(const vorn_object* object) { return object->ce == &unwind_exit; }

// --- Throwing

void vorn_exception_set_previous(vorn_object* exception, vorn_object* previous)
{
    if (!exception || !previous) return;
    if (exception == previous || vorn_is_unwind_exit(exception) || vorn_is_unwind_exit(previous)) {
        vorn_object_release(previous);
        return;
    }
    for (vorn_object* node = exception;; node = field(node, PREVIOUS)->obj) {
        // The chain must not lead back into itself.
        for (vorn_object* member = previous; member; member = previous_of(member)) {
            if (member == node) {
                vorn_object_release(previous);
                return;
            }
        }
        if (field(node, PREVIOUS)->type != QVAL_TYPE_OBJECT) {
            qval value;
            qval_set_object(&value, previous);
            set_property(node, PREVIOUS, value);
            return;
        }
    }
}

void vorn_rethrow_error(vorn_execute_data* frame)
{
    if (frame->opline->opcode == VORN_HANDLE_EXCEPTION) return;
    executor_globals.opline_before_exception = frame->opline;
    frame->opline = executor_globals.exception_op;
}

void vorn_throw_exception_internal(vorn_object* exception)
{
    if (exception) {
        VORN_TRACE(exception__thrown, exception->ce->name->val);
        vorn_object* pending = executor_globals.exception;
        if (pending && vorn_is_unwind_exit(pending)) {
            vorn_object_release(exception);
            return;
        }
        vorn_exception_set_previous(exception, pending);
        executor_globals.exception = exception;
        if (pending) return;
    }
    vorn_execute_data* frame = executor_globals.current_execute_data;
    if (!frame) {
        if (exception && is_syntax_error(exception->ce)) return;
        if (executor_globals.exception) {
            vorn_exception_error(executor_globals.exception, E_ERROR);
            vorn_bailout();
        }
        vorn_error_noreturn(E_CORE_ERROR, "Exception thrown without a stack frame");
    }
    if (vorn_throw_exception_hook) vorn_throw_exception_hook(exception);
    if (vorn_frame_runs_user_code(frame)) vorn_rethrow_error(frame);
}

vorn_object* vorn_throw_exception(vorn_class_entry* ce, const char* message, int64_t code)
{
    return vorn_throw_exception_string(ce, message ? vorn_string_from_text(message) : nullptr, code);
}

vorn_object* vorn_throw_exception_string(vorn_class_entry* ce, vorn_string* message, int64_t code)
{
    qval exception;
    object_init_ex(&exception, ce ? ce : vorn_ce_exception);
    if (message) set_text(exception.obj, MESSAGE, message);
    if (code) set_number(exception.obj, CODE, code);
    vorn_throw_exception_internal(exception.obj);
    return executor_globals.exception == exception.obj ? exception.obj : nullptr;
}

vorn_object* vorn_throw_exception_ex(vorn_class_entry* ce, int64_t code, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vorn_string* message = vorn_vstrpprintf(0, format, arguments);
    va_end(arguments);
    return vorn_throw_exception_string(ce, message, code);
}

vorn_object* vorn_throw_error_exception(vorn_class_entry* ce, vorn_string* message, int64_t code, int severity)
{
    vorn_object* exception = vorn_throw_exception_string(ce, vorn_string_hold(message), code);
    // A mode can ask for any class; only this branch of the tree has the property.
    if (exception && instanceof_function(exception->ce, vorn_ce_error_exception)) set_number(exception, SEVERITY, severity);
    return exception;
}

void vorn_throw_exception_object(qval* exception)
{
    if (!exception || exception->type != QVAL_TYPE_OBJECT) vorn_error_noreturn(E_CORE_ERROR, "Need to supply an object when throwing an exception");
    if (!instanceof_function(exception->obj->ce, vorn_ce_throwable)) {
        vorn_throw_error(nullptr, "Cannot throw objects that do not implement Throwable");
        qval_release(exception);
        return;
    }
    vorn_throw_exception_internal(exception->obj);
}

void vorn_throw_unwind_exit()
{
    executor_globals.exception = vorn_objects_new(&unwind_exit);
    executor_globals.opline_before_exception = executor_globals.current_execute_data->opline;
    executor_globals.current_execute_data->opline = executor_globals.exception_op;
}

// --- Putting exceptions aside

void vorn_clear_exception()
{
    if (vorn_object* saved = executor_globals.prev_exception) {
        executor_globals.prev_exception = nullptr;
        vorn_object_release(saved);
    }
    vorn_object* pending = executor_globals.exception;
    if (!pending) return;
    executor_globals.exception = nullptr; // before the release: a destructor must not find it
    vorn_object_release(pending);
    if (executor_globals.current_execute_data) executor_globals.current_execute_data->opline = executor_globals.opline_before_exception;
}

void vorn_exception_save()
{
    if (executor_globals.prev_exception) vorn_exception_set_previous(executor_globals.exception, executor_globals.prev_exception);
    if (executor_globals.exception) executor_globals.prev_exception = executor_globals.exception;
    executor_globals.exception = nullptr;
}

void vorn_exception_restore()
{
    vorn_object* saved = executor_globals.prev_exception;
    if (!saved) return;
    if (executor_globals.exception)
        vorn_exception_set_previous(executor_globals.exception, saved);
    else
        executor_globals.exception = saved;
    executor_globals.prev_exception = nullptr;
}

vorn_exception_aside vorn_exception_put_aside()
{
    const vorn_execute_data* frame = executor_globals.current_execute_data;
    const bool unwinds = frame && vorn_frame_runs_user_code(frame) && frame->opline && frame->opline->opcode == VORN_HANDLE_EXCEPTION;
    const vorn_exception_aside aside = { executor_globals.exception, unwinds ? executor_globals.opline_before_exception : nullptr };
    executor_globals.exception = nullptr;
    return aside;
}

void vorn_exception_bring_back(vorn_exception_aside aside)
{
    if (!aside.exception) return;
    vorn_object* thrown = executor_globals.exception;
    if (aside.thrown_at) executor_globals.opline_before_exception = aside.thrown_at;
    if (thrown && !vorn_is_unwind_exit(aside.exception)) {
        vorn_exception_set_previous(thrown, aside.exception);
        return;
    }
    // exit ends the script whatever the destructors on its way do.
    executor_globals.exception = aside.exception;
    if (thrown) vorn_object_release(thrown);
}

// --- The uncaught ones

namespace {

/// Past the script's error handler: straight to the observers and the callback.
void report_at(vorn_object* object, int severity, vorn_string* message)
{
    vorn_string* file = qval_get_string(field(object, FILE_NAME));
    const char* file_name = file->len ? file->val : "Unknown";
    const auto line = uint32_t(qval_get_long(field(object, LINE)));
    vorn_observer_error_notify(severity | E_NO_BAILOUT, file_name, line, message);
    vorn_error_cb(severity | E_NO_BAILOUT, file_name, line, message);
    vorn_string_release(file);
}

void report_throwable(vorn_object* object, int severity)
{
    qval text;
    qval_set_undef(&text);
    vorn_execute_data outside = { .prev_execute_data = executor_globals.current_execute_data }; // nothing can be thrown outside of a frame
    executor_globals.current_execute_data = &outside;
    vorn_call_known_function(object->ce->tostring, object, object->ce, &text, 0, nullptr, nullptr);
    executor_globals.current_execute_data = outside.prev_execute_data;
    vorn_object* newer = std::exchange(executor_globals.exception, nullptr);
    if (newer && !vorn_is_unwind_exit(newer)) {
        vorn_string* message
            = vorn_strpprintf(0, "Uncaught %s in exception handling during call to %s::__toString()", newer->ce->name->val, object->ce->name->val);
        report_at(newer, E_WARNING, message);
        vorn_string_release(message);
        vorn_object_hold(object);
        vorn_exception_set_previous(newer, object);
        qval_set_string(&text, to_string(newer));
    } else if (text.type != QVAL_TYPE_STRING) // exit, or the engine runs no code any more
        qval_set_string(&text, to_string(object));
    if (newer) vorn_object_release(newer);
    set_text(object, STRING, vorn_string_hold(text.str));
    vorn_string* message = vorn_strpprintf(0, "Uncaught %s\n  thrown", text.str->val);
    report_at(object, severity, message);
    vorn_string_release(message);
    qval_release(&text);
}

} // namespace

int vorn_exception_error(vorn_object* exception, int severity)
{
    vorn_class_entry* ce = exception->ce;
    executor_globals.exception = nullptr;
    if (is_syntax_error(ce)) {
        vorn_string* message = qval_get_string(field(exception, MESSAGE));
        report_at(exception, ce == vorn_ce_parse_error ? E_PARSE : E_COMPILE_ERROR, message);
        vorn_string_release(message);
    } else if (instanceof_function(ce, vorn_ce_throwable)) {
        report_throwable(exception, severity);
    } else if (!vorn_is_unwind_exit(exception)) {
        vorn_error(severity, "Uncaught exception %s", ce->name->val);
    }
    vorn_object_release(exception);
    return -1;
}
