/* Running strings of code. */
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/print.h"
#include "Vorn/base/errors.h"
#include "Vorn/compiler/compile_source.h"
#include "Vorn/language/source.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/vm/execute.h"

namespace {

vorn_op_array* compile_code(const char* code, size_t length, bool as_expression, const char* name)
{
    qval source;
    qval_set_new_string(
        &source, as_expression ? vorn_string_concat3(VORN_LITERAL("return "), code, length, ";", 1) : vorn_string_init(code, length, false));
    temporarily options(compiler_globals.compiler_options, VORN_COMPILE_DEFAULT_FOR_EVAL);
    vorn_op_array* op_array = vorn_compile_string(&source, name);
    qval_release(&source);
    return op_array;
}

} // namespace

int vorn_eval_stringl(const char* code, size_t length, qval* result, const char* name)
{
    vorn_op_array* op_array = compile_code(code, length, result != nullptr, name);
    if (!op_array) return -1;
    qval value;
    qval_set_undef(&value);
    temporarily without_extensions(executor_globals.no_extensions, true);
    op_array->scope = vorn_get_executed_scope();
    vorn_execute(op_array, &value);
    if (result) {
        if (value.type == QVAL_TYPE_UNDEF) qval_set_null(&value);
        qval_copy_value(result, &value);
    } else
        qval_release(&value);
    destroy_op_array(op_array);
    _efree(op_array);
    return 0;
}

int vorn_eval_string(const char* code, qval* result, const char* name) { return vorn_eval_stringl(code, strlen(code), result, name); }

int vorn_eval_stringl_ex(const char* code, size_t length, qval* result, const char* name, bool report_exceptions)
{
    const int status = vorn_eval_stringl(code, length, result, name);
    return report_exceptions && vorn_settle_exception() != 0 ? -1 : status;
}

int vorn_eval_string_ex(const char* code, qval* result, const char* name, bool report_exceptions)
{
    return vorn_eval_stringl_ex(code, strlen(code), result, name, report_exceptions);
}

char* vorn_make_compiled_string_description(const char* what)
{
    const char* file = "Unknown";
    uint32_t line = 0;
    if (vorn_is_compiling()) {
        file = compiler_globals.compiled_filename->val;
        line = compiler_globals.compiled_lineno;
    } else if (executor_globals.current_execute_data) {
        file = vorn_get_executed_filename();
        line = vorn_get_executed_lineno();
    }
    char* description;
    vorn_spprintf(&description, 0, "%s(%u) : %s", file, line, what);
    return description;
}
