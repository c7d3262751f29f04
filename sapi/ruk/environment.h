/* The environment of workers, and the titles that process listings show. */
#pragma once

struct ruk_pool;

int ruk_env_prepare();
int ruk_env_apply(ruk_pool* pool);
void ruk_set_title(const char* text);
