/* The text form of the module's data structures: values in the format of serialize() with marks between them. All values of one text share
   one state, so later ones can refer to earlier ones. Reading and writing run script code. */
#pragma once

#include "Vorn/base/smart_str.h"
#include "Vorn/objects/properties.h"
#include "ext/standard/variables/variables.h"
#include "ext/vix/objects.h"

namespace vix {

/// The object's properties as a new array, which belongs to whoever gets it: the object's own table leads into the object.
inline qval copy_of_properties(vorn_object* object)
{
    qval copy;
    qval_set_array(&copy, vorn_proptable_to_symtable(vorn_std_get_properties(object), true));
    return copy;
}

class stored_text_writer {
public:
    ~stored_text_writer()
    {
        qel_var_serialize_destroy(state);
        smart_str_free(&text);
    }
    void write(const char* mark) { smart_str_appends(&text, mark); }
    void write(qval* value) { qel_var_serialize(&text, value, &state); }
    void write(int64_t number)
    {
        qval value;
        qval_set_int(&value, number);
        write(&value);
    }
    void write_properties(vorn_object* object)
    {
        qval properties = copy_of_properties(object);
        write("m:");
        write(&properties);
        qval_release(&properties);
    }
    vorn_string* finish() { return smart_str_extract(&text); }

private:
    smart_str text = {};
    qel_var_serialize_state* state = qel_var_serialize_init();
};

class stored_text_reader {
public:
    explicit stored_text_reader(const vorn_string* data)
        : start(reinterpret_cast<const unsigned char*>(data->val))
        , cursor(start)
        , end(start + data->len)
    {
    }
    ~stored_text_reader() { qel_var_unserialize_destroy(state); }
    stored_text_reader(const stored_text_reader&) = delete;

    bool skip(std::string_view mark)
    {
        if (size_t(end - cursor) < mark.size() || memcmp(cursor, mark.data(), mark.size()) != 0) return false;
        cursor += mark.size();
        return true;
    }
    bool at_one_of(const char* characters) const { return cursor < end && *cursor && strchr(characters, *cursor); }
    bool at_end() const { return cursor == end; }
    void step_back() { cursor--; }
    /// The next value, which lives as long as the reader; null when there is none. It is a copy of the cell that was read: a reference
    /// further on in the text can lead back to that one, and change it.
    qval* read()
    {
        qval* value = var_tmp_var(&state);
        if (!qel_var_unserialize(value, &cursor, end, &state) || executor_globals.exception) return nullptr;
        qval* copy = var_tmp_var(&state);
        qval_copy_deref(copy, value);
        return copy;
    }
    bool read_properties(vorn_object* object)
    {
        const qval* properties = skip("m:") ? read() : nullptr;
        if (!properties || properties->type != QVAL_TYPE_ARRAY) return false;
        object_properties_load(object, properties->arr);
        return true;
    }
    /// Reports where the text went wrong, unless an exception says more.
    void refuse() const
    {
        if (!executor_globals.exception)
            vorn_throw_exception_ex(
                vix_ce_UnexpectedValueException, 0, "Error at offset %ld of %zd bytes", long(cursor - start), size_t(end - start));
    }

private:
    const unsigned char *const start, *cursor, *const end;
    qel_var_unserialize_state* state = qel_var_unserialize_init();
};

/// The first entries of a stored array, held while this lives: restoring an object runs script code, which references lead to them.
class stored_parts {
public:
    explicit stored_parts(const vorn_array* data)
    {
        for (uint64_t index = 0; index < std::size(parts); index++) {
            const qval* part = vorn_hash_index_find(data, index);
            if (part)
                qval_copy_deref(&parts[index], part);
            else
                qval_set_undef(&parts[index]);
        }
    }
    stored_parts(const stored_parts&) = delete;
    ~stored_parts()
    {
        for (qval& part : parts) qval_release(&part);
    }
    /// Undefined when it is missing.
    qval& operator[](size_t index) { return parts[index]; }
    /// Null when it is missing or of another type.
    const qval* get(size_t index, uint8_t type) const { return parts[index].type == type ? &parts[index] : nullptr; }

private:
    qval parts[4];
};

inline void refuse_stored_array() { throw_exception(vix_ce_UnexpectedValueException, "Incomplete or ill-typed serialization data"); }

} // namespace vix
