#pragma once
#include "Base/rtl/Riff.h"
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Model/MdlWriter.h"

#include <array>
#include <string>

// A model that uses every feature: walls with a flag in front, two animated lights, sparks, lightning between two
// points, a ribbon on a rotating arm, sounds, effects that are models themselves, and parts that disappear after half a
// second. It is either a single file, or a skeleton with a matching part. Both are in the expanded form, as files on
// disk.

struct FullModelNames {
    std::u16string texture, sound, effect;
};
constexpr u32 FULL_MODEL_SEQUENCE = 5, FULL_MODEL_LOCATION = 10;        // its first sequence and location

inline void PutWords(MdlWriter& out, std::initializer_list<u32> values) {
    for (u32 value : values)
        out.Put(value);
}

// ---- The sections of the geometry ----

constexpr u32 FULL_MODEL_WALL = 0, FULL_MODEL_GLOW = 1;                 // its materials

// Writes a point light and a directional one. Both change their colour and range.
inline void PutFullModelLights(MdlWriter& out) {
    out.Put(MdlLight{0, {200, 200, 200}, 1, 10, 200, {0, 40, -40}});
    out.Put(MdlLight{1, {200, 200, 200}, 1, 10, 200, {0, -0.8f, 0.6f}});
    for (u32 light : {1, 2}) {
        PutWords(out, {light, 0, 2, 1, 0, 1});                          // keys of colour, intensity and range
        out.Put(std::array{0.f, 1.f});
        out.Put(std::array{MdlColor3{40, 80, 160}, MdlColor3{160, 80, 40}});
        out.Put(std::array{0.f, 1.f, 0.f, 150.f});
    }
}

inline void PutFullModelMaterials(MdlWriter& out) {
    constexpr u8 twoSided = 1, noDepthWrite = 8, addOp = 2;
    constexpr u16 lit = 0x2 | 0x8, vertexAlpha = 0x1000, animatedTexture = 0x40;
    out.Put(std::array<u8, 8>{twoSided, 0, 0, 0, 0, 0, 0, 1});
    out.Put(std::array<u8, 8>{twoSided | noDepthWrite, 0, 50, 0, 0, 0, 0, 1});
    // A stage for each material, with an array for each field.
    out.Put(std::array<u16, 2>{lit | animatedTexture, lit | vertexAlpha});
    out.Put(std::array<s8, 2>{});
    PutWords(out, {60, 0});                                             // ids of the texture animations; 0: none
    out.Put(std::array<u8, 2>{0, addOp});
    out.Put(std::array<u8, 2>{});
}

// Writes a square cloth. Its top row is fixed.
inline void PutFullModelFlag(MdlWriter& out) {
    constexpr u32 sideVertices = 4;
    constexpr f32 step = 8;
    MdlWriter cloth;
    cloth.Put(std::array<u32, 3>{1, 1, FULL_MODEL_WALL});
    cloth.Put(u8(MDL_CLOTH_DOUBLE_SIDED | MDL_CLOTH_FULL_ONLY));
    cloth.Put(1.f);
    cloth.Put(std::array<u8, 3>{3, 0, 1});                              // iterations, bend springs, texture sets
    cloth.Put(u16(sideVertices * sideVertices));
    cloth.Put(std::array<u32, 3>{(sideVertices - 1) * (sideVertices - 1) * 6, sideVertices, 1});
    cloth.Put(std::array<u16, 4>{0, 2 * sideVertices * (sideVertices - 1), 0, 0});
    cloth.Put(std::array<u32, 3>{0, 1, 0});
    cloth.Put(std::array<u32, sideVertices>{});
    std::vector<u16> triangles, springs;
    for (u32 y = 0; y < sideVertices; ++y)
        for (u32 x = 0; x < sideVertices; ++x) {
            const u32 vertex = y * sideVertices + x;
            cloth.Put(Vec3{f32(x) * step - 40, 10, f32(y) * step - 62});
            cloth.Put(Vec2{f32(x), f32(y)} * (1.f / sideVertices));
            if (x + 1 < sideVertices && y + 1 < sideVertices)
                for (u32 corner : {0u, 1u, sideVertices + 1, 0u, sideVertices + 1, sideVertices})
                    triangles.push_back(u16(vertex + corner));
            if (x + 1 < sideVertices)
                springs.insert(springs.end(), {u16(vertex), u16(vertex + 1)});
            if (y + 1 < sideVertices)
                springs.insert(springs.end(), {u16(vertex), u16(vertex + sideVertices)});
        }
    cloth.PutMany(triangles);
    cloth.Put(MdlClothCollider{0, 2, {-28, 0, -45}, {0, 0, 1}, 12});
    cloth.PutMany(springs);
    cloth.PutMany(std::vector<f32>(springs.size() / 2, step));
    PutWords(out, {u32(cloth.Size()), 1});
    out.PutBytes(cloth.bytes);
}

