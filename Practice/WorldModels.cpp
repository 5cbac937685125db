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

constexpr f32 FIR_BRANCHES = 175, OAK_BRANCHES = 200;           // height of the lowest branches
constexpr f32 LAMP_GLOW = 40;
constexpr f32 TREETOP_RADII[] = {66, 110};        // radius of the treetops of a fir and an oak

const WorldObstacle BODIES[MODELS_END - FIR] = {
    {6, 26, {{{}, 0, FIR_BRANCHES, 9, 6}, {{}, FIR_BRANCHES, FIR_BRANCHES + 250, 62, 4}}},
    {6, 34, {{{}, 0, OAK_BRANCHES, 16, 10}, {{}, OAK_BRANCHES, OAK_BRANCHES + 65, 70, 108},
             {{}, OAK_BRANCHES + 65, OAK_BRANCHES + 165, 108, 35}}},
    {7, 48, {{{}, 0, 36, 34, 14}}},
    {4, 204, {{{}, 0, HUT_FORM.eaves, 95, 95}, {{}, HUT_FORM.eaves, HUT_FORM.top, 110, 2}}},
    {8, 52, {{{}, 0, 34, 37, 36}, {{}, 96, 132, 42, 2}}},
    {8, 345, {{{}, 0, HALL_FORM.eaves, 245, 245}, {{}, HALL_FORM.eaves, HALL_FORM.top, 280, 2}}},
    {},                                           // the bridge has its own outlines
    {6, 16, {{{}, 0, LAMP_HEIGHT + 15, 4, 9}}}};

ShapeSquare GetColumn(WorldColumn column) {
    return {(f32(column) + 0.1f) / WORLD_COLUMNS, 0, (f32(column) + 0.9f) / WORLD_COLUMNS, 1};
}

ModelFile MakeStaticModel(f32 radius, f32 height) {
    ModelFile model;
    model.bones = {{{0, 0, 0}}};
    model.sequences = {{1, 1, {}}};
    model.radius = radius;
    model.height = height;
    return model;
}

void AddModel(std::vector<ContentFile>& files, u32 id, ModelMesh mesh, f32 radius, f32 height,
              std::vector<ModelSurface> surfaces = {}) {
    ModelFile model = MakeStaticModel(radius, height);
    if (id == FIR || id == OAK)
        model.trunkRadius = BODIES[id - FIR].radius;
    model.surfaces = std::move(surfaces);
    model.meshes.push_back(std::move(mesh));
    model.materials = {{PROP_IMAGE}};
    files.push_back(ContentMakeModel({id}, model));
}

ShapeRing Ring(f32 height, f32 radius) { return {{0, 0, -height}, radius, radius}; }

// Adds two upright rectangles that cross each other.
void AddCrossed(ModelMesh& mesh, f32 width, f32 low, f32 high) {
    for (const Vec2& direction : {Vec2{1, 0}, Vec2{0.3f, 0.95f}}) {
        const u16 first = u16(mesh.vertices.size());
        for (f32 side : {-0.5f, 0.5f})
            for (f32 v : {1.f, 0.f})
                mesh.vertices.push_back({{direction.x * side * width, direction.y * side * width,
                                          -std::lerp(low, high, 1 - v)}, 0, {0, 0, -1}, {side + 0.5f, v}});
        for (u16 corner : {0, 1, 2, 2, 1, 3})
            mesh.indices.push_back(u16(first + corner));
    }
}

// The sizes and collision shapes of a model, which the map needs.
struct CollisionFile {
    std::vector<ModelBounds> bounds;              // type 0: the whole model; 1: {a plant's trunk, its treetop}
    ModelCollisionShapes cameraBlockers;
    std::vector<ModelCollisionPoint> points;
};
// Adds the file that describes how a model blocks characters and the camera.
void AddCollision(std::vector<ContentFile>& files, u32 id, const CollisionFile& collision) {
    constexpr u32 containerVersion = 2, blocksEverything = 0;
    const HandlePtr<HRiff> riff(RiffCreate(containerVersion));
    const auto beginChunk = [&](MdlChunk chunkId, u32 version, size_t entryCount) -> TArray<u8>& {
        TArray<u8>& chunk = RiffBeginChunkWrite(riff.get(), chunkId);
        MsWrite(chunk, version);
        MsWrite(chunk, u32(entryCount));
        return chunk;
    };

    TArray<u8>& outlines = beginChunk(MDL_OUTLINES, 2, collision.points.size());
    for (const ModelCollisionPoint& point : collision.points)
        MsWrite(outlines, point);
    RiffEndChunkWrite(riff.get(), MDL_OUTLINES);

    TArray<u8>& bounds = beginChunk(MDL_BOUNDS, 1, collision.bounds.size());
    for (const ModelBounds& box : collision.bounds)
        MsWrite(bounds, box);
    RiffEndChunkWrite(riff.get(), MDL_BOUNDS);

    // Each shape is enclosed by the next `planeCount` planes.
    TArray<u8>& shapes = beginChunk(MDL_SHAPES, 1, collision.cameraBlockers.planeCounts.size());
    auto plane = collision.cameraBlockers.planes.begin();
    for (u32 planeCount : collision.cameraBlockers.planeCounts) {
        MsWrite(shapes, blocksEverything);
        MsWrite(shapes, planeCount);
        for (u32 i = 0; i < planeCount; ++i)
            MsWrite(shapes, *plane++);
    }
    RiffEndChunkWrite(riff.get(), MDL_SHAPES);

    TArray<u8> out;
    RiffWrite(riff.get(), out);
    files.push_back({{id}, {out.Data(), out.Data() + out.Count()}, MDL_STREAM_COLLISION});
}

