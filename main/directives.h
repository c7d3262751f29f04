/* The core's ini directives, for the start of the process. Their values are in core_globals. */
#pragma once

#include "Vorn/api/ini.h"

void qel_register_core_directives();

/// What the system log calls "daemon", "local0" and so on, in any case; -1: nothing.
int qel_syslog_facility(const char* name);

/// "open_basedir": while a request runs it can only become narrower (paths.cpp).
VORN_INI_HANDLER(qel_on_open_basedir);
