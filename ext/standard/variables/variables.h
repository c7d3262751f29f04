/* What the variable functions offer to other modules: dumping, serialization, and objects whose class is not there. */
#pragma once

#include "Vorn/base/smart_str.h"
#include "ext/standard/basic_globals.h"

/* --- Hooks for the module */
int var_minit(int type, int module_number);
int assert_minit(int type, int module_number);
int assert_mshutdown(int type, int module_number);
int assert_rshutdown(int type, int module_number);

/* --- Dumping. `level` is 1 for a value of its own, and 2 more for what it contains. Can run script code. */
VORN_API void qel_var_dump(qval* value, int level);
VORN_API void qel_debug_qval_dump(qval* value, int level);
VORN_API void qel_var_export(qval* value, int level);
VORN_API void qel_var_export_ex(qval* value, int level, smart_str* text);

/* --- Serialization. A state numbers the values of one text: init, any number of calls, destroy. Runs script code. */

VORN_API qel_var_serialize_state* qel_var_serialize_init(void);
VORN_API void qel_var_serialize_destroy(qel_var_serialize_state* state);
VORN_API void qel_var_serialize(smart_str* text, qval* value, qel_var_serialize_state** state);

VORN_API qel_var_unserialize_state* qel_var_unserialize_init(void);
/* Runs what was put off until everything is read: __wakeup and __unserialize. */
VORN_API void qel_var_unserialize_destroy(qel_var_unserialize_state* state);
/* Reads one value; 1, or 0 with the cursor at the fault. `value` must stay where it is until the state is destroyed, or be replaced
   with var_replace; a failed read can leave a value there, too, which the caller releases. */
VORN_API int qel_var_unserialize(qval* value, const unsigned char** cursor, const unsigned char* end, qel_var_unserialize_state** state);
/* All of unserialize(); `options` may be null, `function_name` stands in messages about them. */
VORN_API void qel_unserialize_with_options(qval* result, const char* text, size_t length, vorn_array* options, const char* function_name);

/* A cell that lives as long as the state; null without a state. */
VORN_API qval* var_tmp_var(qel_var_unserialize_state** state);
/* Keeps a counted value alive as long as the state. */
VORN_API void var_push_dtor(qel_var_unserialize_state** state, qval* value);
VORN_API void var_replace(qel_var_unserialize_state** state, qval* old_place, qval* new_place);
VORN_API void var_destroy(qel_var_unserialize_state** state);

/* Lower-case names as keys; null: every class. The state borrows the table. */
VORN_API vorn_array* qel_var_unserialize_get_allowed_classes(qel_var_unserialize_state* state);
VORN_API void qel_var_unserialize_set_allowed_classes(qel_var_unserialize_state* state, vorn_array* classes);
VORN_API int64_t qel_var_unserialize_get_max_depth(qel_var_unserialize_state* state);
VORN_API void qel_var_unserialize_set_max_depth(qel_var_unserialize_state* state, int64_t depth);
VORN_API int64_t qel_var_unserialize_get_cur_depth(qel_var_unserialize_state* state);
VORN_API void qel_var_unserialize_set_cur_depth(qel_var_unserialize_state* state, int64_t depth);

/* --- Objects whose class was not there when they were read. They keep its name, and refuse to be used. */
#define QEL_INCOMPLETE_CLASS "__QEL_Incomplete_Class"
#define QEL_INCOMPLETE_CLASS_NAME_PROPERTY "__QEL_Incomplete_Class_Name"
VORN_API vorn_class_entry* qel_ce_incomplete_class;
VORN_API vorn_class_entry* qel_register_incomplete_class(void);
/* Held for the caller; null when the object stores none. */
VORN_API vorn_string* qel_lookup_class_name(vorn_object* object);
VORN_API void qel_store_class_name(vorn_object* object, vorn_string* name);
/* What the class has written by itself, in a record of its own kind. */
typedef struct qel_incomplete_payload {
    vorn_string* text; /* null unless it is something else than one serialized value */
    qval value; /* that value; undefined, with a text or without one, when there is none */
} qel_incomplete_payload;
qel_incomplete_payload* qel_payload_of_incomplete(vorn_object* object);
