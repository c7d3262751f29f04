/* Finished op arrays as text, and the check of their structure.

   An instruction is one line: number, source line, name, operands, result. Operands read $name (compiled variable), T3 (temporary),
   V3 (variable), a literal's value, ->12 (jump) or a plain number. */
#include <stdio.h>
#include <stdlib.h>

#include "Vorn/base/hash.h"
#include "Vorn/compiler/services.h"
#include "Vorn/compiler/structure.h"

namespace {

/// Which operand of an opcode is a jump: bits 0x20 and 0x2000 of the flag word, and its bits 24-27.
enum jump_operands { jump_in_op1 = 1, jump_in_op2 = 2, jump_in_extended = 4 };
int jumps_of(const vorn_op* opline)
{
    uint32_t flags = vorn_get_opcode_flags(opline->opcode);
    if (opline->opcode == VORN_CATCH) return opline->extended_value & VORN_LAST_CATCH ? 0 : jump_in_op2;
    return ((flags & 0xF0) == 0x20 ? jump_in_op1 : 0) | ((flags & 0xF000) == 0x2000 ? jump_in_op2 : 0)
        | ((flags & 0x0F000000) == 0x03000000 ? jump_in_extended : 0);
}

bool is_jump_table(const vorn_op* opline)
{
    return opline->opcode == VORN_MATCH || opline->opcode == VORN_SWITCH_LONG || opline->opcode == VORN_SWITCH_STRING;
}

void print_text(const vorn_string* text)
{
    constexpr size_t limit = 60;
    fputc('"', stderr);
    for (size_t i = 0; i < text->len && i < limit; i++) {
        unsigned char c = text->val[i];
        fprintf(stderr, c < ' ' || c == '"' || c == '\\' || c == 127 ? "\\x%02x" : "%c", c);
    }
    fputs(text->len > limit ? "…\"" : "\"", stderr);
}

void print_value(const qval* value)
{
    switch (value->type) {
    case QVAL_TYPE_UNDEF: fputs("undefined", stderr); break;
    case QVAL_TYPE_NULL: fputs("null", stderr); break;
    case QVAL_TYPE_FALSE: fputs("false", stderr); break;
    case QVAL_TYPE_TRUE: fputs("true", stderr); break;
    case QVAL_TYPE_LONG: fprintf(stderr, "%ld", value->lval); break;
    case QVAL_TYPE_DOUBLE: fprintf(stderr, "%.17g", value->dval); break;
    case QVAL_TYPE_STRING: print_text(value->str); break;
    case QVAL_TYPE_ARRAY: fprintf(stderr, "array(%u)", value->arr->element_count); break;
    case QVAL_TYPE_CONSTANT_AST: fputs("constant expression", stderr); break;
    default: fprintf(stderr, "type %u", value->type);
    }
}

struct printer {
    const vorn_op_array* op_array;

    void print_slot(char kind, uint32_t var)
    {
        fprintf(stderr, "%c%d", kind, static_cast<int>(var / sizeof(qval)) - VORN_FRAME_SLOTS - static_cast<int>(op_array->last_var));
    }

    void print_operand(const vorn_op* opline, vorn_operand operand, uint8_t type)
    {
        fputc(' ', stderr);
        switch (type & 0xF) {
        case VORN_OPERAND_CONST: print_value(vorn_op_literal(opline, operand)); break;
        case VORN_OPERAND_TMP: print_slot('T', operand.var); break;
        case VORN_OPERAND_VAR: print_slot('V', operand.var); break;
        case VORN_OPERAND_CV: fprintf(stderr, "$%s", op_array->vars[operand.var / sizeof(qval) - VORN_FRAME_SLOTS]->val); break;
        default: operand.num ? fprintf(stderr, "#%d", operand.offset) : fputc('-', stderr);
        }
    }
    void print_jump(const vorn_op* opline, int32_t distance)
    {
        fprintf(stderr, " ->%td", opline - op_array->opcodes + distance / static_cast<ptrdiff_t>(sizeof(vorn_op)));
    }

    void print(const vorn_op* opline)
    {
        const char* name = vorn_get_opcode_name(opline->opcode);
        fprintf(stderr, "%5td %5u  %-28s", opline - op_array->opcodes, opline->lineno, name ? name + 5 : "?");
        int jumps = jumps_of(opline);
        if (jumps & jump_in_op1)
            print_jump(opline, opline->op1.offset);
        else
            print_operand(opline, opline->op1, opline->op1_type);
        if (jumps & jump_in_op2)
            print_jump(opline, opline->op2.offset);
        else
            print_operand(opline, opline->op2, opline->op2_type);
        if (opline->result_type || opline->result.num) {
            fputs(" =>", stderr);
            print_operand(opline, opline->result, opline->result_type);
            if (opline->result_type & VORN_SMART_BRANCH_JMPZ) fputs(" jmpz", stderr);
            if (opline->result_type & VORN_SMART_BRANCH_JMPNZ) fputs(" jmpnz", stderr);
        }
        if (jumps & jump_in_extended)
            print_jump(opline, opline->extended_value);
        else if (opline->extended_value)
            fprintf(stderr, "  (%d)", static_cast<int>(opline->extended_value));
        fputc('\n', stderr);
        if (!is_jump_table(opline)) return;
        for (vorn_element bucket : elements(vorn_op_literal(opline, opline->op2)->arr)) {
            fputs("                ", stderr);
            bucket.key ? print_text(bucket.key) : (void)fprintf(stderr, "%ld", static_cast<long>(bucket.h));
            print_jump(opline, bucket.val.lval);
            fputc('\n', stderr);
        }
    }
};

} // namespace

