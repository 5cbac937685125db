#pragma once
#include "Base/rtl/Math.h"
#include "Engine/Image/ImgFmt.h"
#include "Practice/Art.h"

#include <algorithm>
#include <cmath>
#include <concepts>
#include <optional>

// The tools that the practice world's images are drawn with.

// All functions that expect a colour also accept an opaque one as 0xRRGGBB. ArtRgb returns translucent ones.
struct ArtColor {
    constexpr ArtColor() = default;
    constexpr ArtColor(f32 red, f32 green, f32 blue, f32 alpha) : r(red), g(green), b(blue), a(alpha) {}
    constexpr ArtColor(std::integral auto rgb)
        : ArtColor(f32(rgb >> 16 & 0xFF) / 255, f32(rgb >> 8 & 0xFF) / 255, f32(rgb & 0xFF) / 255, 1) {}

    f32 r = 0, g = 0, b = 0, a = 0;
};
constexpr ArtColor ArtRgb(u32 color, f32 alpha = 1) {
    ArtColor result = color;
    result.a = alpha;
    return result;
}
// Mixes two colours. An `amount` below 0 or above 1 counts as 0 or 1.
inline ArtColor ArtMix(const ArtColor& from, const ArtColor& to, f32 amount) {
    const f32 t = std::clamp(amount, 0.f, 1.f);
    return {std::lerp(from.r, to.r, t), std::lerp(from.g, to.g, t), std::lerp(from.b, to.b, t),
            std::lerp(from.a, to.a, t)};
}

// The colours that most images of the interface have in common, from dark to light.
namespace Palette {
constexpr u32 INK = 0x0E0A08, NIGHT = 0x14110E, DARK = 0x241A14, WOOD = 0x4A3626, BRONZE = 0x8E7350, BRASS = 0xB4946A,
              LIGHT = 0xE8D3A6, GOLD = 0xF4DFA8, GLOW = 0xFFF2CF, WHITE = 0xFFFFFF;
}

struct ArtPoint {
    f32 x, y;
};
// Returns the point at a distance of `radius` from the centre. `turns` goes clockwise from the top, with 1 for a full
// circle.
inline ArtPoint ArtPointOnCircle(ArtPoint centre, f32 turns, f32 radius) {
    return {centre.x + std::sin(turns * TURN) * radius, centre.y - std::cos(turns * TURN) * radius};
}

// Returns the distance from a rounded box, negative inside it.
inline f32 ArtGetBoxDistance(f32 x, f32 y, ArtPoint topLeft, ArtPoint bottomRight, f32 radius) {
    const f32 dx = std::max(topLeft.x + radius - x, x - bottomRight.x + radius);
    const f32 dy = std::max(topLeft.y + radius - y, y - bottomRight.y + radius);
    return std::hypot(std::max(dx, 0.f), std::max(dy, 0.f)) + std::min(std::max(dx, dy), 0.f) - radius;
}

// An image that shapes are painted on, one over another. Their edges are smoothed over one pixel. Positions and sizes
// are in pixels from the upper left corner, unless `origin` or `scale` is set.
class ArtCanvas {
public:
    ArtCanvas(u32 w, u32 h) : width(w), height(h), pixels(size_t(w) * h, ArtColor{}) {}

    // Paints a shape. `distance(x, y)` is the distance from the shape's outline, negative inside the shape. `x`, `y`
    // and the distance are always in pixels, whatever `origin` and `scale` are.
    template <typename Distance>
    void Fill(const ArtColor& color, Distance distance) {
        const ArtColor paint = ink ? ArtRgb(*ink, color.a) : color;
        for (u32 y = 0; y < height; ++y)
            for (u32 x = 0; x < width; ++x)
                Blend(pixels[y * width + x], paint,
                      std::clamp(0.5f - distance(f32(x) + 0.5f, f32(y) + 0.5f), 0.f, 1.f));
    }

