#include "Base/rtl/Hash.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Services/GridWalker.h"
#include "Engine/Terrain/TrnInt.h"

#include <algorithm>

namespace {

constexpr Vec3 UP = {0, 0, -1};

constexpr Vec2 Flat(const Vec3& p) { return {p.x, p.y}; }
constexpr f32 Cross(const Vec2& a, const Vec2& b) { return a.x * b.y - a.y * b.x; }
constexpr Rect Around(const Vec2& p, f32 radius) { return {p.x - radius, p.y - radius, p.x + radius, p.y + radius}; }

Rect BoundsOf(std::span<const Vec2> points) {
    Rect out = Around(points[0], 0);
    for (const Vec2& p : points)
        out = {std::min(out.left, p.x), std::min(out.top, p.y), std::max(out.right, p.x), std::max(out.bottom, p.y)};
    return out;
}

// A triangle of the ground, clockwise when y points up
struct Face {
    Vec3 corners[3];

    Vec3 Normal() const { return Vec3Cross(corners[1] - corners[0], corners[2] - corners[0]); }   // twice its area long
    Vec2 Slope() const {                          // of z
        const Vec3 normal = Normal();
        return Flat(normal) * (-1 / normal.z);
    }
    f32  HeightAt(const Vec2& p) const { return corners[0].z + Vec2Dot(Slope(), p - Flat(corners[0])); }
    f32  Outside(u32 edge, const Vec2& p) const {               // positive beyond that edge
        return Cross(Flat(corners[(edge + 1) % 3] - corners[edge]), p - Flat(corners[edge]));
    }
    bool Contains(const Vec2& p) const { return Outside(0, p) <= 0 && Outside(1, p) <= 0 && Outside(2, p) <= 0; }

    // The highest point under a disc lies on the disc's rim or on an edge. Infinite when they don't meet.
    f32 HighestUnder(const Vec2& centre, f32 radius) const {
        f32 highest = INFINITY;
        for (u32 i = 0; i < 3; ++i) {
            const Vec3 way = corners[(i + 1) % 3] - corners[i];
            const Vec2 start = Flat(corners[i]) - centre;
            const f32 lengthSq = Vec2LengthSq(Flat(way)), aside = Cross(Flat(way), start);
            const f32 roomSq = radius * radius * lengthSq - aside * aside;
            if (roomSq < 0)
                continue;
            const f32 nearest = -Vec2Dot(start, Flat(way)) / lengthSq, half = std::sqrt(roomSq) / lengthSq;
            const f32 first = std::max(nearest - half, 0.0f), last = std::min(nearest + half, 1.0f);
            if (first <= last)
                highest = std::min(highest, corners[i].z + way.z * (way.z > 0 ? first : last));
        }
        const Vec2 uphill = centre - Vec2Normalize(Slope()) * radius;
        return Contains(uphill) ? std::min(highest, HeightAt(uphill)) : highest;
    }

