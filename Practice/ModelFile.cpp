#include "Practice/ModelFile.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Riff.h"
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlLoad.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

constexpr u32 CONTAINER_VERSION = 2, CONTAINER_VERSION_WITH_IMAGES = 5;
// The maximum cost of removing an edge in each of the two coarser levels of detail (see MeshReduceToError).
constexpr f32 SECOND_LEVEL_ERROR = 0.2f, THIRD_LEVEL_ERROR = 0.6f;

// Writes a chunk of a model file. Engine/Model/MdlChunks.h has the headers of the geometry and of the definition.
class ChunkWriter {
public:
    ChunkWriter(HRiff riff, u32 chunk) : m_riff(riff), m_chunk(chunk), m_bytes(RiffBeginChunkWrite(riff, chunk)) {}
    ~ChunkWriter() { RiffEndChunkWrite(m_riff, m_chunk); }
    ChunkWriter(const ChunkWriter&) = delete;
    ChunkWriter& operator=(const ChunkWriter&) = delete;

    template <typename T>
    void Put(const T& value) {
        static_assert(std::is_trivially_copyable_v<T>);
        m_bytes.AddMany(reinterpret_cast<const u8*>(&value), sizeof(T));
    }
    // Writes each value as a u32.
    template <typename... T>
    void PutValues(T... values) { (Put(u32(values)), ...); }
    void PutZeros(u32 count) {
        while (count--)
            Put(u8(0));
    }
    // Writes only the first bytes of a header.
    template <typename T>
    void PutStart(const T& header, u32 size) { m_bytes.AddMany(reinterpret_cast<const u8*>(&header), size); }

private:
    HRiff m_riff;
    u32   m_chunk;
    TArray<u8>& m_bytes;
};

// Returns true if the file has a texture slot for each material. Models of ground cover have no texture slots.
bool HasTextureSlots(const ModelFile& model) {
    return std::none_of(model.materials.begin(), model.materials.end(),
                        [](const ModelMaterial& material) { return material.isGroundCover; });
}

u8 GetMaterialFlags(const ModelMaterial& material) {
    constexpr u8 isTwoSided = 0x1, writesNoDepth = 0x8;
    if (material.isForParticles)
        return isTwoSided | writesNoDepth;
    return material.isGroundCover ? isTwoSided : 0;
}

u16 GetStageFlags(const ModelMaterial& material) {
    constexpr u16 isLit = 0x2 | 0x8, isAlphaTested = 0x20, hasVertexAlpha = 0x1000, isClamped = 0x80 | 0x100;
    if (!material.isLit)
        return 0;
    if (material.isForParticles)
        return isLit | hasVertexAlpha;
    if (material.isGroundCover)
        return isAlphaTested;
    return material.isCutOut ? isLit | isClamped : isLit;
}

u8 GetBlendMode(const ModelMaterial& material) {
    constexpr u8 opaque = 0, add = 1, addByAlpha = 2, blendByAlpha = 4, cutOutByAlpha = 8;
    if (material.isForParticles)
        return material.isLit ? addByAlpha : add;
    if (material.isGroundCover)
        return blendByAlpha;
    return material.isCutOut ? cutOutByAlpha : opaque;
}

// Writes the materials, and then their stages. Each material has one stage. The file has one array for each field of
// the stages.
void PutMaterials(ChunkWriter& out, const ModelFile& model) {
    constexpr u8 sortOrder = 0, plainKind = 0, stageCount = 1;
    const u32 materialCount = u32(model.materials.size());
    for (u32 i = 0; i < materialCount; ++i) {
        const ModelMaterial& material = model.materials[i];
        const u32 colorTrack = material.isForParticles ? i + 1 : 0;
        out.Put(GetMaterialFlags(material));
        out.Put(sortOrder);
        out.Put(colorTrack);
        out.Put(plainKind);
        out.Put(stageCount);
    }
    for (const ModelMaterial& material : model.materials)
        out.Put(GetStageFlags(material));
    out.PutZeros(materialCount);                  // all use the first texture coordinates
    out.PutZeros(materialCount * sizeof(u32));    // no animations
    for (const ModelMaterial& material : model.materials)
        out.Put(GetBlendMode(material));
    u8 texture = 0;
    for (const ModelMaterial& material : model.materials) {
        out.Put(texture);
        texture += material.mask ? 2 : 1;         // the mask is the texture after the material's own
    }
    if (!HasTextureSlots(model))
        return;
    for (const ModelMaterial& material : model.materials)
        out.Put(u8(material.slot | (material.mask ? MDL_BLIT_PAIRED : 0)));
}

