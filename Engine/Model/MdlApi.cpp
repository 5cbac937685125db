#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Model/MdlCombine.h"
#include "Engine/Model/MdlImpostorInt.h"
#include "Engine/Model/MdlInstance.h"
#include "Engine/Model/MdlPreloadInt.h"
#include "Engine/Model/MdlSeq.h"

#include <algorithm>
#include <bit>
#include <limits>

namespace {

constexpr u32 MODEL_KEY = HandleKey("mdl ");
constexpr f32 UNIT_TOLERANCE = 0.01f;             // tolerance for the squared length of unit vectors
constexpr f32 MAX_SCALE = 10'000;

u32  s_modelCount;
TList<CModel, &CModel::incompleteLink> s_incompleteModels;
bool s_keepsCache;

void ReleaseAllData() {
    MdlPurgeAll();
    MdlMaterialsReleaseBuiltins();
    MdlEffectsRelease();
    MdlMaterialCacheFlush();
}

u32 GetAsyncFlag(u32 createFlags) { return createFlags & MODEL_LOAD_ASYNC ? u32(MDL_WANT_ASYNC) : 0; }

bool IsUnit(const Vec3& v) { return std::fabs(Vec3LengthSq(v) - 1) < UNIT_TOLERANCE; }

HModel CreateInstance(MdlLoaded loaded, const Vec3& position, u32 flags, const ModelTextures* textures,
                      u32 effectDepth = 0) {
    CModel* model = new CModel(std::move(loaded), position, flags);
    HModel handle = MdlWrap(model);
    model->effectDepth = effectDepth;
    for (u32 slot = 0; textures && slot < MODEL_TEXTURE_SLOTS; ++slot)
        if ((*textures)[slot])
            model->overrides[slot].reset(HandleDuplicate((*textures)[slot]));
    model->Build();
    model->UpdatePendingFiles();
    return handle;
}

// Continues a sequence at the same position in another repertoire. If the repertoire doesn't have it, returns false and
// clears the sequence.
bool ContinueSequence(MdlSequenceState& state, const MdlRepertoire& repertoire) {
    const MdlSequence* previous = state.sequence;
    const MdlSequence* current = previous ? repertoire.Find(previous->id, previous->variant) : nullptr;
    if (current)
        state.time = std::min<MdlTicks>(state.time - previous->start + current->start, current->end);
    state.sequence = current;
    return current != nullptr;
}

}  // namespace

CModel* MdlGet(HModel handle) {
    CModel* model = HandleGet(handle, MODEL_KEY);
    ASSERT(model);
    return model;
}
HModel MdlWrap(CModel* model) { return HandleCreate(model, "HModel", MODEL_KEY); }

// ---- Creation and destruction ----

CModel::CModel(MdlLoaded loaded, const Vec3& startPosition, u32 createFlags)
    : geometry(std::move(loaded.geometry)), definition(std::move(loaded.definition)), position(startPosition),
      flags(createFlags | MDL_INST_DIRTY | MDL_INST_ORIENTED) {
    ++s_modelCount;
    ApplyRepertoire();
    ApplyDefinitionFile();
}

void CModel::ApplyDefinitionFile() {
    appliedFile = definition->file;
    MakeLocations();
    if (definition->flags & MDL_DEF_IMPOSTOR && !(flags & MODEL_NO_IMPOSTOR)) {
        impostor = std::make_unique<MdlImpostor>(*this);
        SetImpostorDistance(impostorDistance);
    }
}

// Continues the playing sequences in a new repertoire, and stops those that it doesn't have.
void CModel::ContinueSequences() {
    std::erase_if(layers, [&](MdlLayer& layer) { return !ContinueSequence(layer, *repertoire); });
    const MdlSequence& first = repertoire->sequences[0];
    if (!ContinueSequence(primary, *repertoire))
        primary = {primary.flags, first.start, &first};
    if (!ContinueSequence(secondary, *repertoire)) {
        transitionTime = transitionLength = 0;
        flags &= ~u32(MDL_INST_BLENDS_SEGMENT);
    }
}

