#include "Engine/Graphics/GrStage.h"
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlFvf.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Model/MdlTranslate.h"
#include "Engine/Services/MsReader.h"

#include <algorithm>
#include <cmath>
#include <numeric>

// Chunk 4000, everything of a model that is drawn: MdlGeometryHeader, then the sections in the order in which
// MdlReadGeometry reads them, back to back up to the chunk's end. Most lists are stored as one array for each field.

namespace {

constexpr u32 MAX_VIS_GROUPS = 32, BAD_KIND = 8;

template <typename T>
void ReadKeys(MsReader& in, u32 count, MdlTrack<T>& track) {
    for (f32 seconds : in.GetMany<f32>(count)) {
        const f32 ticks = seconds * MDL_TICKS_PER_SECOND;
        track.times.push_back(std::fabs(ticks) < 2e9f ? s32(ticks) : 0);
    }
    track.values = in.GetMany<T>(count);
}

u64 Sum(const std::vector<u32>& counts) { return std::accumulate(counts.begin(), counts.end(), u64(0)); }

bool AreTriangles(const std::vector<u16>& indices, u32 vertexCount) {
    return indices.size() % 3 == 0 &&
           std::all_of(indices.begin(), indices.end(), [&](u16 index) { return index < vertexCount; });
}

class Loader {
public:
    Loader(std::span<const u8> chunk, MdlGeometryContent& out) : m_in(chunk), m_out(out) {}

    MdlResult Run() {
        if (m_in.BytesLeft() == 0)
            return MDL_OK;
        if (m_in.BytesLeft() < sizeof(MdlGeometryHeader))
            return m_in.BytesLeft() < 4 || m_in.Get<u32>() != MDL_FORMAT_VERSION ? MDL_BAD_VERSION : MDL_BAD_HEADER;
        m_head = m_in.Get<MdlGeometryHeader>();
        if (m_head.version != MDL_FORMAT_VERSION)
            return MDL_BAD_VERSION;
        m_out.signature = m_head.signature;
        m_out.visSignature = m_head.visSignature;
        m_out.classFlags = m_head.classFlags;
        m_out.hasBlitIds = m_head.blitLayout != 0;

        constexpr struct { bool (Loader::*read)(); MdlResult failure; } sections[] = {
            {&Loader::Lights, MDL_BAD_LIGHTS},        {&Loader::LightAnimations, MDL_BAD_LIGHTS},
            {&Loader::Materials, MDL_BAD_MATERIALS},  {&Loader::Programs, MDL_BAD_MATERIALS},
            {&Loader::Cloths, MDL_BAD_CLOTHS},        {&Loader::Lightning, MDL_BAD_LIGHTNING},
            {&Loader::Geosets, MDL_BAD_GEOSETS},      {&Loader::CollisionMeshes, MDL_BAD_GEOSETS},
            {&Loader::SecondMeshes, MDL_BAD_GEOSETS}, {&Loader::Streaks, MDL_BAD_STREAKS},
            {&Loader::VisGroups, MDL_BAD_VIS_TARGETS}, {&Loader::Particles, MDL_BAD_PARTICLES},
        };
        for (const auto& section : sections)
            if (!(this->*section.read)() || m_in.HasFailed())
                return section.failure;
        if (m_in.BytesLeft())
            return MDL_BAD_END;

        if (!m_out.emitters.empty() || !m_out.cloths.empty() || !m_out.lightning.empty())
            m_out.flags |= MDL_GEO_ANIMATED;
        if (m_out.classFlags & 0x1000)
            m_out.flags |= MDL_GEO_SWAYS;
        if (m_out.classFlags & 0x8000)
            m_out.flags |= MDL_GEO_IDENTITY_TRANSFORM;
        if (m_out.classFlags & 0x10000)
            m_out.flags |= MDL_GEO_REMAP_TRANSFORM;
        return MDL_OK;
    }

private:
    bool Lights() {
        m_out.lights = m_in.GetMany<MdlLight>(m_head.lights);
        return m_head.lights <= MDL_MAX_LIGHTS;
    }

