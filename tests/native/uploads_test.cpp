/* Uploads arrive in pieces that no script can choose: whatever gets split where, the result is the same, and no file stays behind. */
#include <algorithm>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <string>
#include <unistd.h>

#include "Vorn/api/call.h"
#include "Vorn/api/signals.h"
#include "Vorn/base/errors.h"
#include "main/lifecycle.h"
#include "main/output.h"

namespace {

std::string part(std::string headers, std::string body) { return "--a-b\r\nContent-Disposition: form-data; " + headers + "\r\n\r\n" + body + "\r\n"; }

const std::string body = "before the first part\r\n" + part("name=\"text\"", "one\r\n--a-\r\n\r\r\n") + part("name=\"list[x][]\"", "")
    + part("name=\"file\"; filename=\"C:\\\\folder\\\\na\\\"me.txt\"\r\nContent-Type: text/plain; charset=x", "\r\n--a-c\r\n")
    + part("name=\"not chosen\"; filename=\"\"", "") + part("name=\"many[k]\";\r\n filename=plain.bin", "")
    + part("name=\"big\"; filename=\"big\"", std::string(3000, 'x')) + part("name=\"file\"", "hidden by the file")
    + part("name=\"b]c[\"; filename=\"x\"", "y") + part("name=\"fifth\"; filename=\"x\"", "too many") + part("name=\"last\"", "end") + "--a-b--\r\n";

constexpr const char* script = R"(
function show($value)
{
    if (!is_array($value)) return is_string($value) && is_uploaded_file($value) ? 'file:' . file_get_contents($value) : $value;
    $text = '';
    foreach ($value as $key => $element) $text .= "$key=" . show($element) . ' ';
    return "[$text]";
}
echo str_replace(["\r", "\n"], ['R', 'N'], show($_POST) . "\n" . show($_FILES));
)";

constexpr const char* expected
    = "[text=oneRN--a-RNRRN list=[x=[0= ] ] last=end ]N"
      "[file=[name=na\"me.txt type=text/plain tmp_name=file:RN--a-cRN error=0 size=9 ] "
      "not_chosen=[name= type= tmp_name= error=4 size=0 ] many=[name=[k=plain.bin ] type=[k= ] tmp_name=[k=file: ] error=[k=0 ] size=[k=0 ] ] "
      "big=[name=big type= tmp_name= error=1 size=0 ] ]";

std::string printed;
size_t sent, piece;

size_t send_piece(char* buffer, size_t count)
{
    const size_t length = std::min({ count, piece, body.size() - sent });
    memcpy(buffer, body.data() + sent, length);
    sent += length;
    return length;
}

bool upload_in_pieces_of(size_t size)
{
    piece = size;
    sent = 0;
    printed.clear();
    sapi_request_record& request = sapi_globals.request;
    sapi_globals.server_context = &request;
    request.request_method = "POST";
    request.content_type = "multipart/form-data; boundary=\"a-b\"";
    request.content_length = int64_t(body.size());
    if (qel_request_startup() == 0) guarded([] { vorn_eval_string_ex(script, nullptr, "script", true); });
    qel_request_shutdown(nullptr);
    if (printed == expected) return true;
    fprintf(stderr, "pieces of %zu: %s\n", size, printed.c_str());
    return false;
}

[[noreturn]] void run_uploads()
{
    char folder[] = "/tmp/uploads-XXXXXX";
    if (!mkdtemp(folder)) _exit(1);
    std::string settings
        = "display_errors=0\nmax_file_uploads=3\nupload_max_filesize=2K\nhtml_errors=0\nupload_tmp_dir=" + std::string(folder) + "\n";
    sapi_module_record front_end = {};
    front_end.name = "test";
    front_end.write_unbuffered = [](const char* bytes, size_t length) {
        printed.append(bytes, length);
        return length;
    };
    front_end.read_post = send_piece;
    front_end.report_error = vorn_error;
    vorn_signal_startup();
    sapi_startup(&front_end);
    front_end.ini_ignore = true;
    front_end.ini_entries = settings.data();
    if (qel_module_startup(&front_end, nullptr, 0) != 0) _exit(1);
    bool same = true;
    for (size_t size = 1; size < 100; size++) same = upload_in_pieces_of(size) && same;
    same = upload_in_pieces_of(body.size()) && same;
    _exit(same && rmdir(folder) == 0 ? 0 : 2);
}

TEST(Uploads, AreTheSameHoweverTheyAreSplit) { EXPECT_EXIT(run_uploads(), testing::ExitedWithCode(0), ""); }

} // namespace