u32 GetClassFlags(const ModelFile& model) {
    constexpr u32 swaysFlag = 0x1000;
    return model.classFlags | (model.swaysInWind ? swaysFlag : 0);
}

// A value that is repeated `length` times.
struct Run { u32 value, length; };
template <typename Values>
std::vector<Run> FindRuns(const Values& values) {
    std::vector<Run> runs;
    for (u32 value : values) {
        if (runs.empty() || runs.back().value != value)
            runs.push_back({value, 0});
        ++runs.back().length;
    }
    return runs;
}

void PutVector(ChunkWriter& out, const Vec3& vector) {
    auto scale = [](f32 value, f32 range) {
        return u16(std::lround((std::clamp(value, -1.0f, 1.0f) + 1) / 2 * range));
    };
    out.Put(scale(vector.x, 65535));
    out.Put(u16(scale(vector.y, 32767) | (vector.z < 0 ? 0x8000 : 0)));
}

// Each coordinate is written as a whole number and a fraction. Whole numbers are only written once for a run of
// vertices.
void PutTexCoords(ChunkWriter& out, const ModelMesh& mesh) {
    std::vector<Run> runs[2];
    for (u32 axis = 0; axis < 2; ++axis) {
        std::vector<u32> wholeNumbers;
        for (const ModelVertex& vertex : mesh.vertices)
            wholeNumbers.push_back(u32(s32(std::floor(axis ? vertex.texture.y : vertex.texture.x))));
        runs[axis] = FindRuns(wholeNumbers);
    }
    for (const auto& runList : runs)
        out.Put(u16(runList.size()));
    for (const auto& runList : runs)
        for (const Run& run : runList)
            out.Put(u16(run.length));
    for (const auto& runList : runs)
        for (const Run& run : runList)
            out.Put(u16(run.value));
    for (const ModelVertex& vertex : mesh.vertices)
        for (f32 value : {vertex.texture.x, vertex.texture.y})
            out.Put(u16(std::lround((value - std::floor(value)) * 65535)));
}

// All vertices of the cloth belong to one bone. The client calculates the springs when it expands the file.
void PutCloth(ChunkWriter& out, const ModelCloth& cloth) {
    constexpr u32 boneGroupCount = 1, boneCount = 1, bonesInGroup = 1;
    constexpr u8 iterations = 6, bendSprings = 1, textureSets = 1;
    constexpr u16 vertexWeightCount = 0;
    constexpr f32 weight = 1.6f;                  // heavy cloth moves less
    const ModelMesh& mesh = cloth.mesh;
    out.PutValues(boneGroupCount, boneCount, mesh.material);
    out.Put(u8(MDL_CLOTH_DOUBLE_SIDED));
    out.Put(weight);
    out.Put(std::array{iterations, bendSprings, textureSets});
    out.Put(u16(mesh.vertices.size()));
    out.PutValues(mesh.indices.size());
    out.Put(u16(cloth.heldVertexCount));
    out.Put(u8(cloth.colliders.size()));
    out.Put(vertexWeightCount);

    out.PutValues(bonesInGroup, mesh.vertices[0].bone);
    out.PutZeros(cloth.heldVertexCount * 4);      // the bone group of each held vertex
    for (const ModelVertex& vertex : mesh.vertices) {
        out.Put(vertex.position);
        out.Put(vertex.texture);
    }
    for (u16 index : mesh.indices)
        out.Put(index);
    for (const ModelCloth::Collider& collider : cloth.colliders)
        out.Put(MdlClothCollider{collider.bone, collider.type, collider.point, collider.direction, collider.radius});
}
// Returns how many bytes PutCloth writes. 39 of them are for the fields that exist once for each cloth.
u32 GetClothSize(const ModelCloth& cloth) {
    return u32(39 + 4 * cloth.heldVertexCount + 20 * cloth.mesh.vertices.size() + 2 * cloth.mesh.indices.size() +
               sizeof(MdlClothCollider) * cloth.colliders.size());
}

