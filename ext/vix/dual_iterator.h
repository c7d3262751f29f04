/* The iterators that wrap another one: the record they share, and its steps.

   The wrapper keeps a copy of the inner iterator's current element. Every step of that can run script code, which may come back and move the
   very same wrapper: so what a step gives is put in place only when it has returned. */
#pragma once

#include "Vorn/base/nesting.h"
#include "ext/vix/objects.h"

namespace vix {

/// Keeps an iterator while one of its functions runs: whoever has it can give it up meanwhile.
struct iterator_hold {
    vorn_object_iterator* iterator;
    explicit iterator_hold(vorn_object_iterator* iterator)
        : iterator(iterator)
    {
        iterator->std.header.refcount++;
    }
    iterator_hold(const iterator_hold&) = delete;
    ~iterator_hold() { vorn_iterator_dtor(iterator); }
    const vorn_object_iterator_funcs* operator->() const { return iterator->funcs; }
};

struct dual_iterator : native_state<dual_iterator> {
    qval inner; // the object; undefined before the constructor, and in an AppendIterator without elements
    vorn_class_entry* inner_class; // through which it is iterated
    vorn_object_iterator* iterator; // over it; may be null
    qval value, key; // of the current element; undefined when there is none
    int64_t position; // elements passed since the last rewind
    bool is_constructed;
    vorn_function* accept; // of filters, once it has been called

    // LimitIterator
    int64_t offset, limit; // -1: none
    // CachingIterator, which is one element ahead of the inner iterator, and RegexIterator
    int64_t flags;
    bool is_valid, caches_children;
    qval text, children, cache; // the element as text; its children, wrapped alike; all elements so far
    // AppendIterator: an ArrayIterator over the iterators
    qval iterators;
    // CallbackFilterIterator; both the callable and its object are held
    callable callback;
    // RegexIterator
    vorn_string* pattern;
    int64_t mode, match_flags;
    bool has_match_flags;

    vorn_object std;
};

vorn_object* create_dual_iterator(vorn_class_entry* ce);
/// The iterator that an object of an IteratorAggregate class gives, with a reference for the caller; null after throwing. Runs script code.
vorn_object* iterator_of_aggregate(vorn_object* object, vorn_class_entry* ce);

/// For constructors: false after throwing.
bool may_construct(const dual_iterator* self, const char* class_name);
/// What the wrapper iterates from now on, through the given class.
void wrap(dual_iterator* self, vorn_object* inner, vorn_class_entry* ce);
void unwrap(dual_iterator* self);
/// The constructor of classes that take an iterator and nothing else.
template <native::text ClassName> void construct_around(dual_iterator* self, vorn_object* iterator)
{
    if (may_construct(self, ClassName.characters)) wrap(self, iterator, iterator->ce);
}

/// Gives up the copy of the current element.
void forget(dual_iterator* self);
bool inner_valid(dual_iterator* self);
void inner_rewind(dual_iterator* self);
/// Moves the inner iterator, without counting.
void inner_next(dual_iterator* self);
void advance(dual_iterator* self);
/// Copies the inner iterator's element; false when there is none, or after throwing.
bool fetch(dual_iterator* self, bool checks_validity = true);

/// False after throwing.
inline bool is_ready(const dual_iterator* self)
{
    if (!self->is_constructed) vorn_throw_error(nullptr, "The object is in an invalid state as the parent constructor was not called");
    return self->is_constructed;
}

constexpr int64_t CATCH_GET_CHILD = 16; // a flag of wrappers that go down into children
/// Whether such a wrapper goes on after a call: exceptions of children can be passed over, but not exit.
template <typename Wrapper> bool survives_exception(const Wrapper* self)
{
    const vorn_object* thrown = executor_globals.exception;
    if (thrown && self->flags & CATCH_GET_CHILD && !vorn_is_unwind_exit(thrown)) vorn_clear_exception();
    return !executor_globals.exception;
}

/// A method that refuses to work before the constructor has run. Iterators wrap each other as deep as a script likes, and even themselves.
template <auto Function, typename = decltype(Function)> struct guarded_method;
template <auto Function, typename Result, typename... Arguments> struct guarded_method<Function, Result (*)(dual_iterator*, Arguments...)> {
    static Result run(dual_iterator* self, Arguments... arguments)
    {
        vorn_check_nesting();
        if (!is_ready(self)) return Result();
        return Function(self, arguments...);
    }
};
template <auto Function> constexpr auto ready = guarded_method<Function>::run;

// --- The steps that most of these classes have in common

bool valid(dual_iterator* self);
void current(dual_iterator* self, qval* result);
void key(dual_iterator* self, qval* result);

template <auto Rewind, auto Valid, auto Current, auto Key, auto Next> constexpr auto iterate_ready
    = own_methods_iterator<dual_iterator, ready<Rewind>, ready<Valid>, ready<Current>, ready<Key>, ready<Next>>::get;

// --- Filters (filter_iterators.cpp)

void has_children(dual_iterator* self, qval* result);
/// The inner element's children, for the caller; undefined when there are none, or after throwing.
qval take_children(dual_iterator* self);

} // namespace vix
