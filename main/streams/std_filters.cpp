/* The filters that are always there: letter case, rot13, base64, quoted-printable, and the chunked coding of HTTP bodies.

   Data is cut into buckets anywhere, also in the middle of an escape or of a chunk's length. So each filter keeps what it needs for going
   on, and nothing looks beyond the bucket at hand. */
#include <string.h>
#include <strings.h>

#include <initializer_list>

#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/smart_str.h"
#include "main/errors.h"
#include "main/streams/internal.h"

namespace {

// --- Byte for byte

constexpr bool is_between(char byte, char first, char last) { return static_cast<unsigned char>(byte - first) <= last - first; }
constexpr char rot13(char byte)
{
    const char letter = byte | 0x20;
    return char(byte + (is_between(letter, 'a', 'm') ? 13 : 0) - (is_between(letter, 'n', 'z') ? 13 : 0));
}
constexpr char upper(char byte) { return char(byte - (is_between(byte, 'a', 'z') ? 32 : 0)); }
constexpr char lower(char byte) { return char(byte + (is_between(byte, 'A', 'Z') ? 32 : 0)); }

/// In blocks of a fixed size, which the compiler translates all at once.
template <auto Translate> void translate_bytes(char* bytes, size_t length)
{
    constexpr size_t block = 32;
    for (; length >= block; bytes += block, length -= block)
        for (size_t i = 0; i < block; i++) bytes[i] = Translate(bytes[i]);
    for (size_t i = 0; i < length; i++) bytes[i] = Translate(bytes[i]);
}

template <auto Translate>
int translate(qel_stream*, qel_stream_filter*, qel_stream_bucket_brigade* in, qel_stream_bucket_brigade* out, size_t* bytes_consumed, int)
{
    size_t consumed = 0;
    while (in->head) {
        qel_stream_bucket* bucket = qel_stream_bucket_make_writeable(in->head);
        translate_bytes<Translate>(bucket->buf, bucket->buflen);
        consumed += bucket->buflen;
        qel_stream_bucket_append(out, bucket);
    }
    if (bytes_consumed) *bytes_consumed = consumed;
    return PSFS_PASS_ON;
}

constexpr qel_stream_filter_ops translations[] = {
    { translate<rot13>, nullptr, "string.rot13" },
    { translate<upper>, nullptr, "string.toupper" },
    { translate<lower>, nullptr, "string.tolower" },
};

template <int Which> qel_stream_filter* create_translation(const char*, qval*, uint8_t persistent)
{
    return _qel_stream_filter_alloc(&translations[Which], nullptr, persistent);
}

// --- consumed: leaves a stream that is written to where the data that was used ends

struct consumed_data {
    int64_t start;
    size_t total;
    bool started;
    bool persistent;
};

int count_consumed(
    qel_stream* stream, qel_stream_filter* filter, qel_stream_bucket_brigade* in, qel_stream_bucket_brigade* out, size_t* bytes_consumed, int flags)
{
    auto* data = static_cast<consumed_data*>(filter->abstract.ptr);
    const bool reading = filter->chain == &stream->readfilters; // then the position is right by itself
    if (!data->started) {
        data->started = true;
        data->start = _qel_stream_tell(stream);
    }
    size_t consumed = 0;
    while (qel_stream_bucket* bucket = in->head) {
        qel_stream_bucket_unlink(bucket);
        consumed += bucket->buflen;
        qel_stream_bucket_append(out, bucket);
    }
    data->total += consumed;
    if (bytes_consumed) *bytes_consumed = consumed;
    const int64_t end = data->start + int64_t(data->total);
    if (flags & PSFS_FLAG_FLUSH_CLOSE && !reading && _qel_stream_tell(stream) != end) _qel_stream_seek(stream, end, SEEK_SET);
    return PSFS_PASS_ON;
}

void free_data(qel_stream_filter* filter) { vorn_pefree(filter->abstract.ptr, filter->is_persistent); }

constexpr qel_stream_filter_ops consumed_ops = { count_consumed, free_data, "consumed" };

qel_stream_filter* create_consumed(const char*, qval*, uint8_t persistent)
{
    return _qel_stream_filter_alloc(&consumed_ops, vorn_pecalloc(1, sizeof(consumed_data), persistent), persistent);
}

// --- dechunk

enum class chunk_state { length, extension, data, data_end, trailer, garbage };

struct chunk_decoder {
    chunk_state state;
    size_t left; // of the chunk
    int digits;
    bool has_chunks;
};

/// Moves the content to the front of the buffer; its length. What is not chunked after all passes unchanged.
size_t decode_chunks(chunk_decoder* decoder, char* buffer, size_t length)
{
    char *out = buffer, *in = buffer, *const end = buffer + length;
    while (in < end) {
        switch (decoder->state) {
        case chunk_state::length: {
            const int digit = vorn_hex_digit(*in);
            if (digit >= 0 && decoder->digits < 15) {
                decoder->left = decoder->left * 16 + size_t(digit);
                decoder->digits++;
                in++;
            } else {
                decoder->state = digit < 0 && decoder->digits ? chunk_state::extension : chunk_state::garbage;
            }
            break;
        }
        case chunk_state::extension: {
            auto* line_end = static_cast<char*>(memchr(in, '\n', size_t(end - in)));
            in = line_end ? line_end + 1 : end;
            if (line_end) decoder->state = decoder->left ? chunk_state::data : chunk_state::trailer;
            decoder->has_chunks = true;
            break;
        }
        case chunk_state::data: {
            const size_t piece = size_t(end - in) < decoder->left ? size_t(end - in) : decoder->left;
            memmove(out, in, piece);
            out += piece;
            in += piece;
            decoder->left -= piece;
            if (!decoder->left) decoder->state = chunk_state::data_end;
            break;
        }
        case chunk_state::data_end:
            if (*in == '\r') {
                in++;
            } else if (*in == '\n') {
                in++;
                decoder->digits = 0;
                decoder->state = chunk_state::length;
            } else {
                decoder->state = chunk_state::garbage;
            }
            break;
        case chunk_state::trailer: in = end; break;
        case chunk_state::garbage:
            memmove(out, in, size_t(end - in));
            out += end - in;
            in = end;
            break;
        }
    }
    return size_t(out - buffer);
}

int dechunk(
    qel_stream* stream, qel_stream_filter* filter, qel_stream_bucket_brigade* in, qel_stream_bucket_brigade* out, size_t* bytes_consumed, int flags)
{
    auto* decoder = static_cast<chunk_decoder*>(filter->abstract.ptr);
    if (flags == PSFS_FLAG_START_AGAIN) *decoder = {};
    size_t consumed = 0;
    while (in->head) {
        qel_stream_bucket* bucket = qel_stream_bucket_make_writeable(in->head);
        consumed += bucket->buflen;
        bucket->buflen = decode_chunks(decoder, bucket->buf, bucket->buflen);
        if (bucket->buflen)
            qel_stream_bucket_append(out, bucket);
        else
            qel_stream_bucket_delref(bucket);
    }
    if (decoder->state == chunk_state::trailer) streams::end_content(stream);
    if (decoder->state == chunk_state::garbage && !decoder->has_chunks) streams::expect_end(stream, streams::content_end::unknown);
    if (bytes_consumed) *bytes_consumed = consumed;
    return PSFS_PASS_ON;
}

constexpr qel_stream_filter_ops dechunk_ops = { dechunk, free_data, "dechunk" };

qel_stream_filter* create_dechunk(const char* name, qval*, uint8_t persistent)
{
    if (strcasecmp(name, "dechunk") != 0) return nullptr;
    return _qel_stream_filter_alloc(&dechunk_ops, vorn_pecalloc(1, sizeof(chunk_decoder), persistent), persistent);
}

// --- convert.*

enum class conversion { done, invalid, cut_short };

struct converter;
struct conversion_kind {
    const char* name;
    conversion (*feed)(converter*, const char* bytes, size_t length, smart_string* out);
    conversion (*finish)(converter*, smart_string* out);
};

struct converter {
    const conversion_kind* kind;
    // Options
    size_t line_length; // 0: lines are not broken
    bool binary; // line ends are bytes like any other
    bool encode_first; // of each line
    size_t break_length;
    const char* line_break; // behind the record

