/* The slow log: what a worker is doing that takes so long, read out of its memory by the master. */
#pragma once

#include <stddef.h>
#include <sys/types.h>

struct ruk_child;

/// Attaches to the worker, which stops; the master then runs the child's tracer.
int ruk_trace_signal(pid_t pid);
void ruk_qel_trace(ruk_child* child);
int ruk_trace_target(pid_t pid);
int ruk_trace_close(pid_t pid);
int ruk_trace_get_long(long address, long* value);
int ruk_trace_read_text(char* buffer, size_t size, long address);
