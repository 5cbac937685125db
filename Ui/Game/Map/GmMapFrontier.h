#pragma once
#include "Ui/UiMesh.h"

// The border between the territories of two sides, where the towns of both have the same influence. Positions are in
// pixels of the continent's image.

struct MapFrontierSource {
    u32  side;
    Vec2 position;
};
struct MapFrontierPoint {
    Vec2 position;
    Vec2 inward;                                  // towards the side's territory; not normalised
    f32  otherInfluence;                          // that of the other side at this point
};
using MapFrontierLine = std::vector<MapFrontierPoint>;            // a closed line ends with its first point

// Returns the lines that border the territory of `side`.
std::vector<MapFrontierLine> MapFrontierTrace(std::span<const MapFrontierSource> sources, u32 side);
// Builds a band along the outside of the border. It fades out where the opposing side has little influence.
UiMesh MapFrontierBuildRibbon(std::span<const MapFrontierLine> lines);
std::vector<MapFrontierSource> MapFrontierGetSources(u32 world);
