#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlLoad.h"
#include "Practice/ModelFileInt.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr u32 CONTAINER_VERSION = 2;
// The maximum cost of removing an edge in each of the two coarser levels of detail (see MeshReduceToError).
constexpr f32 SECOND_LEVEL_ERROR = 0.2f, THIRD_LEVEL_ERROR = 0.6f;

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

void PutVector(ModelChunkWriter& out, const Vec3& vector) {
    auto scale = [](f32 value, f32 range) {
        return u16(std::lround((std::clamp(value, -1.0f, 1.0f) + 1) / 2 * range));
    };
    out.Put(scale(vector.x, 65535));
    out.Put(u16(scale(vector.y, 32767) | (vector.z < 0 ? 0x8000 : 0)));
}

// Each coordinate is written as a whole number and a fraction. Whole numbers are only written once for a run of
// vertices.
void PutTexCoords(ModelChunkWriter& out, const ModelMesh& mesh) {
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
void PutCloth(ModelChunkWriter& out, const ModelCloth& cloth) {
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
u32 GetClothSize(const ModelCloth& cloth) {
    return u32(39 + 4 * cloth.heldVertexCount + 20 * cloth.mesh.vertices.size() + 2 * cloth.mesh.indices.size() +
               sizeof(MdlClothCollider) * cloth.colliders.size());
}

// Writes lightning with a jagged shape that keeps changing. The client sets both ends with ModelSetEffectParam.
void PutBolts(ModelChunkWriter& out, const std::vector<ModelBolts>& bolts) {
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

void PutRibbons(ModelChunkWriter& out, const std::vector<ModelRibbon>& ribbons) {
    out.PutValues(ribbons.size(), ribbons.size());
    for (const ModelRibbon& ribbon : ribbons)
        out.Put(MdlStreak{.material = ribbon.material, .bone = MDL_NO_BONE});
    for (u32 i = 0; i < ribbons.size(); ++i)
        out.Put(MdlStreakSegment{.streak = i, .locations = {ribbons[i].locations[0], ribbons[i].locations[1]},
                                 .lifetime = ribbons[i].seconds, .spacing = 0.02f, .textureScale = 1});
}

void PutCloths(ModelChunkWriter& out, const std::vector<ModelCloth>& cloths) {
    u32 size = 0;
    for (const ModelCloth& cloth : cloths)
        size += GetClothSize(cloth);
    out.PutValues(size, cloths.size());
    for (const ModelCloth& cloth : cloths)
        PutCloth(out, cloth);
}

// Writes a mesh. Its vertices are grouped by bone: each group is a run of vertices that belong to the same one.
void PutMesh(ModelChunkWriter& out, const ModelMesh& mesh) {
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

void PutEmitters(ModelChunkWriter& out, const ModelFile& model) {
    constexpr u32 planeCount = 0;
    const size_t emitterCount = model.emitters.size(), sourceCount = model.emitters.size();
    out.PutValues(ModelGetEmitterSize(model), emitterCount, sourceCount, planeCount);
    ModelWriteEmitters(out, model);
}

// The sections have a fixed order.
void PackGeometry(HRiff riff, const ModelFile& model) {
    const u8 materialCount = u8(model.materials.size());
    const MdlGeometryHeader header = {.version = MDL_FORMAT_VERSION,
                                      .sections = GetGeometrySections(model),
                                      .signature = model.signature,
                                      .visSignature = model.signature,
                                      .materials = materialCount,
                                      .stages = materialCount,
                                      .blitLayout = ModelHasSlots(model),
                                      .classFlags = ModelGetClassFlags(model),
                                      .reduction = {SECOND_LEVEL_ERROR, THIRD_LEVEL_ERROR}};
    ModelChunkWriter out(riff, MDL_PACKED_GEOMETRY);
    out.PutStart(header, MDL_PACKED_GEOMETRY_HEADER);
    ModelWriteMaterials(out, model);
    if (!model.cloths.empty())
        PutCloths(out, model.cloths);
    if (!model.bolts.empty())
        PutBolts(out, model.bolts);
    out.PutValues(model.meshes.size());
    for (const ModelMesh& mesh : model.meshes)
        PutMesh(out, mesh);
    if (!model.surfaces.empty()) {
        out.PutValues(model.surfaces.size());
        ModelWriteSurfaces(out, model);
    }
    if (!model.ribbons.empty())
        PutRibbons(out, model.ribbons);
    if (!model.emitters.empty())
        PutEmitters(out, model);
}

// Writes the difference between a value and the expected one, with the lowest bits first. The first byte has 6 bits and
// the sign, each further one 7 bits. The highest bit of a byte is set if another one follows.
void PutDifference(ModelChunkWriter& out, u32 amount, bool sign) {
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
void PutTimes(ModelChunkWriter& out, const std::vector<u32>& times) {
    u32 previous = 0, beforePrevious = 0;
    for (u32 time : times) {
        const s32 difference = s32(time - (2 * previous - beforePrevious));
        PutDifference(out, u32(std::abs(difference)), difference >= 0);
        beforePrevious = previous;
        previous = time;
    }
}

// Returns the angles around x, y and z. The values go from 0 to 65535 for a full circle that starts at -180 degrees.
std::array<u16, 3> ToAngles(const ModelQuaternion& q) {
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
void PutKeys(ModelChunkWriter& out, const ModelKeys& keys) {
    const u16 keyCount = u16(keys.times.size()), scaleCount = 0;
    out.Put(std::array{keyCount, keyCount, scaleCount});
    PutTimes(out, keys.times);
    for (const Vec3& offset : keys.offsets)
        out.Put(offset);
    PutTimes(out, keys.times);
    std::array<u16, 3> previousAngles{};
    for (const ModelQuaternion& rotation : keys.rotations) {
        const std::array<u16, 3> angles = ToAngles(rotation);
        for (u32 i = 0; i < 3; ++i)
            PutDifference(out, u32(std::abs(angles[i] - previousAngles[i])), angles[i] < previousAngles[i]);
        previousAngles = angles;
    }
}

// Writes when the sounds play: at the start of a sequence, or as long as the model exists.
void PutSounds(ModelChunkWriter& out, const ModelFile& model) {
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

// Returns the sections that the definition of the model has.
u32 GetDefinitionSections(const ModelFile& model) {
    u32 sections = MDL_SECTION_LOCATIONS | MDL_SECTION_BONES;
    if (ModelCountEvents(model))
        sections |= MDL_SECTION_EVENTS;
    if (!model.sounds.empty())
        sections |= MDL_SECTION_SOUNDS;
    if (!model.emitters.empty())
        sections |= MDL_SECTION_COLOR_TRACKS | MDL_SECTION_SIZE_TRACKS;
    return sections;
}

// Writes the skeleton and everything that depends on time.
void PackDefinition(HRiff riff, const ModelFile& model) {
    const ModelSkeleton skeleton(model);
    ModelChunkWriter out(riff, MDL_PACKED_DEFINITION);
    out.PutStart(ModelMakeDefinitionHeader(model, GetDefinitionSections(model)), MDL_PACKED_DEFINITION_HEADER);
    ModelWriteSizes(out, model);
    out.PutValues(model.locations.size());
    ModelWriteLocations(out, model);
    out.PutValues(model.bones.size(), skeleton.boneFlags.back());
    for (u32 bone = 0; bone < model.bones.size(); ++bone) {
        out.Put(model.bones[bone].pivot);
        out.PutValues(skeleton.boneFlags[bone]);
        PutKeys(out, ModelKeys(model, bone));
    }
    const u32 eventCount = ModelCountEvents(model);
    if (eventCount) {
        out.PutValues(eventCount);
        ModelWriteEvents(out, model);
    }
    for (u32 i = 0; i < model.sequences.size(); ++i)
        ModelWriteSequence(out, model, i);
    if (!model.sounds.empty())
        PutSounds(out, model);
    if (!model.emitters.empty()) {
        out.PutValues(model.emitters.size());
        ModelWriteColorTracks(out, model);
        out.PutValues(model.emitters.size());
        ModelWriteSizeTracks(out, model);
    }
}

}  // namespace

std::vector<u8> ModelWritePacked(const ModelFile& model) {
    const HandlePtr<HRiff> riff(RiffCreate(CONTAINER_VERSION));
    if (!model.meshes.empty() || !model.emitters.empty() || !model.cloths.empty() || !model.bolts.empty()) {
        PackGeometry(riff.get(), model);
        ModelWriteFileList(riff.get(), MDL_PACKED_TEXTURES, ModelListTextureFiles(model));
    }
    if (!model.bones.empty())
        PackDefinition(riff.get(), model);
    if (!model.sounds.empty())
        ModelWriteFileList(riff.get(), MDL_PACKED_SOUNDS, ModelListSoundFiles(model));
    if (!model.animations.empty())
        ModelWriteFileList(riff.get(), MDL_PACKED_ANIMATIONS, model.animations);
    TArray<u8> bytes;
    RiffWrite(riff.get(), bytes);
    return {bytes.begin(), bytes.end()};
}
