#include "Engine/Model/MeshReduce.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <set>
#include <unordered_map>
#include <utility>

namespace {

constexpr f32 NEVER = std::numeric_limits<f32>::infinity();
constexpr f32 BORDER_WEIGHT = 100, SEAM_WEIGHT = 100;           // hold open edges and texture seams in their place
constexpr f32 FOLDED = 4;                         // how much more a collapse costs that turns a triangle over
constexpr f32 TINY = 0.001f;

// How far a point is from the planes that were added up, in the mean
struct Quadric {
    f32 aa = 0, ab = 0, ac = 0, ad = 0, bb = 0, bc = 0, bd = 0, cc = 0, cd = 0, dd = 0, weight = 0;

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
    f32 Error(const Vec3& p) const {
        const f32 sum = aa * p.x * p.x + bb * p.y * p.y + cc * p.z * p.z + dd +
                        2 * (ab * p.x * p.y + ac * p.x * p.z + bc * p.y * p.z + ad * p.x + bd * p.y + cd * p.z);
        return weight > 0 ? std::sqrt(std::fabs(sum) / weight) : 0;
    }
};

// The same for texture coordinates
struct Moments {
    f32 weight = 0, u = 0, v = 0, squares = 0;

    Moments& operator+=(const Moments& m) {
        weight += m.weight, u += m.u, v += m.v, squares += m.squares;
        return *this;
    }
    f32 Error(const Vec2& uv) const {
        if (weight <= 0)
            return 0;
        const f32 sum = Vec2LengthSq(uv) * weight - 2 * (uv.x * u + uv.y * v) + squares;
        return std::sqrt(std::sqrt(std::max(sum, 0.0f) / weight) * weight * 1.4142135f * 0.15915494f);
    }
};

class MeshReducer {
public:
    MeshReducer(const MeshView& mesh, std::span<const u16> locked, const MeshAdjacency& adjacency);

    // Collapses the cheapest edge that costs less. False when there is none.
    bool Collapse(f32 maxCost);
    u32  TriangleCount() const { return u32(m_triangles.size()); }
    std::vector<u16> Result() const;

private:
    // The vertices at one place move together, whatever their texture coordinates are.
    struct Place {
        Vec3     position;
        Quadric  quadric;
        Moments  moments;
        std::vector<u16> vertices;
        bool     isLocked = false;
    };
    struct Vertex {
        u32  place;
        Vec2 uv;
        std::vector<u32> triangles;
    };
    struct Triangle {
        u16  corners[3];
        bool isGone = false;

        bool Has(u16 vertex) const { return std::ranges::find(corners, vertex) != std::end(corners); }
    };
    struct Edge { f32 cost; u16 removed, kept; };
    using EdgeKey = u32;
    static EdgeKey KeyOf(u16 a, u16 b) { return u32(std::max(a, b)) << 16 | std::min(a, b); }

    const Vec3& At(u16 vertex) const { return m_places[m_vertices[vertex].place].position; }
    Place& PlaceOf(u16 vertex) { return m_places[m_vertices[vertex].place]; }
    void AddTriangles(const MeshView& mesh);
    void AddBorders(const MeshAdjacency& adjacency);
    bool HasEdge(u16 a, u16 b) const;
    f32  CostOf(u16 removed, u16 kept);
    bool IsFolding(u16 removed, u16 kept) const;
    f32  TextureArea(const u16 (&corners)[3]) const;
    void Measure(u16 a, u16 b);
    void SetCost(EdgeKey key, const Edge& edge);
    void MeasureAround(u16 vertex);
    void Merge(u32 removed, u32 kept);

