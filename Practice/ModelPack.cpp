#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlLoad.h"
#include "Practice/ModelFileInt.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr u32 CONTAINER_VERSION = 2;
constexpr f32 SECOND_LEVEL = 0.2f, THIRD_LEVEL = 0.6f;         // what their reduction may cost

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

void PutVector(ModelChunkWriter& out, const Vec3& v) {
    auto scale = [](f32 value, f32 range) {
        return u16(std::lround((std::clamp(value, -1.0f, 1.0f) + 1) / 2 * range));
    };
    out.Put(scale(v.x, 65535));
    out.Put(u16(scale(v.y, 32767) | (v.z < 0 ? 0x8000 : 0)));
}

// Each coordinate is a whole number, stored for a run of vertices, and a fraction.
void PutTexCoords(ModelChunkWriter& out, const ModelMesh& mesh) {
    std::vector<Run> runs[2];
    for (u32 axis = 0; axis < 2; ++axis) {
        std::vector<u32> whole;
        for (const ModelVertex& vertex : mesh.vertices)
            whole.push_back(u32(s32(std::floor(axis ? vertex.texture.y : vertex.texture.x))));
        runs[axis] = FindRuns(whole);
    }
    for (const auto& list : runs)
        out.Put(u16(list.size()));
    for (const auto& list : runs)
        for (const Run& run : list)
            out.Put(u16(run.length));
    for (const auto& list : runs)
        for (const Run& run : list)
            out.Put(u16(run.value));
    for (const ModelVertex& vertex : mesh.vertices)
        for (f32 value : {vertex.texture.x, vertex.texture.y})
            out.Put(u16(std::lround((value - std::floor(value)) * 65535)));
}

// It all hangs from one bone. The springs are worked out when the file is expanded.
void PutCloth(ModelChunkWriter& out, const ModelCloth& cloth) {
    constexpr u8 iterations = 6, bendSprings = 1, textureSets = 1;
    constexpr f32 weight = 1.6f;                  // little moves what is heavy
    const ModelMesh& mesh = cloth.mesh;
    out.PutValues(1, 1, mesh.material);
    out.Put(u8(MDL_CLOTH_DOUBLE_SIDED));
    out.Put(weight);
    out.Put(std::array{iterations, bendSprings, textureSets});
    out.Put(u16(mesh.vertices.size()));
    out.PutValues(mesh.indices.size());
    out.Put(u16(cloth.heldVertexCount));
    out.Put(u8(cloth.colliders.size()));
    out.Put(u16(0));
    out.PutValues(1, mesh.vertices[0].bone);
    out.PutZeros(cloth.heldVertexCount * 4);
    for (const ModelVertex& vertex : mesh.vertices) {
        out.Put(vertex.position);
        out.Put(vertex.texture);
    }
    for (u16 index : mesh.indices)
        out.Put(index);
    for (const ModelCloth::Body& body : cloth.colliders)
        out.Put(MdlClothCollider{body.bone, body.kind, body.point, body.direction, body.radius});
}
u32 ClothBytes(const ModelCloth& cloth) {
    return u32(39 + 4 * cloth.heldVertexCount + 20 * cloth.mesh.vertices.size() + 2 * cloth.mesh.indices.size() +
               sizeof(MdlClothCollider) * cloth.colliders.size());
}

// Jagged, and never the same for long. All go from the first location to the first one, unless the owner says otherwise.
void PutBolts(ModelChunkWriter& out, const std::vector<ModelBolts>& bolts) {
    constexpr u32 betweenGivenEnds = 0x2, ownPhases = 0x4;
    out.PutValues(bolts.size(), bolts.size(), bolts.size());
    for (const ModelBolts& b : bolts)
        out.Put(MdlLightning{.flags = betweenGivenEnds | ownPhases, .material = b.material,
                             .shortestLife = b.lifetime / 2, .longestLife = b.lifetime, .reshapeRate = 25,
                             .segments = 12, .scrollRate = 0, .repeatLength = 100, .halfWidth = b.width / 2,
                             .jaggedness = 0.06f, .sourceCount = 1, .targetCount = 1});
    for (const ModelBolts& b : bolts)
        out.Put(MdlLightningSource{.interval = b.interval, .targets = 1});
    for (size_t i = 0; i < bolts.size(); ++i)
        out.Put(MdlLightningTarget{});
}

