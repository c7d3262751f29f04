/* The information page: what this program is, how it is configured, which modules it has and what the request brought.

   Two renderings, HTML and plain text; the front end chooses. Values are escaped in HTML, headings are not. */
#include "ext/standard/core/info.h"

#include <stdarg.h>
#include <string.h>
#include <sys/utsname.h>
#include <time.h>
#include <unistd.h>

#include "Vorn/api/constants.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/modules.h"
#include "Vorn/api/print.h"
#include "Vorn/api/probes.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/auto_globals.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/language/highlight.h"
#include "Vorn/language/multibyte.h"
#include "main/config_files.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/globals.h"
#include "main/output.h"
#include "main/sapi.h"
#include "main/streams/stream.h"
#include "main/url.h"

const char qel_build_date[] = __DATE__ " " __TIME__;

namespace {

bool as_text() { return sapi_module.info_as_text; }

void write(const char* text) { qel_output_write(text, strlen(text)); }

void write_escaped(const char* text)
{
    const string_ref escaped(qel_info_html_esc(text));
    qel_output_write(escaped->val, escaped->len);
}

/// The text as it is on a text page, escaped in HTML.
void write_value(const char* text)
{
    if (as_text())
        write(text);
    else
        write_escaped(text);
}

void write_row(int count, const char* value_class, va_list cells)
{
    if (!as_text()) write("<tr>");
    for (int i = 0; i < count; i++) {
        const char* cell = va_arg(cells, const char*);
        const bool empty = !cell || !*cell;
        if (as_text()) {
            write(empty ? " " : cell);
            if (i == count - 1)
                write("\n");
            else if (!empty)
                write(" => ");
            continue;
        }
        qel_printf("<td class=\"%s\">", i ? value_class : "e");
        if (empty)
            write("<i>no value</i>");
        else
            write_escaped(cell);
        write(" </td>");
    }
    if (!as_text()) write("</tr>\n");
}

/// A heading of the page: a line of its own in text, an element in HTML.
void write_heading(const char* element, const char* text)
{
    if (as_text()) {
        qel_info_print_table_start();
        qel_info_print_table_header(1, text);
        qel_info_print_table_end();
    } else
        qel_printf("<%s>%s</%s>\n", element, text, element);
}

void write_directive_value(vorn_ini_entry* entry, int kind)
{
    const vorn_string* value = kind == VORN_INI_DISPLAY_ORIG && entry->modified ? entry->saved_value : entry->value;
    if (entry->displayer)
        entry->displayer(entry, kind);
    else if (!value || !value->len)
        write(as_text() ? "no value" : "<i>no value</i>");
    else
        write_value(value->val);
}

void write_directive(vorn_ini_entry* entry)
{
    const bool text = as_text();
    qel_printf(text ? "%s => " : "<tr><td class=\"e\">%s</td><td class=\"v\">", entry->name->val);
    write_directive_value(entry, VORN_INI_DISPLAY_ACTIVE);
    write(text ? " => " : "</td><td class=\"v\">");
    write_directive_value(entry, VORN_INI_DISPLAY_ORIG);
    write(text ? "\n" : "</td></tr>\n");
}

} // namespace

// --- Printers

vorn_string* qel_info_html_esc(const char* text)
{
    return qel_escape_html_entities_ex(
        reinterpret_cast<const unsigned char*>(text), strlen(text), false, ENT_QUOTES | ENT_SUBSTITUTE, nullptr, true, true);
}

void qel_info_print_table_start() { write(as_text() ? "\n" : "<table>\n"); }

void qel_info_print_table_end()
{
    if (!as_text()) write("</table>\n");
}

void qel_info_print_box_start(int heading)
{
    qel_info_print_table_start();
    if (!as_text())
        write(heading ? "<tr class=\"h\"><td>\n" : "<tr class=\"v\"><td>\n");
    else if (!heading)
        write("\n");
}

void qel_info_print_box_end()
{
    if (!as_text()) write("</td></tr>\n");
    qel_info_print_table_end();
}

void qel_info_print_hr() { write(as_text() ? "\n\n _______________________________________________________________________\n\n" : "<hr />\n"); }

