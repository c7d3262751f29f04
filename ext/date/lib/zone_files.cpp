/* Reading zones: the files of the system's zone directory (RFC 8536), and the images that an installed database holds, which differ in the
   first header and end with the zone's location.

   A file is not trusted: every count and every index is checked against what is there. Nothing but request memory is held while the
   record is built, since running out of memory leaves by a long jump. */
#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include <initializer_list>
#include <string>
#include <vector>

#include "Vorn/base/alloc.h"
#include "ext/date/lib/zones.h"

using namespace horlo;

namespace {

constexpr size_t header_size = 20;

struct reader {
    const unsigned char *at, *end;
    bool failed = false;

    const unsigned char* take(uint64_t bytes)
    {
        static constexpr unsigned char nothing[header_size] = {};
        if (failed || uint64_t(end - at) < bytes) {
            failed = true;
            return nothing;
        }
        const unsigned char* start = at;
        at += bytes;
        return start;
    }
    template <int Bytes> uint64_t number()
    {
        uint64_t value = 0;
        const unsigned char* bytes = take(Bytes);
        for (int i = 0; i < Bytes; i++) value = value << 8 | bytes[i];
        return value;
    }
};

template <typename T> T* array_of(uint64_t count) { return count ? static_cast<T*>(_safe_emalloc(count, sizeof(T), 0)) : nullptr; }

/// Is all of it there? Then nothing below can run past the end, nor ask for more memory than the file has bytes.
bool has_room(const reader& from, const horlo_zone_counts& counts)
{
    const uint64_t bytes = 9 * counts.transitions + 6 * counts.types + counts.abbreviation_bytes + 12 * counts.leap_seconds + counts.std_indicators
        + counts.ut_indicators;
    return !from.failed && bytes <= uint64_t(from.end - from.at);
}

int read_block(reader& from, horlo_tzinfo* zone)
{
    const unsigned char* header = from.take(header_size);
    if (memcmp(header, VORN_LITERAL("TZif")) != 0 || (header[4] != '2' && header[4] != '3')) return HORLO_ZONE_NO_64BIT;
    horlo_zone_counts& counts = zone->counts64;
    for (uint64_t* count :
        { &counts.ut_indicators, &counts.std_indicators, &counts.leap_seconds, &counts.transitions, &counts.types, &counts.abbreviation_bytes })
        *count = from.number<4>();
    if (!has_room(from, counts) || counts.std_indicators > counts.types || counts.ut_indicators > counts.types) return HORLO_ZONE_NO_64BIT;

    zone->transitions = array_of<int64_t>(counts.transitions);
    zone->transition_types = array_of<uint8_t>(counts.transitions);
    for (uint64_t i = 0; i < counts.transitions; i++) {
        zone->transitions[i] = int64_t(from.number<8>());
        if (i && zone->transitions[i] <= zone->transitions[i - 1]) return HORLO_ZONE_UNSORTED;
    }
    for (uint64_t i = 0; i < counts.transitions; i++) {
        zone->transition_types[i] = uint8_t(from.number<1>());
        if (zone->transition_types[i] >= counts.types) return HORLO_ZONE_NO_ABBREVIATION;
    }
    zone->types = array_of<horlo_zone_type>(counts.types);
    for (uint64_t i = 0; i < counts.types; i++) {
        horlo_zone_type& type = zone->types[i] = {};
        type.utc_offset = int32_t(from.number<4>());
        type.isdst = int32_t(from.number<1>());
        type.abbr_index = uint32_t(from.number<1>());
        if (type.abbr_index >= counts.abbreviation_bytes) return HORLO_ZONE_NO_ABBREVIATION;
    }
    if (counts.abbreviation_bytes) {
        zone->abbreviations = static_cast<char*>(_emalloc(counts.abbreviation_bytes + 1));
        memcpy(zone->abbreviations, from.take(counts.abbreviation_bytes), counts.abbreviation_bytes);
        zone->abbreviations[counts.abbreviation_bytes] = 0;
    }
    zone->leap_seconds = array_of<horlo_leap_second>(counts.leap_seconds);
    for (uint64_t i = 0; i < counts.leap_seconds; i++) {
        zone->leap_seconds[i].time = int64_t(from.number<8>());
        zone->leap_seconds[i].correction = int32_t(from.number<4>());
    }
    for (uint64_t i = 0; i < counts.std_indicators; i++) zone->types[i].isstd = uint32_t(from.number<1>());
    for (uint64_t i = 0; i < counts.ut_indicators; i++) zone->types[i].isut = uint32_t(from.number<1>());
    return HORLO_ZONE_OK;
}

/// The footer: a rule between two line feeds.
void read_footer(reader& from, horlo_tzinfo* zone)
{
    if (*from.take(1) != '\n') return;
    const void* stop = memchr(from.at, '\n', size_t(from.end - from.at));
    if (!stop) return;
    const size_t length = size_t(static_cast<const unsigned char*>(stop) - from.at);
    horlo_zone_rule rule;
    if (read_rule(reinterpret_cast<const char*>(from.at), length, &rule)) {
        zone->rule = array_of<horlo_zone_rule>(1);
        *zone->rule = rule;
    }
    from.take(length + 1);
}

void read_location(reader& from, horlo_tzinfo* zone)
{
    const double latitude = double(from.number<4>()) / 100000 - 90, longitude = double(from.number<4>()) / 100000 - 180;
    const uint64_t length = from.number<4>();
    const unsigned char* comments = from.take(length);
    if (from.failed) return;
    zone->location.latitude = latitude;
    zone->location.longitude = longitude;
    zone->location.comments = _estrndup(reinterpret_cast<const char*>(comments), length);
}

int read_image(reader from, horlo_tzinfo* zone)
{
    const unsigned char* header = from.take(header_size);
    const bool with_location = memcmp(header, VORN_LITERAL("QEL")) == 0;
    const unsigned char version = header[with_location ? 3 : 4];
    if (!with_location && memcmp(header, VORN_LITERAL("TZif")) != 0) return HORLO_ZONE_UNSUPPORTED;
    if (version != '2' && version != '3') return HORLO_ZONE_UNSUPPORTED;
    if (with_location) {
        zone->bc = header[4] == 1;
        memcpy(zone->location.country_code, header + 5, 2);
    }
    for (uint32_t& count : zone->counts32) count = uint32_t(from.number<4>());
    const auto& [ut, std, leaps, transitions, types, abbreviations] = zone->counts32;
    from.take(uint64_t(transitions) * 5 + uint64_t(types) * 6 + abbreviations + uint64_t(leaps) * 8 + std + ut);

    if (const int error = read_block(from, zone)) return error;
    read_footer(from, zone);
    if (with_location) read_location(from, zone);
    return horlo::is_slim(zone) ? HORLO_ZONE_SLIM : HORLO_ZONE_OK;
}

/// The file's bytes in request memory; none unless it is a zone.
reader read_file(const char* path)
{
    struct stat info;
    if (stat(path, &info) != 0 || !S_ISREG(info.st_mode) || info.st_size <= off_t(header_size) || info.st_size > max_zone_file) return {};
    const auto bytes = static_cast<unsigned char*>(_emalloc(size_t(info.st_size)));
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    const ssize_t length = file < 0 ? -1 : read(file, bytes, size_t(info.st_size));
    if (file >= 0) close(file);
    if (length <= ssize_t(header_size) || memcmp(bytes, VORN_LITERAL("TZif")) != 0) {
        _efree(bytes);
        return {};
    }
    return { bytes, bytes + length };
}

/// Zones for processes that see no files of zones. UTC is known to everybody.
struct kept_image {
    std::string id, bytes;
};
std::vector<kept_image>& kept_images()
{
    const auto block = [](std::string_view name) {
        std::string bytes = "TZif2";
        bytes.append(15 + 4 * 4 + 3, '\0') += '\1'; // no transitions, one type of time
        bytes.append(3, '\0') += char(name.size());
        return bytes.append(6, '\0').append(name);
    };
    static auto& images = *new std::vector<kept_image>{ { "UTC", block({ "", 1 }) + block({ "UTC", 4 }) + "\nUTC0\n" } };
    return images;
}

} // namespace

