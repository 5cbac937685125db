#include "Practice/ModelFile.h"
#include "Base/rtl/File.h"
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlLoad.h"
#include "Practice/ModelFileInt.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string_view>

namespace {

constexpr u32 CONTAINER_VERSION = 2;

// What precedes the lists of a mesh.
struct MeshHeader {
    u32 material;
    u32 indexCounts[3];                           // for each level of detail
    u32 vertexCount;
    u32 vertexFields;
    u32 groupCount, groupBoneCount;               // groups of bones that move vertices together
    u32 seamCount;
};

// Returns the bones that the mesh's vertices belong to.
std::vector<u32> ListBones(const ModelMesh& mesh) {
    std::vector<u32> bones;
    for (const ModelVertex& vertex : mesh.vertices)
        if (std::ranges::find(bones, vertex.bone) == bones.end())
            bones.push_back(vertex.bone);
    return bones;
}

// Writes a mesh in which each bone is a group of its own. All levels of detail are the same.
void WriteMesh(ModelChunkWriter& out, const ModelMesh& mesh) {
    constexpr u32 vertexFields = 0x17;            // position, bone group, normal and texture coordinates
    const std::vector<u32> bones = ListBones(mesh);
    const u32 boneCount = u32(bones.size()), indexCount = u32(mesh.indices.size());
    out.Put(MeshHeader{.material = mesh.material,
                       .indexCounts = {indexCount, indexCount, indexCount},
                       .vertexCount = u32(mesh.vertices.size()),
                       .vertexFields = vertexFields,
                       .groupCount = boneCount,
                       .groupBoneCount = boneCount});
    for (u16 index : mesh.indices)
        out.Put(index);
    for (ModelVertex vertex : mesh.vertices) {
        const u32 group = u32(std::ranges::find(bones, vertex.bone) - bones.begin());
        vertex.bone = group;
        out.Put(vertex);
    }
    for (u32 group = 0; group < boneCount; ++group)
        out.PutValues(1);                         // bones in the group
    for (u32 bone : bones)
        out.PutValues(bone);
}

// Writes the chunk with the materials, the meshes, the walkable surfaces and the particles.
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

// Returns a header with the fields that packed files have, too.
MdlDefinitionHeader MakeDefinitionHeader(const ModelFile& model, u32 sections) {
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
            .vectors = model.trunkRadius ? 2u : 1u,            // see ModelWriteSizes
            .sequences = u32(model.sequences.size()),
            .kindFlags = model.kindFlags,
            .impostorDistance = model.impostorDistance,
            .attachLocation = model.attachLocation};
}

// Writes how a bone moves. Its offsets and rotations have keys at the same times.
void WriteBoneKeys(ModelChunkWriter& out, const ModelKeys& keys) {
    const u16 offsetCount = u16(keys.times.size()), rotationCount = offsetCount, scaleCount = 0;
    out.Put(offsetCount);
    out.Put(rotationCount);
    out.Put(scaleCount);
    for (u32 time : keys.times)
        out.Put(time);
    for (const Vec3& offset : keys.offsets)
        out.Put(offset);
    for (u32 time : keys.times)
        out.Put(time);
    for (const ModelQuaternion& rotation : keys.rotations)
        out.Put(rotation);
}

// Writes the sequences that start the sounds, and then the sounds.
void WriteSounds(ModelChunkWriter& out, const ModelFile& model) {
    constexpr u32 startOfSequence = 0, defaultRange = 0;
    constexpr std::array<s16, 3> position{};
    for (const ModelSound& sound : model.sounds)
        out.PutValues(sound.sequence);
    for (u32 i = 0; i < model.sounds.size(); ++i) {
        out.PutValues(startOfSequence, i, defaultRange);
        out.Put(position);
    }
}

