/* Streams as a FILE*, which is for native code only. */
#include <gtest/gtest.h>
#include <string.h>

#include "main/streams/stream.h"
#include "tests/native/runtime.h"

namespace {

int failures;
#define CHECK(condition) \
    if (!(condition)) fprintf(stderr, "%d: %s\n", __LINE__, #condition), failures++

qel_stream* memory_with(const char* text)
{
    qel_stream* stream = _qel_stream_memory_create(TEMP_STREAM_DEFAULT);
    CHECK(_qel_stream_write(stream, text, strlen(text)) == ssize_t(strlen(text)));
    _qel_stream_seek(stream, 0, SEEK_SET);
    return stream;
}

FILE* as_file(qel_stream* stream, int flags = 0)
{
    void* file = nullptr;
    CHECK(_qel_stream_cast(stream, QEL_STREAM_AS_STDIO | flags, &file, 1) == 0);
    return static_cast<FILE*>(file);
}

void use_both_sides()
{
    char line[20];
    qel_stream* stream = memory_with("one\ntwo\nthree\n");
    _qel_stream_seek(stream, 4, SEEK_SET);
    FILE* file = as_file(stream);
    CHECK(file && ftell(file) == 4 && fgets(line, sizeof line, file) && strcmp(line, "two\n") == 0);
    CHECK(as_file(stream) == file);
    rewind(file);
    CHECK(fputs("ONE", file) >= 0);
    _qel_stream_seek(stream, 0, SEEK_SET); // writes out what the FILE* holds back
    CHECK(_qel_stream_get_line(stream, line, sizeof line, nullptr) && strcmp(line, "ONE\n") == 0);
    CHECK(_qel_stream_free(stream, QEL_STREAM_FREE_CLOSE) == 0); // closes the FILE*, too
}

void let_the_file_own_the_stream()
{
    char line[20];
    qel_stream* stream = memory_with("text");
    vorn_resource* resource = stream->res;
    resource->header.refcount++;
    FILE* file = as_file(stream, QEL_STREAM_CAST_RELEASE);
    CHECK(fgets(line, sizeof line, file) && strcmp(line, "text") == 0);
    CHECK(fclose(file) == 0);
    CHECK(resource->type == -1);
}

void cast_a_temporary_file()
{
    int descriptor = -1;
    char text[5] = {};
    qel_stream* stream = _qel_stream_temp_create(TEMP_STREAM_DEFAULT, QEL_STREAM_MAX_MEM);
    CHECK(_qel_stream_write(stream, "text", 4) == 4);
    CHECK(_qel_stream_cast(stream, QEL_STREAM_AS_FD, reinterpret_cast<void**>(&descriptor), 1) == 0);
    CHECK(pread(descriptor, text, 4, 0) == 4 && strcmp(text, "text") == 0);
    FILE* file = as_file(stream, QEL_STREAM_CAST_RELEASE);
    CHECK(file && fseek(file, 0, SEEK_SET) == 0 && fgetc(file) == 't' && fclose(file) == 0);
}

void keep_one_across_requests(bool first)
{
    qel_stream* stream = _qel_stream_open_wrapper_ex("/dev/zero", "r", QEL_OPEN_PERSISTENT, nullptr, nullptr);
    static qel_stream* before;
    char byte = 1;
    CHECK(stream && (first || stream == before) && _qel_stream_read(stream, &byte, 1) == 1 && !byte);
    before = stream;
}

[[noreturn]] void run()
{
    start_runtime();
    run_request(use_both_sides);
    run_request(let_the_file_own_the_stream);
    run_request(cast_a_temporary_file);
    run_request([] { as_file(memory_with("left to the end of the request")); });
    run_request([] { keep_one_across_requests(true); });
    run_request([] { keep_one_across_requests(false); });
    _exit(failures);
}

TEST(Streams, AreFilesToTheCLibrary) { EXPECT_EXIT(run(), testing::ExitedWithCode(0), ""); }

} // namespace
