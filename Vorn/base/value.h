/* The value cell and the counted payloads behind it.

   A cell owns one reference to its payload when its type_flags are not zero; interned strings and immutable arrays have
   no flags and are never counted. A copy moves `value` and `type_info`; `u2` belongs to whoever holds the cell.
   Trap: releasing a value can run a destructor, that is script code. Take the old value out of its place first. */
#pragma once

#include "Vorn/base/export.h"

typedef struct qval qval;
typedef struct vorn_string vorn_string;
typedef struct vorn_array vorn_array;
typedef struct vorn_object vorn_object;
typedef struct vorn_resource vorn_resource;
typedef struct vorn_reference vorn_reference;
typedef struct vorn_ast_ref vorn_ast_ref;
typedef struct vorn_class_entry vorn_class_entry;
typedef union vorn_function vorn_function;

enum {
    QVAL_TYPE_UNDEF = 0,
    QVAL_TYPE_NULL = 1,
    QVAL_TYPE_FALSE = 2,
    QVAL_TYPE_TRUE = 3,
    QVAL_TYPE_LONG = 4,
    QVAL_TYPE_DOUBLE = 5,
    QVAL_TYPE_STRING = 6,
    QVAL_TYPE_ARRAY = 7,
    QVAL_TYPE_OBJECT = 8,
    QVAL_TYPE_RESOURCE = 9,
    QVAL_TYPE_REFERENCE = 10,
    QVAL_TYPE_CONSTANT_AST = 11,
    QVAL_TYPE_INDIRECT = 12,
    QVAL_TYPE_PTR = 13,
    QVAL_TYPE_ALIAS_PTR = 14,
    QVAL_TYPE_ERROR = 15,
    QVAL_TYPE_BOOL = 17, /* only as the target of a cast and in type declarations */
};

/* Whole type words of cells: the tag, 0x100 counted, 0x200 collectable. */
enum {
    QVAL_COUNTED = 0x100,
    QVAL_COLLECTABLE = 0x200,
    QVAL_STRING = 0x106,
    QVAL_INTERNED_STRING = 6,
    QVAL_ARRAY = 0x307,
    QVAL_IMMUTABLE_ARRAY = 7,
    QVAL_OBJECT = 0x308,
    QVAL_RESOURCE = 0x109,
    QVAL_REFERENCE = 0x10A,
    QVAL_CONSTANT_AST = 0x10B,
};

/* Bits of a payload's type_info beside its tag. */
enum {
    VORN_NOT_COLLECTABLE = 0x10,
    VORN_PROTECTED = 0x20, /* a recursive walk is inside this payload */
    VORN_IMMUTABLE = 0x40, /* shared and never counted: interned strings, literal arrays */
    VORN_PERSISTENT = 0x80, /* from the system allocator */
    VORN_PERMANENT = 0x100, /* an interned string that lives as long as the process */
    VORN_VALID_UTF8 = 0x200, /* a string known to be valid UTF-8; whoever changes the bytes clears it */
    VORN_WEAKLY_REFERENCED = 0x80, /* objects */
    VORN_DESTRUCTOR_CALLED = 0x100,
    VORN_FREE_CALLED = 0x200,
    VORN_GC_INFO_SHIFT = 10, /* the cycle collector's root number and colour */
};
#define VORN_GC_INFO 0xFFFFFC00u

/* Whole type_info words of payloads. */
enum {
    VORN_STRING_INFO = 0x16,
    VORN_PERSISTENT_STRING_INFO = 0x96,
    VORN_ARRAY_INFO = 7,
    VORN_PERSISTENT_ARRAY_INFO = 0x97,
    VORN_IMMUTABLE_ARRAY_INFO = 0x47,
    VORN_REFERENCE_INFO = 0x1A,
    VORN_RESOURCE_INFO = 0x19,
    VORN_CONSTANT_AST_INFO = 0x1B,
};

/* The head of every counted payload. */
typedef struct vorn_refcounted {
    uint32_t refcount;
    uint32_t type_info;
} vorn_refcounted;

struct qval {
    union {
        uint64_t value;
        int64_t lval;
        double dval;
        vorn_refcounted* counted;
        vorn_string* str;
        vorn_array* arr;
        vorn_object* obj;
        vorn_resource* res;
        vorn_reference* ref;
        vorn_ast_ref* ast;
        qval* indirect;
        void* ptr;
        vorn_class_entry* ce;
        vorn_function* func;
    };
    union {
        uint32_t type_info;
        struct {
            uint8_t type;
            uint8_t type_flags;
            uint16_t type_extra;
        };
    };
    union {
        uint32_t u2;
        uint32_t next; /* hash bucket: position of the next bucket in the chain */
        uint32_t cache_slot; /* literal: its run-time cache offset */
        uint32_t lineno; /* syntax tree */
        uint32_t num_args; /* frame */
        uint32_t position; /* foreach, yield from */
        uint32_t uninitialised; /* property slot: 1 while a typed property has never had a value */
        uint32_t guard; /* property guard word */
        uint32_t access_flags; /* class constant */
        uint32_t constant_flags; /* constant: flags | module number << 8 */
    };
};
VORN_ASSERT_LAYOUT(sizeof(qval) == 16);

