#include "Practice/Things.h"

#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvUtil.h"
#include "Engine/Model/MdlLoad.h"
#include "Practice/ArtPainting.h"
#include "Practice/ContentShipped.h"
#include "Practice/Shape.h"
#include "Practice/SoundFiles.h"
#include "Ui/Pregame/UiPregameFiles.h"

using namespace IAgentView;

namespace {

constexpr u32 PALETTE_FILE = 912'190, GLOW_FILE = 912'191, DYED_FILE = 912'192, BEAM_FILE = 912'193,
              MARKER_FILE = 22568;
constexpr u32 LINK_STREAK = 0x5D820664, LINK_BOTH_HANDS = 0x1D0CF4FE;

// Everything takes its colours from one texture of stripes.
enum Paint : u32 { WOOD, DARK_WOOD, STEEL, GOLD, LEATHER, WHITE, GREEN, RED, BLUE, PURPLE, PAINTS = 16 };
constexpr u32 COLORS[PAINTS] = {0x9A6A3A, 0x5C3C20, 0xD0D6DC, 0xF0C848, 0x8A5A38, 0xF0F0E8, 0x58E060, 0xD84030,
                                0x4078E0, 0xA058D0};

ArtFile DrawPalette() {
    ArtCanvas canvas(PAINTS * 8, 8);
    for (u32 i = 0; i < canvas.pixels.size(); ++i)
        canvas.pixels[i] = ArtRgb(COLORS[i % canvas.width / 8]);
    return ArtCompress(canvas);
}

// Its alpha tells which stripes dyes colour.
ArtFile DrawDyed() {
    ArtCanvas canvas(PAINTS * 8, 8);
    for (u32 i = 0; i < canvas.pixels.size(); ++i) {
        const u32 paint = i % canvas.width / 8;
        canvas.pixels[i] = {1, 1, 1, paint == LEATHER || paint == RED ? 1.0f : 0.0f};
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

// Across it from the edge to the bright middle
ArtFile DrawBeam() {
    ArtCanvas canvas(4, 32);
    for (u32 i = 0; i < canvas.pixels.size(); ++i) {
        const f32 light = 1 - std::fabs(f32(i / 4) - 15.5f) / 15.5f;
        canvas.pixels[i] = {light * light, light * light, std::sqrt(light), light};
    }
    return canvas.ToTga();
}

class Thing {
public:
    Thing(f32 radius, f32 height, bool isLit = true) {
        file = {.meshes = {{}}, .materials = {{.texture = PALETTE_FILE, .isLit = isLit}}, .bones = {{}},
                .radius = radius, .height = height};
        Moves(0, 1, {{}, {}});
    }

    enum Axis { UPRIGHT, AHEAD, ACROSS };               // where the top of the rings' line points
    Thing& Round(Paint paint, const std::vector<ShapeRing>& rings, Axis axis = UPRIGHT, u32 sides = 8, u32 bone = 0) {
        ModelMesh& mesh = file.meshes[0];
        const size_t first = mesh.vertices.size();
        const f32 u = (f32(paint) + 0.5f) / f32(PAINTS);
        std::vector<ShapeRing> closed = rings;
        closed.insert(closed.begin(), {rings.front().centre + UP * 0.01f, 0.01f, 0.01f});
        closed.push_back({rings.back().centre - UP * 0.01f, 0.01f, 0.01f});
        ShapeAddRound(mesh, bone, closed, {u, 0.5f, u, 0.5f}, sides, 0);
        for (ModelVertex& vertex : std::span(mesh.vertices).subspan(first))
            for (Vec3* v : {&vertex.position, &vertex.normal})
                *v = axis == AHEAD ? Vec3{v->x, -v->z, v->y} : axis == ACROSS ? Vec3{v->z, v->y, -v->x} : *v;
        return *this;
    }
    Thing& Rod(Paint paint, f32 top, f32 bottom, f32 radius, Axis axis = UPRIGHT) {
        return Round(paint, {{{0, 0, top}, radius, radius}, {{0, 0, bottom}, radius, radius}}, axis);
    }
    Thing& Box(Paint paint, Vec3 low, Vec3 high, u32 bone = 0) {
        ModelMesh& mesh = file.meshes[0];
        const Vec3 middle = (low + high) * 0.5f, half = (high - low) * 0.5f, axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
        for (u32 face = 0; face < 6; ++face) {
            const Vec3 normal = axes[face % 3] * (face < 3 ? 1.0f : -1.0f), a = axes[(face + 1) % 3];
            const Vec3 b = Vec3Cross(normal, a);
            for (u32 corner : {0, 1, 2, 0, 2, 3})
                mesh.indices.push_back(u16(mesh.vertices.size() + corner));
            for (const Vec3& corner : {a + b, b - a, -a - b, a - b})
                mesh.vertices.push_back({middle + (normal + corner) * half, bone, normal,
                                         {(f32(paint) + 0.5f) / f32(PAINTS), 0.5f}});
        }
        return *this;
    }
    // The last bone goes through these poses. The first call replaces standing still.
    Thing& Moves(u32 id, f32 seconds, const std::vector<ModelPose>& poses) {
        std::erase_if(file.sequences, [](const ModelSequence& sequence) { return sequence.id == 0; });
        ModelSequence& sequence = file.sequences.emplace_back(id, seconds);
        for (const ModelPose& pose : poses)
            sequence.poses.emplace_back(file.bones.size()).back() = pose;
        return *this;
    }
    Thing& TakesDyes() {
        constexpr u32 armorSlot = 2;
        file.materials[0].slot = armorSlot;
        file.materials[0].mask = DYED_FILE;
        return *this;
    }
    Thing& Streaks(const Vec3& from, const Vec3& to) {
        file.locations.insert(file.locations.end(), {{LINK_STREAK, from, 0}, {LINK_STREAK, to, 0}});
        return *this;
    }
    Thing& Emits(ModelEmitter emitter, const Vec3& at = {}) {
        emitter.material = u32(file.materials.size());
        emitter.location = u32(file.locations.size());
        file.materials.push_back({.texture = GLOW_FILE, .isForParticles = true});
        file.locations.push_back({0, at, 0});
        file.emitters.push_back(emitter);
        return *this;
    }

    // With its first sequence, or for as long as it is there
    Thing& Sounds(u32 sound, bool isLasting = false) {
        file.sounds = {isLasting ? ModelSound{sound} : ModelSound{sound, 0}};
        return *this;
    }

    ModelFile file;
};

Thing Chest() {
    constexpr u32 lid = 1, OPEN = 0x35E6AE29, close = 0x36F05E31;
    Thing chest(26, 30);
    chest.file.bones.push_back({{0, -13, -18}, 0});
    chest.Box(WOOD, {-22, -13, -18}, {22, 13, 1}).Box(DARK_WOOD, {-20, -11, -18.2f}, {20, 11, -17});
    chest.Box(WOOD, {-23, -14, -26}, {23, 14, -18.4f}, lid).Box(GOLD, {-2.5f, 13, -22}, {2.5f, 15, -14}, lid);
    for (f32 x : {-15.0f, 15.0f}) {
        chest.Box(DARK_WOOD, {x - 2, -13.5f, -18.1f}, {x + 2, 13.5f, 1});
        chest.Box(DARK_WOOD, {x - 2, -14.5f, -26.5f}, {x + 2, 14.5f, -18.3f}, lid);
    }
    const ModelPose shut = {}, ajar = {{}, {-1, 0, 0}}, open = {{}, {-1.8f, 0, 0}};
    chest.Moves(OPEN, 0.8f, {shut, ajar, open}).Moves(close, 0.5f, {open, ajar, shut});
    chest.file.sequences[0].events = {{SEQ_HIT, 0.5f}};
    return chest.Sounds(SOUND_LID);
}

Thing Bow() {
    std::vector<ShapeRing> rings;
    for (f32 t = -1; t <= 1; t += 0.25f)
        rings.push_back({{0, -7 * t * t, 26 * t}, 1 - 0.5f * t * t, 1 - 0.5f * t * t});
    return Thing(24, 8).TakesDyes().Round(WOOD, rings, Thing::AHEAD)
        .Rod(LEATHER, -3, 3, 1.3f, Thing::AHEAD)
        .Round(WHITE, {{{0, -7, -26}, 0.15f, 0.15f}, {{0, -7, 26}, 0.15f, 0.15f}}, Thing::AHEAD);
}

Thing Arrow() {
    return Thing(14, 2).Rod(WOOD, -12, 14, 0.5f, Thing::AHEAD)
        .Round(STEEL, {{{0, 0, -17}, 0.1f, 0.1f}, {{0, 0, -12}, 1.2f, 1.2f}}, Thing::AHEAD)
        .Round(WHITE, {{{0, 0, 9}, 0.5f, 0.5f}, {{0, 0, 14}, 1.8f, 1.8f}}, Thing::AHEAD, 3)
        .Streaks({0, -12, -1.5f}, {0, -12, 1.5f});
}

Thing Flag(Paint paint) {
    return Thing(20, 90).Rod(WOOD, -90, 2, 1.2f).Box(paint, {-0.3f, 1, -88}, {0.3f, 28, -68})
        .Moves(0, 2, {{}, {{}, {0, 0, 0.25f}}, {}, {{}, {0, 0, -0.25f}}, {}});
}

Thing Gem(Paint paint, f32 middle, f32 size) {
    return Thing(size, size, false)
        .Round(paint,
               {{{0, 0, middle - size}, 0.1f, 0.1f},
                {{0, 0, middle}, size / 2, size / 2},
                {{0, 0, middle + size}, 0.1f, 0.1f}},
               Thing::UPRIGHT, 4);
}

// Weapons lie along y with their grip at the origin.
Thing Sword(f32 length) {
    return Thing(length / 2, 6)
        .TakesDyes()
        .Rod(LEATHER, -3, 4, 0.8f, Thing::AHEAD)
        .Box(GOLD, {-0.8f, 3, -4.5f}, {0.8f, 4.4f, 4.5f})
        .Round(STEEL, {{{0, 0, -length}, 0.1f, 0.1f}, {{0, 0, 5 - length}, 0.5f, 1.6f}, {{0, 0, -4}, 0.6f, 1.9f}},
               Thing::AHEAD, 4)
        .Streaks({0, 8, 0}, {0, length, 0});
}
Thing Staff(f32 length, Paint head) {
    return Thing(24, 6)
        .TakesDyes()
        .Rod(DARK_WOOD, 8 - length, length / 2, 0.9f, Thing::AHEAD)
        .Rod(LEATHER, -5, 5, 1.4f, Thing::AHEAD)
        .Round(head, {{{0, 0, -length}, 0.3f, 0.3f}, {{0, 0, 4 - length}, 2.6f, 2.6f}, {{0, 0, 8 - length}, 1, 1}},
               Thing::AHEAD);
}
Thing Hafted(f32 length, const Vec3& low, const Vec3& high) {
    return Thing(24, 10)
        .Rod(WOOD, -length, 8, 0.9f, Thing::AHEAD)
        .Box(STEEL, low, high)
        .Streaks({0, 8, 0}, {0, length, 0});
}

Thing Hoop(Paint paint, f32 radius, f32 width) {
    constexpr u32 sides = 48;
    Thing hoop(radius, 4, false);
    ModelMesh& mesh = hoop.file.meshes[0];
    for (u32 i = 0; i <= sides; ++i) {
        const f32 angle = TURN * f32(i) / sides;
        for (f32 away : {radius - width, radius})
            mesh.vertices.push_back({{away * std::cos(angle), away * std::sin(angle), -1}, 0, UP,
                                     {(f32(paint) + 0.5f) / f32(PAINTS), 0.5f}});
        if (const u32 at = 2 * i; i < sides)
            for (u32 corner : {at, at + 1, at + 2, at + 2, at + 1, at + 3})
                mesh.indices.push_back(u16(corner));
    }
    return hoop;
}

// A star that turns more often the further down its name stands here, so that a wrong one would be seen.
Thing Celebration(Paint paint) {
    constexpr u32 names[] = {0x35E6AE29, 0xEED59343, 0xEFFC3528, 0x36375250, 0xD08981E2,
                             0x31E4DA33, 0x3000A470, 0xCB8A2E7F, 0xB23844D1};
    constexpr f32 seconds = 4;
    Thing star(60, 60, false);
    for (u32 ray = 0; ray < 8; ++ray) {
        const f32 angle = TURN * f32(ray) / 8, size = ray % 2 ? 26 : 44;
        const Vec3 way = {std::sin(angle) * size, 0, -std::cos(angle) * size};
        star.Round(ray % 2 ? GOLD : paint, {{{0, 0, -size}, 0.1f, 0.1f}, {{0, 0, -8}, 7, 3}, {{0, 0, 0}, 0.1f, 0.1f}});
        ModelMesh& mesh = star.file.meshes[0];
        for (ModelVertex& vertex : std::span(mesh.vertices).last(mesh.vertices.size() / (ray + 1))) {
            const Vec3 up = way * (1 / size), aside = {-up.z, 0, up.x};
            for (Vec3* v : {&vertex.position, &vertex.normal})
                *v = aside * v->x + Vec3{0, v->y, 0} - up * v->z;
        }
    }
    for (ModelVertex& vertex : star.file.meshes[0].vertices)
        vertex.position = vertex.position * 0.5f + UP * 72;         // above the player, and on a wide screen, too
    star.file.sequences.clear();
    for (u32 i = 0; i < std::size(names); ++i) {
        std::vector<ModelPose> poses;
        for (u32 step = 0; step <= 16; ++step)
            poses.push_back({{}, {0, 0, TURN * f32(i + 1) * f32(step) / 16}});
        star.Moves(names[i], seconds, poses);
    }
    std::ranges::sort(star.file.sequences, {}, &ModelSequence::id);
    return star;
}

Thing Particles(f32 seconds, const ModelEmitter& emitter, const Vec3& at = {}) {
    Thing thing(20, 72);
    thing.file.meshes.clear();
    return thing.Moves(0, seconds, {{}, {}}).Emits(emitter, at);
}

Thing Sparks(u32 color, f32 size) {
    return Particles(0.1f, {.interval = 0.005f, .lifetime = 0.35f, .size = size, .randomSpeed = 130, .gravity = {0, 0, 300},
                            .color = color});
}

Thing Rising(u32 color, f32 seconds, f32 speed, f32 height) {
    return Particles(seconds, {.interval = 0.012f, .lifetime = 0.9f, .size = 9, .shape = 0, .radius = 11, .randomSpeed = 8,
                               .velocity = UP * speed, .color = color}, UP * height);
}

// Rings on the water, under who moves and who stands: dim, as the grains' colours add up
Thing Wake(u32 color) {
    constexpr u32 moving = 0x58EF8DB8, standing = 0xC45A93E0;
    Thing wake = Particles(1, {.interval = 0.02f, .lifetime = 0.8f, .size = 14, .shape = 0, .radius = 12, .randomSpeed = 14,
                               .color = color});
    wake.file.sequences.clear();
    wake.Moves(moving, 1, {{}, {}}).Moves(standing, 1, {{}, {}});
    return wake;
}

}  // namespace

void ContentAddObjects(std::vector<ContentFile>& files) {
    files.push_back({{PALETTE_FILE}, DrawPalette()});
    files.push_back({{GLOW_FILE}, DrawGlow()});
    files.push_back({{DYED_FILE}, DrawDyed()});
    files.push_back({{BEAM_FILE}, DrawBeam()});
    const auto add = [&](u32 id, const Thing& thing) { files.push_back(ContentMakeModel({id}, thing.file)); };

    add(THING_CHEST, Chest());
    add(THING_SWORD, Sword(36));
    Thing moonlit = Sword(36);
    moonlit.file.ribbons = {{.material = 1, .locations = {0, 1}}};
    moonlit.file.materials.push_back({.texture = BEAM_FILE, .isForParticles = true});
    files.push_back({{THING_MOONLIT_BLADE}, {}, MDL_STREAM_BLOATED_MODEL, ModelWritePacked(moonlit.file)});
    add(THING_BOW, Bow());
    add(THING_STAFF, Staff(42, BLUE));
    add(THING_SHIELD, Thing(14, 12)
                          .TakesDyes()
                          .Round(RED, {{{0, 0, -2}, 4, 4}, {{0, 0, -0.5f}, 10, 10}}, Thing::ACROSS, 16)
                          .Round(STEEL, {{{0, 0, -0.6f}, 11, 11}, {{0, 0, 0.5f}, 11, 11}}, Thing::ACROSS, 16)
                          .Round(STEEL, {{{0, 0, -3.5f}, 1, 1}, {{0, 0, -2}, 3, 3}}, Thing::ACROSS));
    add(THING_BAG, Thing(12, 16).Round(LEATHER, {{{0, 0, -16}, 3.5f, 3.5f}, {{0, 0, -12}, 2, 2}, {{0, 0, -8}, 6, 6},
                                                 {{0, 0, -3}, 7.5f, 7.5f}, {{0, 0, 1}, 6, 6}})
                       .Rod(GOLD, -12.6f, -11.4f, 2.6f));
    files.push_back(ContentMakeModel({THING_ARROW, AV_FILE_NOCKED_ARROW}, Arrow().file));
    add(AV_FILE_FLAG_PARTY, Flag(GREEN));
    add(AV_FILE_FLAG_1, Flag(RED));
    add(AV_FILE_FLAG_2, Flag(BLUE));
    add(AV_FILE_FLAG_3, Flag(PURPLE));

    const auto turning = [](f32 z, f32 turns) { return ModelPose{{0, 0, z}, {0, 0, turns * TURN}}; };
    add(AV_FILE_MOVE_MARKER, Gem(GREEN, -9, 8).Moves(0, 0.7f, {turning(-14, 0), turning(-2, 0.25f), turning(0, 0.5f),
                                                               turning(18, 0.75f)}));
    add(MARKER_FILE, Gem(GOLD, -56, 7).Moves(0, 3, {turning(0, 0), turning(-2, 0.25f), turning(0, 0.5f),
                                                    turning(-2, 0.75f), turning(0, 1)}));
    Thing drop = Thing(10, 10).Box(WOOD, {0, 0, 50}, {0.1f, 0.1f, 50.1f});       // a model without parts is none
    drop.file.locations = {{MODEL_AT_MIDDLE, {}, 0}};
    add(AV_FILE_ITEM_DROP, drop.Moves(0, 0.5f, {turning(-20, 0), turning(-42, 0.25f), turning(-45, 0.5f),
                                                turning(-30, 0.75f), turning(0, 1)}));

    add(AV_FILE_SPARK, Sparks(0xFFD890, 6));
    add(AV_FILE_SPARK_BLOCKED, Sparks(0xB0D0FF, 5));
    add(AV_FILE_SPARK_CRITICAL, Sparks(0xFF8040, 10));
    add(AV_FILE_FIZZLE,
        Particles(0.2f, {.lifetime = 0.6f, .size = 14, .radius = 8, .randomSpeed = 25, .color = 0x707080}, UP * 50));
    add(AV_FILE_HEALED, Rising(0x60C0FF, 0.5f, 40, 2).Sounds(SOUND_HEALED));
    add(AV_FILE_DRAINED, Rising(0xC02060, 0.4f, -30, 36));
    add(AV_FILE_LEVEL_UP, Rising(0xFFD050, 1.5f, 130, -34).Sounds(SOUND_LEVEL));
    add(THING_FLAMES, Rising(0xFF7020, 0.8f, 70, 6).Sounds(SOUND_FIRE, true));
    constexpr u32 beam = 0x200, crack = 107746;             // as when a staff strikes
    files.push_back({{THING_LIGHTNING},
                     ModelWritePacked({.materials = {{.texture = BEAM_FILE, .isForParticles = true}}, .bolts = {{}},
                                       .sounds = {{crack, 0}}, .bones = {{}},
                                       .sequences = {{0, 0.5f, {{{}}, {{}}}, {}}},
                                       .locations = {{MODEL_AT_MIDDLE, {}, 0}}, .classFlags = beam,
                                       .attachLocation = MODEL_AT_MIDDLE})});
    add(AV_FILE_ITEM_GLINT, Particles(1, {.interval = 0.3f, .size = 7, .radius = 10, .velocity = UP * 14}, UP * 6));
    add(THING_FIREBALL,
        Particles(1, {.interval = 0.006f, .lifetime = 0.3f, .size = 20, .randomSpeed = 25, .color = 0xFF7828})
            .Sounds(SOUND_FIRE, true));
    Thing light = Particles(1.5f, {.lifetime = 0.4f, .size = 9, .radius = 2, .randomSpeed = 15, .color = 0x80B0FF});
    light.file.attachLocation = LINK_BOTH_HANDS;
    light.Sounds(SOUND_GATHERING, true);
    add(THING_GATHERING, light);
    const Thing halo =
        Particles(1.5f, {.lifetime = 0.6f, .size = 9, .shape = 0, .radius = 15, .randomSpeed = 6, .color = 0x80B0FF});
    files.push_back(ContentMakeModel({272495, 272500}, halo.file));    // of two professions that dance

    // Weapons that are put away, then those of changed forms: swords, a shield for the arm and one for the hand
    add(153621, Hafted(26, {-0.6f, 18, -8}, {0.6f, 27, 1}));
    add(153624, Bow());
    add(153627, Hafted(34, {-3, 26, -6}, {3, 36, 6}));
    add(153630, Staff(20, PURPLE));
    add(153633, Staff(42, GREEN));
    add(153636, Sword(32));
    add(164529, Sword(16));
    add(265607, Hafted(44, {-0.5f, 40, -22}, {0.5f, 46, 1}));
    add(265608, Staff(48, STEEL));
    for (const auto& [file, length] : {std::pair(369360, 48.f), {369359, 30}, {14392, 34}, {158394, 24}, {175885, 20},
                                       {230701, 40}})
        add(u32(file), Sword(length));
    add(369356, Thing(14, 12).Round(GOLD, {{{0, 0, -2}, 4, 4}, {{0, 0, -0.5f}, 8, 8}}, Thing::ACROSS, 16));

    // Under the character that is shown before the game, and at its head. The second one is so small that the head
    // hides it: above the hair it would cover titles and portraits.
    add(UI_FILE_STAGE_RING, Hoop(GOLD, 26, 3));
    add(UI_FILE_STAGE_MARKER, Gem(GOLD, 0, 0.1f));

    // Quests, missions, three chapters' goals, and the harder mode
    constexpr std::pair<u32, Paint> celebrations[] = {{301094, GREEN}, {301107, BLUE},   {9179, RED},
                                                      {175190, PURPLE}, {229493, WHITE}, {293044, STEEL}};
    for (const auto& [file, paint] : celebrations)
        add(file, Celebration(paint));

    // What professions hold in their emotes
    constexpr u32 props[] = {144776, 144779, 144780, 144781, 144782, 175337, 175338, 175343, 275021, 275022};
    for (u32 i = 0; i < std::size(props); ++i)
        add(props[i], Thing(10, 10).Rod(WOOD, -2, 8, 0.6f, Thing::AHEAD)
                          .Round(Paint(i % PURPLE), {{{0, 0, -9}, 1, 1}, {{0, 0, -5}, 3, 3}, {{0, 0, -1}, 1, 1}},
                                 Thing::AHEAD));
    // Lights of emotes by rank, in three rows
    const struct { u32 color; std::vector<u32> files; } ranks[] = {
        {0xFFC040, {143808, 143811, 151825, 157995, 345363}},
        {0x60FF90, {344776, 344787, 344798, 344801, 344804, 344807, 344810, 344813, 344816, 344819, 344822, 344825}},
        {0xC080FF, {352171, 352174}}};
    for (const auto& [color, row] : ranks)
        for (u32 rank = 0; rank < row.size(); ++rank)
            add(row[rank], Rising(color, 1 + 0.15f * f32(rank), 50 + 12 * f32(rank), 4));

    // Dust of soil, sand, mud and snow: wide and dim, as the grains' colours add up
    constexpr std::pair<u32, u32> dust[] = {{9167, 0x1C1610}, {51367, 0x2C2418}, {74041, 0x100C08}, {153614, 0x383C40}};
    for (const auto& [file, color] : dust)
        add(file,
            Particles(0.15f,
                      {.interval = 0.03f, .lifetime = 0.6f, .size = 14, .radius = 9, .randomSpeed = 14, .color = color},
                      UP * 3));
    // Splashes and wakes of water and mud, and one more wake
    for (const auto& [file, color] : {std::pair(43043u, 0x90C0E0u), {74047, 0x705030}})
        add(file, Particles(0.2f, {.lifetime = 0.6f, .size = 8, .radius = 9, .randomSpeed = 40, .velocity = UP * 90,
                                   .gravity = {0, 0, 260}, .color = color}));
    for (const auto& [file, color] : {std::pair(42631u, 0x080C0Eu), {74046, 0x080604}, {143790, 0x140804}})
        add(file, Wake(color));

    add(AV_FILE_STATE_PROP, Gem(RED, -4, 4));
    add(AV_FILE_PLAYER_MARK, Gem(PURPLE, -6, 5));
    for (const auto& [file, paint] : {std::pair(330414u, BLUE), {330418, GREEN}})       // the marker's other forms
        add(file, Gem(paint, -36, 7));
}
