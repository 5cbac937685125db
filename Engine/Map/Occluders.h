#pragma once
#include "Base/rtl/Math.h"

#include <array>
#include <span>
#include <vector>

// Walls that nobody sees: what lies wholly behind one of them isn't drawn.
class Occluders {
public:
    bool Import(std::span<const u8> data);
    // Those near the eye, until the frame ends; but not those inside what is seen through, given as x, y and radius.
    void Apply(const Vec3& eye, std::span<const Vec3> seenThrough) const;

private:
    using Quad = std::array<Vec3, 4>;
    std::vector<Quad> m_quads;
};
