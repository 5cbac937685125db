#pragma once
#include "Base/rtl/Math.h"
#include "Practice/ArtCanvas.h"

#include <functional>

// Paints larger images: landscapes in a few colours, and golden emblems on them.

enum class ArtLand { Vale, Isles, Dusk, Snow, Embers, Night, Forest, Count };
// Returns a landscape. `seed` makes landscapes of the same type differ. `horizon` is a fraction of the height, from the
// top.
ArtCanvas ArtPaintLand(u32 width, u32 height, ArtLand land, u32 seed, f32 horizon = 0.6f);

enum class ArtEmblem {
    Sword, Bow, Leaf, Moon, Eye, Lightning, Daggers, Drum, Banner, Staff, Book, Star, Plus, Person, Chest, Swords,
    Gear, Door, People, Heart, Question, Map, Bag, Tick, Shield,
};
void ArtPaintEmblem(ArtCanvas& canvas, ArtEmblem emblem, ArtPoint centre, f32 radius, u32 color = Palette::GOLD);
void ArtPaintMedallion(ArtCanvas& canvas, ArtEmblem emblem, ArtPoint centre, f32 radius);

// Returns the stroke of a digit in a square of 20 x 20. Many practice images have a number, so that players and tests
// can tell them apart.
const std::vector<ArtPoint>& ArtGetDigit(u32 digit);
void ArtPaintNumber(ArtCanvas& canvas, u32 number, ArtPoint centre, f32 height);

// Darkens the background of text. The opacity rises from 0 at `fromRow` to `opacity` at `toRow`, and stays the same
// beyond it.
void ArtShade(ArtCanvas& canvas, f32 fromRow, f32 toRow, f32 opacity);
void ArtPaintBorder(ArtCanvas& canvas, f32 left, f32 top, f32 right, f32 bottom);

// Returns a compressed texture with all mipmap levels. Textures that the client combines into a single one have to be
// compressed.
ArtFile ArtCompress(const ArtCanvas& canvas);
// Returns a compressed image that stores its brightness in the alpha channel, like all skill icons. The canvas has to
// be opaque.
ArtFile ArtCompressIcon(const ArtCanvas& canvas);
// Returns a cube map, which reflections use. `colorAt` gets the direction from the centre.
ArtFile ArtComputeCube(u32 side, const std::function<ArtColor(const Vec3& direction)>& colorAt);
