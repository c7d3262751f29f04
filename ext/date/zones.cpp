/* Which zone times are in, and the request's cache of zones. */
#include <limits.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

#include <optional>
#include <string>

#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "ext/date/date.h"
#include "ext/standard/strings/strings.h"
#include "main/config_files.h"
#include "main/errors.h"

namespace {

const horlo_tzdb* installed_database;

void warn_about_setting(const char* value)
{
    qel_error_docref(nullptr, E_WARNING, "Invalid date.timezone value '%s', we selected the timezone 'UTC' for now.", value);
}

int change_zone(vorn_ini_entry* entry, vorn_string* value, void* arg1, void* arg2, void* arg3, int stage)
{
    if (OnUpdateString(entry, value, arg1, arg2, arg3, stage) != 0) return -1;
    date_globals.ini_zone_checked = 0;
    // Earlier than at run time a script may still choose another zone, so the first use decides whether to complain.
    if (stage == VORN_INI_STAGE_RUNTIME && value && value->len) {
        date_globals.ini_zone_checked = horlo_zone_id_exists(value->val, date::zone_database());
        if (!date_globals.ini_zone_checked) warn_about_setting(value->val);
    }
    return 0;
}

/// What the computer calls its own zone: in the variable TZ, else by the file that /etc/localtime is a link to, else in /etc/timezone. Empty when
/// that is no zone here.
std::string named_system_zone(const char* variable)
{
    const auto zone_in = [](std::string name) {
        constexpr std::string_view folder = "/zoneinfo/";
        if (const size_t at = name.find(folder); at != name.npos) name.erase(0, at + folder.size());
        return horlo_zone_id_exists(name.c_str(), date::zone_database()) ? name : std::string();
    };
    if (variable) return zone_in(variable + (*variable == ':'));
    char link[PATH_MAX];
    const ssize_t length = readlink("/etc/localtime", link, sizeof link);
    std::string name = length > 0 ? zone_in({ link, size_t(length) }) : "";
    if (!name.empty()) return name;
    char word[256] = "";
    if (FILE* file = fopen("/etc/timezone", "re")) {
        if (fscanf(file, "%255s", word) != 1) *word = 0;
        fclose(file);
    }
    return zone_in(word);
}

/// A zone that has the computer's abbreviation and offset now.
const char* zone_like_local_time()
{
    static struct {
        char abbreviation[16];
        long offset;
        int is_dst;
        const char* id;
    } last;
    const time_t now = time(nullptr);
    struct tm local;
    if (!localtime_r(&now, &local) || strlen(local.tm_zone) >= sizeof last.abbreviation) return "UTC";
    if (!last.id || last.offset != local.tm_gmtoff || last.is_dst != local.tm_isdst || strcmp(last.abbreviation, local.tm_zone) != 0) {
        strcpy(last.abbreviation, local.tm_zone);
        last.offset = local.tm_gmtoff;
        last.is_dst = local.tm_isdst;
        // For the C library a mistyped name in TZ is UTC under that name: no reason to choose a zone by the offset.
        const bool is_utc = !local.tm_gmtoff && !local.tm_isdst && !horlo_find_abbreviation(local.tm_zone, -1, -1);
        last.id = is_utc ? nullptr : horlo_zone_id_for_abbr(local.tm_zone, local.tm_gmtoff, local.tm_isdst);
        if (!last.id) last.id = "UTC";
    }
    return last.id;
}

/// The computer's own zone. Its name is looked up once, and again when a script has changed TZ.
const char* system_zone()
{
    static std::optional<std::string> last_variable, name;
    const char* variable = getenv("TZ");
    if (!name || (variable ? last_variable != variable : last_variable.has_value())) {
        last_variable = variable ? std::optional<std::string>(variable) : std::nullopt;
        name = named_system_zone(variable);
    }
    return name->empty() ? zone_like_local_time() : name->c_str();
}

} // namespace

const vorn_ini_entry_def date::directives[] = {
    VORN_INI_FIELD("date.timezone", "", VORN_INI_ALL, change_zone, ini_zone, date_globals),
    VORN_INI_ROW("date.default_latitude", "31.7667", VORN_INI_ALL, nullptr, nullptr),
    VORN_INI_ROW("date.default_longitude", "35.2333", VORN_INI_ALL, nullptr, nullptr),
    VORN_INI_ROW("date.sunset_zenith", "90.833333", VORN_INI_ALL, nullptr, nullptr),
    VORN_INI_ROW("date.sunrise_zenith", "90.833333", VORN_INI_ALL, nullptr, nullptr),
    {},
};

