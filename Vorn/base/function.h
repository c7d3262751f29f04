/* Functions as the engine keeps them: types, parameters, instructions and op arrays.

   An op array and an internal function share their first 56 bytes, so a vorn_function can be asked for its name, scope and
   parameters without knowing which it is. With VORN_FN_HAS_RETURN_TYPE the return type stands one entry before arg_info. */
#pragma once

#include "Vorn/base/value.h"

typedef struct vorn_op_array vorn_op_array;
typedef struct vorn_execute_data vorn_execute_data;
typedef struct vorn_module_entry vorn_module_entry;

/* --- Declared types */

/* A value-type bit is 1 << type tag; the bits from 0x100000 on tell what `ptr` is. */
typedef struct vorn_type {
    void* ptr; /* vorn_string* (0x800000), vorn_class_entry* (0x400000) or vorn_type_list* (0x200000) */
    uint32_t type_mask;
} vorn_type;

typedef struct vorn_type_list {
    uint32_t num_types;
    vorn_type types[1];
} vorn_type_list;

enum {
    VORN_TYPE_MAY_BE_NULL = 0x2,
    VORN_TYPE_MAY_BE_FALSE = 0x4,
    VORN_TYPE_MAY_BE_TRUE = 0x8,
    VORN_TYPE_MAY_BE_BOOL = 0xC,
    VORN_TYPE_MAY_BE_LONG = 0x10,
    VORN_TYPE_MAY_BE_DOUBLE = 0x20,
    VORN_TYPE_MAY_BE_STRING = 0x40,
    VORN_TYPE_MAY_BE_ARRAY = 0x80,
    VORN_TYPE_MAY_BE_OBJECT = 0x100,
    VORN_TYPE_MAY_BE_RESOURCE = 0x200,
    VORN_TYPE_MAY_BE_ANY = 0x3FE, /* mixed */
    VORN_TYPE_MAY_BE_CALLABLE = 0x1000,
    VORN_TYPE_MAY_BE_ITERABLE = 0x2000,
    VORN_TYPE_MAY_BE_VOID = 0x4000,
    VORN_TYPE_MAY_BE_STATIC = 0x8000,
    VORN_TYPE_ARENA = 0x100000, /* the list lives in an arena */
    VORN_TYPE_LIST = 0x200000,
    VORN_TYPE_CLASS_ENTRY = 0x400000,
    VORN_TYPE_NAME = 0x800000,
    VORN_TYPE_CLASS_KINDS = 0xE00000,
    VORN_TYPE_MASK = 0xFFFFFF, /* not zero: a type is present */
    /* Parameters carry these in the same word. */
    VORN_ARG_BY_REFERENCE = 0x1000000,
    VORN_ARG_PREFER_REFERENCE = 0x2000000,
    VORN_ARG_SEND_MODE = 0x3000000,
    VORN_ARG_VARIADIC = 0x4000000,
    VORN_ARG_PROMOTED = 0x8000000,
};
static inline bool vorn_type_is_set(vorn_type type) { return (type.type_mask & VORN_TYPE_MASK) != 0; }

typedef struct vorn_arg_info {
    vorn_string* name;
    vorn_type type;
    vorn_string* default_value; /* as source text, for reflection; null when there is none */
} vorn_arg_info;
VORN_ASSERT_LAYOUT(sizeof(vorn_arg_info) == 32);

/* The same for native functions. Entry 0 is the return: its name slot holds the count of required parameters. */
typedef struct vorn_internal_arg_info {
    union {
        const char* name;
        uintptr_t required_num_args; /* entry 0; all ones: every parameter is required */
    };
    vorn_type type; /* ptr is a C string: one class name, or several joined by "|" */
    const char* default_value;
} vorn_internal_arg_info;
VORN_ASSERT_LAYOUT(sizeof(vorn_internal_arg_info) == 32);

/* --- Flags of functions, methods, properties and class constants */
enum {
    VORN_ACC_PUBLIC = 0x1,
    VORN_ACC_PROTECTED = 0x2,
    VORN_ACC_PRIVATE = 0x4,
    VORN_ACC_VISIBILITY = 0x7,
    VORN_ACC_CHANGED = 0x8, /* redeclared: a parent's private member of this name may shadow it */
    VORN_ACC_STATIC = 0x10,
    VORN_ACC_FINAL = 0x20,
    VORN_ACC_PROMOTED = 0x20, /* properties, which cannot be final: declared by a parameter of the constructor */
    VORN_ACC_ABSTRACT = 0x40,
    VORN_FN_HAS_TYPE_HINTS = 0x100,
    VORN_FN_TOP_LEVEL = 0x200,
    VORN_FN_IMMUTABLE = 0x400, /* cache and statics behind map pointers */
    VORN_FN_DEPRECATED = 0x800,
    VORN_FN_RETURNS_REFERENCE = 0x1000,
    VORN_FN_HAS_RETURN_TYPE = 0x2000,
    VORN_FN_VARIADIC = 0x4000,
    VORN_FN_HAS_FINALLY = 0x8000,
    VORN_FN_EARLY_BINDING = 0x10000, /* holds delayed class declarations */
    VORN_FN_USES_THIS = 0x20000,
    VORN_FN_CALL_VIA_TRAMPOLINE = 0x40000, /* extra arguments stay where they are */
    VORN_FN_NEVER_CACHE = 0x80000,
    VORN_FN_CONSTRUCTOR = 0x200000,
    VORN_FN_CLOSURE = 0x400000,
    VORN_FN_FAKE_CLOSURE = 0x800000, /* made from a function or method */
    VORN_FN_GENERATOR = 0x1000000,
    VORN_FN_DONE = 0x2000000, /* final pass done; on internal functions: the record is not freed alone */
    VORN_FN_HEAP_CACHE = 0x4000000, /* its run-time cache is on the request heap */
    VORN_FN_USER_ARG_INFO = 0x4000000, /* native functions, which have no cache: parameters are described like those of script functions */
};
#define VORN_FN_STRICT_TYPES 0x80000000u

