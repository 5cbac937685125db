#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrCaps.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/MdlBuild.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Model/MdlTrack.h"

#include <algorithm>

u32 MdlCountSkinBones(const MdlSkeleton& skeleton) {
    const auto movesVertices = [](const MdlBone& bone) { return !(bone.flags & MDL_BONE_AUXILIARY); };
    return std::max(u32(std::ranges::count_if(skeleton.bones, movesVertices)), 1u);
}

// Creates the geosets for all levels of detail. Levels with the same triangles share a geoset.
void MdlCreateGeosets(ModelGeometry& geometry) {
    if (!geometry.levels[0].empty())
        return;
    constexpr u32 flags = 3;                      // ignored by the renderer
    for (const MdlGeoset& geoset : geometry.geosets) {
        HGrGeoset full =
            GrGeosetCreateEx(geoset.vertexCount, geoset.format, geoset.vertices.data(), u32(geoset.indices.size()),
                             geoset.indices.data(), u32(geoset.groupBoneCounts.size()), geoset.groupBoneCounts.data(),
                             u32(geoset.groupBones.size()), geoset.groupBones.data(), flags);
        geometry.levels[0].emplace_back(full);
        for (u32 level = 1; level < MDL_DETAIL_LEVELS; ++level) {
            const auto& reduced = geoset.reduced[level - 1];
            HGrGeoset coarser;
            if (reduced)
                coarser = GrGeosetCreateShared(full, u32(reduced->size()), reduced->data(), flags);
            else
                coarser = HandleDuplicate(geometry.levels[level - 1].back().get());
            geometry.levels[level].emplace_back(coarser);
        }
    }
}