// Writes a square of two triangles. The lowest level of detail has only one of them.
inline void PutFullModelWall(MdlWriter& out, bool isDetail) {
    constexpr u32 format = 0x17;                                        // position, bone group, normal, texture
    out.Put(std::array<u16, 2>{FULL_MODEL_WALL, u16(isDetail)});
    PutWords(out, {6, 6, 3, 4, format, 2, 3, 1});                       // indices, vertices, format, groups, seams
    for (u16 corner : {0, 1, 2, 0, 2, 3, 0, 1, 2})
        out.Put(corner);
    const f32 leftEdge = isDetail ? 2.f : -42.f;
    for (u32 i = 0; i < 4; ++i) {
        const f32 x = i == 1 || i == 2 ? 1 : 0, z = i > 1 ? 1 : 0;
        out.Put(Vec3{leftEdge + x * 40, -10, -60 + z * 50});
        PutWords(out, {i / 2});
        out.Put(Vec3{0, 1, 0});
        out.Put(Vec2{x, z});
    }
    PutWords(out, {1, 2, 0, 0, 1});                                     // two groups: bone 0, and bones 0 and 1
    out.Put(MdlSeam{1, {5, 6}});
}

inline void PutFullModelCollisionMesh(MdlWriter& out) {
    PutWords(out, {3, 3});                                              // number of indices and vertices
    out.Put(std::array<u16, 3>{0, 1, 2});
    out.Put(std::array{Vec3{-20, -20, -30}, Vec3{20, -20, -30}, Vec3{0, 40, -30}});
}

// Writes two sources of sparks, and a plane below them.
inline void PutFullModelSparks(MdlWriter& out, bool isPart) {
    out.Put(MdlEmitter{.flags = 1, .bone = isPart ? 2 : MDL_NO_BONE, .material = FULL_MODEL_GLOW, .sizeTrackId = 70,
                       .size = 6, .lifetime = {0.2f, 0.2f}, .sourceCount = 2, .planeCount = 1});
    for (u32 i : {0, 1})
        out.Put(MdlEmitterSource{.position = {f32(i) * 10, 5, 0}, .location = i, .shape = i ? 0u : 3u,
                                 .interval = 0.01f, .radius = {0, 6}, .velocity = {0, 0, -30}, .mass = {1, 0}});
    out.Put(Plane{{0, 0, 1}, 80});
    PutWords(out, {0});                                                 // the particles' response to the plane
}

