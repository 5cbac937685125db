#pragma once
#include "Engine/Graphics/GrImage.h"
#include "Engine/Terrain/TrnDxt.h"

#include <memory>

// A ground texture has four quadrants, each of which fills one cell. If a quadrant is drawn over another texture, its
// alpha values make it cover only a part of the cell: the bottom edge, the top right corner, the left edge or the
// bottom right corner. Any set of corners can be covered by one or two quadrants, if some are rotated by half a turn.

struct TrnQuadrant {
    u8   index;                                   // top left, top right, bottom left, bottom right
    bool isRotated;
};
// Returns the quadrants that cover some corners of a cell. `corners` has a bit for each: top left (bit 0), top right,
// bottom left and bottom right.
std::span<const TrnQuadrant> TrnGetQuadrants(u32 corners);
constexpr u8 TRN_CORNERS_OF_QUADRANT[4] = {12, 2, 5, 8};

struct TrnImageFree {
    void operator()(ImgMipChain chain) const { GrImageFree(chain); }
};
using TrnImage = std::unique_ptr<u8*, TrnImageFree>;

struct TrnLayer {
    static constexpr u32 SIDE = 256, LEVELS = 9;                // of the whole texture
    static constexpr u32 CELL_BLOCKS = 8, CELL_LEVELS = 4;      // of a cell in `cellImages`; blocks on each side

    // Returns the blocks of a distant cell, row by row, for a layer that covers these corners.
    const TrnLayerBlock* GetCellBlocks(u32 corners, u32 level) const {
        const u32 side = CELL_BLOCKS >> level;
        return reinterpret_cast<const TrnLayerBlock*>(cellImages.get()[level]) + corners * side * side;
    }

    TrnImage texture;                             // DXT3; copied to the atlas, then released
    TrnImage cellImages;                          // DXT3; an image of a distant cell for each set of corners
    u16 color = 0;                                // mean colour, RGB 565
    bool isMissing = false;                       // white until its file arrives
};

TrnLayer TrnLayerLoad(const char16_t* name);      // logs an error and returns a white layer if the file is unusable
TrnLayer TrnLayerCreateWhite();
