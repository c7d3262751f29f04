/* Names of hosts: questions to name servers with all kinds of records, and the simple look-ups of the C library.

   A resolver's state is closed as soon as the answer is there: what comes after can end the request. Answers are foreign bytes, so whatever
   does not fit ends the reading; the records before it are kept. */
#include <arpa/inet.h>
#include <arpa/nameser.h>
#include <errno.h>
#include <netdb.h>
#include <resolv.h>
#include <stdio.h>
#include <string.h>
#include <strings.h>
#include <unistd.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/api/print.h"
#include "Vorn/base/smart_str.h"
#include "ext/standard/network/network.h"
#include "main/errors.h"
#include "main/network.h"

namespace {

// --- Kinds of records, in the order in which they are asked for

enum { type_a6 = 38, type_caa = 257, type_any = 255 };

// `flag` is the bit that scripts combine, `type` the number used in the DNS protocol. name()
// points into the constant's own text behind the prefix, so "DNS_MX" gives "MX" without a copy.
struct kind_of_record {
    const char* constant;
    int64_t flag;
    int type;
    const char* name() const { return constant + strlen("DNS_"); }
};

// The table feeds the script constants, the questions in add_all, the type names in check_record
// and the "type" entry of a record. A new row also needs a case in add_data, or its records are
// dropped when they are not read raw.
constexpr kind_of_record kinds[] = {
    { "DNS_A", 1, ns_t_a },
    { "DNS_NS", 2, ns_t_ns },
    { "DNS_CNAME", 16, ns_t_cname },
    { "DNS_SOA", 32, ns_t_soa },
    { "DNS_PTR", 2048, ns_t_ptr },
    { "DNS_HINFO", 4096, ns_t_hinfo },
    { "DNS_MX", 16384, ns_t_mx },
    { "DNS_TXT", 32768, ns_t_txt },
    { "DNS_AAAA", 134217728, ns_t_aaaa },
    { "DNS_SRV", 33554432, ns_t_srv },
    { "DNS_NAPTR", 67108864, ns_t_naptr },
    { "DNS_A6", 16777216, type_a6 },
    { "DNS_CAA", 8192, type_caa },
};
// This bit belongs to no row above, so it is not part of all_flags. It stands for one single
// question of type ANY, whereas all_flags leads to one question for each kind.
constexpr int64_t any_flag = 268435456;
// Worked out by the compiler from the table, so a new kind is included by itself. The present rows
// give 251721779.
constexpr int64_t all_flags = [] {
    int64_t flags = 0;
    for (const kind_of_record& kind : kinds) flags |= kind.flag;
    return flags;
}();

// --- An answer

/// Reads forward and stays at the end of what there is; `ok` tells whether everything was there.
struct reader {
    // Two ranges are kept because a compressed name may point to any earlier place in the message.
    // `at` and `end` limit what is read directly and can be narrowed to one record, while names
    // are still followed through the whole message.
    const unsigned char *message, *message_end; // names point back into it
    const unsigned char *at, *end;
    bool ok = true;

