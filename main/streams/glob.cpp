/* "glob://": the files that match a pattern, as a folder. Each entry is the name of a match without its folder; the folder of the last
   one read is _qel_glob_stream_get_path. */
#include <glob.h>
#include <string.h>
#include <strings.h>

#include <utility>

#include "Vorn/base/errors.h"
#include "main/basedir.h"
#include "main/globals.h"
#include "main/paths.h"
#include "main/streams/internal.h"

namespace {

struct glob_data {
    glob_t matches;
    size_t count; // of those that may be seen, which come first
    size_t next;
    int flags;
    char* path; // the folder part of the current match
    size_t path_length;
    char* pattern; // without folders
    size_t pattern_length;
};

glob_data* data_of(const qel_stream* stream) { return static_cast<glob_data*>(stream->abstract); }

/// Remembers the folder of `match` and gives its name.
const char* split(glob_data* data, const char* match)
{
    const char* slash = strrchr(match, '/');
    const size_t length = slash ? size_t(slash - match) + (slash == match) : 0;
    if (length != data->path_length || !data->path || memcmp(data->path, match, length) != 0) {
        if (data->path) _efree(data->path);
        data->path = _estrndup(match, length);
        data->path_length = length;
    }
    return slash ? slash + 1 : match;
}

ssize_t read_match(qel_stream* stream, char* buffer, size_t count)
{
    glob_data* data = data_of(stream);
    if (count != sizeof(qel_stream_dirent)) return -1;
    return data->next < data->count ? streams::fill_entry(buffer, split(data, data->matches.gl_pathv[data->next++])) : 0;
}

int close_matches(qel_stream* stream, int)
{
    glob_data* data = data_of(stream);
    globfree(&data->matches);
    if (data->path) _efree(data->path);
    _efree(data->pattern);
    _efree(data);
    return 0;
}

int rewind_matches(qel_stream* stream, int64_t, int, int64_t* new_offset)
{
    data_of(stream)->next = 0;
    *new_offset = 0;
    return 0;
}

/// A match can lie outside of open_basedir although the pattern does not: wildcards follow links.
size_t put_allowed_first(const glob_t& matches, const char* pattern)
{
    size_t count = 0;
    for (size_t i = 0; i < matches.gl_pathc; i++)
        if (basedir::may_see(matches.gl_pathv[i], pattern)) std::swap(matches.gl_pathv[count++], matches.gl_pathv[i]);
    return count;
}

qel_stream* open_pattern(qel_stream_wrapper*, const char* url, const char* mode, int options, vorn_string** opened_path, qel_stream_context*)
{
    const char* pattern = strncmp(url, VORN_LITERAL("glob://")) == 0 ? url + 7 : url;
    if (opened_path) *opened_path = vorn_string_from_text(pattern);
    const bool anywhere = options & QEL_OPEN_DISABLE_OPEN_BASEDIR;
    if (!anywhere && qel_check_open_basedir(pattern) != 0) return nullptr;
    auto* data = static_cast<glob_data*>(_ecalloc(1, sizeof(glob_data)));
    const int status = basedir::glob(pattern, 0, &data->matches);
    if (status != 0 && status != GLOB_NOMATCH) {
        globfree(&data->matches);
        _efree(data);
        return nullptr;
    }
    on_bailout forget([=] { globfree(&data->matches); });
    data->count = anywhere ? data->matches.gl_pathc : put_allowed_first(data->matches, pattern);
    const char* slash = strrchr(pattern, '/');
    const char* name = slash ? slash + 1 : pattern;
    data->pattern_length = strlen(name);
    data->pattern = _estrndup(name, data->pattern_length);
    split(data, data->count ? data->matches.gl_pathv[0] : pattern);
    return _qel_stream_alloc(&qel_glob_stream_ops, data, nullptr, mode);
}

constexpr qel_stream_wrapper_ops glob_wrapper_ops = { .dir_opener = open_pattern, .label = "glob" };

} // namespace

const qel_stream_ops qel_glob_stream_ops = { .read = read_match, .close = close_matches, .label = "glob", .seek = rewind_matches };

qel_stream_wrapper qel_glob_stream_wrapper = { &glob_wrapper_ops, nullptr, 0 };

char* _qel_glob_stream_get_path(qel_stream* stream, size_t* length)
{
    const glob_data* data = data_of(stream);
    if (length) *length = data->path_length;
    return data->path;
}

char* _qel_glob_stream_get_pattern(qel_stream* stream, size_t* length)
{
    const glob_data* data = data_of(stream);
    if (length) *length = data->pattern_length;
    return data->pattern;
}

int _qel_glob_stream_get_count(qel_stream* stream, int* flags)
{
    const glob_data* data = data_of(stream);
    if (flags) *flags = data->flags;
    return int(data->count);
}
