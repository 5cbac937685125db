#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>
#include <vector>

// The point lights of a map.
class MapLightSet {
public:
    bool Import(std::span<const u8> data);

private:
    std::vector<HandlePtr<HGrLight>> m_lights;
};
