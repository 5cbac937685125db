#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/Math.h"
#include "Engine/Terrain/TrnTypes.h"

#include <functional>
#include <vector>

// Writes the terrain and path chunks of a map as file servers deliver them, and ground textures.

struct GroundFile {
    Rect rect;                                    // whole chunks
    // Returns z. The file stores it exactly on level ground, and to within a few units elsewhere.
    std::function<f32(const Vec2&)>  height;
    std::function<u8(const Vec2&)>   texture;     // index of the texture; if missing, 0 everywhere
    std::function<bool(const Vec2&)> isInShadow;  // if missing, there are no shadows
    std::vector<u8> priorities = {0}, surfaceKinds = {0};       // for each texture, below 128
    f32  sunAngle = 0.7f;
    f32  wetUpTo = 0;                             // wet ground shines below this height; 0: nowhere
    f32  shine = 0.6f;                            // strength of the shine
};
TArray<u8> GroundWrite(const GroundFile& ground);

TArray<u8> GroundWritePaths(const std::vector<Vec2>& seeds, u32 checksum = 0);
// Returns the checksum that a server would store for a map's paths. `bloated` is the map's path chunk after the client
// has converted it (see Engine/Path/PathFile.h).
u32 GroundPathChecksum(std::span<const u8> bloated);

// Writes a ground texture. Both functions get a position in a terrain cell, from 0 to 1, and repeat in each cell.
// `color` returns {red, green, blue} from 0 to 255 for one of four variations, which have to be equal at the edges of
// the cell. `fray` returns a value from 0 to 1 that makes the borders to other textures ragged.
std::vector<u8> GroundWriteTexture(const std::function<Vec3(const Vec2&, u32 variation)>& color,
                                   const std::function<f32(const Vec2&)>& fray);
