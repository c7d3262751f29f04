/* The settings of sessions. Most of them refuse to change while a session is active, and after the headers are out. */
#include <stdlib.h>
#include <strings.h>

#include "Vorn/api/ini.h"
#include "Vorn/base/convert.h"
#include "ext/session/running_session.h"
#include "main/folders.h"
#include "main/globals.h"
#include "main/paths.h"
#include "main/sapi.h"

using namespace sessions;

bool sessions::limits_save_path;

namespace {

/// Settings get their old values back when the request ends; nothing may stop or report that.
bool is_restoring(int stage) { return stage == VORN_INI_STAGE_DEACTIVATE; }

bool is_locked_by_session(int stage)
{
    if (!is_active() || is_restoring(stage)) return false;
    qel_error_docref(nullptr, E_WARNING, "Session ini settings cannot be changed when a session is active");
    return true;
}
bool is_locked_by_headers(int stage)
{
    if (!sapi_globals.headers_sent || is_restoring(stage)) return false;
    qel_error_docref(nullptr, E_WARNING, "Session ini settings cannot be changed after headers have already been sent");
    return true;
}
bool is_locked(int stage) { return is_locked_by_session(stage) || is_locked_by_headers(stage); }

using handler = vorn_ini_on_modify;

template <handler Store> int unless_locked(vorn_ini_entry* entry, vorn_string* value, void* arg1, void* arg2, void* arg3, int stage)
{
    return is_locked(stage) ? -1 : Store(entry, value, arg1, arg2, arg3, stage);
}
/// Asks in the other order, which shows in the warning.
template <handler Store> int unless_headers_sent(vorn_ini_entry* entry, vorn_string* value, void* arg1, void* arg2, void* arg3, int stage)
{
    return is_locked_by_headers(stage) || is_locked_by_session(stage) ? -1 : Store(entry, value, arg1, arg2, arg3, stage);
}

/// Scripts and the files of a folder are warned; in the server's own configuration a fault is fatal.
int refuse(int level, const char* format, const char* value)
{
    if (level) qel_error_docref(nullptr, level, format, value);
    return -1;
}

int set_save_path(vorn_ini_entry* entry, vorn_string* value, void* arg1, void* arg2, void* arg3, int stage)
{
    const bool is_of_request = stage == VORN_INI_STAGE_RUNTIME || stage == VORN_INI_STAGE_PERDIR_FILE;
    if (value && is_of_request) {
        if (strlen(value->val) != value->len) return -1;
        const char* folder = value->val; // behind "depth;" and "mode;"
        for (int part = 0; part < 2; part++)
            if (const char* separator = strchr(folder, ';')) folder = separator + 1;
        if (core_globals.open_basedir && *core_globals.open_basedir && *folder && qel_check_open_basedir(folder) != 0) return -1;
    }
    sessions::limits_save_path = is_of_request;
    return OnUpdateString(entry, value, arg1, arg2, arg3, stage);
}

int set_name(vorn_ini_entry* entry, vorn_string* value, void* arg1, void* arg2, void* arg3, int stage)
{
    if (!value || !value->len || _is_numeric_string_ex(value->val, value->len, nullptr, nullptr, false, nullptr, nullptr)) {
        const bool is_warning = stage & (VORN_INI_STAGE_STARTUP | VORN_INI_STAGE_ACTIVATE | VORN_INI_STAGE_RUNTIME);
        return refuse(is_restoring(stage) ? 0
                : is_warning              ? E_WARNING
                                          : E_ERROR,
            "session.name \"%s\" cannot be numeric or empty", value ? value->val : "");
    }
    return OnUpdateStringUnempty(entry, value, arg1, arg2, arg3, stage);
}

/// How an unknown handler or serializer is reported; 0: not at all.
int level_of_unknown(int stage) { return stage == VORN_INI_STAGE_RUNTIME ? E_WARNING : is_restoring(stage) ? 0 : E_ERROR; }

int set_save_handler(vorn_ini_entry*, vorn_string* value, void*, void*, void*, int stage)
{
    const ps_module* found = value ? _qel_find_ps_module(value->val) : nullptr;
    if (!found && core_globals.modules_activated)
        return refuse(level_of_unknown(stage), "Session save handler \"%s\" cannot be found", value ? value->val : "");
    if (found == &user_handler && !ps_globals.handler_being_set)
        return refuse(stage == VORN_INI_STAGE_RUNTIME ? E_WARNING : E_ERROR, "Session save handler \"%s\" cannot be set by ini_set()", "user");
    ps_globals.previous_handler = ps_globals.handler;
    ps_globals.handler = found;
    return 0;
}

int set_serializer(vorn_ini_entry*, vorn_string* value, void*, void*, void*, int stage)
{
    const ps_serializer* found = value ? _qel_find_ps_serializer(value->val) : nullptr;
    if (!found && core_globals.modules_activated)
        return refuse(level_of_unknown(stage), "Serialization handler \"%s\" cannot be found", value ? value->val : "");
    ps_globals.serializer = found;
    return 0;
}

int set_cookie_lifetime(vorn_ini_entry* entry, vorn_string* value, void* arg1, void* arg2, void* arg3, int stage)
{
    if (value && strtoll(value->val, nullptr, 10) < 0) return refuse(E_WARNING, "CookieLifetime cannot be negative", "");
    return OnUpdateLongGEZero(entry, value, arg1, arg2, arg3, stage);
}

int set_trans_sid(vorn_ini_entry*, vorn_string* value, void*, void*, void*, int)
{
    ps_globals.use_trans_sid = value && (strcasecmp(value->val, "on") == 0 || strtoll(value->val, nullptr, 10) != 0);
    return 0;
}

template <int64_t Minimum, int64_t Maximum> int set_number_between(vorn_ini_entry* entry, vorn_string* value, void* arg1, void* arg2, void*, int)
{
    char* end = nullptr;
    const int64_t number = value ? strtoll(value->val, &end, 10) : 0;
    if (!value || end == value->val || *end || number < Minimum || number > Maximum) {
        qel_error_docref(nullptr, E_WARNING, "session.configuration \"%s\" must be between %d and %d", entry->name->val, int(Minimum), int(Maximum));
        return -1;
    }
    *reinterpret_cast<int64_t*>(static_cast<char*>(arg2) + reinterpret_cast<uintptr_t>(arg1)) = number;
    return 0;
}

int set_progress_frequency(vorn_ini_entry*, vorn_string* value, void*, void*, void*, int)
{
    const int64_t number = value ? vorn_atol(value->val, value->len) : 0;
    if (number < 0) return refuse(E_WARNING, "session.upload_progress.freq must be greater than or equal to 0", "");
    const bool is_percentage = value && value->len && value->val[value->len - 1] == '%';
    if (is_percentage && number > 100) return refuse(E_WARNING, "session.upload_progress.freq must be less than or equal to 100%%", "");
    ps_globals.upload_progress_freq = is_percentage ? -number : number;
    return 0;
}

constexpr uint8_t per_folder = VORN_INI_PERDIR | VORN_INI_SYSTEM;

} // namespace

