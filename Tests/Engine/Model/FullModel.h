#pragma once
#include "Base/rtl/Riff.h"
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Model/MdlWriter.h"

#include <array>
#include <string>

// A model that uses every feature: walls and a flag in front of them, two animated lights, sparks, lightning between
// two points, a ribbon on a rotating arm, sounds, effects that are models themselves, and groups that disappear after
// half a second. Either in one file, or as a skeleton and a matching part. In expanded form, as stored on disk.

struct FullModelNames {
    std::u16string texture, sound, effect;
};
constexpr u32 FULL_MODEL_SEQUENCE = 5, FULL_MODEL_PLACE = 10;           // the first of its sequences and locations

inline std::vector<u8> FullModelGeometry(bool isPart) {
    constexpr u32 GEOSETS = 2, WALL = 0, glow = 1;                      // materials
    MdlGeometryHeader head{};
    head.version = MDL_FORMAT_VERSION;
    head.signature = head.visSignature = 1;
    head.sections = MDL_SECTION_CLOTHS | (isPart ? 0 : u32(MDL_SECTION_LIGHTNING));
    head.materials = head.stages = 2;
    head.emitters = head.planes = 1;
    head.sources = 2;
    head.particleBytes = sizeof(MdlEmitter) + 2 * sizeof(MdlEmitterSource) + sizeof(Plane) + sizeof(u32);
    head.geosets = GEOSETS;
    head.visGroups = 2;
    head.collisionMeshes = 1;
    if (!isPart) {
        head.lights = 2;
        head.lightAnimations = 2;
        head.lightning = head.streaks = head.streakSegments = head.secondMeshes = 1;
    }
    MdlWriter out;
    out.Put(head);

    const auto words = [&](std::initializer_list<u32> values) {
        for (u32 value : values)
            out.Put(value);
    };
    if (!isPart) {
        out.Put(MdlLight{0, {200, 200, 200}, 1, 10, 200, {0, 40, -40}});
        out.Put(MdlLight{1, {200, 200, 200}, 1, 10, 200, {0, -0.8f, 0.6f}});
        for (u32 light : {1, 2}) {
            words({light, 0, 2, 1, 0, 1});                              // keys of colour, intensity and range
            out.Put(std::array{0.f, 1.f});
            out.Put(std::array{MdlColor3{40, 80, 160}, MdlColor3{160, 80, 40}});
            out.Put(std::array{0.f, 1.f, 0.f, 150.f});
        }
    }

    constexpr u8 bothSides = 1, keepsDepth = 8, added = 2;
    constexpr u16 lit = 0x2 | 0x8, vertexAlpha = 0x1000, moves = 0x40;
    out.Put(std::array<u8, 8>{bothSides, 0, 0, 0, 0, 0, 0, 1});
    out.Put(std::array<u8, 8>{bothSides | keepsDepth, 0, 50, 0, 0, 0, 0, 1});
    out.Put(std::array<u16, 2>{lit | moves, lit | vertexAlpha});
    out.Put(std::array<s8, 2>{});
    words({60, 0});                                                     // the first one's texture animation
    out.Put(std::array<u8, 2>{0, added});
    out.Put(std::array<u8, 2>{});

    {   // The top row of the flag is fixed.
        constexpr u32 side = 4;
        constexpr f32 step = 8;
        MdlWriter cloth;
        cloth.Put(std::array<u32, 3>{1, 1, WALL});
        cloth.Put(u8(MDL_CLOTH_DOUBLE_SIDED | MDL_CLOTH_FULL_ONLY));
        cloth.Put(1.f);
        cloth.Put(std::array<u8, 3>{3, 0, 1});                          // iterations, bend springs, texture sets
        cloth.Put(u16(side * side));
        cloth.Put(std::array<u32, 3>{(side - 1) * (side - 1) * 6, side, 1});
        cloth.Put(std::array<u16, 4>{0, 2 * side * (side - 1), 0, 0});
        cloth.Put(std::array<u32, 3>{0, 1, 0});
        cloth.Put(std::array<u32, side>{});
        std::vector<u16> triangles, springs;
        for (u32 y = 0; y < side; ++y)
            for (u32 x = 0; x < side; ++x) {
                const u32 at = y * side + x;
                cloth.Put(Vec3{f32(x) * step - 40, 10, f32(y) * step - 62});
                cloth.Put(Vec2{f32(x), f32(y)} * (1.f / side));
                if (x + 1 < side && y + 1 < side)
                    for (u32 corner : {0u, 1u, side + 1, 0u, side + 1, side})
                        triangles.push_back(u16(at + corner));
                if (x + 1 < side)
                    springs.insert(springs.end(), {u16(at), u16(at + 1)});
                if (y + 1 < side)
                    springs.insert(springs.end(), {u16(at), u16(at + side)});
            }
        cloth.PutMany(triangles);
        cloth.Put(MdlClothCollider{0, 2, {-28, 0, -45}, {0, 0, 1}, 12});
        cloth.PutMany(springs);
        cloth.PutMany(std::vector<f32>(springs.size() / 2, step));
        words({u32(cloth.Size()), 1});
        out.PutBytes(cloth.bytes);
    }
    if (!isPart) {
        out.Put(MdlLightning{0, glow, 0.1f, 0.2f, 20, 8, 1, 50, 1.5f, 0.2f, 1, 1});
        out.Put(MdlLightningSource{0, 0, 0.05f, {1, 0}, 1});
        out.Put(MdlLightningTarget{1, 2, {1, 2}});
    }

    for (u32 wall = 0; wall < GEOSETS; ++wall) {
        constexpr u32 positionGroupNormalTexture = 0x17;
        out.Put(std::array<u16, 2>{WALL, u16(wall)});                   // the second one is a detail
        words({6, 6, 3, 4, positionGroupNormalTexture, 2, 3, 1});       // the last level is one triangle
        for (u16 corner : {0, 1, 2, 0, 2, 3, 0, 1, 2})
            out.Put(corner);
        const f32 left = wall ? 2.f : -42.f;
        for (u32 i = 0; i < 4; ++i) {
            const f32 x = i == 1 || i == 2 ? 1 : 0, z = i > 1 ? 1 : 0;
            out.Put(Vec3{left + x * 40, -10, -60 + z * 50});
            words({i / 2});
            out.Put(Vec3{0, 1, 0});
            out.Put(Vec2{x, z});
        }
        words({1, 2, 0, 0, 1});                                         // two groups of bones
        out.Put(MdlSeam{1, {5, 6}});
    }
    const auto mesh = [&] {
        words({3, 3});
        out.Put(std::array<u16, 3>{0, 1, 2});
        out.Put(std::array{Vec3{-20, -20, -30}, Vec3{20, -20, -30}, Vec3{0, 40, -30}});
    };
    mesh();
    if (!isPart) {
        words({0});
        mesh();
        out.Put(MdlStreak{0, glow, MDL_NO_BONE, 0});
        MdlStreakSegment ribbon{};
        ribbon.locations[0] = 2;
        ribbon.locations[1] = 3;
        ribbon.lifetime = 0.4f;
        ribbon.spacing = 0.02f;
        ribbon.textureScale = 1;
        ribbon.colorTrackId = 50;
        out.Put(ribbon);
    }
    words({2});
    out.Put(std::array{MdlTarget{MDL_TARGET_EMITTER, 0}, MdlTarget{MDL_TARGET_CLOTH, 0}});
    words({2});
    out.Put(std::array{MdlTarget{MDL_TARGET_GEOSET, 1}, MdlTarget{isPart ? MDL_TARGET_GEOSET : MDL_TARGET_LIGHT, 1}});

    out.Put(MdlEmitter{.flags = 1, .bone = isPart ? 2 : MDL_NO_BONE, .material = glow, .sizeTrackId = 70, .size = 6,
                       .lifetime = {0.2f, 0.2f}, .sourceCount = 2, .planeCount = 1});
    for (u32 i : {0, 1})
        out.Put(MdlEmitterSource{.position = {f32(i) * 10, 5, 0}, .location = i, .shape = i ? 0u : 3u,
                                 .interval = 0.01f, .radius = {0, 6}, .velocity = {0, 0, -30}, .mass = {1, 0}});
    out.Put(Plane{{0, 0, 1}, 80});
    words({0});
    return out.bytes;
}

