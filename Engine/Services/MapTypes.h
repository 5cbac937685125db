#pragma once
#include "Base/rtl/Math.h"

#include <array>
#include <string>
#include <vector>

// What a map and its layers say to each other.

enum MapFlags : u32 {
    MAP_FLAG_GROUND_FLOOR = 0x1,                  // nothing of the ground lies below height 0
    MAP_FLAG_SHINE = 0x8,                         // the terrain's first texture makes it shine
    MAP_FLAG_LATER_TYPE = 0x20,                   // of type 3 or later
};

using MapGuid = std::array<u32, 4>;

// Where a map lies and what it is. Rectangles on the ground have the smaller y in `top`; terrain and all grids over the
// ground count their rows from the larger one.
struct MapParams {
    Rect    rect;
    u32     flags = 0;                            // MapFlags; the type is the highest byte
    MapGuid guid{};

    u32 Type() const { return flags >> 24; }
};

// The files that a layer refers to, which it names by their index: paths, or what FileIdToName makes of a file number
using MapNames = std::vector<std::u16string>;

// The name behind an index of a file, or null for none and for an index that isn't there.
inline const char16_t* MapNameAt(const MapNames& names, u32 index) {
    return index < names.size() ? names[index].c_str() : nullptr;
}

struct MapObstacle {                              // a circle that one steers around
    Vec2 centre;
    f32  radius = 0;
};

// What can be seen: a bit for each square of the ground, from 192 units wide at level 0 to 3,072 at level 4.
struct MapVisibilityBits {
    const u32* words = nullptr;
    u32 columns = 0, rows = 0;                    // 400 of each at level 0
    u32 wordsPerRow = 0;
    s32 firstColumn = 0, firstRow = 0;            // of the map's squares at this level
    bool Test(s32 column, s32 row) const {        // counted from the map's corner
        const u32 x = u32(column - firstColumn), y = u32(row - firstRow);
        return x < columns && y < rows && (words[y * wordsPerRow + x / 32] >> x % 32 & 1);
    }
};

// Which lights shine on the models that are drawn next: the map's own, one that follows the camera, or the sun alone.
enum MapLightZone : u32 { MAP_LIGHTS_DEFAULT, MAP_LIGHTS_FILL, MAP_LIGHTS_SUN };
