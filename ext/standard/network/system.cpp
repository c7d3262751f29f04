/* The system's log, keys for its shared resources, its network interfaces. */
#include <arpa/inet.h>
#include <errno.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <stdlib.h>
#include <string.h>
#include <sys/ipc.h>
#include <syslog.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/base/errors.h"
#include "ext/standard/network/network.h"
#include "main/basedir.h"
#include "main/errors.h"
#include "main/paths.h"

namespace {

// --- The log

/// The C library keeps the pointer for as long as the log is open.
char* log_ident;

void replace_ident(char* ident)
{
    free(log_ident);
    log_ident = ident;
}

bool open_log(std::string_view prefix, int64_t flags, int64_t facility)
{
    char* ident = strndup(prefix.data(), prefix.size());
    if (!ident) return false;
    qel_openlog(ident, int(flags), int(facility));
    replace_ident(ident);
    return true;
}

bool write_log(int64_t priority, vorn_string* message)
{
    qel_syslog(int(priority), "%s", message->val);
    return true;
}

bool close_log()
{
    qel_closelog();
    replace_ident(nullptr);
    return true;
}

constexpr constant_row log_constants[] = {
    { "LOG_EMERG", LOG_EMERG },
    { "LOG_ALERT", LOG_ALERT },
    { "LOG_CRIT", LOG_CRIT },
    { "LOG_ERR", LOG_ERR },
    { "LOG_WARNING", LOG_WARNING },
    { "LOG_NOTICE", LOG_NOTICE },
    { "LOG_INFO", LOG_INFO },
    { "LOG_DEBUG", LOG_DEBUG },
    { "LOG_KERN", LOG_KERN },
    { "LOG_USER", LOG_USER },
    { "LOG_MAIL", LOG_MAIL },
    { "LOG_DAEMON", LOG_DAEMON },
    { "LOG_AUTH", LOG_AUTH },
    { "LOG_SYSLOG", LOG_SYSLOG },
    { "LOG_LPR", LOG_LPR },
    { "LOG_NEWS", LOG_NEWS },
    { "LOG_UUCP", LOG_UUCP },
    { "LOG_CRON", LOG_CRON },
    { "LOG_AUTHPRIV", LOG_AUTHPRIV },
    { "LOG_LOCAL0", LOG_LOCAL0 },
    { "LOG_LOCAL1", LOG_LOCAL1 },
    { "LOG_LOCAL2", LOG_LOCAL2 },
    { "LOG_LOCAL3", LOG_LOCAL3 },
    { "LOG_LOCAL4", LOG_LOCAL4 },
    { "LOG_LOCAL5", LOG_LOCAL5 },
    { "LOG_LOCAL6", LOG_LOCAL6 },
    { "LOG_LOCAL7", LOG_LOCAL7 },
    { "LOG_PID", LOG_PID },
    { "LOG_CONS", LOG_CONS },
    { "LOG_ODELAY", LOG_ODELAY },
    { "LOG_NDELAY", LOG_NDELAY },
    { "LOG_NOWAIT", LOG_NOWAIT },
    { "LOG_PERROR", LOG_PERROR },
};

// --- Keys

int64_t key_of_file(path filename, std::string_view project_id)
{
    if (!filename.string->len) {
        vorn_argument_value_error(1, "cannot be empty");
        return -1;
    }
    if (project_id.size() != 1) {
        vorn_argument_value_error(2, "must be a single character");
        return -1;
    }
    if (qel_check_open_basedir(filename) != 0) return -1;
    struct stat status;
    // As ftok() makes it, which would follow the path by itself.
    const auto mix = [&] { return uint32_t(status.st_ino & 0xffff) | uint32_t(status.st_dev & 0xff) << 16 | uint32_t(uint8_t(project_id[0])) << 24; };
    const key_t key = basedir::stat(filename, &status) == 0 ? key_t(mix()) : -1;
    if (key == -1) qel_error_docref(nullptr, E_WARNING, "ftok() failed - %s", strerror(errno));
    return key;
}

// --- Interfaces

void add_address(qval* entry, const char* key, const sockaddr* address)
{
    if (vorn_string* text = qel_inet_ntop(address)) add_assoc_str(entry, key, text);
}

void add_interface(vorn_array* interfaces, const ifaddrs& source)
{
    const size_t name_length = strlen(source.ifa_name);
    qval* interface = vorn_hash_str_find(interfaces, source.ifa_name, name_length);
    if (!interface) {
        qval empty;
        qval_set_new_array(&empty, 2);
        interface = vorn_hash_str_add(interfaces, source.ifa_name, name_length, &empty);
        qval_set_new_array(&empty, 4);
        add_assoc_qval(interface, "unicast", &empty);
        add_assoc_bool(interface, "up", source.ifa_flags & IFF_UP);
    }
    qval entry;
    qval_set_new_array(&entry, 5);
    add_assoc_long(&entry, "flags", source.ifa_flags);
    if (source.ifa_addr) {
        add_assoc_long(&entry, "family", source.ifa_addr->sa_family);
        add_address(&entry, "address", source.ifa_addr);
    }
    add_address(&entry, "netmask", source.ifa_netmask);
    if (source.ifa_flags & IFF_BROADCAST) add_address(&entry, "broadcast", source.ifa_broadaddr);
    if (source.ifa_flags & IFF_POINTOPOINT) add_address(&entry, "ptp", source.ifa_dstaddr);
    vorn_hash_next_index_insert(vorn_hash_str_find(interface->arr, VORN_LITERAL("unicast"))->arr, &entry);
}

vorn_array* network_interfaces()
{
    ifaddrs* list;
    if (getifaddrs(&list) != 0) {
        const int error = errno;
        vorn_error(E_WARNING, "getifaddrs() failed %d: %s", error, strerror(error));
        return nullptr;
    }
    at_scope_end done([=] { freeifaddrs(list); });
    vorn_array* interfaces = vorn_new_array(0);
    for (const ifaddrs* source = list; source; source = source->ifa_next) add_interface(interfaces, *source);
    return interfaces;
}

} // namespace

vorn_string* qel_inet_ntop(const sockaddr* address)
{
    if (!address || (address->sa_family != AF_INET && address->sa_family != AF_INET6)) return nullptr;
    char text[INET6_ADDRSTRLEN];
    const void* bytes = address->sa_family == AF_INET ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in*>(address)->sin_addr)
                                                      : &reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr;
    if (!inet_ntop(address->sa_family, bytes, text, sizeof text)) return nullptr;
    return vorn_string_from_text(text);
}

int qel_syslog_module_startup(int, int module_number)
{
    register_constants(log_constants, module_number);
    return 0;
}

/// The next request logs as the configuration says.
int qel_syslog_request_shutdown(int, int)
{
    if (log_ident) close_log();
    return 0;
}

int qel_syslog_module_shutdown(int type, int module_number) { return qel_syslog_request_shutdown(type, module_number); }

extern constexpr vorn_function_entry system_functions[] = {
    fn<"openlog(string $prefix, int $flags, int $facility): bool", open_log>,
    fn<"syslog(int $priority, string $message): bool", write_log>,
    fn<"closelog(): bool", close_log>,
    fn<"ftok(string $filename, string $project_id): int", key_of_file>,
    fn<"net_get_interfaces(): array|false", network_interfaces>,
    {},
};
