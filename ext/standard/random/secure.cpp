/* Random bytes from the system, fit for keys: the getrandom call, or /dev/urandom where that is missing. */
#include <errno.h>
#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/objects/exceptions.h"
#include "ext/standard/random/random.h"

int32_t random_globals = -1;

namespace {

/// Fills as much as the system call gives.
size_t ask_system(char* bytes, size_t size)
{
    size_t filled = 0;
    while (filled < size) {
        const ssize_t got = getrandom(bytes + filled, size - filled, 0);
        if (got >= 0)
            filled += size_t(got);
        else if (errno != EINTR && errno != EAGAIN)
            break;
    }
    return filled;
}

/// Null, or what went wrong.
const char* open_device()
{
    if (random_globals >= 0) return nullptr;
    const int descriptor = open("/dev/urandom", O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return "Cannot open source device";
    struct stat status;
    if (fstat(descriptor, &status) != 0 || !S_ISCHR(status.st_mode)) {
        close(descriptor);
        return "Error reading from source device";
    }
    random_globals = descriptor;
    return nullptr;
}
const char* read_device(char* bytes, size_t size)
{
    if (const char* fault = open_device()) return fault;
    for (size_t filled = 0; filled < size;) {
        const ssize_t got = read(random_globals, bytes + filled, size - filled);
        if (got <= 0) return "Could not gather sufficient random data";
        filled += size_t(got);
    }
    return nullptr;
}

vorn_string* random_bytes(int64_t length)
{
    if (length < 1) {
        vorn_argument_value_error(1, "must be greater than 0");
        return nullptr;
    }
    vorn_string* result = vorn_string_alloc(size_t(length), false);
    result->val[length] = 0;
    if (qel_random_bytes(result->val, size_t(length), true) == 0) return result;
    vorn_string_release(result);
    return nullptr;
}

int64_t random_int(int64_t min, int64_t max)
{
    int64_t result = 0;
    if (min > max)
        vorn_argument_value_error(1, "must be less than or equal to argument #2 ($max)");
    else
        qel_random_int(min, max, &result, true);
    return result;
}

} // namespace

int qel_random_bytes(void* bytes, size_t size, bool should_throw)
{
    char* target = static_cast<char*>(bytes);
    if (ask_system(target, size) == size) return 0;
    const char* fault = read_device(target, size);
    if (!fault) return 0;
    if (should_throw) vorn_throw_exception(vorn_ce_exception, fault, 0);
    return -1;
}

int qel_random_int(int64_t min, int64_t max, int64_t* result, bool should_throw)
{
    const uint64_t span = uint64_t(max) - uint64_t(min), size = span + 1; // 0: all there are
    uint64_t offset = 0;
    if (span) {
        const uint64_t limit = size & span ? UINT64_MAX - 1 - UINT64_MAX % size : UINT64_MAX;
        do
            if (qel_random_bytes(&offset, sizeof offset, should_throw) != 0) return -1;
        while (offset > limit);
        if (size) offset %= size;
    }
    *result = int64_t(uint64_t(min) + offset);
    return 0;
}

int random_mshutdown(int, int)
{
    if (random_globals > 0) close(random_globals);
    random_globals = -1;
    return 0;
}

extern constexpr vorn_function_entry secure_random_functions[] = {
    fn<"random_bytes(int $length): string", random_bytes>,
    fn<"random_int(int $min, int $max): int", random_int>,
    {},
};
