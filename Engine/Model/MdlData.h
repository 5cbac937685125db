#pragma once
#include "Base/rtl/Hash.h"
#include "Engine/Graphics/GrFvf.h"
#include "Engine/Graphics/GrRef.h"
#include "Engine/Graphics/GrTypes.h"
#include "Engine/Model/MdlSeq.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

// The contents of a model file once it is loaded. The geometry contains everything that is drawn, and the definition
// everything that animates it. All instances of the file share both. MdlGeometry.cpp and MdlDefinition.cpp describe the
// file format.

// Times are in ticks of 1/100,000 s. Files store them in 32 bits, but the client can run for longer than that.
using MdlTicks = s64;
constexpr f32 MDL_TICKS_PER_SECOND = 100'000;
inline MdlTicks MdlSecondsToTicks(f32 seconds) { return MdlTicks(seconds * MDL_TICKS_PER_SECOND); }

struct MdlColor3 { u8 b, g, r; };
struct MdlRotation { f32 x = 0, y = 0, z = 0, w = 1; };         // a unit quaternion

// A value that changes over time. Each key is a time and the value at this time.
template <typename T>
struct MdlTrack {
    std::vector<s32> times;
    std::vector<T>   values;

    bool IsEmpty() const { return times.empty(); }
    s32  LastTime() const { return times.empty() ? 0 : times.back(); }
};
template <typename T>
struct MdlNamedTrack : MdlTrack<T> {
    u32 id = 0;
};

// A cached record of a model file, with a reference count. Unused records stay in the cache for a moment.
class MdlShared {
public:
    explicit MdlShared(const char16_t* fileName) : name(fileName) {}
    virtual ~MdlShared();
    MdlShared(const MdlShared&) = delete;
    MdlShared& operator=(const MdlShared&) = delete;

    void AddRef();
    void Release();

    const std::u16string name;                    // the file's name; empty if the record is assembled from parts
    u32       pendingFileId = 0;                  // the missing or loading file that will fill this record; 0: none
    bool      isLoading = false;                  // the pending file is in the archive, and being loaded
    THashLink cacheLink;
    TLink     expiryLink;
    u32       expiryMs = 0;                       // when the unused record is deleted
    u32       refCount = 0;
};
void MdlPurgeExpired();
void MdlPurgeAll();

template <typename T>
using MdlRef = GrRef<T>;

// ---- Geometry ----

enum MdlGeometryFlags : u32 {
    MDL_GEO_ROOT_SLOT = 0x1,                      // a part is attached to the world, not to a bone
    MDL_GEO_ANIMATED = 0x2,
    MDL_GEO_IDENTITY_TRANSFORM = 0x4,             // needs an identity texture transform
    MDL_GEO_REMAP_TRANSFORM = 0x8,                // needs a transform from camera vectors to texture coordinates
    MDL_GEO_OVERRIDES_ONLY = 0x10,                // leave out parts if their texture slots have no override
    MDL_GEO_SWAYS = 0x20,
    MDL_GEO_FROM_DISK = 0x40,
};

enum MdlMaterialSubFlags : u32 {
    MDL_MAT_EFFECT_COLOR = 0x1,                   // the colour track runs over the life of each particle or bolt
    MDL_MAT_SEQUENCE_TIME = 0x4,                  // the colour track follows the sequence, not the clock
    MDL_MAT_EMITTER = 0x8,                        // used by an emitter
};

constexpr u32 MDL_BLIT_NONE = 6;                  // slots are 0 to 5
constexpr u32 MDL_BLIT_SLOT = 0x1F;
constexpr u32 MDL_BLIT_PAIRED = 0x20;             // the next texture in the list belongs to the slot, too
constexpr u32 MDL_TEXTURE_INDEX = 0x7F;
constexpr u32 MDL_TEXTURE_CUBE = 0x80;
constexpr u32 MDL_MAX_STAGES = 15;
constexpr u32 MDL_NO_TRANSFORM = 0xFFFFFFFF;