namespace {

// Checks that a skeleton's bones don't overflow the transform stack, and that they match the skeleton's locations. Only
// skeletons that are posed are checked, because the bones in animation files can be invalid.
bool HasValidBones(const MdlSkeleton& skeleton) {
    u32 stackDepth = 0, locationCount = 0;
    for (const MdlBone& bone : skeleton.bones) {
        // A bone first removes this many levels from the stack, to return to its parent, and then adds its own.
        const u32 unwind = bone.flags & MDL_BONE_UNWIND;
        if (unwind > stackDepth)
            return false;
        stackDepth = stackDepth - unwind + 1;
        locationCount += MdlGetBoneLocationCount(bone.flags);
        if (stackDepth > MDL_MAX_BONE_LEVELS)
            return false;
    }
    return locationCount == skeleton.locations.size();
}

// Checks the references from the geometry to the definition, which is read separately. Particles, lightning and streaks
// with invalid locations are left out later.
bool HasMatchingSkeleton(const ModelGeometry& geometry, const ModelDefinition& definition) {
    for (const auto& group : geometry.visTargets)
        for (const MdlTarget& target : group)
            if (target.kind == MDL_TARGET_LOCATION && target.index >= definition.skeleton.locations.size())
                return false;
    return geometry.neededBoneCount <= MdlCountSkinBones(definition.skeleton) && HasValidBones(definition.skeleton);
}

// Returns the position of the track with this id, counted from 1, or 0 if there is none.
template <typename T>
u32 GetTrackNumber(const std::vector<MdlNamedTrack<T>>& tracks, u32 id) {
    const MdlNamedTrack<T>* track = MdlFindTrack(tracks, id);
    return track ? u32(track - tracks.data()) + 1 : 0;
}

void ResolveColorTracks(ModelGeometry& geometry, const MdlDefinitionFile& file) {
    for (MdlMaterial& material : geometry.materials)
        material.colorTrack = GetTrackNumber(file.colorTracks, material.colorTrackId);
    for (MdlProgram& program : geometry.programs)
        program.colorTrack = GetTrackNumber(file.colorTracks, program.colorTrackId);
}

// Returns the index of the texture animation with this id, which is also the index of its transform. Returns
// MDL_NO_TRANSFORM if there is none.
u32 FindTexAnim(const std::vector<MdlTexAnim>& texAnims, u32 id) {
    for (u32 i = 0; i < texAnims.size(); ++i)
        if (id && texAnims[i].id == id)
            return i;
    return MDL_NO_TRANSFORM;
}

// Assigns the transform of a texture stage. Stages with texture coordinates only need a transform if they are animated.
// The other stages use camera vectors, which always have to be converted to texture coordinates.
void ResolveStageTransform(MdlStage& stage, std::vector<MdlTexAnim>& texAnims, u32 remapTransform) {
    stage.transform = FindTexAnim(texAnims, stage.texAnimId);
    const bool usesCameraVectors = stage.texArray < 0;
    if (!usesCameraVectors)
        return;
    if (!stage.texAnimId)
        stage.transform = remapTransform;
    else if (stage.transform != MDL_NO_TRANSFORM)
        texAnims[stage.transform].flags |= MDL_TEXANIM_REMAP;   // the animation also converts the vectors
}

// The renderer model has a texture transform for each texture animation. After these come an identity transform and one
// that converts camera vectors to texture coordinates, if the geometry needs them. Returns their indices.
struct FixedTransforms { u32 identity, remap; };
FixedTransforms GetFixedTransforms(const ModelGeometry& geometry, const std::vector<MdlTexAnim>& texAnims) {
    const u32 identity = u32(texAnims.size());
    const bool hasIdentity = geometry.flags & MDL_GEO_IDENTITY_TRANSFORM;
    return {identity, hasIdentity ? identity + 1 : identity};
}

// Assigns texture transforms to the stages of materials and to the parameters of programs.
void ResolveTextureTransforms(ModelGeometry& geometry, std::vector<MdlTexAnim>& texAnims) {
    const bool hasRemap = geometry.flags & MDL_GEO_REMAP_TRANSFORM;
    const FixedTransforms fixed = GetFixedTransforms(geometry, texAnims);
    for (MdlStage& stage : geometry.stages)
        ResolveStageTransform(stage, texAnims, fixed.remap);
    // The parameters of programs always have a transform. If one of them needs the identity, the geometry has the flag
    // MDL_GEO_IDENTITY_TRANSFORM.
    for (MdlProgramParam& param : geometry.params) {
        param.transform = FindTexAnim(texAnims, param.texAnimId);
        if (param.transform == MDL_NO_TRANSFORM)
            param.transform = param.remaps && hasRemap ? fixed.remap : fixed.identity;
    }
}

void ResolveConstants(ModelGeometry& geometry, const MdlDefinitionFile& file) {
    for (MdlConstant& constant : geometry.constants) {
        const bool isScalar = constant.flags & MDL_CONST_SCALAR, isBytes = constant.flags & MDL_CONST_BYTES;
        if (isScalar)
            constant.track = isBytes ? GetTrackNumber(file.byteTracks, constant.trackId)
                                     : GetTrackNumber(file.floatTracks, constant.trackId);
        else
            constant.track = isBytes ? GetTrackNumber(file.colorTracks, constant.trackId)
                                     : GetTrackNumber(file.vectorTracks, constant.trackId);
        constant.id = GrMatConstGetId(constant.name.c_str());
    }
}

std::vector<GrClothConstraint> ToConstraints(const std::vector<MdlClothSpring>& springs) {
    std::vector<GrClothConstraint> constraints;
    for (const MdlClothSpring& spring : springs)
        constraints.push_back({spring.first, spring.second, spring.length});
    return constraints;
}

// Adds the reduced cloth, which is used at a distance.
void AddCoarseLevel(HGrCloth cloth, const MdlCloth& record) {
    constexpr u32 coarseLevel = 1;
    std::vector<GrClothRefine> refines;
    for (const MdlClothRefine& refine : record.refines)
        refines.push_back({{refine.weights[0], refine.weights[1], refine.weights[2]},
                           {refine.vertices[0], refine.vertices[1], refine.vertices[2]}});
    GrClothAddCoarseLevel(cloth, record.reducedCount, record.reducedIndices, refines);
    GrClothSetConstraints(cloth, coarseLevel, ToConstraints(record.reducedSprings));
}

// The description points to the lists of the record, so the record has to outlive it.
GrClothDesc DescribeCloth(const MdlCloth& record) {
    GrClothDesc desc{};
    desc.texSetCount = record.texSets;
    desc.vertexCount = record.vertexCount;
    desc.vertices = record.vertices.data();
    desc.indices = record.indices;
    desc.pinnedCount = record.lockedCount;
    desc.matrices = record.matrices.data();
    desc.groupMatrixCounts = record.groupBoneCounts;
    desc.groupMatrices = record.groupBones;
    const bool isDeviceTransforming = GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_TRANSFORM;
    if (!isDeviceTransforming)                    // such a device would also normalise the normals
        desc.flags |= GR_CLOTH_UNIT_NORMALS;
    if (record.flags & MDL_CLOTH_DOUBLE_SIDED)
        desc.flags |= GR_CLOTH_DOUBLE_SIDED;
    if (record.flags & MDL_CLOTH_BLENDED)
        desc.flags |= GR_CLOTH_BLENDED;
    return desc;
}

HGrCloth MakeCloth(const MdlCloth& record) {
    HGrCloth cloth = GrClothCreate(DescribeCloth(record));

    constexpr u32 fullLevel = 0;
    GrClothSetConstraints(cloth, fullLevel, ToConstraints(record.springs));
    if (!(record.flags & MDL_CLOTH_FULL_ONLY))
        AddCoarseLevel(cloth, record);
    for (const MdlClothCollider& collider : record.colliders)
        GrClothAddCollider(cloth, GrClothCollider(collider.kind), collider.bone, collider.point, collider.direction,
                           collider.radius);
    if (record.flags & MDL_CLOTH_BLENDED)
        GrClothSetBlendWeights(cloth, record.weights);
    return cloth;
}

HGrModel CreatePlaceholder() {
    constexpr GrColor white = 0xFFFFFFFF;
    constexpr f32 top = -72, radius = 36;
    HandlePtr<HGrMaterial> material(GrMaterialCreateSolidDefault(white));
    return GrModelCreateCylinder({0, 0}, {top, 0}, radius, 4, material.get());
}

}  // namespace

