#include "Engine/Model/MeshReduce.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <set>
#include <unordered_map>
#include <utility>

namespace {

constexpr f32 INFINITE_COST = std::numeric_limits<f32>::infinity();
constexpr f32 BORDER_WEIGHT = 100, SEAM_WEIGHT = 100;           // keep open edges and texture seams in their position
constexpr f32 DAMAGE_FACTOR = 4;                  // raises the cost of a collapse that would damage the surface
constexpr f32 TINY = 0.001f;

// A sum of planes. Calculates the average distance of a point from them, weighted by the areas of their triangles.
struct Quadric {
    f32 aa = 0, ab = 0, ac = 0, ad = 0, bb = 0, bc = 0, bd = 0, cc = 0, cd = 0, dd = 0, weight = 0;

    // A point p on the plane has dot(n, p) + d = 0. GetError adds up `factor` * distance^2 for all planes, divides this
    // by the sum of their `area`, and returns the square root.
    void AddPlane(const Vec3& n, f32 d, f32 factor, f32 area) {
        aa += factor * n.x * n.x, ab += factor * n.x * n.y, ac += factor * n.x * n.z, ad += factor * n.x * d;
        bb += factor * n.y * n.y, bc += factor * n.y * n.z, bd += factor * n.y * d;
        cc += factor * n.z * n.z, cd += factor * n.z * d, dd += factor * d * d;
        weight += area;
    }
    Quadric& operator+=(const Quadric& q) {
        aa += q.aa, ab += q.ab, ac += q.ac, ad += q.ad, bb += q.bb, bc += q.bc, bd += q.bd;
        cc += q.cc, cd += q.cd, dd += q.dd, weight += q.weight;
        return *this;
    }
    f32 GetError(const Vec3& p) const {
        const f32 sum = aa * p.x * p.x + bb * p.y * p.y + cc * p.z * p.z + dd +
                        2 * (ab * p.x * p.y + ac * p.x * p.z + bc * p.y * p.z + ad * p.x + bd * p.y + cd * p.z);
        return weight > 0 ? std::sqrt(std::fabs(sum) / weight) : 0;
    }
};

// The sum of several texture coordinates. It is used to estimate how far other coordinates are from them.
struct TexCoordSum {
    f32 weight = 0, u = 0, v = 0, squares = 0;

    void Add(const Vec2& uv, f32 area) {
        weight += area, u += area * uv.x, v += area * uv.y, squares += area * Vec2LengthSq(uv);
    }
    TexCoordSum& operator+=(const TexCoordSum& other) {
        weight += other.weight, u += other.u, v += other.v, squares += other.squares;
        return *this;
    }
    f32 GetError(const Vec2& uv) const {
        if (weight <= 0)
            return 0;
        const f32 sum = Vec2LengthSq(uv) * weight - 2 * (uv.x * u + uv.y * v) + squares;
        return std::sqrt(std::sqrt(std::max(sum, 0.0f) / weight) * weight * 1.4142135f * 0.15915494f);
    }
};

class MeshReducer {
public:
    MeshReducer(const MeshView& mesh, std::span<const u16> locked, const MeshAdjacency& adjacency);

    // Collapses the cheapest edge. Returns false if none costs less than `maxCost`.
    bool Collapse(f32 maxCost);
    u32  TriangleCount() const { return u32(m_triangles.size()); }
    std::vector<u16> GetIndices() const;

private:
    // All vertices with the same position move together. They differ in their texture coordinates.
    struct Point {
        Vec3        position;
        Quadric     quadric;
        TexCoordSum texCoords;
        std::vector<u16> vertices;
        bool        isLocked = false;
    };
    struct Vertex {
        u32  point;
        Vec2 uv;
        std::vector<u32> triangles;
    };
    struct Triangle {
        u16  corners[3];
        bool isRemoved = false;

        bool HasCorner(u16 vertex) const { return std::ranges::find(corners, vertex) != std::end(corners); }
    };
    struct Edge { f32 cost; u16 removedVertex, keptVertex; };   // the cheaper direction in which it can be collapsed
    using EdgeKey = u32;
    static EdgeKey MakeKey(u16 a, u16 b) { return u32(std::max(a, b)) << 16 | std::min(a, b); }

