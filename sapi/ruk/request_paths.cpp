/* What is to be run, from the parameters that the web server sends.

   Web servers fill SCRIPT_FILENAME, SCRIPT_NAME, PATH_INFO and PATH_TRANSLATED each in their own way. What is put right here keeps its
   incoming value in an ORIG_… parameter, so scripts see both. All texts belong to the parameter table; the proxy's prefix and the path
   information behind a script's name are cut off in place. */
#include <initializer_list>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>

#include "Vorn/api/paths.h"
#include "main/globals.h"
#include "main/path_text.h"
#include "main/sapi.h"
#include "sapi/ruk/worker.h"

namespace {

struct request_paths {
    fastcgi_request* request;
    char* script; // the path to run
    const char* name; // of the script, as a URL
    char* uri; // what the request record gets
    bool proxied;
    char *incoming_filename, *incoming_name, *incoming_info, *incoming_translated;
};

bool differs(const char* a, const char* b) { return !a || !b || strcmp(a, b) != 0; }

/// "proxy:fcgi://HOST/PATH?QUERY" becomes "/PATH".
bool strip_proxy_prefix(char* filename, const char* prefix)
{
    const size_t length = strlen(prefix);
    if (strncasecmp(filename, prefix, length) != 0) return false;
    char* path = strchr(filename + length, '/');
    if (path) memmove(filename, path, strlen(path) + 1);
    filename[strcspn(filename, "?")] = 0;
    return path;
}

/// One kind of web server repeats the script's name in PATH_INFO.
void strip_repeated_name(fastcgi_request* request)
{
    const char *software = get_parameter(request, "SERVER_SOFTWARE"), *name = get_parameter(request, "SCRIPT_NAME");
    const char* info = get_parameter(request, "PATH_INFO");
    if (!software || !name || !info || strncmp(software, VORN_LITERAL("Microsoft-IIS")) != 0 || strncmp(info, name, strlen(name)) != 0) return;
    set_parameter(request, "ORIG_PATH_INFO", info);
    info += strlen(name);
    set_parameter(request, "PATH_INFO", *info ? info : nullptr);
}

bool is_file(const char* path)
{
    struct stat status;
    return stat(path, &status) == 0 && S_ISREG(status.st_mode);
}

/// Cuts folders off the end until a file is left.
bool find_script(char* path)
{
    while (char* separator = strrchr(path, '/') ? strrchr(path, '/') : strrchr(path, '\\')) {
        *separator = 0;
        if (is_file(path)) return true;
    }
    return false;
}

void set_name(request_paths& paths, const char* name)
{
    if (paths.incoming_name) set_parameter(paths.request, "ORIG_SCRIPT_NAME", paths.incoming_name);
    paths.uri = set_parameter(paths.request, "SCRIPT_NAME", name);
}

void set_filename(request_paths& paths, const char* filename)
{
    if (paths.incoming_filename) set_parameter(paths.request, "ORIG_SCRIPT_FILENAME", paths.incoming_filename);
    paths.script = set_parameter(paths.request, "SCRIPT_FILENAME", filename);
}

/// `stripped` bytes at the end of the script's path are no part of the file's name.
void find_path_info(request_paths& paths, size_t found, size_t stripped)
{
    char* const info = paths.incoming_info;
    const size_t length = info ? strlen(info) : 0;
    char* rest;
    if (paths.proxied) {
        rest = paths.script + found;
        if (!stripped || !differs(info, rest)) return;
    } else {
        if (length <= stripped) return;
        rest = info + length - stripped;
    }
    if (info) {
        set_parameter(paths.request, "ORIG_PATH_INFO", info);
        const char first = *rest;
        *rest = 0; // what is left of the incoming information is the script's name
        if (differs(paths.incoming_name, info))
            set_name(paths, info);
        else
            paths.uri = paths.incoming_name;
        *rest = first;
    } else if (const size_t size = paths.name ? strlen(paths.name) : 0; size > stripped && !strcmp(paths.name + size - stripped, rest)) {
        char* name = strndup(paths.name, size - stripped);
        set_name(paths, name);
        free(name);
        paths.name = paths.uri;
    }
    set_parameter(paths.request, "PATH_INFO", rest);
}

/// Where the path information would lead as a path of its own.
void translate_path_info(request_paths& paths, const char* script)
{
    const char* root = get_parameter(paths.request, "DOCUMENT_ROOT");
    size_t length;
    if (root) {
        length = strlen(root);
        if (length && root[length - 1] == '/') length--;
    } else if (paths.name && strstr(script, paths.name)) {
        root = script;
        length = strlen(script) - strlen(paths.name);
    } else
        return;
    const char* info = get_parameter(paths.request, "PATH_INFO");
    char* translated;
    if (asprintf(&translated, "%.*s%s", int(length), root, info ? info : "") < 0) return;
    if (paths.incoming_translated) set_parameter(paths.request, "ORIG_PATH_TRANSLATED", paths.incoming_translated);
    set_parameter(paths.request, "PATH_TRANSLATED", translated);
    free(translated);
}

/// The path names no file: maybe one of its folders is a script, and the rest information for it.
void search_back(request_paths& paths)
{
    char* found = strdup(paths.script);
    const size_t whole = strlen(found);
    if (find_script(found)) {
        const size_t length = strlen(found);
        find_path_info(paths, length, whole - length);
        if (differs(paths.incoming_filename, found))
            set_filename(paths, found);
        else
            paths.script = paths.incoming_filename;
        translate_path_info(paths, found);
    } else {
        set_filename(paths, nullptr);
        sapi_globals.headers.http_response_code = 404;
    }
    free(found);
    if (paths.uri) return;
    if (differs(paths.incoming_name, paths.name))
        set_name(paths, paths.name);
    else
        paths.uri = paths.incoming_name;
}

void take_path(request_paths& paths, bool redirected)
{
    if (differs(paths.incoming_filename, paths.script)) set_filename(paths, paths.script);
    if (!paths.proxied && redirected) {
        if (paths.incoming_info) {
            set_parameter(paths.request, "ORIG_PATH_INFO", paths.incoming_info);
            set_parameter(paths.request, "PATH_INFO", nullptr);
        }
        if (paths.incoming_translated) {
            set_parameter(paths.request, "ORIG_PATH_TRANSLATED", paths.incoming_translated);
            set_parameter(paths.request, "PATH_TRANSLATED", nullptr);
        }
    }
    if (paths.name != paths.incoming_name)
        set_name(paths, paths.name);
    else
        paths.uri = paths.incoming_name;
}

void put_right(request_paths& paths)
{
    fastcgi_request* request = paths.request;
    const char* redirect = get_parameter(request, "REDIRECT_URL");
    if (!get_parameter(request, "DOCUMENT_ROOT") && core_globals.doc_root) set_parameter(request, "DOCUMENT_ROOT", core_globals.doc_root);
    paths.incoming_translated = get_parameter(request, "PATH_TRANSLATED");
    paths.incoming_info = get_parameter(request, "PATH_INFO");
    paths.incoming_name = get_parameter(request, "SCRIPT_NAME");
    paths.incoming_filename = get_parameter(request, "SCRIPT_FILENAME");
    paths.name = paths.incoming_name;
    if (!paths.proxied && paths.incoming_translated && redirect && strcmp(paths.incoming_translated, paths.script) != 0) {
        paths.script = paths.incoming_translated;
        paths.name = redirect;
    }
    const size_t length = strlen(paths.script);
    char real_path[VORN_MAX_PATH];
    if (length && (paths.script[length - 1] == '/' || !tsrm_realpath(paths.script, real_path)))
        search_back(paths);
    else
        take_path(paths, redirect);
}

} // namespace

