/* Parts of the runtime that nobody has written yet, as weak symbols like those of stand_ins.cpp. */
#include "Vorn/base/string.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/request_variables.h"
#include "main/services.h"

#define WEAK extern "C" __attribute__((weak, visibility("default")))

#define X(name) \
    __attribute__((weak, visibility("default"))) long name() { return 0; }
extern "C" {
X(gc_globals_init) X(gc_globals_free) X(vorn_observer_startup) X(vorn_observer_post_startup) X(vorn_observer_shutdown) X(vorn_observer_fcall_end_all)
}
#undef X

#include <errno.h>

#include "Vorn/api/resources.h"
#include "main/streams/stream.h"
WEAK int qel_le_stream_context()
{
    static int type = vorn_register_list_destructors_ex(
        [](vorn_resource* resource) { qel_stream_context_free(static_cast<qel_stream_context*>(resource->ptr)); }, nullptr, "stream-context", 0);
    return type;
}
WEAK int qel_url_scanner_add_var(const char*, size_t, const char*, size_t, int) { return -1; }
WEAK int qel_url_scanner_reset_vars() { return -1; }
WEAK vorn_string* qel_base64_encode(const unsigned char*, size_t) { return vorn_empty_string; }
struct vorn_highlight_colours;
WEAK int qel_on_browscap(vorn_ini_entry*, vorn_string*, void*, void*, void*, int) { return 0; }

WEAK int qel_mail(const char*, const char*, const char*, const char*, const char*) { return 0; }
