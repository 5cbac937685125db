#include "Practice/Things.h"

#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvUtil.h"
#include "Engine/Model/MdlData.h"
#include "Practice/ArtItems.h"
#include "Practice/ArtPainting.h"
#include "Practice/Shape.h"
#include "Practice/SoundFiles.h"
#include "Ui/Pregame/UiPregameFiles.h"

using namespace IAgentView;

namespace {

constexpr u32 PALETTE_FILE = 912'190, GLOW_FILE = 912'191, DYE_MASK_FILE = 912'192, BEAM_FILE = 912'193,
              MARKER_FILE = 22568;
constexpr u32 LINK_STREAK = 0x5D820664, LINK_BOTH_HANDS = 0x1D0CF4FE;

// All models share a texture of coloured stripes.
enum PaletteColor : u32 { WOOD, DARK_WOOD, STEEL, GOLD, LEATHER, WHITE, GREEN, RED, BLUE, PURPLE, PALETTE_SIZE = 16 };
constexpr u32 COLORS[PALETTE_SIZE] = {0x9A6A3A, 0x5C3C20, 0xD0D6DC, 0xF0C848, 0x8A5A38,
                                      0xF0F0E8, 0x58E060, 0xD84030, 0x4078E0, 0xA058D0};

// Returns the texture coordinates of a colour.
Vec2 GetPaletteCoords(PaletteColor color) { return {(f32(color) + 0.5f) / f32(PALETTE_SIZE), 0.5f}; }

ArtFile DrawPalette() {
    ArtCanvas canvas(PALETTE_SIZE * 8, 8);
    for (u32 i = 0; i < canvas.pixels.size(); ++i)
        canvas.pixels[i] = ArtRgb(COLORS[i % canvas.width / 8]);
    return ArtCompress(canvas);
}

// Draws a mask for the palette. Its alpha is 1 for the stripes that can be dyed.
ArtFile DrawDyeMask() {
    ArtCanvas canvas(PALETTE_SIZE * 8, 8);
    for (u32 i = 0; i < canvas.pixels.size(); ++i) {
        const u32 color = i % canvas.width / 8;
        canvas.pixels[i] = {1, 1, 1, color == LEATHER || color == RED ? 1.0f : 0.0f};
    }
    return ArtCompress(canvas);
}

ArtFile DrawGlow() {
    ArtCanvas canvas(32, 32);
    for (u32 i = 0; i < canvas.pixels.size(); ++i) {
        const f32 light = std::max(1 - std::hypot(f32(i % 32) - 15.5f, f32(i / 32) - 15.5f) / 15, 0.0f);
        canvas.pixels[i] = ArtRgb(0xFFFFFF, light * light);
    }
    return canvas.ToTga();
}

// Draws a texture for beams and ribbons, which is bright in the middle and fades towards both edges.
ArtFile DrawBeam() {
    ArtCanvas canvas(4, 32);
    for (u32 i = 0; i < canvas.pixels.size(); ++i) {
        const f32 light = 1 - std::fabs(f32(i / 4) - 15.5f) / 15.5f;
        canvas.pixels[i] = {light * light, light * light, std::sqrt(light), light};
    }
    return canvas.ToTga();
}

// Builds a small model from simple shapes.
class ObjectModel {
public:
    ObjectModel(f32 radius, f32 height, bool isLit = true) {
        file = {.meshes = {{}}, .materials = {{.texture = PALETTE_FILE, .isLit = isLit}}, .bones = {{}},
                .radius = radius, .height = height};
        AddSequence(0, 1, {{}, {}});
    }