// On devices with shaders, the field `kind` selects one of the renderer's own programs. MDL_MATERIAL_PLAIN uses none.
// Materials with a program from a file are MdlPrograms instead.
constexpr u32 MDL_MATERIAL_PLAIN = 0;
struct MdlMaterial {
    u32 flags, subFlags;
    u32 firstStage, stageCount;
    u32 sortOrder;
    u32 colorTrackId, colorTrack;                 // position of the track in the definition, counted from 1; 0: none
    u32 kind;                                     // MDL_MATERIAL_PLAIN, or 1 or 2
};
struct MdlStage {
    u32 blitId, flags;
    s32 texArray;
    u32 texAnimId, transform;                     // index of the texture transform in the renderer model
    u32 op, texture;
};
struct MdlProgram {
    u32 flags, subFlags;
    u32 name;
    u32 firstStage, stageCount;
    u32 colorTrackId, colorTrack;
    u32 firstConstant, constantCount;
    u32 firstParam, paramCount;
};
struct MdlProgramStage { u32 flags, texture, blitId; };
enum MdlConstantFlags : u32 { MDL_CONST_SEQUENCE_TIME = 0x1, MDL_CONST_SCALAR = 0x2, MDL_CONST_BYTES = 0x4 };
struct MdlConstant {
    u32 flags, trackId, track;
    std::string name;
    u32 id;                                       // id of the constant in the renderer
};
struct MdlProgramParam { u32 texAnimId, transform, remaps; };

constexpr u32 MDL_DETAIL_LEVELS = 3;              // level 0 has the full detail
struct MdlSeam { u32 vertex, key[2]; };           // vertices with the same key are at the same position
struct MdlGeoset {
    u32 material = 0;                             // index; programs are numbered after the materials
    bool isDetail = false;                        // not drawn at a distance
    FvfWord format = 0;
    u32 vertexCount = 0;
    std::vector<u8>  vertices;
    std::vector<u16> indices;
    // The indices of the coarser levels, starting with level 1. None: the same as the previous level.
    std::optional<std::vector<u16>> reduced[MDL_DETAIL_LEVELS - 1];
    std::vector<u32> groupBoneCounts, groupBones;
    std::vector<MdlSeam> seams;

    const std::vector<u16>& LevelIndices(u32 level) const {
        while (level > 0 && !reduced[level - 1])
            --level;
        return level ? *reduced[level - 1] : indices;
    }
};

struct MdlLight {
    u8   kind;                                    // 1: directional, without a range; otherwise a point light
    MdlColor3 color;
    f32  intensity, rangeStart, rangeEnd;
    Vec3 vector;                                  // direction or position

    bool IsDirectional() const { return kind == 1; }
};
static_assert(sizeof(MdlLight) == 28);
struct MdlLightAnimation {
    u32 light;                                    // number from 1
    MdlTrack<MdlColor3> color;
    MdlTrack<f32> intensity, rangeStart, rangeEnd;
};

struct MdlCollisionMesh {
    std::vector<u16>  indices;
    std::vector<Vec3> positions;
};

constexpr u32 MDL_NO_BONE = 0xFFFFFFFF;

// A random value between `minimum` and `minimum + width`.
struct MdlRange { f32 minimum = 0, width = 0; };

struct MdlEmitter {                               // emits a cloud of particles
    u32  flags, bone, material, sizeTrackId;
    f32  size;
    Vec3 gravity, push;
    f32  drag;
    MdlRange lifetime;
    u32  sheetColumns, sheetRows, sheetFirst, sheetCount;
    f32  sheetRate;
    u32  unused;
    u32  sourceCount, planeCount;
};
static_assert(sizeof(MdlEmitter) == 88);
struct MdlEmitterSource {                         // a position from which an emitter's particles start
    u32  bone;
    Vec3 position;
    u32  location, shape;                         // files use only the low byte of `location`
    f32  interval;
    MdlRange radius;
    Vec3 velocity;
    MdlRange pathSpeed, outwardSpeed, randomSpeed, mass;
};
static_assert(sizeof(MdlEmitterSource) == 80);
struct MdlEmitterPlane { Vec3 normal; f32 distance; u32 response; f32 damping; };

