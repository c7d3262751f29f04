/* Strings, builders, sorting and printing where a script sees only the outcome. */
#include <gtest/gtest.h>

#include <math.h>

#include <algorithm>
#include <numeric>
#include <string>
#include <vector>

#include "Vorn/base/decimal.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/base/sort.h"
#include "main/format.h"

namespace {

TEST(String, HashesAndInterns)
{
    /* Every byte counts, and so does the length; what lies behind does not. */
    std::vector<uint64_t> hashes;
    for (size_t length = 0; length < 40; length++) {
        std::string text(length, 'a');
        hashes.push_back(vorn_hash_func(text.data(), length));
        EXPECT_EQ(vorn_hash_func((text + "b").data(), length), hashes.back());
        for (char& byte : text) {
            byte = 'b';
            hashes.push_back(vorn_hash_func(text.data(), length));
            byte = 'a';
        }
    }
    EXPECT_TRUE(std::all_of(hashes.begin(), hashes.end(), [](uint64_t h) { return h >> 63; }));
    std::sort(hashes.begin(), hashes.end());
    EXPECT_EQ(std::adjacent_find(hashes.begin(), hashes.end()), hashes.end());

    vorn_interned_strings_switch_storage(true);
    vorn_interned_strings_activate();
    EXPECT_EQ(vorn_new_interned_string(vorn_string_from_text("file")), vorn_known_strings[VORN_STR_FILE]);
    vorn_string* shared = vorn_string_hold(vorn_string_from_text("only here"));
    vorn_string* interned = vorn_new_interned_string(shared);
    EXPECT_NE(interned, shared);
    EXPECT_EQ(shared->header.refcount, 1u);
    EXPECT_EQ(vorn_string_init_interned("only here", 9, false), interned);
    vorn_string_release(shared);
    vorn_interned_strings_deactivate();
    vorn_interned_strings_switch_storage(false);
}

TEST(String, AppendsToItselfAndForgetsWhatItKnew)
{
    vorn_string* string = vorn_string_from_text("0123456789");
    vorn_string_hash(string);
    string->header.type_info |= VORN_VALID_UTF8;
    for (int i = 0; i < 12; i++) string = vorn_string_append(string, string->val, string->len);
    EXPECT_EQ(string->len, 40'960u);
    EXPECT_EQ(string->h, 0u);
    EXPECT_EQ(string->header.type_info, (uint32_t)VORN_STRING_INFO);
    for (size_t i = 0; i < string->len; i++) ASSERT_EQ(string->val[i], (char)('0' + i % 10));
    vorn_string_release(string);
}

TEST(SmartStr, FillsWholeBlocksAndEscapes)
{
    smart_str builder = {};
    for (auto [length, capacity] : { std::pair{ 1u, 231u }, { 231u, 4071u }, { 5000u, 8167u } }) {
        smart_str_erealloc(&builder, length);
        EXPECT_EQ(builder.a, capacity);
    }
    smart_str_append_escaped(&builder, "A\n\x7F\\\xE9\x1B", 6);
    vorn_string* text = smart_str_extract(&builder);
    EXPECT_STREQ(text->val, "A\\n\\x7F\\\\\\xE9\\e");
    vorn_string_release(text);
}

int compare_ints(const void* a, const void* b) { return *(const int*)a > *(const int*)b ? 1 : -1; }
int swaps;
void swap_ints(void* a, void* b)
{
    std::swap(*(int*)a, *(int*)b);
    swaps++;
}
TEST(Sort, SortsWithTheExpectedSwaps)
{
    auto sort = [](std::vector<int> values) {
        swaps = 0;
        vorn_sort(values.data(), values.size(), sizeof(int), compare_ints, swap_ints);
        EXPECT_TRUE(std::is_sorted(values.begin(), values.end())) << values.size();
        return swaps;
    };
    EXPECT_EQ(sort({ 3, 1, 2 }), 2);
    EXPECT_EQ(sort(std::vector<int>(17, 5)), 9);
    for (size_t count = 0; count < 2'100; count += count < 40 ? 1 : 103) {
        std::vector<int> values(count);
        std::iota(values.rbegin(), values.rend(), 0);
        sort(values);
        for (size_t i = 0; i < count; i++) values[i] = (int)(i * 7919 % 1009);
        sort(values);
    }
}

TEST(Decimal, ReadsOnlyWhatTheLanguageCallsANumber)
{
    constexpr struct {
        const char* text;
        double value;
        int end;
    } cases[] = { { "  -12.5e1x", -125, 9 }, { "1e", 1, 1 }, { "e5", 0, 0 }, { ".5", 0.5, 2 }, { "5.", 5, 2 }, { "1e400", HUGE_VAL, 5 },
        { "1e-400", 0, 6 }, { "-", 0, 0 }, { "inf", 0, 0 }, { "0x1f", 0, 1 }, { "1e99999999999999999999", HUGE_VAL, 22 }, { "0.0001e5", 10, 8 } };
    for (auto& test : cases) {
        const char* end;
        EXPECT_EQ(vorn_strtod(test.text, &end), test.value) << test.text;
        EXPECT_EQ(end - test.text, test.end) << test.text;
    }
}

TEST(Decimal, RoundsDigitsWhereAsked)
{
    constexpr struct {
        double value;
        int mode, count;
        const char* digits;
        int point;
    } cases[] = { { 0.1, 0, 0, "1", 0 }, { 1234.5, 2, 3, "123", 4 }, { 1234.5, 3, 0, "1234", 4 }, { 1235.5, 3, 0, "1236", 4 }, { 0.05, 3, 1, "1", 0 },
        { 0.04, 3, 1, "", -1 }, { 5000, 3, -4, "", 4 }, { 5000.1, 3, -4, "1", 5 }, { 99.99, 3, 1, "1", 3 }, { HUGE_VAL, 0, 0, "Infinity", 9999 } };
    for (auto& test : cases) {
        int point, negative;
        EXPECT_STREQ(vorn_dtoa(-test.value, test.mode, test.count, &point, &negative, nullptr), test.digits) << test.value;
        EXPECT_EQ(point, test.point) << test.value;
        EXPECT_EQ(negative, 1);
    }
}

TEST(Format, PrintsFloatsWithoutTheLocale)
{
    constexpr struct {
        const char* format;
        int precision;
        double value;
        const char* text;
    } cases[] = { { "%.*H", -1, 0.1, "0.1" }, { "%.*H", 14, 0.1 + 0.2, "0.3" }, { "%.*H", -1, 0.1 + 0.2, "0.30000000000000004" },
        { "%.*H", 14, 1e15, "1.0E+15" }, { "%.*H", -1, 1e17, "1.0E+17" }, { "%.*H", 17, 1e-5, "1.0000000000000001E-5" },
        { "%.*H", 14, 0.0001, "0.0001" }, { "%.*H", -1, -0.0, "-0" }, { "%.*H", 0, 15.5, "2.0E+1" }, { "%.*H", 14, -HUGE_VAL, "-INF" },
        { "%.*e", 6, 1234.5, "1.234500e+3" }, { "%.*F", 2, 0.005, "0.01" }, { "%012.*F|", 2, -3.14159, "-00000003.14|" },
        { "%-8.*F|", 0, 2.5, "2       |" } };
    for (auto& test : cases) {
        char buffer[100];
        ap_qel_snprintf(buffer, sizeof buffer, test.format, test.precision, test.value);
        EXPECT_STREQ(buffer, test.text) << test.format;
    }
}

TEST(Format, CutsAtTheBufferAndPrintsWhatIsMissing)
{
    char buffer[8];
    EXPECT_EQ(ap_qel_snprintf(buffer, sizeof buffer, "%s-%05d", "abc", -42), 9);
    EXPECT_STREQ(buffer, "abc--00");
    EXPECT_EQ(ap_qel_slprintf(buffer, sizeof buffer, "%*d|%-*d|", -3, 1, 3, 2), 7);
    EXPECT_EQ(ap_qel_slprintf(buffer, sizeof buffer, "%s%s", nullptr, "longer"), 7);
    EXPECT_STREQ(buffer, "(null)l");
}
} // namespace
