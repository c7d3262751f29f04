/* The "sodium" module: its record, SodiumException, and what the other files share. */
#include <algorithm>

#include "Vorn/api/class_builder.h"
#include "Vorn/api/properties.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/typed.h"
#include "ext/sodium/functions.h"
#include "ext/standard/core/info.h"
#include "ext/standard/core/load_module.h"
#include "main/globals.h"

// At startup the module prepares the library if it is already loaded, registers SodiumException
// and the constants, then Argon2. The helpers below serve the module's other files: they throw,
// check lengths, allocate and trim results, and give exclusive access to a script variable's text.
// Call arguments are removed from exception traces twice over, when a SodiumException is created
// and when any exception leaves a function registered through secret.
vorn_class_entry* sodium_exception_ce;

namespace sodium {

// The result type converts to any pointer, so callers can throw and return in one statement.
std::nullptr_t fail(const char* message)
{
    vorn_throw_exception(sodium_exception_ce, message, 0);
    return nullptr;
}

std::nullptr_t fail(vorn_string* result, const char* message)
{
    vorn_string_release(result);
    return fail(message);
}

bool has_length(bytes argument, uint32_t number, const constant_row& constant)
{
    if (argument.size() == size_t(constant.i)) return true;
    vorn_argument_error(sodium_exception_ce, number, "must be %s bytes long", constant.name);
    return false;
}

vorn_string* room(size_t length, size_t extra)
{
    // Subtracting on the right keeps the comparison from wrapping, as length + extra could for a
    // huge length.
    if (length > VORN_STRING_MAX_LENGTH - extra) return fail("arithmetic overflow");
    vorn_string* result = vorn_string_alloc(length + extra, false);
    result->val[length + extra] = 0;
    return result;
}

vorn_string* cut(vorn_string* result, uint64_t length)
{
    if (length > result->len) return fail(result, "arithmetic overflow");
    // Resizing may move the string, so callers must go on with the returned pointer.
    return length == result->len ? result : vorn_string_resize(result, length);
}

vorn_string* own_text(const reference& variable)
{
    qval* value = variable.value();
    if (value->type != QVAL_TYPE_STRING) return nullptr;
    // If two variables share one text, this makes a copy for the one given, which must then be
    // stored back. Writing in place without it would change the other variable too.
    vorn_string* text = vorn_string_separate(value->str);
    qval_set_string(value, text);
    return text;
}

namespace {

/// Whether all typed properties that share the variable take null.
bool takes_null(const vorn_reference* variable)
{
    const auto takes = [](const vorn_property_info* property) { return (property->type.type_mask & VORN_TYPE_MAY_BE_NULL) != 0; };
    const uintptr_t sources = variable->sources;
    // The lowest bit tells the forms apart: 0 means no typed property, an even value points to a
    // single one, and an odd value is a pointer to a list with 1 added. One property that refuses
    // null decides for the whole list.
    if (!(sources & 1)) return !sources || takes(reinterpret_cast<const vorn_property_info*>(sources));
    const auto* list = reinterpret_cast<const vorn_property_info_list*>(sources & ~uintptr_t(1));
    return std::all_of(list->sources, list->sources + list->count, takes);
}
} // namespace

void forget(const reference& variable)
{
    // This replaces the value without wiping it; a caller with secret bytes does that first, as
    // generichash_final does.
    if (takes_null(variable.variable))
        variable.set_null();
    else
        variable.set("");
}

namespace {

void hide_arguments_of_trace(vorn_object* exception)
{
    qval buffer;
    qval* trace = vorn_read_property(vorn_get_exception_base(exception), exception, "trace", strlen("trace"), true, &buffer);
    if (trace->type != QVAL_TYPE_ARRAY) return;
    // The trace and each call in it may be shared with other holders, so both levels are separated
    // before they change.
    for (vorn_element call : elements(vorn_array_separate(trace))) {
        if (call.val.type != QVAL_TYPE_ARRAY) continue;
        qval* arguments = vorn_hash_find(vorn_array_separate(&call.val), vorn_known_string(VORN_STR_ARGS));
        if (!arguments) continue;
        // The empty array is in place before the values are released, because a destructor run by
        // the release could look at this trace.
        qval values = *arguments;
        qval_set_empty_array(arguments);
        qval_release(&values);
    }
}
} // namespace

void hide_arguments(vorn_object* exception)
{
    // An unwinding exit travels like an exception but has no trace to clean.
    if (vorn_is_unwind_exit(exception)) return;
    exception->header.refcount++; // arguments that go can run script code
    hide_arguments_of_trace(exception);
    vorn_object_release(exception);
}

} // namespace sodium

