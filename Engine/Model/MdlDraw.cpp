#include "Engine/Model/MdlDraw.h"
#include "Engine/Graphics/GrInternal.h"
#include "Engine/Graphics/GrLightInt.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/MdlImpostorInt.h"
#include "Engine/Model/MdlPreloadInt.h"
#include "Engine/Model/MdlTrack.h"

#include <algorithm>

namespace {

constexpr MdlTicks PURGE_INTERVAL = 1'000'000, FADE_IN_TIME = 40'000;
constexpr u32 MAX_VIEWS = 9;

// Squared distances at which the detail changes, for a model that is 72 units tall.
constexpr f32 FULL_DETAIL_DISTANCE_SQ = 500 * 500, HALF_DETAIL_DISTANCE_SQ = 1250 * 1250, REFERENCE_SIZE = 72;

constexpr GrMatrix34 IDENTITY{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, 0};

MdlTicks s_clock, s_sincePurge;
std::vector<MdlView> s_views{{{}, IDENTITY, IDENTITY}};
Vec3 s_wind;
s32  s_impostorSuppressions, s_fullDetailRequests;

// Waits for textures that are being loaded, but not for missing files.
void FinishLoading(const MdlMaterialSet& set) {
    const auto finishAll = [](const auto& textures) {
        for (const auto& texture : textures)
            if (texture)
                GrTextureFlushOps(texture.get());
    };
    finishAll(set.geometry->textures);
    finishAll(set.textures);
}

// Returns whether all materials of a model are loaded, so that it can be shown. If ModelForceImmediateMaterials is in
// effect, finishes loading them first.
bool TryFinishMaterials(const MdlMaterialSet& set) {
    if (MdlAreMaterialsImmediate())
        FinishLoading(set);
    return std::ranges::none_of(set.materials, GrMaterialIsLoading, &HandlePtr<HGrMaterial>::get);
}

void SetColumns(GrMatrix34& matrix, const Vec3& x, const Vec3& y, const Vec3& z) {
    GrMatrixSetRows(matrix, {x.x, y.x, z.x, 0}, {x.y, y.y, z.y, 0}, {x.z, y.z, z.z, 0});
}

// Returns the level of detail for a model: 0 is the highest, and 2 the lowest. Large models keep their detail for
// longer.
u32 ChooseLevel(const CModel& model) {
    if (s_fullDetailRequests != 0 || model.flags & MODEL_FULL_DETAIL)
        return 0;
    const ModelExtent& size = model.definition->file->vectors[0];
    const f32 scaledDistanceSq = Vec3LengthSq(MdlCurrentView().camera - model.position) * REFERENCE_SIZE /
                                 std::max(2 * size.radius, size.top - size.bottom);
    if (scaledDistanceSq >= FULL_DETAIL_DISTANCE_SQ)
        return scaledDistanceSq < HALF_DETAIL_DISTANCE_SQ ? 1 : 2;
    return 0;
}

// Returns whether a child is updated together with its parent. Children that were attached with MODEL_LINK_BY_POSITION
// usually aren't: they have their own position and direction, like a model that isn't attached.
bool IsUpdatedWithParent(const CModel& child, const MdlLocationState& location) {
    const bool isAlwaysUpdated =
        child.flags & MDL_INST_ALWAYS_ACTIVE || child.definition->file->kindFlags & MDL_KIND_ALWAYS_UPDATED;
    return isAlwaysUpdated || (location.isActive && !(child.flags & MDL_INST_BY_POSITION));
}

}  // namespace

// ---- Time and view ----

MdlTicks MdlClock() { return s_clock; }
const MdlView& MdlCurrentView() { return s_views.back(); }

void ModelAdvanceTime(f32 seconds) {
    const MdlTicks ticks = MdlSecondsToTicks(seconds);
    ImpostorTick();
    s_clock += ticks;
    MdlPreloadTick();
    s_sincePurge += ticks;
    if (s_sincePurge >= PURGE_INTERVAL) {
        s_sincePurge = 0;
        MdlPurgeExpired();
    }
    MdlMaterialCacheAge(ticks);
}

