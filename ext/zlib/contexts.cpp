/* DeflateContext and InflateContext: data compressed and decompressed piece by piece, also with dictionaries.

   Reading the options can run script code, so the object is made after that. */
#include <string.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/store.h"
#include "ext/zlib/codec.h"
#include "main/errors.h"

using namespace zlib;

namespace {

struct qel_zlib_context {
    z_stream Z;
    vorn_string* inflate_dict; // for every stream that this context reads; or null
    int status; // of the last call of inflate
    bool starts_with_dictionary; // inflate: raw data never asks for it
    bool holds_back; // deflate: some of the data has not been put out yet
    vorn_object std;

    static qel_zlib_context* from(vorn_object* object)
    {
        return reinterpret_cast<qel_zlib_context*>(reinterpret_cast<char*>(object) - offsetof(qel_zlib_context, std));
    }
};

vorn_class_entry *deflate_class, *inflate_class;
vorn_object_handlers deflate_handlers, inflate_handlers;

template <vorn_object_handlers& Handlers> vorn_object* create(vorn_class_entry* ce)
{
    auto* context = static_cast<qel_zlib_context*>(_ecalloc(1, sizeof(qel_zlib_context) + vorn_object_properties_size(ce)));
    vorn_object_std_init(&context->std, ce);
    object_properties_init(&context->std, ce);
    context->std.handlers = &Handlers;
    context->Z = new_stream();
    return &context->std;
}

template <int (*End)(z_stream*)> void free(vorn_object* object)
{
    qel_zlib_context* context = qel_zlib_context::from(object);
    if (context->inflate_dict) vorn_string_release(context->inflate_dict);
    End(&context->Z);
    vorn_object_std_dtor(object);
}

vorn_function* refuse_deflate_context(vorn_object*)
{
    vorn_throw_error(nullptr, "Cannot directly construct DeflateContext, use deflate_init() instead");
    return nullptr;
}
vorn_function* refuse_inflate_context(vorn_object*)
{
    vorn_throw_error(nullptr, "Cannot directly construct InflateContext, use inflate_init() instead");
    return nullptr;
}

// --- Options

qval* find_option(const vorn_array* options, const char* name)
{
    qval* value = options ? vorn_hash_str_find(options, name, strlen(name)) : nullptr;
    return value ? qval_deref(value) : nullptr;
}

/// Every string with a NUL behind it. False after throwing. Runs script code.
bool join_dictionary(vorn_array* strings, string_ref* dictionary)
{
    smart_str joined = {};
    const array_ref held(vorn_array_hold(strings)); // the conversions may change the variable
    for (auto [h, key, value] : followed_elements(strings)) {
        const string_ref string(qval_try_get_string_func(qval_deref(value)));
        const char* fault = !string || !string->len ? "must not contain empty strings"
            : memchr(string->val, 0, string->len)   ? "must not contain strings with null bytes"
                                                    : nullptr;
        if (fault) {
            if (!executor_globals.exception) vorn_argument_value_error(2, "%s", fault);
            smart_str_free(&joined);
            return false;
        }
        smart_str_append(&joined, string);
        smart_str_appendc(&joined, '\0');
    }
    if (joined.s) *dictionary = string_ref(smart_str_extract(&joined));
    return true;
}

bool read_dictionary(const vorn_array* options, string_ref* dictionary)
{
    qval* value = find_option(options, "dictionary");
    if (!value) return true;
    if (value->type == QVAL_TYPE_ARRAY) return join_dictionary(value->arr, dictionary) && !executor_globals.exception; // of a destructor
    if (value->type == QVAL_TYPE_STRING) {
        *dictionary = string_ref(vorn_string_hold(value->str));
        return true;
    }
    vorn_argument_type_error(2, "must be of type zero-terminated string or array, %s given", vorn_qval_type_name(value));
    return false;
}

int window_bits(int64_t encoding, int64_t window) { return int(encoding == raw_deflate ? -window : encoding - 15 + window); }

vorn_object* fail(qel_zlib_context* context, const char* message)
{
    vorn_object_release(&context->std);
    qel_error_docref(nullptr, E_WARNING, "%s", message);
    return nullptr;
}

vorn_object* start_deflating(int64_t encoding, const vorn_array* options)
{
    struct {
        const char* name;
        int64_t minimum, maximum, value;
        const char* allowed;
    } numbers[] = {
        { "level", -1, 9, -1, "between -1 and 9" },
        { "memory", 1, 9, 8, "between 1 and 9" },
        { "window", 8, 15, 15, "between 8 and 15" },
        { "strategy", 0, 4, 0, "one of ZLIB_FILTERED, ZLIB_HUFFMAN_ONLY, ZLIB_RLE, ZLIB_FIXED, or ZLIB_DEFAULT_STRATEGY" },
    };
    for (auto& number : numbers) {
        if (qval* value = find_option(options, number.name)) number.value = qval_get_long(value);
        if (executor_globals.exception) return nullptr;
        if (number.value >= number.minimum && number.value <= number.maximum) continue;
        vorn_value_error("deflate_init(): \"%s\" option must be %s", number.name, number.allowed);
        return nullptr;
    }
    const auto& [level, memory, window, strategy] = numbers;

    string_ref dictionary;
    if (!read_dictionary(options, &dictionary)) return nullptr;
    if (!is_encoding(encoding)) return vorn_argument_value_error(1, encoding_names), nullptr;
    qel_zlib_context* context = qel_zlib_context::from(create<deflate_handlers>(deflate_class));
    const int bits = window_bits(encoding, window.value);
    if (start_deflate(&context->Z, level.value, bits, memory.value, strategy.value) != Z_OK)
        return fail(context, "Failed allocating zlib.deflate context");
    if (dictionary) deflateSetDictionary(&context->Z, reinterpret_cast<Bytef*>(dictionary->val), unsigned(dictionary->len));
    return &context->std;
}

/// False when the data was made with another one.
bool install_dictionary(qel_zlib_context* context)
{
    const vorn_string* dictionary = context->inflate_dict;
    return inflateSetDictionary(&context->Z, reinterpret_cast<const Bytef*>(dictionary->val), unsigned(dictionary->len)) == Z_OK;
}

vorn_object* start_inflating(int64_t encoding, const vorn_array* options)
{
    qval* value = find_option(options, "window");
    const int64_t window = value ? qval_get_long(value) : 15;
    if (executor_globals.exception) return nullptr;
    if (window < 8 || window > 15) return vorn_value_error("zlib window size (logarithm) (%ld) must be within 8..15", window), nullptr;
    string_ref dictionary;
    if (!read_dictionary(options, &dictionary)) return nullptr;
    if (!is_encoding(encoding))
        return vorn_value_error("Encoding mode must be ZLIB_ENCODING_RAW, ZLIB_ENCODING_GZIP or ZLIB_ENCODING_DEFLATE"), nullptr;
    qel_zlib_context* context = qel_zlib_context::from(create<inflate_handlers>(inflate_class));
    context->inflate_dict = dictionary.give_away();
    if (start_inflate(&context->Z, window_bits(encoding, window)) != Z_OK) return fail(context, "Failed allocating zlib.inflate context");
    context->starts_with_dictionary = encoding == raw_deflate && context->inflate_dict;
    if (context->starts_with_dictionary) install_dictionary(context);
    return &context->std;
}

/// By hand, because an object will do for the options.
template <vorn_object* (*Start)(int64_t, const vorn_array*)> void start(vorn_execute_data* frame, qval* return_value)
{
    int64_t encoding;
    vorn_array* options = nullptr;
    if (vorn_parse_parameters(vorn_frame_num_args(frame), "l|H", &encoding, &options) != 0) return;
    if (vorn_object* context = Start(encoding, options))
        qval_set_object(return_value, context);
    else
        qval_set_bool(return_value, false);
}

// --- Adding data

bool is_flush_mode(int64_t mode)
{
    if (mode >= Z_NO_FLUSH && mode <= Z_BLOCK) return true;
    vorn_argument_value_error(3, "must be one of ZLIB_NO_FLUSH, ZLIB_PARTIAL_FLUSH, ZLIB_SYNC_FLUSH, ZLIB_FULL_FLUSH, ZLIB_BLOCK, or ZLIB_FINISH");
    return false;
}

vorn_string* deflate_add(vorn_object* object, std::string_view data, std::optional<int64_t> flush_mode)
{
    const int64_t flush = flush_mode.value_or(Z_SYNC_FLUSH);
    if (!is_flush_mode(flush)) return nullptr;
    qel_zlib_context* context = qel_zlib_context::from(object);
    if (data.empty() && flush != Z_FINISH && !context->holds_back) return vorn_empty_string;
    smart_str output = {};
    smart_str_erealloc(&output, compressed_size_limit(data.size()));
    const int status = run(&context->Z, deflate, data, int(flush), &output);
    context->holds_back = flush == Z_NO_FLUSH || flush == Z_BLOCK;
    if (status == Z_STREAM_END) deflateReset(&context->Z);
    if (status == Z_STREAM_END || can_go_on(status)) return smart_str_extract(&output);
    smart_str_free(&output);
    qel_error_docref(nullptr, E_WARNING, "zlib error (%s)", zError(status));
    return nullptr;
}

/// Null, or why it could not be given to the library.
const char* use_dictionary(qel_zlib_context* context)
{
    if (!context->inflate_dict) return "Inflating this data requires a preset dictionary, please specify it in the options array of inflate_init()";
    return install_dictionary(context) ? nullptr : "Dictionary does not match expected dictionary (incorrect adler32 hash)";
}

vorn_string* inflate_add(vorn_object* object, std::string_view data, std::optional<int64_t> flush_mode)
{
    const int64_t flush = flush_mode.value_or(Z_SYNC_FLUSH);
    if (!is_flush_mode(flush)) return nullptr;
    qel_zlib_context* context = qel_zlib_context::from(object);
    if (context->status == Z_STREAM_END) {
        context->status = Z_OK;
        inflateReset(&context->Z);
        if (context->starts_with_dictionary) install_dictionary(context);
    }
    if (data.empty() && flush != Z_FINISH) return vorn_empty_string;
    smart_str output = {};
    smart_str_erealloc(&output, data.size() < 8192 ? 8192 : data.size());
    const char* fault = nullptr;
    do {
        // The other modes do not matter, and stopping between blocks would leave data behind.
        context->status = run(&context->Z, inflate, data, flush == Z_FINISH ? Z_FINISH : Z_SYNC_FLUSH, &output);
        if (context->status == Z_NEED_DICT)
            fault = use_dictionary(context);
        else if (context->status != Z_STREAM_END && !can_go_on(context->status))
            fault = zError(context->status);
    } while (context->status == Z_NEED_DICT && !fault);
    if (!fault) return smart_str_extract(&output);
    smart_str_free(&output);
    qel_error_docref(nullptr, E_WARNING, "%s", fault);
    return nullptr;
}

int64_t inflate_get_status(vorn_object* context) { return qel_zlib_context::from(context)->status; }
int64_t inflate_get_read_len(vorn_object* context) { return int64_t(qel_zlib_context::from(context)->Z.total_in); }

vorn_class_entry* register_one(const char* name, vorn_object* (*create_object)(vorn_class_entry*), vorn_object_handlers* handlers,
    void (*free_object)(vorn_object*), vorn_function* (*get_constructor)(vorn_object*))
{
    *handlers = std_object_handlers;
    handlers->offset = offsetof(qel_zlib_context, std);
    handlers->free_obj = free_object;
    handlers->clone_obj = nullptr;
    handlers->get_constructor = get_constructor;
    handlers->compare = vorn_objects_not_comparable;
    return register_class({
        .name = name,
        .flags = VORN_CLASS_FINAL | VORN_CLASS_NO_DYNAMIC_PROPERTIES,
        .create_object = create_object,
        .serialize = vorn_class_serialize_deny,
        .unserialize = vorn_class_unserialize_deny,
    });
}

} // namespace

void zlib::register_context_classes()
{
    inflate_class = register_one("InflateContext", create<inflate_handlers>, &inflate_handlers, free<inflateEnd>, refuse_inflate_context);
    deflate_class = register_one("DeflateContext", create<deflate_handlers>, &deflate_handlers, free<deflateEnd>, refuse_deflate_context);
}

extern constexpr vorn_function_entry zlib_context_functions[] = {
    raw<"deflate_init(int $encoding, array $options = []): DeflateContext|false", start<start_deflating>>,
    fn<"deflate_add(DeflateContext $context, string $data, int $flush_mode = ZLIB_SYNC_FLUSH): string|false", deflate_add>,
    raw<"inflate_init(int $encoding, array $options = []): InflateContext|false", start<start_inflating>>,
    fn<"inflate_add(InflateContext $context, string $data, int $flush_mode = ZLIB_SYNC_FLUSH): string|false", inflate_add>,
    fn<"inflate_get_status(InflateContext $context): int", inflate_get_status>,
    fn<"inflate_get_read_len(InflateContext $context): int", inflate_get_read_len>,
    {},
};
