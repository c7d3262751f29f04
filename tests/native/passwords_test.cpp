/* Argon2 as the sodium module offers it to a program whose standard module has none. */
#include <gtest/gtest.h>

#include "ext/sodium/functions.h"
#include "ext/standard/passwords/passwords.h"
#include "tests/native/runtime.h"

namespace {

constexpr const char* script = R"((function () {
$message = function ($options) { try { password_hash('x', 'argon2id', $options); } catch (ValueError $error) { return $error->getMessage(); } };
$quick = ['memory_cost' => 64, 'time_cost' => 2];
$hash = password_hash('secret', 'argon2id', $quick);
return json_encode([substr($hash, 0, 27), password_verify('secret', $hash), password_verify('Secret', $hash), password_get_info($hash)['options'],
    password_needs_rehash($hash, 'argon2id', $quick), password_needs_rehash($hash, 'argon2id', ['time_cost' => 3] + $quick),
    substr(password_hash('x', 'argon2i', ['time_cost' => 3] + $quick), 0, 9),
    $message(['memory_cost' => 7]), $message(['time_cost' => 0]), $message(['threads' => 2])]);
})())";

constexpr const char* expected = R"(["$argon2id$v=19$m=64,t=2,p=1",true,false,{"memory_cost":64,"time_cost":2,"threads":1},false,true,"$argon2i$",)"
                                 R"("Memory cost is outside of allowed memory range","Time cost is outside of allowed time range",)"
                                 R"("A thread value other than 1 is not supported by this implementation"])";

void run()
{
    start_runtime();
    if (sodium::register_argon2(0) != 0 || qel_password_algo_register("argon2i", qel_password_algo_default()) != -1) _exit(2); // taken already
    for (const char* name : { "argon2i", "argon2id" }) qel_password_algo_unregister(name);
    bool same = false;
    run_request([&] {
        qval result;
        if (sodium::register_argon2(0) != 0 || vorn_eval_string(script, &result, "script") != 0) return;
        same = result.type == QVAL_TYPE_STRING && strcmp(result.str->val, expected) == 0;
        if (!same && result.type == QVAL_TYPE_STRING) fprintf(stderr, "%s\n", result.str->val);
        qval_release(&result);
    });
    _exit(same ? 0 : 3);
}

TEST(Passwords, FindArgon2InTheSodiumModule) { EXPECT_EXIT(run(), testing::ExitedWithCode(0), ""); }

} // namespace