void ModelViewChanged(const Vec3& camera, const Vec3& direction) {
    MdlView& view = s_views.back();
    view.camera = camera;
    const Vec3 backward = -direction;
    if (backward.x == 0 && backward.y == 0)
        return;                                   // straight up or down: keep the previous orientation
    // Calculate rotations that turn the front of a model, which is (0, 1, 0), to the camera. The columns of a matrix
    // are the directions of the model's axes.
    const Vec2 right = Vec2Normalize({backward.y, -backward.x});
    const Vec3 toCamera = Vec3Normalize(backward);
    const Vec3 side{right.x, right.y, 0};
    SetColumns(view.billboard, side, toCamera, Vec3Cross(side, toCamera));
    SetColumns(view.upright, side, {-right.y, right.x, 0}, {0, 0, 1});
}
void ModelPushView() {
    ASSERT(s_views.size() < MAX_VIEWS);
    s_views.push_back(s_views.back());
}
void ModelPopView() {
    ASSERT(s_views.size() > 1);
    s_views.pop_back();
}
void ModelSetWind(const Vec3& wind) { s_wind = wind; }
void ModelSuppressImpostors(bool isSuppressed) { s_impostorSuppressions += isSuppressed ? 1 : -1; }
void ModelForceFullDetail(bool isForced) { s_fullDetailRequests += isForced ? 1 : -1; }

// ---- One model ----

bool CModel::DrawAsImpostor(std::vector<HGrModel>* list, u32 drawFlags) {
    if (!(flags & MDL_INST_IMPOSTOR) || !IsLoaded())
        return false;
    const bool canUseImpostors = ImpostorsAvailable() && s_impostorSuppressions == 0;
    if (canUseImpostors && (state & MDL_STATE_READY || TryFinishMaterials(*CurrentSet())))
        return impostor->Draw(*this, list, drawFlags);
    RestoreAlpha();
    return false;
}
void CModel::RestoreAlpha() {
    if (alpha != targetAlpha && !(state & MDL_STATE_FADE_PENDING))
        SetAlpha(targetAlpha);
}

static void SetDetailLevel(CModel& model, u32 level) {
    const u32 levelBit = 1u << level;
    if (model.state & levelBit)
        return;
    model.state = (model.state & ~u32(MDL_STATE_LEVELS)) | levelBit;
    for (u32 i = 0; i < model.geometry->geosets.size(); ++i)
        GrModelSetPartGeoset(model.renderModel.get(), i, model.geometry->levels[level][i].get());
}

// Selects the level of detail by the distance from the camera, and hides the parts that aren't drawn.
void CModel::SelectDetail(u32 drawFlags) {
    if (!IsLoaded())
        return;
    const u32 previousState = state;
    if (!(drawFlags & MODEL_DRAW_KEEP_DETAIL))
        SetDetailLevel(*this, ChooseLevel(*this));
    const auto setHidden = [&](u32 stateBit, bool isSet) { state = isSet ? state | stateBit : state & ~stateBit; };
    setHidden(MDL_STATE_EFFECTS_HIDDEN, drawFlags & MODEL_DRAW_NO_EFFECTS && !geometry->emitters.empty());
    // An effect that has stopped only shows its remaining particles.
    setHidden(MDL_STATE_PARTS_HIDDEN, drawFlags & MODEL_DRAW_NO_PARTS || flags & MDL_INST_STOPPED);
    if (state == previousState)
        return;
    for (u32 part = 0; part < FirstClothPart(); ++part)
        GrModelSetPartVisible(renderModel.get(), part, !IsHidden(part));
    HideInactiveGroups();
}

// Returns whether a part is hidden for a reason other than its visibility group.
bool CModel::IsHidden(u32 part) const {
    if (part < geometry->geosets.size())
        return state & MDL_STATE_PARTS_HIDDEN || (geometry->geosets[part].isDetail && state & MDL_STATE_FAR);
    return part < FirstClothPart() && state & MDL_STATE_EFFECTS_HIDDEN;
}

// Hides the parts of hidden visibility groups again, after all parts have been shown.
void CModel::HideInactiveGroups() {
    for (u32 i = 0; i < geometry->visTargets.size(); ++i)
        for (const MdlTarget& target : geometry->visTargets[i])
            if (!(visBits >> i & 1) && target.kind != MDL_TARGET_LIGHT && target.kind != MDL_TARGET_LOCATION)
                EnableTarget(target, false);
    MarkDirty();
}

void CModel::Append(std::vector<HGrModel>& list) const {
    if (alpha != 0)
        list.push_back(renderModel.get());
    if (overlay)
        list.push_back(overlay.get());
}

void CModel::AppendWithChildren(std::vector<HGrModel>& list) {
    Append(list);
    if (IsLoaded())
        ForEachChild([&](u32 location, CModel* child) {
            if (locations[location].isActive)
                child->AppendWithChildren(list);
        });
}