    // State
    size_t column; // characters on the line that is being written
    unsigned pending; // bytes kept back
    char kept[3];
    bool finished; // base64: the padding has been there
    size_t matched; // quoted-printable: bytes of the line break that have come
};

void put(smart_string* out, const char* bytes, size_t length) { smart_string_appendl(out, bytes, length); }

void start_line(converter* state, smart_string* out)
{
    put(out, state->line_break, state->break_length);
    state->column = 0;
}

// base64

constexpr char base64_digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr auto base64_values = [] {
    struct {
        int8_t of[256];
    } values = {};
    for (int8_t& value : values.of) value = -1;
    for (int i = 0; i < 64; i++) values.of[static_cast<unsigned char>(base64_digits[i])] = int8_t(i);
    return values;
}();

void write_group(char* group, const char* bytes)
{
    const auto at = [&](unsigned i) { return unsigned(static_cast<unsigned char>(bytes[i])); };
    const unsigned bits = at(0) << 16 | at(1) << 8 | at(2);
    for (unsigned i = 0; i < 4; i++) group[i] = base64_digits[bits >> (18 - 6 * i) & 63];
}

/// The last group has 1 or 2 bytes.
void put_group(converter* state, const char* bytes, unsigned count, smart_string* out)
{
    if (state->line_length) {
        if (state->column + 4 > state->line_length) start_line(state, out);
        state->column += 4;
    }
    const char padded[3] = { bytes[0], count > 1 ? bytes[1] : '\0', count > 2 ? bytes[2] : '\0' };
    char* group = smart_string_extend(out, 4);
    write_group(group, padded);
    if (count < 3) memset(group + count + 1, '=', 3 - count);
}

conversion encode_base64(converter* state, const char* bytes, size_t length, smart_string* out)
{
    while (state->pending && length) {
        state->kept[state->pending] = *bytes++;
        length--;
        if (state->pending < 2) {
            state->pending++;
            continue;
        }
        put_group(state, state->kept, 3, out);
        state->pending = 0;
    }
    if (!state->line_length) {
        char* groups = smart_string_extend(out, length / 3 * 4);
        for (; length >= 3; bytes += 3, length -= 3, groups += 4) write_group(groups, bytes);
    }
    for (; length >= 3; bytes += 3, length -= 3) put_group(state, bytes, 3, out);
    while (length--) state->kept[state->pending++] = *bytes++;
    return conversion::done;
}

conversion finish_encoding_base64(converter* state, smart_string* out)
{
    if (state->pending) put_group(state, state->kept, state->pending, out);
    state->pending = 0;
    return conversion::done;
}

/// Whole groups of four digits, up to the first that holds anything else; the bytes used.
size_t decode_groups(const char* bytes, size_t length, smart_string* out)
{
    char* decoded = smart_string_extend(out, length / 4 * 3);
    size_t used = 0;
    for (; length - used >= 4; used += 4, decoded += 3) {
        const auto digit = [&](unsigned i) { return int(base64_values.of[static_cast<unsigned char>(bytes[used + i])]); };
        const int bits = digit(0) << 18 | digit(1) << 12 | digit(2) << 6 | digit(3);
        if (bits < 0) break;
        decoded[0] = char(bits >> 16);
        decoded[1] = char(bits >> 8);
        decoded[2] = char(bits);
    }
    out->len = size_t(decoded - out->c);
    return used;
}

conversion decode_base64(converter* state, const char* bytes, size_t length, smart_string* out)
{
    for (const char* end = bytes + length; bytes < end; bytes++) {
        if (!state->pending && !state->finished && end - bytes >= 4) {
            bytes += decode_groups(bytes, size_t(end - bytes), out);
            if (bytes == end) break;
        }
        const char byte = *bytes;
        const int value = base64_values.of[static_cast<unsigned char>(byte)];
        if (value < 0 && strchr(" \t\r\n", byte) && byte) continue;
        if (byte == '=' && (state->finished || state->pending >= 2)) {
            state->finished = true;
            state->pending = 0;
            continue;
        }
        if (value < 0 || state->finished) return conversion::invalid;
        // Each digit completes the byte that the one before has begun.
        const unsigned place = state->pending;
        if (place) smart_string_appendc(out, char(state->kept[0] << (2 * place) | value >> (6 - 2 * place)));
        state->kept[0] = char(value);
        state->pending = (place + 1) & 3;
    }
    return conversion::done;
}

/// Padding may be missing, but a lone digit is no byte.
conversion finish_decoding_base64(converter* state, smart_string*) { return state->pending == 1 ? conversion::cut_short : conversion::done; }

// quoted-printable

void put_quoted(converter* state, char byte, bool escaped, smart_string* out)
{
    const size_t width = escaped ? 3 : 1;
    if (state->line_length && state->column + width + 1 > state->line_length) { // one for the "=" of a soft break
        put(out, "=", 1);
        start_line(state, out);
        if (state->encode_first) escaped = true;
    }
    if (escaped) {
        char escape[3] = { '=' };
        ascii::put_hex(escape + 1, static_cast<unsigned char>(byte), ascii::upper_hex_digits);
        put(out, escape, 3);
    } else {
        put(out, &byte, 1);
    }
    state->column += escaped ? 3 : 1;
}

void encode_byte(converter* state, char byte, smart_string* out)
{
    // A blank may turn out to be the last of its line, where it would be lost on the way.
    if (state->pending) {
        state->pending = 0;
        put_quoted(state, state->kept[0], state->encode_first && !state->column, out);
    }
    if (!state->binary && (byte == ' ' || byte == '\t')) {
        state->kept[0] = byte;
        state->pending = 1;
        return;
    }
    const bool plain = byte > 32 && byte < 127 && byte != '=';
    put_quoted(state, byte, !plain || (state->encode_first && !state->column), out);
}

void flush_blank(converter* state, smart_string* out)
{
    if (state->pending) put_quoted(state, state->kept[0], true, out);
    state->pending = 0;
}

conversion encode_quoted(converter* state, const char* bytes, size_t length, smart_string* out)
{
    for (const char* end = bytes + length; bytes < end; bytes++) {
        if (state->binary || !state->break_length) {
            encode_byte(state, *bytes, out);
            continue;
        }
        if (*bytes == state->line_break[state->matched]) {
            if (++state->matched < state->break_length) continue;
            flush_blank(state, out);
            start_line(state, out);
            state->matched = 0;
            continue;
        }
        // No line break after all.
        for (size_t i = 0; i < state->matched; i++) encode_byte(state, state->line_break[i], out);
        state->matched = 0;
        if (*bytes == state->line_break[0] && state->break_length > 1)
            state->matched = 1;
        else
            encode_byte(state, *bytes, out);
    }
    return conversion::done;
}

conversion finish_encoding_quoted(converter* state, smart_string* out)
{
    for (size_t i = 0; i < state->matched; i++) encode_byte(state, state->line_break[i], out);
    state->matched = 0;
    flush_blank(state, out);
    return conversion::done;
}

/// pending: 0 text, 1 behind "=", 2 behind "=X", 3 inside the end of a soft break.
conversion decode_quoted(converter* state, const char* bytes, size_t length, smart_string* out)
{
    for (const char* end = bytes + length; bytes < end;) {
        const char byte = *bytes;
        switch (state->pending) {
        case 0: {
            auto* escape = static_cast<const char*>(memchr(bytes, '=', size_t(end - bytes)));
            const char* text_end = escape ? escape : end;
            put(out, bytes, size_t(text_end - bytes));
            bytes = escape ? escape + 1 : end;
            state->pending = escape ? 1 : 0;
            state->matched = 0;
            break;
        }
        case 1:
            if (state->break_length && byte == state->line_break[state->matched]) {
                bytes++;
                if (++state->matched == state->break_length) state->pending = 0;
            } else if (vorn_hex_digit(byte) >= 0 && !state->matched) {
                state->kept[0] = byte;
                state->pending = 2;
                bytes++;
            } else if (!state->break_length && (byte == '\r' || byte == '\n')) {
                state->pending = byte == '\r' ? 3 : 0;
                bytes++;
            } else if (!state->break_length && (byte == ' ' || byte == '\t')) {
                bytes++; // added on the way
            } else {
                return conversion::invalid;
            }
            break;
        case 2:
            if (vorn_hex_digit(byte) < 0) return conversion::invalid;
            smart_string_appendc(out, char(vorn_hex_digit(state->kept[0]) << 4 | vorn_hex_digit(byte)));
            state->pending = 0;
            bytes++;
            break;
        default: // behind "=\r"
            if (byte == '\n') bytes++;
            state->pending = 0;
        }
    }
    return conversion::done;
}

conversion finish_decoding_quoted(converter* state, smart_string*) { return state->pending == 2 ? conversion::cut_short : conversion::done; }

constexpr conversion_kind conversions[] = {
    { "base64-encode", encode_base64, finish_encoding_base64 },
    { "base64-decode", decode_base64, finish_decoding_base64 },
    { "quoted-printable-encode", encode_quoted, finish_encoding_quoted },
    { "quoted-printable-decode", decode_quoted, finish_decoding_quoted },
};

int convert(
    qel_stream* stream, qel_stream_filter* filter, qel_stream_bucket_brigade* in, qel_stream_bucket_brigade* out, size_t* bytes_consumed, int flags)
{
    auto* state = static_cast<converter*>(filter->abstract.ptr);
    if (flags == PSFS_FLAG_START_AGAIN) {
        state->column = state->matched = state->pending = 0;
        state->finished = false;
    }
    size_t consumed = 0;
    smart_string result = {};
    conversion status = conversion::done;
    while (in->head && status == conversion::done) {
        qel_stream_bucket* bucket = in->head;
        qel_stream_bucket_unlink(bucket);
        status = state->kind->feed(state, bucket->buf, bucket->buflen, &result);
        consumed += bucket->buflen;
        qel_stream_bucket_delref(bucket);
    }
    if (flags == PSFS_FLAG_FLUSH_CLOSE && status == conversion::done) status = state->kind->finish(state, &result);
    if (status != conversion::done) {
        smart_string_free(&result);
        qel_error_docref(nullptr, E_WARNING, "Stream filter (convert.%s): %s", state->kind->name,
            status == conversion::invalid ? "invalid byte sequence" : "unexpected end of stream");
        return PSFS_ERR_FATAL;
    }
    if (bytes_consumed) *bytes_consumed = consumed;
    if (!result.len) {
        smart_string_free(&result);
        return PSFS_FEED_ME;
    }
    qel_stream_bucket_append(out, qel_stream_bucket_new(stream, result.c, result.len, 1, 0));
    return PSFS_PASS_ON;
}

constexpr qel_stream_filter_ops convert_ops = { convert, free_data, "convert.*" };

const qval* option(const qval* parameters, const char* name)
{
    const qval* value = parameters ? vorn_hash_str_find(parameters->arr, name, strlen(name)) : nullptr;
    return value ? qval_deref(const_cast<qval*>(value)) : nullptr;
}

qel_stream_filter* create_conversion(const char* name, qval* parameters, uint8_t persistent)
{
    const conversion_kind* kind = nullptr;
    for (const conversion_kind& candidate : conversions)
        if (strcasecmp(name + strlen("convert."), candidate.name) == 0) kind = &candidate;
    if (!kind) return nullptr;
    if (parameters) parameters = qval_deref(parameters);
    if (parameters && parameters->type == QVAL_TYPE_NULL) parameters = nullptr;
    if (parameters && parameters->type != QVAL_TYPE_ARRAY) {
        qel_error_docref(nullptr, E_WARNING, "Stream filter (%s): invalid filter parameter", name);
        return nullptr;
    }

    const bool encodes = kind == &conversions[0] || kind == &conversions[2];
    const qval* length = encodes ? option(parameters, "line-length") : nullptr;
    const int64_t line_length = length ? qval_get_long_func(const_cast<qval*>(length)) : 0;
    vorn_string* line_break = nullptr;
    if (const qval* characters = option(parameters, "line-break-chars")) line_break = qval_get_string_func(const_cast<qval*>(characters));
    if (!line_break) line_break = line_length >= 4 ? vorn_string_from_text("\r\n") : vorn_empty_string;

    auto* state = static_cast<converter*>(vorn_pecalloc(1, sizeof(converter) + line_break->len + 1, persistent));
    state->kind = kind;
    state->line_length = line_length >= 4 ? size_t(line_length) : 0;
    state->break_length = line_break->len;
    state->line_break = static_cast<char*>(memcpy(state + 1, line_break->val, line_break->len));
    vorn_string_release(line_break);
    if (const qval* binary = option(parameters, "binary")) state->binary = vorn_is_true(const_cast<qval*>(binary));
    if (const qval* first = option(parameters, "force-encode-first")) state->encode_first = vorn_is_true(const_cast<qval*>(first));
    return _qel_stream_filter_alloc(&convert_ops, state, persistent);
}

constexpr struct {
    const char* pattern;
    qel_stream_filter_factory factory;
} standard_filters[] = {
    { "string.rot13", { create_translation<0> } },
    { "string.toupper", { create_translation<1> } },
    { "string.tolower", { create_translation<2> } },
    { "convert.*", { create_conversion } },
    { "consumed", { create_consumed } },
    { "dechunk", { create_dechunk } },
};

} // namespace

int qel_std_filters_module_startup(int, int)
{
    for (const auto& filter : standard_filters)
        if (qel_stream_filter_register_factory(filter.pattern, &filter.factory) != 0) return -1;
    return 0;
}

int qel_std_filters_module_shutdown(int, int)
{
    for (const auto& filter : standard_filters) qel_stream_filter_unregister_factory(filter.pattern);
    return 0;
}