struct vorn_string {
    vorn_refcounted header;
    uint64_t h; /* 0 until computed; a computed hash has bit 63 set */
    size_t len;
    char val[1]; /* len bytes and a NUL */
};
VORN_ASSERT_LAYOUT(offsetof(vorn_string, val) == 24);

typedef void (*vorn_destructor)(qval*);

/* An element of a hashed table. Those of a packed one are plain cells. */
typedef struct vorn_bucket {
    qval val;
    uint64_t h; /* the integer key, or the string key's hash */
    vorn_string* key; /* null for an integer key */
} vorn_bucket;
VORN_ASSERT_LAYOUT(sizeof(vorn_bucket) == 32);

enum {
    VORN_ARRAY_PACKED = 0x04,
    VORN_ARRAY_UNINITIALIZED = 0x08,
    VORN_ARRAY_STATIC_KEYS = 0x10,
    VORN_ARRAY_HAS_EMPTY_INDIRECT = 0x20,
};

struct vorn_array {
    vorn_refcounted header;
    uint8_t flags;
    uint8_t iterators_count;
    uint16_t leading_gap; /* see vorn_hash_leading_gap */
    uint32_t table_mask;
    union { /* who may read which: Vorn/base/hash.h */
        vorn_bucket* buckets;
        qval* cells;
    };
    uint32_t used;
    uint32_t element_count;
    uint32_t table_size;
    uint32_t internal_pointer;
    int64_t next_free_key;
    vorn_destructor destructor;
};
VORN_ASSERT_LAYOUT(sizeof(vorn_array) == 56);

struct vorn_reference {
    vorn_refcounted header;
    qval val; /* never itself a reference */
    uintptr_t sources; /* the typed properties that share this value */
};
VORN_ASSERT_LAYOUT(sizeof(vorn_reference) == 32);

struct vorn_resource {
    vorn_refcounted header;
    int32_t handle;
    int32_t type; /* -1 once closed */
    void* ptr;
};
VORN_ASSERT_LAYOUT(sizeof(vorn_resource) == 24);

/* Destroys a payload whose count has just reached zero. Can run script code. */
VORN_API void rc_dtor_func(vorn_refcounted* payload);
VORN_API void qval_ptr_dtor(qval* cell);
VORN_API void qval_internal_ptr_dtor(qval* cell);
VORN_API void qval_add_ref(qval* cell);
VORN_API void qval_copy_ctor_func(qval* cell);
VORN_API void vorn_reference_destroy(vorn_reference* reference);
VORN_API void vorn_empty_destroy(vorn_refcounted* payload);
VORN_API void gc_possible_root(vorn_refcounted* payload);

/* --- Writing a cell whose old content is of no interest. The string, array and object forms take over the caller's reference. */

static inline void qval_set_undef(qval* cell) { cell->type_info = QVAL_TYPE_UNDEF; }
static inline void qval_set_null(qval* cell) { cell->type_info = QVAL_TYPE_NULL; }
static inline void qval_set_bool(qval* cell, bool value) { cell->type_info = value ? QVAL_TYPE_TRUE : QVAL_TYPE_FALSE; }
static inline void qval_set_int(qval* cell, int64_t value)
{
    cell->lval = value;
    cell->type_info = QVAL_TYPE_LONG;
}
static inline void qval_set_double(qval* cell, double value)
{
    cell->dval = value;
    cell->type_info = QVAL_TYPE_DOUBLE;
}
static inline bool vorn_string_is_interned(const vorn_string* string) { return (string->header.type_info & VORN_IMMUTABLE) != 0; }
static inline void qval_set_string(qval* cell, vorn_string* string)
{
    cell->str = string;
    cell->type_info = vorn_string_is_interned(string) ? QVAL_INTERNED_STRING : QVAL_STRING;
}
/* A string just made by the caller, certainly not interned. */
static inline void qval_set_new_string(qval* cell, vorn_string* string)
{
    cell->str = string;
    cell->type_info = QVAL_STRING;
}
static inline void qval_set_array(qval* cell, vorn_array* array)
{
    cell->arr = array;
    cell->type_info = array->header.type_info & VORN_IMMUTABLE ? QVAL_IMMUTABLE_ARRAY : QVAL_ARRAY;
}
static inline void qval_set_object(qval* cell, vorn_object* object)
{
    cell->obj = object;
    cell->type_info = QVAL_OBJECT;
}
static inline void qval_set_resource(qval* cell, vorn_resource* resource)
{
    cell->res = resource;
    cell->type_info = QVAL_RESOURCE;
}
static inline void qval_set_reference(qval* cell, vorn_reference* reference)
{
    cell->ref = reference;
    cell->type_info = QVAL_REFERENCE;
}
static inline void qval_set_indirect(qval* cell, qval* target)
{
    cell->indirect = target;
    cell->type_info = QVAL_TYPE_INDIRECT;
}
static inline void qval_set_ptr(qval* cell, void* pointer)
{
    cell->ptr = pointer;
    cell->type_info = QVAL_TYPE_PTR;
}

