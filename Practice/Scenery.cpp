#include "Practice/Scenery.h"
#include "Base/rtl/Random.h"
#include "Engine/Model/MdlApi.h"
#include "Practice/ArtCanvas.h"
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

ModelMesh MakeGround() {
    constexpr u32 rings = 30, sides = 56;
    constexpr f32 tileSize = 210;
    ModelMesh mesh;
    for (u32 ring = 0; ring <= rings; ++ring)
        for (u32 side = 0; side <= sides; ++side) {
            const f32 fraction = f32(ring) / rings, distance = EDGE * fraction * fraction,
                      angle = TURN * f32(side) / sides;
            const Vec2 position{distance * std::cos(angle), distance * std::sin(angle)};
            mesh.vertices.push_back({{position.x, position.y, GetGroundHeight(position)},
                                     0,
                                     GetGroundNormal(position),
                                     {position.x / tileSize, position.y / tileSize}});
        }
    for (u32 ring = 0; ring < rings; ++ring)
        for (u32 side = 0; side < sides; ++side) {
            const u32 innerCorner = ring * (sides + 1) + side, outerCorner = innerCorner + sides + 1;
            for (u32 corner :
                 {innerCorner, innerCorner + 1, outerCorner, outerCorner, innerCorner + 1, outerCorner + 1})
                mesh.indices.push_back(u16(corner));
        }
    return mesh;
}

// Makes a round stage in the middle, and standing stones around it.
ModelMesh MakeStones() {
    ModelMesh mesh;
    mesh.material = 1;
    ShapeAddRound(mesh, 0, {{{0, 0, -0.4f}, 0, 0}, {{0, 0, -0.4f}, STAGE, STAGE}, {{0, 0, 4}, STAGE + 3, STAGE + 3}},
                  {}, 40, 0);
    for (ModelVertex& vertex : mesh.vertices)     // repeat the texture like paving stones
        vertex.texture = {vertex.position.x / 60, vertex.position.y / 60};
    for (u32 i = 0; i < 9; ++i) {
        const f32 angle = TURN * (f32(i) + 0.5f) / 9, height = 52 + 17 * std::sin(f32(i) * 2.4f);
        const Vec3 foot{130 * std::cos(angle), 130 * std::sin(angle), 0};
        ShapeAddRound(mesh, 0, {{foot + Vec3{0, 0, -height}, 7, 6}, {foot + Vec3{1, 0, -height / 2}, 10, 8},
                                {foot + Vec3{0, 0, 6}, 12, 10}}, {0, 0, 2, 2}, 8, 2);
    }
    return mesh;
}

