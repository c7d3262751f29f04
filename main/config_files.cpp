/* The configuration files: found, read into one table at process start, and looked up there by every directive that is registered.

   Later text wins: what the front end seeds, the main file, the files of the scan folders, the front end's own text. Sections that begin with
   PATH or HOST hold settings for one directory tree or one host; they wait in tables of their own. Streams do not exist yet, so files are
   read with the C library. */
#include <dirent.h>
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <initializer_list>

#include "Vorn/api/ini.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/language/ini.h"
#include "Vorn/language/source.h"
#include "main/config_files.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/globals.h"
#include "main/path_text.h"
#include "main/paths.h"
#include "main/sapi.h"
#include "main/services.h"

char *qel_ini_opened_path, *qel_ini_scanned_path, *qel_ini_scanned_files;
bool qel_config_has_errors;

namespace {

vorn_array configuration;
vorn_llist modules, engine_extensions; // of char*, in the order of the files
bool has_path_sections, has_host_sections;

/// Where the parser's entries go.
struct destination {
    vorn_array* table;
    vorn_array* section = nullptr; // of a PATH or HOST section
};

bool is(const vorn_string* text, const char* word) { return strcasecmp(text->val, word) == 0 && text->len == strlen(word); }

/// The process keeps the value: a string from the system allocator, unless it is interned.
void keep(qval* target, qval* value)
{
    vorn_string* text = qval_get_string(value);
    if (vorn_string_is_interned(text))
        qval_set_string(target, text);
    else {
        qval_set_new_string(target, vorn_string_init(text->val, text->len, true));
        vorn_string_release(text);
    }
}

vorn_array* nested_table(vorn_array* table, const char* name, size_t length)
{
    qval* found = vorn_hash_str_find(table, name, length);
    if (found && found->type == QVAL_TYPE_ARRAY) return found->arr;
    auto* nested = static_cast<vorn_array*>(__vorn_malloc(sizeof(vorn_array)));
    _vorn_hash_init(nested, 8, config_qval_dtor, true);
    qval cell;
    qval_set_array(&cell, nested);
    return vorn_hash_str_update(table, name, length, &cell)->arr;
}

void open_section(destination& target, const vorn_string* header)
{
    target.section = nullptr;
    const bool is_path = strncasecmp(header->val, VORN_LITERAL("PATH")) == 0, is_host = strncasecmp(header->val, VORN_LITERAL("HOST")) == 0;
    if (!is_path && !is_host) return;
    const char *start = header->val + 4, *end = header->val + header->len;
    while (end > start && (end[-1] == '/' || end[-1] == '\\')) end--;
    while (start < end && (*start == '=' || *start == ' ' || *start == '\t')) start++;
    char* name = _estrndup(start, size_t(end - start));
    if (is_host)
        for (char* c = name; *c; c++) *c = vorn_tolower_ascii(*c);
    (is_path ? has_path_sections : has_host_sections) = true;
    target.section = nested_table(target.table, name, size_t(end - start));
    _efree(name);
}

bool is_integer(const vorn_string* text)
{
    size_t i = text->val[0] == '-' && text->len > 1;
    for (; i < text->len; i++)
        if (text->val[i] < '0' || text->val[i] > '9') return false;
    return text->len > 0;
}

void store_element(vorn_array* table, const vorn_string* name, qval* value, qval* offset)
{
    vorn_array* elements = nested_table(table, name->val, name->len);
    qval cell;
    keep(&cell, value);
    if (!offset || offset->type != QVAL_TYPE_STRING || !offset->str->len)
        vorn_hash_next_index_insert(elements, &cell);
    else if (is_integer(offset->str))
        vorn_hash_index_update(elements, uint64_t(strtoll(offset->str->val, nullptr, 10)), &cell);
    else
        vorn_hash_str_update(elements, offset->str->val, offset->str->len, &cell);
}

void take_entry(qval* key, qval* value, qval* offset, int type, void* argument)
{
    auto& target = *static_cast<destination*>(argument);
    if (type == VORN_INI_PARSER_SECTION) {
        open_section(target, key->str);
        return;
    }
    if (!value) return;
    vorn_array* table = target.section ? target.section : target.table;
    if (type == VORN_INI_PARSER_POP_ENTRY) {
        store_element(table, key->str, value, offset);
        return;
    }
    vorn_llist* list = is(key->str, "extension") ? &modules : is(key->str, "vorn_extension") ? &engine_extensions : nullptr;
    if (list && table == &configuration) {
        char* name = _estrdup(value->type == QVAL_TYPE_STRING ? value->str->val : "");
        vorn_llist_add_element(list, &name);
        return;
    }
    qval cell;
    keep(&cell, value);
    vorn_hash_str_update(table, key->str->val, key->str->len, &cell);
}

bool parse(FILE* file, const char* path, vorn_array* table)
{
    destination target = { table };
    vorn_file_handle handle;
    vorn_stream_init_fp(&handle, file, path);
    on_bailout close_it([=] { fclose(file); });
    return vorn_parse_ini_file(&handle, true, VORN_INI_SCANNER_NORMAL, take_entry, &target) == 0;
}

/// What goes into the configuration itself.
bool parse_configuration(FILE* file, const char* path)
{
    const bool parsed = parse(file, path, &configuration);
    if (!parsed) qel_config_has_errors = true;
    return parsed;
}

bool is_file(const char* path)
{
    struct stat status;
    return stat(path, &status) == 0 && S_ISREG(status.st_mode);
}
bool exists_and_is_no_folder(const char* path)
{
    struct stat status;
    return stat(path, &status) == 0 && !S_ISDIR(status.st_mode);
}

// --- The main file

void add_folder(smart_str* path, const char* folder, size_t length)
{
    if (smart_str_length(path)) smart_str_appendc(path, ':');
    smart_str_appendl(path, folder, length);
}

vorn_string* search_path(const char* variable)
{
    smart_str path = {};
    if (sapi_module.ini_path_override) {
        smart_str_appends(&path, sapi_module.ini_path_override);
        return smart_str_extract(&path);
    }
    if (variable && *variable) add_folder(&path, variable, strlen(variable));
    if (!sapi_module.ini_ignore_cwd) add_folder(&path, ".", 1);
    const char* slash = core_globals.qel_binary ? strrchr(core_globals.qel_binary, '/') : nullptr;
    if (slash) add_folder(&path, core_globals.qel_binary, size_t(slash - core_globals.qel_binary));
    add_folder(&path, qel_config_file_path, strlen(qel_config_file_path));
    return smart_str_extract(&path);
}

FILE* open_for_reading(const char* path, char* opened_path)
{
    FILE* file = fopen(path, "r");
    if (file && !expand_filepath(path, opened_path)) qel_strlcpy(opened_path, path, VORN_MAX_PATH);
    return file;
}

FILE* search(const char* folders, const char* filename, char* opened_path)
{
    for (path_list list(folders); list.next();) {
        char path[VORN_MAX_PATH];
        if (list.entry.empty() || !join_path(path, list.entry, filename) || !is_file(path)) continue;
        if (FILE* file = open_for_reading(path, opened_path)) return file;
    }
    return nullptr;
}

/// Nothing has to be there when it is only searched for, but somebody has named this.
void complain_about(const char* named)
{
    const int error = errno;
    for (path_list list(named); list.next();) {
        char folder[VORN_MAX_PATH];
        if (join_path(folder, list.entry, "") && access(folder, X_OK) == 0) return;
    }
    fprintf(stderr, "QEL:  Unable to read the configuration file %s: %s\n", named, strerror(error));
    qel_config_has_errors = true;
}

FILE* open_main_file(char* opened_path)
{
    const char* variable = getenv("QELRC");
    if (sapi_module.ini_ignore && !sapi_module.ini_path_override) return nullptr;
    const char* direct = sapi_module.ini_path_override ? sapi_module.ini_path_override : variable;
    if (direct && *direct) {
        if (exists_and_is_no_folder(direct))
            if (FILE* file = open_for_reading(direct, opened_path)) return file;
        complain_about(direct);
    }
    const string_ref folders(search_path(variable));
    char filename[256];
    ap_qel_snprintf(filename, sizeof filename, "qel-%s.ini", sapi_module.name);
    FILE* file = search(folders->val, filename, opened_path);
    if (!file) file = search(folders->val, "qel.ini", opened_path);
    return file;
}

void read_main_file()
{
    char path[VORN_MAX_PATH];
    FILE* file = open_main_file(path);
    if (!file) return;
    parse_configuration(file, path);
    qval cell;
    qval_set_new_string(&cell, vorn_string_init(path, strlen(path), true));
    vorn_hash_str_update(&configuration, VORN_LITERAL("cfg_file_path"), &cell);
    qel_ini_opened_path = vorn_strndup(path, strlen(path));
}

// --- The scan folders

int has_ini_ending(const dirent* entry)
{
    const char* ending = strrchr(entry->d_name, '.');
    return ending && strcmp(ending, ".ini") == 0;
}

void read_folder(const char* folder, smart_str* parsed)
{
    dirent** entries;
    const int count = scandir(folder, &entries, has_ini_ending, alphasort);
    if (count < 0) return;
    for (int i = 0; i < count; i++) {
        char path[VORN_MAX_PATH];
        const bool fits = join_path(path, folder, entries[i]->d_name);
        free(entries[i]);
        FILE* file = fits && is_file(path) ? fopen(path, "r") : nullptr;
        if (!file || !parse_configuration(file, path)) continue;
        if (smart_str_length(parsed)) smart_str_appends(parsed, ",\n");
        smart_str_appends(parsed, path);
    }
    free(entries);
}

void read_scan_folders()
{
    char compiled_in[VORN_MAX_PATH];
    join_path(compiled_in, qel_config_file_path, "conf.d");
    const char* folders = getenv("QEL_INI_SCAN_DIR");
    if (!folders) folders = compiled_in;
    if (sapi_module.ini_ignore || !*folders) return;
    qel_ini_scanned_path = vorn_strndup(folders, strlen(folders));
    smart_str parsed = {};
    for (path_list list(folders); list.next();) {
        char* name = list.entry.empty() ? _estrdup(compiled_in) : _estrndup(list.entry.data(), list.entry.size());
        read_folder(name, &parsed);
        _efree(name);
    }
    if (!smart_str_length(&parsed)) return;
    smart_str_appendc(&parsed, '\n');
    qel_ini_scanned_files = vorn_strndup(parsed.s->val, parsed.s->len);
    smart_str_free(&parsed);
}

/// The front end's own settings, a line each.
void read_settings(const char* text)
{
    destination target = { &configuration };
    if (vorn_parse_ini_string(text, true, VORN_INI_SCANNER_NORMAL, take_entry, &target) != 0) qel_config_has_errors = true;
}

// --- Engine extensions

void* open_extension(const char* folder, const char* name, const char* ending, char** path, char** error)
{
    vorn_spprintf(path, 0, "%s%s%s%s", folder, slash_after(folder), name, ending);
    return qel_load_shlib(*path, error);
}

void load_engine_extension(const char* name)
{
    if (*name == '/') {
        vorn_load_extension(name);
        return;
    }
    const char* folder = vorn_ini_string(VORN_LITERAL("extension_dir"), 0);
    if (!folder) folder = "";
    char *path, *error, *second_path, *second_error;
    if (void* handle = open_extension(folder, name, "", &path, &error)) {
        vorn_load_extension_handle(handle, path);
        _efree(path);
        return;
    }
    if (void* handle = open_extension(folder, name, ".so", &second_path, &second_error))
        vorn_load_extension_handle(handle, second_path);
    else {
        vorn_error(E_CORE_WARNING, "Failed loading Vorn extension '%s' (tried: %s (%s), %s (%s))", name, path, error, second_path, second_error);
        _efree(second_error);
    }
    _efree(path);
    _efree(error);
    _efree(second_path);
}

void free_name(void* element) { _efree(*static_cast<char**>(element)); }

void apply_section(const char* name, size_t length)
{
    qval* section = vorn_hash_str_find(&configuration, name, length);
    if (section && section->type == QVAL_TYPE_ARRAY) qel_ini_activate_config(section->arr, VORN_INI_SYSTEM, VORN_INI_STAGE_ACTIVATE);
}

} // namespace