    // The part of a segment that lies over it, as fractions of the way
    bool Clip(const Vec2& from, const Vec2& to, f32& first, f32& last) const {
        first = 0;
        last = 1;
        for (u32 edge = 0; edge < 3; ++edge) {
            const f32 a = Outside(edge, from), b = Outside(edge, to);
            if (a > 0 && b > 0)
                return false;
            if (a > 0)
                first = std::max(first, a / (a - b));
            else if (b > 0)
                last = std::min(last, a / (a - b));
        }
        return first <= last;
    }
};

Face CellFace(const TrnMap& map, u32 column, u32 row, u32 which) {
    const Vec3 topRight = map.Position(column + 1, row), bottomLeft = map.Position(column, row + 1);
    return which ? Face{{map.Position(column + 1, row + 1), bottomLeft, topRight}}
                 : Face{{map.Position(column, row), topRight, bottomLeft}};
}

// visit(face) for the triangles of a chunk's mesh in these cells, and for some around them
template <typename Visit>
void WalkMesh(const TrnMap& map, const TrnVertex& chunk, const TrnMesh& mesh, const TrnRange& cells, Visit visit) {
    const TrnRange origin = TrnVerticesOf(chunk);
    const auto position = [&](const TrnPoint& p) { return map.Position(origin.c0 + p.x, origin.r0 + p.y); };
    mesh.Walk(
        [&](const TrnNode& node) {
            const u32 column = origin.c0 + node.x, row = origin.r0 + node.y;
            return column < cells.c1 && column + node.size > cells.c0 && row < cells.r1 && row + node.size > cells.r0;
        },
        [&](const TrnTriangle& t) { visit(Face{{position(t.apex), position(t.first), position(t.second)}}); });
}

bool SettleAltitude(const TrnTerrain& terrain, f32& altitude, Vec3& normal) {
    if (terrain.hasFloor && altitude > 0) {
        altitude = 0;
        normal = UP;
    }
    if (altitude != INFINITY)
        return true;
    altitude = 0;
    return false;
}

// Whether a line through an edge of the first convex outline has the second one wholly on its other side
bool Separates(std::span<const Vec2> first, std::span<const Vec2> second) {
    for (size_t i = 0; i < first.size(); ++i) {
        const Vec2 edge = first[(i + 1) % first.size()] - first[i];
        const f32 inside = Cross(edge, first[(i + 2) % first.size()] - first[i]);
        if (std::ranges::all_of(second, [&](const Vec2& p) { return Cross(edge, p - first[i]) * inside < 0; }))
            return true;
    }
    return false;
}

template <typename Touches>
bool CollectGeoset(TrnTerrain& terrain, const Rect& area, Touches touches, HandlePtr<HGrGeoset>& geoset, u32& key) {
    constexpr size_t mostCorners = 16383;
    const TrnRange cells = terrain.map.CellsUnder(area);
    std::vector<Vec3> corners;
    TrnChunksOf(cells).ForEach([&](u32 column, u32 row) {
        if (const TrnMesh* mesh = TrnWaitForChunk(terrain, column, row))
            WalkMesh(terrain.map, {column, row}, *mesh, cells, [&](const Face& face) {
                if (corners.size() < mostCorners && touches(face))
                    corners.insert(corners.end(), face.corners, face.corners + 3);
            });
    });
    if (corners.empty()) {
        key = 0;
        geoset.reset();
        return false;
    }
    const u32 count = u32(corners.size()), now = count ^ HashValue::FromBytes(corners.data(), count * sizeof(Vec3));
    if (std::exchange(key, now) != now || !geoset) {
        std::vector<u16> indices(count);
        std::ranges::generate(indices, [next = u16(0)]() mutable { return next++; });
        geoset.reset(GrGeosetCreate(count, GR_FVF_POSITION, corners.data(), count, indices.data(), 0));
    }
    return true;
}

// The fraction of the way at which a segment goes into a face from above
bool HitFace(const Face& face, const Vec3& from, const Vec3& to, f32& fraction) {
    constexpr f32 slack = 0.05f * TRN_CELL;       // so that nothing slips between two faces: about 0.05 units
    const Vec3 normal = face.Normal();
    const f32 before = Vec3Dot(normal, from - face.corners[0]), after = Vec3Dot(normal, to - face.corners[0]);
    if (!(before >= 0 && after <= 0))
        return false;
    const f32 t = before == after ? 0 : before / (before - after);
    const Vec2 at = Flat(from + (to - from) * t);
    if (face.Outside(0, at) > slack || face.Outside(1, at) > slack || face.Outside(2, at) > slack)
        return false;
    fraction = t;
    return true;
}

bool HitGround(const TrnMap& map, const Vec3& from, const Vec3& to, f32& fraction) {
    const auto [highest, lowest] = std::minmax(from.z, to.z);
    // On the very line between two cells, as one arrives, a walk along it would end at once. It goes beside it, to the
    // side on which the map goes on.
    const Vec2 fromMiddle = Flat(from) - Vec2{map.rect.left + map.rect.right, map.rect.top + map.rect.bottom} * 0.5f;
    const Vec2 beside = {std::copysign(0.0137f, -fromMiddle.x), std::copysign(0.0171f, -fromMiddle.y)};
    GridWalker chunks(map.rect, map.Chunks().c1, map.Chunks().r1);
    for (bool on = chunks.StartSegment(Flat(from) + beside, Flat(to) + beside); on; on = chunks.Step()) {
        const TrnHeightRange& range = map.heightRanges.At(chunks.column, chunks.row);
        if (lowest < range.highest || highest > range.lowest)
            continue;
        const TrnRange origin = TrnVerticesOf({chunks.column, chunks.row});
        // What lies above all of the chunk needn't be looked at.
        const f32 above = range.highest - 1 - from.z;
        const Vec3 start = above > 0 ? from + (to - from) * (above / (to.z - from.z)) : from;
        GridWalker cells(chunks.CellRect(), TRN_CHUNK_CELLS, TRN_CHUNK_CELLS);
        for (bool in = cells.StartSegment(Flat(start) + beside, Flat(to) + beside); in; in = cells.Step())
            for (u32 which = 0; which < 2; ++which)
                if (HitFace(CellFace(map, origin.c0 + cells.column, origin.r0 + cells.row, which), from, to, fraction))
                    return true;
    }
    return false;
}

} // namespace

