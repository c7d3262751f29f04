/* The comparisons that array functions sort and search with: one plain function for each kind, all other forms from a template. */
#include "ext/standard/arrays/compare.h"

#include <string.h>

#include "Vorn/api/constants.h"
#include "Vorn/base/decimal.h"
#include "Vorn/base/operators.h"
#include "ext/standard/arrays/arrays.h"
#include "ext/standard/arrays/ranks.h"
#include "ext/standard/strings/strings.h"
#include "main/errors.h"

namespace {

template <class Number> int order(Number a, Number b) { return a == b ? 0 : a < b ? -1 : 1; }

// --- By value

qval* value_of(vorn_bucket* bucket) { return qval_follow_indirect(&bucket->val); }

int regular_value(vorn_bucket* a, vorn_bucket* b)
{
    if (a->val.type == QVAL_TYPE_LONG && b->val.type == QVAL_TYPE_LONG) [[likely]]
        return order(a->val.lval, b->val.lval);
    return vorn_compare(value_of(a), value_of(b));
}
int numeric_value(vorn_bucket* a, vorn_bucket* b) { return numeric_compare_function(value_of(a), value_of(b)); }

// --- As text

/// A value or a key as text. Integers need no string.
class text {
    char digits[21];
    vorn_string* held = nullptr;

    void print(int64_t number)
    {
        char* end = digits + sizeof digits - 1;
        bytes = vorn_print_long_to_buf(end, number);
        length = size_t(end - bytes);
    }
    void show(const vorn_string* string)
    {
        bytes = string->val;
        length = string->len;
    }

public:
    const char* bytes;
    size_t length;

    /// A string behind a reference is held: turning the other value into text can run script code, which may assign to the variable.
    explicit text(qval* value)
    {
        if (value->type == QVAL_TYPE_STRING)
            show(value->str);
        else if (value = qval_deref(value); value->type == QVAL_TYPE_LONG)
            print(value->lval);
        else
            show(held = qval_get_string(value));
    }
    explicit text(const vorn_bucket* keyed)
    {
        if (keyed->key)
            show(keyed->key);
        else
            print(int64_t(keyed->h));
    }
    text(const text&) = delete;
    ~text() { vorn_string_release_if_any(held); }
};

using compare_bytes = int (*)(const char*, size_t, const char*, size_t);
template <compare_bytes Compare> int text_of_value(vorn_bucket* a, vorn_bucket* b)
{
    const text first(value_of(a)), second(value_of(b));
    return Compare(first.bytes, first.length, second.bytes, second.length);
}
template <compare_bytes Compare> int text_of_key(vorn_bucket* a, vorn_bucket* b)
{
    const text first(a), second(b);
    return Compare(first.bytes, first.length, second.bytes, second.length);
}
int collate(const char* a, size_t, const char* b, size_t) { return strcoll(a, b); }
template <bool FoldCase> int natural_order(const char* a, size_t a_length, const char* b, size_t b_length)
{
    return strnatcmp_ex(a, a_length, b, b_length, FoldCase);
}

// --- By key

int compare_key_to_name(int64_t key, const vorn_string* name)
{
    int64_t integer;
    double number;
    switch (vorn_numeric_string(name->val, name->len, &integer, &number, true, nullptr)) {
    case QVAL_TYPE_LONG: return order(key, integer);
    case QVAL_TYPE_DOUBLE: return order(double(key), number);
    default: return order<int64_t>(key, 0);
    }
}
int regular_key(vorn_bucket* a, vorn_bucket* b)
{
    if (!a->key) return b->key ? compare_key_to_name(int64_t(a->h), b->key) : order(int64_t(a->h), int64_t(b->h));
    return b->key ? vorni_smart_strcmp(a->key, b->key) : -compare_key_to_name(int64_t(b->h), a->key);
}

double number_of_key(const vorn_bucket* bucket) { return bucket->key ? vorn_strtod(bucket->key->val, nullptr) : double(int64_t(bucket->h)); }
int numeric_key(vorn_bucket* a, vorn_bucket* b)
{
    return a->key || b->key ? order(number_of_key(a), number_of_key(b)) : order(int64_t(a->h), int64_t(b->h));
}

// --- All forms of a comparison

template <vorn_bucket_compare Plain, bool Reverse, bool Stable> int form(vorn_bucket* a, vorn_bucket* b)
{
    const int result = Plain(a, b);
    if (result == 0) return Stable ? array_cmp_tie_position(a, b) : 0;
    return Reverse ? (result > 0 ? -1 : 1) : result;
}

struct forms {
    vorn_bucket_compare plain[2], stable[2]; // [1] is the reverse
    vorn_sort_func sort[2];
};
template <vorn_bucket_compare Plain, ranks::kind Ranks, bool ByKey> constexpr forms forms_of = {
    { Plain, form<Plain, true, false> },
    { form<Plain, false, true>, form<Plain, true, true> },
    { ranks::sort_or_compare<Ranks, ByKey, false>, ranks::sort_or_compare<Ranks, ByKey, true> },
};

struct kind {
    forms values, keys;
};
template <vorn_bucket_compare Value, vorn_bucket_compare Key, ranks::kind Ranks> constexpr kind kind_of
    = { forms_of<Value, Ranks, false>, forms_of<Key, Ranks, true> };
template <compare_bytes Compare, ranks::kind Ranks = ranks::kind::none> constexpr kind kind_of_text
    = kind_of<text_of_value<Compare>, text_of_key<Compare>, Ranks>;

constexpr kind regular = kind_of<regular_value, regular_key, ranks::kind::regular>,
               numeric = kind_of<numeric_value, numeric_key, ranks::kind::number>, string = kind_of_text<vorn_binary_strcmp, ranks::kind::text>,
               string_ci = kind_of_text<vorn_binary_strcasecmp_l, ranks::kind::folded_text>, locale = kind_of_text<collate>,
               natural = kind_of_text<natural_order<false>>, natural_ci = kind_of_text<natural_order<true>>;

const kind& kind_for(int64_t flags)
{
    const bool fold_case = flags & SORT_FLAG_CASE;
    switch (flags & ~int64_t(SORT_FLAG_CASE)) {
    case SORT_NUMERIC: return numeric;
    case SORT_STRING: return fold_case ? string_ci : string;
    case SORT_LOCALE_STRING: return locale;
    case SORT_NATURAL: return fold_case ? natural_ci : natural;
    default: return regular;
    }
}

// --- By a callback

user_comparison* in_use;

/// What the callback answers; false when it gave no answer.
bool ask(callable* callback, const qval* a, const qval* b, qval* answer)
{
    qval arguments[2];
    qval_copy_value(&arguments[0], a);
    qval_copy_value(&arguments[1], b);
    return callback->call(answer, arguments, 2);
}
int sign_of(qval* answer)
{
    const int64_t number = qval_get_long(answer);
    qval_release(answer);
    return order<int64_t>(number, 0);
}

[[gnu::cold]] void advise_against_booleans()
{
    if (in_use->notice_given) return;
    in_use->notice_given = true;
    qel_error_docref(
        nullptr, E_DEPRECATED, "Returning bool from comparison function is deprecated, return an integer less than, equal to, or greater than zero");
}

int ask_for_order(callable* callback, const qval* a, const qval* b)
{
    qval answer;
    if (!ask(callback, a, b, &answer)) return 0;
    if (answer.type == QVAL_TYPE_LONG) [[likely]]
        return order<int64_t>(answer.lval, 0);
    if (answer.type == QVAL_TYPE_FALSE || answer.type == QVAL_TYPE_TRUE) {
        advise_against_booleans();
        // False can mean "less" as well as "equal": the other way round tells.
        if (answer.type == QVAL_TYPE_FALSE) return ask(callback, b, a, &answer) ? -sign_of(&answer) : 0;
    }
    return sign_of(&answer);
}

/// The key as an argument; the array holds its string.
qval key_of(const vorn_bucket* bucket)
{
    qval key;
    if (bucket->key)
        qval_set_string(&key, bucket->key);
    else
        qval_set_int(&key, int64_t(bucket->h));
    return key;
}

// --- Constants

constexpr constant_row constants[] = {
#define ROW(name, value) { #name, name },
    QEL_ARRAY_CONSTANTS(ROW)
#undef ROW
};

} // namespace