    bool LightAnimations() {
        for (u32 i = 0; i < m_head.lightAnimations && !m_in.HasFailed(); ++i) {
            MdlLightAnimation& a = m_out.lightAnimations.emplace_back();
            a.light = m_in.Get<u32>();
            m_in.Skip(4);
            u32 keys[4];
            for (u32& count : keys)
                count = m_in.Get<u32>();
            ReadKeys(m_in, keys[0], a.color);
            ReadKeys(m_in, keys[1], a.intensity);
            ReadKeys(m_in, keys[2], a.rangeStart);
            ReadKeys(m_in, keys[3], a.rangeEnd);
            if (a.light == 0 || a.light > m_out.lights.size())
                return false;
        }
        return true;
    }

    bool Materials() {
        if (m_head.materials == 255 || m_head.stages > MDL_MAX_STAGE_COUNT || m_head.blitLayout > MDL_MAX_BLIT_LAYOUT)
            return false;
        u32 stages = 0;
        for (u32 i = 0; i < m_head.materials; ++i) {
            MdlMaterial& m = m_out.materials.emplace_back();
            const u8 flags = m_in.Get<u8>();
            m.flags = MdlTranslateMaterialFlags(flags);
            m.subFlags = MdlTranslateMaterialSubFlags(flags);
            m.sortOrder = MdlTranslateSortOrder(m_in.Get<u8>());
            m.colorTrackId = m_in.Get<u32>();
            m.kind = m_in.Get<u8>();
            m.firstStage = stages;
            m.stageCount = m_in.Get<u8>();
            stages += m.stageCount;
            if (m.kind == BAD_KIND)
                return false;
        }
        if (stages != m_head.stages)
            return false;

        const auto flags = m_in.GetMany<u16>(stages);
        const auto texArrays = m_in.GetMany<s8>(stages);
        const auto texAnims = m_in.GetMany<u32>(stages);
        const auto ops = m_in.GetMany<u8>(stages);
        const auto textures = m_in.GetMany<u8>(stages);
        const auto blits = ReadBlits(stages);
        if (m_in.HasFailed())
            return false;
        for (u32 i = 0; i < stages; ++i) {
            MdlStage& stage = m_out.stages.emplace_back();
            stage.flags = MdlTranslateStageFlags(flags[i]);
            stage.texArray = texArrays[i];
            stage.texAnimId = texAnims[i];
            stage.op = MdlTranslateOp(ops[i]);
            stage.texture = textures[i];
            stage.blitId = BlitId(blits[i], textures[i]);
            if ((stage.texture & MDL_TEXTURE_INDEX) >= m_out.textureNames.size() &&
                !(stage.flags & GR_LAYER_COLOR_ONLY))
                return false;
            if (stage.texArray < GR_TEXARRAY_CAMERA_REFLECTION)
                return false;
            // Camera vectors run from -1 to 1 and need a transform, an animated one or the remap.
            if (stage.texArray < 0 && stage.texAnimId && !(stage.flags & GR_LAYER_TRANSFORMED))
                return false;
            if (stage.texArray < 0 && !stage.texAnimId) {
                stage.flags |= GR_LAYER_TRANSFORMED;
                m_out.flags |= MDL_GEO_REMAP_TRANSFORM;
            }
        }
        for (MdlMaterial& m : m_out.materials)
            for (u32 i = 0; i < m.stageCount; ++i)
                if (m_out.stages[m.firstStage + i].flags & (GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA))
                    m.subFlags |= MDL_MAT_EFFECT_COLOR;
        return true;
    }

    std::vector<u8> ReadBlits(u32 stages) {
        return m_head.blitLayout ? m_in.GetMany<u8>(stages) : std::vector<u8>(stages);
    }

    static u32 BlitId(u8 blit, u8 texture) {
        constexpr u32 environment = 5;            // slot 4 takes only cubes
        if ((blit & MDL_BLIT_SLOT) == environment && !(texture & MDL_TEXTURE_CUBE))
            return MDL_BLIT_NONE;
        return MdlTranslateBlit(blit);
    }