bool TrnQueryAltitude(const TrnTerrain& terrain, const Vec2& point, f32 radius, f32* altitude, Vec3* normal) {
    radius = std::max(1.0f, radius);
    const TrnRange cells = terrain.map.CellsUnder(Around(point, radius));
    f32 highest = INFINITY;
    Vec3 sum;
    cells.ForEach([&](u32 column, u32 row) {
        for (u32 which = 0; which < 2; ++which) {
            const Face face = CellFace(terrain.map, column, row, which);
            if (const f32 z = face.HighestUnder(point, radius); z != INFINITY) {
                highest = std::min(highest, z);
                sum += face.Normal();
            }
        }
    });
    const bool isFound = !cells.IsEmpty() && SettleAltitude(terrain, highest, sum);
    if (altitude)
        *altitude = isFound ? highest : 0;
    if (normal)
        *normal = Vec3Normalize(sum);
    return isFound;
}

bool TrnQueryAltitudeMesh(TrnTerrain& terrain, const Vec2& point, f32 radius, f32& altitude) {
    radius = std::max(1.0f, radius);
    const TrnRange cells = terrain.map.CellsUnder(Around(point, radius));
    altitude = cells.IsEmpty() ? 0 : INFINITY;
    TrnChunksOf(cells).ForEach([&](u32 column, u32 row) {
        const TrnMesh* mesh = TrnWaitForChunk(terrain, column, row);
        WalkMesh(terrain.map, {column, row}, mesh ? *mesh : TrnMesh::Full(), cells,
                 [&](const Face& face) { altitude = std::min(altitude, face.HighestUnder(point, radius)); });
    });
    Vec3 normal;
    return !cells.IsEmpty() && SettleAltitude(terrain, altitude, normal);
}

// It takes a cell's lower right triangle below the other diagonal than the one that divides it. Where plants stand that
// want flat or steep ground depends on that, on the servers too.
Vec3 TrnQueryNormal(const TrnTerrain& terrain, const Vec2& point) {
    const TrnMap& map = terrain.map;
    const Vec2 at = map.ToGrid(point);
    const auto cell = [](f32 value, u32 count) { return value > 0 ? u32(std::min(value, f32(count - 1))) : 0; };
    const u32 column = cell(at.x, map.cells.columns), row = cell(at.y, map.cells.rows);
    return Vec3Normalize(CellFace(map, column, row, at.x - f32(column) > at.y - f32(row)).Normal());
}

Vec3 TrnQueryNormalDisc(const TrnTerrain& terrain, const Vec2& point, f32 radius) {
    const TrnMap& map = terrain.map;
    Vec3 sum;
    if (const TrnRange cells = map.CellsUnder(Around(point, radius)); radius >= TRN_CELL && !cells.IsEmpty()) {
        const TrnRange inner = {std::max(cells.c0, 1u), std::max(cells.r0, 1u),
                                std::min(cells.c1 + 1, map.cells.columns), std::min(cells.r1 + 1, map.cells.rows)};
        inner.ForEach([&](u32 column, u32 row) {
            const f32 weight = 1 - Vec2LengthSq(Flat(map.Position(column, row)) - point) / (radius * radius);
            if (weight > 0)
                sum += map.Normal(column, row) * weight;
        });
    }
    return sum.Normalize() ? sum : TrnQueryNormal(terrain, point);
}

