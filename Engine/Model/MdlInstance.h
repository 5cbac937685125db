#pragma once
#include "Engine/Graphics/GrCloth.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Model/MdlParticles.h"
#include "Engine/Model/MdlTexInt.h"
#include "Engine/Sound/Snd.h"

#include <limits>
#include <memory>

// An instance of a model in the world. MdlApi.cpp creates and places it, MdlBuild.cpp creates its renderer objects,
// MdlSeq.cpp selects its sequence, MdlAnim.cpp moves its skeleton, MdlSound.cpp plays its sounds, and MdlDraw.cpp
// updates it every frame.

enum MdlInstanceFlags : u32 {
    // The lower ten bits are ModelCreateFlags.
    MDL_INST_OVERLAY_FOLLOWS = 0x400,             // the debug overlay has the model's parts and bones; none does yet
    MDL_INST_EFFECT_TRANSFORM = 0x800,
    MDL_INST_TINTED = 0x1000,
    MDL_INST_PARENT_ALPHA = 0x2000,
    MDL_INST_PARENT_SEQUENCES = 0x4000,
    MDL_INST_BY_POSITION = 0x8000,
    MDL_INST_BLENDS_SEGMENT = 0x10000,            // a segment is blended in (ModelPlaySequenceSegment)
    MDL_INST_ORIENTED = 0x20000,                  // has a direction, not only a position
    MDL_INST_ANIMATED = 0x40000,
    MDL_INST_UNTIL_DONE = 0x80000,
    MDL_INST_STOPPED = 0x100000,
    MDL_INST_ALWAYS_ACTIVE = 0x200000,
    MDL_INST_ISOLATED = 0x400000,                 // its lights and sounds don't affect the world
    MDL_INST_LINKED = 0x800000,
    MDL_INST_LOADED = 0x1000000,
    MDL_INST_POSED = 0x2000000,
    MDL_INST_DIRTY = 0x4000000,
    MDL_INST_IMPOSTOR = 0x8000000,
    MDL_INST_PARTICLES = 0x10000000,
    MDL_INST_COLORS_DIRTY = 0x20000000,
    MDL_INST_COLOR_TRACKS = 0x40000000,
    MDL_INST_CONSTANTS = 0x80000000,
    MDL_INST_CHANGING = 0xFC000000,               // any of these: the model has to be updated in the next frame
};

enum MdlInstanceState : u32 {
    MDL_STATE_LEVELS = 0x7,                       // the level of detail in use; one of these bits is set
    MDL_STATE_FULL_DETAIL = 0x1,
    MDL_STATE_FAR = 0x4,                          // the lowest level, without detail parts
    MDL_STATE_CLOTH_REDUCED = 0x8,
    MDL_STATE_FADE_PENDING = 0x10,
    MDL_STATE_READY = 0x20,
    MDL_STATE_EFFECTS_HIDDEN = 0x40,
    MDL_STATE_PARTS_HIDDEN = 0x80,
    MDL_STATE_MATERIAL_PENDING = 0x100,           // a part still has its old material, because the new one isn't ready
};

struct MdlSequenceState {
    u32 flags = 0;                                // ModelSequenceFlags
    MdlTicks time = 0;                            // in ticks, on the time line of the definition's tracks
    const MdlSequence* sequence = nullptr;
};
struct MdlLayer : MdlSequenceState {
    u32 bone = 0;
    f32 weight = 0;
};

struct MdlLocationState {
    Vec3 position, direction;                     // in the world; infinitely far away until the model is posed
    bool isActive = true;
    std::vector<class CModel*> children;          // the model has a reference to each
};

class CModel final : public CRefObject {
public:
    CModel(MdlLoaded loaded, const Vec3& startPosition, u32 createFlags);
    ~CModel() override;

    // MdlBuild.cpp
    void Build();
    void BuildPlaceholder();
    bool NeedsAnimation() const;
    void CreateRenderModel();
    std::vector<HGrGeometry> CreatePartGeometries(HGrGeometry emptyGeoset);
    void SetFixedTransforms();
    void CreateLights();
    void DropRenderObjects();
    void MakeDebugOverlay();                      // MdlDebug.cpp

