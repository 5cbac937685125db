#include "Base/rtl/Log.h"
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlDecomp.h"
#include "Engine/Model/MeshReduce.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <unordered_set>

// A cloth comes as a mesh. What holds it together is worked out here: springs along its edges, and a coarser mesh for
// the distance with the place of every left-out vertex on it.

namespace {

constexpr f32 WELD = 0.1f;
constexpr u32 MAX_SPRINGS = 65535;
constexpr u64 MAX_SEARCHES = 100'000'000;         // a file that wants more is not worth the wait

struct Spring { u16 first, second; };

// Edges in the order in which the triangles have them, each once
class EdgeList {
public:
    void Add(u16 a, u16 b) {
        const Spring edge{std::min(a, b), std::max(a, b)};
        if (m_known.insert(u32(edge.first) << 16 | edge.second).second)
            edges.push_back(edge);
    }
    std::vector<Spring> edges;

private:
    std::unordered_set<u32> m_known;
};

class Cloth {
public:
    explicit Cloth(MsReader& in) : m_in(in) {}

    bool Expand(MdlWriter& out) {
        if (!Read())
            return false;
        if (m_vertexCount == m_locked)
            m_flags |= MDL_CLOTH_FULL_ONLY;       // nothing of it moves
        if (!(m_flags & MDL_CLOTH_FULL_ONLY) && !MakeReduced()) {
            m_flags |= MDL_CLOTH_FULL_ONLY;
            m_reduced.clear();
            m_refines.clear();
        }
        m_springs = MakeSprings(m_indices);
        if (!m_reduced.empty())
            m_reducedSprings = MakeSprings(m_reduced);
        if (m_springs.size() > MAX_SPRINGS || m_reducedSprings.size() > MAX_SPRINGS)
            return false;
        Write(out);
        return true;
    }

private:
    bool Read() {
        const u32 groups = m_in.Get<u32>(), groupBones = m_in.Get<u32>();
        m_material = m_in.Get<u32>();
        m_flags = m_in.Get<u8>();
        m_mass = m_in.Get<f32>();
        m_iterations = m_in.Get<u8>();
        m_bendSprings = m_in.Get<u8>();
        m_texSets = m_in.Get<u8>();
        m_vertexCount = m_in.Get<u16>();
        const u32 indices = m_in.Get<u32>();
        m_locked = m_in.Get<u16>();
        const u32 colliders = m_in.Get<u8>(), weights = m_in.Get<u16>();
        if (m_texSets < 1 || m_texSets > 4 || m_iterations < 1 || m_iterations > 31 || m_locked > m_vertexCount ||
            indices % 3 || (m_flags & MDL_CLOTH_DOUBLE_SIDED && m_vertexCount > MDL_MAX_DOUBLE_SIDED_VERTICES))
            return false;

        m_groupBoneCounts = m_in.GetMany<u32>(groups);
        m_groupBones = m_in.GetMany<u32>(groupBones);
        m_matrices = m_in.GetMany<u32>(m_flags & MDL_CLOTH_BLENDED ? m_vertexCount : m_locked);
        m_stride = u32(sizeof(Vec3) + m_texSets * sizeof(Vec2));
        m_vertices = m_in.GetMany<u8>(u64(m_vertexCount) * m_stride);
        m_indices = m_in.GetMany<u16>(indices);
        m_colliders = m_in.GetMany<MdlClothCollider>(colliders);
        struct Weight { u8 vertex[2], weight; };
        if (weights || m_flags & MDL_CLOTH_BLENDED)
            m_weights.resize(m_vertexCount - m_locked);
        for (const Weight& w : m_in.GetMany<Weight>(weights)) {
            const u32 vertex = u32(w.vertex[0] | w.vertex[1] << 8);
            if (vertex < m_locked || vertex >= m_vertexCount)
                return false;
            m_weights[vertex - m_locked] = f32(w.weight) / 255;
        }
        return !m_in.HasFailed() && std::ranges::all_of(m_indices, [&](u16 index) { return index < m_vertexCount; }) &&
               std::ranges::all_of(m_colliders, [](const MdlClothCollider& c) { return c.kind <= 2; });
    }

