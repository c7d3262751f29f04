/* C++ only. Built-in functions and methods as ordinary C++ functions with ordinary types.

   A row gives the signature as scripts see it. Argument checks, conversions, argument information, defaults and error texts
   all follow from that text, and a C++ type that does not fit the text does not compile:

       constexpr vorn_function_entry string_functions[] = {
           fn<"str_repeat(string $string, int $times): string", str_repeat>,
           {} };

   PARAMETERS. The text, and the C++ type that receives it:

       int $a, float $a, bool $a       int64_t, double, bool
       string $a                       vorn_string*, or std::string_view
       string $a                       path            a string without zero bytes; use it for every file name
       array $a, object $a             vorn_array*, vorn_object*
       DateTime $a                     vorn_object*    an instance of the class; any class name will do
       callable $a                     callable&       ready to call: callback.call(&result, arguments, count)
       $a                              vorn_resource*  resources have no type in the language
       mixed $a, $a                    qval*
       string|int $a, iterable $a      qval*           already converted to one of the types
       object|string $a                unchecked       .value as passed, for functions that check and report by themselves
       ?string $a, ?array $a, …        the same pointer, null for null;  ?callable: if (callback)
       ?int $a, ?float $a, ?bool $a    std::optional<int64_t>, …
       int $a = 0, string $a = ","     the plain type: the literal arrives when the argument is left out. Only a vorn_string*
                                       cannot be made from a literal other than "": take a std::string_view for those
       int $a = ENT_QUOTES             std::optional<int64_t>: empty when left out. So for every default that is no literal
       $a = ?                          the same; "?" says that the default cannot be told (reflection shows none)
       &$a                             reference       out.set(value); setting one that was not passed does nothing
       array &$a                       vorn_array*     the caller's array, made its own copy first: change it in place
       array|object &$a                qval*           the caller's value behind the reference
       &?$a                            qval*           by reference where the caller can, else by value
       mixed ...$a, int ...$a          std::span<qval> each one checked and converted like a single argument
       mixed ...$a                     arguments       the same, and unknown named arguments are accepted too

   Borrowed, all of them: the frame owns the arguments, also the converted ones, until the function has returned.

   RESULTS. What the function returns:

       : void, : int, : float, : bool  void, int64_t, double, bool
       : string, : array, : DateTime   vorn_string*, vorn_array*, vorn_object*: a reference that the caller takes over
       : string|false, : array|false   the same; null becomes false
       : ?string                       the same; null becomes null
       : int|false, : ?int             std::optional<int64_t>; empty becomes false or null
       : string                        std::string_view, const char*: copied; a null text becomes false or null
       (no type)                       vorn_resource*; null becomes false
       : anything                      void f(…, qval* return_value): one parameter more than the text has. It is null on entry

   A function that throws (vorn_value_error and the like) returns at once; its result does not matter.

   FRAME. A first parameter of type vorn_execute_data* receives the frame; the text does not mention it.

   METHODS. method<> rows take the object first, after the frame if that is wanted. Access words stand before the name:

       method<"getName(): string", get_name>                            vorn_string* get_name(vorn_object* self)
       method<"final protected setName(string $name): void", set_name>
       method<"static create(): static", create>                        vorn_object* create()
       method<"abstract count(): int">                                  no function at all
       method<"format(string $format): string", format>                 vorn_string* format(date_object* self, vorn_string* format),
                                                                        where date_object::from(vorn_object*) gives the native state

   Other words before the name: "deprecated"; "&" for functions that return a reference.

   BY HAND. raw<"text", handler> and raw_method<> take a plain handler (frame, return_value), which parses its arguments itself
   (parse.h); the text still gives the argument information. */
#pragma once

#include <bit>
#include <initializer_list>
#include <optional>
#include <span>
#include <string_view>
#include <type_traits>
#include <utility>

#include "Vorn/api/call.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/hash.h"