    bool Programs() {
        u32 stages = 0, constants = 0, params = 0;
        for (u32 i = 0; i < m_head.programs; ++i) {
            MdlProgram& p = m_out.programs.emplace_back();
            const u8 flags = m_in.Get<u8>();
            p.flags = MdlTranslateMaterialFlags(flags);
            p.subFlags = MdlTranslateMaterialSubFlags(flags) | MDL_MAT_EFFECT_COLOR;
            p.name = m_in.Get<u8>();
            p.colorTrackId = m_in.Get<u32>();
            p.firstStage = std::exchange(stages, stages + (p.stageCount = m_in.Get<u8>()));
            p.firstConstant = std::exchange(constants, constants + (p.constantCount = m_in.Get<u8>()));
            p.firstParam = std::exchange(params, params + (p.paramCount = m_in.Get<u8>()));
            if (p.name >= m_out.programNames.size())
                return false;
        }
        if (stages != m_head.programStages || constants != m_head.constants || params != m_head.params)
            return false;

        const auto flags = m_in.GetMany<u16>(stages);
        const auto textures = m_in.GetMany<u8>(stages);
        const auto blits = ReadBlits(stages);
        if (m_in.HasFailed())
            return false;
        for (u32 i = 0; i < stages; ++i)
            m_out.programStages.push_back({MdlTranslateStageFlags(flags[i] & 0xFF), textures[i],
                                           BlitId(blits[i], textures[i])});

        const auto constantFlags = m_in.GetMany<u32>(constants);
        const auto trackIds = m_in.GetMany<u32>(constants);
        for (u32 i = 0; i < constants && !m_in.HasFailed(); ++i)
            m_out.constants.push_back({constantFlags[i], trackIds[i], 0, m_in.GetText(), 0});

        const auto texAnims = m_in.GetMany<u32>(params);
        const auto remaps = m_in.GetMany<u32>(params);
        for (u32 i = 0; i < params && !m_in.HasFailed(); ++i) {
            m_out.params.push_back({texAnims[i], 0, remaps[i]});
            if (!remaps[i])
                m_out.flags |= MDL_GEO_IDENTITY_TRANSFORM;
        }
        return true;
    }

    bool Cloths() {
        if (!(m_head.sections & MDL_SECTION_CLOTHS))
            return true;
        m_in.Skip(4);                             // size of the section
        const u32 count = m_in.Get<u32>();
        for (u32 i = 0; i < count && !m_in.HasFailed(); ++i)
            if (!Cloth(m_out.cloths.emplace_back()))
                return false;
        return count != 0;
    }

