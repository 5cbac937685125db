#include "Engine/Graphics/GrPlain.h"

#include <algorithm>
#include <cmath>

static constexpr u32 MODE_0_TO_1 = 1;             // texture coordinates range from 0 to 1, not from -1 to 1

// Adds the two triangles of a quad whose four vertices follow each other row by row.
static void AddQuad(std::vector<u16>& indices, u16 firstVertex) {
    for (u32 corner : {0, 1, 2, 2, 1, 3})
        indices.push_back(u16(firstVertex + corner));
}

HGrGeoset GrGeosetCreateQuad(const GrRect& rect, u32 mode, f32 z) {
    constexpr Vec3 up{0, 0, -1};                  // the z axis points down
    std::vector<GrLitVertex> vertices;
    for (int i = 0; i < 4; ++i) {
        bool isRight = i & 2, isUpper = i & 1;
        f32 u = isRight ? 1 : 0, v = isUpper ? 0 : 1;
        if (mode != MODE_0_TO_1) {
            u = isRight ? 1 : -1;
            v = isUpper ? 1 : -1;
        }
        vertices.push_back({{isRight ? rect.x1 : rect.x0, isUpper ? rect.y1 : rect.y0, z}, up, {u, v}});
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
    // The faces at min.z and max.z: a centre and four corners, with the lower or upper quarter of the texture.
    for (bool isMaxZ : {false, true}) {
        f32 z = isMaxZ ? max.z : min.z, v = isMaxZ ? 0.75f : 0.25f;
        Vec3 normal{0, 0, isMaxZ ? 1.0f : -1.0f};
        u16 first = u16(vertices.size());
        vertices.push_back({{centre.x, centre.y, z}, normal, {0, isMaxZ ? 1.0f : 0.0f}});
        for (int i = 0; i < 4; ++i)
            vertices.push_back({{corners[i].x, corners[i].y, z}, normal, {quarters[i], v}});
        for (int i = 0; i < 4; ++i) {
            u16 a = u16(first + 1 + i), b = u16(first + 1 + (i + 1) % 4);
            indices.insert(indices.end(), {first, isMaxZ ? a : b, isMaxZ ? b : a});
        }
    }
    // The sides: the middle half of the texture is wrapped around them.
    constexpr Vec3 normals[4] = {{0, -1, 0}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}};
    for (int side = 0; side < 4; ++side) {
        u16 firstVertex = u16(vertices.size());
        for (bool isMaxZ : {false, true}) {
            f32 z = isMaxZ ? max.z : min.z, v = isMaxZ ? 0.75f : 0.25f;
            for (int end : {side, side + 1}) {
                const Vec2& corner = corners[end % 4];
                vertices.push_back({{corner.x, corner.y, z}, normals[side], {quarters[end], v}});
            }
        }
        AddQuad(indices, firstVertex);
    }
    return GrPlainGeoset(vertices, indices).release();
}

HGrModel GrModelCreateDisc(const Vec3& centre, u32 segments, f32 radius, u32 mode, HGrMaterial material) {
    ASSERT(segments >= 3);
    constexpr Vec3 up{0, 0, -1};                  // the z axis points down
    const bool isFrom0To1 = mode == MODE_0_TO_1;
    std::vector<GrLitVertex> vertices;
    std::vector<u16> indices;
    vertices.push_back({centre, up, isFrom0To1 ? Vec2{0.5f, 0.5f} : Vec2{}});
    for (u32 i = 0; i < segments; ++i) {
        f32 cosine = std::cos(i * TURN / f32(segments)), sine = std::sin(i * TURN / f32(segments));
        vertices.push_back({{centre.x + radius * cosine, centre.y + radius * sine, centre.z}, up,
                            isFrom0To1 ? Vec2{(cosine + 1) * 0.5f, 0.5f - sine * 0.5f} : Vec2{cosine, sine}});
        indices.insert(indices.end(), {0, u16((i + 1) % segments + 1), u16(i + 1)});
    }
    return GrPlainModel(GrPlainGeoset(vertices, indices).get(), material).release();
}

HGrGeoset GrBuildCylinder(const Vec2& centre, const Vec2& heights, f32 radius, u32 segments) {
    ASSERT(segments >= 3);
    f32 bottom = heights.x, top = heights.y;      // the top is the end with the greater z
    // Distance of the rim from the middle of the texture. It depends on the angle of the rim above the horizon, as seen
    // from the cylinder's centre.
    f32 rimDistance = std::atan2(std::fabs(top - bottom) / 2, radius) / PI;
    auto getDirection = [&](u32 i) {
        f32 angle = i == segments ? 0 : f32(i) * TURN / f32(segments);
        return Vec3{std::cos(angle), std::sin(angle), 0};
    };
    auto getPosition = [&](const Vec3& direction, f32 z) {
        return Vec3{centre.x + radius * direction.x, centre.y + radius * direction.y, z};
    };

    std::vector<GrLitVertex> vertices;
    std::vector<u16> indices;
    // Top and bottom: discs with a centre and a rim.
    for (bool isTop : {true, false}) {
        f32 z = isTop ? top : bottom, v = isTop ? 0.5f + rimDistance : 0.5f - rimDistance;
        Vec3 normal{0, 0, isTop ? 1.0f : -1.0f};
        u16 first = u16(vertices.size());
        vertices.push_back({{centre.x, centre.y, z}, normal, {0.5f, isTop ? 1.0f : 0.0f}});
        for (u32 i = 0; i <= segments; ++i)
            vertices.push_back({getPosition(getDirection(i), z), normal, {f32(i) / f32(segments), v}});
        for (u32 i = 0; i < segments; ++i) {
            u16 a = u16(first + 1 + i), b = u16(first + 2 + i);
            indices.insert(indices.end(), {first, isTop ? a : b, isTop ? b : a});
        }
    }
    // The side: each position on the rim has two vertices.
    u16 firstSideVertex = u16(vertices.size());
    for (u32 i = 0; i <= segments; ++i) {
        Vec3 direction = getDirection(i);
        f32 u = f32(i) / f32(segments);
        vertices.push_back({getPosition(direction, top), direction, {u, 0.5f + rimDistance}});
        vertices.push_back({getPosition(direction, bottom), direction, {u, 0.5f - rimDistance}});
    }
    for (u32 i = 0; i < segments; ++i)
        AddQuad(indices, u16(firstSideVertex + 2 * i));
    return GrPlainGeoset(vertices, indices).release();
}

HGrModel GrModelCreateCylinder(const Vec2& centre, const Vec2& heights, f32 radius, u32 segments,
                               HGrMaterial material) {
    return GrPlainModel(HandlePtr<HGrGeoset>(GrBuildCylinder(centre, heights, radius, segments)).get(), material)
        .release();
}
