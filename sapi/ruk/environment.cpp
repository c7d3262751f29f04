/* The environment of workers, and the titles that process listings show.

   The kernel lets listings read the memory of the argument words and, right behind it, of the environment. A title is written over both, so the
   environment moves away first. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "sapi/ruk/ruk.h"

extern char** environ;

namespace {

struct {
    char* start; // null: no titles
    size_t size;
} title;

constexpr char title_prefix[] = "qel-ruk: ";
constexpr size_t prefix_length = sizeof title_prefix - 1;

/// "$NAME" becomes what the master's environment has there.
void resolve(ruk_conf_pair* entry)
{
    if (*entry->value != '$') return;
    const char* value = getenv(entry->value + 1);
    free(std::exchange(entry->value, strdup(value ? value : "")));
}

void measure_title()
{
    char* end = nullptr;
    for (char** strings : { ruk_globals.argv, environ }) {
        for (char** string = strings; string && *string; string++) {
            if (!title.start) title.start = *string;
            if (!end || *string == end + 1) end = *string + strlen(*string);
        }
    }
    title.size = end - title.start;
}

bool move_environment()
{
    if (!environ) return true;
    size_t count = 0;
    while (environ[count]) count++;
    static char** moved; // known beyond the workers' clearing of it
    moved = static_cast<char**>(malloc((count + 1) * sizeof(char*)));
    if (!moved) return false;
    for (size_t i = 0; i < count; i++) moved[i] = strdup(environ[i]);
    moved[count] = nullptr;
    environ = moved;
    return true;
}

void set_title_of(const char* format, const char* name)
{
    char text[1024];
    snprintf(text, sizeof text, format, name);
    ruk_set_title(text);
}

} // namespace

int ruk_env_prepare()
{
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next) {
        for (ruk_conf_pair* entry = pool->config->env; entry; entry = entry->next) {
            resolve(entry);
            // What the file says wins over what was found out.
            if (!strcmp(entry->key, "USER")) free(std::exchange(pool->user, nullptr));
            if (!strcmp(entry->key, "HOME")) free(std::exchange(pool->home, nullptr));
        }
    }
    measure_title();
    if (!move_environment()) return -1;
    set_title_of("master process (%s)", ruk_globals.config_path);
    return 0;
}

int ruk_env_apply(ruk_pool* pool)
{
    set_title_of("pool %s", pool->config->name);
    if (pool->config->clear_env) clearenv();
    for (ruk_conf_pair* entry = pool->config->env; entry; entry = entry->next) setenv(entry->key, entry->value, 1);
    if (pool->user) setenv("USER", pool->user, 1);
    if (pool->home) setenv("HOME", pool->home, 1);
    return 0;
}

void ruk_set_title(const char* text)
{
    if (!title.start || title.size <= 12) return;
    memset(title.start, 0, title.size);
    memcpy(title.start, title_prefix, std::min(prefix_length, title.size - 2));
    memcpy(title.start + prefix_length, text, std::min(strlen(text), title.size - prefix_length - 2));
    ruk_globals.argv[1] = nullptr;
}
