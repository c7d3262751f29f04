/* Any bytes as configuration text; the first one chooses the mode, and whether it is read for the process or for a request. */
#include "Vorn/language/ini.h"
#include "tests/fuzz/engine.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size == 0) return 0;
    return in_request([&] {
        vorn_string* text = vorn_string_init((const char*)data + 1, size - 1, false);
        vorn_parse_ini_string(
            text->val, data[0] & 4, data[0] % 3, [](qval*, qval*, qval*, int, void*) {}, nullptr);
        vorn_string_release(text);
    });
}
