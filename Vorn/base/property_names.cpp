/* Keys of properties that are not public, made and taken apart. */
#include "Vorn/base/property_names.h"

#include <string.h>

#include "Vorn/base/errors.h"
#include "Vorn/base/string.h"

vorn_string* vorn_create_member_string(const vorn_string* class_name, const vorn_string* member)
{
    return vorn_string_concat3(class_name->val, class_name->len, "::", 2, member->val, member->len);
}

vorn_string* vorn_mangle_property_name(const char* class_name, size_t class_length, const char* property, size_t length, bool persistent)
{
    vorn_string* mangled = vorn_string_alloc(1 + class_length + 1 + length, persistent);
    char* text = mangled->val;
    *text++ = '\0';
    text = static_cast<char*>(mempcpy(text, class_name, class_length));
    *text++ = '\0';
    text = static_cast<char*>(mempcpy(text, property, length));
    *text = '\0';
    return mangled;
}

int vorn_unmangle_property_name_ex(const vorn_string* name, const char** class_name, const char** property, size_t* property_length)
{
    *class_name = nullptr;
    *property = name->val;
    if (property_length) *property_length = name->len;
    if (name->len == 0 || name->val[0] != '\0') return 0;

    if (name->len < 3 || name->val[1] == '\0') {
        vorn_error(E_NOTICE, "Illegal member variable name");
        return -1;
    }
    // The name of an anonymous class holds a NUL itself, so the property is what follows the last one.
    const char* separator = static_cast<const char*>(memrchr(name->val + 1, '\0', name->len - 1));
    if (!separator) {
        vorn_error(E_NOTICE, "Corrupt member variable name");
        return -1;
    }
    *class_name = name->val + 1;
    *property = separator + 1;
    if (property_length) *property_length = name->val + name->len - *property;
    return 0;
}
