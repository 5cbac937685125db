#include "Practice/Scenery.h"
#include "Base/rtl/Random.h"
#include "Engine/Model/MdlApi.h"
#include "Practice/ArtPainting.h"
#include "Practice/Shape.h"
#include "Ui/Store/StoreFiles.h"

namespace {

constexpr u32 GROUND = 301007, SKY = 301069, TREES = 300851, TREES_WITH_SHADERS = 300852, TOWER = 301016,
              LANTERNS = 301026, VEIL = 229360;
constexpr u32 GRASS_TEXTURE = 940'021, STONE_TEXTURE = 940'022, TREE_TEXTURE = 940'023, SKY_TEXTURE = 940'024,
              LIGHT_TEXTURE = 940'025, STORE_TREE_TEXTURE = 940'060;
constexpr f32 STAGE = 70, CLEARING = 260, EDGE = 2400;

// Returns a model without animation.
ModelFile MakeStaticModel(f32 radius, f32 height) {
    ModelFile model;
    model.bones = {{{0, 0, 0}}};
    model.sequences = {{1, 0, {}}};
    model.radius = radius;
    model.height = height;
    return model;
}

// Returns the height of the ground, with hills around the clearing. Up is negative.
f32 GetGroundHeight(const Vec2& position) {
    const f32 distance = Vec2Length(position);
    const f32 slope = std::clamp((distance - CLEARING) / (EDGE - CLEARING), 0.0f, 1.0f);
    const f32 waves =
        std::sin(position.x / 170) * std::cos(position.y / 210) + 0.5f * std::sin(position.x / 73 + position.y / 91);
    return -(slope * 420 + std::min(slope * 5, 1.0f) * 14 * waves);
}
Vec3 GetGroundNormal(const Vec2& position) {
    constexpr f32 step = 4;
    const f32 dx = GetGroundHeight({position.x + step, position.y}) - GetGroundHeight({position.x - step, position.y});
    const f32 dy = GetGroundHeight({position.x, position.y + step}) - GetGroundHeight({position.x, position.y - step});
    return Vec3Normalize({dx, dy, -2 * step});
}

// Adds the two triangles between two neighbouring corners of a ring and those of the next ring.
void AddQuad(ModelMesh& mesh, u32 inner, u32 innerNext, u32 outer, u32 outerNext) {
    for (u32 corner : {inner, innerNext, outer, outer, innerNext, outerNext})
        mesh.indices.push_back(u16(corner));
}

// Makes a circular piece of ground. Its rings of vertices are closer together near the middle, where the camera is.
ModelMesh MakeGround() {
    constexpr u32 ringCount = 30, sideCount = 56, cornersPerRing = sideCount + 1;
    constexpr f32 tileSize = 210;
    ModelMesh mesh;
    for (u32 ring = 0; ring <= ringCount; ++ring)
        for (u32 side = 0; side <= sideCount; ++side) {
            const f32 fraction = f32(ring) / ringCount;
            const f32 distance = EDGE * fraction * fraction;
            const f32 angle = TURN * f32(side) / sideCount;
            const Vec2 position{distance * std::cos(angle), distance * std::sin(angle)};
            mesh.vertices.push_back({.position = {position.x, position.y, GetGroundHeight(position)},
                                     .bone = 0,
                                     .normal = GetGroundNormal(position),
                                     .texture = {position.x / tileSize, position.y / tileSize}});
        }
    for (u32 ring = 0; ring < ringCount; ++ring)
        for (u32 side = 0; side < sideCount; ++side) {
            const u32 inner = ring * cornersPerRing + side, outer = inner + cornersPerRing;
            AddQuad(mesh, inner, inner + 1, outer, outer + 1);
        }
    return mesh;
}

// Adds a round stage in the middle, with a slanting edge.
void AddStage(ModelMesh& mesh) {
    constexpr f32 height = 0.4f, tileSize = 60;
    constexpr u32 sides = 40;
    const Vec3 middle = {0, 0, -height}, below = {0, 0, 4};
    ShapeAddRound(mesh, 0, {{middle, 0, 0}, {middle, STAGE, STAGE}, {below, STAGE + 3, STAGE + 3}}, {}, sides, 0);
    for (ModelVertex& vertex : mesh.vertices)     // repeat the texture like paving stones
        vertex.texture = {vertex.position.x / tileSize, vertex.position.y / tileSize};
}

// Adds a circle of standing stones. Their heights look random.
void AddStandingStones(ModelMesh& mesh) {
    constexpr u32 stoneCount = 9, sides = 8, rounding = 2;
    constexpr f32 circleRadius = 130;
    constexpr ShapeSquare repeatedTexture = {0, 0, 2, 2};
    for (u32 i = 0; i < stoneCount; ++i) {
        const f32 angle = TURN * (f32(i) + 0.5f) / stoneCount;
        const f32 height = 52 + 17 * std::sin(f32(i) * 2.4f);
        const Vec3 foot{circleRadius * std::cos(angle), circleRadius * std::sin(angle), 0};
        const ShapeRing top = {foot + Vec3{0, 0, -height}, 7, 6};
        const ShapeRing middle = {foot + Vec3{1, 0, -height / 2}, 10, 8};
        const ShapeRing bottom = {foot + Vec3{0, 0, 6}, 12, 10};
        ShapeAddRound(mesh, 0, {top, middle, bottom}, repeatedTexture, sides, rounding);
    }
}

ModelMesh MakeStones() {
    ModelMesh mesh;
    mesh.material = 1;
    AddStage(mesh);
    AddStandingStones(mesh);
    return mesh;
}

// The parts of the texture that DrawTrees draws
constexpr ShapeSquare NEEDLES = {0.05f, 0, 0.45f, 1}, BARK = {0.55f, 0, 0.95f, 1};

// Adds a fir: a trunk, and three layers of branches above one another.
void AddTree(ModelMesh& mesh, const Vec3& foot, f32 size) {
    constexpr u32 trunkSides = 6, branchSides = 9;
    const auto makeRing = [&](f32 height, f32 radius) {
        return ShapeRing{foot + Vec3{0, 0, -height * size}, radius * size, radius * size};
    };
    ShapeAddRound(mesh, 0, {makeRing(70, 2.5f), makeRing(0, 6)}, BARK, trunkSides, 0);
    for (f32 layer : {0.0f, 1.0f, 2.0f}) {
        const ShapeRing top = makeRing(86 + 42 * layer, 0.5f);
        const ShapeRing edge = makeRing(32 + 34 * layer, 34 - 8 * layer);
        const ShapeRing underside = makeRing(36 + 34 * layer, 4);
        ShapeAddRound(mesh, 0, {top, edge, underside}, NEEDLES, branchSides, 0);
    }
}

// Makes a forest around the clearing, which is denser at its inner edge.
ModelMesh MakeTrees() {
    constexpr u32 treeCount = 90;
    ModelMesh mesh;
    CRandomLcg random(7);
    for (u32 i = 0; i < treeCount; ++i) {
        const f32 angle = TURN * random.NextFloat();
        const f32 distance = 230 + 1100 * random.NextFloat() * random.NextFloat();
        const Vec2 position{distance * std::cos(angle), distance * std::sin(angle)};
        const f32 size = 0.8f + 0.7f * random.NextFloat();
        AddTree(mesh, {position.x, position.y, GetGroundHeight(position) + 2}, size);
    }
    return mesh;
}

// Makes a ruin on a hill.
ModelMesh MakeTower() {
    constexpr Vec2 position{-900, 1150};
    const Vec3 foot{position.x, position.y, GetGroundHeight(position)};
    ModelMesh mesh;
    ShapeAddRound(mesh, 0, {{foot + Vec3{-6, 4, -420}, 88, 84}, {foot + Vec3{0, 0, -400}, 104, 104},
                            {foot + Vec3{0, 0, -340}, 104, 104}, {foot + Vec3{0, 0, -330}, 84, 84},
                            {foot + Vec3{0, 0, 30}, 100, 100}}, {0, 0, 6, 8}, 12, 0);
    return mesh;
}

// Returns where the lanterns around the stage are. There is none in the south, where the camera is.
std::vector<Vec3> GetLanternPositions() {
    constexpr f32 circleRadius = 92;
    std::vector<Vec3> positions;
    for (u32 i : {0, 2, 3, 4}) {
        const f32 angle = TURN * f32(i) / 5 + 0.3f;
        positions.push_back({circleRadius * std::cos(angle), circleRadius * std::sin(angle), 0});
    }
    return positions;
}

ModelMesh MakeLanternPosts() {
    ModelMesh mesh;
    for (const Vec3& foot : GetLanternPositions())
        ShapeAddRound(mesh, 0, {{foot + Vec3{0, 0, -38}, 3.5f, 3.5f}, {foot + Vec3{0, 0, -36}, 1.2f, 1.2f},
                                {foot + Vec3{0, 0, 2}, 2, 2}}, BARK, 8, 0);
    return mesh;
}

ModelMesh MakeLanternLights() {
    ModelMesh mesh;
    mesh.material = 1;
    for (const Vec3& foot : GetLanternPositions())
        ShapeAddRound(mesh, 0, {{foot + Vec3{0, 0, -47}, 1, 1}, {foot + Vec3{0, 0, -45}, 3, 3},
                                {foot + Vec3{0, 0, -39}, 3, 3}, {foot + Vec3{0, 0, -38}, 1, 1}}, {}, 8, 0);
    return mesh;
}

// Makes a dome that is visible from the inside, so the corners of its triangles are in reverse order.
ModelMesh MakeSky() {
    constexpr f32 skyRadius = 20'000;
    constexpr u32 ringCount = 12, sides = 24;
    ModelMesh mesh;
    std::vector<ShapeRing> rings;
    for (u32 i = 0; i <= ringCount; ++i) {        // from the zenith to a little below the horizon
        const f32 angle = TURN / 4 * (f32(i) / ringCount * 1.1f);
        const f32 radius = std::max(skyRadius * std::sin(angle), 1.0f);
        rings.push_back({{0, 0, -skyRadius * std::cos(angle)}, radius, radius});
    }
    ShapeAddRound(mesh, 0, rings, {}, sides, 0);
    for (size_t i = 0; i < mesh.indices.size(); i += 3)
        std::swap(mesh.indices[i], mesh.indices[i + 1]);
    return mesh;
}

// Draws the grain of a material. `getBrightness` gets coordinates from 0 to 1. Its pattern must continue from each edge
// to the opposite one, because the texture is tiled.
template <typename GetBrightness>
std::vector<u8> DrawTile(u32 size, u32 color, GetBrightness getBrightness) {
    ArtCanvas canvas(size, size);
    const ArtColor baseColor = ArtRgb(color);
    for (u32 y = 0; y < size; ++y)
        for (u32 x = 0; x < size; ++x) {
            const f32 brightness = getBrightness(f32(x) / f32(size), f32(y) / f32(size));
            canvas.pixels[y * size + x] = {std::clamp(baseColor.r * brightness, 0.f, 1.f),
                                           std::clamp(baseColor.g * brightness, 0.f, 1.f),
                                           std::clamp(baseColor.b * brightness, 0.f, 1.f), 1};
        }
    return canvas.ToTga();
}

// Draws the colours of the sky, from the zenith at the top to the ground below the horizon.
std::vector<u8> DrawSky() {
    const struct Band { f32 top, height; ArtColor from, to; } bands[] = {
        {0, 0.6f, ArtRgb(0x141C38), ArtRgb(0x5A3A48)},
        {0.6f, 0.22f, ArtRgb(0x5A3A48), ArtRgb(0xB06A3A)},
        {0.82f, 0.06f, ArtRgb(0xB06A3A), ArtRgb(0x111523)},
    };
    ArtCanvas canvas(16, 256);
    for (u32 y = 0; y < canvas.height; ++y) {
        const f32 v = f32(y) / f32(canvas.height);
        const Band* band = bands;
        while (band + 1 != std::end(bands) && v >= band[1].top)
            ++band;
        const f32 amount = std::min((v - band->top) / band->height, 1.f);
        const ArtColor color = ArtMix(band->from, band->to, amount);
        std::fill_n(canvas.pixels.begin() + y * canvas.width, canvas.width, color);
    }
    return canvas.ToTga();
}

// Draws needles in the left half and bark in the right half.
std::vector<u8> DrawTrees(u32 needleColor) {
    ArtCanvas tree(64, 64);
    CRandomLcg random(needleColor);
    for (u32 y = 0; y < tree.height; ++y)
        for (u32 x = 0; x < tree.width; ++x) {
            const ArtColor color = ArtRgb(x < tree.width / 2 ? needleColor : 0xA88060);
            const f32 brightness = 1.15f - 0.5f * f32(y) / f32(tree.height) + 0.3f * (random.NextFloat() - 0.5f);
            tree.pixels[y * tree.width + x] = {color.r * brightness, color.g * brightness, color.b * brightness, 1};
        }
    return tree.ToTga();
}

// The brightness of the textures is partly random, so that they have a grain.
void AddTextures(std::vector<ContentFile>& files) {
    CRandomLcg random(3);
    const auto getGrain = [&] { return random.NextFloat() - 0.5f; };
    const auto getGrassBrightness = [&](f32 u, f32 v) {
        const f32 patches = std::sin(TURN * (2 * u + v)) * std::cos(TURN * (3 * v - u));
        return 0.95f + 0.05f * patches + 0.35f * getGrain();
    };
    // Four rows of three stones. Every other row is offset by half a stone.
    const auto getStoneBrightness = [&](f32 u, f32 v) {
        const f32 row = v * 4, column = u * 3 + std::floor(row) / 2;
        const bool isJoint = std::fmod(row, 1.f) < 0.08f || std::fmod(column, 1.f) < 0.06f;
        return (isJoint ? 0.6f : 1.0f) + 0.2f * getGrain();
    };
    files.push_back({{GRASS_TEXTURE}, DrawTile(256, 0xA4BC66, getGrassBrightness)});
    files.push_back({{STONE_TEXTURE}, DrawTile(64, 0xECE2D0, getStoneBrightness)});
    files.push_back({{SKY_TEXTURE}, DrawSky()});
    files.push_back({{TREE_TEXTURE}, DrawTrees(0x6AA056)});
}

void AddGround(std::vector<ContentFile>& files) {
    ModelFile ground = MakeStaticModel(EDGE, 100);
    ground.meshes = {MakeGround(), MakeStones()};
    ground.materials = {{GRASS_TEXTURE}, {STONE_TEXTURE}};
    ground.locations = {{MODEL_AT_MIDDLE, {0, 0, -0.4f}, 0}};
    files.push_back({{GROUND}, ModelWrite(ground)});
}

void AddTrees(std::vector<ContentFile>& files) {
    ModelFile trees = MakeStaticModel(EDGE, 200);
    trees.meshes = {MakeTrees()};
    trees.materials = {{TREE_TEXTURE}};
    files.push_back({{TREES, TREES_WITH_SHADERS}, ModelWrite(trees)});
}

// Adds the forests in the background of the store, which have the same trees in other colours. The store's camera is at
// height 0, so the forests are lowered by the usual height of the camera.
void AddStoreForests(std::vector<ContentFile>& files) {
    constexpr f32 cameraHeight = 45;
    constexpr u32 leafColors[] = {0x6AA056, 0xC89040, 0xB05038, 0xD8E0E8, 0x5870A8};
    ModelFile forest = MakeStaticModel(EDGE, 200);
    forest.meshes = {MakeTrees(), MakeGround()};
    forest.meshes[1].material = 1;
    for (ModelMesh& mesh : forest.meshes)
        for (ModelVertex& vertex : mesh.vertices)
            vertex.position.z += cameraHeight;
    for (u32 scene = 0; scene < std::size(leafColors); ++scene) {
        files.push_back({{STORE_TREE_TEXTURE + scene}, DrawTrees(leafColors[scene])});
        forest.materials = {{STORE_TREE_TEXTURE + scene}, {GRASS_TEXTURE}};
        files.push_back({{STORE_FILE_FIRST_MODEL + scene}, ModelWrite(forest)});
    }
}

void AddTower(std::vector<ContentFile>& files) {
    ModelFile tower = MakeStaticModel(EDGE, 500);
    tower.meshes = {MakeTower()};
    tower.materials = {{STONE_TEXTURE}};
    files.push_back({{TOWER}, ModelWrite(tower)});
}

void AddLanterns(std::vector<ContentFile>& files) {
    files.push_back({{LIGHT_TEXTURE}, DrawTile(8, 0xFFDC96, [](f32, f32) { return 1.f; })});
    ModelFile lanterns = MakeStaticModel(120, 50);
    lanterns.meshes = {MakeLanternPosts(), MakeLanternLights()};
    lanterns.materials = {{TREE_TEXTURE}, {.texture = LIGHT_TEXTURE, .isLit = false}};
    files.push_back({{LANTERNS}, ModelWrite(lanterns)});
}

// The client always loads a model that it draws over the scene, such as mist. This evening is clear, so the model is a
// single triangle hidden below the stage.
void AddVeil(std::vector<ContentFile>& files) {
    constexpr Vec3 up = {0, 0, -1};
    ModelFile veil = MakeStaticModel(1, 1);
    veil.meshes = {{.vertices = {{{0, 0, 50}, 0, up, {}}, {{1, 0, 50}, 0, up, {}}, {{0, 1, 50}, 0, up, {}}},
                    .indices = {0, 1, 2}}};
    veil.materials = {{.texture = LIGHT_TEXTURE, .isLit = false}};
    files.push_back({{VEIL}, ModelWrite(veil)});
}

void AddSky(std::vector<ContentFile>& files) {
    ModelFile sky = MakeStaticModel(20'000, 20'000);
    sky.meshes = {MakeSky()};
    sky.materials = {{.texture = SKY_TEXTURE, .isLit = false}};
    files.push_back({{SKY}, ModelWrite(sky)});
}

}  // namespace

void ContentAddScenery(std::vector<ContentFile>& files) {
    AddTextures(files);
    AddGround(files);
    AddTrees(files);
    AddStoreForests(files);
    AddTower(files);
    AddLanterns(files);
    AddVeil(files);
    AddSky(files);
}