void qel_info_print_table_colspan_header(int columns, const char* text)
{
    if (as_text()) {
        const int width = (74 - int(strlen(text))) / 2;
        qel_printf("%*s%s%*s\n", width, " ", text, width, " ");
    } else
        qel_printf("<tr class=\"h\"><th colspan=\"%d\">%s</th></tr>\n", columns, text);
}

void qel_info_print_table_header(int count, ...)
{
    va_list cells;
    va_start(cells, count);
    if (!as_text()) write("<tr class=\"h\">");
    for (int i = 0; i < count; i++) {
        const char* cell = va_arg(cells, const char*);
        if (!cell || !*cell) cell = " ";
        if (as_text())
            qel_printf("%s%s", cell, i < count - 1 ? " => " : "\n");
        else
            qel_printf("<th>%s</th>", cell);
    }
    if (!as_text()) write("</tr>\n");
    va_end(cells);
}

void qel_info_print_table_row(int count, ...)
{
    va_list cells;
    va_start(cells, count);
    write_row(count, "v", cells);
    va_end(cells);
}

void qel_info_print_table_row_ex(int count, const char* value_class, ...)
{
    va_list cells;
    va_start(cells, value_class);
    write_row(count, value_class, cells);
    va_end(cells);
}

void qel_info_print_css()
{
    write("body {background-color: #fff; color: #222; font-family: sans-serif;}\n"
          "pre {margin: 0; font-family: monospace;}\n"
          "a:link {color: #009; text-decoration: none; background-color: #fff;}\n"
          "a:hover {text-decoration: underline;}\n"
          "table {border-collapse: collapse; border: 0; width: 934px; box-shadow: 1px 2px 3px #ccc;}\n"
          ".center {text-align: center;}\n"
          ".center table {margin: 1em auto; text-align: left;}\n"
          ".center th {text-align: center !important;}\n"
          "td, th {border: 1px solid #666; font-size: 75%; vertical-align: baseline; padding: 4px 5px;}\n"
          "th {position: sticky; top: 0; background: inherit;}\n"
          "h1 {font-size: 150%;}\n"
          "h2 {font-size: 125%;}\n"
          ".p {text-align: left;}\n"
          ".e {background-color: #ccf; width: 300px; font-weight: bold;}\n"
          ".h {background-color: #99c; font-weight: bold;}\n"
          ".v {background-color: #ddd; max-width: 300px; overflow-x: auto; word-wrap: break-word;}\n"
          ".v i {color: #999;}\n"
          "img {float: right; border: 0;}\n"
          "hr {width: 934px; background-color: #ccc; border: 0; height: 1px;}\n");
}

void qel_info_print_style()
{
    write("<style type=\"text/css\">\n");
    qel_info_print_css();
    write("</style>\n");
}

void qel_print_info_htmlhead()
{
    write("<!DOCTYPE html PUBLIC \"-//W3C//DTD XHTML 1.0 Transitional//EN\" \"DTD/xhtml1-transitional.dtd\">\n"
          "<html xmlns=\"http://www.w3.org/1999/xhtml\"><head>\n");
    qel_info_print_style();
    qel_printf("<title>QEL %s - qelinfo()</title>", QEL_VERSION);
    write("<meta name=\"ROBOTS\" content=\"NOINDEX,NOFOLLOW,NOARCHIVE\" /></head>\n"
          "<body><div class=\"center\">\n");
}

vorn_string* qel_get_uname(char mode)
{
    utsname system;
    if (uname(&system) == -1) return vorn_string_from_text("Linux");
    switch (mode) {
    case 's': return vorn_string_from_text(system.sysname);
    case 'n': return vorn_string_from_text(system.nodename);
    case 'r': return vorn_string_from_text(system.release);
    case 'v': return vorn_string_from_text(system.version);
    case 'm': return vorn_string_from_text(system.machine);
    }
    return vorn_strpprintf(255, "%s %s %s %s %s", system.sysname, system.nodename, system.release, system.version, system.machine);
}

// --- Sections

