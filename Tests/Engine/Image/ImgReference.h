#pragma once
#include "Engine/Image/ImgFmt.h"

#include <array>
#include <vector>

// A simple implementation of the pixel formats, one pixel and one channel at a time. The program's optimised
// conversions are compared with it.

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
    // Doesn't support block formats and palettes.
    void Set(u32 x, u32 y, const RefColor& color);
};

// Returns an image with edges, gradients in all directions and all types of alpha.
RefImage RefTestImage(const ImgSize& size);

// Returns a palette with a colour cube, a grey scale and one transparent entry.
const std::array<u32, 256>& RefPalette();