    enum Axis { UP_AXIS, FORWARD_AXIS, SIDEWAYS_AXIS };    // direction of the first ring
    ObjectModel& AddRoundShape(PaletteColor color, const std::vector<ShapeRing>& rings, Axis axis = UP_AXIS,
                               u32 sides = 8, u32 bone = 0) {
        ModelMesh& mesh = file.meshes[0];
        const size_t firstVertex = mesh.vertices.size();
        const Vec2 texture = GetPaletteCoords(color);
        std::vector<ShapeRing> closed = rings;    // with tiny rings at both ends
        closed.insert(closed.begin(), {rings.front().centre + UP * 0.01f, 0.01f, 0.01f});
        closed.push_back({rings.back().centre - UP * 0.01f, 0.01f, 0.01f});
        ShapeAddRound(mesh, bone, closed, {texture.x, texture.y, texture.x, texture.y}, sides, 0);
        for (ModelVertex& vertex : std::span(mesh.vertices).subspan(firstVertex)) {
            vertex.position = TurnFromUp(vertex.position, axis);
            vertex.normal = TurnFromUp(vertex.normal, axis);
        }
        return *this;
    }
    ObjectModel& AddRod(PaletteColor color, f32 top, f32 bottom, f32 radius, Axis axis = UP_AXIS) {
        return AddRoundShape(color, {{{0, 0, top}, radius, radius}, {{0, 0, bottom}, radius, radius}}, axis);
    }
    // Adds a box between two opposite corners.
    ObjectModel& AddBox(PaletteColor color, Vec3 min, Vec3 max, u32 bone = 0) {
        constexpr Vec3 axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
        ModelMesh& mesh = file.meshes[0];
        const Vec3 middle = (min + max) * 0.5f, halfSize = (max - min) * 0.5f;
        for (u32 face = 0; face < 6; ++face) {
            const Vec3 normal = axes[face % 3] * (face < 3 ? 1.0f : -1.0f);
            // The directions of the face's edges. Seen from outside, they have the same order on every face, and so do
            // the corners.
            const Vec3 sideA = axes[(face + 1) % 3], sideB = Vec3Cross(normal, sideA);
            for (u32 corner : {0, 1, 2, 0, 2, 3})
                mesh.indices.push_back(u16(mesh.vertices.size() + corner));
            for (const Vec3& corner : {sideA + sideB, sideB - sideA, -sideA - sideB, sideA - sideB})
                mesh.vertices.push_back({.position = middle + (normal + corner) * halfSize,
                                         .bone = bone,
                                         .normal = normal,
                                         .texture = GetPaletteCoords(color)});
        }
        return *this;
    }
    // Adds a sequence that moves the last bone. The first sequence replaces the one in which the model doesn't move.
    ObjectModel& AddSequence(u32 id, f32 seconds, const std::vector<ModelPose>& poses) {
        std::erase_if(file.sequences, [](const ModelSequence& sequence) { return sequence.id == 0; });
        ModelSequence& sequence = file.sequences.emplace_back(id, seconds);
        for (const ModelPose& pose : poses)
            sequence.poses.emplace_back(file.bones.size()).back() = pose;
        return *this;
    }
    ObjectModel& MakeDyeable() {
        constexpr u32 armorSlot = 2;
        file.materials[0].slot = armorSlot;
        file.materials[0].mask = DYE_MASK_FILE;
        return *this;
    }
    ObjectModel& AddStreak(const Vec3& from, const Vec3& to) {
        file.locations.insert(file.locations.end(), {{LINK_STREAK, from, 0}, {LINK_STREAK, to, 0}});
        return *this;
    }
    ObjectModel& AddEmitter(ModelEmitter emitter, const Vec3& position = {}) {
        emitter.material = u32(file.materials.size());
        emitter.location = u32(file.locations.size());
        file.materials.push_back({.texture = GLOW_FILE, .isForParticles = true});
        file.locations.push_back({0, position, 0});
        file.emitters.push_back(emitter);
        return *this;
    }

    // Plays a sound when the first sequence starts, or for as long as the model exists.
    ObjectModel& SetSound(u32 sound, bool isEndless = false) {
        file.sounds = {isEndless ? ModelSound{sound} : ModelSound{sound, 0}};
        return *this;
    }