std::string_view horlo::kept_zone(const char* id)
{
    for (const kept_image& image : kept_images())
        if (horlo_strcasecmp(image.id.c_str(), id) == 0) return image.bytes;
    return {};
}

void horlo_keep_zone(const char* id)
{
    char path[max_zone_path];
    if (!find_zone_file(id, path)) return;
    const reader image = read_file(path);
    if (!image.at) return;
    kept_images().push_back({ id, std::string(image.at, image.end) });
    _efree(const_cast<unsigned char*>(image.at));
}

bool horlo::is_slim(const horlo_tzinfo* zone)
{
    constexpr uint32_t slim[6] = { 0, 0, 0, 0, 1, 1 };
    return memcmp(zone->counts32, slim, sizeof slim) == 0;
}

horlo_tzinfo* horlo_read_zone(const char* id, const horlo_tzdb* database, int* error)
{
    const bool from_system = database == horlo_system_zone_db();
    reader image = {}, file = {};
    if (from_system) {
        char path[max_zone_path];
        if (find_zone_file(id, path)) file = read_file(path);
        image = file;
        if (const std::string_view kept = file.at ? std::string_view() : kept_zone(id); !kept.empty()) {
            image.at = reinterpret_cast<const unsigned char*>(kept.data());
            image.end = image.at + kept.size();
        }
    } else if (const horlo_tzdb_index_entry* entry = find_in_index(database, id)) {
        // How long an image is, only its contents tell.
        image.at = database->data + entry->pos;
        image.end = image.at + max_zone_file;
    }
    if (!image.at) {
        *error = HORLO_ZONE_UNKNOWN;
        return nullptr;
    }
    auto zone = static_cast<horlo_tzinfo*>(_ecalloc(1, sizeof(horlo_tzinfo)));
    zone->name = _estrdup(id);
    memcpy(zone->location.country_code, "??", 3);
    *error = read_image(image, zone);
    if (file.at) _efree(const_cast<unsigned char*>(file.at));
    if (*error && *error != HORLO_ZONE_SLIM) {
        horlo_tzinfo_dtor(zone);
        return nullptr;
    }
    if (!from_system && !zone->location.comments) zone->location.comments = _estrdup("?");
    return zone;
}

