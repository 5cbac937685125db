#include "Engine/Graphics/GrStage.h"
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlFvf.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Model/MdlTranslate.h"
#include "Engine/Services/MsReader.h"

#include <algorithm>
#include <cmath>
#include <numeric>

// Chunk 4000 contains the visible parts of a model: MdlGeometryHeader, and then the sections in the order in which
// MdlReadGeometry reads them, without gaps up to the end of the chunk. Most lists are stored as one array for each
// field.

namespace {

constexpr u32 MAX_VIS_GROUPS = 32, INVALID_MATERIAL_KIND = 8;

// Class flags that set a geometry flag (see SetFlags).
enum : u32 { CLASS_SWAYS = 0x1000, CLASS_IDENTITY_TRANSFORM = 0x8000, CLASS_REMAP_TRANSFORM = 0x10000 };

template <typename T>
void ReadKeys(MsReader& in, u32 count, MdlTrack<T>& track) {
    constexpr f32 maxTicks = 2e9f;
    for (f32 seconds : in.GetMany<f32>(count)) {
        const f32 ticks = seconds * MDL_TICKS_PER_SECOND;
        track.times.push_back(std::fabs(ticks) < maxTicks ? s32(ticks) : 0);
    }
    track.values = in.GetMany<T>(count);
}

u64 Sum(const std::vector<u32>& counts) { return std::accumulate(counts.begin(), counts.end(), u64(0)); }

bool AreValidTriangles(const std::vector<u16>& indices, u32 vertexCount) {
    return indices.size() % 3 == 0 &&
           std::all_of(indices.begin(), indices.end(), [&](u16 index) { return index < vertexCount; });
}

class GeometryReader {
public:
    GeometryReader(std::span<const u8> chunk, MdlGeometryContent& out) : m_in(chunk), m_out(out) {}

    MdlResult Run() {
        if (m_in.BytesLeft() == 0)
            return MDL_OK;                        // the file has no geometry
        if (const MdlResult result = ReadHeader(); result != MDL_OK)
            return result;

        // The sections in the order of the file, and the error if one of them is corrupt.
        constexpr struct { bool (GeometryReader::*read)(); MdlResult failure; } sections[] = {
            {&GeometryReader::ReadLights, MDL_BAD_LIGHTS},
            {&GeometryReader::ReadLightAnimations, MDL_BAD_LIGHTS},
            {&GeometryReader::ReadMaterials, MDL_BAD_MATERIALS},
            {&GeometryReader::ReadPrograms, MDL_BAD_MATERIALS},
            {&GeometryReader::ReadCloths, MDL_BAD_CLOTHS},
            {&GeometryReader::ReadLightning, MDL_BAD_LIGHTNING},
            {&GeometryReader::ReadGeosets, MDL_BAD_GEOSETS},
            {&GeometryReader::ReadCollisionMeshes, MDL_BAD_GEOSETS},
            {&GeometryReader::SkipSecondMeshes, MDL_BAD_GEOSETS},
            {&GeometryReader::ReadStreaks, MDL_BAD_STREAKS},
            {&GeometryReader::ReadVisGroups, MDL_BAD_VIS_TARGETS},
            {&GeometryReader::ReadParticles, MDL_BAD_PARTICLES},
        };
        for (const auto& section : sections)
            if (!(this->*section.read)() || m_in.HasFailed())
                return section.failure;
        if (!HasValidReferences())
            return MDL_BAD_PARTICLES;             // for all types of references, not only those of particles
        if (m_in.BytesLeft())
            return MDL_BAD_END;
        SetFlags();
        return MDL_OK;
    }

private:
    MdlResult ReadHeader() {
        // The header begins with the version.
        MsReader versionReader = m_in;
        if (versionReader.BytesLeft() < sizeof(u32) || versionReader.Get<u32>() != MDL_FORMAT_VERSION)
            return MDL_BAD_VERSION;
        if (m_in.BytesLeft() < sizeof(MdlGeometryHeader))
            return MDL_BAD_HEADER;
        m_header = m_in.Get<MdlGeometryHeader>();
        m_out.signature = m_header.signature;
        m_out.visSignature = m_header.visSignature;
        m_out.classFlags = m_header.classFlags;
        m_out.hasBlitIds = m_header.blitLayout != 0;
        return MDL_OK;
    }

