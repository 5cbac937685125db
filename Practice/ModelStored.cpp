#include "Practice/ModelFile.h"
#include "Base/rtl/File.h"
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlLoad.h"
#include "Practice/ModelFileInt.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr u32 CONTAINER_VERSION = 2;

// Returns the bones that vertices of the mesh belong to. In the file, each of them is a group of its own.
std::vector<u32> FindBones(const ModelMesh& mesh) {
    std::vector<u32> bones;
    for (const ModelVertex& vertex : mesh.vertices)
        if (std::ranges::find(bones, vertex.bone) == bones.end())
            bones.push_back(vertex.bone);
    return bones;
}

// Writes a mesh with a list of its bones. In the file, the vertices refer to this list.
void WriteMesh(ModelChunkWriter& out, const ModelMesh& mesh) {
    constexpr u32 vertexFields = 0x17;            // position, bone group, normal and texture coordinates
    constexpr u32 bonesInGroup = 1, seamCount = 0;
    const std::vector<u32> bones = FindBones(mesh);
    const size_t indexCount = mesh.indices.size();          // the same for all three levels of detail
    out.PutValues(mesh.material, indexCount, indexCount, indexCount, mesh.vertices.size(), vertexFields, bones.size(),
                  bones.size(), seamCount);
    for (u16 index : mesh.indices)
        out.Put(index);
    for (ModelVertex vertex : mesh.vertices) {
        const auto group = std::ranges::find(bones, vertex.bone) - bones.begin();
        vertex.bone = u32(group);
        out.Put(vertex);
    }
    for (size_t i = 0; i < bones.size(); ++i)
        out.PutValues(bonesInGroup);
    for (u32 bone : bones)
        out.PutValues(bone);
}

// Writes what is visible: materials, meshes and particles.
void WriteGeometry(HRiff riff, const ModelFile& model) {
    const u32 emitterCount = u32(model.emitters.size());
    const u8 materialCount = u8(model.materials.size());
    ModelChunkWriter out(riff, MDL_GEOMETRY);
    out.Put(MdlGeometryHeader{
        .version = MDL_FORMAT_VERSION, .sections = MDL_SECTION_GEOSETS, .signature = model.signature,
        .visSignature = model.signature, .materials = materialCount, .stages = materialCount,
        .blitLayout = ModelHasSlots(model), .classFlags = ModelGetClassFlags(model),
        .particleBytes = ModelGetEmitterSize(model), .emitters = emitterCount, .sources = emitterCount,
        .geosets = u32(model.meshes.size()), .collisionMeshes = u16(model.surfaces.size())});
    ModelWriteMaterials(out, model);
    for (const ModelMesh& mesh : model.meshes)
        WriteMesh(out, mesh);
    ModelWriteSurfaces(out, model);
    ModelWriteEmitters(out, model);
}

// Writes the movement of a bone: its positions and its rotations, each with their times. There are no scales.
void WriteKeys(ModelChunkWriter& out, const ModelKeys& keys) {
    const u16 keyCount = u16(keys.times.size()), scaleCount = 0;
    out.Put(std::array{keyCount, keyCount, scaleCount});
    for (u32 time : keys.times)
        out.Put(time);
    for (const Vec3& offset : keys.offsets)
        out.Put(offset);
    for (u32 time : keys.times)
        out.Put(time);
    for (const ModelQuaternion& rotation : keys.rotations)
        out.Put(rotation);
}

// Writes the sequence that each sound belongs to, and then the sounds. A sound starts to play when its sequence does.
void WriteSounds(ModelChunkWriter& out, const ModelFile& model) {
    constexpr u32 time = 0, defaultRange = 0;
    constexpr std::array<s16, 3> position = {};
    for (const ModelSound& sound : model.sounds)
        out.PutValues(sound.sequence);
    for (u32 i = 0; i < model.sounds.size(); ++i) {
        out.PutValues(time, i, defaultRange);
        out.Put(position);
    }
}

