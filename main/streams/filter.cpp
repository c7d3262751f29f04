/* Filters: their registry, the chains on streams, and the buckets in which data passes through them.

   A brigade is a list of buckets. A filter empties the brigade that comes in and fills the one that goes out; the next filter gets that.
   A bucket of somebody else's bytes (own_buf 0) is valid only while the call lasts: a filter that keeps data makes a copy. */
#include <string.h>

#include "Vorn/api/resources.h"
#include "Vorn/base/errors.h"
#include "main/errors.h"
#include "main/streams/globals.h"
#include "main/streams/internal.h"

namespace {

vorn_array factories; // pattern -> qel_stream_filter_factory*

/// What the filter at the end of a flushed part of the chain has given out. False when it is lost.
bool deliver(qel_stream_filter_chain* chain, qel_stream_bucket_brigade* data)
{
    qel_stream* stream = chain->stream;
    if (chain == &stream->writefilters) return streams::send(stream, data) != streams::sending::failed;
    while (qel_stream_bucket* bucket = data->head) {
        streams::append_to_read_buffer(stream, bucket->buf, bucket->buflen);
        qel_stream_bucket_unlink(bucket);
        qel_stream_bucket_delref(bucket);
    }
    return true;
}

/// For the first filter of a chain: others that have been there before may have heard of the end.
void forget_end(qel_stream_filter_chain* chain)
{
    if (chain == &chain->stream->readfilters) chain->stream->flags &= ~uint32_t(QEL_STREAM_FLAG_FILTERS_CLOSED);
}

void take_off_chain(qel_stream_filter* filter)
{
    qel_stream_filter_chain* chain = filter->chain;
    if (!chain) return;
    (filter->prev ? filter->prev->next : chain->head) = filter->next;
    (filter->next ? filter->next->prev : chain->tail) = filter->prev;
    filter->next = filter->prev = nullptr;
    filter->chain = nullptr;
}

} // namespace

void streams::release_buckets(qel_stream_bucket_brigade* brigade)
{
    while (qel_stream_bucket* bucket = brigade->head) {
        qel_stream_bucket_unlink(bucket);
        qel_stream_bucket_delref(bucket);
    }
}

int streams::run_filters(qel_stream* stream, qel_stream_filter* first, qel_stream_bucket_brigade* data, size_t* consumed, int flags, bool first_only)
{
    qel_stream_bucket_brigade in = *data, out = {};
    for (qel_stream_bucket* bucket = in.head; bucket; bucket = bucket->next) bucket->brigade = &in;
    *data = {};
    int status = PSFS_ERR_FATAL;
    const uint32_t outer = stream->flags & QEL_STREAM_FLAG_FILTERING;
    stream->flags |= QEL_STREAM_FLAG_FILTERING;
    at_scope_end filtered([=] { stream->flags = (stream->flags & ~uint32_t(QEL_STREAM_FLAG_FILTERING)) | outer; });
    for (qel_stream_filter* filter = first; filter; filter = filter->next) {
        status = filter->fops->filter(stream, filter, &in, &out, filter == first ? consumed : nullptr, flags);
        // A filter with nothing to add must not keep the end of the data from those behind it.
        const bool goes_on = status == PSFS_PASS_ON || (status == PSFS_FEED_ME && flags != PSFS_FLAG_NORMAL && !first_only && filter->next);
        if (!goes_on) break;
        release_buckets(&in);
        in = out;
        for (qel_stream_bucket* bucket = in.head; bucket; bucket = bucket->next) bucket->brigade = &in;
        out = {};
        if (first_only) flags = PSFS_FLAG_NORMAL;
    }
    if (status == PSFS_PASS_ON) {
        *data = in;
        for (qel_stream_bucket* bucket = in.head; bucket; bucket = bucket->next) bucket->brigade = data;
    } else {
        release_buckets(&in);
        release_buckets(&out);
    }
    return status;
}

void streams::restart_filters(qel_stream_filter_chain* chain)
{
    qel_stream_bucket_brigade in = {}, out = {};
    for (qel_stream_filter* filter = chain->head; filter; filter = filter->next) {
        filter->fops->filter(chain->stream, filter, &in, &out, nullptr, PSFS_FLAG_START_AGAIN);
        release_buckets(&out);
    }
}

void streams::init_filters() { _vorn_hash_init(&factories, 8, nullptr, true); }
void streams::shutdown_filters() { vorn_hash_destroy(&factories); }

// --- Registry

vorn_array* qel_get_stream_filters_hash_global() { return &factories; }
vorn_array* _qel_get_stream_filters_hash() { return file_globals.stream_filters ? file_globals.stream_filters : &factories; }

int qel_stream_filter_register_factory(const char* pattern, const qel_stream_filter_factory* factory)
{
    vorn_string* name = vorn_string_init_interned(pattern, strlen(pattern), true);
    return vorn_hash_add_ptr(&factories, name, const_cast<qel_stream_filter_factory*>(factory)) ? 0 : -1;
}