// Writes lightning with a jagged shape that keeps changing. The client sets both ends with ModelSetEffectParam.
void PutBolts(ChunkWriter& out, const std::vector<ModelBolts>& bolts) {
    constexpr u32 hasExternalEnds = 0x2, hasRandomPhases = 0x4;
    out.PutValues(bolts.size(), bolts.size(), bolts.size());
    for (const ModelBolts& bolt : bolts)
        out.Put(MdlLightning{.flags = hasExternalEnds | hasRandomPhases, .material = bolt.material,
                             .shortestLife = bolt.lifetime / 2, .longestLife = bolt.lifetime, .reshapeRate = 25,
                             .segments = 12, .scrollRate = 0, .repeatLength = 100, .halfWidth = bolt.width / 2,
                             .jaggedness = 0.06f, .sourceCount = 1, .targetCount = 1});
    for (const ModelBolts& bolt : bolts)
        out.Put(MdlLightningSource{.interval = bolt.interval, .targets = 1});
    for (size_t i = 0; i < bolts.size(); ++i)
        out.Put(MdlLightningTarget{});
}

void PutRibbons(ChunkWriter& out, const std::vector<ModelRibbon>& ribbons) {
    out.PutValues(ribbons.size(), ribbons.size());
    for (const ModelRibbon& ribbon : ribbons)
        out.Put(MdlStreak{.material = ribbon.material, .bone = MDL_NO_BONE});
    for (u32 i = 0; i < ribbons.size(); ++i)
        out.Put(MdlStreakSegment{.streak = i, .locations = {ribbons[i].locations[0], ribbons[i].locations[1]},
                                 .lifetime = ribbons[i].seconds, .spacing = 0.02f, .textureScale = 1});
}

void PutCloths(ChunkWriter& out, const std::vector<ModelCloth>& cloths) {
    u32 size = 0;
    for (const ModelCloth& cloth : cloths)
        size += GetClothSize(cloth);
    out.PutValues(size, cloths.size());
    for (const ModelCloth& cloth : cloths)
        PutCloth(out, cloth);
}

// Writes a mesh. Its vertices are grouped by bone: each group is a run of vertices that belong to the same one.
void PutMesh(ChunkWriter& out, const ModelMesh& mesh) {
    constexpr u32 flags = 0, textureSets = 1, seamCount = 0;
    std::vector<u32> bones;
    for (const ModelVertex& vertex : mesh.vertices)
        bones.push_back(vertex.bone);
    const std::vector<Run> groups = FindRuns(bones);
    const size_t groupCount = groups.size(), boneCount = groups.size();
    out.PutValues(flags, mesh.material, mesh.indices.size(), mesh.vertices.size(), textureSets, groupCount, boneCount,
                  seamCount);

    for (u16 index : mesh.indices)
        out.Put(index);
    for (const ModelVertex& vertex : mesh.vertices)
        out.Put(vertex.position);
    for (const ModelVertex& vertex : mesh.vertices)
        PutVector(out, vertex.normal);
    PutTexCoords(out, mesh);

    constexpr u8 bonesInGroup = 1;
    for (const Run& group : groups)
        out.Put(u16(group.length));
    for (size_t i = 0; i < groups.size(); ++i)
        out.Put(bonesInGroup);
    for (const Run& group : groups)
        out.Put(u8(group.value));
}

