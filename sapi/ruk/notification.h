/* What the service manager hears: that the master is ready, how busy it is, and that it is alive. */
#pragma once

struct ruk_event;

int ruk_systemd_conf();
void ruk_systemd_heartbeat(ruk_event* event, short kind, void* argument);