namespace native {

// --- What parameters can be received as

struct path {
    vorn_string* string;
    operator const char*() const { return string->val; }
    operator vorn_string*() const { return string; }
};

struct unchecked {
    qval* value;
};

struct arguments {
    qval* values;
    uint32_t count;
    vorn_array* named; // unknown named arguments by name, or null
};

/// A callback, resolved once. Calling it runs script code.
struct callable {
    vorn_fcall_info info;
    vorn_fcall_info_cache cache;
    vorn_repeated_call repeated;
    explicit operator bool() const { return info.size != 0; }
    /// False when the call failed or threw; the result is undefined then. The caller releases a result.
    bool call(qval* result, qval* arguments, uint32_t count);
    /// Takes over the arguments, in any case.
    bool call_consuming(qval* result, qval* arguments, uint32_t count);
};

/// A variable of the caller. Setting it can run script code (the old value's destructor) and can throw, when typed
/// properties share the variable; false then.
struct reference {
    vorn_reference* variable; // null: not passed
    explicit operator bool() const { return variable != nullptr; }
    qval* value() const { return &variable->val; }
    /// Takes over the caller's reference to a counted value.
    bool set_value(qval* value) const;
    bool set_null() const
    {
        return set_as([](qval*) {});
    }
    bool set(bool value) const
    {
        return set_as([=](qval* cell) { qval_set_bool(cell, value); });
    }
    bool set(int64_t value) const
    {
        return set_as([=](qval* cell) { qval_set_int(cell, value); });
    }
    bool set(double value) const
    {
        return set_as([=](qval* cell) { qval_set_double(cell, value); });
    }
    bool set(vorn_string* value) const
    {
        return set_as([=](qval* cell) { qval_set_string(cell, value); });
    }
    bool set(vorn_array* value) const
    {
        return set_as([=](qval* cell) { qval_set_array(cell, value); });
    }
    bool set(vorn_object* value) const
    {
        return set_as([=](qval* cell) { qval_set_object(cell, value); });
    }
    bool set(vorn_resource* value) const
    {
        return set_as([=](qval* cell) { qval_set_resource(cell, value); });
    }
    bool set(std::string_view text) const; // copied
    bool set(const char* text) const { return set(std::string_view(text)); }

private:
    template <typename Fill> bool set_as(Fill fill) const
    {
        qval cell;
        qval_set_null(&cell);
        fill(&cell);
        return set_value(&cell);
    }
};

/// For functions that give int|false: false for a number below zero.
inline std::optional<int64_t> unless_negative(int64_t number) { return number < 0 ? std::nullopt : std::optional(number); }

// --- The signature text, read at compile time

template <size_t N> struct text {
    char characters[N];
    consteval text(const char (&literal)[N])
    {
        for (size_t i = 0; i < N; i++) characters[i] = literal[i];
    }
};

constexpr unsigned max_parameters = 12, max_default_length = 16;

enum class default_kind : uint8_t { required, unknown, null, literal, string, expression };

struct parameter {
    uint32_t type = 0; // type bits, send mode, variadic
    uint16_t classes = 0, name = 0, default_text = 0; // offsets into signature::names; 0: none
    default_kind kind = default_kind::required;
    int64_t literal = 0; // int, bool, or the bits of a float
    char bytes[max_default_length] = {}; // of a string
    uint8_t length = 0;
};

/// Names stand in `names` one behind the other, each closed by a zero byte; the function's own name comes first.
template <size_t N> struct signature {
    char names[N + 1] = {};
    uint32_t flags = 0;
    uint16_t count = 0, required = 0;
    bool returns_reference = false;
    parameter result;
    parameter parameters[max_parameters];
};

constexpr uint32_t type_bit(std::string_view word)
{
    constexpr std::pair<std::string_view, uint32_t> words[] = { { "int", VORN_TYPE_MAY_BE_LONG }, { "string", VORN_TYPE_MAY_BE_STRING },
        { "bool", VORN_TYPE_MAY_BE_BOOL }, { "array", VORN_TYPE_MAY_BE_ARRAY }, { "float", VORN_TYPE_MAY_BE_DOUBLE },
        { "mixed", VORN_TYPE_MAY_BE_ANY }, { "null", VORN_TYPE_MAY_BE_NULL }, { "false", VORN_TYPE_MAY_BE_FALSE }, { "void", VORN_TYPE_MAY_BE_VOID },
        { "object", VORN_TYPE_MAY_BE_OBJECT }, { "callable", VORN_TYPE_MAY_BE_CALLABLE }, { "iterable", VORN_TYPE_MAY_BE_ITERABLE },
        { "static", VORN_TYPE_MAY_BE_STATIC } };
    for (const auto& [name, bit] : words)
        if (word == name) return bit;
    return 0;
}

constexpr uint32_t modifier_bit(std::string_view word)
{
    constexpr std::pair<std::string_view, uint32_t> words[]
        = { { "public", VORN_ACC_PUBLIC }, { "static", VORN_ACC_STATIC }, { "final", VORN_ACC_FINAL }, { "protected", VORN_ACC_PROTECTED },
              { "private", VORN_ACC_PRIVATE }, { "abstract", VORN_ACC_ABSTRACT }, { "deprecated", VORN_FN_DEPRECATED } };
    for (const auto& [name, bit] : words)
        if (word == name) return bit;
    return 0;
}

constexpr bool is_name_character(char c) { return ascii::is_alphanumeric(c) || c == '_' || c == '\\'; }

/// Stops the compiler at the place of the fault; the name of the function is the message.
inline void malformed_signature() { }

template <size_t N> struct signature_reader {
    const char* at;
    signature<N> result = {};
    uint16_t used = 0;

    constexpr void skip_blanks()
    {
        while (*at == ' ') at++;
    }
    constexpr bool take(char c)
    {
        skip_blanks();
        if (*at != c) return false;
        at++;
        return true;
    }
    constexpr void expect(char c)
    {
        if (!take(c)) malformed_signature();
    }
    constexpr std::string_view word()
    {
        skip_blanks();
        const char* start = at;
        while (is_name_character(*at)) at++;
        return { start, size_t(at - start) };
    }
    constexpr uint16_t keep(std::string_view name)
    {
        uint16_t start = used;
        for (char c : name) result.names[used++] = c;
        result.names[used++] = 0;
        return start;
    }
    constexpr void read_type(parameter& target)
    {
        if (take('?')) target.type |= VORN_TYPE_MAY_BE_NULL;
        do {
            std::string_view name = word();
            if (name.empty()) return;
            if (uint32_t bit = type_bit(name)) {
                target.type |= bit;
                continue;
            }
            target.type |= VORN_TYPE_NAME;
            if (!target.classes)
                target.classes = keep(name);
            else { // class names of a union stand together, joined by "|"
                result.names[used - 1] = '|';
                keep(name);
            }
        } while (take('|'));
    }
    constexpr void read_default(parameter& target)
    {
        skip_blanks();
        const char* start = at;
        char quote = 0;
        for (int depth = 0; *at && (quote || depth || (*at != ',' && *at != ')')); at++) {
            if (quote) {
                if (*at == '\\')
                    at++;
                else if (*at == quote)
                    quote = 0;
            } else if (*at == '"' || *at == '\'')
                quote = *at;
            else if (*at == '[' || *at == '(')
                depth++;
            else if (*at == ']' || *at == ')')
                depth--;
        }
        std::string_view value(start, size_t(at - start));
        target.kind = default_kind::expression;
        if (value == "?") {
            target.kind = default_kind::unknown;
            return;
        }
        target.default_text = keep(value);
        if (value == "null")
            target.kind = default_kind::null;
        else if (value == "true" || value == "false" || value == "[]" || value == "\"\"") {
            target.kind = default_kind::literal;
            target.literal = value == "true";
        } else if (value[0] == '"')
            read_string(value.substr(1, value.size() - 2), target);
        else
            read_number(value, target);
    }
    constexpr void read_string(std::string_view value, parameter& target)
    {
        target.kind = default_kind::string;
        for (size_t i = 0; i < value.size(); i++) {
            char c = value[i];
            if (c == '\\') {
                constexpr std::string_view letters = "nrtvf0\\\"$", meanings("\n\r\t\v\f\0\\\"$", 9), digits = "0123456789abcdef";
                size_t which = letters.find(value[++i]);
                if (value[i] == 'x') {
                    c = char(digits.find(value[i + 1]) * 16 + digits.find(value[i + 2]));
                    i += 2;
                } else {
                    if (which == letters.npos) malformed_signature();
                    c = meanings[which];
                }
            }
            if (target.length == max_default_length) {
                target.kind = default_kind::expression; // too long to be carried along
                return;
            }
            target.bytes[target.length++] = c;
        }
    }
    constexpr void read_number(std::string_view value, parameter& target)
    {
        bool negative = value[0] == '-', fraction = false;
        const int base = value.size() > 1 && value[0] == '0' && value[1] != '.' ? 8 : 10;
        int64_t digits = 0, scale = 1;
        for (char c : value.substr(negative)) {
            if (c == '.' && !fraction)
                fraction = true;
            else if (ascii::is_digit(c)) {
                digits = digits * base + (c - '0');
                if (fraction) scale *= 10;
            } else
                return; // a constant or an expression
        }
        if (negative) digits = -digits;
        target.kind = default_kind::literal;
        target.literal = target.type & VORN_TYPE_MAY_BE_DOUBLE ? std::bit_cast<int64_t>(double(digits) / double(scale)) : digits;
    }
    constexpr void read_parameter(parameter& target)
    {
        read_type(target);
        if (take('&')) target.type |= take('?') ? VORN_ARG_PREFER_REFERENCE : VORN_ARG_BY_REFERENCE;
        if (take('.')) {
            expect('.');
            expect('.');
            target.type |= VORN_ARG_VARIADIC;
        }
        expect('$');
        target.name = keep(word());
        if (take('=')) read_default(target);
        if (target.kind == default_kind::required && !(target.type & VORN_ARG_VARIADIC)) result.required = result.count + 1;
    }
    constexpr signature<N> read()
    {
        std::string_view name;
        for (;;) {
            if (take('&')) result.returns_reference = true;
            name = word();
            skip_blanks();
            if (*at == '(') break;
            uint32_t bit = modifier_bit(name);
            if (!bit) malformed_signature();
            result.flags |= bit;
        }
        keep(name);
        expect('(');
        while (!take(')')) {
            if (result.count == max_parameters) malformed_signature();
            read_parameter(result.parameters[result.count]);
            result.count++;
            if (!take(',') && *at != ')') malformed_signature();
        }
        if (take(':')) read_type(result.result);
        skip_blanks();
        if (*at) malformed_signature();
        return result;
    }
};

/// The records that registration reads, with the names they point at.
template <size_t Count> struct argument_information {
    vorn_internal_arg_info entries[Count + 1] = {};
};

template <text Text> struct row {
    static constexpr auto parsed = signature_reader<sizeof(Text.characters)>{ Text.characters }.read();
    static constexpr auto names = [] {
        struct {
            char characters[sizeof(parsed.names)];
        } copy = {};
        for (size_t i = 0; i < sizeof(parsed.names); i++) copy.characters[i] = parsed.names[i];
        return copy;
    }();
    static constexpr const char* name_at(uint16_t offset) { return offset ? names.characters + offset : nullptr; }
    static constexpr auto information = [] {
        argument_information<parsed.count> filled;
        uint32_t mode = parsed.returns_reference ? VORN_ARG_BY_REFERENCE : 0;
        filled.entries[0]
            = { { .required_num_args = parsed.required }, { const_cast<char*>(name_at(parsed.result.classes)), parsed.result.type | mode }, nullptr };
        for (unsigned i = 0; i < parsed.count; i++) {
            const parameter& source = parsed.parameters[i];
            filled.entries[i + 1]
                = { { .name = name_at(source.name) }, { const_cast<char*>(name_at(source.classes)), source.type }, name_at(source.default_text) };
        }
        return filled;
    }();
};

// --- From text and C++ types to a handler

/// Bits of argument_rule::accepts beside the type bits and send modes.
constexpr uint32_t without_zero_bytes = 0x10000000, anything = 0x20000000;

struct argument_rule {
    uint32_t accepts = 0;
    bool has_literal = false;
    uint8_t length = 0;
    int64_t literal = 0;
    char bytes[max_default_length] = {};
};

struct argument_counts {
    uint16_t required = 0, declared = 0; // the variadic one is not declared
    bool variadic = false, takes_named = false, takes_result = false;
};

constexpr uint32_t plain_type(uint32_t type) { return type & VORN_TYPE_MASK & ~VORN_TYPE_MAY_BE_NULL; }

/// Everything a handler needs to know of the text, in numbers: the text itself would fill the symbol names.
template <size_t Count> struct rule_list {
    argument_counts counts;
    uint32_t result_type = 0;
    argument_rule list[Count ? Count : 1];

    constexpr unsigned callables_before(size_t index) const
    {
        unsigned found = 0;
        for (size_t i = 0; i < index; i++) found += plain_type(list[i].accepts) == VORN_TYPE_MAY_BE_CALLABLE;
        return found;
    }
    constexpr bool has_classes() const
    {
        for (const argument_rule& rule : list)
            if (rule.accepts & VORN_TYPE_NAME) return true;
        return false;
    }
};

/// Where the last accepted class of each parameter is remembered, so that the usual class passes with one comparison.
using class_memory = vorn_class_entry*;

/// Counts, checks and converts the arguments in their slots, left to right; false after throwing. Runs script code.
[[gnu::cold, gnu::noinline]] bool prepare_arguments(
    vorn_execute_data* frame, const argument_counts& counts, const argument_rule* rules, class_memory* classes, callable* callables);
void return_text(qval* result, std::string_view text);

/// What a parameter of C++ type T accepts: fits() compares with the text, get() reads the checked slot.
template <typename T> struct received {
    static constexpr bool fits(uint32_t) { return false; }
};
template <typename T, uint32_t Type> struct received_scalar {
    static constexpr bool fits(uint32_t type) { return (type & VORN_TYPE_MASK) == Type; }
};
template <> struct received<int64_t> : received_scalar<int64_t, VORN_TYPE_MAY_BE_LONG> {
    static int64_t get(qval* slot) { return slot->lval; }
    static int64_t from_literal(int64_t literal) { return literal; }
};
template <> struct received<bool> : received_scalar<bool, VORN_TYPE_MAY_BE_BOOL> {
    static bool get(qval* slot) { return slot->type == QVAL_TYPE_TRUE; }
    static bool from_literal(int64_t literal) { return literal; }
};
template <> struct received<double> : received_scalar<double, VORN_TYPE_MAY_BE_DOUBLE> {
    static double get(qval* slot) { return slot->type == QVAL_TYPE_DOUBLE ? slot->dval : double(slot->lval); }
    static double from_literal(int64_t literal) { return std::bit_cast<double>(literal); }
};
template <typename T, uint32_t Type, T* qval::*Member> struct received_pointer {
    static constexpr bool fits(uint32_t type) { return plain_type(type) && (plain_type(type) & ~Type) == 0; }
    static T* get(qval* slot) { return slot->type == QVAL_TYPE_NULL ? nullptr : slot->*Member; }
    static T* from_literal(int64_t) { return nullptr; }
};
template <> struct received<vorn_string*> : received_pointer<vorn_string, VORN_TYPE_MAY_BE_STRING, &qval::str> {
    static vorn_string* from_literal(int64_t) { return vorn_empty_string; }
};
template <> struct received<vorn_array*> : received_pointer<vorn_array, VORN_TYPE_MAY_BE_ARRAY, &qval::arr> {
    static vorn_array* from_literal(int64_t) { return VORN_EMPTY_ARRAY; }
};
template <> struct received<vorn_object*> : received_pointer<vorn_object, VORN_TYPE_MAY_BE_OBJECT | VORN_TYPE_NAME, &qval::obj> {
};
template <> struct received<vorn_resource*> : received_pointer<vorn_resource, VORN_TYPE_MAY_BE_RESOURCE, &qval::res> {
    static constexpr bool fits(uint32_t type) { return !plain_type(type); }
};
template <> struct received<path> : received_scalar<path, VORN_TYPE_MAY_BE_STRING> {
    static path get(qval* slot) { return { slot->str }; }
    static path from_literal(int64_t) { return { vorn_empty_string }; }
};
template <> struct received<std::string_view> : received_scalar<std::string_view, VORN_TYPE_MAY_BE_STRING> {
    static std::string_view get(qval* slot) { return { slot->str->val, slot->str->len }; }
    static std::string_view from_literal(int64_t) { return {}; }
};
template <> struct received<qval*> {
    static constexpr bool fits(uint32_t) { return true; }
    static qval* get(qval* slot) { return slot; }
    static qval* from_literal(int64_t) { return nullptr; }
};
template <> struct received<unchecked> {
    static constexpr bool fits(uint32_t) { return true; }
    static unchecked get(qval* slot) { return { slot }; }
    static unchecked from_literal(int64_t) { return {}; }
};
template <typename T> struct received<std::optional<T>> {
    static constexpr bool fits(uint32_t type) { return received<T>::fits(type & ~VORN_TYPE_MAY_BE_NULL); }
    static std::optional<T> get(qval* slot) { return slot->type == QVAL_TYPE_NULL ? std::nullopt : std::optional<T>(received<T>::get(slot)); }
    static std::optional<T> from_literal(int64_t literal) { return received<T>::from_literal(literal); }
};

template <typename T> constexpr bool is_optional = false;
template <typename T> constexpr bool is_optional<std::optional<T>> = true;
template <typename T> constexpr bool is_variadic = std::is_same_v<T, std::span<qval>> || std::is_same_v<T, arguments>;

/// Whether T can receive the parameter, in every case that the text allows.
template <typename T> constexpr bool fits(const parameter& source)
{
    const uint32_t type = source.type;
    if (type & VORN_ARG_VARIADIC) return is_variadic<T>;
    if (std::is_same_v<T, reference>) return type & VORN_ARG_BY_REFERENCE;
    if (std::is_same_v<T, callable&>) return plain_type(type) == VORN_TYPE_MAY_BE_CALLABLE;
    if (type & VORN_ARG_BY_REFERENCE && !std::is_same_v<T, vorn_array*> && !std::is_same_v<T, qval*>) return false;
    if (!received<T>::fits(type)) return false;
    if (std::is_pointer_v<T> || std::is_same_v<T, unchecked> || is_optional<T>)
        return !(std::is_same_v<T, vorn_string*> && (source.kind == default_kind::string || source.kind == default_kind::expression));
    if (source.kind == default_kind::string) return std::is_same_v<T, std::string_view>;
    return source.kind == default_kind::required || source.kind == default_kind::literal;
}

template <typename T> constexpr argument_rule rule_for(const parameter& source)
{
    argument_rule rule;
    rule.accepts = source.type & (VORN_TYPE_MASK | VORN_ARG_SEND_MODE);
    rule.has_literal = source.kind == default_kind::literal || source.kind == default_kind::string;
    rule.literal = source.literal;
    rule.length = source.length;
    for (unsigned i = 0; i < source.length && rule.has_literal; i++) rule.bytes[i] = source.bytes[i];
    if (source.kind == default_kind::null && plain_type(rule.accepts)) rule.accepts |= VORN_TYPE_MAY_BE_NULL;
    if (std::is_same_v<T, vorn_resource*>)
        rule.accepts |= VORN_TYPE_MAY_BE_RESOURCE | (source.kind == default_kind::null ? VORN_TYPE_MAY_BE_NULL : 0);
    if (std::is_same_v<T, path> || std::is_same_v<T, std::optional<path>>) rule.accepts |= without_zero_bytes;
    if (std::is_same_v<T, unchecked> || plain_type(rule.accepts) == 0 || (rule.accepts & VORN_TYPE_MAY_BE_ANY) == VORN_TYPE_MAY_BE_ANY)
        rule.accepts = (rule.accepts & VORN_ARG_SEND_MODE) | anything;
    return rule;
}

/// True when the slot can be used as it is. Whatever is rare is left to prepare_arguments.
template <argument_rule Rule> [[gnu::always_inline]] inline bool passes(const qval* slot, const class_memory* memory)
{
    constexpr uint32_t types = Rule.accepts & VORN_TYPE_MASK & ~VORN_TYPE_NAME;
    if constexpr (Rule.accepts & VORN_ARG_BY_REFERENCE) {
        if (slot->type != QVAL_TYPE_REFERENCE) return false;
        if constexpr (Rule.accepts & anything) return true;
        const qval& value = slot->ref->val;
        return types & VORN_TYPE_MAY_BE_ARRAY && value.type == QVAL_TYPE_ARRAY && qval_is_counted(&value) && value.counted->refcount == 1;
    } else if constexpr (Rule.accepts & anything)
        return true;
    else if constexpr (Rule.accepts & without_zero_bytes || types & (VORN_TYPE_MAY_BE_CALLABLE | VORN_TYPE_MAY_BE_ITERABLE))
        return false;
    else if constexpr (Rule.accepts & VORN_TYPE_NAME)
        return slot->type == QVAL_TYPE_OBJECT ? slot->obj->ce == *memory : (types >> slot->type) & 1;
    else if constexpr (types == VORN_TYPE_MAY_BE_DOUBLE)
        return slot->type == QVAL_TYPE_DOUBLE || slot->type == QVAL_TYPE_LONG;
    else if constexpr (std::has_single_bit(types))
        return slot->type == std::countr_zero(types);
    else
        return (types >> slot->type) & 1;
}

#ifndef __clang__ // g++ holds the value that an empty optional does not have for a forgotten one
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#endif
/// The value of text parameter Index as the function wants it.
template <typename T, argument_rule Rule, bool Required, unsigned Index>
[[gnu::always_inline]] inline T supply(vorn_execute_data* frame, callable* callback)
{
    if constexpr (std::is_same_v<T, callable&>)
        return *callback;
    else if constexpr (is_variadic<T>) {
        uint32_t given = vorn_frame_num_args(frame), count = given > Index ? given - Index : 0;
        if constexpr (std::is_same_v<T, arguments>)
            return { vorn_frame_variable(frame, Index), count,
                frame->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS ? frame->extra_named_params : nullptr };
        else
            return { vorn_frame_variable(frame, Index), count };
    } else {
        qval* slot = vorn_frame_variable(frame, Index);
        if (!Required && vorn_frame_num_args(frame) <= Index) {
            if constexpr (std::is_same_v<T, reference>)
                return reference{ nullptr };
            else if constexpr (is_optional<T> && !Rule.has_literal)
                return std::nullopt;
            else if constexpr (std::is_same_v<T, std::string_view> || std::is_same_v<T, std::optional<std::string_view>>) {
                static constexpr argument_rule rule = Rule; // clang misplaces what lies inside of a template argument
                return std::string_view(rule.bytes, rule.length);
            } else if constexpr (std::is_pointer_v<T> && !Rule.has_literal)
                return nullptr;
            else if constexpr (!Required)
                return received<T>::from_literal(Rule.literal);
        }
        if constexpr (std::is_same_v<T, reference>)
            return reference{ slot->ref };
        else if constexpr (Rule.accepts & VORN_ARG_BY_REFERENCE)
            return received<T>::get(&slot->ref->val);
        else
            return received<T>::get(slot);
    }
}

#ifndef __clang__
#pragma GCC diagnostic pop
#endif

template <uint32_t Type, typename T> [[gnu::always_inline]] inline void deliver(qval* result, T value)
{
    constexpr uint32_t type = Type & VORN_TYPE_MASK, plain = type & ~(VORN_TYPE_MAY_BE_NULL | VORN_TYPE_MAY_BE_FALSE);
    constexpr bool fits = type == 0 || type == VORN_TYPE_MAY_BE_ANY;
    if constexpr (is_optional<T>) {
        if (value)
            deliver<plain>(result, *value);
        else if (type & VORN_TYPE_MAY_BE_FALSE)
            qval_set_bool(result, false);
    } else if constexpr (std::is_same_v<T, bool>) {
        static_assert(fits || type == VORN_TYPE_MAY_BE_BOOL, "the function returns bool, its signature does not");
        qval_set_bool(result, value);
    } else if constexpr (std::is_same_v<T, int64_t>) {
        static_assert(fits || type == VORN_TYPE_MAY_BE_LONG, "the function returns int64_t, its signature does not say int");
        qval_set_int(result, value);
    } else if constexpr (std::is_same_v<T, double>) {
        static_assert(fits || type == VORN_TYPE_MAY_BE_DOUBLE, "the function returns double, its signature does not say float");
        qval_set_double(result, value);
    } else if constexpr (std::is_same_v<T, std::string_view> || std::is_same_v<T, const char*>) {
        static_assert(fits || plain == VORN_TYPE_MAY_BE_STRING, "the function returns text, its signature does not say string");
        if constexpr (std::is_same_v<T, const char*>)
            if (!value) {
                if (type & VORN_TYPE_MAY_BE_FALSE) qval_set_bool(result, false);
                return;
            }
        return_text(result, value);
    } else {
        if (!value) {
            if (type == 0 || type & VORN_TYPE_MAY_BE_FALSE) qval_set_bool(result, false);
            return;
        }
        if constexpr (std::is_same_v<T, vorn_string*>) {
            static_assert(fits || plain == VORN_TYPE_MAY_BE_STRING, "the function returns a string, its signature does not");
            qval_set_string(result, value);
        } else if constexpr (std::is_same_v<T, vorn_array*>) {
            static_assert(fits || plain == VORN_TYPE_MAY_BE_ARRAY, "the function returns an array, its signature does not");
            qval_set_array(result, value);
        } else if constexpr (std::is_same_v<T, vorn_object*>) {
            static_assert(
                fits || !(plain & ~(VORN_TYPE_NAME | VORN_TYPE_MAY_BE_OBJECT | VORN_TYPE_MAY_BE_STATIC)), "the signature does not return an object");
            qval_set_object(result, value);
        } else {
            static_assert(std::is_same_v<T, vorn_resource*> && type == 0, "no such result type, or the signature does not fit it");
            qval_set_resource(result, value);
        }
    }
}

/// Number counts from 1; the compiler shows it and the type.
template <size_t Number, typename Type, bool Fits> struct parameter_type {
    static_assert(Fits, "the C++ type does not fit this parameter of the signature");
    static constexpr bool fits = Fits;
};

template <auto Function, auto Rules, bool HasSelf, typename Shape> struct handler;
template <auto Function, auto Rules, bool HasSelf, typename Result, typename... Parameters>
struct handler<Function, Rules, HasSelf, Result(Parameters...)> {
    static constexpr unsigned count = Rules.counts.declared + Rules.counts.variadic;
    static constexpr auto rules = Rules; // with an address of its own: clang misplaces what lies inside of a template argument

