/* The running session: what the files of the module offer each other. */
#pragma once

#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/string.h"
#include "ext/session/session.h"
#include "main/errors.h"
#include "main/sapi.h"

namespace sessions {

/// Whether the running request has chosen the folder of the session files. Then open_basedir holds whenever they are opened, too.
extern bool limits_save_path;

/// Handlers and callbacks run script code, which can end the session: the id in use is held meanwhile.
inline string_ref held_id() { return string_ref(ps_globals.id ? vorn_string_hold(ps_globals.id) : vorn_empty_string); }

/// Takes over the new string.
inline void replace_string(vorn_string*& place, vorn_string* string) { vorn_string_release_if_any(std::exchange(place, string)); }

inline bool is_active() { return ps_globals.status == QEL_SESSION_ACTIVE; }

inline bool is_set(const char* text) { return text && *text; }

/// As a script's ini_set() does; `name` goes without its "session.". False when it is refused.
bool change_setting(std::string_view name, vorn_string* value);
/// True after a warning "… cannot be changed when a session is active", or "… after headers have already been sent".
bool refuse_change(const char* what);
/// The warning with the place where output began, when it is known.
void warn_headers_sent(const char* what);

// --- The running session (lifecycle.cpp)

/// The array behind $_SESSION, or null.
vorn_array* session_array();
/// The same, the session's own.
vorn_array* session_array_to_change();
void session_vars_reset();
/// Makes the value, given away, the target of $_SESSION.
void bind_session_vars(qval* value);

/// Opens the storage and reads the data; at a start the headers for caches go out, too.
int session_activate(bool is_start = false);
int session_abort_active();
int64_t session_run_gc(bool immediate);
void session_globals_release();
void session_request_start(bool auto_start);
/// 0 or -1. Closing one that is not open does nothing.
int open_handler();
void close_handler();
/// The warning that the data could not be stored, unless an exception says more. `by_callbacks`: the script's own were to do it.
void warn_of_failed_write(bool by_callbacks);

// --- Ids and headers (identity.cpp, cache_limiter.cpp)

/// What the client sent under the session's name, which request variables spell their way; null: nothing.
qval* sent_value(const vorn_array* variables);
vorn_string* create_sid();
void send_cache_limiter();

// --- Serializers (serializers.cpp)

/// Null when nothing is to be stored. `failed` tells that the data could not be encoded, with or without a warning: what is stored then
/// has to stay.
vorn_string* session_encode_vars(bool* failed);
int session_decode_vars(vorn_string* data);
void forget_foreign_serializers();

// --- Save handlers

extern const ps_module files_handler;
/// Whether there can be a file for the id.
bool files_can_hold(void** data, const vorn_string* id);
/// Whether the folder of all of them cannot be found or entered at the moment. Nobody can tell then which ids there are.
bool files_are_away(void** data);
extern const ps_module user_handler;
extern const ps_module* ps_module_registry[32];
extern ps_serializer ps_serializer_registry[33];
void register_handler_classes();

// --- Upload progress (upload_progress.cpp)

void install_upload_hook();
void remove_upload_hook();

// --- Tables of the module

extern const vorn_ini_entry_def settings[];
extern const vorn_function_entry lifecycle_functions[], identity_functions[], serializer_functions[], handler_functions[];

} // namespace sessions