    bool Cloth(MdlCloth& c) {
        const u32 groups = m_in.Get<u32>(), groupBones = m_in.Get<u32>();
        c.material = m_in.Get<u32>();
        c.flags = m_in.Get<u8>();
        c.mass = m_in.Get<f32>();
        c.iterations = m_in.Get<u8>();
        c.bendSprings = m_in.Get<u8>();
        c.texSets = m_in.Get<u8>();
        c.vertexCount = m_in.Get<u16>();
        const u32 indices = m_in.Get<u32>();
        c.lockedCount = m_in.Get<u32>();
        const u32 colliders = m_in.Get<u32>(), weights = m_in.Get<u16>();
        const u32 springs = m_in.Get<u16>(), reducedSprings = m_in.Get<u16>();
        c.reducedCount = m_in.Get<u16>();
        const u32 reducedIndices = m_in.Get<u32>();

        c.groupBoneCounts = m_in.GetMany<u32>(groups);
        c.groupBones = m_in.GetMany<u32>(groupBones);
        c.matrices = m_in.GetMany<u32>(c.flags & MDL_CLOTH_BLENDED ? c.vertexCount : c.lockedCount);
        c.vertices = m_in.GetMany<u8>(u64(c.vertexCount) * (sizeof(Vec3) + c.texSets * sizeof(Vec2)));
        c.indices = m_in.GetMany<u16>(indices);
        c.colliders = m_in.GetMany<MdlClothCollider>(colliders);
        c.weights = m_in.GetMany<f32>(weights);
        const bool hasReduced = !(c.flags & MDL_CLOTH_FULL_ONLY);
        const u32 detail = std::max(c.vertexCount, c.reducedCount) - c.reducedCount;
        bool isGood = Springs(c.springs, springs, c.vertexCount);
        isGood = Springs(c.reducedSprings, reducedSprings, c.reducedCount) && isGood;
        c.reducedIndices = m_in.GetMany<u16>(reducedIndices);
        if (hasReduced) {
            const auto refineWeights = m_in.GetMany<f32>(u64(detail) * 3);
            const auto refineVertices = m_in.GetMany<u16>(u64(detail) * 3);
            for (size_t i = 0; i < refineVertices.size(); i += 3) {
                const f32* w = &refineWeights[i];
                const u16* v = &refineVertices[i];
                c.refines.push_back({{w[0], w[1], w[2]}, {v[0], v[1], v[2]}});
                isGood = isGood && std::max({v[0], v[1], v[2]}) < c.reducedCount;
            }
        }
        if (m_in.HasFailed() || !isGood)
            return false;

        if (!(c.mass > 0))
            c.mass = 1;
        UseBones(c.groupBones);
        for (const MdlClothCollider& collider : c.colliders)
            UseBone(collider.bone);
        return groups > 0 && Sum(c.groupBoneCounts) == groupBones && !c.matrices.empty() &&
               std::count(c.groupBoneCounts.begin(), c.groupBoneCounts.end(), 0u) == 0 &&
               std::all_of(c.matrices.begin(), c.matrices.end(), [&](u32 group) { return group < groups; }) &&
               c.texSets >= 1 && c.texSets <= 4 && c.iterations >= 1 && c.iterations <= 31 &&
               c.lockedCount <= c.vertexCount && c.reducedCount <= c.vertexCount &&
               (!hasReduced || c.lockedCount <= c.reducedCount) &&
               !(c.flags & MDL_CLOTH_DOUBLE_SIDED && c.vertexCount > MDL_MAX_DOUBLE_SIDED_VERTICES) &&
               AreTriangles(c.indices, c.vertexCount) && AreTriangles(c.reducedIndices, c.reducedCount) &&
               (!(c.flags & MDL_CLOTH_BLENDED) || c.weights.size() == c.vertexCount - c.lockedCount) &&
               std::all_of(c.colliders.begin(), c.colliders.end(),
                           [](const MdlClothCollider& collider) { return collider.kind <= 2; });
    }

    // Pairs first, then the lengths. What could not hold two particles apart is left out.
    bool Springs(std::vector<MdlClothSpring>& out, u32 count, u32 vertexCount) {
        const auto pairs = m_in.GetMany<u16>(u64(count) * 2);
        const auto lengths = m_in.GetMany<f32>(count);
        for (u32 i = 0; i < lengths.size(); ++i) {
            const u16 first = pairs[2 * i], second = pairs[2 * i + 1];
            if (first >= vertexCount || second >= vertexCount)
                return false;
            if (lengths[i] > MDL_MIN_SPRING_LENGTH && std::isfinite(lengths[i]))
                out.push_back({first, second, lengths[i]});
        }
        return true;
    }

    bool Lightning() {
        if (!(m_head.sections & MDL_SECTION_LIGHTNING))
            return true;
        m_out.lightning = m_in.GetMany<MdlLightning>(m_head.lightning);
        u64 sources = 0, targets = 0;
        for (const MdlLightning& l : m_out.lightning) {
            sources += l.sourceCount;
            targets += l.targetCount;
        }
        m_out.lightningSources = m_in.GetMany<MdlLightningSource>(sources);
        m_out.lightningTargets = m_in.GetMany<MdlLightningTarget>(targets);
        m_out.flags |= MDL_GEO_ROOT_SLOT;
        return sources && targets;
    }

    bool Geosets() {
        for (u32 i = 0; i < m_head.geosets && !m_in.HasFailed(); ++i)
            if (!Geoset(m_out.geosets.emplace_back()))
                return false;
        return m_head.geosets <= MDL_MAX_GEOSETS;
    }