    MeshView Mesh(const std::vector<u16>& indices) const {
        return {GR_FVF_POSITION | GR_FVF_TEX0 * ((1u << m_texSets) - 1), m_vertices, indices};
    }
    Vec3 At(u32 vertex) const {
        Vec3 p;
        std::memcpy(static_cast<void*>(&p), &m_vertices[size_t(vertex) * m_stride], sizeof(p));
        return p;
    }

    // ---- The coarser mesh ----

    bool MakeReduced() {
        std::vector<u16> locked(m_locked);
        std::iota(locked.begin(), locked.end(), u16(0));
        const MeshView mesh = Mesh(m_indices);
        m_reduced = MeshReduceToCount(mesh, locked, MeshReduceAdjBuild(mesh, WELD), u32(m_indices.size() / 6));
        if (m_reduced.empty() || m_locked == 0)
            return false;
        SortVertices();
        m_reducedCount = u16(*std::ranges::max_element(m_reduced) + 1);
        return u64(m_vertexCount - m_reducedCount) * m_reduced.size() <= MAX_SEARCHES && IsHeld() && MakeRefines();
    }

    // Those of the coarser mesh come first.
    void SortVertices() {
        constexpr u32 unknown = ~0u;
        std::vector<u32> places(m_vertexCount, unknown);
        std::vector<u16> order;
        auto place = [&](u16 vertex) {
            if (places[vertex] == unknown) {
                places[vertex] = u32(order.size());
                order.push_back(vertex);
            }
        };
        for (u32 i = 0; i < m_locked; ++i)
            place(u16(i));
        std::ranges::for_each(m_reduced, place);
        std::ranges::for_each(m_indices, place);
        for (u32 i = 0; i < m_vertexCount; ++i)
            place(u16(i));

        for (std::vector<u16>* indices : {&m_reduced, &m_indices})
            for (u16& index : *indices)
                index = u16(places[index]);
        const std::vector<u8> vertices = m_vertices;
        const std::vector<u32> matrices = m_matrices;
        const std::vector<f32> weights = m_weights;
        for (u32 i = 0; i < m_vertexCount; ++i) {
            std::copy_n(&vertices[size_t(order[i]) * m_stride], m_stride, &m_vertices[size_t(i) * m_stride]);
            if (m_flags & MDL_CLOTH_BLENDED)
                m_matrices[i] = matrices[order[i]];
            if (i >= m_locked && !weights.empty())
                m_weights[i - m_locked] = weights[order[i] - m_locked];
        }
    }

    // Whether all of it hangs from vertices that follow the model, and has those
    bool IsHeld() const {
        std::vector<u16> parents(m_reducedCount);
        std::iota(parents.begin(), parents.end(), u16(0));
        auto root = [&](u16 vertex) {
            while (parents[vertex] != vertex)
                vertex = parents[vertex] = parents[parents[vertex]];
            return vertex;
        };
        EdgeList list;
        for (size_t i = 0; i < m_reduced.size(); i += 3)
            for (u32 k = 0; k < 3; ++k)
                list.Add(m_reduced[i + k], m_reduced[i + (k + 1) % 3]);
        for (const Spring& edge : list.edges)
            parents[root(edge.first)] = root(edge.second);

        std::vector<bool> isUsed(m_reducedCount), isHeld(m_reducedCount);
        for (u16 index : m_reduced)
            isUsed[index] = true;
        for (u32 i = 0; i < m_locked; ++i) {
            if (i >= m_reducedCount || !isUsed[i])
                return false;
            isHeld[root(u16(i))] = true;
        }
        for (const Spring& edge : list.edges)
            if (!isHeld[root(edge.first)]) {
                LogPrintf(LOG_ERROR, "Cloth edge (%u, %u) is not connected to a locked vertex.", edge.first,
                          edge.second);
                return false;
            }
        return true;
    }

    // The nearest triangle of the coarser mesh, for each vertex that it leaves out
    bool MakeRefines() {
        for (u32 vertex = m_reducedCount; vertex < m_vertexCount; ++vertex) {
            const Vec3 p = At(vertex);
            f32 nearest = std::numeric_limits<f32>::infinity();
            MdlClothRefine best{};
            for (size_t i = 0; i < m_reduced.size(); i += 3) {
                const u16* t = &m_reduced[i];
                const Vec3 a = At(t[0]), b = At(t[1]), c = At(t[2]);
                const f32 areas[] = {MeshTriangleArea(p, b, c), MeshTriangleArea(p, c, a), MeshTriangleArea(p, a, b)};
                const f32 sum = areas[0] + areas[1] + areas[2];
                const f32 weights[] = {areas[0] / sum, areas[1] / sum, areas[2] / sum};
                const f32 distance = Vec3LengthSq(a * weights[0] + b * weights[1] + c * weights[2] - p);
                if (distance < nearest) {
                    nearest = distance;
                    best = {{weights[0], weights[1], weights[2]}, {t[0], t[1], t[2]}};
                }
            }
            if (std::isinf(nearest))
                return false;
            m_refines.push_back(best);
        }
        return true;
    }

