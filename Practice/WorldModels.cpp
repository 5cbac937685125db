#include "Practice/WorldModels.h"
#include "Base/rtl/Random.h"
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

ModelFile MakeProp(ModelMesh mesh, f32 radius, f32 height) {
    ModelFile model = MakeStaticModel(radius, height);
    model.meshes.push_back(std::move(mesh));
    model.materials = {{PROP_IMAGE}};
    return model;
}

// Returns the planes around a house, which keep the camera out, with a margin. The margin is as wide as the distance
// from the camera to the corners of the near plane, so that the view never cuts into a house. Characters can't enter
// the margin either, because a house can't block a camera whose target is inside the margin. Trees don't block the
// camera: they fade when they are in front of it.
std::vector<Plane> MakeBlocker(const WorldHouse& form) {
    constexpr f32 margin = 45;
    const f32 halfWidth = form.roof * std::cos(TURN / 2 / f32(form.sides));    // from the middle to the eaves of a side
    // The roof begins at the eaves and narrows to a point at the top.
    const f32 widthPerHeight = halfWidth / (form.top - form.eaves);
    const f32 normalLength = std::hypot(1.0f, widthPerHeight);
    const f32 roofDistance = (halfWidth + widthPerHeight * form.eaves) / normalLength;     // from the origin
    std::vector<Plane> planes = {{{0, 0, 1}, 0}};              // the ground
    // Each side has two planes, which face outwards: the wall, and the slope of the roof above it.
    for (u32 side = 0; side < form.sides; ++side) {
        const f32 angle = TURN * (f32(side) + 0.5f) / f32(form.sides);
        const f32 x = std::cos(angle), y = std::sin(angle);
        const Vec3 roofNormal = Vec3{x, y, -widthPerHeight} * (1 / normalLength);
        planes.push_back({{x, y, 0}, -halfWidth - margin});
        planes.push_back({roofNormal, -roofDistance - margin});
    }
    return planes;
}

void AddModel(std::vector<ContentFile>& files, u32 id, ModelMesh mesh, f32 radius, f32 height) {
    ModelFile model = MakeProp(std::move(mesh), radius, height);
    if (id == FIR || id == OAK)
        model.trunkRadius = BODIES[id - FIR].radius;
    if (id == HUT || id == GREAT_HALL)
        model.blocker = MakeBlocker(id == HUT ? HUT_FORM : HALL_FORM);
    files.push_back({{id}, ModelWrite(model)});
}

ShapeRing Ring(f32 height, f32 radius) { return {{0, 0, -height}, radius, radius}; }

// Adds a surface through a stack of rings, from top to bottom. `rounding` is the number of steps that round off the
// ends.
void AddRound(ModelMesh& mesh, WorldColumn column, std::vector<ShapeRing> rings, u32 sides, u32 rounding = 0) {
    ShapeAddRound(mesh, 0, std::move(rings), GetColumn(column), sides, rounding);
}

// Adds two upright rectangles that cross each other.
void AddCrossed(ModelMesh& mesh, f32 width, f32 low, f32 high) {
    for (const Vec2& direction : {Vec2{1, 0}, Vec2{0.3f, 0.95f}}) {
        const u16 first = u16(mesh.vertices.size());
        for (f32 side : {-0.5f, 0.5f})
            for (f32 v : {1.f, 0.f}) {            // the lower edge of the texture, then the upper one
                const f32 height = std::lerp(low, high, 1 - v);
                const Vec3 position = {direction.x * side * width, direction.y * side * width, -height};
                mesh.vertices.push_back({position, 0, {0, 0, -1}, {side + 0.5f, v}});
            }
        for (u16 corner : {0, 1, 2, 2, 1, 3})
            mesh.indices.push_back(u16(first + corner));
    }
}

// The branches of trees are above the heads of characters, and mostly above the camera behind them. Otherwise, the
// camera would be inside the treetop.

ModelMesh MakeFir() {
    constexpr u32 layers = 4;
    ModelMesh fir;
    AddRound(fir, BARK, {Ring(250, 4), Ring(-4, 11)}, 8);
    for (u32 i = 0; i < layers; ++i) {
        const f32 bottom = FIR_BRANCHES + 55 * f32(i), radius = 66 - 13 * f32(i);
        AddRound(fir, NEEDLES, {Ring(bottom + 95, 1), Ring(bottom, radius), Ring(bottom + 7, 3)}, 12);
    }
    return fir;
}

