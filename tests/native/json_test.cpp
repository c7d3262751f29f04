/* JSON for other modules: text read with callbacks of one's own, and what encoding reports. */
#include <gtest/gtest.h>
#include <math.h>

#include <string>

#include "Vorn/base/hash.h"
#include "ext/json/json.h"

namespace {

// Parses small texts with a table of callbacks that build ordinary arrays and write each call into
// this string, so a test can check their order as well as the result. The helper parse empties the
// log before each run. A last test turns to encoding and the error for infinity.
std::string calls;
int refused_end; // array_end fails at this call, counted down

int create(qel_json_parser*, qval* container)
{
    calls += "new ";
    qval_set_new_array(container, 0);
    return 0;
}

constexpr qel_json_parser_methods logging = {
    .array_create = create,
    .array_append =
        [](qel_json_parser*, qval* array, qval* element) {
            calls += "append ";
            // The array takes over the element, so it is not released here.
            vorn_hash_next_index_insert(array->arr, element);
            return 0;
        },
    .array_start = [](qel_json_parser*) { return calls += "[ ", 0; },
    .array_end =
        [](qel_json_parser* parser, qval*) {
            calls += "] ";
            // Counts down to the call that fails. Starting from 0 it goes to -1 and no call is
            // refused, as the first test needs.
            if (--refused_end != 0) return 0;
            // The return value only stops the parse; this code is what the caller then gets as the
            // error.
            parser->scanner.errcode = 77;
            return -1;
        },
    .object_create = create,
    .object_update =
        [](qel_json_parser*, qval* object, vorn_string* key, qval* member) {
            calls += std::string(key->val) + " ";
            vorn_hash_update(object->arr, key, member);
            // The table holds its own reference to the key, and the one passed in has to be given
            // up here.
            vorn_string_release(key);
            return 0;
        },
    .object_start = [](qel_json_parser*) { return calls += "{ ", 0; },
    .object_end = [](qel_json_parser*, qval*) { return calls += "} ", 0; },
};

int parse(const std::string& text, qval* result, int* error)
{
    qel_json_parser parser;
    calls.clear();
    qel_json_parser_init_ex(&parser, result, text.data(), text.size(), 0, 512, &logging);
    const int outcome = qel_json_parse(&parser);
    *error = qel_json_parser_error_code(&parser);
    return outcome;
}

TEST(Json, CallbacksBuildTheResult)
{
    qval result;
    int error;
    ASSERT_EQ(parse(R"({"a":[1,[]],"b":"text"})", &result, &error), 0);
    // A container is created when its first element or member is complete, or at its end if it is
    // empty. So the outer "new" comes after the whole list of a.
    EXPECT_EQ(calls, "{ [ new append [ new ] append ] new a b } ");
    EXPECT_EQ(vorn_array_count(result.arr), 2u);
    qval_release(&result);
}

TEST(Json, ARefusingCallbackEndsTheParse)
{
    const size_t before = vorn_memory_usage(false);
    qval result;
    qval_set_int(&result, 5);
    int error;
    // The second list to end is that of "y", while the outer list and the key a are still pending.
    // The unchanged memory figure shows that these are released.
    refused_end = 2;
    EXPECT_EQ(parse(R"([["x"], {"a":["y"]}])", &result, &error), 1);
    EXPECT_EQ(error, 77);
    EXPECT_EQ(result.lval, 5);
    EXPECT_EQ(vorn_memory_usage(false), before);
}

TEST(Json, AnInfiniteNumberIsAnError)
{
    qval number;
    qval_set_double(&number, INFINITY);
    smart_str text = {};
    EXPECT_EQ(qel_json_encode(&text, &number, 0), -1);
    EXPECT_EQ(qel_json_encode(&text, &number, JSON_PARTIAL_OUTPUT_ON_ERROR), 0);
    smart_str_free(&text);
}

} // namespace
