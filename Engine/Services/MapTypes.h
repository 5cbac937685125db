#pragma once
#include "Base/rtl/Math.h"

#include <array>
#include <string>
#include <vector>

// Types that maps and their layers share.

enum MapFlags : u32 {
    MAP_FLAG_GROUND_FLOOR = 0x1,                  // no ground is below height 0
    MAP_FLAG_SHINE = 0x8,                         // the first texture of the terrain is shiny
    MAP_FLAG_LATER_TYPE = 0x20,                   // the map's type is 3 or later
};

using MapGuid = std::array<u32, 4>;

// The area and type of a map. In rectangles on the ground, `top` is the smallest y. The terrain and all grids on the
// ground count their rows from the largest y.
struct MapParams {
    Rect    rect;
    u32     flags = 0;                            // MapFlags; the type is the highest byte
    MapGuid guid{};

    u32 Type() const { return flags >> 24; }
};

// The files that a layer refers to by index: paths, or names made by FileIdToName.
using MapNames = std::vector<std::u16string>;

// Returns the name with this index, or null if there is none.
inline const char16_t* MapNameAt(const MapNames& names, u32 index) {
    return index < names.size() ? names[index].c_str() : nullptr;
}

struct MapObstacle {                              // a circle that characters walk around
    Vec2 centre;
    f32  radius = 0;
};

// Which parts of the ground are visible: one bit for each square, which is 192 units wide at level 0 and 3,072 at level
// 4.
struct MapVisibilityBits {
    const u32* words = nullptr;
    u32 columns = 0, rows = 0;                    // 400 of each at level 0
    u32 wordsPerRow = 0;
    s32 firstColumn = 0, firstRow = 0;            // position within the map's squares at this level
    bool Test(s32 column, s32 row) const {        // relative to the map's corner
        const u32 x = u32(column - firstColumn), y = u32(row - firstRow);
        return x < columns && y < rows && (words[y * wordsPerRow + x / 32] >> x % 32 & 1);
    }
};

// The lights for the models drawn next: the map's own, one that follows the camera, or only the sun.
enum MapLightZone : u32 { MAP_LIGHTS_DEFAULT, MAP_LIGHTS_FILL, MAP_LIGHTS_SUN };
