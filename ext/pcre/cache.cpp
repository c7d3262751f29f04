/* From the text of a pattern to its compiled form, which stays in a cache.

   The command line keeps its patterns for one request: the cache and its keys lie on the request heap. A server keeps them as long as the
   process, in system memory. The compiled code itself always lies in system memory. Entries are removed when there are too many of them or they
   take too much memory, the oldest first, except those in use: visitors can make patterns of what they type, and each is ten times its text.
   A pattern means something else in another locale, so the name of the locale is part of the key.
   Traps: a warning runs script code, which can compile patterns itself. So nothing is added to the table after one. */
#include "ext/pcre/cache.h"

#include <string>

#include "Vorn/base/characters.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "ext/pcre/matching.h"
#include "ext/standard/basic_globals.h"
#include "main/errors.h"
#include "main/sapi.h"

pcre_globals_record pcre_globals;

namespace {

enum : uint32_t { MOST_ENTRIES = 4096, REMOVED_AT_ONCE = 512, SHARED_PAIRS = 32, JIT_STACK_START = 32 * 1024, JIT_STACK_LIMIT = 192 * 1024 };
constexpr size_t most_memory = 32 << 20, memory_freed_at_once = 8 << 20;

pcre2_general_context* general_context;
pcre2_compile_context* compile_context;
pcre2_match_context* match_context;
pcre2_jit_stack* jit_stack;
pcre2_match_data* shared_match_data;
bool shared_match_data_busy;
vorn_array locale_tables; // locale => character tables
size_t cached_memory; // of all compiled patterns

void* allocate_from_system(size_t size, void*) { return __vorn_malloc(size); }
void free_to_system(void* block, void*) { free(block); }
void* allocate_from_request(size_t size, void*) { return _emalloc(size); }
void free_to_request(void* block, void*)
{
    if (block) _efree(block);
}

size_t memory_of(const pcre2_code* code)
{
    size_t interpreted = 0, native = 0;
    pcre2_pattern_info(code, PCRE2_INFO_SIZE, &interpreted);
    pcre2_pattern_info(code, PCRE2_INFO_JITSIZE, &native);
    return interpreted + native;
}

void destroy_entry(qval* cell)
{
    auto* entry = static_cast<pcre_cache_entry*>(cell->ptr);
    cached_memory -= memory_of(entry->re);
    pcre2_code_free(entry->re);
    vorn_pefree(entry, !pcre_globals.cache_per_request);
}
void destroy_tables(qval* cell) { pcre2_maketables_free(general_context, static_cast<const uint8_t*>(cell->ptr)); }

// --- Compiling

/// Null, for the caller to return.
VORN_FORMAT(1, 2) pcre_cache_entry* refuse(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    qel_verror(nullptr, "", E_WARNING, format, arguments);
    va_end(arguments);
    pcre_globals.error_code = PREG_INTERNAL_ERROR;
    return nullptr;
}

struct pattern_text {
    const char *body, *end_of_body;
    uint32_t options;
};

bool read_modifiers(const char* at, const char* end, uint32_t* options)
{
    bool wants_evaluation = false;
    for (; at < end; at++) switch (*at) {
        case 'i': *options |= PCRE2_CASELESS; break;
        case 'm': *options |= PCRE2_MULTILINE; break;
        case 's': *options |= PCRE2_DOTALL; break;
        case 'x': *options |= PCRE2_EXTENDED; break;
        case 'A': *options |= PCRE2_ANCHORED; break;
        case 'D': *options |= PCRE2_DOLLAR_ENDONLY; break;
        case 'U': *options |= PCRE2_UNGREEDY; break;
        case 'u': *options |= PCRE2_UTF | PCRE2_UCP; break;
        case 'J': *options |= PCRE2_DUPNAMES; break;
        case 'e': wants_evaluation = true; break;
        case 'S':
        case 'X':
        case ' ':
        case '\n':
        case '\r': break;
        case '\0': return refuse("Null byte in regex");
        default: return refuse("Unknown modifier '%c'", *at);
        }
    return !wants_evaluation || refuse("The /e modifier is no longer supported, use preg_replace_callback instead");
}

/// Takes the text apart; false after a warning.
bool read_pattern(const vorn_string* text, pattern_text* result)
{
    const char *at = text->val, *end = text->val + text->len;
    while (ascii::is_space(*at)) at++;
    const char opening = *at;
    if (!opening) return refuse(at < end ? "Null byte in regex" : "Empty regular expression");
    if (ascii::is_alphanumeric(opening) || opening == '\\') return refuse("Delimiter must not be alphanumeric or backslash");
    const char* const brackets = strchr("([{<", opening);
    const char closing = brackets ? ")]}>"[brackets - "([{<"] : opening;
    const char* body = ++at;
    for (int level = 1; *at; at++) {
        if (*at == '\\' && at[1])
            at++;
        else if (*at == closing && --level == 0)
            break;
        else if (*at == opening)
            level++;
    }
    if (!*at) {
        if (at < end) return refuse("Null byte in regex");
        return brackets ? refuse("No ending matching delimiter '%c' found", closing) : refuse("No ending delimiter '%c' found", closing);
    }
    *result = { body, at, 0 };
    return read_modifiers(at + 1, end, &result->options);
}

/// Null after a warning.
const uint8_t* tables_of_locale(const vorn_string* name)
{
    if (auto* tables = vorn_hash_str_find_ptr(&locale_tables, name->val, name->len)) return static_cast<const uint8_t*>(tables);
    const uint8_t* tables = pcre2_maketables(general_context);
    if (!tables) {
        refuse("Failed to generate locale character tables");
        return nullptr;
    }
    vorn_string* key = vorn_string_init(name->val, name->len, true);
    vorn_hash_add_ptr(&locale_tables, key, const_cast<uint8_t*>(tables));
    vorn_string_release(key);
    return tables;
}

const char* message_of(int error, char (&buffer)[128])
{
    pcre2_get_error_message(error, reinterpret_cast<unsigned char*>(buffer), sizeof buffer);
    return buffer;
}

/// False after a warning.
bool compile(const pattern_text& pattern, const vorn_string* locale, pcre_cache_entry* entry)
{
    const uint8_t* tables = nullptr;
    if (locale && !(tables = tables_of_locale(locale))) return false;
    pcre2_set_character_tables(compile_context, tables);
    int error;
    size_t error_offset;
    entry->re = pcre2_compile(reinterpret_cast<const unsigned char*>(pattern.body), size_t(pattern.end_of_body - pattern.body), pattern.options,
        &error, &error_offset, compile_context);
    if (!entry->re) {
        char buffer[128];
        return refuse("Compilation failed: %s at offset %zu", message_of(error, buffer), error_offset);
    }
    // A pattern that begins with (*UTF) is to be matched as carefully as one with the modifier.
    uint32_t all_options = 0;
    pcre2_pattern_info(entry->re, PCRE2_INFO_ALLOPTIONS, &all_options);
    entry->compile_options = pattern.options | (all_options & PCRE2_UTF);
    pcre2_pattern_info(entry->re, PCRE2_INFO_CAPTURECOUNT, &entry->capture_count);
    pcre2_pattern_info(entry->re, PCRE2_INFO_NAMECOUNT, &entry->name_count);
    const std::string_view body(pattern.body, size_t(pattern.end_of_body - pattern.body));
    entry->moves_on_alone
        = !(all_options & PCRE2_ANCHORED) && body.find("\\G") == body.npos && body.find("\\K") == body.npos && body.find("(*") == body.npos;
    return true;
}

bool can_make_machine_code()
{
    int error;
    size_t error_offset;
    pcre2_code* simple = pcre2_compile(reinterpret_cast<const unsigned char*>("a"), 1, 0, &error, &error_offset, compile_context);
    const bool succeeded = simple && pcre2_jit_compile(simple, PCRE2_JIT_COMPLETE) == 0;
    pcre2_code_free(simple);
    return succeeded;
}

// --- Machine code of libraries before 10.43, which has faults

/// The next bracket or bar that means one; null behind the last. In an extended pattern, comments go from "#" to the end of the line.
const char* next_mark(const char* at, bool is_extended)
{
    for (; (at = strpbrk(at, is_extended ? "\\[(|)#" : "\\[(|)")) && at[1]; at++) {
        if (*at == '\\') {
            at++;
        } else if (*at == '#' || strncmp(at, "(?#", 3) == 0) {
            if (!(at = strchr(at, *at == '#' ? '\n' : ')'))) return nullptr;
        } else if (*at == '[') {
            at += at[1] == '^';
            at += at[1] == ']';
            while (at[1] && at[1] != ']') {
                const size_t named = strncmp(at + 1, "[:", 2) == 0 ? 3 + strcspn(at + 3, ":]") : 0; // "[:alpha:]"
                if (at[named] == ':' && at[named + 1] == ']')
                    at += named + 1;
                else
                    at += at[1] == '\\' && at[2] ? 2 : 1;
            }
        } else
            return at;
    }
    return nullptr;
}

/// Like "(a)*+": what such a group holds gets mixed up.
bool has_possessive_capture(const char* at, bool is_extended)
{
    uint64_t captures = 0; // a bit for each group that is open
    for (; (at = next_mark(at, is_extended)); at++) {
        if (*at == '(') {
            captures = captures << 1 | (at[1] != '?' || strchr("<P'", at[2]));
        } else if (*at == ')') {
            const char* quantifier = at[1] == '{' ? strchr(at, '}') : at + 1;
            if (captures & 1 && quantifier && strchr("*+?}", *quantifier) && quantifier[1] == '+') return true;
            captures >>= 1;
        }
    }
    return false;
}

/// "(a|b)" as "(a(?=)|b)". What repeats behind alternatives of different lengths misses matches, unless one of them ends with an assertion.
std::string with_assertions(const pattern_text& pattern, bool is_extended)
{
    std::string text;
    const char* copied = pattern.body;
    char last = '|'; // one is enough for bars in a row, and those before the first group need none
    for (const char* at = pattern.body; (at = next_mark(at, is_extended)) && at < pattern.end_of_body; at++) {
        if (*at == '|' && last != '|') {
            text.append(copied, at).append("(?=)");
            copied = at;
        }
        last = *at;
        if (strncmp(at, "(?|", 3) == 0) at += 2;
    }
    return text.empty() ? text : text.append(copied, pattern.end_of_body);
}

/// "(?x)", "(?ix: )"
const char* find_extended_part(const char* at)
{
    while ((at = strstr(at, "(?")) && at[2 + strspn(at + 2, "imnsJU")] != 'x') at++;
    return at;
}

/// False if the pattern is to be interpreted.
bool avoid_faults(const pattern_text& pattern, pcre2_code** code)
{
    static const bool is_old = [] {
        char version[64];
        return pcre2_config(PCRE2_CONFIG_VERSION, version) > 0 && strverscmp(version, "10.43") < 0;
    }();
    if (!is_old) return true;
    const char* extended = find_extended_part(pattern.body);
    const bool begins_extended = extended && extended == strpbrk(pattern.body, "(#") && extended[strcspn(extended, ":)")] == ')';
    const bool is_extended = pattern.options & PCRE2_EXTENDED || begins_extended, is_mixed = extended && !is_extended;
    if (has_possessive_capture(pattern.body, is_extended) || (is_mixed && has_possessive_capture(pattern.body, true))) return false;
    uint32_t all_options = 0;
    pcre2_pattern_info(*code, PCRE2_INFO_ALLOPTIONS, &all_options);
    if (all_options & PCRE2_ANCHORED) return true;
    const char* body = pattern.body;
    if (strstr(body, "|)") && (strstr(body, "(?>") || strstr(body, "}+"))) return false; // atomic groups find too much
    if (strstr(body, "\\Q") && strchr(body, '|')) return false; // the bar may be quoted
    const std::string text = with_assertions(pattern, is_extended);
    if (is_mixed && text != with_assertions(pattern, true)) return false; // it matters that "#" begins a comment in one part only
    if (text.empty()) return true;
    int error;
    size_t error_offset;
    pcre2_code* result
        = pcre2_compile(reinterpret_cast<const unsigned char*>(text.data()), text.size(), pattern.options, &error, &error_offset, compile_context);
    if (!result) return false; // it got too long, or the bar belongs to a name
    pcre2_code_free(*code);
    *code = result;
    return true;
}

// --- Machine code

/// The library's result; the pattern can be used in any case.
int compile_to_machine_code(const pattern_text& pattern, pcre_cache_entry* entry)
{
    const bool is_ignored = strstr(pattern.body, "(*NOTEMPTY"); // by machine code
    if (!pcre_globals.jit || is_ignored || !avoid_faults(pattern, &entry->re)) return 0;
    const int result = pcre2_jit_compile(entry->re, PCRE2_JIT_COMPLETE);
    // Some patterns can only be interpreted. Newer libraries say so (PCRE2_ERROR_JIT_UNSUPPORTED), older ones call it "no memory", too.
    constexpr int only_interpreted = -68;
    if (result == only_interpreted || (result == PCRE2_ERROR_NOMEMORY && can_make_machine_code())) return 0;
    size_t size = 0;
    if (result == 0 && pcre2_pattern_info(entry->re, PCRE2_INFO_JITSIZE, &size) == 0 && size > 0) entry->preg_options |= QEL_PCRE_HAS_JIT_CODE;
    return result;
}

void report_machine_code(int result)
{
    if (result == PCRE2_ERROR_NOMEMORY) {
        pcre_globals.jit = false;
        qel_error_docref(nullptr, E_WARNING,
            "Allocation of JIT memory failed, PCRE JIT will be disabled. This is likely caused by security restrictions. Either grant QEL permission "
            "to allocate executable memory, or set pcre.jit=0");
        return;
    }
    char buffer[128];
    refuse("JIT compilation failed: %s", message_of(result, buffer));
}

// --- The cache

/// The cache is to become as small as this.
struct cache_size {
    uint32_t entries;
    size_t memory;
};

int qel_pcre_cache_trim(qval* cell, void* wanted)
{
    const auto* entry = static_cast<pcre_cache_entry*>(cell->ptr);
    const auto* size = static_cast<cache_size*>(wanted);
    const bool is_small_enough = pcre_globals.compiled_cache.element_count <= size->entries && cached_memory <= size->memory;
    return is_small_enough || entry->refcount ? VORN_HASH_APPLY_KEEP : VORN_HASH_APPLY_REMOVE;
}

void make_room()
{
    vorn_array* cache = &pcre_globals.compiled_cache;
    const bool is_full = cache->element_count >= MOST_ENTRIES, takes_too_much = cached_memory > most_memory;
    if (!is_full && !takes_too_much) return;
    cache_size wanted
        = { is_full ? MOST_ENTRIES - REMOVED_AT_ONCE : MOST_ENTRIES, takes_too_much ? most_memory - memory_freed_at_once : most_memory };
    vorn_hash_apply_with_argument(cache, qel_pcre_cache_trim, &wanted);
}

pcre_cache_entry* add_to_cache(vorn_string* key, const pcre_cache_entry& compiled)
{
    vorn_array* cache = &pcre_globals.compiled_cache;
    make_room();
    cached_memory += memory_of(compiled.re);
    const bool persistent = !pcre_globals.cache_per_request;
    auto* entry = static_cast<pcre_cache_entry*>(vorn_pemalloc(sizeof(pcre_cache_entry), persistent));
    *entry = compiled;
    if (persistent && !(vorn_string_is_interned(key) && key->header.type_info & VORN_PERMANENT)) {
        vorn_string* copy = vorn_string_init(key->val, key->len, true);
        vorn_hash_add_ptr(cache, copy, entry);
        vorn_string_release(copy);
    } else
        vorn_hash_add_ptr(cache, key, entry);
    return entry;
}

pcre_cache_entry* compile_into_cache(vorn_string* regex, vorn_string* key, vorn_string* locale)
{
    pcre_cache_entry compiled = {};
    pattern_text pattern;
    if (!read_pattern(regex, &pattern) || !compile(pattern, locale, &compiled)) return nullptr;
    const int result = compile_to_machine_code(pattern, &compiled);
    pcre_cache_entry* entry = add_to_cache(key, compiled);
    if (result != 0) [[unlikely]] {
        entry->refcount++;
        report_machine_code(result);
        entry->refcount--;
    }
    return entry;
}

} // namespace