    // Sets the flags that follow from the sections and the class flags.
    void SetFlags() {
        if (!m_out.emitters.empty() || !m_out.cloths.empty() || !m_out.lightning.empty())
            m_out.flags |= MDL_GEO_ANIMATED;
        if (m_out.classFlags & CLASS_SWAYS)
            m_out.flags |= MDL_GEO_SWAYS;
        if (m_out.classFlags & CLASS_IDENTITY_TRANSFORM)
            m_out.flags |= MDL_GEO_IDENTITY_TRANSFORM;
        if (m_out.classFlags & CLASS_REMAP_TRANSFORM)
            m_out.flags |= MDL_GEO_REMAP_TRANSFORM;
    }
    bool ReadLights() {
        m_out.lights = m_in.GetMany<MdlLight>(m_header.lights);
        return m_header.lights <= MDL_MAX_LIGHTS;
    }

    bool ReadLightAnimations() {
        for (u32 i = 0; i < m_header.lightAnimations && !m_in.HasFailed(); ++i) {
            MdlLightAnimation& animation = m_out.lightAnimations.emplace_back();
            animation.light = m_in.Get<u32>();
            m_in.Skip(4);                         // unused
            const u32 colors = m_in.Get<u32>(), intensities = m_in.Get<u32>();
            const u32 rangeStarts = m_in.Get<u32>(), rangeEnds = m_in.Get<u32>();
            ReadKeys(m_in, colors, animation.color);
            ReadKeys(m_in, intensities, animation.intensity);
            ReadKeys(m_in, rangeStarts, animation.rangeStart);
            ReadKeys(m_in, rangeEnds, animation.rangeEnd);
            const bool hasLight = animation.light >= 1 && animation.light <= m_out.lights.size();     // counted from 1
            if (!hasLight)
                return false;
        }
        return true;
    }

    bool ReadMaterials() {
        if (m_header.materials == MDL_INVALID_COUNT || m_header.stages > MDL_MAX_STAGE_COUNT ||
            m_header.blitLayout > MDL_MAX_BLIT_LAYOUT)
            return false;
        u32 stageCount = 0;
        for (u32 i = 0; i < m_header.materials; ++i) {
            MdlMaterial& material = m_out.materials.emplace_back();
            const u8 flags = m_in.Get<u8>();
            material.flags = MdlTranslateMaterialFlags(flags);
            material.subFlags = MdlTranslateMaterialSubFlags(flags);
            material.sortOrder = MdlTranslateSortOrder(m_in.Get<u8>());
            material.colorTrackId = m_in.Get<u32>();
            material.kind = m_in.Get<u8>();
            material.firstStage = stageCount;
            material.stageCount = m_in.Get<u8>();
            stageCount += material.stageCount;
            if (material.kind == INVALID_MATERIAL_KIND)
                return false;
        }
        return stageCount == m_header.stages && ReadStages();
    }

    // Reads the texture stages of all materials.
    bool ReadStages() {
        const u32 stageCount = m_header.stages;
        const auto flags = m_in.GetMany<u16>(stageCount);
        const auto texArrays = m_in.GetMany<s8>(stageCount);
        const auto texAnims = m_in.GetMany<u32>(stageCount);
        const auto ops = m_in.GetMany<u8>(stageCount);
        const auto textures = m_in.GetMany<u8>(stageCount);
        const auto blits = ReadBlits(stageCount);
        if (m_in.HasFailed())
            return false;
        for (u32 i = 0; i < stageCount; ++i) {
            MdlStage& stage = m_out.stages.emplace_back();
            stage.flags = MdlTranslateStageFlags(flags[i]);
            stage.texArray = texArrays[i];
            stage.texAnimId = texAnims[i];
            stage.op = MdlTranslateOp(ops[i]);
            stage.texture = textures[i];
            stage.blitId = GetBlitId(blits[i], textures[i]);
            if (!IsValidStage(stage))
                return false;
            // Camera vectors range from -1 to 1. Without an animation, they get the default transform to texture
            // coordinates.
            if (UsesCameraVectors(stage) && !stage.texAnimId) {
                stage.flags |= GR_LAYER_TRANSFORMED;
                m_out.flags |= MDL_GEO_REMAP_TRANSFORM;
            }
        }
        MarkEffectColors();
        return true;
    }