const horlo_tzdb* date::zone_database() { return installed_database ? installed_database : horlo_system_zone_db(); }

const char* date::default_zone_name(const horlo_tzdb* database)
{
    if (date_globals.runtime_zone && *date_globals.runtime_zone) return date_globals.runtime_zone;
    const char* setting = date_globals.ini_zone;
    if (!setting) {
        // The module has not started; the configuration may be there.
        const qval* entry = cfg_get_entry("date.timezone", strlen("date.timezone"));
        if (entry && entry->type == QVAL_TYPE_STRING && entry->str->len && horlo_zone_id_exists(entry->str->val, database)) return entry->str->val;
    } else if (*setting) {
        if (!date_globals.ini_zone_checked && !horlo_zone_id_exists(setting, database)) {
            warn_about_setting(setting);
            return "UTC";
        }
        date_globals.ini_zone_checked = 1;
        return setting;
    }
    return system_zone();
}

horlo_tzinfo* date::find_zone(const char* id, const horlo_tzdb* database)
{
    vorn_array*& cache = date_globals.zone_cache;
    const size_t length = strlen(id);
    if (cache)
        if (void* known = vorn_hash_str_find_ptr(cache, id, length)) return static_cast<horlo_tzinfo*>(known);
    int error;
    horlo_tzinfo* zone = horlo_read_zone(id, database, &error);
    if (!zone) return nullptr;
    if (!cache) cache = vorn_new_table(4, [](qval* slot) { horlo_tzinfo_dtor(static_cast<horlo_tzinfo*>(slot->ptr)); });
    qval slot;
    qval_set_ptr(&slot, zone);
    vorn_hash_str_update(cache, id, length, &slot);
    return zone;
}

void date::drop_zones()
{
    if (date_globals.zone_cache) vorn_array_destroy(date_globals.zone_cache);
    date_globals.zone_cache = nullptr;
}

horlo_tzinfo* get_timezone_info()
{
    const horlo_tzdb* database = date::zone_database();
    horlo_tzinfo* zone = date::find_zone(date::default_zone_name(database), database);
    if (!zone) zone = date::find_zone("UTC", database); // the computer's zone may have no file here
    if (!zone) vorn_throw_error(nullptr, "Timezone database is corrupt. Please file a bug report as this should never happen");
    return zone;
}

void qel_date_keep_zone(const char* id)
{
    if (!id) id = date_globals.ini_zone && *date_globals.ini_zone ? date_globals.ini_zone : system_zone();
    horlo_keep_zone(id);
}

int qel_date_set_tzdb(const horlo_tzdb* database)
{
    const int order = qel_version_compare(database->version, horlo_system_zone_db()->version);
    if (order > 0) installed_database = database;
    return order;
}

// --- Functions of scripts

namespace {

bool set_default_zone(vorn_string* id)
{
    if (strlen(id->val) != id->len || !horlo_zone_id_exists(id->val, date::zone_database())) {
        qel_error_docref(nullptr, E_NOTICE, "Timezone ID '%s' is invalid", id->val);
        return false;
    }
    char* previous = date_globals.runtime_zone;
    date_globals.runtime_zone = _estrdup(id->val);
    if (previous) _efree(previous);
    return true;
}

vorn_string* get_default_zone()
{
    const horlo_tzinfo* zone = get_timezone_info();
    return zone ? vorn_string_from_text(zone->name) : nullptr;
}

const char* zone_of_abbreviation(vorn_string* abbreviation, int64_t offset, int64_t is_dst)
{
    return horlo_zone_id_for_abbr(abbreviation->val, offset, int(is_dst));
}

const char* database_version() { return date::zone_database()->version; }

} // namespace

extern constexpr vorn_function_entry zone_functions[] = {
    fn<"date_default_timezone_set(string $timezoneId): bool", set_default_zone>,
    fn<"date_default_timezone_get(): string", get_default_zone>,
    fn<"timezone_name_from_abbr(string $abbr, int $utcOffset = -1, int $isDST = -1): string|false", zone_of_abbreviation>,
    fn<"timezone_version_get(): string", database_version>,
    {},
};
