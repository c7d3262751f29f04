/* Any bytes as JSON text, behind one byte of options. What can be read is written and read again, and has to be the same then. */
#include "ext/json/json.h"
#include "Vorn/base/convert.h"
#include "tests/fuzz/engine.h"

extern vorn_module_entry json_module_entry;

static smart_str encode(qval* value)
{
    smart_str text = {};
    if (qel_json_encode(&text, value, JSON_PRESERVE_ZERO_FRACTION) != 0 || json_globals.error_code) smart_str_free(&text);
    smart_str_0(&text);
    return text;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    fuzzed_module = &json_module_entry;
    if (!size) return 0;
    return in_request([&] {
        const int options = (data[0] & 3) | (data[0] & 4 ? JSON_INVALID_UTF8_IGNORE : 0) | (data[0] & 8 ? JSON_INVALID_UTF8_SUBSTITUTE : 0);
        const int depth = data[0] & 16 ? 4 : 512;
        vorn_string* text = vorn_string_init((const char*)data + 1, size - 1, false);
        qval value, again;
        qel_json_decode_ex(&value, text->val, text->len, options, depth);
        vorn_string_release(text);
        if (smart_str first = encode(&value); first.s) {
            if (qel_json_decode_ex(&again, first.s->val, first.s->len, options, 512) != 0) __builtin_trap();
            smart_str second = encode(&again);
            if (!second.s || !vorn_string_equals(first.s, second.s)) __builtin_trap();
            smart_str_free(&first);
            smart_str_free(&second);
            qval_release(&again);
        }
        qval_release(&value);
    });
}
