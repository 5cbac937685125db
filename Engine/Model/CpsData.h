#pragma once
#include "Base/rtl/Types.h"

#include <array>
#include <span>

// The list of all components from which characters are assembled: skeletons, faces, hair, armour and so on.

constexpr u32 COMPOSITE_FIELDS = 11;
enum CompositeRecordFlags : u32 {
    COMPOSITE_TINTS_SKIN = 0x800,                 // colours the whole skin texture if there is no mask
    COMPOSITE_OVERLAY = 0x4000,                   // worn over the body part, which stays visible
    COMPOSITE_DEVELOPMENT = 0x20000,              // not released yet
};

// Fields are file numbers, or 0. Fields 0 to 4 are for characters of sex 0, and 5 to 9 for sex 1. The last one is the
// geometry that shows the item alone, without a wearer.
enum CompositeField : u32 {
    COMPOSITE_GEOMETRY, COMPOSITE_ARMOR, COMPOSITE_DYE_MASK, COMPOSITE_SKIN, COMPOSITE_SKIN_MASK
};
constexpr u32 COMPOSITE_PER_SEX = 5, COMPOSITE_STANDALONE_GEOMETRY = 10;

struct CompositeRecord {
    u32 header = 0;
    std::array<u32, COMPOSITE_FIELDS> fields{};

    u32  Type() const { return header >> 22; }
    u32  Profession() const { return header >> 18 & 0xF; }
    bool IsItem() const;
    u32  GetGeometry(u32 sex) const { return fields[sex * COMPOSITE_PER_SEX + COMPOSITE_GEOMETRY]; }
};

const CompositeRecord* CompositeDataFind(u32 compositeId);      // null if the component doesn't exist
u32  CompositeDataCount();                                      // all ids are below it
bool CompositeDataHasModel(u32 fileId);                         // whether the archive has the file

bool CompositeDataParse(std::span<const u8> file);              // replaces the list; false if the file is corrupt
