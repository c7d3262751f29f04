/* Any bytes as a date: free-form, as an ISO 8601 interval, and by a format that the first line gives. */
#include <string.h>

#include "ext/date/date.h"
#include "tests/fuzz/engine.h"

extern vorn_module_entry date_module_entry;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    fuzzed_module = &date_module_entry;
    return in_request([&] {
        vorn_string* text = vorn_string_init((const char*)data, size, false);
        horlo_time* time = date::parse({ text->val, text->len }, nullptr);
        horlo_compute_epoch(time, nullptr);
        horlo_time_dtor(time);

        horlo_time *begin = nullptr, *end = nullptr;
        horlo_rel_time* period = nullptr;
        int recurrences;
        horlo_parse_iso_interval(text->val, text->len, &begin, &end, &period, &recurrences, nullptr);
        if (begin) horlo_time_dtor(begin);
        if (end) horlo_time_dtor(end);
        horlo_rel_time_dtor(period);

        if (char* line_end = strchr(text->val, '\n')) {
            *line_end = 0;
            horlo_time_dtor(
                horlo_parse_from_format(text->val, line_end + 1, strlen(line_end + 1), nullptr, date::zone_database(), date::look_up_zone));
        }
        vorn_string_release(text);
    });
}
