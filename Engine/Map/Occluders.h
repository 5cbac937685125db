#pragma once
#include "Base/rtl/Math.h"

#include <array>
#include <span>
#include <vector>

// Walls that nobody sees: what lies wholly behind one of them isn't drawn.
class Occluders {
public:
    bool Import(std::span<const u8> data);
    void Apply(const Vec3& eye) const;            // those near the eye, until the frame ends

private:
    using Quad = std::array<Vec3, 4>;
    std::vector<Quad> m_quads;
};
