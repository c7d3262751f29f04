/* What runs on processors without instructions of their own for it. Most machines that run the tests have them, many servers do not. */
#include <gtest/gtest.h>

#include <string>

#include "Vorn/api/cpu.h"
#include "ext/standard/digests/digests.h"
#include "ext/standard/strings/base64.h"

namespace {

template <typename Context, auto Init, auto Update, auto Final, int Size> std::string digest(const std::string& text)
{
    Context context;
    Init(&context);
    Update(&context, text.data(), text.size());
    uint8_t bytes[Size];
    Final(bytes, &context);
    char hexadecimal[2 * Size + 1] = {};
    make_digest_ex(hexadecimal, bytes, Size);
    return hexadecimal;
}
constexpr auto sha1 = digest<QEL_SHA1Context, QEL_SHA1Init, QEL_SHA1Update, QEL_SHA1Final, 20>;
constexpr auto sha256 = digest<QEL_SHA256Context, QEL_SHA256Init, QEL_SHA256Update, QEL_SHA256Final, 32>;

TEST(Digests, NeedNoInstructionsOfTheirOwn)
{
    const std::string long_text(1000, 'a');
    ASSERT_FALSE(vorn_cpu_supports(VORN_CPU_SHA)) << "nobody has asked the processor yet";
    EXPECT_EQ(sha1("abc"), "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_EQ(sha1(long_text), "291e9a6c66994949b57ba5e650361e98fc36b1ba");
    EXPECT_EQ(sha256("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(sha256(long_text), "41edece42d63e8d9bf515a9ba6932e1c20cbc9f5a5d134645adb5db1b9737ea3");
}

std::string taken(vorn_string* result)
{
    if (!result) return "refused";
    std::string text = "'" + std::string(result->val, result->len) + "'";
    vorn_string_release(result);
    return text;
}
const unsigned char* bytes_of(const std::string& text) { return reinterpret_cast<const unsigned char*>(text.data()); }

TEST(Base64, IsTheSameWithNarrowVectors)
{
    if (!__builtin_cpu_supports("ssse3")) GTEST_SKIP();
    std::string bytes;
    for (int length = 0; length < 100; bytes += char(length++ * 37)) {
        std::string text = taken(qel_base64_encode(bytes_of(bytes), bytes.size()));
        EXPECT_EQ(taken(qel_base64_encode_ssse3(bytes_of(bytes), bytes.size())), text);
        text = text.substr(1, text.size() - 2);
        for (size_t place = 0; place <= text.size(); place++)
            for (const char* inserted : { "", "\n", "!", "\xC1" }) {
                const std::string changed = text.substr(0, place) + inserted + text.substr(place);
                for (const bool strict : { false, true })
                    ASSERT_EQ(taken(qel_base64_decode_ex_ssse3(bytes_of(changed), changed.size(), strict)),
                        taken(qel_base64_decode_ex(bytes_of(changed), changed.size(), strict)))
                        << changed << (strict ? ", strictly" : "");
            }
    }
}

} // namespace
