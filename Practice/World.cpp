#include "Practice/World.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Random.h"
#include "Base/rtl/Riff.h"
#include "Engine/Map/MapData.h"
#include "Engine/Map/MapPath.h"
#include "Engine/Model/MdlCollide.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Services/MsChunk.h"
#include "Practice/ArtCanvas.h"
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
enum Model : u32 { FIR = 940'041, OAK, ROCK, HUT, WELL, SOLIDS_END, BRIDGE = SOLIDS_END, MODELS_END };
enum Plant : u32 { GRASS = 940'051, FLOWERS, BUSH, SAPLING, PLANTS_END };
constexpr u32 FIRST_WAVE = 940'061, WAVES = 32;   // painted water, for still ponds

// ---- Pictures ----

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
    // Columns: needles, leaves, bark, stone, plaster, roof, and two more
    constexpr u32 colors[8] = {0x35562E, 0x5F7F34, 0x5C4532, 0x8C8A84, 0xD8CDB0, 0x9A5238, 0x4A3A2C, 0x3C6478};
    CRandomLcg random(5);
    files.push_back({{PROP_PICTURE}, Draw(256, 64, [&](f32 u, f32 v) {
        const ArtColor c = ArtRgb(colors[u32(u * 8)]);
        const f32 light = 1.1f - 0.3f * v + 0.25f * (random.NextFloat() - 0.5f);
        return ArtColor{std::min(c.r * light, 1.f), std::min(c.g * light, 1.f), std::min(c.b * light, 1.f), 1};
    })});
}

// ---- Models ----

constexpr f32 FIR_BRANCHES = 175, OAK_BRANCHES = 200;           // how high the lowest ones are
constexpr f32 HUT_EAVES = 98, HUT_TOP = 205, HUT_ROOF = 135;    // the last one from the middle to a corner
enum Column : u32 { NEEDLES, LEAVES, BARK, STONE, PLASTER, ROOF, DARK, WATER };
ShapeSquare Paint(Column column) { return {(f32(column) + 0.1f) / 8, 0, (f32(column) + 0.9f) / 8, 1}; }

void AddModel(std::vector<ContentFile>& files, u32 id, ModelMesh mesh, f32 radius, f32 height,
              std::vector<ModelSurface> surfaces = {}) {
    ModelFile model;
    model.surfaces = std::move(surfaces);
    model.meshes.push_back(std::move(mesh));
    model.materials = {{PROP_PICTURE}};
    model.bones = {{{0, 0, 0}}};
    model.sequences = {{1, 1, {}}};
    model.radius = radius;
    model.height = height;
    files.push_back(ContentModel({id}, model));
}

ShapeRing Ring(f32 height, f32 radius) { return {{0, 0, -height}, radius, radius}; }

void AddModels(std::vector<ContentFile>& files) {
    // Branches begin above who walks under them, and mostly above the camera behind him: it would cut them open.
    ModelMesh fir;
    ShapeAddRound(fir, 0, {Ring(250, 4), Ring(-4, 11)}, Paint(BARK), 8, 0);
    for (u32 i = 0; i < 4; ++i) {
        const f32 low = FIR_BRANCHES + 55 * f32(i), wide = 66 - 13 * f32(i);
        ShapeAddRound(fir, 0, {Ring(low + 95, 1), Ring(low, wide), Ring(low + 7, 3)}, Paint(NEEDLES), 12, 0);
    }
    AddModel(files, FIR, std::move(fir), 70, FIR_BRANCHES + 260);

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
    AddModel(files, OAK, std::move(oak), 110, OAK_BRANCHES + 185);

    ModelMesh rock;
    ShapeAddRound(rock, 0, {{{4, 0, -26}, 18, 14}, {{0, 0, -12}, 34, 26}, {{0, 0, 8}, 38, 30}}, Paint(STONE), 7, 1);
    AddModel(files, ROCK, std::move(rock), 40, 45);

    ModelMesh hut;                                // four corners, so that its sides look along the axes' diagonals
    ShapeAddRound(hut, 0, {Ring(105, 118), Ring(-8, 118)}, Paint(PLASTER), 4, 0);
    ShapeAddRound(hut, 0, {Ring(HUT_TOP, 2), Ring(HUT_EAVES, HUT_ROOF), Ring(92, 110)}, Paint(ROOF), 4, 0);
    ShapeAddRound(hut, 0, {{{60, 60, -72}, 20, 20}, {{60, 60, 4}, 20, 20}}, Paint(DARK), 4, 0);
    ShapeAddRound(hut, 0, {{{-40, 40, -215}, 14, 14}, {{-40, 40, -120}, 14, 14}}, Paint(STONE), 4, 0);
    AddModel(files, HUT, std::move(hut), 150, 215);

    ModelMesh well;
    ShapeAddRound(well, 0, {Ring(20, 26), Ring(34, 26), Ring(34, 36), Ring(-4, 38)}, Paint(STONE), 16, 0);
    ShapeAddRound(well, 0, {Ring(27, 0.1f), Ring(27, 27)}, Paint(WATER), 16, 0);
    for (f32 side : {-1.f, 1.f})
        ShapeAddRound(well, 0, {{{32 * side, 0, -100}, 3, 3}, {{32 * side, 0, -30}, 3, 3}}, Paint(DARK), 6, 0);
    ShapeAddRound(well, 0, {Ring(132, 1), Ring(96, 52), Ring(94, 30)}, Paint(ROOF), 4, 0);
    AddModel(files, WELL, std::move(well), 55, 135);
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
    ModelFile model;
    model.meshes.push_back(std::move(mesh));
    model.materials = {{.texture = picture, .isGroundCover = true}};
    model.bones = {{{0, 0, 0}}};
    model.sequences = {{1, 1, {}}};
    model.radius = width / 2;
    model.height = height;
    model.sways = true;
    files.push_back(ContentModel({id}, model));
}

// A model's collision, of one kind
template <typename Write>
void AddCollision(std::vector<ContentFile>& files, u32 id, MdlChunk kind, u32 count, Write write) {
    constexpr u32 containerVersion = 2;
    const u32 version = kind == MDL_OUTLINES ? 2 : 1;
    const HandlePtr<HRiff> riff(RiffCreate(containerVersion));
    TArray<u8>& chunk = RiffBeginChunkWrite(riff.get(), kind);
    MsWrite(chunk, version);
    MsWrite(chunk, count);
    write(chunk);
    RiffEndChunkWrite(riff.get(), kind);
    TArray<u8> out;
    RiffWrite(riff.get(), out);
    files.push_back({{id}, {out.Data(), out.Data() + out.Count()}, MDL_STREAM_COLLISION});
}

void AddPlants(std::vector<ContentFile>& files) {
    AddGroundCover(files, GRASS, GRASS_PICTURE, 44, 26);
    AddGroundCover(files, FLOWERS, FLOWER_PICTURE, 40, 30);
    const auto add = [&](u32 id, ModelMesh mesh, f32 radius, f32 height) {
        AddModel(files, id, std::move(mesh), radius, height);
        AddCollision(files, id, MDL_BOUNDS, 1, [&](TArray<u8>& out) {        // zones ask how large a plant is
            constexpr u32 whole = 0;
            MsWrite(out, whole);
            MsWrite(out, Vec3{height, radius, height});
        });
    };
    ModelMesh bush, sapling;
    for (const Vec3& at : {Vec3{0, 0, -14}, {10, 6, -10}, {-9, 7, -9}, {2, -11, -9}})
        ShapeAddRound(bush, 0, {{at + Vec3{0, 0, -2}, 11, 11}, {at + Vec3{0, 0, 2}, 11, 11}}, Paint(LEAVES), 9, 3);
    ShapeAddRound(sapling, 0, {Ring(24, 1.5f), Ring(-4, 2)}, Paint(BARK), 6, 0);
    for (f32 low : {16.f, 42.f})
        ShapeAddRound(sapling, 0, {Ring(low + 48, 0.5f), Ring(low, 21 - low / 6), Ring(low + 3, 2)}, Paint(NEEDLES), 9,
                      0);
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
            mesh.vertices.push_back({arch.corners.back(), 0, {0, 0, -1}, {0.3f, 0.5f + at.x / 400}});
        }
    for (u16 first : {0, 2, 4})
        for (u16 corner : {0, 1, 2, 2, 1, 3})
            arch.indices.push_back(u16(first + corner));
    mesh.indices = arch.indices;
    for (const Vec3& at : arch.corners)           // posts, down into the water
        ShapeAddRound(mesh, 0, {{at + Vec3{0, 0, -32}, 3, 3}, {{at.x, at.y, 60}, 4, 4}}, Paint(DARK), 6, 0);
    AddModel(files, BRIDGE, std::move(mesh), length, BRIDGE_HEIGHT + 32, {arch});

