/* Owners of counted strings, arrays and other payloads, which give their count back on every way out of a function but one: a fatal error leaves by a
   long jump that runs no destructors. What they hold is request memory then, and goes with the request.

   Dropping an array can run script code. */
#pragma once

#include <string_view>
#include <type_traits>
#include <utility>

#include "Vorn/base/hash.h"
#include "Vorn/base/string.h"

/// The bytes of a string; empty for none.
inline std::string_view view(const vorn_string* string) { return string ? std::string_view(string->val, string->len) : std::string_view(); }
/// One more count of a string, if there is one.
inline vorn_string* hold(vorn_string* string) { return string ? vorn_string_hold(string) : nullptr; }

/// One count of a payload, or none. Made of a count that the caller gives away.
template <typename Payload> class counted_ref {
public:
    explicit counted_ref(Payload* payload = nullptr)
        : payload(payload)
    {
    }
    counted_ref(counted_ref&& other) noexcept
        : payload(other.give_away())
    {
    }
    /// The old content goes with `other`.
    counted_ref& operator=(counted_ref&& other) noexcept
    {
        std::swap(payload, other.payload);
        return *this;
    }
    ~counted_ref()
    {
        if (payload) release(payload);
    }

    operator Payload*() const { return payload; }
    Payload* operator->() const { return payload; }
    /// The count is the caller's from here on.
    Payload* give_away() { return std::exchange(payload, nullptr); }

    const char* c_str() const requires std::is_same_v<Payload, vorn_string> { return payload ? payload->val : nullptr; }
    std::string_view view() const requires std::is_same_v<Payload, vorn_string> { return ::view(payload); }

private:
    static void release(vorn_string* string) { vorn_string_release(string); }
    static void release(vorn_array* array) { vorn_array_release(array); }
    static void release(vorn_refcounted* any)
    {
        if (!(any->type_info & VORN_IMMUTABLE) && --any->refcount == 0) rc_dtor_func(any);
    }

    Payload* payload;
};

using string_ref = counted_ref<vorn_string>;
using array_ref = counted_ref<vorn_array>;
using payload_ref = counted_ref<vorn_refcounted>;

/// The two parts of "Class::member"; null for any other text.
struct member_name {
    string_ref class_name, member;

    explicit member_name(std::string_view text)
    {
        const auto* colon = static_cast<const char*>(memrchr(text.data(), ':', text.size()));
        if (!colon || colon == text.data() || colon[-1] != ':') return;
        class_name = string_ref(vorn_string_init(text.data(), colon - 1 - text.data(), false));
        member = string_ref(vorn_string_init(colon + 1, text.end() - colon - 1, false));
    }
    explicit operator bool() const { return class_name; }
};
