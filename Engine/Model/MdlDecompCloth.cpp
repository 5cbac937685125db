#include "Base/rtl/Log.h"
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlDecomp.h"
#include "Engine/Model/MeshReduce.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <unordered_set>

// Packed files only contain the meshes of cloths. This file calculates the rest: springs along the edges, and a coarser
// mesh for cloths at a distance, with the position of every removed vertex on it.

namespace {

constexpr f32 WELD_DISTANCE = 0.1f;
constexpr u32 MAX_SPRINGS = 65535;
constexpr u64 MAX_COMPARISONS = 100'000'000;      // files that need more comparisons take too long to load

struct Edge { u16 first, second; };

// Collects edges, each only once, in the order in which they are added.
class EdgeSet {
public:
    void Add(u16 a, u16 b) {
        const Edge edge{std::min(a, b), std::max(a, b)};
        if (m_edgeKeys.insert(u32(edge.first) << 16 | edge.second).second)
            edges.push_back(edge);
    }
    std::vector<Edge> edges;

private:
    std::unordered_set<u32> m_edgeKeys;
};

// Groups of connected vertices. Each group is a tree: every vertex refers to its parent, and the root to itself.
class VertexGroups {
public:
    explicit VertexGroups(u32 vertexCount) : m_parents(vertexCount) {
        std::iota(m_parents.begin(), m_parents.end(), u16(0));
    }
    // Returns the same vertex for all members of a group.
    u16 FindRoot(u16 vertex) {
        while (m_parents[vertex] != vertex) {
            m_parents[vertex] = m_parents[m_parents[vertex]];   // shortens the path for later calls
            vertex = m_parents[vertex];
        }
        return vertex;
    }
    void Join(u16 a, u16 b) {
        const u16 rootA = FindRoot(a), rootB = FindRoot(b);
        m_parents[rootA] = rootB;
    }

private:
    std::vector<u16> m_parents;
};

class ClothExpander {
public:
    explicit ClothExpander(MsReader& in) : m_in(in) {}

    // Reads a packed cloth, and writes the expanded one. Returns false if the cloth is corrupt.
    bool Expand(MdlWriter& out) {
        if (!ReadRecord())
            return false;
        const bool hasMovingVertices = m_vertexCount != m_lockedCount;
        const bool mayReduce = hasMovingVertices && !(m_flags & MDL_CLOTH_FULL_ONLY);
        if (!mayReduce || !CreateReducedMesh()) {
            m_flags |= MDL_CLOTH_FULL_ONLY;
            m_reducedIndices.clear();
            m_refines.clear();
        }
        m_springs = CreateSprings(m_indices);
        if (!m_reducedIndices.empty())
            m_reducedSprings = CreateSprings(m_reducedIndices);
        if (m_springs.size() > MAX_SPRINGS || m_reducedSprings.size() > MAX_SPRINGS)
            return false;
        WriteRecord(out);
        return true;
    }

private:
    bool HasValidHeader(u32 indexCount) const {
        if (m_texSets < 1 || m_texSets > 4)
            return false;
        if (m_iterations < 1 || m_iterations > 31)
            return false;
        if (m_lockedCount > m_vertexCount || indexCount % 3 != 0)
            return false;
        const bool isDoubleSided = m_flags & MDL_CLOTH_DOUBLE_SIDED;
        return !isDoubleSided || m_vertexCount <= MDL_MAX_DOUBLE_SIDED_VERTICES;
    }

    // Returns false if the cloth is corrupt.
    bool ReadRecord() {
        const u32 groupCount = m_in.Get<u32>(), groupBoneCount = m_in.Get<u32>();
        m_material = m_in.Get<u32>();
        m_flags = m_in.Get<u8>();
        m_mass = m_in.Get<f32>();
        m_iterations = m_in.Get<u8>();
        m_bendSprings = m_in.Get<u8>();
        m_texSets = m_in.Get<u8>();
        m_vertexCount = m_in.Get<u16>();
        const u32 indexCount = m_in.Get<u32>();
        m_lockedCount = m_in.Get<u16>();
        const u32 colliderCount = m_in.Get<u8>(), weightCount = m_in.Get<u16>();
        if (!HasValidHeader(indexCount))
            return false;

        m_groupBoneCounts = m_in.GetMany<u32>(groupCount);
        m_groupBones = m_in.GetMany<u32>(groupBoneCount);
        m_matrices = m_in.GetMany<u32>(m_flags & MDL_CLOTH_BLENDED ? m_vertexCount : m_lockedCount);
        m_stride = u32(sizeof(Vec3) + m_texSets * sizeof(Vec2));
        m_vertices = m_in.GetMany<u8>(u64(m_vertexCount) * m_stride);
        m_indices = m_in.GetMany<u16>(indexCount);
        m_colliders = m_in.GetMany<MdlClothCollider>(colliderCount);
        return ReadWeights(weightCount) && !m_in.HasFailed() &&
               std::ranges::all_of(m_indices, [&](u16 index) { return index < m_vertexCount; }) &&
               std::ranges::all_of(m_colliders,
                                   [](const MdlClothCollider& c) { return c.kind <= MDL_LAST_COLLIDER_KIND; });
    }

