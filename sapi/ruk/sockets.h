/* Listening sockets: one for each address, shared by the pools that name it, and handed on when the master executes itself again. */
#pragma once

/// Kinds of addresses.
enum { RUK_ADDRESS_UNIX = 1, RUK_ADDRESS_INET = 2 };
int ruk_sockets_domain_from_address(const char* address);
int ruk_sockets_init_main();
void ruk_sockets_cleanup(int kind, void* argument);
/// Current and greatest length of the accept queue; either may be null. -1 where the system does not tell.
int ruk_socket_get_listening_queue(int socket, unsigned* current, unsigned* maximum);
