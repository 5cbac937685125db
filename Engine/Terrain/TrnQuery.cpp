#include "Base/rtl/Hash.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Services/GridWalker.h"
#include "Engine/Terrain/TrnInt.h"

#include <algorithm>

namespace {

constexpr Vec3 UP = {0, 0, -1};

constexpr Vec2 ToVec2(const Vec3& p) { return {p.x, p.y}; }
constexpr f32 Cross(const Vec2& a, const Vec2& b) { return a.x * b.y - a.y * b.x; }
constexpr Rect RectAround(const Vec2& p, f32 radius) {
    return {p.x - radius, p.y - radius, p.x + radius, p.y + radius};
}

Rect GetBounds(std::span<const Vec2> points) {
    Rect bounds = RectAround(points[0], 0);
    for (const Vec2& p : points)
        bounds = {std::min(bounds.left, p.x), std::min(bounds.top, p.y), std::max(bounds.right, p.x),
                  std::max(bounds.bottom, p.y)};
    return bounds;
}

// A part of a line, as fractions of the line's length. It is empty if `first` is larger than `last`.
struct LinePart { f32 first, last; };

// Returns the part of an edge that is within a circle. `start` is relative to the centre of the circle.
LinePart ClipToCircle(const Vec2& start, const Vec2& edge, f32 radius) {
    constexpr LinePart empty = {1, 0};
    const f32 lengthSq = Vec2LengthSq(edge);
    const f32 scaledDistance = Cross(edge, start);              // of the line from the centre, times the edge's length
    const f32 discriminant = radius * radius * lengthSq - scaledDistance * scaledDistance;
    if (discriminant < 0)
        return empty;
    // The line enters and leaves the circle at the same distance from `middle`, its nearest point to the centre.
    const f32 middle = -Vec2Dot(start, edge) / lengthSq, half = std::sqrt(discriminant) / lengthSq;
    return {std::max(middle - half, 0.0f), std::min(middle + half, 1.0f)};
}

// A triangle of the ground. Its corners are clockwise if y points up. Heights are z values: the smaller, the higher. So
// the highest point has the minimum height.
struct Face {
    Vec3 corners[3];

    // The length of the normal is twice the area of the triangle.
    Vec3 Normal() const { return Vec3Cross(corners[1] - corners[0], corners[2] - corners[0]); }
    Vec2 Slope() const {                          // the change of z along x and y
        const Vec3 normal = Normal();
        return ToVec2(normal) * (-1 / normal.z);
    }
    f32  HeightAt(const Vec2& p) const { return corners[0].z + Vec2Dot(Slope(), p - ToVec2(corners[0])); }
    // Returns a positive value if the point is outside this edge of the triangle: its distance from the edge times the
    // length of the edge.
    f32  SideOf(u32 edge, const Vec2& p) const {
        return Cross(ToVec2(corners[(edge + 1) % 3] - corners[edge]), p - ToVec2(corners[edge]));
    }
    bool Contains(const Vec2& p) const {
        return SideOf(0, p) <= 0 && SideOf(1, p) <= 0 && SideOf(2, p) <= 0;
    }

    // Returns the height of the highest point under a disc, or INFINITY if the disc doesn't touch the triangle. This
    // point is always on an edge of the triangle or on the uphill side of the disc.
    f32 HighestUnder(const Vec2& centre, f32 radius) const {
        f32 highest = INFINITY;                   // a smaller z is higher
        for (u32 i = 0; i < 3; ++i) {
            const Vec3 edge = corners[(i + 1) % 3] - corners[i];
            const LinePart part = ClipToCircle(ToVec2(corners[i]) - centre, ToVec2(edge), radius);
            if (part.first <= part.last) {
                const bool leadsDown = edge.z > 0;
                highest = std::min(highest, corners[i].z + edge.z * (leadsDown ? part.first : part.last));
            }
        }
        const Vec2 uphill = centre - Vec2Normalize(Slope()) * radius;
        return Contains(uphill) ? std::min(highest, HeightAt(uphill)) : highest;
    }

