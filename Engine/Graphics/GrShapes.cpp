#include "Engine/Graphics/GrPlain.h"

#include <algorithm>
#include <cmath>

static constexpr u32 MODE_0_TO_1 = 1;             // texture coordinates range from 0 to 1, not from -1 to 1

// Adds a triangle of a horizontal face. The order of its corners determines from which side it is visible: from larger
// z if `isMaxZ` is true, and otherwise from smaller z.
static void AddHorizontalTriangle(std::vector<u16>& indices, u16 centre, u16 corner, u16 nextCorner, bool isMaxZ) {
    if (isMaxZ)
        indices.insert(indices.end(), {centre, corner, nextCorner});
    else
        indices.insert(indices.end(), {centre, nextCorner, corner});
}

// Adds the two triangles of a quad whose four vertices follow each other row by row.
static void AddQuad(std::vector<u16>& indices, u16 firstVertex) {
    for (u32 corner : {0, 1, 2, 2, 1, 3})
        indices.push_back(u16(firstVertex + corner));
}

HGrGeoset GrGeosetCreateQuad(const GrRect& rect, u32 mode, f32 z) {
    constexpr Vec3 up{0, 0, -1};                  // the z axis points down
    // The corners are lower left, upper left, lower right and upper right.
    const Vec2 corners[4] = {{rect.x0, rect.y0}, {rect.x0, rect.y1}, {rect.x1, rect.y0}, {rect.x1, rect.y1}};
    constexpr Vec2 from0To1[4] = {{0, 1}, {0, 0}, {1, 1}, {1, 0}};
    constexpr Vec2 fromMinus1To1[4] = {{-1, -1}, {-1, 1}, {1, -1}, {1, 1}};
    const Vec2* texCoords = mode == MODE_0_TO_1 ? from0To1 : fromMinus1To1;
    std::vector<GrLitVertex> vertices;
    for (int i = 0; i < 4; ++i)
        vertices.push_back({{corners[i].x, corners[i].y, z}, up, texCoords[i]});
    return GrPlainSquares(vertices).release();
}

HGrModel GrModelCreateQuad(const GrRect& rect, u32 mode, f32 z, HGrMaterial material) {
    return GrPlainModel(HandlePtr<HGrGeoset>(GrGeosetCreateQuad(rect, mode, z)).get(), material).release();
}

namespace {

struct Mesh {
    std::vector<GrLitVertex> vertices;
    std::vector<u16> indices;
};

// A box has the lower quarter of the texture on its face at min.z, the upper quarter on the one at max.z, and the
// middle half wrapped around its sides.
struct Box {
    Vec3 min, max;

    Vec2 GetCorner(int i) const {
        const Vec2 corners[4] = {{min.x, min.y}, {max.x, min.y}, {max.x, max.y}, {min.x, max.y}};
        return corners[i % 4];
    }
    f32 GetZ(bool isMaxZ) const { return isMaxZ ? max.z : min.z; }
    static f32 GetU(int corner) { return f32(corner) / 4; }
    static f32 GetV(bool isMaxZ) { return isMaxZ ? 0.75f : 0.25f; }
};

// Adds the face at min.z or max.z: a centre and four corners.
void AddBoxFace(Mesh& mesh, const Box& box, bool isMaxZ) {
    const Vec3 centre = (box.min + box.max) * 0.5f, normal{0, 0, isMaxZ ? 1.0f : -1.0f};
    const f32 z = box.GetZ(isMaxZ), v = box.GetV(isMaxZ);
    const u16 centreVertex = u16(mesh.vertices.size());
    mesh.vertices.push_back({{centre.x, centre.y, z}, normal, {0, isMaxZ ? 1.0f : 0.0f}});
    for (int i = 0; i < 4; ++i) {
        const Vec2 corner = box.GetCorner(i);
        mesh.vertices.push_back({{corner.x, corner.y, z}, normal, {box.GetU(i), v}});
    }
    for (int i = 0; i < 4; ++i) {
        const u16 corner = u16(centreVertex + 1 + i), nextCorner = u16(centreVertex + 1 + (i + 1) % 4);
        AddHorizontalTriangle(mesh.indices, centreVertex, corner, nextCorner, isMaxZ);
    }
}

// Adds the side between a corner and the next one.
void AddBoxSide(Mesh& mesh, const Box& box, int firstCorner) {
    constexpr Vec3 normals[4] = {{0, -1, 0}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}};
    const u16 firstVertex = u16(mesh.vertices.size());
    for (bool isMaxZ : {false, true}) {
        for (int i : {firstCorner, firstCorner + 1}) {
            const Vec2 corner = box.GetCorner(i);
            mesh.vertices.push_back(
                {{corner.x, corner.y, box.GetZ(isMaxZ)}, normals[firstCorner], {box.GetU(i), box.GetV(isMaxZ)}});
        }
    }
    AddQuad(mesh.indices, firstVertex);
}

}  // namespace