    const std::vector<ModelCollisionPoint> points = OutlineBridge();
    AddCollision(files, BRIDGE, MDL_OUTLINES, u32(points.size()), [&](TArray<u8>& out) {
        for (const ModelCollisionPoint& point : points)
            MsWrite(out, point);
    });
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

std::vector<Placed> PlaceProps(const Place& place) {
    std::vector<Placed> props = {
        {WELL, {0, 180}, 10, 128},     {HUT, WORLD_HUTS[0], 20, 140}, {HUT, WORLD_HUTS[1], 230, 128},
        {HUT, WORLD_HUTS[2], 128, 150}, {OAK, {-430, 180}, 0, 128},   {OAK, {640, 180}, 70, 150},
        {ROCK, {180, -60}, 40, 128},   {ROCK, {235, -20}, 90, 80},  {ROCK, {-700, -380}, 0, 190}};
    CRandomLcg random(21);
    while (props.size() < 190) {                  // a wood around the green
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
    if (place.height == MeadowLandingHeight) {
        std::erase_if(props, [&](const Placed& prop) { return place.height(prop.at) > place.water; });
        props.push_back({BRIDGE, LANDING_BRIDGE, 0, 128});
    }
    return props;
}

// By model: what nobody walks through, with room for the walker, and what throws its shadow
const struct Body { u32 corners; f32 radius; std::vector<MeadowShade> shades; } BODIES[] = {
    {6, 26, {{{}, 0, FIR_BRANCHES, 9, 6}, {{}, FIR_BRANCHES, FIR_BRANCHES + 250, 62, 4}}},
    {6, 34, {{{}, 0, OAK_BRANCHES, 16, 10}, {{}, OAK_BRANCHES, OAK_BRANCHES + 65, 70, 108},
             {{}, OAK_BRANCHES + 65, OAK_BRANCHES + 165, 108, 35}}},
    {7, 48, {{{}, 0, 36, 34, 14}}},
    {4, 204, {{{}, 0, HUT_EAVES, 95, 95}, {{}, HUT_EAVES, HUT_TOP, 110, 2}}},
    {8, 52, {{{}, 0, 34, 37, 36}, {{}, 96, 132, 42, 2}}}};

// What stops a camera: houses, and as much around them as lies between the eye and the corners of its picture, or these
// would cut them open. Nobody may walk there, as nothing stops a camera that looks at somebody inside. Trees don't stop
// it: they fade when they are in its way.
ModelCollisionShapes ListSolids(u32 model) {
    constexpr u32 sides = 4;
    constexpr f32 around = 45;
    ModelCollisionShapes solids;
    if (model != HUT)
        return solids;
    const f32 wide = HUT_ROOF * std::cos(TURN / 8), slope = wide / (HUT_TOP - HUT_EAVES);
    const f32 length = std::hypot(1.0f, slope);
    solids.flags = {SIGHT_CAMERA | SIGHT_SOUND};
    solids.planes = {{{0, 0, 1}, 0}};
    for (u32 side = 0; side < sides; ++side) {
        const f32 angle = TURN * (f32(side) + 0.5f) / sides, x = std::cos(angle), y = std::sin(angle);
        solids.planes.push_back({{x, y, 0}, -wide - around});
        solids.planes.push_back({Vec3{x, y, -slope} * (1 / length), -(wide + slope * HUT_EAVES) / length - around});
    }
    solids.planeCounts = {u32(solids.planes.size())};
    return solids;
}

void AddSolids(std::vector<ContentFile>& files) {
    constexpr u32 stopsAll = 0;
    for (u32 model = FIR; model < SOLIDS_END; ++model) {
        const ModelCollisionShapes solids = ListSolids(model);
        AddCollision(files, model, MDL_SHAPES, u32(solids.flags.size()), [&](TArray<u8>& out) {
            auto plane = solids.planes.begin();
            for (u32 count : solids.planeCounts) {
                MsWrite(out, stopsAll);
                MsWrite(out, count);
                for (; count > 0; --count)
                    MsWrite(out, *plane++);
            }
        });
    }
}

Collision OutlineProps(const Place& place) {
    constexpr f32 edge = WORLD_EDGE;
    Collision collision = {{{{{edge, edge}, 0}, {{edge, -edge}, 0}, {{-edge, -edge}, 0}, {{-edge, edge}, 0},
                             {{edge, edge}, 0}}}};
    for (const Placed& prop : PlaceProps(place)) {
        if (prop.model == BRIDGE)
            continue;
        const auto& body = BODIES[prop.model - FIR];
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

TArray<u8> WriteGround(const Place& place) {
    std::vector<MeadowShade> shades;
    for (const Placed& prop : PlaceProps(place))
        if (prop.model != BRIDGE)
            for (const MeadowShade& s : BODIES[prop.model - FIR].shades) {
                const f32 scale = prop.Scale();
                shades.push_back({prop.at, s.low * scale, s.high * scale, s.lowRadius * scale, s.highRadius * scale});
            }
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

// What stands on a place, its terrain and where one can walk there, by MapVariant
struct Land { TArray<u8> props[3], terrain[3], paths[3]; };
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
    land.terrain[MAP_STRIPPED] = WriteGround(place);
    if (!TrnDataBloat(RECT, land.terrain[MAP_STRIPPED], progress, land.terrain[MAP_BLOATED]))
        FATAL("The practice ground is unsound");

    MapRecord map;
    map.params = {RECT, MAP_FLAGS};
    map.props = PropsImport(RECT, land.props[MAP_BLOATED], models, true);
    map.zones = ZnCreate(RECT);
    map.collision = std::make_unique<Collision>(OutlineProps(place));
    map.terrain = TrnImport(RECT, MAP_FLAGS, land.terrain[MAP_BLOATED], {}, progress);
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
    static std::map<std::pair<Scene, MeadowForm*>, Land> lands;
    const auto [at, isNew] = lands.try_emplace({place.scene, place.height});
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

TArray<u8> WriteParams() {
    TArray<u8> out;
    MsWrite(out, u32(0x5943EEEF));
    MsWrite(out, u8(2));
    MsWrite(out, RECT);
    MsWrite(out, MAP_FLAGS);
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

// Grass and flowers on the green, and up to the edge of the map bushes, and saplings that lean with the slope
TArray<u8> WriteZones(u32 variant, const Place& place) {
    const bool isShipped = variant == MAP_STRIPPED;
    constexpr u32 meadow = 1, wood = 2, MODELS[] = {2, 2}, leans = 0x4;
    TArray<u8> out;
    MsWrite(out, u32(0x59220320));
    isShipped ? MsWrite(out, u8(10)) : MsWrite(out, u32(10));
    const auto part = [&](u32 form, u8 tag, auto write) { MsChunkWrite(form, tag, out, write); };
    part(variant, 1, [&] {
        MsWrite(out, u32(2));
        const auto layer = [&](u32 id, u32 models, f32 radius, f32 density, f32 spread, u8 noise) {
            MsWrite(out, id);
            if (isShipped)
                MsWrite(out, char16_t(0));
            for (u32 value : {1u, models, 0u})    // layers, models, narrow fade band
                MsWrite(out, value);
            for (f32 value : {radius, radius, density, spread})
                MsWrite(out, value);
            MsWrite(out, noise);
            MsWrite(out, models);
        };
        layer(meadow, MODELS[0], 8, 1, 0, 1);
        for (f32 weight : {0.8f, 1.f})
            MsWrite(out, weight);
        for (u32 i = 0; i < 2; ++i)
            MsWrite(out, u32(0));
        layer(wood, MODELS[1], 18, 0.25f, 0.4f, 2);
        for (f32 weight : {0.6f, 1.f})
            MsWrite(out, weight);
        for (u32 flags : {0u, leans})
            MsWrite(out, flags);
    });
    part(MAP_BLOATED, 2, [&] { MsWrite(out, u8(0)); });         // ground cover is found by its definition
    part(variant, 3, [&] {
        MsWrite(out, u32(2));
        const auto zone = [&](u32 definition, u32 corners, f32 radius) {
            MsWrite(out, definition);
            MsWrite(out, u8(definition * 37));
            constexpr f32 steps = 65'536 / 50'000.f, lowest = -25'000;
            isShipped ? MsWrite(out, u16(MathRoundU((place.water - lowest) * steps))) : MsWrite(out, place.water);
            MsWrite(out, corners);
            for (u32 i = 0; i < corners; ++i) {
                const f32 angle = -TURN * (f32(i) + 0.5f) / f32(corners);     // clockwise
                MsWrite(out, Vec2{radius * std::cos(angle), radius * std::sin(angle)});
            }
            if (!isShipped)
                for (u32 value : {0xFFFFFFFFu, 0u, 0u, 0u, 0u})
                    MsWrite(out, value);
        };
        zone(meadow, 10, 1500);
        zone(wood, 4, 4200);
    });
    if (!isShipped)
        part(variant, 4, [] {});
    part(MAP_BLOATED, 255, [] {});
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

// Surf around the green
TArray<u8> WriteShore() {
    constexpr u32 closed = 1, points = 40;
    TArray<u8> out;
    for (u32 value : {0x53484F52u, 3u, 1u, closed})
        MsWrite(out, value);
    for (f32 value : {0.f, 1.f, 0.12f})           // height, opacity, frequency
        MsWrite(out, value);
    MsWrite(out, points);
    for (u32 i = 0; i < points; ++i) {
        const f32 angle = TURN * f32(i) / points;
        MsWrite(out, Vec2{330 * std::cos(angle), 330 * std::sin(angle)});
    }
    MsWrite(out, u32(0));
    MsChunkWriteTag(MAP_BLOATED, 255, out);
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
    const bool hasLake = place.height == MeadowLandingHeight;
    MsWrite(out, u16(hasLake));
    if (hasLake) {
        MsWrite(out, u16(2));
        MsWrite(out, NOTHING);
        MsWrite(out, Vec2i{s32(LANDING_BRIDGE.x) - 1800, s32(LANDING_BRIDGE.y)});
        for (u32 radius : {1900, 2400, 2000})         // heard in full, at all, and of music in between
            MsWrite(out, radius);
    }
    return out;
}

constexpr u32 PATH = 8;                           // the type of the chunk
constexpr u32 ChunkOf(u32 type, u32 variant) { return type | variant << 28; }

std::vector<u8> WriteMap(u32 variant, const Place& place) {
    constexpr u32 header = 0, TERRAIN = 2, zones = 3, props = 4, WATER = 6, environment = 9, parameters = 12,
        collision = 14, shore = 16, sight = 17, sound = 18, files = 0x01000000;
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
    add(parameters, WriteParams());
    add(props, land.props[variant]);
    addFiles(props, FIR, MODELS_END);
    add(zones, WriteZones(variant, place));
    addFiles(zones, GRASS, PLANTS_END);
    add(collision, WriteCollision(OutlineProps(place)));
    add(TERRAIN, land.terrain[variant]);
    addNames(TERRAIN, MeadowTextureNames());
    if (place.isStill)
        addFiles(WATER, FIRST_WAVE, FIRST_WAVE + WAVES);
    add(PATH, land.paths[variant]);
    add(environment, WriteEnvironment(place));
    MapNames pictures = NameFiles(SKY_PICTURE, PROP_PICTURE);
    pictures[0] = FileIdToName(place.sky.file).text;
    pictures.push_back(FileIdToName(WATER_PICTURE).text);
    addNames(environment, pictures);
    if (place.height == MeadowHeight && place.water != NO_WATER) {
        add(shore, WriteShore());
        addFiles(shore, FOAM_PICTURE, FOAM_PICTURE + 1);
    }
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