    // Finds the part of a segment that is above the triangle. `first` and `last` receive its ends, as fractions of the
    // segment.
    bool Clip(const Vec2& from, const Vec2& to, f32& first, f32& last) const {
        first = 0;
        last = 1;
        for (u32 edge = 0; edge < 3; ++edge) {
            const f32 fromDistance = SideOf(edge, from), toDistance = SideOf(edge, to);         // positive outside
            if (fromDistance > 0 && toDistance > 0)
                return false;
            if (fromDistance > 0)
                first = std::max(first, fromDistance / (fromDistance - toDistance));
            else if (toDistance > 0)
                last = std::min(last, fromDistance / (fromDistance - toDistance));
        }
        return first <= last;
    }
};

// Returns the upper left (0) or the lower right triangle (1) of a cell.
Face GetCellFace(const TrnMap& map, u32 column, u32 row, u32 which) {
    const Vec3 topRight = map.Position(column + 1, row), bottomLeft = map.Position(column, row + 1);
    return which ? Face{{map.Position(column + 1, row + 1), bottomLeft, topRight}}
                 : Face{{map.Position(column, row), topRight, bottomLeft}};
}

// Calls visit(face) for all triangles of a chunk's mesh that touch these cells, and for some others near them.
template <typename Visit>
void WalkMesh(const TrnMap& map, const TrnVertex& chunk, const TrnMesh& mesh, const TrnRange& cells, Visit visit) {
    const TrnRange vertices = TrnChunkToVertices(chunk);
    const auto touchesCells = [&](const TrnNode& node) {
        const u32 column = vertices.c0 + node.x, row = vertices.r0 + node.y;
        return column < cells.c1 && column + node.size > cells.c0 && row < cells.r1 && row + node.size > cells.r0;
    };
    const auto getPosition = [&](const TrnPoint& p) { return map.Position(vertices.c0 + p.x, vertices.r0 + p.y); };
    mesh.Walk(touchesCells, [&](const TrnTriangle& triangle) {
        visit(Face{{getPosition(triangle.apex), getPosition(triangle.first), getPosition(triangle.second)}});
    });
}

// Raises an altitude to the floor, if the terrain has one. An altitude of INFINITY means that there is no ground. If
// there is no floor either, this returns false and sets the altitude to 0.
bool ApplyFloor(const TrnTerrain& terrain, f32& altitude, Vec3& normal) {
    if (terrain.hasFloor && altitude > 0) {
        altitude = 0;
        normal = UP;
    }
    if (altitude != INFINITY)
        return true;
    altitude = 0;
    return false;
}

// Returns true if the line through an edge of the first convex polygon separates it from the second one.
bool HasSeparatingEdge(std::span<const Vec2> first, std::span<const Vec2> second) {
    for (size_t i = 0; i < first.size(); ++i) {
        const Vec2 edge = first[(i + 1) % first.size()] - first[i];
        const f32 inside = Cross(edge, first[(i + 2) % first.size()] - first[i]);
        if (std::ranges::all_of(second, [&](const Vec2& p) { return Cross(edge, p - first[i]) * inside < 0; }))
            return true;
    }
    return false;
}

// Creates a geoset of the drawn triangles near `area` for which isIncluded(face) returns true. Returns false if there
// are none. The key is computed from the corners, so an unchanged geoset isn't created again.
template <typename IsIncluded>
bool CollectGeoset(TrnTerrain& terrain, const Rect& area, IsIncluded isIncluded, HandlePtr<HGrGeoset>& geoset,
                   u32& key) {
    constexpr size_t maxCorners = 16383;
    const TrnRange cells = terrain.map.CellsUnder(area);
    std::vector<Vec3> corners;
    TrnCellsToChunks(cells).ForEach([&](u32 column, u32 row) {
        if (const TrnMesh* mesh = TrnFindChunkMesh(terrain, column, row))
            WalkMesh(terrain.map, {column, row}, *mesh, cells, [&](const Face& face) {
                if (corners.size() < maxCorners && isIncluded(face))
                    corners.insert(corners.end(), face.corners, face.corners + 3);
            });
    });
    if (corners.empty()) {
        key = 0;
        geoset.reset();
        return false;
    }
    const u32 count = u32(corners.size());
    const u32 newKey = count ^ HashValue::FromBytes(corners.data(), count * sizeof(Vec3));
    if (key == newKey && geoset)
        return true;
    key = newKey;
    std::vector<u16> indices(count);
    std::ranges::generate(indices, [next = u16(0)]() mutable { return next++; });
    geoset.reset(GrGeosetCreate(count, GR_FVF_POSITION, corners.data(), count, indices.data(), 0));
    return true;
}

// Returns true if a segment hits a face from above. `fraction` receives the position on the segment.
bool HitFace(const Face& face, const Vec3& from, const Vec3& to, f32& fraction) {
    // No segment may slip between two faces. SideOf returns distances times the length of the edge, so this is about
    // 0.05 units.
    constexpr f32 tolerance = 0.05f * TRN_CELL;
    const Vec3 normal = face.Normal();
    const f32 fromHeight = Vec3Dot(normal, from - face.corners[0]), toHeight = Vec3Dot(normal, to - face.corners[0]);
    if (!(fromHeight >= 0 && toHeight <= 0))
        return false;
    const f32 t = fromHeight == toHeight ? 0 : fromHeight / (fromHeight - toHeight);
    const Vec2 hit = ToVec2(from + (to - from) * t);
    for (u32 edge = 0; edge < 3; ++edge)
        if (face.SideOf(edge, hit) > tolerance)
            return false;
    fraction = t;
    return true;
}

// A GridWalker can't follow a line that is exactly between two cells. Returns an offset that moves such a line slightly
// towards the middle of the map. Only the search for cells needs it, not the test of their triangles.
Vec2 GetOffsetFromGrid(const TrnMap& map, const Vec3& from) {
    const Vec2 middle = Vec2{map.rect.left + map.rect.right, map.rect.top + map.rect.bottom} * 0.5f;
    const Vec2 fromMiddle = ToVec2(from) - middle;
    return {std::copysign(0.0137f, -fromMiddle.x), std::copysign(0.0171f, -fromMiddle.y)};
}

// Returns the point where a descending segment gets close to the height of the highest ground, or its start if that is
// already lower.
Vec3 SkipAirAbove(f32 highestGround, const Vec3& from, const Vec3& to) {
    constexpr f32 margin = 1;
    const f32 airHeight = highestGround - margin - from.z;
    return airHeight > 0 ? from + (to - from) * (airHeight / (to.z - from.z)) : from;
}

// Returns true if a segment hits the ground of a chunk from above. The chunk is the current cell of `chunks`.
bool HitChunk(const TrnMap& map, const GridWalker& chunks, const Vec3& from, const Vec3& to, f32& fraction) {
    const TrnRange vertices = TrnChunkToVertices({chunks.column, chunks.row});
    const Vec2 offsetFromGrid = GetOffsetFromGrid(map, from);
    const Vec3 start = SkipAirAbove(map.heightRanges.At(chunks.column, chunks.row).highest, from, to);
    GridWalker cells(chunks.CellRect(), TRN_CHUNK_CELLS, TRN_CHUNK_CELLS);
    for (bool isInChunk = cells.StartSegment(ToVec2(start) + offsetFromGrid, ToVec2(to) + offsetFromGrid); isInChunk;
         isInChunk = cells.Step())
        for (u32 which = 0; which < 2; ++which) {
            const Face face = GetCellFace(map, vertices.c0 + cells.column, vertices.r0 + cells.row, which);
            if (HitFace(face, from, to, fraction))
                return true;
        }
    return false;
}

// Returns true if a segment hits the ground from above. `fraction` receives the position on the segment.
bool HitGround(const TrnMap& map, const Vec3& from, const Vec3& to, f32& fraction) {
    const auto [highest, lowest] = std::minmax(from.z, to.z);
    const Vec2 offsetFromGrid = GetOffsetFromGrid(map, from);
    GridWalker chunks(map.rect, map.Chunks().c1, map.Chunks().r1);
    for (bool isInMap = chunks.StartSegment(ToVec2(from) + offsetFromGrid, ToVec2(to) + offsetFromGrid); isInMap;
         isInMap = chunks.Step()) {
        const TrnHeightRange& ground = map.heightRanges.At(chunks.column, chunks.row);
        const bool isAboveGround = lowest < ground.highest;     // a smaller z is higher
        const bool isBelowGround = highest > ground.lowest;
        if (!isAboveGround && !isBelowGround && HitChunk(map, chunks, from, to, fraction))
            return true;
    }
    return false;
}

// Returns true if a segment hits the floor at height 0 from above, within the map. `fraction` receives the position on
// the segment.
bool HitFloor(const Rect& mapRect, const Vec3& from, const Vec3& to, f32& fraction) {
    const bool crossesFloor = from.z <= 0 && to.z >= 0 && to.z > from.z;
    if (!crossesFloor)
        return false;
    fraction = from.z / (from.z - to.z);
    return mapRect.Contains(ToVec2(from + (to - from) * fraction));
}

} // namespace