HGrGeoset GrGeosetCreateBox(const Vec3& min, const Vec3& max) {
    ASSERT(max.x >= min.x && max.y >= min.y && max.z >= min.z);
    const Box box = {min, max};
    Mesh mesh;
    for (bool isMaxZ : {false, true})
        AddBoxFace(mesh, box, isMaxZ);
    for (int side = 0; side < 4; ++side)
        AddBoxSide(mesh, box, side);
    return GrPlainGeoset(mesh.vertices, mesh.indices).release();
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

namespace {

struct Cylinder {
    Vec2 centre;
    f32  bottom, top;                             // the top is the end with the greater z
    f32  radius;
    u32  segments;

    // Returns the direction from the axis to a position on the rim. The last position is exactly the first one again,
    // so that no gap is visible between them.
    Vec3 GetDirection(u32 i) const {
        const f32 angle = i == segments ? 0 : f32(i) * TURN / f32(segments);
        return {std::cos(angle), std::sin(angle), 0};
    }
    Vec3 GetPosition(const Vec3& direction, f32 z) const {
        return {centre.x + radius * direction.x, centre.y + radius * direction.y, z};
    }
    // Returns the texture coordinate v of the upper or lower rim. Its distance from the middle of the texture depends
    // on the angle of the rim above the horizon, as seen from the cylinder's centre.
    f32 GetRimV(bool isTop) const {
        const f32 distance = std::atan2(std::fabs(top - bottom) / 2, radius) / PI;
        return isTop ? 0.5f + distance : 0.5f - distance;
    }
};

// Adds the top or bottom: a disc with a centre and a rim.
void AddCylinderEnd(Mesh& mesh, const Cylinder& cylinder, bool isTop) {
    const f32 z = isTop ? cylinder.top : cylinder.bottom, rimV = cylinder.GetRimV(isTop);
    const Vec3 normal{0, 0, isTop ? 1.0f : -1.0f};
    const u16 centreVertex = u16(mesh.vertices.size());
    mesh.vertices.push_back({{cylinder.centre.x, cylinder.centre.y, z}, normal, {0.5f, isTop ? 1.0f : 0.0f}});
    for (u32 i = 0; i <= cylinder.segments; ++i)
        mesh.vertices.push_back({cylinder.GetPosition(cylinder.GetDirection(i), z),
                                 normal,
                                 {f32(i) / f32(cylinder.segments), rimV}});
    for (u32 i = 0; i < cylinder.segments; ++i) {
        const u16 corner = u16(centreVertex + 1 + i), nextCorner = u16(corner + 1);
        AddHorizontalTriangle(mesh.indices, centreVertex, corner, nextCorner, isTop);
    }
}

// Adds the side. Each position on the rim has an upper and a lower vertex.
void AddCylinderSide(Mesh& mesh, const Cylinder& cylinder) {
    const u16 firstVertex = u16(mesh.vertices.size());
    const f32 topV = cylinder.GetRimV(true), bottomV = cylinder.GetRimV(false);
    for (u32 i = 0; i <= cylinder.segments; ++i) {
        const Vec3 direction = cylinder.GetDirection(i);
        const f32 u = f32(i) / f32(cylinder.segments);
        mesh.vertices.push_back({cylinder.GetPosition(direction, cylinder.top), direction, {u, topV}});
        mesh.vertices.push_back({cylinder.GetPosition(direction, cylinder.bottom), direction, {u, bottomV}});
    }
    for (u32 i = 0; i < cylinder.segments; ++i)
        AddQuad(mesh.indices, u16(firstVertex + 2 * i));
}

}  // namespace

HGrGeoset GrBuildCylinder(const Vec2& centre, const Vec2& heights, f32 radius, u32 segments) {
    ASSERT(segments >= 3);
    const Cylinder cylinder = {centre, heights.x, heights.y, radius, segments};
    Mesh mesh;
    for (bool isTop : {true, false})
        AddCylinderEnd(mesh, cylinder, isTop);
    AddCylinderSide(mesh, cylinder);
    return GrPlainGeoset(mesh.vertices, mesh.indices).release();
}

HGrModel GrModelCreateCylinder(const Vec2& centre, const Vec2& heights, f32 radius, u32 segments,
                               HGrMaterial material) {
    return GrPlainModel(HandlePtr<HGrGeoset>(GrBuildCylinder(centre, heights, radius, segments)).get(), material)
        .release();
}