// Called when the definition may have a new repertoire. The playing sequence continues. If the requested sequence
// wasn't available until now, it starts.
void CModel::ApplyRepertoire() {
    const auto previousRepertoire = std::exchange(repertoire, definition->repertoire);
    if (repertoire == previousRepertoire || repertoire->sequences.empty())
        return;
    ContinueSequences();
    const bool hadSequences = previousRepertoire && !previousRepertoire->sequences.empty();
    const bool mustPlayRequested =
        !requestedSequences.empty() &&
        (!hadSequences || FindSequence(requestedSequences)->id != primary.sequence->id);
    if (mustPlayRequested)
        Play(requestedSequences, requestedFlags);
    if (!hadSequences)
        transitionTime = transitionLength = 0;    // the model wasn't visible before: nothing to blend from
}

// Releases everything here, because ReleaseAllData below only deletes data that isn't in use any more.
CModel::~CModel() {
    impostor.reset();
    pendingLinks.clear();
    ForEachChild([](u32, CModel* child) {
        child->flags &= ~u32(MDL_INST_LINKED);
        child->Release();
    });
    DropRenderObjects();
    geometry = {};
    definition = {};
    repertoire = {};
    sharedSkeleton = {};
    parts.clear();
    if (--s_modelCount == 0 && !s_keepsCache)
        ReleaseAllData();
}

void CModel::MakeLocations() {
    constexpr f32 nowhere = std::numeric_limits<f32>::infinity();
    locations.assign(definition->skeleton.locations.size(), {});
    for (MdlLocationState& location : locations)
        location.position = {nowhere, nowhere, nowhere};
}

HModel ModelCreate(const char16_t* name, const Vec3& position, u32 flags, const ModelTextures* textures) {
    return CreateInstance(MdlLoadModelFile(name, MDL_WANT_BOTH | GetAsyncFlag(flags)), position, flags, textures);
}
HModel ModelCreateSimple(const char16_t* name, const Vec3& position) { return ModelCreate(name, position, 0); }
HModel MdlCreateEffect(const char16_t* name, const CModel& creator) {
    return CreateInstance(MdlLoadModelFile(name, MDL_WANT_BOTH), creator.position, 0, nullptr, creator.effectDepth + 1);
}

HModel ModelCreateAssembled(const char16_t* skeleton, const Vec3& position, u32 flags, const ModelTextures* textures) {
    const MdlRef<ModelDefinition> shared =
        MdlLoadModelFile(skeleton, MDL_WANT_DEFINITION | GetAsyncFlag(flags)).definition;
    const HModel handle =
        CreateInstance({new ModelGeometry(u""), shared->Clone()}, position, flags | MODEL_NO_IMPOSTOR, textures);
    MdlGet(handle)->sharedSkeleton = shared;
    MdlGet(handle)->UpdatePendingFiles();
    return handle;
}

// Combines the parts with the skeleton. This creates a new skeleton, so the children, which refer to its locations,
// have to be added again.
void CModel::CombineParts(std::span<const MdlRef<ModelGeometry>> newParts, u32* classFlags) {
    const std::vector<MdlLocation> oldLocations = definition->skeleton.locations;
    std::vector<MdlLocationState> oldStates = std::move(locations);
    definition->ResetSkeleton();
    bool hasOverride[MODEL_TEXTURE_SLOTS];
    for (u32 slot = 0; slot < MODEL_TEXTURE_SLOTS; ++slot)
        hasOverride[slot] = overrides[slot] != nullptr;
    MdlCombineModel(*geometry, newParts, *definition, hasOverride, classFlags);
    MakeLocations();
    KeepChildren(oldLocations, std::move(oldStates));
}

void CModel::SetParts(std::span<const MdlRef<ModelGeometry>> newParts, u32* classFlags) {
    const bool isLoaded = definition->HasSequences();
    if (isLoaded && !(definition->flags & MDL_DEF_FOR_PARTS)) {
        LogPrintf(LOG_ERROR, "Model: '%S' can't be assembled from parts", FileNameForLog(definition->name.c_str()));
        return;
    }
    DropRenderObjects();
    geometry->Clear();
    if (flags & MODEL_NO_OWN_TEXTURES)
        geometry->flags = MDL_GEO_OVERRIDES_ONLY;
    // A model that is still fading in mustn't appear suddenly.
    if (state & MDL_STATE_FADE_PENDING)
        flags &= ~u32(MODEL_SHOW_AT_ONCE);

    // Layers refer to the bones of the skeleton, so they are added again to the new one.
    const std::vector<MdlLayer> oldLayers = std::exchange(layers, {});
    CombineParts(newParts, classFlags);
    Build();
    drawLayer = GR_LAYER_CHARACTERS;              // only characters and what they wear are assembled from parts
    GrModelSetLayer(renderModel.get(), drawLayer);
    for (const MdlLayer& previous : oldLayers)
        AddLayer(*previous.sequence, previous.weight, previous.flags);

    visBits = ~0u;                                // a new renderer model shows all visibility groups
    MarkDirty();
    if (alpha != 255)
        flags |= MDL_INST_COLORS_DIRTY;
    parts.assign(newParts.begin(), newParts.end());
    UpdatePendingFiles();
}