void PutSurfaces(ChunkWriter& out, const std::vector<ModelSurface>& surfaces) {
    out.PutValues(surfaces.size());
    for (const ModelSurface& surface : surfaces) {
        out.PutValues(surface.indices.size(), surface.corners.size());
        for (u16 index : surface.indices)
            out.Put(index);
        for (const Vec3& corner : surface.corners)
            out.Put(corner);
    }
}

// Returns the sections that the geometry of the model has.
u32 GetGeometrySections(const ModelFile& model) {
    u32 sections = MDL_SECTION_GEOSETS | MDL_SECTION_GROUPS;
    if (!model.surfaces.empty())
        sections |= MDL_SECTION_COLLISION;
    if (!model.emitters.empty())
        sections |= MDL_SECTION_PARTICLES;
    if (!model.cloths.empty())
        sections |= MDL_SECTION_CLOTHS;
    if (!model.bolts.empty())
        sections |= MDL_SECTION_LIGHTNING;
    if (!model.ribbons.empty())
        sections |= MDL_SECTION_STREAKS;
    return sections;
}

// Returns how far from their location the particles start: on a ring, or anywhere in a ball.
MdlRange GetStartRadius(const ModelEmitter& emitter) {
    constexpr u32 ring = 0;
    if (emitter.shape == ring)
        return {.minimum = emitter.radius, .width = 0};
    return {.minimum = 0, .width = emitter.radius};
}
// The id of an emitter's tracks is the index of its material plus 1.
void PutEmitters(ChunkWriter& out, const std::vector<ModelEmitter>& emitters) {
    constexpr u32 planeCount = 0;
    const size_t byteCount = emitters.size() * (sizeof(MdlEmitter) + sizeof(MdlEmitterSource));
    out.PutValues(byteCount, emitters.size(), emitters.size(), planeCount);     // each has one source
    for (const ModelEmitter& emitter : emitters) {
        const MdlRange lifetime = {.minimum = emitter.lifetime * 0.7f, .width = emitter.lifetime * 0.3f};
        out.Put(MdlEmitter{.flags = 1, .bone = MDL_NO_BONE, .material = emitter.material,
                           .sizeTrackId = emitter.material + 1, .size = emitter.size, .gravity = emitter.gravity,
                           .lifetime = lifetime, .sourceCount = 1});
    }
    for (const ModelEmitter& emitter : emitters)
        out.Put(MdlEmitterSource{.location = emitter.location, .shape = emitter.shape, .interval = emitter.interval,
                                 .radius = GetStartRadius(emitter), .velocity = emitter.velocity,
                                 .randomSpeed = {.minimum = 0, .width = emitter.randomSpeed},
                                 .mass = {.minimum = 1, .width = 0}});
}

// The sections have a fixed order.
void PutGeometry(HRiff riff, const ModelFile& model) {
    const u8 materialCount = u8(model.materials.size());
    const MdlGeometryHeader header = {.version = MDL_FORMAT_VERSION,
                                      .sections = GetGeometrySections(model),
                                      .signature = model.signature,
                                      .visSignature = model.signature,
                                      .materials = materialCount,
                                      .stages = materialCount,
                                      .blitLayout = HasTextureSlots(model),
                                      .classFlags = GetClassFlags(model),
                                      .reduction = {SECOND_LEVEL_ERROR, THIRD_LEVEL_ERROR}};
    ChunkWriter out(riff, MDL_PACKED_GEOMETRY);
    out.PutStart(header, MDL_PACKED_GEOMETRY_HEADER);
    PutMaterials(out, model);
    if (!model.cloths.empty())
        PutCloths(out, model.cloths);
    if (!model.bolts.empty())
        PutBolts(out, model.bolts);
    out.PutValues(model.meshes.size());
    for (const ModelMesh& mesh : model.meshes)
        PutMesh(out, mesh);
    if (!model.surfaces.empty())
        PutSurfaces(out, model.surfaces);
    if (!model.ribbons.empty())
        PutRibbons(out, model.ribbons);
    if (!model.emitters.empty())
        PutEmitters(out, model.emitters);
}