    // MdlApi.cpp
    // Replaces the parts of an assembled model. `classFlags` receives the class flags of each part, unless it is null.
    void SetParts(std::span<const MdlRef<ModelGeometry>> parts, u32* classFlags);
    void CombineParts(std::span<const MdlRef<ModelGeometry>> newParts, u32* classFlags);
    void KeepChildren(const std::vector<MdlLocation>& oldLocations, std::vector<MdlLocationState> oldStates);
    MdlLocationState* FindFreeLocation(u32 key);
    void MakeLocations();
    void MarkDirty() { flags |= MDL_INST_DIRTY; }
    void SetPosition(const Vec3& newPosition);
    // Points the model's front and top in these directions. The members `forward` and `up` store them in a different
    // form, so don't assign them directly (see MdlApi.cpp).
    void SetDirections(Vec3 newForward, Vec3 newUp);
    void SetImpostorDistance(f32 distance);
    void UpdateImpostorFlag();                    // attached models have no impostor
    void SetTargetAlpha(u32 value);
    void SetAlpha(u32 value);
    void ApplyMaterials();
    void ApplyEffectConstants();
    void ApplyTint();
    void ApplyEffects();                          // call it after the main set has changed
    void ChangeEffects();
    void AcquireMainSet();
    void AcquireTranslucentSet();
    GrColor BaseColor() const;                    // the colour of parts without a colour track
    u32  EffectTransform() const;                 // index of the texture transform for effects
    void Link(u32 key, CModel* child, u32 linkFlags);
    void AddChild(MdlLocationState& location, CModel* child, u32 linkFlags);
    void Unlink(u32 key, CModel* child);
    void InheritFrom(CModel& parent, u32 linkFlags);            // ModelLinkFlags
    // Returns the number of files that are missing, loading, or loaded but not applied to this model yet. After a file
    // has been loaded, MdlCompleteModels applies it by calling Complete.
    u32 CountPendingFiles() const;
    // Returns the shared definition that was read from the model's file. An assembled model has its own copy in
    // `definition`.
    const ModelDefinition& GetFileDefinition() const { return sharedSkeleton ? *sharedSkeleton : *definition; }
    void UpdatePendingFiles();
    void Complete();                              // applies files that have been loaded since
    void UpdateOwnDefinition(bool hasNewDefinition);            // of an assembled model
    void BuildAgain();
    void Isolate();
    void ApplyDefinitionFile();
    void ApplyRepertoire();
    void ContinueSequences();
    // Returns whether the creation effect isn't attached yet, because its file is missing.
    bool IsCreationEffectPending() const { return creationEffect && !(creationEffect->flags & MDL_INST_LINKED); }
    MdlMaterialSet* CurrentSet() const { return UsesTranslucent() ? translucentSet : mainSet; }
    bool UsesTranslucent() const { return alpha < 255 && !(flags & MDL_INST_TINTED); }
    bool IsLoaded() const { return flags & MDL_INST_LOADED; }
    // Calls visit(part, material) for all parts with a surface: geosets and cloths.
    template <typename Visit>
    void ForEachSurface(Visit visit) const {
        for (u32 i = 0; i < geometry->geosets.size(); ++i)
            visit(i, geometry->geosets[i].material);
        for (u32 i = 0; i < geometry->cloths.size(); ++i)
            visit(FirstClothPart() + i, geometry->cloths[i].material);
    }
    // Calls visit(part, material) for all parts of the renderer model, in order.
    template <typename Visit>
    void ForEachPart(Visit visit) const {
        u32 part = 0;
        const auto visitRecords = [&](const auto& records) {
            for (const auto& record : records)
                visit(part++, record.material);
        };
        visitRecords(geometry->geosets);
        visitRecords(geometry->emitters);
        visitRecords(geometry->cloths);
        visitRecords(geometry->lightning);
        visitRecords(geometry->streaks);
    }
    u32  FirstClothPart() const { return u32(geometry->geosets.size() + geometry->emitters.size()); }
    // Calls visit(location index, child) for each child. `visit` may add and remove children.
    template <typename Visit>
    void ForEachChild(Visit visit) {
        for (u32 i = 0; i < locations.size(); ++i)
            for (u32 k = u32(locations[i].children.size()); k-- > 0;)
                if (k < locations[i].children.size())
                    visit(i, locations[i].children[k]);
    }

