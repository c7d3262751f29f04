/* Any bytes as source text: scanned, parsed, compiled, never run. */
#include "Vorn/compiler/compile_source.h"
#include "tests/fuzz/engine.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    return in_request([&] {
        qval source;
        qval_set_new_string(&source, vorn_string_init((const char*)data, size, false));
        if (vorn_op_array* op_array = vorn_compile_string(&source, "fuzz")) {
            destroy_op_array(op_array);
            _efree(op_array);
        }
        qval_release_plain(&source);
    });
}
