/* VixFileObject and VixTempFileObject: an open file as an object, whose elements are its lines or records.

   The object keeps one element, the current one, with the number of its line. Whatever reads or moves drops it first. Reading can run
   script code, which may open, close or read the same object: so nothing of its state is kept across a read. */
#include <string.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/print.h"
#include "Vorn/base/frame.h"
#include "Vorn/base/owned.h"
#include "ext/standard/files/csv.h"
#include "ext/standard/files/files.h"
#include "ext/standard/strings/scan.h"
#include "ext/vix/file_system.h"
#include "main/streams/internal.h"

using namespace vix;

namespace {

enum { DROP_NEW_LINE = 1, READ_AHEAD = 2, SKIP_EMPTY = 4, READ_CSV = 8, SCRIPT_FLAGS = 15 };

const char* name_of(const file_object* self) { return self->file_name ? self->file_name->val : ""; }

/// Null after throwing.
qel_stream* open_stream(const file_object* self)
{
    qel_stream* stream = stream_of(self);
    if (!stream) vorn_throw_error(nullptr, "Object not initialized");
    return stream;
}

/// A count or a position; false for negative ones.
void set_number(qval* result, int64_t number)
{
    if (number < 0)
        qval_set_bool(result, false);
    else
        qval_set_int(result, number);
}

// --- Opening

bool is_directory(const vorn_string* name)
{
    qval answer;
    qval_set_null(&answer);
    qel_stat(name->val, name->len, QEL_STAT_IS_DIRECTORY, &answer);
    return answer.type == QVAL_TYPE_TRUE;
}

void open_named(file_object* self, path name, std::string_view mode, bool use_include_path, vorn_resource* context)
{
    throwing_warnings throwing(vix_ce_RuntimeException);
    if (!open_file(self, name, mode, use_include_path, context)) return;
    const size_t length = self->opened_path->len;
    const bool ends_with_slash = length > 1 && self->opened_path->val[length - 1] == '/';
    put(&self->path, folder_of({ self->opened_path->val, length - ends_with_slash }));
}

void open_temporary(file_object* self, std::optional<int64_t> maximum_memory)
{
    vorn_string* name = !maximum_memory ? vorn_string_from_text("qel://temp")
        : *maximum_memory < 0           ? vorn_string_from_text("qel://memory")
                                        : vorn_strpprintf(0, "qel://temp/maxmemory:%ld", long(*maximum_memory));
    throwing_warnings throwing(vix_ce_RuntimeException);
    if (open_file(self, name, "wb", false, nullptr)) put(&self->path, vorn_empty_string);
    vorn_string_release(name);
}

// --- The current element

bool holds_element(const file_object* self) { return self->file.line || self->file.value.type != QVAL_TYPE_UNDEF; }

void drop_element(file_object* self)
{
    put(&self->file.line, nullptr);
    qval_clear(&self->file.value);
}

/// Cuts a line feed off the end, and the carriage return before it. Takes the line over.
vorn_string* without_line_break(vorn_string* line)
{
    size_t length = line->len;
    if (!length || line->val[length - 1] != '\n') return line;
    length--;
    if (length && line->val[length - 1] == '\r') length--;
    if (vorn_string_is_unshared(line)) {
        line->val[line->len = length] = 0;
        return line;
    }
    vorn_string* rest = vorn_string_init_fast(line->val, length);
    vorn_string_release(line);
    return rest;
}

/// A local file can have grown since its end was met.
bool has_ended(qel_stream* stream)
{
    if (!_qel_stream_eof(stream)) return false;
    stream_hold hold(stream);
    if (streams::fills_requests(stream)) _qel_stream_fill_read_buffer(stream, 1);
    return _qel_stream_eof(stream);
}

/// The next line, whole, becomes the current one, and the line number grows by `step`. False at the end, after throwing unless `silent`.
bool read_whole_line(file_object* self, bool silent, int64_t step)
{
    drop_element(self);
    qel_stream* stream = stream_of(self);
    if (!stream) return false;
    stream_hold hold(stream);
    if (has_ended(stream)) {
        if (!silent) vorn_throw_exception_ex(vix_ce_RuntimeException, 0, "Cannot read from file %s", name_of(self));
        return false;
    }
    vorn_string* line = qel_stream_get_line_string(stream, size_t(self->file.maximum_line_length));
    if (!line && silent && !_qel_stream_eof(stream)) return false; // opened for writing only: the end never comes
    put(&self->file.line, line ? line : vorn_empty_string);
    self->file.line_number += step;
    return true;
}

void drop_line_break(file_object* self)
{
    if (!(self->flags & DROP_NEW_LINE)) return;
    vorn_string* line = self->file.line;
    self->file.line = nullptr;
    put(&self->file.line, without_line_break(line));
}

bool read_line(file_object* self, bool silent, int64_t step)
{
    if (!read_whole_line(self, silent, step)) return false;
    drop_line_break(self);
    return true;
}

/// A line break can belong to a field that goes on in the next line, so records are read out of whole lines.
bool read_row(file_object* self, const csv::format& format)
{
    vorn_string* line = nullptr;
    do {
        put(&line, nullptr);
        if (!read_whole_line(self, true, self->file.line != nullptr)) return false;
        line = vorn_string_hold(self->file.line);
        drop_line_break(self);
    } while (!self->file.line->len && self->flags & SKIP_EMPTY);
    qval row = undefined();
    csv::parse(stream_of(self), format, line->val, line->len, &row);
    vorn_string_release(line);
    replace(&self->file.value, row);
    return true;
}

csv::format own_format(const file_object* self) { return { self->file.delimiter, self->file.enclosure, self->file.escape }; }

/// The method reads in whatever way it likes, which must not disturb the line numbers.
bool read_by_script(file_object* self)
{
    const int64_t line_number = self->file.line_number + holds_element(self);
    drop_element(self);
    qel_stream* stream = stream_of(self);
    if (!stream || has_ended(stream)) return false;
    qval line = call(self->file.get_current_line, &self->std);
    if (line.type == QVAL_TYPE_UNDEF) return false;
    self->file.line_number = line_number;
    drop_element(self);
    qval element;
    qval_copy_deref(&element, &line);
    qval_release(&line);
    if (element.type == QVAL_TYPE_STRING)
        put(&self->file.line, element.str);
    else
        replace(&self->file.value, element);
    return true;
}

bool read_any(file_object* self)
{
    if (self->flags & READ_CSV) return read_row(self, own_format(self));
    return self->file.get_current_line ? read_by_script(self) : read_line(self, true, self->file.line != nullptr);
}

bool is_empty(const file_object* self)
{
    const bool is_row = self->flags & READ_CSV;
    if (self->file.line && !is_row) return !self->file.line->len;
    const qval* value = &self->file.value;
    if (is_row && value->type == QVAL_TYPE_ARRAY && value->arr->element_count == 1) value = &(*elements(value->arr).begin()).val;
    if (value->type == QVAL_TYPE_STRING) return !value->str->len;
    return value->type == QVAL_TYPE_ARRAY ? !value->arr->element_count : value->type == QVAL_TYPE_NULL;
}

/// The next element that counts becomes the current one; false at the end.
bool read_element(file_object* self)
{
    bool found = read_any(self);
    while (found && self->flags & SKIP_EMPTY && is_empty(self)) {
        drop_element(self);
        found = read_any(self);
    }
    return found;
}

// --- Iteration

void rewind(file_object* self)
{
    qel_stream* stream = open_stream(self);
    if (!stream) return;
    if (_qel_stream_seek(stream, 0, SEEK_SET) == -1) {
        vorn_throw_exception_ex(vix_ce_RuntimeException, 0, "Cannot rewind file %s", name_of(self));
    } else {
        drop_element(self);
        self->file.line_number = 0;
    }
    if (self->flags & READ_AHEAD) read_element(self);
}

bool valid(file_object* self)
{
    if (self->flags & READ_AHEAD) return holds_element(self);
    qel_stream* stream = stream_of(self);
    return stream && !_qel_stream_eof(stream);
}

void current(file_object* self, qval* return_value)
{
    if (!open_stream(self)) return;
    if (!holds_element(self)) read_element(self);
    const bool has_value = self->file.value.type != QVAL_TYPE_UNDEF;
    if (self->file.line && !(self->flags & READ_CSV && has_value))
        qval_set_string(return_value, vorn_string_hold(self->file.line));
    else if (has_value)
        qval_copy(return_value, &self->file.value);
    else
        qval_set_bool(return_value, false);
}

void key(file_object* self, qval* return_value) { qval_set_int(return_value, self->file.line_number); }

void next(file_object* self)
{
    drop_element(self);
    if (self->flags & READ_AHEAD) read_element(self);
    self->file.line_number++;
}

void seek(file_object* self, int64_t line)
{
    if (!open_stream(self)) return;
    if (line < 0) return vorn_argument_value_error(1, "must be greater than or equal to 0");
    rewind(self);
    for (int64_t passed = 0; passed < line && !executor_globals.exception && read_element(self);) passed++;
    if (line == 0 || self->flags & READ_AHEAD) return;
    self->file.line_number++;
    drop_element(self);
}

// --- The stream

bool eof(file_object* self)
{
    qel_stream* stream = open_stream(self);
    return stream && _qel_stream_eof(stream);
}

vorn_string* fgets(file_object* self) { return open_stream(self) && read_line(self, false, 1) ? hold(self->file.line) : nullptr; }

vorn_string* fread(file_object* self, int64_t length)
{
    qel_stream* stream = open_stream(self);
    if (!stream) return nullptr;
    if (length <= 0) return vorn_argument_value_error(1, "must be greater than 0"), nullptr;
    return qel_stream_read_to_str(stream, size_t(length));
}

void fwrite(vorn_execute_data* frame, file_object* self, vorn_string* data, int64_t length, qval* return_value)
{
    qel_stream* stream = open_stream(self);
    if (!stream) return;
    size_t count = data->len;
    if (vorn_frame_num_args(frame) > 1 && length < int64_t(count)) count = length > 0 ? size_t(length) : 0;
    set_number(return_value, count ? _qel_stream_write(stream, data->val, count) : 0);
}

vorn_string* fgetc(file_object* self)
{
    qel_stream* stream = open_stream(self);
    if (!stream) return nullptr;
    drop_element(self);
    const int character = _qel_stream_getc(stream);
    if (character == '\n') self->file.line_number++;
    return character < 0 ? nullptr : vorn_one_char_string[character];
}

int64_t fseek(file_object* self, int64_t offset, std::optional<int64_t> whence)
{
    qel_stream* stream = open_stream(self);
    if (!stream) return -1;
    drop_element(self);
    return _qel_stream_seek(stream, offset, int(whence.value_or(SEEK_SET)));
}

void ftell(file_object* self, qval* return_value)
{
    if (qel_stream* stream = open_stream(self)) set_number(return_value, _qel_stream_tell(stream));
}

bool fflush(file_object* self)
{
    qel_stream* stream = open_stream(self);
    return stream && _qel_stream_flush(stream, 0) == 0;
}

int64_t fpassthru(file_object* self)
{
    qel_stream* stream = open_stream(self);
    return stream ? _qel_stream_passthru(stream) : 0;
}

void fstat(file_object* self, qval* return_value)
{
    if (qel_stream* stream = open_stream(self)) qel_fstat(stream, return_value);
}

bool ftruncate(file_object* self, int64_t size)
{
    qel_stream* stream = open_stream(self);
    if (!stream) return false;
    if (_qel_stream_set_option(stream, QEL_STREAM_OPTION_TRUNCATE, QEL_STREAM_TRUNCATE_SUPPORTED, nullptr) == QEL_STREAM_OPTION_RETURN_OK)
        return size >= 0 && _qel_stream_truncate_set_size(stream, size_t(size)) == 0;
    vorn_throw_exception_ex(vix_ce_LogicException, 0, "Can't truncate file %s", name_of(self));
    return false;
}

void flock(file_object* self, int64_t operation, reference would_block, qval* return_value)
{
    qel_stream* stream = open_stream(self);
    if (!stream) return;
    qval variable;
    if (would_block) qval_set_reference(&variable, would_block.variable);
    qel_flock_common(stream, operation, 1, would_block ? &variable : nullptr, return_value);
}

void fscanf(file_object* self, vorn_string* format, std::span<qval> variables, qval* return_value)
{
    if (!open_stream(self) || !read_line(self, false, self->file.line != nullptr)) return;
    const string_ref line(vorn_string_hold(self->file.line));
    qel_sscanf_internal(line->val, format->val, int(variables.size()), variables.data(), 0, return_value);
}

// --- Records

/// Reads the first `given` of three arguments, the last one first; the others leave the format as it is. False after throwing.
bool read_format(csv::format* format, uint32_t first, uint32_t given, std::string_view separator, std::string_view enclosure, std::string_view escape)
{
    return (given < 3 || csv::read_escape(escape, first + 2, &format->escape))
        && (given < 2 || csv::read_character(enclosure, first + 1, &format->enclosure))
        && (given < 1 || csv::read_character(separator, first, &format->delimiter));
}

void set_format(file_object* self, std::string_view separator, std::string_view enclosure, std::string_view escape)
{
    csv::format format;
    if (!read_format(&format, 1, 3, separator, enclosure, escape)) return;
    self->file.delimiter = format.delimiter;
    self->file.enclosure = format.enclosure;
    self->file.escape = format.escape;
}

vorn_array* get_format(file_object* self)
{
    qval parts;
    qval_set_new_array(&parts, 3);
    const char escape = char(self->file.escape);
    add_next_index_stringl(&parts, &self->file.delimiter, 1);
    add_next_index_stringl(&parts, &self->file.enclosure, 1);
    add_next_index_stringl(&parts, &escape, self->file.escape >= 0);
    return parts.arr;
}

void fgetcsv(
    vorn_execute_data* frame, file_object* self, std::string_view separator, std::string_view enclosure, std::string_view escape, qval* return_value)
{
    csv::format format = own_format(self);
    if (!open_stream(self) || !read_format(&format, 1, vorn_frame_num_args(frame), separator, enclosure, escape)) return;
    if (read_row(self, format)) qval_copy(return_value, &self->file.value);
}

void fputcsv(vorn_execute_data* frame, file_object* self, qval* fields, std::string_view separator, std::string_view enclosure,
    std::string_view escape, qval* return_value)
{
    csv::format format = own_format(self);
    qel_stream* stream = open_stream(self);
    if (!stream || !read_format(&format, 2, vorn_frame_num_args(frame) - 1, separator, enclosure, escape)) return;
    set_number(return_value, qel_fputcsv(stream, fields, format.delimiter, format.enclosure, format.escape));
}

// --- Settings

void set_flags(file_object* self, int64_t flags) { self->flags = flags; }
int64_t get_flags(file_object* self) { return self->flags & SCRIPT_FLAGS; }

void set_maximum_line_length(file_object* self, int64_t length)
{
    if (length < 0) return vorn_argument_value_error(1, "must be greater than or equal to 0");
    self->file.maximum_line_length = length;
}
int64_t get_maximum_line_length(file_object* self) { return self->file.maximum_line_length; }

bool has_children(file_object*) { return false; }
void get_children(file_object*) { }

constexpr vorn_function_entry methods[] = {
    method<"__construct(string $filename, string $mode = \"r\", bool $useIncludePath = false, $context = null)", open_named>,
    method<"rewind()", rewind>,
    method<"eof()", eof>,
    method<"valid()", valid>,
    method<"fgets()", fgets>,
    method<"fread(int $length)", fread>,
    method<"fgetcsv(string $separator = \",\", string $enclosure = \"\\\"\", string $escape = \"\\\\\")", fgetcsv>,
    method<"fputcsv(array $fields, string $separator = \",\", string $enclosure = \"\\\"\", string $escape = \"\\\\\")", fputcsv>,
    method<"setCsvControl(string $separator = \",\", string $enclosure = \"\\\"\", string $escape = \"\\\\\")", set_format>,
    method<"getCsvControl()", get_format>,
    method<"flock(int $operation, &$wouldBlock = null)", flock>,
    method<"fflush()", fflush>,
    method<"ftell()", ftell>,
    method<"fseek(int $offset, int $whence = SEEK_SET)", fseek>,
    method<"fgetc()", fgetc>,
    method<"fpassthru()", fpassthru>,
    method<"fscanf(string $format, mixed &...$vars)", fscanf>,
    method<"fwrite(string $data, int $length = 0)", fwrite>,
    method<"fstat()", fstat>,
    method<"ftruncate(int $size)", ftruncate>,
    method<"current()", current>,
    method<"key()", key>,
    method<"next()", next>,
    method<"setFlags(int $flags)", set_flags>,
    method<"getFlags()", get_flags>,
    method<"setMaxLineLen(int $maxLength)", set_maximum_line_length>,
    method<"getMaxLineLen()", get_maximum_line_length>,
    method<"hasChildren()", has_children>,
    method<"getChildren()", get_children>,
    method<"seek(int $line)", seek>,
    method<"getCurrentLine()", fgets>,
    method<"__toString(): string", fgets>,
    {},
};

constexpr class_constant constants[] = {
    { "DROP_NEW_LINE", DROP_NEW_LINE },
    { "READ_AHEAD", READ_AHEAD },
    { "SKIP_EMPTY", SKIP_EMPTY },
    { "READ_CSV", READ_CSV },
    {},
};

constexpr class_description file_object_class = {
    .name = "VixFileObject",
    .parent = &vix_ce_VixFileInfo,
    .interfaces = { &vix_ce_RecursiveIterator, &vix_ce_SeekableIterator },
    .methods = methods,
    .constants = constants,
    .create_object = create_guarded_file_object,
    .get_iterator = own_methods_iterator<file_object, rewind, valid, current, key, next, nullptr, unseen_elements::are_fetched>::get,
};

constexpr vorn_function_entry temporary_methods[] = { method<"__construct(int $maxMemory = ?)", open_temporary>, {} };

constexpr class_description temporary_file_class = {
    .name = "VixTempFileObject",
    .parent = &vix_ce_VixFileObject,
    .methods = temporary_methods,
    .create_object = create_guarded_file_object,
};

} // namespace

