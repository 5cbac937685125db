#pragma once
#include "Engine/Image/ImgFmt.h"

#include <vector>

// The icon of a location on the world map is a stack of images. They depend on the type of location and on the player's
// progress there.

struct TagImage {
    u32 file;
    ImgSize texture, cell;
    ImgSize visible;                              // the part of a cell without its transparent margins
    u32 anchorX, anchorY;                         // the point of a cell that is on the icon's centre; y points up
    bool isGlow;                                  // blended additively
};
constexpr u32 TAG_IMAGE_COUNT = 58;
TagImage LocationTagGetImage(u32 image);

struct TagLayer {
    enum Kind { GUILD_COLOR, GUILD_EMBLEM, PLACEHOLDER, IMAGE } kind;
    u32  image = 0;
    u32  cell = 0;                                // most images have a second cell for a highlighted icon
    bool pulses = false;
    bool operator==(const TagLayer&) const = default;
};
constexpr u32 TAG_GUILD_IMAGE = 14;               // the image that GUILD_COLOR tints

struct TagFacts {
    u32  map, world, flags;
    u32  kind;                                    // from GmApiMapCategory
    bool isContested = false;                     // belongs to one of two sides
    bool isHard = false;                          // the party's mode, in which the next line is the progress
    bool isDone = false, hasBonus = false, isCleared = false;
    bool isOverview = false;                      // the map is zoomed out
    bool isHovered = false;
};
TagFacts LocationTagGetFacts(u32 map);            // the last two fields keep their defaults
std::vector<TagLayer> LocationTagBuildLayers(const TagFacts& facts);      // from bottom to top
