/* Text to HTML and back. `all` asks for every named character, else only & " ' < > are meant. `charset` null: the default. */
#pragma once

#include "Vorn/base/string.h"
#include "main/services.h" /* qel_escape_html_entities_ex and its most used flags */

enum {
    HTML_SPECIALCHARS = 0,
    HTML_ENTITIES = 1,
    ENT_NOQUOTES = 0,
    ENT_COMPAT = 2, /* double quotes only */
    ENT_DISALLOWED = 128, /* replaces characters that the document type forbids */
    /* Document types, in two bits. */
    ENT_HTML401 = 0,
    ENT_XML1 = 16,
    ENT_XHTML = 32,
    ENT_HTML5 = 48,
};

VORN_API vorn_string* qel_escape_html_entities(const unsigned char* text, size_t length, int all, int flags, const char* charset);
/* The string itself, held once more, when it has no "&". References that mean nothing stay. */
VORN_API vorn_string* qel_unescape_html_entities(vorn_string* string, int all, int flags, const char* charset);

int html_minit(int type, int module_number);
