/* The output rewriter: a scanner that copies HTML as it comes and changes what the directives name.

   The page arrives in pieces that can end anywhere. So a token is only taken when the byte behind it is there; what is left waits for the
   next piece, or goes out as it is when the page is flushed. */
#include "ext/standard/http/url_rewriter.h"

#include <string.h>

#include <string_view>

#include "Vorn/api/ini.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/smart_str.h"
#include "ext/standard/core/core.h"
#include "ext/standard/strings/html.h"
#include "ext/standard/strings/strings.h"
#include "main/globals.h"
#include "main/output.h"
#include "main/url.h"

namespace {

using std::string_view;

string_view view(const smart_str& text) { return text.s ? string_view(text.s->val, text.s->len) : string_view(); }
void append(smart_str* to, string_view text)
{
    if (!text.empty()) smart_str_appendl(to, text.data(), text.size());
}
void assign(smart_str* to, string_view text)
{
    if (to->s) to->s->len = 0;
    append(to, text);
}
string_view separator() { return core_globals.arg_separator_output; }

// --- Directives: lists with commas, looked through when they are needed

struct settings {
    char* tags; // "a=href,form=": the attribute that holds the URL; without one the tag only gets hidden fields
    char* hosts;
};
settings script_settings, session_settings;

/// The next item; false at the end.
bool next_item(string_view* list, string_view* item)
{
    if (list->empty()) return false;
    *item = list->substr(0, list->find(','));
    list->remove_prefix(item->size() == list->size() ? item->size() : item->size() + 1);
    return true;
}

bool find_tag(const settings& settings, string_view tag, string_view* attribute)
{
    string_view list = settings.tags ? settings.tags : "", item;
    while (next_item(&list, &item)) {
        const size_t equals = item.find('=');
        if (equals == string_view::npos || !equal_ci(item.substr(0, equals), tag)) continue;
        *attribute = item.substr(equals + 1);
        return true;
    }
    return false;
}

bool has_host(const settings& settings, string_view host)
{
    string_view list = settings.hosts ? settings.hosts : "", item;
    while (next_item(&list, &item))
        if (!item.empty() && equal_ci(item, host)) return true;
    return false;
}

// --- URLs

struct parsed_url {
    qel_url* url;
    explicit parsed_url(string_view text)
        : url(qel_url_parse_ex(text.data(), text.size()))
    {
    }
    ~parsed_url()
    {
        if (url) qel_url_free(url);
    }
    parsed_url(const parsed_url&) = delete;
    qel_url* operator->() const { return url; }
    bool is_web() const { return !url->scheme || equal_ci(view(url->scheme), "http") || equal_ci(view(url->scheme), "https"); }
};

/// The URL with more variables; as it is when it leads elsewhere. Hosts that may see the variables are listed for the session.
void append_url(smart_str* out, string_view text, string_view query)
{
    const parsed_url url(text);
    if (!url.url || (url->fragment && text.starts_with('#')) || !url.is_web() || (url->host && !has_host(session_settings, view(url->host))))
        return append(out, text);
    if (!url->path && !url->query && !url->fragment) {
        append(out, text);
        append(out, "/?");
        return append(out, query);
    }
    if (url->scheme) {
        append(out, view(url->scheme));
        append(out, "://");
    } else if (text.starts_with("//"))
        append(out, "//");
    if (url->user) {
        append(out, view(url->user));
        if (url->pass) {
            append(out, ":");
            append(out, view(url->pass));
        }
        append(out, "@");
    }
    append(out, view(url->host));
    if (url->port) {
        append(out, ":");
        smart_str_append_long(out, url->port);
    }
    append(out, view(url->path));
    append(out, "?");
    if (url->query) {
        append(out, view(url->query));
        append(out, separator());
    }
    append(out, query);
    if (url->fragment) {
        append(out, "#");
        append(out, view(url->fragment));
    }
}

/// The host that the request came to, without its port.
string_view requested_host()
{
    const qval* host = qel_server_variable("HTTP_HOST");
    if (!host || host->type != QVAL_TYPE_STRING) return {};
    const string_view name = view(host->str);
    return name.substr(0, name.find(':'));
}

// --- The rewriter

/// What a name or value is in a URL and in an attribute.
struct encoded {
    string_ref for_url, for_html;
    encoded(string_view text, bool encode)
        : for_url(encode ? qel_raw_url_encode(text.data(), text.size()) : vorn_string_init(text.data(), text.size(), false))
        , for_html(encode ? qel_escape_html_entities_ex(
                       reinterpret_cast<const unsigned char*>(text.data()), text.size(), 0, ENT_QUOTES | ENT_SUBSTITUTE, nullptr, false, true)
                          : vorn_string_hold(for_url))
    {
    }
};

constexpr string_view field_start = "<input type=\"hidden\" name=\"", field_middle = "\" value=\"", field_end = "\" />";

using ascii::is_letter;
constexpr bool is_gap(char c) { return c == ' ' || (c >= '\t' && c <= '\r' && c != '\f'); }

class rewriter {
public:
    explicit rewriter(const settings& settings)
        : settings(settings)
    {
    }

