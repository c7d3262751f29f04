/* Which file a path means: absolute paths, the search along the include path, the script that a request names. */
#include "main/paths.h"

#include <errno.h>
#include <fcntl.h>
#include <pwd.h>
#include <stdlib.h>
#include <strings.h>
#include <unistd.h>

#include <string_view>

#include "Vorn/api/classes.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/print.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/language/source.h"
#include "main/directives.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/globals.h"
#include "main/path_text.h"
#include "main/sapi.h"
#include "main/streams/stream.h"

namespace {

bool can_be_read(const char* path)
{
    const int descriptor = open(path, O_RDONLY | O_CLOEXEC);
    if (descriptor >= 0) close(descriptor);
    return descriptor >= 0;
}

// --- The include path

/// The real path of a local file, or the URL as it is when something answers there; null otherwise.
vorn_string* find_file(const char* path)
{
    char resolved[VORN_MAX_PATH];
    if (scheme_length(path)) {
        const char* for_open = path;
        qel_stream_wrapper* wrapper = qel_stream_locate_url_wrapper(path, &for_open, QEL_OPEN_FOR_INCLUDE);
        if (!wrapper) return nullptr;
        if (wrapper != &qel_plain_files_wrapper) {
            qel_stream_statbuf status;
            const bool found = wrapper->wops->url_stat && wrapper->wops->url_stat(wrapper, path, 0, &status, nullptr) == 0;
            return found && !executor_globals.exception ? vorn_string_from_text(path) : nullptr;
        }
        path = for_open;
    }
    if (!tsrm_realpath(path, resolved)) return nullptr;
    // The warning of whoever tries to open it must not tell where links lead.
    return vorn_string_from_text(qel_check_open_basedir_ex(resolved, false) == 0 ? resolved : path);
}

vorn_string* find_in_folder(std::string_view folder, const char* name)
{
    char path[VORN_MAX_PATH];
    return join_path(path, folder, name) ? find_file(path) : nullptr;
}

// --- The script of a request

/// "/~name/rest" in the public folder of that user.
char* script_of_user(const char* uri)
{
    const char* rest = strchr(uri, '/');
    if (!rest) return nullptr;
    char* name = _estrndup(uri, size_t(rest - uri));
    const passwd* user = getpwnam(name);
    _efree(name);
    if (!user || !user->pw_dir) return nullptr;
    char* path;
    vorn_spprintf(&path, 0, "%s/%s/%s", user->pw_dir, core_globals.user_dir, rest + 1);
    return path;
}

/// A new text, or null when the translated path holds.
char* script_of_request()
{
    const char *uri = sapi_globals.request.request_uri, *root = core_globals.doc_root;
    if (!uri || leads_upwards(uri)) return nullptr;
    if (core_globals.user_dir && *core_globals.user_dir && strncmp(uri, VORN_LITERAL("/~")) == 0) return script_of_user(uri + 2);
    if (!root || *root != '/') return nullptr;
    char* path;
    const bool has_slash = root[strlen(root) - 1] == '/' || *uri == '/';
    vorn_spprintf(&path, 0, "%s%s%s", root, has_slash ? "" : "/", root[strlen(root) - 1] == '/' && *uri == '/' ? uri + 1 : uri);
    return path;
}

void set_translated_path(char* path)
{
    char* old = sapi_globals.request.path_translated;
    sapi_globals.request.path_translated = path;
    if (old) _efree(old);
}

} // namespace

int qel_is_stored(int fd)
{
    const int second = fcntl(fd, F_DUPFD_CLOEXEC, 0);
    return second < 0 || close(second) == 0;
}

char* expand_filepath(const char* path, char* buffer) { return expand_filepath_ex(path, buffer, nullptr, 0); }

char* expand_filepath_ex(const char* path, char* buffer, const char* relative_to, size_t relative_to_length)
{
    return expand_filepath_with_mode(path, buffer, relative_to, relative_to_length, PATH_MODE_LENIENT);
}

