/* Tells a debugger about machine code made at run time. The record's layout and the names are the debugger's: it puts a breakpoint on
   __jit_debug_register_code and reads the descriptor whenever that is hit. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "Vorn/api/debugger.h"

extern "C" {

enum { JIT_NOACTION = 0, JIT_REGISTER = 1, JIT_UNREGISTER = 2 };

struct jit_code_entry {
    jit_code_entry* next;
    jit_code_entry* prev;
    const char* symfile_addr;
    uint64_t symfile_size;
};
struct jit_descriptor {
    uint32_t version;
    uint32_t action;
    jit_code_entry* relevant_entry;
    jit_code_entry* first_entry;
};

__attribute__((visibility("default"))) jit_descriptor __jit_debug_descriptor = { 1, JIT_NOACTION, nullptr, nullptr };
__attribute__((visibility("default"), noinline)) void __jit_debug_register_code() { asm volatile("" ::: "memory"); }
}

namespace {

void tell(uint32_t action, jit_code_entry* entry)
{
    __jit_debug_descriptor.relevant_entry = entry;
    __jit_debug_descriptor.action = action;
    __jit_debug_register_code();
}

} // namespace

int vorn_gdb_register_code(const void* object, size_t size)
{
    auto* entry = static_cast<jit_code_entry*>(malloc(sizeof(jit_code_entry) + size));
    if (!entry) return 0;
    memcpy(entry + 1, object, size);
    *entry = { __jit_debug_descriptor.first_entry, nullptr, reinterpret_cast<char*>(entry + 1), size };
    if (entry->next) entry->next->prev = entry;
    __jit_debug_descriptor.first_entry = entry;
    tell(JIT_REGISTER, entry);
    return 1;
}

void vorn_gdb_unregister_all()
{
    while (jit_code_entry* entry = __jit_debug_descriptor.first_entry) {
        __jit_debug_descriptor.first_entry = entry->next;
        if (entry->next) entry->next->prev = nullptr;
        tell(JIT_UNREGISTER, entry);
        free(entry);
    }
}

bool vorn_gdb_present()
{
    char status[1024] = "", path[64], program[1024];
    FILE* file = fopen("/proc/self/status", "r");
    if (!file) return false;
    status[fread(status, 1, sizeof status - 1, file)] = 0;
    fclose(file);
    constexpr char label[] = "TracerPid:";
    const char* tracer = strstr(status, label);
    const int id = tracer ? atoi(tracer + sizeof label - 1) : 0; // skips blanks and tabs
    if (!id) return false;
    snprintf(path, sizeof path, "/proc/%d/exe", id);
    const ssize_t length = readlink(path, program, sizeof program - 1);
    if (length < 0) return false;
    program[length] = 0;
    return strstr(program, "gdb") != nullptr;
}