bool TrnIntersectSegment(const TrnTerrain& terrain, const Vec3& from, const Vec3& to, f32& fraction) {
    f32 nearest = INFINITY;
    if (std::isfinite(Vec3LengthSq(to - from)) && std::isfinite(Vec3LengthSq(from))) {
        HitGround(terrain.map, from, to, nearest);
        if (terrain.hasFloor && from.z <= 0 && to.z >= 0 && to.z > from.z) {
            const f32 t = from.z / (from.z - to.z);
            const Vec3 at = from + (to - from) * t;
            const Rect& rect = terrain.map.rect;
            if (at.x >= rect.left && at.x < rect.right && at.y >= rect.top && at.y < rect.bottom)
                nearest = std::min(nearest, t);
        }
    }
    fraction = nearest == INFINITY ? 0 : nearest;
    return nearest != INFINITY;
}

bool TrnIntersectRay(const TrnTerrain& terrain, const Vec3& origin, const Vec3& direction, f32& distance) {
    constexpr f32 longest = 40'000;
    const f32 length = std::min(distance, longest);
    f32 fraction;
    if (!TrnIntersectSegment(terrain, origin, origin + direction * length, fraction))
        return false;
    distance = length * fraction;
    return true;
}

bool TrnQueryLineProfile(TrnTerrain& terrain, const Vec2& from, const Vec2& to, std::vector<Vec3>& points) {
    constexpr f32 samePoint = 0.1f;
    struct Exit { f32 fraction; Vec3 point; };
    std::vector<Exit> exits;
    const Vec2 ends[] = {from, to};
    const Rect bounds = BoundsOf(ends);
    const TrnRange cells =
        terrain.map.CellsUnder({bounds.left - 1, bounds.top - 1, bounds.right + 1, bounds.bottom + 1});
    GridWalker chunks(terrain.map.rect, terrain.map.Chunks().c1, terrain.map.Chunks().r1);
    const bool isOnGround = std::isfinite(Vec2LengthSq(to - from)) && chunks.StartSegment(from, to);
    if (isOnGround) {
        exits.push_back({-1, {from.x, from.y, 0}});
        TrnQueryAltitudeMesh(terrain, from, 0, exits[0].point.z);
    }
    for (bool on = isOnGround; on; on = chunks.Step())
        if (const TrnMesh* mesh = TrnWaitForChunk(terrain, chunks.column, chunks.row))
            WalkMesh(terrain.map, {chunks.column, chunks.row}, *mesh, cells, [&](const Face& face) {
                if (f32 first, last; face.Clip(from, to, first, last)) {
                    const Vec2 at = from + (to - from) * last;
                    exits.push_back({last, {at.x, at.y, face.HeightAt(at)}});
                }
            });
    std::ranges::sort(exits, {}, &Exit::fraction);
    for (size_t i = 0; i < exits.size(); ++i) {
        const bool isLast = i + 1 == exits.size();
        if (isLast || exits.size() == 2 || Vec2Length(Flat(exits[i + 1].point - exits[i].point)) >= samePoint)
            points.push_back(exits[i].point);
    }
    if (points.size() < 2)
        points = {{from.x, from.y, 0}, {to.x, to.y, 0}};
    return isOnGround;
}

bool TrnQueryGeoDisc(TrnTerrain& terrain, const Vec2& centre, f32 radius, HandlePtr<HGrGeoset>& geoset, u32& key) {
    const auto touches = [&](const Face& face) { return radius > 0 && face.HighestUnder(centre, radius) != INFINITY; };
    return CollectGeoset(terrain, Around(centre, radius), touches, geoset, key);
}

bool TrnQueryGeoQuad(TrnTerrain& terrain, const Vec2 (&corners)[4], HandlePtr<HGrGeoset>& geoset, u32& key) {
    const auto touches = [&](const Face& face) {
        const Vec2 triangle[] = {Flat(face.corners[0]), Flat(face.corners[1]), Flat(face.corners[2])};
        return !Separates(triangle, corners) && !Separates(corners, triangle);
    };
    return CollectGeoset(terrain, BoundsOf(corners), touches, geoset, key);
}
