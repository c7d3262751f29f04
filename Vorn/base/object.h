/* Objects, their operations, and classes.

   An object is a 40-byte head with one slot per declared property behind it; built-in classes put native state in front of the
   head and say so in handlers->offset. Every operation on an object goes through its handler table. */
#pragma once

#include "Vorn/base/function.h"

typedef struct vorn_object_handlers vorn_object_handlers;
typedef struct vorn_object_iterator vorn_object_iterator;
typedef struct vorn_property_info vorn_property_info;

struct vorn_object {
    vorn_refcounted header;
    uint32_t handle;
    vorn_class_entry* ce;
    const vorn_object_handlers* handlers;
    vorn_array* properties; /* null until something needs the table */
    qval properties_table[1]; /* one per declared property, then the guard slot of classes with VORN_CLASS_USE_GUARDS */
};
VORN_ASSERT_LAYOUT(sizeof(vorn_object) == 56);
VORN_ASSERT_LAYOUT(offsetof(vorn_object, properties_table) == 40);

/* Which class a class operand names, in its low bits; the rest says how to look it up. */
enum {
    VORN_LOOKUP_DEFAULT = 0,
    VORN_LOOKUP_SELF = 1,
    VORN_LOOKUP_PARENT = 2,
    VORN_LOOKUP_STATIC = 3,
    VORN_LOOKUP_AUTO = 4,
    VORN_LOOKUP_INTERFACE = 5,
    VORN_LOOKUP_TRAIT = 6,
    VORN_LOOKUP_KIND = 0x0F,
    VORN_LOOKUP_NO_AUTOLOAD = 0x80,
    VORN_LOOKUP_SILENT = 0x100,
    VORN_LOOKUP_EXCEPTION = 0x200,
    VORN_LOOKUP_ALLOW_UNLINKED = 0x400,
    VORN_LOOKUP_ALLOW_NEARLY_LINKED = 0x800,
};
/* op1 of FETCH_CONSTANT and attr of constant nodes: an unqualified name inside a namespace, falls back to the global one. */
enum { VORN_CONSTANT_UNQUALIFIED_IN_NAMESPACE = 0x800 };

/* How a property or an element is being fetched. */
enum {
    VORN_ACCESS_READ = 0,
    VORN_ACCESS_WRITE = 1,
    VORN_ACCESS_READ_WRITE = 2,
    VORN_ACCESS_ISSET = 3,
    VORN_ACCESS_ARGUMENT = 4,
    VORN_ACCESS_UNSET = 5
};
/* What has_property and has_dimension test. */
enum { VORN_PROPERTY_NOT_NULL = 0, VORN_PROPERTY_NOT_EMPTY = 1, VORN_PROPERTY_EXISTS = 2 };
/* Why get_properties_for is asked. */
enum {
    VORN_PROPERTIES_FOR_DEBUG = 0,
    VORN_PROPERTIES_FOR_ARRAY_CAST = 1,
    VORN_PROPERTIES_FOR_SERIALIZE = 2,
    VORN_PROPERTIES_FOR_VAR_EXPORT = 3,
    VORN_PROPERTIES_FOR_JSON = 4
};

/* Three words of the run-time cache: class, offset (slot distance, or dynamic position), typed property or null. May be null. */
typedef void** vorn_property_cache;

struct vorn_object_handlers {
    int64_t offset; /* from the start of the memory block to the object's head */
    void (*free_obj)(vorn_object* object);
    void (*dtor_obj)(vorn_object* object);
    vorn_object* (*clone_obj)(vorn_object* object);
    qval* (*read_property)(vorn_object* object, vorn_string* name, int mode, void** cache, qval* buffer);
    qval* (*write_property)(vorn_object* object, vorn_string* name, qval* value, void** cache);
    qval* (*read_dimension)(vorn_object* object, qval* offset, int mode, qval* buffer);
    void (*write_dimension)(vorn_object* object, qval* offset, qval* value); /* offset null: append */
    qval* (*get_property_ptr_ptr)(vorn_object* object, vorn_string* name, int mode, void** cache);
    int (*has_property)(vorn_object* object, vorn_string* name, int check, void** cache);
    void (*unset_property)(vorn_object* object, vorn_string* name, void** cache);
    int (*has_dimension)(vorn_object* object, qval* offset, int check_empty);
    void (*unset_dimension)(vorn_object* object, qval* offset);
    vorn_array* (*get_properties)(vorn_object* object);
    vorn_function* (*get_method)(vorn_object** object, vorn_string* name, const qval* lower_case_key);
    vorn_function* (*get_constructor)(vorn_object* object);
    vorn_string* (*get_class_name)(const vorn_object* object);
    int (*cast_object)(vorn_object* object, qval* result, int type); /* 0 or -1 */
    int (*count_elements)(vorn_object* object, int64_t* count);
    vorn_array* (*get_debug_info)(vorn_object* object, int* is_temp);
    int (*get_closure)(vorn_object* object, vorn_class_entry** scope, vorn_function** function, vorn_object** this_object, bool check_only);
    vorn_array* (*get_gc)(vorn_object* object, qval** slots, int* count);
    int (*do_operation)(uint8_t opcode, qval* result, qval* first, qval* second);
    int (*compare)(qval* first, qval* second);
    vorn_array* (*get_properties_for)(vorn_object* object, int purpose);
};
VORN_ASSERT_LAYOUT(sizeof(vorn_object_handlers) == 25 * 8);
VORN_API const vorn_object_handlers std_object_handlers;