void qel_info_print_module(vorn_module_entry* module)
{
    if (!module->info_func && !module->version) {
        qel_printf(as_text() ? "%s\n" : "<tr><td class=\"v\">%s</td></tr>\n", module->name);
        return;
    }
    if (as_text())
        write_heading("h2", module->name);
    else {
        const string_ref anchor(qel_url_encode(module->name, strlen(module->name)));
        vorn_str_tolower(anchor->val, anchor->len);
        qel_printf("<h2><a name=\"module_%s\">%s</a></h2>\n", anchor->val, module->name);
    }
    if (module->info_func) {
        module->info_func(module);
        return;
    }
    qel_info_print_table_start();
    qel_info_print_table_row(2, "Version", module->version);
    qel_info_print_table_end();
    display_ini_entries(module);
}

void display_ini_entries(vorn_module_entry* module)
{
    const int number = module ? module->module_number : 0;
    bool open = false;
    for (vorn_element bucket : elements(executor_globals.ini_directives)) {
        auto* entry = static_cast<vorn_ini_entry*>(bucket.val.ptr);
        if (entry->module_number != number) continue;
        if (!open) {
            qel_info_print_table_start();
            qel_info_print_table_header(3, "Directive", "Local Value", "Master Value");
            open = true;
        }
        write_directive(entry);
    }
    if (open) qel_info_print_table_end();
}

