/* VixFileInfo: what the system knows about a path, and the objects made from it. Also the life of all file objects. */
#include <errno.h>
#include <string.h>
#include <unistd.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/owned.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/properties.h"
#include "ext/standard/files/files.h"
#include "ext/standard/strings/strings.h"
#include "ext/vix/file_system.h"
#include "main/basedir.h"
#include "main/errors.h"
#include "main/paths.h"

using namespace vix;

namespace {

vorn_object_handlers plain_handlers, guarded_handlers;

// --- Names

void not_initialized() { vorn_throw_error(nullptr, "Object not initialized"); }

std::string_view folder(file_object* self)
{
    size_t length;
    const char* path = vix_filesystem_object_get_path(self, &length);
    return path ? std::string_view(path, length) : std::string_view();
}

/// A name without its folder, when it is in the object's.
std::string_view name_part(file_object* self, const vorn_string* name)
{
    const std::string_view whole(name->val, name->len), path = folder(self);
    const bool inside = !path.empty() && path.size() < whole.size() && whole.starts_with(path) && whole[path.size()] == '/';
    return inside ? whole.substr(path.size() + 1) : whole;
}

vorn_string* own_name(file_object* self)
{
    if (!self->file_name) not_initialized();
    return self->file_name;
}

std::string_view get_filename(file_object* self)
{
    const vorn_string* name = own_name(self);
    return name ? name_part(self, name) : std::string_view();
}

vorn_string* get_basename(file_object* self, std::string_view suffix)
{
    const vorn_string* name = own_name(self);
    if (!name) return nullptr;
    const std::string_view part = name_part(self, name);
    return qel_basename(part.data(), part.size(), suffix.data(), suffix.size());
}

vorn_string* get_extension(file_object* self)
{
    vorn_string* name = get_basename(self, {});
    return name ? extension_of(name) : nullptr;
}

vorn_string* get_pathname(file_object* self)
{
    vorn_string* name = path_name(self);
    return name ? name : vorn_empty_string;
}

// --- The file itself

template <int Question> void ask(file_object* self, qval* return_value)
{
    vorn_string* name = full_name(self);
    if (!name) return;
    throwing_warnings mode(vix_ce_RuntimeException);
    qel_stat(name->val, name->len, Question, return_value);
    vorn_string_release(name);
}

void read_link(const char* path, const char* name, qval* return_value)
{
    throwing_warnings mode(vix_ce_RuntimeException);
    qval_set_bool(return_value, false);
    if (qel_check_open_basedir(path) != 0) return;
    char target[VORN_MAX_PATH];
    const ssize_t length = basedir::readlink(path, target, sizeof target - 1);
    if (length >= 0)
        qval_set_bytes(return_value, target, size_t(length));
    else
        vorn_throw_exception_ex(vix_ce_RuntimeException, 0, "Unable to read link %s, error: %s", name, strerror(errno));
}

void get_link_target(file_object* self, qval* return_value)
{
    vorn_string* name = full_name(self);
    if (!name) return;
    char absolute[VORN_MAX_PATH];
    if (name->len && (name->val[0] == '/' || expand_filepath_with_mode(name->val, absolute, nullptr, 0, PATH_MODE_LEXICAL))) {
        read_link(name->val[0] == '/' ? name->val : absolute, name->val, return_value);
    } else {
        qel_error_docref(nullptr, E_WARNING, "No such file or directory");
        qval_set_bool(return_value, false);
    }
    vorn_string_release(name);
}

void get_real_path(file_object* self, qval* return_value)
{
    vorn_string* name = self->opened_path ? vorn_string_hold(self->opened_path) : path_name(self);
    qval_set_bool(return_value, false);
    if (!name) return;
    throwing_warnings mode(vix_ce_RuntimeException);
    char resolved[VORN_MAX_PATH];
    if (name->len && tsrm_realpath(name->val, resolved) && qel_check_open_basedir(resolved) == 0) qval_set_text(return_value, resolved);
    vorn_string_release(name);
}

// --- Objects made from this one

/// Null after throwing.
vorn_class_entry* chosen_info_class(const file_object* self, vorn_string* name)
{
    return name ? class_argument(name, self->info_class, 1) : self->info_class;
}

/// False after throwing.
bool stands_on_a_file(const file_object* self)
{
    if (self->kind != VIX_DIRECTORY || self->directory.entry) return true;
    throw_exception(vix_ce_RuntimeException, "Could not open file");
    return false;
}

/// Whether objects of the class are left to the constructor of the built-in class.
bool is_plainly_constructed(const vorn_class_entry* ce, const vorn_class_entry* built_in)
{
    return ce->constructor && ce->constructor->common.scope == built_in;
}

void get_file_info(file_object* self, vorn_string* class_name, qval* return_value)
{
    if (vorn_class_entry* ce = chosen_info_class(self, class_name)) make_info(self, ce, return_value);
}

void get_path_info(file_object* self, vorn_string* class_name, qval* return_value)
{
    vorn_class_entry* ce = chosen_info_class(self, class_name);
    vorn_string* name = ce ? path_name(self) : nullptr;
    if (!name) return;
    name = vorn_string_separate(name);
    const size_t length = qel_dirname(name->val, name->len);
    qval folder;
    qval_set_bytes(&folder, name->val, length);
    vorn_string_release(name);
    if (!length) return;
    throwing_warnings mode(vix_ce_RuntimeException);
    if (object_init_ex(return_value, ce) == 0) {
        if (is_plainly_constructed(ce, vix_ce_VixFileInfo))
            set_file_name(file_object::from(return_value->obj), folder.str);
        else
            construct(return_value->obj, &folder);
    }
    qval_release(&folder);
}

void open_as_file(file_object* self, std::string_view mode, bool use_include_path, vorn_resource* context, qval* return_value)
{
    if (!stands_on_a_file(self)) return;
    vorn_class_entry* ce = self->file_class;
    vorn_string* name = full_name(self);
    if (!name) return;
    if (object_init_ex(return_value, ce) == 0) {
        if (is_plainly_constructed(ce, vix_ce_VixFileObject)) {
            throwing_warnings throwing(vix_ce_RuntimeException);
            file_object* file = file_object::from(return_value->obj);
            const std::string_view path = folder(self);
            put(&file->path, vorn_string_init_fast(path.data(), path.size()));
            if (!open_file(file, name, mode, use_include_path, context)) qval_clear(return_value);
        } else {
            qval arguments[2];
            qval_set_string(&arguments[0], name);
            qval_set_bytes(&arguments[1], mode.data(), mode.size());
            construct(return_value->obj, &arguments[0], &arguments[1]);
            qval_release(&arguments[1]);
        }
    }
    vorn_string_release(name);
}

template <vorn_class_entry* file_object::*Place, vorn_class_entry** Base> void set_class(file_object* self, std::optional<vorn_string*> name)
{
    if (vorn_class_entry* ce = name ? class_argument(*name, *Base, 1) : *Base) self->*Place = ce;
}

// --- Debugging

vorn_array* get_debug_info(file_object* self)
{
    debug_view view(&self->std);
    vorn_string* name = path_name(self);
    view.add(vix_ce_VixFileInfo, "pathName", name ? std::string_view(name->val, name->len) : std::string_view());
    if (name) view.add(vix_ce_VixFileInfo, "fileName", name_part(self, name));
    if (name) vorn_string_release(name);
    if (self->kind == VIX_DIRECTORY) {
        qval pattern;
        if (is_pattern(self))
            qval_set_string(&pattern, vorn_string_hold(self->path));
        else
            qval_set_bool(&pattern, false);
        view.add(vix_ce_DirectoryIterator, "glob", pattern);
        const vorn_string* sub_path = self->directory.sub_path;
        view.add(vix_ce_RecursiveDirectoryIterator, "subPathName", sub_path ? std::string_view(sub_path->val, sub_path->len) : std::string_view());
    }
    if (self->kind == VIX_FILE) {
        const vorn_string* mode = self->file.mode;
        view.add(vix_ce_VixFileObject, "openMode", mode ? std::string_view(mode->val, mode->len) : std::string_view());
        view.add(vix_ce_VixFileObject, "delimiter", std::string_view(&self->file.delimiter, 1));
        view.add(vix_ce_VixFileObject, "enclosure", std::string_view(&self->file.enclosure, 1));
    }
    return view.properties;
}

void refuse_bad_state(vorn_execute_data*, qval*)
{
    vorn_throw_error(nullptr, "The parent constructor was not called: the object is in an invalid state");
}

// --- The life of file objects

vorn_object* create(vorn_class_entry* ce, const vorn_object_handlers* handlers)
{
    file_object* object = native_state<file_object>::create(ce, handlers);
    object->file_class = vix_ce_VixFileObject;
    object->info_class = vix_ce_VixFileInfo;
    return &object->std;
}

void destroy(vorn_object* object)
{
    vorn_objects_destroy_object(object);
    close(file_object::from(object));
}

void free(vorn_object* object)
{
    file_object* self = file_object::from(object);
    if (self->other_hooks && self->other_hooks->destroy) self->other_hooks->destroy(self);
    close(self);
    vorn_object_std_dtor(object);
    for (vorn_string** string : { &self->path, &self->file_name, &self->opened_path }) put(string, nullptr);
    if (self->kind == VIX_DIRECTORY) {
        put(&self->directory.entry, nullptr);
        put(&self->directory.sub_path, nullptr);
    }
    if (self->kind == VIX_FILE) {
        put(&self->file.mode, nullptr);
        put(&self->file.line, nullptr);
        qval_clear(&self->file.value);
    }
}

vorn_object* clone(vorn_object* object)
{
    file_object *source = file_object::from(object), *copy = file_object::from(create_file_object(object->ce));
    copy->flags = source->flags;
    copy->file_class = source->file_class;
    copy->info_class = source->info_class;
    copy->other_data = source->other_data;
    copy->other_hooks = source->other_hooks;
    if (source->kind == VIX_DIRECTORY) {
        follow_directory(copy, source);
    } else {
        copy->path = hold(source->path);
        copy->file_name = hold(source->file_name);
    }
    vorn_objects_clone_members(&copy->std, object);
    if (source->other_hooks && source->other_hooks->clone) source->other_hooks->clone(source, copy);
    return &copy->std;
}

/// By the paths, and then the properties. An open file equals itself alone.
int compare(qval* first, qval* second)
{
    const bool are_alike = first->type == QVAL_TYPE_OBJECT && second->type == QVAL_TYPE_OBJECT && first->obj->ce == second->obj->ce;
    if (!are_alike || first->obj == second->obj) return vorn_std_compare_objects(first, second);
    file_object *a = file_object::from(first->obj), *b = file_object::from(second->obj);
    if (a->kind == VIX_FILE || b->kind == VIX_FILE) return 1;
    if (const int order = folder(a).compare(folder(b))) return order;
    const string_ref left(path_name(a)), right(path_name(b)); // none behind a folder's last entry
    if (!left || !right) return left || right ? 1 : vorn_std_compare_objects(first, second);
    const int order = left.view().compare(right.view());
    return order ? order : vorn_std_compare_objects(first, second);
}

int cast(vorn_object* object, qval* result, int type)
{
    if (type == QVAL_TYPE_STRING) return vorn_std_cast_object_tostring(object, result, type);
    if (type == QVAL_TYPE_BOOL) {
        qval_set_bool(result, true);
        return 0;
    }
    qval_set_null(result);
    return -1;
}

vorn_function* get_method_when_open(vorn_object** object, vorn_string* name, const qval* lower_case_key)
{
    const file_object* self = file_object::from(*object);
    if (self->handle || self->opened_path) return vorn_std_get_method(object, name, lower_case_key);
    return static_cast<vorn_function*>(vorn_hash_str_find_ptr(&(*object)->ce->function_table, "_bad_state_ex", strlen("_bad_state_ex")));
}

vorn_array* get_gc(vorn_object* object, qval** slots, int* count)
{
    gc_view view;
    file_object* self = file_object::from(object);
    if (self->kind == VIX_FILE) view.add(&self->file.value);
    return view.finish(object, slots, count);
}

/// An answer that holds for one object only, not for all of its class.
constexpr vorn_function_entry never_cached(vorn_function_entry entry)
{
    entry.flags |= VORN_FN_NEVER_CACHE;
    return entry;
}

constexpr vorn_function_entry methods[] = {
    method<"__construct(string $filename)", +[](file_object* self, path filename) { set_file_name(self, filename); }>,
    method<"getPath()", folder>,
    method<"getFilename()", get_filename>,
    method<"getExtension()", get_extension>,
    method<"getBasename(string $suffix = \"\")", get_basename>,
    method<"getPathname()", get_pathname>,
    method<"getPerms()", ask<QEL_STAT_PERMISSIONS>>,
    method<"getInode()", ask<QEL_STAT_INODE>>,
    method<"getSize()", ask<QEL_STAT_SIZE>>,
    method<"getOwner()", ask<QEL_STAT_OWNER>>,
    method<"getGroup()", ask<QEL_STAT_GROUP>>,
    method<"getATime()", ask<QEL_STAT_ACCESSED>>,
    method<"getMTime()", ask<QEL_STAT_MODIFIED>>,
    method<"getCTime()", ask<QEL_STAT_CHANGED>>,
    method<"getType()", ask<QEL_STAT_TYPE>>,
    method<"isWritable()", ask<QEL_STAT_IS_WRITABLE>>,
    method<"isReadable()", ask<QEL_STAT_IS_READABLE>>,
    method<"isExecutable()", ask<QEL_STAT_IS_EXECUTABLE>>,
    method<"isFile()", ask<QEL_STAT_IS_FILE>>,
    method<"isDir()", ask<QEL_STAT_IS_DIRECTORY>>,
    method<"isLink()", ask<QEL_STAT_IS_LINK>>,
    method<"getLinkTarget()", get_link_target>,
    method<"getRealPath()", get_real_path>,
    method<"getFileInfo(?string $class = null)", get_file_info>,
    method<"getPathInfo(?string $class = null)", get_path_info>,
    method<"openFile(string $mode = \"r\", bool $useIncludePath = false, $context = null)", open_as_file>,
    method<"setFileClass(string $class = VixFileObject::class)", set_class<&file_object::file_class, &vix_ce_VixFileObject>>,
    method<"setInfoClass(string $class = VixFileInfo::class)", set_class<&file_object::info_class, &vix_ce_VixFileInfo>>,
    method<"__toString(): string", get_pathname>,
    method<"__debugInfo()", get_debug_info>,
    never_cached(raw_method<"final _bad_state_ex()", refuse_bad_state>),
    {},
};

constexpr class_description file_info_class = {
    .name = "VixFileInfo",
    .methods = methods,
    .create_object = create_file_object,
    .serialize = vorn_class_serialize_deny,
    .unserialize = vorn_class_unserialize_deny,
};

} // namespace

