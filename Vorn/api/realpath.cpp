/* Canonical paths, and the cache of resolved ones.

   A path is resolved from its end: the parent first, by recursion, then the last component is put behind it. So each leading part of an
   absolute path becomes an entry of the cache, under its text as written. A link starts over with its target. */
#include <alloca.h>
#include <errno.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

#include "Vorn/api/paths.h"
#include "Vorn/base/alloc.h"

virtual_cwd_record virtual_cwd_globals;

namespace {

constexpr int longest = VORN_MAX_PATH - 1, most_links = 32;

// --- The cache

uint64_t hash(const char* path, size_t length)
{
    uint64_t key = 2166136261u;
    for (size_t i = 0; i < length; i++) key = key * 16777619 ^ uint64_t(int64_t(static_cast<signed char>(path[i])));
    return key;
}

realpath_cache_entry** bucket_of(uint64_t key) { return &virtual_cwd_globals.buckets[key % REALPATH_CACHE_BUCKETS]; }

int64_t charge_of(size_t length, size_t resolved_length, bool shared)
{
    return int64_t(sizeof(realpath_cache_entry) + length + 1 + (shared ? 0 : resolved_length + 1));
}

void remove(realpath_cache_entry** place)
{
    realpath_cache_entry* entry = *place;
    *place = entry->next;
    virtual_cwd_globals.cache_bytes -= charge_of(entry->path_len, entry->realpath_len, entry->realpath == entry->path);
    free(entry);
}

bool matches(const realpath_cache_entry* entry, uint64_t key, const char* path, size_t length)
{
    return entry->key == key && entry->path_len == length && memcmp(entry->path, path, length) == 0;
}

void add_to_cache(const char* path, size_t length, const char* resolved, size_t resolved_length, bool is_dir, int64_t now)
{
    const bool shared = length == resolved_length && memcmp(path, resolved, length) == 0;
    const int64_t charge = charge_of(length, resolved_length, shared);
    if (virtual_cwd_globals.cache_bytes + charge > virtual_cwd_globals.cache_limit) return;
    auto* entry = static_cast<realpath_cache_entry*>(malloc(size_t(charge)));
    if (!entry) return;
    entry->key = hash(path, length);
    entry->path = entry->realpath = reinterpret_cast<char*>(entry + 1);
    memcpy(entry->path, path, length);
    entry->path[length] = 0;
    if (!shared) {
        entry->realpath += length + 1;
        memcpy(entry->realpath, resolved, resolved_length);
        entry->realpath[resolved_length] = 0;
    }
    entry->path_len = uint16_t(length);
    entry->realpath_len = uint16_t(resolved_length);
    entry->is_dir = is_dir;
    entry->expires = now + virtual_cwd_globals.cache_ttl;
    realpath_cache_entry** bucket = bucket_of(entry->key);
    entry->next = *bucket;
    *bucket = entry;
    virtual_cwd_globals.cache_bytes += charge;
}

// --- Resolving

/// One resolution, in place in a buffer of VORN_MAX_PATH bytes. Results are lengths of the text there; -1 is failure.
struct walk {
    char* path;
    int start; // what is never removed: 1, or 0 for a path that stays relative
    int64_t now; // 0: the clock has not been read; -1: nothing expires
    int links = 0;
    bool missing = false; // some part does not exist and was kept as text

