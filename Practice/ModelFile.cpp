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

void WriteGeometry(HRiff riff, const ModelFile& model) {
    constexpr u32 vertexFields = 0x17;            // position, bone group, normal and texture coordinates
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

    for (const ModelMesh& mesh : model.meshes) {
        std::vector<u32> bones;                   // each bone is a group of its own
        for (const ModelVertex& vertex : mesh.vertices)
            if (std::find(bones.begin(), bones.end(), vertex.bone) == bones.end())
                bones.push_back(vertex.bone);
        const size_t indexCount = mesh.indices.size();        // the same for all three levels of detail
        out.PutValues(mesh.material, indexCount, indexCount, indexCount, mesh.vertices.size(), vertexFields,
                      bones.size(), bones.size(), 0);
        for (u16 index : mesh.indices)
            out.Put(index);
        for (ModelVertex vertex : mesh.vertices) {
            vertex.bone = u32(std::find(bones.begin(), bones.end(), vertex.bone) - bones.begin());
            out.Put(vertex);
        }
        for (size_t i = 0; i < bones.size(); ++i)
            out.PutValues(1);
        for (u32 bone : bones)
            out.PutValues(bone);
    }
    ModelWriteSurfaces(out, model);
    ModelWriteEmitters(out, model);
}

void WriteDefinition(HRiff riff, const ModelFile& model) {
    const ModelSkeleton skeleton(model);
    ModelChunkWriter out(riff, MDL_DEFINITION);
    ModelWriteDefinitionHeader(out, model, 0);
    // The fields of MdlDefinitionHeader from `bones` on
    out.PutValues(model.bones.size(), skeleton.boneFlags.back(), model.locations.size());
    const u32 trackCount = u32(model.emitters.size());          // colour tracks, and as many size tracks
    out.PutValues(0, ModelCountEvents(model), model.sounds.size(), 0, 0, 0, trackCount, trackCount);
    ModelWriteSizes(out, model);
    ModelWriteLocations(out, model);
    for (u32 i = 0; i < model.bones.size(); ++i) {
        out.Put(model.bones[i].pivot);
        out.PutValues(skeleton.boneFlags[i]);
    }
    for (u32 bone = 0; bone < model.bones.size(); ++bone) {
        const ModelKeys keys(model, bone);
        for (size_t count : {keys.times.size(), keys.times.size(), size_t(0)})
            out.Put(u16(count));
        for (u32 time : keys.times)
            out.Put(time);
        for (const Vec3& offset : keys.offsets)
            out.Put(offset);
        for (u32 time : keys.times)
            out.Put(time);
        for (const ModelQuaternion& rotation : keys.rotations)
            out.Put(rotation);
    }
    ModelWriteEvents(out, model);
    for (u32 i = 0; i < model.sequences.size(); ++i) {
        out.Put(u8(0));
        ModelWriteSequence(out, model, i);
    }
    for (const ModelSound& sound : model.sounds)
        out.PutValues(sound.sequence);
    for (u32 i = 0; i < model.sounds.size(); ++i) {
        out.PutValues(0, i, 0);                   // starts with the sequence, and has the default range
        out.Put(std::array<s16, 3>{});
    }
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

// Returns false for ground cover, whose textures have no slots.
bool ModelHasSlots(const ModelFile& model) {
    return std::none_of(model.materials.begin(), model.materials.end(),
                        [](const ModelMaterial& material) { return material.isGroundCover; });
}

void ModelWriteMaterials(ModelChunkWriter& out, const ModelFile& model) {
    const auto getFlags = [](const ModelMaterial& material) -> u8 {
        constexpr u8 isTwoSided = 0x1, writesNoDepth = 0x8;
        if (material.isForParticles)
            return isTwoSided | writesNoDepth;
        return material.isGroundCover ? isTwoSided : 0;
    };
    const auto getStageFlags = [](const ModelMaterial& material) -> u16 {
        constexpr u16 isLit = 0x2 | 0x8, isAlphaTested = 0x20, hasVertexAlpha = 0x1000, isClamped = 0x80 | 0x100;
        if (!material.isLit)
            return 0;
        if (material.isForParticles)
            return isLit | hasVertexAlpha;
        if (material.isGroundCover)
            return isAlphaTested;
        return material.isCutOut ? isLit | isClamped : isLit;
    };
    const auto getBlendMode = [](const ModelMaterial& material) -> u8 {
        constexpr u8 opaque = 0, add = 1, addByAlpha = 2, blendByAlpha = 4, cutOutByAlpha = 8;
        if (material.isForParticles)
            return material.isLit ? addByAlpha : add;
        if (material.isGroundCover)
            return blendByAlpha;
        return material.isCutOut ? cutOutByAlpha : opaque;
    };
    const u32 count = u32(model.materials.size());
    for (u32 i = 0; i < count; ++i) {
        const u8 colorTrack = model.materials[i].isForParticles ? u8(i + 1) : 0;
        out.Put(std::array<u8, 8>{getFlags(model.materials[i]), 0, colorTrack, 0, 0, 0, 0, 1});
    }
    for (const ModelMaterial& material : model.materials)
        out.Put(getStageFlags(material));
    out.PutZeros(count * 5);                      // texture coordinates and animation
    for (const ModelMaterial& material : model.materials)
        out.Put(getBlendMode(material));
    u8 texture = 0;
    for (const ModelMaterial& material : model.materials) {
        out.Put(texture);
        texture += material.mask ? 2 : 1;
    }
    for (const ModelMaterial& material : model.materials)
        if (ModelHasSlots(model))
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
// The tracks of an emitter have the number of its material plus 1.
void ModelWriteEmitters(ModelChunkWriter& out, const ModelFile& model) {
    for (const ModelEmitter& emitter : model.emitters)
        out.Put(MdlEmitter{.flags = 1, .bone = MDL_NO_BONE, .material = emitter.material,
                           .sizeTrackId = emitter.material + 1, .size = emitter.size, .gravity = emitter.gravity,
                           .lifetime = {emitter.lifetime * 0.7f, emitter.lifetime * 0.3f}, .sourceCount = 1});
    for (const ModelEmitter& emitter : model.emitters)
        out.Put(MdlEmitterSource{.location = emitter.location, .shape = emitter.shape, .interval = emitter.interval,
                                 .radius = {emitter.shape ? 0 : emitter.radius, emitter.shape ? emitter.radius : 0},
                                 .velocity = emitter.velocity, .randomSpeed = {0, emitter.randomSpeed},
                                 .mass = {1, 0}});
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

void ModelWriteFileList(HRiff riff, u32 chunk, const std::vector<u32>& files) {
    const bool isPacked = chunk < MDL_GEOMETRY;   // the chunks of packed files have lower numbers
    ModelChunkWriter out(riff, chunk);
    if (isPacked)
        out.PutValues(1);                         // packed lists begin with a version
    out.PutValues(files.size());
    for (u32 file : files) {
        const FileStreamName name = FileIdToName(file);
        for (u32 i = 0; i == 0 || name.text[i - 1]; ++i)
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
    constexpr u32 hasImpostor = 2;
    // The fields of MdlDefinitionHeader up to `fileScale`
    out.PutValues(MDL_FORMAT_VERSION, 0, sections | model.isForParts | (model.impostorDistance ? hasImpostor : 0),
                  model.signature, model.signature, model.trunkRadius ? 2 : 1, model.sequences.size(), model.kindFlags);
    out.Put(model.impostorDistance);
    out.PutValues(model.attachLocation, 0);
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

// The flags contain the number of levels to remove from the transform stack before each bone. In skeletons for parts,
// they contain the number of the parent instead.
ModelSkeleton::ModelSkeleton(const ModelFile& model) {
    std::vector<s32> path;
    for (s32 i = 0; i < s32(model.bones.size()); ++i) {
        const s32 parent = model.bones[i].parent;
        u32 levelsToRemove = 0;
        for (; !path.empty() && path.back() != parent; path.pop_back())
            ++levelsToRemove;
        path.push_back(i);
        const auto locationCount = std::ranges::count(model.locations, u32(i), &ModelLocation::bone);
        boneFlags.push_back((model.isForParts ? u32(parent + 1) : levelsToRemove) | u32(locationCount) << 8);
    }
    boneFlags.push_back(u32(path.size()));
}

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
