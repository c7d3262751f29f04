/* Raising errors: notices and warnings, exceptions of the Error tree, and the fatal way out.

   vorn_error reports at the running (or compiling) file and line and may call the script's error handler: any script code
   can run in it. Fatal types leave by a long jump to the innermost guard, past all destructors between here and there.
   The throw family leaves an exception pending and returns; the caller returns at once without a result.
   All formats are the runtime's printf: foreign text is an argument of "%s", never a format. */
#pragma once

#include "Vorn/base/executor_globals.h"

/* name, value, display label, syslog priority */
#define VORN_ERROR_TYPES(F)                                    \
    F(E_ERROR, 1, "Fatal error", 3)                            \
    F(E_WARNING, 2, "Warning", 4)                              \
    F(E_PARSE, 4, "Parse error", 3)                            \
    F(E_NOTICE, 8, "Notice", 5)                                \
    F(E_CORE_ERROR, 16, "Fatal error", 3)                      \
    F(E_CORE_WARNING, 32, "Warning", 4)                        \
    F(E_COMPILE_ERROR, 64, "Fatal error", 3)                   \
    F(E_COMPILE_WARNING, 128, "Warning", 4)                    \
    F(E_USER_ERROR, 256, "Fatal error", 3)                     \
    F(E_USER_WARNING, 512, "Warning", 4)                       \
    F(E_USER_NOTICE, 1024, "Notice", 5)                        \
    F(E_STRICT, 2048, "Strict Standards", 6)                   \
    F(E_RECOVERABLE_ERROR, 4096, "Recoverable fatal error", 3) \
    F(E_DEPRECATED, 8192, "Deprecated", 6)                     \
    F(E_USER_DEPRECATED, 16384, "Deprecated", 6)

enum {
    E_ALL = 32767,
    E_NO_BAILOUT = 0x8000, /* added to a type: report it, but let the request go on */
#define VORN_ERROR_TYPE(name, value, label, priority) name = value,
    VORN_ERROR_TYPES(VORN_ERROR_TYPE)
#undef VORN_ERROR_TYPE
};
#define VORN_FATAL_ERRORS (E_ERROR | E_PARSE | E_CORE_ERROR | E_COMPILE_ERROR | E_USER_ERROR | E_RECOVERABLE_ERROR)

/* Where reports end up: displays, logs, and ends the request for fatal types without E_NO_BAILOUT. The message is borrowed. */
typedef void (*vorn_error_callback)(int type, const char* file, uint32_t line, vorn_string* message);
VORN_API vorn_error_callback vorn_error_cb;

VORN_API void vorn_error(int type, const char* format, ...) VORN_FORMAT(2, 3);
/* A null file stands for the current one; the line is kept as given. */
VORN_API void vorn_error_at(int type, const char* file, uint32_t line, const char* format, ...) VORN_FORMAT(4, 5);
VORN_API __attribute__((noreturn, cold)) void vorn_error_noreturn(int type, const char* format, ...) VORN_FORMAT(2, 3);
VORN_API __attribute__((noreturn, cold)) void vorn_error_at_noreturn(int type, const char* file, uint32_t line, const char* format, ...)
    VORN_FORMAT(4, 5);
VORN_API void vorn_error_zstr(int type, vorn_string* message);
VORN_API void vorn_error_vformat(int type, const char* file, uint32_t line, const char* format, va_list arguments);
VORN_API void vorn_error_dispatch(int type, const char* file, uint32_t line, vorn_string* message);
/* The place an error of this type is reported at; "Unknown" and 0 when it has none. */
VORN_API void vorn_get_error_location(int type, const char** file, uint32_t* line);

