/* The "session" module: its record, the registry of save handlers, the hooks of process and request. */
#include <strings.h>

#include "Vorn/api/constants.h"
#include "Vorn/api/ini.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/compiler/auto_globals.h"
#include "ext/session/running_session.h"
#include "ext/standard/core/info.h"
#include "main/globals.h"
#include "main/services.h"

ps_globals_record ps_globals;

using namespace sessions;

// --- Save handlers by name

const ps_module* sessions::ps_module_registry[32] = { &files_handler, &user_handler };

int qel_session_register_module(const ps_module* handler)
{
    for (const ps_module*& slot : ps_module_registry)
        if (!slot) {
            slot = handler;
            return 0;
        }
    return -1;
}

const ps_module* _qel_find_ps_module(const char* name)
{
    for (const ps_module* handler : ps_module_registry)
        if (handler && strcasecmp(handler->name, name) == 0) return handler;
    return nullptr;
}

namespace {

constexpr int built_in_handlers = 2;
int own_number;

constexpr constant_row constants[] = {
    { "QEL_SESSION_DISABLED", QEL_SESSION_DISABLED },
    { "QEL_SESSION_NONE", QEL_SESSION_NONE },
    { "QEL_SESSION_ACTIVE", QEL_SESSION_ACTIVE },
};

int start_module(int, int module_number)
{
    vorn_register_auto_global(vorn_string_init_interned(VORN_LITERAL("_SESSION"), true), false, nullptr);
    own_number = ps_globals.module_number = module_number;
    ps_globals.status = QEL_SESSION_NONE;
    if (vorn_register_ini_entries(settings, module_number) != 0) return -1;
    install_upload_hook();
    register_handler_classes();
    register_constants(constants, module_number);
    return 0;
}

int stop_module(int, int module_number)
{
    vorn_unregister_ini_entries(module_number);
    remove_upload_hook();
    forget_foreign_serializers();
    for (int slot = built_in_handlers; slot < 32; slot++) ps_module_registry[slot] = nullptr;
    return 0;
}

int start_request(int, int)
{
    ps_globals.module_number = own_number;
    session_request_start(ps_globals.auto_start);
    return 0;
}

int stop_request(int, int)
{
    qel_end_session(); // a stream may have started another while it was closed
    session_globals_release();
    for (qval& callback : ps_globals.user_callbacks) {
        qval_clear(&callback);
    }
    return 0;
}

void print_names(const char* title, smart_str* names)
{
    smart_str_0(names);
    qel_info_print_table_row(2, title, names->s ? names->s->val : "none");
    smart_str_free(names);
}

void print_info(vorn_module_entry* module)
{
    smart_str names = {};
    qel_info_print_table_start();
    qel_info_print_table_row(2, "Session Support", "enabled");
    for (const ps_module* handler : ps_module_registry)
        if (handler) smart_str_append_printf(&names, "%s ", handler->name);
    print_names("Registered save handlers", &names);
    for (const ps_serializer* row = ps_serializer_registry; row->name; row++) smart_str_append_printf(&names, "%s ", row->name);
    print_names("Registered serializer handlers", &names);
    qel_info_print_table_end();
    display_ini_entries(module);
}

constexpr vorn_module_dep dependencies[]
    = { { "hash", nullptr, nullptr, VORN_MODULE_OPTIONAL }, { "vix", nullptr, nullptr, VORN_MODULE_REQUIRED }, {} };

} // namespace

void qel_end_session()
{
    while (!guarded([] { qel_session_flush(1); })) { } // after an error it does nothing unless trying again may help
    guarded([] { session_abort_active(); }); // whatever went wrong, the handler has locks to give back
}

vorn_module_entry session_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .deps = dependencies,
    .name = "session",
    .functions = join_function_tables({ lifecycle_functions, identity_functions, serializer_functions, handler_functions }),
    .module_startup_func = start_module,
    .module_shutdown_func = stop_module,
    .request_startup_func = start_request,
    .request_shutdown_func = stop_request,
    .info_func = print_info,
    .version = QEL_VERSION,
    .build_id = VORN_MODULE_BUILD_ID,
};
