/* The cache of compiled patterns in a server, which keeps it from request to request. */
#include <gtest/gtest.h>

#include <string>

#include "ext/pcre/pcre.h"
#include "tests/native/runtime.h"

namespace {

uint32_t cached_after(int patterns, int length)
{
    std::string body;
    while (length--) body += "[^a]";
    for (int i = 0; i < patterns; i++) {
        const std::string text = "/" + std::to_string(i) + body + "/i";
        vorn_string* regex = vorn_string_init(text.data(), text.size(), false);
        if (!pcre_get_compiled_regex_cache(regex)) _exit(2);
        vorn_string_release(regex);
    }
    return pcre_globals.compiled_cache.element_count;
}

void fill_cache()
{
    start_runtime();
    uint32_t small = 0, large = 0;
    run_request([&] {
        small = cached_after(100, 10);
        large = cached_after(80, 20000); // 50 MB
    });
    if (small != 100 || large >= 80) fprintf(stderr, "%u %u\n", small, large);
    _exit(small != 100 || large >= 80);
}

TEST(Patterns, TakeLimitedMemory) { EXPECT_EXIT(fill_cache(), testing::ExitedWithCode(0), ""); }

} // namespace
