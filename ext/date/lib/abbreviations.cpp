/* Zones by abbreviation. */
#include "ext/date/lib/horlo.h"

namespace {

// Stands apart from the table, because the search answers both "utc" and "gmt" with this one row,
// whatever the offset.
constexpr horlo_abbr_row utc = { "utc", 0, 0, "UTC" };

// Rows with the same name must stand together, since the search stops at the first other name
// after a match. The first of them is the fallback for an offset that none of them has. The empty
// row at the end has a null name, which ends the loop.
constexpr horlo_abbr_row table[] = {
#define ABBREVIATION(name, dst, offset, zone) { name, dst, offset, zone },
#include "ext/date/lib/abbreviations.def"
    {},
};

/// For offsets whose name says nothing: one zone each, with daylight saving or without.
constexpr horlo_abbr_row by_offset[] = {
    { "sst", 0, -39600, "Pacific/Apia" },
    { "hst", 0, -36000, "Pacific/Honolulu" },
    { "akst", 0, -32400, "America/Anchorage" },
    { "akdt", 1, -28800, "America/Anchorage" },
    { "pst", 0, -28800, "America/Los_Angeles" },
    { "pdt", 1, -25200, "America/Los_Angeles" },
    { "mst", 0, -25200, "America/Denver" },
    { "mdt", 1, -21600, "America/Denver" },
    { "cst", 0, -21600, "America/Chicago" },
    { "cdt", 1, -18000, "America/Chicago" },
    { "est", 0, -18000, "America/New_York" },
    { "vet", 0, -16200, "America/Caracas" },
    { "edt", 1, -14400, "America/New_York" },
    { "ast", 0, -14400, "America/Halifax" },
    { "adt", 1, -10800, "America/Halifax" },
    { "brt", 0, -10800, "America/Sao_Paulo" },
    { "brst", 1, -7200, "America/Sao_Paulo" },
    { "azost", 0, -3600, "Atlantic/Azores" },
    { "azodt", 1, 0, "Atlantic/Azores" },
    { "gmt", 0, 0, "Europe/London" },
    { "bst", 1, 3600, "Europe/London" },
    { "cet", 0, 3600, "Europe/Paris" },
    { "cest", 1, 7200, "Europe/Paris" },
    { "eet", 0, 7200, "Europe/Helsinki" },
    { "eest", 1, 10800, "Europe/Helsinki" },
    { "msk", 0, 10800, "Europe/Moscow" },
    { "msd", 1, 14400, "Europe/Moscow" },
    { "gst", 0, 14400, "Asia/Dubai" },
    { "pkt", 0, 18000, "Asia/Karachi" },
    { "ist", 0, 19800, "Asia/Kolkata" },
    { "npt", 0, 20700, "Asia/Katmandu" },
    { "yekt", 1, 21600, "Asia/Yekaterinburg" },
    { "novst", 1, 25200, "Asia/Novosibirsk" },
    { "krat", 0, 25200, "Asia/Krasnoyarsk" },
    { "cst", 0, 28800, "Asia/Shanghai" },
    { "krast", 1, 28800, "Asia/Krasnoyarsk" },
    { "jst", 0, 32400, "Asia/Tokyo" },
    { "est", 0, 36000, "Australia/Melbourne" },
    { "cst", 1, 37800, "Australia/Adelaide" },
    { "est", 1, 39600, "Australia/Melbourne" },
    { "nzst", 0, 43200, "Pacific/Auckland" },
    { "nzdt", 1, 46800, "Pacific/Auckland" },
};

} // namespace

const horlo_abbr_row* horlo_abbr_table() { return table; }

// A known name wins over the offset: if no row of that name has the offset, its first row is
// returned. When the name is unknown, offset and is_dst decide alone. The result points to static
// rows, so the caller must not free it; null means that neither way found one.
const horlo_abbr_row* horlo_find_abbreviation(const char* name, int64_t offset, int is_dst)
{
    if (horlo_strcasecmp(name, "utc") == 0 || horlo_strcasecmp(name, "gmt") == 0) return &utc;
    const horlo_abbr_row* first = nullptr;
    // Lower-cases a letter, so that a row can be dismissed by one character before the full
    // comparison.
    const char initial = *name | 0x20;
    for (const horlo_abbr_row* row = table; row->name; row++) {
        if (*row->name != initial || horlo_strcasecmp(row->name, name) != 0) {
            if (first) break;
            continue;
        }
        // An offset of -1 means any, so the first row of the name is taken.
        if (offset == -1 || row->utc_offset == float(offset)) return row;
        if (!first) first = row;
    }
    if (first) return first;
    // An offset of 3600 gives Europe/Paris with is_dst 0 and Europe/London with is_dst 1.
    for (const horlo_abbr_row& row : by_offset)
        if (row.utc_offset == float(offset) && row.dst == is_dst) return &row;
    return nullptr;
}

const char* horlo_zone_id_for_abbr(const char* name, int64_t offset, int is_dst)
{
    const horlo_abbr_row* row = horlo_find_abbreviation(name, offset, is_dst);
    return row ? row->zone_id : nullptr;
}
