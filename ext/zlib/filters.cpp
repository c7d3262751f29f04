/* The stream filters "zlib.inflate" and "zlib.deflate": data decompressed or compressed on its way through any stream. */
#include <string.h>
#include <strings.h>

#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "ext/zlib/codec.h"
#include "main/errors.h"

using namespace zlib;

namespace {

struct qel_zlib_filter_data {
    z_stream strm;
    int window; // inflate: the format
    bool has_ended; // inflate: the first of its texts. Others may follow in a gzip file
    bool finished; // inflate: the compressed data has ended; deflate: everything has been flushed
    bool is_damaged; // inflate: nothing can follow what has been given out
};
qel_zlib_filter_data* data_of(const qel_stream_filter* filter) { return static_cast<qel_zlib_filter_data*>(filter->abstract.ptr); }

/// Runs the library over `input`, which keeps what it did not use, and puts what comes out into a bucket. The library's status.
int pass_through(
    qel_stream* stream, z_stream* library, int (*step)(z_stream*, int), std::string_view& input, int flush, qel_stream_bucket_brigade* out)
{
    smart_str output = {};
    smart_str_erealloc(&output, input.size() + 64);
    const int status = run(library, step, input, flush, &output);
    if (const size_t length = smart_str_length(&output))
        qel_stream_bucket_append(out, qel_stream_bucket_new(stream, _estrndup(output.s->val, length), length, 1, 0));
    smart_str_free(&output);
    return status;
}

/// Takes the buckets out of `in`, one by one, until `use` refuses one: false then.
bool for_each_bucket(qel_stream_bucket_brigade* in, size_t* bytes_consumed, auto use)
{
    size_t consumed = 0;
    bool goes_on = true;
    while (goes_on && in->head) {
        qel_stream_bucket* bucket = in->head;
        qel_stream_bucket_unlink(bucket);
        consumed += bucket->buflen;
        goes_on = use({ bucket->buf, bucket->buflen });
        qel_stream_bucket_delref(bucket);
    }
    if (bytes_consumed) *bytes_consumed = consumed;
    return goes_on;
}

/// Runs script code (a notice).
int inflate_buckets(
    qel_stream* stream, qel_stream_filter* filter, qel_stream_bucket_brigade* in, qel_stream_bucket_brigade* out, size_t* bytes_consumed, int flags)
{
    qel_zlib_filter_data* data = data_of(filter);
    if (flags == PSFS_FLAG_START_AGAIN) {
        inflateReset2(&data->strm, data->window);
        data->has_ended = data->finished = data->is_damaged = false;
    }
    if (data->is_damaged) return PSFS_ERR_FATAL;
    const bool done = for_each_bucket(in, bytes_consumed, [=](std::string_view input) {
        if (data->finished) return true; // what stands behind the compressed data goes
        int status;
        do {
            status = pass_through(stream, &data->strm, inflate, input, Z_SYNC_FLUSH, out);
            if (can_go_on(status)) return true;
            if (status != Z_STREAM_END) break;
            data->has_ended = true;
        } while (data->window > zlib_format && inflateReset2(&data->strm, gzip_format) == Z_OK);
        constexpr int begin_of_header = 4;
        data->finished = data->has_ended && (status == Z_STREAM_END || data->strm.total_in <= begin_of_header);
        if (!data->finished) qel_error_docref(nullptr, E_NOTICE, "zlib: %s", zError(status));
        return data->finished;
    });
    // Readers still get the text in front of the damage; writers must hear of it at once.
    data->is_damaged = !done && out->head && filter->chain == &stream->readfilters;
    if (!done) return data->is_damaged ? PSFS_PASS_ON : PSFS_ERR_FATAL;
    const unsigned ignored = data->has_ended ? 1 : 0; // a line break behind it, say
    const bool is_cut = flags & PSFS_FLAG_FLUSH_CLOSE && !data->finished && data->strm.total_in > ignored;
    if (is_cut) qel_error_docref(nullptr, E_NOTICE, "zlib: unexpected end of the data");
    return out->head ? PSFS_PASS_ON : is_cut ? PSFS_ERR_FATAL : PSFS_FEED_ME;
}

int deflate_buckets(
    qel_stream* stream, qel_stream_filter* filter, qel_stream_bucket_brigade* in, qel_stream_bucket_brigade* out, size_t* bytes_consumed, int flags)
{
    qel_zlib_filter_data* data = data_of(filter);
    if (flags == PSFS_FLAG_START_AGAIN) {
        deflateReset(&data->strm);
        data->finished = true;
    }
    const bool closes = flags & PSFS_FLAG_FLUSH_CLOSE, flushes = flags & PSFS_FLAG_FLUSH_INC;
    const int flush = closes ? Z_FULL_FLUSH : flushes ? Z_SYNC_FLUSH : Z_NO_FLUSH;
    const bool done = for_each_bucket(in, bytes_consumed, [=](std::string_view input) {
        data->finished = flush != Z_NO_FLUSH;
        return can_go_on(pass_through(stream, &data->strm, deflate, input, flush, out));
    });
    if (!done) return PSFS_ERR_FATAL;
    if (closes || (flushes && !data->finished)) {
        data->finished = true;
        std::string_view nothing;
        pass_through(stream, &data->strm, deflate, nothing, closes ? Z_FINISH : Z_SYNC_FLUSH, out);
    }
    return out->head ? PSFS_PASS_ON : PSFS_FEED_ME;
}

template <int (*End)(z_stream*)> void free(qel_stream_filter* filter)
{
    End(&data_of(filter)->strm);
    vorn_pefree(filter->abstract.ptr, filter->is_persistent);
}

constexpr qel_stream_filter_ops inflate_ops = { inflate_buckets, free<inflateEnd>, "zlib.inflate" };
constexpr qel_stream_filter_ops deflate_ops = { deflate_buckets, free<deflateEnd>, "zlib.deflate" };

// --- Making them

/// The option's value; without it, or after a warning when it is out of range, the usual one.
int read_option(const vorn_array* options, const char* name, const char* description, int64_t minimum, int64_t maximum, int usual)
{
    qval* value = vorn_hash_str_find(options, name, strlen(name));
    if (!value) return usual;
    const int64_t number = qval_get_long(qval_deref(value));
    if (number >= minimum && number <= maximum) return int(number);
    qel_error_docref(nullptr, E_WARNING, "Invalid parameter given for %s (%ld)", description, number);
    return usual;
}

/// Of an array or an object, else null.
vorn_array* options_in(const qval* parameters)
{
    if (!parameters) return nullptr;
    if (parameters->type == QVAL_TYPE_ARRAY) return parameters->arr;
    return parameters->type == QVAL_TYPE_OBJECT ? parameters->obj->handlers->get_properties(parameters->obj) : nullptr;
}

int start_inflating(qel_zlib_filter_data* data, const qval* parameters)
{
    const vorn_array* options = options_in(parameters);
    data->window = options ? read_option(options, "window", "window size", -15, 47, raw_deflate) : raw_deflate;
    return start_inflate(&data->strm, data->window);
}

int start_deflating(z_stream* stream, qval* parameters)
{
    int64_t level = Z_DEFAULT_COMPRESSION;
    int window = raw_deflate, memory = MAX_MEM_LEVEL;
    if (const vorn_array* options = options_in(parameters)) {
        memory = read_option(options, "memory", "memory level", 1, MAX_MEM_LEVEL, memory);
        window = read_option(options, "window", "window size", -15, 31, window);
        if (qval* value = vorn_hash_str_find(options, VORN_LITERAL("level"))) level = qval_get_long(qval_deref(value));
    } else if (parameters) {
        if (parameters->type == QVAL_TYPE_LONG || parameters->type == QVAL_TYPE_DOUBLE || parameters->type == QVAL_TYPE_STRING)
            level = qval_get_long(parameters);
        else
            qel_error_docref(nullptr, E_WARNING, "Invalid filter parameter, ignored");
    }
    if (level < -1 || level > 9) {
        qel_error_docref(nullptr, E_WARNING, "Invalid compression level specified. (%ld)", level);
        level = Z_DEFAULT_COMPRESSION;
    }
    return start_deflate(stream, level, window, memory);
}

/// Null for other names, and for window sizes that the library refuses.
qel_stream_filter* create(const char* name, qval* parameters, uint8_t persistent)
{
    const bool inflates = strcasecmp(name, "zlib.inflate") == 0;
    if (!inflates && strcasecmp(name, "zlib.deflate") != 0) return nullptr;
    if (parameters) parameters = qval_deref(parameters);
    auto* data = static_cast<qel_zlib_filter_data*>(vorn_pecalloc(1, sizeof(qel_zlib_filter_data), persistent));
    data->strm = new_stream(persistent);
    data->finished = !inflates;
    const int status = inflates ? start_inflating(data, parameters) : start_deflating(&data->strm, parameters);
    if (status == Z_OK) return _qel_stream_filter_alloc(inflates ? &inflate_ops : &deflate_ops, data, persistent);
    vorn_pefree(data, persistent);
    return nullptr;
}

constexpr qel_stream_filter_factory factory = { create };

} // namespace

void zlib::register_filters() { qel_stream_filter_register_factory("zlib.*", &factory); }
void zlib::unregister_filters() { qel_stream_filter_unregister_factory("zlib.*"); }
