/* Zone files as nobody installs them: old, damaged, and in a database that a module brings along. */
#include <gtest/gtest.h>

#include <random>
#include <string>

#include "Vorn/base/alloc.h"
#include "ext/date/date.h"

namespace {

std::string number(uint64_t value, int bytes)
{
    std::string text;
    while (bytes--) text += char(value >> bytes * 8);
    return text;
}

struct zone_image {
    std::string magic = "TZif2";
    std::string old_counts = number(1, 4) + number(1, 4) + number(0, 4) + number(0, 4) + number(1, 4) + number(4, 4);
    std::string second_magic = "TZif2";
    std::vector<int64_t> transitions = { 1000, 2000 };
    std::string types = { 1, 0 };
    std::string rule = "AAA-1";

    std::string bytes() const
    {
        std::string image = magic + std::string(20 - magic.size(), 0) + old_counts;
        if (old_counts[3]) image += std::string(6 + 4 + 2, 0);
        image += second_magic + std::string(20 - second_magic.size(), 0);
        for (size_t count : { size_t(0), size_t(0), size_t(0), transitions.size(), size_t(2), size_t(8) }) image += number(count, 4);
        for (int64_t time : transitions) image += number(uint64_t(time), 8);
        image += types;
        image += number(3600, 4) + std::string("\0\0", 2) + number(7200, 4) + std::string("\1\4", 2) + std::string("AAA\0BBB\0", 8);
        return image + "\n" + rule + "\n";
    }
};

/// In a database of one zone.
struct database {
    std::string image;
    char id[4] = "Own";
    horlo_tzdb_index_entry entry = { id, 0 };
    horlo_tzdb zones = { "1", 1, &entry, reinterpret_cast<const unsigned char*>(image.data()) };
    explicit database(std::string bytes)
        : image(std::move(bytes))
    {
    }
};

int error_of(const zone_image& image)
{
    const database database(image.bytes());
    int error;
    horlo_tzinfo* zone = horlo_read_zone("own", &database.zones, &error);
    EXPECT_EQ(zone != nullptr, error == HORLO_ZONE_OK || error == HORLO_ZONE_SLIM);
    if (zone) horlo_tzinfo_dtor(zone);
    return error;
}

TEST(Zones, DamagedImagesAreRefused)
{
    EXPECT_EQ(error_of({}), HORLO_ZONE_OK);
    EXPECT_EQ(error_of({ .magic = "TZif" }), HORLO_ZONE_UNSUPPORTED);
    EXPECT_EQ(error_of({ .magic = "Text2" }), HORLO_ZONE_UNSUPPORTED);
    EXPECT_EQ(error_of({ .second_magic = "TZif" }), HORLO_ZONE_NO_64BIT);
    EXPECT_EQ(error_of({ .transitions = { 5, 5 } }), HORLO_ZONE_UNSORTED);
    EXPECT_EQ(error_of({ .types = { 1, 2 } }), HORLO_ZONE_NO_ABBREVIATION);
    const std::string slim = std::string(16, 0) + number(1, 4) + number(1, 4);
    std::string image = zone_image{ .old_counts = slim }.bytes();
    image.insert(44, 7, 0); // a type and its abbreviation
    const database database(image);
    int error;
    horlo_tzinfo* zone = horlo_read_zone("Own", &database.zones, &error);
    ASSERT_TRUE(zone);
    EXPECT_EQ(error, HORLO_ZONE_SLIM);
    horlo_tzinfo_dtor(zone);
    EXPECT_FALSE(horlo_read_zone("Other", &database.zones, &error));
    EXPECT_EQ(error, HORLO_ZONE_UNKNOWN);
}

TEST(Zones, PeriodsAndLocationOfAnInstalledZone)
{
    zone_image image = { .magic = "QEL2\1XY", .rule = "AAA-1BBB,M3.5.0,M10.5.0/3" };
    const database database(image.bytes() + number(14250000, 4) + number(18000000, 4) + number(4, 4) + "Here");
    int error;
    horlo_tzinfo* zone = horlo_read_zone("own", &database.zones, &error);
    ASSERT_TRUE(zone);
    EXPECT_STREQ(zone->location.country_code, "XY");
    EXPECT_EQ(zone->location.latitude, 52.5);
    EXPECT_STREQ(zone->location.comments, "Here");
    const auto shown = [&](int64_t time) {
        const horlo_zone_period period = horlo_zone_period_at(time, zone);
        return period.abbr + std::to_string(period.offset) + (period.is_dst ? " dst " : " ") + std::to_string(period.since);
    };
    EXPECT_EQ(shown(999), "AAA3600 " + std::to_string(INT64_MIN));
    EXPECT_EQ(shown(1000), "BBB7200 dst 1000");
    EXPECT_EQ(shown(2000), "AAA3600 2000");
    EXPECT_EQ(shown(1616893199), "AAA3600 1603587600");
    EXPECT_EQ(shown(1616893200), "BBB7200 dst 1616893200");
    horlo_tzinfo* copy = horlo_tzinfo_clone(zone);
    horlo_tzinfo_dtor(zone);
    EXPECT_STREQ(horlo_zone_period_at(1616893200, copy).abbr, "BBB");
    horlo_tzinfo_dtor(copy);
}

TEST(Zones, ARuleGoesOnWithItsFirstRealChange)
{
    // The last transition has brought summer time already.
    const database database(zone_image{ .types = { 0, 1 }, .rule = "AAA-1BBB,M3.5.0,M10.5.0/3" }.bytes());
    int error;
    horlo_tzinfo* zone = horlo_read_zone("Own", &database.zones, &error);
    ASSERT_TRUE(zone);
    EXPECT_EQ(horlo_next_zone_change(2000, zone), 25664400);
    EXPECT_EQ(horlo_next_zone_change(25664400, zone), 7520400 + 364 * 86400);
    horlo_tzinfo_dtor(zone);
}

TEST(Zones, RandomDamageDoesNotReachFurther)
{
    std::mt19937 random(3);
    const std::string good = zone_image{ .rule = "AAA-1BBB,M3.5.0,M10.5.0/3" }.bytes();
    // An image says itself how long it is.
    database database(good + std::string(1 << 20, '\n'));
    for (int round = 0; round < 20'000; round++) {
        std::string bytes = good;
        for (unsigned changes = 1 + random() % 4; changes--;) bytes[random() % bytes.size()] = char(random());
        database.image.replace(0, bytes.size(), bytes);
        int error;
        horlo_tzinfo* zone = horlo_read_zone("Own", &database.zones, &error);
        if (!zone) continue;
        for (int64_t time : { INT64_MIN, int64_t(0), int64_t(1500), int64_t(2000000000), INT64_MAX })
            EXPECT_LT(strlen(horlo_zone_period_at(time, zone).abbr), database.image.size());
        horlo_tzinfo_dtor(zone);
    }
}

TEST(Dates, ForModules)
{
    EXPECT_EQ(qel_parse_date("1970-01-02"), 86400);
    EXPECT_EQ(qel_parse_date("1970-01-02 10:00 +01:00"), 86400 + 9 * 3600);
    EXPECT_EQ(qel_parse_date("nonsense"), -1);
    EXPECT_EQ(qel_idate('U', 3'000'000'000, true), 3'000'000'000);
}

} // namespace
