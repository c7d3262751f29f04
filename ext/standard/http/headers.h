/* Response headers as scripts set them, and cookies. */
#pragma once

#include "Vorn/api/module.h"

/* Adds a Set-Cookie line. No value, or an empty one, deletes the cookie; `expires` 0: with the browser's session. Any text but the name
   may be null. 0, or -1 after throwing or a warning. */
VORN_API int qel_setcookie(vorn_string* name, vorn_string* value, int64_t expires, vorn_string* path, vorn_string* domain, bool secure, bool httponly,
    vorn_string* samesite, bool url_encode);
