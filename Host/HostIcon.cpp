#include "Host/HostIcon.h"

#include <png.h>

#include <array>
#include <cmath>
#include <optional>

namespace {

struct Colour { f32 r, g, b; };

constexpr s32 SAMPLES = 4;                // on each side of a pixel

// Returns half the width of a shield at a height between -1 (top) and 1 (tip).
f32 ShieldHalfWidth(f32 y) {
    if (y < -0.86f || y > 0.94f)
        return 0;
    if (y < 0.1f)
        return 0.78f;
    f32 t = (y - 0.1f) / 0.84f;
    return 0.78f * std::sqrt(1 - t * t);
}

bool IsInTower(f32 x, f32 y) {
    f32 distance = std::fabs(x);
    if (y > -0.56f && y < -0.24f)         // battlements
        return distance < 0.4f && (y > -0.4f || distance < 0.1f || distance > 0.24f);
    if (y >= -0.24f && y < 0.52f) {         // shaft with a gate
        bool isGate = distance < 0.1f && (y > 0.28f || x * x + (y - 0.28f) * (y - 0.28f) < 0.01f);
        return distance < 0.24f + std::max(0.0f, y - 0.38f) && !isGate;
    }
    return false;
}

// Returns the colour of a point of the icon, or nothing outside the shield.
std::optional<Colour> GetColour(f32 x, f32 y) {
    constexpr f32 rimWidth = 0.09f;
    const f32 halfWidth = ShieldHalfWidth(y);
    if (std::fabs(x) >= halfWidth)
        return {};
    const bool isAtSide = std::fabs(x) > halfWidth - rimWidth;
    const bool isAtTop = y < -0.77f;                                    // the shield begins at -0.86
    const bool isAtTip = std::fabs(x) >= ShieldHalfWidth(y + rimWidth);
    const f32 light = 1 - 0.22f * (y + 1) - (x > 0 ? 0.08f : 0);        // darker towards the bottom and on the right
    if (isAtSide || isAtTop || isAtTip || IsInTower(x, y))
        return Colour{0.95f * light, 0.80f * light, 0.48f * light};
    return Colour{0.16f * light, 0.33f * light, 0.47f * light};
}

// Each pixel has SAMPLES x SAMPLES sample points. Converts the column of one of them to an x coordinate from -1 to 1,
// or its row to a y coordinate.
f32 GetSampleCoordinate(s32 pixel, s32 sampleInPixel) {
    return (f32(pixel) + (f32(sampleInPixel) + 0.5f) / SAMPLES) / (HostIconSize / 2) - 1;
}

// Returns a pixel with the average colour of its samples within the shield. The more of them there are, the more opaque
// it is.
u32 DrawPixel(s32 column, s32 row) {
    Colour sum = {};
    f32 coveredSamples = 0;
    for (s32 sample = 0; sample < SAMPLES * SAMPLES; ++sample) {
        const f32 x = GetSampleCoordinate(column, sample % SAMPLES);
        const f32 y = GetSampleCoordinate(row, sample / SAMPLES);
        const std::optional<Colour> colour = GetColour(x, y);
        if (!colour)
            continue;
        sum = {sum.r + colour->r, sum.g + colour->g, sum.b + colour->b};
        coveredSamples += 1;
    }
    if (!coveredSamples)
        return 0;
    auto channel = [&](f32 value) { return u32(value / coveredSamples * 255 + 0.5f); };
    const u32 alpha = u32(coveredSamples / (SAMPLES * SAMPLES) * 255 + 0.5f);
    return alpha << 24 | channel(sum.r) << 16 | channel(sum.g) << 8 | channel(sum.b);
}

std::array<u32, HostIconSize * HostIconSize> Draw() {
    std::array<u32, HostIconSize * HostIconSize> pixels = {};
    for (s32 row = 0; row < s32(HostIconSize); ++row) {
        for (s32 column = 0; column < s32(HostIconSize); ++column)
            pixels[size_t(row) * HostIconSize + size_t(column)] = DrawPixel(column, row);
    }
    return pixels;
}

}  // namespace

const u32* HostIconPixels() {
    static const auto pixels = Draw();
    return pixels.data();
}

std::string HostPngMake(const u32* pixels, u32 width, u32 height) {
    png_image image = {.version = PNG_IMAGE_VERSION, .width = width, .height = height, .format = PNG_FORMAT_BGRA,
                       .flags = PNG_IMAGE_FLAG_FAST};
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
    std::string file(size, '\0');
    if (!png_image_write_to_memory(&image, file.data(), &size, false, pixels, 0, nullptr))
        return {};
    file.resize(size);
    return file;
}
