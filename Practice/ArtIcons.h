#pragma once
#include "Engine/Graphics/GrTypes.h"
#include "Practice/ArtCanvas.h"

// The shapes and colours that the icons of maps, books and matches are made of.
namespace Icons {

constexpr u32 INK = 0x0E0A08, WOOD = 0x4A3626, EDGE = 0x8E7350, LIGHT = 0xE8D3A6, WHITE = 0xFFFFFF;

inline void Disc(ArtCanvas& canvas, const ArtColor& color, ArtPoint centre, f32 radius) {
    canvas.Line(color, centre, centre, 2 * radius);
}
inline void Ring(ArtCanvas& canvas, const ArtColor& color, ArtPoint centre, f32 radius, f32 width) {
    canvas.Fill(color,
                [=](f32 x, f32 y) { return std::abs(std::hypot(x - centre.x, y - centre.y) - radius) - width / 2; });
}
// Returns the point at a distance of `radius` from the centre. `turns` goes clockwise from the top, with 1 for a full
// circle.
inline ArtPoint PointOnCircle(ArtPoint centre, f32 turns, f32 radius) {
    return {centre.x + std::sin(turns * TURN) * radius, centre.y - std::cos(turns * TURN) * radius};
}
// Draws a star. `outerRadius` is the distance of the tips from the centre, and `innerRadius` that of the corners
// between them.
inline void Star(ArtCanvas& canvas, const ArtColor& color, ArtPoint centre, u32 rays, f32 innerRadius,
                 f32 outerRadius) {
    for (u32 i = 0; i < rays; ++i) {
        const f32 turns = f32(i) / f32(rays), half = .5f / f32(rays);      // half of the angle between two rays
        canvas.Polygon(color,
                       {PointOnCircle(centre, turns, outerRadius), PointOnCircle(centre, turns + half, innerRadius),
                        PointOnCircle(centre, turns + .5f, 1), PointOnCircle(centre, turns - half, innerRadius)});
    }
}
// Draws an arrowhead with a dark border. `turns` is the direction that it points in, in full turns clockwise from the
// top. `size` is the distance of its corners from the centre.
inline void Arrow(ArtCanvas& canvas, u32 color, ArtPoint centre, f32 turns, f32 size) {
    const auto fill = [&](u32 layerColor, f32 radius) {
        canvas.Polygon(ArtRgb(layerColor),
                       {PointOnCircle(centre, turns, radius), PointOnCircle(centre, turns + .39f, radius),
                        PointOnCircle(centre, turns - .39f, radius)});
    };
    fill(INK, size + 3);
    fill(color, size);
}
// Paints an image from the colour of each pixel. `colorAt` gets coordinates from 0 to 1.
template <typename ColorAt>
ArtFile PaintPixels(u32 width, u32 height, ColorAt colorAt) {
    ArtCanvas canvas(width, height);
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x)
            canvas.pixels[y * width + x] = colorAt((f32(x) + .5f) / f32(width), (f32(y) + .5f) / f32(height));
    return canvas.ToTga();
}
// Paints `count` cells of a sheet, row by row, by calling draw(canvas, index, middle). Each cell has a small canvas of
// its own, because painting a shape visits all pixels of its canvas.
template <typename Canvas = ArtCanvas, typename Draw>
ArtFile PaintCells(const ImgSize& sheetSize, const ImgSize& cellSize, u32 count, Draw draw) {
    ArtCanvas sheet(sheetSize.width, sheetSize.height);
    const u32 columns = sheetSize.width / cellSize.width;
    const ArtPoint middle = {f32(cellSize.width) / 2, f32(cellSize.height) / 2};
    for (u32 i = 0; i < count; ++i) {
        Canvas cell(cellSize.width, cellSize.height);
        draw(cell, i, middle);
        const u32 left = i % columns * cellSize.width;
        const u32 top = i / columns * cellSize.height;
        for (u32 y = 0; y < cellSize.height; ++y)
            std::copy_n(&cell.pixels[y * cell.width], cell.width, &sheet.pixels[(top + y) * sheet.width + left]);
    }
    return sheet.ToTga();
}
template <typename Draw>
ArtFile PaintSheet(u32 columns, u32 rows, u32 side, Draw draw) {
    return PaintCells({columns * side, rows * side}, {side, side}, columns * rows, draw);
}
template <typename Draw>
ArtFile PaintSingle(u32 side, Draw draw) {
    return PaintSheet(1, 1, side, [&](ArtCanvas& canvas, u32, ArtPoint middle) { draw(canvas, middle); });
}
// Returns 0 in the middle of an image and 1 at the middle of its edges.
inline f32 DistanceFromMiddle(f32 u, f32 v) { return 2 * std::hypot(u - .5f, v - .5f); }

}  // namespace Icons
