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
    return u32(std::count_if(skeleton.bones.begin(), skeleton.bones.end(),
                             [](const MdlBone& bone) { return !(bone.flags & MDL_BONE_AUXILIARY); }));
}

void MdlCreateGeosets(ModelGeometry& geometry) {
    if (!geometry.levels[0].empty())
        return;
    constexpr u32 flags = 3;
    for (const MdlGeoset& g : geometry.geosets) {
        HGrGeoset full = GrGeosetCreateEx(g.vertexCount, g.format, g.vertices.data(), u32(g.indices.size()),
                                          g.indices.data(), u32(g.groupBoneCounts.size()), g.groupBoneCounts.data(),
                                          u32(g.groupBones.size()), g.groupBones.data(), flags);
        geometry.levels[0].emplace_back(full);
        for (u32 level = 1; level < 3; ++level) {
            const auto& reduced = g.reduced[level - 1];
            geometry.levels[level].emplace_back(
                reduced ? GrGeosetCreateShared(full, u32(reduced->size()), reduced->data(), flags)
                        : HandleDuplicate(geometry.levels[level - 1].back().get()));
        }
    }
}

namespace {

// Only a skeleton that is posed needs this: files that lend their sequences to others may lack it.
bool BonesAddUp(const MdlSkeleton& skeleton) {
    u32 levels = 0, locations = 0;
    for (const MdlBone& bone : skeleton.bones) {
        const u32 unwind = bone.flags & MDL_BONE_UNWIND;
        if (unwind > levels)
            return false;
        levels = levels - unwind + 1;
        locations += MdlGetBoneLocationCount(bone.flags);
        if (levels > MDL_MAX_BONE_LEVELS)
            return false;
    }
    return locations == skeleton.locations.size();
}

// Geometry and definition are read apart. What the one names of the other is looked up here. Particles, lightning and
// ribbons whose place doesn't exist are merely left out.
bool Fits(const ModelGeometry& geometry, const ModelDefinition& definition) {
    for (const auto& group : geometry.visTargets)
        for (const MdlTarget& target : group)
            if (target.kind == MDL_TARGET_LOCATION && target.index >= definition.skeleton.locations.size())
                return false;
    return geometry.neededBoneCount <= MdlCountSkinBones(definition.skeleton) && BonesAddUp(definition.skeleton);
}

// From 1; 0: there is none.
template <typename T>
u32 NumberOf(const std::vector<MdlNamedTrack<T>>& tracks, u32 id) {
    const MdlNamedTrack<T>* track = MdlFindTrack(tracks, id);
    return track ? u32(track - tracks.data()) + 1 : 0;
}

// Files name tracks and texture animations by ids; from here on they are numbers.
void Resolve(ModelGeometry& geometry, ModelDefinition& definition) {
    const MdlDefinitionFile& file = *definition.file;
    for (MdlMaterial& material : geometry.materials)
        material.colorTrack = NumberOf(file.colorTracks, material.colorTrackId);
    for (MdlProgram& program : geometry.programs)
        program.colorTrack = NumberOf(file.colorTracks, program.colorTrackId);

    std::vector<MdlTexAnim>& texAnims = definition.skeleton.texAnims;
    const u32 identity = u32(texAnims.size()),
              remap = identity + (geometry.flags & MDL_GEO_IDENTITY_TRANSFORM ? 1 : 0);
    auto find = [&](u32 id) {
        for (u32 i = 0; i < texAnims.size(); ++i)
            if (texAnims[i].id == id)
                return i;
        return MDL_NO_TRANSFORM;
    };
    for (MdlStage& stage : geometry.stages) {
        if (stage.texArray < 0 && !stage.texAnimId) {
            stage.transform = remap;
            continue;
        }
        stage.transform = stage.texAnimId ? find(stage.texAnimId) : MDL_NO_TRANSFORM;
        if (stage.texArray < 0 && stage.transform != MDL_NO_TRANSFORM)
            texAnims[stage.transform].flags |= MDL_TEXANIM_REMAP;
    }
    for (MdlProgramParam& param : geometry.params) {
        param.transform = param.texAnimId ? find(param.texAnimId) : MDL_NO_TRANSFORM;
        if (param.transform == MDL_NO_TRANSFORM)
            param.transform = param.remaps && geometry.flags & MDL_GEO_REMAP_TRANSFORM ? remap : identity;
    }
    for (MdlConstant& constant : geometry.constants) {
        const bool isScalar = constant.flags & MDL_CONST_SCALAR, isBytes = constant.flags & MDL_CONST_BYTES;
        constant.track = isScalar ? isBytes ? NumberOf(file.byteTracks, constant.trackId)
                                            : NumberOf(file.floatTracks, constant.trackId)
                                  : isBytes ? NumberOf(file.colorTracks, constant.trackId)
                                            : NumberOf(file.vectorTracks, constant.trackId);
        constant.id = GrMatConstGetId(constant.name.c_str());
    }
}

HGrCloth MakeCloth(const MdlCloth& c) {
    GrClothDesc desc{};
    desc.texSetCount = c.texSets;
    desc.vertexCount = c.vertexCount;
    desc.vertices = c.vertices.data();
    desc.indices = c.indices;
    desc.pinnedCount = c.lockedCount;
    desc.matrices = c.matrices.data();
    desc.groupMatrixCounts = c.groupBoneCounts;
    desc.groupMatrices = c.groupBones;
    // A device that transforms also takes care of the normals' length.
    desc.flags = GrDevGetSetting(nullptr, GR_SETTING_CAPS) & DX_CAP_TRANSFORM ? 0u : u32(GR_CLOTH_UNIT_NORMALS);
    if (c.flags & MDL_CLOTH_DOUBLE_SIDED)
        desc.flags |= GR_CLOTH_DOUBLE_SIDED;
    if (c.flags & MDL_CLOTH_BLENDED)
        desc.flags |= GR_CLOTH_BLENDED;
    HGrCloth cloth = GrClothCreate(desc);

    auto constraints = [](const std::vector<MdlClothSpring>& springs) {
        std::vector<GrClothConstraint> out;
        for (const MdlClothSpring& spring : springs)
            out.push_back({spring.first, spring.second, spring.length});
        return out;
    };
    GrClothSetConstraints(cloth, 0, constraints(c.springs));
    if (!(c.flags & MDL_CLOTH_FULL_ONLY)) {
        std::vector<GrClothRefine> refines;
        for (const MdlClothRefine& r : c.refines)
            refines.push_back(
                {{r.weights[0], r.weights[1], r.weights[2]}, {r.vertices[0], r.vertices[1], r.vertices[2]}});
        GrClothAddCoarseLevel(cloth, c.reducedCount, c.reducedIndices, refines);
        GrClothSetConstraints(cloth, 1, constraints(c.reducedSprings));
    }
    for (const MdlClothCollider& collider : c.colliders)
        GrClothAddCollider(cloth, GrClothCollider(collider.kind), collider.bone, collider.point, collider.direction,
                           collider.radius);
    if (c.flags & MDL_CLOTH_BLENDED)
        GrClothSetBlendWeights(cloth, c.weights);
    return cloth;
}

HGrModel MakePlaceholder() {
    constexpr GrColor white = 0xFFFFFFFF;
    constexpr f32 TOP = -72, radius = 36;
    HandlePtr<HGrMaterial> material(GrMaterialCreateSolidDefault(white));
    return GrModelCreateCylinder({0, 0}, {TOP, 0}, radius, 4, material.get());
}

}  // namespace

