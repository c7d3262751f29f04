/* The system's zone database: the files below /usr/share/zoneinfo, tzdata.zi, which knows the zones' older names, and zone.tab, which says
   where on earth the zones are.

   They are looked at when they are first needed, and kept for the life of the process. A zone whose identifier is spelled like its file is
   found without the index. */
#include <dirent.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <vector>

#include "Vorn/base/characters.h"
#include "ext/date/lib/zones.h"

using namespace horlo;

namespace {

constexpr char zone_directory[] = "/usr/share/zoneinfo/";

// --- Locations

/// Sign, two or three digits of degrees, two of minutes, maybe two of seconds; cut to 5 decimals. False when it is something else.
bool read_coordinate(const char*& at, double* degrees)
{
    const bool negative = *at == '-';
    if (!negative && *at != '+') return false;
    const char* digits = ++at;
    while (ascii::is_digit(*at)) at++;
    const int count = int(at - digits);
    if (count < 4 || count > 7) return false;
    const auto number = [&digits](int width) {
        int value = 0;
        while (width--) value = value * 10 + *digits++ - '0';
        return value;
    };
    const int whole = number(count % 2 ? 3 : 2), minutes = number(2), seconds = count > 5 ? number(2) : 0;
    const int64_t value = (whole * 3600 + minutes * 60 + seconds) * int64_t(100000) / 3600;
    *degrees = double(negative ? -value : value) / 100000;
    return true;
}

bool read_location_line(const char* line, zone_location* location)
{
    while (*line == ' ' || *line == '\t') line++;
    if (!ascii::is_letter(line[0]) || !ascii::is_letter(line[1]) || line[2] != '\t') return false;
    memcpy(location->country_code, line, 2);
    line += 3;
    if (!read_coordinate(line, &location->latitude) || !read_coordinate(line, &location->longitude) || *line != '\t') return false;
    const auto field = [&line] {
        line += *line == '\t';
        const size_t length = strcspn(line, "\t\n");
        const char* text = strndup(line, length);
        line += length;
        return text;
    };
    location->id = field();
    location->comments = field();
    return true;
}

auto by_id = [](const auto& a, const auto& b) { return horlo_strcasecmp(a.id, b.id) < 0; };

const std::vector<zone_location>& locations()
{
    static const std::vector<zone_location>& all = *[] {
        auto table = new std::vector<zone_location>;
        if (FILE* file = fopen((std::string(zone_directory) + "zone.tab").c_str(), "re")) {
            char line[512];
            while (fgets(line, sizeof line, file))
                if (zone_location location = {}; read_location_line(line, &location)) table->push_back(location);
            fclose(file);
        }
        std::stable_sort(table->begin(), table->end(), by_id);
        return table;
    }();
    return all;
}

template <typename Row> const Row* find(const Row* rows, size_t count, const char* id)
{
    const Row* found = std::lower_bound(rows, rows + count, id, [](const Row& row, const char* id) { return horlo_strcasecmp(row.id, id) < 0; });
    return found < rows + count && horlo_strcasecmp(found->id, id) == 0 ? found : nullptr;
}

// --- The index

/// The names of zones, and of their folders, begin with a capital and have no dots. "posix" and "right" hold the same zones once more.
bool is_listed_name(const char* name) { return *name >= 'A' && *name <= 'Z' && !strchr(name, '.'); }

void list_zones(const std::string& folder, std::vector<horlo_tzdb_index_entry>* index)
{
    DIR* directory = opendir((zone_directory + folder).c_str());
    if (!directory) return;
    while (const dirent* entry = readdir(directory)) {
        if (!is_listed_name(entry->d_name)) continue;
        const std::string id = folder + entry->d_name;
        struct stat info;
        if (stat((zone_directory + id).c_str(), &info) != 0) continue;
        if (S_ISDIR(info.st_mode))
            list_zones(id + "/", index);
        else
            index->push_back({ strdup(id.c_str()), 0 });
    }
    closedir(directory);
}

/// Another name of a zone: "US/Eastern" is "America/New_York". Some systems have no files for older names unless a further package is installed.
struct zone_link {
    const char *id, *zone;
};

const std::vector<zone_link>& links()
{
    static const std::vector<zone_link>& all = *[] {
        auto table = new std::vector<zone_link>;
        if (FILE* file = fopen((std::string(zone_directory) + "tzdata.zi").c_str(), "re")) {
            char line[512], zone[256], id[256];
            while (fgets(line, sizeof line, file))
                if (sscanf(line, "L %255s %255s", zone, id) == 2 && is_listed_name(id)) table->push_back({ strdup(id), strdup(zone) });
            fclose(file);
        }
        std::sort(table->begin(), table->end(), by_id);
        return table;
    }();
    return all;
}

/// What the entries' positions lead to: whether the zone is listed, and its country. The first entries are shared: unlisted, and UTC.
void describe_zones(std::vector<horlo_tzdb_index_entry>* index, std::string* data)
{
    *data = std::string("1234\0??\1??", 10);
    for (horlo_tzdb_index_entry& entry : *index) {
        if (strcmp(entry.id, "UTC") == 0)
            entry.pos = 3;
        else if (const zone_location* location = find_location(entry.id)) {
            entry.pos = uint32_t(data->size() - 4);
            data->append({ '\1', location->country_code[0], location->country_code[1] });
        }
    }
}

horlo_tzdb system_database = { "0.system", 0, nullptr, nullptr };

/// The database with its index.
const horlo_tzdb* indexed_database()
{
    static const bool done = [] {
        static auto& index = *new std::vector<horlo_tzdb_index_entry>; // for the whole process
        static auto& data = *new std::string;
        list_zones("", &index);
        std::sort(index.begin(), index.end(), by_id);
        const size_t files = index.size();
        for (const zone_link& link : links())
            if (!find(index.data(), files, link.id)) index.push_back({ const_cast<char*>(link.id), 0 });
        std::sort(index.begin(), index.end(), by_id);
        describe_zones(&index, &data);
        system_database.index = index.data();
        system_database.index_size = int32_t(index.size());
        system_database.data = reinterpret_cast<const unsigned char*>(data.data());
        return true;
    }();
    (void)done;
    return &system_database;
}

/// Versions 2 and 3 can be read.
bool is_zone_file(const char* path)
{
    char magic[5];
    const int file = open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (file < 0) return false;
    const bool is_zone
        = read(file, magic, sizeof magic) == sizeof magic && memcmp(magic, VORN_LITERAL("TZif")) == 0 && (magic[4] == '2' || magic[4] == '3');
    close(file);
    return is_zone;
}

} // namespace