    void Line(const ArtColor& color, ArtPoint start, ArtPoint end, f32 thickness) {
        const ArtPoint from = ToPixels(start), to = ToPixels(end);
        const f32 halfWidth = (thickness * scale + border) / 2;
        Fill(color, [=](f32 x, f32 y) {
            const ArtPoint line = {to.x - from.x, to.y - from.y};
            const f32 lengthSquared = line.x * line.x + line.y * line.y;
            const f32 t = lengthSquared
                              ? std::clamp(((x - from.x) * line.x + (y - from.y) * line.y) / lengthSquared, 0.f, 1.f)
                              : 0;
            return std::hypot(x - from.x - t * line.x, y - from.y - t * line.y) - halfWidth;
        });
    }
    // Paints lines from each point to the next one.
    void Path(const ArtColor& color, const std::vector<ArtPoint>& points, f32 thickness) {
        for (size_t i = 1; i < points.size(); ++i)
            Line(color, points[i - 1], points[i], thickness);
    }
    void Disc(const ArtColor& color, ArtPoint centre, f32 radius) { Line(color, centre, centre, 2 * radius); }
    void Ring(const ArtColor& color, ArtPoint centre, f32 radius, f32 thickness) {
        const ArtPoint middle = ToPixels(centre);
        Fill(color, [=, this](f32 x, f32 y) {
            return std::abs(std::hypot(x - middle.x, y - middle.y) - radius * scale) - thickness * scale / 2;
        });
    }
    // Paints a box with rounded corners. If `outline` isn't 0, paints only an outline of this width, inside the box.
    void Box(const ArtColor& color, ArtPoint topLeft, ArtPoint bottomRight, f32 radius = 0, f32 outline = 0) {
        FillBox(color, ToPixels(topLeft), ToPixels(bottomRight), radius * scale, outline * scale);
    }
    // Paints a convex polygon. Its corners are in clockwise order.
    void Polygon(const ArtColor& color, std::vector<ArtPoint> corners) {
        for (ArtPoint& corner : corners)
            corner = ToPixels(corner);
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

    // Paints a box that fills the canvas, except for a margin. All sizes are in pixels.
    void InnerBox(const ArtColor& color, f32 margin, f32 radius = 0, f32 outline = 0) {
        FillBox(color, {margin, margin}, {f32(width) - margin, f32(height) - margin}, radius, outline);
    }
    ArtPoint Middle() const { return {f32(width) / 2, f32(height) / 2}; }      // in pixels
    ArtPoint ToPixels(ArtPoint point) const { return {origin.x + point.x * scale, origin.y + point.y * scale}; }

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

    const u32 width, height;                      // in pixels
    std::vector<ArtColor> pixels;
    ArtPoint origin = {};                         // the position of (0, 0), in pixels from the upper left corner
    f32 scale = 1;                                // the size of a unit, in pixels
    f32 border = 0;                               // added to the width of lines and discs, in pixels
    std::optional<u32> ink;                       // if set, replaces the colour of all shapes, but not their opacity

private:
    void FillBox(const ArtColor& color, ArtPoint topLeft, ArtPoint bottomRight, f32 radius, f32 outline) {
        Fill(color, [=](f32 x, f32 y) {
            const f32 distance = ArtGetBoxDistance(x, y, topLeft, bottomRight, radius);
            return outline ? std::abs(distance + outline / 2) - outline / 2 : distance;
        });
    }
    static void Blend(ArtColor& under, const ArtColor& over, f32 coverage) {
        const f32 alpha = over.a * coverage, totalAlpha = alpha + under.a * (1 - alpha);
        if (alpha <= 0)
            return;
        auto mix = [&](f32 low, f32 high) { return (high * alpha + low * under.a * (1 - alpha)) / totalAlpha; };
        under = {mix(under.r, over.r), mix(under.g, over.g), mix(under.b, over.b), totalAlpha};
    }
};

// Paints an image from the colour of each pixel. `colorAt(u, v)` gets coordinates from 0 to 1.
template <typename ColorAt>
ArtCanvas ArtCompute(u32 width, u32 height, ColorAt colorAt) {
    ArtCanvas canvas(width, height);
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x)
            canvas.pixels[y * width + x] = colorAt((f32(x) + 0.5f) / f32(width), (f32(y) + 0.5f) / f32(height));
    return canvas;
}

// Paints a square image by calling draw(canvas).
template <typename Draw>
ArtFile ArtPaint(u32 side, Draw draw) {
    ArtCanvas canvas(side, side);
    draw(canvas);
    return canvas.ToTga();
}

// An image that is divided into cells, which are numbered row by row.
struct ArtSheet {
    ImgSize size, cell;                           // in pixels
    u32 count;                                    // of cells
    f32 pitch = f32(cell.width);                  // from the left edge of a cell to that of the next one
};
// Paints the cells of a sheet by calling draw(cell, index). Each cell has a small canvas of its own, because painting a
// shape visits all pixels of its canvas.
template <typename Canvas = ArtCanvas, typename Draw>
ArtFile ArtPaintSheet(const ArtSheet& sheet, Draw draw) {
    ArtCanvas image(sheet.size.width, sheet.size.height);
    // The quotient may be just below a whole number, as in 256 / 51.2.
    const u32 columns = u32(f32(image.width) / sheet.pitch + 0.01f);
    for (u32 i = 0; i < sheet.count; ++i) {
        Canvas cell(sheet.cell.width, sheet.cell.height);
        draw(cell, i);
        const u32 left = u32(std::lround(f32(i % columns) * sheet.pitch));
        const u32 top = i / columns * cell.height;
        for (u32 y = 0; y < cell.height; ++y)
            std::copy_n(&cell.pixels[y * cell.width], cell.width, &image.pixels[(top + y) * image.width + left]);
    }
    return image.ToTga();
}
