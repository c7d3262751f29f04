/* Sessions for other modules: starting and ending them, $_SESSION, and the registries of save handlers and serializers.

   A save handler stores a session's data under its id; a serializer turns $_SESSION into that data and back. Both are found by name, letter
   case aside. The functions that return an int give 0, or -1 for failure. Most of this can run script code. */
#pragma once

#include <sys/types.h>

#include "Vorn/api/module.h"

enum { QEL_SESSION_DISABLED = 0, QEL_SESSION_NONE = 1, QEL_SESSION_ACTIVE = 2 };

/* `data` is the address of ps_globals.handler_data, where `open` leaves what the handler needs until `close`. */
typedef struct ps_module {
    const char* name;
    int (*open)(void** data, const char* save_path, const char* session_name);
    int (*close)(void** data);
    int (*read)(void** data, vorn_string* id, vorn_string** value, int64_t max_lifetime); /* the caller owns the value; it may stay null */
    int (*write)(void** data, vorn_string* id, vorn_string* value, int64_t max_lifetime);
    int (*destroy)(void** data, vorn_string* id);
    int64_t (*gc)(void** data, int64_t max_lifetime, int64_t* count); /* the count, or -1 */
    vorn_string* (*create_sid)(void** data); /* a new string, or null */
    int (*validate_sid)(void** data, vorn_string* id); /* 0: there is such a session. May be null, like the next one */
    int (*update_timestamp)(void** data, vorn_string* id, vorn_string* value, int64_t max_lifetime);
} ps_module;

typedef struct ps_serializer {
    const char* name;
    vorn_string* (*encode)(void); /* null: there is nothing to store, or it failed */
    int (*decode)(const char* bytes, size_t length);
} ps_serializer;

typedef struct upload_progress_state upload_progress_state;

/* The order in which the script's own callbacks are kept. */
enum {
    PS_USER_OPEN,
    PS_USER_CLOSE,
    PS_USER_READ,
    PS_USER_WRITE,
    PS_USER_DESTROY,
    PS_USER_GC,
    PS_USER_CREATE_SID,
    PS_USER_VALIDATE_SID,
    PS_USER_UPDATE_TIMESTAMP,
    PS_USER_CALLBACKS,
};

/* Texts belong to the settings of the same names. */
typedef struct ps_globals_record {
    char* save_path;
    char* name;
    vorn_string* id; /* owned */
    char* referer_check;
    char* cache_limiter;
    int64_t cookie_lifetime;
    char* cookie_path;
    char* cookie_domain;
    uint8_t cookie_secure;
    uint8_t cookie_httponly;
    char* cookie_samesite;
    const ps_module* handler;
    const ps_module* previous_handler; /* from before the last change; SessionHandler stands for it */
    void* handler_data;
    int32_t status; /* QEL_SESSION_… */
    int64_t gc_probability;
    int64_t gc_divisor;
    int64_t gc_maxlifetime;
    int32_t module_number;
    int64_t cache_expire; /* minutes */
    qval user_callbacks[PS_USER_CALLBACKS];
    int32_t user_handler_open;
    int32_t parent_handler_open; /* SessionHandler::open has run, close has not */
    const ps_serializer* serializer;
    qval session_vars_ref; /* a reference that the global $_SESSION shares, or undefined */
    uint8_t auto_start;
    uint8_t use_cookies;
    uint8_t use_only_cookies;
    uint8_t use_trans_sid;
    int64_t sid_length;
    int64_t sid_bits_per_character;
    int32_t cookie_pending; /* the client does not know the id yet */
    int32_t sid_constant_wanted;
    upload_progress_state* upload_progress;
    uint8_t upload_progress_enabled;
    uint8_t upload_progress_cleanup;
    char* upload_progress_prefix;
    char* upload_progress_name;
    int64_t upload_progress_freq; /* bytes, or a percentage below zero */
    double upload_progress_min_freq;
    uint8_t use_strict_mode;
    uint8_t lazy_write;
    uint8_t in_user_callback;
    uint8_t handler_being_set;
    vorn_string* read_data; /* kept with `lazy_write`, to know whether anything changed */
} ps_globals_record;
VORN_API ps_globals_record ps_globals;

/* For a server that runs as root: makes the folder where the sessions of a user's scripts will lie, before others take its name. */
VORN_API void qel_session_make_folder(uid_t user, gid_t group);

/* --- The running session */
VORN_API int qel_session_start(void);
VORN_API int qel_session_flush(int write); /* ends it; -1 also when it could not be written */
VORN_API int qel_session_destroy(void); /* its stored data, too */
VORN_API int qel_session_reset_id(void); /* tells the client about the id */
/* The URL with the session's id in it when ids travel in URLs: 1, else 0. */
VORN_API int session_adapt_url(const char* url, size_t length, char** new_url, size_t* new_length);

/* --- $_SESSION. These do nothing, and find nothing, when it is no array. */
VORN_API void qel_add_session_var(vorn_string* name);
VORN_API qval* qel_set_session_var(vorn_string* name, qval* value, void* unused); /* takes over the value when it is stored */
VORN_API qval* qel_get_session_var(vorn_string* name);

/* --- Save handlers and serializers. Registered records are kept by address. */
VORN_API int qel_session_register_module(const ps_module* handler);
VORN_API const ps_module* _qel_find_ps_module(const char* name);
VORN_API int qel_session_register_serializer(const char* name, vorn_string* (*encode)(void), int (*decode)(const char* bytes, size_t length));
VORN_API const ps_serializer* _qel_find_ps_serializer(const char* name);

/* Ready-made parts of save handlers. */
VORN_API vorn_string* qel_session_create_id(void** data); /* null with an exception pending */
VORN_API int qel_session_valid_key(const char* key);
VORN_API int qel_session_validate_sid(void** data, vorn_string* id); /* every id will do */
VORN_API int qel_session_update_timestamp(void** data, vorn_string* id, vorn_string* value, int64_t max_lifetime); /* does nothing */

VORN_API vorn_class_entry* qel_session_class_entry;
VORN_API vorn_class_entry* qel_session_iface_entry;
VORN_API vorn_class_entry* qel_session_id_iface_entry;
VORN_API vorn_class_entry* qel_session_update_timestamp_iface_entry;
