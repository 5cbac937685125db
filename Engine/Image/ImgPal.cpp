#include "Engine/Image/ImgPal.h"

#include "Base/rtl/Mem.h"
#include "Engine/Image/ImgPixel.h"

#include <algorithm>
#include <vector>

namespace {

// To find the nearest entry quickly, the colour space is divided into cells, which overlap by half: cell c covers the
// values from 16 * c to 16 * c + 31 of each channel. A colour is compared only with the entries of the cell whose
// centre is nearest.
constexpr u32 CELLS = 15;
constexpr u32 CELL_STEP = 16;

// An element of the list of a cell's entries.
struct EntryNode {
    u8  entry;
    s32 next;  // index of the next element, or -1
};

u32 Distance(u32 a, u32 b) {
    u32 sum = 0;
    for (u32 shift = 0; shift < 24; shift += 8) {
        const s32 difference = s32(a >> shift & 0xFF) - s32(b >> shift & 0xFF);
        sum += static_cast<u32>(difference * difference);
    }
    return sum;
}

bool IsOpaque(u32 color) {
    return color >> 24 >= 128;
}

u32 GetCell(u32 red, u32 green, u32 blue) {
    return (red * CELLS + green) * CELLS + blue;
}

// Returns the cell of one channel whose centre is nearest to the value.
u32 FindNearestCell(u32 value) {
    return ((value + 8) >> 4) - (value > 7) - (value > 247);
}

u32 FindNearestCellOfColor(u32 color) {
    const u32 red = FindNearestCell(color >> 16 & 0xFF);
    const u32 green = FindNearestCell(color >> 8 & 0xFF);
    const u32 blue = FindNearestCell(color & 0xFF);
    return GetCell(red, green, blue);
}

class Grid {
public:
    explicit Grid(const u32* palette) : m_palette(palette) {
        std::fill_n(m_first, std::size(m_first), -1);
        for (u32 i = 0; i < IMG_PALETTE_SIZE; ++i) {
            if (IsOpaque(palette[i]))
                AddToCells(static_cast<u8>(i));
        }
        for (u32 red = 0; red < CELLS; ++red)
            for (u32 green = 0; green < CELLS; ++green)
                for (u32 blue = 0; blue < CELLS; ++blue)
                    AddNearestIfEmpty(red, green, blue);
    }

    u8 FindNearest(u32 color) const {
        u32 minDistance = ~0u;
        u8 entry = 0;
        // The list has the entries in descending order. So if several are equally near, the lowest one is returned.
        for (s32 i = m_first[FindNearestCellOfColor(color)]; i >= 0; i = m_nodes[i].next) {
            const u32 distance = Distance(color, m_palette[m_nodes[i].entry]);
            if (distance <= minDistance) {
                minDistance = distance;
                entry = m_nodes[i].entry;
            }
        }
        return entry;
    }

private:
    void Add(u32 cell, u8 entry) {
        m_nodes.push_back({entry, m_first[cell]});
        m_first[cell] = static_cast<s32>(m_nodes.size()) - 1;
    }

    // Adds the entry to all cells that contain its colour: one or two along each channel.
    void AddToCells(u8 entry) {
        const auto firstCell = [&](u32 shift) { return std::max(m_palette[entry] >> shift >> 4 & 15, 1u) - 1; };
        const auto lastCell = [&](u32 shift) { return std::min(m_palette[entry] >> shift >> 4 & 15, CELLS - 1); };
        for (u32 red = firstCell(16); red <= lastCell(16); ++red)
            for (u32 green = firstCell(8); green <= lastCell(8); ++green)
                for (u32 blue = firstCell(0); blue <= lastCell(0); ++blue)
                    Add(GetCell(red, green, blue), entry);
    }

    // If no entry is in the cell, adds the one that is nearest to its centre. If several are equally near, adds the
    // last of them, unlike FindNearest.
    void AddNearestIfEmpty(u32 red, u32 green, u32 blue) {
        const u32 cell = GetCell(red, green, blue);
        if (m_first[cell] >= 0)
            return;
        // Cells overlap: each is two steps wide, so its centre is one step after its start.
        const auto getCenter = [](u32 position) { return CELL_STEP * position + CELL_STEP; };
        const u32 center = getCenter(red) << 16 | getCenter(green) << 8 | getCenter(blue);
        u32 minDistance = ~0u;
        u8 entry = 0;
        for (u32 i = 0; i < IMG_PALETTE_SIZE; ++i) {
            if (!IsOpaque(m_palette[i]))
                continue;
            const u32 distance = Distance(center, m_palette[i]);
            if (distance <= minDistance) {
                minDistance = distance;
                entry = static_cast<u8>(i);
            }
        }
        Add(cell, entry);
    }

    const u32*             m_palette;
    s32                    m_first[CELLS * CELLS * CELLS];  // the first element of each cell's list, or -1
    std::vector<EntryNode> m_nodes;
};

}  // namespace

// Makes a table with the nearest palette entry for each RGB 565 colour. Its last element is the most transparent entry.
ImgPalLookup ImgPalBuildInverse(const u32* palette) {
    const auto lookup = static_cast<ImgPalLookup>(MemAlloc(IMG_LOOKUP_SIZE));
    const u32* mostTransparent =
        std::min_element(palette, palette + IMG_PALETTE_SIZE, [](u32 a, u32 b) { return a >> 24 < b >> 24; });
    lookup[IMG_LOOKUP_TRANSPARENT] = static_cast<u8>(mostTransparent - palette);
    if (std::none_of(palette, palette + IMG_PALETTE_SIZE, IsOpaque)) {
        std::fill_n(lookup, IMG_LOOKUP_TRANSPARENT, lookup[IMG_LOOKUP_TRANSPARENT]);
        return lookup;
    }
    const Grid grid(palette);
    for (u32 color = 0; color < IMG_LOOKUP_TRANSPARENT; ++color)
        lookup[color] = grid.FindNearest(ImgRgb565::Widen(color));
    return lookup;
}

void ImgPalFreeInverse(ImgPalLookup lookup) {
    ASSERT(lookup);
    MemFree(lookup);
}

bool ImgPalHasAlpha(const u32* palette) {
    return std::any_of(palette, palette + IMG_PALETTE_SIZE, [](u32 color) { return color >> 24 != 0xFF; });
}