void AddModels(std::vector<ContentFile>& files) {
    // Branches are above the heads of characters, and mostly above the camera behind them. Otherwise, the camera would
    // be inside the treetop.
    ModelMesh fir;
    ShapeAddRound(fir, 0, {Ring(250, 4), Ring(-4, 11)}, GetColumn(BARK), 8, 0);
    for (u32 i = 0; i < 4; ++i) {
        const f32 bottom = FIR_BRANCHES + 55 * f32(i), radius = 66 - 13 * f32(i);
        ShapeAddRound(fir, 0, {Ring(bottom + 95, 1), Ring(bottom, radius), Ring(bottom + 7, 3)}, GetColumn(NEEDLES), 12,
                      0);
    }
    AddModel(files, FIR, std::move(fir), TREETOP_RADII[0], FIR_BRANCHES + 260);

    ModelMesh oak;
    ShapeAddRound(oak, 0, {Ring(OAK_BRANCHES + 60, 9), Ring(50, 13), Ring(-4, 22)}, GetColumn(BARK), 10, 0);
    CRandomLcg random(11);
    for (u32 i = 0; i < 9; ++i) {
        const f32 angle = TURN * f32(i) / 8, distance = i == 8 ? 0 : 55 + 15 * random.NextFloat();
        const Vec3 centre{distance * std::cos(angle), distance * std::sin(angle),
                          -OAK_BRANCHES - (i == 8 ? 125 : 60 + 35 * random.NextFloat())};
        const f32 size = 38 + 14 * random.NextFloat();
        ShapeAddRound(oak, 0, {{centre + Vec3{0, 0, -6}, size, size}, {centre + Vec3{0, 0, 6}, size, size}},
                      GetColumn(LEAVES), 12, 4);
    }
    AddModel(files, OAK, std::move(oak), TREETOP_RADII[1], OAK_BRANCHES + 185);

    ModelMesh rock;
    ShapeAddRound(rock, 0, {{{4, 0, -26}, 18, 14}, {{0, 0, -12}, 34, 26}, {{0, 0, 8}, 38, 30}}, GetColumn(STONE), 7, 1);
    AddModel(files, ROCK, std::move(rock), 40, 45);

    const auto buildHouse = [](const WorldHouse& form) {
        ModelMesh house;
        ShapeAddRound(house, 0, {Ring(form.eaves + 7, form.walls), Ring(-8, form.walls)}, GetColumn(PLASTER),
                      form.sides, 0);
        ShapeAddRound(house, 0, {Ring(form.top, 2), Ring(form.eaves, form.roof), Ring(form.eaves - 6, form.walls - 8)},
                      GetColumn(ROOF), form.sides, 0);
        return house;
    };
    ModelMesh hut = buildHouse(HUT_FORM);         // four corners, so that the sides face the diagonals of the axes
    ShapeAddRound(hut, 0, {{{60, 60, -72}, 20, 20}, {{60, 60, 4}, 20, 20}}, GetColumn(DARK), 4, 0);
    ShapeAddRound(hut, 0, {{{-40, 40, -215}, 14, 14}, {{-40, 40, -120}, 14, 14}}, GetColumn(STONE), 4, 0);
    AddModel(files, HUT, std::move(hut), 150, 215);

    ModelMesh hall = buildHouse(HALL_FORM);
    // Posts under the eaves, and a door in every second gap
    for (u32 i = 0; i < 8; ++i) {
        const auto getPosition = [&](f32 distance, f32 corner, f32 altitude) {
            const f32 angle = TURN * (f32(i) + corner) / 8;
            return Vec3{distance * std::cos(angle), distance * std::sin(angle), -altitude};
        };
        ShapeAddRound(hall, 0, {{getPosition(272, 0, HALL_FORM.eaves), 9, 9}, {getPosition(272, 0, -8), 11, 11}},
                      GetColumn(DARK), 6, 0);
        if (i % 2)
            ShapeAddRound(hall, 0, {{getPosition(212, 0.5f, 96), 32, 32}, {getPosition(212, 0.5f, -4), 32, 32}},
                          GetColumn(DARK), 8, 0);
    }
    ShapeAddRound(hall, 0, {Ring(HALL_FORM.top + 60, 2), Ring(HALL_FORM.top + 22, 34), Ring(HALL_FORM.top - 40, 26)},
                  GetColumn(STONE), 8, 0);
    AddModel(files, GREAT_HALL, std::move(hall), 300, HALL_FORM.top + 60);

    ModelMesh well;
    ShapeAddRound(well, 0, {Ring(20, 26), Ring(34, 26), Ring(34, 36), Ring(-4, 38)}, GetColumn(STONE), 16, 0);
    ShapeAddRound(well, 0, {Ring(27, 0.1f), Ring(27, 27)}, GetColumn(WATER), 16, 0);
    for (f32 side : {-1.f, 1.f})
        ShapeAddRound(well, 0, {{{32 * side, 0, -100}, 3, 3}, {{32 * side, 0, -30}, 3, 3}}, GetColumn(DARK), 6, 0);
    ShapeAddRound(well, 0, {Ring(132, 1), Ring(96, 52), Ring(94, 30)}, GetColumn(ROOF), 4, 0);
    AddModel(files, WELL, std::move(well), 55, 135);

    ModelFile lamp = MakeStaticModel(LAMP_GLOW, LAMP_HEIGHT + LAMP_GLOW);
    lamp.materials = {{PROP_IMAGE},
                      {.texture = PROP_IMAGE, .isLit = false},
                      {.texture = GLOW, .isLit = false, .isForParticles = true}};
    lamp.impostorDistance = 1500;
    lamp.meshes.resize(3);
    ShapeAddRound(lamp.meshes[0], 0, {Ring(LAMP_HEIGHT - 8, 2.2f), Ring(-8, 4)}, GetColumn(DARK), 6, 0);
    ShapeAddRound(lamp.meshes[0], 0, {Ring(LAMP_HEIGHT + 18, 1), Ring(LAMP_HEIGHT + 8, 12), Ring(LAMP_HEIGHT + 7, 6)},
                  GetColumn(DARK), 6, 0);
    lamp.meshes[1].material = 1;
    ShapeAddRound(lamp.meshes[1], 0, {Ring(LAMP_HEIGHT + 8, 8), Ring(LAMP_HEIGHT - 9, 5)}, GetColumn(FLAME), 6, 1);
    lamp.meshes[2].material = 2;
    AddCrossed(lamp.meshes[2], 2 * LAMP_GLOW, LAMP_HEIGHT - LAMP_GLOW, LAMP_HEIGHT + LAMP_GLOW);
    files.push_back(ContentMakeModel({LAMP}, lamp));
    AddCollision(files, LAMP, {});                // no walkable surface
}

