/* The process manager's configuration file: a [global] section and one section for each pool.

   Read by configuration.cpp, checked and completed by validation.cpp. The options and their fields are one table each. */
#pragma once

#include "Vorn/base/value.h"

struct ruk_pool;
struct ruk_pool_conf;
struct ruk_conf_pair;

/// Positive, or -1 after logging why.
int ruk_conf_load_ini_file(const char* path);
void ruk_conf_ini_parser(qval* name, qval* value, qval* key, int kind, void* error_flag);
/// A new pool at the end of the list, which the following options belong to; null without memory.
ruk_pool_conf* ruk_pool_conf_new();
void ruk_pool_conf_free(ruk_pool_conf* conf);
void ruk_conf_release(int kind, void* argument);
/// Puts an entry at the head of the list. Null, or what is wrong with the value.
const char* ruk_conf_set_array(const char* key, const char* value, ruk_conf_pair** list, bool is_flag);
/// Replaces a relative path by one below the pool's, the command line's or the given default prefix.
int ruk_evaluate_full_path(char** path, const ruk_pool* pool, const char* default_prefix, bool expand_prefix);

/// 0 when the master may go on; -1 on failure and after a configuration test, which sets ruk_globals.test_successful when it passed.
int ruk_conf_init_main(int test_level, int force_daemon);
int ruk_conf_write_pid();
int ruk_conf_unlink_pid();
