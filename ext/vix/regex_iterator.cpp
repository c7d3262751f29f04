/* RegexIterator: elements that match a regular expression, or what that makes of them.

   The pattern is looked up in the cache of the "pcre" module for each element: an iterator can live longer than that cache. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/base/frame.h"
#include "Vorn/vm/variables.h"
#include "ext/pcre/pcre.h"
#include "ext/vix/dual_iterator.h"

using namespace vix;

namespace {

enum { MATCH, GET_MATCH, ALL_MATCHES, SPLIT, REPLACE };
enum { USE_KEY = 1, INVERT_MATCH = 2 };

/// A variable that a function fills.
struct filled_variable {
    qval cell = {};
    filled_variable()
    {
        qval_set_null(&cell);
        make_reference(&cell);
    }
    filled_variable(const filled_variable&) = delete;
    ~filled_variable() { qval_release(&cell); }
    /// Its value, for the caller.
    qval take() const
    {
        qval value;
        qval_copy(&value, &cell.ref->val);
        return value;
    }
};

/// False after throwing.
bool is_mode(int64_t mode, uint32_t argument_number)
{
    if (mode >= MATCH && mode <= REPLACE) return true;
    vorn_argument_value_error(argument_number,
        "must be RegexIterator::MATCH, RegexIterator::GET_MATCH, RegexIterator::ALL_MATCHES, RegexIterator::SPLIT, or RegexIterator::REPLACE");
    return false;
}

/// False after throwing.
bool is_pattern(vorn_string* pattern)
{
    throwing_warnings throwing(vix_ce_InvalidArgumentException);
    return pcre_get_compiled_regex_cache(pattern) && !executor_globals.exception;
}

template <native::text ClassName> void construct_matching(vorn_execute_data* frame, dual_iterator* self, vorn_object* iterator, vorn_string* pattern,
    std::optional<int64_t> given_mode, int64_t flags, int64_t match_flags)
{
    const int64_t mode = given_mode ? *given_mode : int64_t{ MATCH };
    if (!may_construct(self, ClassName.characters) || !is_mode(mode, 3) || !is_pattern(pattern)) return;
    self->pattern = vorn_string_hold(pattern);
    self->mode = mode;
    self->flags = flags;
    self->match_flags = match_flags;
    self->has_match_flags = vorn_frame_num_args(frame) > 4;
    wrap(self, iterator, iterator->ce);
}

// --- Accepting. The functions take what is matched from `subject`, and put what becomes of the element into its place.

bool matches(pcre_cache_entry* pattern, vorn_string* subject)
{
    qval count;
    qval_set_null(&count);
    qel_pcre_match_impl(pattern, subject, &count, nullptr, false, false, 0, 0);
    return qval_is_true(&count);
}

bool take_matches(dual_iterator* self, bool all, pcre_cache_entry* pattern, vorn_string* subject)
{
    filled_variable found;
    qval count;
    qval_set_null(&count);
    qel_pcre_match_impl(pattern, subject, &count, &found.cell, all, self->has_match_flags, self->match_flags, 0);
    replace(&self->value, found.take());
    return qval_is_true(&count);
}

bool take_pieces(dual_iterator* self, pcre_cache_entry* pattern, vorn_string* subject)
{
    qval pieces;
    qel_pcre_split_impl(pattern, subject, &pieces, -1, self->match_flags);
    const bool several = pieces.type == QVAL_TYPE_ARRAY && pieces.arr->element_count > 1;
    replace(&self->value, pieces);
    return several;
}

bool take_replaced(dual_iterator* self, pcre_cache_entry* pattern, vorn_string* subject)
{
    qval buffer = undefined();
    vorn_string* replacement
        = qval_try_get_string_func(qval_deref(vorn_read_property(self->std.ce, &self->std, "replacement", strlen("replacement"), true, &buffer)));
    qval_release(&buffer);
    if (!replacement) return false;
    size_t count = 0;
    vorn_string* text = qel_pcre_replace_impl(pattern, subject, subject->val, subject->len, replacement, SIZE_MAX, &count);
    vorn_string_release(replacement);
    if (!text) return false;
    qval result;
    qval_set_string(&result, text);
    replace(self->flags & USE_KEY ? &self->key : &self->value, result);
    return count > 0;
}

bool accept(dual_iterator* self)
{
    if (!valid(self) || !self->pattern) return false;
    qval* source = qval_deref(self->flags & USE_KEY ? &self->key : &self->value);
    if (source->type == QVAL_TYPE_ARRAY || source->type == QVAL_TYPE_UNDEF) return false;
    qval held;
    qval_copy(&held, source);
    vorn_string* subject = qval_try_get_string_func(&held);
    qval_release(&held);
    if (!subject) return false;
    const regex::pattern pattern(self->pattern);
    bool accepted = false;
    if (pattern) switch (self->mode) {
        case MATCH: accepted = matches(pattern.entry, subject); break;
        case GET_MATCH: accepted = take_matches(self, false, pattern.entry, subject); break;
        case ALL_MATCHES: accepted = take_matches(self, true, pattern.entry, subject); break;
        case SPLIT: accepted = take_pieces(self, pattern.entry, subject); break;
        default: accepted = take_replaced(self, pattern.entry, subject);
        }
    vorn_string_release(subject);
    return accepted != bool(self->flags & INVERT_MATCH);
}

bool accept_with_children(dual_iterator* self)
{
    const qval* value = qval_deref(&self->value);
    return value->type == QVAL_TYPE_ARRAY ? value->arr->element_count > 0 : accept(self);
}

void get_children(dual_iterator* self, qval* return_value)
{
    qval children = take_children(self);
    if (children.type == QVAL_TYPE_UNDEF) return;
    if (object_init_ex(return_value, self->std.ce) == 0) {
        qval pattern, mode, flags, match_flags;
        qval_set_int(&mode, self->mode);
        qval_set_int(&flags, self->flags);
        qval_set_int(&match_flags, self->match_flags);
        qval_set_string(&pattern, self->pattern);
        construct(return_value->obj, &children, &pattern, &mode, &flags, &match_flags);
    }
    qval_release(&children);
}

// --- Settings

int64_t get_mode(dual_iterator* self) { return self->mode; }
void set_mode(dual_iterator* self, int64_t mode)
{
    if (is_mode(mode, 1) && is_ready(self)) self->mode = mode;
}
int64_t get_flags(dual_iterator* self) { return self->flags; }
void set_flags(dual_iterator* self, int64_t flags) { self->flags = flags; }
int64_t get_match_flags(dual_iterator* self) { return self->has_match_flags ? self->match_flags : 0; }
void set_match_flags(dual_iterator* self, int64_t flags)
{
    self->match_flags = flags;
    self->has_match_flags = true;
}
vorn_string* get_pattern(dual_iterator* self) { return self->pattern ? vorn_string_hold(self->pattern) : vorn_empty_string; }

// --- The classes

constexpr vorn_function_entry regex_methods[] = {
    method<"__construct(Iterator $iterator, string $pattern, int $mode = RegexIterator::MATCH, int $flags = 0, int $pregFlags = 0)",
        construct_matching<"RegexIterator">>,
    method<"accept()", ready<accept>>,
    method<"getMode()", ready<get_mode>>,
    method<"setMode(int $mode)", set_mode>,
    method<"getFlags()", ready<get_flags>>,
    method<"setFlags(int $flags)", ready<set_flags>>,
    method<"getPregFlags()", ready<get_match_flags>>,
    method<"setPregFlags(int $pregFlags)", ready<set_match_flags>>,
    method<"getRegex()", ready<get_pattern>>,
    {},
};
constexpr class_property regex_properties[] = { property<"public $replacement = null">, {} };
constexpr class_constant regex_constants[] = {
    { "USE_KEY", USE_KEY },
    { "INVERT_MATCH", INVERT_MATCH },
    { "MATCH", MATCH },
    { "GET_MATCH", GET_MATCH },
    { "ALL_MATCHES", ALL_MATCHES },
    { "SPLIT", SPLIT },
    { "REPLACE", REPLACE },
    {},
};
constexpr class_description regex_class = {
    .name = "RegexIterator",
    .parent = &vix_ce_FilterIterator,
    .methods = regex_methods,
    .properties = regex_properties,
    .constants = regex_constants,
};

constexpr vorn_function_entry recursive_methods[] = {
    method<"__construct(RecursiveIterator $iterator, string $pattern, int $mode = RecursiveRegexIterator::MATCH, int $flags = 0, int $pregFlags = 0)",
        construct_matching<"RecursiveRegexIterator">>,
    method<"accept()", ready<accept_with_children>>,
    method<"hasChildren()", ready<has_children>>,
    method<"getChildren()", ready<get_children>>,
    {},
};
constexpr class_description recursive_class = {
    .name = "RecursiveRegexIterator",
    .parent = &vix_ce_RegexIterator,
    .interfaces = { &vix_ce_RecursiveIterator },
    .methods = recursive_methods,
};

} // namespace

int vix_register_regex_iterators()
{
    vix_ce_RegexIterator = register_class(regex_class);
    vix_ce_RecursiveRegexIterator = register_class(recursive_class);
    return 0;
}
