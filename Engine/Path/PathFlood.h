#pragma once
#include "Engine/Path/PathBuild.h"
#include "Engine/Services/MapTypes.h"

class TrnTerrain;

namespace IPath {

// The outline of the ground that can be reached from the seeds over slopes that a walker climbs, shuffled. Each two
// line points are a way onto a prop, which stays open however steep the ground is there.
std::vector<PathSegment> PathFloodBuild(const MapParams& params, const TrnTerrain& terrain, std::span<const Vec2> seeds,
                                        std::span<const Vec2> linePoints);

} // namespace IPath
