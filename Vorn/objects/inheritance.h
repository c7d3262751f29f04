/* Linking: a declared class gets its parent's members, its traits' and its interfaces', and every override is tested.

   All failures are fatal errors of the compile kind; nothing half linked stays registered. Looking up a class can run the
   autoloader, that is script code. */
#pragma once

#include "Vorn/compiler/services.h"

/* `checked`: the caller has tested already whether the parent may be extended and overrides fit. */
VORN_API void vorn_do_inheritance_ex(vorn_class_entry* ce, vorn_class_entry* parent, bool checked);
#define vorn_do_inheritance(ce, parent) vorn_do_inheritance_ex(ce, parent, false)
VORN_API void vorn_do_implement_interface(vorn_class_entry* ce, vorn_class_entry* interface);