    ModelFile file;

private:
    // Turns a vector so that what pointed up points along the axis.
    static Vec3 TurnFromUp(const Vec3& v, Axis axis) {
        switch (axis) {
        case FORWARD_AXIS: return {v.x, -v.z, v.y};
        case SIDEWAYS_AXIS: return {v.z, v.y, -v.x};
        default: return v;
        }
    }
};

// Makes a chest. Its lid is a bone that turns around a hinge at the back.
ObjectModel MakeChest() {
    constexpr u32 lid = 1, openSequence = 0x35E6AE29, closeSequence = 0x36F05E31;
    constexpr Vec3 hinge = {0, -13, -18};
    ObjectModel chest(26, 30);
    chest.file.bones.push_back({hinge, 0});
    chest.AddBox(WOOD, {-22, -13, -18}, {22, 13, 1});                   // the body
    chest.AddBox(DARK_WOOD, {-20, -11, -18.2f}, {20, 11, -17});         // the dark inside
    chest.AddBox(WOOD, {-23, -14, -26}, {23, 14, -18.4f}, lid);
    chest.AddBox(GOLD, {-2.5f, 13, -22}, {2.5f, 15, -14}, lid);         // the lock
    for (f32 x : {-15.0f, 15.0f}) {               // bands around the body and the lid
        chest.AddBox(DARK_WOOD, {x - 2, -13.5f, -18.1f}, {x + 2, 13.5f, 1});
        chest.AddBox(DARK_WOOD, {x - 2, -14.5f, -26.5f}, {x + 2, 14.5f, -18.3f}, lid);
    }
    const ModelPose closed = {}, halfOpen = {{}, {-1, 0, 0}}, fullyOpen = {{}, {-1.8f, 0, 0}};
    chest.AddSequence(openSequence, 0.8f, {closed, halfOpen, fullyOpen});
    chest.AddSequence(closeSequence, 0.5f, {fullyOpen, halfOpen, closed});
    ModelSequence& opening = chest.file.sequences[0];
    opening.events = {{SEQ_HIT, 0.5f}};
    return chest.SetSound(SOUND_LID);
}

ObjectModel MakeBow() {
    std::vector<ShapeRing> rings;
    for (f32 t = -1; t <= 1; t += 0.25f)
        rings.push_back({{0, -7 * t * t, 26 * t}, 1 - 0.5f * t * t, 1 - 0.5f * t * t});
    return ObjectModel(24, 8).MakeDyeable().AddRoundShape(WOOD, rings, ObjectModel::FORWARD_AXIS)
        .AddRod(LEATHER, -3, 3, 1.3f, ObjectModel::FORWARD_AXIS)
        .AddRoundShape(WHITE, {{{0, -7, -26}, 0.15f, 0.15f}, {{0, -7, 26}, 0.15f, 0.15f}}, ObjectModel::FORWARD_AXIS);
}

ObjectModel MakeArrow() {
    return ObjectModel(14, 2).AddRod(WOOD, -12, 14, 0.5f, ObjectModel::FORWARD_AXIS)
        .AddRoundShape(STEEL, {{{0, 0, -17}, 0.1f, 0.1f}, {{0, 0, -12}, 1.2f, 1.2f}}, ObjectModel::FORWARD_AXIS)
        .AddRoundShape(WHITE, {{{0, 0, 9}, 0.5f, 0.5f}, {{0, 0, 14}, 1.8f, 1.8f}}, ObjectModel::FORWARD_AXIS, 3)
        .AddStreak({0, -12, -1.5f}, {0, -12, 1.5f});
}

ObjectModel MakeFlag(PaletteColor color) {
    return ObjectModel(20, 90).AddRod(WOOD, -90, 2, 1.2f).AddBox(color, {-0.3f, 1, -88}, {0.3f, 28, -68})
        .AddSequence(0, 2, {{}, {{}, {0, 0, 0.25f}}, {}, {{}, {0, 0, -0.25f}}, {}});
}

ObjectModel MakeGem(PaletteColor color, f32 middle, f32 size) {
    return ObjectModel(size, size, false)
        .AddRoundShape(color,
                       {{{0, 0, middle - size}, 0.1f, 0.1f},
                        {{0, 0, middle}, size / 2, size / 2},
                        {{0, 0, middle + size}, 0.1f, 0.1f}},
                       ObjectModel::UP_AXIS, 4);
}

// Weapons point along y, with the grip at the origin.
ObjectModel MakeSword(f32 length) {
    return ObjectModel(length / 2, 6)
        .MakeDyeable()
        .AddRod(LEATHER, -3, 4, 0.8f, ObjectModel::FORWARD_AXIS)
        .AddBox(GOLD, {-0.8f, 3, -4.5f}, {0.8f, 4.4f, 4.5f})
        .AddRoundShape(STEEL,
                       {{{0, 0, -length}, 0.1f, 0.1f}, {{0, 0, 5 - length}, 0.5f, 1.6f}, {{0, 0, -4}, 0.6f, 1.9f}},
                       ObjectModel::FORWARD_AXIS, 4)
        .AddStreak({0, 8, 0}, {0, length, 0});
}
ObjectModel MakeStaff(f32 length, PaletteColor headColor) {
    return ObjectModel(24, 6)
        .MakeDyeable()
        .AddRod(DARK_WOOD, 8 - length, length / 2, 0.9f, ObjectModel::FORWARD_AXIS)
        .AddRod(LEATHER, -5, 5, 1.4f, ObjectModel::FORWARD_AXIS)
        .AddRoundShape(headColor,
                       {{{0, 0, -length}, 0.3f, 0.3f}, {{0, 0, 4 - length}, 2.6f, 2.6f}, {{0, 0, 8 - length}, 1, 1}},
                       ObjectModel::FORWARD_AXIS);
}
ObjectModel MakeHaftedWeapon(f32 length, const Vec3& bladeMin, const Vec3& bladeMax) {
    return ObjectModel(24, 10)
        .AddRod(WOOD, -length, 8, 0.9f, ObjectModel::FORWARD_AXIS)
        .AddBox(STEEL, bladeMin, bladeMax)
        .AddStreak({0, 8, 0}, {0, length, 0});
}

// Makes a flat ring on the ground. It is a strip of squares between an inner and an outer circle.
ObjectModel MakeHoop(PaletteColor color, f32 radius, f32 width) {
    constexpr u32 sides = 48;
    ObjectModel hoop(radius, 4, false);
    ModelMesh& mesh = hoop.file.meshes[0];
    for (u32 i = 0; i <= sides; ++i) {
        const f32 angle = TURN * f32(i) / sides;
        for (f32 distance : {radius - width, radius})
            mesh.vertices.push_back({.position = {distance * std::cos(angle), distance * std::sin(angle), -1},
                                     .bone = 0,
                                     .normal = UP,
                                     .texture = GetPaletteCoords(color)});
    }
    for (u32 i = 0; i < sides; ++i) {
        const u32 inner = 2 * i, outer = inner + 1, nextInner = inner + 2, nextOuter = inner + 3;
        for (u32 corner : {inner, outer, nextInner, nextInner, outer, nextOuter})
            mesh.indices.push_back(u16(corner));
    }
    return hoop;
}

// Rotates a vector around the y axis. The rotation is the one that turns "up" into `direction`, whose `y` is 0.
Vec3 RotateFromUp(const Vec3& v, const Vec3& direction) {
    const Vec3 sideways = {-direction.z, 0, direction.x};
    return sideways * v.x + Vec3{0, v.y, 0} - direction * v.z;
}

// Adds a ray to a star. The angle is 0 for the ray that points up.
void AddRay(ObjectModel& star, PaletteColor color, f32 angle, f32 length) {
    // Make the ray upright, then rotate it.
    ModelMesh& mesh = star.file.meshes[0];
    const size_t firstVertex = mesh.vertices.size();
    star.AddRoundShape(color, {{{0, 0, -length}, 0.1f, 0.1f}, {{0, 0, -8}, 7, 3}, {{0, 0, 0}, 0.1f, 0.1f}});
    const Vec3 tip = {std::sin(angle) * length, 0, -std::cos(angle) * length};
    const Vec3 direction = tip * (1 / length);
    for (ModelVertex& vertex : std::span(mesh.vertices).subspan(firstVertex)) {
        vertex.position = RotateFromUp(vertex.position, direction);
        vertex.normal = RotateFromUp(vertex.normal, direction);
    }
}

// Adds a sequence in which the model spins on the spot.
void AddTurns(ObjectModel& model, u32 sequence, f32 turns) {
    constexpr f32 seconds = 4;
    constexpr u32 steps = 16;
    std::vector<ModelPose> poses;
    for (u32 step = 0; step <= steps; ++step)
        poses.push_back({{}, {0, 0, TURN * turns * f32(step) / steps}});
    model.AddSequence(sequence, seconds, poses);
}

// Makes a star that celebrates a success. Each of its sequences turns it more often than the one before, so that tests
// and players notice if the wrong one is played.
ObjectModel MakeCelebration(PaletteColor color) {
    constexpr u32 sequences[] = {0x35E6AE29, 0xEED59343, 0xEFFC3528, 0x36375250, 0xD08981E2,
                                 0x31E4DA33, 0x3000A470, 0xCB8A2E7F, 0xB23844D1};
    constexpr u32 rayCount = 8;
    constexpr f32 longRay = 44, shortRay = 26, scale = 0.5f;
    constexpr f32 height = 72;                    // above the player, and visible on wide screens
    ObjectModel star(60, 60, false);
    for (u32 ray = 0; ray < rayCount; ++ray) {
        const f32 angle = TURN * f32(ray) / rayCount;
        const bool isShort = ray % 2;
        AddRay(star, isShort ? GOLD : color, angle, isShort ? shortRay : longRay);
    }
    for (ModelVertex& vertex : star.file.meshes[0].vertices)
        vertex.position = vertex.position * scale + UP * height;
    star.file.sequences.clear();
    for (u32 i = 0; i < std::size(sequences); ++i)
        AddTurns(star, sequences[i], f32(i + 1));
    std::ranges::sort(star.file.sequences, {}, &ModelSequence::id);
    return star;
}

ObjectModel MakeParticles(f32 seconds, const ModelEmitter& emitter, const Vec3& position = {}) {
    ObjectModel model(20, 72);
    model.file.meshes.clear();
    return model.AddSequence(0, seconds, {{}, {}}).AddEmitter(emitter, position);
}

ObjectModel MakeSparks(u32 color, f32 size) {
    return MakeParticles(0.1f, {.interval = 0.005f, .lifetime = 0.35f, .size = size, .randomSpeed = 130,
                                .gravity = {0, 0, 300}, .color = color});
}

ObjectModel MakeRisingParticles(u32 color, f32 seconds, f32 speed, f32 height) {
    return MakeParticles(seconds,
                         {.interval = 0.012f, .lifetime = 0.9f, .size = 9, .shape = 0, .radius = 11, .randomSpeed = 8,
                          .velocity = UP * speed, .color = color},
                         UP * height);
}

// Makes rings on the water around characters that move or stand. They are dark, because the colours of the particles
// add up.
ObjectModel MakeWake(u32 color) {
    constexpr u32 moving = 0x58EF8DB8, standing = 0xC45A93E0;
    ObjectModel wake = MakeParticles(1, {.interval = 0.02f, .lifetime = 0.8f, .size = 14, .shape = 0, .radius = 12,
                                         .randomSpeed = 14, .color = color});
    wake.file.sequences.clear();
    wake.AddSequence(moving, 1, {{}, {}}).AddSequence(standing, 1, {{}, {}});
    return wake;
}

void AddObject(std::vector<ContentFile>& files, u32 id, const ObjectModel& model) {
    files.push_back({{id}, ModelWrite(model.file)});
}

void AddWeapon(std::vector<ContentFile>& files, u32 id, ObjectModel model) {
    ItemPaintWeaponIcon(model.file, id);
    AddObject(files, id, model);
}

// Adds the weapons and bags that characters carry.
void AddEquipment(std::vector<ContentFile>& files) {
    constexpr auto sideways = ObjectModel::SIDEWAYS_AXIS;
    constexpr u32 duellistsStaff = 175623;        // a PvP item that looks like the other staff
    AddWeapon(files, THING_SWORD, MakeSword(36));
    ObjectModel moonlit = MakeSword(36);          // leaves a ribbon in the air
    moonlit.file.ribbons = {{.material = 1, .locations = {0, 1}}};
    moonlit.file.materials.push_back({.texture = BEAM_FILE, .isForParticles = true});
    AddWeapon(files, THING_MOONLIT_BLADE, moonlit);
    AddWeapon(files, THING_BOW, MakeBow());
    AddWeapon(files, THING_STAFF, MakeStaff(42, BLUE));
    files.back().ids.push_back(duellistsStaff);

    ObjectModel shield(14, 12);
    shield.MakeDyeable();
    shield.AddRoundShape(RED, {{{0, 0, -2}, 4, 4}, {{0, 0, -0.5f}, 10, 10}}, sideways, 16);
    shield.AddRoundShape(STEEL, {{{0, 0, -0.6f}, 11, 11}, {{0, 0, 0.5f}, 11, 11}}, sideways, 16);      // the rim
    shield.AddRoundShape(STEEL, {{{0, 0, -3.5f}, 1, 1}, {{0, 0, -2}, 3, 3}}, sideways);                // the boss
    AddWeapon(files, THING_SHIELD, shield);

    ObjectModel bag(12, 16);
    bag.AddRoundShape(LEATHER, {{{0, 0, -16}, 3.5f, 3.5f},
                                {{0, 0, -12}, 2, 2},
                                {{0, 0, -8}, 6, 6},
                                {{0, 0, -3}, 7.5f, 7.5f},
                                {{0, 0, 1}, 6, 6}});
    bag.AddRod(GOLD, -12.6f, -11.4f, 2.6f);       // the string around the neck
    AddObject(files, THING_BAG, bag);
    files.push_back({{THING_ARROW, AV_FILE_NOCKED_ARROW}, ModelWrite(MakeArrow().file)});
}

// Adds the flags that the player places, and markers that turn.
void AddMarkers(std::vector<ContentFile>& files) {
    AddObject(files, AV_FILE_FLAG_PARTY, MakeFlag(GREEN));
    AddObject(files, AV_FILE_FLAG_1, MakeFlag(RED));
    AddObject(files, AV_FILE_FLAG_2, MakeFlag(BLUE));
    AddObject(files, AV_FILE_FLAG_3, MakeFlag(PURPLE));

    const auto turnedPose = [](f32 z, f32 turns) { return ModelPose{{0, 0, z}, {0, 0, turns * TURN}}; };
    ObjectModel moveMarker = MakeGem(GREEN, -9, 8);
    moveMarker.AddSequence(0, 0.7f,
                           {turnedPose(-14, 0), turnedPose(-2, 0.25f), turnedPose(0, 0.5f), turnedPose(18, 0.75f)});
    AddObject(files, AV_FILE_MOVE_MARKER, moveMarker);
    ObjectModel marker = MakeGem(GOLD, -56, 7);
    marker.AddSequence(
        0, 3, {turnedPose(0, 0), turnedPose(-2, 0.25f), turnedPose(0, 0.5f), turnedPose(-2, 0.75f), turnedPose(0, 1)});
    AddObject(files, MARKER_FILE, marker);

    // An invisible model whose animation moves a dropped item. A model needs at least one part, so it has a tiny box.
    ObjectModel drop(10, 10);
    drop.AddBox(WOOD, {0, 0, 50}, {0.1f, 0.1f, 50.1f});
    drop.file.locations = {{MODEL_AT_MIDDLE, {}, 0}};
    drop.AddSequence(0, 0.5f, {turnedPose(-20, 0), turnedPose(-42, 0.25f), turnedPose(-45, 0.5f),
                               turnedPose(-30, 0.75f), turnedPose(0, 1)});
    AddObject(files, AV_FILE_ITEM_DROP, drop);
}

// Adds the effects of blows, skills and other events.
void AddEffects(std::vector<ContentFile>& files) {
    AddObject(files, AV_FILE_SPARK, MakeSparks(0xFFD890, 6));
    AddObject(files, AV_FILE_SPARK_BLOCKED, MakeSparks(0xB0D0FF, 5));
    AddObject(files, AV_FILE_SPARK_CRITICAL, MakeSparks(0xFF8040, 10));
    const ModelEmitter smoke = {.lifetime = 0.6f, .size = 14, .radius = 8, .randomSpeed = 25, .color = 0x707080};
    AddObject(files, AV_FILE_FIZZLE, MakeParticles(0.2f, smoke, UP * 50));
    AddObject(files, AV_FILE_HEALED, MakeRisingParticles(0x60C0FF, 0.5f, 40, 2).SetSound(SOUND_HEALED));
    AddObject(files, AV_FILE_DRAINED, MakeRisingParticles(0xC02060, 0.4f, -30, 36));
    AddObject(files, AV_FILE_LEVEL_UP, MakeRisingParticles(0xFFD050, 1.5f, 130, -34).SetSound(SOUND_LEVEL));
    AddObject(files, THING_FLAMES, MakeRisingParticles(0xFF7020, 0.8f, 70, 6).SetSound(SOUND_FIRE, true));
}

void AddLightning(std::vector<ContentFile>& files) {
    constexpr u32 beamFlag = 0x200, crack = 107746;         // also the sound of a staff that hits
    const std::vector<ModelPose> stillPose(1);              // of the only bone
    const ModelSequence sequence = {.id = 0, .seconds = 0.5f, .poses = {stillPose, stillPose}, .events = {}};
    const ModelFile lightning = {.materials = {{.texture = BEAM_FILE, .isForParticles = true}},
                                 .bolts = {{}},
                                 .sounds = {{crack, 0}},
                                 .bones = {{}},
                                 .sequences = {sequence},
                                 .locations = {{MODEL_AT_MIDDLE, {}, 0}},
                                 .classFlags = beamFlag,
                                 .attachLocation = MODEL_AT_MIDDLE};
    files.push_back({{THING_LIGHTNING}, ModelWrite(lightning)});
}

// Adds the lights of items on the ground, of a fireball, and of characters that prepare a skill.
void AddLights(std::vector<ContentFile>& files) {
    const ModelEmitter glint = {.interval = 0.3f, .size = 7, .radius = 10, .velocity = UP * 14};
    AddObject(files, AV_FILE_ITEM_GLINT, MakeParticles(1, glint, UP * 6));
    const ModelEmitter fire = {
        .interval = 0.006f, .lifetime = 0.3f, .size = 20, .randomSpeed = 25, .color = 0xFF7828};
    AddObject(files, THING_FIREBALL, MakeParticles(1, fire).SetSound(SOUND_FIRE, true));

    const ModelEmitter magic = {.lifetime = 0.4f, .size = 9, .radius = 2, .randomSpeed = 15, .color = 0x80B0FF};
    ObjectModel gathering = MakeParticles(1.5f, magic);
    gathering.file.attachLocation = LINK_BOTH_HANDS;
    gathering.file.kindFlags = MDL_KIND_AT_PARENT;
    gathering.SetSound(SOUND_GATHERING, true);
    AddObject(files, THING_GATHERING, gathering);
    const ModelEmitter ring = {
        .lifetime = 0.6f, .size = 9, .shape = 0, .radius = 15, .randomSpeed = 6, .color = 0x80B0FF};
    const ObjectModel halo = MakeParticles(1.5f, ring);
    files.push_back({{272495, 272500}, ModelWrite(halo.file)});    // for the emotes of two professions
}

// Adds sheathed weapons, and then those of transformed characters: swords, a shield on the arm and one in the hand.
void AddOtherWeapons(std::vector<ContentFile>& files) {
    AddObject(files, 153621, MakeHaftedWeapon(26, {-0.6f, 18, -8}, {0.6f, 27, 1}));        // an axe
    AddObject(files, 153624, MakeBow());
    AddObject(files, 153627, MakeHaftedWeapon(34, {-3, 26, -6}, {3, 36, 6}));              // a hammer
    AddObject(files, 153630, MakeStaff(20, PURPLE));         // a rod
    AddObject(files, 153633, MakeStaff(42, GREEN));
    AddObject(files, 153636, MakeSword(32));
    AddObject(files, 164529, MakeSword(16));                 // a dagger
    AddObject(files, 265607, MakeHaftedWeapon(44, {-0.5f, 40, -22}, {0.5f, 46, 1}));       // a scythe
    AddObject(files, 265608, MakeStaff(48, STEEL));          // a spear

    constexpr struct { u32 file; f32 length; } swords[] = {{369360, 48}, {369359, 30}, {14392, 34},
                                                           {158394, 24}, {175885, 20}, {230701, 40}};
    for (const auto& [file, length] : swords)
        AddObject(files, file, MakeSword(length));
    ObjectModel shield(14, 12);
    shield.AddRoundShape(GOLD, {{{0, 0, -2}, 4, 4}, {{0, 0, -0.5f}, 8, 8}}, ObjectModel::SIDEWAYS_AXIS, 16);
    AddObject(files, 369356, shield);
}

// Adds the celebrations for quests, missions, the objectives of three chapters, and hard mode.
void AddCelebrations(std::vector<ContentFile>& files) {
    constexpr struct { u32 file; PaletteColor color; } celebrations[] = {
        {301094, GREEN}, {301107, BLUE}, {9179, RED}, {175190, PURPLE}, {229493, WHITE}, {293044, STEEL}};
    for (const auto& [file, color] : celebrations)
        AddObject(files, file, MakeCelebration(color));
}

// Adds the objects that characters hold during the emotes of their profession.
void AddEmoteProps(std::vector<ContentFile>& files) {
    constexpr u32 props[] = {144776, 144779, 144780, 144781, 144782, 175337, 175338, 175343, 275021, 275022};
    constexpr u32 colorCount = PURPLE;            // the colours before purple are used in turn
    const std::vector<ShapeRing> head = {{{0, 0, -9}, 1, 1}, {{0, 0, -5}, 3, 3}, {{0, 0, -1}, 1, 1}};
    for (u32 i = 0; i < std::size(props); ++i) {
        const PaletteColor color = PaletteColor(i % colorCount);
        ObjectModel prop(10, 10);
        prop.AddRod(WOOD, -2, 8, 0.6f, ObjectModel::FORWARD_AXIS);
        prop.AddRoundShape(color, head, ObjectModel::FORWARD_AXIS);
        AddObject(files, props[i], prop);
    }
}

// Adds the lights of emotes. They last longer and rise faster with each rank.
void AddEmoteLights(std::vector<ContentFile>& files) {
    const struct { u32 color; std::vector<u32> files; } emotes[] = {            // a file for each rank
        {0xFFC040, {143808, 143811, 151825, 157995, 345363}},
        {0x60FF90, {344776, 344787, 344798, 344801, 344804, 344807, 344810, 344813, 344816, 344819, 344822, 344825}},
        {0xC080FF, {352171, 352174}}};
    for (const auto& [color, rankFiles] : emotes)
        for (u32 rank = 0; rank < rankFiles.size(); ++rank) {
            const f32 seconds = 1 + 0.15f * f32(rank), speed = 50 + 12 * f32(rank);
            AddObject(files, rankFiles[rank], MakeRisingParticles(color, seconds, speed, 4));
        }
}

// Adds what characters stir up when they walk. Dust is dark, because the colours of the particles add up.
void AddFootsteps(std::vector<ContentFile>& files) {
    struct Footstep { u32 file, color; };
    constexpr Footstep dust[] = {                 // of soil, sand, mud and snow
        {9167, 0x1C1610}, {51367, 0x2C2418}, {74041, 0x100C08}, {153614, 0x383C40}};
    constexpr Footstep splashes[] = {{43043, 0x90C0E0}, {74047, 0x705030}};                     // in different liquids
    constexpr Footstep wakes[] = {{42631, 0x080C0E}, {74046, 0x080604}, {143790, 0x140804}};
    for (const auto& [file, color] : dust) {
        const ModelEmitter cloud = {
            .interval = 0.03f, .lifetime = 0.6f, .size = 14, .radius = 9, .randomSpeed = 14, .color = color};
        AddObject(files, file, MakeParticles(0.15f, cloud, UP * 3));
    }
    for (const auto& [file, color] : splashes) {
        const ModelEmitter drops = {.lifetime = 0.6f, .size = 8, .radius = 9, .randomSpeed = 40, .velocity = UP * 90,
                                    .gravity = {0, 0, 260}, .color = color};
        AddObject(files, file, MakeParticles(0.2f, drops));
    }
    for (const auto& [file, color] : wakes)
        AddObject(files, file, MakeWake(color));
}

}  // namespace