void config_qval_dtor(qval* value)
{
    if (value->type == QVAL_TYPE_ARRAY) {
        vorn_hash_destroy(value->arr);
        free(value->arr);
    } else if (value->type == QVAL_TYPE_STRING)
        vorn_string_release(value->str);
}

int qel_init_config()
{
    _vorn_hash_init(&configuration, 8, config_qval_dtor, true);
    if (sapi_module.ini_defaults) sapi_module.ini_defaults(&configuration);
    vorn_llist_init(&modules, sizeof(char*), free_name, false);
    vorn_llist_init(&engine_extensions, sizeof(char*), free_name, false);
    read_main_file();
    read_scan_folders();
    if (sapi_module.ini_entries) read_settings(sapi_module.ini_entries);
    return 0;
}

void qel_shutdown_config()
{
    vorn_hash_destroy(&configuration);
    for (char** text : { &qel_ini_opened_path, &qel_ini_scanned_path, &qel_ini_scanned_files }) {
        free(*text);
        *text = nullptr;
    }
}

void qel_ini_register_extensions()
{
    vorn_llist_apply(&engine_extensions, [](void* element) { load_engine_extension(*static_cast<char**>(element)); });
    vorn_llist_apply(&modules, [](void* element) { qel_load_extension(*static_cast<char**>(element), VORN_MODULE_PERSISTENT, 0); });
    vorn_llist_destroy(&engine_extensions);
    vorn_llist_destroy(&modules);
}

