/* Internet addresses between text and bytes, and the system's lists of services and protocols. */
#include <arpa/inet.h>
#include <netdb.h>
#include <string.h>

#include "Vorn/api/function.h"

namespace {

/// The system reads up to the first zero byte, but whoever checks a text goes on to use all of it.
bool read_address(int family, const vorn_string* text, void* bytes)
{
    return strlen(text->val) == text->len && inet_pton(family, text->val, bytes) == 1;
}

vorn_string* address_to_bytes(vorn_string* ip)
{
    const int family = strchr(ip->val, ':') ? AF_INET6 : AF_INET;
    char bytes[sizeof(in6_addr)];
    if (!read_address(family, ip, bytes)) return nullptr;
    // The buffer has room for the longer kind. An IPv4 address fills only the first 4 of its 16
    // bytes, so the length depends on the family.
    return vorn_string_init(bytes, family == AF_INET6 ? sizeof(in6_addr) : sizeof(in_addr), false);
}

const char* address_to_text(std::string_view bytes)
{
    // Static because the result points into it. The text holds only until the next call, which
    // overwrites it.
    static char text[INET6_ADDRSTRLEN];
    // The number of bytes alone tells the family: 16 for IPv6, 4 for IPv4. Other lengths give
    // null.
    if (bytes.size() == sizeof(in6_addr)) return inet_ntop(AF_INET6, bytes.data(), text, sizeof text);
    if (bytes.size() == sizeof(in_addr)) return inet_ntop(AF_INET, bytes.data(), text, sizeof text);
    return nullptr;
}

std::optional<int64_t> address_to_number(vorn_string* ip)
{
    in_addr address;
    if (!read_address(AF_INET, ip, &address)) return {};
    return int64_t(ntohl(address.s_addr));
}

const char* number_to_address(int64_t number)
{
    // Only the low 32 bits count, so -1 becomes 255.255.255.255.
    const uint32_t bytes = htonl(uint32_t(number));
    return address_to_text({ reinterpret_cast<const char*>(&bytes), sizeof bytes });
}

std::optional<int64_t> port_of_service(vorn_string* service, vorn_string* protocol)
{
    const servent* entry = getservbyname(service->val, protocol->val);
    if (!entry) return {};
    // The system keeps the port in network order inside an int, hence the narrowing before the
    // swap.
    return int64_t(ntohs(uint16_t(entry->s_port)));
}

const char* service_on_port(int64_t port, vorn_string* protocol)
{
    const servent* entry = getservbyport(htons(uint16_t(port)), protocol->val);
    return entry ? entry->s_name : nullptr;
}

std::optional<int64_t> number_of_protocol(vorn_string* protocol)
{
    const protoent* entry = getprotobyname(protocol->val);
    if (!entry) return {};
    return int64_t(entry->p_proto);
}

const char* name_of_protocol(int64_t protocol)
{
    const protoent* entry = getprotobynumber(int(protocol));
    return entry ? entry->p_name : nullptr;
}

} // namespace

extern constexpr vorn_function_entry address_functions[] = {
    fn<"inet_pton(string $ip): string|false", address_to_bytes>,
    fn<"inet_ntop(string $ip): string|false", address_to_text>,
    fn<"ip2long(string $ip): int|false", address_to_number>,
    fn<"long2ip(int $ip): string|false", number_to_address>,
    fn<"getservbyname(string $service, string $protocol): int|false", port_of_service>,
    fn<"getservbyport(int $port, string $protocol): string|false", service_on_port>,
    fn<"getprotobyname(string $protocol): int|false", number_of_protocol>,
    fn<"getprotobynumber(int $protocol): string|false", name_of_protocol>,
    {},
};
