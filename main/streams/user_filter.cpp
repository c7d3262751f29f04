/* Filters written by scripts: classes that extend qel_user_filter, registered under a name.

   Buckets and brigades reach the script as resources. A brigade lives on the stack of the filter's caller, so its resource is closed when the
   method has returned. A bucket's resource holds one count of it, the brigade that the script appends it to another one. */
#include <string.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/properties.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "main/errors.h"
#include "main/streams/internal.h"
#include "main/streams/script_object.h"

namespace {

int filter_resource, brigade_resource, bucket_resource;

/// Of this request: filter name -> class name. Classes are looked up when a filter is made.
vorn_array* filter_classes;

void set_property(vorn_object* object, const char* name, qval value)
{
    vorn_update_property(object->ce, object, name, strlen(name), &value);
    qval_release(&value);
}

// --- The filter

/// A resource for the time of one call: the brigade is on the caller's stack.
struct brigade_handle {
    vorn_resource* resource;
    explicit brigade_handle(qel_stream_bucket_brigade* brigade)
        : resource(vorn_register_resource(brigade, brigade_resource))
        , end({ resource })
    {
    }

private:
    struct release {
        vorn_resource* resource;
        void operator()() const
        {
            vorn_list_close(resource);
            vorn_list_delete(resource);
        }
    };
    at_scope_end<release> end;
};

int call_filter(
    qel_stream* stream, vorn_object* object, qel_stream_bucket_brigade* in, qel_stream_bucket_brigade* out, size_t* bytes_consumed, bool closing)
{
    qval held;
    qval_set_object(&held, object);
    object->header.refcount++;
    set_property(object, "stream", script::of(stream->res));

    brigade_handle in_handle(in), out_handle(out);
    vorn_reference* consumed = script::variable();
    if (bytes_consumed) qval_set_int(&consumed->val, int64_t(*bytes_consumed));
    qval result;
    const script::outcome outcome = script::call(
        object, "filter", &result, { script::of(in_handle.resource), script::of(out_handle.resource), script::of(consumed), script::of(closing) });
    int status = PSFS_ERR_FATAL;
    if (outcome == script::outcome::done) {
        status = int(qval_get_long(&result));
        if (bytes_consumed) *bytes_consumed = size_t(qval_get_long(&consumed->val));
    } else if (outcome == script::outcome::missing) {
        qel_error_docref(nullptr, E_WARNING, "Failed to call filter function");
    }
    qval_release(&result);
    qval variable;
    qval_set_reference(&variable, consumed);
    qval_release(&variable);

    vorn_unset_property(object->ce, object, "stream", strlen("stream")); // or the two would keep each other alive
    qval_release(&held);
    return status;
}

int filter_data(
    qel_stream* stream, qel_stream_filter* filter, qel_stream_bucket_brigade* in, qel_stream_bucket_brigade* out, size_t* bytes_consumed, int flags)
{
    if (executor_globals.flags & VORN_EXECUTOR_GIVEN_UP) return PSFS_ERR_FATAL;
    if (flags == PSFS_FLAG_START_AGAIN) return PSFS_FEED_ME; // scripts know nothing of this
    int status;
    {
        const streams::stays_open while_it_runs(stream);
        status = call_filter(stream, filter->abstract.obj, in, out, bytes_consumed, flags & PSFS_FLAG_FLUSH_CLOSE);
    }
    if (in->head && !executor_globals.exception) qel_error_docref(nullptr, E_WARNING, "Unprocessed filter buckets remaining on input brigade");
    streams::release_buckets(in);
    if (status != PSFS_PASS_ON) streams::release_buckets(out);
    return status;
}

void close_filter(qel_stream_filter* filter)
{
    if (filter->abstract.type != QVAL_TYPE_OBJECT) return;
    qval object = filter->abstract, result;
    qval_set_undef(&filter->abstract);
    script::call(object.obj, "onClose", &result);
    qval_release(&result);
    qval_release(&object);
}

constexpr qel_stream_filter_ops user_filter_ops = { filter_data, close_filter, "user-filter" };

/// The class registered for the name; null after a warning.
vorn_class_entry* class_for(const char* filter_name)
{
    auto* name = static_cast<vorn_string*>(filter_classes ? streams::find_by_pattern(filter_classes, filter_name) : nullptr);
    if (!name) return nullptr;
    vorn_class_entry* ce = vorn_lookup_class(name);
    if (!ce && !executor_globals.exception)
        qel_error_docref(nullptr, E_WARNING, "User-filter \"%s\" requires class \"%s\", but that class is not defined", filter_name, name->val);
    return ce;
}

qel_stream_filter* create_filter(const char* name, qval* parameters, uint8_t persistent)
{
    if (persistent) {
        qel_error_docref(nullptr, E_WARNING, "Cannot use a user-space filter with a persistent stream");
        return nullptr;
    }
    vorn_class_entry* ce = class_for(name);
    qval object;
    if (!ce || object_init_ex(&object, ce) != 0) return nullptr;
    set_property(object.obj, "filtername", script::of(name));
    qval given;
    qval_set_null(&given);
    if (parameters) qval_copy(&given, parameters);
    set_property(object.obj, "params", given);

    qval result;
    const script::outcome outcome = script::call(object.obj, "onCreate", &result);
    const bool refused = result.type == QVAL_TYPE_FALSE || outcome == script::outcome::threw;
    qval_release(&result);
    if (refused) {
        qval_release(&object);
        return nullptr;
    }
    qel_stream_filter* filter = _qel_stream_filter_alloc(&user_filter_ops, nullptr, 0);
    filter->abstract = object;
    qval handle;
    qval_set_resource(&handle, vorn_register_resource(filter, filter_resource));
    set_property(object.obj, "filter", handle);
    return filter;
}

constexpr qel_stream_filter_factory user_filter_factory = { create_filter };

// --- What scripts can do

bool stream_filter_register(vorn_string* filter_name, vorn_string* class_name)
{
    if (!filter_name->len || !class_name->len) {
        vorn_argument_value_error(filter_name->len ? 2 : 1, "must be a non-empty string");
        return false;
    }
    if (!filter_classes) filter_classes = vorn_new_table(8, [](qval* name) { vorn_string_release(name->str); });
    if (!vorn_hash_add_ptr(filter_classes, filter_name, vorn_string_hold(class_name))) {
        vorn_string_release(class_name);
        return false;
    }
    if (qel_stream_filter_register_factory_volatile(filter_name, &user_filter_factory) == 0) return true;
    vorn_hash_del(filter_classes, filter_name);
    return false;
}

void stream_get_filters(qval* return_value)
{
    vorn_array* names = qval_set_new_array(return_value, 0);
    for (vorn_element bucket : elements(_qel_get_stream_filters_hash())) {
        qval name;
        qval_set_string(&name, vorn_string_hold(bucket.key));
        vorn_hash_next_index_insert(names, &name);
    }
}

qel_stream_bucket_brigade* brigade_of(vorn_resource* handle)
{
    return static_cast<qel_stream_bucket_brigade*>(vorn_fetch_resource(handle, "userfilter.bucket brigade", brigade_resource));
}

/// The bucket as scripts see it; takes over the caller's count.
vorn_object* bucket_object(qel_stream_bucket* bucket)
{
    qval object;
    object_init(&object);
    add_property_resource_ex(&object, "bucket", strlen("bucket"), vorn_register_resource(bucket, bucket_resource));
    add_property_stringl_ex(&object, "data", strlen("data"), bucket->buf, bucket->buflen);
    add_property_long_ex(&object, "datalen", strlen("datalen"), int64_t(bucket->buflen));
    return object.obj;
}

vorn_object* stream_bucket_make_writeable(vorn_resource* handle)
{
    qel_stream_bucket_brigade* brigade = brigade_of(handle);
    return brigade && brigade->head ? bucket_object(qel_stream_bucket_make_writeable(brigade->head)) : nullptr;
}

void replace_content(qel_stream_bucket* bucket, const vorn_string* data)
{
    if (bucket->buflen != data->len) {
        bucket->buf = static_cast<char*>(vorn_perealloc(bucket->buf, data->len ? data->len : 1, bucket->is_persistent));
        bucket->buflen = data->len;
    }
    memcpy(bucket->buf, data->val, data->len);
}

/// As a count of the caller's own: the object may be of any class.
qval property_of(vorn_object* object, const char* name)
{
    qval buffer, value;
    qval_set_undef(&buffer);
    qval_set_null(&value);
    const qval* found = vorn_read_property(nullptr, object, name, strlen(name), true, &buffer);
    if (found->type != QVAL_TYPE_UNDEF) qval_copy_deref(&value, found);
    if (found == &buffer) qval_release(&buffer);
    return value;
}

template <auto Add> void add_bucket(vorn_resource* handle, vorn_object* object)
{
    qval holder = property_of(object, "bucket"), data = property_of(object, "data");
    qel_stream_bucket_brigade* brigade = executor_globals.exception ? nullptr : brigade_of(handle);
    qel_stream_bucket* bucket = nullptr;
    if (brigade && holder.type == QVAL_TYPE_NULL)
        vorn_argument_value_error(2, "must be an object that has a \"bucket\" property");
    else if (brigade)
        bucket = static_cast<qel_stream_bucket*>(vorn_fetch_resource_ex(&holder, "userfilter.bucket", bucket_resource));
    if (bucket) {
        if (bucket->brigade) { // added before: that place is given up
            qel_stream_bucket_unlink(bucket);
            qel_stream_bucket_delref(bucket);
        }
        if (data.type == QVAL_TYPE_STRING) {
            holder.res->ptr = bucket = qel_stream_bucket_make_writeable(bucket);
            replace_content(bucket, data.str);
        }
        Add(brigade, bucket);
        bucket->refcount++;
    }
    qval_release(&data);
    qval_release(&holder);
}

vorn_object* stream_bucket_new(vorn_resource* handle, vorn_string* data)
{
    auto* stream = static_cast<qel_stream*>(vorn_fetch_resource2(handle, "stream", qel_file_le_stream(), qel_file_le_pstream()));
    if (!stream) return nullptr;
    auto* copy = static_cast<char*>(vorn_pemalloc(data->len ? data->len : 1, stream->is_persistent));
    memcpy(copy, data->val, data->len);
    return bucket_object(qel_stream_bucket_new(stream, copy, data->len, 1, stream->is_persistent));
}

constexpr vorn_function_entry methods[] = {
    method<"filter($in, $out, &$consumed, $closing)", [](vorn_object*, vorn_resource*, vorn_resource*, reference, qval*) {}>,
    method<"onCreate()", [](vorn_object*) { return true; }>,
    method<"onClose()", [](vorn_object*) {}>,
    {},
};
constexpr class_property properties[] = { property<"public $filtername = \"\"">, property<"public $params = \"\"">, {} };

constexpr constant_row constants[] = {
    { "PSFS_PASS_ON", PSFS_PASS_ON },
    { "PSFS_FEED_ME", PSFS_FEED_ME },
    { "PSFS_ERR_FATAL", PSFS_ERR_FATAL },
    { "PSFS_FLAG_NORMAL", PSFS_FLAG_NORMAL },
    { "PSFS_FLAG_FLUSH_INC", PSFS_FLAG_FLUSH_INC },
    { "PSFS_FLAG_FLUSH_CLOSE", PSFS_FLAG_FLUSH_CLOSE },
};

} // namespace