u32 CModel::EffectTransform() const { return GetFixedTransforms(*geometry, definition->skeleton.texAnims).remap; }

GrColor CModel::BaseColor() const {
    const f32* color = params[MODEL_PARAM_COLOR];
    auto toByte = [](f32 value) { return u32(std::clamp(value, 0.0f, 1.0f) * 255); };
    return alpha << 24 | toByte(color[0]) << 16 | toByte(color[1]) << 8 | toByte(color[2]);
}

// Creates the renderer model of a file that can't be shown. If the file is missing or corrupt, this is a visible
// placeholder. If it is still loading, or if the model is assembled but has no parts yet, it is empty.
void CModel::BuildPlaceholder() {
    flags &= ~u32(MDL_INST_LOADED);
    const bool isWithoutParts = geometry->name.empty() && geometry->IsEmpty();
    const bool isInvisible = isWithoutParts || geometry->isLoading || definition->IsLoading();
    renderModel.reset(isInvisible ? GrModelCreate(0, nullptr, nullptr, nullptr, nullptr) : CreatePlaceholder());
}

// Returns whether the model has to be updated in every frame, even if it doesn't move.
bool CModel::NeedsAnimation() const {
    return definition->flags & MDL_DEF_ANIMATED || geometry->flags & MDL_GEO_ANIMATED || !geometry->lights.empty() ||
           !geometry->lightAnimations.empty() || !geometry->cloths.empty() || !geometry->streakSegments.empty() ||
           !definition->skeleton.texAnims.empty();
}

// Creates the renderer objects if the geometry and the definition have been loaded and fit each other. Otherwise, the
// renderer model is empty or a placeholder.
void CModel::Build() {
    ASSERT(!renderModel);
    const bool hasContent = !geometry->IsEmpty() && definition->HasSequences();
    if (!hasContent) {
        BuildPlaceholder();
        return;
    }
    if (!HasMatchingSkeleton(*geometry, *definition)) {
        LogPrintf(LOG_ERROR, "Model: the parts of '%S' don't fit its skeleton",
                  FileNameForLog(definition->name.c_str()));
        BuildPlaceholder();
        return;
    }

    flags |= MDL_INST_LOADED;
    if (NeedsAnimation())
        flags |= MDL_INST_ANIMATED;
    if (!definition->file->colorTracks.empty())
        flags |= MDL_INST_COLOR_TRACKS | MDL_INST_ANIMATED;
    if (!geometry->programs.empty())
        flags |= MDL_INST_CONSTANTS | MDL_INST_ANIMATED;

    // Files refer to tracks and texture animations by id. Look up their numbers.
    ResolveColorTracks(*geometry, *definition->file);
    ResolveTextureTransforms(*geometry, definition->skeleton.texAnims);
    ResolveConstants(*geometry, *definition->file);
    MdlCreateGeosets(*geometry);
    MdlLoadBlitTextures(*geometry, flags, overrides);
    AcquireMainSet();
    AcquireTranslucentSet();
    CreateRenderModel();
    SetFixedTransforms();
    if (effects[0])
        ApplyEffects();
    CreateLights();
    StartLoopingSounds();
    if (overlayKind)
        MakeDebugOverlay();
    FireCreationEvent();
}