const zone_location* horlo::find_location(const char* id) { return find(locations().data(), locations().size(), id); }

const horlo_tzdb_index_entry* horlo::find_in_index(const horlo_tzdb* database, const char* id)
{
    return find(database->index, size_t(database->index_size), id);
}

bool horlo::find_zone_file(const char* id, char (&path)[max_zone_path])
{
    // Other ways to write a path would make other zones of the same file.
    if (!*id || *id == '/' || strstr(id, "//") || strchr(id, '.') || strlen(id) + sizeof zone_directory > max_zone_path) return false;
    const auto try_spelling = [&path](const char* id) {
        snprintf(path, sizeof path, "%s%s", zone_directory, id);
        return is_zone_file(path);
    };
    if (try_spelling(id)) return true;
    const horlo_tzdb_index_entry* entry = find_in_index(indexed_database(), id);
    if (!entry || strlen(entry->id) != strlen(id)) return false;
    if (try_spelling(entry->id)) return true;
    // A link may lead to a link. No zone has as many names as this.
    for (int steps = 0; steps < 10; steps++) {
        const zone_link* link = find(links().data(), links().size(), id);
        if (!link) return false;
        if (try_spelling(link->zone)) return true;
        id = link->zone;
    }
    return false;
}

const horlo_tzdb* horlo_system_zone_db() { return &system_database; }

const horlo_tzdb_index_entry* horlo_zone_index(const horlo_tzdb* database, int* count)
{
    if (database == &system_database) indexed_database();
    *count = database->index_size;
    return database->index;
}

int horlo_zone_id_exists(const char* id, const horlo_tzdb* database)
{
    char path[max_zone_path];
    return database == &system_database ? find_zone_file(id, path) || !kept_zone(id).empty() : find_in_index(database, id) != nullptr;
}
