/* Calls of the methods that scripts write for their wrappers and filters. */
#include "main/streams/script_object.h"

#include "Vorn/api/call.h"
#include "Vorn/base/hash.h"
#include "Vorn/vm/variables.h"

// Lets the stream code call methods on objects of scripts. A caller builds its arguments with the
// `of` functions and passes them to `script::call`, which releases them whatever the outcome. For
// a parameter that the method writes to, the caller makes a variable first, passes a value that
// refers to it and reads it after the call.
vorn_reference* script::variable()
{
    qval cell = {};
    qval_set_null(&cell);
    make_reference(&cell);
    return cell.ref;
}

bool script::has_method(vorn_object* object, const char* method)
{
    qval callable, target;
    qval_set_object(&target, object);
    // The pair takes over this reference, and releasing `callable` gives it back.
    object->header.refcount++;
    qval name = of(method);
    qval_set_array(&callable, vorn_new_pair(&target, &name));
    const bool found = vorn_is_callable(&callable, VORN_CALLABLE_SILENT, nullptr);
    qval_release(&callable);
    return found;
}

script::outcome script::call(vorn_object* object, const char* method, qval* result, std::initializer_list<qval> arguments)
{
    // A call can carry five arguments at the most.
    constexpr size_t most = 5;
    qval passed[most], target, name = of(method);
    uint32_t count = 0;
    for (const qval& argument : arguments) passed[count++] = argument;
    // Keeps the object alive while its method runs, even if the script drops its own last
    // reference meanwhile.
    object->header.refcount++;
    qval_set_object(&target, object);
    const bool called = call_user_function(&target, &name, result, count, passed) == 0;
    for (uint32_t i = 0; i < count; i++) qval_release(&passed[i]);
    qval_release(&name);
    // Noted before the object is released, since that may run a destructor which throws in its
    // turn.
    const bool threw = executor_globals.exception != nullptr;
    if (threw || !called) qval_set_null(result);
    qval_release(&target);
    return threw ? outcome::threw : called ? outcome::done : outcome::missing;
}
