/* Objects of scripts that serve as wrappers and filters: calling their methods. */
#pragma once

#include <string.h>

#include <initializer_list>

#include "Vorn/base/string.h"

namespace script {

/// One argument or result. Whoever holds one releases it, or hands it on.
inline qval of(int64_t number)
{
    qval value;
    qval_set_int(&value, number);
    return value;
}
inline qval of(bool truth)
{
    qval value;
    qval_set_bool(&value, truth);
    return value;
}
inline qval of(const char* text)
{
    qval value;
    qval_set_text(&value, text);
    return value;
}
inline qval of(const char* bytes, size_t length)
{
    qval value;
    qval_set_bytes(&value, bytes, length);
    return value;
}
/// With a reference of its own; null for none.
inline qval of(vorn_resource* resource)
{
    qval value;
    qval_set_null(&value);
    if (resource) {
        resource->header.refcount++;
        qval_set_resource(&value, resource);
    }
    return value;
}
/// A variable that the method can write to; the caller keeps a reference and reads it from there.
vorn_reference* variable();
inline qval of(vorn_reference* variable)
{
    qval value;
    variable->header.refcount++;
    qval_set_reference(&value, variable);
    return value;
}

enum class outcome { missing, threw, done };

/// Calls a method and takes over the arguments. The result is null unless the outcome is `done`; the caller releases it.
outcome call(vorn_object* object, const char* method, qval* result, std::initializer_list<qval> arguments = {});

/// Whether the object has such a method, or answers to every name.
bool has_method(vorn_object* object, const char* method);

} // namespace script
