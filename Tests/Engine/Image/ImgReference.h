#pragma once
#include "Engine/Image/ImgFmt.h"

#include <array>
#include <vector>

// The pixel formats once more, written as plainly as can be: one pixel at a time, one channel at a time.
// What the program converts with its fast code is compared with this.

struct RefColor {
    int  red = 0, green = 0, blue = 0, alpha = 255;
    bool operator==(const RefColor&) const = default;
};

struct RefImage {
    ImgFormat       format = IMG_ARGB_8888;
    ImgSize         size;
    std::vector<u8> bytes;
    const u32*      palette = nullptr;

    RefImage(ImgFormat format, const ImgSize& size, const u32* palette = nullptr);
    RefColor Get(u32 x, u32 y) const;
    // Not for block formats and palettes.
    void Set(u32 x, u32 y, const RefColor& color);
};

// Edges, gradients in every direction and all kinds of alpha.
RefImage RefPicture(const ImgSize& size);

// A colour cube, a ramp of greys and one transparent entry.
const std::array<u32, 256>& RefPalette();