    size_t left() const { return size_t(end - at); }
    // Once false, `ok` stays false, so a caller can do a row of reads and check once at the end.
    // Comparing counts avoids forming a pointer beyond the buffer.
    bool has(size_t count) { return ok = ok && left() >= count; }
    uint32_t number(size_t bytes)
    {
        // The highest byte comes first: 0x01 0x2C gives 1 * 256 + 44 = 300. When bytes are missing
        // the result is 0 and the position does not move. More than 4 bytes would not fit the
        // result.
        uint32_t value = 0;
        if (!has(bytes)) return 0;
        while (bytes--) value = value << 8 | *at++;
        return value;
    }
    std::string_view bytes(size_t count)
    {
        // The view points into the message and is not a copy, so it must not outlive the answer's
        // buffer.
        if (!has(count)) return {};
        at += count;
        return { reinterpret_cast<const char*>(at - count), count };
    }
    /// A length byte and so many more.
    std::string_view text() { return bytes(number(1)); }
    void skip_name()
    {
        // After an earlier failure the library is not called at all. A compressed name counts with
        // the bytes it takes up here, not with the length of the name it refers to.
        const int length = ok ? dn_skipname(at, end) : -1;
        ok = length >= 0;
        if (ok) at += length;
    }
};

struct name_buffer {
    char text[1024];
    /// The text; empty with `ok` false when there is no name.
    const char* read(reader& from)
    {
        *text = 0;
        // dn_expand returns how many bytes the name takes up at the current position, not the
        // length of the text. That is why the result can be used to move `at`.
        const int length = from.ok ? dn_expand(from.message, from.message_end, from.at, text, sizeof text - 2) : -1;
        // dn_expand knows only the end of the message. The comparison with left() catches a name
        // that runs beyond the end of its own record.
        from.ok = length >= 0 && size_t(length) <= from.left();
        if (from.ok) from.at += length;
        return text;
    }
};

/// An IPv6 address by groups of 16 bits. Only the first run of zeros is left out, even a single one.
class address_text {
public:
    explicit address_text(bool begins_in_zeros = false)
        : had_zeros(begins_in_zeros)
        , in_zeros(begins_in_zeros)
    {
        // Stands for zero groups that the caller leaves out: the first colon of "::" is written as
        // if add() had already seen them.
        if (begins_in_zeros) text[length++] = ':';
    }
    void add(unsigned group)
    {
        // The groups 2001, db8, five zeros and 1 become "2001", "2001:db8", then "2001:db8:" at
        // the first zero, nothing for the other four, and "2001:db8::1" at the end. Zeros after
        // that run are written as ":0" one by one.
        if (group) {
            length += size_t(sprintf(text + length, length ? ":%x" : "%x", group));
            in_zeros = false;
        } else if (!had_zeros) {
            had_zeros = in_zeros = true;
            text[length++] = ':';
        } else if (!in_zeros)
            length += size_t(sprintf(text + length, ":0"));
    }
    void add_to(qval* record)
    {
        // An address that ends within the shortened run still lacks its second colon. Eight zero
        // groups leave ":" behind, which becomes "::" here.
        if (in_zeros) text[length++] = ':';
        add_assoc_stringl(record, "ipv6", text, length);
    }

private:
    // Eight groups of four digits with seven colons need 39 characters, so 64 leave room for the
    // closing zero of sprintf as well.
    char text[64];
    size_t length = 0;
    bool had_zeros, in_zeros;
};

void add_bytes(qval* record, const char* key, std::string_view bytes)
{
    // A view from a failed or empty read may hold a null pointer. The literal has length 0 too but
    // points to something.
    if (bytes.empty()) bytes = "";
    add_assoc_stringl(record, key, bytes.data(), bytes.size());
}

// The data is a row of pieces, each behind its length byte. The bytes 3 a b c 2 d e give "abcde"
// under "txt" and the list "abc", "de" under "entries". `data.ok` must be true on entry: only then
// does reading the length byte move forward and let the loop end.
void add_texts(qval* record, reader& data)
{
    smart_str whole = {};
    qval entries;
    qval_set_new_array(&entries, 0);
    while (data.left()) {
        const size_t length = data.number(1);
        // A length that promises more than the record holds is cut to the rest, so the last piece
        // is kept shortened and the record still counts as good.
        const std::string_view piece = data.bytes(length < data.left() ? length : data.left());
        if (piece.empty()) continue;
        smart_str_appendl(&whole, piece.data(), piece.size());
        add_next_index_stringl(&entries, piece.data(), piece.size());
    }
    add_assoc_str(record, "txt", smart_str_extract(&whole));
    add_assoc_qval(record, "entries", &entries);
}

void add_address_with_prefix(qval* record, reader& data)
{
    const unsigned prefix = data.number(1);
    add_assoc_long(record, "masklen", prefix);
    // From a prefix of 16 on, at least the first group is missing from the record and the text
    // begins with "::". With a prefix of 64 the four groups 1, 2, 3 and 4 follow and give
    // "::1:2:3:4".
    address_text address(prefix > 15);
    if (prefix % 16 > 8) address.add(data.number(1));
    for (unsigned group = (prefix + 8) / 16; group < 8; group++) address.add(data.number(2));
    address.add_to(record);
    name_buffer chain;
    // The name of the prefix follows the address bits and is added only if bytes remain.
    if (data.left()) add_assoc_string(record, "chain", chain.read(data));
}

/// The parts that a kind of record has of its own. False for kinds that are not told.
bool add_data(qval* record, int type, reader& data)
{
    name_buffer name;
    const auto number = [&](const char* key, size_t bytes) { add_assoc_long(record, key, data.number(bytes)); };
    const auto text = [&](const char* key) { add_bytes(record, key, data.text()); };
    const auto target = [&](const char* key) { add_assoc_string(record, key, name.read(data)); };
    // A type that is not in the table gets no "type" entry here. It also matches no case below, so
    // the caller drops the record.
    for (const kind_of_record& kind : kinds)
        if (kind.type == type) add_assoc_string(record, "type", kind.name());
    // Each read moves the reader on, so the calls within a case must keep the order in which the
    // fields stand in the record. Missing bytes are not reported here: the fields become empty or
    // 0 and the caller checks `data.ok`.
    switch (type) {
    case ns_t_a: {
        const uint32_t ip = data.number(4);
        add_assoc_str(record, "ip", vorn_strpprintf(0, "%u.%u.%u.%u", ip >> 24, ip >> 16 & 255, ip >> 8 & 255, ip & 255));
        return true;
    }
    case ns_t_mx:
        number("pri", 2);
        target("target");
        return true;
    case ns_t_cname:
    case ns_t_ns:
    case ns_t_ptr: target("target"); return true;
    case ns_t_hinfo:
        text("cpu");
        text("os");
        return true;
    case type_caa:
        number("flags", 1);
        text("tag");
        // The value has no length byte of its own; it is whatever the tag leaves of the record.
        add_bytes(record, "value", data.bytes(data.left()));
        return true;
    case ns_t_txt: add_texts(record, data); return true;
    case ns_t_soa:
        target("mname");
        target("rname");
        for (const char* key : { "serial", "refresh", "retry", "expire", "minimum-ttl" }) number(key, 4);
        return true;
    case ns_t_aaaa: {
        address_text address;
        for (int group = 0; group < 8; group++) address.add(data.number(2));
        address.add_to(record);
        return true;
    }
    case type_a6: add_address_with_prefix(record, data); return true;
    case ns_t_srv:
        for (const char* key : { "pri", "weight", "port" }) number(key, 2);
        target("target");
        return true;
    case ns_t_naptr:
        for (const char* key : { "order", "pref" }) number(key, 2);
        for (const char* key : { "flags", "services", "regex" }) text(key);
        target("replacement");
        return true;
    }
    return false;
}

/// Appends the next record to the list, if there is one and the record is of the wanted type.
void read_record(reader& from, int wanted, vorn_array* list, bool raw)
{
    name_buffer owner;
    owner.read(from);
    const auto type = int(from.number(2));
    from.number(2); // the class, which is always that of the internet
    const uint32_t time_to_live = from.number(4);
    const size_t length = from.number(2);
    // The copy stays at the start of the data while `from` moves behind it. The next record is
    // therefore found by the stated length, however much of the data add_data uses.
    reader data = from;
    const std::string_view bytes = from.bytes(length);
    // A record without data counts as damage and ends the reading, although its bytes were all
    // there.
    if (!length) from.ok = false;
    // Comes after the record has been stepped over, so unwanted records and those without a list
    // still bring the reader to the next one.
    if (!from.ok || !list || (wanted != type_any && wanted != type)) return;
    // Only the direct reads are limited to this record. message_end stays as it was, since names
    // may refer to other parts of the message.
    data.end = data.at + length;
    qval record;
    qval_set_new_array(&record, 8);
    add_assoc_string(&record, "host", owner.text);
    add_assoc_string(&record, "class", "IN");
    add_assoc_long(&record, "ttl", time_to_live);
    bool is_told = true;
    if (raw) {
        add_assoc_long(&record, "type", type);
        add_bytes(&record, "data", bytes);
    } else
        is_told = add_data(&record, type, data);
    // The list takes over the array only when all its parts were there, so scripts do not see half
    // a record.
    if (is_told && data.ok) {
        vorn_hash_next_index_insert(list, &record);
        return;
    }
    // Damaged data ends the whole reading. A kind that is merely unknown leaves `ok` true, and the
    // next record is read.
    from.ok = data.ok;
    qval_release(&record);
}

// --- Questions

struct answer {
    unsigned char bytes[65536];
    int length; // negative: there is none, for the reason in `error`
    int error;
    // Filled by read() and undefined before it, so read() must be called before any count is used.
    struct {
        unsigned questions, answers, authorities, additional;
    } counts;

