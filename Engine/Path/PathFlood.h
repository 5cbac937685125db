#pragma once
#include "Engine/Path/PathBuild.h"
#include "Engine/Services/MapTypes.h"

class TrnTerrain;

namespace IPath {

// Returns the outline of the ground that characters can reach from the seeds without climbing steep slopes. The
// segments are in random order, because PathBuildMap is fastest then. Each pair of link points connects the ground to a
// prop, and the ground between the two points is always walkable.
std::vector<PathSegment> PathFloodBuild(const MapParams& params, const TrnTerrain& terrain, std::span<const Vec2> seeds,
                                        std::span<const Vec2> linkPoints);

} // namespace IPath
