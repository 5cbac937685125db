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

// One copy of a model in the world. MdlApi.cpp makes and places it, MdlBuild.cpp gives it its renderer objects,
// MdlSeq.cpp chooses what it plays, MdlAnim.cpp moves its skeleton, MdlSound.cpp lets it be heard, MdlDraw.cpp runs it
// from frame to frame.

enum MdlInstanceFlags : u32 {
    // The lower ten bits are ModelCreateFlags.
    MDL_INST_OVERLAY_FOLLOWS = 0x400,             // the debug overlay has the model's parts and bones
    MDL_INST_EFFECT_TRANSFORM = 0x800,
    MDL_INST_TINTED = 0x1000,
    MDL_INST_PARENT_ALPHA = 0x2000,
    MDL_INST_PARENT_SEQUENCES = 0x4000,
    MDL_INST_BY_POSITION = 0x8000,
    MDL_INST_IN_TRANSITION = 0x10000,
    MDL_INST_ORIENTED = 0x20000,                  // else it only has a position
    MDL_INST_ANIMATED = 0x40000,
    MDL_INST_UNTIL_DONE = 0x80000,
    MDL_INST_STOPPED = 0x100000,
    MDL_INST_ALWAYS_ACTIVE = 0x200000,
    MDL_INST_APART = 0x400000,                    // from the world, which it neither lights nor is heard in
    MDL_INST_LINKED = 0x800000,
    MDL_INST_LOADED = 0x1000000,
    MDL_INST_POSED = 0x2000000,
    MDL_INST_DIRTY = 0x4000000,
    MDL_INST_IMPOSTOR = 0x8000000,
    MDL_INST_PARTICLES = 0x10000000,
    MDL_INST_COLORS_DIRTY = 0x20000000,
    MDL_INST_COLOR_TRACKS = 0x40000000,
    MDL_INST_CONSTANTS = 0x80000000,
    MDL_INST_CHANGING = 0xFC000000,               // any of these: the next frame has to look at it
};

enum MdlInstanceState : u32 {
    MDL_STATE_LEVELS = 0x7,                       // the level of detail in use: 1, 2 or 4
    MDL_STATE_FAR = 0x4,                          // which leaves details out
    MDL_STATE_CLOTH_REDUCED = 0x8,
    MDL_STATE_FADE_PENDING = 0x10,
    MDL_STATE_READY = 0x20,
    MDL_STATE_EFFECTS_HIDDEN = 0x40,
    MDL_STATE_PARTS_HIDDEN = 0x80,
    MDL_STATE_LOOK_PENDING = 0x100,               // a material that it should have isn't ready
};

struct MdlSequenceState {
    u32 flags = 0;                                // ModelSequenceFlags
    MdlTicks time = 0;                            // on the time line of the file
    const MdlSequence* sequence = nullptr;
};
struct MdlLayer : MdlSequenceState {
    u32 bone = 0;
    f32 weight = 0;
};

struct MdlLocationState {
    Vec3 position, direction;                     // in the world; infinitely far away before the first pose
    bool isActive = true;
    std::vector<class CModel*> children;          // with a reference each
};

class CModel final : public CRefObject {
public:
    CModel(MdlLoaded loaded, const Vec3& at, u32 createFlags);
    ~CModel() override;

    // MdlBuild.cpp
    void Build();
    void DropRenderObjects();
    void MakeDebugOverlay();                      // MdlDebug.cpp