typedef struct vorn_objects_store {
    vorn_object** object_buckets; /* a word with its low bit set is a free handle: the next free one * 2 + 1 */
    uint32_t top;
    uint32_t size;
    int32_t free_list_head;
} vorn_objects_store;

/* --- Iteration */

typedef struct vorn_object_iterator_funcs {
    void (*dtor)(vorn_object_iterator* iterator);
    int (*valid)(vorn_object_iterator* iterator); /* 0 while there is an element, -1 at the end */
    qval* (*get_current_data)(vorn_object_iterator* iterator);
    void (*get_current_key)(vorn_object_iterator* iterator, qval* key); /* may be null: the position counter is the key */
    void (*move_forward)(vorn_object_iterator* iterator);
    void (*rewind)(vorn_object_iterator* iterator); /* may be null */
    void (*invalidate_current)(vorn_object_iterator* iterator); /* may be null */
    vorn_array* (*get_gc)(vorn_object_iterator* iterator, qval** slots, int* count); /* may be null */
} vorn_object_iterator_funcs;

struct vorn_object_iterator {
    vorn_object std;
    qval data; /* what is iterated, with a reference */
    const vorn_object_iterator_funcs* funcs;
    uint64_t index;
};

/* --- Classes */

enum {
    VORN_CLASS_INTERFACE = 0x1,
    VORN_CLASS_TRAIT = 0x2,
    VORN_CLASS_ANONYMOUS = 0x4,
    VORN_CLASS_LINKED = 0x8,
    VORN_CLASS_IMPLICIT_ABSTRACT = 0x10,
    VORN_CLASS_FINAL = 0x20,
    VORN_CLASS_EXPLICIT_ABSTRACT = 0x40,
    VORN_CLASS_IMMUTABLE = 0x80,
    VORN_CLASS_HAS_TYPED_PROPERTIES = 0x100,
    VORN_CLASS_TOP_LEVEL = 0x200,
    VORN_CLASS_PRELOADED = 0x400,
    VORN_CLASS_USE_GUARDS = 0x800,
    VORN_CLASS_CONSTANTS_UPDATED = 0x1000,
    VORN_CLASS_NO_DYNAMIC_PROPERTIES = 0x2000,
    VORN_CLASS_HAS_STATIC_IN_METHODS = 0x4000,
    VORN_CLASS_REUSE_GET_ITERATOR = 0x10000,
    VORN_CLASS_RESOLVED_PARENT = 0x20000,
    VORN_CLASS_RESOLVED_INTERFACES = 0x40000,
    VORN_CLASS_UNRESOLVED_VARIANCE = 0x80000,
    VORN_CLASS_NEARLY_LINKED = 0x100000,
    VORN_CLASS_HAS_UNLINKED_USES = 0x200000,
    VORN_CLASS_NOT_INSTANTIABLE = 0x53, /* interface, trait, or abstract in either way */
};

struct vorn_property_info {
    uint32_t offset; /* instance: distance of the slot from the object; static: index of the static slot */
    uint32_t flags;
    vorn_string* name; /* mangled: the key in property tables */
    vorn_string* doc_comment;
    vorn_array* attributes;
    vorn_class_entry* ce;
    vorn_type type;
};
static inline uint32_t vorn_property_slot_index(const vorn_property_info* info) { return (info->offset - 40) / sizeof(qval); }
static inline qval* vorn_property_slot(vorn_object* object, uint32_t offset) { return (qval*)((char*)object + offset); }

