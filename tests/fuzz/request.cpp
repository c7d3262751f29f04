/* Any bytes as a request: the first three lines are its content type, query string and cookies, the rest is the body. That of an upload
   arrives in pieces whose sizes the bytes themselves choose, so that everything gets split somewhere. */
#include <sanitizer/lsan_interface.h>

#include <algorithm>
#include <string.h>

#include "Vorn/api/signals.h"
#include "Vorn/base/errors.h"
#include "main/lifecycle.h"

namespace {

const uint8_t *at, *end;

size_t read_body(char* buffer, size_t count)
{
    const size_t piece = at < end && sapi_globals.request.content_type[0] == 'm' ? size_t(*at) * 7 + 1 : count;
    const size_t length = std::min({ count, piece, size_t(end - at) });
    memcpy(buffer, at, length);
    at += length;
    return length;
}

sapi_module_record front_end = {
    .name = "fuzz",
    .startup = [](sapi_module_record* record) { return qel_module_startup(record, nullptr, 0); },
    .write_unbuffered = [](const char*, size_t length) { return length; },
    .report_error = vorn_error,
    .read_post = read_body,
    .read_cookies = []() { return sapi_globals.request.cookie_data; },
    .log_message = [](const char*, int) {},
};

bool start()
{
    const __lsan::ScopedDisabler kept_for_good;
    static char settings[] = "display_errors=0\nmax_input_nesting_level=8\nmax_input_vars=50\nmax_file_uploads=3\nupload_max_filesize=1K\n";
    vorn_signal_startup();
    sapi_startup(&front_end);
    front_end.ini_ignore = true;
    front_end.ini_entries = settings;
    return front_end.startup(&front_end) == 0;
}

char* next_line()
{
    const auto* line_end = static_cast<const uint8_t*>(memchr(at, '\n', size_t(end - at)));
    if (!line_end) line_end = end;
    char* line = strndup(reinterpret_cast<const char*>(at), size_t(line_end - at));
    at = std::min(line_end + 1, end);
    return line;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const bool started = start();
    at = data;
    end = data + size;
    char *type = next_line(), *query = next_line(), *cookies = next_line();
    sapi_globals.server_context = &front_end;
    sapi_request_record& request = sapi_globals.request;
    request.request_method = "POST";
    request.content_type = type;
    request.query_string = query;
    request.cookie_data = cookies;
    request.content_length = end - at;
    qel_request_startup();
    qel_request_shutdown(nullptr);
    for (char* text : { type, query, cookies }) free(text);
    return started ? 0 : -1;
}
