/* "glob://": the files that match a pattern, as a folder. Each entry is the name of a match without its folder; the folder of the last
   one read is _qel_glob_stream_get_path. */
#include <glob.h>
#include <string.h>
#include <strings.h>

#include "main/format.h"
#include "main/paths.h"
#include "main/streams/stream.h"

namespace {

struct glob_data {
    glob_t matches;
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
    auto* entry = reinterpret_cast<qel_stream_dirent*>(buffer);
    if (count != sizeof *entry || data->next >= data->matches.gl_pathc) return -1;
    qel_strlcpy(entry->d_name, split(data, data->matches.gl_pathv[data->next++]), sizeof entry->d_name);
    return sizeof *entry;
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

qel_stream* open_pattern(qel_stream_wrapper*, const char* url, const char* mode, int options, vorn_string** opened_path, qel_stream_context*)
{
    const char* pattern = strncmp(url, "glob://", 7) == 0 ? url + 7 : url;
    if (opened_path) *opened_path = vorn_string_from_text(pattern);
    if (!(options & QEL_OPEN_DISABLE_OPEN_BASEDIR) && qel_check_open_basedir(pattern) != 0) return nullptr;
    auto* data = static_cast<glob_data*>(_ecalloc(1, sizeof(glob_data)));
    const int status = glob(pattern, 0, nullptr, &data->matches);
    if (status != 0 && status != GLOB_NOMATCH) {
        _efree(data);
        return nullptr;
    }
    const char* slash = strrchr(pattern, '/');
    const char* name = slash ? slash + 1 : pattern;
    data->pattern_length = strlen(name);
    data->pattern = _estrndup(name, data->pattern_length);
    split(data, data->matches.gl_pathc ? data->matches.gl_pathv[0] : pattern);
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
    return int(data->matches.gl_pathc);
}
