/* The id of this build together with the hooks that modules have put into it. Caches of compiled code keep apart what differs in it. */
#include "Vorn/api/system_id.h"

#include <string.h>

#include "Vorn/base/md5.h"
#include "Vorn/compiler/compile_source.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/vm/execute.h"

char vorn_system_id[32];

namespace {

QEL_MD5Context context;
bool finalized;

void add(const char* text) { QEL_MD5Update(&context, text, strlen(text)); }

uint8_t hooks_in_use()
{
    uint8_t hooks = 0;
    if (vorn_ast_process) hooks |= 1;
    if (vorn_compile_file != compile_file) hooks |= 2;
    if (vorn_execute_ex != execute_ex) hooks |= 4;
    if (vorn_execute_internal) hooks |= 8;
    return hooks;
}

} // namespace

void vorn_startup_system_id()
{
    finalized = false;
    memset(vorn_system_id, 0, sizeof vorn_system_id);
    QEL_MD5Init(&context);
    add("8.0.27");
    add(VORN_EXTENSION_BUILD_ID);
    add("BIN_48888"); // sizes of the basic types
}

int vorn_add_system_entropy(const char* module_name, const char* hook_name, const void* data, size_t size)
{
    if (finalized) return -1;
    add(module_name);
    add(hook_name);
    if (size) QEL_MD5Update(&context, data, size);
    return 0;
}

void vorn_finalize_system_id()
{
    const uint8_t hooks = hooks_in_use();
    QEL_MD5Update(&context, &hooks, 1);
    for (int16_t opcode = 0; opcode < 256; opcode++)
        if (vorn_get_user_opcode_handler(uint8_t(opcode))) QEL_MD5Update(&context, &opcode, sizeof opcode);
    uint8_t digest[16];
    char text[33];
    QEL_MD5Final(digest, &context);
    make_digest_ex(text, digest, 16);
    memcpy(vorn_system_id, text, sizeof vorn_system_id);
    finalized = true;
}
