/* File objects: what VixFileInfo, the directory iterators and VixFileObject have in common.

   One record serves them all. Its stream is held by its resource, because scripts can get at that and close it behind the object's back. */
#pragma once

#include "main/streams/stream.h"

typedef struct vix_filesystem_object vix_filesystem_object;

/* Other modules may attach data to an object, and are told when it goes or is cloned. Both may be null. */
typedef struct vix_filesystem_hooks {
    void (*destroy)(vix_filesystem_object* object);
    void (*clone)(vix_filesystem_object* source, vix_filesystem_object* copy);
} vix_filesystem_hooks;

enum { VIX_FILE_INFO = 0, VIX_DIRECTORY = 1, VIX_FILE = 2 };

/* All strings may be null. */
struct vix_filesystem_object {
    void* other_data;
    const vix_filesystem_hooks* other_hooks;
    vorn_string* path; /* the folder */
    vorn_string* file_name; /* the whole name; of a directory's current entry only once it is needed */
    vorn_string* opened_path; /* what the stream was opened by */
    vorn_class_entry* file_class; /* of openFile() */
    vorn_class_entry* info_class; /* of getFileInfo(), and of what file-info iteration gives */
    vorn_resource* handle; /* of the stream */
    int64_t flags;
    int32_t kind;
    union {
        struct {
            vorn_string* entry; /* null: behind the last one */
            vorn_string* sub_path; /* from where the recursion began */
            int64_t index; /* entries passed since the last rewind */
        } directory;
        struct {
            vorn_string* mode;
            vorn_string* line; /* the current one, and what it was read as: a row, or what getCurrentLine() gave */
            qval value;
            int64_t line_number;
            int64_t maximum_line_length; /* 0: any */
            vorn_function* get_current_line; /* of a class that overrides it */
            int32_t escape; /* -1: none */
            char delimiter, enclosure;
        } file;
    };
    vorn_object std;
#ifdef __cplusplus
    static vix_filesystem_object* from(vorn_object* object)
    {
        return reinterpret_cast<vix_filesystem_object*>(reinterpret_cast<char*>(object) - offsetof(vix_filesystem_object, std));
    }
#endif
};

/* The folder, not closed by a NUL when it comes from a pattern; may be null. `length` may be null. */
VORN_API char* vix_filesystem_object_get_path(vix_filesystem_object* object, size_t* length);

#ifdef __cplusplus
#include "ext/vix/objects.h"

namespace vix {

using file_object = vix_filesystem_object;

inline qel_stream* stream_of(const file_object* object) { return object->handle ? static_cast<qel_stream*>(object->handle->ptr) : nullptr; }

/// Puts a string, which the place takes over, where another one was.
inline void put(vorn_string** place, vorn_string* string) { vorn_string_release_if_any(std::exchange(*place, string)); }

/// Closes what the object has open. Can run script code.
void close(file_object* object);

/// The folder part of a name: what is before the last slash, unless that is the first byte.
vorn_string* folder_of(std::string_view name);
/// What is behind the name's last point, as a new string; takes the name over.
vorn_string* extension_of(vorn_string* name);
/// Makes it an object that describes a path.
void set_file_name(file_object* object, vorn_string* name);
/// The whole name, held for the caller; null after throwing.
vorn_string* full_name(file_object* object);
/// The same without an exception: null when there is none.
vorn_string* path_name(file_object* object);
/// A new object of an info class for the file that `source` stands for. Runs script code when the class has a constructor of its own.
void make_info(file_object* source, vorn_class_entry* ce, qval* result);

/// Creation hooks. Objects of the second kind answer to no method before they have something open, and cannot be cloned.
vorn_object* create_file_object(vorn_class_entry* ce);
vorn_object* create_guarded_file_object(vorn_class_entry* ce);

/// False after throwing; `context` may be null. (file_object.cpp)
bool open_file(file_object* object, vorn_string* name, std::string_view mode, bool use_include_path, vorn_resource* context);
/// Opens the same folder and stands on the same entry; false after throwing. (directories.cpp)
bool follow_directory(file_object* object, const file_object* source);
/// Whether the folder is the matches of a pattern.
bool is_pattern(const file_object* object);

} // namespace vix
#endif
