#pragma once
#include "Base/rtl/Types.h"

#include <array>
#include <span>

// The list of all pieces that figures are made of.

constexpr u32 COMPOSITE_FIELDS = 11;
enum CompositeRecordFlags : u32 {
    COMPOSITE_TINTS_SKIN = 0x800,                 // all of its skin texture, also without a mask
    COMPOSITE_OVERLAY = 0x4000,                   // worn over the body part, which stays
    COMPOSITE_DEVELOPMENT = 0x20000,              // not to be used yet
};

// Files by their numbers, 0 for what there is none of. The fields 0 to 4 are for the one sex, 5 to 9 for the other;
// the last is the geometry that stands for the piece on its own.
enum CompositeField : u32 {
    COMPOSITE_GEOMETRY, COMPOSITE_ARMOR, COMPOSITE_DYE_MASK, COMPOSITE_SKIN, COMPOSITE_SKIN_MASK
};
constexpr u32 COMPOSITE_PER_SEX = 5, COMPOSITE_ALONE = 10;

struct CompositeRecord {
    u32 header = 0;
    std::array<u32, COMPOSITE_FIELDS> fields{};

    u32  Type() const { return header >> 22; }
    u32  Profession() const { return header >> 18 & 0xF; }
    bool IsItem() const;
};

const CompositeRecord* CompositeDataFind(u32 compositeId);      // null: there is no such piece
u32  CompositeDataCount();                                      // ids are below it
bool CompositeDataHasModel(u32 fileId);                         // whether the archive has the file

bool CompositeDataParse(std::span<const u8> file);              // replaces what was there; false: damaged
