#include "Engine/Model/MeshReduceAdj.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <unordered_map>

namespace {

// Finds vertices with the same position. To speed up the search, positions are grouped into cells by the sum of their
// coordinates: positions that are close to each other have similar sums. Each cell is ten times as wide as the
// tolerance, so only three cells have to be searched.
class Welder {
public:
    explicit Welder(f32 tolerance) : m_tolerance(tolerance) {}

    // Returns the index of the vertex's position. Vertices with the same position get the same index.
    u32 Add(u16 vertex, const Vec3& position) {
        const s32 vertexCell = GetCell(position);               // cells are slices, so each has only two neighbours
        for (s32 cell = vertexCell - 1; cell <= vertexCell + 1; ++cell)
            if (const auto index = Find(position, cell)) {
                vertices[*index].push_back(vertex);
                return *index;
            }
        const u32 index = u32(m_positions.size());
        m_positions.push_back(position);
        vertices.push_back({vertex});
        m_cells[vertexCell].push_back(index);
        return index;
    }

    std::vector<std::vector<u16>> vertices;       // for each position

private:
    s32 GetCell(const Vec3& position) const {
        constexpr f32 maxSum = 1e9f;
        const f32 sum = (position.z + position.y + position.x) / (10 * m_tolerance);
        return sum > -maxSum ? s32(std::min(sum, maxSum)) : 0;
    }

    // Returns the index of this position, or nothing if the cell doesn't contain it. Positions within the tolerance are
    // the same.
    std::optional<u32> Find(const Vec3& position, s32 cell) const {
        const auto found = m_cells.find(cell);
        if (found == m_cells.end())
            return std::nullopt;
        for (u32 index : found->second)
            if (Vec3LengthSq(m_positions[index] - position) <= m_tolerance * m_tolerance)
                return index;
        return std::nullopt;
    }

    const f32 m_tolerance;
    std::vector<Vec3> m_positions;
    std::unordered_map<s32, std::vector<u32>> m_cells;          // indices in m_positions
};

// Returns the triangle on the other side of each edge. Neighbours have the same edge in the opposite direction. If
// several triangles have an edge in the same direction, only the first one is found.
std::vector<s32> FindNeighbours(const std::vector<u32>& corners) {
    const auto makeKey = [](u64 from, u64 to) { return from << 32 | to; };
    const auto nextCorner = [&](size_t i) { return corners[i % 3 == 2 ? i - 2 : i + 1]; };
    std::unordered_map<u64, s32> edges;
    for (size_t i = 0; i < corners.size(); ++i)
        edges.try_emplace(makeKey(corners[i], nextCorner(i)), s32(i / 3));
    std::vector<s32> neighbours;
    for (size_t i = 0; i < corners.size(); ++i) {
        const auto neighbour = edges.find(makeKey(nextCorner(i), corners[i]));
        neighbours.push_back(neighbour != edges.end() ? neighbour->second : MeshAdjacency::NONE);
    }
    return neighbours;
}

}  // namespace

Vec3 MeshView::Position(u32 vertex) const {
    Vec3 position;
    const size_t offset = size_t(vertex) * GrFvfGetVertexSize(format);
    std::memcpy(static_cast<void*>(&position), &vertices[offset], sizeof(position));
    return position;
}

MeshAdjacency MeshReduceAdjBuild(const MeshView& mesh, f32 tolerance) {
    ASSERT(mesh.indices.size() % 3 == 0);
    Welder welder(tolerance);
    std::vector<u32> positionIndices;
    for (u32 i = 0; i < mesh.VertexCount(); ++i)
        positionIndices.push_back(welder.Add(u16(i), mesh.Position(i)));

    MeshAdjacency out;
    const std::vector<u32> corners(mesh.indices.begin(), mesh.indices.end());
    out.neighbours = FindNeighbours(corners);
    std::vector<u32> weldedCorners;               // positions instead of vertices
    for (u32 corner : corners)
        weldedCorners.push_back(positionIndices[corner]);
    out.weldedNeighbours = FindNeighbours(weldedCorners);
    for (std::vector<u16>& vertices : welder.vertices)
        if (vertices.size() > 1)
            out.groups.push_back(std::move(vertices));
    return out;
}