// The ticks at which a sequence starts and ends on the time line of the file.
struct Span { u32 start, end; };
// Returns an entry for each sequence.
std::vector<Span> GetTimeLine(const ModelFile& model) {
    constexpr u32 ticksPerSecond = 100'000, ticksBetweenSequences = ticksPerSecond;
    std::vector<Span> spans;
    u32 start = 0;
    for (const ModelSequence& sequence : model.sequences) {
        const u32 end = start + u32(std::lround(sequence.seconds * ticksPerSecond));
        spans.push_back({start, end});
        start = end + ticksBetweenSequences;
    }
    return spans;
}

using Quaternion = std::array<f32, 4>;
// Returns the rotations around x, y and z as one quaternion. The renderer turns in the opposite direction.
Quaternion MakeQuaternion(const Vec3& rotation) {
    auto rotateAroundAxis = [](f32 angle, u32 index) {
        Quaternion quaternion{0, 0, 0, std::cos(angle / 2)};
        quaternion[index] = -std::sin(angle / 2);
        return quaternion;
    };
    auto multiply = [](const Quaternion& a, const Quaternion& b) {
        return Quaternion{a[3] * b[0] + a[0] * b[3] + a[1] * b[2] - a[2] * b[1],
                          a[3] * b[1] - a[0] * b[2] + a[1] * b[3] + a[2] * b[0],
                          a[3] * b[2] + a[0] * b[1] - a[1] * b[0] + a[2] * b[3],
                          a[3] * b[3] - a[0] * b[0] - a[1] * b[1] - a[2] * b[2]};
    };
    const Quaternion xy = multiply(rotateAroundAxis(rotation.x, 0), rotateAroundAxis(rotation.y, 1));
    return multiply(xy, rotateAroundAxis(rotation.z, 2));
}

// The keys of one bone in all sequences.
struct BoneKeys {
    std::vector<u32>  times;
    std::vector<Vec3> offsets;
    std::vector<Quaternion> rotations;
};
// Collects the poses of the bone in all sequences, and distributes them evenly over the time of their sequence.
BoneKeys CollectKeys(const ModelFile& model, u32 bone) {
    BoneKeys keys;
    const std::vector<Span> spans = GetTimeLine(model);
    for (u32 i = 0; i < spans.size(); ++i) {
        const auto& poses = model.sequences[i].poses;
        for (size_t poseIndex = 0; poseIndex < poses.size(); ++poseIndex) {
            const f32 fraction = f32(poseIndex) / f32(poses.size() - 1);
            keys.times.push_back(spans[i].start + u32(std::lround(f32(spans[i].end - spans[i].start) * fraction)));
            keys.offsets.push_back(poses[poseIndex][bone].offset);
            keys.rotations.push_back(MakeQuaternion(poses[poseIndex][bone].rotation));
        }
    }
    return keys;
}

// Writes the difference between a value and the expected one, with the lowest bits first. The first byte has 6 bits and
// the sign, each further one 7 bits. The highest bit of a byte is set if another one follows.
void PutDifference(ChunkWriter& out, u32 amount, bool sign) {
    constexpr u8 signBit = 0x40, continuesBit = 0x80;
    u8 byte = amount & 0x3F;
    if (sign)
        byte |= signBit;
    amount >>= 6;
    while (amount) {
        out.Put(u8(byte | continuesBit));
        byte = amount & 0x7F;
        amount >>= 7;
    }
    out.Put(byte);
}
void PutTimes(ChunkWriter& out, const std::vector<u32>& times) {
    u32 previous = 0, beforePrevious = 0;
    for (u32 time : times) {
        const s32 difference = s32(time - (2 * previous - beforePrevious));
        PutDifference(out, u32(std::abs(difference)), difference >= 0);
        beforePrevious = previous;
        previous = time;
    }
}

