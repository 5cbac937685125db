#include "Practice/WorldModels.h"
#include "Base/rtl/Random.h"
#include "Base/rtl/Riff.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Services/MsChunk.h"
#include "Practice/ContentShipped.h"
#include "Practice/Shape.h"
#include "Practice/World.h"
#include "Practice/WorldPictures.h"

namespace {

constexpr f32 FIR_BRANCHES = 175, OAK_BRANCHES = 200;           // how high the lowest ones are
constexpr f32 LAMP_GLOW = 40;
constexpr f32 CROWNS[] = {66, 110};               // the radius of a fir's and of an oak's

const WorldObstacle BODIES[MODELS_END - FIR] = {
    {6, 26, {{{}, 0, FIR_BRANCHES, 9, 6}, {{}, FIR_BRANCHES, FIR_BRANCHES + 250, 62, 4}}},
    {6, 34, {{{}, 0, OAK_BRANCHES, 16, 10}, {{}, OAK_BRANCHES, OAK_BRANCHES + 65, 70, 108},
             {{}, OAK_BRANCHES + 65, OAK_BRANCHES + 165, 108, 35}}},
    {7, 48, {{{}, 0, 36, 34, 14}}},
    {4, 204, {{{}, 0, HUT_FORM.eaves, 95, 95}, {{}, HUT_FORM.eaves, HUT_FORM.top, 110, 2}}},
    {8, 52, {{{}, 0, 34, 37, 36}, {{}, 96, 132, 42, 2}}},
    {8, 345, {{{}, 0, HALL_FORM.eaves, 245, 245}, {{}, HALL_FORM.eaves, HALL_FORM.top, 280, 2}}},
    {},                                           // the bridge, which has outlines of its own
    {6, 16, {{{}, 0, LAMP_HEIGHT + 15, 4, 9}}}};

ShapeSquare Paint(WorldColumn column) {
    return {(f32(column) + 0.1f) / WORLD_COLUMNS, 0, (f32(column) + 0.9f) / WORLD_COLUMNS, 1};
}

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
    if (id == FIR || id == OAK)
        model.trunkRadius = BODIES[id - FIR].radius;
    model.surfaces = std::move(surfaces);
    model.meshes.push_back(std::move(mesh));
    model.materials = {{PROP_IMAGE}};
    files.push_back(ContentMakeModel({id}, model));
}

ShapeRing Ring(f32 height, f32 radius) { return {{0, 0, -height}, radius, radius}; }

// Two upright pictures that cross each other
void AddCrossed(ModelMesh& mesh, f32 width, f32 low, f32 high) {
    for (const Vec2& way : {Vec2{1, 0}, Vec2{0.3f, 0.95f}}) {
        const u16 first = u16(mesh.vertices.size());
        for (f32 side : {-0.5f, 0.5f})
            for (f32 up : {0.f, 1.f})
                mesh.vertices.push_back({{way.x * side * width, way.y * side * width, -std::lerp(low, high, up)}, 0,
                                         {0, 0, -1}, {side + 0.5f, 1 - up}});
        for (u16 corner : {0, 1, 2, 2, 1, 3})
            mesh.indices.push_back(u16(first + corner));
    }
}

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

    const auto build = [](const WorldHouse& form) {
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

    ModelFile lamp = Still(LAMP_GLOW, LAMP_HEIGHT + LAMP_GLOW);
    lamp.materials = {{PROP_IMAGE},
                      {.texture = PROP_IMAGE, .isLit = false},
                      {.texture = GLOW, .isLit = false, .isForParticles = true}};
    lamp.pictureFrom = 1500;
    lamp.meshes.resize(3);
    ShapeAddRound(lamp.meshes[0], 0, {Ring(LAMP_HEIGHT - 8, 2.2f), Ring(-8, 4)}, Paint(DARK), 6, 0);
    ShapeAddRound(lamp.meshes[0], 0, {Ring(LAMP_HEIGHT + 18, 1), Ring(LAMP_HEIGHT + 8, 12), Ring(LAMP_HEIGHT + 7, 6)},
                  Paint(DARK), 6, 0);
    lamp.meshes[1].material = 1;
    ShapeAddRound(lamp.meshes[1], 0, {Ring(LAMP_HEIGHT + 8, 8), Ring(LAMP_HEIGHT - 9, 5)}, Paint(FLAME), 6, 1);
    lamp.meshes[2].material = 2;
    AddCrossed(lamp.meshes[2], 2 * LAMP_GLOW, LAMP_HEIGHT - LAMP_GLOW, LAMP_HEIGHT + LAMP_GLOW);
    files.push_back(ContentMakeModel({LAMP}, lamp));
    AddCollision(files, LAMP, {});                // nothing to be walked on
}

void AddGroundCover(std::vector<ContentFile>& files, u32 id, u32 picture, f32 width, f32 height) {
    ModelFile model = Still(width / 2, height);
    AddCrossed(model.meshes.emplace_back(), width, 0, height);
    model.materials = {{.texture = picture, .isGroundCover = true}};
    model.swaysInWind = true;
    files.push_back(ContentMakeModel({id}, model));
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
                {arch.corners.back(), 0, {0, 0, -1}, {(f32(BARK) + 0.5f) / WORLD_COLUMNS, 0.5f + at.x / 400}});
        }
    for (u16 first : {0, 2, 4})
        for (u16 corner : {0, 1, 2, 2, 1, 3})
            arch.indices.push_back(u16(first + corner));
    mesh.indices = arch.indices;
    for (const Vec3& at : arch.corners)           // posts, down into the water
        ShapeAddRound(mesh, 0, {{at + Vec3{0, 0, -32}, 3, 3}, {{at.x, at.y, 60}, 4, 4}}, Paint(DARK), 6, 0);
    AddModel(files, BRIDGE, std::move(mesh), length, BRIDGE_HEIGHT + 32, {arch});

    AddCollision(files, BRIDGE, {.points = WorldOutlineBridge()});
}

void AddSolids(std::vector<ContentFile>& files) {
    for (u32 model = FIR; model < SOLIDS_END; ++model) {
        std::vector<ModelBounds> bounds;
        if (model <= OAK)
            bounds = {{1, {BODIES[model - FIR].radius, CROWNS[model - FIR], 0}}};
        AddCollision(files, model, {std::move(bounds), WorldListSolids(model)});
    }
}

} // namespace

const WorldObstacle& WorldGetObstacle(u32 model) { return BODIES[model - FIR]; }

// What stops a camera: houses, and as much around them as lies between the eye and the corners of its picture, or these
// would cut them open. Nobody may walk there, as nothing stops a camera that looks at somebody inside. Trees don't stop
// it: they fade when they are in its way.
ModelCollisionShapes WorldListSolids(u32 model) {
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

std::vector<ModelCollisionPoint> WorldOutlineBridge() {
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

void WorldAddModels(std::vector<ContentFile>& files) {
    AddModels(files);
    AddSolids(files);
    AddPlants(files);
    AddBridge(files);
}