    // If `texArray` is negative, it selects a camera vector instead of a set of texture coordinates.
    static bool UsesCameraVectors(const MdlStage& stage) { return stage.texArray < 0; }

    bool IsValidStage(const MdlStage& stage) const {
        const bool hasTexture = (stage.texture & MDL_TEXTURE_INDEX) < m_out.textureNames.size();
        if (!hasTexture && !(stage.flags & GR_LAYER_COLOR_ONLY))
            return false;
        if (stage.texArray < GR_TEXARRAY_CAMERA_REFLECTION)
            return false;                         // the last one of the camera vectors
        // If the transform of camera vectors is animated, the stage has to use it.
        const bool hasAnimatedVectors = UsesCameraVectors(stage) && stage.texAnimId;
        return !hasAnimatedVectors || stage.flags & GR_LAYER_TRANSFORMED;
    }

    // If a material uses vertex colours, its colour track is for particles and bolts, and runs over the life of each.
    void MarkEffectColors() {
        for (MdlMaterial& material : m_out.materials)
            for (u32 i = 0; i < material.stageCount; ++i)
                if (m_out.stages[material.firstStage + i].flags & (GR_LAYER_VERTEX_COLOR | GR_LAYER_VERTEX_ALPHA))
                    material.subFlags |= MDL_MAT_EFFECT_COLOR;
    }

    std::vector<u8> ReadBlits(u32 stageCount) {
        return m_header.blitLayout ? m_in.GetMany<u8>(stageCount) : std::vector<u8>(stageCount);
    }

    static u32 GetBlitId(u8 blit, u8 texture) {
        constexpr u32 environmentBlit = 5;        // accepts only cube textures
        if ((blit & MDL_BLIT_SLOT) == environmentBlit && !(texture & MDL_TEXTURE_CUBE))
            return MDL_BLIT_NONE;
        return MdlTranslateBlit(blit);
    }

    // Reads the materials with programs.
    bool ReadPrograms() {
        u32 stageCount = 0, constantCount = 0, paramCount = 0;
        for (u32 i = 0; i < m_header.programs; ++i) {
            MdlProgram& program = m_out.programs.emplace_back();
            const u8 flags = m_in.Get<u8>();
            program.flags = MdlTranslateMaterialFlags(flags);
            program.subFlags = MdlTranslateMaterialSubFlags(flags) | MDL_MAT_EFFECT_COLOR;
            program.name = m_in.Get<u8>();
            program.colorTrackId = m_in.Get<u32>();
            program.firstStage = stageCount;
            program.stageCount = m_in.Get<u8>();
            program.firstConstant = constantCount;
            program.constantCount = m_in.Get<u8>();
            program.firstParam = paramCount;
            program.paramCount = m_in.Get<u8>();
            stageCount += program.stageCount;
            constantCount += program.constantCount;
            paramCount += program.paramCount;
            if (program.name >= m_out.programNames.size())
                return false;
        }
        return stageCount == m_header.programStages && constantCount == m_header.constants &&
               paramCount == m_header.params && ReadProgramLists();
    }

    // Reads the stages, constants and parameters of all materials with programs.
    bool ReadProgramLists() {
        if (!ReadProgramStages())
            return false;
        ReadConstants();
        ReadParams();
        return true;
    }

