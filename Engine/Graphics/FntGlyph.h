#pragma once
#include "Engine/Graphics/FntRle.h"
#include "Engine/Graphics/GrTypes.h"

#include <array>
#include <unordered_map>

// What a glyph covers in each quarter of its character cell's height, so that a pen can move letters together.
struct FntGlyphProfile {
    static constexpr u32 NOTHING = 0xFFFFFFFF;
    std::array<u32, 4> left{}, width{};           // an empty quarter: NOTHING and 0
    bool isTight = false;                         // false: the whole picture counts in every quarter
};

struct FntGlyphRecord {
    std::span<const u8> data;                     // its stream
    FntGlyphProfile profile;
};
using FntGlyphTable = std::unordered_map<char16_t, FntGlyphRecord>;

// Draws the part of a glyph that lies in the clip rectangle, given in its character cell, over 8-bit coverage whose
// first byte is the rectangle's corner. The stronger coverage stays.
void FntGlyphBlit(std::span<const u8> glyph, u8* pixels, u32 pitch, const GrRectU& clip);

// Only pixels from the threshold on count for a tight profile.
void FntGlyphComputeProfile(FntGlyphRecord& record, u32 cellHeight, u32 threshold, bool tight);

// Places glyphs one after the other. A glyph may move into the room that the ones before it leave free, by at most a
// third of its own width.
class FntPen {
public:
    u32 Place(const FntGlyphProfile& profile, u32 gap);           // where the glyph stands
    u32 Commit(const FntGlyphProfile& profile, u32 gap);          // how far the text reaches now
    u32 Flush(u32 gap);                                           // before a space: the same, then the gap

private:
    u32 m_position = 0;
    std::array<u32, 4> m_extent{};
};

struct FntBuiltinSet {
    char16_t first;
    std::span<const u8> data;
    u32 widest, cellHeight;
};
const FntBuiltinSet& FntBuiltinGlyphs();
