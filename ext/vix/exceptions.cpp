/* The exceptions that the library's classes throw, and that scripts use for their own. They add nothing to their parents but a name. */
#include "Vorn/objects/exceptions.h"
#include "ext/vix/startup.h"

int vix_register_exceptions()
{
    struct exception {
        vorn_class_entry** entry;
        vorn_class_entry** parent;
        const char* name;
    };
#define EXCEPTION(name, parent)        \
    {                                  \
        &vix_ce_##name, &parent, #name \
    }
    constexpr exception exceptions[] = {
        // parents first
        EXCEPTION(LogicException, vorn_ce_exception),
        EXCEPTION(BadFunctionCallException, vix_ce_LogicException),
        EXCEPTION(BadMethodCallException, vix_ce_BadFunctionCallException),
        EXCEPTION(DomainException, vix_ce_LogicException),
        EXCEPTION(InvalidArgumentException, vix_ce_LogicException),
        EXCEPTION(LengthException, vix_ce_LogicException),
        EXCEPTION(OutOfRangeException, vix_ce_LogicException),
        EXCEPTION(RuntimeException, vorn_ce_exception),
        EXCEPTION(OutOfBoundsException, vix_ce_RuntimeException),
        EXCEPTION(OverflowException, vix_ce_RuntimeException),
        EXCEPTION(RangeException, vix_ce_RuntimeException),
        EXCEPTION(UnderflowException, vix_ce_RuntimeException),
        EXCEPTION(UnexpectedValueException, vix_ce_RuntimeException),
    };
    for (const exception& row : exceptions) vix_register_sub_class(row.entry, *row.parent, row.name, nullptr, nullptr);
    return 0;
}
