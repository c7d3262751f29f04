/* What scripts see of the output layer: ob_start and its family, and the constants. */
#include "Vorn/api/builders.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/base/hash.h"
#include "main/errors.h"
#include "main/output.h"
#include "main/services.h"

namespace {

constexpr char reference_page[] = "ref.outcontrol";

/// Every refusal is a notice and false.
bool refuse(const char* what)
{
    qel_error_docref(reference_page, E_NOTICE, "Failed to %s", what);
    return false;
}
bool refuse_active(const char* action)
{
    const qel_output_handler* handler = output_globals.active;
    qel_error_docref(reference_page, E_NOTICE, "Failed to %s buffer of %s (%d)", action, handler->name->val, handler->level);
    return false;
}

bool start(qval* callback, int64_t chunk_size, std::optional<int64_t> flags)
{
    const size_t size = chunk_size < 0 ? 0 : size_t(chunk_size);
    return qel_output_start_user(callback, size, int(flags.value_or(QEL_OUTPUT_HANDLER_STDFLAGS))) == 0 || refuse("create buffer");
}

bool flush()
{
    if (!output_globals.active) return refuse("flush buffer. No buffer to flush");
    return qel_output_flush() == 0 || refuse_active("flush");
}

bool clean()
{
    if (!output_globals.active) return refuse("delete buffer. No buffer to delete");
    return qel_output_clean() == 0 || refuse_active("delete");
}

bool end_flush()
{
    if (!output_globals.active) return refuse("delete and flush buffer. No buffer to delete or flush");
    return qel_output_end() == 0;
}

bool end_clean()
{
    if (!output_globals.active) return refuse("delete buffer. No buffer to delete");
    return qel_output_discard() == 0;
}

vorn_string* get_contents()
{
    qval contents;
    return qel_output_get_contents(&contents) == 0 ? contents.str : nullptr;
}

vorn_string* get_flush()
{
    vorn_string* contents = get_contents();
    if (!contents)
        refuse("delete and flush buffer. No buffer to delete or flush");
    else if (qel_output_end() != 0)
        refuse_active("delete");
    return contents;
}

vorn_string* get_clean()
{
    vorn_string* contents = get_contents();
    if (contents && qel_output_discard() != 0) refuse_active("delete");
    return contents;
}

int64_t get_level() { return qel_output_get_level(); }

std::optional<int64_t> get_length()
{
    qval length;
    if (qel_output_get_length(&length) != 0) return {};
    return length.lval;
}

template <typename Visit> vorn_array* collect(Visit visit)
{
    qval result;
    qval_set_new_array(&result, uint32_t(qel_output_get_level()));
    for (int level = 0; level < qel_output_get_level(); level++)
        visit(&result, static_cast<qel_output_handler**>(output_globals.handlers.elements)[level]);
    return result.arr;
}

vorn_array* list_handlers()
{
    return collect([](qval* list, const qel_output_handler* handler) { add_next_index_str(list, vorn_string_hold(handler->name)); });
}

void describe(qval* status, const qel_output_handler* handler)
{
    qval_set_new_array(status, 8);
    add_assoc_str_ex(status, VORN_LITERAL("name"), vorn_string_hold(handler->name));
    const struct {
        const char* name;
        int64_t value;
    } numbers[] = { { "type", handler->flags & 0xf }, { "flags", handler->flags }, { "level", handler->level },
        { "chunk_size", int64_t(handler->chunk_size) }, { "buffer_size", int64_t(handler->buffer.size) },
        { "buffer_used", int64_t(handler->buffer.used) } };
    for (const auto& [name, value] : numbers) add_assoc_long_ex(status, name, strlen(name), value);
}

vorn_array* get_status(bool full_status)
{
    if (!output_globals.active) return VORN_EMPTY_ARRAY;
    if (!full_status) {
        qval status;
        describe(&status, output_globals.active);
        return status.arr;
    }
    return collect([](qval* list, const qel_output_handler* handler) {
        qval status;
        describe(&status, handler);
        vorn_hash_next_index_insert(list->arr, &status);
    });
}

void implicit_flush(bool enable) { qel_output_set_implicit_flush(enable); }

bool add_rewrite_var(vorn_string* name, vorn_string* value) { return qel_url_scanner_add_var(name->val, name->len, value->val, value->len, 1) == 0; }
bool reset_rewrite_vars() { return qel_url_scanner_reset_vars() == 0; }

constexpr constant_row constants[] = {
    { "QEL_OUTPUT_HANDLER_START", QEL_OUTPUT_HANDLER_START },
    { "QEL_OUTPUT_HANDLER_WRITE", QEL_OUTPUT_HANDLER_WRITE },
    { "QEL_OUTPUT_HANDLER_FLUSH", QEL_OUTPUT_HANDLER_FLUSH },
    { "QEL_OUTPUT_HANDLER_CLEAN", QEL_OUTPUT_HANDLER_CLEAN },
    { "QEL_OUTPUT_HANDLER_FINAL", QEL_OUTPUT_HANDLER_FINAL },
    { "QEL_OUTPUT_HANDLER_CONT", QEL_OUTPUT_HANDLER_CONT },
    { "QEL_OUTPUT_HANDLER_END", QEL_OUTPUT_HANDLER_END },
    { "QEL_OUTPUT_HANDLER_CLEANABLE", QEL_OUTPUT_HANDLER_CLEANABLE },
    { "QEL_OUTPUT_HANDLER_FLUSHABLE", QEL_OUTPUT_HANDLER_FLUSHABLE },
    { "QEL_OUTPUT_HANDLER_REMOVABLE", QEL_OUTPUT_HANDLER_REMOVABLE },
    { "QEL_OUTPUT_HANDLER_STDFLAGS", QEL_OUTPUT_HANDLER_STDFLAGS },
    { "QEL_OUTPUT_HANDLER_STARTED", QEL_OUTPUT_HANDLER_STARTED },
    { "QEL_OUTPUT_HANDLER_DISABLED", QEL_OUTPUT_HANDLER_DISABLED },
};

} // namespace

extern "C" const vorn_function_entry qel_output_functions[] = {
    fn<"ob_start($callback = null, int $chunk_size = 0, int $flags = QEL_OUTPUT_HANDLER_STDFLAGS): bool", start>,
    fn<"ob_flush(): bool", flush>,
    fn<"ob_clean(): bool", clean>,
    fn<"ob_end_flush(): bool", end_flush>,
    fn<"ob_end_clean(): bool", end_clean>,
    fn<"ob_get_flush(): string|false", get_flush>,
    fn<"ob_get_clean(): string|false", get_clean>,
    fn<"ob_get_contents(): string|false", get_contents>,
    fn<"ob_get_level(): int", get_level>,
    fn<"ob_get_length(): int|false", get_length>,
    fn<"ob_list_handlers(): array", list_handlers>,
    fn<"ob_get_status(bool $full_status = false): array", get_status>,
    fn<"ob_implicit_flush(bool $enable = true): void", implicit_flush>,
    fn<"output_reset_rewrite_vars(): bool", reset_rewrite_vars>,
    fn<"output_add_rewrite_var(string $name, string $value): bool", add_rewrite_var>,
    {},
};

void qel_output_register_constants() { register_constants(constants, 0); }