    bool ReadProgramStages() {
        constexpr u16 usedFlags = 0xFF;
        const u32 stageCount = m_header.programStages;
        const auto flags = m_in.GetMany<u16>(stageCount);
        const auto textures = m_in.GetMany<u8>(stageCount);
        const auto blits = ReadBlits(stageCount);
        if (m_in.HasFailed())
            return false;
        for (u32 i = 0; i < stageCount; ++i)
            m_out.programStages.push_back({MdlTranslateStageFlags(flags[i] & usedFlags), textures[i],
                                           GetBlitId(blits[i], textures[i])});
        return true;
    }

    void ReadConstants() {
        const u32 constantCount = m_header.constants;
        const auto constantFlags = m_in.GetMany<u32>(constantCount);
        const auto trackIds = m_in.GetMany<u32>(constantCount);
        for (u32 i = 0; i < constantCount && !m_in.HasFailed(); ++i)
            m_out.constants.push_back({.flags = constantFlags[i], .trackId = trackIds[i], .track = 0,
                                       .name = m_in.GetText(), .id = 0});     // ResolveConstants sets `track` and `id`
    }

    void ReadParams() {
        const u32 paramCount = m_header.params;
        const auto texAnims = m_in.GetMany<u32>(paramCount);
        const auto remaps = m_in.GetMany<u32>(paramCount);
        for (u32 i = 0; i < paramCount && !m_in.HasFailed(); ++i) {
            m_out.params.push_back({texAnims[i], 0, remaps[i]});
            if (!remaps[i])
                m_out.flags |= MDL_GEO_IDENTITY_TRANSFORM;
        }
    }

    bool ReadCloths() {
        if (!(m_header.sections & MDL_SECTION_CLOTHS))
            return true;
        m_in.Skip(4);                             // size of the section
        const u32 count = m_in.Get<u32>();
        for (u32 i = 0; i < count && !m_in.HasFailed(); ++i)
            if (!ReadCloth(m_out.cloths.emplace_back()))
                return false;
        return count != 0;
    }

    // How many entries the lists of a cloth have.
    struct ClothCounts {
        u32 groups, groupBones, indices, colliders, weights, springs, reducedSprings, reducedIndices;
    };

    // Reads the settings of a cloth, and the lengths of the lists that follow.
    ClothCounts ReadClothHeader(MdlCloth& cloth) {
        ClothCounts counts;
        counts.groups = m_in.Get<u32>();
        counts.groupBones = m_in.Get<u32>();
        cloth.material = m_in.Get<u32>();
        cloth.flags = m_in.Get<u8>();
        cloth.mass = m_in.Get<f32>();
        cloth.iterations = m_in.Get<u8>();
        cloth.bendSprings = m_in.Get<u8>();
        cloth.texSets = m_in.Get<u8>();
        cloth.vertexCount = m_in.Get<u16>();
        counts.indices = m_in.Get<u32>();
        cloth.lockedCount = m_in.Get<u32>();
        counts.colliders = m_in.Get<u32>();
        counts.weights = m_in.Get<u16>();
        counts.springs = m_in.Get<u16>();
        counts.reducedSprings = m_in.Get<u16>();
        cloth.reducedCount = m_in.Get<u16>();
        counts.reducedIndices = m_in.Get<u32>();
        return counts;
    }