void vorn_dump_op_array(const vorn_op_array* op_array)
{
    fprintf(stderr, "\n%s%s%s() in %s:%u, %u variables, %u temporaries, %d bytes of cache\n", op_array->scope ? op_array->scope->name->val : "",
        op_array->scope ? "::" : "", op_array->function_name ? op_array->function_name->val : "{main}", op_array->filename->val, op_array->line_start,
        op_array->last_var, op_array->T, op_array->cache_size);
    printer printer = { op_array };
    for (uint32_t i = 0; i < op_array->last; i++) printer.print(&op_array->opcodes[i]);

    constexpr const char* kinds[] = { "value", "loop", "silence", "rope", "new", "?", "?", "?" };
    for (int32_t i = 0; i < op_array->last_live_range; i++) {
        const vorn_live_range& range = op_array->live_range[i];
        fputs("  live ", stderr);
        printer.print_slot('T', range.var & ~VORN_LIVE_KIND);
        fprintf(stderr, " %u-%u %s\n", range.start, range.end, kinds[range.var & VORN_LIVE_KIND]);
    }
    for (int32_t i = 0; i < op_array->last_try_catch; i++) {
        const vorn_try_catch_element& element = op_array->try_catch_array[i];
        fprintf(stderr, "  try %u catch %u finally %u-%u\n", element.try_op, element.catch_op, element.finally_op, element.finally_end);
    }
}

#if QEL_CHECKED
namespace {

struct checker {
    const vorn_op_array* op_array;

    [[noreturn]] void fail(uint32_t number, const char* what)
    {
        vorn_dump_op_array(op_array);
        fprintf(stderr, "instruction %u: %s\n", number, what);
        abort();
    }

    void check_jump(const vorn_op* opline, int32_t distance)
    {
        ptrdiff_t number = opline - op_array->opcodes;
        ptrdiff_t target = number + distance / static_cast<ptrdiff_t>(sizeof(vorn_op));
        if (distance % static_cast<int32_t>(sizeof(vorn_op)) || target < 0 || target >= static_cast<ptrdiff_t>(op_array->last))
            fail(number, "jump out of the code");
    }

    void check_operand(const vorn_op* opline, vorn_operand operand, uint8_t type)
    {
        uint32_t number = opline - op_array->opcodes, slot = operand.var / sizeof(qval) - VORN_FRAME_SLOTS;
        if ((type & 0xF) == VORN_OPERAND_CONST) {
            const qval* literal = vorn_op_literal(opline, operand);
            if (literal < op_array->literals || literal >= op_array->literals + op_array->last_literal) fail(number, "no such literal");
        } else if ((type & 0xF) == VORN_OPERAND_CV) {
            if (operand.var % sizeof(qval) || slot >= op_array->last_var) fail(number, "no such compiled variable");
        } else if (type & 0xF) {
            if (operand.var % sizeof(qval) || slot - op_array->last_var >= op_array->T) fail(number, "no such temporary");
        }
    }

    void check()
    {
        const void* invalid_handler = vorn_opcode_handlers[vorn_handlers_count - 1];
        for (uint32_t i = 0; i < op_array->last; i++) {
            const vorn_op* opline = &op_array->opcodes[i];
            check_operand(opline, opline->op1, opline->op1_type);
            check_operand(opline, opline->op2, opline->op2_type);
            check_operand(opline, opline->result, opline->result_type);
            if (opline->handler == invalid_handler && opline->opcode != VORN_OP_DATA) fail(i, "no handler for such operands");
            int jumps = jumps_of(opline);
            if (jumps & jump_in_op1) check_jump(opline, opline->op1.offset);
            if (jumps & jump_in_op2) check_jump(opline, opline->op2.offset);
            if (jumps & jump_in_extended) check_jump(opline, opline->extended_value);
            if (is_jump_table(opline))
                for (vorn_element bucket : elements(vorn_op_literal(opline, opline->op2)->arr)) check_jump(opline, bucket.val.lval);
        }
        for (int32_t i = 0; i < op_array->last_live_range; i++) {
            const vorn_live_range& range = op_array->live_range[i];
            if (range.start >= range.end || range.end > op_array->last) fail(range.start, "bad live range");
            if (i && op_array->live_range[i - 1].start > range.start) fail(range.start, "live ranges out of order");
        }
    }
};

} // namespace

void check_finished_op_array(const vorn_op_array* op_array)
{
    if (getenv("QEL_DUMP_OPCODES")) vorn_dump_op_array(op_array);
    checker{ op_array }.check();
}
#endif