int qel_stream_filter_unregister_factory(const char* pattern) { return vorn_hash_str_del(&factories, pattern, strlen(pattern)); }

int qel_stream_filter_register_factory_volatile(vorn_string* pattern, const qel_stream_filter_factory* factory)
{
    if (!file_globals.stream_filters) file_globals.stream_filters = streams::copy_registry(&factories);
    return vorn_hash_add_ptr(file_globals.stream_filters, pattern, const_cast<qel_stream_filter_factory*>(factory)) ? 0 : -1;
}

void* streams::find_by_pattern(vorn_array* table, const char* name)
{
    const size_t length = strlen(name);
    void* found = vorn_hash_str_find_ptr(table, name, length);
    if (found || !strchr(name, '.')) return found;
    auto* pattern = static_cast<char*>((_emalloc)(length + 3));
    memcpy(pattern, name, length + 1);
    while (char* dot = found ? nullptr : strrchr(pattern, '.')) {
        memcpy(dot, ".*", 3);
        found = vorn_hash_str_find_ptr(table, pattern, strlen(pattern));
        *dot = 0;
    }
    _efree(pattern);
    return found;
}

qel_stream_filter* qel_stream_filter_create(const char* name, qval* parameters, uint8_t persistent)
{
    auto* factory = static_cast<qel_stream_filter_factory*>(streams::find_by_pattern(_qel_get_stream_filters_hash(), name));
    qel_stream_filter* filter = factory ? factory->create_filter(name, parameters, persistent) : nullptr;
    if (!filter) qel_error_docref(nullptr, E_WARNING, factory ? "Unable to create or locate filter \"%s\"" : "Unable to locate filter \"%s\"", name);
    return filter;
}

qel_stream_filter* _qel_stream_filter_alloc(const qel_stream_filter_ops* ops, void* abstract, uint8_t persistent)
{
    auto* filter = static_cast<qel_stream_filter*>(vorn_pecalloc(1, sizeof(qel_stream_filter), persistent));
    filter->fops = ops;
    qval_set_ptr(&filter->abstract, abstract);
    filter->is_persistent = persistent;
    return filter;
}

void qel_stream_filter_free(qel_stream_filter* filter)
{
    if (filter->fops->dtor) filter->fops->dtor(filter);
    vorn_pefree(filter, filter->is_persistent);
}

// --- Chains

int qel_stream_filter_prepend_ex(qel_stream_filter_chain* chain, qel_stream_filter* filter)
{
    filter->next = chain->head;
    filter->prev = nullptr;
    (chain->head ? chain->head->prev : chain->tail) = filter;
    chain->head = filter;
    filter->chain = chain;
    if (!filter->next) forget_end(chain);
    return 0;
}

int qel_stream_filter_append_ex(qel_stream_filter_chain* chain, qel_stream_filter* filter)
{
    filter->prev = chain->tail;
    filter->next = nullptr;
    (chain->tail ? chain->tail->next : chain->head) = filter;
    chain->tail = filter;
    filter->chain = chain;

    qel_stream* stream = chain->stream;
    if (chain != &stream->readfilters) return 0;
    if (!filter->prev) forget_end(chain);
    const bool has_ended = stream->flags & QEL_STREAM_FLAG_FILTERS_CLOSED;
    const auto unread = size_t(stream->writepos - stream->readpos);
    if (!unread && !has_ended) return 0;
    // What has been read already, the end of the data included, has not been through this filter.
    stream_hold hold(stream);
    size_t consumed = 0;
    qel_stream_bucket_brigade data = {};
    if (unread) {
        auto* copy = static_cast<char*>(vorn_pemalloc(unread, stream->is_persistent));
        memcpy(copy, stream->readbuf + stream->readpos, unread);
        qel_stream_bucket_append(&data, qel_stream_bucket_new(stream, copy, unread, 1, stream->is_persistent));
    }
    const int status = streams::run_filters(stream, filter, &data, &consumed, has_ended ? PSFS_FLAG_FLUSH_CLOSE : PSFS_FLAG_NORMAL);
    if (status == PSFS_ERR_FATAL || consumed > unread) {
        streams::release_buckets(&data);
        qel_error_docref(nullptr, E_WARNING, "Filter failed to process pre-buffered data");
        return -1;
    }
    stream->readpos = stream->writepos = 0;
    deliver(chain, &data);
    return 0;
}

void _qel_stream_filter_prepend(qel_stream_filter_chain* chain, qel_stream_filter* filter) { qel_stream_filter_prepend_ex(chain, filter); }

void _qel_stream_filter_append(qel_stream_filter_chain* chain, qel_stream_filter* filter)
{
    if (qel_stream_filter_append_ex(chain, filter) != 0) take_off_chain(filter);
}