// Called when the sequence of a temporary effect has ended. Returns true when its last particles are gone, too.
static bool HasFadedOut(CModel& effect) {
    effect.StopEmitting();
    return effect.GetTimeLeft() == 0;
}

// Expects the model's matrix on the world stack. `list` is null if the model isn't visible. A temporary effect keeps
// MDL_INST_DIRTY until it has ended (HasEnded).
void CModel::Update(MdlTicks ticks, std::vector<HGrModel>* list, u32 drawFlags) {
    MoveSounds();
    const bool canChange = IsLoaded() && flags & (MDL_INST_DIRTY | MDL_INST_ANIMATED);
    if (!canChange) {
        if (list) {
            StoreWorldMatrix(0);
            if (!(drawFlags & MODEL_DRAW_HIDDEN))
                AppendWithChildren(*list);
        }
        return;
    }
    // The following steps set MDL_INST_DIRTY again if the next frame has to update the model, too. A model that isn't
    // visible keeps the flag, because it is only posed when it is visible again.
    if (list)
        flags &= ~u32(MDL_INST_DIRTY);
    const f32 weight = AdvanceBlend(ticks);       // sets MDL_INST_DIRTY while a sequence is playing
    const bool hasSequenceEnded = !(flags & MDL_INST_DIRTY);
    if (flags & MDL_INST_UNTIL_DONE && hasSequenceEnded) {
        if (HasFadedOut(*this))
            return;
        MarkDirty();                              // the effect hasn't ended until its particles are gone
    }
    if (list)
        UpdateVisible(ticks, weight, *list, drawFlags);
    else
        AdvanceHidden(ticks);
}

// Returns whether a temporary effect has ended, according to its last update. The parent then detaches it.
static bool HasEnded(const CModel& effect) {
    return effect.flags & MDL_INST_UNTIL_DONE && !(effect.flags & MDL_INST_DIRTY);
}

// Poses the model, with its materials, particles, cloths, lights and children, and adds it to the list. `weight` is the
// weight of the secondary sequence.
void CModel::UpdateVisible(MdlTicks ticks, f32 weight, std::vector<HGrModel>& list, u32 drawFlags) {
    ShowWhenReady();
    if (state & MDL_STATE_MATERIAL_PENDING)
        ApplyMaterials();
    if (!(drawFlags & MODEL_DRAW_HIDDEN) && state & MDL_STATE_READY)
        Append(list);
    Pose(weight);
    AnimateColors();
    AnimateConstants();
    AnimateVisibility();
    if (particles) {
        flags &= ~u32(MDL_INST_PARTICLES);
        if (particles->Step(ticks))
            flags |= MDL_INST_PARTICLES;
    }
    StepCloths(ticks, drawFlags);
    AnimateLights();

    if (UpdateChildren(ticks, list, drawFlags) & MDL_INST_CHANGING)
        MarkDirty();
}

// Updates the alpha of a model whose textures are ready, and which fades in because they weren't ready at first.
static void FadeIn(CModel& model) {
    const MdlTicks sinceReady = s_clock - model.visibleSince;
    if (sinceReady < FADE_IN_TIME) {
        model.SetAlpha(u32(model.targetAlpha * sinceReady / FADE_IN_TIME));
    } else {
        model.state &= ~u32(MDL_STATE_FADE_PENDING);
        model.SetAlpha(model.targetAlpha);
    }
}

// Checks whether the textures of a model that isn't shown yet are ready, and updates the model's state.
static void CheckTextures(CModel& model) {
    if (TryFinishMaterials(*model.CurrentSet())) {
        model.state |= MDL_STATE_READY;
        model.visibleSince = s_clock;
    } else {
        model.state |= MDL_STATE_FADE_PENDING;
        model.MarkDirty();
    }
    model.flags |= MODEL_SHOW_AT_ONCE;            // if the model is built again, it doesn't fade in again
}

// If all textures are ready when the model is first drawn, it appears immediately. Otherwise, it goes through these
// phases:
//   waiting for textures   MDL_STATE_FADE_PENDING is set
//   fading in              MDL_STATE_FADE_PENDING and MDL_STATE_READY are set
//   visible                MDL_STATE_READY is set
void CModel::ShowWhenReady() {
    if (!(state & MDL_STATE_READY))
        CheckTextures(*this);
    const bool isFadingIn = state & MDL_STATE_FADE_PENDING && state & MDL_STATE_READY;
    if (isFadingIn)
        FadeIn(*this);
    else if (alpha != targetAlpha && !(flags & MDL_INST_IMPOSTOR))            // impostors set the alpha of their models
        SetAlpha(targetAlpha);
}

