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

// Returns the distance from a rounded box, negative inside it.
inline f32 ArtGetBoxDistance(f32 x, f32 y, ArtPoint topLeft, ArtPoint bottomRight, f32 radius) {
    const f32 dx = std::max(topLeft.x + radius - x, x - bottomRight.x + radius);
    const f32 dy = std::max(topLeft.y + radius - y, y - bottomRight.y + radius);
    return std::hypot(std::max(dx, 0.f), std::max(dy, 0.f)) + std::min(std::max(dx, dy), 0.f) - radius;
}

// An image that shapes are painted on, one over another. Their edges are smoothed over one pixel.
class ArtCanvas {
public:
    ArtCanvas(u32 w, u32 h) : width(w), height(h), pixels(size_t(w) * h, ArtColor{}) {}

    // Paints a shape. `distance(x, y)` is the distance from the shape's outline, negative inside the shape.
    template <typename Distance>
    void Fill(const ArtColor& color, Distance distance) {
        for (u32 y = 0; y < height; ++y)
            for (u32 x = 0; x < width; ++x)
                Blend(pixels[y * width + x], color,
                      std::clamp(0.5f - distance(f32(x) + 0.5f, f32(y) + 0.5f), 0.f, 1.f));
    }
    void Line(const ArtColor& color, ArtPoint from, ArtPoint to, f32 thickness) {
        Fill(color, [=](f32 x, f32 y) {
            const ArtPoint line = {to.x - from.x, to.y - from.y};
            const f32 lengthSquared = line.x * line.x + line.y * line.y;
            const f32 t = lengthSquared
                              ? std::clamp(((x - from.x) * line.x + (y - from.y) * line.y) / lengthSquared, 0.f, 1.f)
                              : 0;
            return std::hypot(x - from.x - t * line.x, y - from.y - t * line.y) - thickness / 2;
        });
    }
    // Paints a convex polygon. Its corners are in clockwise order.
    void Polygon(const ArtColor& color, const std::vector<ArtPoint>& corners) {
        Fill(color, [&](f32 x, f32 y) {
            f32 distance = -1e9f;
            for (size_t i = 0; i < corners.size(); ++i) {
                const ArtPoint from = corners[i], to = corners[(i + 1) % corners.size()];
                const ArtPoint edge = {to.x - from.x, to.y - from.y};
                // The distance from the line through the edge, negative on the polygon's side of it
                const f32 edgeDistance = (edge.y * (x - from.x) - edge.x * (y - from.y)) / std::hypot(edge.x, edge.y);
                distance = std::max(distance, edgeDistance);
            }
            return distance;
        });
    }

    // Returns the image for a blending mode that lightens and darkens, where middle grey changes nothing.
    ArtCanvas ToGlow() const {
        ArtCanvas glow = *this;
        for (ArtColor& p : glow.pixels)
            p = {std::lerp(0.5f, p.r, p.a), std::lerp(0.5f, p.g, p.a), std::lerp(0.5f, p.b, p.a), 1};
        return glow;
    }
    // Moves as much of the brightness as possible from the colour into the alpha. Drawn with a blending mode that
    // multiplies the two, an opaque image looks the same as before.
    ArtCanvas WithBrightnessInAlpha() const {
        ArtCanvas result = *this;
        for (ArtColor& p : result.pixels)
            if (const f32 brightness = std::max({p.r, p.g, p.b}); brightness > 0)
                p = {p.r / brightness, p.g / brightness, p.b / brightness, brightness};
        return result;
    }
    ArtFile ToTga() const {
        ArtFile file(18);
        file[2] = 2;                              // uncompressed true colour
        file[12] = u8(width), file[13] = u8(width >> 8);
        file[14] = u8(height), file[15] = u8(height >> 8);
        file[16] = 32;
        file[17] = 0x28;                          // top row first, 8 bits of alpha
        for (const ArtColor& p : pixels)
            for (f32 channel : {p.b, p.g, p.r, p.a})
                file.push_back(u8(std::lround(channel * 255)));
        return file;
    }

    const u32 width, height;
    std::vector<ArtColor> pixels;

private:
    static void Blend(ArtColor& under, const ArtColor& over, f32 coverage) {
        const f32 alpha = over.a * coverage, totalAlpha = alpha + under.a * (1 - alpha);
        if (alpha <= 0)
            return;
        auto mix = [&](f32 low, f32 high) { return (high * alpha + low * under.a * (1 - alpha)) / totalAlpha; };
        under = {mix(under.r, over.r), mix(under.g, over.g), mix(under.b, over.b), totalAlpha};
    }
};
