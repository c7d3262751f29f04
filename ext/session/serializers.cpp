/* From $_SESSION to the stored text and back, in three formats. The texts lie in files and databases, so their form is fixed.

   qel            name|value name|value …      without anything in between
   qel_binary     length, name, value …        the length in one byte
   qel_serialize  the whole array as one value

   Values have the form of serialize(). Reading one can run script code, which may look at $_SESSION. So values wait in the reader's own cells,
   where later ones can refer to them, and get into $_SESSION together at the end. */
#include <strings.h>

#include "Vorn/base/smart_str.h"
#include "Vorn/objects/exceptions.h"
#include "ext/session/running_session.h"
#include "ext/standard/variables/variables.h"

using namespace sessions;

namespace {

bool encoding_failed;
bool is_to_be_stored = true; // else the script sees for itself what its text lacks

/// Calls write(name, value) for every entry with a name. False as soon as that gives false.
template <typename Write> bool write_entries(Write write)
{
    const array_ref entries(vorn_array_hold(session_array())); // script code may change $_SESSION meanwhile
    for (auto [h, key, cell] : followed_elements(entries)) {
        if (!key) {
            qel_error_docref(nullptr, E_WARNING, "Skipping numeric key %ld", long(h));
            continue;
        }
        qval* current = qel_get_session_var(key);
        if (!current) continue;
        qval value;
        qval_copy(&value, current);
        const bool goes_on = write(key, &value);
        qval_release(&value);
        if (!goes_on) return false;
    }
    return true;
}

/// What write(text, state) writes, or null: that gave false, or nothing came.
template <typename Write> vorn_string* written_text(Write write)
{
    smart_str text = {};
    on_bailout make_room([&] { smart_str_free(&text); }); // a second try needs it
    qel_var_serialize_state* state = qel_var_serialize_init();
    const bool complete = write(&text, &state);
    qel_var_serialize_destroy(state);
    if (complete && smart_str_length(&text)) return smart_str_extract(&text);
    smart_str_free(&text);
    return nullptr;
}

vorn_string* encode_text()
{
    return written_text([](smart_str* text, qel_var_serialize_state** state) {
        return write_entries([=](vorn_string* name, qval* value) {
            if (memchr(name->val, '|', name->len)) {
                encoding_failed = true;
                if (is_to_be_stored)
                    qel_error_docref(nullptr, E_WARNING, "The session cannot be stored with the entry \"%s\": its name holds a \"|\"", name->val);
                return false;
            }
            smart_str_append(text, name);
            smart_str_appendc(text, '|');
            qel_var_serialize(text, value, state);
            return true;
        });
    });
}

vorn_string* encode_binary()
{
    return written_text([](smart_str* text, qel_var_serialize_state** state) {
        return write_entries([=](vorn_string* name, qval* value) {
            if (name->len > 127) {
                if (is_to_be_stored) qel_error_docref(nullptr, E_WARNING, "Skipping the entry \"%s\": its name is longer than 127 bytes", name->val);
                return true;
            }
            smart_str_appendc(text, char(name->len));
            smart_str_append(text, name);
            qel_var_serialize(text, value, state);
            return true;
        });
    });
}

vorn_string* encode_whole()
{
    return written_text([](smart_str* text, qel_var_serialize_state** state) {
        qval entries;
        qval_copy(&entries, &ps_globals.session_vars_ref.ref->val);
        qel_var_serialize(text, &entries, state);
        qval_release(&entries);
        return true;
    });
}

// --- Reading

/// Reads records: find_name() gives the name at the cursor and moves on, or a name without bytes at a fault.
template <typename FindName> int read_entries(const char* bytes, size_t length, FindName find_name)
{
    const auto* cursor = reinterpret_cast<const unsigned char*>(bytes);
    const unsigned char* end = cursor + length;
    qel_var_unserialize_state* state = qel_var_unserialize_init();
    vorn_array* places = vorn_new_array(0); // by name: where its value waits
    bool complete = true;
    while (complete && cursor < end) {
        const std::string_view name = find_name(cursor, end);
        complete = name.data() != nullptr;
        if (!complete) break;
        qval* value = var_tmp_var(&state);
        complete = qel_var_unserialize(value, &cursor, end, &state) != 0;
        if (!complete) break;
        qval place;
        qval_set_ptr(&place, value);
        vorn_hash_str_update(places, name.data(), name.size(), &place);
    }
    for (vorn_element bucket : elements(places)) {
        auto* place = static_cast<qval*>(bucket.val.ptr);
        qval value;
        qval_copy_value(&value, place);
        qval_set_undef(place);
        if (!qel_set_session_var(bucket.key, &value, nullptr)) qval_release(&value);
    }
    vorn_array_release(places);
    qel_var_unserialize_destroy(state);
    return complete ? 0 : -1;
}

int decode_text(const char* bytes, size_t length)
{
    return read_entries(bytes, length, [](const unsigned char*& cursor, const unsigned char* end) -> std::string_view {
        const auto* name = reinterpret_cast<const char*>(cursor);
        const void* separator = memchr(name, '|', size_t(end - cursor));
        if (!separator) return {};
        cursor = static_cast<const unsigned char*>(separator) + 1;
        return { name, size_t(cursor - 1 - reinterpret_cast<const unsigned char*>(name)) };
    });
}

int decode_binary(const char* bytes, size_t length)
{
    return read_entries(bytes, length, [](const unsigned char*& cursor, const unsigned char* end) -> std::string_view {
        const size_t name_length = *cursor & 127;
        if (name_length >= size_t(end - cursor)) return {};
        const char* name = reinterpret_cast<const char*>(cursor) + 1;
        cursor += 1 + name_length;
        return { name, name_length };
    });
}

int decode_whole(const char* bytes, size_t length)
{
    const auto* cursor = reinterpret_cast<const unsigned char*>(bytes);
    qel_var_unserialize_state* state = qel_var_unserialize_init();
    qval* place = var_tmp_var(&state);
    const bool complete = qel_var_unserialize(place, &cursor, cursor + length, &state) != 0;
    qval value;
    qval_set_undef(&value);
    if (complete) {
        qval_copy_value(&value, place);
        qval_set_undef(place);
    }
    if (value.type <= QVAL_TYPE_NULL) qval_set_new_array(&value, 0);
    bind_session_vars(&value);
    qel_var_unserialize_destroy(state);
    return complete || !length ? 0 : -1;
}

constexpr int built_in_serializers = 3;

} // namespace