u32 CModel::EffectTransform() const {
    return u32(definition->skeleton.texAnims.size()) + (geometry->flags & MDL_GEO_IDENTITY_TRANSFORM ? 1 : 0);
}

GrColor CModel::BaseColor() const {
    const f32* color = params[MODEL_PARAM_COLOR];
    auto byte = [](f32 value) { return u32(std::clamp(value, 0.0f, 1.0f) * 255); };
    return alpha << 24 | byte(color[0]) << 16 | byte(color[1]) << 8 | byte(color[2]);
}

void CModel::Build() {
    ASSERT(!renderModel);
    ModelGeometry& g = *geometry;
    ModelDefinition& d = *definition;
    const bool isEmpty = g.IsEmpty() || !d.HasSequences();
    if (isEmpty || !Fits(g, d)) {
        if (!isEmpty)
            LogPrintf(LOG_ERROR, "Model: the parts of '%S' don't fit its skeleton", FileNameForLog(d.name.c_str()));
        flags &= ~u32(MDL_INST_LOADED);
        const bool isUnseen = (g.name.empty() && g.IsEmpty()) || g.isLoading || d.IsLoading();
        renderModel.reset(isUnseen ? GrModelCreate(0, nullptr, nullptr, nullptr, nullptr) : MakePlaceholder());
        return;
    }

    flags |= MDL_INST_LOADED;
    if (d.flags & MDL_DEF_ANIMATED || g.flags & MDL_GEO_ANIMATED || !g.lights.empty() || !g.lightAnimations.empty() ||
        !g.cloths.empty() || !g.streakSegments.empty() || !d.skeleton.texAnims.empty())
        flags |= MDL_INST_ANIMATED;
    if (!d.file->colorTracks.empty())
        flags |= MDL_INST_COLOR_TRACKS | MDL_INST_ANIMATED;
    if (!g.programs.empty())
        flags |= MDL_INST_CONSTANTS | MDL_INST_ANIMATED;

    Resolve(g, d);
    MdlCreateGeosets(g);
    MdlLoadBlitTextures(g, flags, overrides);
    AcquireMainSet();
    AcquireTranslucentSet();

    // Parts come in this order: geosets, emitters, cloths, lightning, streaks.
    std::vector<HGrGeometry> geometries;
    std::vector<HGrMaterial> materials;
    auto add = [&](HGrGeometry part, u32 material) {
        geometries.push_back(part);
        materials.push_back(mainSet->materials[material].get());
    };
    for (u32 i = 0; i < g.geosets.size(); ++i)
        add(g.levels[0][i].get(), g.geosets[i].material);
    HandlePtr<HGrGeoset> nothing(GrGeosetCreate(0, GR_FVF_POSITION, nullptr, 0, nullptr, 0));
    auto orNothing = [&](const HandlePtr<HGrGeometry>& part) { return (part ? part : nothing).get(); };
    if (!g.emitters.empty() || !g.lightning.empty() || !g.streaks.empty())
        particles = std::make_unique<MdlParticles>(*this);
    for (u32 i = 0; i < g.emitters.size(); ++i)
        add(orNothing(particles->clouds[i]), g.emitters[i].material);
    for (const MdlCloth& cloth : g.cloths) {
        cloths.emplace_back(MakeCloth(cloth));
        add(cloths.back().get(), cloth.material);
    }
    for (u32 i = 0; i < g.lightning.size(); ++i)
        add(orNothing(particles->lightning[i]), g.lightning[i].material);
    for (u32 i = 0; i < g.streaks.size(); ++i)
        add(particles->streaks[i].get(), g.streaks[i].material);

    const std::vector<GrColor> colors(geometries.size(), BaseColor());
    renderModel.reset(GrModelCreate(u32(geometries.size()), geometries.data(), materials.data(), nullptr, colors.data()));
    state = 1 | (flags & MODEL_SHOW_AT_ONCE ? u32(MDL_STATE_READY) : 0);
    if (alpha != 255)
        ApplyMaterials();
    constexpr u32 ofAFile = 0xF0000000, putTogether = 0xE0000000;
    GrModelSetDebugId(renderModel.get(), FileNameToId(d.name.c_str()) | (g.name.empty() ? putTogether : ofAFile));

    u32 slot = u32(d.skeleton.texAnims.size());
    const GrTransScope texture(GR_TRANS_TEXTURE);
    if (g.flags & MDL_GEO_IDENTITY_TRANSFORM)
        GrModelSetTexTransform(renderModel.get(), slot++);
    if (g.flags & MDL_GEO_REMAP_TRANSFORM) {
        GrTransTranslate(GR_TRANS_TEXTURE, {0.5f, 0.5f, 0});
        GrTransScaleVec(GR_TRANS_TEXTURE, {0.5f, -0.5f, 1});
        GrModelSetTexTransform(renderModel.get(), slot);
    }
    if (g.flags & MDL_GEO_ROOT_SLOT) {
        const GrTransScope world(GR_TRANS_WORLD);
        GrModelSetTransform(renderModel.get(), MdlCountSkinBones(d.skeleton));
        GrModelSetTransform(renderModel.get(), 0);
    }
    if (effects[0])
        ApplyEffects();

    for (const MdlLight& light : g.lights) {
        const GrColor color = u32(light.color.r) << 16 | u32(light.color.g) << 8 | light.color.b;
        lights.emplace_back(GrLightCreate(light.IsDirectional() ? GR_LIGHT_DIRECTIONAL : GR_LIGHT_POINT, color,
                                          light.intensity));
        if (light.rangeEnd != 0 && !light.IsDirectional())
            GrLightSetRange(lights.back().get(), light.rangeStart, light.rangeEnd);
        GrLightDisable(lights.back().get());      // until its bone has placed it
    }
    StartLoopingSounds();
    if (overlayKind)
        MakeDebugOverlay();
    FireCreationEvent();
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
