/* get_browser(): finds the section of a browser-capability file whose name, a pattern with * and ?, fits the browser best.

   The server's file is read when the program starts. A folder can have another one: that is read when a request first asks, and dropped
   with it. Such files have 100,000 patterns, so a pattern must fail early, and equal texts are kept once. */
#include "ext/standard/http/browsers.h"

#include <errno.h>
#include <limits.h>
#include <stdio.h>
#include <string.h>

#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "Vorn/api/builders.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/paths.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/language/ini.h"
#include "Vorn/language/source.h"
#include "ext/standard/core/core.h"
#include "ext/standard/strings/strings.h"
#include "main/errors.h"
#include "main/services.h"

namespace {

using std::string_view;

struct property {
    const std::string *key, *value;
};

struct section {
    const std::string *pattern, *parent;
    uint32_t first_property, end_of_properties;
    uint32_t literals; // characters of the pattern that are no wildcards
    uint32_t last_call; // the one that has added its properties last
};

/// In system memory, since it can outlive requests; the static pointers below own it.
struct browser_data {
    std::unordered_set<std::string> texts;
    std::vector<section> sections;
    std::unordered_map<string_view, uint32_t> by_pattern;
    std::vector<property> properties;
    section* current = nullptr;
    uint32_t calls = 0;

    const std::string* keep(string_view text) { return &*texts.emplace(text).first; }
};

browser_data *of_server, *of_folder;
char folder_file[PATH_MAX];

bool is_wildcard(char c) { return c == '*' || c == '?'; }

// --- Reading

void open_section(browser_data& data, string_view name)
{
    if (name.size() > UINT16_MAX) {
        data.current = nullptr; // its properties are skipped as well
        qel_error_docref(nullptr, E_WARNING, "Skipping excessively long pattern of length %zd", name.size());
        return;
    }
    section found = { data.keep(name), nullptr, uint32_t(data.properties.size()), uint32_t(data.properties.size()), 0, 0 };
    for (const char c : name) found.literals += !is_wildcard(c);
    const auto [place, is_new] = data.by_pattern.emplace(*found.pattern, uint32_t(data.sections.size()));
    if (is_new) data.sections.emplace_back();
    data.current = &data.sections[place->second];
    *data.current = found;
}

string_view normal_value(string_view value)
{
    for (const char* yes : { "on", "yes", "true" })
        if (equal_ci(value, yes)) return "1";
    for (const char* no : { "no", "off", "none", "false" })
        if (equal_ci(value, no)) return "";
    return value;
}

void take_entry(qval* key, qval* value, qval*, int type, void* argument)
{
    auto& data = *static_cast<browser_data*>(argument);
    const string_view name = { key->str->val, key->str->len };
    if (type == VORN_INI_PARSER_SECTION) return open_section(data, name);
    if (type != VORN_INI_PARSER_ENTRY || !data.current || !value || value->type != QVAL_TYPE_STRING) return;
    const std::string* text = data.keep(normal_value({ value->str->val, value->str->len }));
    if (equal_ci(name, "parent")) {
        if (equal_ci(*text, *data.current->pattern))
            vorn_error(E_CORE_ERROR, "Invalid browscap ini file: 'Parent' value cannot be same as the section name: %s (in file %s)",
                data.current->pattern->c_str(), vorn_ini_string("browscap", strlen("browscap"), 0));
        else
            data.current->parent = text;
        return;
    }
    std::string lower(name);
    vorn_str_tolower(lower.data(), lower.size());
    data.properties.push_back({ data.keep(lower), text });
    data.current->end_of_properties = uint32_t(data.properties.size());
}

void drop(browser_data*& data)
{
    delete data;
    data = nullptr;
}

bool load(const char* path, browser_data*& data)
{
    FILE* file = fopen(path, "re");
    if (!file) {
        vorn_error(E_CORE_WARNING, "Cannot open \"%s\" for reading", path);
        return false;
    }
    data = new browser_data;
    on_bailout forget([&] { drop(data); });
    vorn_file_handle handle;
    vorn_stream_init_fp(&handle, file, path);
    vorn_parse_ini_file(&handle, true, VORN_INI_SCANNER_RAW, take_entry, data);
    data->current = nullptr;
    return true;
}

// --- Finding

/// Does the pattern, in any letter case, fit the whole text, which is in lower case?
bool fits(string_view pattern, string_view text)
{
    size_t p = 0, t = 0, retry_pattern = string_view::npos, retry_text = 0;
    while (t < text.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            retry_pattern = ++p;
            retry_text = t;
        } else if (p < pattern.size() && (pattern[p] == '?' || vorn_tolower_ascii(pattern[p]) == text[t])) {
            p++;
            t++;
        } else if (retry_pattern != string_view::npos) {
            // The last star takes one character more.
            p = retry_pattern;
            t = ++retry_text;
        } else
            return false;
    }
    while (p < pattern.size() && pattern[p] == '*') p++;
    return p == pattern.size();
}