// Tests all triangles in the cells under the disc. `normal` receives the mean normal of those that the disc touches.
bool TrnQueryAltitude(const TrnTerrain& terrain, const Vec2& point, f32 radius, f32* altitude, Vec3* normal) {
    radius = std::max(1.0f, radius);
    const TrnRange cells = terrain.map.CellsUnder(RectAround(point, radius));
    f32 highest = INFINITY;
    Vec3 normalSum;
    cells.ForEach([&](u32 column, u32 row) {
        for (u32 which = 0; which < 2; ++which) {
            const Face face = GetCellFace(terrain.map, column, row, which);
            if (const f32 z = face.HighestUnder(point, radius); z != INFINITY) {
                highest = std::min(highest, z);
                normalSum += face.Normal();
            }
        }
    });
    const bool isFound = !cells.IsEmpty() && ApplyFloor(terrain, highest, normalSum);
    if (altitude)
        *altitude = isFound ? highest : 0;
    if (normal)
        *normal = Vec3Normalize(normalSum);
    return isFound;
}

// Like TrnQueryAltitude, but for the triangles that are drawn, which are coarser in the distance.
bool TrnQueryAltitudeMesh(TrnTerrain& terrain, const Vec2& point, f32 radius, f32& altitude) {
    radius = std::max(1.0f, radius);
    const TrnRange cells = terrain.map.CellsUnder(RectAround(point, radius));
    altitude = cells.IsEmpty() ? 0 : INFINITY;
    TrnCellsToChunks(cells).ForEach([&](u32 column, u32 row) {
        const TrnMesh* mesh = TrnFindChunkMesh(terrain, column, row);
        WalkMesh(terrain.map, {column, row}, mesh ? *mesh : TrnMesh::Full(), cells,
                 [&](const Face& face) { altitude = std::min(altitude, face.HighestUnder(point, radius)); });
    });
    Vec3 ignoredNormal;
    return !cells.IsEmpty() && ApplyFloor(terrain, altitude, ignoredNormal);
}