/* --- Instructions */
enum {
    VORN_OPERAND_UNUSED = 0,
    VORN_OPERAND_CONST = 1,
    VORN_OPERAND_TMP = 2,
    VORN_OPERAND_VAR = 4,
    VORN_OPERAND_CV = 8,
    VORN_SMART_BRANCH_JMPZ = 0x10,
    VORN_SMART_BRANCH_JMPNZ = 0x20,
};
static inline bool vorn_is_temporary(uint8_t operand_type) { return (operand_type & (VORN_OPERAND_TMP | VORN_OPERAND_VAR)) != 0; }

/* While compiling: a literal's index, a temporary's number, a variable's frame offset, an instruction number. After the
   final pass: byte distances from the instruction (literals, jumps) and from the frame (slots). */
typedef union vorn_operand {
    uint32_t num;
    uint32_t var;
    uint32_t constant;
    uint32_t opline_num;
    int32_t offset;
} vorn_operand;

typedef struct vorn_op {
    const void* handler;
    vorn_operand op1;
    vorn_operand op2;
    vorn_operand result;
    uint32_t extended_value;
    uint32_t lineno;
    uint8_t opcode;
    uint8_t op1_type;
    uint8_t op2_type;
    uint8_t result_type;
} vorn_op;
VORN_ASSERT_LAYOUT(sizeof(vorn_op) == 32);

typedef struct vorn_live_range {
    uint32_t var; /* frame offset | kind */
    uint32_t start;
    uint32_t end;
} vorn_live_range;
enum { VORN_LIVE_TMP = 0, VORN_LIVE_LOOP = 1, VORN_LIVE_SILENCE = 2, VORN_LIVE_ROPE = 3, VORN_LIVE_NEW = 4, VORN_LIVE_KIND = 7 };

typedef struct vorn_try_catch_element {
    uint32_t try_op;
    uint32_t catch_op;
    uint32_t finally_op;
    uint32_t finally_end;
} vorn_try_catch_element;

enum { VORN_INTERNAL_FUNCTION = 1, VORN_USER_FUNCTION = 2, VORN_EVAL_CODE = 4 };

/* The head that user and internal functions share. */
#define VORN_FUNCTION_HEAD(arg_info_type)                                                                                \
    uint8_t type; /* VORN_INTERNAL_FUNCTION, else user code; test `type != VORN_INTERNAL_FUNCTION`, eval'd code has 4 */ \
    uint8_t arg_flags[3]; /* send modes of the first 12 parameters, two bits each */                                     \
    uint32_t fn_flags;                                                                                                   \
    vorn_string* function_name;                                                                                          \
    vorn_class_entry* scope;                                                                                             \
    vorn_function* prototype;                                                                                            \
    uint32_t num_args; /* without the variadic one */                                                                    \
    uint32_t required_num_args;                                                                                          \
    arg_info_type* arg_info;                                                                                             \
    vorn_array* attributes

struct vorn_op_array {
    VORN_FUNCTION_HEAD(vorn_arg_info);
    int32_t cache_size;
    uint32_t last_var;
    uint32_t T;
    uint32_t last;
    vorn_op* opcodes;
    /* Map pointers: an address, or an odd offset into compiler_globals.map_ptr_base. vorn_map_ptr_get resolves both. */
    void** run_time_cache;
    vorn_array** static_variables_ptr;
    vorn_array* static_variables;
    vorn_string** vars;
    uint32_t* refcount; /* null: the op array is never freed */
    int32_t last_live_range;
    int32_t last_try_catch;
    vorn_live_range* live_range;
    vorn_try_catch_element* try_catch_array;
    vorn_string* filename;
    uint32_t line_start;
    uint32_t line_end;
    vorn_string* doc_comment;
    int32_t last_literal;
    qval* literals;
    void* reserved[6];
};

typedef void (*vorn_native_function)(vorn_execute_data* frame, qval* return_value);

typedef struct vorn_internal_function {
    VORN_FUNCTION_HEAD(vorn_internal_arg_info);
    vorn_native_function handler;
    vorn_module_entry* module;
    void* reserved[6];
} vorn_internal_function;
VORN_ASSERT_LAYOUT(sizeof(vorn_internal_function) == 120);

typedef struct vorn_function_common {
    VORN_FUNCTION_HEAD(vorn_arg_info);
} vorn_function_common;
VORN_ASSERT_LAYOUT(sizeof(vorn_function_common) == 56);

union vorn_function {
    uint8_t type;
    vorn_function_common common;
    vorn_op_array op_array;
    vorn_internal_function internal_function;
};
static inline bool vorn_has_user_arg_info(const vorn_function* function)
{
    return function->type != VORN_INTERNAL_FUNCTION || (function->common.fn_flags & VORN_FN_USER_ARG_INFO);
}
/* The class that first declared a method: what protected access is measured against. */
static inline vorn_class_entry* vorn_function_root_class(const vorn_function* function)
{
    return function->common.prototype ? function->common.prototype->common.scope : function->common.scope;
}