    // MdlApi.cpp
    void SetParts(std::span<const MdlRef<ModelGeometry>> parts, u32* classFlags);
    void MakeLocations();
    void MarkDirty() { flags |= MDL_INST_DIRTY; }
    void SetPosition(const Vec3& at);
    void SetDirections(Vec3 ahead, Vec3 upward);    // real directions, which may be its own two
    void SetImpostorDistance(f32 distance);
    void UpdateImpostorFlag();                    // only models that stand on their own use one
    void SetTargetAlpha(u32 value);
    void SetAlpha(u32 value);
    void ApplyMaterials();
    void ApplyTint();
    void ApplyEffects();                          // after the main set changed
    void ChangeEffects();
    void AcquireMainSet();
    void AcquireTranslucentSet();
    GrColor BaseColor() const;                    // of parts without a colour track
    u32  EffectTransform() const;                 // slot of the texture transform that effects may use
    void Link(u32 key, CModel* child, u32 linkFlags);
    void Unlink(u32 key, CModel* child);
    // A model whose files come after it. It lacks what it hasn't taken yet, even if another one has opened that file
    // already: each arrival is told to all that lack something (MdlCompleteModels).
    u32 CountAwaited() const;                     // of those that it is made of
    void Await();                                 // what it lacks now
    void Complete();                              // with what has come since
    void KeepApart();
    void TakeBody();
    void TakeRepertoire();
    MdlMaterialSet* CurrentSet() const { return UsesTranslucent() ? translucentSet : mainSet; }
    bool UsesTranslucent() const { return alpha < 255 && !(flags & MDL_INST_TINTED); }
    bool IsLoaded() const { return flags & MDL_INST_LOADED; }
    // Calls visit(part, material) for what has a surface: geosets and cloths.
    template <typename Visit>
    void ForEachSurface(Visit visit) const {
        for (u32 i = 0; i < geometry->geosets.size(); ++i)
            visit(i, geometry->geosets[i].material);
        for (u32 i = 0; i < geometry->cloths.size(); ++i)
            visit(FirstClothPart() + i, geometry->cloths[i].material);
    }
    // The same for all parts of the renderer model, in their order there.
    template <typename Visit>
    void ForEachPart(Visit visit) const {
        u32 part = 0;
        const auto all = [&](const auto& records) {
            for (const auto& record : records)
                visit(part++, record.material);
        };
        all(geometry->geosets);
        all(geometry->emitters);
        all(geometry->cloths);
        all(geometry->lightning);
        all(geometry->streaks);
    }
    u32  FirstClothPart() const { return u32(geometry->geosets.size() + geometry->emitters.size()); }
    // Calls visit(location index, child) for each; the children may change meanwhile.
    template <typename Visit>
    void ForEachChild(Visit visit) {
        for (u32 i = 0; i < locations.size(); ++i)
            for (u32 k = u32(locations[i].children.size()); k-- > 0;)
                if (k < locations[i].children.size())
                    visit(i, locations[i].children[k]);
    }

    // MdlSeq.cpp
    void Play(std::span<const u32> ids, u32 sequenceFlags);     // the first that there is, also later
    void StartSequence(const MdlSequence& sequence, u32 sequenceFlags);
    const MdlSequence* FindSequence(std::span<const u32> ids) const;    // or a fallback, or the model's first
    void PropagateSequence(u32 id);
    void AddLayer(const MdlSequence& sequence, f32 weight, u32 sequenceFlags);

    // MdlAnim.cpp
    // Whose bones and tracks a sequence uses
    const ModelDefinition& SourceOf(const MdlSequence& sequence) const {
        return sequence.animationFile ? *repertoire->animationFiles[sequence.animationFile - 1] : *definition;
    }
    bool Advance(MdlSequenceState& state, MdlTicks ticks);
    f32  AdvanceBlend(MdlTicks ticks);            // the weight of the second sequence
    void PlaceMatrix(bool store);                 // onto the world stack; `store`: into the renderer model too
    void StoreMatrix(u32 slot);                   // the world stack's
    void Pose(f32 weight);
    void PoseLocation(u32 number);
    void AnimateTextures(f32 weight);
    void AnimateColors();
    void AnimateConstants();
    void AnimateVisibility();
    void EnableTarget(const MdlTarget& target, bool on);
    void FireCreationEvent();

    // MdlSound.cpp
    void StartSounds(const MdlSequence& sequence, MdlTicks from, MdlTicks to);
    void StartLastingSounds();                    // those of no sequence
    void StartSound(const MdlSoundEvent& event, bool isLasting);
    void MoveSounds();
    Vec3 FromModelSpace(const Vec3& place) const; // where the model stands and looks, whatever its scale

