#pragma once
#include "Engine/Path/PathBuild.h"
#include "Engine/Services/MapTypes.h"

class TrnTerrain;

namespace IPath {

// Returns the outline of the ground that a character can reach from the seeds without climbing steep slopes, in random
// order. Each pair of link points is a link between the ground and a prop. The ground there is always walkable.
std::vector<PathSegment> PathFloodBuild(const MapParams& params, const TrnTerrain& terrain, std::span<const Vec2> seeds,
                                        std::span<const Vec2> linkPoints);

} // namespace IPath