    // Reads the weights of vertices. Those that aren't listed have the weight 0. Returns false if a vertex is invalid.
    bool ReadWeights(u32 count) {
        struct Weight { u8 vertex[2], weight; };  // three bytes without padding
        if (count || m_flags & MDL_CLOTH_BLENDED)
            m_weights.resize(m_vertexCount - m_lockedCount);
        for (const Weight& weight : m_in.GetMany<Weight>(count)) {
            const u32 vertex = u32(weight.vertex[0] | weight.vertex[1] << 8);
            if (vertex < m_lockedCount || vertex >= m_vertexCount)
                return false;
            m_weights[vertex - m_lockedCount] = f32(weight.weight) / 255;
        }
        return true;
    }

    MeshView GetMesh(const std::vector<u16>& indices) const {
        return {GR_FVF_POSITION | GR_FVF_TEX0 * ((1u << m_texSets) - 1), m_vertices, indices};
    }
    Vec3 GetPosition(u32 vertex) const {
        Vec3 position;
        std::memcpy(static_cast<void*>(&position), &m_vertices[size_t(vertex) * m_stride], sizeof(position));
        return position;
    }

    // ---- The coarser mesh ----

    // Returns false if the cloth can't be simplified.
    bool CreateReducedMesh() {
        std::vector<u16> locked(m_lockedCount);
        std::iota(locked.begin(), locked.end(), u16(0));
        const MeshView mesh = GetMesh(m_indices);
        const u32 halfOfTriangles = u32(m_indices.size() / 3 / 2);
        m_reducedIndices =
            MeshReduceToCount(mesh, locked, MeshReduceAdjBuild(mesh, WELD_DISTANCE), halfOfTriangles);
        if (m_reducedIndices.empty() || m_lockedCount == 0)
            return false;
        SortVertices();
        m_reducedCount = u16(*std::ranges::max_element(m_reducedIndices) + 1);
        const u64 comparisonCount =
            u64(m_vertexCount - m_reducedCount) * m_reducedIndices.size();      // in CreateRefines
        if (comparisonCount > MAX_COMPARISONS)
            return false;
        if (!HasAllLockedVertices() || !AreEdgesHeld())
            return false;
        return CreateRefines();
    }

    // Returns all vertices in their new order: first the locked ones, then the others of the coarser mesh, and then the
    // rest.
    std::vector<u16> ChooseVertexOrder() const {
        std::vector<u16> order;
        std::vector<bool> isAdded(m_vertexCount);
        const auto addVertex = [&](u16 vertex) {
            if (!isAdded[vertex])
                order.push_back(vertex);
            isAdded[vertex] = true;
        };
        for (u32 i = 0; i < m_lockedCount; ++i)
            addVertex(u16(i));
        std::ranges::for_each(m_reducedIndices, addVertex);
        std::ranges::for_each(m_indices, addVertex);
        for (u32 i = 0; i < m_vertexCount; ++i)
            addVertex(u16(i));
        return order;
    }

    // Sorts the vertices so that those of the coarser mesh come first. Locked vertices keep their indices.
    void SortVertices() {
        const std::vector<u16> order = ChooseVertexOrder();
        std::vector<u16> newIndices(m_vertexCount);
        for (u32 i = 0; i < m_vertexCount; ++i)
            newIndices[order[i]] = u16(i);
        for (std::vector<u16>* indices : {&m_reducedIndices, &m_indices})
            for (u16& index : *indices)
                index = newIndices[index];
        const std::vector<u8> vertices = m_vertices;
        const std::vector<u32> matrices = m_matrices;
        const std::vector<f32> weights = m_weights;
        for (u32 i = 0; i < m_vertexCount; ++i) {
            const u32 oldIndex = order[i];
            std::copy_n(&vertices[size_t(oldIndex) * m_stride], m_stride, &m_vertices[size_t(i) * m_stride]);
            // Without MDL_CLOTH_BLENDED, only the locked vertices have matrices, and sorting doesn't move them.
            const bool hasMatrixPerVertex = m_flags & MDL_CLOTH_BLENDED;
            if (hasMatrixPerVertex)
                m_matrices[i] = matrices[oldIndex];
            // `m_weights` has no entries for locked vertices.
            if (i >= m_lockedCount && !weights.empty())
                m_weights[i - m_lockedCount] = weights[oldIndex - m_lockedCount];
        }
    }