    bool Geoset(MdlGeoset& g) {
        g.material = m_in.Get<u16>();
        g.isDetail = m_in.Get<u16>() == 1;
        u32 indexCounts[3];
        for (u32& count : indexCounts)
            count = m_in.Get<u32>();
        g.vertexCount = m_in.Get<u32>();
        g.format = MdlFvfToRenderer(m_in.Get<u32>());
        const u32 groups = m_in.Get<u32>(), groupBones = m_in.Get<u32>(), seams = m_in.Get<u32>();
        if (!indexCounts[0] || !g.vertexCount || !groups || !groupBones || !(g.format & GR_FVF_POSITION))
            return false;

        g.indices = m_in.GetMany<u16>(indexCounts[0]);
        for (u32 level = 1; level < 3; ++level)
            if (indexCounts[level] != indexCounts[level - 1])
                g.reduced[level - 1] = m_in.GetMany<u16>(indexCounts[level]);
        const u32 stride = GrFvfGetVertexSize(g.format);
        g.vertices = m_in.GetMany<u8>(u64(g.vertexCount) * stride);
        g.groupBoneCounts = m_in.GetMany<u32>(groups);
        g.groupBones = m_in.GetMany<u32>(groupBones);
        g.seams = m_in.GetMany<MdlSeam>(seams);
        if (m_in.HasFailed())
            return false;

        UseBones(g.groupBones);
        if (g.format & GR_FVF_BLEND_INDEX)
            for (u32 i = 0; i < g.vertexCount; ++i) {
                u32 group;
                std::memcpy(&group, &g.vertices[size_t(i) * stride + sizeof(Vec3)], sizeof(group));
                if (group >= groups)
                    return false;
            }
        return Sum(g.groupBoneCounts) == groupBones && g.material < m_out.MaterialCount() &&
               std::count(g.groupBoneCounts.begin(), g.groupBoneCounts.end(), 0u) == 0 &&
               AreTriangles(g.indices, g.vertexCount) && AreTriangles(g.LevelIndices(1), g.vertexCount) &&
               AreTriangles(g.LevelIndices(2), g.vertexCount);
    }

    void UseBones(const std::vector<u32>& bones) {
        for (u32 bone : bones)
            UseBone(bone);
    }
    void UseBone(u32 bone) {
        if (bone == MDL_NO_BONE)
            m_out.flags |= MDL_GEO_ROOT_SLOT;
        else
            m_out.neededBoneCount = std::max(m_out.neededBoneCount, bone + 1);
    }

    bool CollisionMeshes() {
        for (u32 i = 0; i < m_head.collisionMeshes && !m_in.HasFailed(); ++i) {
            MdlCollisionMesh& mesh = m_out.collisionMeshes.emplace_back();
            const u32 indices = m_in.Get<u32>(), vertices = m_in.Get<u32>();
            mesh.indices = m_in.GetMany<u16>(indices);
            mesh.positions = m_in.GetMany<Vec3>(vertices);
            if (!indices || !vertices || !AreTriangles(mesh.indices, vertices))
                return false;
        }
        return true;
    }

    // Nothing here uses them.
    bool SecondMeshes() {
        for (u32 i = 0; i < m_head.secondMeshes && !m_in.HasFailed(); ++i) {
            m_in.Skip(4);
            const u32 indices = m_in.Get<u32>(), vertices = m_in.Get<u32>();
            m_in.Skip(u64(indices) * sizeof(u16) + u64(vertices) * sizeof(Vec3));
        }
        return true;
    }

    bool Streaks() {
        if (!m_head.streaks)
            return true;
        m_out.streaks = m_in.GetMany<MdlStreak>(m_head.streaks);
        m_out.streakSegments = m_in.GetMany<MdlStreakSegment>(m_head.streakSegments);
        for (MdlStreak& streak : m_out.streaks) {
            UseBone(streak.bone);
            if (streak.material >= m_out.MaterialCount())
                streak.material = 0;
        }
        return m_out.MaterialCount() > 0 && std::all_of(m_out.streakSegments.begin(), m_out.streakSegments.end(),
                           [&](const MdlStreakSegment& segment) { return segment.streak < m_out.streaks.size(); });
    }

    bool VisGroups() {
        for (u32 i = 0; i < m_head.visGroups && !m_in.HasFailed(); ++i)
            m_out.visTargets.push_back(m_in.GetMany<MdlTarget>(m_in.Get<u32>()));
        return m_head.visGroups <= MAX_VIS_GROUPS;
    }