// Returns the angles around x, y and z. The values go from 0 to 65535 for a full circle that starts at -180 degrees.
std::array<u16, 3> ToAngles(const Quaternion& q) {
    const auto& [x, y, z, w] = q;
    const f32 angles[] = {std::atan2(2 * (y * z + x * w), 1 - 2 * (x * x + y * y)),
                          std::asin(std::clamp(2 * (y * w - x * z), -1.0f, 1.0f)),
                          std::atan2(2 * (x * y + z * w), 1 - 2 * (y * y + z * z))};
    std::array<u16, 3> result;
    for (u32 i = 0; i < 3; ++i)
        result[i] = u16(std::lround((angles[i] / PI + 1) / 2 * 65535));
    return result;
}

// Writes the movement of a bone. Offsets and rotations have the same times, and there are no scales.
void PutKeys(ChunkWriter& out, const BoneKeys& keys) {
    const u16 keyCount = u16(keys.times.size()), scaleCount = 0;
    out.Put(std::array{keyCount, keyCount, scaleCount});
    PutTimes(out, keys.times);
    for (const Vec3& offset : keys.offsets)
        out.Put(offset);
    PutTimes(out, keys.times);
    std::array<u16, 3> previousAngles{};
    for (const Quaternion& rotation : keys.rotations) {
        const std::array<u16, 3> angles = ToAngles(rotation);
        for (u32 i = 0; i < 3; ++i)
            PutDifference(out, u32(std::abs(angles[i] - previousAngles[i])), angles[i] < previousAngles[i]);
        previousAngles = angles;
    }
}

// Writes when the sounds play: at the start of a sequence, or as long as the model exists.
void PutSounds(ChunkWriter& out, const ModelFile& model) {
    constexpr u32 modelLifetime = 0xD3BDF2C9, otherSoundCount = 0, time = 0, defaultRange = 0;
    constexpr u8 variant = 0;                     // the first sequence with the id
    constexpr std::array<s16, 3> position = {};
    out.PutValues(model.sounds.size(), otherSoundCount);
    for (u32 i = 0; i < model.sounds.size(); ++i) {
        const u32 sequence = model.sounds[i].sequence;
        const bool hasSequence = sequence < model.sequences.size();
        out.PutValues(time, hasSequence ? model.sequences[sequence].id : modelLifetime);
        out.Put(variant);
        out.Put(u8(i));
        out.PutValues(defaultRange);
        out.Put(position);
    }
}

void PutSizes(ChunkWriter& out, const ModelFile& model) {
    out.PutValues(0);
    out.Put(Vec3{model.radius, model.height, 0});
    if (!model.trunkRadius)
        return;
    out.PutValues(1);
    out.Put(Vec3{model.trunkRadius, model.radius, 0});
}

void PutLocations(ChunkWriter& out, const ModelFile& model) {
    out.PutValues(model.locations.size());
    std::vector<ModelLocation> locations = model.locations;
    std::ranges::stable_sort(locations, {}, &ModelLocation::bone);
    for (const ModelLocation& location : locations) {
        out.PutValues(location.key);
        out.Put(location.position);
        out.PutValues(location.bone, 0);
    }
}

// Returns the MdlBoneFlags of each bone, and one more element: the depth of the transform stack after the last bone.
// The lower 8 bits of a bone's flags say how many levels to remove from the transform stack before this bone. If models
// in other files use this skeleton (`isForParts`), these bits are the parent's index plus 1 instead, or 0 for none. The
// higher bits say how many locations the bone has, and whether it moves vertices.
std::vector<u32> GetBoneFlags(const ModelFile& model) {
    std::vector<u32> flags;
    std::vector<s32> stack;                       // the bones from the root to the current one
    for (s32 bone = 0; bone < s32(model.bones.size()); ++bone) {
        const s32 parent = model.bones[bone].parent;
        u32 levelsToRemove = 0;
        while (!stack.empty() && stack.back() != parent) {
            stack.pop_back();
            ++levelsToRemove;
        }
        stack.push_back(bone);
        const u32 locationCount = u32(std::ranges::count(model.locations, u32(bone), &ModelLocation::bone));
        const u32 lowBits = model.isForParts ? u32(parent + 1) : levelsToRemove;
        const bool movesVertices = model.emitters.empty() || !model.meshes.empty();
        flags.push_back(lowBits | locationCount << 8 | (movesVertices ? 0 : u32(MDL_BONE_AUXILIARY)));
    }
    flags.push_back(u32(stack.size()));           // the client removes these levels after the last bone
    return flags;
}