// Adds a ball of leaves.
void AddFoliage(ModelMesh& mesh, const Vec3& middle, f32 size) {
    const Vec3 halfHeight = {0, 0, 6};
    AddRound(mesh, LEAVES, {{middle - halfHeight, size, size}, {middle + halfHeight, size, size}}, 12, 4);
}

// Makes an oak with a ring of leaves around its branches, and more at the top.
ModelMesh MakeOak() {
    constexpr u32 ballsInRing = 8;
    ModelMesh oak;
    AddRound(oak, BARK, {Ring(OAK_BRANCHES + 60, 9), Ring(50, 13), Ring(-4, 22)}, 10);
    CRandomLcg random(11);
    for (u32 i = 0; i < ballsInRing; ++i) {
        const f32 angle = TURN * f32(i) / ballsInRing, distance = 55 + 15 * random.NextFloat();
        const f32 height = 60 + 35 * random.NextFloat(), size = 38 + 14 * random.NextFloat();
        AddFoliage(oak, {distance * std::cos(angle), distance * std::sin(angle), -OAK_BRANCHES - height}, size);
    }
    AddFoliage(oak, {0, 0, -OAK_BRANCHES - 125}, 38 + 14 * random.NextFloat());
    return oak;
}

ModelMesh MakeRock() {
    ModelMesh rock;
    AddRound(rock, STONE, {{{4, 0, -26}, 18, 14}, {{0, 0, -12}, 34, 26}, {{0, 0, 8}, 38, 30}}, 7, 1);
    return rock;
}

// Makes the walls and the roof of a house.
ModelMesh MakeHouse(const WorldHouse& form) {
    const ShapeRing top = Ring(form.top, 2), eaves = Ring(form.eaves, form.roof);
    const ShapeRing underEaves = Ring(form.eaves - 6, form.walls - 8);
    ModelMesh house;
    AddRound(house, PLASTER, {Ring(form.eaves + 7, form.walls), Ring(-8, form.walls)}, form.sides);
    AddRound(house, ROOF, {top, eaves, underEaves}, form.sides);
    return house;
}

// The hut has four corners, which are on the axes, so that its sides face the diagonals.
ModelMesh MakeHut() {
    ModelMesh hut = MakeHouse(HUT_FORM);
    const std::vector<ShapeRing> door = {{{60, 60, -72}, 20, 20}, {{60, 60, 4}, 20, 20}};
    const std::vector<ShapeRing> chimney = {{{-40, 40, -215}, 14, 14}, {{-40, 40, -120}, 14, 14}};
    AddRound(hut, DARK, door, 4);
    AddRound(hut, STONE, chimney, 4);
    return hut;
}

// The great hall has posts under the eaves, and a door in every second gap between them.
ModelMesh MakeGreatHall() {
    constexpr f32 eaves = HALL_FORM.eaves, top = HALL_FORM.top, postDistance = 272, doorDistance = 212;
    ModelMesh hall = MakeHouse(HALL_FORM);
    for (u32 i = 0; i < HALL_FORM.sides; ++i) {
        // `corner` is 0 for the position of the post, and 1 for that of the next one.
        const auto getPosition = [&](f32 distance, f32 corner, f32 height) {
            const f32 angle = TURN * (f32(i) + corner) / f32(HALL_FORM.sides);
            return Vec3{distance * std::cos(angle), distance * std::sin(angle), -height};
        };
        const ShapeRing postTop = {getPosition(postDistance, 0, eaves), 9, 9};
        const ShapeRing postFoot = {getPosition(postDistance, 0, -8), 11, 11};
        AddRound(hall, DARK, {postTop, postFoot}, 6);
        const bool hasDoor = i % 2;
        if (!hasDoor)
            continue;
        const ShapeRing doorTop = {getPosition(doorDistance, 0.5f, 96), 32, 32};
        const ShapeRing doorFoot = {getPosition(doorDistance, 0.5f, -4), 32, 32};
        AddRound(hall, DARK, {doorTop, doorFoot}, 8);
    }
    AddRound(hall, STONE, {Ring(top + 60, 2), Ring(top + 22, 34), Ring(top - 40, 26)}, 8);     // at the top of the roof
    return hall;
}

