/* C++ only. A built-in class as one constexpr description, registered by one call:

       constexpr vorn_function_entry box_methods[] = { method<"open(): bool", open>, {} };
       constexpr class_property box_properties[] = { property<"protected string $label = \"\"">, property<"private ?Box $inner = null">, {} };
       constexpr class_constant box_constants[] = { { "SMALL", 1 }, { "FORMAT", "Y-m-d" }, {} };
       constexpr class_description box_class = {
           .name = "Box",
           .parent = &vorn_ce_exception,
           .interfaces = { &vorn_ce_countable },
           .flags = VORN_CLASS_FINAL,
           .methods = box_methods,
           .properties = box_properties,
           .constants = box_constants,
           .create_object = create_box,
       };
       box_ce = register_class(box_class);

   Parents and interfaces are given as the variables that hold their entries, so they must be registered before. Flag
   VORN_CLASS_INTERFACE makes an interface, whose `interfaces` are the ones it extends. */
#pragma once

#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"

using class_constant = constant_row;

struct class_property {
    const char* name; // null ends the table
    uint32_t flags;
    vorn_type type; // ptr: class names as text
    native::default_kind kind; // required: typed and without a value
    int64_t literal;
    const char* default_text;
};

struct class_description {
    const char* name;
    vorn_class_entry** parent;
    vorn_class_entry** interfaces[6];
    uint32_t flags;
    const vorn_function_entry* methods;
    const class_property* properties;
    const class_constant* constants;
    vorn_object* (*create_object)(vorn_class_entry* ce);
    int (*interface_gets_implemented)(vorn_class_entry* interface, vorn_class_entry* ce);
    vorn_object_iterator* (*get_iterator)(vorn_class_entry* ce, qval* object, int by_ref);
    int (*serialize)(qval* object, unsigned char** buffer, size_t* length, void* data);
    int (*unserialize)(qval* object, vorn_class_entry* ce, const unsigned char* buffer, size_t length, void* data);
};

vorn_class_entry* register_class(const class_description& description);

namespace native {

/// Class names as rows give them, one or several joined by "|", become what the engine keeps: a string or a list.
void intern_class_names(vorn_type& type);

/// Reads "protected static ?Name $property = null" with the reader of function signatures.
template <size_t N> consteval signature<N> read_property(const char (&characters)[N])
{
    signature_reader<N> reader{ characters };
    reader.used = 1; // offset 0 means "none"
    for (;;) {
        reader.skip_blanks();
        const char* start = reader.at;
        uint32_t bit = modifier_bit(reader.word());
        if (!bit) {
            reader.at = start;
            break;
        }
        reader.result.flags |= bit;
    }
    reader.read_parameter(reader.result.parameters[0]);
    if (*reader.at) malformed_signature();
    return reader.result;
}

template <text Text> struct property_row {
    static constexpr auto parsed = read_property(Text.characters);
    static constexpr const char* at(uint16_t offset) { return offset ? parsed.names + offset : nullptr; }
};

template <text Text> constexpr class_property property = [] {
    using data = property_row<Text>;
    constexpr const parameter& source = data::parsed.parameters[0];
    return class_property{ data::at(source.name), data::parsed.flags, { const_cast<char*>(data::at(source.classes)), source.type }, source.kind,
        source.literal, data::at(source.default_text) };
}();

} // namespace native

using native::property;