// Returns the first location with this key that has no children yet, or null. Several locations can have the same key.
MdlLocationState* CModel::FindFreeLocation(u32 key) {
    if (!key)
        return nullptr;
    for (u32 i = 0; i < locations.size(); ++i)
        if (definition->skeleton.locations[i].key == key && locations[i].children.empty())
            return &locations[i];
    return nullptr;
}

// After the skeleton of an assembled model has changed, keeps children attached if their location still exists.
void CModel::KeepChildren(const std::vector<MdlLocation>& oldLocations, std::vector<MdlLocationState> oldStates) {
    for (u32 i = 0; i < oldStates.size(); ++i) {
        if (MdlLocationState* location = FindFreeLocation(oldLocations[i].key)) {
            *location = std::move(oldStates[i]);
            location->isActive = true;
            continue;
        }
        // There is no free location with this key any more.
        for (CModel* child : oldStates[i].children) {
            child->flags &= ~u32(MDL_INST_LINKED);
            --childCount;
            child->Release();
        }
    }
}

void ModelSetPartFiles(HModel model, u32 count, const char16_t* const* names, u32* classFlags) {
    ASSERT(count > 0);
    std::vector<MdlRef<ModelGeometry>> parts;
    for (u32 i = 0; i < count; ++i)
        parts.push_back(MdlLoadModelFile(names[i], MDL_WANT_GEOMETRY | GetAsyncFlag(MdlGet(model)->flags)).geometry);
    MdlGet(model)->SetParts(parts, classFlags);
}

void ModelSetPartFileIds(HModel model, u32 count, const u32* ids, u32* classFlags) {
    std::vector<std::u16string> names;
    std::vector<const char16_t*> pointers;
    for (u32 i = 0; i < count; ++i)
        names.push_back(MdlFileIdToName(ids[i]));
    for (const std::u16string& name : names)
        pointers.push_back(name.c_str());
    ModelSetPartFiles(model, count, pointers.data(), classFlags);
}

u32 CModel::CountPendingFiles() const {
    const auto isPending = [](const auto& record) { return record->pendingFileId != 0; };
    const ModelDefinition& fileDefinition = GetFileDefinition();
    const bool needsDefinition = isPending(&fileDefinition) || appliedFile != fileDefinition.file;
    const bool needsSequences = repertoire->sequences.empty() && repertoire->hasPendingFiles;
    return isPending(geometry) + (needsDefinition || needsSequences) + u32(std::ranges::count_if(parts, isPending));
}

void CModel::UpdatePendingFiles() {
    pendingFileCount = CountPendingFiles();
    isComing = geometry->isLoading || GetFileDefinition().IsLoading();
    incompleteLink.Unlink();
    if (!pendingFileCount)
        parts.clear();
    if (pendingFileCount || repertoire->hasPendingFiles || IsCreationEffectPending())
        s_incompleteModels.AddTail(this);
}

// Creates the renderer objects again, after a file has arrived that this model was waiting for.
void CModel::BuildAgain() {
    if (!parts.empty()) {
        SetParts(std::exchange(parts, {}), nullptr);
        return;
    }
    if (sharedSkeleton)
        return;                                   // an assembled model that doesn't have its parts yet
    DropRenderObjects();
    Build();
    GrModelSetLayer(renderModel.get(), drawLayer);
    MarkDirty();
}

// Copies changes of the shared definition to an assembled model, which has its own copy of the definition.
void CModel::UpdateOwnDefinition(bool hasNewDefinition) {
    if (hasNewDefinition)
        definition->CopyFrom(*sharedSkeleton);
    else
        definition->repertoire = sharedSkeleton->repertoire;
}

