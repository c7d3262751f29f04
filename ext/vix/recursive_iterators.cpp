/* RecursiveIteratorIterator, which walks a tree as one line, and RecursiveTreeIterator, which draws it.

   The walk keeps a stack with one level for each iterator it is inside of. Each level remembers what to do next with its element. All of that
   asks iterators and the methods that a class overrides, script code which can start the same walk anew: so the top level is looked up again
   after every call. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/base/smart_str.h"
#include "ext/vix/dual_iterator.h"

using namespace vix;

namespace {

enum walk_mode { LEAVES_ONLY = 0, SELF_FIRST = 1, CHILD_FIRST = 2 };
enum { BYPASS_CURRENT = 4, BYPASS_KEY = 8 };
enum { PREFIX_LEFT, PREFIX_MID_HAS_NEXT, PREFIX_MID_LAST, PREFIX_END_HAS_NEXT, PREFIX_END_LAST, PREFIX_RIGHT, PREFIX_PARTS };

enum class step {
    next, // move on, then test
    test, // has the element children?
    self, // it is shown now
    child, // its children follow
    start, // the iterator was just rewound
};

struct level {
    qval object;
    vorn_object_iterator* iterator;
    step state;
};

struct tree_walk : native_state<tree_walk> {
    level* levels; // null before the constructor
    int32_t depth, capacity;
    int64_t mode, flags;
    int64_t maximum_depth; // -1: none
    bool is_walking; // until valid() finds the end
    vorn_function *begin_iteration, *end_iteration, *call_has_children, *call_get_children, *begin_children, *end_children, *next_element;
    vorn_string *prefix[PREFIX_PARTS], *postfix; // of trees that are drawn
    vorn_object std;

    level& top() const { return levels[depth]; }
};

vorn_object_handlers handlers;

// --- Levels

/// Takes the object over; false after throwing.
bool enter(tree_walk* self, vorn_object* object)
{
    qval cell = as_value(object);
    vorn_object_iterator* iterator = object->ce->get_iterator(object->ce, &cell, false);
    if (!iterator || executor_globals.exception) {
        if (iterator) vorn_iterator_dtor(iterator);
        qval_release(&cell);
        return false;
    }
    const int32_t depth = self->levels ? self->depth + 1 : 0;
    if (depth == self->capacity) {
        const int32_t capacity = self->capacity ? 2 * self->capacity : 4;
        self->levels = static_cast<level*>(_safe_erealloc(self->levels, size_t(capacity), sizeof(level), 0));
        self->capacity = capacity;
    }
    self->depth = depth;
    self->top() = { cell, iterator, step::start };
    return true;
}

void leave(tree_walk* self)
{
    level left = self->top();
    self->depth--;
    vorn_iterator_dtor(left.iterator);
    qval_release(&left.object);
}

void leave_all_but_first(tree_walk* self)
{
    while (self->depth > 0) leave(self);
}

void rewind_top(tree_walk* self)
{
    const iterator_hold iterator(self->top().iterator);
    if (iterator->rewind) iterator->rewind(iterator.iterator);
}

bool is_valid(vorn_object_iterator* iterator) { return iterator_hold(iterator)->valid(iterator) == 0; }

// --- What classes can override

void notify(tree_walk* self, vorn_function* hook)
{
    if (hook) take_truth(call(hook, &self->std));
}

/// Asks the overriding method, or the iterator itself.
qval ask(tree_walk* self, vorn_function* hook, const char* method)
{
    if (hook) return call(hook, &self->std);
    qval object;
    qval_copy(&object, &self->top().object);
    const qval answer = call(method, object.obj);
    qval_release(&object);
    return answer;
}

// --- The walk. Each part says whether to go on looking for an element.

bool show(tree_walk* self, step after)
{
    self->top().state = after;
    return false;
}

bool end_level(tree_walk* self)
{
    if (self->depth == 0) return false;
    notify(self, self->end_children);
    if (!survives_exception(self)) return false;
    if (self->depth > 0) leave(self);
    return true;
}

bool test_element(tree_walk* self)
{
    const bool has_children = take_truth(ask(self, self->call_has_children, "haschildren"));
    if (!survives_exception(self)) return show(self, step::next);
    if (has_children) {
        if (self->maximum_depth == -1 || self->depth < self->maximum_depth) {
            self->top().state = self->mode == SELF_FIRST ? step::self : step::child;
            return true;
        }
        if (self->mode == LEAVES_ONLY) {
            self->top().state = step::next;
            return true;
        }
    }
    notify(self, self->next_element);
    survives_exception(self);
    return show(self, step::next);
}

bool enter_children(tree_walk* self)
{
    qval children = ask(self, self->call_get_children, "getchildren");
    if (executor_globals.exception) {
        qval_release(&children);
        if (!survives_exception(self)) return false;
        self->top().state = step::next;
        return true;
    }
    if (children.type != QVAL_TYPE_OBJECT || !instanceof_function(children.obj->ce, vix_ce_RecursiveIterator)) {
        qval_release(&children);
        throw_exception(vix_ce_UnexpectedValueException, "Objects returned by RecursiveIterator::getChildren() must implement RecursiveIterator");
        return false;
    }
    self->top().state = self->mode == CHILD_FIRST ? step::self : step::next;
    if (!enter(self, children.obj)) return survives_exception(self);
    rewind_top(self);
    notify(self, self->begin_children);
    return survives_exception(self);
}

/// One step of the top level.
bool go_on(tree_walk* self)
{
    switch (self->top().state) {
    case step::next: {
        const iterator_hold iterator(self->top().iterator);
        iterator->move_forward(iterator.iterator);
        if (!survives_exception(self)) return false;
        [[fallthrough]];
    }
    case step::start:
        if (!is_valid(self->top().iterator)) return !executor_globals.exception && end_level(self);
        self->top().state = step::test;
        return true;
    case step::test: return test_element(self);
    case step::self:
        if (self->mode != LEAVES_ONLY) notify(self, self->next_element);
        return show(self, self->mode == SELF_FIRST ? step::child : step::next);
    default: return enter_children(self);
    }
}

void next(tree_walk* self)
{
    while (!executor_globals.exception && go_on(self)) { }
}

void rewind(tree_walk* self)
{
    while (self->depth > 0) {
        leave(self);
        if (!executor_globals.exception) notify(self, self->end_children);
    }
    self->top().state = step::start;
    rewind_top(self);
    if (!executor_globals.exception && !self->is_walking) notify(self, self->begin_iteration);
    self->is_walking = true;
    next(self);
}

bool valid(tree_walk* self)
{
    for (int32_t depth = self->levels ? self->depth : -1; depth >= 0; depth--)
        if (depth <= self->depth && is_valid(self->levels[depth].iterator)) return true;
    if (self->is_walking) {
        self->is_walking = false;
        notify(self, self->end_iteration);
    }
    return false;
}

void key(tree_walk* self, qval* return_value)
{
    const iterator_hold iterator(self->top().iterator);
    if (!iterator->get_current_key) return;
    qval key = {};
    qval_set_null(&key);
    iterator->get_current_key(iterator.iterator, &key);
    qval_copy_value(return_value, &key);
}

void current(tree_walk* self, qval* return_value)
{
    const iterator_hold iterator(self->top().iterator);
    if (const qval* value = iterator->get_current_data(iterator.iterator)) qval_copy_deref(return_value, value);
}

// --- Construction

vorn_object* create(vorn_class_entry* ce)
{
    tree_walk* self = tree_walk::create(ce, &handlers);
    constexpr const char* parts[PREFIX_PARTS] = { "", "| ", "  ", "|-", "\\-", "" };
    if (instanceof_function(ce, vix_ce_RecursiveTreeIterator))
        for (int part = 0; part < PREFIX_PARTS; part++) self->prefix[part] = vorn_string_from_text(parts[part]);
    return &self->std;
}

void free(vorn_object* object)
{
    tree_walk* self = tree_walk::from(object);
    if (self->levels) {
        leave_all_but_first(self);
        leave(self);
        _efree(self->levels);
        self->levels = nullptr;
    }
    vorn_object_std_dtor(object);
    for (vorn_string*& part : self->prefix) vorn_string_release_if_any(part), part = nullptr;
    vorn_string_release_if_any(self->postfix);
    self->postfix = nullptr;
}

vorn_array* get_gc(vorn_object* object, qval** slots, int* count)
{
    const tree_walk* self = tree_walk::from(object);
    gc_view view;
    for (int32_t depth = 0; self->levels && depth <= self->depth; depth++) {
        view.add(&self->levels[depth].object);
        vorn_get_gc_buffer_add_object(view.buffer, &self->levels[depth].iterator->std);
    }
    return view.finish(object, slots, count);
}

/// Methods that the object does not have are those of the iterator it is inside of.
vorn_function* get_method(vorn_object** object, vorn_string* name, const qval* lower_case_key)
{
    vorn_function* method = vorn_std_get_method(object, name, lower_case_key);
    const tree_walk* self = tree_walk::from(*object);
    if (method || executor_globals.exception) return method;
    if (!self->levels) {
        vorn_throw_error(nullptr, "The %s instance wasn't initialized properly", (*object)->ce->name->val);
        return nullptr;
    }
    *object = self->top().object.obj;
    return (*object)->handlers->get_method(object, name, lower_case_key);
}

/// The iterator that an argument is or gives, with a reference for the caller; null after throwing.
vorn_object* given_iterator(qval* given)
{
    if (given->type != QVAL_TYPE_OBJECT) {
        vorn_wrong_parameter_type_error(1, VORN_EXPECTED_OBJECT, given);
        return nullptr;
    }
    if (instanceof_function(given->obj->ce, vorn_ce_aggregate)) return iterator_of_aggregate(given->obj, given->obj->ce);
    vorn_object_hold(given->obj);
    return given->obj;
}

/// Takes the iterator over.
void begin(tree_walk* self, vorn_object* iterator, int64_t mode, int64_t flags, const vorn_class_entry* built_in)
{
    const bool is_tree = instanceof_function(iterator->ce, vix_ce_RecursiveIterator);
    if (!is_tree || self->levels) {
        vorn_object_release(iterator);
        if (is_tree)
            vorn_throw_exception_ex(
                vix_ce_BadMethodCallException, 0, "%s::getIterator() must be called exactly once per instance", built_in->name->val);
        else
            throw_exception(vix_ce_InvalidArgumentException, "An instance of RecursiveIterator or IteratorAggregate creating it is required");
        return;
    }
    self->mode = mode;
    self->flags = flags;
    self->maximum_depth = -1;
    const vorn_class_entry* ce = self->std.ce;
    self->begin_iteration = overriding_method(ce, built_in, "beginiteration");
    self->end_iteration = overriding_method(ce, built_in, "enditeration");
    self->call_has_children = overriding_method(ce, built_in, "callhaschildren");
    self->call_get_children = overriding_method(ce, built_in, "callgetchildren");
    self->begin_children = overriding_method(ce, built_in, "beginchildren");
    self->end_children = overriding_method(ce, built_in, "endchildren");
    self->next_element = overriding_method(ce, built_in, "nextelement");
    enter(self, iterator);
}

void construct_walk(tree_walk* self, unchecked iterator, std::optional<int64_t> mode, int64_t flags)
{
    throwing_warnings throwing(vix_ce_InvalidArgumentException);
    if (vorn_object* object = given_iterator(iterator.value))
        begin(self, object, mode ? *mode : int64_t{ LEAVES_ONLY }, flags, vix_ce_RecursiveIteratorIterator);
}

/// False after throwing.
bool is_ready(const tree_walk* self)
{
    if (!self->levels) vorn_throw_error(nullptr, "The object is in an invalid state as the parent constructor was not called");
    return self->levels;
}

template <auto Function, typename = decltype(Function)> struct guarded;
template <auto Function, typename Result, typename... Arguments> struct guarded<Function, Result (*)(tree_walk*, Arguments...)> {
    static Result run(tree_walk* self, Arguments... arguments)
    {
        if (!is_ready(self)) return Result();
        return Function(self, arguments...);
    }
};
template <auto Function> constexpr auto when_ready = guarded<Function>::run;

// --- Other methods

int64_t get_depth(tree_walk* self) { return self->depth; }
void get_inner_iterator(tree_walk* self, qval* return_value) { qval_copy(return_value, &self->top().object); }

void get_sub_iterator(tree_walk* self, std::optional<int64_t> given, qval* return_value)
{
    const int64_t depth = given ? *given : self->depth;
    if (depth >= 0 && depth <= self->depth && is_ready(self)) qval_copy(return_value, &self->levels[depth].object);
}

void do_nothing(tree_walk*) { }

void ask_for_children(tree_walk* self, qval* return_value)
{
    qval_set_bool(return_value, false);
    if (!self->levels) return;
    const qval answer = ask(self, nullptr, "haschildren");
    if (answer.type != QVAL_TYPE_UNDEF) qval_copy_value(return_value, &answer);
}

void get_children(tree_walk* self, qval* return_value)
{
    const qval children = ask(self, nullptr, "getchildren");
    if (children.type != QVAL_TYPE_UNDEF) qval_copy_value(return_value, &children);
}

void set_maximum_depth(tree_walk* self, int64_t depth)
{
    if (depth < -1) return vorn_argument_value_error(1, "must be greater than or equal to -1");
    self->maximum_depth = depth > INT32_MAX ? INT32_MAX : depth;
}

void get_maximum_depth(tree_walk* self, qval* return_value)
{
    if (self->maximum_depth == -1)
        qval_set_bool(return_value, false);
    else
        qval_set_int(return_value, self->maximum_depth);
}

// --- RecursiveTreeIterator

void construct_tree(tree_walk* self, unchecked given, std::optional<int64_t> flags, std::optional<int64_t> caching_flags, std::optional<int64_t> mode)
{
    throwing_warnings throwing(vix_ce_InvalidArgumentException);
    vorn_object* inner = given_iterator(given.value);
    if (!inner) return;
    qval iterator = as_value(inner), wrapper, argument;
    if (object_init_ex(&wrapper, vix_ce_RecursiveCachingIterator) == 0) {
        qval_set_int(&argument, caching_flags ? *caching_flags : int64_t{ CATCH_GET_CHILD });
        construct(wrapper.obj, &iterator, &argument);
        if (executor_globals.exception)
            qval_release(&wrapper);
        else
            begin(self, wrapper.obj, mode ? *mode : int64_t{ SELF_FIRST }, flags ? *flags : int64_t{ BYPASS_KEY }, vix_ce_RecursiveTreeIterator);
    }
    qval_release(&iterator);
}

/// Whether another element follows on a level.
bool has_next(tree_walk* self, int32_t depth)
{
    if (depth > self->depth) return false;
    qval object;
    qval_copy(&object, &self->levels[depth].object);
    const bool answer = take_truth(call("hasnext", object.obj));
    qval_release(&object);
    return answer;
}

void draw_prefix(tree_walk* self, smart_str* text)
{
    smart_str_append(text, self->prefix[PREFIX_LEFT]);
    for (int32_t depth = 0; depth < self->depth; depth++)
        smart_str_append(text, self->prefix[has_next(self, depth) ? PREFIX_MID_HAS_NEXT : PREFIX_MID_LAST]);
    smart_str_append(text, self->prefix[has_next(self, self->depth) ? PREFIX_END_HAS_NEXT : PREFIX_END_LAST]);
    smart_str_append(text, self->prefix[PREFIX_RIGHT]);
}

vorn_string* get_prefix(tree_walk* self)
{
    smart_str text = {};
    draw_prefix(self, &text);
    return smart_str_extract(&text);
}

vorn_string* get_postfix(tree_walk* self) { return self->postfix ? vorn_string_hold(self->postfix) : vorn_empty_string; }

/// The element as text; null when there is none, or after throwing.
vorn_string* entry_text(tree_walk* self)
{
    qval value = undefined();
    current(self, &value);
    vorn_string* text = value.type == QVAL_TYPE_UNDEF ? nullptr
        : value.type == QVAL_TYPE_ARRAY               ? vorn_known_string(VORN_STR_ARRAY_CAPITALIZED)
                                                      : qval_try_get_string_func(&value);
    qval_release(&value);
    return text;
}

void get_entry(tree_walk* self, qval* return_value)
{
    if (vorn_string* text = entry_text(self)) qval_set_string(return_value, text);
}

/// Text with the lines of the tree around it. Takes it over.
void draw(tree_walk* self, vorn_string* text, qval* return_value)
{
    smart_str line = {};
    draw_prefix(self, &line);
    smart_str_append(&line, text);
    if (self->postfix) smart_str_append(&line, self->postfix);
    vorn_string_release(text);
    qval_set_string(return_value, smart_str_extract(&line));
}

void current_line(tree_walk* self, qval* return_value)
{
    if (self->flags & BYPASS_CURRENT) return current(self, return_value);
    if (vorn_string* text = entry_text(self)) draw(self, text, return_value);
}

void key_line(tree_walk* self, qval* return_value)
{
    if (self->flags & BYPASS_KEY) return key(self, return_value);
    qval own = {};
    qval_set_null(&own);
    key(self, &own);
    vorn_string* text = qval_try_get_string_func(&own);
    qval_release(&own);
    if (text) draw(self, text, return_value);
}

void set_postfix(tree_walk* self, vorn_string* postfix)
{
    vorn_string_release_if_any(self->postfix);
    self->postfix = vorn_string_hold(postfix);
}

void set_prefix_part(tree_walk* self, int64_t part, vorn_string* value)
{
    if (part < 0 || part >= PREFIX_PARTS) return vorn_argument_value_error(1, "must be a RecursiveTreeIterator::PREFIX_* constant");
    vorn_string_release_if_any(self->prefix[part]);
    self->prefix[part] = vorn_string_hold(value);
}

// --- The classes

template <auto Current, auto Key> vorn_object_iterator* iterate(vorn_class_entry* ce, qval* object, int by_reference)
{
    if (by_reference || tree_walk::from(object->obj)->levels)
        return own_methods_iterator<tree_walk, rewind, valid, Current, Key, next, leave_all_but_first>::get(ce, object, by_reference);
    vorn_throw_error(nullptr, "Object is not initialized");
    return nullptr;
}

constexpr vorn_function_entry walk_methods[] = {
    method<"__construct(Traversable $iterator, int $mode = RecursiveIteratorIterator::LEAVES_ONLY, int $flags = 0)", construct_walk>,
    method<"rewind()", when_ready<rewind>>,
    method<"valid()", valid>,
    method<"key()", when_ready<key>>,
    method<"current()", when_ready<current>>,
    method<"next()", when_ready<next>>,
    method<"getDepth()", when_ready<get_depth>>,
    method<"getSubIterator(?int $level = null)", get_sub_iterator>,
    method<"getInnerIterator()", when_ready<get_inner_iterator>>,
    method<"beginIteration()", do_nothing>,
    method<"endIteration()", do_nothing>,
    method<"callHasChildren()", ask_for_children>,
    method<"callGetChildren()", when_ready<get_children>>,
    method<"beginChildren()", do_nothing>,
    method<"endChildren()", do_nothing>,
    method<"nextElement()", do_nothing>,
    method<"setMaxDepth(int $maxDepth = -1)", set_maximum_depth>,
    method<"getMaxDepth()", get_maximum_depth>,
    {},
};
constexpr class_constant walk_constants[] = {
    { "LEAVES_ONLY", LEAVES_ONLY },
    { "SELF_FIRST", SELF_FIRST },
    { "CHILD_FIRST", CHILD_FIRST },
    { "CATCH_GET_CHILD", CATCH_GET_CHILD },
    {},
};
constexpr class_description walk_class = {
    .name = "RecursiveIteratorIterator",
    .interfaces = { &vorn_ce_iterator, &vix_ce_OuterIterator },
    .methods = walk_methods,
    .constants = walk_constants,
    .create_object = create,
    .get_iterator = iterate<current, key>,
};

constexpr vorn_function_entry tree_methods[] = {
    method<"__construct($iterator, int $flags = RecursiveTreeIterator::BYPASS_KEY, int $cachingIteratorFlags = CachingIterator::CATCH_GET_CHILD, "
           "int $mode = RecursiveTreeIterator::SELF_FIRST)",
        construct_tree>,
    method<"key()", when_ready<key_line>>,
    method<"current()", when_ready<current_line>>,
    method<"getPrefix()", when_ready<get_prefix>>,
    method<"setPostfix(string $postfix)", set_postfix>,
    method<"setPrefixPart(int $part, string $value)", set_prefix_part>,
    method<"getEntry()", when_ready<get_entry>>,
    method<"getPostfix()", when_ready<get_postfix>>,
    {},
};
constexpr class_constant tree_constants[] = {
    { "BYPASS_CURRENT", BYPASS_CURRENT },
    { "BYPASS_KEY", BYPASS_KEY },
    { "PREFIX_LEFT", PREFIX_LEFT },
    { "PREFIX_MID_HAS_NEXT", PREFIX_MID_HAS_NEXT },
    { "PREFIX_MID_LAST", PREFIX_MID_LAST },
    { "PREFIX_END_HAS_NEXT", PREFIX_END_HAS_NEXT },
    { "PREFIX_END_LAST", PREFIX_END_LAST },
    { "PREFIX_RIGHT", PREFIX_RIGHT },
    {},
};
constexpr class_description tree_class = {
    .name = "RecursiveTreeIterator",
    .parent = &vix_ce_RecursiveIteratorIterator,
    .methods = tree_methods,
    .constants = tree_constants,
    .get_iterator = iterate<current_line, key_line>,
};

} // namespace

int vix_register_recursive_iterators()
{
    handlers = tree_walk::standard_handlers();
    handlers.free_obj = free;
    handlers.clone_obj = nullptr;
    handlers.get_method = get_method;
    handlers.get_gc = get_gc;
    handlers.compare = vorn_compare_object_identity;
    vix_ce_RecursiveIteratorIterator = register_class(walk_class);
    vix_ce_RecursiveTreeIterator = register_class(tree_class);
    return 0;
}
