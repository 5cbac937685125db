#include "Practice/Shape.h"

#include <algorithm>
#include <cmath>

namespace {

// Rounds off the last ring, or the first one, with smaller rings that form half an ellipsoid.
void AddRoundedEnd(std::vector<ShapeRing>& rings, u32 steps, bool isLast) {
    const ShapeRing end = isLast ? rings.back() : rings.front();
    const f32 height = std::min(end.width, end.depth) * (isLast ? 1.0f : -1.0f);
    std::vector<ShapeRing> cap;
    for (u32 i = 1; i <= steps; ++i) {
        const f32 angle = TURN / 4 * f32(i) / f32(steps);
        const f32 scale = std::max(std::cos(angle), 0.001f);       // a ring of size 0 would have no normals
        cap.push_back({end.centre + Vec3{0, 0, height * std::sin(angle)}, end.width * scale, end.depth * scale});
    }
    if (isLast)
        rings.insert(rings.end(), cap.begin(), cap.end());
    else
        rings.insert(rings.begin(), cap.rbegin(), cap.rend());
}

}  // namespace

void ShapeAddRound(ModelMesh& mesh, u32 bone, std::vector<ShapeRing> rings, const ShapeSquare& square, u32 sides,
                   u32 rounding) {
    AddRoundedEnd(rings, rounding, false);
    AddRoundedEnd(rings, rounding, true);
    const u32 first = u32(mesh.vertices.size());
    const f32 top = rings.front().centre.z, height = rings.back().centre.z - top;
    for (u32 i = 0; i < rings.size(); ++i)
        for (u32 side = 0; side <= sides; ++side) {
            const f32 angle = TURN * f32(side) / f32(sides), x = std::cos(angle), y = std::sin(angle);
            const ShapeRing& ring = rings[i];
            const ShapeRing &above = rings[i ? i - 1 : 0], &below = rings[std::min<size_t>(i + 1, rings.size() - 1)];
            const f32 length = std::max(below.centre.z - above.centre.z, 0.01f);
            const f32 slope = (above.width - below.width) / length;         // the surface faces up where it gets wider
            const f32 u = f32(side) / f32(sides);
            // If all rings are at the same height, the texture goes from the first to the last one.
            const f32 v = height ? (ring.centre.z - top) / height : f32(i) / f32(rings.size() - 1);
            const Vec3 normal = {x * ring.depth, y * ring.width, slope * (ring.width + ring.depth) / 2};
            mesh.vertices.push_back({ring.centre + Vec3{x * ring.width, y * ring.depth, 0}, bone,
                                     Vec3Normalize(normal),
                                     {square.left + u * (square.right - square.left),
                                      square.top + v * (square.bottom - square.top)}});
        }
    for (u32 i = 0; i + 1 < rings.size(); ++i)
        for (u32 side = 0; side < sides; ++side) {
            const u32 upperCorner = first + i * (sides + 1) + side, lowerCorner = upperCorner + sides + 1;
            for (u32 corner :
                 {upperCorner, upperCorner + 1, lowerCorner, lowerCorner, upperCorner + 1, lowerCorner + 1})
                mesh.indices.push_back(u16(corner));
        }
}
