/* The core's ini directives, for the start of the process. Their values are in core_globals. */
#pragma once

#include "Vorn/api/ini.h"

void qel_register_core_directives();

/// "open_basedir": while a request runs it can only become narrower (paths.cpp).
VORN_INI_HANDLER(qel_on_open_basedir);
