#include "Practice/ModelFile.h"
#include "Base/rtl/File.h"
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlLoad.h"
#include "Practice/ModelFileInt.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr u32 CONTAINER_VERSION = 2;

void WriteGeometry(HRiff riff, const ModelFile& model) {
    constexpr u32 geosets = 0x8, positionGroupNormalTexture = 0x17;
    const u32 materials = u32(model.materials.size());        // with one texture each
    ModelChunkWriter out(riff, MDL_GEOMETRY);
    out.PutValues(MDL_FORMAT_VERSION, 0, geosets, model.signature, model.signature, 0);
    out.PutValues(materials, materials, ModelHasSlots(model));  // materials, their textures, and whether those have slots
    out.PutValues(ModelGetClassFlags(model));
    const size_t emitters = model.emitters.size();
    out.PutZeros(12);
    out.PutValues(ModelGetEmitterSize(model), emitters, emitters, 0);
    out.PutValues(model.meshes.size(), 0, model.surfaces.size(), 0);
    ModelWriteMaterials(out, model);

    for (const ModelMesh& mesh : model.meshes) {
        std::vector<u32> bones;                   // each makes a group of its own
        for (const ModelVertex& vertex : mesh.vertices)
            if (std::find(bones.begin(), bones.end(), vertex.bone) == bones.end())
                bones.push_back(vertex.bone);
        out.PutValues(mesh.material, mesh.indices.size(), mesh.indices.size(), mesh.indices.size(), mesh.vertices.size(),
                      positionGroupNormalTexture, bones.size(), bones.size(), 0);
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
    out.PutValues(model.bones.size(), skeleton.words.back(), model.locations.size());
    const u32 tracks = u32(model.emitters.size());              // of colours, and of sizes
    out.PutValues(0, ModelCountEvents(model), model.sounds.size(), 0, 0, 0, tracks, tracks);
    ModelWriteSizes(out, model);
    ModelWriteLocations(out, model);
    for (u32 i = 0; i < model.bones.size(); ++i) {
        out.Put(model.bones[i].pivot);
        out.PutValues(skeleton.words[i]);
    }
    for (u32 bone = 0; bone < model.bones.size(); ++bone) {
        const ModelKeys keys(model, bone);
        for (size_t count : {keys.times.size(), keys.times.size(), size_t(0)})
            out.Put(u16(count));
        for (u32 time : keys.times)
            out.Put(time);
        for (const Vec3& move : keys.moves)
            out.Put(move);
        for (u32 time : keys.times)
            out.Put(time);
        for (const ModelQuaternion& turn : keys.turns)
            out.Put(turn);
    }
    ModelWriteEvents(out, model);
    for (u32 i = 0; i < model.sequences.size(); ++i) {
        out.Put(u8(0));
        ModelWriteSequence(out, model, i);
    }
    for (const ModelSound& sound : model.sounds)
        out.PutValues(sound.sequence);
    for (u32 i = 0; i < model.sounds.size(); ++i) {
        out.PutValues(0, i, 0);                   // at once, and as far as usual
        out.Put(std::array<s16, 3>{});
    }
    ModelWriteColorTracks(out, model);
    ModelWriteSizeTracks(out, model);
}

// The rotations around x, y and z as one quaternion, in the renderer's sense.
ModelQuaternion Quaternion(const Vec3& turn) {
    auto axis = [](f32 angle, u32 at) {
        ModelQuaternion q{0, 0, 0, std::cos(angle / 2)};
        q[at] = -std::sin(angle / 2);
        return q;
    };
    auto multiply = [](const ModelQuaternion& a, const ModelQuaternion& b) {
        return ModelQuaternion{a[3] * b[0] + a[0] * b[3] + a[1] * b[2] - a[2] * b[1],
                               a[3] * b[1] - a[0] * b[2] + a[1] * b[3] + a[2] * b[0],
                               a[3] * b[2] + a[0] * b[1] - a[1] * b[0] + a[2] * b[3],
                               a[3] * b[3] - a[0] * b[0] - a[1] * b[1] - a[2] * b[2]};
    };
    return multiply(multiply(axis(turn.x, 0), axis(turn.y, 1)), axis(turn.z, 2));
}

}  // namespace

// Ground cover has none.
bool ModelHasSlots(const ModelFile& model) {
    return std::none_of(model.materials.begin(), model.materials.end(),
                        [](const ModelMaterial& material) { return material.isGroundCover; });
}