// Sets the world stack to the matrix for an attached model: that of its location, with the attached model's scale.
static void LoadChildMatrix(const CModel& child) {
    GrTransLoadModelTransform(child.renderModel.get(), 0);      // stored by PoseLocation
    if (child.scale != 1)
        GrTransScale(GR_TRANS_WORLD, child.scale);
}

// Sets the child's first transform slot, which is the space in which an effect's particles move. Usually, this is the
// location of the effect. Flags in its file select the parent's position or matrix instead, but new particles still
// start at the location. If any of the effect's bones move vertices, Pose replaces this slot with the matrix of the
// first of them.
void CModel::SetParticleSpace(const CModel& child) {
    const u32 kindFlags = child.definition->file->kindFlags;
    if (!(kindFlags & (MDL_KIND_AT_PARENT | MDL_KIND_WITH_PARENT)))
        return;
    const GrTransScope world(GR_TRANS_WORLD);
    if (kindFlags & MDL_KIND_AT_PARENT)
        GrTransTranslate(GR_TRANS_WORLD, position);
    else
        LoadUnscaledMatrix();
    GrModelSetTransform(child.renderModel.get(), 0);
}

// Updates the attached models. Returns the combined flags of those that are still attached.
u32 CModel::UpdateChildren(MdlTicks ticks, std::vector<HGrModel>& list, u32 drawFlags) {
    u32 changes = 0;
    ForEachChild([&](u32 location, CModel* child) {
        if (IsUpdatedWithParent(*child, locations[location]))
            changes |= UpdateChild(location, *child, ticks, list, drawFlags);
    });
    return changes;
}

// Children fade in together with their parent. Otherwise, a sword could float in the air. Returns false while the child
// has to stay hidden, because the parent is waiting for its textures.
static bool FadeInWithParent(CModel& child, const CModel& parent) {
    const bool isFadingTogether = child.flags & MDL_INST_PARENT_ALPHA && parent.state & MDL_STATE_FADE_PENDING;
    if (!isFadingTogether)
        return true;
    child.state |= MDL_STATE_FADE_PENDING;
    child.visibleSince = parent.visibleSince;
    return parent.state & MDL_STATE_READY;
}

// Updates a child, and detaches it if it has ended. Returns its flags if it is still attached, and otherwise 0.
u32 CModel::UpdateChild(u32 location, CModel& child, MdlTicks ticks, std::vector<HGrModel>& list, u32 drawFlags) {
    const bool canBeShown = FadeInWithParent(child, *this);
    const bool isEffect = child.definition->file->kindFlags & MDL_KIND_EFFECTS;
    if (!canBeShown || (isEffect && drawFlags & MODEL_DRAW_NO_EFFECTS))
        drawFlags |= MODEL_DRAW_HIDDEN;

    LoadChildMatrix(child);
    SetParticleSpace(child);
    child.position = position;
    if (child.particles)
        child.particles->BindSurface(renderModel.get(), u32(geometry->geosets.size()));
    child.SelectDetail(drawFlags);
    child.Update(ticks, &list, drawFlags);
    if (!HasEnded(child))
        return child.flags;
    Unlink(definition->skeleton.locations[location].key, &child);
    return 0;
}

// Moves the locations and lights by `offset`. Called if the model has moved, but isn't posed because it is hidden.
void CModel::MoveLocationsAndLights(const Vec3& offset) {
    for (MdlLocationState& location : locations)
        location.position += offset;
    for (const auto& light : lights) {
        const CGrLight* lightObject = HandleGet(light.get(), HandleKey("grlt"));
        if (lightObject->kind == GR_LIGHT_POINT)
            GrLightSetPosition(light.get(), lightObject->vector + offset, false);
    }
}

// Advances the sequences of a temporary effect. Returns false if they have ended.
bool CModel::AdvanceTemporary(MdlTicks ticks) {
    flags &= ~u32(MDL_INST_DIRTY);
    AdvanceBlend(ticks);                          // sets MDL_INST_DIRTY again unless the effect has ended
    return flags & MDL_INST_DIRTY;
}

