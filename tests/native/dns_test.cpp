/* Answers of name servers: every kind of record, and answers that are cut off anywhere. The resolver's question is answered here. */
#include <gtest/gtest.h>
#include <resolv.h>
#include <string.h>

#include <string>

#include "tests/native/runtime.h"

namespace {

using namespace std::string_literals;

// Builds one DNS answer byte by byte, has a script read it cut at each possible length, and
// compares the resulting JSON with a fixed text. The loop in read_answers sets answer_length
// before each request, and res_nsearch at the end hands the script's query just that many bytes,
// so this variable is what links the two. The loop runs in a child process whose exit status is
// the verdict.
std::string name(const std::string& text)
{
    std::string result;
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find('.', at), text.size());
        // Each label gets its length in front: "srv.test" becomes 3, srv, 4, test and, from the
        // return, a closing 0. Empty text gives that 0 alone.
        result += char(end - at) + text.substr(at, end - at);
        at = end + 1;
    }
    return result + '\0';
}

/// The owner is the name in the question.
std::string record(int type, const std::string& data)
{
    // C0 0C points to offset 12, just behind the header, where the question's name starts. The
    // 0x3C is the 60 seconds that the script checks.
    return "\xC0\x0C"s + char(type >> 8) + char(type) + "\0\1\0\0\0\x3C"s + char(data.size() >> 8) + char(data.size()) + data;
}

// The header in whole_answer counts these as 0x0C, so a new record must change it too. In the TXT
// record the empty piece is dropped and the last one, which claims 9 bytes but has 1, gives "x".
// Type 99 yields no object.
const std::string records[] = {
    record(1, "\1\2\3\xFF"),
    record(13, "\3cpu\2os"),
    record(15, "\0\5\2mx\xC0\x0C"s),
    record(16, "\6v=spf1\0\4-all\x9x"s),
    record(28, "\0\1\0\0\0\0\0\0\0\0\0\0\0\0\0\0"s),
    record(28, "\0\1\0\0\0\2\0\0\0\0\0\3\0\0\0\4"s),
    record(33, "\0\1\0\2\0\x50"s + name("srv.test")),
    record(35, "\0\1\0\2\1u\3sip\0"s + name("")),
    record(38, "\x40\0\0\0\0\0\0\0\1"s + name("chain")),
    record(257, "\x80\5issueca.test"),
    record(99, "untold"),
    record(6, name("ns") + name("admin") + "\0\0\0\1\0\0\0\2\0\0\0\3\0\0\0\4\xFF\xFF\xFF\xFF"s),
};

std::string whole_answer()
{
    std::string answer = "\0\1\x81\x80\0\1\0\x0C\0\0\0\0"s + name("host.test") + "\0\xFF\0\1"s;
    for (const std::string& record : records) answer += record;
    return answer;
}
const std::string answer = whole_answer();
size_t answer_length;

constexpr const char* expected
    = R"([{"type":"A","ip":"1.2.3.255"},{"type":"HINFO","cpu":"cpu","os":"os"},{"type":"MX","pri":5,"target":"mx.host.test"},)"
      R"({"type":"TXT","txt":"v=spf1-allx","entries":["v=spf1","-all","x"]},{"type":"AAAA","ipv6":"1::"},{"type":"AAAA","ipv6":"1::2:0:0:3:0:4"},)"
      R"({"type":"SRV","pri":1,"weight":2,"port":80,"target":"srv.test"},)"
      R"({"type":"NAPTR","order":1,"pref":2,"flags":"u","services":"sip","regex":"","replacement":""},)"
      R"({"type":"A6","masklen":64,"ipv6":"::1","chain":"chain"},{"type":"CAA","flags":128,"tag":"issue","value":"ca.test"},)"
      R"({"type":"SOA","mname":"ns","rname":"admin","serial":1,"refresh":2,"retry":3,"expire":4,"minimum-ttl":4294967295}])";

constexpr const char* script = R"((function () {
    $records = @dns_get_record('host.test') ?: [];
    foreach ($records as &$record)
        if (array_splice($record, 0, 3) !== ['host' => 'host.test', 'class' => 'IN', 'ttl' => 60]) return 'another head';
    return json_encode($records, JSON_UNESCAPED_SLASHES);
})())";

[[noreturn]] void read_answers()
{
    start_runtime();
    bool same = true;
    for (answer_length = 0; answer_length <= answer.size(); answer_length++)
        run_request([&] {
            qval result;
            vorn_eval_string_ex(script, &result, "script", true);
            // What was read before the cut is there, and nothing else.
            const std::string text(result.str->val, result.str->len);
            // The closing bracket is left out of the comparison: after 43 bytes the address record
            // is complete, and its object without "]" is how the expected text begins.
            const bool fits = answer_length == answer.size() ? text == expected : !strncmp(text.c_str(), expected, text.size() - 1);
            if (!fits) fprintf(stderr, "%zu bytes: %s\n", answer_length, text.c_str());
            same = same && fits;
            qval_release(&result);
        });
    _exit(same ? 0 : 2);
}

TEST(Dns, RecordsAreReadAsFarAsTheyGo) { EXPECT_EXIT(read_answers(), testing::ExitedWithCode(0), ""); }

} // namespace

// Defined in the program itself, this takes the place of the resolver library's function when the
// test is linked.
extern "C" int res_nsearch(res_state, const char*, int, int, unsigned char* buffer, int) noexcept
{
    memcpy(buffer, answer.data(), answer_length);
    return int(answer_length);
}