ModelMesh MakeWell() {
    ModelMesh well;
    AddRound(well, STONE, {Ring(20, 26), Ring(34, 26), Ring(34, 36), Ring(-4, 38)}, 16);       // the wall, from inside
    AddRound(well, WATER, {Ring(27, 0.1f), Ring(27, 27)}, 16);
    for (f32 side : {-1.f, 1.f})                  // the posts of the roof
        AddRound(well, DARK, {{{32 * side, 0, -100}, 3, 3}, {{32 * side, 0, -30}, 3, 3}}, 6);
    AddRound(well, ROOF, {Ring(132, 1), Ring(96, 52), Ring(94, 30)}, 4);
    return well;
}

// Adds a lamp: a dark post with a roof, a bright flame, and the glow around it.
void AddLamp(std::vector<ContentFile>& files) {
    constexpr f32 middle = LAMP_HEIGHT;           // of the flame
    ModelFile lamp = MakeStaticModel(LAMP_GLOW, LAMP_HEIGHT + LAMP_GLOW);
    lamp.materials = {{PROP_IMAGE},
                      {.texture = PROP_IMAGE, .isLit = false},
                      {.texture = GLOW, .isLit = false, .isForParticles = true}};
    lamp.impostorDistance = 1500;
    lamp.meshes.resize(3);
    ModelMesh &post = lamp.meshes[0], &flame = lamp.meshes[1], &glow = lamp.meshes[2];
    AddRound(post, DARK, {Ring(middle - 8, 2.2f), Ring(-8, 4)}, 6);
    AddRound(post, DARK, {Ring(middle + 18, 1), Ring(middle + 8, 12), Ring(middle + 7, 6)}, 6);
    flame.material = 1;
    AddRound(flame, FLAME, {Ring(middle + 8, 8), Ring(middle - 9, 5)}, 6, 1);
    glow.material = 2;
    AddCrossed(glow, 2 * LAMP_GLOW, middle - LAMP_GLOW, middle + LAMP_GLOW);
    files.push_back({{LAMP}, ModelWrite(lamp)});
}

void AddModels(std::vector<ContentFile>& files) {
    AddModel(files, FIR, MakeFir(), TREETOP_RADII[0], FIR_BRANCHES + 260);
    AddModel(files, OAK, MakeOak(), TREETOP_RADII[1], OAK_BRANCHES + 185);
    AddModel(files, ROCK, MakeRock(), 40, 45);
    AddModel(files, HUT, MakeHut(), 150, 215);
    AddModel(files, GREAT_HALL, MakeGreatHall(), 300, HALL_FORM.top + 60);
    AddModel(files, WELL, MakeWell(), 55, 135);
    AddLamp(files);
}

void AddGroundCover(std::vector<ContentFile>& files, u32 id, u32 texture, f32 width, f32 height) {
    ModelFile model = MakeStaticModel(width / 2, height);
    AddCrossed(model.meshes.emplace_back(), width, 0, height);
    model.materials = {{.texture = texture, .isGroundCover = true}};
    model.swaysInWind = true;
    files.push_back({{id}, ModelWrite(model)});
}

ModelMesh MakeBush() {
    const Vec3 halfHeight = {0, 0, 2};
    ModelMesh bush;
    for (const Vec3& middle : {Vec3{0, 0, -14}, {10, 6, -10}, {-9, 7, -9}, {2, -11, -9}})
        AddRound(bush, LEAVES, {{middle - halfHeight, 11, 11}, {middle + halfHeight, 11, 11}}, 9, 3);
    return bush;
}

ModelMesh MakeSapling() {
    ModelMesh sapling;
    AddRound(sapling, BARK, {Ring(24, 1.5f), Ring(-4, 2)}, 6);
    for (f32 bottom : {16.f, 42.f})               // two layers of branches
        AddRound(sapling, NEEDLES, {Ring(bottom + 48, 0.5f), Ring(bottom, 21 - bottom / 6), Ring(bottom + 3, 2)}, 9);
    return sapling;
}

// Makes three leaves that float on the water, and a white blossom.
ModelMesh MakeLily() {
    ModelMesh lily;
    for (const Vec3& middle : {Vec3{0, 0, -4}, {15, 5, -4}, {-6, 14, -4}})
        AddRound(lily, LEAVES, {{middle, 0.1f, 0.1f}, {middle + Vec3{0, 0, 1}, 9, 8}}, 9);
    AddRound(lily, PLASTER, {{{4, 3, -12}, 4, 4}, {{4, 3, -4}, 1, 1}}, 6);
    return lily;
}