    /// False when the resolver cannot be set up.
    bool ask(const vorn_string* host, int type)
    {
        if (strlen(host->val) != host->len) { // the resolver would ask for what stands before the zero byte
            length = -1;
            error = HOST_NOT_FOUND;
            return true;
        }
        // A state of its own, set up and closed within this call, so the process-wide resolver
        // state is left alone.
        struct __res_state state = {};
        if (res_ninit(&state) != 0) return false;
        length = res_nsearch(&state, host->val, ns_c_in, type, bytes, sizeof bytes);
        // Must be copied before the state is closed.
        error = state.res_h_errno;
        res_nclose(&state);
        return true;
    }

    /// Stands behind the questions.
    reader read()
    {
        // The resolver can report the full size of an answer that was longer than the buffer. The
        // end is therefore held at the buffer's size.
        const unsigned char* end = bytes + (size_t(length) < sizeof bytes ? size_t(length) : sizeof bytes);
        reader from = { bytes, end, bytes, end };
        // Identification and flags, two bytes each, are not needed.
        from.number(4);
        // Elements of a braced list are evaluated from left to right, so the counts are read in
        // the order of the header. Arguments of a function call would carry no such promise.
        counts = { from.number(2), from.number(2), from.number(2), from.number(2) };
        for (unsigned i = 0; i < counts.questions && from.ok; i++) {
            from.skip_name();
            // Type and class of the question, two bytes each.
            from.number(4);
        }
        return from;
    }
};

/// What dns_get_record() collects. Lists are null when nobody wants them.
struct collection {
    vorn_array *answers, *authorities, *additional;

