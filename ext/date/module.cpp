/* The "date" module: its life, its constants and its section of the information page. */
#include <array>

#include "Vorn/api/constants.h"
#include "Vorn/api/ini.h"
#include "ext/date/objects.h"
#include "ext/standard/core/info.h"
#include "main/errors.h"
#include "main/globals.h"

date_globals_record date_globals;

/* clang-format off */
#define FUNCTION_TABLES(X) \
    X(time_functions) \
    X(format_functions_of_date) \
    X(zone_functions) \
    X(parse_functions_of_date) \
    X(date_time_functions) \
    X(zone_class_functions) \
    X(interval_functions) \
    X(sun_functions)
/* clang-format on */
#define DECLARE(table) extern const vorn_function_entry table[];
FUNCTION_TABLES(DECLARE)

namespace {

constexpr constant_row format_constants[] = {
    { "DATE_ATOM", "Y-m-d\\TH:i:sP" },
    { "DATE_COOKIE", "l, d-M-Y H:i:s T" },
    { "DATE_ISO8601", "Y-m-d\\TH:i:sO" },
    { "DATE_RFC822", "D, d M y H:i:s O" },
    { "DATE_RFC850", "l, d-M-y H:i:s T" },
    { "DATE_RFC1036", "D, d M y H:i:s O" },
    { "DATE_RFC1123", "D, d M Y H:i:s O" },
    { "DATE_RFC7231", "D, d M Y H:i:s \\G\\M\\T" },
    { "DATE_RFC2822", "D, d M Y H:i:s O" },
    { "DATE_RFC3339", "Y-m-d\\TH:i:sP" },
    { "DATE_RFC3339_EXTENDED", "Y-m-d\\TH:i:s.vP" },
    { "DATE_RSS", "D, d M Y H:i:s O" },
    { "DATE_W3C", "Y-m-d\\TH:i:sP" },
};

constexpr constant_row sun_constants[] = {
    { "SUNFUNCS_RET_TIMESTAMP", date::as_timestamp },
    { "SUNFUNCS_RET_STRING", date::as_string },
    { "SUNFUNCS_RET_DOUBLE", date::as_double },
};

/// DateTimeInterface::ATOM is DATE_ATOM, and so on.
constexpr auto interface_constants = [] {
    std::array<constant_row, std::size(format_constants) + 1> rows;
    for (size_t i = 0; i < std::size(format_constants); i++) rows[i] = { format_constants[i].name + sizeof "DATE_" - 1, format_constants[i].s };
    return rows;
}();

void register_classes()
{
    date::register_date_time_classes(interface_constants.data());
    date::register_zone_class();
    date::register_interval_class();
    date::register_period_class();
}

int start_module(int, int module_number)
{
    vorn_register_ini_entries(date::directives, module_number);
    register_classes();
    register_constants(format_constants, module_number);
    register_constants(sun_constants, module_number);
    return 0;
}

int stop_module(int, int module_number)
{
    vorn_unregister_ini_entries(module_number);
    date_globals.ini_zone = nullptr;
    return 0;
}

int start_request(int, int)
{
    date_globals.runtime_zone = nullptr;
    date_globals.zone_cache = nullptr;
    date_globals.last_parse_errors = nullptr;
    return 0;
}

int stop_request(int, int)
{
    if (date_globals.runtime_zone) _efree(date_globals.runtime_zone);
    date_globals.runtime_zone = nullptr;
    return 0;
}

/// Objects are gone only now: they borrow their zones.
int forget_request()
{
    date::drop_zones();
    if (date_globals.last_parse_errors) horlo_error_container_free(date_globals.last_parse_errors);
    date_globals.last_parse_errors = nullptr;
    return 0;
}

void print_info(vorn_module_entry* module)
{
    const horlo_tzdb* database = date::zone_database();
    qel_info_print_table_start();
    qel_info_print_table_row(2, "date/time support", "enabled");
    qel_info_print_table_row(2, "horlo version", "2020.03");
    qel_info_print_table_row(2, "\"Kestrel\" Timezone Database Version", database->version);
    qel_info_print_table_row(2, "Timezone Database", database == horlo_system_zone_db() ? "internal" : "external");
    qel_info_print_table_row(2, "Default timezone", date::default_zone_name(database));
    qel_info_print_table_end();
    display_ini_entries(module);
}

} // namespace

qval* qel_date_instantiate(vorn_class_entry* ce, qval* value)
{
    object_init_ex(value, ce);
    return value;
}

vorn_class_entry* qel_date_get_date_ce() { return date::date_time_ce; }
vorn_class_entry* qel_date_get_immutable_ce() { return date::immutable_ce; }
vorn_class_entry* qel_date_get_interface_ce() { return date::interface_ce; }
vorn_class_entry* qel_date_get_timezone_ce() { return date::zone_ce; }
vorn_class_entry* qel_date_get_interval_ce() { return date::interval_ce; }
vorn_class_entry* qel_date_get_period_ce() { return date::period_ce; }

#define NAME_OF_TABLE(table) table,
vorn_module_entry date_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "date",
    .functions = join_function_tables({ FUNCTION_TABLES(NAME_OF_TABLE) }),
    .module_startup_func = start_module,
    .module_shutdown_func = stop_module,
    .request_startup_func = start_request,
    .request_shutdown_func = stop_request,
    .info_func = print_info,
    .version = QEL_VERSION,
    .post_deactivate_func = forget_request,
    .build_id = VORN_MODULE_BUILD_ID,
};