void ContentAddObjects(std::vector<ContentFile>& files) {
    files.push_back({{PALETTE_FILE}, DrawPalette()});
    files.push_back({{GLOW_FILE}, DrawGlow()});
    files.push_back({{DYE_MASK_FILE}, DrawDyeMask()});
    files.push_back({{BEAM_FILE}, DrawBeam()});

    AddObject(files, THING_CHEST, MakeChest());
    AddEquipment(files);
    AddMarkers(files);
    AddEffects(files);
    AddLightning(files);
    AddLights(files);
    AddOtherWeapons(files);

    // On the screens before the game, the client shows a ring below the character and a marker at its head. A visible
    // marker would cover titles and portraits, so this one is small enough to be hidden by the head.
    AddObject(files, UI_FILE_STAGE_RING, MakeHoop(GOLD, 26, 3));
    AddObject(files, UI_FILE_STAGE_MARKER, MakeGem(GOLD, 0, 0.1f));
    AddCelebrations(files);
    AddEmoteProps(files);
    AddEmoteLights(files);
    AddFootsteps(files);

    AddObject(files, AV_FILE_STATE_PROP, MakeGem(RED, -4, 4));
    AddObject(files, AV_FILE_PLAYER_MARK, MakeGem(PURPLE, -6, 5));
    AddObject(files, 330414, MakeGem(BLUE, -36, 7));        // other versions of the marker
    AddObject(files, 330418, MakeGem(GREEN, -36, 7));
}