    // MdlDraw.cpp
    bool StandsAsPicture(std::vector<HGrModel>* list, u32 drawFlags);         // and needs no more for this frame
    void ShowWhole();                             // undoes what a picture took of its alpha
    void SelectDetail(u32 drawFlags);
    bool IsHidden(u32 part) const;
    u32  Update(MdlTicks ticks, std::vector<HGrModel>* list, u32 drawFlags);
    u32  UpdateChildren(MdlTicks ticks, std::vector<HGrModel>& list, u32 drawFlags);
    void PassUnseen(MdlTicks ticks);
    void Append(std::vector<HGrModel>& list) const;
    void AppendStill(std::vector<HGrModel>& list);
    void ShowWhenReady();
    void KeepGroupsHidden();
    void StepCloths(MdlTicks ticks, u32 drawFlags);
    void AnimateLights();
    f32  TimeLeft(bool stop);                     // of its particles, in seconds

    MdlRef<ModelGeometry>   geometry;
    MdlRef<ModelDefinition> definition;
    std::shared_ptr<const MdlDefinitionFile> appliedFile;       // whose places it has
    std::shared_ptr<const MdlRepertoire> repertoire;            // what it plays stands in it
    Vec3 position, posedAt;
    Vec3 forward{0, 1, 0}, up{0, 0, -1};
    f32  scale = 1;
    HandlePtr<HGrModel> renderModel, overlay;
    std::unique_ptr<class MdlImpostor> impostor;
    f32 impostorDistance = 0;                     // as it was set; 0: as the file says
    f32 impostorDistanceSq = std::numeric_limits<f32>::infinity();

    MdlTicks transitionTime = 0, transitionLength = 0, fadeIn = 0, fadeOut = 0;
    f32      transitionWeight = 0;
    MdlTicks shownAt = 0;                         // when the fade-in began; 0: it didn't
    MdlSequenceState primary, secondary;
    std::vector<MdlLayer> layers;                 // by bone

    std::vector<MdlLocationState> locations;
    std::vector<HandlePtr<HGrCloth>> cloths;
    MdlTicks clothsMoved = 0;                     // when they did so last, by the clock
    std::unique_ptr<MdlParticles> particles;      // null for most
    std::vector<HandlePtr<HGrLight>> lights;
    u32 childCount = 0;
    MdlRef<CModel> lastingEffect;                 // which the file wants from its creation on
    u32 effectDepth = 0;                          // how many models created one another down to this one

    MdlMaterialSet* mainSet = nullptr;
    MdlMaterialSet* translucentSet = nullptr;
    MdlBlitTextures overrides, slots;             // given from outside; what the materials take
    u8  effects[4] = {};                          // highest first
    u32 materialMode = 0, overlayKind = 0;

    MdlRef<ModelDefinition> sharedSkeleton;       // of a model that is put together: its definition is a copy of this
    std::vector<MdlRef<ModelGeometry>> parts;     // while some of its files are missing
    u32 pendingFileCount = 0;                     // how many files it lacks
    bool isComing = false;                        // one of them is there, and being read
    TLink awaitedLink;
    std::vector<u32> requestedSequences;          // what it plays, or would: ids, the best first
    u32 wantedFlags = 0;
    struct PendingLink { u32 key; MdlRef<CModel> child; u32 flags; };
    std::vector<PendingLink> lateLinks;           // until it has places and plays something
    u32   layer = 0;                              // GrLayer

    u32 visBits = ~0u;
    u32 targetAlpha = 255, alpha = 255;
    u32 flags, state = 0;
    f32 params[4][4] = {{}, {}, {}, {0.4f, 0.4f, 0.5f, 1}};     // ModelEffectParam
    struct PlayingSound {
        HandlePtr<HSound> handle;
        Vec3 position;                            // in the model's space
        bool isLasting;
    };
    std::vector<PlayingSound> sounds;
    struct SoundVariable { u32 key; s32 value; };
    std::vector<SoundVariable> soundVariables;    // by key
};

CModel* MdlGet(HModel model);
HModel MdlWrap(CModel* model);
HModel MdlCreateEffect(const char16_t* name, const CModel& creator);
MdlTicks MdlClock();
struct MdlView {
    Vec3 camera;
    GrMatrix34 billboard, upright;                // turn a model's front to the camera; the second only around z
};
const MdlView& MdlCurrentView();
f32 MdlTransitionRamp(MdlTicks elapsed, MdlTicks length, MdlTicks fadeIn, MdlTicks fadeOut);