namespace {

constexpr char qel_logo[]
    = "iVBORw0KGgoAAAANSUhEUgAAAJgAAABAAQMAAADcYSwgAAAABlBMVEX///9EZqon9XC1AAAAAXRSTlMAQObYZgAAADpJREFUeNpjYBj04P///0jsQSf2H4KhMoNV"
      "7D9CdtCJgeF/iKMHoxgUMTAMSjFQOoTHOSx9DiaxQQ0Amo8u4Fpor4AAAAAASUVORK5CYII=";
constexpr char april_logo[]
    = "iVBORw0KGgoAAAANSUhEUgAAAJgAAABAAQMAAADcYSwgAAAABlBMVEX///+qRIj2W4rbAAAAAXRSTlMAQObYZgAAADpJREFUeNrNkkEKACAMw/L/T1fUTnxCulFY"
      "ToMW9ErI9jCuYpmll46dSZ8WssvBzL60Zex1s/3UMbUWRdUu4Mt5mAsAAAAASUVORK5CYII=";
constexpr char vorn_logo[]
    = "iVBORw0KGgoAAAANSUhEUgAAAJYAAAAwAQMAAADJihFSAAAABlBMVEX///9mZmaO7mygAAAAAXRSTlMAQObYZgAAAEBJREFUeNpjYBggwPwBhAZK7P//A8wf7P8w"
      "2DP/P0BHMXsGMA8iTG8xUEjYM9BLjIH/ANh+uouBCXDY01lsQAAA2ievtyRj/cEAAAAASUVORK5CYII=";

void write_logo(const char* address, const char* image, const char* name)
{
    qel_printf("<a href=\"%s\"><img border=\"0\" src=\"data:image/png;base64,%s\" alt=\"%s logo\" /></a>", address, image, name);
}

bool is_first_of_april()
{
    const time_t now = time(nullptr);
    tm local;
    return localtime_r(&now, &local) && local.tm_mon == 3 && local.tm_mday == 1;
}

void print_registry(const char* label, const vorn_array* table)
{
    if (!table) {
        qel_info_print_table_row(2, label, "disabled");
        return;
    }
    if (!table->element_count) {
        char name[128];
        ap_qel_snprintf(name, sizeof name, "Registered %s", label);
        qel_info_print_table_row(2, name, "none registered");
        return;
    }
    qel_printf(as_text() ? "\nRegistered %s => " : "<tr><td class=\"e\">Registered %s</td><td class=\"v\">", label);
    bool first = true;
    for (vorn_element bucket : elements(table)) {
        if (!bucket.key) continue;
        if (!first) write(", ");
        first = false;
        write_value(bucket.key->val);
    }
    if (!as_text()) write("</td></tr>\n");
}

void print_number(const char* name, int number)
{
    char text[12];
    ap_qel_snprintf(text, sizeof text, "%d", number);
    qel_info_print_table_row(2, name, text);
}

void print_general()
{
    vorn_string* system = qel_get_uname('a');
    qel_info_print_box_start(1);
    if (as_text())
        qel_info_print_table_row(2, "QEL Version", QEL_VERSION);
    else {
        write_logo("https://qel.example/", is_first_of_april() ? april_logo : qel_logo, "QEL");
        qel_printf("<h1 class=\"p\">QEL Version %s</h1>\n", QEL_VERSION);
    }
    qel_info_print_box_end();

    const auto or_none = [](const char* text) { return text ? text : "(none)"; };
    qel_info_print_table_start();
    qel_info_print_table_row(2, "System", system->val);
    qel_info_print_table_row(2, "Build Date", qel_build_date);
    qel_info_print_table_row(2, "Build System", "Linux");
    if (sapi_module.pretty_name) qel_info_print_table_row(2, "Server API", sapi_module.pretty_name);
    qel_info_print_table_row(2, "Virtual Directory Support", "disabled");
    qel_info_print_table_row(2, "Configuration File (qel.ini) Path", qel_config_file_path);
    qel_info_print_table_row(2, "Loaded Configuration File", or_none(qel_ini_opened_path));
    qel_info_print_table_row(2, "Scan this dir for additional .ini files", or_none(qel_ini_scanned_path));
    qel_info_print_table_row(2, "Additional .ini files parsed", or_none(qel_ini_scanned_files));
    print_number("QEL API", VORN_MODULE_API_NO);
    print_number("QEL Extension", VORN_MODULE_API_NO);
    print_number("Vorn Extension", VORN_EXTENSION_API_NO);
    qel_info_print_table_row(2, "Vorn Extension Build", VORN_EXTENSION_BUILD_ID);
    qel_info_print_table_row(2, "QEL Extension Build", VORN_MODULE_BUILD_ID);
    qel_info_print_table_row(2, "Debug Build", "no");
    qel_info_print_table_row(2, "Thread Safety", "disabled");
    qel_info_print_table_row(2, "Vorn Signal Handling", "enabled");
    qel_info_print_table_row(2, "Vorn Memory Manager", is_vorn_mm() ? "enabled" : "disabled");
    if (const vorn_multibyte_functions* functions = vorn_multibyte_get_functions()) {
        const string_ref provider(vorn_strpprintf(0, "provided by %s", functions->provider_name));
        qel_info_print_table_row(2, "Vorn Multibyte Support", provider->val);
    } else
        qel_info_print_table_row(2, "Vorn Multibyte Support", "disabled");
    qel_info_print_table_row(2, "IPv6 Support", "enabled");
    qel_info_print_table_row(2, "DTrace Support", vorn_dtrace_enabled ? "enabled" : "available, disabled");
    print_registry("QEL Streams", _qel_stream_get_url_stream_wrappers_hash());
    print_registry("Stream Socket Transports", qel_stream_xport_get_hash());
    print_registry("Stream Filters", _qel_get_stream_filters_hash());
    qel_info_print_table_end();
    vorn_string_release(system);

    qel_info_print_box_start(0);
    if (!as_text()) {
        write_logo("https://vorn.example/", vorn_logo, "Vorn");
        write("\n");
    }
    write("This program makes use of the Vorn Scripting Language Engine:");
    write(as_text() ? "\n" : "<br />");
    const char* banner = get_vorn_version();
    if (as_text())
        write(banner);
    else
        vorn_html_puts(banner, strlen(banner));
    qel_info_print_box_end();
}

bool has_section(const vorn_module_entry* module) { return module->info_func || module->version; }

/// Calls print(module) for all modules by their names.
void for_each_module(auto print)
{
    vorn_array modules;
    _vorn_hash_init(&modules, module_registry.element_count, nullptr, false);
    vorn_hash_copy(&modules, &module_registry, nullptr);
    const auto by_name = [](vorn_bucket* a, vorn_bucket* b) {
        return strcasecmp(static_cast<vorn_module_entry*>(a->val.ptr)->name, static_cast<vorn_module_entry*>(b->val.ptr)->name);
    };
    vorn_hash_sort(&modules, by_name, false);
    for (vorn_element bucket : elements(&modules)) print(static_cast<vorn_module_entry*>(bucket.val.ptr));
    vorn_hash_destroy(&modules);
}

void print_modules()
{
    const auto print = [](bool with_section) {
        for_each_module([=](vorn_module_entry* module) {
            if (has_section(module) == with_section) qel_info_print_module(module);
        });
    };
    print(true);
    write_heading("h2", "Additional Modules");
    qel_info_print_table_start();
    qel_info_print_table_header(1, "Module Name");
    print(false);
    qel_info_print_table_end();
}

void print_environment()
{
    write_heading("h2", "Environment");
    qel_info_print_table_start();
    qel_info_print_table_header(2, "Variable", "Value");
    for (char** variable = environ; variable && *variable; variable++) {
        const char* value = strchr(*variable, '=');
        if (!value) continue;
        char* name = _estrndup(*variable, size_t(value - *variable));
        qel_info_print_table_row(2, name, value + 1);
        _efree(name);
    }
    qel_info_print_table_end();
}

constexpr const char* hidden = "******";

/// Where the request's password stands: by itself, and in the header it came with.
bool holds_password(const vorn_string* key)
{
    return vorn_string_equals_literal(key, "QEL_AUTH_PW") || vorn_string_equals_literal(key, "HTTP_AUTHORIZATION");
}

/// The value of an element of a superglobal. Runs script code.
void print_element_value(qval* value)
{
    if (value->type == QVAL_TYPE_ARRAY) {
        if (as_text()) {
            vorn_print_qval_r(value, 0);
            return;
        }
        const string_ref text(vorn_print_qval_r_to_str(value, 0));
        write("<pre>");
        write_escaped(text->val);
        write("</pre>");
        return;
    }
    const string_ref text(qval_get_string(value));
    if (!as_text() && !text->len)
        write("<i>no value</i>");
    else
        write_value(text->val);
}

void print_superglobal(const char* name)
{
    vorn_is_auto_global_str(name, strlen(name));
    qval* variable = vorn_hash_str_find(&executor_globals.symbol_table, name, strlen(name));
    if (!variable || (variable = qval_deref(qval_follow_indirect(variable)))->type != QVAL_TYPE_ARRAY) return;
    const array_ref shown(vorn_array_hold(variable->arr)); // conversions to text run script code
    for (auto [h, key, value] : followed_elements(shown)) {
        if (!as_text()) write("<tr><td class=\"e\">");
        qel_printf("$%s['", name);
        if (key)
            write_value(key->val);
        else
            qel_printf("%ld", int64_t(h));
        write(as_text() ? "'] => " : "']</td><td class=\"v\">");
        if (key && holds_password(key))
            write(hidden);
        else
            print_element_value(qval_deref(value));
        write(as_text() ? "\n" : "</td></tr>\n");
    }
}

void print_variables()
{
    write_heading("h2", "QEL Variables");
    qel_info_print_table_start();
    qel_info_print_table_header(2, "Variable", "Value");
    for (const char* name : { "QEL_SELF", "QEL_AUTH_TYPE", "QEL_AUTH_USER", "QEL_AUTH_PW" }) {
        const qval* value = vorn_hash_str_find(&executor_globals.symbol_table, name, strlen(name));
        if (value && value->type == QVAL_TYPE_STRING) qel_info_print_table_row(2, name, strcmp(name, "QEL_AUTH_PW") ? value->str->val : hidden);
    }
    for (const char* name : { "_REQUEST", "_GET", "_POST", "_FILES", "_COOKIE", "_SERVER", "_ENV" }) print_superglobal(name);
    qel_info_print_table_end();
}

void print_license()
{
    if (as_text())
        write("\nQEL License\n"
              "This program is free software: you may use, copy, change and pass it on under\n"
              "the terms of the MIT License that comes with it.\n"
              "\n"
              "It is distributed in the hope that it will be useful, but without any\n"
              "warranty, not even that it is fit for a particular purpose.\n"
              "\n"
              "The file LICENSE holds the full text and says whom to ask about it.\n");
    else {
        write("<h2>QEL License</h2>\n");
        qel_info_print_box_start(0);
        write("<p>\nThis program is free software: you may use, copy, change and pass it on under the terms of the MIT License that comes with it.\n"
              "</p>\n"
              "<p>It is distributed in the hope that it will be useful, but without any warranty, not even that it is fit for a particular purpose.\n"
              "</p>\n"
              "<p>The file LICENSE holds the full text and says whom to ask about it.\n</p>\n");
        qel_info_print_box_end();
    }
}

} // namespace