vorn_object* vix::create_file_object(vorn_class_entry* ce) { return create(ce, &plain_handlers); }
vorn_object* vix::create_guarded_file_object(vorn_class_entry* ce) { return create(ce, &guarded_handlers); }

void vix::close(file_object* object)
{
    vorn_resource* handle = object->handle;
    if (!handle) return;
    qel_stream* stream = stream_of(object);
    object->handle = nullptr;
    if (stream) {
        const int kind = stream->is_persistent ? QEL_STREAM_FREE_CLOSE_PERSISTENT : QEL_STREAM_FREE_CLOSE;
        _qel_stream_free(stream, kind | QEL_STREAM_FREE_KEEP_RSRC);
    }
    vorn_list_delete(handle);
}

vorn_string* vix::folder_of(std::string_view name)
{
    const size_t slash = name.rfind('/');
    return slash == name.npos ? vorn_empty_string : vorn_string_init_fast(name.data(), slash);
}

vorn_string* vix::extension_of(vorn_string* name)
{
    const std::string_view text(name->val, name->len);
    const size_t point = text.rfind('.');
    vorn_string* extension = point == text.npos ? vorn_empty_string : vorn_string_init_fast(name->val + point + 1, name->len - point - 1);
    vorn_string_release(name);
    return extension;
}