    const bool m_hasTexture;
    std::vector<Vertex> m_vertices;
    std::vector<Place> m_places;
    std::vector<Triangle> m_triangles;
    std::unordered_map<EdgeKey, Edge> m_edges;
    std::set<std::pair<f32, EdgeKey>> m_queue;    // may hold edges that went with their last triangle
};

MeshReducer::MeshReducer(const MeshView& mesh, std::span<const u16> locked, const MeshAdjacency& adjacency)
    : m_hasTexture(mesh.format & GR_FVF_TEX0) {
    const u32 stride = GrFvfGetVertexSize(mesh.format), uvOffset = GrFvfGetVertexSize(mesh.format & 0xFF);
    constexpr u32 noPlace = ~0u;
    for (u32 i = 0; i < mesh.VertexCount(); ++i) {
        Vertex& vertex = m_vertices.emplace_back(Vertex{noPlace, {}, {}});
        if (m_hasTexture)
            std::memcpy(static_cast<void*>(&vertex.uv), &mesh.vertices[size_t(i) * stride + uvOffset], sizeof(Vec2));
    }
    auto addPlace = [&](std::vector<u16> vertices) {
        for (u16 vertex : vertices)
            m_vertices[vertex].place = u32(m_places.size());
        m_places.push_back({mesh.Position(vertices[0]), {}, {}, std::move(vertices)});
    };
    for (const std::vector<u16>& group : adjacency.groups)
        addPlace(group);
    for (u32 i = 0; i < m_vertices.size(); ++i)
        if (m_vertices[i].place == noPlace)
            addPlace({u16(i)});
    for (u16 vertex : locked)
        PlaceOf(vertex).isLocked = true;

    AddTriangles(mesh);
    AddBorders(adjacency);
    for (const Triangle& t : m_triangles)
        for (u32 k = 0; k < 3 && !t.isGone; ++k)
            if (const u16 a = t.corners[k], b = t.corners[(k + 1) % 3]; !m_edges.contains(KeyOf(a, b)))
                Measure(a, b);
}

void MeshReducer::AddTriangles(const MeshView& mesh) {
    for (u32 t = 0; t < mesh.indices.size() / 3; ++t) {
        const u16* i = &mesh.indices[t * 3];
        const u32 places[3] = {m_vertices[i[0]].place, m_vertices[i[1]].place, m_vertices[i[2]].place};
        Triangle& triangle = m_triangles.emplace_back(Triangle{{i[0], i[1], i[2]}});
        if (places[0] == places[1] || places[1] == places[2] || places[2] == places[0]) {
            triangle.isGone = true;               // nobody sees it
            continue;
        }
        const Vec3 &p0 = At(i[0]), &p1 = At(i[1]), &p2 = At(i[2]);
        const Vec3 n = Vec3Normalize(Vec3Cross(p2 - p1, p0 - p1));
        const f32 area = MeshTriangleArea(p0, p1, p2);
        for (u32 k = 0; k < 3; ++k) {
            m_vertices[i[k]].triangles.push_back(t);
            m_places[places[k]].quadric.AddPlane(n, -Vec3Dot(n, p0), area, area);
            const Vec2& uv = m_vertices[i[k]].uv;
            if (m_hasTexture)
                m_places[places[k]].moments += {area, area * uv.x, area * uv.y, area * Vec2LengthSq(uv)};
        }
    }
}

// A plane upright on the surface keeps what moves along the edge from costing anything.
void MeshReducer::AddBorders(const MeshAdjacency& adjacency) {
    for (u32 t = 0; t < m_triangles.size(); ++t)
        for (u32 k = 0; k < 3 && !m_triangles[t].isGone; ++k) {
            const s32 welded = adjacency.weldedNeighbours[t * 3 + k];
            const f32 factor = (welded == MeshAdjacency::NONE ? BORDER_WEIGHT : 0) +
                               (welded != adjacency.neighbours[t * 3 + k] ? SEAM_WEIGHT : 0);
            if (factor == 0)
                continue;
            const u16* i = m_triangles[t].corners;
            const Vec3 &p0 = At(i[0]), &p1 = At(i[1]), &p2 = At(i[2]), &a = At(i[k]), &b = At(i[(k + 1) % 3]);
            const Vec3 n = Vec3Normalize(Vec3Cross(Vec3Cross(p2 - p1, p0 - p1), b - a));
            const f32 area = MeshTriangleArea(p0, p1, p2);
            for (u16 vertex : {i[k], i[(k + 1) % 3]})
                PlaceOf(vertex).quadric.AddPlane(n, -Vec3Dot(n, a), area * factor, area);
        }
}

bool MeshReducer::HasEdge(u16 a, u16 b) const {
    return std::ranges::any_of(m_vertices[a].triangles, [&](u32 t) { return m_triangles[t].Has(b); });
}

f32 MeshReducer::CostOf(u16 removed, u16 kept) {
    const Place &from = PlaceOf(removed), &to = PlaceOf(kept);
    if (from.isLocked)
        return NEVER;
    Quadric quadric = from.quadric;
    quadric += to.quadric;
    Moments moments = from.moments;
    moments += to.moments;
    const f32 weight = quadric.weight + moments.weight;
    if (!(weight > 0))
        return 0;
    const f32 cost =
        (quadric.Error(to.position) * quadric.weight + moments.Error(m_vertices[kept].uv) * moments.weight) / weight;
    return cost >= 0 ? cost : NEVER;              // not a number: the file's coordinates are none
}

f32 MeshReducer::TextureArea(const u16 (&corners)[3]) const {
    const Vec2 &a = m_vertices[corners[0]].uv, b = m_vertices[corners[1]].uv - a, c = m_vertices[corners[2]].uv - a;
    return std::fabs(b.x * c.y - b.y * c.x) / 2;
}

bool MeshReducer::IsFolding(u16 removed, u16 kept) const {
    auto normal = [&](const u16 (&c)[3]) { return Vec3Cross(At(c[1]) - At(c[0]), At(c[2]) - At(c[0])); };
    f32 size = 0, oldTexture = 0, newTexture = 0;
    for (u32 t : m_vertices[removed].triangles) {
        u16 corners[3];
        std::ranges::copy(m_triangles[t].corners, corners);
        const Vec3 before = normal(corners);
        size += Vec3Length(before);
        oldTexture += TextureArea(corners);
        if (m_triangles[t].Has(kept))
            continue;                             // goes with the edge
        std::ranges::replace(corners, removed, kept);
        const Vec3 after = normal(corners);
        if ((Vec3Length(after) < TINY && size >= TINY) || Vec3Dot(after, before) < TINY)
            return true;
        newTexture += TextureArea(corners);
    }
    return newTexture < 0.6f * oldTexture;
}

void MeshReducer::Measure(u16 a, u16 b) {
    const f32 withoutA = CostOf(a, b), withoutB = CostOf(b, a);
    Edge edge = withoutA >= withoutB ? Edge{withoutB, b, a} : Edge{withoutA, a, b};
    const auto& moved = PlaceOf(edge.removed).vertices;
    if (edge.cost < NEVER && std::ranges::any_of(moved, [&](u16 vertex) { return IsFolding(vertex, edge.kept); }))
        edge.cost *= FOLDED;
    SetCost(KeyOf(a, b), edge);
}

void MeshReducer::SetCost(EdgeKey key, const Edge& edge) {
    if (const auto known = m_edges.find(key); known != m_edges.end())
        m_queue.erase({known->second.cost, key});
    m_edges[key] = edge;
    m_queue.emplace(edge.cost, key);
}

void MeshReducer::MeasureAround(u16 vertex) {
    std::vector<u16> others;
    for (u32 t : m_vertices[vertex].triangles)
        for (u16 other : m_triangles[t].corners)
            if (other != vertex && std::ranges::find(others, other) == others.end())
                others.push_back(other);
    for (u16 other : others)
        Measure(vertex, other);
}

bool MeshReducer::Collapse(f32 maxCost) {
    while (!m_queue.empty() && m_queue.begin()->first < maxCost) {
        const auto [cost, key] = *m_queue.begin();
        const Edge edge = m_edges[key];
        if (!HasEdge(edge.removed, edge.kept)) {
            m_queue.erase(m_queue.begin());
            m_edges.erase(key);
            continue;
        }
        // Where a seam runs along the edge, both sides go together, at the price of the dearer one.
        f32 dearest = cost;
        for (u16 a : PlaceOf(edge.removed).vertices)
            for (u16 b : PlaceOf(edge.kept).vertices)
                if (const auto twin = m_edges.find(KeyOf(a, b)); twin != m_edges.end() && HasEdge(a, b))
                    dearest = std::max(dearest, twin->second.cost);
        if (dearest > cost) {
            SetCost(key, {dearest, edge.removed, edge.kept});
            continue;
        }
        Merge(m_vertices[edge.removed].place, m_vertices[edge.kept].place);
        return true;
    }
    return false;
}

void MeshReducer::Merge(u32 removedPlace, u32 keptPlace) {
    Place &removed = m_places[removedPlace], &kept = m_places[keptPlace];
    // Each vertex takes the place of the one it had an edge to, else of the one whose texture coordinates are nearest.
    std::vector<u16> targets;
    for (u16 from : removed.vertices) {
        auto distance = [&](u16 to) {
            return HasEdge(from, to) ? -1 : Vec2LengthSq(m_vertices[to].uv - m_vertices[from].uv);
        };
        targets.push_back(*std::ranges::min_element(kept.vertices, {}, distance));
    }
    for (u32 i = 0; i < targets.size(); ++i)
        for (u32 t : std::exchange(m_vertices[removed.vertices[i]].triangles, {})) {
            Triangle& triangle = m_triangles[t];
            const bool isOnEdge = std::ranges::any_of(triangle.corners, [&](u16 corner) {
                return m_vertices[corner].place == keptPlace;
            });
            if (isOnEdge) {
                triangle.isGone = true;
                for (u16 corner : triangle.corners)
                    std::erase(m_vertices[corner].triangles, t);
                continue;
            }
            std::ranges::replace(triangle.corners, removed.vertices[i], targets[i]);
            m_vertices[targets[i]].triangles.push_back(t);
        }
    kept.quadric += removed.quadric;
    kept.moments += removed.moments;
    for (u16 vertex : kept.vertices)
        MeasureAround(vertex);
}

std::vector<u16> MeshReducer::Result() const {
    std::vector<u16> indices;
    for (const Triangle& t : m_triangles)
        if (!t.isGone)
            indices.insert(indices.end(), std::begin(t.corners), std::end(t.corners));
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
    return reducer.Result();
}

std::vector<u16> MeshReduceToCount(const MeshView& mesh, std::span<const u16> locked, const MeshAdjacency& adjacency,
                                   u32 triangles) {
    MeshReducer reducer(mesh, locked, adjacency);
    // Most collapses take two triangles with them.
    const u32 count = reducer.TriangleCount();
    for (u32 left = count > triangles ? (count - triangles) / 2 : 0; left > 0 && reducer.Collapse(NEVER); --left) {
    }
    return reducer.Result();
}
