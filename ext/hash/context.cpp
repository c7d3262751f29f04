/* hash() and its relatives, and HashContext, which takes its data piece by piece.

   Reading a stream can run script code, which may finish the very context that is being fed. So after each read it is looked at again. */
#include "Vorn/api/builders.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/store.h"
#include "ext/hash/functions.h"
#include "main/streams/globals.h"

using namespace hashing;

vorn_class_entry* qel_hashcontext_ce;

namespace {

vorn_object_handlers handlers;

const qel_hash_ops* find(vorn_string* algo)
{
    const qel_hash_ops* ops = qel_hash_fetch_ops(algo);
    if (!ops) vorn_argument_value_error(1, "must be a valid hashing algorithm");
    return ops;
}

/// The digest of whatever `feed_data` feeds; null when that fails.
vorn_string* digest_of(const qel_hash_ops* ops, bool binary, auto feed_data)
{
    void* context = new_context(ops);
    ops->hash_init(context);
    vorn_string* result = nullptr;
    if (feed_data(context)) {
        result = new_result(ops->digest_size);
        ops->hash_final(reinterpret_cast<uint8_t*>(result->val), context);
    }
    _efree(context);
    return result && !binary ? as_text(result) : result;
}

vorn_string* hash_file(vorn_string* algo, path filename, bool binary)
{
    const qel_hash_ops* ops = find(algo);
    if (!ops) return nullptr;
    return digest_of(ops, binary, [=](void* context) {
        return files::take_whole(filename, file_globals.default_context, [=](std::string_view chunk) {
            feed(ops, context, chunk);
            return true;
        });
    });
}

vorn_array* hash_algos() { return names(false); }

bool hash_equals(unchecked known, unchecked given)
{
    uint32_t number = 1;
    for (const qval* value : { known.value, given.value }) {
        if (value->type != QVAL_TYPE_STRING)
            return vorn_argument_type_error(number, "must be of type string, %s given", vorn_qval_type_name(value)), false;
        number++;
    }
    const vorn_string *a = known.value->str, *b = given.value->str;
    if (a->len != b->len) return false;
    unsigned difference = 0; // all bytes, whatever they are: the time must not tell where the first difference is
    for (size_t i = 0; i < a->len; i++) difference |= uint8_t(a->val[i] ^ b->val[i]);
    return difference == 0;
}

// --- HashContext objects

hash_context_state* state_of(vorn_object* object)
{
    return reinterpret_cast<hash_context_state*>(reinterpret_cast<char*>(object) - offsetof(hash_context_state, std));
}

vorn_object* create(vorn_class_entry* ce)
{
    auto* hash = static_cast<hash_context_state*>(_ecalloc(1, sizeof(hash_context_state) + vorn_object_properties_size(ce)));
    vorn_object_std_init(&hash->std, ce);
    object_properties_init(&hash->std, ce);
    hash->std.handlers = &handlers;
    return &hash->std;
}

void end(hash_context_state* hash)
{
    if (hash->key) wipe_and_free(hash->key, hash->ops->block_size);
    if (hash->context) _efree(hash->context);
    hash->key = nullptr;
    hash->context = nullptr;
}

void free(vorn_object* object)
{
    end(state_of(object));
    vorn_object_std_dtor(object);
}

/// Without a context when the original has none or its algorithm cannot copy it.
vorn_object* clone(vorn_object* object)
{
    const hash_context_state* source = state_of(object);
    hash_context_state* copy = state_of(create(object->ce));
    const qel_hash_ops* ops = copy->ops = source->ops;
    copy->options = source->options;
    if (source->context) {
        copy->context = new_context(ops);
        ops->hash_init(copy->context);
        if (ops->hash_copy(ops, source->context, copy->context) != 0) end(copy);
    }
    if (copy->context && source->key) {
        copy->key = static_cast<uint8_t*>(_emalloc(ops->block_size));
        memcpy(copy->key, source->key, ops->block_size);
    }
    vorn_objects_clone_members(&copy->std, object);
    return &copy->std;
}

bool is_live(const hash_context_state* hash)
{
    if (hash->context) [[likely]]
        return true;
    vorn_argument_type_error(1, "must be a valid Hash Context resource");
    return false;
}

enum { HASH_HMAC = 1 };

vorn_object* hash_init(vorn_string* algo, int64_t flags, std::string_view key)
{
    const qel_hash_ops* ops = find(algo);
    if (!ops) return nullptr;
    if (flags & HASH_HMAC) {
        if (!ops->is_crypto) return vorn_argument_value_error(1, "must be a cryptographic hashing algorithm if HMAC is requested"), nullptr;
        if (key.empty()) return vorn_argument_value_error(3, "cannot be empty when HMAC is requested"), nullptr;
    }
    hash_context_state* hash = state_of(create(qel_hashcontext_ce));
    hash->ops = ops;
    hash->options = flags;
    hash->context = new_context(ops);
    if (flags & HASH_HMAC) hash->key = new_inner_pad(ops, hash->context, key);
    ops->hash_init(hash->context);
    if (hash->key) ops->hash_update(hash->context, hash->key, ops->block_size);
    return &hash->std;
}

bool hash_update(vorn_object* context, std::string_view data)
{
    const hash_context_state* hash = state_of(context);
    if (!is_live(hash)) return false;
    feed(hash->ops, hash->context, data);
    return true;
}

int64_t hash_update_stream(vorn_object* context, vorn_resource* handle, int64_t length)
{
    if (!is_live(state_of(context))) return 0;
    qel_stream* stream = files::stream_of(handle);
    if (!stream) return 0;
    const stream_hold hold(stream);
    int64_t total = 0;
    char chunk[1024];
    while (length) {
        const ssize_t count = _qel_stream_read(stream, chunk, length > 0 && length < 1024 ? size_t(length) : sizeof chunk);
        if (count <= 0 || !hash_update(context, { chunk, size_t(count) })) break;
        if (length > 0) length -= count;
        total += count;
    }
    return total;
}

bool hash_update_file(vorn_object* context, path filename, vorn_resource* given_context)
{
    qel_stream_context* stream_context;
    if (!is_live(state_of(context)) || !files::find_context(given_context, &stream_context)) return false;
    return files::take_whole(filename, stream_context, [=](std::string_view chunk) { return hash_update(context, chunk); });
}

vorn_string* hash_final(vorn_object* context, bool binary)
{
    hash_context_state* hash = state_of(context);
    if (!is_live(hash)) return nullptr;
    const qel_hash_ops* ops = hash->ops;
    vorn_string* result = new_result(ops->digest_size);
    auto* digest = reinterpret_cast<uint8_t*>(result->val);
    ops->hash_final(digest, hash->context);
    if (hash->key) finish_hmac(ops, hash->context, hash->key, digest);
    end(hash);
    return binary ? result : as_text(result);
}

vorn_object* hash_copy(vorn_object* context)
{
    vorn_object* copy = clone(context);
    if (state_of(copy)->context) return copy;
    vorn_object_release(copy);
    vorn_throw_error(nullptr, "Cannot copy hash");
    return nullptr;
}

// --- Storing and restoring

void refuse(const char* message) { vorn_throw_exception(nullptr, message, 0); }
constexpr char hmac_is_not_stored[] = "HashContext with HASH_HMAC option cannot be serialized"; // the key would go with it
constexpr char malformed[] = "Incomplete or ill-formed serialization data";

void construct(vorn_object*) { vorn_throw_error(nullptr, "Illegal call to private/final constructor"); }

vorn_array* serialize(vorn_object* self)
{
    const hash_context_state* hash = state_of(self);
    if (hash->options & HASH_HMAC) return refuse(hmac_is_not_stored), nullptr;
    qval state;
    qval_set_null(&state);
    int64_t magic = 0;
    if (!hash->ops || !hash->ops->hash_serialize || hash->ops->hash_serialize(hash, &magic, &state) != 0) {
        qval_release(&state);
        vorn_throw_exception_ex(nullptr, 0, "HashContext for algorithm \"%s\" cannot be serialized", hash->ops ? hash->ops->algo : "");
        return nullptr;
    }
    qval list, properties;
    qval_set_new_array(&list, 5);
    add_next_index_string(&list, hash->ops->algo);
    add_next_index_long(&list, hash->options);
    vorn_hash_next_index_insert(list.arr, &state);
    add_next_index_long(&list, magic);
    qval_set_array(&properties, vorn_array_hold(self->handlers->get_properties(self)));
    vorn_hash_next_index_insert(list.arr, &properties);
    return list.arr;
}

void unserialize(vorn_object* self, vorn_array* data)
{
    hash_context_state* hash = state_of(self);
    if (hash->context) return refuse("HashContext::__unserialize called on initialized object");
    qval* parts[5];
    constexpr int types[5] = { QVAL_TYPE_STRING, QVAL_TYPE_LONG, 0, QVAL_TYPE_LONG, QVAL_TYPE_ARRAY };
    for (uint64_t i = 0; i < 5; i++) {
        parts[i] = vorn_hash_index_find(data, i);
        if (parts[i]) parts[i] = qval_deref(parts[i]);
        if (!parts[i] || (types[i] && parts[i]->type != types[i])) return refuse(malformed);
    }
    const auto [algo, options, state, magic, properties] = parts;
    if (options->lval & HASH_HMAC) return refuse(hmac_is_not_stored);
    const qel_hash_ops* ops = qel_hash_fetch_ops(algo->str);
    if (!ops) return refuse("Unknown hash algorithm");
    if (!ops->hash_unserialize) {
        vorn_throw_exception_ex(nullptr, 0, "Hash algorithm \"%s\" cannot be unserialized", ops->algo);
        return;
    }
    hash->ops = ops;
    hash->options = options->lval;
    hash->context = new_context(ops);
    ops->hash_init(hash->context);
    if (const int error = ops->hash_unserialize(hash, magic->lval, state)) {
        end(hash);
        vorn_throw_exception_ex(nullptr, 0, "%s (\"%s\" code %d)", malformed, ops->algo, error);
        return;
    }
    object_properties_load(self, properties->arr);
}

constexpr vorn_function_entry context_methods[] = {
    method<"private __construct()", construct>,
    method<"__serialize(): array", serialize>,
    method<"__unserialize(array $data): void", unserialize>,
    {},
};
constexpr class_description context_class = {
    .name = "HashContext",
    .flags = VORN_CLASS_FINAL,
    .methods = context_methods,
    .create_object = create,
};

} // namespace