char* expand_filepath_with_mode(const char* path, char* buffer, const char* relative_to, size_t relative_to_length, int mode)
{
    if (!*path) return nullptr;
    char base[VORN_MAX_PATH] = "";
    if (*path != '/') {
        if (relative_to) {
            if (relative_to_length >= sizeof base) return nullptr;
            memcpy(base, relative_to, relative_to_length);
            base[relative_to_length] = 0;
        } else if (!getcwd(base, sizeof base)) {
            *base = 0; // the folder is gone; its files may still be reached
            const size_t length = strlen(path);
            if (length < VORN_MAX_PATH && can_be_read(path))
                return buffer ? static_cast<char*>(memcpy(buffer, path, length + 1)) : _estrndup(path, length);
        }
    }
    virtual_cwd_state state = { _estrdup(base), strlen(base) };
    char* result = nullptr;
    if (virtual_file_ex(&state, path, nullptr, mode) == 0) {
        if (!buffer) return state.path;
        result = static_cast<char*>(memcpy(buffer, state.path, state.length + 1));
    }
    const int error = errno;
    _efree(state.path);
    errno = error;
    return result;
}

vorn_string* qel_resolve_path(const char* filename, size_t length, const char* include_path)
{
    if (!filename || strlen(filename) != length) return nullptr;
    if (const size_t scheme = scheme_length(filename)) {
        const char* path = filename + scheme + 3;
        if (scheme != 4 || strncasecmp(filename, VORN_LITERAL("file")) != 0) return nullptr;
        return find_file(strncasecmp(path, VORN_LITERAL("localhost/")) == 0 ? path + 9 : path);
    }
    const bool has_place = *filename == '/' || strncmp(filename, VORN_LITERAL("./")) == 0 || strncmp(filename, VORN_LITERAL("../")) == 0;
    if (has_place || !include_path || !*include_path) return find_file(filename);
    for (path_list list(include_path); list.next();) {
        if (list.entry.empty()) continue;
        if (vorn_string* found = find_in_folder(list.entry, filename)) return found;
        if (executor_globals.exception) return nullptr;
    }
    const vorn_string* script = vorn_get_executed_filename_ex();
    const char* slash = script ? strrchr(script->val, '/') : nullptr;
    return slash ? find_in_folder({ script->val, size_t(slash - script->val) }, filename) : nullptr;
}

int qel_fopen_primary_script(vorn_file_handle* handle)
{
    *handle = {};
    if (char* path = script_of_request()) set_translated_path(path);
    const char* filename = sapi_globals.request.path_translated;
    vorn_string* resolved = filename ? vorn_resolve_path(filename, strlen(filename)) : nullptr;
    if (resolved) {
        vorn_string_release(resolved);
        temporarily silent(core_globals.display_errors, false);
        if (vorn_stream_open(filename, handle) == 0) {
            handle->primary_script = true;
            return 0;
        }
    }
    const int error = errno;
    set_translated_path(nullptr); // nobody takes it for a script that runs
    errno = error;
    return -1;
}

char* qel_strip_url_passwd(char* text)
{
    constexpr std::string_view mask = "...";
    size_t place = 0;
    while (const char* scheme_end = strstr(text + place, "://")) {
        // As URLs are read: the last "@" before the path ends the password, and the first ":" begins it.
        const char* start = scheme_end + 3;
        place = size_t(start - text);
        const char* end = static_cast<const char*>(memrchr(start, '@', strcspn(start, "/?#")));
        const char* colon = end ? static_cast<const char*>(memchr(start, ':', size_t(end - start))) : nullptr;
        if (!colon) continue;
        place = size_t(colon + 1 - text);
        const size_t length = size_t(end - colon) - 1, rest = strlen(end) + 1;
        if (length < mask.size()) text = static_cast<char*>(_erealloc(text, place + mask.size() + rest));
        memmove(text + place + mask.size(), text + place + length, rest);
        memcpy(text + place, mask.data(), mask.size());
    }
    return text;
}
