#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>
#include <vector>

// What shining things mirror: pictures of the surroundings from some places of the map.
class CubeMap {
public:
    bool Import(std::span<const u8> data);
    HGrTextureCube Get(u32 kind) const;           // a new handle or null; 1 is the one for the whole map
    HGrTextureCube FindNearest(const Vec3& position);           // a new handle; grey without any

private:
    struct Sample {
        Vec3 position;
        HandlePtr<HGrTextureCube> texture;
        bool isGeneral;
    };
    std::vector<Sample> m_samples;
    HandlePtr<HGrTextureCube> m_grey;
};