void AddGroundCover(std::vector<ContentFile>& files, u32 id, u32 texture, f32 width, f32 height) {
    ModelFile model = MakeStaticModel(width / 2, height);
    AddCrossed(model.meshes.emplace_back(), width, 0, height);
    model.materials = {{.texture = texture, .isGroundCover = true}};
    model.swaysInWind = true;
    files.push_back(ContentMakeModel({id}, model));
}

void AddPlants(std::vector<ContentFile>& files) {
    AddGroundCover(files, GRASS, GRASS_TEXTURE, 44, 26);
    AddGroundCover(files, FLOWERS, FLOWER_TEXTURE, 40, 30);
    const auto add = [&](u32 id, ModelMesh mesh, f32 radius, f32 height) {
        AddModel(files, id, std::move(mesh), radius, height);
        AddCollision(files, id, {.bounds = {{0, {radius, height, 0}}}});
    };
    ModelMesh bush, sapling;
    for (const Vec3& centre : {Vec3{0, 0, -14}, {10, 6, -10}, {-9, 7, -9}, {2, -11, -9}})
        ShapeAddRound(bush, 0, {{centre + Vec3{0, 0, -2}, 11, 11}, {centre + Vec3{0, 0, 2}, 11, 11}}, GetColumn(LEAVES),
                      9, 3);
    ShapeAddRound(sapling, 0, {Ring(24, 1.5f), Ring(-4, 2)}, GetColumn(BARK), 6, 0);
    for (f32 bottom : {16.f, 42.f})
        ShapeAddRound(sapling, 0, {Ring(bottom + 48, 0.5f), Ring(bottom, 21 - bottom / 6), Ring(bottom + 3, 2)},
                      GetColumn(NEEDLES), 9, 0);
    ModelMesh lily;
    for (const Vec3& centre : {Vec3{0, 0, -4}, {15, 5, -4}, {-6, 14, -4}})
        ShapeAddRound(lily, 0, {{centre, 0.1f, 0.1f}, {centre + Vec3{0, 0, 1}, 9, 8}}, GetColumn(LEAVES), 9, 0);
    ShapeAddRound(lily, 0, {{{4, 3, -12}, 4, 4}, {{4, 3, -4}, 1, 1}}, GetColumn(PLASTER), 6, 0);
    add(LILY, std::move(lily), 20, 12);
    add(BUSH, std::move(bush), 22, 28);
    add(SAPLING, std::move(sapling), 15, 90);
}