void PutRibbons(ModelChunkWriter& out, const std::vector<ModelRibbon>& ribbons) {
    out.PutValues(ribbons.size(), ribbons.size());
    for (const ModelRibbon& r : ribbons)
        out.Put(MdlStreak{.material = r.material, .bone = MDL_NO_BONE});
    for (u32 i = 0; i < ribbons.size(); ++i)
        out.Put(MdlStreakSegment{.streak = i, .locations = {ribbons[i].locations[0], ribbons[i].locations[1]},
                                 .lifetime = ribbons[i].seconds, .spacing = 0.02f, .textureScale = 1});
}

void PackGeometry(HRiff riff, const ModelFile& model) {
    const u32 materials = u32(model.materials.size());
    ModelChunkWriter out(riff, MDL_PACKED_GEOMETRY);
    u32 sections = MDL_SECTION_GEOSETS | MDL_SECTION_GROUPS;
    sections |= model.surfaces.empty() ? 0 : u32(MDL_SECTION_COLLISION);
    sections |= model.emitters.empty() ? 0 : u32(MDL_SECTION_PARTICLES);
    sections |= model.cloths.empty() ? 0 : u32(MDL_SECTION_CLOTHS);
    sections |= model.bolts.empty() ? 0 : u32(MDL_SECTION_LIGHTNING);
    sections |= model.ribbons.empty() ? 0 : u32(MDL_SECTION_STREAKS);
    out.PutValues(MDL_FORMAT_VERSION, 0, sections, model.signature, model.signature, 0, materials, materials,
                  ModelHasSlots(model), ModelGetClassFlags(model));
    out.Put(SECOND_LEVEL);
    out.Put(THIRD_LEVEL);
    ModelWriteMaterials(out, model);
    if (!model.cloths.empty()) {
        u32 bytes = 0;
        for (const ModelCloth& cloth : model.cloths)
            bytes += ClothBytes(cloth);
        out.PutValues(bytes, model.cloths.size());
        for (const ModelCloth& cloth : model.cloths)
            PutCloth(out, cloth);
    }
    if (!model.bolts.empty())
        PutBolts(out, model.bolts);

    out.PutValues(model.meshes.size());
    for (const ModelMesh& mesh : model.meshes) {
        std::vector<u32> bones;
        for (const ModelVertex& vertex : mesh.vertices)
            bones.push_back(vertex.bone);
        const std::vector<Run> groups = FindRuns(bones);
        out.PutValues(0, mesh.material, mesh.indices.size(), mesh.vertices.size(), 1, groups.size(), groups.size(), 0);
        for (u16 index : mesh.indices)
            out.Put(index);
        for (const ModelVertex& vertex : mesh.vertices)
            out.Put(vertex.position);
        for (const ModelVertex& vertex : mesh.vertices)
            PutVector(out, vertex.normal);
        PutTexCoords(out, mesh);
        for (const Run& group : groups)
            out.Put(u16(group.length));
        for (size_t i = 0; i < groups.size(); ++i)
            out.Put(u8(1));
        for (const Run& group : groups)
            out.Put(u8(group.value));
    }
    if (!model.surfaces.empty())
        out.PutValues(model.surfaces.size());
    ModelWriteSurfaces(out, model);
    if (!model.ribbons.empty())
        PutRibbons(out, model.ribbons);
    if (model.emitters.empty())
        return;
    out.PutValues(ModelGetEmitterSize(model), model.emitters.size(), model.emitters.size(), 0);
    ModelWriteEmitters(out, model);
}