// Applies files that have been loaded since the previous call. The definition comes first, because everything else
// depends on its skeleton and its sequences.
void CModel::Complete() {
    const bool hasNewDefinition = appliedFile != GetFileDefinition().file;
    if (sharedSkeleton)
        UpdateOwnDefinition(hasNewDefinition);
    ApplyRepertoire();
    if (hasNewDefinition)
        ApplyDefinitionFile();
    const bool hasFileArrived = CountPendingFiles() != pendingFileCount;
    if (hasFileArrived)
        BuildAgain();
    // The file of the creation effect says where the effect belongs on the model. When this file has arrived, create
    // the effect again, which also attaches it.
    const bool canAttachEffect = IsCreationEffectPending() && !creationEffect->definition->pendingFileId;
    if (canAttachEffect)
        FireCreationEvent();
    UpdatePendingFiles();
    // Sequences only exist once the definition file has been loaded. That file also contains the locations, so the
    // waiting models can be attached now.
    if (!repertoire->sequences.empty())
        for (const PendingLink& link : std::exchange(pendingLinks, {}))
            Link(link.key, link.child.Get(), link.flags);
}

void MdlCompleteModels() {
    std::vector<MdlRef<CModel>> models;           // completing a model can destroy others
    for (CModel& model : s_incompleteModels)
        models.emplace_back(&model);
    for (const auto& model : models)
        model->Complete();
}

void ModelSetKeepCache(bool isKept) { s_keepsCache = isKept; }
void ModelFlushCaches() {
    MdlPreloadFlush();
    ReleaseAllData();
}

// ---- Placement ----

void CModel::SetPosition(const Vec3& newPosition) {
    position = newPosition;
    MarkDirty();
    if (impostor)
        impostor->OnModelMoved(*this);
}

void ModelSetPositionOnly(HModel handle, const Vec3& position) {
    CModel* model = MdlGet(handle);
    model->forward = {0, 1, 0};
    model->up = {0, 0, -1};
    model->flags &= ~u32(MDL_INST_ORIENTED);
    model->SetPosition(position);
}

void ModelSetPositionForward(HModel handle, const Vec3& position, const Vec3& forward) {
    if (!IsUnit(forward))
        LogPrintf(LOG_ERROR, "ModelSetPosition: Invalid forward(%f,%f,%f)", forward.x, forward.y, forward.z);
    CModel* model = MdlGet(handle);
    model->forward = forward;
    model->up = {0, 0, -1};
    model->flags |= MDL_INST_ORIENTED;
    model->SetPosition(position);
}

void ModelSetPosition(HModel handle, const Vec3& position, const Vec3& forward, const Vec3& up) {
    CModel* model = MdlGet(handle);
    if (IsUnit(forward) && IsUnit(up)) {
        model->forward = forward;
        model->up = up;
    } else {
        LogPrintf(LOG_ERROR, "ModelSetPosition: Invalid forward(%f,%f,%f) mag %f or up(%f,%f,%f) mag %f", forward.x,
                  forward.y, forward.z, Vec3LengthSq(forward), up.x, up.y, up.z, Vec3LengthSq(up));
        model->forward = {0, 1, 0};
        model->up = {0, 0, -1};
    }
    model->flags |= MDL_INST_ORIENTED;
    model->SetPosition(position);
}

// Sets the directions in which the model's front and top point. Apart from signs, they are columns 1 and 2 of its
// rotation matrix (counted from 0), but the members `forward` and `up` contain rows 1 and 2 (see ModelBuildMatrix).
void CModel::SetDirections(Vec3 newForward, Vec3 newUp) {
    const Vec3 side = Vec3Cross(newForward, newUp);
    forward = {side.y, newForward.y, newUp.y};
    up = {side.z, newForward.z, newUp.z};
}
void ModelSetPositionFacing(HModel handle, const Vec3& position, const Vec3& forward, const Vec3& up) {
    ModelSetPosition(handle, position, forward, up);
    CModel* model = MdlGet(handle);
    model->SetDirections(model->forward, model->up);
}

f32 ModelGetScale(HModel handle) { return MdlGet(handle)->scale; }
void ModelSetScale(HModel handle, f32 scale) {
    ASSERT(scale > 0 && scale < MAX_SCALE);
    CModel* model = MdlGet(handle);
    model->scale = scale;
    model->MarkDirty();
}

