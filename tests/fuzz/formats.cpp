/* Any bytes as one of the formats that scripts read from outside; the first byte chooses which. Where a reader wants a pattern or a format,
   too, that is the first line. */
#include "tests/fuzz/script.h"

static constexpr char script[] = R"(
function filtered($text, $filter) {
    $stream = fopen('qel://memory', 'w+');
    fwrite($stream, $text);
    rewind($stream);
    if ($handle = stream_filter_append($stream, $filter, STREAM_FILTER_READ)) {
        stream_get_contents($stream, 1 << 20);
        stream_filter_remove($handle);
    }
}
function restored($class, $text) {
    $object = new $class;
    $object->unserialize($text);
    foreach ($object as $key => $value) serialize($value);
    return serialize($object) . print_r($object, true);
}
function session($serializer, $text) {
    session_set_save_handler(fn() => true, fn() => true, fn() => '', fn() => true, fn() => true, fn() => 0);
    session_start(['use_cookies' => 0, 'serialize_handler' => $serializer, 'cache_limiter' => '']);
    session_decode($text);
    session_encode();
    session_abort();
}
$readers = [
    fn($t) => parse_url($t) && filter_var($t, FILTER_VALIDATE_URL),
    fn($t) => str_getcsv($t),
    fn($t) => getimagesizefromstring($t, $info),
    fn($t) => iptcparse($t),
    fn($t) => zlib_decode($t, 1 << 20),
    fn($t) => gzinflate($t, 1 << 20),
    fn($t, $line) => filtered($t, $line),
    fn($t) => filtered($t, 'zlib.inflate'),
    fn($t) => filtered($t, 'convert.quoted-printable-decode'),
    fn($t) => filtered($t, 'convert.base64-decode'),
    fn($t) => filtered($t, 'dechunk'),
    fn($t) => session('qel', $t),
    fn($t) => session('qel_binary', $t),
    fn($t, $line) => preg_match($line, $t, $found, PREG_OFFSET_CAPTURE) && preg_replace($line, '$1', $t),
    fn($t) => openssl_x509_parse($t),
    fn($t) => openssl_pkey_get_private($t) || openssl_pkey_get_public($t) || openssl_csr_get_public_key($t),
    fn($t) => openssl_pkcs7_read($t, $found) || openssl_cms_read($t, $found) || openssl_pkcs12_read($t, $found, ''),
    fn($t, $line) => sscanf($t, $line),
    fn($t, $line) => unpack($line, $t),
    fn($t) => html_entity_decode($t, ENT_QUOTES | ENT_HTML5) . htmlspecialchars(strip_tags($t), ENT_SUBSTITUTE),
    fn($t) => quoted_printable_decode($t) . convert_uudecode($t),
    fn($t) => parse_str($t, $variables),
    fn($t) => header($t) || setcookie('name', $t, ['path' => $t]),
    fn($t) => output_add_rewrite_var('name', 'value') && ob_start() && print($t),
    fn($t) => array_map(fn($name) => filter_var($t, filter_id($name)), array_diff(filter_list(), ['callback', 'validate_regexp'])),
    fn($t) => timezone_open($t)->getTransitions(),
    fn($t) => (new DateTime('@0'))->add(new DateInterval($t))->format('c'),
    fn($t) => date($t, 1e9) . date_interval_create_from_date_string($t)->format($t),
    fn($t, $line) => date_create_from_format($line, $t),
    fn($t) => restored('ArrayObject', $t),
    fn($t) => restored('VixObjectStorage', $t),
    fn($t) => restored('VixDoublyLinkedList', $t),
];
if ($text !== '') try {
    $rest = substr($text, 1);
    $lines = explode("\n", $rest, 2);
    $readers[ord($text) % count($readers)]($lines[1] ?? $rest, $lines[0]);
} catch (Throwable $e) {
}
)";

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) { return run_script(script, data, size); }