int array_cmp_tie_position(const vorn_bucket* a, const vorn_bucket* b) { return order(a->val.u2, b->val.u2); }

void array_sort_values(vorn_array* array, int64_t flags, bool reverse, bool renumber)
{
    const forms& forms = kind_for(flags).values;
    vorn_hash_sort_ex(array, forms.sort[reverse], forms.stable[reverse], renumber);
}
void array_sort_keys(vorn_array* array, int64_t flags, bool reverse)
{
    const forms& forms = kind_for(flags).keys;
    vorn_hash_sort_ex(array, forms.sort[reverse], forms.stable[reverse], false);
}
vorn_bucket_compare array_select_value_cmp_plain(int64_t flags, bool reverse) { return kind_for(flags).values.plain[reverse]; }

int array_value_cmp_regular(vorn_bucket* a, vorn_bucket* b) { return regular_value(a, b); }

user_comparison::user_comparison(callable* values, callable* keys)
    : outer(in_use)
    , values(values)
    , keys(keys)
{
    in_use = this;
}
user_comparison::~user_comparison() { in_use = outer; }

int array_value_cmp_user(vorn_bucket* a, vorn_bucket* b) { return ask_for_order(in_use->values, value_of(a), value_of(b)); }
int array_key_cmp_user(vorn_bucket* a, vorn_bucket* b)
{
    const qval first = key_of(a), second = key_of(b);
    return ask_for_order(in_use->keys, &first, &second);
}
int array_value_cmp_user_stable(vorn_bucket* a, vorn_bucket* b) { return form<array_value_cmp_user, false, true>(a, b); }
int array_key_cmp_user_stable(vorn_bucket* a, vorn_bucket* b) { return form<array_key_cmp_user, false, true>(a, b); }
int array_value_cmp_user_simple(qval* a, qval* b)
{
    qval answer;
    return ask(in_use->values, a, b, &answer) ? sign_of(&answer) : 0;
}

bool comparing_runs_script_code(const vorn_array* array)
{
    for (auto [h, key, cell] : followed_elements(array)) {
        const uint8_t type = qval_deref(cell)->type;
        if (type == QVAL_TYPE_ARRAY || type == QVAL_TYPE_OBJECT) return true;
    }
    return false;
}

int array_minit(int, int module_number)
{
    register_constants(constants, module_number);
    return 0;
}
