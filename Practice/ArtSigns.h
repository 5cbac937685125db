/*
 * Draws simple shapes on a canvas and builds whole images from callbacks. Star and Arrow place
 * their corners with Around, which measures angles in turns. Paint asks its callback for each
 * pixel's colour, while Single and Sheet lead to Cells, which gives its callback a new canvas per
 * cell and copies that into the sheet.
 */
#pragma once
#include "Engine/Graphics/GrTypes.h"
#include "Practice/ArtCanvas.h"

// The shapes and colours that the signs of maps, books and matches are made of.
namespace Signs {

constexpr u32 INK = 0x0E0A08, WOOD = 0x4A3626, EDGE = 0x8E7350, LIGHT = 0xE8D3A6, WHITE = 0xFFFFFF;

inline void Disc(ArtCanvas& canvas, const ArtColor& color, ArtPoint at, f32 radius) {
    canvas.Line(color, at, at, 2 * radius);
}
inline void Ring(ArtCanvas& canvas, const ArtColor& color, ArtPoint at, f32 radius, f32 width) {
    // Negative within half the width of the circle: radius 10 and width 4 cover distances 8 to 12.
    canvas.Fill(color, [=](f32 x, f32 y) { return std::abs(std::hypot(x - at.x, y - at.y) - radius) - width / 2; });
}
// Clockwise from the top.
inline ArtPoint Around(ArtPoint at, f32 turns, f32 radius) {
    return {at.x + std::sin(turns * TURN) * radius, at.y - std::cos(turns * TURN) * radius};
}
inline void Star(ArtCanvas& canvas, const ArtColor& color, ArtPoint at, u32 rays, f32 inner, f32 outer) {
    for (u32 i = 0; i < rays; ++i) {
        const f32 turns = f32(i) / f32(rays), half = .5f / f32(rays);
        // Each ray is a kite whose last corner lies 1 pixel beyond the centre, so that the rays
        // overlap there and leave no gap.
        canvas.Polygon(color, {Around(at, turns, outer), Around(at, turns + half, inner), Around(at, turns + .5f, 1),
                               Around(at, turns - half, inner)});
    }
}
inline void Arrow(ArtCanvas& canvas, u32 color, ArtPoint at, f32 turns, f32 size) {
    // The larger INK triangle has to come first, as the coloured one covers its middle and leaves
    // an outline.
    for (const auto& [paint, radius] : {std::pair{INK, size + 3}, {color, size}})
        canvas.Polygon(ArtRgb(paint), {Around(at, turns, radius), Around(at, turns + .39f, radius),
                                       Around(at, turns - .39f, radius)});
}
template <typename Shade>
ArtFile Paint(u32 width, u32 height, Shade shade) {
    ArtCanvas canvas(width, height);
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x)
            canvas.pixels[y * width + x] = shade((f32(x) + .5f) / f32(width), (f32(y) + .5f) / f32(height));
    return canvas.ToTga();
}
// Cells are drawn one by one: a shape takes as long as its canvas is large.
template <typename Draw>
ArtFile Cells(const ImgSize& size, const ImgSize& cell, u32 count, Draw draw) {
    ArtCanvas sheet(size.width, size.height);
    // The cell must not be wider than the sheet, or the division by `columns` below fails. `count`
    // must not exceed the cells that fit.
    const u32 columns = size.width / cell.width;
    for (u32 i = 0; i < count; ++i) {
        ArtCanvas canvas(cell.width, cell.height);
        draw(canvas, i, ArtPoint{f32(cell.width) / 2, f32(cell.height) / 2});
        // With 4 columns of 32 x 32 cells, cell 5 starts at x = 32, y = 32.
        for (u32 y = 0; y < cell.height; ++y)
            std::copy_n(&canvas.pixels[y * cell.width], cell.width,
                        &sheet.pixels[(i / columns * cell.height + y) * sheet.width + i % columns * cell.width]);
    }
    return sheet.ToTga();
}
template <typename Draw>
ArtFile Sheet(u32 columns, u32 rows, u32 side, Draw draw) {
    return Cells({columns * side, rows * side}, {side, side}, columns * rows, draw);
}
template <typename Draw>
ArtFile Single(u32 side, Draw draw) {
    return Sheet(1, 1, side, [&](ArtCanvas& canvas, u32, ArtPoint middle) { draw(canvas, middle); });
}
// 0 at the centre, 1 at the middle of each edge and about 1.41 in the corners.
inline f32 Radius(f32 u, f32 v) { return 2 * std::hypot(u - .5f, v - .5f); }

}  // namespace Signs
