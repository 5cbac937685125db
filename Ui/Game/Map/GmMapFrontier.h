#pragma once
#include "Ui/UiMesh.h"

// The border between the lands of two sides: where the influence of the one's towns equals that of the other's.
// Places are pixels of the continent.

struct MapFrontierSource {
    u32  side;
    Vec2 place;
};
struct MapFrontierPoint {
    Vec2 place;
    Vec2 inward;                                  // towards the side's own land; of any length
    f32  other;                                   // the influence of the other side there
};
using MapFrontierLine = std::vector<MapFrontierPoint>;            // a closed one ends with its first point

std::vector<MapFrontierLine> MapFrontierTrace(std::span<const MapFrontierSource> sources, u32 side);
// A band beyond the border, which fades where the other side is far.
UiMesh MapFrontierBuildRibbon(std::span<const MapFrontierLine> lines);
std::vector<MapFrontierSource> MapFrontierGetSources(u32 world);
