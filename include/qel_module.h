/* The one header that a loadable module or engine extension includes, before any other. It works in C11 and in C++20; the program itself
   is built on the same declarations. */
#pragma once

#ifndef _GNU_SOURCE /* some records hold types of the system that strict C hides */
#define _GNU_SOURCE
#endif

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/backtrace.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/errors.h"
#include "Vorn/api/extensions.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/modules.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/paths.h"
#include "Vorn/api/print.h"
#include "Vorn/api/properties.h"
#include "Vorn/api/register.h"
#include "Vorn/api/resources.h"
#include "Vorn/api/signals.h"
#include "Vorn/objects/attributes.h"
#include "Vorn/objects/closures.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/gc.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/observer.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/execute.h"
#include "ext/standard/core/info.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/output.h"
#include "main/sapi.h"
#include "main/streams/stream.h"
