#pragma once
#include "Practice/Art.h"

#include <algorithm>
#include <cmath>

struct ArtColor {
    f32 r, g, b, a;
};
constexpr ArtColor ArtRgb(u32 color, f32 alpha = 1) {
    return {f32(color >> 16 & 0xFF) / 255, f32(color >> 8 & 0xFF) / 255, f32(color & 0xFF) / 255, alpha};
}
struct ArtPoint {
    f32 x, y;
};

// A picture with shapes laid over each other; their edges are smoothed over one pixel.
class ArtCanvas {
public:
    ArtCanvas(u32 w, u32 h) : width(w), height(h), pixels(size_t(w) * h, ArtColor{}) {}

    // `distance` is negative inside the shape.
    template <typename Distance>
    void Fill(const ArtColor& color, Distance distance) {
        for (u32 y = 0; y < height; ++y)
            for (u32 x = 0; x < width; ++x)
                Lay(pixels[y * width + x], color, std::clamp(0.5f - distance(f32(x) + 0.5f, f32(y) + 0.5f), 0.f, 1.f));
    }
    void Line(const ArtColor& color, ArtPoint a, ArtPoint b, f32 thickness) {
        Fill(color, [=](f32 x, f32 y) {
            const ArtPoint d = {b.x - a.x, b.y - a.y};
            const f32 length = d.x * d.x + d.y * d.y;
            const f32 t = length ? std::clamp(((x - a.x) * d.x + (y - a.y) * d.y) / length, 0.f, 1.f) : 0;
            return std::hypot(x - a.x - t * d.x, y - a.y - t * d.y) - thickness / 2;
        });
    }
    // The corners in the order of a clock's hand.
    void Polygon(const ArtColor& color, const std::vector<ArtPoint>& corners) {
        Fill(color, [&](f32 x, f32 y) {
            f32 outside = -1e9f;
            for (size_t i = 0; i < corners.size(); ++i) {
                const ArtPoint a = corners[i], b = corners[(i + 1) % corners.size()];
                const f32 length = std::hypot(b.x - a.x, b.y - a.y);
                outside = std::max(outside, ((b.y - a.y) * (x - a.x) - (b.x - a.x) * (y - a.y)) / length);
            }
            return outside;
        });
    }

    // For a picture that lightens what it is laid over: there middle grey changes nothing.
    ArtCanvas ToGlow() const {
        ArtCanvas glow = *this;
        for (ArtColor& p : glow.pixels)
            p = {std::lerp(0.5f, p.r, p.a), std::lerp(0.5f, p.g, p.a), std::lerp(0.5f, p.b, p.a), 1};
        return glow;
    }
    // The same opaque picture for those who count the colour by the alpha, which takes as much of the brightness as it
    // can.
    ArtCanvas WithBrightnessInAlpha() const {
        ArtCanvas divided = *this;
        for (ArtColor& p : divided.pixels)
            if (const f32 brightness = std::max({p.r, p.g, p.b}); brightness > 0)
                p = {p.r / brightness, p.g / brightness, p.b / brightness, brightness};
        return divided;
    }
    ArtFile ToTga() const {
        ArtFile out(18);
        out[2] = 2;                               // true colour, not packed
        out[12] = u8(width), out[13] = u8(width >> 8);
        out[14] = u8(height), out[15] = u8(height >> 8);
        out[16] = 32;
        out[17] = 0x28;                           // top row first, 8 bits of alpha
        for (const ArtColor& p : pixels)
            for (f32 channel : {p.b, p.g, p.r, p.a})
                out.push_back(u8(std::lround(channel * 255)));
        return out;
    }

    const u32 width, height;
    std::vector<ArtColor> pixels;

private:
    static void Lay(ArtColor& under, const ArtColor& over, f32 coverage) {
        const f32 a = over.a * coverage, sum = a + under.a * (1 - a);
        if (a <= 0)
            return;
        auto mix = [&](f32 low, f32 high) { return (high * a + low * under.a * (1 - a)) / sum; };
        under = {mix(under.r, over.r), mix(under.g, over.g), mix(under.b, over.b), sum};
    }
};