// Adds an arched bridge that starts and ends on the ground.
void AddBridge(std::vector<ContentFile>& files) {
    constexpr f32 length = BRIDGE_HALF_LENGTH, width = BRIDGE_HALF_WIDTH;
    constexpr Vec2 profile[] = {{-length, 0}, {-BRIDGE_HALF_DECK, BRIDGE_HEIGHT}, {BRIDGE_HALF_DECK, BRIDGE_HEIGHT},
                                {length, 0}};
    ModelSurface arch;
    ModelMesh mesh;
    for (const Vec2& point : profile)
        for (f32 side : {-width, width}) {
            arch.corners.push_back({point.x, side, -point.y});
            mesh.vertices.push_back(
                {arch.corners.back(), 0, {0, 0, -1}, {(f32(BARK) + 0.5f) / WORLD_COLUMNS, 0.5f + point.x / 400}});
        }
    for (u16 first : {0, 2, 4})
        for (u16 corner : {0, 1, 2, 2, 1, 3})
            arch.indices.push_back(u16(first + corner));
    mesh.indices = arch.indices;
    for (const Vec3& corner : arch.corners)       // posts that reach down into the water
        ShapeAddRound(mesh, 0, {{corner + Vec3{0, 0, -32}, 3, 3}, {{corner.x, corner.y, 60}, 4, 4}}, GetColumn(DARK), 6,
                      0);
    AddModel(files, BRIDGE, std::move(mesh), length, BRIDGE_HEIGHT + 32, {arch});

    AddCollision(files, BRIDGE, {.points = WorldOutlineBridge()});
}

void AddCollisionFiles(std::vector<ContentFile>& files) {
    for (u32 model = FIR; model < SOLIDS_END; ++model) {
        std::vector<ModelBounds> bounds;
        if (model <= OAK)
            bounds = {{1, {BODIES[model - FIR].radius, TREETOP_RADII[model - FIR], 0}}};
        AddCollision(files, model, {std::move(bounds), WorldListCameraBlockers(model)});
    }
}

} // namespace

const WorldObstacle& WorldGetObstacle(u32 model) { return BODIES[model - FIR]; }

// Houses block the camera, together with a margin around them. The margin is as wide as the distance from the camera to
// the corners of its image, so that these don't cut into the house. Characters can't walk in there either, because
// nothing would stop a camera that looks at a character inside. Trees don't block the camera: they fade when they are
// in front of it.
ModelCollisionShapes WorldListCameraBlockers(u32 model) {
    constexpr f32 margin = 45;
    ModelCollisionShapes blockers;
    if (model != HUT && model != GREAT_HALL)
        return blockers;
    const auto& [sides, walls, roof, eaves, top] = model == HUT ? HUT_FORM : HALL_FORM;
    const f32 halfWidth = roof * std::cos(TURN / 2 / f32(sides)), slope = halfWidth / (top - eaves);
    const f32 length = std::hypot(1.0f, slope);
    blockers.flags = {SIGHT_CAMERA | SIGHT_SOUND};
    blockers.planes = {{{0, 0, 1}, 0}};
    for (u32 side = 0; side < sides; ++side) {
        const f32 angle = TURN * (f32(side) + 0.5f) / f32(sides), x = std::cos(angle), y = std::sin(angle);
        blockers.planes.push_back({{x, y, 0}, -halfWidth - margin});
        blockers.planes.push_back({Vec3{x, y, -slope} * (1 / length), -(halfWidth + slope * eaves) / length - margin});
    }
    blockers.planeCounts = {u32(blockers.planes.size())};
    return blockers;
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
    AddCollisionFiles(files);
    AddPlants(files);
    AddBridge(files);
}