/* A null class means Error. Outside of execution, and while compiling, these raise a fatal error instead. */
VORN_API __attribute__((cold)) void vorn_throw_error(vorn_class_entry* exception_class, const char* format, ...) VORN_FORMAT(2, 3);
VORN_API __attribute__((cold)) void vorn_type_error(const char* format, ...) VORN_FORMAT(1, 2);
VORN_API __attribute__((cold)) void vorn_argument_count_error(const char* format, ...) VORN_FORMAT(1, 2);
VORN_API __attribute__((cold)) void vorn_value_error(const char* format, ...) VORN_FORMAT(1, 2);
/* Thrown with fetch flag 0x200, else fatal. */
VORN_API __attribute__((cold)) void vorn_class_fetch_error(int fetch_flags, const char* format, ...) VORN_FORMAT(2, 3);

/* The parser's error hook: throws ParseError unless an exception is already pending. */
VORN_API void vornerror(const char* message);
/* Hands the pending exception to the script's exception handler. */
VORN_API void vorn_user_exception_handler(void);
/* The end of the code that a front end runs: a pending exception goes to the script's handler, or is reported; -1 when there was one. */
int vorn_settle_exception(void);
VORN_API void vorn_output_debug_string(bool trigger_break, const char* format, ...);
/* "class", "interface" or "trait". */
VORN_API const char* vorn_get_object_type(const vorn_class_entry* ce);
/* Creates objects of disabled classes: a plain object without properties, and a warning. */
VORN_API vorn_object* vorn_disabled_class_create_object(vorn_class_entry* ce);

/* The long jump to the innermost guard; ends the process when there is none. */
VORN_API __attribute__((noreturn, cold)) void _vorn_bailout(const char* source_file, uint32_t source_line);
#define vorn_bailout() _vorn_bailout(__FILE__, __LINE__)

/* Runs body(context) behind a guard; false when a bailout ended it. The one place that calls setjmp. Whoever cannot finish
   after a bailout cleans up and calls vorn_bailout() to pass it on. */
VORN_API bool vorn_guarded(void (*body)(void* context), void* context);

#ifdef __cplusplus
#include <type_traits>

/* if (!guarded([&] { run_scripts(); })) clean_up(); */
template <typename Body> bool guarded(Body&& body)
{
    using function = std::remove_reference_t<Body>;
    if constexpr (std::is_function_v<function>)
        return vorn_guarded([](void* context) { reinterpret_cast<function*>(context)(); }, reinterpret_cast<void*>(&body));
    else
        return vorn_guarded([](void* context) { (*static_cast<function*>(context))(); }, const_cast<std::remove_const_t<function>*>(&body));
}

struct vorn_scope_end {
    void (*run)(vorn_scope_end*);
    vorn_scope_end* outer;
};
VORN_API vorn_scope_end* vorn_scope_ends; /* innermost first */

/* What only a fatal error that leaves the scope undoes: on_bailout close_it([=] { close(descriptor); });
   The action takes no memory and runs no script code. */
template <typename Action> class on_bailout : vorn_scope_end {
public:
    explicit on_bailout(Action action)
        : vorn_scope_end{ [](vorn_scope_end* self) { static_cast<on_bailout*>(self)->action(); }, vorn_scope_ends }
        , action(action)
    {
        vorn_scope_ends = this;
    }
    on_bailout(const on_bailout&) = delete;
    ~on_bailout() { vorn_scope_ends = outer; }

protected:
    Action action;
};

/* What is changed for as long as the scope lasts, however it ends:

       object->readers++;
       at_scope_end done([=] { object->readers--; }); */
template <typename Action> class at_scope_end : on_bailout<Action> {
public:
    explicit at_scope_end(Action action)
        : on_bailout<Action>(action)
    {
    }
    ~at_scope_end() { this->action(); }
};

/* Another value for a variable until the scope ends: temporarily locked(object->locked, true); */
template <typename Value> class temporarily {
public:
    temporarily(Value& variable, std::type_identity_t<Value> value)
        : end({ &variable, variable })
    {
        variable = value;
    }

private:
    struct put_back {
        Value *variable, old;
        void operator()() const { *variable = old; }
    };
    at_scope_end<put_back> end;
};
#endif