    // Returns false if the cloth is corrupt.
    bool ReadCloth(MdlCloth& cloth) {
        const ClothCounts counts = ReadClothHeader(cloth);
        const bool isBlended = cloth.flags & MDL_CLOTH_BLENDED;
        const u64 vertexSize = sizeof(Vec3) + cloth.texSets * sizeof(Vec2);
        cloth.groupBoneCounts = m_in.GetMany<u32>(counts.groups);
        cloth.groupBones = m_in.GetMany<u32>(counts.groupBones);
        // Locked vertices follow the model's bones. In a blended cloth, the others follow them in part.
        cloth.matrices = m_in.GetMany<u32>(isBlended ? cloth.vertexCount : cloth.lockedCount);
        cloth.vertices = m_in.GetMany<u8>(cloth.vertexCount * vertexSize);
        cloth.indices = m_in.GetMany<u16>(counts.indices);
        cloth.colliders = m_in.GetMany<MdlClothCollider>(counts.colliders);
        cloth.weights = m_in.GetMany<f32>(counts.weights);
        if (!ReadSprings(cloth.springs, counts.springs, cloth.vertexCount) ||
            !ReadSprings(cloth.reducedSprings, counts.reducedSprings, cloth.reducedCount))
            return false;
        cloth.reducedIndices = m_in.GetMany<u16>(counts.reducedIndices);
        const bool hasReducedLevel = !(cloth.flags & MDL_CLOTH_FULL_ONLY);
        if (hasReducedLevel && !ReadRefines(cloth))
            return false;
        if (m_in.HasFailed())
            return false;

        if (!(cloth.mass > 0))
            cloth.mass = 1;
        RequireBones(cloth.groupBones);
        for (const MdlClothCollider& collider : cloth.colliders)
            RequireBone(collider.bone);
        return IsValidCloth(cloth);
    }

    // Returns whether the cloth has valid matrix groups, and each vertex belongs to one of them.
    static bool HasValidGroups(const MdlCloth& cloth) {
        const size_t groupCount = cloth.groupBoneCounts.size();
        if (groupCount == 0 || cloth.matrices.empty())
            return false;
        if (Sum(cloth.groupBoneCounts) != cloth.groupBones.size() || std::ranges::count(cloth.groupBoneCounts, 0u) != 0)
            return false;
        return std::ranges::all_of(cloth.matrices, [&](u32 group) { return group < groupCount; });
    }

    static bool IsValidCloth(const MdlCloth& cloth) {
        if (!HasValidGroups(cloth))
            return false;
        if (cloth.texSets < 1 || cloth.texSets > 4)
            return false;
        if (cloth.iterations < 1 || cloth.iterations > 31)
            return false;
        if (cloth.flags & MDL_CLOTH_DOUBLE_SIDED && cloth.vertexCount > MDL_MAX_DOUBLE_SIDED_VERTICES)
            return false;
        if (cloth.lockedCount > cloth.vertexCount || cloth.reducedCount > cloth.vertexCount)
            return false;
        const bool hasReducedLevel = !(cloth.flags & MDL_CLOTH_FULL_ONLY);
        if (hasReducedLevel && cloth.lockedCount > cloth.reducedCount)
            return false;
        const bool isBlended = cloth.flags & MDL_CLOTH_BLENDED;
        if (isBlended && cloth.weights.size() != cloth.vertexCount - cloth.lockedCount)
            return false;
        return AreValidTriangles(cloth.indices, cloth.vertexCount) &&
               AreValidTriangles(cloth.reducedIndices, cloth.reducedCount) &&
               std::ranges::all_of(cloth.colliders,
                                   [](const MdlClothCollider& c) { return c.kind <= MDL_LAST_COLLIDER_KIND; });
    }

    // Reads the positions of the vertices that the reduced cloth leaves out. Each position is a weighted average of
    // three of the remaining vertices.
    bool ReadRefines(MdlCloth& cloth) {
        if (cloth.reducedCount > cloth.vertexCount)
            return false;
        const u32 count = cloth.vertexCount - cloth.reducedCount;
        const auto weights = m_in.GetMany<f32>(u64(count) * 3);
        const auto vertices = m_in.GetMany<u16>(u64(count) * 3);
        for (size_t i = 0; i < vertices.size(); i += 3) {
            if (std::max({vertices[i], vertices[i + 1], vertices[i + 2]}) >= cloth.reducedCount)
                return false;
            cloth.refines.push_back(
                {{weights[i], weights[i + 1], weights[i + 2]}, {vertices[i], vertices[i + 1], vertices[i + 2]}});
        }
        return true;
    }

