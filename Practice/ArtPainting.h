#pragma once
#include "Base/rtl/Math.h"
#include "Practice/ArtCanvas.h"

#include <functional>

// Larger pictures: landscapes in a few colours, and signs of gold to lay over them.

enum class ArtLand { Vale, Isles, Dusk, Snow, Embers, Night, Forest, Count };
// Fills the canvas. The horizon is a fraction of the height, from the top.
void ArtPaintLand(ArtCanvas& canvas, ArtLand land, u32 seed, f32 horizon = 0.6f);

enum class ArtEmblem {
    Sword, Bow, Leaf, Moon, Eye, Lightning, Daggers, Drum, Banner, Staff, Book, Star, Plus, Figure, Chest, Swords,
};
void ArtPaintEmblem(ArtCanvas& canvas, ArtEmblem emblem, ArtPoint centre, f32 radius, u32 color = 0xF4DFA8);
void ArtPaintMedallion(ArtCanvas& canvas, ArtEmblem emblem, ArtPoint centre, f32 radius);

// Digits, for pictures that are to be told apart. The stroke of one lies in a square of 20.
const std::vector<ArtPoint>& ArtGetDigit(u32 digit);
void ArtPaintNumber(ArtCanvas& canvas, u32 number, ArtPoint centre, f32 height);

// Darkens from nothing at one row to that opacity at another and beyond, for texts to stand on.
void ArtShade(ArtCanvas& canvas, f32 fromRow, f32 toRow, f32 opacity);
void ArtPaintBorder(ArtCanvas& canvas, f32 left, f32 top, f32 right, f32 bottom);

// A picture from the colour of each place; both coordinates go from 0 to 1.
template <typename ColorAt>
ArtCanvas ArtCompute(u32 width, u32 height, ColorAt colorAt) {
    ArtCanvas canvas(width, height);
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x)
            canvas.pixels[y * width + x] = colorAt((f32(x) + 0.5f) / f32(width), (f32(y) + 0.5f) / f32(height));
    return canvas;
}
ArtColor ArtMix(const ArtColor& from, const ArtColor& to, f32 amount);

// With all its levels, for textures that others are laid into: only compressed ones can be blended.
ArtFile ArtCompress(const ArtCanvas& canvas);
// An opaque picture whose brightness stands in its alpha, as skills have them.
ArtFile ArtCompressIcon(const ArtCanvas& canvas);
// What is seen all around, for what mirrors it
ArtFile ArtComputeCube(u32 side, const std::function<ArtColor(const Vec3& direction)>& colorAt);
