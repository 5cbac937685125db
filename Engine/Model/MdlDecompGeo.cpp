#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlDecomp.h"
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlFvf.h"
#include "Engine/Model/MeshReduce.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr f32 WELD = 0.1f;
constexpr u32 MAX_VERTICES = 65536, MAX_TEX_SETS = 8, MAX_REDUCED = 65534;
constexpr f32 WORTHWHILE = 0.9f;                  // a level with more indices than that is not kept

struct PackedGeoset {
    u32 flags;
    u16 material, unused6;
    u32 indices, vertices, texSets, groups, groupBones, seams;
};
static_assert(sizeof(PackedGeoset) == 32);
enum : u32 {
    GEOSET_NO_SECOND = 0x2,                       // levels of detail
    GEOSET_NO_THIRD = 0x4,
    GEOSET_TANGENTS = 0x8,
    GEOSET_BINORMALS = 0x10,
    GEOSET_DETAIL = 0x20,
};

struct PackedVector { u16 x, y; };                // the lowest bits of y; its highest is the sign of z
Vec3 Unpack(const PackedVector& packed) {
    const f32 x = f32(packed.x) * (2 / 65535.0f) - 1, y = f32(packed.y & 0x7FFF) * (2 / 32767.0f) - 1;
    const f32 z = std::sqrt(1 - std::min(x * x + y * y, 1.0f));
    return {x, y, packed.y & 0x8000 ? -z : z};
}
std::vector<Vec3> Unpack(const std::vector<PackedVector>& packed) {
    std::vector<Vec3> out;
    for (const PackedVector& v : packed)
        out.push_back(Unpack(v));
    return out;
}

// Whole numbers that hold for a run of values, each of which adds a fraction
class Runs {
public:
    Runs(std::vector<u16> lengths, std::vector<s16> bases)
        : m_lengths(std::move(lengths)), m_bases(std::move(bases)) {}
    bool IsOver() const { return m_run >= m_bases.size(); }
    f32 Next(u16 fraction) {
        const f32 value = f32(m_bases[m_run]) + f32(fraction) / 65535.0f;
        if (++m_used == m_lengths[m_run]) {
            m_used = 0;
            ++m_run;
        }
        return value;
    }

private:
    const std::vector<u16> m_lengths;
    const std::vector<s16> m_bases;
    u32 m_run = 0, m_used = 0;
};

class Expander {
public:
    Expander(std::span<const u8> packed, MdlWriter& out) : m_in(packed), m_out(out) {}

    bool Run() {
        const auto head = m_in.Take(MDL_PACKED_GEOMETRY_HEADER);
        if (m_in.HasFailed())
            return false;
        std::memcpy(&m_head, head.data(), head.size());
        const size_t start = m_out.Size();
        m_out.Put(m_head);

        constexpr struct { u32 flag; bool (Expander::*expand)(); } SECTIONS[] = {
            {MDL_SECTION_LIGHTS, &Expander::Lights},
            {MDL_SECTION_LIGHT_ANIMATIONS, &Expander::LightAnimations},
            {0, &Expander::Materials},
            {0, &Expander::Programs},
            {MDL_SECTION_CLOTHS, &Expander::Cloths},
            {MDL_SECTION_LIGHTNING, &Expander::Lightning},
            {MDL_SECTION_GEOSETS, &Expander::Geosets},
            {MDL_SECTION_COLLISION, &Expander::CollisionMeshes},
            {MDL_SECTION_SECOND_MESHES, &Expander::SecondMeshes},
            {MDL_SECTION_STREAKS, &Expander::Streaks},
            {MDL_SECTION_VIS_GROUPS, &Expander::VisGroups},
            {MDL_SECTION_PARTICLES, &Expander::Particles},
        };
        for (const auto& section : SECTIONS)
            if (!section.flag || m_head.sections & section.flag)
                if (!(this->*section.expand)() || m_in.HasFailed())
                    return false;
        m_out.Replace(start, m_head);
        return m_in.BytesLeft() == 0;
    }

private:
    void Copy(u64 size) { m_out.PutBytes(m_in.Take(size)); }
    u32 CopyWord() {
        const u32 value = m_in.Get<u32>();
        m_out.Put(value);
        return value;
    }
    // Records of changing size; `copy` takes one of them.
    template <typename Count, typename CopyRecord>
    bool CopyMany(Count& countOut, CopyRecord copy) {
        const u32 count = m_in.Get<u32>();
        for (u32 i = 0; i < count && !m_in.HasFailed(); ++i)
            copy();
        countOut = Count(count);
        return countOut == count;
    }