// Counts the events of the first `sequenceCount` sequences.
u32 CountEvents(const ModelFile& model, size_t sequenceCount = SIZE_MAX) {
    size_t count = 0;
    for (size_t i = 0; i < std::min(sequenceCount, model.sequences.size()); ++i)
        count += model.sequences[i].events.size();
    return u32(count);
}

void PutEvents(ChunkWriter& out, const ModelFile& model) {
    out.PutValues(CountEvents(model));
    for (const ModelSequence& sequence : model.sequences)
        for (const ModelSequence::Event& event : sequence.events)
            out.PutValues(std::lround(event.seconds * MDL_TICKS_PER_SECOND));
    for (const ModelSequence& sequence : model.sequences)
        for (const ModelSequence::Event& event : sequence.events)
            out.Put(event.kind);
}

void PutSequence(ChunkWriter& out, const ModelFile& model, u32 index) {
    const Span span = GetTimeLine(model)[index];
    out.PutValues(model.sequences[index].id, span.start, span.end);
    out.Put(u8(CountEvents(model, index)));
    out.Put(u8(CountEvents(model, index + 1)));
    out.PutValues(0, 0);
}

// Writes how the colour and the size of the emitters' particles change over time.
void PutParticleTracks(ChunkWriter& out, const std::vector<ModelEmitter>& emitters) {
    out.PutValues(emitters.size());
    for (const ModelEmitter& emitter : emitters) {
        const f32 ticks = emitter.lifetime * MDL_TICKS_PER_SECOND;
        const u32 opaque = 0xFF000000 | emitter.color, transparent = emitter.color;
        out.PutValues(emitter.material + 1, 3, 0, ticks * 0.3f, ticks * 0.8f, opaque, opaque, transparent);
    }
    out.PutValues(emitters.size());
    for (const ModelEmitter& emitter : emitters) {
        out.PutValues(emitter.material + 1, 2, 0, emitter.lifetime * MDL_TICKS_PER_SECOND);
        out.Put(std::array{emitter.size, emitter.size / 2});
    }
}

// Returns the sections that the definition of the model has, and other flags.
u32 GetDefinitionFlags(const ModelFile& model) {
    constexpr u32 hasImpostor = 2;
    u32 flags = MDL_SECTION_LOCATIONS | MDL_SECTION_BONES;
    if (model.isForParts)
        flags |= MDL_SECTION_FOR_PARTS;
    if (model.impostorDistance)
        flags |= hasImpostor;
    if (CountEvents(model))
        flags |= MDL_SECTION_EVENTS;
    if (!model.sounds.empty())
        flags |= MDL_SECTION_SOUNDS;
    if (!model.emitters.empty())
        flags |= MDL_SECTION_COLOR_TRACKS | MDL_SECTION_SIZE_TRACKS;
    return flags;
}

// Writes the skeleton and everything that depends on time.
void PutDefinition(HRiff riff, const ModelFile& model) {
    const std::vector<u32> boneFlags = GetBoneFlags(model);
    const MdlDefinitionHeader header = {.version = MDL_FORMAT_VERSION,
                                        .flags = GetDefinitionFlags(model),
                                        .signature = model.signature,
                                        .visSignature = model.signature,
                                        .vectors = model.trunkRadius ? 2u : 1u,         // see PutSizes
                                        .sequences = u32(model.sequences.size()),
                                        .kindFlags = model.kindFlags,
                                        .impostorDistance = model.impostorDistance,
                                        .attachLocation = model.attachLocation};
    ChunkWriter out(riff, MDL_PACKED_DEFINITION);
    out.PutStart(header, MDL_PACKED_DEFINITION_HEADER);
    PutSizes(out, model);
    PutLocations(out, model);
    out.PutValues(model.bones.size(), boneFlags.back());
    for (u32 bone = 0; bone < model.bones.size(); ++bone) {
        out.Put(model.bones[bone].pivot);
        out.PutValues(boneFlags[bone]);
        PutKeys(out, CollectKeys(model, bone));
    }
    if (CountEvents(model))
        PutEvents(out, model);
    for (u32 i = 0; i < model.sequences.size(); ++i)
        PutSequence(out, model, i);
    if (!model.sounds.empty())
        PutSounds(out, model);
    if (!model.emitters.empty())
        PutParticleTracks(out, model.emitters);
}