// Writes the chunk with the bones, the sequences and the sounds.
void WriteDefinition(HRiff riff, const ModelFile& model) {
    const ModelSkeleton skeleton(model);
    MdlDefinitionHeader header = MakeDefinitionHeader(model, 0);
    header.bones = u32(model.bones.size());
    header.endWord = skeleton.boneFlags.back();
    header.locations = u32(model.locations.size());
    header.events = u16(ModelCountEvents(model));
    header.soundEvents = u32(model.sounds.size());
    header.colorTracks = u16(model.emitters.size());
    header.sizeTracks = u8(model.emitters.size());
    ModelChunkWriter out(riff, MDL_DEFINITION);
    out.Put(header);
    ModelWriteSizes(out, model);
    ModelWriteLocations(out, model);
    for (u32 bone = 0; bone < model.bones.size(); ++bone) {
        out.Put(model.bones[bone].pivot);
        out.PutValues(skeleton.boneFlags[bone]);
    }
    for (u32 bone = 0; bone < model.bones.size(); ++bone)
        WriteBoneKeys(out, ModelKeys(model, bone));
    ModelWriteEvents(out, model);
    for (u32 i = 0; i < model.sequences.size(); ++i) {
        constexpr u8 thisFile = 0;                // has the keys of the sequence
        out.Put(thisFile);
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

u8 GetMaterialFlags(const ModelMaterial& material) {
    constexpr u8 isTwoSided = 0x1, writesNoDepth = 0x8;
    if (material.isForParticles)
        return isTwoSided | writesNoDepth;
    if (material.isGroundCover)
        return isTwoSided;
    return 0;
}

u16 GetStageFlags(const ModelMaterial& material) {
    constexpr u16 isLit = 0x2 | 0x8, isAlphaTested = 0x20, hasVertexAlpha = 0x1000, isClamped = 0x80 | 0x100;
    if (!material.isLit)
        return 0;
    if (material.isForParticles)
        return isLit | hasVertexAlpha;
    if (material.isGroundCover)
        return isAlphaTested;
    if (material.isCutOut)
        return isLit | isClamped;
    return isLit;
}

u8 GetBlendMode(const ModelMaterial& material) {
    constexpr u8 opaque = 0, add = 1, addByAlpha = 2, blendByAlpha = 4, cutOutByAlpha = 8;
    if (material.isForParticles)
        return material.isLit ? addByAlpha : add;
    if (material.isGroundCover)
        return blendByAlpha;
    if (material.isCutOut)
        return cutOutByAlpha;
    return opaque;
}

}  // namespace

// Returns false for ground cover, whose textures have no slots.
bool ModelHasSlots(const ModelFile& model) {
    return std::none_of(model.materials.begin(), model.materials.end(),
                        [](const ModelMaterial& material) { return material.isGroundCover; });
}

// Writes the materials, and then the values of their texture stages, field by field. Each material has one stage.
void ModelWriteMaterials(ModelChunkWriter& out, const ModelFile& model) {
    constexpr u8 sortOrder = 0, kind = 0, stageCount = 1;
    const u32 count = u32(model.materials.size());
    for (u32 i = 0; i < count; ++i) {
        const ModelMaterial& material = model.materials[i];
        const u8 colorTrack = material.isForParticles ? u8(i + 1) : 0;
        out.Put(GetMaterialFlags(material));
        out.Put(sortOrder);
        out.PutValues(colorTrack);
        out.Put(kind);
        out.Put(stageCount);
    }
    for (const ModelMaterial& material : model.materials)
        out.Put(GetStageFlags(material));
    constexpr u32 texArraySize = 1, texAnimationSize = 4;
    out.PutZeros(count * (texArraySize + texAnimationSize));
    for (const ModelMaterial& material : model.materials)
        out.Put(GetBlendMode(material));
    u8 texture = 0;
    for (const ModelMaterial& material : model.materials) {
        out.Put(texture);
        texture += material.mask ? 2 : 1;         // a mask is the texture after the material's own
    }
    if (!ModelHasSlots(model))
        return;
    for (const ModelMaterial& material : model.materials) {
        const u32 pairedFlag = material.mask ? MDL_BLIT_PAIRED : 0;
        out.Put(u8(material.slot | pairedFlag));
    }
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
// Writes the emitters of particles, and then where their particles start. The tracks of an emitter have the number of
// its material plus 1.
void ModelWriteEmitters(ModelChunkWriter& out, const ModelFile& model) {
    for (const ModelEmitter& emitter : model.emitters)
        out.Put(MdlEmitter{.flags = 1, .bone = MDL_NO_BONE, .material = emitter.material,
                           .sizeTrackId = emitter.material + 1, .size = emitter.size, .gravity = emitter.gravity,
                           .lifetime = {emitter.lifetime * 0.7f, emitter.lifetime * 0.3f}, .sourceCount = 1});
    for (const ModelEmitter& emitter : model.emitters) {
        const bool isRing = emitter.shape == 0;
        // The smallest radius and the range above it. All particles of a ring start at the same radius.
        const f32 minRadius = isRing ? emitter.radius : 0, radiusRange = isRing ? 0 : emitter.radius;
        out.Put(MdlEmitterSource{.location = emitter.location, .shape = emitter.shape, .interval = emitter.interval,
                                 .radius = {minRadius, radiusRange}, .velocity = emitter.velocity,
                                 .randomSpeed = {0, emitter.randomSpeed}, .mass = {1, 0}});
    }
}

// Writes tracks that keep the particles' colour at first, and then fade it out. Each track has the times of its keys,
// and then their values.
void ModelWriteColorTracks(ModelChunkWriter& out, const ModelFile& model) {
    constexpr u32 keyCount = 3;
    for (const ModelEmitter& emitter : model.emitters) {
        const f32 ticks = emitter.lifetime * MDL_TICKS_PER_SECOND;
        const u32 opaque = 0xFF000000 | emitter.color, transparent = emitter.color;
        out.PutValues(emitter.material + 1, keyCount);
        out.PutValues(0, ticks * 0.3f, ticks * 0.8f);
        out.PutValues(opaque, opaque, transparent);
    }
}

// Writes tracks that reduce the particles to half of their size.
void ModelWriteSizeTracks(ModelChunkWriter& out, const ModelFile& model) {
    constexpr u32 keyCount = 2;
    for (const ModelEmitter& emitter : model.emitters) {
        out.PutValues(emitter.material + 1, keyCount);
        out.PutValues(0, emitter.lifetime * MDL_TICKS_PER_SECOND);
        out.Put(std::array{emitter.size, emitter.size / 2});
    }
}

std::vector<u32> ModelListSoundFiles(const ModelFile& model) {
    std::vector<u32> files;
    for (const ModelSound& sound : model.sounds)
        files.push_back(sound.file);
    return files;
}

// Writes the names of files, each with its terminator.
void ModelWriteFileList(HRiff riff, u32 chunk, const std::vector<u32>& files) {
    const bool isPacked = chunk < MDL_GEOMETRY;   // the chunks of packed files have lower numbers
    ModelChunkWriter out(riff, chunk);
    if (isPacked)
        out.PutValues(1);                         // packed lists begin with a version
    out.PutValues(files.size());
    for (u32 file : files) {
        const FileStreamName name = FileIdToName(file);
        const size_t length = std::u16string_view(name.text).size();
        for (size_t i = 0; i <= length; ++i)      // with the terminator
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

void ModelWriteDefinitionHeader(ModelChunkWriter& out, const ModelFile& model, u32 sections) {
    const MdlDefinitionHeader header = MakeDefinitionHeader(model, sections);
    std::array<u8, MDL_PACKED_DEFINITION_HEADER> firstFields;
    std::memcpy(firstFields.data(), &header, firstFields.size());
    out.Put(firstFields);
}

// Writes the model's size as a vector. Trees have a second one, with the radius that characters collide with.
void ModelWriteSizes(ModelChunkWriter& out, const ModelFile& model) {
    constexpr u32 modelSize = 0, trunkSize = 1;
    out.PutValues(modelSize);
    out.Put(Vec3{model.radius, model.height, 0});
    if (!model.trunkRadius)
        return;
    out.PutValues(trunkSize);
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
    const u32 firstEvent = ModelCountEvents(model, index), eventsEnd = ModelCountEvents(model, index + 1);
    out.PutValues(model.sequences[index].id, span.start, span.end);
    out.Put(u8(firstEvent));
    out.Put(u8(eventsEnd));
    constexpr u32 loopStart = 0, data = 0;
    out.PutValues(loopStart, data);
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

// The flags of a bone contain the number of levels to remove from the transform stack before it, and how many locations
// are attached to it. In skeletons for parts, they contain the number of the parent instead of the levels.
ModelSkeleton::ModelSkeleton(const ModelFile& model) {
    std::vector<s32> stack;                       // the bones whose transforms are on the stack
    for (s32 i = 0; i < s32(model.bones.size()); ++i) {
        const s32 parent = model.bones[i].parent;
        u32 levelsToRemove = 0;
        while (!stack.empty() && stack.back() != parent) {
            stack.pop_back();
            ++levelsToRemove;
        }
        stack.push_back(i);
        const u32 levels = model.isForParts ? u32(parent + 1) : levelsToRemove;
        const u32 locationCount = u32(std::ranges::count(model.locations, u32(i), &ModelLocation::bone));
        boneFlags.push_back(levels | locationCount << MDL_BONE_LOCATIONS_SHIFT);
    }
    boneFlags.push_back(u32(stack.size()));
}

ModelKeys::ModelKeys(const ModelFile& model, u32 bone) {
    const std::vector<ModelSpan> spans = ModelGetTimeLine(model);
    for (u32 i = 0; i < spans.size(); ++i) {
        const ModelSpan& span = spans[i];
        const f32 ticks = f32(span.end - span.start);
        const auto& poses = model.sequences[i].poses;
        for (size_t step = 0; step < poses.size(); ++step) {
            const f32 fraction = f32(step) / f32(poses.size() - 1);
            const ModelPose& pose = poses[step][bone];
            times.push_back(span.start + u32(std::lround(ticks * fraction)));
            offsets.push_back(pose.offset);
            rotations.push_back(MakeQuaternion(pose.rotation));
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
