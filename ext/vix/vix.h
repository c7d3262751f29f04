/* The "VIX" module: data structures, iterators, file objects, and the stack of class loaders.

   Each family of classes registers itself in a start-up routine of its own, a row of `families` in module.cpp, and sets its entries
   below. An entry is null as long as its class does not exist. */
#pragma once

#include "Vorn/base/object.h"

/* In the order in which scripts see them listed. */
/* clang-format off */
#define VIX_CLASSES(X) \
    X(AppendIterator) X(ArrayIterator) X(ArrayObject) X(BadFunctionCallException) X(BadMethodCallException) X(CachingIterator) \
    X(CallbackFilterIterator) X(DirectoryIterator) X(DomainException) X(EmptyIterator) X(FilesystemIterator) X(FilterIterator) X(GlobIterator) \
    X(InfiniteIterator) X(InvalidArgumentException) X(IteratorIterator) X(LengthException) X(LimitIterator) X(LogicException) X(MultipleIterator) \
    X(NoRewindIterator) X(OuterIterator) X(OutOfBoundsException) X(OutOfRangeException) X(OverflowException) X(ParentIterator) X(RangeException) \
    X(RecursiveArrayIterator) X(RecursiveCachingIterator) X(RecursiveCallbackFilterIterator) X(RecursiveDirectoryIterator) \
    X(RecursiveFilterIterator) X(RecursiveIterator) X(RecursiveIteratorIterator) X(RecursiveRegexIterator) X(RecursiveTreeIterator) \
    X(RegexIterator) X(RuntimeException) X(SeekableIterator) X(VixDoublyLinkedList) X(VixFileInfo) X(VixFileObject) X(VixFixedArray) X(VixHeap) \
    X(VixMinHeap) X(VixMaxHeap) X(VixObjectStorage) X(VixObserver) X(VixPriorityQueue) X(VixQueue) X(VixStack) X(VixSubject) X(VixTempFileObject) \
    X(UnderflowException) X(UnexpectedValueException)
/* clang-format on */
#define VIX_DECLARE_CLASS(name) VORN_API vorn_class_entry* vix_ce_##name;
VIX_CLASSES(VIX_DECLARE_CLASS)
#undef VIX_DECLARE_CLASS
VORN_API vorn_object_handlers vix_handler_VixObjectStorage;

typedef struct vix_globals_record {
    vorn_string* autoload_extensions; /* null: ".inc,.qel" */
    vorn_array* autoload_functions; /* the loaders, in the order in which they are tried; null until there is one */
    int64_t hash_mask_handle; /* both drawn when the request hashes its first object */
    int64_t hash_mask_handlers;
    int32_t hash_mask_init;
} vix_globals_record;
VORN_API vix_globals_record vix_globals;

/* --- Registering classes without a description (class_builder.h). A null `create_object`: the parent's. */
VORN_API void vix_register_std_class(
    vorn_class_entry** entry, const char* name, vorn_object* (*create_object)(vorn_class_entry* ce), const struct vorn_function_entry* methods);
VORN_API void vix_register_sub_class(vorn_class_entry** entry, vorn_class_entry* parent, const char* name,
    vorn_object* (*create_object)(vorn_class_entry* ce), const struct vorn_function_entry* methods);
VORN_API void vix_register_interface(vorn_class_entry** entry, const char* name, const struct vorn_function_entry* methods);

/* The key under which debugging output shows a private property; a new string. */
VORN_API vorn_string* vix_private_prop_name(const vorn_class_entry* ce, const char* name, size_t length);
/* Adds the class's name to a list, with `sub` also those of its interfaces and ancestors. `allow` above 0: only classes that have one of
   the flags; below 0: only those that have none. Always 0. */
VORN_API int vix_add_class_names(vorn_class_entry* ce, qval* list, int sub, int allow, uint32_t flags);

/* An element's position as array-like classes understand it; -1 for what is none. */
VORN_API int64_t vix_offset_convert_to_long(qval* offset);
/* A new string of 32 digits, different for every living object of the request. */
VORN_API vorn_string* qel_vix_object_hash(qval* object);

/* Walks a Traversable. 0, or -1 when an exception is pending. Runs script code. */
enum { VIX_ITERATOR_KEEP = 0, VIX_ITERATOR_STOP = 2 };
typedef int (*vix_iterator_apply_func)(vorn_object_iterator* iterator, void* user);
VORN_API int vix_iterator_apply(qval* object, vix_iterator_apply_func apply, void* user);
