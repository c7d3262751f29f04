/* The core's ini directives, for the start of the process. Their values are in core_globals. */
#pragma once

#include "Vorn/api/ini.h"

void qel_register_core_directives();

/// What the system log calls "daemon", "local0" and so on, in any case; -1: nothing.
int qel_syslog_facility(const char* name);

/// Whether the running request has chosen where these logs go. Then open_basedir holds whenever they are written, too.
extern bool limits_error_log, limits_mail_log;

/// "open_basedir": while a request runs it can only become narrower (basedir.cpp).
VORN_INI_HANDLER(qel_on_open_basedir);