#define FIELD(name, value, modifiable, handler, member) VORN_INI_FIELD("session." name, value, modifiable, handler, member, ps_globals)
#define SWITCH(name, value, modifiable, member) VORN_INI_BOOLEAN("session." name, value, modifiable, member, ps_globals)
#define OWN(name, value, handler) VORN_INI_ROW("session." name, value, VORN_INI_ALL, handler, nullptr)

const vorn_ini_entry_def sessions::settings[] = {
    FIELD("save_path", QEL_SESSION_DIR, VORN_INI_ALL, unless_locked<set_save_path>, save_path),
    FIELD("name", "QELSESSID", VORN_INI_ALL, unless_locked<set_name>, name),
    OWN("save_handler", "files", unless_locked<set_save_handler>),
    SWITCH("auto_start", "0", per_folder, auto_start),
    FIELD("gc_probability", "1", VORN_INI_ALL, unless_locked<OnUpdateLong>, gc_probability),
    FIELD("gc_divisor", "100", VORN_INI_ALL, unless_locked<OnUpdateLong>, gc_divisor),
    FIELD("gc_maxlifetime", "1440", VORN_INI_ALL, unless_locked<OnUpdateLong>, gc_maxlifetime),
    OWN("serialize_handler", "qel", unless_locked<set_serializer>),
    FIELD("cookie_lifetime", "0", VORN_INI_ALL, unless_locked<set_cookie_lifetime>, cookie_lifetime),
    FIELD("cookie_path", "/", VORN_INI_ALL, unless_locked<OnUpdateString>, cookie_path),
    FIELD("cookie_domain", "", VORN_INI_ALL, unless_locked<OnUpdateString>, cookie_domain),
    FIELD("cookie_secure", "0", VORN_INI_ALL, unless_headers_sent<OnUpdateBool>, cookie_secure),
    FIELD("cookie_httponly", "0", VORN_INI_ALL, unless_headers_sent<OnUpdateBool>, cookie_httponly),
    FIELD("cookie_samesite", "", VORN_INI_ALL, OnUpdateString, cookie_samesite),
    FIELD("use_cookies", "1", VORN_INI_ALL, unless_headers_sent<OnUpdateBool>, use_cookies),
    FIELD("use_only_cookies", "1", VORN_INI_ALL, unless_headers_sent<OnUpdateBool>, use_only_cookies),
    FIELD("use_strict_mode", "0", VORN_INI_ALL, unless_headers_sent<OnUpdateBool>, use_strict_mode),
    FIELD("referer_check", "", VORN_INI_ALL, unless_locked<OnUpdateString>, referer_check),
    FIELD("cache_limiter", "nocache", VORN_INI_ALL, unless_locked<OnUpdateString>, cache_limiter),
    FIELD("cache_expire", "180", VORN_INI_ALL, unless_locked<OnUpdateLong>, cache_expire),
    OWN("use_trans_sid", "0", unless_locked<set_trans_sid>),
    FIELD("sid_length", "32", VORN_INI_ALL, (unless_headers_sent<set_number_between<22, 256>>), sid_length),
    FIELD("sid_bits_per_character", "4", VORN_INI_ALL, (unless_headers_sent<set_number_between<4, 6>>), sid_bits_per_character),
    VORN_INI_ROW_WITH("session.lazy_write", "1", VORN_INI_ALL, unless_locked<OnUpdateBool>, vorn_ini_boolean_displayer_cb,
        reinterpret_cast<void*>(offsetof(ps_globals_record, lazy_write)), &ps_globals),
    SWITCH("upload_progress.enabled", "1", per_folder, upload_progress_enabled),
    SWITCH("upload_progress.cleanup", "1", per_folder, upload_progress_cleanup),
    FIELD("upload_progress.prefix", "upload_progress_", per_folder, OnUpdateString, upload_progress_prefix),
    FIELD("upload_progress.name", "QEL_SESSION_UPLOAD_PROGRESS", per_folder, OnUpdateString, upload_progress_name),
    VORN_INI_ROW("session.upload_progress.freq", "1%", per_folder, set_progress_frequency, nullptr),
    FIELD("upload_progress.min_freq", "1", per_folder, OnUpdateReal, upload_progress_min_freq),
    {},
};
