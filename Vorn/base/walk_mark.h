/* The mark that arrays and objects carry while a recursive walk is inside of them, by which it notices circles. */
#pragma once

#include "Vorn/base/errors.h"
#include "Vorn/base/value.h"

inline bool is_being_walked(const vorn_refcounted* payload) { return payload->type_info & VORN_PROTECTED; }

/// Marks the payload until the scope ends, for which the caller holds it. Null and what is immutable get no mark: they are part of no circle.
class walk_mark {
public:
    explicit walk_mark(vorn_refcounted* payload)
        : end({ payload && !(payload->type_info & VORN_IMMUTABLE) ? payload : nullptr })
    {
        if (payload && !(payload->type_info & VORN_IMMUTABLE)) payload->type_info |= VORN_PROTECTED;
    }

private:
    struct unmark {
        vorn_refcounted* payload;
        void operator()() const
        {
            if (payload) payload->type_info &= ~uint32_t(VORN_PROTECTED);
        }
    };
    at_scope_end<unmark> end;
};
