#pragma once
#include "Engine/Path/PathBuild.h"
#include "Engine/Services/MapTypes.h"

class TrnTerrain;

namespace IPath {

// Returns the outline, in random order, of the ground that characters can reach from the seeds without climbing steep
// slopes. Each pair of link points links the ground to a prop. The ground between them is always walkable.
std::vector<PathSegment> PathFloodBuild(const MapParams& params, const TrnTerrain& terrain, std::span<const Vec2> seeds,
                                        std::span<const Vec2> linkPoints);

} // namespace IPath
