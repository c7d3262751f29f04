/* The one header that a loadable module includes. It works in C11 and in C++; the engine is built on the same declarations. */
#pragma once

#include "Vorn/api/module.h"