    // Reads the pairs of vertices, and then the lengths. Leaves out springs that are too short to hold two particles
    // apart.
    bool ReadSprings(std::vector<MdlClothSpring>& out, u32 count, u32 vertexCount) {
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

    bool ReadLightning() {
        if (!(m_header.sections & MDL_SECTION_LIGHTNING))
            return true;
        m_out.lightning = m_in.GetMany<MdlLightning>(m_header.lightning);
        u64 sourceCount = 0, targetCount = 0;
        for (const MdlLightning& lightning : m_out.lightning) {
            sourceCount += lightning.sourceCount;
            targetCount += lightning.targetCount;
        }
        m_out.lightningSources = m_in.GetMany<MdlLightningSource>(sourceCount);
        m_out.lightningTargets = m_in.GetMany<MdlLightningTarget>(targetCount);
        m_out.flags |= MDL_GEO_ROOT_SLOT;         // bolts run through the world, and not with a bone
        return sourceCount && targetCount;
    }

    bool ReadGeosets() {
        for (u32 i = 0; i < m_header.geosets && !m_in.HasFailed(); ++i)
            if (!ReadGeoset(m_out.geosets.emplace_back()))
                return false;
        return m_header.geosets <= MDL_MAX_GEOSETS;
    }

    // Reads the counts of a geoset, and then its lists.
    bool ReadGeoset(MdlGeoset& geoset) {
        geoset.material = m_in.Get<u16>();
        geoset.isDetail = m_in.Get<u16>() == 1;
        u32 indexCounts[MDL_DETAIL_LEVELS];
        for (u32& count : indexCounts)
            count = m_in.Get<u32>();
        geoset.vertexCount = m_in.Get<u32>();
        geoset.format = MdlFvfToRenderer(m_in.Get<u32>());
        const u32 groupCount = m_in.Get<u32>(), groupBoneCount = m_in.Get<u32>(), seamCount = m_in.Get<u32>();
        if (!indexCounts[0] || !geoset.vertexCount || !groupCount || !groupBoneCount ||
            !(geoset.format & GR_FVF_POSITION))
            return false;

        geoset.indices = m_in.GetMany<u16>(indexCounts[0]);
        // A level is only stored if its number of indices differs from that of the previous level.
        for (u32 level = 1; level < MDL_DETAIL_LEVELS; ++level)
            if (indexCounts[level] != indexCounts[level - 1])
                geoset.reduced[level - 1] = m_in.GetMany<u16>(indexCounts[level]);
        geoset.vertices = m_in.GetMany<u8>(u64(geoset.vertexCount) * GrFvfGetVertexSize(geoset.format));
        geoset.groupBoneCounts = m_in.GetMany<u32>(groupCount);
        geoset.groupBones = m_in.GetMany<u32>(groupBoneCount);
        geoset.seams = m_in.GetMany<MdlSeam>(seamCount);
        if (m_in.HasFailed())
            return false;

        RequireBones(geoset.groupBones);
        return IsValidGeoset(geoset);
    }

    // Checks the references within a geoset, and its material.
    bool IsValidGeoset(const MdlGeoset& geoset) const {
        if (geoset.material >= m_out.MaterialCount())
            return false;
        const bool hasEmptyGroup = std::ranges::count(geoset.groupBoneCounts, 0u) != 0;
        if (hasEmptyGroup || Sum(geoset.groupBoneCounts) != geoset.groupBones.size())
            return false;
        for (u32 level = 0; level < MDL_DETAIL_LEVELS; ++level)
            if (!AreValidTriangles(geoset.LevelIndices(level), geoset.vertexCount))
                return false;
        return HasValidVertexGroups(geoset);
    }

    // Returns whether the bone group of each vertex exists. The group's index follows the position in the vertex data.
    static bool HasValidVertexGroups(const MdlGeoset& geoset) {
        if (!(geoset.format & GR_FVF_BLEND_INDEX))
            return true;                          // all vertices belong to the first group
        const u32 stride = GrFvfGetVertexSize(geoset.format);
        for (u32 i = 0; i < geoset.vertexCount; ++i) {
            u32 group;
            std::memcpy(&group, &geoset.vertices[size_t(i) * stride + sizeof(Vec3)], sizeof(group));
            if (group >= geoset.groupBoneCounts.size())
                return false;
        }
        return true;
    }

    // Update the number of bones that a skeleton must have for this geometry.
    void RequireBones(const std::vector<u32>& bones) {
        for (u32 bone : bones)
            RequireBone(bone);
    }
    void RequireBone(u32 bone) {
        if (bone == MDL_NO_BONE)
            m_out.flags |= MDL_GEO_ROOT_SLOT;
        else
            m_out.neededBoneCount = std::max(m_out.neededBoneCount, bone + 1);
    }

    bool ReadCollisionMeshes() {
        for (u32 i = 0; i < m_header.collisionMeshes && !m_in.HasFailed(); ++i) {
            MdlCollisionMesh& mesh = m_out.collisionMeshes.emplace_back();
            const u32 indexCount = m_in.Get<u32>(), vertexCount = m_in.Get<u32>();
            mesh.indices = m_in.GetMany<u16>(indexCount);
            mesh.positions = m_in.GetMany<Vec3>(vertexCount);
            if (!indexCount || !vertexCount || !AreValidTriangles(mesh.indices, vertexCount))
                return false;
        }
        return true;
    }

    // The client doesn't use these meshes.
    bool SkipSecondMeshes() {
        for (u32 i = 0; i < m_header.secondMeshes && !m_in.HasFailed(); ++i) {
            m_in.Skip(4);
            const u32 indexCount = m_in.Get<u32>(), vertexCount = m_in.Get<u32>();
            m_in.Skip(u64(indexCount) * sizeof(u16) + u64(vertexCount) * sizeof(Vec3));
        }
        return true;
    }

    bool ReadStreaks() {
        if (!m_header.streaks)
            return true;
        m_out.streaks = m_in.GetMany<MdlStreak>(m_header.streaks);
        m_out.streakSegments = m_in.GetMany<MdlStreakSegment>(m_header.streakSegments);
        for (MdlStreak& streak : m_out.streaks) {
            RequireBone(streak.bone);
            // Unlike other parts, a streak with an invalid material doesn't make the file invalid.
            if (streak.material >= m_out.MaterialCount())
                streak.material = 0;
        }
        return m_out.MaterialCount() > 0 &&
               std::all_of(m_out.streakSegments.begin(), m_out.streakSegments.end(),
                           [&](const MdlStreakSegment& segment) { return segment.streak < m_out.streaks.size(); });
    }

    bool ReadVisGroups() {
        for (u32 i = 0; i < m_header.visGroups && !m_in.HasFailed(); ++i)
            m_out.visTargets.push_back(m_in.GetMany<MdlTarget>(m_in.Get<u32>()));
        return m_header.visGroups <= MAX_VIS_GROUPS;
    }

    bool ReadParticles() {
        if (!m_header.particleBytes)
            return true;
        MsReader chunk = m_in;
        m_in = MsReader(chunk.Take(m_header.particleBytes));
        const bool isValid = !chunk.HasFailed() && ReadEmitters();
        m_in = chunk;
        return isValid;
    }

    // Reads the particles. `m_in` only contains their section, so nothing may be left in it afterwards.
    bool ReadEmitters() {
        m_out.emitters = m_in.GetMany<MdlEmitter>(m_header.emitters);
        auto sources = m_in.GetMany<MdlEmitterSource>(m_header.sources);
        for (MdlEmitterSource& source : sources)
            source.location &= 0xFF;              // the other bits have no meaning
        ReadPlanes();
        if (m_in.HasFailed() || m_in.BytesLeft() || m_out.emitters.empty() || sources.empty())
            return false;

        u64 sourceCount = 0, planeCount = 0;
        for (const MdlEmitter& emitter : m_out.emitters) {
            RequireBone(emitter.bone);
            sourceCount += emitter.sourceCount;
            planeCount += emitter.planeCount;
            if (!MarkEmitterMaterial(emitter.material))
                return false;
        }
        if (sourceCount != sources.size() || planeCount != m_out.planes.size())
            return false;

        StoreSources(sources);
        return true;
    }

    // Reads the planes that particles bounce off. Some files end before the damping of the planes.
    void ReadPlanes() {
        const u32 count = m_header.planes;
        constexpr u32 lastResponse = 3;
        const auto planes = m_in.GetMany<Plane>(count);
        const auto responses = m_in.GetMany<u32>(count);
        const auto dampings = m_in.GetMany<f32>(m_in.BytesLeft() ? count : 0);
        if (m_in.HasFailed())
            return;
        for (u32 i = 0; i < count; ++i) {
            const u32 response = responses[i] <= lastResponse ? responses[i] : 0;
            const f32 damping = dampings.empty() ? 0 : dampings[i];
            m_out.planes.push_back({planes[i].normal, planes[i].distance, response, damping});
        }
    }

    // Stores the sources of all emitters, sorted by location. If the model is combined with others, the sources of each
    // emitter are numbered again in this order (MdlCombine.cpp).
    void StoreSources(const std::vector<MdlEmitterSource>& sources) {
        struct Entry { const MdlEmitterSource* source; u32 emitter, indexInEmitter; };
        std::vector<Entry> entries;
        const MdlEmitterSource* nextSource = sources.data();    // the file has the sources of one emitter after another
        for (u32 emitter = 0; emitter < m_out.emitters.size(); ++emitter)
            for (u32 i = 0; i < m_out.emitters[emitter].sourceCount; ++i)
                entries.push_back({nextSource++, emitter, i});
        std::ranges::stable_sort(entries, {}, [](const Entry& entry) { return entry.source->location; });
        for (const Entry& entry : entries) {
            m_out.sources.push_back(*entry.source);
            m_out.sourceEmitters.push_back(entry.emitter);
            m_out.sourceIndices.push_back(entry.indexInEmitter);
        }
    }

    // Marks a material that particles use. By default, they are drawn after everything else. Returns false if there is
    // no such material.
    bool MarkEmitterMaterial(u32 index) {
        constexpr u32 automatic = 0, translucent = 11, last = 15;       // sort orders
        if (index < m_out.materials.size()) {
            MdlMaterial& material = m_out.materials[index];
            material.subFlags |= MDL_MAT_EMITTER;
            if (material.sortOrder == automatic || material.sortOrder == translucent)
                material.sortOrder = last;
            return true;
        }
        const u32 programIndex = index - u32(m_out.materials.size());
        if (programIndex >= m_out.programs.size())
            return false;
        m_out.programs[programIndex].subFlags |= MDL_MAT_EMITTER;
        return true;
    }

    // Returns how many targets of this type exist. Locations are part of the definition, so they are only checked when
    // a model is built.
    size_t GetTargetCount(u32 kind) const {
        constexpr size_t unchecked = SIZE_MAX;
        switch (kind) {
        case MDL_TARGET_GEOSET: return m_out.geosets.size();
        case MDL_TARGET_LIGHT: return m_out.lights.size();
        case MDL_TARGET_EMITTER: return m_out.emitters.size();
        case MDL_TARGET_CLOTH: return m_out.cloths.size();
        case MDL_TARGET_PART: return m_out.PartCount();
        default: return unchecked;
        }
    }
    bool HasValidReferences() const {
        const u32 materialCount = m_out.MaterialCount();
        for (const MdlCloth& cloth : m_out.cloths)
            if (cloth.material >= materialCount)
                return false;
        for (const MdlLightning& lightning : m_out.lightning)
            if (lightning.material >= materialCount)
                return false;
        for (const auto& group : m_out.visTargets)
            for (const MdlTarget& target : group)
                if (target.index >= GetTargetCount(target.kind))
                    return false;
        return true;
    }

    MsReader m_in;
    MdlGeometryContent& m_out;
    MdlGeometryHeader m_header{};
};

}  // namespace

MdlResult MdlReadGeometry(std::span<const u8> chunk, MdlGeometryContent& out) {
    return GeometryReader(chunk, out).Run();
}