pcre_cache_entry* pcre_get_compiled_regex_cache_ex(vorn_string* regex, int locale_aware)
{
    vorn_string* locale = locale_aware ? basic_globals.ctype_locale_name : nullptr;
    if (!locale) [[likely]] {
        if (void* known = vorn_hash_find_ptr(&pcre_globals.compiled_cache, regex)) return static_cast<pcre_cache_entry*>(known);
        return compile_into_cache(regex, regex, nullptr);
    }
    const string_ref key(vorn_string_concat2(locale->val, locale->len, regex->val, regex->len));
    auto* entry = static_cast<pcre_cache_entry*>(vorn_hash_find_ptr(&pcre_globals.compiled_cache, key));
    if (!entry) entry = compile_into_cache(regex, key, locale);
    return entry;
}

pcre_cache_entry* pcre_get_compiled_regex_cache(vorn_string* regex) { return pcre_get_compiled_regex_cache_ex(regex, true); }

pcre2_code* pcre_get_compiled_regex_ex(vorn_string* regex, uint32_t* capture_count, uint32_t* preg_options, uint32_t* compile_options)
{
    const pcre_cache_entry* entry = pcre_get_compiled_regex_cache(regex);
    if (capture_count) *capture_count = entry ? entry->capture_count : 0;
    if (preg_options) *preg_options = entry ? entry->preg_options : 0;
    if (compile_options) *compile_options = entry ? entry->compile_options : 0;
    return entry ? entry->re : nullptr;
}
pcre2_code* pcre_get_compiled_regex(vorn_string* regex, uint32_t* capture_count)
{
    return pcre_get_compiled_regex_ex(regex, capture_count, nullptr, nullptr);
}