// Parts have no lights, lightning and ribbons, because assembled models don't support them.
inline std::vector<u8> FullModelGeometry(bool isPart) {
    MdlGeometryHeader header{};
    header.version = MDL_FORMAT_VERSION;
    header.signature = header.visSignature = 1;
    header.sections = MDL_SECTION_CLOTHS | (isPart ? 0 : u32(MDL_SECTION_LIGHTNING));
    header.materials = header.stages = 2;
    header.emitters = header.planes = 1;
    header.sources = 2;
    header.particleBytes = sizeof(MdlEmitter) + 2 * sizeof(MdlEmitterSource) + sizeof(Plane) + sizeof(u32);
    header.geosets = 2;
    header.visGroups = 2;
    header.collisionMeshes = 1;
    if (!isPart) {
        header.lights = 2;
        header.lightAnimations = 2;
        header.lightning = header.streaks = header.streakSegments = header.secondMeshes = 1;
    }
    MdlWriter out;
    out.Put(header);

    if (!isPart)
        PutFullModelLights(out);
    PutFullModelMaterials(out);
    PutFullModelFlag(out);
    if (!isPart) {
        out.Put(MdlLightning{0, FULL_MODEL_GLOW, 0.1f, 0.2f, 20, 8, 1, 50, 1.5f, 0.2f, 1, 1});
        out.Put(MdlLightningSource{0, 0, 0.05f, {1, 0}, 1});
        out.Put(MdlLightningTarget{1, 2, {1, 2}});
    }
    for (const bool isDetail : {false, true})
        PutFullModelWall(out, isDetail);
    PutFullModelCollisionMesh(out);
    if (!isPart) {
        PutWords(out, {0});
        PutFullModelCollisionMesh(out);                                 // the mesh that the client ignores
        out.Put(MdlStreak{0, FULL_MODEL_GLOW, MDL_NO_BONE, 0});
        MdlStreakSegment ribbon{};
        ribbon.locations[0] = 2;
        ribbon.locations[1] = 3;
        ribbon.lifetime = 0.4f;
        ribbon.spacing = 0.02f;
        ribbon.textureScale = 1;
        ribbon.colorTrackId = 50;
        out.Put(ribbon);
    }
    // Two visibility groups, each with two targets.
    PutWords(out, {2});
    out.Put(std::array{MdlTarget{MDL_TARGET_EMITTER, 0}, MdlTarget{MDL_TARGET_CLOTH, 0}});
    PutWords(out, {2});
    out.Put(std::array{MdlTarget{MDL_TARGET_GEOSET, 1}, MdlTarget{isPart ? MDL_TARGET_GEOSET : MDL_TARGET_LIGHT, 1}});
    PutFullModelSparks(out, isPart);
    return out.bytes;
}

// ---- The definition ----

// Writes the pivots and flags of all bones, and then their keys.
inline void PutFullModelBones(MdlWriter& out, bool isForParts) {
    constexpr u32 second = u32(MDL_TICKS_PER_SECOND);
    const u32 flags[] = {2 << MDL_BONE_LOCATIONS_SHIFT | MDL_BONE_LIGHT, 2 << MDL_BONE_LOCATIONS_SHIFT | MDL_BONE_LIGHT,
                         u32(MDL_BONE_BILLBOARD)};
    for (u32 i = 0; i < std::size(flags); ++i) {
        out.Put(i == 1 ? Vec3{0, 12, -30} : Vec3{});
        PutWords(out, {isForParts ? i : flags[i]});                     // skeletons for parts store the parents
    }
    for (u32 i = 0; i < std::size(flags); ++i) {
        const bool isArm = i == 1, isScaled = i == 2;
        out.Put(std::array<u16, 3>{2, u16(isArm ? 2 : 0), u16(isScaled ? 2 : 0)});
        PutWords(out, {0, second});
        out.Put(std::array{Vec3{}, Vec3{0, 0, -2}});
        if (isArm) {
            PutWords(out, {0, second});
            out.Put(std::array{MdlRotation{}, MdlRotation{0, 1, 0, 0.02f}});
        }
        if (isScaled) {
            PutWords(out, {0, second});
            out.Put(std::array{Vec3{1, 1, 1}, Vec3{1.2f, 1, 1}});
        }
    }
}