vorn_array* qel_ini_get_configuration_hash() { return &configuration; }

int qel_parse_user_ini_file(const char* directory, const char* filename, vorn_array* table)
{
    char path[VORN_MAX_PATH];
    FILE* file = join_path(path, directory, filename) && is_file(path) ? fopen(path, "r") : nullptr;
    return file && parse(file, path, table) ? 0 : -1;
}

void qel_ini_activate_config(vorn_array* table, int modify_level, int stage)
{
    for (vorn_element entry : elements(table))
        if (entry.key && entry.val.type == QVAL_TYPE_STRING) vorn_alter_ini_entry_ex(entry.key, entry.val.str, modify_level, stage, false);
}

int qel_ini_has_per_dir_config() { return has_path_sections; }
int qel_ini_has_per_host_config() { return has_host_sections; }

void qel_ini_activate_per_dir_config(const char* path, size_t length)
{
    if (!has_path_sections || !path || !length || length > VORN_MAX_PATH) return;
    for (size_t i = 1; i < length; i++)
        if (path[i] == '/') apply_section(path, i);
}

void qel_ini_activate_per_host_config(const char* host, size_t length)
{
    if (has_host_sections && host && length) apply_section(host, length);
}

qval* cfg_get_entry(const char* name, size_t length)
{
    if (length && !name[length - 1]) length--; // some count the final NUL
    return vorn_hash_str_find(&configuration, name, length);
}
qval* cfg_get_entry_ex(vorn_string* name) { return vorn_hash_find(&configuration, name); }

int cfg_get_long(const char* name, int64_t* result)
{
    qval* value = cfg_get_entry(name, strlen(name));
    *result = value ? qval_get_long(value) : 0;
    return value ? 0 : -1;
}

int cfg_get_double(const char* name, double* result)
{
    qval* value = cfg_get_entry(name, strlen(name));
    *result = value ? qval_get_double(value) : 0;
    return value ? 0 : -1;
}

int cfg_get_string(const char* name, char** result)
{
    qval* value = cfg_get_entry(name, strlen(name));
    *result = value && value->type == QVAL_TYPE_STRING ? value->str->val : nullptr;
    return value ? 0 : -1;
}