void ModelBuildMatrix(const Vec3& position, const Vec3& forward, const Vec3& up, f32 scale, f32 (&rows)[3][4]) {
    const Vec3 side = Vec3Cross(forward, up);
    const f32 axes[3][4] = {
        {-side.x * scale, side.y * scale, -side.z * scale, position.x},
        {-forward.x * scale, forward.y * scale, -forward.z * scale, position.y},
        {-up.x * scale, up.y * scale, -up.z * scale, position.z},
    };
    std::copy(&axes[0][0], &axes[0][0] + 12, &rows[0][0]);
}

// ---- Links ----

void CModel::Link(u32 key, CModel* child, u32 linkFlags) {
    if (pendingFileCount && repertoire->sequences.empty()) {
        // The locations are not known yet. Temporary effects are not worth waiting for.
        if (!(linkFlags & MODEL_LINK_UNTIL_DONE))
            pendingLinks.push_back({key, child, linkFlags});
        return;
    }
    if (child->flags & MDL_INST_LINKED) {
        LogPrintf(LOG_ERROR, "ModelLink(): Trying to link model that is already linked");
        return;
    }
    const auto& skeletonLocations = definition->skeleton.locations;
    const auto found = std::ranges::find(skeletonLocations, key, &MdlLocation::key);
    const std::u16string childName = FileNameForLog(child->definition->name.c_str());
    if (found == skeletonLocations.end()) {
        LogPrintfOnce(LOG_PERF, __FILE_NAME__, __LINE__, "Model %S missing link location %#x for model %S",
                      FileNameForLog(definition->name.c_str()), key, childName);
        return;
    }
    if (linkFlags & MODEL_LINK_UNTIL_DONE) {
        if (!child->IsLoaded()) {
            LogPrintf(LOG_ERROR, "Model %S: invalid model file cannot be linked", childName);
            return;
        }
        child->flags |= MDL_INST_UNTIL_DONE;
    }
    AddChild(locations[size_t(found - skeletonLocations.begin())], child, linkFlags);
}

void CModel::AddChild(MdlLocationState& location, CModel* child, u32 linkFlags) {
    child->flags |= MDL_INST_LINKED;
    child->UpdateImpostorFlag();
    location.children.push_back(child);
    child->AddRef();
    ++childCount;
    child->InheritFrom(*this, linkFlags);
    MarkDirty();
}

// Called after the model has been attached to a parent. Adopts the parent's properties, except those that the flags
// exclude.
void CModel::InheritFrom(CModel& parent, u32 linkFlags) {
    if (linkFlags & MODEL_LINK_ALWAYS_ACTIVE)
        flags |= MDL_INST_ALWAYS_ACTIVE;
    if (!(linkFlags & MODEL_LINK_OWN_ALPHA)) {
        flags |= MDL_INST_PARENT_ALPHA;
        SetTargetAlpha(parent.targetAlpha);
    }
    if (!(linkFlags & MODEL_LINK_OWN_SEQUENCES)) {
        flags |= MDL_INST_PARENT_SEQUENCES;
        // Temporary effects play their sequence once, and are then detached.
        const u32 holdFlag = linkFlags & MODEL_LINK_UNTIL_DONE ? u32(MODEL_SEQ_HOLD) : 0;
        if (parent.primary.sequence)
            Play({&parent.primary.sequence->id, 1}, MODEL_SEQ_NO_BLEND | holdFlag);
    }
    if (linkFlags & MODEL_LINK_BY_POSITION)
        flags |= MDL_INST_BY_POSITION;
    flags |= parent.flags & MODEL_FULL_DETAIL;
    if (parent.flags & MDL_INST_ISOLATED)
        Isolate();
}

// Detaches a child from the location with this key. If several locations have the key, finds the one with the child.
void CModel::Unlink(u32 key, CModel* child) {
    std::erase_if(pendingLinks, [&](const PendingLink& link) { return link.key == key && link.child.Get() == child; });
    for (u32 i = 0; i < locations.size(); ++i) {
        if (definition->skeleton.locations[i].key != key)
            continue;
        auto& children = locations[i].children;
        const auto found = std::find(children.begin(), children.end(), child);
        if (found == children.end())
            continue;
        *found = children.back();
        children.pop_back();
        child->flags &= ~u32(MDL_INST_LINKED | MDL_INST_UNTIL_DONE | MDL_INST_BY_POSITION | MDL_INST_PARENT_SEQUENCES |
                             MDL_INST_PARENT_ALPHA);
        // Some particles start from the surface of the parent, which the child no longer has.
        if (child->particles)
            child->particles->BindSurface(nullptr, 0);
        child->UpdateImpostorFlag();
        child->MarkDirty();
        --childCount;
        child->Release();
        return;
    }
}

