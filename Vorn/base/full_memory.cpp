/* Running out of memory on purpose, in checked builds: QEL_FAIL_ALLOCATION is the number of the request allocation that fails as when the
   limit is reached, or a file that holds it. The file is read anew for each request; a plain number holds for all, and whose allocation it is
   gets shown. How much a request has allocated is printed when its memory goes. */
#ifdef QEL_CHECKED
#include <fcntl.h>
#include <sanitizer/common_interface_defs.h>
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

#include "Vorn/base/heap.h"

namespace heap {
namespace {

unsigned long made, failing;
int report = -1; // a copy of standard error, which scripts may close
bool shows_caller;
} // namespace

void count_allocations()
{
    const char* value = getenv("QEL_FAIL_ALLOCATION");
    if (!value) return;
    made = failing = 0;
    constexpr int out_of_the_way = 100;
    if (report < 0) report = fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, out_of_the_way);
    FILE* file = fopen(value, "re");
    shows_caller = !file;
    if (file) {
        if (fscanf(file, "%lu", &failing) != 1) failing = 0;
        fclose(file);
    } else {
        failing = strtoul(value, nullptr, 10);
    }
}

void report_allocations()
{
    if (report < 0) return;
    dprintf(report, "[%ld] %lu request allocations\n", static_cast<long>(getpid()), made);
    close(report);
    report = -1;
}

void may_fail(vorn_mm_heap* heap, size_t size)
{
    if (report < 0 || ++made != failing) return;
    if (shows_caller) __sanitizer_print_stack_trace();
    exhausted(heap, limit_reached, heap->limit, size);
}
} // namespace heap
#endif