void ModelWriteMaterials(ModelChunkWriter& out, const ModelFile& model) {
    constexpr u16 modulatedByLight = 0x2 | 0x8, alphaTested = 0x20, vertexAlpha = 0x1000, clamped = 0x80 | 0x100;
    constexpr u8 bothSides = 0x1, keepsDepth = 0x8, added = 1, addedByAlpha = 2, blendedByAlpha = 4, cutOutByAlpha = 8;
    const u32 count = u32(model.materials.size());
    for (u32 i = 0; i < count; ++i) {
        const ModelMaterial& material = model.materials[i];
        const u8 flags = material.isForParticles ? bothSides | keepsDepth : material.isGroundCover ? bothSides : 0;
        out.Put(std::array<u8, 8>{flags, 0, u8(material.isForParticles ? i + 1 : 0), 0, 0, 0, 0, 1});
    }
    for (const ModelMaterial& material : model.materials)
        out.Put(u16(!material.isLit           ? 0
                    : material.isForParticles ? modulatedByLight | vertexAlpha
                    : material.isGroundCover  ? alphaTested
                    : material.isCutOut       ? modulatedByLight | clamped
                                             : modulatedByLight));
    out.PutZeros(count * 5);                      // coordinates and animation
    for (const ModelMaterial& material : model.materials)
        out.Put(material.isForParticles  ? material.isLit ? addedByAlpha : added
                : material.isGroundCover ? blendedByAlpha
                : material.isCutOut      ? cutOutByAlpha
                                         : u8(0));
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
    constexpr u32 SWAYS = 0x1000;
    return model.classFlags | (model.swaysInWind ? SWAYS : 0);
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
// Their tracks have the numbers of their materials, from 1.
void ModelWriteEmitters(ModelChunkWriter& out, const ModelFile& model) {
    for (const ModelEmitter& e : model.emitters)
        out.Put(MdlEmitter{.flags = 1, .bone = MDL_NO_BONE, .material = e.material, .sizeTrackId = e.material + 1,
                           .size = e.size, .gravity = e.gravity, .lifetime = {e.lifetime * 0.7f, e.lifetime * 0.3f},
                           .sourceCount = 1});
    for (const ModelEmitter& e : model.emitters)
        out.Put(MdlEmitterSource{.location = e.location, .shape = e.shape, .interval = e.interval,
                                 .radius = {e.shape ? 0 : e.radius, e.shape ? e.radius : 0}, .velocity = e.velocity,
                                 .randomSpeed = {0, e.randomSpeed}, .mass = {1, 0}});
}
void ModelWriteColorTracks(ModelChunkWriter& out, const ModelFile& model) {
    for (const ModelEmitter& e : model.emitters) {
        const f32 ticks = e.lifetime * MDL_TICKS_PER_SECOND;
        out.PutValues(e.material + 1, 3, 0, ticks * 0.3f, ticks * 0.8f, 0xFF000000 | e.color, 0xFF000000 | e.color,
                      e.color);
    }
}
void ModelWriteSizeTracks(ModelChunkWriter& out, const ModelFile& model) {
    for (const ModelEmitter& e : model.emitters) {
        out.PutValues(e.material + 1, 2, 0, e.lifetime * MDL_TICKS_PER_SECOND);
        out.Put(std::array{e.size, e.size / 2});
    }
}

std::vector<u32> ModelListSoundFiles(const ModelFile& model) {
    std::vector<u32> files;
    for (const ModelSound& sound : model.sounds)
        files.push_back(sound.file);
    return files;
}

void ModelWriteFileList(HRiff riff, u32 chunk, const std::vector<u32>& files) {
    ModelChunkWriter out(riff, chunk);
    if (chunk < MDL_GEOMETRY)
        out.PutValues(1);                         // packed lists have a version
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
    constexpr u32 hasPicture = 2;
    out.PutValues(MDL_FORMAT_VERSION, 0, sections | model.isForParts | (model.pictureFrom ? hasPicture : 0),
                  model.signature, model.signature, model.trunkRadius ? 2 : 1, model.sequences.size(), model.kindFlags);
    out.Put(model.pictureFrom);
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

void ModelWriteSequence(ModelChunkWriter& out, const ModelFile& model, u32 number) {
    const ModelSpan span = ModelGetTimeLine(model)[number];
    out.PutValues(model.sequences[number].id, span.start, span.end);
    out.Put(u8(ModelCountEvents(model, number)));
    out.Put(u8(ModelCountEvents(model, number + 1)));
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

// How many levels of the transform stack lie above each bone's parent; skeletons for parts name the parent itself.
ModelSkeleton::ModelSkeleton(const ModelFile& model) {
    std::vector<s32> path;
    for (s32 i = 0; i < s32(model.bones.size()); ++i) {
        const s32 parent = model.bones[i].parent;
        u32 unwind = 0;
        for (; !path.empty() && path.back() != parent; path.pop_back())
            ++unwind;
        path.push_back(i);
        const auto carried = std::ranges::count(model.locations, u32(i), &ModelLocation::bone);
        words.push_back((model.isForParts ? u32(parent + 1) : unwind) | u32(carried) << 8);
    }
    words.push_back(u32(path.size()));
}

ModelKeys::ModelKeys(const ModelFile& model, u32 bone) {
    const std::vector<ModelSpan> spans = ModelGetTimeLine(model);
    for (u32 i = 0; i < spans.size(); ++i) {
        const auto& poses = model.sequences[i].poses;
        for (size_t k = 0; k < poses.size(); ++k) {
            const f32 part = f32(k) / f32(poses.size() - 1);
            times.push_back(spans[i].start + u32(std::lround(f32(spans[i].end - spans[i].start) * part)));
            moves.push_back(poses[k][bone].move);
            turns.push_back(Quaternion(poses[k][bone].turn));
        }
    }
}

std::vector<ModelSpan> ModelGetTimeLine(const ModelFile& model) {
    constexpr u32 ticks = 100'000, betweenSequences = ticks;
    std::vector<ModelSpan> spans;
    u32 start = 0;
    for (const ModelSequence& sequence : model.sequences) {
        const u32 end = start + u32(std::lround(sequence.seconds * ticks));
        spans.push_back({start, end});
        start = end + betweenSequences;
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
