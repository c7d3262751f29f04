/* The list of named characters with its two indexes, both made by the compiler: by name and by code point. */
#include "ext/standard/strings/entities.h"

#include <stddef.h>

using namespace html;

namespace {

constexpr entity entities[] = {
#define ENTITY(name, first, second, vocabularies) { name, first, second, sizeof(name) - 1, vocabularies },
#include "ext/standard/strings/entities.def"
#undef ENTITY
};
constexpr uint16_t count = sizeof entities / sizeof *entities;

// --- By name: chains of numbers, each one more than the row's; 0 ends them

constexpr size_t chains = 4096;

constexpr size_t chain_of(std::string_view name)
{
    uint32_t hash = 5381;
    for (const char c : name) hash = hash * 33 + static_cast<unsigned char>(c);
    return (hash ^ hash >> 15) % chains;
}

struct name_index {
    uint16_t heads[chains] = {}, next[count] = {};
    constexpr name_index()
    {
        for (uint16_t i = 0; i < count; i++) {
            uint16_t& head = heads[chain_of({ entities[i].name, entities[i].length })];
            next[i] = head;
            head = uint16_t(i + 1);
        }
    }
};
constexpr name_index by_name;

// --- By code point: blocks of 64, of which most are empty and share block 0

constexpr uint32_t end_of_code_points = 0x1E000;

constexpr size_t count_blocks()
{
    size_t blocks = 1;
    for (uint16_t i = 0; i < count; i++) blocks += i == 0 || entities[i].first / 64 != entities[i - 1].first / 64;
    return blocks;
}

struct code_point_index {
    uint8_t blocks[end_of_code_points / 64] = {};
    uint16_t rows[count_blocks()][64] = {}; // one more than the number of the first row
    constexpr code_point_index()
    {
        uint8_t used = 0;
        for (uint16_t i = 0; i < count; i++) {
            const uint32_t code_point = entities[i].first;
            uint8_t& block = blocks[code_point / 64];
            if (!block) block = ++used;
            uint16_t& row = rows[block][code_point % 64];
            if (!row) row = uint16_t(i + 1);
        }
    }
};
static_assert(count_blocks() < 256);
constexpr code_point_index by_code_point;

} // namespace

const entity* html::find_entity(std::string_view name, vocabulary words)
{
    for (uint16_t number = by_name.heads[chain_of(name)]; number; number = by_name.next[number - 1]) {
        const entity& entity = entities[number - 1];
        if ((entity.vocabularies & words) && name == std::string_view(entity.name, entity.length)) return &entity;
    }
    return nullptr;
}

entity_range html::entities_of(uint32_t code_point)
{
    const uint16_t number = code_point < end_of_code_points ? by_code_point.rows[by_code_point.blocks[code_point / 64]][code_point % 64] : 0;
    if (!number) return { nullptr, nullptr };
    const entity *from = &entities[number - 1], *to = from;
    while (to < entities + count && to->first == code_point) to++;
    return { from, to };
}

entity_range html::all_entities() { return { entities, entities + count }; }