    [[gnu::noinline]] int resolve(int length, int mode, bool need_dir, bool* is_dir);

private:
    int resolve_prefix(char* text, int length, int mode, bool need_dir, bool* is_dir);
    int resolve_component(char* text, int component, int length, int mode, bool need_dir, bool* is_dir);
    int strip_last(int length);
    [[gnu::noinline]] int follow(const char* text, int component, int mode, bool need_dir, bool* is_dir);
};

/// The recursion reads a copy of the text, one for all levels: a path can have two thousand of them.
int walk::resolve(int length, int mode, bool need_dir, bool* is_dir)
{
    auto* text = static_cast<char*>(alloca(size_t(length) + 1));
    memcpy(text, path, size_t(length));
    text[length] = 0;
    return resolve_prefix(text, length, mode, need_dir, is_dir);
}

/// ".." behind a resolved parent. A relative path keeps those that lead out of it.
int walk::strip_last(int length)
{
    if (length <= start) {
        if (start || length < 0) return length;
        memcpy(path, "..", 2);
        return 2;
    }
    int end = length - 1;
    while (end > start && path[end] != '/') end--;
    const int last = end > 0 ? end + 1 : 0;
    if (start || length - last != 2 || memcmp(path + last, "..", 2) != 0) return end;
    if (length + 3 > longest) return -1;
    memcpy(path + length, "/..", 3);
    return length + 3;
}

/// The link `text`, whose last component begins at `component`.
int walk::follow(const char* text, int component, int mode, bool need_dir, bool* is_dir)
{
    char target[VORN_MAX_PATH];
    const int length = ++links > most_links ? -1 : int(readlink(text, target, sizeof target - 1));
    if (length < 0) return -1;
    if (*target != '/') {
        if (component + length >= longest) return -1;
        memcpy(path, text, size_t(component));
        memcpy(path + component, target, size_t(length));
        return resolve(component + length, mode, need_dir, is_dir);
    }
    memcpy(path, target, size_t(length));
    const int outer_start = start;
    start = 1;
    const int result = resolve(length, mode, need_dir, is_dir);
    start = outer_start;
    return result;
}

int walk::resolve_prefix(char* text, int length, int mode, bool need_dir, bool* is_dir)
{
    *is_dir = true;
    int component; // where the last one begins
    for (;; length = component - 1) {
        if (length <= start) return start;
        component = length;
        while (component > start && text[component - 1] != '/') component--;
        const bool is_dot = component + 1 == length && text[component] == '.';
        if (component < length && !is_dot) break;
        if (component == 0) return start;
        need_dir = true;
    }
    if (component + 2 == length && text[component] == '.' && text[component + 1] == '.') {
        if (component > start + 1) {
            bool parent_is_dir;
            return strip_last(resolve_prefix(text, component - 1, mode, true, &parent_is_dir));
        }
        if (start) return start;
        memcpy(path, text, size_t(length));
        return length;
    }
    const char behind = text[length];
    text[length] = 0;
    const int result = resolve_component(text, component, length, mode, need_dir, is_dir);
    text[length] = behind;
    return result;
}

int walk::resolve_component(char* text, int component, int length, int mode, bool need_dir, bool* is_dir)
{
    bool exists = mode != PATH_MODE_LEXICAL;
    const bool cached = exists && start && virtual_cwd_globals.cache_limit;
    if (cached) {
        if (!now) now = time(nullptr);
        if (const realpath_cache_entry* entry = realpath_cache_lookup(text, size_t(length), now)) {
            *is_dir = entry->is_dir;
            if (need_dir && !entry->is_dir) return -1;
            memcpy(path, entry->realpath, size_t(entry->realpath_len) + 1);
            return entry->realpath_len;
        }
    }
    struct stat status;
    if (exists && lstat(text, &status) != 0) {
        if (mode == PATH_MODE_STRICT) return -1;
        exists = false;
        missing = true;
    }
    int result;
    if (exists && S_ISLNK(status.st_mode)) {
        const bool missing_before = missing;
        missing = false;
        result = follow(text, component, mode, need_dir, is_dir);
        if (result < 0) return -1;
        exists = !missing; // a link into nowhere must not be remembered as a path that resolves
        missing |= missing_before;
    } else {
        *is_dir = exists && S_ISDIR(status.st_mode);
        if (exists && need_dir && !*is_dir) return -1;
        int parent = start;
        if (component > start + 1) {
            bool parent_is_dir;
            parent = resolve_prefix(text, component - 1, exists ? PATH_MODE_LENIENT : mode, true, &parent_is_dir);
            if (parent > start) path[parent++] = '/';
        }
        result = parent + length - component;
        if (parent < 0 || result >= longest) return -1;
        memcpy(path + parent, text + component, size_t(length - component));
    }
    if (cached && exists) add_to_cache(text, size_t(length), path, size_t(result), *is_dir, now);
    return result;
}

int fail(int error)
{
    errno = error;
    return 1;
}

void install(virtual_cwd_state* state, const char* path, size_t length)
{
    state->path = static_cast<char*>(_erealloc(state->path, length + 1));
    memcpy(state->path, path, length + 1);
    state->length = length;
}

} // namespace