    // ---- Springs ----

    std::vector<Spring> MakeSprings(const std::vector<u16>& indices) const {
        EdgeList list;
        const MeshAdjacency adjacency = m_bendSprings ? MeshReduceAdjBuild(Mesh(indices), WELD) : MeshAdjacency();
        for (size_t i = 0; i < indices.size(); i += 3) {
            const u16* t = &indices[i];
            for (u32 k = 0; k < 3; ++k)
                list.Add(t[k], t[(k + 1) % 3]);
            // One across each edge keeps the two triangles from folding.
            for (u32 k = 0; k < 3 && m_bendSprings; ++k) {
                const s32 other = adjacency.neighbours[i + k];
                if (other == MeshAdjacency::NONE)
                    continue;
                const u16* o = &indices[size_t(other) * 3];
                const u16* tip = std::find_if(o, o + 2, [&](u16 v) { return v != t[k] && v != t[(k + 1) % 3]; });
                if (*tip != t[(k + 2) % 3])
                    list.Add(*tip, t[(k + 2) % 3]);
            }
        }
        std::erase_if(list.edges, [&](const Spring& s) {
            const f32 length = Vec3Length(At(s.first) - At(s.second));
            return s.second < m_locked || !(length > MDL_MIN_SPRING_LENGTH) || !std::isfinite(length);
        });
        return list.edges;
    }

    // ---- The record ----

    void Write(MdlWriter& out) const {
        for (u32 value : {u32(m_groupBoneCounts.size()), u32(m_groupBones.size()), m_material})
            out.Put(value);
        out.Put(m_flags);
        out.Put(m_mass);
        for (u8 value : {m_iterations, m_bendSprings, m_texSets})
            out.Put(value);
        out.Put(m_vertexCount);
        for (u32 value : {u32(m_indices.size()), u32(m_locked), u32(m_colliders.size())})
            out.Put(value);
        for (size_t value : {m_weights.size(), m_springs.size(), m_reducedSprings.size(), size_t(m_reducedCount)})
            out.Put(u16(value));
        out.Put(u32(m_reduced.size()));

        out.PutMany(m_groupBoneCounts);
        out.PutMany(m_groupBones);
        out.PutMany(m_matrices);
        out.PutMany(m_vertices);
        out.PutMany(m_indices);
        out.PutMany(m_colliders);
        out.PutMany(m_weights);
        for (const std::vector<Spring>* springs : {&m_springs, &m_reducedSprings}) {
            out.PutMany(*springs);
            for (const Spring& s : *springs)
                out.Put(Vec3Length(At(s.first) - At(s.second)));
        }
        out.PutMany(m_reduced);
        for (const MdlClothRefine& refine : m_refines)
            out.Put(refine.weights);
        for (const MdlClothRefine& refine : m_refines)
            out.Put(refine.vertices);
    }

    MsReader& m_in;
    u32 m_material = 0, m_stride = 0;
    u8  m_flags = 0, m_iterations = 0, m_bendSprings = 0, m_texSets = 0;
    f32 m_mass = 0;
    u16 m_vertexCount = 0, m_locked = 0, m_reducedCount = 0;
    std::vector<u32> m_groupBoneCounts, m_groupBones, m_matrices;
    std::vector<u8>  m_vertices;
    std::vector<u16> m_indices, m_reduced;
    std::vector<MdlClothCollider> m_colliders;
    std::vector<f32> m_weights;                   // of the vertices that move
    std::vector<MdlClothRefine> m_refines;
    std::vector<Spring> m_springs, m_reducedSprings;
};

}  // namespace

bool MdlExpandCloths(MsReader& in, u32 count, MdlWriter& out) {
    for (u32 i = 0; i < count; ++i)
        if (!Cloth(in).Expand(out))
            return false;
    return count > 0 && in.BytesLeft() == 0;
}