// Writes a chunk with the names of files.
void PutFileNames(HRiff riff, u32 chunk, const std::vector<u32>& files) {
    constexpr u32 version = 1;
    ChunkWriter out(riff, chunk);
    out.PutValues(version, files.size());
    for (u32 file : files) {
        const FileStreamName name = FileIdToName(file);
        const size_t length = std::u16string_view(name.text).size() + 1;        // with the terminator
        for (size_t i = 0; i < length; ++i)
            out.Put(name.text[i]);
    }
}

std::vector<u32> ListTextureFiles(const ModelFile& model) {
    std::vector<u32> files;
    for (const ModelMaterial& material : model.materials) {
        files.push_back(material.texture);
        if (material.mask)
            files.push_back(material.mask);
    }
    return files;
}
std::vector<u32> ListSoundFiles(const ModelFile& model) {
    std::vector<u32> files;
    for (const ModelSound& sound : model.sounds)
        files.push_back(sound.file);
    return files;
}

void PutOutlines(HRiff riff, const std::vector<ModelCollisionPoint>& points) {
    constexpr u32 version = 2;
    ChunkWriter out(riff, MDL_PACKED_OUTLINES);
    out.PutValues(version, points.size());
    for (const ModelCollisionPoint& point : points)
        out.Put(point);
}

void PutBlocker(HRiff riff, const std::vector<Plane>& planes) {
    constexpr u32 version = 1, shapeCount = 1, blocksCameraAndSound = 0;
    ChunkWriter out(riff, MDL_PACKED_SHAPES);
    out.PutValues(version, shapeCount, blocksCameraAndSound, planes.size());
    for (const Plane& plane : planes)
        out.Put(plane);
}

void PutImage(HRiff riff, u32 chunk, const std::vector<u8>& image) {
    RiffBeginChunkWrite(riff, chunk).AddMany(image.data(), u32(image.size()));
    RiffEndChunkWrite(riff, chunk);
}

}  // namespace

// Leaves out the chunks that would be empty.
std::vector<u8> ModelWrite(const ModelFile& model) {
    const HandlePtr<HRiff> riff(RiffCreate(model.icon.empty() ? CONTAINER_VERSION : CONTAINER_VERSION_WITH_IMAGES));
    const bool isVisible =
        !model.meshes.empty() || !model.emitters.empty() || !model.cloths.empty() || !model.bolts.empty();
    if (isVisible)
        PutGeometry(riff.get(), model);
    if (!model.bones.empty())
        PutDefinition(riff.get(), model);
    if (isVisible)
        PutFileNames(riff.get(), MDL_PACKED_TEXTURES, ListTextureFiles(model));
    if (!model.sounds.empty())
        PutFileNames(riff.get(), MDL_PACKED_SOUNDS, ListSoundFiles(model));
    if (!model.animations.empty())
        PutFileNames(riff.get(), MDL_PACKED_ANIMATIONS, model.animations);
    if (!model.outlines.empty())
        PutOutlines(riff.get(), model.outlines);
    if (!model.blocker.empty())
        PutBlocker(riff.get(), model.blocker);
    if (!model.icon.empty())
        PutImage(riff.get(), MDL_UI_IMAGE, model.icon);
    if (!model.iconMask.empty())
        PutImage(riff.get(), MDL_UI_IMAGE2, model.iconMask);
    TArray<u8> bytes;
    RiffWrite(riff.get(), bytes);
    return {bytes.begin(), bytes.end()};
}
