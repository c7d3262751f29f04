/* How far an upload has come, in the session of the one who uploads: other requests of the same session read it there.

   The form names its entry with a field in front of the files, and the session's id comes with the cookie. For every update the session is
   opened, written and closed again, so that the others do not wait for its lock until the upload ends. */
#include <string.h>
#include <sys/time.h>

#include "Vorn/api/builders.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "ext/session/running_session.h"
#include "main/request_variables.h"
#include "main/sapi.h"

using namespace sessions;

struct upload_progress_state {
    vorn_string* sid; // null until it is known, like the key
    vorn_string* key; // of the entry in $_SESSION
    int64_t update_step; // bytes
    int64_t next_update;
    double next_update_time;
    bool cancel_upload;
    bool apply_trans_sid;
    size_t content_length;
    int64_t start_time; // of the request
    int64_t bytes_processed;
    bool done;
    vorn_array* files; // finished ones and the current one, which is the last
};

namespace {

int (*previous_hook)(unsigned event, void* event_data, void** extra);

double now()
{
    timeval time;
    gettimeofday(&time, nullptr);
    return double(time.tv_sec) + double(time.tv_usec) / 1000000.0;
}

/// The array that scripts find in $_SESSION.
qval describe(upload_progress_state* state)
{
    qval progress, files;
    qval_set_new_array(&progress, 8);
    add_assoc_long(&progress, "start_time", state->start_time);
    add_assoc_long(&progress, "content_length", int64_t(state->content_length));
    add_assoc_long(&progress, "bytes_processed", state->bytes_processed);
    add_assoc_bool(&progress, "done", state->done);
    qval_set_array(&files, vorn_array_dup(state->files));
    add_assoc_qval(&progress, "files", &files);
    return progress;
}

/// The array of the file that is being received, to be changed.
qval* current_file(upload_progress_state* state)
{
    qval* file = vorn_hash_index_find(state->files, state->files->element_count - 1);
    vorn_array_separate(file);
    return file;
}

/// Changes the visitor's session, which is written and closed at once. Nobody else would close it, and so unlock it, after a fatal error: the
/// module's request has not begun.
template <typename Change> void in_session(Change change)
{
    const bool finished = guarded([&] {
        session_activate();
        if (vorn_array* session = is_active() ? session_array_to_change() : nullptr) change(session);
        qel_session_flush(1);
    });
    if (finished) return;
    session_globals_release();
    vorn_bailout();
}

void upload_progress_update(upload_progress_state* state, bool forced)
{
    if (!forced) {
        if (state->bytes_processed < state->next_update) return;
        if (ps_globals.upload_progress_min_freq > 0) {
            const double time = now();
            if (time < state->next_update_time) return;
            state->next_update_time = time + ps_globals.upload_progress_min_freq;
        }
        state->next_update = state->bytes_processed + state->update_step;
    }
    in_session([=](vorn_array* session) {
        qval* before = vorn_symtable_find(session, state->key);
        if (before) before = qval_deref(before);
        qval* cancel = before && before->type == QVAL_TYPE_ARRAY ? vorn_hash_str_find(before->arr, VORN_LITERAL("cancel_upload")) : nullptr;
        if (cancel && qval_is_true(qval_deref(cancel))) state->cancel_upload = true;
        qval progress = describe(state);
        vorn_symtable_update(session, state->key, &progress);
    });
}

/// The id among the variables that the client sent with the head of the request.
bool find_sent_id(upload_progress_state* state, sapi_source source)
{
    sapi_module.treat_data(source, nullptr, nullptr);
    const qval& variables = *superglobal_of_source(source);
    const qval* id = variables.type == QVAL_TYPE_ARRAY ? sent_value(variables.arr) : nullptr;
    if (!id || id->type != QVAL_TYPE_STRING) return false;
    replace_string(state->sid, vorn_string_hold(id->str));
    return true;
}

void upload_progress_find_early_sid(upload_progress_state* state)
{
    if (ps_globals.use_cookies && find_sent_id(state, SAPI_SOURCE_COOKIE))
        state->apply_trans_sid = false;
    else if (!ps_globals.use_only_cookies)
        find_sent_id(state, SAPI_SOURCE_GET);
}

// --- The events of an upload

void on_field(upload_progress_state* state, const rfc1867_form_field_event* event)
{
    if (state->sid && state->key) return;
    const size_t length = event->new_length ? *event->new_length : event->length;
    if (!event->name || !event->value || !*event->value || !length) return;
    if (strcmp(event->name, ps_globals.name) == 0)
        replace_string(state->sid, vorn_string_init(*event->value, length, false));
    else if (ps_globals.upload_progress_name && strcmp(event->name, ps_globals.upload_progress_name) == 0) {
        const char* prefix = ps_globals.upload_progress_prefix ? ps_globals.upload_progress_prefix : "";
        replace_string(state->key, vorn_string_concat2(prefix, strlen(prefix), *event->value, length));
        state->apply_trans_sid = ps_globals.use_trans_sid && !ps_globals.use_only_cookies;
        upload_progress_find_early_sid(state);
    }
}

void begin_progress(upload_progress_state* state)
{
    const int64_t frequency = ps_globals.upload_progress_freq;
    state->update_step = frequency >= 0 ? frequency : int64_t(state->content_length) * -frequency / 100;
    state->start_time = int64_t(sapi_get_request_time());
    state->files = vorn_new_array(0);
    session_request_start(false);
    ps_globals.id = vorn_string_hold(state->sid);
    if (state->apply_trans_sid) {
        ps_globals.use_trans_sid = 1;
        ps_globals.use_only_cookies = 0;
    }
    ps_globals.cookie_pending = 0;
}

void on_file_start(upload_progress_state* state, const rfc1867_file_start_event* event)
{
    if (!state->files) begin_progress(state);
    state->bytes_processed = int64_t(event->post_bytes_processed);
    qval file;
    qval_set_new_array(&file, 8);
    add_assoc_string(&file, "field_name", event->name);
    add_assoc_string(&file, "name", *event->filename);
    add_assoc_null(&file, "tmp_name");
    add_assoc_long(&file, "error", 0);
    add_assoc_bool(&file, "done", false);
    add_assoc_long(&file, "start_time", int64_t(now()));
    add_assoc_long(&file, "bytes_processed", 0);
    vorn_hash_next_index_insert(state->files, &file);
    upload_progress_update(state, false);
}

void on_file_data(upload_progress_state* state, const rfc1867_file_data_event* event)
{
    add_assoc_long(current_file(state), "bytes_processed", event->offset + int64_t(event->length));
    state->bytes_processed = int64_t(event->post_bytes_processed);
    upload_progress_update(state, false);
}

void on_file_end(upload_progress_state* state, const rfc1867_file_end_event* event)
{
    qval* file = current_file(state);
    if (event->temporary_name) add_assoc_string(file, "tmp_name", event->temporary_name);
    add_assoc_long(file, "error", event->cancel_upload);
    add_assoc_bool(file, "done", true);
    state->bytes_processed = int64_t(event->post_bytes_processed);
    upload_progress_update(state, false);
}

void on_end(upload_progress_state* state, const rfc1867_end_event* event)
{
    if (state->files) {
        if (ps_globals.upload_progress_cleanup) {
            in_session([=](vorn_array* session) { vorn_symtable_del(session, state->key); });
        } else {
            state->done = true;
            state->bytes_processed = int64_t(event->post_bytes_processed);
            upload_progress_update(state, true);
        }
        session_globals_release();
        vorn_array_release(state->files);
    }
    replace_string(state->sid, nullptr);
    replace_string(state->key, nullptr);
    _efree(state);
    ps_globals.upload_progress = nullptr;
}

int session_upload_progress_callback(unsigned event, void* data, void** extra)
{
    const int result = previous_hook ? previous_hook(event, data, extra) : 0;
    if (!ps_globals.upload_progress_enabled) return result;
    if (event == RFC1867_START) {
        ps_globals.upload_progress = static_cast<upload_progress_state*>(_ecalloc(1, sizeof(upload_progress_state)));
        ps_globals.upload_progress->content_length = static_cast<const rfc1867_start_event*>(data)->content_length;
    }
    upload_progress_state* state = ps_globals.upload_progress;
    if (!state) return result;
    const bool is_followed = state->sid && state->key;
    switch (event) {
    case RFC1867_FORM_FIELD: on_field(state, static_cast<const rfc1867_form_field_event*>(data)); break;
    case RFC1867_FILE_START:
        if (is_followed) on_file_start(state, static_cast<const rfc1867_file_start_event*>(data));
        break;
    case RFC1867_FILE_DATA:
        if (state->files) on_file_data(state, static_cast<const rfc1867_file_data_event*>(data));
        break;
    case RFC1867_FILE_END:
        if (state->files) on_file_end(state, static_cast<const rfc1867_file_end_event*>(data));
        break;
    case RFC1867_END: on_end(state, static_cast<const rfc1867_end_event*>(data)); return result;
    default: break;
    }
    return state->cancel_upload ? -1 : result;
}

} // namespace

void sessions::install_upload_hook()
{
    previous_hook = qel_rfc1867_callback;
    qel_rfc1867_callback = session_upload_progress_callback;
}

void sessions::remove_upload_hook()
{
    previous_hook = nullptr;
    if (qel_rfc1867_callback == session_upload_progress_callback) qel_rfc1867_callback = nullptr;
}