struct MdlLightning {
    u32 flags, material;
    f32 shortestLife, longestLife, reshapeRate;
    u32 segments;
    f32 scrollRate, repeatLength, halfWidth, jaggedness;
    u32 sourceCount, targetCount;
};
static_assert(sizeof(MdlLightning) == 48);
struct MdlLightningSource { u32 location, shape; f32 interval; MdlRange radius; u32 targets; };
struct MdlLightningTarget { u32 location, shape; MdlRange radius; };

struct MdlStreak { u32 flags, material, bone, unused; };
struct MdlStreakSegment {
    u32  flags, streak, locations[2];
    Vec3 directions[2], acceleration;
    u32  unused[4];
    f32  lifetime, spacing, textureScale;
    u32  colorTrackId;
};
static_assert(sizeof(MdlStreakSegment) == 84);

enum MdlClothFlags : u8 { MDL_CLOTH_DOUBLE_SIDED = 0x1, MDL_CLOTH_FULL_ONLY = 0x2, MDL_CLOTH_BLENDED = 0x40 };
constexpr u32 MDL_MAX_DOUBLE_SIDED_VERTICES = 32768;            // so that 16-bit indices suffice for both sides
constexpr f32 MDL_MIN_SPRING_LENGTH = 0.001f;     // shorter springs can't hold two particles apart
struct MdlClothSpring { u16 first, second; f32 length; };
constexpr u32 MDL_LAST_COLLIDER_KIND = 2;         // the kinds are those of GrClothCollider
struct MdlClothCollider { u32 bone, kind; Vec3 point, direction; f32 radius; };
struct MdlClothRefine { f32 weights[3]; u16 vertices[3]; };
struct MdlCloth {
    u32 material = 0;
    u8  flags = 0, iterations = 0, bendSprings = 0, texSets = 0;
    f32 mass = 1;
    u32 vertexCount = 0, lockedCount = 0, reducedCount = 0;
    std::vector<u32> groupBoneCounts, groupBones, matrices;
    std::vector<u8>  vertices;
    std::vector<u16> indices, reducedIndices;
    std::vector<MdlClothCollider> colliders;
    std::vector<f32> weights;
    std::vector<MdlClothSpring> springs, reducedSprings;
    std::vector<MdlClothRefine> refines;
};

// The types of objects that a visibility group can show or hide.
enum MdlTargetKind : u32 {
    MDL_TARGET_GEOSET = 0,
    MDL_TARGET_LIGHT = 1,
    MDL_TARGET_EMITTER = 2,
    MDL_TARGET_LOCATION = 3,
    MDL_TARGET_CLOTH = 4,
    MDL_TARGET_PART = 5,
};
struct MdlTarget { u32 kind, index; };

struct MdlMaterialSet;

// The contents of a file. References from one list to another are resolved when a model is built.
struct MdlGeometryContent {
    u32 flags = 0;                                // MdlGeometryFlags
    u32 classFlags = 0;                           // properties that matter to the game
    u32 signature = 0, visSignature = 0;          // parts only fit a skeleton with the same values
    u32 neededBoneCount = 1;
    bool hasBlitIds = false;

    std::vector<std::u16string> textureNames, programNames;
    std::vector<MdlMaterial>     materials;
    std::vector<MdlStage>        stages;
    std::vector<MdlProgram>      programs;
    std::vector<MdlProgramStage> programStages;
    std::vector<MdlConstant>     constants;
    std::vector<MdlProgramParam> params;
    std::vector<MdlGeoset>       geosets;
    std::vector<MdlLight>        lights;
    std::vector<MdlLightAnimation> lightAnimations;
    std::vector<MdlCloth>        cloths;
    std::vector<MdlEmitter>      emitters;
    std::vector<MdlEmitterSource> sources;        // of all emitters, sorted by location
    std::vector<u32>             sourceEmitters;  // the emitter of each source, ...
    std::vector<u32>             sourceIndices;   // ... and the source's index in that emitter
    std::vector<MdlEmitterPlane> planes;
    std::vector<MdlLightning>    lightning;
    std::vector<MdlLightningSource> lightningSources;
    std::vector<MdlLightningTarget> lightningTargets;
    std::vector<MdlStreak>       streaks;
    std::vector<MdlStreakSegment> streakSegments;
    std::vector<std::vector<MdlTarget>> visTargets;             // for each visibility group
    std::vector<MdlCollisionMesh> collisionMeshes;

