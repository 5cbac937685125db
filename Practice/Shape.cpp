#include "Practice/Shape.h"

#include <algorithm>
#include <cmath>

namespace {

void Round(std::vector<ShapeRing>& rings, u32 steps, bool atEnd) {
    const ShapeRing end = atEnd ? rings.back() : rings.front();
    const f32 height = std::min(end.width, end.depth) * (atEnd ? 1.0f : -1.0f);
    std::vector<ShapeRing> cap;
    for (u32 i = 1; i <= steps; ++i) {
        const f32 angle = TURN / 4 * f32(i) / f32(steps), around = std::max(std::cos(angle), 0.001f);
        cap.push_back({end.centre + Vec3{0, 0, height * std::sin(angle)}, end.width * around, end.depth * around});
    }
    if (atEnd)
        rings.insert(rings.end(), cap.begin(), cap.end());
    else
        rings.insert(rings.begin(), cap.rbegin(), cap.rend());
}

}  // namespace

void ShapeAddRound(ModelMesh& mesh, u32 bone, std::vector<ShapeRing> rings, const ShapeSquare& square, u32 sides,
                   u32 rounding) {
    Round(rings, rounding, false);
    Round(rings, rounding, true);
    const u32 first = u32(mesh.vertices.size());
    const f32 top = rings.front().centre.z, height = rings.back().centre.z - top;
    for (u32 i = 0; i < rings.size(); ++i)
        for (u32 k = 0; k <= sides; ++k) {
            const f32 angle = TURN * f32(k) / f32(sides), x = std::cos(angle), y = std::sin(angle);
            const ShapeRing& r = rings[i];
            const ShapeRing &above = rings[i ? i - 1 : 0], &below = rings[std::min<size_t>(i + 1, rings.size() - 1)];
            const f32 length = std::max(below.centre.z - above.centre.z, 0.01f);
            const f32 slope = (above.width - below.width) / length;         // the surface looks up where it widens
            const f32 u = f32(k) / f32(sides);
            const f32 v = height ? (r.centre.z - top) / height : f32(i) / f32(rings.size() - 1);    // else it lies flat
            mesh.vertices.push_back({r.centre + Vec3{x * r.width, y * r.depth, 0}, bone,
                                     Vec3Normalize({x * r.depth, y * r.width, slope * (r.width + r.depth) / 2}),
                                     {square.left + u * (square.right - square.left),
                                      square.top + v * (square.bottom - square.top)}});
        }
    for (u32 i = 0; i + 1 < rings.size(); ++i)
        for (u32 k = 0; k < sides; ++k) {
            const u32 a = first + i * (sides + 1) + k, b = a + sides + 1;
            for (u32 corner : {a, a + 1, b, b, a + 1, b + 1})
                mesh.indices.push_back(u16(corner));
        }
}
