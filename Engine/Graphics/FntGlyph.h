#pragma once
#include "Engine/Graphics/FntRle.h"
#include "Engine/Graphics/GrTypes.h"

#include <array>
#include <unordered_map>

// The columns that a glyph covers in each quarter of its character cell's height. FntPen uses them to move letters
// closer together.
struct FntGlyphProfile {
    static constexpr u32 NOTHING = 0xFFFFFFFF;
    std::array<u32, 4> left{}, width{};           // an empty quarter: NOTHING and 0
    bool isTight = false;                         // false: every quarter has the width of the whole image
};

struct FntGlyphRecord {
    std::span<const u8> data;                     // in the format of FntRle.h
    FntGlyphProfile profile;
};
using FntGlyphTable = std::unordered_map<char16_t, FntGlyphRecord>;

// Draws the part of a glyph that is inside the clip rectangle, whose coordinates are relative to the character cell.
// `pixels` has one byte of coverage per pixel and begins at the rectangle's corner. Existing pixels keep their coverage
// if it is higher.
void FntGlyphBlit(std::span<const u8> glyph, u8* pixels, u32 pitch, const GrRectU& clip);

// If `tight` is true, measures each quarter of the height separately, and ignores pixels with less coverage than the
// threshold. Otherwise, every quarter gets the width of the whole image.
void FntGlyphComputeProfile(FntGlyphRecord& record, u32 cellHeight, u32 threshold, bool tight);

// Places glyphs side by side. A glyph may move into empty space of the ones before it, by up to a third of its width.
// Place and Commit both add `gap` to the position, so pass it to only one of them.
class FntPen {
public:
    u32 Place(const FntGlyphProfile& profile, u32 gap);           // returns the glyph's position
    u32 Commit(const FntGlyphProfile& profile, u32 gap);          // returns the length of the line so far
    u32 Flush(u32 gap);                                           // adds a space; returns the length before it

private:
    u32 m_position = 0;
    std::array<u32, 4> m_ends{};                                  // of the line, in each quarter of the height
};

struct FntBuiltinSet {
    char16_t first;
    std::span<const u8> data;
    u32 maxWidth, cellHeight;
};
const FntBuiltinSet& FntBuiltinGlyphs();