void horlo_locate_zone(horlo_tzinfo* zone)
{
    if (zone->location.comments) return;
    const zone_location* location = find_location(zone->name);
    zone->location.comments = _estrdup(location ? location->comments : "?");
    if (!location) return;
    zone->bc = 1;
    memcpy(zone->location.country_code, location->country_code, 2);
    zone->location.latitude = location->latitude;
    zone->location.longitude = location->longitude;
}

void horlo_tzinfo_dtor(horlo_tzinfo* zone)
{
    void* const parts[] = { zone->name, zone->transitions, zone->transition_types, zone->types, zone->abbreviations, zone->leap_seconds,
        zone->location.comments, zone->rule, zone };
    for (void* part : parts)
        if (part) _efree(part);
}

namespace {

template <typename T> void duplicate(T*& part, uint64_t count)
{
    if (!part) return;
    const T* original = part;
    part = array_of<T>(count);
    memcpy(part, original, count * sizeof(T));
}
} // namespace

horlo_tzinfo* horlo_tzinfo_clone(const horlo_tzinfo* zone)
{
    auto copy = array_of<horlo_tzinfo>(1);
    *copy = *zone;
    const horlo_zone_counts& counts = zone->counts64;
    copy->name = _estrdup(zone->name);
    duplicate(copy->transitions, counts.transitions);
    duplicate(copy->transition_types, counts.transitions);
    duplicate(copy->types, counts.types);
    duplicate(copy->abbreviations, counts.abbreviation_bytes + 1);
    duplicate(copy->leap_seconds, counts.leap_seconds);
    duplicate(copy->rule, 1);
    copy->bc = 0;
    copy->location = {};
    return copy;
}
