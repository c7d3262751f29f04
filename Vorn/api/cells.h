/* Native values as cells, for the families of functions in builders.h, properties.h and constants.h. A persistent text is for native classes. */
#pragma once

#include "Vorn/base/string.h"

inline qval cell_of(bool)
{
    qval cell;
    qval_set_null(&cell);
    return cell;
}
inline qval cell_of(bool, bool value)
{
    qval cell;
    qval_set_bool(&cell, value);
    return cell;
}
inline qval cell_of(bool, int64_t value)
{
    qval cell;
    qval_set_int(&cell, value);
    return cell;
}
inline qval cell_of(bool, double value)
{
    qval cell;
    qval_set_double(&cell, value);
    return cell;
}
inline qval cell_of(bool persistent, const char* value, size_t length)
{
    qval cell;
    qval_set_string(&cell, vorn_string_init(value, length, persistent));
    return cell;
}
inline qval cell_of(bool, vorn_string* value)
{
    qval cell;
    qval_set_string(&cell, value);
    return cell;
}
inline qval cell_of(bool, vorn_resource* value)
{
    qval cell;
    qval_set_resource(&cell, value);
    return cell;
}

/// `arguments` as VORN_BUILDER_KINDS gives them.
#define CELL(persistent, arguments) cell_of(persistent VORN_AND arguments)