bool vix::open_file(file_object* object, vorn_string* name, std::string_view mode, bool use_include_path, vorn_resource* given_context)
{
    if (is_directory(name)) return throw_exception(vix_ce_LogicException, "Cannot use VixFileObject with directories"), false;
    qel_stream_context* context;
    if (!files::find_context(given_context, &context)) return false;
    const int options = QEL_OPEN_REPORT_ERRORS | (use_include_path ? QEL_OPEN_USE_PATH : 0);
    string_ref mode_text(vorn_string_init_fast(mode.data(), mode.size()));
    qel_stream* stream = _qel_stream_open_wrapper_ex(name->val, mode_text->val, options, nullptr, context);
    if (!stream) {
        if (!executor_globals.exception) vorn_throw_exception_ex(vix_ce_RuntimeException, 0, "Cannot open file '%s'", name->val);
        return false;
    }
    // Whatever a former call of the constructor has opened goes.
    close(object);
    if (object->kind == VIX_FILE) drop_element(object);
    object->kind = VIX_FILE;
    object->handle = stream->res;
    put(&object->opened_path, vorn_string_from_text(stream->orig_path ? stream->orig_path : name->val));
    const bool ends_with_slash = name->len > 1 && name->val[name->len - 1] == '/';
    put(&object->file_name, ends_with_slash ? vorn_string_init_fast(name->val, name->len - 1) : vorn_string_hold(name));
    put(&object->file.mode, mode_text.give_away());
    object->file.line_number = 0;
    object->file.delimiter = ',';
    object->file.enclosure = '"';
    object->file.escape = '\\';
    object->file.get_current_line = overriding_method(object->std.ce, vix_ce_VixFileObject, "getcurrentline");
    return true;
}

int vix_register_file_object()
{
    vix_ce_VixFileObject = register_class(file_object_class);
    vix_ce_VixTempFileObject = register_class(temporary_file_class);
    return 0;
}
