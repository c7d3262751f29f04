/* The interfaces of the iterators, and the iterator over nothing. */
#include "ext/vix/objects.h"

using namespace vix;

namespace {

constexpr vorn_function_entry recursive_methods[] = { method<"abstract hasChildren()">, method<"abstract getChildren()">, {} };
constexpr class_description recursive_iterator = {
    .name = "RecursiveIterator",
    .interfaces = { &vorn_ce_iterator },
    .flags = VORN_CLASS_INTERFACE,
    .methods = recursive_methods,
};

constexpr vorn_function_entry outer_methods[] = { method<"abstract getInnerIterator()">, {} };
constexpr class_description outer_iterator = {
    .name = "OuterIterator",
    .interfaces = { &vorn_ce_iterator },
    .flags = VORN_CLASS_INTERFACE,
    .methods = outer_methods,
};

constexpr vorn_function_entry seekable_methods[] = { method<"abstract seek(int $offset)">, {} };
constexpr class_description seekable_iterator = {
    .name = "SeekableIterator",
    .interfaces = { &vorn_ce_iterator },
    .flags = VORN_CLASS_INTERFACE,
    .methods = seekable_methods,
};

void do_nothing(vorn_object*) { }
bool is_valid(vorn_object*) { return false; }
void refuse_current(vorn_object*) { throw_exception(vix_ce_BadMethodCallException, "Accessing the value of an EmptyIterator"); }
void refuse_key(vorn_object*) { throw_exception(vix_ce_BadMethodCallException, "Accessing the key of an EmptyIterator"); }

constexpr vorn_function_entry empty_methods[] = {
    method<"current()", refuse_current>,
    method<"next()", do_nothing>,
    method<"key()", refuse_key>,
    method<"valid()", is_valid>,
    method<"rewind()", do_nothing>,
    {},
};
constexpr class_description empty_iterator = { .name = "EmptyIterator", .interfaces = { &vorn_ce_iterator }, .methods = empty_methods };

} // namespace

int vix_register_iterators()
{
    vix_ce_RecursiveIterator = register_class(recursive_iterator);
    vix_ce_OuterIterator = register_class(outer_iterator);
    vix_ce_SeekableIterator = register_class(seekable_iterator);
    vix_ce_EmptyIterator = register_class(empty_iterator);
    return 0;
}