    void add(string_view name, string_view value, bool encode, qel_output_handler_legacy_func handler);
    int remove(string_view name, bool encode);
    void remove_all();
    void process(string_view input, int mode, char** output, size_t* output_length);
    void forget();

private:
    enum state { in_text, at_tag, between_attributes, at_attribute, before_value, at_value };

    const struct settings& settings;
    bool started = false; // the output handler runs, until the request ends
    smart_str query = {}, fields = {}; // the variables, for URLs and for forms
    smart_str pending = {}; // input that ended within a token
    state now = in_text;
    smart_str tag = {}, attribute = {}, wanted_attribute = {};
    smart_str action = {}; // where the form leads; empty: to this page
    smart_str out = {};

    bool scan(const char*& at, const char* end);
    /// Copies what the scanner has passed.
    void copy(const char*& from, const char* to)
    {
        append(&out, { from, size_t(to - from) });
        from = to;
    }
    bool is_form() const { return view(tag) == "form"; }
    void take_tag(string_view name);
    void take_value(string_view value, string_view quote);
    void end_tag();
    bool may_post_to_action() const;
};

void rewriter::add(string_view name, string_view value, bool encode, qel_output_handler_legacy_func handler)
{
    if (!started) {
        now = in_text;
        started = true;
        qel_output_start_internal("URL-Rewriter", strlen("URL-Rewriter"), handler, 0, QEL_OUTPUT_HANDLER_STDFLAGS);
    }
    const encoded encoded_name(name, encode), encoded_value(value, encode);
    if (smart_str_length(&query)) append(&query, separator());
    append(&query, view(encoded_name.for_url));
    append(&query, "=");
    append(&query, view(encoded_value.for_url));
    append(&fields, field_start);
    append(&fields, view(encoded_name.for_html));
    append(&fields, field_middle);
    append(&fields, view(encoded_value.for_html));
    append(&fields, field_end);
}

void rewriter::remove_all()
{
    assign(&query, {});
    assign(&fields, {});
}

void cut(smart_str* text, size_t from, size_t to)
{
    vorn_string* string = text->s;
    memmove(string->val + from, string->val + to, string->len - to);
    string->len -= to - from;
}

int rewriter::remove(string_view name, bool encode)
{
    if (!smart_str_length(&query)) return 0;
    const encoded encoded_name(name, encode);
    // A variable begins the text or follows a separator: "b=" must not be found in "ab=1".
    smart_str key = {};
    append(&key, view(encoded_name.for_url));
    append(&key, "=");
    const string_view text = view(query), wanted = view(key), between = separator();
    size_t start = 0;
    while (!text.substr(start).starts_with(wanted)) {
        start = text.find(between, start);
        if (start == string_view::npos) break;
        start += between.size();
    }
    smart_str_free(&key);
    if (start == string_view::npos) return -1;
    size_t end = text.find(between, start);
    if (end != string_view::npos)
        end += between.size();
    else {
        end = text.size();
        if (start) start -= between.size();
    }
    cut(&query, start, end);

    append(&key, field_start);
    append(&key, view(encoded_name.for_html));
    append(&key, field_middle);
    const size_t field = view(fields).find(view(key));
    const size_t field_stop = field == string_view::npos ? field : view(fields).find('>', field + smart_str_length(&key));
    smart_str_free(&key);
    if (field_stop == string_view::npos) {
        remove_all();
        return -1;
    }
    cut(&fields, field, field_stop + 1);
    return 0;
}

void rewriter::take_tag(string_view name)
{
    assign(&tag, name);
    for (size_t i = 0; i < tag.s->len; i++)
        if (is_letter(tag.s->val[i])) tag.s->val[i] |= 0x20;
    string_view wanted;
    now = find_tag(settings, view(tag), &wanted) ? between_attributes : in_text;
    assign(&wanted_attribute, wanted);
    if (is_form()) assign(&action, {});
}

void rewriter::take_value(string_view value, string_view quote)
{
    if (is_form() && equal_ci(view(attribute), "action")) assign(&action, value);
    append(&out, quote);
    if (equal_ci(view(attribute), view(wanted_attribute)))
        append_url(&out, value, view(query));
    else
        append(&out, value);
    append(&out, quote);
}

bool rewriter::may_post_to_action() const
{
    if (!smart_str_length(&action)) return true;
    const parsed_url url(view(action));
    if (!url.url || !url.is_web()) return false;
    if (!url->host) return true;
    if ((!settings.hosts || !*settings.hosts) && equal_ci(view(url->host), requested_host())) return true;
    return has_host(settings, view(url->host));
}

void rewriter::end_tag()
{
    if (is_form() && may_post_to_action()) append(&out, view(fields));
    now = in_text;
}

/// One step. False when it takes bytes that are not there yet.
bool rewriter::scan(const char*& at, const char* end)
{
    const auto run = [end](const char* from, auto&& belongs) {
        while (from < end && belongs(*from)) from++;
        return from;
    };
    const char* stop;
    switch (now) {
    case in_text:
        if (*at == '<') {
            copy(at, at + 1);
            now = at_tag;
            return true;
        }
        stop = run(at, [](char c) { return c != '<'; });
        if (stop == end) return false;
        copy(at, stop);
        return true;

    case at_tag:
        stop = run(at, [](char c) { return is_letter(c) || c == ':'; });
        if (stop == end) return false;
        if (stop == at) {
            stop++;
            now = in_text;
        } else
            take_tag({ at, size_t(stop - at) });
        copy(at, stop);
        return true;

    case between_attributes:
        if (*at == '/' && end - at < 2) return false;
        if (is_gap(*at)) {
            stop = run(at, is_gap);
            if (stop == end) return false;
            copy(at, stop);
        } else if (is_letter(*at))
            now = at_attribute;
        else {
            const bool closes = *at == '>' || (at[0] == '/' && at[1] == '>');
            copy(at, at + (*at == '/' && closes ? 2 : 1));
            if (closes)
                end_tag();
            else
                now = in_text;
        }
        return true;

    case at_attribute:
        stop = run(at, [](char c) { return is_letter(c) || c == '-'; });
        if (stop == end) return false;
        assign(&attribute, { at, size_t(stop - at) });
        copy(at, stop);
        now = before_value;
        return true;

    case before_value:
        stop = run(at, [](char c) { return c == ' '; });
        if (stop == end) return false;
        now = between_attributes;
        if (*stop != '=') return true;
        stop = run(stop + 1, [](char c) { return c == ' '; });
        if (stop == end) {
            now = before_value;
            return false;
        }
        copy(at, stop);
        now = at_value;
        return true;

    case at_value:
        if (const char quote = *at; quote == '"' || quote == '\'') {
            stop = run(at + 1, [quote](char c) { return c != quote && c != '>'; });
            if (stop == end) return false;
            if (*stop == quote) {
                take_value({ at + 1, size_t(stop - at - 1) }, { at, 1 });
                at = stop + 1;
            } else
                copy(at, at + 1);
        } else {
            stop = run(at, [](char c) { return c != '\t' && c != '\n' && c != '\r' && c != ' ' && c != '"' && c != '\'' && c != '>'; });
            if (stop == end) return false;
            if (stop > at) {
                take_value({ at, size_t(stop - at) }, {});
                at = stop;
            } else
                copy(at, at + 1);
        }
        now = between_attributes;
        return true;
    }
    return true;
}

void rewriter::process(string_view input, int mode, char** output, size_t* output_length)
{
    if (mode & QEL_OUTPUT_HANDLER_CLEAN) {
        // Nobody is to see this, nor what it ends with.
        smart_str_free(&pending);
        *output = _estrndup("", *output_length = 0);
        return;
    }
    append(&pending, input);
    const bool has_variables = smart_str_length(&query) != 0, ends = mode & (QEL_OUTPUT_HANDLER_FLUSH | QEL_OUTPUT_HANDLER_FINAL);
    const char *at = pending.s ? pending.s->val : nullptr, *end = at + smart_str_length(&pending);
    while (has_variables && at < end && scan(at, end)) { }
    if (!has_variables || ends) copy(at, end);
    if (pending.s) cut(&pending, 0, size_t(at - pending.s->val));
    *output_length = smart_str_length(&out);
    *output = _estrndup(out.s ? out.s->val : "", *output_length);
    smart_str_free(&out);
}

void rewriter::forget()
{
    for (smart_str* text : { &query, &fields, &pending, &tag, &attribute, &wanted_attribute, &action, &out }) smart_str_free(text);
    started = false;
}

rewriter of_script(script_settings), of_session(session_settings);

template <rewriter& Rewriter> void handle_output(char* input, size_t length, char** output, size_t* output_length, int mode)
{
    Rewriter.process({ input, length }, mode, output, output_length);
}

const vorn_ini_entry_def directives[] = {
    VORN_INI_FIELD("session.trans_sid_tags", "a=href,area=href,frame=src,form=", VORN_INI_ALL, OnUpdateString, tags, session_settings),
    VORN_INI_FIELD("session.trans_sid_hosts", "", VORN_INI_ALL, OnUpdateString, hosts, session_settings),
    VORN_INI_FIELD("url_rewriter.tags", "form=", VORN_INI_ALL, OnUpdateString, tags, script_settings),
    VORN_INI_FIELD("url_rewriter.hosts", "", VORN_INI_ALL, OnUpdateString, hosts, script_settings),
    {},
};

} // namespace

