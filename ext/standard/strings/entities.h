/* The named characters of HTML. C++ only. */
#pragma once

#include <stdint.h>

#include <string_view>

namespace html {

enum vocabulary : uint8_t { HTML4 = 1, HTML5 = 2 };

struct entity {
    char name[32];
    uint32_t first;
    uint16_t second; // 0: one code point
    uint8_t length; // of the name
    uint8_t vocabularies;
};

/// Null when the vocabulary does not have the name; case matters.
const entity* find_entity(std::string_view name, vocabulary words);

/// The entities that begin with a code point, in the order of their second one; the first of each character is the one to write.
struct entity_range {
    const entity *from, *to;
    const entity* begin() const { return from; }
    const entity* end() const { return to; }
};
entity_range entities_of(uint32_t code_point);
entity_range all_entities();

} // namespace html