    // MdlSeq.cpp
    // Plays the first of these sequences that the model has. Switches to a preferred one if its file arrives later.
    void Play(std::span<const u32> ids, u32 sequenceFlags);
    void StartSequence(const MdlSequence& sequence, u32 sequenceFlags);
    const MdlSequence* FindSequence(std::span<const u32> ids) const;    // or a fallback, or the model's first sequence
    void BeginTransition();
    void EndTransition();
    void PropagateSequence(u32 id);
    void FollowSequence(u32 id, u32 locationKey);
    void AddLayer(const MdlSequence& sequence, f32 weight, u32 sequenceFlags);

    // MdlAnim.cpp
    // Returns the definition with the tracks of a sequence: the model's own, or that of an animation file.
    const ModelDefinition& GetSequenceDefinition(const MdlSequence& sequence) const {
        return sequence.animationFile ? *repertoire->animationFiles[sequence.animationFile - 1] : *definition;
    }
    bool Advance(MdlSequenceState& state, MdlTicks ticks);
    f32  AdvanceTransition(MdlTicks ticks);
    f32  BlendLoopEnds();
    f32  AdvanceBlend(MdlTicks ticks);            // returns the weight of the secondary sequence
    void LoadUnscaledMatrix();                    // sets the world stack to the model's position and direction
    void LoadWorldMatrix();                       // the same with the scale
    void StoreWorldMatrix(u32 slot);              // copies the world stack's matrix to the renderer model
    // Moves the bones, and everything that is attached to them. `weight` is the weight of the secondary sequence.
    void Pose(f32 weight);
    void PoseLight(u32 index);
    void PoseLocation(u32 index);
    // Multiplies the texture stack by a transform that converts camera vectors, which range from -1 to 1, to texture
    // coordinates.
    static void RemapCameraVectors();
    void AnimateTextures(f32 weight);
    void AnimateColors();
    void AnimateConstants();
    void AnimateVisibility();
    void EnableTarget(const MdlTarget& target, bool isEnabled);
    void FireCreationEvent();

    // MdlSound.cpp
    void StartSounds(const MdlSequence& sequence, MdlTicks from, MdlTicks to);
    void StartLoopingSounds();                    // sounds that don't belong to a sequence
    void StartSound(const MdlSoundEvent& event, bool isLooping);
    void MoveSounds();
    Vec3 ModelToWorld(const Vec3& point) const;   // ignores the model's scale

    // MdlDraw.cpp
    // Returns true if the impostor replaces the model completely in this frame.
    bool DrawAsImpostor(std::vector<HGrModel>* list, u32 drawFlags);
    void RestoreAlpha();                          // sets the alpha that the model had before it faded to its impostor
    void SelectDetail(u32 drawFlags);
    bool IsHidden(u32 part) const;
    // Advances the model. If `list` isn't null, also poses the model, and adds it to the list. If any of the flags in
    // MDL_INST_CHANGING is set afterwards, the next frame has to update the model again.
    void Update(MdlTicks ticks, std::vector<HGrModel>* list, u32 drawFlags);
    void UpdateVisible(MdlTicks ticks, f32 weight, std::vector<HGrModel>& list, u32 drawFlags);
    u32  UpdateChildren(MdlTicks ticks, std::vector<HGrModel>& list, u32 drawFlags);
    u32  UpdateChild(u32 location, CModel& child, MdlTicks ticks, std::vector<HGrModel>& list, u32 drawFlags);
    void SetParticleSpace(const CModel& child);
    // Advances a model that isn't posed in this frame, because it is off-screen or drawn as an impostor.
    void AdvanceHidden(MdlTicks ticks);
    bool AdvanceTemporary(MdlTicks ticks);
    void MoveLocationsAndLights(const Vec3& offset);
    void Append(std::vector<HGrModel>& list) const;
    void AppendWithChildren(std::vector<HGrModel>& list);
    void ShowWhenReady();
    void HideInactiveGroups();
    void StepCloths(MdlTicks ticks, u32 drawFlags);
    void AnimateLights();
    void StopEmitting();                          // of particles, also by attached models
    f32  GetTimeLeft();                           // of its particles, in seconds