ModelMesh MakeTrees() {
    ModelMesh mesh;
    CRandomLcg random(7);
    for (u32 i = 0; i < 90; ++i) {
        const f32 angle = TURN * random.NextFloat(), distance = 230 + 1100 * random.NextFloat() * random.NextFloat();
        const Vec2 position{distance * std::cos(angle), distance * std::sin(angle)};
        const f32 size = 0.8f + 0.7f * random.NextFloat();
        const Vec3 foot{position.x, position.y, GetGroundHeight(position) + 2};
        auto ring = [&](f32 height, f32 radius) {
            return ShapeRing{foot + Vec3{0, 0, -height * size}, radius * size, radius * size};
        };
        ShapeAddRound(mesh, 0, {ring(70, 2.5f), ring(0, 6)}, {0.55f, 0, 0.95f, 1}, 6, 0);
        for (f32 level : {0.0f, 1.0f, 2.0f})
            ShapeAddRound(mesh, 0, {ring(86 + 42 * level, 0.5f), ring(32 + 34 * level, 34 - 8 * level),
                                    ring(36 + 34 * level, 4)}, {0.05f, 0, 0.45f, 1}, 9, 0);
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

// Makes posts around the stage, or the lights on them. There is none in the south, where the camera is.
ModelMesh MakeLanterns(bool isLight) {
    ModelMesh mesh;
    mesh.material = isLight;
    for (u32 i : {0, 2, 3, 4}) {
        const f32 angle = TURN * f32(i) / 5 + 0.3f;
        const Vec3 foot{92 * std::cos(angle), 92 * std::sin(angle), 0};
        if (isLight)
            ShapeAddRound(mesh, 0, {{foot + Vec3{0, 0, -47}, 1, 1}, {foot + Vec3{0, 0, -45}, 3, 3},
                                    {foot + Vec3{0, 0, -39}, 3, 3}, {foot + Vec3{0, 0, -38}, 1, 1}}, {}, 8, 0);
        else
            ShapeAddRound(mesh, 0, {{foot + Vec3{0, 0, -38}, 3.5f, 3.5f}, {foot + Vec3{0, 0, -36}, 1.2f, 1.2f},
                                    {foot + Vec3{0, 0, 2}, 2, 2}}, {0.55f, 0, 0.95f, 1}, 8, 0);
    }
    return mesh;
}

// Makes a dome that is visible from inside. So the corners of its triangles are in the opposite order.
ModelMesh MakeSky() {
    constexpr f32 RADIUS = 20'000;
    ModelMesh mesh;
    std::vector<ShapeRing> rings;
    for (u32 i = 0; i <= 12; ++i) {
        const f32 angle = TURN / 4 * (f32(i) / 12 * 1.1f), radius = std::max(RADIUS * std::sin(angle), 1.0f);
        rings.push_back({{0, 0, -RADIUS * std::cos(angle)}, radius, radius});
    }
    ShapeAddRound(mesh, 0, rings, {}, 24, 0);
    for (size_t i = 0; i < mesh.indices.size(); i += 3)
        std::swap(mesh.indices[i], mesh.indices[i + 1]);
    return mesh;
}

// Draws the grain of a material. `getBrightness` gets coordinates from 0 to 1. The texture repeats at its
// edges.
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

std::vector<u8> DrawSky() {
    ArtCanvas canvas(16, 256);
    const ArtColor top = ArtRgb(0x141C38), middle = ArtRgb(0x5A3A48), low = ArtRgb(0xB06A3A),
                   ground = ArtRgb(0x111523);
    auto mix = [](const ArtColor& from, const ArtColor& to, f32 amount) {
        return ArtColor{from.r + (to.r - from.r) * amount, from.g + (to.g - from.g) * amount,
                        from.b + (to.b - from.b) * amount, 1};
    };
    for (u32 y = 0; y < canvas.height; ++y) {
        const f32 v = f32(y) / f32(canvas.height);
        const ArtColor color = v < 0.6f    ? mix(top, middle, v / 0.6f)
                               : v < 0.82f ? mix(middle, low, (v - 0.6f) / 0.22f)
                                           : mix(low, ground, std::min((v - 0.82f) / 0.06f, 1.f));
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

}  // namespace

void ContentAddScenery(std::vector<ContentFile>& files) {
    CRandomLcg random(3);
    files.push_back({{GRASS_TEXTURE}, DrawTile(256, 0xA4BC66, [&](f32 u, f32 v) {
        const f32 patches = std::sin(TURN * (2 * u + v)) * std::cos(TURN * (3 * v - u));
        return 0.95f + 0.05f * patches + 0.35f * (random.NextFloat() - 0.5f);
    })});
    files.push_back({{STONE_TEXTURE}, DrawTile(64, 0xECE2D0, [&](f32 u, f32 v) {
        const bool isJoint = std::fmod(v * 4, 1.f) < 0.08f || std::fmod(u * 3 + std::floor(v * 4) / 2, 1.f) < 0.06f;
        return (isJoint ? 0.6f : 1.0f) + 0.2f * (random.NextFloat() - 0.5f);
    })});
    files.push_back({{SKY_TEXTURE}, DrawSky()});
    files.push_back({{TREE_TEXTURE}, DrawTrees(0x6AA056)});

    ModelFile ground = MakeStaticModel(EDGE, 100);
    ground.meshes = {MakeGround(), MakeStones()};
    ground.materials = {{GRASS_TEXTURE}, {STONE_TEXTURE}};
    ground.locations = {{MODEL_AT_MIDDLE, {0, 0, -0.4f}, 0}};
    files.push_back({{GROUND}, ModelWritePacked(ground)});
    ModelFile trees = MakeStaticModel(EDGE, 200);
    trees.meshes = {MakeTrees()};
    trees.materials = {{TREE_TEXTURE}};
    files.push_back({{TREES, TREES_WITH_SHADERS}, ModelWritePacked(trees)});
    // The forests behind the store. The camera there is at height 0, so lower them by the usual height of the camera.
    constexpr f32 cameraHeight = 45;
    constexpr u32 leafColors[] = {0x6AA056, 0xC89040, 0xB05038, 0xD8E0E8, 0x5870A8};
    trees.meshes.push_back(MakeGround());
    trees.meshes.back().material = 1;
    for (ModelMesh& mesh : trees.meshes)
        for (ModelVertex& vertex : mesh.vertices)
            vertex.position.z += cameraHeight;
    for (u32 scene = 0; scene < std::size(leafColors); ++scene) {
        files.push_back({{STORE_TREE_TEXTURE + scene}, DrawTrees(leafColors[scene])});
        trees.materials = {{STORE_TREE_TEXTURE + scene}, {GRASS_TEXTURE}};
        files.push_back({{STORE_FILE_FIRST_MODEL + scene}, ModelWritePacked(trees)});
    }
    ModelFile tower = MakeStaticModel(EDGE, 500);
    tower.meshes = {MakeTower()};
    tower.materials = {{STONE_TEXTURE}};
    files.push_back({{TOWER}, ModelWritePacked(tower)});
    files.push_back({{LIGHT_TEXTURE}, DrawTile(8, 0xFFDC96, [](f32, f32) { return 1.f; })});
    ModelFile lanterns = MakeStaticModel(120, 50);
    lanterns.meshes = {MakeLanterns(false), MakeLanterns(true)};
    lanterns.materials = {{TREE_TEXTURE}, {.texture = LIGHT_TEXTURE, .isLit = false}};
    files.push_back({{LANTERNS}, ModelWritePacked(lanterns)});
    // The client always loads a model that it draws over the scene, such as mist. This evening is clear, so the model
    // is a single triangle hidden below the stage.
    ModelFile veil = MakeStaticModel(1, 1);
    veil.meshes = {{.vertices = {{{0, 0, 50}, 0, {0, 0, -1}, {}}, {{1, 0, 50}, 0, {0, 0, -1}, {}},
                                 {{0, 1, 50}, 0, {0, 0, -1}, {}}},
                    .indices = {0, 1, 2}}};
    veil.materials = {{.texture = LIGHT_TEXTURE, .isLit = false}};
    files.push_back({{VEIL}, ModelWritePacked(veil)});
    ModelFile sky = MakeStaticModel(20'000, 20'000);
    sky.meshes = {MakeSky()};
    sky.materials = {{.texture = SKY_TEXTURE, .isLit = false}};
    files.push_back({{SKY}, ModelWritePacked(sky)});
}
