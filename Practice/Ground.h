#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/Math.h"
#include "Engine/Terrain/TrnTypes.h"

#include <functional>
#include <vector>

// Writes the terrain and path chunks of a map as they are shipped, and ground textures.

struct GroundFile {
    Rect rect;                                    // of whole chunks
    std::function<f32(const Vec2&)>  height;      // z; it comes out within a few units, and exactly where it is level
    std::function<u8(const Vec2&)>   texture;     // none: 0
    std::function<bool(const Vec2&)> isInShadow;  // none: nowhere
    std::vector<u8> priorities = {0}, surfaceKinds = {0};       // by texture, below 128
    f32  sunAngle = 0.7f;
    f32  wetUpTo = 0;                             // the height below which it shines; 0: nowhere
    f32 shine = 0.6f;    // how strongly
};
TArray<u8> GroundWrite(const GroundFile& ground);

TArray<u8> GroundWritePaths(const std::vector<Vec2>& seeds, u32 checksum = 0);
u32 GroundPathChecksum(std::span<const u8> bloated);            // what a server would have for them

// Both take a place in a cell, from 0 to 1, and repeat from cell to cell. The colour {red, green, blue} also gets which
// of the four variations it is for; they have to agree at the cell's edges. The fray, from 0 to 1, makes borders
// ragged.
std::vector<u8> GroundWriteTexture(const std::function<Vec3(const Vec2&, u32 variation)>& color,
                                   const std::function<f32(const Vec2&)>& fray);