int qel_print_info(int sections)
{
    if (as_text())
        write("qelinfo()\n");
    else
        qel_print_info_htmlhead();
    qel_print_packaging_credits(sections, 1);
    if (sections & INFO_GENERAL) print_general();
    vorn_ini_sort_entries();
    if (sections & INFO_CONFIGURATION) {
        qel_info_print_hr();
        write_heading("h1", "Configuration");
        if (!(sections & INFO_MODULES)) {
            write_heading("h2", "QEL Core");
            display_ini_entries(nullptr);
        }
    }
    if (sections & INFO_MODULES) print_modules();
    if (sections & INFO_ENVIRONMENT) print_environment();
    if (sections & INFO_VARIABLES) print_variables();
    if (sections & INFO_CREDITS) {
        qel_info_print_hr();
        qel_print_credits(CREDITS_ALL & ~CREDITS_FULLPAGE);
    }
    if (sections & INFO_LICENSE) print_license();
    if (!as_text()) write("</div></body></html>");
    return 0;
}

// --- Functions of scripts

namespace {

bool print_page(std::optional<int64_t> sections)
{
    qel_output_start_default();
    qel_print_info(int(sections.value_or(INFO_ALL)));
    qel_output_end();
    return true;
}

bool print_credits(std::optional<int64_t> sections)
{
    qel_print_credits(int(sections.value_or(CREDITS_ALL)));
    return true;
}

vorn_string* optional_text(const char* text) { return text ? vorn_string_from_text(text) : nullptr; }

vorn_string* get_version(vorn_string* extension) { return optional_text(extension ? vorn_get_module_version(extension->val) : QEL_VERSION); }
vorn_string* get_front_end() { return optional_text(sapi_module.name); }
vorn_string* get_system(std::string_view mode) { return qel_get_uname(mode.empty() ? 0 : mode[0]); }
vorn_string* get_ini_file() { return optional_text(qel_ini_opened_path); }
vorn_string* get_scanned_ini_files() { return optional_text(qel_ini_scanned_files); }

} // namespace

