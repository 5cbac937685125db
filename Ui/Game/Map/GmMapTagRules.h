#pragma once
#include "Engine/Image/ImgFmt.h"

#include <vector>

// The icon of a place on the world map is a stack of pictures, by what the place is and how far the player has come.

struct TagImage {
    u32 file;
    ImgSize texture, cell;
    ImgSize visible;                              // of a cell, without its clear margins
    u32 anchorX, anchorY;                         // the point of a cell that lies on the icon's middle; y goes up
    bool isGlow;                                  // adds its light to what is below
};
constexpr u32 TAG_IMAGES = 58;
TagImage LocationTagGetImage(u32 image);

struct TagLayer {
    enum Kind { GUILD_COLOR, GUILD_EMBLEM, PLACEHOLDER, IMAGE } kind;
    u32  image = 0;
    u32  cell = 0;                                // most have a second one for under the pointer
    bool pulses = false;
    bool operator==(const TagLayer&) const = default;
};
constexpr u32 TAG_GUILD_IMAGE = 14;               // that is tinted for GUILD_COLOR

struct TagFacts {
    u32  map, world, flags;
    u32  kind;                                    // as GmApiMapCategory tells it
    bool isContested = false;                     // it belongs to one of two sides
    bool isHard = false;                          // the party's mode, in which the next three count
    bool isDone = false, hasBonus = false, isCleared = false;
    bool isOverview = false, isHovered = false;
};
TagFacts LocationTagGetFacts(u32 map);            // without the last two
std::vector<TagLayer> LocationTagBuildLayers(const TagFacts& facts);      // the lowest first
