/* Source text as HTML with one colour a token class, and source text without comments. */
#pragma once

#include "Vorn/base/value.h"

/* What stands in "color: …" of each class. */
typedef struct vorn_highlight_colours {
    const char* html;
    const char* comment;
    const char* normal;
    const char* string;
    const char* keyword;
} vorn_highlight_colours;

VORN_API int highlight_file(const char* filename, const vorn_highlight_colours* colours);
VORN_API int highlight_string(qval* source, const vorn_highlight_colours* colours, const char* description);
/* Both work on the text the scanner stands at and write it to the output. */
VORN_API void vorn_highlight(const vorn_highlight_colours* colours);
VORN_API void vorn_strip(void);
VORN_API void vorn_html_puts(const char* text, size_t length);
VORN_API void vorn_html_putc(char byte);