// Chooses the triangle by the diagonal from the cell's top left to its bottom right corner, although the cell is
// divided along the other diagonal. The servers do the same, and the result decides where plants that need flat or
// steep ground can grow.
Vec3 TrnQueryNormal(const TrnTerrain& terrain, const Vec2& point) {
    const TrnMap& map = terrain.map;
    const Vec2 position = map.ToGrid(point);
    const auto toCell = [](f32 value, u32 count) { return value > 0 ? u32(std::min(value, f32(count - 1))) : 0; };
    const u32 column = toCell(position.x, map.cells.columns), row = toCell(position.y, map.cells.rows);
    const bool isLowerRight = position.x - f32(column) > position.y - f32(row);
    return Vec3Normalize(GetCellFace(map, column, row, isLowerRight).Normal());
}

// Returns the mean normal of the vertices under the disc, or the ground's normal at its centre if the disc is small.
Vec3 TrnQueryNormalDisc(const TrnTerrain& terrain, const Vec2& point, f32 radius) {
    const bool coversVertices = radius >= TRN_CELL;
    if (!coversVertices)
        return TrnQueryNormal(terrain, point);
    const TrnMap& map = terrain.map;
    const TrnRange cells = map.CellsUnder(RectAround(point, radius));
    if (cells.IsEmpty())
        return TrnQueryNormal(terrain, point);
    // Leave out the outermost vertices of the map. Their normals are wrong, because there is no ground on one side.
    const TrnRange vertices = {std::max(cells.c0, 1u), std::max(cells.r0, 1u),
                               std::min(cells.c1 + 1, map.cells.columns), std::min(cells.r1 + 1, map.cells.rows)};
    Vec3 weightedSum;
    vertices.ForEach([&](u32 column, u32 row) {
        const f32 weight = 1 - Vec2LengthSq(ToVec2(map.Position(column, row)) - point) / (radius * radius);
        if (weight > 0)
            weightedSum += map.Normal(column, row) * weight;
    });
    return weightedSum.Normalize() ? weightedSum : TrnQueryNormal(terrain, point);
}

bool TrnIntersectSegment(const TrnTerrain& terrain, const Vec3& from, const Vec3& to, f32& fraction) {
    fraction = 0;
    if (!std::isfinite(Vec3LengthSq(to - from)) || !std::isfinite(Vec3LengthSq(from)))
        return false;
    f32 nearest = INFINITY, groundFraction, floorFraction;
    if (HitGround(terrain.map, from, to, groundFraction))
        nearest = groundFraction;
    // The floor can be hit before the ground below it.
    if (terrain.hasFloor && HitFloor(terrain.map.rect, from, to, floorFraction))
        nearest = std::min(nearest, floorFraction);
    if (nearest == INFINITY)
        return false;
    fraction = nearest;
    return true;
}

