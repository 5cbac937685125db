#pragma once
#include "Engine/Image/ImgCalc.h"

// An image in memory is one block of the client heap: a table of level pointers (the largest level first, at
// least 12 slots, the spare ones null), then the 256 colours of a palette where one was asked for, then the
// pixels, the smallest level first. So a chain can gain and lose its top level without moving the others.
// The block's address is the chain. Its owner frees it with MemFree.
using ImgMipChain = u8**;

// Six chains in one block, which starts with the pointers to them.
using ImgCubeChain = ImgMipChain*;
constexpr u32 IMG_CUBE_FACES = 6;

// A maximum of 0 levels means as many as the size has. The pixels are not cleared.
// *palette becomes null for a format that has none.
ImgMipChain ImgMemAlloc(ImgFormat format, const ImgSize& size, u32 maxLevels, u32** palette);
ImgMipChain ImgMemAllocBpp(u32 bitsPerPixel, const ImgSize& block, const ImgSize& size, u32 maxLevels, u32** palette);
ImgCubeChain ImgMemAllocCube(ImgFormat format, const ImgSize& size, u32 maxLevels);
ImgCubeChain ImgMemAllocCubeBpp(u32 bitsPerPixel, const ImgSize& block, const ImgSize& size, u32 maxLevels);

// Adds or removes top levels: the other levels keep their pixels, the new ones are for the caller to fill.
// The chain may move.
ImgMipChain ImgMemResizeChain(ImgMipChain chain, ImgFormat format, const ImgSize& size, u32 levels);
ImgMipChain ImgMemResizeChainBpp(ImgMipChain chain, u32 bitsPerPixel, const ImgSize& block, const ImgSize& size,
                                 u32 levels);

// Is this block exactly what ImgMemAlloc lays out for this format and size?
bool ImgMemValidate(ImgMipChain chain, ImgFormat format, const ImgSize& size, u32 maxLevels, bool hasPalette);
bool ImgMemValidateBpp(ImgMipChain chain, u32 bitsPerPixel, const ImgSize& block, const ImgSize& size, u32 maxLevels,
                       bool hasPalette);
bool ImgMemValidateCube(ImgCubeChain cube, ImgFormat format, const ImgSize& size, u32 maxLevels);
bool ImgMemValidateCubeBpp(ImgCubeChain cube, u32 bitsPerPixel, const ImgSize& block, const ImgSize& size,
                           u32 maxLevels);