    /// False after a warning.
    bool add(const vorn_string* host, int type, bool store_answers, bool raw)
    {
        answer answer;
        if (!answer.ask(host, type)) return false;
        if (answer.length < 0) {
            // A name without such records is a valid result: nothing is appended and there is no
            // warning, so add_all can go on with the next kind.
            if (answer.error == NO_DATA || answer.error == HOST_NOT_FOUND) return true;
            qel_error_docref(nullptr, E_WARNING, "%s",
                answer.error == TRY_AGAIN         ? "A temporary server error occurred."
                    : answer.error == NO_RECOVERY ? "An unexpected server failure occurred."
                                                  : "DNS Query failed");
            return false;
        }
        reader from = answer.read();
        if (!from.ok) {
            qel_error_docref(nullptr, E_WARNING, "Unable to parse DNS data received");
            return false;
        }
        const auto section = [&](unsigned count, int wanted, vorn_array* list) {
            while (count-- && from.ok && from.left()) read_record(from, wanted, list, raw);
        };
        // The sections follow one another without any offsets, so one has to be read through to
        // reach the next. A null list makes read_record skip the answers without storing them.
        section(answer.counts.answers, type, store_answers ? answers : nullptr);
        // Also read when only the additional records are wanted, because those begin behind this
        // section.
        if (authorities || additional) section(answer.counts.authorities, type_any, authorities);
        if (additional) section(answer.counts.additional, type_any, additional);
        return true;
    }