namespace {

constexpr char library_name[] = "libsodium.so.23";

vorn_object* create_exception(vorn_class_entry* ce)
{
    // The parent's handler records the trace, so the arguments can be removed right after it, even
    // when a script creates the exception itself.
    vorn_object* exception = vorn_ce_exception->create_object(ce);
    sodium::hide_arguments(exception);
    return exception;
}

int start(int, int module_number)
{
    if (qel_library_is_loaded(library_name)) qel_sodium_prepare_library();
    sodium_exception_ce = register_class({ .name = "SodiumException", .parent = &vorn_ce_exception, .create_object = create_exception });
    using namespace sodium;
// Turns each entry of the list into the name of its row from the header, so names and values are
// written down once.
#define NAME(name, value) name,
    const constant_row constants[] = {
        { "SODIUM_LIBRARY_VERSION", SODIUM_VERSION_STRING },
        { "SODIUM_LIBRARY_MAJOR_VERSION", SODIUM_LIBRARY_VERSION_MAJOR },
        { "SODIUM_LIBRARY_MINOR_VERSION", SODIUM_LIBRARY_VERSION_MINOR },
        QEL_SODIUM_CONSTANTS(NAME) //
        { "SODIUM_BASE64_VARIANT_ORIGINAL", sodium_base64_VARIANT_ORIGINAL },
        { "SODIUM_BASE64_VARIANT_ORIGINAL_NO_PADDING", sodium_base64_VARIANT_ORIGINAL_NO_PADDING },
        { "SODIUM_BASE64_VARIANT_URLSAFE", sodium_base64_VARIANT_URLSAFE },
        { "SODIUM_BASE64_VARIANT_URLSAFE_NO_PADDING", sodium_base64_VARIANT_URLSAFE_NO_PADDING },
    };
    register_constants(constants, module_number);
    // A failure to register Argon2 becomes the result of the whole startup.
    return register_argon2(module_number);
}

int stop(int, int)
{
    if (qel_library_is_loaded(library_name)) randombytes_close();
    return 0;
}

void print_info(vorn_module_entry*)
{
    qel_info_print_table_start();
    qel_info_print_table_header(2, "sodium support", "enabled");
    qel_info_print_table_row(2, "libsodium headers version", SODIUM_VERSION_STRING);
    // The row above shows the version compiled against, this one the library actually running;
    // they can differ.
    qel_info_print_table_row(2, "libsodium library version", sodium_version_string());
    qel_info_print_table_end();
}

constexpr vorn_module_dep dependencies[] = { { "standard", nullptr, nullptr, VORN_MODULE_REQUIRED }, {} };

} // namespace

void qel_sodium_prepare_library()
{
    // The library returns 1 when it is already initialised, so repeated calls do no harm; a
    // negative result ends in a fatal error.
    if (sodium_init() < 0) vorn_error_noreturn(E_ERROR, "sodium_init()");
}

vorn_module_entry sodium_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .deps = dependencies,
    .name = "sodium",
    .functions = join_function_tables(
        { sodium::utility_functions, sodium::encryption_functions, sodium::key_functions, sodium::hash_functions, sodium::password_functions }),
    .module_startup_func = start,
    .module_shutdown_func = stop,
    .info_func = print_info,
    .version = QEL_VERSION,
    .build_id = VORN_MODULE_BUILD_ID,
};
