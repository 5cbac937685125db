#pragma once
#include "Base/rtl/Types.h"

#include <vector>

// The pictures of the practice interface, drawn in code: frames, signs, bars and the pointer. All as uncompressed
// 32-bit TGA files, top row first.

using ArtFile = std::vector<u8>;

enum class ArtBox { Panel, Raised, Pressed, Highlight };
ArtFile ArtDrawBox(u32 width, u32 height, ArtBox look);         // to be drawn in nine parts

enum class ArtSign { None, Cross, Up, Down, Left, Right, Tick, Box, TickedBox, Dot, Minimise, Restore };
struct ArtCell {
    ArtSign sign;
    bool lit = false;                             // as under the pointer
};
// Cells from left to right, then down.
ArtFile ArtDrawSheet(u32 width, u32 height, u32 cell, const std::vector<ArtCell>& cells);

ArtFile ArtDrawBar(u32 width, u32 height, u32 color);           // 0xRRGGBB
ArtFile ArtDrawPointer(u32 size, u32 color);
