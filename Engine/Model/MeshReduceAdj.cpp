#include "Engine/Model/MeshReduceAdj.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

namespace {

// Places are found by the sum of their coordinates, in cells ten times as large as the tolerance.
class Welder {
public:
    explicit Welder(f32 tolerance) : m_tolerance(tolerance) {}

    u32 Add(u16 vertex, const Vec3& p) {
        constexpr f32 limit = 1e9f;
        const f32 sum = (p.z + p.y + p.x) / (10 * m_tolerance);
        const s32 own = sum > -limit ? s32(std::min(sum, limit)) : 0;
        for (s32 cell = own - 1; cell <= own + 1; ++cell)
            if (const auto found = m_cells.find(cell); found != m_cells.end())
                for (u32 place : found->second)
                    if (Vec3LengthSq(m_positions[place] - p) <= m_tolerance * m_tolerance) {
                        vertices[place].push_back(vertex);
                        return place;
                    }
        const u32 place = u32(m_positions.size());
        m_positions.push_back(p);
        vertices.push_back({vertex});
        m_cells[own].push_back(place);
        return place;
    }

    std::vector<std::vector<u16>> vertices;       // at each place

private:
    const f32 m_tolerance;
    std::vector<Vec3> m_positions;
    std::unordered_map<s32, std::vector<u32>> m_cells;
};

// Edges by the order of their ends. The first triangle that has one keeps it.
std::vector<s32> FindNeighbours(const std::vector<u32>& corners) {
    auto key = [](u64 from, u64 to) { return from << 32 | to; };
    auto next = [&](size_t i) { return corners[i % 3 == 2 ? i - 2 : i + 1]; };
    std::unordered_map<u64, s32> edges;
    for (size_t i = 0; i < corners.size(); ++i)
        edges.try_emplace(key(corners[i], next(i)), s32(i / 3));
    std::vector<s32> neighbours;
    for (size_t i = 0; i < corners.size(); ++i) {
        const auto other = edges.find(key(next(i), corners[i]));
        neighbours.push_back(other != edges.end() ? other->second : MeshAdjacency::NONE);
    }
    return neighbours;
}

}  // namespace

Vec3 MeshView::Position(u32 vertex) const {
    Vec3 p;
    std::memcpy(static_cast<void*>(&p), &vertices[size_t(vertex) * GrFvfGetVertexSize(format)], sizeof(p));
    return p;
}

MeshAdjacency MeshReduceAdjBuild(const MeshView& mesh, f32 tolerance) {
    ASSERT(mesh.indices.size() % 3 == 0);
    Welder welder(tolerance);
    std::vector<u32> places;
    for (u32 i = 0; i < mesh.VertexCount(); ++i)
        places.push_back(welder.Add(u16(i), mesh.Position(i)));

    MeshAdjacency out;
    std::vector<u32> corners(mesh.indices.begin(), mesh.indices.end());
    out.neighbours = FindNeighbours(corners);
    for (u32& corner : corners)
        corner = places[corner];
    out.weldedNeighbours = FindNeighbours(corners);
    for (std::vector<u16>& vertices : welder.vertices)
        if (vertices.size() > 1)
            out.groups.push_back(std::move(vertices));
    return out;
}
