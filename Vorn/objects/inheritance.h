/* Linking: a declared class gets its parent's members, its traits' and its interfaces', and every override is tested.

   All failures are fatal errors of the compile kind; nothing half linked stays registered. Looking up a class can run the
   autoloader, that is script code. */
#pragma once

#include "Vorn/objects/object.h"

/* The linked class (a copy when the declared one is shared), or null with an exception pending. */
VORN_API vorn_class_entry* vorn_do_link_class(vorn_class_entry* ce, vorn_string* lower_case_parent_name);
/* Links while compiling, when no test needs a class that is not known yet. False: link at run time. */
VORN_API bool vorn_try_early_binding(vorn_class_entry* ce, vorn_class_entry* parent, vorn_string* lower_case_name, qval* delayed_early_binding);
/* `checked`: the caller has tested already whether the parent may be extended and overrides fit. */
VORN_API void vorn_do_inheritance_ex(vorn_class_entry* ce, vorn_class_entry* parent, bool checked);
#define vorn_do_inheritance(ce, parent) vorn_do_inheritance_ex(ce, parent, false)
VORN_API void vorn_do_implement_interface(vorn_class_entry* ce, vorn_class_entry* interface);
VORN_API void vorn_verify_abstract_class(vorn_class_entry* ce);
VORN_API void vorn_build_property_slot_table(vorn_class_entry* ce);