inline std::vector<u8> FullModelDefinition(bool isForParts) {
    constexpr u32 second = u32(MDL_TICKS_PER_SECOND), SEQUENCES = 3, BONES = 3;
    MdlDefinitionHeader header{};
    header.version = MDL_FORMAT_VERSION;
    header.flags = isForParts ? MDL_SECTION_FOR_PARTS : MDL_SECTION_IMPOSTOR;
    header.signature = header.visSignature = 1;
    header.vectors = 1;
    header.sequences = SEQUENCES;
    header.impostorDistance = 500;
    header.attachLocation = FULL_MODEL_LOCATION + 1;
    header.bones = header.endWord = BONES;
    header.locations = 4;
    header.visTracks = header.events = header.modelEvents = 2;
    header.soundEvents = 2;
    header.sounds = header.texAnims = header.colorTracks = header.deformers = 1;
    header.sizeTracks = header.floatTracks = header.byteTracks = header.vectorTracks = 1;
    MdlWriter out;
    out.Put(header);

    PutWords(out, {0});
    out.Put(ModelExtent{45, 65, 0});
    // Two locations on the first bone for the lightning and the sparks, and two on the arm for the ribbon.
    out.Put(MdlLocation{FULL_MODEL_LOCATION, {-30, 10, -70}, 0, 0});
    out.Put(MdlLocation{FULL_MODEL_LOCATION + 1, {30, 10, -70}, 0, 0});
    out.Put(MdlLocation{FULL_MODEL_LOCATION + 2, {15, 0, 0}, 1, 0});
    out.Put(MdlLocation{FULL_MODEL_LOCATION + 3, {30, 0, 0}, 1, 0});
    PutFullModelBones(out, isForParts);

    // Visibility tracks, events and sequences.
    for (u32 group : {0, 1})
        PutWords(out, {group, 2, 1, 0, second / 2});
    PutWords(out, {second / 10, second / 5});                           // times and values of the events
    out.Put(std::array<u8, 2>{1, 2});
    for (u32 i = 0; i < SEQUENCES; ++i) {
        out.Put(u8(0));
        PutWords(out, {FULL_MODEL_SEQUENCE + i, 0, second});
        out.Put(std::array<u8, 2>{0, u8(i ? 0 : 2)});
        PutWords(out, {i == 1 ? second / 5 : 0, 0});
    }
    PutWords(out, {0, FULL_MODEL_SEQUENCE + 1, 0, 2, 1, 3});            // its two bones when played as a layer

    // The sound of the first sequence, and a looping one.
    constexpr u32 noSequence = 0x10000;
    PutWords(out, {0, noSequence});
    for (u32 ticks : {second / 10, 0u}) {
        PutWords(out, {ticks, 0, 0});
        out.Put(std::array<s16, 3>{0, 10, -30});
    }
    PutWords(out, {0, 0, 9});

    // A texture animation, and a track of each type.
    constexpr u32 followsClock = MDL_TEXANIM_CLOCK;
    PutWords(out, {0, 0, 0, followsClock, 60});
    out.Put(std::array<u16, 2>{2, 0});
    PutWords(out, {0, second});
    out.Put(std::array{Vec3{}, Vec3{1, 0, 0}});
    PutWords(out, {50, 2, 0, second, 0xFFFF8020, 0x80FFFF40});
    PutWords(out, {70, 2, 0, second});
    out.Put(std::array{6.f, 2.f});
    PutWords(out, {71, 1, 0});
    out.Put(1.f);
    PutWords(out, {72, 1, 0});
    out.Put(u8(1));
    PutWords(out, {73, 1, 0});
    out.Put(Vec4{});
    // The model creates the same effect at the start of each sequence, and when the model itself is created.
    PutWords(out, {0, u32(MDL_AT_CREATION), 0, 0, 0, 0});
    return out.bytes;
}

// Empty chunks are left out of the file.
inline std::vector<u8> FullModelFile(const std::vector<u8>& geometry, const std::vector<u8>& definition,
                                     const FullModelNames& names) {
    constexpr u32 containerVersion = 2;
    const HandlePtr<HRiff> riff(RiffCreate(containerVersion));
    const auto putChunk = [&](MdlChunk chunkId, const std::vector<u8>& bytes) {
        if (bytes.empty())
            return;
        RiffBeginChunkWrite(riff.get(), chunkId).AddMany(bytes.data(), u32(bytes.size()));
        RiffEndChunkWrite(riff.get(), chunkId);
    };
    putChunk(MDL_GEOMETRY, geometry);
    putChunk(MDL_DEFINITION, definition);
    const std::pair<MdlChunk, const std::u16string&> lists[] = {
        {MDL_TEXTURES, names.texture}, {MDL_SOUNDS, names.sound}, {MDL_EFFECTS, names.effect}};
    for (const auto& [id, name] : lists) {
        MdlWriter list;
        list.Put(1u);
        for (u32 i = 0; i <= name.size(); ++i)
            list.Put(name.c_str()[i]);
        putChunk(id, list.bytes);
    }
    TArray<u8> bytes;
    RiffWrite(riff.get(), bytes);
    return {bytes.begin(), bytes.end()};
}
