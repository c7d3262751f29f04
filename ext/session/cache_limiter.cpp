/* The headers that tell browsers and proxies how long they may keep a page that belongs to a session. */
#include <stdio.h>
#include <strings.h>
#include <sys/stat.h>
#include <time.h>

#include "ext/session/running_session.h"
#include "main/format.h"
#include "main/sapi.h"

using namespace sessions;

namespace {

void add_header(const char* format, const char* text, int64_t number = 0)
{
    char line[513];
    const int length = snprintf(line, sizeof line, format, text, static_cast<long>(number));
    sapi_add_header_ex(line, size_t(length), true, true);
}

void add_date(const char* format, time_t when)
{
    char date[40];
    add_header(format, http_date(when, date));
}

int64_t seconds() { return int64_t(uint64_t(ps_globals.cache_expire) * 60); }

void add_age(const char* who)
{
    add_header("Cache-Control: %s, max-age=%ld", who, seconds());
    struct stat script;
    const char* path = sapi_globals.request.path_translated;
    if (path && stat(path, &script) == 0) add_date("Last-Modified: %s", script.st_mtime);
}

void add_past_expiry() { add_header("Expires: %s", "Thu, 19 Nov 1981 08:52:00 GMT"); }

void limit_public()
{
    add_date("Expires: %s", time_t(uint64_t(time(nullptr)) + uint64_t(seconds())));
    add_age("public");
}
void limit_private_no_expire() { add_age("private"); }
void limit_private()
{
    add_past_expiry();
    limit_private_no_expire();
}
void limit_nocache()
{
    add_past_expiry();
    add_header("%s", "Cache-Control: no-store, no-cache, must-revalidate");
    add_header("%s", "Pragma: no-cache");
}

constexpr struct {
    const char* name;
    void (*send)();
} cache_limiter_table[] = {
    { "public", limit_public },
    { "private", limit_private },
    { "private_no_expire", limit_private_no_expire },
    { "nocache", limit_nocache },
};

} // namespace

void sessions::send_cache_limiter()
{
    for (const auto& [name, send] : cache_limiter_table)
        if (strcasecmp(name, ps_globals.cache_limiter) == 0) return send();
}