    bool add_all(const vorn_string* host, int64_t type, bool raw)
    {
        // ANY is one question to the server. In raw mode the number is already a record type, not
        // a set of flags, and takes the branch below.
        if (type == any_flag && !raw) return add(host, type_any, true, false);
        if (raw) {
            if (!add(host, int(type), true, true)) return false;
        } else
            for (const kind_of_record& kind : kinds)
                if (type & kind.flag && !add(host, kind.type, true, false)) return false;
        // Additional records get one more question of type ANY, whose answers are not stored. It
        // can add to the authorities as well, if these are collected.
        return !additional || add(host, type_any, false, raw);
    }
};

vorn_array* get_records(vorn_string* host, std::optional<int64_t> given_type, reference authorities, reference additional, bool raw)
{
    // The caller's variables become empty arrays before anything is checked, so they do not keep
    // old contents when the call fails later.
    if (authorities && !authorities.set(vorn_new_array(0))) return nullptr;
    if (additional && !additional.set(vorn_new_array(0))) return nullptr;
    const int64_t type = given_type.value_or(any_flag);
    if (raw && (type < 1 || type > 65535)) {
        vorn_argument_value_error(2, "must be between 1 and 65535 when argument #5 ($raw) is true");
        return nullptr;
    }
    // Refuses bits that belong to no kind, such as 4. DNS_ANY is accepted only alone: combined
    // with another flag it fails this test. A type of 0 passes and asks for no kind at all.
    if (!raw && type != any_flag && type & ~all_flags) {
        vorn_argument_value_error(2, "must be a DNS_* constant");
        return nullptr;
    }
    collection records = { vorn_new_array(0), authorities ? vorn_new_array(0) : nullptr, additional ? vorn_new_array(0) : nullptr };
    const bool complete = records.add_all(host, type, raw);
    // Handed over even after a failure, so the script sees what was collected up to then. The
    // answers are returned only when every question went well and are released otherwise.
    if (authorities) authorities.set(records.authorities);
    if (additional) additional.set(records.additional);
    if (complete) return records.answers;
    vorn_array_release(records.answers);
    return nullptr;
}

bool has_host(vorn_string* host)
{
    if (!host->len) vorn_argument_value_error(1, "cannot be empty");
    return host->len != 0;
}

bool check_record(vorn_string* host, std::string_view type_name)
{
    if (!has_host(host)) return false;
    // A view need not end in a zero byte, so the lengths are compared first and the text only
    // within them. Case does not matter: "mx" finds MX.
    const auto is_called
        = [&](const char* name) { return type_name.size() == strlen(name) && !strncasecmp(type_name.data(), name, type_name.size()); };
    int type = is_called("ANY") ? int(type_any) : 0;
    // HINFO is left out, so asking for it ends in the argument error below.
    for (const kind_of_record& kind : kinds)
        if (kind.type != ns_t_hinfo && is_called(kind.name())) type = kind.type;
    if (!type) {
        vorn_argument_value_error(2, "must be a valid DNS record type");
        return false;
    }
    answer answer;
    if (!answer.ask(host, type) || answer.length < 0) return false;
    // Called only to fill the counts; the reader it returns is not needed. With a header that is
    // too short the missing counts read as 0, and the result is false.
    answer.read();
    return answer.counts.answers != 0;
}

bool get_mail_servers(vorn_string* host, reference hosts, reference weights)
{
    if (!hosts.set(vorn_new_array(0)) || (weights && !weights.set(vorn_new_array(0)))) return false;
    answer answer;
    if (!answer.ask(host, ns_t_mx) || answer.length < 0) return false;
    reader from = answer.read();
    qval names, preferences;
    qval_set_new_array(&names, 0);
    qval_set_new_array(&preferences, 0);
    for (unsigned i = 0; i < answer.counts.answers && from.ok && from.left(); i++) {
        from.skip_name();
        const uint32_t type = from.number(2);
        from.number(2);
        from.number(4);
        const size_t length = from.number(2);
        reader data = from;
        from.bytes(length);
        // An answer may hold other types too, such as the alias that led to the servers. They are
        // passed over, and a broken header ends the loop at its next test.
        if (!from.ok || type != ns_t_mx) continue;
        name_buffer name;
        const uint32_t preference = data.number(2);
        name.read(data);
        // The failure is copied to `from`, so that `found` becomes false below. Servers read
        // before it still reach the caller's arrays.
        if (!(from.ok = data.ok)) break;
        add_next_index_string(&names, name.text);
        add_next_index_long(&preferences, preference);
    }
    // Read before set_value hands the array over.
    const bool found = from.ok && names.arr->element_count;
    hosts.set_value(&names);
    // Both arrays are built in step, so equal indexes belong together. Without a variable to take
    // the preferences, they have to be released here.
    if (weights)
        weights.set_value(&preferences);
    else
        qval_release(&preferences);
    return found;
}

// --- The C library's look-ups

constexpr size_t longest_host_name = 255;

bool is_too_long(const vorn_string* host)
{
    if (host->len <= longest_host_name) return false;
    qel_error_docref(nullptr, E_WARNING, "Host name cannot be longer than %d characters", int(longest_host_name));
    return true;
}

// inet_ntoa writes into a buffer that the next call overwrites, so the text becomes a string at
// once. The bytes are taken as an IPv4 address.
vorn_string* address_as_text(const char* address) { return vorn_string_from_text(inet_ntoa(*reinterpret_cast<const in_addr*>(address))); }

vorn_string* address_of_host(path host)
{
    const hostent* entry = is_too_long(host) ? nullptr : qel_network_gethostbyname(host);
    // When the look-up fails or the name is too long, the result is the given name itself and not
    // false.
    return entry && entry->h_addr_list[0] ? address_as_text(entry->h_addr_list[0]) : vorn_string_hold(host);
}

vorn_array* addresses_of_host(path host)
{
    const hostent* entry = is_too_long(host) ? nullptr : qel_network_gethostbyname(host);
    if (!entry) return nullptr;
    vorn_array* result = vorn_new_array(0);
    // The C library ends the list with a null pointer.
    for (char** address = entry->h_addr_list; *address; address++) {
        qval text;
        qval_set_string(&text, address_as_text(*address));
        vorn_hash_next_index_insert(result, &text);
    }
    return result;
}

vorn_string* host_of_address(path ip)
{
    char address[sizeof(in6_addr)];
    const hostent* entry;
    // The two notations exclude each other, so the order of the attempts does not change the
    // result. The buffer is sized for the longer address.
    if (inet_pton(AF_INET6, ip, address) == 1)
        entry = gethostbyaddr(address, sizeof(in6_addr), AF_INET6);
    else if (inet_pton(AF_INET, ip, address) == 1)
        entry = gethostbyaddr(address, sizeof(in_addr), AF_INET);
    else {
        qel_error_docref(nullptr, E_WARNING, "Address is not a valid IPv4 or IPv6 address");
        return nullptr;
    }
    // A valid address without a known name comes back as it was given; only text that is no
    // address leads to null.
    return entry && entry->h_name && *entry->h_name ? vorn_string_from_text(entry->h_name) : vorn_string_hold(ip);
}

vorn_string* own_host_name()
{
    char name[65];
    if (gethostname(name, sizeof name) == 0) return vorn_string_from_text(name);
    // Saved first, because reporting the warning may itself change errno.
    const int error = errno;
    qel_error_docref(nullptr, E_WARNING, "Unable to fetch host [%d]: %s", error, strerror(error));
    return nullptr;
}

} // namespace