void AddPlants(std::vector<ContentFile>& files) {
    AddGroundCover(files, GRASS, GRASS_TEXTURE, 44, 26);
    AddGroundCover(files, FLOWERS, FLOWER_TEXTURE, 40, 30);
    AddModel(files, LILY, MakeLily(), 20, 12);
    AddModel(files, BUSH, MakeBush(), 22, 28);
    AddModel(files, SAPLING, MakeSapling(), 15, 90);
}

// Adds an arched bridge that starts and ends on the ground.
void AddBridge(std::vector<ContentFile>& files) {
    constexpr f32 halfLength = BRIDGE_HALF_LENGTH, halfWidth = BRIDGE_HALF_WIDTH, textureLength = 400;
    constexpr f32 postHeight = 32, depth = 60;
    constexpr struct { f32 x, height; } profile[] = {
        {-halfLength, 0}, {-BRIDGE_HALF_DECK, BRIDGE_HEIGHT}, {BRIDGE_HALF_DECK, BRIDGE_HEIGHT}, {halfLength, 0}};
    ModelSurface arch;
    ModelMesh mesh;
    for (const auto& [x, height] : profile)
        for (f32 side : {-halfWidth, halfWidth}) {
            const Vec3 corner = {x, side, -height};
            const Vec2 texture = {(f32(BARK) + 0.5f) / WORLD_COLUMNS, 0.5f + x / textureLength};
            arch.corners.push_back(corner);
            mesh.vertices.push_back({.position = corner, .bone = 0, .normal = {0, 0, -1}, .texture = texture});
        }
    for (u16 first : {0, 2, 4})                   // the three parts of the arch have two triangles each
        for (u16 corner : {0, 1, 2, 2, 1, 3})
            arch.indices.push_back(u16(first + corner));
    mesh.indices = arch.indices;
    for (const Vec3& corner : arch.corners)       // posts that reach down into the water
        AddRound(mesh, DARK, {{corner + Vec3{0, 0, -postHeight}, 3, 3}, {{corner.x, corner.y, depth}, 4, 4}}, 6);
    ModelFile bridge = MakeProp(std::move(mesh), halfLength, BRIDGE_HEIGHT + postHeight);
    bridge.surfaces = {arch};
    bridge.outlines = WorldOutlineBridge();
    files.push_back({{BRIDGE}, ModelWrite(bridge)});
}

} // namespace

const WorldObstacle& WorldGetObstacle(u32 model) { return BODIES[model - FIR]; }

// Returns the outline of the bridge twice, for the ground below it (plane 0) and for its surface (plane 1). At both
// ends, links lead from one plane to the other.
std::vector<ModelCollisionPoint> WorldOutlineBridge() {
    constexpr f32 halfLength = BRIDGE_HALF_LENGTH, halfWidth = BRIDGE_HALF_WIDTH;
    constexpr u8 noLink = 0, eastLink = 1, westLink = 2;
    constexpr struct { Vec3 position; u8 link, flags; } corners[] = {
        {{-halfLength, -halfWidth, 0}, noLink, 0},
        {{halfLength, -halfWidth, 0}, eastLink, 0},
        {{halfLength, halfWidth, 0}, noLink, 0},
        {{-halfLength, halfWidth, 0}, westLink, 0},
        {{-halfLength, -halfWidth, 0}, noLink, PROP_PATH_END},
    };
    std::vector<ModelCollisionPoint> points;
    for (u8 plane : {0, 1}) {
        const u8 otherPlane = u8(1 - plane);
        for (const auto& corner : corners)
            points.push_back({.plane = plane, .flags = corner.flags, .link = corner.link, .targetPlane = otherPlane,
                              .position = corner.position});
    }
    // A point inside the bridge's surface
    points.push_back({.plane = 1, .flags = PROP_PATH_SEED, .link = noLink, .targetPlane = 0, .position = {0, 0, 0}});
    return points;
}

void WorldAddModels(std::vector<ContentFile>& files) {
    AddModels(files);
    AddPlants(files);
    AddBridge(files);
}