bool TrnIntersectRay(const TrnTerrain& terrain, const Vec3& origin, const Vec3& direction, f32& distance) {
    constexpr f32 maxLength = 40'000;
    const f32 length = std::min(distance, maxLength);
    f32 fraction;
    if (!TrnIntersectSegment(terrain, origin, origin + direction * length, fraction))
        return false;
    distance = length * fraction;
    return true;
}

namespace {

// A point where a line leaves a triangle. `fraction` is its position on the line.
struct LineExit { f32 fraction; Vec3 point; };

// Returns the start of the line and all points where it leaves a drawn triangle, in order. Returns nothing if the line
// doesn't touch the ground.
std::vector<LineExit> FindLineExits(TrnTerrain& terrain, const Vec2& from, const Vec2& to) {
    GridWalker chunks(terrain.map.rect, terrain.map.Chunks().c1, terrain.map.Chunks().r1);
    if (!std::isfinite(Vec2LengthSq(to - from)) || !chunks.StartSegment(from, to))
        return {};
    Vec3 start = {from.x, from.y, 0};
    TrnQueryAltitudeMesh(terrain, from, 0, start.z);
    std::vector<LineExit> exits = {{-1, start}};  // the negative fraction keeps the start in front
    const auto addExit = [&](const Face& face) {
        f32 first, last;
        if (!face.Clip(from, to, first, last))
            return;
        const Vec2 exit = from + (to - from) * last;
        exits.push_back({last, {exit.x, exit.y, face.HeightAt(exit)}});
    };

    const Vec2 ends[] = {from, to};
    // A line along the border of two cells touches both, so the bounds are slightly larger than the line.
    const Rect bounds = GetBounds(ends);
    const TrnRange cells =
        terrain.map.CellsUnder({bounds.left - 1, bounds.top - 1, bounds.right + 1, bounds.bottom + 1});
    // Unlike in HitGround, the line isn't moved off the grid. If it is exactly between two chunks, either of them will
    // do, because their meshes have the same heights there.
    for (bool isInMap = true; isInMap; isInMap = chunks.Step())
        if (const TrnMesh* mesh = TrnFindChunkMesh(terrain, chunks.column, chunks.row))
            WalkMesh(terrain.map, {chunks.column, chunks.row}, *mesh, cells, addExit);
    std::ranges::sort(exits, {}, &LineExit::fraction);
    return exits;
}

} // namespace

bool TrnQueryLineProfile(TrnTerrain& terrain, const Vec2& from, const Vec2& to, std::vector<Vec3>& points) {
    constexpr f32 minDistance = 0.1f;             // between two points
    const std::vector<LineExit> exits = FindLineExits(terrain, from, to);
    // Leave out points that are very near the next one, but keep both ends of a short line.
    const bool isSinglePart = exits.size() == 2;
    for (size_t i = 0; i < exits.size(); ++i) {
        const bool isLast = i + 1 == exits.size();
        if (isLast || isSinglePart || Vec2Length(ToVec2(exits[i + 1].point - exits[i].point)) >= minDistance)
            points.push_back(exits[i].point);
    }
    if (points.size() < 2)
        points = {{from.x, from.y, 0}, {to.x, to.y, 0}};
    return !exits.empty();
}

bool TrnQueryGeoDisc(TrnTerrain& terrain, const Vec2& centre, f32 radius, HandlePtr<HGrGeoset>& geoset, u32& key) {
    const auto isUnderDisc = [&](const Face& face) {
        return radius > 0 && face.HighestUnder(centre, radius) != INFINITY;
    };
    return CollectGeoset(terrain, RectAround(centre, radius), isUnderDisc, geoset, key);
}

bool TrnQueryGeoQuad(TrnTerrain& terrain, const Vec2 (&corners)[4], HandlePtr<HGrGeoset>& geoset, u32& key) {
    const auto isUnderQuad = [&](const Face& face) {
        const Vec2 triangle[] = {ToVec2(face.corners[0]), ToVec2(face.corners[1]), ToVec2(face.corners[2])};
        return !HasSeparatingEdge(triangle, corners) && !HasSeparatingEdge(corners, triangle);
    };
    return CollectGeoset(terrain, GetBounds(corners), isUnderQuad, geoset, key);
}
