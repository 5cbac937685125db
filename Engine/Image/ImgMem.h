#pragma once
#include "Engine/Image/ImgCalc.h"

// An image in memory is one block of the client's heap. An ImgMipChain is the address of this block, which the owner
// frees with MemFree. The block contains:
//   - a table of pointers to the levels, the largest level first. It has at least 12 slots; unused slots are null.
//   - the 256 colours of the palette, if one was requested.
//   - the pixels, the smallest level first, so that the largest can be added or removed without moving the others.
using ImgMipChain = u8**;

// Six chains in one block, which starts with the pointers to them.
using ImgCubeChain = ImgMipChain*;
constexpr u32 IMG_CUBE_FACES = 6;

// Allocates an image without clearing its pixels. If `maxLevels` is 0, it gets as many levels as its size allows.
// `palette` may be null; otherwise `*palette` becomes null if the format has no palette. The functions whose names end
// in Bpp take the properties of a format instead of the format itself.
ImgMipChain ImgMemAlloc(ImgFormat format, const ImgSize& size, u32 maxLevels, u32** palette);
ImgMipChain ImgMemAllocBpp(u32 bitsPerPixel, const ImgSize& blockSize, const ImgSize& size, u32 maxLevels,
                           u32** palette);
ImgCubeChain ImgMemAllocCube(ImgFormat format, const ImgSize& size, u32 maxLevels);
ImgCubeChain ImgMemAllocCubeBpp(u32 bitsPerPixel, const ImgSize& blockSize, const ImgSize& size, u32 maxLevels);

// Adds or removes the largest levels. The remaining levels keep their pixels; the caller has to fill the new ones.
// `size` is the new size of the image. Returns the chain, which may have moved.
ImgMipChain ImgMemResizeChain(ImgMipChain chain, ImgFormat format, const ImgSize& size, u32 levelCount);
ImgMipChain ImgMemResizeChainBpp(ImgMipChain chain, u32 bitsPerPixel, const ImgSize& blockSize, const ImgSize& size,
                                 u32 levelCount);

// Returns true if the block has exactly the layout that ImgMemAlloc creates for this format and size.
bool ImgMemValidate(ImgMipChain chain, ImgFormat format, const ImgSize& size, u32 maxLevels, bool hasPalette);
bool ImgMemValidateBpp(ImgMipChain chain, u32 bitsPerPixel, const ImgSize& blockSize, const ImgSize& size,
                       u32 maxLevels, bool hasPalette);
bool ImgMemValidateCube(ImgCubeChain cube, ImgFormat format, const ImgSize& size, u32 maxLevels);
bool ImgMemValidateCubeBpp(ImgCubeChain cube, u32 bitsPerPixel, const ImgSize& blockSize, const ImgSize& size,
                           u32 maxLevels);