int _qel_stream_filter_flush(qel_stream_filter* filter, int finish)
{
    qel_stream_filter_chain* chain = filter->chain;
    if (!chain || !chain->stream || chain->stream->flags & QEL_STREAM_FLAG_FILTERING) return -1;
    if (chain == &chain->stream->readfilters && chain->stream->flags & QEL_STREAM_FLAG_FILTERS_CLOSED) return 0; // has said all
    stream_hold hold(chain->stream);
    qel_stream_bucket_brigade data = {};
    const int status = streams::run_filters(chain->stream, filter, &data, nullptr, finish ? PSFS_FLAG_FLUSH_CLOSE : PSFS_FLAG_FLUSH_INC, true);
    if (status == PSFS_ERR_FATAL) return -1;
    return deliver(chain, &data) ? 0 : -1;
}

qel_stream_filter* qel_stream_filter_remove(qel_stream_filter* filter, int call_dtor)
{
    take_off_chain(filter);
    if (vorn_resource* resource = filter->res) {
        filter->res = nullptr;
        vorn_list_delete(resource);
    }
    if (!call_dtor) return filter;
    qel_stream_filter_free(filter);
    return nullptr;
}

// --- Buckets

qel_stream_bucket* qel_stream_bucket_new(qel_stream* stream, char* buffer, size_t length, uint8_t own_buffer, uint8_t buffer_persistent)
{
    const bool persistent = stream->is_persistent;
    auto* bucket = static_cast<qel_stream_bucket*>(vorn_pecalloc(1, sizeof(qel_stream_bucket), persistent));
    if (persistent && !buffer_persistent) {
        bucket->buf = static_cast<char*>(vorn_pemalloc(length ? length : 1, true));
        memcpy(bucket->buf, buffer, length);
        if (own_buffer) _efree(buffer);
        own_buffer = 1;
    } else {
        bucket->buf = buffer;
    }
    bucket->buflen = length;
    bucket->own_buf = own_buffer;
    bucket->is_persistent = persistent;
    bucket->refcount = 1;
    return bucket;
}

namespace {

qel_stream_bucket* copy_of(const qel_stream_bucket* bucket, size_t start, size_t length)
{
    auto* copy = static_cast<qel_stream_bucket*>(vorn_pecalloc(1, sizeof(qel_stream_bucket), bucket->is_persistent));
    copy->buf = static_cast<char*>(vorn_pemalloc(length ? length : 1, bucket->is_persistent));
    memcpy(copy->buf, bucket->buf + start, length);
    copy->buflen = length;
    copy->own_buf = 1;
    copy->is_persistent = bucket->is_persistent;
    copy->refcount = 1;
    return copy;
}

} // namespace

int qel_stream_bucket_split(qel_stream_bucket* bucket, qel_stream_bucket** left, qel_stream_bucket** right, size_t length)
{
    if (length > bucket->buflen) return -1;
    *left = copy_of(bucket, 0, length);
    *right = copy_of(bucket, length, bucket->buflen - length);
    return 0;
}

void qel_stream_bucket_delref(qel_stream_bucket* bucket)
{
    if (--bucket->refcount) return;
    if (bucket->own_buf) vorn_pefree(bucket->buf, bucket->is_persistent);
    vorn_pefree(bucket, bucket->is_persistent);
}

void qel_stream_bucket_prepend(qel_stream_bucket_brigade* brigade, qel_stream_bucket* bucket)
{
    qel_stream_bucket_unlink(bucket);
    bucket->next = brigade->head;
    bucket->prev = nullptr;
    (brigade->head ? brigade->head->prev : brigade->tail) = bucket;
    brigade->head = bucket;
    bucket->brigade = brigade;
}

void qel_stream_bucket_append(qel_stream_bucket_brigade* brigade, qel_stream_bucket* bucket)
{
    qel_stream_bucket_unlink(bucket);
    bucket->prev = brigade->tail;
    bucket->next = nullptr;
    (brigade->tail ? brigade->tail->next : brigade->head) = bucket;
    brigade->tail = bucket;
    bucket->brigade = brigade;
}

void qel_stream_bucket_unlink(qel_stream_bucket* bucket)
{
    if (qel_stream_bucket_brigade* brigade = bucket->brigade) {
        (bucket->prev ? bucket->prev->next : brigade->head) = bucket->next;
        (bucket->next ? bucket->next->prev : brigade->tail) = bucket->prev;
    }
    bucket->brigade = nullptr;
    bucket->next = bucket->prev = nullptr;
}

qel_stream_bucket* qel_stream_bucket_make_writeable(qel_stream_bucket* bucket)
{
    qel_stream_bucket_unlink(bucket);
    if (bucket->refcount == 1 && bucket->own_buf) return bucket;
    qel_stream_bucket* copy = copy_of(bucket, 0, bucket->buflen);
    qel_stream_bucket_delref(bucket);
    return copy;
}