// Writes the skeleton and everything that depends on time: movements, events, sounds and the tracks of particles.
void WriteDefinition(HRiff riff, const ModelFile& model) {
    const ModelSkeleton skeleton(model);
    const u32 emitterCount = u32(model.emitters.size());        // each has a colour track and a size track
    MdlDefinitionHeader header = ModelMakeDefinitionHeader(model, 0);
    header.bones = u32(model.bones.size());
    header.endWord = skeleton.boneFlags.back();                 // belongs to no bone, see ModelSkeleton
    header.locations = u32(model.locations.size());
    header.events = u16(ModelCountEvents(model));
    header.soundEvents = u32(model.sounds.size());
    header.colorTracks = u16(emitterCount);
    header.sizeTracks = u8(emitterCount);

    ModelChunkWriter out(riff, MDL_DEFINITION);
    out.Put(header);
    ModelWriteSizes(out, model);
    ModelWriteLocations(out, model);
    for (u32 i = 0; i < model.bones.size(); ++i) {
        out.Put(model.bones[i].pivot);
        out.PutValues(skeleton.boneFlags[i]);
    }
    for (u32 bone = 0; bone < model.bones.size(); ++bone)
        WriteKeys(out, ModelKeys(model, bone));
    ModelWriteEvents(out, model);
    for (u32 i = 0; i < model.sequences.size(); ++i) {
        constexpr u8 variant = 0;                 // among the sequences with the same id
        out.Put(variant);
        ModelWriteSequence(out, model, i);
    }
    WriteSounds(out, model);
    ModelWriteColorTracks(out, model);
    ModelWriteSizeTracks(out, model);
}

// Returns the rotations around x, y and z as one quaternion. The renderer turns in the opposite direction.
ModelQuaternion MakeQuaternion(const Vec3& rotation) {
    auto rotateAroundAxis = [](f32 angle, u32 index) {
        ModelQuaternion quaternion{0, 0, 0, std::cos(angle / 2)};
        quaternion[index] = -std::sin(angle / 2);
        return quaternion;
    };
    auto multiply = [](const ModelQuaternion& a, const ModelQuaternion& b) {
        return ModelQuaternion{a[3] * b[0] + a[0] * b[3] + a[1] * b[2] - a[2] * b[1],
                               a[3] * b[1] - a[0] * b[2] + a[1] * b[3] + a[2] * b[0],
                               a[3] * b[2] + a[0] * b[1] - a[1] * b[0] + a[2] * b[3],
                               a[3] * b[3] - a[0] * b[0] - a[1] * b[1] - a[2] * b[2]};
    };
    const ModelQuaternion xy = multiply(rotateAroundAxis(rotation.x, 0), rotateAroundAxis(rotation.y, 1));
    return multiply(xy, rotateAroundAxis(rotation.z, 2));
}

}  // namespace

// Returns true if the file has a texture slot for each material. Models of ground cover have no texture slots.
bool ModelHasSlots(const ModelFile& model) {
    return std::none_of(model.materials.begin(), model.materials.end(),
                        [](const ModelMaterial& material) { return material.isGroundCover; });
}

static u8 GetMaterialFlags(const ModelMaterial& material) {
    constexpr u8 isTwoSided = 0x1, writesNoDepth = 0x8;
    if (material.isForParticles)
        return isTwoSided | writesNoDepth;
    return material.isGroundCover ? isTwoSided : 0;
}

static u16 GetStageFlags(const ModelMaterial& material) {
    constexpr u16 isLit = 0x2 | 0x8, isAlphaTested = 0x20, hasVertexAlpha = 0x1000, isClamped = 0x80 | 0x100;
    if (!material.isLit)
        return 0;
    if (material.isForParticles)
        return isLit | hasVertexAlpha;
    if (material.isGroundCover)
        return isAlphaTested;
    return material.isCutOut ? isLit | isClamped : isLit;
}

static u8 GetBlendMode(const ModelMaterial& material) {
    constexpr u8 opaque = 0, add = 1, addByAlpha = 2, blendByAlpha = 4, cutOutByAlpha = 8;
    if (material.isForParticles)
        return material.isLit ? addByAlpha : add;
    if (material.isGroundCover)
        return blendByAlpha;
    return material.isCutOut ? cutOutByAlpha : opaque;
}

// Writes the materials, and then their stages. Each material has one stage. The file has one array for each field of
// the stages.
void ModelWriteMaterials(ModelChunkWriter& out, const ModelFile& model) {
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
    if (!ModelHasSlots(model))
        return;
    for (const ModelMaterial& material : model.materials)
        out.Put(u8(material.slot | (material.mask ? MDL_BLIT_PAIRED : 0)));
}

u32 ModelGetClassFlags(const ModelFile& model) {
    constexpr u32 swaysFlag = 0x1000;
    return model.classFlags | (model.swaysInWind ? swaysFlag : 0);
}

