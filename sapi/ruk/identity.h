/* Users, groups, limits and folders of master and workers; the daemon's start; owners and rights of unix sockets. */
#pragma once

struct ruk_pool;

/// As a daemon, returns in the new master only: the calling process waits for its verdict and exits with it.
int ruk_unix_init_main();
int ruk_unix_conf_wp(ruk_pool* pool);
int ruk_unix_init_child(ruk_pool* pool);
int ruk_unix_resolve_socket_premissions(ruk_pool* pool);
int ruk_unix_set_socket_premissions(ruk_pool* pool, const char* path);
void ruk_unix_free_socket_permissions(ruk_pool* pool);
