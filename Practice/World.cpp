#include "Practice/World.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Random.h"
#include "Base/rtl/Riff.h"
#include "Engine/Map/MapData.h"
#include "Engine/Map/MapPath.h"
#include "Engine/Map/ZnInt.h"
#include "Engine/Model/MdlCollide.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Services/MsChunk.h"
#include "Practice/ArtPainting.h"
#include "Practice/ContentShipped.h"
#include "Practice/Meadow.h"
#include "Practice/Shape.h"
#include "Practice/SoundFiles.h"
#include "Ui/UiContentFiles.h"

#include <map>

namespace {

constexpr f32 HALF = 3072;                        // of the map's side
constexpr Rect RECT = {-HALF, -HALF, HALF, HALF};
constexpr u32 MAP_FLAGS = 0x01000000;
constexpr f32 NO_WATER = 2000;                    // far below the ground
constexpr u16 NO_FILE = 0xFFFF;

// Pictures of their own, in the order in which the map's chunks name them
enum Picture : u32 { SKY_PICTURE = 940'031, HIGH_CLOUDS, SUN, CLOUDS, PROP_PICTURE, GRASS_PICTURE, FLOWER_PICTURE,
                    FOAM_PICTURE, WATER_PICTURE };

// What stands on the green beside the well
enum class Scene { Village, Town, Camp, Hall };
struct Sky { u32 file, zenith, middle; };
struct Place {
    MeadowForm* height;
    u32  sunAngle;                                // 256 to a circle
    u32  sunColor, fogColor;
    u8   hazeHeight;                              // 255 is all of the sky
    f32  water = NO_WATER;
    bool isStill = false;                         // the water
    bool hasMist = false;                         // over the islet: fog, water and wind of its own
    Scene scene = Scene::Village;
    Sky  sky = {SKY_PICTURE, 0x2E5FA4, 0x6F9FCC};
};
constexpr Place GREEN = {MeadowHeight, 36, 0xFFF0D0, 0xC4D4DC, 80};
constexpr Place TOWN = {.height = MeadowHeight, .sunAngle = 36, .sunColor = 0xFFF4DC, .fogColor = 0xD0DCE0,
                        .hazeHeight = 60, .scene = Scene::Town};
constexpr Place CAMP = {.height = MeadowHeight, .sunAngle = 36, .sunColor = 0xB8C4CC, .fogColor = 0x98A2A4,
                        .hazeHeight = 220, .scene = Scene::Camp, .sky = {940'095, 0x64748A, 0x88949C}};
constexpr Place HALL = {.height = MeadowHeight, .sunAngle = 36, .sunColor = 0xFFC880, .fogColor = 0xDCBC98,
                        .hazeHeight = 130, .scene = Scene::Hall, .sky = {940'096, 0x4C6494, 0xA89CA4}};
constexpr Place LANDING = {.height = MeadowLandingHeight, .sunAngle = 8, .sunColor = 0xFFC890, .fogColor = 0xC89468,
                           .hazeHeight = 150, .water = LANDING_WATER, .hasMist = true,
                           .sky = {940'097, 0x3C4C80, 0x98808C}};

// Models of their own, in that order, too
enum Model : u32 { FIR = 940'041, OAK, ROCK, HUT, WELL, GREAT_HALL, SOLIDS_END, BRIDGE = SOLIDS_END, LAMP, MODELS_END };
enum Plant : u32 { GRASS = 940'051, FLOWERS, BUSH, SAPLING, LILY, PLANTS_END };
constexpr u32 FIRST_WAVE = 940'061, WAVES = 32;   // painted water, for still ponds
constexpr u32 RIPPLES = 940'098;                  // the slopes of wet sand

// ---- Pictures ----

enum Column : u32 { NEEDLES, LEAVES, BARK, STONE, PLASTER, ROOF, DARK, WATER, FLAME };    // of the props' picture
constexpr f32 COLUMNS = 16;

ArtColor Mix(const ArtColor& a, const ArtColor& b, f32 t) {
    return {a.r + (b.r - a.r) * t, a.g + (b.g - a.g) * t, a.b + (b.b - a.b) * t, a.a + (b.a - a.a) * t};
}

template <typename Shade>
std::vector<u8> Draw(u32 width, u32 height, Shade shade) {
    ArtCanvas canvas(width, height);
    for (u32 y = 0; y < height; ++y)
        for (u32 x = 0; x < width; ++x)
            canvas.pixels[y * width + x] = shade((f32(x) + 0.5f) / f32(width), (f32(y) + 0.5f) / f32(height));
    return canvas.ToTga();
}

// Soft noise that is the same at opposite edges, from 0 to 1
f32 Noise(f32 u, f32 v) {
    f32 sum = 0, weight = 0;
    for (u32 octave = 0; octave < 5; ++octave) {
        const f32 size = f32(4 << octave), x = u * size, y = v * size, strength = 1 / f32(1 << octave);
        const auto corner = [&](f32 column, f32 row) {
            const u32 c = u32(column) % u32(size), r = u32(row) % u32(size);
            return CRandomLcg(1 + octave * 7919 + c * 104'729 + r * 1299'709).NextU32() % 1024 / 1023.0f;
        };
        const f32 left = std::floor(x), top = std::floor(y);
        const auto ease = [](f32 t) { return t * t * (3 - 2 * t); };
        const f32 s = ease(x - left), t = ease(y - top);
        sum += strength * std::lerp(std::lerp(corner(left, top), corner(left + 1, top), s),
                                    std::lerp(corner(left, top + 1), corner(left + 1, top + 1), s), t);
        weight += strength;
    }
    return sum / weight;
}

// Blades that grow from the lower edge; some end in a blossom
std::vector<u8> DrawBlades(u32 color, u32 blossom) {
    ArtCanvas canvas(64, 64);
    CRandomLcg random(color);
    for (u32 i = 0; i < 26; ++i) {
        const f32 foot = 8 + 48 * random.NextFloat(), lean = 14 * (random.NextFloat() - 0.5f),
            tip = 6 + 26 * random.NextFloat();
        const ArtColor c = ArtRgb(color), light = Mix(c, {1, 1, 0.7f, 1}, 0.25f * random.NextFloat());
        canvas.Polygon(light, {{foot + lean, tip}, {foot + 2.2f, 66}, {foot - 2.2f, 66}});
        if (blossom && i % 4 == 0)
            canvas.Line(ArtRgb(blossom), {foot + lean, tip}, {foot + lean, tip}, 8);
    }
    return canvas.ToTga();
}

void AddPictures(std::vector<ContentFile>& files) {
    // From the zenith down to the horizon, where it has the colour of the fog
    for (const Place& place : {GREEN, CAMP, HALL, LANDING})
        files.push_back({{place.sky.file}, Draw(16, 256, [&](f32, f32 v) {
            return v < 0.6f ? Mix(ArtRgb(place.sky.zenith), ArtRgb(place.sky.middle), v / 0.6f)
                            : Mix(ArtRgb(place.sky.middle), ArtRgb(place.fogColor), std::min((v - 0.6f) / 0.35f, 1.f));
        })});
    const auto clouds = [](f32 cover, f32 strength) {
        return [=](f32 u, f32 v) {
            return ArtRgb(0xFFFFFF, std::clamp((Noise(u, v) - cover) * 4, 0.f, 1.f) * strength);
        };
    };
    files.push_back({{HIGH_CLOUDS}, Draw(256, 128, clouds(0.55f, 0.5f))});
    files.push_back({{CLOUDS}, Draw(256, 256, clouds(0.5f, 0.9f))});
    files.push_back({{SUN}, Draw(128, 128, [](f32 u, f32 v) {
        const f32 away = std::hypot(u - 0.5f, v - 0.5f) * 2;
        const f32 glow = std::max(1 - away, 0.f);
        return ArtRgb(0xFFF4D0, std::min(glow * glow * 0.8f + (away < 0.22f ? 1.f : 0.f), 1.f));
    })});
    files.push_back({{GRASS_PICTURE}, DrawBlades(0x5C7A38, 0)});
    files.push_back({{FLOWER_PICTURE}, DrawBlades(0x54743A, 0xE8D860)});
    files.push_back({{FOAM_PICTURE}, Draw(128, 64, [](f32 u, f32 v) {
        const f32 crest = std::max(1 - std::fabs(v - 0.35f) * 5, 0.f) + std::max(0.5f - v, 0.f) * 0.6f;
        return ArtRgb(0xFFFFFF, std::clamp(crest * (0.4f + 1.2f * Noise(u, v / 2)), 0.f, 1.f));
    })});
    files.push_back({{WATER_PICTURE}, Draw(128, 128, [](f32 u, f32 v) {
        const f32 light = 0.85f + 0.15f * Noise(u, v);
        return ArtColor{light, light, light, 1};
    })});
    files.push_back({{RIPPLES}, Draw(128, 128, [](f32 u, f32 v) {
        const f32 slope = 0.03f * std::sin(TURN * (12 * u + 0.4f * std::sin(TURN * v) + 2 * Noise(u, v)));
        return ArtColor{0.5f + slope, 0.5f + 0.1f * (Noise(v, u) - 0.5f), 1, 1};
    })});
    constexpr u32 colors[u32(COLUMNS)] = {0x35562E, 0x5F7F34, 0x5C4532, 0x8C8A84, 0xD8CDB0,
                                          0x9A5238, 0x4A3A2C, 0x3C6478, 0xFFD890};
    CRandomLcg random(5);
    files.push_back({{PROP_PICTURE}, Draw(512, 64, [&](f32 u, f32 v) {
        const ArtColor c = ArtRgb(colors[u32(u * COLUMNS)]);
        const f32 light = 1.1f - 0.3f * v + 0.25f * (random.NextFloat() - 0.5f);
        return ArtColor{std::min(c.r * light, 1.f), std::min(c.g * light, 1.f), std::min(c.b * light, 1.f), 1};
    })});
}

// ---- Models ----

constexpr f32 FIR_BRANCHES = 175, OAK_BRANCHES = 200;           // how high the lowest ones are
constexpr f32 CROWNS[] = {66, 110};               // the radius of a fir's and of an oak's
// Their corners lie this far from the middle.
struct House { u32 sides; f32 walls, roof, eaves, top; };
constexpr House HUT_FORM = {4, 118, 135, 98, 205}, HALL_FORM = {8, 250, 290, 150, 330};
constexpr f32 LAMP_HEIGHT = 92;
ShapeSquare Paint(Column column) { return {(f32(column) + 0.1f) / COLUMNS, 0, (f32(column) + 0.9f) / COLUMNS, 1}; }

ModelFile Still(f32 radius, f32 height) {
    ModelFile model;
    model.bones = {{{0, 0, 0}}};
    model.sequences = {{1, 1, {}}};
    model.radius = radius;
    model.height = height;
    return model;
}

void AddModel(std::vector<ContentFile>& files, u32 id, ModelMesh mesh, f32 radius, f32 height,
              std::vector<ModelSurface> surfaces = {}) {
    ModelFile model = Still(radius, height);
    model.surfaces = std::move(surfaces);
    model.meshes.push_back(std::move(mesh));
    model.materials = {{PROP_PICTURE}};
    files.push_back(ContentModel({id}, model));
}

ShapeRing Ring(f32 height, f32 radius) { return {{0, 0, -height}, radius, radius}; }

// What a map asks a model's file for: how large it is, and what it stops
struct Obstruction {
    std::vector<ModelBounds> bounds;              // 0 of the whole; 1 {of a plant's trunk, of its crown}
    ModelCollisionShapes solids;
    std::vector<ModelCollisionPoint> points;
};
void AddCollision(std::vector<ContentFile>& files, u32 id, const Obstruction& from) {
    constexpr u32 containerVersion = 2, stopsAll = 0;
    const HandlePtr<HRiff> riff(RiffCreate(containerVersion));
    const auto add = [&](MdlChunk kind, u32 version, size_t count, auto write) {
        TArray<u8>& chunk = RiffBeginChunkWrite(riff.get(), kind);
        MsWrite(chunk, version);
        MsWrite(chunk, u32(count));
        write(chunk);
        RiffEndChunkWrite(riff.get(), kind);
    };
    const auto each = [](const auto& list) {
        return [&](TArray<u8>& out) {
            for (const auto& one : list)
                MsWrite(out, one);
        };
    };
    add(MDL_OUTLINES, 2, from.points.size(), each(from.points));
    add(MDL_BOUNDS, 1, from.bounds.size(), each(from.bounds));
    add(MDL_SHAPES, 1, from.solids.planeCounts.size(), [&](TArray<u8>& out) {
        auto plane = from.solids.planes.begin();
        for (u32 count : from.solids.planeCounts) {
            MsWrite(out, stopsAll);
            MsWrite(out, count);
            for (; count > 0; --count)
                MsWrite(out, *plane++);
        }
    });
    TArray<u8> out;
    RiffWrite(riff.get(), out);
    files.push_back({{id}, {out.Data(), out.Data() + out.Count()}, MDL_STREAM_COLLISION});
}

void AddModels(std::vector<ContentFile>& files) {
    // Branches begin above who walks under them, and mostly above the camera behind him: it would cut them open.
    ModelMesh fir;
    ShapeAddRound(fir, 0, {Ring(250, 4), Ring(-4, 11)}, Paint(BARK), 8, 0);
    for (u32 i = 0; i < 4; ++i) {
        const f32 low = FIR_BRANCHES + 55 * f32(i), wide = 66 - 13 * f32(i);
        ShapeAddRound(fir, 0, {Ring(low + 95, 1), Ring(low, wide), Ring(low + 7, 3)}, Paint(NEEDLES), 12, 0);
    }
    AddModel(files, FIR, std::move(fir), CROWNS[0], FIR_BRANCHES + 260);

    ModelMesh oak;
    ShapeAddRound(oak, 0, {Ring(OAK_BRANCHES + 60, 9), Ring(50, 13), Ring(-4, 22)}, Paint(BARK), 10, 0);
    CRandomLcg random(11);
    for (u32 i = 0; i < 9; ++i) {
        const f32 angle = TURN * f32(i) / 8, away = i == 8 ? 0 : 55 + 15 * random.NextFloat();
        const Vec3 at{away * std::cos(angle), away * std::sin(angle),
                      -OAK_BRANCHES - (i == 8 ? 125 : 60 + 35 * random.NextFloat())};
        const f32 size = 38 + 14 * random.NextFloat();
        ShapeAddRound(oak, 0, {{at + Vec3{0, 0, -6}, size, size}, {at + Vec3{0, 0, 6}, size, size}}, Paint(LEAVES), 12,
                      4);
    }
    AddModel(files, OAK, std::move(oak), CROWNS[1], OAK_BRANCHES + 185);

    ModelMesh rock;
    ShapeAddRound(rock, 0, {{{4, 0, -26}, 18, 14}, {{0, 0, -12}, 34, 26}, {{0, 0, 8}, 38, 30}}, Paint(STONE), 7, 1);
    AddModel(files, ROCK, std::move(rock), 40, 45);

    const auto build = [](const House& form) {
        ModelMesh house;
        ShapeAddRound(house, 0, {Ring(form.eaves + 7, form.walls), Ring(-8, form.walls)}, Paint(PLASTER), form.sides,
                      0);
        ShapeAddRound(house, 0, {Ring(form.top, 2), Ring(form.eaves, form.roof), Ring(form.eaves - 6, form.walls - 8)},
                      Paint(ROOF), form.sides, 0);
        return house;
    };
    ModelMesh hut = build(HUT_FORM);              // four corners, so that its sides look along the axes' diagonals
    ShapeAddRound(hut, 0, {{{60, 60, -72}, 20, 20}, {{60, 60, 4}, 20, 20}}, Paint(DARK), 4, 0);
    ShapeAddRound(hut, 0, {{{-40, 40, -215}, 14, 14}, {{-40, 40, -120}, 14, 14}}, Paint(STONE), 4, 0);
    AddModel(files, HUT, std::move(hut), 150, 215);

    ModelMesh hall = build(HALL_FORM);
    for (u32 i = 0; i < 8; ++i) {                 // posts under the eaves, and doors between every second pair
        const auto at = [&](f32 away, f32 corner, f32 up) {
            const f32 angle = TURN * (f32(i) + corner) / 8;
            return Vec3{away * std::cos(angle), away * std::sin(angle), -up};
        };
        ShapeAddRound(hall, 0, {{at(272, 0, HALL_FORM.eaves), 9, 9}, {at(272, 0, -8), 11, 11}}, Paint(DARK), 6, 0);
        if (i % 2)
            ShapeAddRound(hall, 0, {{at(212, 0.5f, 96), 32, 32}, {at(212, 0.5f, -4), 32, 32}}, Paint(DARK), 8, 0);
    }
    ShapeAddRound(hall, 0, {Ring(HALL_FORM.top + 60, 2), Ring(HALL_FORM.top + 22, 34), Ring(HALL_FORM.top - 40, 26)},
                  Paint(STONE), 8, 0);
    AddModel(files, GREAT_HALL, std::move(hall), 300, HALL_FORM.top + 60);

    ModelMesh well;
    ShapeAddRound(well, 0, {Ring(20, 26), Ring(34, 26), Ring(34, 36), Ring(-4, 38)}, Paint(STONE), 16, 0);
    ShapeAddRound(well, 0, {Ring(27, 0.1f), Ring(27, 27)}, Paint(WATER), 16, 0);
    for (f32 side : {-1.f, 1.f})
        ShapeAddRound(well, 0, {{{32 * side, 0, -100}, 3, 3}, {{32 * side, 0, -30}, 3, 3}}, Paint(DARK), 6, 0);
    ShapeAddRound(well, 0, {Ring(132, 1), Ring(96, 52), Ring(94, 30)}, Paint(ROOF), 4, 0);
    AddModel(files, WELL, std::move(well), 55, 135);

    ModelFile lamp = Still(24, LAMP_HEIGHT + 18);
    lamp.materials = {{PROP_PICTURE}, {.texture = PROP_PICTURE, .isLit = false}};
    lamp.meshes.resize(2);
    ShapeAddRound(lamp.meshes[0], 0, {Ring(LAMP_HEIGHT - 8, 2.2f), Ring(-8, 4)}, Paint(DARK), 6, 0);
    ShapeAddRound(lamp.meshes[0], 0, {Ring(LAMP_HEIGHT + 18, 1), Ring(LAMP_HEIGHT + 8, 12), Ring(LAMP_HEIGHT + 7, 6)},
                  Paint(DARK), 6, 0);
    lamp.meshes[1].material = 1;
    ShapeAddRound(lamp.meshes[1], 0, {Ring(LAMP_HEIGHT + 8, 8), Ring(LAMP_HEIGHT - 9, 5)}, Paint(FLAME), 6, 1);
    files.push_back(ContentModel({LAMP}, lamp));
    AddCollision(files, LAMP, {});                // nothing to be walked on
}

// Two pictures that cross each other
void AddGroundCover(std::vector<ContentFile>& files, u32 id, u32 picture, f32 width, f32 height) {
    ModelMesh mesh;
    for (const Vec2& way : {Vec2{1, 0}, Vec2{0.3f, 0.95f}}) {
        const u16 first = u16(mesh.vertices.size());
        for (f32 side : {-0.5f, 0.5f})
            for (f32 up : {0.f, 1.f})
                mesh.vertices.push_back({{way.x * side * width, way.y * side * width, -up * height}, 0, {0, 0, -1},
                                         {side + 0.5f, 1 - up}});
        for (u16 corner : {0, 1, 2, 2, 1, 3})
            mesh.indices.push_back(u16(first + corner));
    }
    ModelFile model = Still(width / 2, height);
    model.meshes.push_back(std::move(mesh));
    model.materials = {{.texture = picture, .isGroundCover = true}};
    model.sways = true;
    files.push_back(ContentModel({id}, model));
}

void AddPlants(std::vector<ContentFile>& files) {
    AddGroundCover(files, GRASS, GRASS_PICTURE, 44, 26);
    AddGroundCover(files, FLOWERS, FLOWER_PICTURE, 40, 30);
    const auto add = [&](u32 id, ModelMesh mesh, f32 radius, f32 height) {
        AddModel(files, id, std::move(mesh), radius, height);
        AddCollision(files, id, {.bounds = {{0, {radius, height, 0}}}});
    };
    ModelMesh bush, sapling;
    for (const Vec3& at : {Vec3{0, 0, -14}, {10, 6, -10}, {-9, 7, -9}, {2, -11, -9}})
        ShapeAddRound(bush, 0, {{at + Vec3{0, 0, -2}, 11, 11}, {at + Vec3{0, 0, 2}, 11, 11}}, Paint(LEAVES), 9, 3);
    ShapeAddRound(sapling, 0, {Ring(24, 1.5f), Ring(-4, 2)}, Paint(BARK), 6, 0);
    for (f32 low : {16.f, 42.f})
        ShapeAddRound(sapling, 0, {Ring(low + 48, 0.5f), Ring(low, 21 - low / 6), Ring(low + 3, 2)}, Paint(NEEDLES), 9,
                      0);
    ModelMesh lily;
    for (const Vec3& at : {Vec3{0, 0, -4}, {15, 5, -4}, {-6, 14, -4}})
        ShapeAddRound(lily, 0, {{at, 0.1f, 0.1f}, {at + Vec3{0, 0, 1}, 9, 8}}, Paint(LEAVES), 9, 0);
    ShapeAddRound(lily, 0, {{{4, 3, -12}, 4, 4}, {{4, 3, -4}, 1, 1}}, Paint(PLASTER), 6, 0);
    add(LILY, std::move(lily), 20, 12);
    add(BUSH, std::move(bush), 22, 28);
    add(SAPLING, std::move(sapling), 15, 90);
}

// Around it on the ground and around its surface, joined at both ends
std::vector<ModelCollisionPoint> OutlineBridge() {
    constexpr f32 length = BRIDGE_HALF_LENGTH, width = BRIDGE_HALF_WIDTH;
    constexpr Vec2 CORNERS[] = {{-length, -width}, {length, -width}, {length, width}, {-length, width},
                                {-length, -width}};
    constexpr u8 links[] = {0, 1, 0, 2, 0};
    std::vector<ModelCollisionPoint> points;
    for (u8 plane : {0, 1})
        for (u32 i = 0; i < 5; ++i)
            points.push_back({plane, u8(i == 4 ? PROP_PATH_END : 0), links[i], u8(1 - plane),
                              {CORNERS[i].x, CORNERS[i].y, 0}});
    points.push_back({1, PROP_PATH_SEED, 0, 0, {0, 0, 0}});
    return points;
}

// An arch from the ground to the ground
void AddBridge(std::vector<ContentFile>& files) {
    constexpr f32 length = BRIDGE_HALF_LENGTH, width = BRIDGE_HALF_WIDTH;
    constexpr Vec2 profile[] = {{-length, 0}, {-BRIDGE_HALF_DECK, BRIDGE_HEIGHT}, {BRIDGE_HALF_DECK, BRIDGE_HEIGHT},
                                {length, 0}};
    ModelSurface arch;
    ModelMesh mesh;
    for (const Vec2& at : profile)
        for (f32 side : {-width, width}) {
            arch.corners.push_back({at.x, side, -at.y});
            mesh.vertices.push_back(
                {arch.corners.back(), 0, {0, 0, -1}, {(f32(BARK) + 0.5f) / COLUMNS, 0.5f + at.x / 400}});
        }
    for (u16 first : {0, 2, 4})
        for (u16 corner : {0, 1, 2, 2, 1, 3})
            arch.indices.push_back(u16(first + corner));
    mesh.indices = arch.indices;
    for (const Vec3& at : arch.corners)           // posts, down into the water
        ShapeAddRound(mesh, 0, {{at + Vec3{0, 0, -32}, 3, 3}, {{at.x, at.y, 60}, 4, 4}}, Paint(DARK), 6, 0);
    AddModel(files, BRIDGE, std::move(mesh), length, BRIDGE_HEIGHT + 32, {arch});

    AddCollision(files, BRIDGE, {.points = OutlineBridge()});
}

// ---- The map ----

struct Placed {
    Model model;
    Vec2  at;
    u8    turn;                                   // 256 to a circle
    u8    size;                                   // 128 is as it was made

    f32  Scale() const { return 0.0078125f + f32(size) * 1.9921875f / 256; }
    Vec3 Position(const Place& place) const {
        constexpr f32 sunk = 3;                   // so that no foot stands free on a slope
        return {at.x, at.y, model == BRIDGE ? WORLD_GROUND : place.height(at) + sunk};
    }
    Vec3 Forward() const {
        const f32 angle = TURN * f32(turn) / 256;
        return {std::sin(angle), std::cos(angle), 0};
    }
};

constexpr Vec2 GREAT_HALL_PLACE = {-110, 1000}, LAKE_MIDDLE = {-1950, -200};

std::vector<Placed> PlaceProps(const Place& place) {
    std::vector<Placed> props = {
        {WELL, {0, 180}, 10, 128},     {HUT, WORLD_HUTS[0], 20, 140}, {HUT, WORLD_HUTS[1], 230, 128},
        {HUT, WORLD_HUTS[2], 128, 150}, {OAK, {-430, 180}, 0, 128},   {OAK, {640, 180}, 70, 150},
        {ROCK, {180, -60}, 40, 128},   {ROCK, {235, -20}, 90, 80},  {ROCK, {-700, -380}, 0, 190}};
    CRandomLcg random(21);
    while (props.size() < 80) {                   // some on the hills, in the wood that grows there
        const f32 angle = TURN * random.NextFloat(), away = 1250 + 1700 * random.NextFloat();
        const Vec2 at{std::round(away * std::cos(angle)), std::round(away * std::sin(angle))};
        const Model model = random.NextFloat() < 0.7f ? FIR : random.NextFloat() < 0.8f ? OAK : ROCK;
        if (!MeadowIsOnPath(at, 130))
            props.push_back({model, at, u8(random.NextRange(0, 255)), u8(random.NextRange(90, 190))});
    }
    // Houses around the market, a wood close to the camp, and a ring of oaks in place of the hall's walls
    constexpr struct { Model model; u32 count; f32 nearest, farthest, apart; } crowds[] = {
        {}, {HUT, 8, 600, 860, 330}, {FIR, 70, 420, 1200, 90}, {OAK, 22, 480, 530, 120}};
    const auto& [model, count, nearest, farthest, apart] = crowds[u32(place.scene)];
    for (u32 tries = 0, placed = 0; placed < count && tries < 2000; ++tries) {
        const f32 angle = TURN * random.NextFloat(), away = std::lerp(nearest, farthest, random.NextFloat());
        const Vec2 at{std::round(away * std::cos(angle)), std::round(away * std::sin(angle))};
        const auto isNear = [&, apart = apart](const Placed& other) {
            return Vec2Length(other.at - at) < (other.model == HUT ? std::max(apart, 250.f) : apart);
        };
        if (!MeadowIsOnPath(at, model == HUT ? 230 : 150) && std::ranges::none_of(props, isNear))
            props.push_back({model, at, u8(random.NextRange(0, 255)), 128}), ++placed;
    }
    if (place.scene == Scene::Hall) {
        std::erase_if(props, [](const Placed& prop) { return Vec2Length(prop.at - GREAT_HALL_PLACE) < 480; });
        props.push_back({GREAT_HALL, GREAT_HALL_PLACE, 0, 128});
    }
    if (place.height == MeadowLandingHeight) {
        std::erase_if(props, [&](const Placed& prop) { return place.height(prop.at) > place.water - 15; });
        props.push_back({BRIDGE, LANDING_BRIDGE, 0, 128});
        for (const Vec2& at :
             {Vec2{90, 60}, {-290, 406}, {317, 413}, {-170, 740}, {-620, -120}, {-620, -280}, {-1000, -280}})
            props.push_back({LAMP, at, 0, 128});
    }
    return props;
}

// Around a middle, at each angle the outermost place where the ground falls below this height, or, within a bank, the
// innermost one
std::vector<Vec2> TraceWater(MeadowForm* height, const Vec2& middle, f32 level, bool isBank) {
    constexpr u32 corners = 90;
    constexpr f32 step = 4, farthest = 3000;
    std::vector<Vec2> outline;
    for (u32 i = 0; i < corners; ++i) {
        const f32 angle = TURN * f32(i) / corners;
        const auto at = [&](f32 away) { return middle + Vec2{std::cos(angle), std::sin(angle)} * away; };
        f32 away = isBank ? 0 : farthest;
        while (height(at(away)) < level)
            away += isBank ? step : -step;
        outline.push_back(at(away));
    }
    return outline;
}

// By model: what nobody walks through, with room for the walker, and what throws its shadow
const struct Body { u32 corners; f32 radius; std::vector<MeadowShade> shades; } BODIES[MODELS_END - FIR] = {
    {6, 26, {{{}, 0, FIR_BRANCHES, 9, 6}, {{}, FIR_BRANCHES, FIR_BRANCHES + 250, 62, 4}}},
    {6, 34, {{{}, 0, OAK_BRANCHES, 16, 10}, {{}, OAK_BRANCHES, OAK_BRANCHES + 65, 70, 108},
             {{}, OAK_BRANCHES + 65, OAK_BRANCHES + 165, 108, 35}}},
    {7, 48, {{{}, 0, 36, 34, 14}}},
    {4, 204, {{{}, 0, HUT_FORM.eaves, 95, 95}, {{}, HUT_FORM.eaves, HUT_FORM.top, 110, 2}}},
    {8, 52, {{{}, 0, 34, 37, 36}, {{}, 96, 132, 42, 2}}},
    {8, 345, {{{}, 0, HALL_FORM.eaves, 245, 245}, {{}, HALL_FORM.eaves, HALL_FORM.top, 280, 2}}},
    {},                                           // the bridge, which has outlines of its own
    {6, 16, {{{}, 0, LAMP_HEIGHT + 15, 4, 9}}}};

// What stops a camera: houses, and as much around them as lies between the eye and the corners of its picture, or these
// would cut them open. Nobody may walk there, as nothing stops a camera that looks at somebody inside. Trees don't stop
// it: they fade when they are in its way.
ModelCollisionShapes ListSolids(u32 model) {
    constexpr f32 around = 45;
    ModelCollisionShapes solids;
    if (model != HUT && model != GREAT_HALL)
        return solids;
    const auto& [sides, walls, roof, eaves, top] = model == HUT ? HUT_FORM : HALL_FORM;
    const f32 wide = roof * std::cos(TURN / 2 / f32(sides)), slope = wide / (top - eaves);
    const f32 length = std::hypot(1.0f, slope);
    solids.flags = {SIGHT_CAMERA | SIGHT_SOUND};
    solids.planes = {{{0, 0, 1}, 0}};
    for (u32 side = 0; side < sides; ++side) {
        const f32 angle = TURN * (f32(side) + 0.5f) / f32(sides), x = std::cos(angle), y = std::sin(angle);
        solids.planes.push_back({{x, y, 0}, -wide - around});
        solids.planes.push_back({Vec3{x, y, -slope} * (1 / length), -(wide + slope * eaves) / length - around});
    }
    solids.planeCounts = {u32(solids.planes.size())};
    return solids;
}

void AddSolids(std::vector<ContentFile>& files) {
    for (u32 model = FIR; model < SOLIDS_END; ++model) {
        std::vector<ModelBounds> bounds;
        if (model <= OAK)
            bounds = {{1, {BODIES[model - FIR].radius, CROWNS[model - FIR], 0}}};
        AddCollision(files, model, {std::move(bounds), ListSolids(model)});
    }
}

Collision OutlineProps(const Place& place) {
    constexpr f32 edge = WORLD_EDGE;
    Collision collision = {{{{{edge, edge}, 0}, {{edge, -edge}, 0}, {{-edge, -edge}, 0}, {{-edge, edge}, 0},
                             {{edge, edge}, 0}}}};
    if (place.height == MeadowLandingHeight) {    // nobody swims
        std::vector<CollPoint>& deep = collision.outlines.emplace_back();
        for (const Vec2& at : TraceWater(place.height, LAKE_MIDDLE, LANDING_WATER + WADING_DEPTH + 5, false))
            deep.push_back({{std::round(at.x), std::round(at.y)}, 0});
        deep.push_back(deep.front());
    }
    for (const Placed& prop : PlaceProps(place)) {
        const Body& body = BODIES[prop.model - FIR];
        if (!body.corners)
            continue;
        std::vector<CollPoint>& outline = collision.outlines.emplace_back();
        for (u32 i = 0; i <= body.corners; ++i) {
            const f32 angle = TURN * (f32(i % body.corners) / f32(body.corners) - f32(prop.turn) / 256);
            const Vec2 corner = prop.at + Vec2{std::cos(angle), std::sin(angle)} * (body.radius * prop.Scale());
            outline.push_back({{std::round(corner.x), std::round(corner.y)}, 0});
        }
    }
    return collision;
}

TArray<u8> WriteCollision(const Collision& collision) {
    TArray<u8> outlines, out;
    u16 points = 0;
    for (const std::vector<CollPoint>& outline : collision.outlines) {
        MsWrite(outlines, u8(outline.size()));
        for (const CollPoint& point : outline) {
            MsWrite(outlines, Vec2i{s32(point.position.x), s32(point.position.y)});
            MsWrite(outlines, point.flags);
            ++points;
        }
    }
    MsWrite(out, u32(0xFA9A8550));
    MsWrite(out, u8(0));
    MsWrite(out, u16(collision.outlines.size()));
    MsWrite(out, points);
    out.AddMany(outlines.Data(), outlines.Count());
    return out;
}

TArray<u8> WriteGround(const Place& place, std::span<const ZnPlacement> plants) {
    std::vector<MeadowShade> shades;
    const auto add = [&](u32 model, const Vec2& at, f32 scale) {
        if (model < MODELS_END)
            for (const MeadowShade& s : BODIES[model - FIR].shades)
                shades.push_back({at, s.low * scale, s.high * scale, s.lowRadius * scale, s.highRadius * scale});
    };
    for (const Placed& prop : PlaceProps(place))
        add(prop.model, prop.at, prop.Scale());
    for (const ZnPlacement& plant : plants)
        add(FileNameToId(plant.file), {plant.position.x, plant.position.y}, plant.scale);
    return GroundWrite(MeadowDescribe(RECT, place.height, TURN * f32(place.sunAngle) / 256, shades));
}

TArray<u8> WriteProps(const Place& place) {
    const std::vector<Placed> props = PlaceProps(place);
    TArray<u8> out;
    MsWrite(out, u32(0x39583392));
    MsWrite(out, u8(17));
    MsChunkWriteTag(MAP_STRIPPED, 0, out);
    MsWrite(out, u16(props.size()));
    for (const Placed& prop : props) {
        MsWrite(out, u16(prop.model - FIR));
        MsWrite(out, prop.Position(place));
        for (u8 value : {u8(0), u8(0), prop.turn, prop.size, u8(0), u8(0)})
            MsWrite(out, value);
    }
    MsChunkWriteTag(MAP_STRIPPED, 4, out);
    MsWrite(out, u16(0));
    MsChunkWriteTag(MAP_STRIPPED, 255, out);
    return out;
}

// The file of each, in the order of their numbers
MapNames NameFiles(u32 first, u32 end) {
    MapNames names;
    for (u32 id = first; id < end; ++id)
        names.push_back(FileIdToName(id).text);
    return names;
}

// What grows by itself: grass and flowers on the green; up to the edge of the map bushes, and saplings that lean with the
// slope; around the green a wood, and lilies on the lake
const MapNames& PlantNames() {
    static const MapNames names = [] {
        MapNames list;
        for (u32 id : {u32(GRASS), u32(FLOWERS), u32(BUSH), u32(SAPLING), u32(OAK), u32(FIR), u32(ROCK), u32(LILY)})
            list.push_back(FileIdToName(id).text);
        return list;
    }();
    return names;
}

TArray<u8> WriteZones(const Place& place) {
    constexpr u32 leans = 0x4, leansALittle = 0x20, floatsAnywhere = 0x40 | 0x200;
    struct Layer {
        f32 radius, density, spread;
        u8 noise;    // 0 none to 3 heavy
        std::vector<std::pair<f32, u32>> models;    // up to which chance, and flags
    };
    constexpr f32 edge = 3000, inner = 1300;      // of the wood, in two halves around the green
    const auto round = [](u32 corners, f32 radius, f32 from = 0.5f) {        // clockwise
        std::vector<Vec2> outline;
        for (u32 i = 0; i < corners; ++i) {
            const f32 angle = -TURN * (f32(i) + from) / f32(corners);
            outline.push_back({radius * std::cos(angle), radius * std::sin(angle)});
        }
        return outline;
    };
    const auto half = [&](f32 side) {
        std::vector<Vec2> outline = {
            {0, -side * edge}, {-side * edge, -side * edge}, {-side * edge, side * edge}, {0, side * edge}};
        for (u32 i = 0; i <= 8; ++i) {
            const f32 angle = TURN / 4 + TURN / 2 * f32(i) / 8;
            outline.push_back({side * inner * std::cos(angle), side * inner * std::sin(angle)});
        }
        return outline;
    };
    const struct { std::vector<Layer> layers; std::vector<std::vector<Vec2>> areas; } kinds[] = {
        {{{8, 1, 0, 1, {{0.8f, 0}, {1, 0}}}}, {round(10, 1500)}},
        {{{18, 0.25f, 0.4f, 2, {{0.6f, 0}, {1, leans}}}}, {round(4, 4200)}},
        {{{110, 0.5f, 0.3f, 0, {{1, 0}}}, {70, 0.9f, 0.35f, 1, {{1, 0}}}, {37, 0.2f, 0.4f, 2, {{1, leansALittle}}}},
         {half(1), half(-1)}},
        {{{12, 0.5f, 0.4f, 3, {{1, floatsAnywhere}}}}, {round(4, 4200)}}};
    TArray<u8> out;
    const auto part = [&](u32 variant, u8 tag, auto write) { MsChunkWrite(variant, tag, out, write); };
    MsWrite(out, u32(0x59220320));
    MsWrite(out, u8(10));
    part(MAP_STRIPPED, 1, [&] {
        MsWrite(out, u32(std::size(kinds)));
        for (const auto& kind : kinds) {
            const auto all = [&](auto value) {
                for (const Layer& layer : kind.layers)
                    MsWrite(out, value(layer));
            };
            size_t models = 0;
            for (const Layer& layer : kind.layers)
                models += layer.models.size();
            MsWrite(out, u32(&kind - kinds + 1));
            MsWrite(out, char16_t(0));
            MsWrite(out, u32(kind.layers.size()));
            MsWrite(out, u32(models));
            all([](const Layer&) { return u32(0); });           // narrow fade bands
            all([](const Layer& layer) { return layer.radius; });
            all([](const Layer& layer) { return layer.radius; });             // kept free of smaller plants
            all([](const Layer& layer) { return layer.density; });
            all([](const Layer& layer) { return layer.spread; });
            all([](const Layer& layer) { return layer.noise; });
            all([](const Layer& layer) { return u32(layer.models.size()); });
            for (const Layer& layer : kind.layers)
                for (const auto& [chance, flags] : layer.models)
                    MsWrite(out, chance);
            for (const Layer& layer : kind.layers)
                for (const auto& [chance, flags] : layer.models)
                    MsWrite(out, flags);
        }
    });
    part(MAP_BLOATED, 2, [&] { MsWrite(out, u8(0)); });         // ground cover is found by its definition
    part(MAP_STRIPPED, 3, [&] {
        u32 count = 0;
        for (const auto& kind : kinds)
            count += u32(kind.areas.size());
        MsWrite(out, count);
        for (const auto& kind : kinds)
            for (const std::vector<Vec2>& outline : kind.areas) {
                constexpr f32 steps = 65'536 / 50'000.f, lowest = -25'000;
                MsWrite(out, u32(&kind - kinds + 1));
                MsWrite(out, u8((&kind - kinds + 1) * 37));
                MsWrite(out, u16(MathRoundU((place.water - lowest) * steps)));
                MsWrite(out, u32(outline.size()));
                for (const Vec2& corner : outline)
                    MsWrite(out, corner);
            }
    });
    part(MAP_BLOATED, 255, [] {});
    return out;
}

// What stands and grows on a place, its terrain and where one can walk there, by MapVariant
struct Land { TArray<u8> props[3], zones[3], terrain[3], paths[3]; };
Land MakeLand(const Place& place) {
    Land land;
    MsProgress progress;
    const MapNames models = NameFiles(FIR, MODELS_END);
    bool isComplete = true;
    const auto readOutlines = [](const char16_t* model, ModelCollisionData& out) {
        if (FileNameToId(model) == BRIDGE)        // the others are outlined on the map itself
            out.points = OutlineBridge();
        return true;
    };
    land.props[MAP_STRIPPED] = WriteProps(place);
    if (!PropsBloat(land.props[MAP_STRIPPED], models, progress, land.props[MAP_BLOATED], isComplete, readOutlines))
        FATAL("The practice props are unsound");
    land.zones[MAP_STRIPPED] = WriteZones(place);
    if (!ZnBloat(RECT, land.zones[MAP_STRIPPED], land.zones[MAP_BLOATED]))
        FATAL("The practice plants are unsound");

    MapRecord map;
    map.params = {RECT, MAP_FLAGS};
    map.props = PropsImport(RECT, land.props[MAP_BLOATED], models, true);
    map.zones = ZnImport(RECT, land.zones[MAP_BLOATED], PlantNames());
    for (const std::u16string& name : PlantNames())             // there is no archive yet
        if (const u32 model = FileNameToId(name.c_str()); model == FIR || model == OAK)
            map.zones->singles[name].blockingRadius = BODIES[model - FIR].radius;
        else
            map.zones->singles[name];
    map.collision = std::make_unique<Collision>(OutlineProps(place));
    std::vector<ZnPlacement> plants;              // which stand on the ground, and throw their shadows on it
    for (u32 pass = 0; pass < 2; ++pass) {
        land.terrain[MAP_STRIPPED] = WriteGround(place, plants);
        land.terrain[MAP_BLOATED].Clear();
        if (!TrnDataBloat(RECT, land.terrain[MAP_STRIPPED], progress, land.terrain[MAP_BLOATED]))
            FATAL("The practice ground is unsound");
        map.terrain = TrnImport(RECT, MAP_FLAGS, land.terrain[MAP_BLOATED], MeadowTextureNames(), progress);
        plants.clear();
        ZnCollectInstances(*map.zones, *map.terrain, 2, false, plants);
    }
    const auto bloatPaths = [&](u32 checksum) {
        land.paths[MAP_STRIPPED] = GroundWritePaths({{0, 0}}, checksum);
        land.paths[MAP_BLOATED].Clear();
        if (!PathBloat(map, land.paths[MAP_STRIPPED], progress, land.paths[MAP_BLOATED]))
            FATAL("The practice paths are unsound");
    };
    bloatPaths(0);
    bloatPaths(GroundPathChecksum(land.paths[MAP_BLOATED]));
    return land;
}

const Land& LandOf(const Place& place) {
    static std::map<std::tuple<Scene, MeadowForm*, f32>, Land> lands;
    const auto [at, isNew] = lands.try_emplace({place.scene, place.height, place.water});
    if (isNew)
        at->second = MakeLand(place);
    return at->second;
}

TArray<u8> WriteHeader() {
    TArray<u8> out;
    MsWrite(out, u32(0x39871124));
    MsWrite(out, u32(3));
    return out;
}

bool HasLake(const Place& place) { return place.height == MeadowLandingHeight; }

TArray<u8> WriteParams(const Place& place) {
    TArray<u8> out;
    MsWrite(out, u32(0x5943EEEF));
    MsWrite(out, u8(2));
    MsWrite(out, RECT);
    MsWrite(out, MAP_FLAGS | (HasLake(place) ? u32(MAP_FLAG_SHINE) : 0));
    for (u32 word : {0x507261u, 0x637469u, 0x6365u, 1u})
        MsWrite(out, word);
    return out;
}

TArray<u8> WriteSight(u32 variant, const Place& place) {
    TArray<u8> shipped, out;
    MsWrite(shipped, u32(0x53474854));
    MsWrite(shipped, u32(2));
    MsChunkWriteTag(MAP_STRIPPED, 255, shipped);
    if (variant == MAP_STRIPPED)
        return shipped;
    const MapNames names = NameFiles(FIR, MODELS_END);
    std::vector<PropSummary> things;
    for (const Placed& prop : PlaceProps(place))
        things.push_back({names[prop.model - FIR].c_str(), prop.Position(place), prop.Forward(), {0, 0, -1},
                          prop.Scale(), u32(-1), 0});
    bool isComplete = true;
    const auto readSolids = [](const char16_t* model, ModelCollisionShapes& solids) {
        if (const u32 id = FileNameToId(model); id < SOLIDS_END)
            solids = ListSolids(id);
        return true;
    };
    if (!StBloat(RECT, shipped, things, out, isComplete, readSolids))
        FATAL("What stands on the practice map is unsound");
    return out;
}

// Row 0 of each table is for everywhere. For an environment around a point it means that this part is as everywhere,
// and the rows behind it are such a one's own.
TArray<u8> WriteEnvironment(const Place& place) {
    enum File : u16 { SKY_FILE, HIGH_CLOUDS_FILE, SUN_FILE, CLOUDS_FILE, WATER_FILE };
    TArray<u8> out;
    MsWrite(out, u32(0x92991030));
    MsWrite(out, u16(16));
    MsWrite(out, u16(1));
    const auto bytes = [&](std::initializer_list<u32> values) {
        for (u32 value : values)
            MsWrite(out, u8(value));
    };
    const auto color = [&](u32 rgb) { bytes({rgb, rgb >> 8, rgb >> 16}); };
    const auto table = [&](u8 tag, auto row) {
        MsWrite(out, tag);
        MsWrite(out, u16(1));
        row();
    };
    const auto tableWithMist = [&](u8 tag, auto row) {
        MsWrite(out, tag);
        MsWrite(out, u16(place.hasMist ? 2 : 1));
        row(false);
        if (place.hasMist)
            row(true);
    };
    table(0, [&] {
        bytes({200, 0});
        MsWrite(out, u32(2200));
        bytes({34, 128});
        MsWrite(out, u16(CLOUDS_FILE));
    });
    table(1, [&] {
        bytes({10, 255, 0});
        color(0xFFFFFF);
    });
    tableWithMist(2, [&](bool isMist) {
        color(isMist ? 0xA8B0A4 : place.fogColor);
        MsWrite(out, u32(isMist ? 100 : 900));
        MsWrite(out, u32(isMist ? 2200 : 5500));
        MsWrite(out, s32(-1000));
        MsWrite(out, s32(-1000));
    });
    table(3, [&] {
        color(0x8C98B0);
        bytes({200});
        color(place.sunColor);
        bytes({210});
    });
    table(4, [&] { MsWrite(out, NO_FILE); });
    table(5, [&] {
        bytes({240});
        for (u16 file : {u16(SKY_FILE), u16(HIGH_CLOUDS_FILE), NO_FILE, u16(SUN_FILE)})
            MsWrite(out, file);
        bytes({place.hazeHeight});
        for (u16 speed : {33'500, 32'768})
            MsWrite(out, speed);
        bytes({60, 0});
    });
    tableWithMist(6, [&](bool isMist) {
        bytes({1});
        MsWrite(out, u32(7));
        MsWrite(out, -place.water);
        const f32 moving = place.isStill ? 0 : 1;
        const f32 scale = isMist ? 1.6f : 1;
        for (f32 value : {1.f, place.isStill ? 6.f : scale, moving, 1.f, scale, 1.f, 0.5f * moving, 0.6f, 0.4f})
            MsWrite(out, value);
        for (u32 argb : {0xE0C0D8E8u, isMist ? 0xA0486058u : 0x80486878u})
            MsWrite(out, place.water == NO_WATER ? 0 : argb);
        MsWrite(out, WATER_FILE);
        MsWrite(out, NO_FILE);
    });
    tableWithMist(7, [&](bool isMist) { isMist ? bytes({236, 0, 100, 110}) : bytes({20, 0, 60, 40}); });
    MsWrite(out, u8(8));
    for (u32 i = 0; i < 8; ++i)
        MsWrite(out, u16(0));
    bytes({place.sunAngle});
    MsWrite(out, u8(9));
    MsWrite(out, u16(place.hasMist));
    if (place.hasMist) {
        constexpr u32 inner = 200, outer = 500;
        for (u16 row : {0, 0, 1, 0, 0, 0, 1, 1})
            MsWrite(out, row);
        MsWrite(out, Vec2i{s32(LANDING_ISLET.x), s32(LANDING_ISLET.y)});
        MsWrite(out, inner);
        MsWrite(out, outer);
    }
    MsWrite(out, u8(11));
    MsWrite(out, u16(0));
    MsWrite(out, u8(255));
    return out;
}

// Surf around the lake and its islet, or around the flooded green. It comes in from the left of its line.
TArray<u8> WriteShore(const Place& place) {
    constexpr u32 closed = 1, points = 40;
    std::vector<std::vector<Vec2>> lines;
    if (HasLake(place)) {
        lines = {TraceWater(place.height, LAKE_MIDDLE, place.water, false),
                 TraceWater(place.height, LANDING_ISLET, place.water, true)};
        std::ranges::reverse(lines[1]);
    } else {
        std::vector<Vec2>& line = lines.emplace_back();
        for (u32 i = 0; i < points; ++i) {
            const f32 angle = TURN * f32(i) / points;
            line.push_back({330 * std::cos(angle), 330 * std::sin(angle)});
        }
    }
    TArray<u8> out;
    for (u32 value : {0x53484F52u, 3u, u32(lines.size())})
        MsWrite(out, value);
    for (const std::vector<Vec2>& line : lines) {
        MsWrite(out, closed);
        for (f32 value : {0.f, 1.f, 0.12f})       // height, opacity, frequency
            MsWrite(out, value);
        MsWrite(out, u32(line.size()));
        for (const Vec2& at : line)
            MsWrite(out, at);
        MsWrite(out, u32(0));
    }
    MsChunkWriteTag(MAP_BLOATED, 255, out);
    return out;
}

// What the lamps throw on the ground and on what stands near them
TArray<u8> WriteLights(const Place& place) {
    constexpr u32 fadesFrom = 0, endsAt = 360;
    constexpr u8 brightness = 147;                // (147 - 128) * 15/64
    TArray<u8> lights, out;
    u16 count = 0;
    for (const Placed& prop : PlaceProps(place)) {
        if (prop.model != LAMP)
            continue;
        const Vec3 at = prop.Position(place);
        for (f32 value : {at.x, at.y, at.z - LAMP_HEIGHT})
            MsWrite(lights, s32(value));
        for (u32 value : {fadesFrom, endsAt})
            MsWrite(lights, value);
        MsWrite(lights, std::array<u8, 4>{0x58, 0xA0, 0xFF, brightness});     // blue, green, red
        ++count;
    }
    MsWrite(out, u32(0x4554494C));
    MsWrite(out, u8(2));
    MsWrite(out, count);
    out.AddMany(lights.Data(), lights.Count());
    return out;
}

// Two crossing planes inside the great hall: what lies behind them isn't drawn.
TArray<u8> WriteOccluders(const Place& place) {
    constexpr f32 foot = HALL_FORM.walls * 0.9f, head = HALL_FORM.roof * 0.45f, height = HALL_FORM.eaves + 60;
    const f32 ground = place.height(GREAT_HALL_PLACE);
    const bool hasHall = place.scene == Scene::Hall;
    TArray<u8> out;
    MsWrite(out, u32(0x46554342));
    MsWrite(out, u32(1));
    MsWrite(out, u8(0));
    MsWrite(out, u16(hasHall ? 2 : 0));
    for (u32 i = 0; i < 2 && hasHall; ++i) {
        const Vec2 along = i ? Vec2{0, 1} : Vec2{1, 0};
        MsWrite(out, u8(4));
        MsWrite(out, u32(0));
        for (const auto& [away, up] : {std::pair{-foot, 0.f}, {-head, height}, {head, height}, {foot, 0.f}}) {
            const Vec2 at = GREAT_HALL_PLACE + along * away;
            MsWrite(out, Vec3{at.x, at.y, ground - up});
        }
    }
    MsWrite(out, u8(255));
    return out;
}

// Everywhere the second file and, as music, the first; on a lake's shore the third
TArray<u8> WriteSound(const Place& place) {
    constexpr u16 NOTHING = 0xFFFF;
    TArray<u8> out;
    MsWrite(out, u32(0x6D736E64));
    MsWrite(out, u32(2));
    MsWrite(out, u8(0));
    MsWrite(out, u16(1));
    MsWrite(out, u16(0));
    MsWrite(out, u8(1));
    MsWrite(out, u16(HasLake(place)));
    if (HasLake(place)) {
        MsWrite(out, u16(2));
        MsWrite(out, NOTHING);
        MsWrite(out, Vec2i{s32(LANDING_BRIDGE.x) - 1800, s32(LANDING_BRIDGE.y)});
        for (u32 radius : {1900, 2400, 2000})         // heard in full, at all, and of music in between
            MsWrite(out, radius);
    }
    return out;
}

// What wet ground and metal mirror: the sky with the sunset in the west, over dark land
TArray<u8> WriteSurroundings(const Place& place) {
    constexpr u32 side = 64, isForFigures = 1;
    const Vec3 sun = {-std::cos(TURN * f32(place.sunAngle) / 256), 0, -std::sin(TURN * f32(place.sunAngle) / 256)};
    const ArtFile cube = ArtComputeCube(side, [&](const Vec3& direction) {
        const f32 up = -direction.z, glow = std::max(Vec3Dot(direction, sun), 0.f);
        const ArtColor sky = ArtMix(ArtRgb(place.fogColor), ArtRgb(place.sky.zenith), std::clamp(up * 1.4f, 0.f, 1.f));
        return up < 0 ? ArtMix(ArtRgb(place.fogColor), ArtRgb(0x202418), std::min(0.4f - up * 4, 1.f))
                      : ArtMix(sky, ArtRgb(place.sunColor), std::pow(glow, 12.f));
    });
    TArray<u8> out;
    MsWrite(out, u32(0x45425543));
    MsWrite(out, u32(2));
    MsChunkWriteTag(MAP_STRIPPED, 0, out);
    MsWrite(out, u16(1));
    MsWrite(out, u32(cube.size()));
    MsWrite(out, Vec3{0, 0, place.height({0, 0})});
    MsWrite(out, isForFigures);
    out.AddMany(cube.data(), u32(cube.size()));
    MsChunkWriteTag(MAP_STRIPPED, 255, out);
    return out;
}

constexpr u32 PATH = 8;                           // the type of the chunk
constexpr u32 ChunkOf(u32 type, u32 variant) { return type | variant << 28; }

std::vector<u8> WriteMap(u32 variant, const Place& place) {
    constexpr u32 header = 0, TERRAIN = 2, zones = 3, props = 4, WATER = 6, environment = 9, parameters = 12,
                  collision = 14, lights = 15, shore = 16, sight = 17, sound = 18, surroundings = 19, occluders = 21,
                  files = 0x01000000;
    const Land& land = LandOf(place);
    const HandlePtr<HRiff> riff(RiffCreate(3));
    const auto add = [&](u32 type, const TArray<u8>& body) {
        const u32 id = ChunkOf(type, variant);
        RiffBeginChunkWrite(riff.get(), id).AddMany(body.Data(), body.Count());
        RiffEndChunkWrite(riff.get(), id);
    };
    const auto addNames = [&](u32 type, const MapNames& names) {
        TArray<u8> list;
        MapPathWrite(names, list);
        add(type | files, list);
    };
    const auto addFiles = [&](u32 type, u32 first, u32 end) { addNames(type, NameFiles(first, end)); };
    add(header, WriteHeader());
    add(parameters, WriteParams(place));
    add(props, land.props[variant]);
    addFiles(props, FIR, MODELS_END);
    add(zones, land.zones[variant]);
    addNames(zones, PlantNames());
    add(collision, WriteCollision(OutlineProps(place)));
    add(TERRAIN, land.terrain[variant]);
    MapNames textures = MeadowTextureNames();
    if (HasLake(place))
        textures.insert(textures.begin(), FileIdToName(RIPPLES).text);
    addNames(TERRAIN, textures);
    if (place.isStill)
        addFiles(WATER, FIRST_WAVE, FIRST_WAVE + WAVES);
    add(PATH, land.paths[variant]);
    add(environment, WriteEnvironment(place));
    MapNames pictures = NameFiles(SKY_PICTURE, PROP_PICTURE);
    pictures[0] = FileIdToName(place.sky.file).text;
    pictures.push_back(FileIdToName(WATER_PICTURE).text);
    addNames(environment, pictures);
    add(lights, WriteLights(place));
    add(occluders, WriteOccluders(place));
    if (place.water != NO_WATER) {
        add(shore, WriteShore(place));
        addFiles(shore, FOAM_PICTURE, FOAM_PICTURE + 1);
    }
    if (HasLake(place))
        add(surroundings, WriteSurroundings(place));
    add(sight, WriteSight(variant, place));
    add(sound, WriteSound(place));
    const bool isHall = place.scene == Scene::Hall;
    addNames(sound, {FileIdToName(isHall ? MUSIC_HALL : MUSIC_MEADOW).text,
                     FileIdToName(isHall ? SOUND_HALL : SOUND_MEADOW).text, FileIdToName(SOUND_SURF).text});
    TArray<u8> out;
    RiffWrite(riff.get(), out);
    return {out.Data(), out.Data() + out.Count()};
}

} // namespace

PathPtr WorldReadPaths(std::span<const u8> map) {
    if (map.empty() || !RiffGetVersion(u32(map.size()), map.data()))
        return nullptr;
    const HandlePtr<HRiff> riff(RiffOpen(0, u32(map.size()), map.data()));
    constexpr u32 id = ChunkOf(PATH, MAP_BLOATED);
    u32 size;
    const u8* paths = RiffLockChunk(riff.get(), id, &size);
    if (!paths)
        return nullptr;
    MsProgress unseen;
    PathPtr context = PathImport({}, {paths, size}, unseen);
    RiffUnlockChunk(riff.get(), id);
    return context;
}

std::vector<u8> WorldWriteShipped() { return WriteMap(MAP_STRIPPED, GREEN); }
std::vector<u8> WorldWriteFlooded(f32 level, bool isStill) {
    Place place = GREEN;
    place.water = -level;
    place.isStill = isStill;
    return WriteMap(MAP_BLOATED, place);
}

// Light that plays on the water, the same again at opposite edges and after the last picture
void ContentAddWaves(std::vector<ContentFile>& files) {
    constexpr struct {
        f32 across, down, turns;
    } swell[] = {{1, 2, 1}, {-2, 1, 1}, {2, 3, -1}, {3, -2, 2}, {-1, -4, 2}};
    for (u32 i = 0; i < WAVES; ++i)
        files.push_back({{FIRST_WAVE + i}, Draw(64, 64, [=, time = f32(i) / WAVES](f32 u, f32 v) {
            f32 height = 0;
            for (const auto& wave : swell)
                height += std::sin(TURN * (wave.across * u + wave.down * v + wave.turns * time));
            const f32 light = 0.38f + 0.6f / (1 + 4 * height * height);       // bright where it is even
            return ArtColor{light, light, light, 1};
        })});
}

void ContentAddWorld(std::vector<ContentFile>& files) {
    AddPictures(files);
    AddModels(files);
    AddSolids(files);
    AddPlants(files);
    AddBridge(files);
    MeadowAddTextures(files);
    for (const auto& [map, place] : {std::pair{WORLD_MAP, &GREEN}, {TOWN_MAP, &TOWN}, {CAMP_MAP, &CAMP},
                                     {HALL_MAP, &HALL}, {LANDING_MAP, &LANDING}}) {
        files.push_back({{map}, WriteMap(MAP_BLOATED, *place), 1});
        files.push_back({{map}, WriteMap(MAP_STRIPPED, *place)});
    }
}
