/* What the two files of the unserializer share: the state of one text, and the reader.

   Every value of the text has a slot, the address of the cell that it was read into, for texts to refer to by number. These cells lie in
   arrays, objects and property tables, which must not move or die while the text is read:
   - the reader makes each table large enough before it fills it;
   - what it gives up goes into a cell of the state: destructors can write to whatever the text refers to;
   - a class that reads its own record runs script code, which can get hold of anything read so far. From the first such record on, the state
     holds every container, so that a script that writes to one gets a copy. */
#pragma once

#include "Vorn/base/hash.h"
#include "Vorn/base/object.h"
#include "ext/standard/variables/address_map.h"
#include "ext/standard/variables/variables.h"

namespace unserializer {

/// Cells that live as long as the state. Their spare word says what they are. A property table is no possible root of a cycle: its object is.
enum { only_held, property_table, needs_wakeup, needs_unserialize /* with the data in the next cell */ };
struct cell_block {
    cell_block* next;
    uint32_t used;
    qval cells[255];
};

/// Texts repeat a few keys over and over: they share one string, and its property is looked up once.
struct known_key {
    vorn_string* string; // held
    const vorn_class_entry* ce;
    vorn_property_info* property; // what the key means in that class; null: look into the object's table
};

} // namespace unserializer

struct qel_var_unserialize_state {
    uint32_t users; // calls that read with this numbering
    qval** slots;
    size_t slot_count;
    size_t slot_capacity;
    unserializer::cell_block *first_cells, *last_cells;
    bool holds_containers;
    vorn_array* allowed_classes; // null: all
    address_map typed_slots; // slots of typed properties -> vorn_property_info*, or 0
    int64_t depth;
    int64_t max_depth;
    vorn_string* class_name; // the class that was read last, held
    vorn_class_entry* ce;
    unserializer::known_key keys[64];
};

namespace unserializer {

struct reader {
    const unsigned char* cursor;
    const unsigned char* end;
    qel_var_unserialize_state* state;
};

/// An array or object whose members are being read.
struct container {
    enum { array, data, properties } kind; // data: what __unserialize will get
    bool needs_wakeup;
    uint32_t left;
    vorn_array* table; // array, data; properties: the table that the object had at the last look
    vorn_object* object;
    vorn_property_info* typed; // the property being read
};

enum class outcome { failed, finished, has_members };

void hold(qel_var_unserialize_state* state, const qval* value);
void hold_properties(qel_var_unserialize_state* state, vorn_array* table);
void hold_all_containers(qel_var_unserialize_state* state);
qval* take_cells(qel_var_unserialize_state* state, uint32_t count);

/// Digits up to the first other byte. Null when there are none, or too many: that is reported.
const unsigned char* read_count(const unsigned char* at, const unsigned char* end, uint64_t* count);
bool may_go_deeper(const qel_var_unserialize_state* state);
bool close_brace(reader* from);

outcome open_object(reader* from, qval* place, container* members);
qval* next_property(reader* from, container* members, known_key* key);
bool finish_property(reader* from, container* members, qval* place, bool read);
bool close_object(reader* from, container* members, bool complete);

} // namespace unserializer
