#include "Engine/Graphics/GrPlain.h"

#include <algorithm>
#include <cmath>

HGrGeoset GrGeosetCreateQuad(const GrRect& rect, u32 mode, f32 z) {
    constexpr Vec3 up{0, 0, -1};
    std::vector<GrLitVertex> vertices;
    for (int i = 0; i < 4; ++i) {
        bool right = i & 2, upper = i & 1;
        f32 u = right ? 1 : 0, v = upper ? 0 : 1;
        if (mode != 1) {
            u = right ? 1 : -1;
            v = upper ? 1 : -1;
        }
        vertices.push_back({{right ? rect.x1 : rect.x0, upper ? rect.y1 : rect.y0, z}, up, {u, v}});
    }
    return GrPlainSquares(vertices).release();
}

HGrModel GrModelCreateQuad(const GrRect& rect, u32 mode, f32 z, HGrMaterial material) {
    return GrPlainModel(HandlePtr<HGrGeoset>(GrGeosetCreateQuad(rect, mode, z)).get(), material).release();
}

HGrGeoset GrGeosetCreateBox(const Vec3& min, const Vec3& max) {
    ASSERT(max.x >= min.x && max.y >= min.y && max.z >= min.z);
    const Vec3 centre = (min + max) * 0.5f;
    const Vec2 corners[4] = {{min.x, min.y}, {max.x, min.y}, {max.x, max.y}, {min.x, max.y}};
    constexpr f32 quarters[5] = {0, 0.25f, 0.5f, 0.75f, 1};

    std::vector<GrLitVertex> vertices;
    std::vector<u16> indices;
    // The lids: a centre and four corners, the texture's lower and upper quarter.
    for (bool top : {false, true}) {
        f32 z = top ? max.z : min.z, v = top ? 0.75f : 0.25f;
        Vec3 normal{0, 0, top ? 1.0f : -1.0f};
        u16 first = u16(vertices.size());
        vertices.push_back({{centre.x, centre.y, z}, normal, {0, top ? 1.0f : 0.0f}});
        for (int i = 0; i < 4; ++i)
            vertices.push_back({{corners[i].x, corners[i].y, z}, normal, {quarters[i], v}});
        for (int i = 0; i < 4; ++i) {
            u16 a = u16(first + 1 + i), b = u16(first + 1 + (i + 1) % 4);
            indices.insert(indices.end(), {first, top ? a : b, top ? b : a});
        }
    }
    // The sides: the texture's middle half goes once around.
    constexpr Vec3 normals[4] = {{0, -1, 0}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}};
    for (int side = 0; side < 4; ++side) {
        u16 s = u16(vertices.size());
        for (bool top : {false, true}) {
            for (int end : {side, side + 1}) {
                const Vec2& corner = corners[end % 4];
                vertices.push_back(
                    {{corner.x, corner.y, top ? max.z : min.z}, normals[side], {quarters[end], top ? 0.75f : 0.25f}});
            }
        }
        indices.insert(indices.end(), {s, u16(s + 1), u16(s + 2), u16(s + 2), u16(s + 1), u16(s + 3)});
    }
    return GrPlainGeoset(vertices, indices).release();
}

HGrModel GrModelCreateDisc(const Vec3& centre, u32 segments, f32 radius, u32 mode, HGrMaterial material) {
    ASSERT(segments >= 3);
    constexpr Vec3 up{0, 0, -1};
    std::vector<GrLitVertex> vertices;
    std::vector<u16> indices;
    vertices.push_back({centre, up, mode == 1 ? Vec2{0.5f, 0.5f} : Vec2{}});
    for (u32 i = 0; i < segments; ++i) {
        f32 c = std::cos(i * TURN / f32(segments)), s = std::sin(i * TURN / f32(segments));
        vertices.push_back({{centre.x + radius * c, centre.y + radius * s, centre.z}, up,
                            mode == 1 ? Vec2{(c + 1) * 0.5f, 0.5f - s * 0.5f} : Vec2{c, s}});
        indices.insert(indices.end(), {0, u16((i + 1) % segments + 1), u16(i + 1)});
    }
    return GrPlainModel(GrPlainGeoset(vertices, indices).get(), material).release();
}

HGrGeoset GrBuildCylinder(const Vec2& centre, const Vec2& heights, f32 radius, u32 segments) {
    ASSERT(segments >= 3);
    f32 bottom = heights.x, top = heights.y;
    // How far the rim lies from the middle of the texture, as its elevation seen from the cylinder's centre.
    f32 rim = std::atan2(std::fabs(top - bottom) / 2, radius) / PI;
    auto ring = [&](u32 i) {
        f32 angle = i == segments ? 0 : f32(i) * TURN / f32(segments);
        return Vec3{std::cos(angle), std::sin(angle), 0};
    };
    auto at = [&](const Vec3& out, f32 z) { return Vec3{centre.x + radius * out.x, centre.y + radius * out.y, z}; };

    std::vector<GrLitVertex> vertices;
    std::vector<u16> indices;
    for (bool isTop : {true, false}) {
        f32 z = isTop ? top : bottom;
        Vec3 normal{0, 0, isTop ? 1.0f : -1.0f};
        u16 first = u16(vertices.size());
        vertices.push_back({{centre.x, centre.y, z}, normal, {0.5f, isTop ? 1.0f : 0.0f}});
        for (u32 i = 0; i <= segments; ++i)
            vertices.push_back({at(ring(i), z), normal, {f32(i) / f32(segments), isTop ? 0.5f + rim : 0.5f - rim}});
        for (u32 i = 0; i < segments; ++i) {
            u16 a = u16(first + 1 + i), b = u16(first + 2 + i);
            indices.insert(indices.end(), {first, isTop ? a : b, isTop ? b : a});
        }
    }
    u16 side = u16(vertices.size());
    for (u32 i = 0; i <= segments; ++i) {
        Vec3 out = ring(i);
        f32 u = f32(i) / f32(segments);
        vertices.push_back({at(out, top), out, {u, 0.5f + rim}});
        vertices.push_back({at(out, bottom), out, {u, 0.5f - rim}});
    }
    for (u32 i = 0; i < segments; ++i) {
        u16 s = u16(side + 2 * i);
        indices.insert(indices.end(), {s, u16(s + 1), u16(s + 2), u16(s + 2), u16(s + 1), u16(s + 3)});
    }
    return GrPlainGeoset(vertices, indices).release();
}

HGrModel GrModelCreateCylinder(const Vec2& centre, const Vec2& heights, f32 radius, u32 segments,
                               HGrMaterial material) {
    return GrPlainModel(HandlePtr<HGrGeoset>(GrBuildCylinder(centre, heights, radius, segments)).get(), material)
        .release();
}