// Updates a model that isn't visible, without posing its skeleton. Temporary effects continue and end, because
// otherwise all of them would appear at the same time when the model is visible again.
void CModel::AdvanceHidden(MdlTicks ticks) {
    const Vec3 offset = position - posedPosition;
    posedPosition = position;
    if (offset != Vec3{})
        MoveLocationsAndLights(offset);
    ForEachChild([&](u32 location, CModel* child) {
        child->position = position;
        child->MoveSounds();
        child->AdvanceHidden(ticks);
        const bool isTemporary = child->flags & MDL_INST_UNTIL_DONE && child->IsLoaded();
        if (isTemporary && !child->AdvanceTemporary(ticks))
            Unlink(definition->skeleton.locations[location].key, child);
    });
}

// Uses the coarser mesh for cloths at a distance.
static void SelectClothLevel(CModel& model) {
    const bool isReduced = !(model.state & MDL_STATE_FULL_DETAIL), wasReduced = model.state & MDL_STATE_CLOTH_REDUCED;
    if (isReduced == wasReduced)
        return;
    model.state ^= MDL_STATE_CLOTH_REDUCED;
    for (const auto& cloth : model.cloths)
        GrClothSetLevel(cloth.get(), isReduced);
}

// Moves the cloths, which follow the model and the wind.
void CModel::StepCloths(MdlTicks ticks, u32 drawFlags) {
    if (cloths.empty())
        return;
    if (!(drawFlags & MODEL_DRAW_KEEP_DETAIL))
        SelectClothLevel(*this);
    if (ticks > 0) {
        // Cloths don't move while the model is off-screen. Make up for that time now.
        ticks = std::max(ticks, s_clock - clothsSteppedAt);
        clothsSteppedAt = s_clock;
    }
    constexpr f32 gravity = 980;
    for (u32 i = 0; i < cloths.size(); ++i) {
        const MdlCloth& record = geometry->cloths[i];
        // Heavy cloths also fall faster, unlike in reality. The masses in the files are made for this formula.
        const Vec3 push = s_wind * (1 / record.mass) + Vec3{0, 0, gravity * record.mass};
        GrClothStep(cloths[i].get(), record.iterations, f32(ticks) / MDL_TICKS_PER_SECOND, renderModel.get(),
                    FirstClothPart() + i, push, record.mass);
    }
}

void CModel::AnimateLights() {
    for (const MdlLightAnimation& animation : geometry->lightAnimations) {
        const u32 lightIndex = animation.light - 1;             // files count lights from 1
        const MdlLight& record = geometry->lights[lightIndex];
        auto getValue = [&](const auto& track, auto defaultValue) {
            return track.IsEmpty() ? defaultValue : MdlEvaluate(track, primary.time);
        };
        const MdlColor3 color = getValue(animation.color, record.color);
        HGrLight light = lights[lightIndex].get();
        GrLightSetDiffuse(light, u32(color.r) << 16 | u32(color.g) << 8 | color.b,
                          getValue(animation.intensity, record.intensity));
        const f32 rangeEnd = getValue(animation.rangeEnd, record.rangeEnd);
        if (rangeEnd != 0 && !record.IsDirectional())
            GrLightSetRange(light, getValue(animation.rangeStart, record.rangeStart), rangeEnd);
    }
}

void CModel::StopEmitting() {
    flags |= MDL_INST_STOPPED;
    if (particles)
        particles->StopEmitting();
    ForEachChild([](u32, CModel* child) { child->StopEmitting(); });
}
f32 CModel::GetTimeLeft() {
    f32 longest = particles ? particles->GetTimeLeft() : 0;
    ForEachChild([&](u32, CModel* child) { longest = std::max(longest, child->GetTimeLeft()); });
    return longest;
}
f32 ModelGetEffectTimeLeft(HModel model, bool stop) {
    if (stop)
        MdlGet(model)->StopEmitting();
    return MdlGet(model)->GetTimeLeft();
}

// `list` is null if the model isn't visible. The model's time still advances.
u32 ModelRender(HModel handle, std::vector<HGrModel>* list, f32 seconds, u32 drawFlags) {
    CModel* model = MdlGet(handle);
    if (model->DrawAsImpostor(list, drawFlags)) {
        model->AdvanceHidden(MdlSecondsToTicks(seconds));
        return model->flags;
    }
    model->SelectDetail(drawFlags);
    if (model->flags & MDL_INST_CHANGING) {
        if (list) {
            model->LoadWorldMatrix();
            model->StoreWorldMatrix(0);
        }
        model->Update(MdlSecondsToTicks(seconds), list, drawFlags);
    } else if (list) {
        model->AppendWithChildren(*list);
    }
    return model->flags;
}
