#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrMatWrite.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Model/MdlLoad.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"

#include <cstring>

// The material layers of a surface are stored in the model's file, as in the practice world, or in a file of their own.
// Both have to look the same.

namespace {

constexpr u32 LIT = GR_LAYER_MODULATE_COLOR | GR_LAYER_VERTEX_COLOR, SLIDE_ANIMATION = 1;
struct Layer {
    u32 op, flags;
    s32 coordinates;                              // set of texture coordinates; negative: calculated from the camera
    bool isSliding = false;                       // moves across the surface
};
constexpr u32 FIRST_PROP = 940'041, FIRST_FILE = 0xE0'0000;
const std::vector<Layer> SURFACES[] = {           // of the meadow's firs, oaks, rocks, huts and well
    {{GR_BLEND_REPLACE, LIT, 0}},
    {{GR_BLEND_REPLACE, LIT, 0}, {GR_BLEND_ADD, 0, GR_TEXARRAY_CAMERA_REFLECTION}},
    {{GR_BLEND_BY_ALPHA, LIT, 1}},
    {{GR_BLEND_REPLACE, LIT, 0}, {GR_BLEND_MODULATE, 0, 1}},
    {{GR_BLEND_REPLACE, LIT, 0, true}, {GR_BLEND_ADD, 0, 1, true}},
};

// Adds a second set of texture coordinates, which depend on the position.
void AddTextureCoordinates(MdlGeoset& geoset) {
    const u32 size = GrFvfGetVertexSize(geoset.format);
    std::vector<u8> vertices;
    for (auto vertex = geoset.vertices.begin(); vertex != geoset.vertices.end(); vertex += size) {
        Vec3 position;
        std::memcpy(&position, &*vertex, sizeof position);
        const Vec2 coordinates{(position.x + position.y) / 60, position.z / 60};
        const u8* bytes = reinterpret_cast<const u8*>(&coordinates);
        vertices.insert(vertices.end(), vertex, vertex + size);
        vertices.insert(vertices.end(), bytes, bytes + sizeof coordinates);
    }
    geoset.vertices = std::move(vertices);
    geoset.format |= GR_FVF_TEX1;
}

// Writes the layers to a material file.
void WriteMaterial(u32 file, const std::vector<Layer>& layers) {
    // Flags and other values of the file format
    constexpr u16 isLit = 0x2, hasCameraVectors = 0x40, isTranslucent = 0x180;
    constexpr u32 modulatedByLight = 0x12, transformed = 0x400, opaqueOrder = 1, translucentOrder = 8;
    const bool isGlass = layers[0].op == GR_BLEND_BY_ALPHA;
    GrMatWriteDesc desc{.texArrayCount = 2, .textureCount = u8(layers.size())};
    desc.sortOrder = isGlass ? translucentOrder : opaqueOrder;
    desc.flags = isLit | (isGlass ? isTranslucent : 0);
    for (const Layer& layer : layers) {
        const bool isMoved = layer.isSliding || layer.coordinates < 0;
        desc.flags |= layer.coordinates < 0 ? hasCameraVectors : 0;
        // In material files, the values from GR_BLEND_BY_ALPHA on are smaller by 1.
        desc.layers.push_back({.op = layer.op < GR_BLEND_BY_ALPHA ? layer.op : layer.op - 1,
                               .texArray = layer.coordinates,
                               .transform = isMoved ? s32(desc.transformCount++) : -1,
                               .flags = (layer.flags ? modulatedByLight : 0) | (isMoved ? transformed : 0),
                               .texture = s32(desc.layers.size())});
    }
    const std::vector<u8> data = GrMaterialWriteData(desc);
    const HandlePtr<HFile> material(FileOpenId(file, ExeFileWrite));
    FileWrite(material.get(), data.data(), u32(data.size()));
}

// Replaces the layers of a model. `fileOrNone` is a material file that contains them, or 0 to store them in the model.
void SetLayers(const MdlLoaded& model, const std::vector<Layer>& layers, u32 fileOrNone) {
    ModelGeometry& geometry = *model.geometry;
    for (MdlGeoset& geoset : geometry.geosets)
        AddTextureCoordinates(geoset);
    auto definitionFile = std::make_shared<MdlDefinitionFile>(*model.definition->file);
    definitionFile->texAnimKeys = {{{0.5f, 0.5f, 0}, {{0}, {{0.3f, 0, 0}}}, {}}};
    model.definition->skeleton.texAnims = definitionFile->skeleton.texAnims = {{MDL_TEXANIM_CLOCK, SLIDE_ANIMATION, 0}};
    model.definition->file = definitionFile;

    geometry.materials.clear();
    geometry.stages.clear();
    MdlProgram program{.flags = GR_MATERIAL_TWO_SIDED, .stageCount = u32(layers.size())};
    for (const Layer& layer : layers) {
        const u32 animation = layer.isSliding ? SLIDE_ANIMATION : 0;
        const bool isMoved = layer.isSliding || layer.coordinates < 0;
        geometry.flags |= layer.coordinates < 0 ? u32(MDL_GEO_REMAP_TRANSFORM) : 0;
        if (fileOrNone)
            geometry.programStages.push_back({0, 0, MDL_BLIT_NONE});
        else
            geometry.stages.push_back({MDL_BLIT_NONE, layer.flags | (isMoved ? u32(GR_LAYER_TRANSFORMED) : 0),
                                       layer.coordinates, animation, 0, layer.op, 0});
        if (fileOrNone && isMoved) {
            geometry.params.push_back({animation, 0, layer.coordinates < 0});
            ++program.paramCount;
        }
    }
    if (fileOrNone) {
        geometry.programNames = {FileIdToName(fileOrNone).text};
        geometry.programs = {program};
    } else {
        geometry.materials = {{.flags = GR_MATERIAL_TWO_SIDED, .stageCount = u32(layers.size())}};
    }
}

// Returns a screenshot of the meadow with the layers of `SURFACES`.
std::vector<u32> SaveMeadowScreenshot(bool usesFiles) {
    Player player;
    std::vector<MdlLoaded> models;                // keeps the changed models loaded
    player.net.Do([&] {
        for (u32 i = 0; i < std::size(SURFACES); ++i) {
            WriteMaterial(FIRST_FILE + i, SURFACES[i]);
            models.push_back(MdlLoadModelFile(FileIdToName(FIRST_PROP + i), MDL_WANT_BOTH));
            SetLayers(models.back(), SURFACES[i], usesFiles ? FIRST_FILE + i : 0);
        }
    });
    player.EnterWorld();
    std::vector<u32> pixels = StageSaveScreenshot(player.net.Window(), usesFiles ? "Materials-Files" : "Materials");
    player.net.Do([&] { models.clear(); });
    return pixels;
}

}  // namespace

TEST(MaterialFiles, LookTheSameAsLayersInModelFiles) {
    const std::vector<u32> expected = SaveMeadowScreenshot(false), actual = SaveMeadowScreenshot(true);
    size_t differentValues = 0;
    for (size_t i = 0; i < expected.size(); ++i)
        for (u32 shift = 0; shift < 24; shift += 8)
            differentValues += std::abs(s32(expected[i] >> shift & 0xFF) - s32(actual[i] >> shift & 0xFF)) > 16;
    EXPECT_LT(differentValues, expected.size() / 500) << "only blinking objects may differ";
}