section* find_section(browser_data& data, string_view name)
{
    const auto found = data.by_pattern.find(name);
    return found == data.by_pattern.end() ? nullptr : &data.sections[found->second];
}

section* find_browser(browser_data& data, string_view agent)
{
    if (section* exact = find_section(data, agent)) return exact;
    section* best = nullptr;
    for (section& section : data.sections) {
        // Without wildcards: beats whatever else fits.
        const bool is_name = section.literals == agent.size() && section.literals == section.pattern->size();
        if (section.literals > agent.size() || (best && !is_name && section.literals <= best->literals) || !fits(*section.pattern, agent)) continue;
        best = &section;
        if (is_name) break;
    }
    return best ? best : find_section(data, "Default Browser Capability Settings");
}

// --- The answer

void add(vorn_array* result, const char* key, size_t length, string_view value)
{
    if (vorn_symtable_str_find(result, key, length)) return;
    qval text;
    qval_set_string(&text, vorn_string_init(value.data(), value.size(), false));
    vorn_symtable_str_update(result, key, length, &text);
}

/// The pattern as a regular expression.
vorn_string* expression_of(string_view pattern)
{
    smart_str text = {};
    smart_str_appends(&text, "~^");
    for (const char c : pattern) {
        if (c == '*') smart_str_appendc(&text, '.');
        if (strchr("()+.\\~", c)) smart_str_appendc(&text, '\\');
        smart_str_appendc(&text, c == '?' ? '.' : vorn_tolower_ascii(c));
    }
    smart_str_appends(&text, "$~");
    return smart_str_extract(&text);
}

/// What is there already stays, so that a section has the last word about its parents.
void add_section(vorn_array* result, const browser_data& data, const section& section)
{
    add(result, "browser_name_regex", strlen("browser_name_regex"), string_ref(expression_of(*section.pattern)).view());
    add(result, "browser_name_pattern", strlen("browser_name_pattern"), *section.pattern);
    if (section.parent) add(result, "parent", strlen("parent"), *section.parent);
    for (uint32_t i = section.first_property; i < section.end_of_properties; i++) {
        const property& property = data.properties[i];
        add(result, property.key->c_str(), property.key->size(), *property.value);
    }
}

/// The request's own word about its browser.
const vorn_string* requesting_agent()
{
    const qval* agent = qel_server_variable("HTTP_USER_AGENT");
    return agent && agent->type == QVAL_TYPE_STRING ? agent->str : nullptr;
}

void get_browser(vorn_string* user_agent, bool return_array, qval* return_value)
{
    qval_set_bool(return_value, false);
    if (*folder_file && !of_folder && !load(folder_file, of_folder)) return;
    browser_data* data = *folder_file ? of_folder : of_server;
    if (!data) return qel_error_docref(nullptr, E_WARNING, "browscap ini directive not set");
    const vorn_string* given = user_agent ? user_agent : requesting_agent();
    if (!given) return qel_error_docref(nullptr, E_WARNING, "HTTP_USER_AGENT variable is not set, cannot determine user agent name");

    char* agent = vorn_str_tolower_dup(given->val, given->len);
    section* section = find_browser(*data, { agent, given->len });
    _efree(agent);
    if (!section) return;
    qval result;
    qval_set_new_array(&result, 64);
    // Parents can lead back to where they began.
    for (const uint32_t call = ++data->calls; section && section->last_call != call;) {
        section->last_call = call;
        add_section(result.arr, *data, *section);
        section = section->parent ? find_section(*data, *section->parent) : nullptr;
    }
    if (return_array)
        *return_value = result;
    else
        object_and_properties_init(return_value, vorn_standard_class_def, result.arr);
}

} // namespace

int qel_on_browscap(vorn_ini_entry*, vorn_string* value, void*, void*, void*, int stage)
{
    if (stage == VORN_INI_STAGE_ACTIVATE) {
        drop(of_folder);
        return value && tsrm_realpath(value->val, folder_file) ? 0 : -1;
    }
    return stage == VORN_INI_STAGE_RUNTIME || stage == VORN_INI_STAGE_PERDIR_FILE ? -1 : 0;
}

int browscap_minit(int, int)
{
    const char* path = vorn_ini_string("browscap", strlen("browscap"), 0);
    return !path || !*path || load(path, of_server) ? 0 : -1;
}

int browscap_rshutdown(int, int)
{
    drop(of_folder);
    *folder_file = 0;
    return 0;
}

int browscap_mshutdown(int, int)
{
    drop(of_server);
    return 0;
}

extern constexpr vorn_function_entry browser_functions[] = {
    fn<"get_browser(?string $user_agent = null, bool $return_array = false): object|array|false", get_browser>,
    {},
};
