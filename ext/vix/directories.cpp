/* The directory iterators: the entries of a folder, or the matches of a pattern, each with what VixFileInfo says of a file.

   The object stands on an entry itself. foreach goes through native iterators, which move that same position. */
#include <string.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/base/operators.h"
#include "ext/standard/files/files.h"
#include "ext/standard/strings/strings.h"
#include "ext/vix/file_system.h"
#include "main/errors.h"

using namespace vix;

namespace {

enum {
    CURRENT_AS_FILEINFO = 0,
    CURRENT_AS_SELF = 0x10,
    CURRENT_AS_PATHNAME = 0x20,
    CURRENT_MODE_MASK = 0xF0,
    KEY_AS_PATHNAME = 0,
    KEY_AS_FILENAME = 0x100,
    FOLLOW_SYMLINKS = 0x200,
    KEY_MODE_MASK = 0xF00,
    SKIP_DOTS = 0x1000,
    UNIX_PATHS = 0x2000,
    OTHER_MODE_MASK = 0x3000,
    SCRIPT_FLAGS = CURRENT_MODE_MASK | KEY_MODE_MASK | OTHER_MODE_MASK,
};

// --- Entries

bool is_dot(const file_object* self)
{
    const vorn_string* entry = self->directory.entry;
    return entry && (vorn_string_equals_literal(entry, ".") || vorn_string_equals_literal(entry, ".."));
}

void read_entry(file_object* self)
{
    vorn_string* entry = nullptr;
    qel_stream_dirent read;
    if (qel_stream* stream = stream_of(self)) {
        stream_hold hold(stream);
        if (_qel_stream_readdir(stream, &read) && read.d_name[0]) entry = vorn_string_from_text(read.d_name);
    }
    put(&self->directory.entry, entry);
    put(&self->file_name, nullptr);
}

void read_entry(file_object* self, bool skips_dots)
{
    do read_entry(self);
    while (skips_dots && is_dot(self));
}

bool skips_dots(const file_object* self) { return self->flags & SKIP_DOTS; }

void start_again(file_object* self, bool skips_dots)
{
    qel_stream* stream = stream_of(self);
    // A server's list is told only once. It may still stand at its first name, which has been read when it was opened.
    const bool stays = stream && !stream->ops->seek && !self->directory.index && self->directory.entry;
    self->directory.index = 0;
    if (stream && !stays) _qel_stream_seek(stream, 0, SEEK_SET);
    if (!stays || (skips_dots && is_dot(self))) read_entry(self, skips_dots);
}

void move_on(file_object* self, bool skips_dots)
{
    self->directory.index++;
    read_entry(self, skips_dots);
}

std::string_view entry_name(file_object* self)
{
    const vorn_string* entry = self->directory.entry;
    return entry ? std::string_view(entry->val, entry->len) : std::string_view();
}

/// False after throwing.
bool open(file_object* self, vorn_string* path)
{
    self->kind = VIX_DIRECTORY;
    const bool ends_with_slash = path->len > 1 && path->val[path->len - 1] == '/';
    put(&self->path, ends_with_slash ? vorn_string_init_fast(path->val, path->len - 1) : vorn_string_hold(path));
    put(&self->file_name, nullptr);
    qel_stream* stream = _qel_stream_opendir(path->val, QEL_OPEN_REPORT_ERRORS, files::default_context());
    if (stream) {
        close(self);
        self->handle = stream->res;
    } else if (!executor_globals.exception) {
        vorn_throw_exception_ex(vix_ce_UnexpectedValueException, 0, "Failed to open directory \"%s\"", path->val);
    }
    if (executor_globals.exception) return false;
    read_entry(self, skips_dots(self));
    return true;
}

bool may_open(const file_object* self, const vorn_string* path)
{
    if (!path->len)
        vorn_argument_value_error(1, "cannot be empty");
    else if (self->path)
        vorn_throw_error(nullptr, "Directory object is already initialized");
    else
        return true;
    return false;
}

void open_with_flags(file_object* self, vorn_string* path, int64_t flags)
{
    if (!may_open(self, path)) return;
    self->flags = flags;
    throwing_warnings throwing(vix_ce_UnexpectedValueException);
    open(self, path);
}

/// Null: left out.
int64_t given(const qval* flags) { return flags ? flags->lval : 0; }

void open_plain(file_object* self, path directory) { open_with_flags(self, directory, CURRENT_AS_SELF); }
void open_filesystem(file_object* self, path directory, qval* flags) { open_with_flags(self, directory, given(flags) | SKIP_DOTS); }
void open_recursive(file_object* self, path directory, qval* flags) { open_with_flags(self, directory, given(flags)); }

void open_pattern(file_object* self, path pattern, qval* flags)
{
    constexpr std::string_view scheme = "glob://";
    vorn_string* text = pattern;
    if (!text->len || std::string_view(text->val, text->len).starts_with(scheme)) return open_with_flags(self, text, given(flags));
    text = vorn_string_concat2(scheme.data(), scheme.size(), text->val, text->len);
    open_with_flags(self, text, given(flags));
    vorn_string_release(text);
}

// --- DirectoryIterator

void rewind(file_object* self) { start_again(self, false); }
void next(file_object* self) { move_on(self, skips_dots(self)); }
bool valid(file_object* self) { return self->directory.entry; }

void key(file_object* self, qval* return_value)
{
    if (stream_of(self))
        qval_set_int(return_value, self->directory.index);
    else
        qval_set_bool(return_value, false);
}

void current(file_object* self, qval* return_value)
{
    vorn_object_hold(&self->std);
    qval_set_object(return_value, &self->std);
}

vorn_string* get_basename(file_object* self, std::string_view suffix)
{
    const std::string_view name = entry_name(self);
    return qel_basename(name.data(), name.size(), suffix.data(), suffix.size());
}

vorn_string* get_extension(file_object* self) { return extension_of(get_basename(self, {})); }

/// Through the object's methods, which scripts may have overridden.
void seek(file_object* self, int64_t offset)
{
    vorn_object* object = &self->std;
    if (self->directory.index > offset) take_truth(call("rewind", object));
    while (self->directory.index < offset && !executor_globals.exception) {
        const bool is_valid = take_truth(call("valid", object));
        if (executor_globals.exception) return;
        if (!is_valid) {
            vorn_throw_exception_ex(vix_ce_OutOfBoundsException, 0, "Seek position %ld is out of range", long(offset));
            return;
        }
        take_truth(call("next", object));
    }
}

// --- FilesystemIterator

void rewind_visible(file_object* self) { start_again(self, skips_dots(self)); }

void visible_key(file_object* self, qval* return_value)
{
    if (self->flags & KEY_AS_FILENAME) {
        const std::string_view name = entry_name(self);
        qval_set_bytes(return_value, name.data(), name.size());
    } else if (vorn_string* name = full_name(self)) {
        qval_set_string(return_value, name);
    }
}

void visible_current(file_object* self, qval* return_value)
{
    switch (self->flags & CURRENT_MODE_MASK) {
    case CURRENT_AS_PATHNAME:
        if (vorn_string* name = full_name(self)) qval_set_string(return_value, name);
        break;
    case CURRENT_AS_FILEINFO: make_info(self, self->info_class, return_value); break;
    default: current(self, return_value);
    }
}

int64_t get_flags(file_object* self) { return self->flags & SCRIPT_FLAGS; }
void set_flags(file_object* self, int64_t flags) { self->flags = (self->flags & ~int64_t{ SCRIPT_FLAGS }) | (flags & SCRIPT_FLAGS); }

// --- RecursiveDirectoryIterator

bool ask(const vorn_string* name, int question)
{
    qval answer;
    qval_set_null(&answer);
    qel_stat(name->val, name->len, question, &answer);
    return answer.type == QVAL_TYPE_TRUE;
}

bool has_children(file_object* self, bool follows_links)
{
    if (!self->directory.entry || is_dot(self)) return false;
    vorn_string* name = full_name(self);
    if (!name) return false;
    const bool may_follow = follows_links || self->flags & FOLLOW_SYMLINKS || !ask(name, QEL_STAT_IS_LINK);
    const bool answer = may_follow && ask(name, QEL_STAT_IS_DIRECTORY);
    vorn_string_release(name);
    return answer;
}

vorn_string* get_sub_path(file_object* self) { return self->directory.sub_path ? vorn_string_hold(self->directory.sub_path) : vorn_empty_string; }

vorn_string* get_sub_pathname(file_object* self)
{
    const std::string_view name = entry_name(self);
    const vorn_string* path = self->directory.sub_path;
    if (!path || !path->len) return vorn_string_init_fast(name.data(), name.size());
    return vorn_string_concat3(path->val, path->len, "/", 1, name.data(), name.size());
}

void get_children(file_object* self, qval* return_value)
{
    vorn_string* name = full_name(self);
    if (!name) return;
    if (object_init_ex(return_value, self->std.ce) == 0) {
        qval arguments[2];
        qval_set_string(&arguments[0], name);
        qval_set_int(&arguments[1], self->flags);
        construct(return_value->obj, &arguments[0], &arguments[1]);
        file_object* child = file_object::from(return_value->obj);
        if (child->kind == VIX_DIRECTORY) put(&child->directory.sub_path, get_sub_pathname(self));
        child->info_class = self->info_class;
        child->file_class = self->file_class;
        child->other_data = self->other_data;
    }
    vorn_string_release(name);
}

// --- GlobIterator

int64_t count(file_object* self)
{
    if (is_pattern(self)) return _qel_glob_stream_get_count(stream_of(self), nullptr);
    qel_error_docref(nullptr, E_ERROR, "GlobIterator lost glob state");
    return 0;
}

// --- foreach

/// Other than the methods: dots are always left out.
void rewind_tree(file_object* self) { start_again(self, true); }
void next_in_tree(file_object* self) { move_on(self, true); }
/// And always shown.
void next_of_all(file_object* self) { move_on(self, false); }
void index_key(file_object* self, qval* key) { qval_set_int(key, self->directory.index); }

using entry_iterator = own_methods_iterator<file_object, rewind, valid, current, index_key, next_of_all>;
using tree_iterator = own_methods_iterator<file_object, rewind_tree, valid, visible_current, visible_key, next_in_tree>;

// --- Classes

constexpr vorn_function_entry directory_methods[] = {
    method<"__construct(string $directory)", open_plain>,
    method<"getFilename()", entry_name>,
    method<"getExtension()", get_extension>,
    method<"getBasename(string $suffix = \"\")", get_basename>,
    method<"isDot()", is_dot>,
    method<"rewind()", rewind>,
    method<"valid()", valid>,
    method<"key()", key>,
    method<"current()", current>,
    method<"next()", next>,
    method<"seek(int $offset)", seek>,
    method<"__toString(): string", entry_name>,
    {},
};
constexpr class_description directory_class = {
    .name = "DirectoryIterator",
    .parent = &vix_ce_VixFileInfo,
    .interfaces = { &vorn_ce_iterator, &vix_ce_SeekableIterator },
    .methods = directory_methods,
    .get_iterator = entry_iterator::get,
};

constexpr vorn_function_entry filesystem_methods[] = {
    method<"__construct(string $directory, int $flags = FilesystemIterator::KEY_AS_PATHNAME | FilesystemIterator::CURRENT_AS_FILEINFO "
           "| FilesystemIterator::SKIP_DOTS)",
        open_filesystem>,
    method<"rewind()", rewind_visible>,
    method<"key()", visible_key>,
    method<"current()", visible_current>,
    method<"getFlags()", get_flags>,
    method<"setFlags(int $flags)", set_flags>,
    {},
};
constexpr class_constant filesystem_constants[] = {
    { "CURRENT_MODE_MASK", CURRENT_MODE_MASK },
    { "CURRENT_AS_PATHNAME", CURRENT_AS_PATHNAME },
    { "CURRENT_AS_FILEINFO", CURRENT_AS_FILEINFO },
    { "CURRENT_AS_SELF", CURRENT_AS_SELF },
    { "KEY_MODE_MASK", KEY_MODE_MASK },
    { "KEY_AS_PATHNAME", KEY_AS_PATHNAME },
    { "FOLLOW_SYMLINKS", FOLLOW_SYMLINKS },
    { "KEY_AS_FILENAME", KEY_AS_FILENAME },
    { "NEW_CURRENT_AND_KEY", CURRENT_AS_FILEINFO | KEY_AS_FILENAME },
    { "OTHER_MODE_MASK", OTHER_MODE_MASK },
    { "SKIP_DOTS", SKIP_DOTS },
    { "UNIX_PATHS", UNIX_PATHS },
    {},
};
constexpr class_description filesystem_class = {
    .name = "FilesystemIterator",
    .parent = &vix_ce_DirectoryIterator,
    .methods = filesystem_methods,
    .constants = filesystem_constants,
    .get_iterator = tree_iterator::get,
};

constexpr vorn_function_entry recursive_methods[] = {
    method<"__construct(string $directory, int $flags = FilesystemIterator::KEY_AS_PATHNAME | FilesystemIterator::CURRENT_AS_FILEINFO)",
        open_recursive>,
    method<"hasChildren(bool $allowLinks = false)", has_children>,
    method<"getChildren()", get_children>,
    method<"getSubPath()", get_sub_path>,
    method<"getSubPathname()", get_sub_pathname>,
    {},
};
constexpr class_description recursive_class = {
    .name = "RecursiveDirectoryIterator",
    .parent = &vix_ce_FilesystemIterator,
    .interfaces = { &vix_ce_RecursiveIterator },
    .methods = recursive_methods,
};

constexpr vorn_function_entry pattern_methods[] = {
    method<"__construct(string $pattern, int $flags = FilesystemIterator::KEY_AS_PATHNAME | FilesystemIterator::CURRENT_AS_FILEINFO)", open_pattern>,
    method<"count()", count>,
    {},
};
constexpr class_description pattern_class = {
    .name = "GlobIterator",
    .parent = &vix_ce_FilesystemIterator,
    .interfaces = { &vorn_ce_countable },
    .methods = pattern_methods,
    .create_object = create_guarded_file_object,
};

} // namespace

bool vix::is_pattern(const file_object* object)
{
    const qel_stream* stream = object->kind == VIX_DIRECTORY ? stream_of(object) : nullptr;
    return stream && stream->ops == &qel_glob_stream_ops;
}

bool vix::follow_directory(file_object* object, const file_object* source)
{
    object->directory.sub_path = hold(source->directory.sub_path);
    if (!open(object, source->path)) return false;
    while (object->directory.index < source->directory.index) move_on(object, skips_dots(object));
    return true;
}

int vix_register_directories()
{
    vix_ce_DirectoryIterator = register_class(directory_class);
    vix_ce_FilesystemIterator = register_class(filesystem_class);
    vix_ce_RecursiveDirectoryIterator = register_class(recursive_class);
    vix_ce_GlobIterator = register_class(pattern_class);
    return 0;
}