// The difference of a value from the expected one: 6 bits and the sign, then 7 bits for each byte
void PutDifference(ModelChunkWriter& out, u32 size, bool mark) {
    out.Put(u8((size & 0x3F) | (mark ? 0x40 : 0) | (size > 0x3F ? 0x80 : 0)));
    for (size >>= 6; size; size >>= 7)
        out.Put(u8((size & 0x7F) | (size > 0x7F ? 0x80 : 0)));
}
void PutTimes(ModelChunkWriter& out, const std::vector<u32>& times) {
    u32 last = 0, before = 0;
    for (u32 time : times) {
        const s32 difference = s32(time - (2 * last - before));
        PutDifference(out, u32(std::abs(difference)), difference >= 0);
        before = std::exchange(last, time);
    }
}

// Angles around x, y and z, of which each turns a whole circle
std::array<u16, 3> ToAngles(const ModelQuaternion& q) {
    const auto& [x, y, z, w] = q;
    const f32 angles[] = {std::atan2(2 * (y * z + x * w), 1 - 2 * (x * x + y * y)),
                          std::asin(std::clamp(2 * (y * w - x * z), -1.0f, 1.0f)),
                          std::atan2(2 * (x * y + z * w), 1 - 2 * (y * y + z * z))};
    std::array<u16, 3> words;
    for (u32 i = 0; i < 3; ++i)
        words[i] = u16(std::lround((angles[i] / PI + 1) / 2 * 65535));
    return words;
}

void PackDefinition(HRiff riff, const ModelFile& model) {
    const ModelSkeleton skeleton(model);
    ModelChunkWriter out(riff, MDL_PACKED_DEFINITION);
    const u32 events = ModelCountEvents(model);
    constexpr u32 ofParticles = MDL_SECTION_COLOR_TRACKS | MDL_SECTION_SIZE_TRACKS;
    ModelWriteDefinitionHeader(out, model,
                               MDL_SECTION_LOCATIONS | MDL_SECTION_BONES | (events ? MDL_SECTION_EVENTS : 0u) |
                                   (model.sounds.empty() ? 0u : MDL_SECTION_SOUNDS) |
                                   (model.emitters.empty() ? 0u : ofParticles));
    ModelWriteSizes(out, model);
    out.PutValues(model.locations.size());
    ModelWriteLocations(out, model);
    out.PutValues(model.bones.size(), skeleton.words.back());
    for (u32 bone = 0; bone < model.bones.size(); ++bone) {
        const ModelKeys keys(model, bone);
        out.Put(model.bones[bone].pivot);
        out.PutValues(skeleton.words[bone]);
        for (size_t count : {keys.times.size(), keys.times.size(), size_t(0)})
            out.Put(u16(count));
        PutTimes(out, keys.times);
        for (const Vec3& move : keys.moves)
            out.Put(move);
        PutTimes(out, keys.times);
        std::array<u16, 3> last{};
        for (const ModelQuaternion& turn : keys.turns) {
            const std::array<u16, 3> words = ToAngles(turn);
            for (u32 i = 0; i < 3; ++i)
                PutDifference(out, u32(std::abs(words[i] - last[i])), words[i] < last[i]);
            last = words;
        }
    }
    if (events)
        out.PutValues(events);
    ModelWriteEvents(out, model);
    for (u32 i = 0; i < model.sequences.size(); ++i)
        ModelWriteSequence(out, model, i);
    if (!model.sounds.empty()) {
        constexpr u32 whileThere = 0xD3BDF2C9;
        out.PutValues(model.sounds.size(), 0);
        for (u32 i = 0; i < model.sounds.size(); ++i) {
            const u32 sequence = model.sounds[i].sequence;
            out.PutValues(0, sequence < model.sequences.size() ? model.sequences[sequence].id : whileThere);
            out.Put(u8(0));                       // of the sequences with that id, the first
            out.Put(u8(i));
            out.PutValues(0);
            out.Put(std::array<s16, 3>{});
        }
    }
    for (const auto write : {ModelWriteColorTracks, ModelWriteSizeTracks})
        if (!model.emitters.empty()) {
            out.PutValues(model.emitters.size());
            write(out, model);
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