void CModel::Isolate() {
    flags |= u32(MDL_INST_ISOLATED) | MODEL_SILENT;
    sounds.clear();
    for (const auto& light : lights)
        GrLightDisable(light.get());
    ForEachChild([](u32, CModel* child) { child->Isolate(); });
}
void ModelIsolate(HModel model) { MdlGet(model)->Isolate(); }

void ModelAttach(HModel parent, u32 key, HModel child, u32 linkFlags) {
    MdlGet(parent)->Link(key, MdlGet(child), linkFlags);
}
void ModelDetach(HModel parent, u32 key, HModel child) { MdlGet(parent)->Unlink(key, MdlGet(child)); }
u32 ModelGetAttachLocation(HModel model) { return MdlGet(model)->definition->file->attachLocation; }

void ModelGetLocationKeys(HModel model, std::vector<u32>& out) {
    for (const MdlLocation& location : MdlGet(model)->definition->skeleton.locations)
        out.push_back(location.key);
}

void ModelFindLocations(HModel handle, u32 key, std::vector<Vec3>& positions, std::vector<Vec3>* directions) {
    const CModel* model = MdlGet(handle);
    if (!model->IsLoaded())
        return;
    const auto& skeletonLocations = model->definition->skeleton.locations;
    const bool isPosed = model->flags & MDL_INST_POSED;         // otherwise, the locations have no position yet
    for (u32 i = 0; i < skeletonLocations.size(); ++i) {
        if (skeletonLocations[i].key != key)
            continue;
        positions.push_back(isPosed ? model->locations[i].position : model->position);
        if (directions)
            directions->push_back(isPosed ? model->locations[i].direction : model->forward);
    }
}

// Finds the area of the model that a portrait shows. The model file marks the area's centre with a location, and
// contains its radius. Fails if there are several such locations, because the centre is then ambiguous.
bool ModelGetMarkerPoint(HModel model, u32 kind, Vec3& position, f32& radius) {
    constexpr u32 portraitMarker = 2, portraitLocation = 0x64B0B3FA, portraitVector = 2;
    if (kind != portraitMarker)
        return false;
    std::vector<Vec3> positions;
    ModelFindLocations(model, portraitLocation, positions);
    if (positions.size() != 1)
        return false;
    position = positions[0];
    radius = ModelGetFileVector(model, portraitVector).radius;
    return true;
}

// ---- Appearance ----

void CModel::SetTargetAlpha(u32 value) {
    if (std::exchange(targetAlpha, value) == value)
        return;
    flags |= MDL_INST_DIRTY | MDL_INST_COLORS_DIRTY;
    ForEachChild([&](u32, CModel* child) {
        if (child->flags & MDL_INST_PARENT_ALPHA)
            child->SetTargetAlpha(value);
    });
}

void CModel::SetAlpha(u32 value) {
    if (!IsLoaded())
        return;
    const bool wasOpaque = alpha == 255, isOpaque = value == 255;
    alpha = value;
    if (wasOpaque != isOpaque)
        ApplyMaterials();                         // translucent models have other materials
    flags |= MDL_INST_DIRTY | MDL_INST_COLORS_DIRTY;
    ForEachChild([&](u32, CModel* child) {
        if (child->flags & MDL_INST_PARENT_ALPHA)
            child->SetAlpha(value);
    });
}

// Parts keep their material until the new one is ready.
void CModel::ApplyMaterials() {
    state &= ~u32(MDL_STATE_MATERIAL_PENDING);
    ForEachSurface([&](u32 part, u32 material) {
        const HGrMaterial newMaterial = CurrentSet()->materials[material].get();
        if (GrMaterialIsReady(newMaterial)) {
            GrModelSetPartMaterial(renderModel.get(), part, newMaterial);
        } else {
            state |= MDL_STATE_MATERIAL_PENDING;
            MarkDirty();
        }
    });
}