void ModelWriteSurfaces(ModelChunkWriter& out, const ModelFile& model) {
    for (const ModelSurface& surface : model.surfaces) {
        out.PutValues(surface.indices.size(), surface.corners.size());
        for (u16 index : surface.indices)
            out.Put(index);
        for (const Vec3& corner : surface.corners)
            out.Put(corner);
    }
}

u32 ModelGetEmitterSize(const ModelFile& model) {
    return u32(model.emitters.size() * (sizeof(MdlEmitter) + sizeof(MdlEmitterSource)));
}
// Returns how far from their location the particles start: on a ring, or anywhere in a ball.
static MdlRange GetStartRadius(const ModelEmitter& emitter) {
    constexpr u32 ring = 0;
    if (emitter.shape == ring)
        return {.minimum = emitter.radius, .width = 0};
    return {.minimum = 0, .width = emitter.radius};
}
// The id of an emitter's tracks is the index of its material plus 1.
void ModelWriteEmitters(ModelChunkWriter& out, const ModelFile& model) {
    for (const ModelEmitter& emitter : model.emitters) {
        const MdlRange lifetime = {.minimum = emitter.lifetime * 0.7f, .width = emitter.lifetime * 0.3f};
        out.Put(MdlEmitter{.flags = 1, .bone = MDL_NO_BONE, .material = emitter.material,
                           .sizeTrackId = emitter.material + 1, .size = emitter.size, .gravity = emitter.gravity,
                           .lifetime = lifetime, .sourceCount = 1});
    }
    for (const ModelEmitter& emitter : model.emitters)
        out.Put(MdlEmitterSource{.location = emitter.location, .shape = emitter.shape, .interval = emitter.interval,
                                 .radius = GetStartRadius(emitter), .velocity = emitter.velocity,
                                 .randomSpeed = {.minimum = 0, .width = emitter.randomSpeed},
                                 .mass = {.minimum = 1, .width = 0}});
}
void ModelWriteColorTracks(ModelChunkWriter& out, const ModelFile& model) {
    for (const ModelEmitter& emitter : model.emitters) {
        const f32 ticks = emitter.lifetime * MDL_TICKS_PER_SECOND;
        const u32 opaque = 0xFF000000 | emitter.color, transparent = emitter.color;
        out.PutValues(emitter.material + 1, 3, 0, ticks * 0.3f, ticks * 0.8f, opaque, opaque, transparent);
    }
}
void ModelWriteSizeTracks(ModelChunkWriter& out, const ModelFile& model) {
    for (const ModelEmitter& emitter : model.emitters) {
        out.PutValues(emitter.material + 1, 2, 0, emitter.lifetime * MDL_TICKS_PER_SECOND);
        out.Put(std::array{emitter.size, emitter.size / 2});
    }
}

std::vector<u32> ModelListSoundFiles(const ModelFile& model) {
    std::vector<u32> files;
    for (const ModelSound& sound : model.sounds)
        files.push_back(sound.file);
    return files;
}

// Writes a chunk with the names of files.
void ModelWriteFileList(HRiff riff, u32 chunk, const std::vector<u32>& files) {
    const bool isPacked = chunk < MDL_GEOMETRY;   // the chunks of packed files have lower numbers
    ModelChunkWriter out(riff, chunk);
    if (isPacked)
        out.PutValues(1);                         // packed lists begin with a version
    out.PutValues(files.size());
    for (u32 file : files) {
        const FileStreamName name = FileIdToName(file);
        const size_t length = std::u16string_view(name.text).size() + 1;        // with the terminator
        for (size_t i = 0; i < length; ++i)
            out.Put(name.text[i]);
    }
}

std::vector<u32> ModelListTextureFiles(const ModelFile& model) {
    std::vector<u32> files;
    for (const ModelMaterial& material : model.materials) {
        files.push_back(material.texture);
        if (material.mask)
            files.push_back(material.mask);
    }
    return files;
}

// Returns the header with the fields that packed and expanded files have in common.
MdlDefinitionHeader ModelMakeDefinitionHeader(const ModelFile& model, u32 sections) {
    constexpr u32 hasImpostor = 2;
    u32 flags = sections;
    if (model.isForParts)
        flags |= MDL_SECTION_FOR_PARTS;
    if (model.impostorDistance)
        flags |= hasImpostor;
    return {.version = MDL_FORMAT_VERSION,
            .flags = flags,
            .signature = model.signature,
            .visSignature = model.signature,
            .vectors = model.trunkRadius ? 2u : 1u,         // see ModelWriteSizes
            .sequences = u32(model.sequences.size()),
            .kindFlags = model.kindFlags,
            .impostorDistance = model.impostorDistance,
            .attachLocation = model.attachLocation};
}

