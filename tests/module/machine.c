/* A module that looks into the machine: it counts instructions through user handlers, sends a signal between any two of them, and runs
   functions one instruction at a time. */
#include <signal.h>

#include "qel_module.h"

static int64_t instructions;
static int64_t interrupt_at = -1;

static int count_instruction(vorn_execute_data* frame)
{
    (void)frame;
    if (++instructions == interrupt_at) executor_globals.vm_interrupt = 1;
    return VORN_USER_OPCODE_DISPATCH;
}

static void (*next_interrupt_function)(vorn_execute_data* frame);

static void interrupt(vorn_execute_data* frame)
{
    if (interrupt_at >= 0 && instructions >= interrupt_at) {
        interrupt_at = -1;
        raise(SIGUSR1);
    }
    next_interrupt_function(frame);
}

static void call(vorn_execute_data* frame, qval* return_value, int first)
{
    vorn_fcall_info info = { .size = sizeof info, .retval = return_value };
    qval_copy_value(&info.function_name, vorn_frame_variable(frame, (uint32_t)first));
    vorn_call_function(&info, NULL);
}

/* signal_after(int $instructions, callable $function): mixed */
static void signal_after(vorn_execute_data* frame, qval* return_value)
{
    instructions = 0;
    interrupt_at = vorn_frame_variable(frame, 0)->lval;
    call(frame, return_value, 1);
    interrupt_at = -1;
}

static void run_by_steps(vorn_execute_data* frame)
{
    (void)frame;
    while (vorn_vm_call_opcode_handler(executor_globals.current_execute_data) == 0) { }
}

/* step(callable $function): mixed */
static void step(vorn_execute_data* frame, qval* return_value)
{
    vorn_execute_ex = run_by_steps;
    call(frame, return_value, 0);
    vorn_execute_ex = execute_ex;
}

static const vorn_internal_arg_info arguments[] = {
    { { .required_num_args = 1 }, { NULL, VORN_TYPE_MAY_BE_ANY }, NULL },
    { { "first" }, { NULL, VORN_TYPE_MAY_BE_ANY }, NULL },
    { { "second" }, { NULL, VORN_TYPE_MAY_BE_ANY }, NULL },
};
static const vorn_function_entry functions[] = { { "signal_after", signal_after, arguments, 2, 0 }, { "step", step, arguments, 1, 0 }, { 0 } };

static int start(int type, int module_number)
{
    (void)type, (void)module_number;
    for (int opcode = 0; opcode < VORN_OPCODE_COUNT; opcode++)
        if (opcode != VORN_OP_DATA && opcode != VORN_HANDLE_EXCEPTION && opcode != VORN_CALL_TRAMPOLINE)
            vorn_set_user_opcode_handler((uint8_t)opcode, count_instruction);
    next_interrupt_function = vorn_interrupt_function;
    vorn_interrupt_function = interrupt;
    return 0;
}

static vorn_module_entry machine_module = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "machine",
    .functions = functions,
    .module_startup_func = start,
    .version = "1.0",
    .build_id = VORN_MODULE_BUILD_ID,
};

__attribute__((visibility("default"))) vorn_module_entry* get_module(void) { return &machine_module; }