int qel_url_scanner_add_var(const char* name, size_t name_length, const char* value, size_t value_length, int encode)
{
    of_script.add({ name, name_length }, { value, value_length }, encode != 0, handle_output<of_script>);
    return 0;
}
int qel_url_scanner_add_session_var(const char* name, size_t name_length, const char* value, size_t value_length, int encode)
{
    of_session.add({ name, name_length }, { value, value_length }, encode != 0, handle_output<of_session>);
    return 0;
}

int qel_url_scanner_reset_vars()
{
    of_script.remove_all();
    return 0;
}
int qel_url_scanner_reset_session_vars()
{
    of_session.remove_all();
    return 0;
}

int qel_url_scanner_reset_var(vorn_string* name, int encode) { return of_script.remove(view(name), encode != 0); }
int qel_url_scanner_reset_session_var(vorn_string* name, int encode) { return of_session.remove(view(name), encode != 0); }

char* qel_url_scanner_adapt_single_url(const char* url, size_t url_length, const char* name, const char* value, size_t* new_length, int encode)
{
    const encoded encoded_name(name, encode != 0), encoded_value(value, encode != 0);
    smart_str query = {}, out = {};
    append(&query, view(encoded_name.for_url));
    append(&query, "=");
    append(&query, view(encoded_value.for_url));
    append_url(&out, { url, url_length }, view(query));
    const string_view text = view(out);
    char* result = _estrndup(text.empty() ? "" : text.data(), text.size());
    if (new_length) *new_length = text.size();
    smart_str_free(&query);
    smart_str_free(&out);
    return result;
}

// --- Hooks

int url_rewriter_minit(int, int module_number) { return vorn_register_ini_entries(directives, module_number); }

/// What a request that ended badly has left is gone with its memory.
int url_rewriter_rinit(int, int)
{
    new (&of_script) rewriter(script_settings);
    new (&of_session) rewriter(session_settings);
    return 0;
}

int url_rewriter_rshutdown(int, int)
{
    of_session.forget();
    of_script.forget();
    return 0;
}
