#pragma once
#include "Base/rtl/Math.h"

#include <array>
#include <span>
#include <vector>

// Invisible walls. Objects that are completely hidden behind one of them aren't drawn.
class Occluders {
public:
    bool Import(std::span<const u8> data);
    // Uses the occluders near the camera for the current frame, except for those inside faded props. `fadedProps` has
    // the x, the y and the radius of each prop.
    void Apply(const Vec3& eye, std::span<const Vec3> fadedProps) const;

private:
    using Quad = std::array<Vec3, 4>;
    std::vector<Quad> m_quads;
};