void CModel::AcquireMainSet() {
    constexpr s32 setKeys[] = {0, MDL_SET_MIP_LEVELS, MDL_SET_PART_COUNT};
    const s32 key = materialMode ? setKeys[materialMode] : std::bit_cast<s32>(effects);
    MdlMaterialSetAcquire(*geometry, key, overrides, EffectTransform(), mainSet, flags);
}
void CModel::AcquireTranslucentSet() {
    u32 ignoredFlags = flags;                     // only the main set changes the model's flags
    MdlMaterialSetAcquire(*geometry, MDL_SET_TRANSLUCENT, overrides, EffectTransform(), translucentSet, ignoredFlags);
}

void CModel::ApplyTint() {
    const f32* tint = params[MODEL_PARAM_TINT];
    auto toByte = [](f32 value) { return u32(std::clamp(value, 0.0f, 1.0f) * 255); };
    const GrColor color = 0xFF000000 | toByte(tint[0]) << 16 | toByte(tint[1]) << 8 | toByte(tint[2]);
    ForEachSurface([&](u32 part, u32) { GrModelSetPartColor(renderModel.get(), part, color); });
}

void CModel::ApplyEffectConstants() {
    ForEachSurface([&](u32 part, u32 material) {
        const MdlEffectMaterial* replacement = mainSet->parts[material].replacement;
        if (!replacement)
            return;
        for (const MdlEffectConstant& constant : replacement->constants)
            if (constant.source == MDL_EFFECT_CONSTANT)
                GrModelSetPartConstant(renderModel.get(), part, GrMatConstGetId(constant.name.c_str()), constant.value);
    });
}

// Applies the constants, the tint and the texture transform of the current effects, and then the materials.
void CModel::ApplyEffects() {
    ApplyEffectConstants();
    if (flags & MDL_INST_TINTED)
        ApplyTint();
    // With MDL_GEO_REMAP_TRANSFORM, the geometry itself uses this transform, so SetFixedTransforms has already stored
    // it.
    if (flags & MDL_INST_EFFECT_TRANSFORM && !(geometry->flags & MDL_GEO_REMAP_TRANSFORM)) {
        const GrTransScope texture(GR_TRANS_TEXTURE);
        RemapCameraVectors();
        GrModelSetTexTransform(renderModel.get(), EffectTransform());
    }
    flags |= MDL_INST_DIRTY | MDL_INST_COLORS_DIRTY;
    ApplyMaterials();
}

// If the model isn't loaded yet, Build applies the effects later.
void CModel::ChangeEffects() {
    if (!IsLoaded())
        return;
    AcquireMainSet();
    ApplyEffects();
}

void CModel::SetImpostorDistance(f32 distance) {
    impostorDistance = distance;
    if (!impostor)
        return;
    const f32 usedDistance = distance != 0 ? distance : definition->file->impostorDistance;
    // Square the distance, but keep its sign: if it is negative, the impostor is always used.
    impostorDistanceSq = usedDistance * std::fabs(usedDistance);
    UpdateImpostorFlag();
}
void CModel::UpdateImpostorFlag() {
    const bool isUsed = !std::isinf(impostorDistanceSq) && !(flags & MDL_INST_LINKED);
    flags = (flags & ~u32(MDL_INST_IMPOSTOR)) | (isUsed ? MDL_INST_IMPOSTOR : MDL_INST_DIRTY);
}
void ModelSetImpostorDistance(HModel model, f32 distance) { MdlGet(model)->SetImpostorDistance(distance); }

void ModelSetAlpha(HModel model, u32 alpha) { MdlGet(model)->SetTargetAlpha(alpha & 0xFF); }

void ModelSetLayer(HModel handle, u32 layer) {
    CModel* model = MdlGet(handle);
    model->drawLayer = layer;
    GrModelSetLayer(model->renderModel.get(), layer);
    if (model->overlay)
        GrModelSetLayer(model->overlay.get(), layer);
}

HGrTexture ModelGetTexture(HModel handle, u32 slot, HGrTexture* companion) {
    ASSERT(slot < MODEL_TEXTURE_SLOTS);
    const CModel* model = MdlGet(handle);
    auto duplicate = [](const HandlePtr<HGrTexture>& texture) {
        return texture ? HandleDuplicate(texture.get()) : nullptr;
    };
    if (companion)
        *companion = duplicate(model->geometry->companions[slot]);
    return duplicate(model->overrides[slot]);
}