    // Returns whether the coarser mesh includes all locked vertices, which follow the model.
    bool HasAllLockedVertices() const {
        std::vector<bool> isUsed(m_reducedCount);
        for (u16 index : m_reducedIndices)
            isUsed[index] = true;
        for (u32 i = 0; i < m_lockedCount; ++i)
            if (i >= m_reducedCount || !isUsed[i])
                return false;
        return true;
    }

    // Returns whether all edges of the coarser mesh are connected to a locked vertex. Loose edges would fall off.
    bool AreEdgesHeld() const {
        EdgeSet edgeSet;
        for (size_t i = 0; i < m_reducedIndices.size(); i += 3)
            for (u32 k = 0; k < 3; ++k)
                edgeSet.Add(m_reducedIndices[i + k], m_reducedIndices[i + (k + 1) % 3]);
        VertexGroups groups(m_reducedCount);
        for (const Edge& edge : edgeSet.edges)
            groups.Join(edge.first, edge.second);

        std::vector<bool> isHeld(m_reducedCount); // for the root of each group: whether the group has a locked vertex
        for (u32 i = 0; i < m_lockedCount; ++i)
            isHeld[groups.FindRoot(u16(i))] = true;
        for (const Edge& edge : edgeSet.edges)
            if (!isHeld[groups.FindRoot(edge.first)]) {
                LogPrintf(LOG_ERROR, "Cloth edge (%u, %u) is not connected to a locked vertex.", edge.first,
                          edge.second);
                return false;
            }
        return true;
    }

    struct Projection {
        f32 weights[3];                           // of the triangle's corners; their sum is 1
        f32 distanceSq;                           // from the position; NaN if the triangle has no area
    };
    // Returns a point on the triangle that is close to the position. The weight of each corner is the area between the
    // position and the opposite edge, as a fraction of all three areas.
    Projection ProjectOnTriangle(const Vec3& position, const u16* triangle) const {
        const Vec3 a = GetPosition(triangle[0]), b = GetPosition(triangle[1]), c = GetPosition(triangle[2]);
        const f32 areas[] = {MeshTriangleArea(position, b, c), MeshTriangleArea(position, c, a),
                             MeshTriangleArea(position, a, b)};
        const f32 sum = areas[0] + areas[1] + areas[2];
        const f32 weights[] = {areas[0] / sum, areas[1] / sum, areas[2] / sum};
        const f32 distanceSq = Vec3LengthSq(a * weights[0] + b * weights[1] + c * weights[2] - position);
        return {{weights[0], weights[1], weights[2]}, distanceSq};
    }

    // Finds the nearest triangle of the coarser mesh for each removed vertex. Returns false if there is none, because
    // no triangle has an area.
    bool CreateRefines() {
        for (u32 vertex = m_reducedCount; vertex < m_vertexCount; ++vertex) {
            const Vec3 position = GetPosition(vertex);
            f32 nearestSq = std::numeric_limits<f32>::infinity();
            MdlClothRefine nearest{};
            for (size_t i = 0; i < m_reducedIndices.size(); i += 3) {
                const u16* triangle = &m_reducedIndices[i];
                const auto [weights, distanceSq] = ProjectOnTriangle(position, triangle);
                if (distanceSq < nearestSq) {
                    nearestSq = distanceSq;
                    nearest = {{weights[0], weights[1], weights[2]}, {triangle[0], triangle[1], triangle[2]}};
                }
            }
            if (std::isinf(nearestSq))
                return false;
            m_refines.push_back(nearest);
        }
        return true;
    }

    // ---- Springs ----

    // Returns the corner of a triangle that is opposite to the given edge.
    static u16 FindOppositeCorner(const u16* triangle, u16 edgeStart, u16 edgeEnd) {
        for (u32 i = 0; i < 2; ++i)
            if (triangle[i] != edgeStart && triangle[i] != edgeEnd)
                return triangle[i];
        return triangle[2];
    }

