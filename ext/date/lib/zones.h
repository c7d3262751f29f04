/* What the files about zones share. C++ only. */
#pragma once

#include <string_view>

#include "ext/date/lib/horlo.h"

namespace horlo {

constexpr int64_t max_zone_file = 1 << 20;
constexpr size_t max_zone_path = 512;

/// The path of a zone's file in the system's database, whatever the letter case of the identifier; false when there is no such zone.
bool find_zone_file(const char* id, char (&path)[max_zone_path]);
/// The image of a zone that is known without its file; empty: none.
std::string_view kept_zone(const char* id);
const horlo_tzdb_index_entry* find_in_index(const horlo_tzdb* database, const char* id);

/// Where a zone lies, from the system's table; process memory.
struct zone_location {
    const char *id, *comments;
    double latitude, longitude;
    char country_code[2];
};
const zone_location* find_location(const char* id);

/// The rule at the end of a zone file, such as "CET-1CEST,M3.5.0,M10.5.0/3". False when it says nothing that can be used.
bool read_rule(const char* text, size_t length, horlo_zone_rule* rule);

/// A file whose old block is empty, and that leaves the repeating transitions to the rule.
bool is_slim(const horlo_tzinfo* zone);

} // namespace horlo