    bool Particles() {
        if (m_head.particleBytes) {
            MsReader all = std::exchange(m_in, MsReader());
            m_in = MsReader(all.Take(m_head.particleBytes));
            const bool isGood = !all.HasFailed() && ReadParticles();
            m_in = all;
            if (!isGood)
                return false;
        }
        return TargetsExist();
    }

    bool ReadParticles() {
        m_out.emitters = m_in.GetMany<MdlEmitter>(m_head.emitters);
        auto sources = m_in.GetMany<MdlEmitterSource>(m_head.sources);
        for (MdlEmitterSource& source : sources)
            source.location &= 0xFF;
        const auto planes = m_in.GetMany<Plane>(m_head.planes);
        const auto responses = m_in.GetMany<u32>(m_head.planes);
        // Some files have them behind the responses.
        const auto dampings = m_in.GetMany<f32>(m_in.BytesLeft() ? m_head.planes : 0);
        if (m_in.HasFailed() || m_in.BytesLeft() || m_out.emitters.empty() || sources.empty())
            return false;
        for (u32 i = 0; i < planes.size(); ++i)
            m_out.planes.push_back({planes[i].normal, planes[i].distance, responses[i] <= 3 ? responses[i] : 0,
                                    dampings.empty() ? 0 : dampings[i]});

        u64 sourceSum = 0, planeSum = 0;
        for (const MdlEmitter& e : m_out.emitters) {
            UseBone(e.bone);
            sourceSum += e.sourceCount;
            planeSum += e.planeCount;
            if (!MarkEmitterMaterial(e.material))
                return false;
        }
        if (sourceSum != sources.size() || planeSum != m_out.planes.size())
            return false;

        // The skeleton places them in the order of their locations.
        std::vector<u32> owners, order(sources.size());
        for (u32 i = 0; i < m_out.emitters.size(); ++i)
            owners.insert(owners.end(), m_out.emitters[i].sourceCount, i);
        std::iota(order.begin(), order.end(), 0u);
        std::stable_sort(order.begin(), order.end(),
                         [&](u32 a, u32 b) { return sources[a].location < sources[b].location; });
        std::vector<u32> first(m_out.emitters.size());
        for (u32 i = 1; i < first.size(); ++i)
            first[i] = first[i - 1] + m_out.emitters[i - 1].sourceCount;
        for (u32 source : order) {
            m_out.sources.push_back(sources[source]);
            m_out.sourceEmitters.push_back(owners[source]);
            m_out.sourceIndices.push_back(source - first[owners[source]]);
        }
        return true;
    }

    bool MarkEmitterMaterial(u32 number) {
        constexpr u32 overEverything = 15;
        if (number < m_out.materials.size()) {
            MdlMaterial& m = m_out.materials[number];
            m.subFlags |= MDL_MAT_EMITTER;
            if (m.sortOrder == 0 || m.sortOrder == 11)
                m.sortOrder = overEverything;
            return true;
        }
        number -= u32(m_out.materials.size());
        if (number < m_out.programs.size())
            m_out.programs[number].subFlags |= MDL_MAT_EMITTER;
        return number < m_out.programs.size();
    }

    // Locations are the definition's: the first build of a model looks whether it has them.
    bool TargetsExist() const {
        const u32 materials = m_out.MaterialCount();
        for (const MdlCloth& cloth : m_out.cloths)
            if (cloth.material >= materials)
                return false;
        for (const MdlLightning& lightning : m_out.lightning)
            if (lightning.material >= materials)
                return false;
        for (const auto& group : m_out.visTargets)
            for (const MdlTarget& target : group) {
                const size_t counts[] = {m_out.geosets.size(), m_out.lights.size(), m_out.emitters.size(), SIZE_MAX,
                                         m_out.cloths.size(), m_out.PartCount()};
                if (target.kind < std::size(counts) && target.index >= counts[target.kind])
                    return false;
            }
        return true;
    }

    MsReader m_in;
    MdlGeometryContent& m_out;
    MdlGeometryHeader m_head{};
};

}  // namespace

MdlResult MdlReadGeometry(std::span<const u8> chunk, MdlGeometryContent& out) {
    return Loader(chunk, out).Run();
}
