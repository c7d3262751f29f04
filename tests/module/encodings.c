/* A provider of encodings, made of iconv. The variable INTERNAL names the internal encoding. */
#include "qel_module.h"

#include <errno.h>
#include <iconv.h>
#include <stdlib.h>

#include "Vorn/language/multibyte.h"

static const char* const names[] = { "UTF-32BE", "UTF-32LE", "UTF-16BE", "UTF-16LE", "UTF-8" };

static const vorn_encoding* fetch(const char* name)
{
    for (size_t i = 0; i < sizeof names / sizeof *names; i++)
        if (name && strcmp(names[i], name) == 0) return (const vorn_encoding*)names[i];
    return NULL;
}
static const char* name_of(const vorn_encoding* encoding) { return (const char*)encoding; }
static bool is_readable(const vorn_encoding* encoding) { return strcmp(name_of(encoding), "UTF-8") == 0; }
static const vorn_encoding* detect(const char* text, size_t length, const vorn_encoding** list, size_t size)
{
    (void)text, (void)length;
    return size ? list[0] : NULL;
}
static size_t convert(char** to, size_t* to_length, const char* from, size_t length, const vorn_encoding* target, const vorn_encoding* source)
{
    iconv_t conversion = iconv_open(name_of(target), name_of(source));
    size_t room = 4 * length;
    char *out = *to = _emalloc(room + 1), *in = (char*)from;
    const bool failed = iconv(conversion, &in, &length, &out, &room) == (size_t)-1 && errno != EINVAL; /* half a character at the end */
    iconv_close(conversion);
    *to_length = (size_t)(out - *to);
    return failed ? VORN_CONVERSION_FAILED : (size_t)(in - from);
}
static int parse_list(const char* text, size_t length, const vorn_encoding*** list, size_t* size, bool persistent)
{
    (void)text, (void)length;
    *list = vorn_pemalloc(1, persistent);
    *size = 0;
    return 0;
}
static const vorn_encoding* internal(void) { return fetch(getenv("INTERNAL")); }
static int set_internal(const char* name, size_t length) { return (void)name, (void)length, -1; }

static int start(int type, int module_number)
{
    static const vorn_multibyte_functions functions = { "iconv", fetch, name_of, is_readable, detect, convert, parse_list, internal, set_internal };
    (void)type, (void)module_number;
    return vorn_multibyte_set_functions(&functions);
}

static vorn_module_entry module = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "encodings",
    .module_startup_func = start,
    .build_id = VORN_MODULE_BUILD_ID,
};
__attribute__((visibility("default"))) vorn_module_entry* get_module(void) { return &module; }
