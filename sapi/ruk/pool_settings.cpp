/* Ini settings from outside of scripts: those of the pool, applied once in a new worker, and those that the web server sends with a request.

   The latter hold for that request, except that what was loaded or disabled stays so. */
#include <string.h>

#include <utility>

#include "Vorn/api/ini.h"
#include "Vorn/api/register.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/string.h"
#include "Vorn/compiler/auto_globals.h"
#include "Vorn/language/ini.h"
#include "ext/standard/core/load_module.h"
#include "main/globals.h"
#include "main/lifecycle.h"
#include "sapi/ruk/worker.h"

namespace {

char** allowed_extensions; // ends with null; null: every script is allowed

void complain(const char* option, const ruk_conf_pair* pair) { ruk_error_log(RUK_ERROR, "Unable to set %s '%s'", option, pair->key); }

void apply_list(ruk_conf_pair* pair, int mode, const char* option)
{
    for (; pair; pair = pair->next)
        if (ruk_qel_apply_setting(pair, mode) == -1) complain(option, pair);
}

bool is_extension(const ruk_conf_pair* pair) { return !strcmp(pair->key, "extension"); }

void clean_up(int, void*)
{
    qel_module_shutdown();
    sapi_shutdown();
    if (allowed_extensions) ruk_string_list_free(allowed_extensions);
    allowed_extensions = nullptr;
}

} // namespace

int ruk_qel_main_setup() { return ruk_cleanup_register(RUK_END_PARENT, clean_up, nullptr); }

int ruk_qel_apply_setting(ruk_conf_pair* pair, int mode)
{
    const char *key = pair->key, *value = pair->value;
    if (is_extension(pair) && *value) {
        qval loaded;
        qval_set_bool(&loaded, false);
        qel_dl(value, VORN_MODULE_PERSISTENT, &loaded, true);
        return loaded.type == QVAL_TYPE_TRUE;
    }
    vorn_ini_entry* entry = vorn_ini_find(key, strlen(key));
    if (!entry) return -1;

    vorn_string* text = vorn_string_init(value, strlen(value), true);
    if (entry->on_modify
        && entry->on_modify(entry, text, entry->handler_arg1, entry->handler_arg2, entry->handler_arg3, VORN_INI_STAGE_ACTIVATE) != 0) {
        vorn_string_release(text);
        return 1;
    }
    const bool disables_functions = !strcmp(key, "disable_functions"), disables_classes = !strcmp(key, "disable_classes");
    if (current_request() && !disables_functions && !disables_classes)
        vorn_ini_replace_value(entry, text); // the request's end puts the old one back, and who may change it
    else
        vorn_string_release_if_any(std::exchange(entry->value, text));
    if (mode == RUK_SETTING_SYSTEM) entry->modifiable = VORN_INI_SYSTEM;

    if (disables_functions && *value) vorn_disable_functions(value);
    if (disables_classes && *value) qel_disable_classes(value);
    return 1;
}

void ruk_qel_check_settings(const ruk_pool_conf* conf)
{
    const std::pair<const char*, const ruk_conf_pair*> lists[] = { { "qel_value", conf->qel_values }, { "qel_admin_value", conf->qel_admin_values } };
    for (const auto& [option, list] : lists)
        for (const ruk_conf_pair* pair = list; pair; pair = pair->next)
            if (is_extension(pair)) return; // only workers know its directives
    for (const auto& [option, list] : lists)
        for (const ruk_conf_pair* pair = list; pair; pair = pair->next)
            if (!vorn_ini_find(pair->key, strlen(pair->key))) complain(option, pair);
}

int ruk_qel_child_setup(ruk_pool* pool)
{
    apply_list(pool->config->qel_values, RUK_SETTING_USER, "qel_value");
    apply_list(pool->config->qel_admin_values, RUK_SETTING_SYSTEM, "qel_admin_value");
    if (pool->listen_domain == RUK_INET) fastcgi_allow_clients(pool->config->listen_allowed_clients);
    if (pool->limit_extensions) {
        allowed_extensions = pool->limit_extensions;
        pool->limit_extensions = nullptr;
    }
    return 0;
}

void fastcgi_ini_parser(qval* key, qval* value, qval*, int kind, void* mode)
{
    if (!mode || !key) return;
    const char* name = key->str->val;
    if (kind != VORN_INI_PARSER_ENTRY)
        ruk_error_log(RUK_ERROR, "Passing INI directive through FastCGI: only classic entries are allowed");
    else if (!*name)
        ruk_error_log(RUK_ERROR, "Passing INI directive through FastCGI: empty key");
    else if (!value)
        ruk_error_log(RUK_ERROR, "Passing INI directive through FastCGI: empty value for key '%s'", name);
    else {
        ruk_conf_pair pair = { nullptr, key->str->val, value->str->val };
        if (ruk_qel_apply_setting(&pair, *static_cast<int*>(mode)) == -1)
            ruk_error_log(RUK_ERROR, "Passing INI directive through FastCGI: unable to set '%s'", name);
    }
}

int ruk_qel_limit_extensions(const char* path)
{
    if (!path || !allowed_extensions) return 0;
    const size_t length = strlen(path);
    for (char** extension = allowed_extensions; *extension; extension++) {
        const size_t size = strlen(*extension);
        if (size < length && memcmp(path + length - size, *extension, size) == 0) return 0;
    }
    ruk_error_log(RUK_NOTICE, "Access to the script '%s' has been denied (see security.limit_extensions)", path);
    return 1;
}

const char* ruk_qel_find_query_key(const char* superglobal, const char* word)
{
    vorn_is_auto_global_str(superglobal, strlen(superglobal));
    qval* array = vorn_hash_str_find(&executor_globals.symbol_table, superglobal, strlen(superglobal));
    if (array && array->type == QVAL_TYPE_INDIRECT) array = array->indirect;
    if (array) array = qval_deref(array);
    if (!array || array->type != QVAL_TYPE_ARRAY) return nullptr;
    for (vorn_element entry : elements(array->arr))
        if (entry.key && strncmp(entry.key->val, word, entry.key->len) == 0) return entry.val.type == QVAL_TYPE_STRING ? entry.val.str->val : "";
    return nullptr;
}

void ruk_qel_soft_quit() { fastcgi_stop_accepting(); }