extern constexpr vorn_function_entry user_filter_functions[] = {
    fn<"stream_bucket_make_writeable($brigade): ?object", stream_bucket_make_writeable>,
    fn<"stream_bucket_prepend($brigade, object $bucket): void", add_bucket<qel_stream_bucket_prepend>>,
    fn<"stream_bucket_append($brigade, object $bucket): void", add_bucket<qel_stream_bucket_append>>,
    fn<"stream_bucket_new($stream, string $data): object", stream_bucket_new>,
    fn<"stream_get_filters(): array", stream_get_filters>,
    fn<"stream_filter_register(string $filter_name, string $class): bool", stream_filter_register>,
    {},
};

int qel_user_filters_module_startup(int, int module_number)
{
    register_class({ .name = "qel_user_filter", .methods = methods, .properties = properties });
    filter_resource = vorn_register_list_destructors_ex(nullptr, nullptr, "userfilter.filter", module_number);
    brigade_resource = vorn_register_list_destructors_ex(nullptr, nullptr, "userfilter.bucket brigade", module_number);
    bucket_resource
        = vorn_register_list_destructors_ex([](vorn_resource* resource) { qel_stream_bucket_delref(static_cast<qel_stream_bucket*>(resource->ptr)); },
            nullptr, "userfilter.bucket", module_number);
    register_constants(constants, module_number);
    return 0;
}

int qel_user_filters_request_shutdown(int, int)
{
    if (filter_classes) vorn_array_destroy(filter_classes);
    filter_classes = nullptr;
    return 0;
}