void qel_pcre_pce_incref(pcre_cache_entry* entry) { entry->refcount++; }
void qel_pcre_pce_decref(pcre_cache_entry* entry) { entry->refcount--; }
pcre2_code* qel_pcre_pce_re(pcre_cache_entry* entry) { return entry->re; }

// --- The library's objects

pcre2_match_context* qel_pcre_mctx() { return match_context; }
pcre2_general_context* qel_pcre_gctx() { return general_context; }
pcre2_compile_context* qel_pcre_cctx() { return compile_context; }

pcre2_match_data* qel_pcre_create_match_data(uint32_t capture_count, pcre2_code* re)
{
    if (!shared_match_data_busy) {
        const bool is_known = capture_count || pcre2_pattern_info(re, PCRE2_INFO_CAPTURECOUNT, &capture_count) == 0;
        if (is_known && capture_count < SHARED_PAIRS) {
            shared_match_data_busy = true;
            return shared_match_data;
        }
    }
    return pcre2_match_data_create_from_pattern(re, general_context);
}

void qel_pcre_free_match_data(pcre2_match_data* data)
{
    if (data == shared_match_data)
        shared_match_data_busy = false;
    else
        pcre2_match_data_free(data);
}

namespace regex {

match_data::match_data(const pcre_cache_entry* entry)
{
    pcre_globals.error_code = PREG_NO_ERROR;
    if (!shared_match_data_busy && entry->capture_count < SHARED_PAIRS) [[likely]] {
        shared_match_data_busy = true;
        block = shared_match_data;
        return;
    }
    block = pcre2_match_data_create_from_pattern(entry->re, pcre_globals.request_context);
    if (!block) pcre_globals.error_code = PREG_INTERNAL_ERROR;
}
match_data::~match_data() { qel_pcre_free_match_data(block); }

bool make_contexts(bool with_jit)
{
    if (!general_context) general_context = pcre2_general_context_create(allocate_from_system, free_to_system, nullptr);
    if (!general_context) return false;
    if (!compile_context) compile_context = pcre2_compile_context_create(general_context);
    if (!compile_context) return false;
    pcre2_set_compile_extra_options(compile_context, PCRE2_EXTRA_ALLOW_LOOKAROUND_BSK);
    if (!match_context) match_context = pcre2_match_context_create(general_context);
    if (with_jit && !jit_stack) {
        jit_stack = pcre2_jit_stack_create(JIT_STACK_START, JIT_STACK_LIMIT, general_context);
        if (match_context) pcre2_jit_stack_assign(match_context, nullptr, jit_stack);
    }
    if (!shared_match_data) shared_match_data = pcre2_match_data_create(SHARED_PAIRS, general_context);
    return match_context && (jit_stack || !with_jit) && shared_match_data;
}

void apply_limits()
{
    if (!match_context) return;
    auto limit = [](int64_t value) { return value < 0 || value > UINT32_MAX ? UINT32_MAX : uint32_t(value); };
    pcre2_set_match_limit(match_context, limit(pcre_globals.backtrack_limit));
    pcre2_set_depth_limit(match_context, limit(pcre_globals.recursion_limit));
}

void construct_globals(void*)
{
    pcre_globals.cache_per_request = sapi_module.name && strcmp(sapi_module.name, "cli") == 0;
    if (!pcre_globals.cache_per_request) _vorn_hash_init(&pcre_globals.compiled_cache, 0, destroy_entry, true);
    _vorn_hash_init(&locale_tables, 0, destroy_tables, true);
    pcre_globals.jit = true;
    make_contexts(true);
}

void destroy_globals(void*)
{
    if (!pcre_globals.cache_per_request) vorn_hash_destroy(&pcre_globals.compiled_cache);
    vorn_hash_destroy(&locale_tables);
    pcre2_match_data_free(shared_match_data);
    pcre2_jit_stack_free(jit_stack);
    pcre2_match_context_free(match_context);
    pcre2_compile_context_free(compile_context);
    pcre2_general_context_free(general_context);
    shared_match_data = nullptr;
    jit_stack = nullptr;
    match_context = nullptr;
    compile_context = nullptr;
    general_context = nullptr;
}

bool start_request()
{
    if (!make_contexts(pcre_globals.jit)) return false;
    shared_match_data_busy = false; // a fatal error can leave it lent
    pcre_globals.error_code = PREG_NO_ERROR;
    pcre_globals.request_context = pcre2_general_context_create(allocate_from_request, free_to_request, nullptr);
    if (pcre_globals.cache_per_request) _vorn_hash_init(&pcre_globals.compiled_cache, 0, destroy_entry, false);
    return pcre_globals.request_context;
}

void stop_request()
{
    pcre2_general_context_free(pcre_globals.request_context);
    pcre_globals.request_context = nullptr;
    if (pcre_globals.cache_per_request)
        vorn_hash_destroy(&pcre_globals.compiled_cache);
    else // a fatal error leaves entries held for ever
        for (vorn_element bucket : elements(&pcre_globals.compiled_cache)) static_cast<pcre_cache_entry*>(bucket.val.ptr)->refcount = 0;
    for (qval* pair : { &pcre_globals.unset_null_pair, &pcre_globals.unset_empty_pair }) qval_clear(pair);
}

} // namespace regex