    template <size_t Position, typename T> [[gnu::always_inline]] static T value(vorn_execute_data* frame, qval* result, callable* callables)
    {
        constexpr size_t lead = sizeof...(Parameters) - Rules.counts.takes_result - count;
        if constexpr (std::is_same_v<T, vorn_execute_data*>)
            return frame;
        else if constexpr (HasSelf && Position == lead - 1) {
            if constexpr (std::is_same_v<T, vorn_object*>)
                return frame->This.obj;
            else
                return std::remove_pointer_t<T>::from(frame->This.obj);
        } else if constexpr (Position >= lead + count)
            return result;
        else {
            constexpr size_t index = Position - lead;
            return supply<T, Rules.list[index], (index < Rules.counts.required), index>(frame, callables + Rules.callables_before(index));
        }
    }
    template <size_t... Index>
    [[gnu::always_inline]] static bool ready(vorn_execute_data* frame, class_memory* classes, std::index_sequence<Index...>)
    {
        const uint32_t given = vorn_frame_num_args(frame);
        constexpr uint32_t required = Rules.counts.required, declared = Rules.counts.declared;
        if constexpr (Rules.counts.variadic) {
            if (given < required) return false;
            if (!(Rules.list[declared].accepts & anything) && given > declared) return false; // each further value needs its check
            if (!Rules.counts.takes_named && frame->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS) return false;
        } else if constexpr (required == declared) {
            if (given != required) return false;
        } else if (given - required > declared - required)
            return false;
        return (((Index >= required && Index >= given) || passes<Rules.list[Index]>(vorn_frame_variable(frame, Index), classes + Index)) && ...);
    }
    template <size_t... Position>
    [[gnu::always_inline]] static void call(vorn_execute_data* frame, qval* result, callable* callables, std::index_sequence<Position...>)
    {
        if constexpr (std::is_void_v<Result>)
            Function(value<Position, Parameters>(frame, result, callables)...);
        else
            deliver<Rules.result_type>(result, Function(value<Position, Parameters>(frame, result, callables)...));
    }
    static void run(vorn_execute_data* frame, qval* result)
    {
        constexpr auto positions = std::make_index_sequence<sizeof...(Parameters)>();
        constexpr unsigned callable_count = Rules.callables_before(count);
        class_memory* classes = nullptr;
        if constexpr (Rules.has_classes()) {
            static class_memory accepted[count];
            classes = accepted;
        }
        if constexpr (callable_count) {
            callable callables[callable_count];
            if (prepare_arguments(frame, rules.counts, rules.list, classes, callables)) call(frame, result, callables, positions);
        } else {
            if (!ready(frame, classes, std::make_index_sequence<Rules.counts.declared>())) [[unlikely]]
                if (!prepare_arguments(frame, rules.counts, rules.list, classes, nullptr)) return;
            call(frame, result, nullptr, positions);
        }
    }
};

template <typename First, typename...> struct first_type {
    using type = First;
};

template <text Text, size_t Position, typename T, typename Rules> consteval void add_rule(Rules& rules)
{
    using data = row<Text>;
    if constexpr (Position < data::parsed.count) {
        constexpr const parameter& source = data::parsed.parameters[Position];
        if constexpr (parameter_type<Position + 1, T, native::fits<T>(source)>::fits) rules.list[Position] = rule_for<T>(source);
        if (is_variadic<T>) rules.counts.variadic = true;
        if (std::is_same_v<T, arguments>) rules.counts.takes_named = true;
    }
}

template <text Text, size_t Lead, typename... Parameters, size_t... Position> consteval auto rules_for(std::index_sequence<Position...>)
{
    using data = row<Text>;
    rule_list<data::parsed.count> rules;
    (add_rule<Text, Position - Lead, Parameters>(rules), ...);
    rules.counts.required = data::parsed.required;
    rules.counts.declared = data::parsed.count - rules.counts.variadic;
    rules.counts.takes_result = sizeof...(Parameters) > Lead + data::parsed.count;
    rules.result_type = data::parsed.result.type;
    return rules;
}

/// Compares the text with the function and picks its handler.
template <text Text, auto Function, bool IsMethod, typename Result, typename... Parameters>
consteval vorn_native_function handler_for(Result (*)(Parameters...))
{
    using data = row<Text>;
    constexpr bool has_self = IsMethod && !(data::parsed.flags & VORN_ACC_STATIC);
    constexpr bool has_frame = std::is_same_v<typename first_type<Parameters..., void>::type, vorn_execute_data*>;
    constexpr size_t lead = has_self + has_frame, taken = lead + data::parsed.count, total = sizeof...(Parameters);
    static_assert(
        total == taken || (std::is_void_v<Result> && total == taken + 1), "the function and its signature differ in the number of parameters");
    static_assert(!std::is_void_v<Result> || total > taken || !(data::parsed.result.type & ~VORN_TYPE_MAY_BE_VOID),
        "the signature has a result, the function has none");
    return handler<Function, rules_for<Text, lead, Parameters...>(std::make_index_sequence<total>()), has_self, Result(Parameters...)>::run;
}

template <text Text, bool IsMethod, auto Function> consteval vorn_function_entry entry_for()
{
    using data = row<Text>;
    vorn_native_function run = nullptr;
    if constexpr (!std::is_null_pointer_v<decltype(Function)>) run = handler_for<Text, Function, IsMethod>(+Function);
    uint32_t flags = data::parsed.flags;
    if (IsMethod && !(flags & VORN_ACC_VISIBILITY)) flags |= VORN_ACC_PUBLIC;
    return { data::names.characters, run, data::information.entries, data::parsed.count, flags };
}

template <text Text, auto Function> constexpr vorn_function_entry fn = entry_for<Text, false, Function>();
template <text Text, auto Function = nullptr> constexpr vorn_function_entry method = entry_for<Text, true, Function>();
template <text Text, vorn_native_function Handler> constexpr vorn_function_entry raw = [] {
    vorn_function_entry entry = entry_for<Text, false, nullptr>();
    entry.handler = Handler;
    return entry;
}();
template <text Text, vorn_native_function Handler> constexpr vorn_function_entry raw_method = [] {
    vorn_function_entry entry = entry_for<Text, true, nullptr>();
    entry.handler = Handler;
    return entry;
}();

} // namespace native

/// The names that built-ins are written with. Everything else stays out of their way.
using native::arguments, native::callable, native::path, native::reference, native::unchecked, native::unless_negative;
using native::fn, native::method, native::raw, native::raw_method;

/// The tables of a module's files as the one table that its record names. Called once, when the record is made.
const vorn_function_entry* join_function_tables(std::initializer_list<const vorn_function_entry*> tables);