// Creates the parts of the renderer model, in the order of ForEachPart. Particle clouds and lightning are null if the
// file has invalid values for them. The empty geoset then takes their place, so that the following parts keep their
// numbers.
std::vector<HGrGeometry> CModel::CreatePartGeometries(HGrGeometry emptyGeoset) {
    if (!geometry->emitters.empty() || !geometry->lightning.empty() || !geometry->streaks.empty())
        particles = std::make_unique<MdlParticles>(*this);
    std::vector<HGrGeometry> parts;
    const auto addOrReplace = [&](const HandlePtr<HGrGeometry>& part) {
        parts.push_back(part ? part.get() : emptyGeoset);
    };
    for (u32 i = 0; i < geometry->geosets.size(); ++i)
        parts.push_back(geometry->levels[0][i].get());
    for (u32 i = 0; i < geometry->emitters.size(); ++i)
        addOrReplace(particles->clouds[i]);
    for (const MdlCloth& cloth : geometry->cloths) {
        cloths.emplace_back(MakeCloth(cloth));
        parts.push_back(cloths.back().get());
    }
    for (u32 i = 0; i < geometry->lightning.size(); ++i)
        addOrReplace(particles->lightning[i]);
    for (u32 i = 0; i < geometry->streaks.size(); ++i)
        parts.push_back(particles->streaks[i].get());
    return parts;
}

void CModel::CreateRenderModel() {
    const HandlePtr<HGrGeoset> emptyGeoset(GrGeosetCreate(0, GR_FVF_POSITION, nullptr, 0, nullptr, 0));
    const std::vector<HGrGeometry> geometries = CreatePartGeometries(emptyGeoset.get());
    std::vector<HGrMaterial> materials;
    ForEachPart([&](u32, u32 material) { materials.push_back(mainSet->materials[material].get()); });
    const std::vector<GrColor> colors(geometries.size(), BaseColor());
    renderModel.reset(
        GrModelCreate(u32(geometries.size()), geometries.data(), materials.data(), nullptr, colors.data()));
    state = MDL_STATE_FULL_DETAIL | (flags & MODEL_SHOW_AT_ONCE ? u32(MDL_STATE_READY) : 0);
    if (alpha != 255)
        ApplyMaterials();                         // a translucent model uses another set of materials
    constexpr u32 fromFile = 0xF0000000, assembled = 0xE0000000;
    GrModelSetDebugId(renderModel.get(),
                      FileNameToId(definition->name.c_str()) | (geometry->name.empty() ? assembled : fromFile));
}

// Stores the transforms that are not animated.
void CModel::SetFixedTransforms() {
    const FixedTransforms fixed = GetFixedTransforms(*geometry, definition->skeleton.texAnims);
    const GrTransScope texture(GR_TRANS_TEXTURE); // begins with the identity
    if (geometry->flags & MDL_GEO_IDENTITY_TRANSFORM)
        GrModelSetTexTransform(renderModel.get(), fixed.identity);
    if (geometry->flags & MDL_GEO_REMAP_TRANSFORM) {
        RemapCameraVectors();
        GrModelSetTexTransform(renderModel.get(), fixed.remap);
    }
    if (geometry->flags & MDL_GEO_ROOT_SLOT) {
        // The vertices of parts without a bone are in world coordinates, so their transform is the identity.
        const GrTransScope world(GR_TRANS_WORLD);
        const u32 rootSlot = MdlCountSkinBones(definition->skeleton);         // follows the slots of the bones
        GrModelSetTransform(renderModel.get(), rootSlot);
    }
}

void CModel::CreateLights() {
    for (const MdlLight& light : geometry->lights) {
        const GrColor color = u32(light.color.r) << 16 | u32(light.color.g) << 8 | light.color.b;
        lights.emplace_back(GrLightCreate(light.IsDirectional() ? GR_LIGHT_DIRECTIONAL : GR_LIGHT_POINT, color,
                                          light.intensity));
        if (light.rangeEnd != 0 && !light.IsDirectional())
            GrLightSetRange(lights.back().get(), light.rangeStart, light.rangeEnd);
        GrLightDisable(lights.back().get());      // enabled when its bone has been posed
    }
}

void CModel::DropRenderObjects() {
    MdlMaterialSetRelease(mainSet);
    MdlMaterialSetRelease(translucentSet);
    renderModel.reset();
    overlay.reset();
    cloths.clear();
    particles.reset();
    lights.clear();
}