    bool Lights() {
        constexpr u32 record = 28;
        const u32 count = m_in.Get<u32>();
        Copy(u64(count) * record);
        m_head.lights = u8(count);
        return count <= MDL_MAX_LIGHTS;
    }

    bool LightAnimations() {
        return CopyMany(m_head.lightAnimations, [&] {
            Copy(8);
            const u64 colors = CopyWord(), intensities = CopyWord(), starts = CopyWord(), ends = CopyWord();
            Copy(7 * colors + 8 * (intensities + starts + ends));
        });
    }

    bool Materials() {
        if (m_head.materials == 255 || m_head.stages > MDL_MAX_STAGE_COUNT || m_head.blitLayout > MDL_MAX_BLIT_LAYOUT)
            return false;
        Copy(8 * m_head.materials + m_head.stages * (m_head.blitLayout ? 10 : 9));
        return true;
    }

    bool Programs() {
        if (m_head.programs == 255 || m_head.constants > 255 || m_head.params > 255)
            return false;
        Copy(9 * m_head.programs + m_head.programStages * (m_head.blitLayout ? 4 : 3) + 8 * m_head.constants);
        for (u32 i = 0; i < m_head.constants && !m_in.HasFailed(); ++i) {
            const std::string name = m_in.GetText();
            m_out.PutBytes({reinterpret_cast<const u8*>(name.c_str()), name.size() + 1});
        }
        Copy(8 * m_head.params);
        return true;
    }

    bool Cloths() {
        const size_t sizeAt = m_out.Size();
        const u32 size = CopyWord(), count = CopyWord();
        MsReader cloths(m_in.Take(size));
        const size_t start = m_out.Size();
        if (m_in.HasFailed() || !MdlExpandCloths(cloths, count, m_out))
            return false;
        m_out.Replace(sizeAt, u32(m_out.Size() - start));
        return true;
    }

    bool Lightning() {
        const u64 count = m_in.Get<u32>(), sources = m_in.Get<u32>(), targets = m_in.Get<u32>();
        Copy(count * 48 + sources * 24 + targets * 16);
        m_head.lightning = u16(count);
        return count && sources && targets && count == m_head.lightning;
    }

    bool CollisionMeshes() {
        return CopyMany(m_head.collisionMeshes, [&] { CopyMesh(); });
    }
    bool SecondMeshes() {
        return CopyMany(m_head.secondMeshes, [&] {
            Copy(4);
            CopyMesh();
        });
    }
    void CopyMesh() {
        const u64 indices = CopyWord(), vertices = CopyWord();
        Copy(indices * sizeof(u16) + vertices * sizeof(Vec3));
        if (!indices || !vertices)
            m_in.Fail();
    }

    bool Streaks() {
        const u64 streaks = m_in.Get<u32>(), segments = m_in.Get<u32>();
        Copy(streaks * 16 + segments * 84);
        m_head.streaks = u8(streaks);
        m_head.streakSegments = u8(segments);
        return streaks >= 1 && streaks <= 32 && segments >= 1 && segments <= 255;
    }

    bool VisGroups() {
        return CopyMany(m_head.visGroups, [&] { Copy(u64(CopyWord()) * 8); });
    }

    bool Particles() {
        m_head.particleBytes = m_in.Get<u32>();
        m_head.emitters = m_in.Get<u32>();
        m_head.sources = m_in.Get<u32>();
        m_head.planes = m_in.Get<u32>();
        Copy(m_head.particleBytes);
        return m_head.emitters && m_head.sources;
    }

    // ---- Geosets ----

    bool Geosets() {
        m_head.geosets = m_in.Get<u32>();
        for (u32 i = 0; i < m_head.geosets && m_head.geosets <= MDL_MAX_GEOSETS; ++i)
            if (!Geoset())
                return false;
        return m_head.geosets <= MDL_MAX_GEOSETS;
    }