// --- The registry. An empty name ends it.

ps_serializer sessions::ps_serializer_registry[33] = {
    { "qel_serialize", encode_whole, decode_whole },
    { "qel", encode_text, decode_text },
    { "qel_binary", encode_binary, decode_binary },
};

int qel_session_register_serializer(const char* name, vorn_string* (*encode)(), int (*decode)(const char* bytes, size_t length))
{
    for (int i = 0; i < 32; i++)
        if (!ps_serializer_registry[i].name) {
            ps_serializer_registry[i] = { name, encode, decode };
            ps_serializer_registry[i + 1].name = nullptr;
            return 0;
        }
    return -1;
}

const ps_serializer* _qel_find_ps_serializer(const char* name)
{
    for (const ps_serializer* row = ps_serializer_registry; row->name; row++)
        if (strcasecmp(row->name, name) == 0) return row;
    return nullptr;
}

void sessions::forget_foreign_serializers() { ps_serializer_registry[built_in_serializers].name = nullptr; }

// --- With the chosen serializer

vorn_string* sessions::session_encode_vars(bool* failed)
{
    *failed = true;
    if (!session_array()) {
        qel_error_docref(nullptr, E_WARNING, "Cannot encode non-existent session");
        return nullptr;
    }
    if (!ps_globals.serializer) {
        qel_error_docref(nullptr, E_WARNING, "Unknown session.serialize_handler. Failed to encode session object");
        return nullptr;
    }
    const vorn_object* exception = executor_globals.exception;
    encoding_failed = false;
    vorn_string* text = ps_globals.serializer->encode();
    *failed = encoding_failed || executor_globals.exception != exception;
    if (*failed && text) {
        vorn_string_release(text);
        text = nullptr;
    }
    return text;
}

int sessions::session_decode_vars(vorn_string* data)
{
    if (!ps_globals.serializer) {
        qel_error_docref(nullptr, E_WARNING, "Unknown session.serialize_handler. Failed to decode session object");
        return -1;
    }
    if (ps_globals.serializer->decode(data->val, data->len) == 0) return 0;
    if (executor_globals.exception && vorn_is_unwind_exit(executor_globals.exception)) {
        session_abort_active(); // the script has ended meanwhile: nothing is wrong with the data
        return -1;
    }
    qel_session_destroy();
    session_vars_reset();
    qel_error_docref(nullptr, E_WARNING, "Failed to decode session object. Session has been destroyed");
    return -1;
}

// --- Functions of scripts

namespace {

vorn_string* session_encode()
{
    const temporarily shown(is_to_be_stored, false);
    bool failed;
    return session_encode_vars(&failed);
}

bool session_decode(vorn_string* data)
{
    if (is_active()) return session_decode_vars(data) == 0;
    qel_error_docref(nullptr, E_WARNING, "Session data cannot be decoded when there is no active session");
    return false;
}

} // namespace

const vorn_function_entry sessions::serializer_functions[] = {
    fn<"session_encode(): string|false", session_encode>,
    fn<"session_decode(string $data): bool", session_decode>,
    {},
};