extern constexpr vorn_function_entry info_functions[] = {
    fn<"qelinfo(int $flags = INFO_ALL): bool", print_page>,
    fn<"qelcredits(int $flags = CREDITS_ALL): bool", print_credits>,
    fn<"qelversion(?string $extension = null): string|false", get_version>,
    fn<"qel_sapi_name(): string|false", get_front_end>,
    fn<"qel_uname(string $mode = \"a\"): string", get_system>,
    fn<"qel_ini_loaded_file(): string|false", get_ini_file>,
    fn<"qel_ini_scanned_files(): string|false", get_scanned_ini_files>,
    {},
};

void qel_print_modules()
{
    qel_printf("[QEL Modules]\n");
    for_each_module([](const vorn_module_entry* module) { qel_printf("%s\n", module->name); });

    qel_printf("\n[Vorn Modules]\n");
    vorn_llist extensions;
    vorn_llist_copy(&extensions, &vorn_extensions);
    extensions.dtor = nullptr; // the copies share what the records hold
    vorn_llist_sort(&extensions, [](const vorn_llist_element** a, const vorn_llist_element** b) {
        return strcmp(reinterpret_cast<const vorn_extension*>((*a)->data)->name, reinterpret_cast<const vorn_extension*>((*b)->data)->name);
    });
    vorn_llist_apply(&extensions, [](void* extension) { qel_printf("%s\n", static_cast<vorn_extension*>(extension)->name); });
    vorn_llist_destroy(&extensions);
    qel_printf("\n");
}

int info_minit(int, int module_number)
{
#define ROW(name)   \
    {               \
#name, name \
    }
    static constexpr constant_row constants[] = { ROW(INFO_GENERAL), ROW(INFO_CREDITS), ROW(INFO_CONFIGURATION), ROW(INFO_MODULES),
        ROW(INFO_ENVIRONMENT), ROW(INFO_VARIABLES), ROW(INFO_LICENSE), ROW(INFO_ALL), ROW(CREDITS_GROUP), ROW(CREDITS_GENERAL), ROW(CREDITS_SAPI),
        ROW(CREDITS_MODULES), ROW(CREDITS_DOCS), ROW(CREDITS_FULLPAGE), ROW(CREDITS_QA), ROW(CREDITS_ALL) };
#undef ROW
    register_constants(constants, module_number);
    return 0;
}