    // Adds a spring across each edge of a triangle, between the far corners of this triangle and its neighbour. It
    // keeps the two triangles from folding.
    static void AddBendSprings(const std::vector<u16>& indices, size_t firstIndex, const MeshAdjacency& adjacency,
                               EdgeSet& springs) {
        const u16* triangle = &indices[firstIndex];
        for (u32 k = 0; k < 3; ++k) {
            const u16 edgeStart = triangle[k], edgeEnd = triangle[(k + 1) % 3], farCorner = triangle[(k + 2) % 3];
            const s32 neighbour = adjacency.neighbours[firstIndex + k];
            if (neighbour == MeshAdjacency::NONE)
                continue;
            const u16 oppositeCorner = FindOppositeCorner(&indices[size_t(neighbour) * 3], edgeStart, edgeEnd);
            // If the far corners are the same vertex, the two triangles are the front and back of one surface.
            if (oppositeCorner != farCorner)
                springs.Add(oppositeCorner, farCorner);
        }
    }

    // Returns the edges of all triangles. If the cloth resists bending, also connects the far corners of neighbours.
    std::vector<Edge> CreateSprings(const std::vector<u16>& indices) const {
        EdgeSet edgeSet;
        const MeshAdjacency adjacency =
            m_bendSprings ? MeshReduceAdjBuild(GetMesh(indices), WELD_DISTANCE) : MeshAdjacency();
        for (size_t i = 0; i < indices.size(); i += 3) {
            for (u32 k = 0; k < 3; ++k)
                edgeSet.Add(indices[i + k], indices[i + (k + 1) % 3]);
            if (m_bendSprings)
                AddBendSprings(indices, i, adjacency, edgeSet);
        }
        std::erase_if(edgeSet.edges, [&](const Edge& edge) {
            const bool areBothLocked = edge.second < m_lockedCount;     // EdgeSet stores the lower index first
            const f32 length = Vec3Length(GetPosition(edge.first) - GetPosition(edge.second));
            return areBothLocked || !(length > MDL_MIN_SPRING_LENGTH) || !std::isfinite(length);
        });
        return edgeSet.edges;
    }

    // ---- The expanded record ----

    // Writes the fields in the order in which GeometryReader::ReadCloth reads them.
    void WriteRecord(MdlWriter& out) const {
        out.Put(u32(m_groupBoneCounts.size()));
        out.Put(u32(m_groupBones.size()));
        out.Put(m_material);
        out.Put(m_flags);
        out.Put(m_mass);
        out.Put(m_iterations);
        out.Put(m_bendSprings);
        out.Put(m_texSets);
        out.Put(m_vertexCount);
        out.Put(u32(m_indices.size()));
        out.Put(u32(m_lockedCount));
        out.Put(u32(m_colliders.size()));
        out.Put(u16(m_weights.size()));
        out.Put(u16(m_springs.size()));
        out.Put(u16(m_reducedSprings.size()));
        out.Put(m_reducedCount);
        out.Put(u32(m_reducedIndices.size()));

        out.PutMany(m_groupBoneCounts);
        out.PutMany(m_groupBones);
        out.PutMany(m_matrices);
        out.PutMany(m_vertices);
        out.PutMany(m_indices);
        out.PutMany(m_colliders);
        out.PutMany(m_weights);
        for (const std::vector<Edge>* springs : {&m_springs, &m_reducedSprings}) {
            out.PutMany(*springs);
            for (const Edge& edge : *springs)
                out.Put(Vec3Length(GetPosition(edge.first) - GetPosition(edge.second)));
        }
        out.PutMany(m_reducedIndices);
        for (const MdlClothRefine& refine : m_refines)
            out.Put(refine.weights);
        for (const MdlClothRefine& refine : m_refines)
            out.Put(refine.vertices);
    }

    MsReader& m_in;
    u32 m_material = 0, m_stride = 0;
    u8  m_flags = 0, m_iterations = 0, m_bendSprings = 0, m_texSets = 0;
    f32 m_mass = 0;
    u16 m_vertexCount = 0, m_lockedCount = 0, m_reducedCount = 0;
    std::vector<u32> m_groupBoneCounts, m_groupBones, m_matrices;
    std::vector<u8>  m_vertices;
    std::vector<u16> m_indices, m_reducedIndices;
    std::vector<MdlClothCollider> m_colliders;
    std::vector<f32> m_weights;                   // of the vertices that aren't locked
    std::vector<MdlClothRefine> m_refines;
    std::vector<Edge> m_springs, m_reducedSprings;
};

}  // namespace

bool MdlExpandCloths(MsReader& in, u32 count, MdlWriter& out) {
    for (u32 i = 0; i < count; ++i)
        if (!ClothExpander(in).Expand(out))
            return false;
    return count > 0 && in.BytesLeft() == 0;
}