void vix::set_file_name(file_object* object, vorn_string* name)
{
    size_t length = name->len;
    while (length > 1 && name->val[length - 1] == '/') length--;
    put(&object->file_name, length == name->len ? vorn_string_hold(name) : vorn_string_init_fast(name->val, length));
    put(&object->path, folder_of({ object->file_name->val, length }));
}

vorn_string* vix::full_name(file_object* object)
{
    if (object->kind == VIX_DIRECTORY && !object->file_name) {
        const std::string_view path = folder(object);
        const vorn_string* entry = object->directory.entry ? object->directory.entry : vorn_empty_string;
        object->file_name = path.empty() ? vorn_string_init_fast(entry->val, entry->len)
                                         : vorn_string_concat3(path.data(), path.size(), "/", 1, entry->val, entry->len);
    }
    return hold(own_name(object));
}

vorn_string* vix::path_name(file_object* object)
{
    if (object->kind == VIX_DIRECTORY) return object->directory.entry ? full_name(object) : nullptr;
    return hold(object->file_name);
}

void vix::make_info(file_object* source, vorn_class_entry* ce, qval* result)
{
    if (!stands_on_a_file(source)) return;
    vorn_string* name = full_name(source);
    if (!name) return;
    if (object_init_ex(result, ce) == 0) {
        if (is_plainly_constructed(ce, vix_ce_VixFileInfo)) {
            file_object* info = file_object::from(result->obj);
            const std::string_view path = folder(source);
            info->path = source->kind == VIX_DIRECTORY && is_pattern(source) ? vorn_string_init_fast(path.data(), path.size()) : hold(source->path);
            info->file_name = vorn_string_hold(name);
        } else {
            qval argument;
            qval_set_string(&argument, name);
            construct(result->obj, &argument);
        }
    }
    vorn_string_release(name);
}

char* vix_filesystem_object_get_path(vix_filesystem_object* object, size_t* length)
{
    if (object->kind == VIX_DIRECTORY && is_pattern(object)) return _qel_glob_stream_get_path(stream_of(object), length);
    if (length) *length = object->path ? object->path->len : 0;
    return object->path ? object->path->val : nullptr;
}

int vix_register_file_info()
{
    plain_handlers = native_state<file_object>::standard_handlers();
    plain_handlers.free_obj = free;
    plain_handlers.dtor_obj = destroy;
    plain_handlers.clone_obj = clone;
    plain_handlers.cast_object = cast;
    plain_handlers.get_gc = get_gc;
    plain_handlers.compare = compare;
    guarded_handlers = plain_handlers;
    guarded_handlers.clone_obj = nullptr;
    guarded_handlers.get_method = get_method_when_open;
    vix_ce_VixFileInfo = register_class(file_info_class);
    return 0;
}