/* --- Reading, copying, releasing. */

static inline bool qval_is_counted(const qval* cell) { return cell->type_flags != 0; }
static inline qval* qval_deref(qval* cell) { return cell->type == QVAL_TYPE_REFERENCE ? &cell->ref->val : cell; }
static inline qval* qval_follow_indirect(qval* cell) { return cell->type == QVAL_TYPE_INDIRECT ? cell->indirect : cell; }

/* Moves the value; no reference is added. */
static inline void qval_copy_value(qval* target, const qval* source)
{
    target->value = source->value;
    target->type_info = source->type_info;
}
/* Adds a reference to whatever the cell holds. */
static inline void qval_hold(const qval* cell)
{
    if (qval_is_counted(cell)) cell->counted->refcount++;
}
static inline void qval_copy(qval* target, const qval* source)
{
    qval_copy_value(target, source);
    qval_hold(source);
}
/* Copies the value itself when the source is a reference. */
static inline void qval_copy_deref(qval* target, const qval* source)
{
    qval_copy(target, source->type == QVAL_TYPE_REFERENCE ? &source->ref->val : source);
}

/* The same for values of the process (constants, defaults of native classes): payloads outside of the request heap are duplicated, because
   requests must not count them. */
static inline void qval_copy_or_duplicate(qval* target, const qval* source)
{
    qval_copy_value(target, source);
    if (!qval_is_counted(source)) return;
    if (source->counted->type_info & VORN_PERSISTENT && source->type != QVAL_TYPE_OBJECT)
        qval_copy_ctor_func(target);
    else
        source->counted->refcount++;
}

/* Offers a payload that survived a release to the cycle collector. */
static inline void vorn_check_possible_root(vorn_refcounted* payload)
{
    if (payload->type_info == VORN_REFERENCE_INFO) {
        qval* value = &((vorn_reference*)payload)->val;
        if (!(value->type_info & QVAL_COLLECTABLE)) return;
        payload = value->counted;
    }
    if (VORN_UNLIKELY((payload->type_info & (VORN_GC_INFO | VORN_NOT_COLLECTABLE)) == 0)) gc_possible_root(payload);
}
/* qval_ptr_dtor inline: drops the cell's reference, the cell keeps its content. Can run script code. */
static inline void qval_release(qval* cell)
{
    if (qval_is_counted(cell)) {
        vorn_refcounted* payload = cell->counted;
        if (--payload->refcount == 0)
            rc_dtor_func(payload);
        else
            vorn_check_possible_root(payload);
    }
}
/* Puts a value of the caller's own into the cell and drops the old one. Can run script code. */
static inline void qval_replace(qval* cell, const qval* value)
{
    qval old;
    qval_copy_value(&old, cell);
    qval_copy_value(cell, value);
    qval_release(&old);
}
/* Takes the value out of the cell, which is undefined from then on, and drops it. Can run script code. */
static inline void qval_clear(qval* cell)
{
    qval old;
    qval_copy_value(&old, cell);
    qval_set_undef(cell);
    qval_release(&old);
}
/* For temporaries that cannot be the last way into a cycle: no offer to the collector. Can run script code. */
static inline void qval_release_plain(qval* cell)
{
    if (qval_is_counted(cell) && --cell->counted->refcount == 0) rc_dtor_func(cell->counted);
}

static inline vorn_string* vorn_string_hold(vorn_string* string)
{
    if (!vorn_string_is_interned(string)) string->header.refcount++;
    return string;
}

static inline bool vorn_array_is_immutable(const vorn_array* array) { return (array->header.type_info & VORN_IMMUTABLE) != 0; }
static inline vorn_array* vorn_array_hold(vorn_array* array)
{
    if (!vorn_array_is_immutable(array)) array->header.refcount++;
    return array;
}