    MdlRef<ModelGeometry>   geometry;
    MdlRef<ModelDefinition> definition;
    std::shared_ptr<const MdlDefinitionFile> appliedFile;       // the definition file that the locations belong to
    std::shared_ptr<const MdlRepertoire> repertoire;            // what the playing sequences belong to
    Vec3 position, posedPosition;
    Vec3 forward{0, 1, 0}, up{0, 0, -1};
    f32  scale = 1;
    HandlePtr<HGrModel> renderModel, overlay;
    std::unique_ptr<class MdlImpostor> impostor;
    f32 impostorDistance = 0;                     // set by ModelSetImpostorDistance; 0: the distance in the file
    f32 impostorDistanceSq = std::numeric_limits<f32>::infinity();

    // The secondary sequence is blended with the primary one during `transitionLength`; 0: no blending. Its weight
    // rises to `transitionWeight` during `fadeIn`, and falls to 0 during `fadeOut`.
    MdlTicks transitionTime = 0, transitionLength = 0, fadeIn = 0, fadeOut = 0;
    f32      transitionWeight = 0;
    MdlTicks visibleSince = 0;                    // when all textures were ready; the fade-in begins then
    MdlSequenceState primary, secondary;
    std::vector<MdlLayer> layers;                 // sorted by bone

    std::vector<MdlLocationState> locations;
    std::vector<HandlePtr<HGrCloth>> cloths;
    MdlTicks clothsSteppedAt = 0;                 // time of the previous simulation step
    std::unique_ptr<MdlParticles> particles;      // null if the file has none
    std::vector<HandlePtr<HGrLight>> lights;
    u32 childCount = 0;
    // The effect that the file creates together with the model. Null if it can't be attached.
    MdlRef<CModel> creationEffect;
    u32 effectDepth = 0;                          // number of effects that created one another before this one

    MdlMaterialSet* mainSet = nullptr;
    MdlMaterialSet* translucentSet = nullptr;
    MdlBlitTextures overrides;                    // textures that replace those of the file
    u8  effects[4] = {};                          // highest first
    u32 materialMode = 0, overlayKind = 0;

    MdlRef<ModelDefinition> sharedSkeleton;       // of an assembled model, whose `definition` is a copy of it
    std::vector<MdlRef<ModelGeometry>> parts;     // of an assembled model, while files are missing or loading
    u32 pendingFileCount = 0;                     // number of files that are missing or loading
    bool isComing = false;                        // a pending file is available, and is being loaded
    TLink incompleteLink;
    std::vector<u32> requestedSequences;          // ids of the sequence to play, in order of preference
    u32 requestedFlags = 0;
    struct PendingLink { u32 key; MdlRef<CModel> child; u32 flags; };
    std::vector<PendingLink> pendingLinks;        // attached once this model has locations and sequences
    u32   drawLayer = 0;                          // GrLayer

    u32 visBits = ~0u;                            // a bit for each visibility group that is visible
    u32 targetAlpha = 255, alpha = 255;           // 255: opaque; while the model fades, `alpha` is the current value
    u32 flags, state = 0;
    f32 params[4][4] = {{}, {}, {}, {0.4f, 0.4f, 0.5f, 1}};     // ModelEffectParam
    struct PlayingSound {
        HandlePtr<HSound> handle;
        Vec3 position;                            // in the model's space
        bool isLooping;
    };
    std::vector<PlayingSound> sounds;
    struct SoundVariable { u32 key; s32 value; };
    std::vector<SoundVariable> soundVariables;    // sorted by key
};

CModel* MdlGet(HModel model);
HModel MdlWrap(CModel* model);
HModel MdlCreateEffect(const char16_t* name, const CModel& creator);
MdlTicks MdlClock();
struct MdlView {
    Vec3 camera;
    GrMatrix34 billboard, upright;                // turn a model's front to the camera; `upright` only around z
};
const MdlView& MdlCurrentView();
f32 MdlTransitionRamp(MdlTicks elapsed, MdlTicks length, MdlTicks fadeIn, MdlTicks fadeOut);
