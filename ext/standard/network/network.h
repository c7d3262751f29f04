/* Names of hosts, the system log, network interfaces. */
#pragma once

#include <sys/socket.h>

#include "Vorn/api/module.h"

/* The numeric text of an IPv4 or IPv6 address; null for all others, and for null. */
VORN_API vorn_string* qel_inet_ntop(const struct sockaddr* address);

VORN_API int qel_dns_module_startup(int type, int module_number);
VORN_API int qel_syslog_module_startup(int type, int module_number);
int qel_syslog_request_shutdown(int type, int module_number);
VORN_API int qel_syslog_module_shutdown(int type, int module_number);