void ModelSetTexture(HModel handle, u32 slot, HGrTexture texture) {
    ASSERT(slot < MODEL_TEXTURE_SLOTS);
    CModel* model = MdlGet(handle);
    model->overrides[slot].reset(texture ? HandleDuplicate(texture) : nullptr);
    if (!model->IsLoaded())
        return;
    MdlLoadBlitTextures(*model->geometry, model->flags, model->overrides);
    model->AcquireMainSet();
    model->AcquireTranslucentSet();
    model->ApplyMaterials();
}

void ModelBlitTexture(HModel handle, u32 slot) {
    ASSERT(slot < MODEL_TEXTURE_SLOTS);
    const CModel* model = MdlGet(handle);
    if (model->overrides[slot] && model->geometry->blitTextures[slot])
        GrTextureBltFull(model->overrides[slot].get(), {0, 0}, model->geometry->blitTextures[slot].get(), 0);
}

void ModelAddEffect(HModel handle, u32 effect) {
    ASSERT(effect >= 1 && effect <= 255);
    CModel* model = MdlGet(handle);
    // The effects are in descending order, with 0 in the free slots at the end. If there are already four, the lowest
    // one is dropped.
    u8* slot = std::find_if(std::begin(model->effects), std::end(model->effects), [&](u8 id) { return id <= effect; });
    if (slot == std::end(model->effects) || *slot == effect)
        return;
    std::move_backward(slot, std::end(model->effects) - 1, std::end(model->effects));
    *slot = u8(effect);
    model->ChangeEffects();
}

void ModelRemoveEffect(HModel handle, u32 effect) {
    ASSERT(effect >= 1 && effect <= 255);
    CModel* model = MdlGet(handle);
    u8* slot = std::find(std::begin(model->effects), std::end(model->effects), effect);
    if (slot == std::end(model->effects))
        return;
    std::move(slot + 1, std::end(model->effects), slot);
    model->effects[std::size(model->effects) - 1] = 0;
    model->ChangeEffects();
}

void ModelSetEffectParam(HModel handle, u32 param, const f32 (&value)[4]) {
    ASSERT(param <= MODEL_PARAM_COLOR);
    CModel* model = MdlGet(handle);
    std::copy(value, value + 4, model->params[param]);
    if (!model->IsLoaded())
        return;
    if (param == MODEL_PARAM_TINT && model->flags & MDL_INST_TINTED)
        model->ApplyTint();
    if (param == MODEL_PARAM_COLOR)
        model->flags |= MDL_INST_DIRTY | MDL_INST_COLORS_DIRTY;
}

// ---- Queries ----

bool ModelIsLoaded(HModel model) { return MdlGet(model)->IsLoaded(); }
bool ModelIsLoading(HModel model) { return MdlGet(model)->isComing; }
bool ModelIsFileMissing(HModel model) { return MdlGet(model)->pendingFileCount != 0; }
bool ModelIsPosed(HModel model) { return MdlGet(model)->flags & MDL_INST_POSED; }

ModelExtent ModelGetFileVector(HModel model, u32 index) {
    ASSERT(index < std::size(MdlDefinitionFile().vectors));
    return MdlGet(model)->definition->file->vectors[index];
}

u32 ModelGetDefinitionFlags(HModel model) { return MdlGet(model)->definition->file->kindFlags; }
u32 ModelGetClassFlags(HModel model) { return MdlGet(model)->geometry->classFlags; }
f32 ModelGetFileScale(HModel model) {
    const f32 scale = MdlGet(model)->definition->file->fileScale;
    return scale > 0 && scale < MAX_SCALE ? scale : 1;
}

void ModelGetSoundFiles(HModel model, u32 event, std::vector<std::u16string>& out) {
    const MdlDefinitionFile& file = *MdlGet(model)->definition->file;
    const auto [first, last] = std::equal_range(
        file.sounds.begin(), file.sounds.end(), MdlSound{0, 0, event},
        [](const MdlSound& a, const MdlSound& b) { return a.event < b.event; });
    for (auto sound = first; sound != last; ++sound)
        out.push_back(file.soundNames[sound->sound]);
}