inline std::vector<u8> FullModelDefinition(bool isForParts) {
    constexpr u32 second = u32(MDL_TICKS_PER_SECOND), SEQUENCES = 3, BONES = 3;
    MdlDefinitionHeader head{};
    head.version = MDL_FORMAT_VERSION;
    head.flags = isForParts ? MDL_SECTION_FOR_PARTS : MDL_SECTION_IMPOSTOR;
    head.signature = head.visSignature = 1;
    head.vectors = 1;
    head.sequences = SEQUENCES;
    head.impostorDistance = 500;
    head.attachLocation = FULL_MODEL_PLACE + 1;
    head.bones = head.endWord = BONES;
    head.locations = 4;
    head.visTracks = head.events = head.modelEvents = 2;
    head.soundEvents = 2;
    head.sounds = head.texAnims = head.colorTracks = head.deformers = 1;
    head.sizeTracks = head.floatTracks = head.byteTracks = head.vectorTracks = 1;
    MdlWriter out;
    out.Put(head);
    const auto words = [&](std::initializer_list<u32> values) {
        for (u32 value : values)
            out.Put(value);
    };

    words({0});
    out.Put(ModelFileVector{45, 65, 0});
    // Two locations for the lightning and the sparks on the first bone, two for the ribbon on the arm
    out.Put(MdlLocation{FULL_MODEL_PLACE, {-30, 10, -70}, 0, 0});
    out.Put(MdlLocation{FULL_MODEL_PLACE + 1, {30, 10, -70}, 0, 0});
    out.Put(MdlLocation{FULL_MODEL_PLACE + 2, {15, 0, 0}, 1, 0});
    out.Put(MdlLocation{FULL_MODEL_PLACE + 3, {30, 0, 0}, 1, 0});
    const u32 flags[BONES] = {2 << MDL_BONE_LOCATIONS_SHIFT | MDL_BONE_LIGHT,
                              2 << MDL_BONE_LOCATIONS_SHIFT | MDL_BONE_LIGHT, u32(MDL_BONE_BILLBOARD)};
    for (u32 i = 0; i < BONES; ++i) {
        out.Put(i == 1 ? Vec3{0, 12, -30} : Vec3{});
        words({isForParts ? i : flags[i]});                             // parts begin with the parent's number
    }
    for (u32 i = 0; i < BONES; ++i) {
        const bool isArm = i == 1, isScaled = i == 2;
        out.Put(std::array<u16, 3>{2, u16(isArm ? 2 : 0), u16(isScaled ? 2 : 0)});
        words({0, second});
        out.Put(std::array{Vec3{}, Vec3{0, 0, -2}});
        if (isArm) {
            words({0, second});
            out.Put(std::array{MdlRotation{}, MdlRotation{0, 1, 0, 0.02f}});
        }
        if (isScaled) {
            words({0, second});
            out.Put(std::array{Vec3{1, 1, 1}, Vec3{1.2f, 1, 1}});
        }
    }

    for (u32 group : {0, 1})
        words({group, 2, 1, 0, second / 2});
    words({second / 10, second / 5});                                   // times and types of the events
    out.Put(std::array<u8, 2>{1, 2});
    for (u32 i = 0; i < SEQUENCES; ++i) {
        out.Put(u8(0));
        words({FULL_MODEL_SEQUENCE + i, 0, second});
        out.Put(std::array<u8, 2>{0, u8(i ? 0 : 2)});
        words({i == 1 ? second / 5 : 0, 0});
    }
    words({0, FULL_MODEL_SEQUENCE + 1, 0, 2, 1, 3});                    // moves two bones when used as a layer

    constexpr u32 noSequence = 0x10000;
    words({0, noSequence});
    for (u32 ticks : {second / 10, 0u}) {
        words({ticks, 0, 0});
        out.Put(std::array<s16, 3>{0, 10, -30});
    }
    words({0, 0, 9});

    constexpr u32 runsWithClock = MDL_TEXANIM_CLOCK;
    words({0, 0, 0, runsWithClock, 60});
    out.Put(std::array<u16, 2>{2, 0});
    words({0, second});
    out.Put(std::array{Vec3{}, Vec3{1, 0, 0}});
    words({50, 2, 0, second, 0xFFFF8020, 0x80FFFF40});
    words({70, 2, 0, second});
    out.Put(std::array{6.f, 2.f});
    words({71, 1, 0});
    out.Put(1.f);
    words({72, 1, 0});
    out.Put(u8(1));
    words({73, 1, 0});
    out.Put(Vec4{});
    // The same effect at the start of each sequence, and for the lifetime of the model
    words({0, u32(MDL_AT_CREATION), 0, 0, 0, 0});
    return out.bytes;
}

// Empty chunks are left out.
inline std::vector<u8> FullModelFile(const std::vector<u8>& geometry, const std::vector<u8>& definition,
                                     const FullModelNames& names) {
    constexpr u32 containerVersion = 2;
    const HandlePtr<HRiff> riff(RiffCreate(containerVersion));
    const auto put = [&](MdlChunk id, const std::vector<u8>& bytes) {
        if (bytes.empty())
            return;
        RiffBeginChunkWrite(riff.get(), id).AddMany(bytes.data(), u32(bytes.size()));
        RiffEndChunkWrite(riff.get(), id);
    };
    put(MDL_GEOMETRY, geometry);
    put(MDL_DEFINITION, definition);
    const std::pair<MdlChunk, const std::u16string&> lists[] = {
        {MDL_TEXTURES, names.texture}, {MDL_SOUNDS, names.sound}, {MDL_EFFECTS, names.effect}};
    for (const auto& [id, name] : lists) {
        MdlWriter list;
        list.Put(1u);
        for (u32 i = 0; i <= name.size(); ++i)
            list.Put(name.c_str()[i]);
        put(id, list.bytes);
    }
    TArray<u8> bytes;
    RiffWrite(riff.get(), bytes);
    return {bytes.begin(), bytes.end()};
}
