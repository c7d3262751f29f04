/* The pieces that text dumps are put together from. `indent` stands in front of each line. A failing default or constant ends the piece
   where it stands and leaves the exception pending. */
#pragma once

#include "ext/reflection/records.h"

/// The value's string conversion.
void append_value(smart_str* text, qval* value);

void reflection_dump_class_constant(smart_str* text, vorn_string* name, vorn_class_constant* constant, const char* indent);
/// Without information: a dynamic property.
void reflection_dump_property(smart_str* text, const vorn_property_info* info, const vorn_string* name, const char* indent);
/// `ce`: the class in whose terms a method is shown, or null.
void reflection_dump_function(smart_str* text, const vorn_function* function, const vorn_class_entry* ce, const char* indent);