    bool Geoset() {
        const auto g = m_in.Get<PackedGeoset>();
        if (!g.indices || !g.vertices || g.vertices > MAX_VERTICES || g.texSets > MAX_TEX_SETS || g.indices % 3)
            return false;
        const std::vector<u16> indices = m_in.GetMany<u16>(g.indices);
        const std::vector<Vec3> positions = m_in.GetMany<Vec3>(g.vertices);
        const auto packedNormals = m_in.GetMany<PackedVector>(g.vertices);
        const auto packedTangents = m_in.GetMany<PackedVector>(g.flags & GEOSET_TANGENTS ? g.vertices : 0);
        const auto packedBinormals = m_in.GetMany<PackedVector>(g.flags & GEOSET_BINORMALS ? g.vertices : 0);
        std::vector<Vec2> texCoords;
        if (!ReadTexCoords(g.vertices * g.texSets, texCoords))
            return false;
        const std::vector<u16> groupRuns = m_in.GetMany<u16>(g.groups);
        const std::vector<u8> boneCounts = m_in.GetMany<u8>(g.groups), bones = m_in.GetMany<u8>(g.groupBones);
        const auto seams = m_in.GetMany<MdlSeam>(g.seams);
        auto isVertex = [&](u32 index) { return index < g.vertices; };
        if (m_in.HasFailed() || !std::ranges::all_of(indices, isVertex) ||
            !std::ranges::all_of(seams, isVertex, &MdlSeam::vertex))
            return false;

        const MdlFvfWord word = MdlFvfBuild(true, g.flags & GEOSET_TANGENTS, g.flags & GEOSET_BINORMALS,
                                            m_head.sections & MDL_SECTION_GROUPS || g.groups > 1, g.texSets);
        const FvfWord format = MdlFvfToRenderer(word);
        const std::vector<Vec3> normals = Unpack(packedNormals), tangents = Unpack(packedTangents),
                                binormals = Unpack(packedBinormals);
        std::vector<u8> vertices(size_t(g.vertices) * GrFvfGetVertexSize(format));
        MdlFvfWriteVertices(vertices.data(), format, g.vertices,
                            {positions, normals, tangents, binormals, texCoords, groupRuns});

        std::optional<std::vector<u16>> levels[2];          // none: as the level before
        Reduce({format, vertices, indices}, seams, g.flags, levels);
        const u32 second = levels[0] ? u32(levels[0]->size()) : g.indices;
        const u32 third = levels[1] ? u32(levels[1]->size()) : second;
        m_out.Put(g.material);
        m_out.Put(u16(g.flags & GEOSET_DETAIL ? 1 : 0));
        for (u32 value : {g.indices, second, third, g.vertices, word, g.groups, g.groupBones, g.seams})
            m_out.Put(value);
        m_out.PutMany(indices);
        if (second != g.indices)
            m_out.PutMany(*levels[0]);
        if (third != second)
            m_out.PutMany(*levels[1]);
        m_out.PutMany(vertices);
        m_out.PutMany(std::vector<u32>(boneCounts.begin(), boneCounts.end()));
        m_out.PutMany(std::vector<u32>(bones.begin(), bones.end()));
        m_out.PutMany(seams);
        return true;
    }

    bool ReadTexCoords(u32 count, std::vector<Vec2>& out) {
        const u32 uRuns = m_in.Get<u16>(), vRuns = m_in.Get<u16>();
        std::vector<u16> uLengths = m_in.GetMany<u16>(uRuns), vLengths = m_in.GetMany<u16>(vRuns);
        std::vector<s16> uBases = m_in.GetMany<s16>(uRuns), vBases = m_in.GetMany<s16>(vRuns);
        if (m_in.HasFailed())
            return false;
        Runs u(std::move(uLengths), std::move(uBases)), v(std::move(vLengths), std::move(vBases));
        struct Fractions { u16 u, v; };
        for (const Fractions& f : m_in.GetMany<Fractions>(count)) {
            if (u.IsOver() || v.IsOver())
                return false;
            const f32 x = u.Next(f.u);
            out.push_back({x, v.Next(f.v)});
        }
        return out.size() == count;
    }

    // The vertices where parts meet have to stay.
    void Reduce(const MeshView& mesh, const std::vector<MdlSeam>& seams, u32 flags,
                std::optional<std::vector<u16>> (&levels)[2]) {
        const f32 costs[] = {flags & GEOSET_NO_SECOND ? 0 : m_head.reduction[0],
                             flags & GEOSET_NO_THIRD ? 0 : m_head.reduction[1]};
        if (!(costs[0] > 0) && !(costs[1] > 0))
            return;
        const MeshAdjacency adjacency = MeshReduceAdjBuild(mesh, WELD);
        std::vector<u16> locked;
        for (const MdlSeam& seam : seams)
            locked.push_back(u16(seam.vertex));
        for (u32 i = 0; i < 2; ++i) {
            if (!(costs[i] > 0))
                continue;
            std::vector<u16> reduced = MeshReduceToError(mesh, locked, adjacency, costs[i]);
            if (reduced.size() <= MAX_REDUCED && f32(reduced.size()) < WORTHWHILE * f32(mesh.indices.size()))
                levels[i] = std::move(reduced);
        }
    }

    MsReader m_in;
    MdlWriter& m_out;
    MdlGeometryHeader m_head{};
};

}  // namespace

bool MdlExpandGeometry(std::span<const u8> packed, MdlWriter& out) { return Expander(packed, out).Run(); }