int qel_dns_module_startup(int, int module_number)
{
    for (const kind_of_record& kind : kinds)
        vorn_register_long_constant(kind.constant, strlen(kind.constant), kind.flag, VORN_CONSTANT_PERSISTENT, module_number);
    // These two are not kinds of records and have no row in the table, so they are registered
    // separately.
    static constexpr constant_row sums[] = { { "DNS_ANY", any_flag }, { "DNS_ALL", all_flags } };
    register_constants(sums, module_number);
    return 0;
}

extern constexpr vorn_function_entry host_functions[] = {
    fn<"dns_get_record(string $hostname, int $type = DNS_ANY, &$authoritative_name_servers = null, &$additional_records = null, bool $raw = false): "
       "array|false",
        get_records>,
    fn<"dns_check_record(string $hostname, string $type = \"MX\"): bool", check_record>,
    fn<"checkdnsrr(string $hostname, string $type = \"MX\"): bool", check_record>,
    fn<"dns_get_mx(string $hostname, &$hosts, &$weights = null): bool", get_mail_servers>,
    fn<"getmxrr(string $hostname, &$hosts, &$weights = null): bool", get_mail_servers>,
    fn<"gethostbyname(string $hostname): string", address_of_host>,
    fn<"gethostbynamel(string $hostname): array|false", addresses_of_host>,
    fn<"gethostbyaddr(string $ip): string|false", host_of_address>,
    fn<"gethostname(): string|false", own_host_name>,
    {},
};