int virtual_file_ex(virtual_cwd_state* state, const char* path, virtual_verify_path verify, int mode)
{
    char resolved[VORN_MAX_PATH];
    size_t length = strlen(path);
    int start = 1;
    if (!length || length >= size_t(longest)) return fail(EINVAL);
    if (*path == '/' || !state->length) {
        memcpy(resolved, path, length + 1);
        start = *path == '/';
    } else {
        if (state->length + length + 1 >= size_t(longest)) return fail(ENAMETOOLONG);
        size_t used = state->length;
        memcpy(resolved, state->path, used);
        if (resolved[used - 1] != '/') resolved[used++] = '/';
        memcpy(resolved + used, path, length + 1);
        length += used;
    }
    const bool keep_slash = mode != PATH_MODE_STRICT && resolved[length - 1] == '/';
    bool is_dir;
    walk way = { resolved, start, virtual_cwd_globals.cache_ttl ? 0 : -1 };
    int result = way.resolve(int(length), mode, false, &is_dir);
    if (result < 0) return fail(ENOENT);
    if (!start && !result) resolved[result++] = '.';
    if (keep_slash && resolved[result - 1] != '/') {
        if (result >= longest) return -1;
        resolved[result++] = '/';
    }
    resolved[result] = 0;

    if (!verify) {
        install(state, resolved, size_t(result));
        return 0;
    }
    const virtual_cwd_state old = *state;
    state->path = nullptr;
    install(state, resolved, size_t(result));
    const bool accepted = verify(state) == 0;
    _efree(accepted ? old.path : state->path);
    if (!accepted) *state = old;
    return accepted ? 0 : 1;
}

char* tsrm_realpath(const char* path, char* buffer)
{
    char here[VORN_MAX_PATH];
    if (!*path) path = "."; // relative like any other
    if (*path == '/' || !getcwd(here, sizeof here)) *here = 0;
    virtual_cwd_state state = { nullptr, strlen(here) };
    if (state.length) state.path = _estrdup(here);
    char* result = nullptr;
    if (virtual_file_ex(&state, path, nullptr, PATH_MODE_STRICT) == 0) {
        if (!buffer) return state.path;
        result = static_cast<char*>(memcpy(buffer, state.path, state.length + 1));
    }
    const int error = errno;
    if (state.path) _efree(state.path);
    errno = error;
    return result;
}

// --- The cache as others see it

realpath_cache_entry* realpath_cache_lookup(const char* path, size_t length, int64_t now)
{
    const uint64_t key = hash(path, length);
    for (realpath_cache_entry** place = bucket_of(key); *place;) {
        if (virtual_cwd_globals.cache_ttl && (*place)->expires < now)
            remove(place);
        else if (matches(*place, key, path, length))
            return *place;
        else
            place = &(*place)->next;
    }
    return nullptr;
}

void realpath_cache_del(const char* path, size_t length)
{
    const uint64_t key = hash(path, length);
    realpath_cache_entry** place = bucket_of(key);
    while (*place && !matches(*place, key, path, length)) place = &(*place)->next;
    if (*place) remove(place);
}

void realpath_cache_clean()
{
    for (realpath_cache_entry*& bucket : virtual_cwd_globals.buckets)
        while (bucket) remove(&bucket);
    virtual_cwd_globals.cache_bytes = 0;
}

int64_t realpath_cache_size() { return virtual_cwd_globals.cache_bytes; }
int64_t realpath_cache_max_buckets() { return REALPATH_CACHE_BUCKETS; }
realpath_cache_entry** realpath_cache_get_buckets() { return virtual_cwd_globals.buckets; }
