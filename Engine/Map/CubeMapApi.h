#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>
#include <vector>

// Cube maps for the reflections on shiny objects. Each shows the surroundings of a point on the map.
class CubeMap {
public:
    bool Import(std::span<const u8> data);
    HGrTextureCube Get(u32 kind) const;           // a new handle or null; type 1 is the one for the whole map
    HGrTextureCube FindNearest(const Vec3& position);           // a new handle; plain grey if the map has none

private:
    struct Sample {
        Vec3 position;
        HandlePtr<HGrTextureCube> texture;
        bool isForWholeMap;
    };
    std::vector<Sample> m_samples;
    HandlePtr<HGrTextureCube> m_grey;
};