void ModelWriteSizes(ModelChunkWriter& out, const ModelFile& model) {
    out.PutValues(0);
    out.Put(Vec3{model.radius, model.height, 0});
    if (!model.trunkRadius)
        return;
    out.PutValues(1);
    out.Put(Vec3{model.trunkRadius, model.radius, 0});
}

u32 ModelCountEvents(const ModelFile& model, size_t sequences) {
    size_t count = 0;
    for (size_t i = 0; i < std::min(sequences, model.sequences.size()); ++i)
        count += model.sequences[i].events.size();
    return u32(count);
}

void ModelWriteEvents(ModelChunkWriter& out, const ModelFile& model) {
    for (const ModelSequence& sequence : model.sequences)
        for (const ModelSequence::Event& event : sequence.events)
            out.PutValues(std::lround(event.seconds * MDL_TICKS_PER_SECOND));
    for (const ModelSequence& sequence : model.sequences)
        for (const ModelSequence::Event& event : sequence.events)
            out.Put(event.kind);
}

void ModelWriteSequence(ModelChunkWriter& out, const ModelFile& model, u32 index) {
    const ModelSpan span = ModelGetTimeLine(model)[index];
    out.PutValues(model.sequences[index].id, span.start, span.end);
    out.Put(u8(ModelCountEvents(model, index)));
    out.Put(u8(ModelCountEvents(model, index + 1)));
    out.PutValues(0, 0);
}

void ModelWriteLocations(ModelChunkWriter& out, const ModelFile& model) {
    std::vector<ModelLocation> locations = model.locations;
    std::ranges::stable_sort(locations, {}, &ModelLocation::bone);
    for (const ModelLocation& location : locations) {
        out.PutValues(location.key);
        out.Put(location.position);
        out.PutValues(location.bone, 0);
    }
}

// The lower 8 bits of a bone's flags say how many levels to remove from the transform stack before this bone. In
// skeletons that are used by the parts in other files, they are the parent's index plus 1 instead, or 0 for none. The
// higher bits say how many locations the bone has.
ModelSkeleton::ModelSkeleton(const ModelFile& model) {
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
        boneFlags.push_back(lowBits | locationCount << 8);
    }
    boneFlags.push_back(u32(stack.size()));       // the client removes these levels after the last bone
}

// Collects the poses of the bone in all sequences, and distributes them evenly over the time of their sequence.
ModelKeys::ModelKeys(const ModelFile& model, u32 bone) {
    const std::vector<ModelSpan> spans = ModelGetTimeLine(model);
    for (u32 i = 0; i < spans.size(); ++i) {
        const auto& poses = model.sequences[i].poses;
        for (size_t poseIndex = 0; poseIndex < poses.size(); ++poseIndex) {
            const f32 fraction = f32(poseIndex) / f32(poses.size() - 1);
            times.push_back(spans[i].start + u32(std::lround(f32(spans[i].end - spans[i].start) * fraction)));
            offsets.push_back(poses[poseIndex][bone].offset);
            rotations.push_back(MakeQuaternion(poses[poseIndex][bone].rotation));
        }
    }
}

std::vector<ModelSpan> ModelGetTimeLine(const ModelFile& model) {
    constexpr u32 ticksPerSecond = 100'000, ticksBetweenSequences = ticksPerSecond;
    std::vector<ModelSpan> spans;
    u32 start = 0;
    for (const ModelSequence& sequence : model.sequences) {
        const u32 end = start + u32(std::lround(sequence.seconds * ticksPerSecond));
        spans.push_back({start, end});
        start = end + ticksBetweenSequences;
    }
    return spans;
}

// Leaves out the chunks that would be empty.
std::vector<u8> ModelWrite(const ModelFile& model) {
    const HandlePtr<HRiff> riff(RiffCreate(CONTAINER_VERSION));
    if (!model.meshes.empty() || !model.emitters.empty()) {
        WriteGeometry(riff.get(), model);
        ModelWriteFileList(riff.get(), MDL_TEXTURES, ModelListTextureFiles(model));
    }
    if (!model.bones.empty())
        WriteDefinition(riff.get(), model);
    if (!model.sounds.empty())
        ModelWriteFileList(riff.get(), MDL_SOUNDS, ModelListSoundFiles(model));
    TArray<u8> bytes;
    RiffWrite(riff.get(), bytes);
    return {bytes.begin(), bytes.end()};
}