void ruk_request_params_fixup(fastcgi_request* request)
{
    sapi_request_record& record = sapi_globals.request;
    record.path_translated = record.query_string = record.request_uri = nullptr;
    record.content_type = nullptr;
    record.content_length = 0;
    record.proto_num = 1000;
    record.request_method = get_parameter(request, "REQUEST_METHOD");
    sapi_globals.headers.http_response_code = 200;

    request_paths paths = { request };
    char* filename = get_parameter(request, "SCRIPT_FILENAME");
    paths.script = filename ? filename : get_parameter(request, "PATH_TRANSLATED");
    if (!paths.script) return;
    strip_repeated_name(request);
    if (filename)
        for (const char* prefix : { "proxy:fcgi://", "proxy:balancer://" }) paths.proxied |= strip_proxy_prefix(filename, prefix);

    if (ruk_cgi_globals.fix_pathinfo)
        put_right(paths);
    else {
        char *info = get_parameter(request, "PATH_INFO"), *translated = get_parameter(request, "PATH_TRANSLATED");
        paths.uri = info ? info : get_parameter(request, "SCRIPT_NAME");
        if (!ruk_cgi_globals.discard_path && translated) paths.script = translated;
    }
    record.request_uri = paths.uri;
    if (paths.script && !leads_upwards(paths.script)) record.path_translated = _estrdup(paths.script);

    const char *type = get_parameter(request, "CONTENT_TYPE"), *length = get_parameter(request, "CONTENT_LENGTH");
    record.query_string = get_parameter(request, "QUERY_STRING");
    record.content_type = type ? type : "";
    const int64_t bytes = length ? strtoll(length, nullptr, 10) : 0;
    record.content_length = bytes > 0 && bytes < INT64_MAX ? bytes : 0; // a number out of range says nothing
    qel_handle_auth_data(get_parameter(request, "HTTP_AUTHORIZATION"));
}