    const Vec3& GetPosition(u16 vertex) const { return m_points[m_vertices[vertex].point].position; }
    Point& GetPoint(u16 vertex) { return m_points[m_vertices[vertex].point]; }
    void AddTriangles(const MeshView& mesh);
    void AddBorders(const MeshAdjacency& adjacency);
    void AddEdgePlane(const Triangle& triangle, u32 k, f32 factor);
    bool HasEdge(u16 a, u16 b) const;
    f32  CalculateCost(u16 removedVertex, u16 keptVertex);
    bool WouldDamageSurface(u16 removedVertex, u16 keptVertex) const;
    f32  CalculateTextureArea(const u16 (&corners)[3]) const;
    void UpdateEdge(u16 a, u16 b);
    void UpdateEdgesOf(u16 vertex);
    f32  GetCollapseCost(const Edge& edge);
    void SetEdge(EdgeKey key, const Edge& edge);
    void MergePoints(u32 removedPoint, u32 keptPoint);
    void MoveTriangles(u16 vertex, u16 replacement, u32 keptPoint);

    const bool m_hasTexture;
    std::vector<Vertex> m_vertices;
    std::vector<Point> m_points;
    std::vector<Triangle> m_triangles;
    std::unordered_map<EdgeKey, Edge> m_edges;
    std::set<std::pair<f32, EdgeKey>> m_queue;    // by cost; may contain edges that no triangle has any more
};

MeshReducer::MeshReducer(const MeshView& mesh, std::span<const u16> locked, const MeshAdjacency& adjacency)
    : m_hasTexture(mesh.format & GR_FVF_TEX0) {
    const u32 stride = GrFvfGetVertexSize(mesh.format), uvOffset = GrFvfGetVertexSize(mesh.format & 0xFF);
    constexpr u32 noPoint = ~0u;
    for (u32 i = 0; i < mesh.VertexCount(); ++i) {
        Vertex& vertex = m_vertices.emplace_back(Vertex{noPoint, {}, {}});
        if (m_hasTexture)
            std::memcpy(static_cast<void*>(&vertex.uv), &mesh.vertices[size_t(i) * stride + uvOffset], sizeof(Vec2));
    }
    const auto addPoint = [&](std::vector<u16> vertices) {
        for (u16 vertex : vertices)
            m_vertices[vertex].point = u32(m_points.size());
        m_points.push_back({mesh.Position(vertices[0]), {}, {}, std::move(vertices)});
    };
    for (const std::vector<u16>& group : adjacency.groups)
        addPoint(group);
    for (u32 i = 0; i < m_vertices.size(); ++i)
        if (m_vertices[i].point == noPoint)
            addPoint({u16(i)});
    for (u16 vertex : locked)
        GetPoint(vertex).isLocked = true;

    AddTriangles(mesh);
    AddBorders(adjacency);
    for (const Triangle& triangle : m_triangles) {
        if (triangle.isRemoved)
            continue;
        for (u32 k = 0; k < 3; ++k) {
            const u16 a = triangle.corners[k], b = triangle.corners[(k + 1) % 3];
            if (!m_edges.contains(MakeKey(a, b)))
                UpdateEdge(a, b);
        }
    }
}

// Adds the triangles. Each one adds its plane and its texture coordinates to the points at its corners, weighted by its
// area. From these sums, CalculateCost estimates how much the mesh changes if a point is moved.
void MeshReducer::AddTriangles(const MeshView& mesh) {
    for (u32 t = 0; t < mesh.indices.size() / 3; ++t) {
        const u16* corners = &mesh.indices[t * 3];
        const u32 points[3] = {m_vertices[corners[0]].point, m_vertices[corners[1]].point,
                               m_vertices[corners[2]].point};
        Triangle& triangle = m_triangles.emplace_back(Triangle{{corners[0], corners[1], corners[2]}});
        if (points[0] == points[1] || points[1] == points[2] || points[2] == points[0]) {
            triangle.isRemoved = true;            // it has no area
            continue;
        }
        const Vec3 &a = GetPosition(corners[0]), &b = GetPosition(corners[1]), &c = GetPosition(corners[2]);
        const Vec3 normal = Vec3Normalize(Vec3Cross(c - b, a - b));
        const f32 area = MeshTriangleArea(a, b, c);
        for (u32 k = 0; k < 3; ++k) {
            Vertex& vertex = m_vertices[corners[k]];
            Point& point = m_points[points[k]];
            vertex.triangles.push_back(t);
            point.quadric.AddPlane(normal, -Vec3Dot(normal, a), area, area);
            if (m_hasTexture)
                point.texCoords.Add(vertex.uv, area);
        }
    }
}

// Adds a plane to both ends of the edge that begins at corner `k`. The plane contains the edge and is perpendicular to
// the triangle. `factor` makes it more expensive to leave the plane, but doesn't change its weight in the average.
void MeshReducer::AddEdgePlane(const Triangle& triangle, u32 k, f32 factor) {
    const u16* corners = triangle.corners;
    const u16 edgeStart = corners[k], edgeEnd = corners[(k + 1) % 3];
    const Vec3 &a = GetPosition(corners[0]), &b = GetPosition(corners[1]), &c = GetPosition(corners[2]);
    const Vec3& start = GetPosition(edgeStart);
    const Vec3 surfaceNormal = Vec3Cross(c - b, a - b), edgeDirection = GetPosition(edgeEnd) - start;
    const Vec3 planeNormal = Vec3Normalize(Vec3Cross(surfaceNormal, edgeDirection));
    const f32 area = MeshTriangleArea(a, b, c);
    for (u16 vertex : {edgeStart, edgeEnd})
        GetPoint(vertex).quadric.AddPlane(planeNormal, -Vec3Dot(planeNormal, start), area * factor, area);
}

// At borders and seams, adds a plane that contains the edge and is perpendicular to the surface. Points then only move
// along the edge, because leaving the plane is expensive.
void MeshReducer::AddBorders(const MeshAdjacency& adjacency) {
    for (u32 t = 0; t < m_triangles.size(); ++t) {
        if (m_triangles[t].isRemoved)
            continue;
        for (u32 k = 0; k < 3; ++k) {
            // At a seam, there is a triangle on the other side, but it uses other vertices with the same positions.
            const s32 neighbour = adjacency.neighbours[t * 3 + k],
                      weldedNeighbour = adjacency.weldedNeighbours[t * 3 + k];
            const bool isBorder = weldedNeighbour == MeshAdjacency::NONE, isSeam = weldedNeighbour != neighbour;
            const f32 factor = (isBorder ? BORDER_WEIGHT : 0) + (isSeam ? SEAM_WEIGHT : 0);
            if (factor != 0)
                AddEdgePlane(m_triangles[t], k, factor);
        }
    }
}

bool MeshReducer::HasEdge(u16 a, u16 b) const {
    return std::ranges::any_of(m_vertices[a].triangles, [&](u32 t) { return m_triangles[t].HasCorner(b); });
}

// Returns how much the surface and its texture change if one vertex is moved to the other.
f32 MeshReducer::CalculateCost(u16 removedVertex, u16 keptVertex) {
    const Point &removed = GetPoint(removedVertex), &kept = GetPoint(keptVertex);
    if (removed.isLocked)
        return INFINITE_COST;
    Quadric quadric = removed.quadric;
    quadric += kept.quadric;
    TexCoordSum texCoords = removed.texCoords;
    texCoords += kept.texCoords;
    const f32 weight = quadric.weight + texCoords.weight;
    if (!(weight > 0))
        return 0;
    const f32 cost = (quadric.GetError(kept.position) * quadric.weight +
                      texCoords.GetError(m_vertices[keptVertex].uv) * texCoords.weight) /
                     weight;
    return cost >= 0 ? cost : INFINITE_COST;      // NaN if the file has invalid coordinates
}

f32 MeshReducer::CalculateTextureArea(const u16 (&corners)[3]) const {
    const Vec2 &a = m_vertices[corners[0]].uv, b = m_vertices[corners[1]].uv - a, c = m_vertices[corners[2]].uv - a;
    return std::fabs(b.x * c.y - b.y * c.x) / 2;
}

// Returns whether a triangle has been turned over, or has become too thin. The lengths of the normals are proportional
// to the area.
bool IsFlippedOrThin(const Vec3& oldNormal, const Vec3& newNormal) {
    return Vec3Length(newNormal) < TINY || Vec3Dot(newNormal, oldNormal) < TINY;
}

// Returns true if moving the vertex would turn a triangle over, make it too thin, or lose much of the texture.
bool MeshReducer::WouldDamageSurface(u16 removedVertex, u16 keptVertex) const {
    const auto getNormal = [&](const u16 (&corners)[3]) {
        const Vec3& origin = GetPosition(corners[0]);
        return Vec3Cross(GetPosition(corners[1]) - origin, GetPosition(corners[2]) - origin);
    };
    f32 oldTextureArea = 0, newTextureArea = 0;
    for (u32 t : m_vertices[removedVertex].triangles) {
        u16 corners[3];
        std::ranges::copy(m_triangles[t].corners, corners);
        const Vec3 oldNormal = getNormal(corners);
        oldTextureArea += CalculateTextureArea(corners);
        if (m_triangles[t].HasCorner(keptVertex))
            continue;                             // removed together with the edge
        std::ranges::replace(corners, removedVertex, keptVertex);
        if (IsFlippedOrThin(oldNormal, getNormal(corners)))
            return true;
        newTextureArea += CalculateTextureArea(corners);
    }
    constexpr f32 minKeptTexture = 0.6f;          // fraction of the area
    return newTextureArea < minKeptTexture * oldTextureArea;
}

void MeshReducer::UpdateEdge(u16 a, u16 b) {
    const f32 costWithoutA = CalculateCost(a, b), costWithoutB = CalculateCost(b, a);
    Edge edge = costWithoutA >= costWithoutB ? Edge{costWithoutB, b, a} : Edge{costWithoutA, a, b};
    const std::vector<u16>& movedVertices = GetPoint(edge.removedVertex).vertices;
    if (edge.cost < INFINITE_COST &&
        std::ranges::any_of(movedVertices, [&](u16 vertex) { return WouldDamageSurface(vertex, edge.keptVertex); }))
        edge.cost *= DAMAGE_FACTOR;
    SetEdge(MakeKey(a, b), edge);
}

void MeshReducer::SetEdge(EdgeKey key, const Edge& edge) {
    if (const auto previous = m_edges.find(key); previous != m_edges.end())
        m_queue.erase({previous->second.cost, key});
    m_edges[key] = edge;
    m_queue.emplace(edge.cost, key);
}

// Updates the cost of all edges at a vertex.
void MeshReducer::UpdateEdgesOf(u16 vertex) {
    std::vector<u16> neighbours;
    for (u32 t : m_vertices[vertex].triangles)
        for (u16 corner : m_triangles[t].corners)
            if (corner != vertex && std::ranges::find(neighbours, corner) == neighbours.end())
                neighbours.push_back(corner);
    for (u16 neighbour : neighbours)
        UpdateEdge(vertex, neighbour);
}

// If a texture seam runs along an edge, there is another edge in the same position. Both are collapsed together, so the
// more expensive one determines the cost.
f32 MeshReducer::GetCollapseCost(const Edge& edge) {
    f32 highestCost = edge.cost;
    for (u16 a : GetPoint(edge.removedVertex).vertices)
        for (u16 b : GetPoint(edge.keptVertex).vertices)
            if (const auto twin = m_edges.find(MakeKey(a, b)); twin != m_edges.end() && HasEdge(a, b))
                highestCost = std::max(highestCost, twin->second.cost);
    return highestCost;
}

// Merges the two points of the cheapest edge. The queue contains the cost of each edge alone, but GetCollapseCost can
// be higher, because other edges are collapsed together with it.
bool MeshReducer::Collapse(f32 maxCost) {
    while (!m_queue.empty() && m_queue.begin()->first < maxCost) {
        const EdgeKey key = m_queue.begin()->second;
        const Edge edge = m_edges[key];
        if (!HasEdge(edge.removedVertex, edge.keptVertex)) {    // its triangles have been removed
            m_queue.erase(m_queue.begin());
            m_edges.erase(key);
            continue;
        }
        const f32 collapseCost = GetCollapseCost(edge);
        if (collapseCost > edge.cost) {
            // Put the edge back into the queue with this cost, because others may be cheaper.
            SetEdge(key, {collapseCost, edge.removedVertex, edge.keptVertex});
            continue;
        }
        MergePoints(m_vertices[edge.removedVertex].point, m_vertices[edge.keptVertex].point);
        return true;
    }
    return false;
}

// Replaces a vertex in all of its triangles. The replacement belongs to `keptPoint`. Triangles that already have a
// corner there are removed, because they have no area any more.
void MeshReducer::MoveTriangles(u16 vertex, u16 replacement, u32 keptPoint) {
    const std::vector<u32> triangles = std::exchange(m_vertices[vertex].triangles, {});
    for (u32 t : triangles) {
        Triangle& triangle = m_triangles[t];
        const bool hasKeptPoint =
            std::ranges::any_of(triangle.corners, [&](u16 corner) { return m_vertices[corner].point == keptPoint; });
        if (hasKeptPoint) {
            triangle.isRemoved = true;
            for (u16 corner : triangle.corners)
                std::erase(m_vertices[corner].triangles, t);
            continue;
        }
        std::ranges::replace(triangle.corners, vertex, replacement);
        m_vertices[replacement].triangles.push_back(t);
    }
}

// Moves all vertices of a point to another one. Triangles that have both points disappear.
void MeshReducer::MergePoints(u32 removedPoint, u32 keptPoint) {
    Point &removed = m_points[removedPoint], &kept = m_points[keptPoint];
    // Replace each vertex with one that it shares an edge with. If there is none, use the one with the nearest texture
    // coordinates.
    std::vector<u16> replacements;
    for (u16 from : removed.vertices) {
        const auto getDistance = [&](u16 to) {
            return HasEdge(from, to) ? -1 : Vec2LengthSq(m_vertices[to].uv - m_vertices[from].uv);
        };
        replacements.push_back(*std::ranges::min_element(kept.vertices, {}, getDistance));
    }
    for (u32 i = 0; i < replacements.size(); ++i)
        MoveTriangles(removed.vertices[i], replacements[i], keptPoint);
    kept.quadric += removed.quadric;
    kept.texCoords += removed.texCoords;
    for (u16 vertex : kept.vertices)
        UpdateEdgesOf(vertex);
}

std::vector<u16> MeshReducer::GetIndices() const {
    std::vector<u16> indices;
    for (const Triangle& triangle : m_triangles)
        if (!triangle.isRemoved)
            indices.insert(indices.end(), std::begin(triangle.corners), std::end(triangle.corners));
    return indices;
}

}  // namespace

f32 MeshTriangleArea(const Vec3& a, const Vec3& b, const Vec3& c) {
    return Vec3Length(Vec3Cross(b - a, c - a)) / 2;
}

std::vector<u16> MeshReduceToError(const MeshView& mesh, std::span<const u16> locked, const MeshAdjacency& adjacency,
                                   f32 maxCost) {
    MeshReducer reducer(mesh, locked, adjacency);
    while (reducer.Collapse(maxCost)) {
    }
    return reducer.GetIndices();
}

std::vector<u16> MeshReduceToCount(const MeshView& mesh, std::span<const u16> locked, const MeshAdjacency& adjacency,
                                   u32 triangleCount) {
    MeshReducer reducer(mesh, locked, adjacency);
    const u32 initialCount = reducer.TriangleCount();
    // Most collapses remove two triangles.
    u32 remainingCollapses = initialCount > triangleCount ? (initialCount - triangleCount) / 2 : 0;
    while (remainingCollapses > 0 && reducer.Collapse(INFINITE_COST))
        --remainingCollapses;
    return reducer.GetIndices();
}
