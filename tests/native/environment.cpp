/* What every native test may rely on: a request heap and the interned strings. */
#include <gtest/gtest.h>

#include "Vorn/base/string.h"

namespace {
struct engine_memory : testing::Environment {
    void SetUp() override
    {
        start_memory_manager();
        vorn_interned_strings_init();
    }
};
const testing::Environment* const environment = testing::AddGlobalTestEnvironment(new engine_memory);
} // namespace