vorn_string* hashing::as_text(vorn_string* digest)
{
    vorn_string* text = digest_result(reinterpret_cast<const uint8_t*>(digest->val), digest->len, false);
    vorn_string_release(digest);
    return text;
}

vorn_string* hashing::hash_text(vorn_string* algo, std::string_view data, bool binary)
{
    const qel_hash_ops* ops = find(algo);
    if (!ops) return nullptr;
    return digest_of(ops, binary, [=](void* context) {
        feed(ops, context, data);
        return true;
    });
}

void hashing::register_context_class()
{
    handlers = std_object_handlers;
    handlers.offset = offsetof(hash_context_state, std);
    handlers.free_obj = free;
    handlers.clone_obj = clone;
    handlers.compare = vorn_compare_object_identity;
    qel_hashcontext_ce = register_class(context_class);
}

extern constexpr vorn_function_entry hash_functions[] = {
    fn<"hash(string $algo, string $data, bool $binary = false): string", hash_text>,
    fn<"hash_file(string $algo, string $filename, bool $binary = false): string|false", hash_file>,
    fn<"hash_init(string $algo, int $flags = 0, string $key = \"\"): HashContext", hash_init>,
    fn<"hash_update(HashContext $context, string $data): bool", hash_update>,
    fn<"hash_update_stream(HashContext $context, $stream, int $length = -1): int", hash_update_stream>,
    fn<"hash_update_file(HashContext $context, string $filename, $stream_context = null): bool", hash_update_file>,
    fn<"hash_final(HashContext $context, bool $binary = false): string", hash_final>,
    fn<"hash_copy(HashContext $context): HashContext", hash_copy>,
    fn<"hash_algos(): array", hash_algos>,
    fn<"hash_equals(string $known_string, string $user_string): bool", hash_equals>,
    {},
};