typedef struct vorn_class_constant {
    qval value; /* access flags in access_flags */
    vorn_string* doc_comment;
    vorn_array* attributes;
    vorn_class_entry* ce;
} vorn_class_constant;

typedef struct vorn_class_name {
    vorn_string* name;
    vorn_string* lc_name;
} vorn_class_name;

typedef struct vorn_trait_method_reference {
    vorn_string* method_name;
    vorn_string* class_name; /* null when the rule names no trait */
} vorn_trait_method_reference;

typedef struct vorn_trait_precedence {
    vorn_trait_method_reference trait_method;
    uint32_t num_excludes;
    vorn_string* exclude_class_names[1];
} vorn_trait_precedence;

typedef struct vorn_trait_alias {
    vorn_trait_method_reference trait_method;
    vorn_string* alias;
    uint32_t modifiers;
} vorn_trait_alias;

/* Cached methods of a class that implements Iterator or IteratorAggregate. */
typedef struct vorn_class_iterator_funcs {
    vorn_function* new_iterator;
    vorn_function* valid;
    vorn_function* current;
    vorn_function* key;
    vorn_function* next;
    vorn_function* rewind;
} vorn_class_iterator_funcs;

enum { VORN_INTERNAL_CLASS = 1, VORN_USER_CLASS = 2 };

struct vorn_class_entry {
    uint8_t type;
    uint32_t object_shape; /* bytes << 8 | size class of its objects' memory; 0 until known, and for objects that are not plain */
    vorn_string* name;
    union {
        vorn_class_entry* parent; /* with VORN_CLASS_RESOLVED_PARENT */
        vorn_string* parent_name;
    };
    int32_t refcount;
    uint32_t ce_flags;

    int32_t default_properties_count;
    int32_t default_static_members_count;
    qval* default_properties_table;
    qval* default_static_members_table;
    qval** static_members_ptr; /* map pointer */
    vorn_array function_table; /* lower-case name -> vorn_function* */
    vorn_array properties_info; /* plain name -> vorn_property_info* */
    vorn_array constants_table; /* name -> vorn_class_constant* */
    vorn_property_info** property_slot_table; /* slot number -> info */

    vorn_function* constructor;
    vorn_function* destructor;
    vorn_function* clone;
    vorn_function* get;
    vorn_function* set;
    vorn_function* unset;
    vorn_function* isset;
    vorn_function* call;
    vorn_function* callstatic;
    vorn_function* tostring;
    vorn_function* debuginfo;
    vorn_function* serialize_func; /* __serialize */
    vorn_function* unserialize_func; /* __unserialize */

    vorn_class_iterator_funcs* iterator_funcs;
    union {
        vorn_object* (*create_object)(vorn_class_entry* ce);
        int (*interface_gets_implemented)(vorn_class_entry* interface, vorn_class_entry* ce); /* interfaces; 0 or -1 */
    };
    vorn_object_iterator* (*get_iterator)(vorn_class_entry* ce, qval* object, int by_ref);
    vorn_function* (*get_static_method)(vorn_class_entry* ce, vorn_string* method);
    int (*serialize)(qval* object, unsigned char** buffer, size_t* length, void* data);
    int (*unserialize)(qval* object, vorn_class_entry* ce, const unsigned char* buffer, size_t length, void* data);

    uint32_t num_interfaces;
    uint32_t num_traits;
    union {
        vorn_class_entry** interfaces; /* with VORN_CLASS_RESOLVED_INTERFACES */
        vorn_class_name* interface_names;
    };
    vorn_class_name* trait_names;
    vorn_trait_alias** trait_aliases; /* ends with null */
    vorn_trait_precedence** trait_precedences; /* ends with null */
    vorn_array* attributes;

    union {
        struct {
            vorn_string* filename;
            uint32_t line_start;
            uint32_t line_end;
            vorn_string* doc_comment;
        } user;
        struct {
            const struct vorn_function_entry* builtin_functions;
            vorn_module_entry* module;
        } internal;
    } info;
};

/* Whether `ancestor` is `ce` or stands in its chain of parents, where interfaces never do. */
static inline bool vorn_is_descendant(const vorn_class_entry* ce, const vorn_class_entry* ancestor)
{
    while (ce && ce != ancestor) ce = ce->parent;
    return ce;
}
