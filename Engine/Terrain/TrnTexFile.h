#pragma once
#include "Engine/Graphics/GrImage.h"
#include "Engine/Terrain/TrnDxt.h"

#include <memory>

// A ground texture has four quadrants, each of which fills one cell. Their alpha tells what they cover when they lie
// over another texture: the bottom edge, the top right corner, the left edge and the bottom right corner. As they are
// or turned by half, one or two of them cover any set of a cell's corners.

struct TrnPiece {
    u8   quadrant;
    bool isTurned;
};
// Bit 0 of the corners is the top left one, then come top right, bottom left and bottom right.
std::span<const TrnPiece> TrnPiecesOf(u32 corners);
constexpr u8 TRN_CORNERS_OF_QUADRANT[4] = {12, 2, 5, 8};

struct TrnImageFree {
    void operator()(ImgMipChain chain) const { GrImageFree(chain); }
};
using TrnImage = std::unique_ptr<u8*, TrnImageFree>;

struct TrnLayer {
    static constexpr u32 SIDE = 256, LEVELS = 9;
    static constexpr u32 PIECE_BLOCKS = 8, LOW_LEVELS = 4;

    // The blocks, row after row, that cover these corners of a distant cell
    const TrnLayerBlock* LowPiece(u32 corners, u32 level) const {
        const u32 side = PIECE_BLOCKS >> level;
        return reinterpret_cast<const TrnLayerBlock*>(low.get()[level]) + corners * side * side;
    }

    TrnImage high;                                // DXT3, the whole texture
    TrnImage low;
    u16 color = 0;                                // its mean, RGB 565
    bool isMissing = false;                       // white until its file comes
};

TrnLayer TrnLayerLoad(const char16_t* name);      // white when it can't be used; the log tells
TrnLayer TrnLayerCreateWhite();
