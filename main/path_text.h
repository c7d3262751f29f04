/* Paths and URLs as plain text: putting them together and taking them apart. Nothing here asks the file system. */
#pragma once

#include <string.h>

#include <string_view>

#include "Vorn/api/paths.h"
#include "Vorn/base/characters.h"

/// What belongs between a folder and a name: nothing behind a folder that ends with its slash.
inline const char* slash_after(std::string_view folder) { return folder.ends_with('/') ? "" : "/"; }

/// Writes "folder/name". False, and an empty text, when that is too long for a path.
inline bool join_path(char (&path)[VORN_MAX_PATH], std::string_view folder, std::string_view name)
{
    const std::string_view slash = slash_after(folder);
    *path = 0;
    if (folder.size() + slash.size() + name.size() >= sizeof path) return false;
    char* end = path;
    for (const std::string_view part : { folder, slash, name }) end += part.copy(end, part.size());
    *end = 0;
    return true;
}

/// The length of "scheme" in "scheme://…", or 0.
inline size_t scheme_length(std::string_view text)
{
    size_t length = 0;
    while (length < text.size() && (ascii::is_alphanumeric(text[length]) || memchr("+-.", text[length], 3))) length++;
    return length > 1 && text.substr(length).starts_with("://") ? length : 0;
}

/// Whether one of the path's parts is "..".
inline bool leads_upwards(const char* path)
{
    for (const char* part = path; part; part = strchr(part, '/')) {
        part += *part == '/';
        if (part[0] == '.' && part[1] == '.' && (!part[2] || part[2] == '/')) return true;
    }
    return false;
}

/// The entries of a ":" list, which may be URLs: for (path_list list(text); list.next();) use(list.entry).
struct path_list {
    const char* rest; // null at the end; a ":" there has an empty entry behind it
    std::string_view entry = {};

    /// An empty list, or none, has no entry.
    explicit path_list(const char* text)
        : rest(text && *text ? text : nullptr)
    {
    }
    bool next()
    {
        if (!rest) return false;
        const size_t scheme = scheme_length(rest), start = scheme ? scheme + 3 : 0;
        entry = { rest, start + strcspn(rest + start, ":") };
        rest = rest[entry.size()] ? rest + entry.size() + 1 : nullptr;
        return true;
    }
};