    u32  MaterialCount() const { return u32(materials.size() + programs.size()); }
    u32  PartCount() const {
        return u32(geosets.size() + emitters.size() + cloths.size() + lightning.size() + streaks.size());
    }
    bool IsEmpty() const { return PartCount() == 0; }
};

class ModelGeometry final : public MdlShared, public MdlGeometryContent {
public:
    explicit ModelGeometry(const char16_t* fileName);
    ~ModelGeometry() override;
    void Clear();                                 // releases contents and renderer objects

    std::vector<HandlePtr<HGrGeoset>> levels[MDL_DETAIL_LEVELS];          // a geoset for each element of `geosets`
    std::vector<HandlePtr<HGrGeoset>> collisionGeosets;
    std::vector<HandlePtr<HGrTexture>> textures;  // by texture index; null if nothing uses the texture
    HandlePtr<HGrTexture> blitTextures[MODEL_TEXTURE_SLOTS], companions[MODEL_TEXTURE_SLOTS];
    std::vector<HandlePtr<HGrTexture>> mipTextures;             // each level in another colour
    std::vector<std::unique_ptr<MdlMaterialSet>> materialSets;  // the last used at the end
};

// ---- Definition ----

enum MdlDefinitionFlags : u32 {
    MDL_DEF_IMPOSTOR = 0x1,
    MDL_DEF_ANIMATED = 0x2,
    MDL_DEF_FOR_PARTS = 0x4,                      // a skeleton for ModelCreateAssembled
};

// General properties of the model, which the file sets.
enum MdlKindFlags : u32 {
    MDL_KIND_ALWAYS_UPDATED = 0x4,                // updated as a child even if its location is inactive
    MDL_KIND_AT_PARENT = 0x40,                    // as a child, its particles move with the parent's position, ...
    MDL_KIND_WITH_PARENT = 0x80,                  // ... or with its position and rotation
    MDL_KIND_EFFECTS = 0xF2,                      // any of these: an effect, which some views leave out
};

enum MdlBoneFlags : u32 {
    MDL_BONE_UNWIND = 0xFF,                       // levels to remove from the transform stack before this bone
    MDL_BONE_LOCATIONS_SHIFT = 8,                 // five bits: how many of the next locations are attached to the bone
    MDL_BONE_LIGHT = 0x4000000,                   // the next light is attached to the bone
    MDL_BONE_AUXILIARY = 0x10000000,              // moves no vertices
    MDL_BONE_BILLBOARD = 0x40000000,
    MDL_BONE_BILLBOARD_UPRIGHT = 0x80000000,
};
constexpr u32 MDL_MAX_BONE_LEVELS = 30;           // depth of the renderer's transform stack
constexpr u32 MdlGetBoneLocationCount(u32 flags) { return flags >> MDL_BONE_LOCATIONS_SHIFT & 0x1F; }

struct MdlBoneKeys {
    Vec3 pivot;
    MdlTrack<Vec3> position;
    MdlTrack<MdlRotation> rotation;
    MdlTrack<Vec3> scale;
};
struct MdlBone {
    u32 flags;                                    // MdlBoneFlags
    u32 keysIndex;                                // index in `boneKeys` of the definition and its animation files
};
struct MdlLocation {
    u32  key;
    Vec3 position;
    u32  bone, visGroup;
};
enum MdlTexAnimFlags : u32 { MDL_TEXANIM_CLOCK = 0x8000000, MDL_TEXANIM_REMAP = 0x20000000 };
struct MdlTexAnimKeys {
    Vec3 pivot;
    MdlTrack<Vec3> position, scale;
};
struct MdlTexAnim { u32 flags, id, keysIndex; };

// The part of a definition that changes when a model is assembled from parts.
struct MdlSkeleton {
    std::vector<MdlBone>     bones;
    std::vector<u32>         keysToBone;          // if bones were left out: bone number for each `keysIndex`, or 0
    std::vector<MdlLocation> locations;
    std::vector<MdlTexAnim>  texAnims;
};

struct MdlDeformer {                              // the bones that a sequence moves when it is played as a layer
    u32 sequenceId, secondKey;
    std::vector<u32> bones;                       // numbers from 1; 0: none
};
struct MdlSequence {
    u32 id, animationFile;                        // 0: this file, else number of the animation file with its tracks
    u32 variant;                                  // index among the sequences with the same id
    s32 start, end;
    u32 data;
    s32 loopStart;                                // ticks after `start`
    u32 firstEvent, eventCount;
};
constexpr u32 MDL_MODEL_LIFETIME = 0xFFFFFFFF;    // in place of a sequence: plays as long as the model exists
struct MdlSoundEvent {
    u32 sequence, variant;                        // id and variant: another file may provide the sequence later
    s32 time;                                     // ticks after the sequence's start
    u32 sound;
    s32 range;                                    // audible distance; 0: default
    Vec3 position;
};
struct MdlSound { u32 sound, unused, event; };
constexpr s32 MDL_AT_CREATION = 0x7FFFFFFF;       // time of a model event that happens when the model is created
constexpr u32 MDL_EVENT_EFFECT = 0;               // creates an effect; other kinds of model events have no meaning
struct MdlModelEvent { s32 time; u32 kind, effect; };
// When a visibility group is shown. Each key toggles it: the first key hides it if `hiddenParity` is 0, and shows it if
// `hiddenParity` is 1. A group without keys is always hidden, and so is a group whose parent is hidden.
struct MdlVisTrack { u32 parentGroup, hiddenParity; std::vector<s32> times; };

struct MdlDefinitionFile {
    u32 flags = 0;                                // MdlDefinitionFlags
    u32 signature = 0, visSignature = 0;
    u32 kindFlags = 0;                            // MdlKindFlags
    u32 attachLocation = 0;
    f32 fileScale = 0;
    f32 impostorDistance = 0;
    ModelExtent vectors[3] = {{36, 72, 0}, {36, 72, 0}, {36, 72, 0}};

    MdlSkeleton skeleton;
    std::vector<MdlBoneKeys>      boneKeys;
    std::vector<MdlTexAnimKeys>   texAnimKeys;
    std::vector<MdlDeformer>      deformers;      // sorted by sequence and second key
    std::vector<MdlSequence>      sequences;      // sorted by id; some may be from animation files
    std::vector<ModelSequenceEvent> events;
    std::vector<MdlVisTrack>      visTracks;
    std::vector<MdlSoundEvent>    soundEvents;    // sorted by sequence and time
    std::vector<MdlSound>         sounds;         // sorted by event
    std::vector<MdlModelEvent>    modelEvents;    // sorted by time
    std::vector<MdlNamedTrack<Color32>> colorTracks;
    std::vector<MdlNamedTrack<f32>>     sizeTracks, floatTracks;
    std::vector<MdlNamedTrack<u8>>      byteTracks;
    std::vector<MdlNamedTrack<Vec4>>    vectorTracks;
    std::vector<std::u16string> soundNames, animationNames, effectNames;
};

// All sequences that a model can play: its own and those of its animation files. A repertoire never changes. If an
// animation file arrives later, the model gets a new one.
struct MdlRepertoire {
    u32 id = 0;                                   // unique
    std::vector<MdlSequence> sequences;           // sorted by id
    std::vector<ModelSequenceEvent> events;
    std::vector<MdlRef<class ModelDefinition>> animationFiles;  // in the order of MdlSequence::animationFile
    bool hasPendingFiles = false, isLoading = false;            // when it was created

    const MdlSequence* Find(u32 id, u32 variant = 0) const;     // null if the model has no such sequence
};

class ModelDefinition final : public MdlShared {
public:
    explicit ModelDefinition(const char16_t* fileName);

    // Returns a copy for a model that is assembled from parts. The copy's skeleton can be changed.
    MdlRef<ModelDefinition> Clone() const;
    void CopyFrom(const ModelDefinition& other);
    void ResetSkeleton();

    bool HasSequences() const { return !repertoire->sequences.empty(); }
    // Returns true if the model can't be shown yet, because its own file or a file with its sequences is still loading.
    bool IsLoading() const;

    // Never null
    std::shared_ptr<const MdlDefinitionFile> file;
    std::shared_ptr<const MdlRepertoire> repertoire;
    MdlSkeleton skeleton;
    u32  flags = 0;
};
