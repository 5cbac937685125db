#include "Base/rtl/File.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrMatWrite.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Map/ZnInt.h"
#include "Engine/Model/MdlCluster.h"
#include "Host/Direct3D/D3DTypes.h"

#include <numbers>
#include <optional>
#include <string>

namespace {

constexpr u32 MAX_VERTICES = 0xFFFF;              // of a merged model
constexpr u32 MERGED_WITH_SWAY = 288;

// Sort orders. Plants under water are drawn before the water and the surf, so that they are visible through it. All
// others are drawn after them.
constexpr u32 BEFORE_WATER = 4, AFTER_WATER = 11;

// Makes the material for devices without shaders, and for ground whose light texture isn't ready yet.
HandlePtr<HGrMaterial> MakePlainMaterial(HGrTexture texture, bool isUnderWater) {
    constexpr u32 layerFlags = GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA, flags = 0x10080;
    return GrPlainMaterial(texture, GR_BLEND_BY_ALPHA, layerFlags, flags, isUnderWater ? BEFORE_WATER : AFTER_WATER);
}

// Moves the top of a plant in the wind, by the sine of a phase. The phase depends on the position, so that neighbouring
// plants sway alike. The light texture of the ground is also applied to the plants.
constexpr char SWAYING_VERTICES[] = R"(vs_1_1
    dcl_position v0
    dcl_texcoord v7
    dcl_texcoord1 v8
    dcl_texcoord2 v9
    def c7, 0.15915494, 0.25, 6.2831855, -3.1415927
    def c8, -0.00000025239851, 0.0000247609, -0.0013888397, 0.041666642
    def c9, 1, -0.5, 0, 0
    mul r0.xy, v9, c4.y
    add r0.xy, r0, c4.w
    mul r0.xy, r0, c7.x
    add r0.xy, r0, c7.y
    frc r0.xy, r0
    mul r0.xy, r0, c7.z
    add r0.xy, r0, c7.w
    mul r0.xy, r0, r0
    mul r1.xy, r0, c8.x
    add r1.xy, r1, c8.y
    mad r1.xy, r1, r0, c8.z
    mad r1.xy, r1, r0, c8.w
    mad r1.xy, r1, r0, c9.y
    mad r1.xy, r1, r0, c9.x
    mul r1.xy, r1, c4.x
    mov r2, v0
    mad r2.xy, r1, v8.y, r2
    m4x4 oPos, r2, c0
    mul r0.xy, v0, c6
    add oT0.xy, r0, c6.zwww
    mov oT1.xy, v7
)";
constexpr char SHADED_PIXELS[] = R"(ps_1_1
    tex t0
    tex t1
    mul r0, t1, c0
    mul r1.rgb, r0, c1
    mul r0.rgb, r0, c2
    lrp r0.rgb, t0.a, r1, r0
)";

// The textures of the material for swaying plants.
enum Texture : u32 { GROUND_LIGHT, PLANTS, TEXTURE_COUNT };

// Returns a texture stage with linear filtering.
GrMatWriteStage GetLinearStage(u32 texture, u32 addressMode) {
    return {texture, {{D3DSAMP_ADDRESSU, addressMode}, {D3DSAMP_ADDRESSV, addressMode},
                      {D3DSAMP_MAGFILTER, D3DTEXF_LINEAR}, {D3DSAMP_MINFILTER, D3DTEXF_LINEAR},
                      {D3DSAMP_MIPFILTER, D3DTEXF_LINEAR}}};
}

// Creates the pass that draws swaying plants. Both shader texts must outlive the pass.
GrMatWritePass CreatePlantPass(const std::string& vertexShader, const std::string& pixelShader) {
    GrMatWritePass pass;
    pass.stages = {GetLinearStage(GROUND_LIGHT, D3DTADDRESS_WRAP), GetLinearStage(PLANTS, D3DTADDRESS_CLAMP)};
    pass.renderStates = {
        {D3DRS_ALPHABLENDENABLE, 1}, {D3DRS_SRCBLEND, D3DBLEND_SRCALPHA},    {D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA},
        {D3DRS_ALPHATESTENABLE, 1},  {D3DRS_ALPHAFUNC, D3DCMP_GREATEREQUAL}, {D3DRS_ALPHAREF, 1}};
    // The registers of the constants: `first` is 4 for c4.
    pass.pixel = {pixelShader.c_str(), {{.name = "grModelColor", .first = 0, .count = 1},
                                        {.name = "lightAmbient", .first = 1, .count = 1},
                                        {.name = "lightDiffusePlusAmbient", .first = 2, .count = 1}}};
    pass.vertex = {vertexShader.c_str(), {{.name = "grViewProj", .first = 0, .count = 4},
                                          {.name = "znAfs", .first = 4, .count = 1},
                                          {.name = "znLight", .first = 6, .count = 1}}};
    pass.vertex.constants.insert(pass.vertex.constants.end(), std::begin(GR_MAT_FOG_CONSTANTS),
                                 std::end(GR_MAT_FOG_CONSTANTS));
    return pass;
}

// Returns the data of a material file for swaying plants, which are lit like the ground below them. With `isLitTwice`,
// they are twice as bright. The numbers below are defined by the format of material files (see GrMatData.cpp).
std::vector<u8> WriteMaterial(bool isUnderWater, bool isLitTwice) {
    constexpr u16 translucent = 0x80, readsColor = 0x20;
    constexpr u8 beforeWater = 3, afterWater = 8;
    const std::string vertexShader = std::string(SWAYING_VERTICES) + GR_MAT_FOG_TEXT;
    const std::string pixelShader = std::string(SHADED_PIXELS) + (isLitTwice ? "add r0.rgb, r0, r0\n" : "");
    GrMatWriteDesc desc;
    desc.textureCount = TEXTURE_COUNT;
    desc.sortOrder = isUnderWater ? beforeWater : afterWater;
    desc.flags = translucent | readsColor;
    // Without shaders, the result is the same as from MakePlainMaterial.
    constexpr u32 byAlpha = 6, fades = 0xA;
    desc.layers = {{.op = byAlpha, .flags = fades, .texture = PLANTS}};
    desc.techniques = {{"low", {CreatePlantPass(vertexShader, pixelShader)}}};
    return GrMaterialWriteData(desc);
}

// Makes the material for devices with shaders, once the ground has its light texture.
HandlePtr<HGrMaterial> MakeMaterial(HGrTexture plants, HGrTexture light, bool isUnderWater, bool isLitTwice) {
    constexpr u32 FLAGS = 0x80;
    static std::vector<u8> cachedData[2][2];
    std::vector<u8>& data = cachedData[isUnderWater][isLitTwice];
    if (data.empty())
        data = WriteMaterial(isUnderWater, isLitTwice);
    const HGrTexture textures[TEXTURE_COUNT] = {light, plants};
    return HandlePtr<HGrMaterial>(
        GrMaterialCreateFromData(u32(data.size()), data.data(), TEXTURE_COUNT, textures, 0, nullptr, FLAGS));
}

// Makes a placeholder for plants whose model is missing or isn't suitable for ground cover.
HandlePtr<HGrGeoset> MakePlaceholder() {
    constexpr f32 halfWidth = 16, height = 32;
    constexpr Vec3 up = {0, 0, -1};
    return GrPlainSquares(std::vector<GrLitVertex>{{{-halfWidth, 0, 0}, up, {0, 1}},
                                                   {{-halfWidth, 0, -height}, up, {0, 0}},
                                                   {{halfWidth, 0, 0}, up, {1, 1}},
                                                   {{halfWidth, 0, -height}, up, {1, 0}}});
}

u32 GetSwayConstantId() {
    static const u32 id = GrMatConstGetId("znAfs");
    return id;
}

struct ClusterPart { HGrGeoset geoset; GrPlacement placement; };          // a plant

// Merges as many of the first parts as possible into one model, and removes them from `parts`. Returns null if the
// first part is too large by itself.
HandlePtr<HGrModel> MergeParts(std::span<const ClusterPart>& parts, HGrMaterial material) {
    std::vector<HGrGeoset> geosets;
    std::vector<GrPlacement> placements;
    u32 vertexCount = 0;
    for (const ClusterPart& part : parts) {
        vertexCount += GrGeosetGetVertexCount(part.geoset);
        if (vertexCount > MAX_VERTICES)
            break;
        geosets.push_back(part.geoset);
        placements.push_back(part.placement);
    }
    if (geosets.empty())
        return nullptr;
    parts = parts.subspan(geosets.size());
    constexpr GrUvRows unchangedUv = {{1, 0, 0}, {0, 1, 0}};
    const std::vector<GrUvRows> uv(geosets.size(), unchangedUv);
    return HandlePtr<HGrModel>(GrModelCreateMerged(u32(geosets.size()), geosets.data(), material, placements.data(),
                                                   uv.data(), MERGED_WITH_SWAY));
}

} // namespace

// Loads the models of all ground cover, each only once.
void Zones::LoadClusterModels() {
    std::map<std::u16string, s32> indices;
    for (auto& [id, definition] : definitions)
        for (ZnLayer& layer : definition) {
            const bool isGroundCover = layer.level == 0;
            if (!isGroundCover)
                continue;
            for (ZnModel& model : layer.models) {
                const auto [entry, isNew] = indices.try_emplace(model.name, s32(clusterNames.size()));
                if (isNew)
                    clusterNames.push_back(model.name);
                model.cluster = entry->second;
            }
        }
    clusterModels.resize(clusterNames.size());
    const std::span<const std::u16string> allNames = clusterNames;
    LoadClusterModelFiles(allNames, 0);
}

// Loads these models into `clusterModels`, beginning at index `first`. A white placeholder replaces each missing model.
void Zones::LoadClusterModelFiles(std::span<const std::u16string> names, u32 first) {
    const u32 firstTexture = u32(clusterTextures.size());
    std::vector<HandlePtr<HGrTexture>> textures;
    std::optional<u32> white;
    for (ModelCluster& cluster : ClusterModelsLoad(names, textures)) {
        if (!cluster.geoset) {                    // the log says why
            missingClusters.Add(cluster.missingFileId);
            if (!white) {
                white = u32(textures.size());
                textures.emplace_back(GrTextureCreateSolidDefault(0xFFFFFFFF));
            }
            cluster = {MakePlaceholder(), *white};
        }
        const bool sways = cluster.flags & MODEL_CLUSTER_SWAYS;
        clusterModels[first++] = {std::move(cluster.geoset), firstTexture + cluster.texture, sways};
    }
    std::ranges::move(textures, std::back_inserter(clusterTextures));
}

void Zones::OnClusterArrival(u32 fileId) {
    for (u32 i = 0; i < clusterNames.size(); ++i)
        if (FileNameToId(clusterNames[i].c_str()) == fileId)          // a map can use several names for the same file
            LoadClusterModelFiles({&clusterNames[i], 1}, i);
    outdatedClusters.clear();
    for (const auto& [position, cluster] : clusters)
        outdatedClusters.push_back(position);
}

void Zones::RebuildOutdatedClusters() {
    constexpr u32 clustersPerFrame = 4;
    for (u32 i = 0; i < clustersPerFrame && !outdatedClusters.empty(); ++i) {
        const auto position = outdatedClusters.back();
        outdatedClusters.pop_back();
        if (clusters.erase(position))
            BuildCluster(position.first, position.second);
    }
}

// Returns the vertex at the upper left corner of the terrain cell that contains a position. Row 0 is at the top.
static TrnVertex GetTerrainVertex(const Rect& mapRect, const Vec2& position) {
    const Vec2 offset = {position.x - mapRect.left, mapRect.bottom - position.y};
    return {u32(std::max(offset.x, 0.0f) / TRN_CELL), u32(std::max(offset.y, 0.0f) / TRN_CELL)};
}

// Replaces the materials of blocks whose ground has received its light texture. If the device doesn't support the new
// material, this isn't tried again.
void Zones::LightClusters(const TrnTerrain& terrain) {
    if (!canLightClusters)
        return;
    for (auto& [position, cluster] : clusters) {
        if (cluster.usesGroundLight)
            continue;
        u32 level;
        const HandlePtr<HGrTexture> light(
            TrnGetChunkTexture(terrain, GetTerrainVertex(mapRect, cluster.centre), level));
        if (!light)
            continue;
        cluster.usesGroundLight = true;
        for (const ZnCluster::Part& part : cluster.parts) {
            const HandlePtr<HGrMaterial> material = MakeMaterial(clusterTextures[part.texture].get(), light.get(),
                                                                 part.isUnderWater, TrnHasDoubleLight(terrain));
            if (!GrDevValidateMaterial(nullptr, material.get())) {
                canLightClusters = false;
                return;
            }
            GrModelSetMaterial(part.model.get(), material.get());
        }
    }
}

void ZnUpdateSway(Zones& zones, f32 seconds, f32 windFactor) {
    constexpr f32 width = 16, frequency = 0.2f;   // units; radians a unit
    constexpr f64 turn = 2 * std::numbers::pi;
    static const u32 light = GrMatConstGetId("znLight");
    zones.swayPhase = std::fmod(zones.swayPhase + f64(seconds) * windFactor, turn);
    GrDevSetConstant(nullptr, GetSwayConstantId(), {width, frequency, 0, f32(zones.swayPhase)});
    // With this constant, the shader converts a position in the world to coordinates of a light texture. Each chunk of
    // the terrain has its own light texture.
    GrDevSetConstant(nullptr, light, {1 / TRN_CHUNK, -1 / TRN_CHUNK, -zones.mapRect.left / TRN_CHUNK,
                                      zones.mapRect.bottom / TRN_CHUNK});
}

// Returns the matrix that places a plant's model in the world, like ModelSetPosition. Its rows are the plant's vectors
// (see Orient). In a model, right is -x, forward is +y and up is -z, hence the signs.
static GrPlacement GetPlantPlacement(const ZnPlant& plant) {
    const Vec3 &forward = plant.forward, &up = plant.up, &position = plant.position;
    const Vec3 right = Vec3Cross(forward, up);
    return {{{-right.x, right.y, -right.z, position.x},
             {-forward.x, forward.y, -forward.z, position.y},
             {-up.x, up.y, -up.z, position.z}}};
}

namespace {

// The plants of a block. Only those with the same texture, and either all under water or all above it, can be merged.
struct PlantGroups {
    std::map<std::pair<u32, bool>, std::vector<ClusterPart>> partsByMaterial;         // by texture and `isUnderWater`
    bool sways = false;                           // true if any of the plants sways in the wind
};

// Adds the plants of a cell to the groups of its block.
void AddToGroups(PlantGroups& groups, const ZnCell& cell, const std::vector<Zones::ClusterModel>& models) {
    for (const ZnPlant& plant : cell.plants) {
        const Zones::ClusterModel& model = models[size_t(plant.layer->models[plant.modelIndex].cluster)];
        groups.sways |= model.sways;
        groups.partsByMaterial[{model.texture, plant.isUnderWater}].push_back(
            {model.geoset.get(), GetPlantPlacement(plant)});
    }
}

// Merges plants into as few models as possible.
std::vector<HandlePtr<HGrModel>> MergePlants(std::span<const ClusterPart> plants, HGrMaterial material, bool sways) {
    std::vector<HandlePtr<HGrModel>> models;
    while (!plants.empty()) {
        HandlePtr<HGrModel> merged = MergeParts(plants, material);
        if (!merged)                              // the next plant is too large: leave out this one and all after it
            break;
        GrModelSetLayer(merged.get(), GR_LAYER_GROUND_COVER);
        if (!sways)
            GrModelSetPartConstant(merged.get(), 0, GetSwayConstantId(), {0, 0, 0, 0});
        models.push_back(std::move(merged));
    }
    return models;
}

} // namespace

// Builds the models for all plants in a block of ground cover. If any of the plants sways in the wind, the whole block
// does.
void Zones::BuildCluster(s32 column, s32 row) {
    PlantGroups groups;
    for (s32 y = row; y < row + ZN_BLOCK; ++y)
        for (s32 x = column; x < column + ZN_BLOCK; ++x)
            if (const ZnCell* cell = levels[0].Find(x, y))
                AddToGroups(groups, *cell, clusterModels);

    ZnCluster cluster;
    for (const auto& [materialKey, plants] : groups.partsByMaterial) {
        const auto& [texture, isUnderWater] = materialKey;
        const HandlePtr<HGrMaterial> material = MakePlainMaterial(clusterTextures[texture].get(), isUnderWater);
        for (HandlePtr<HGrModel>& model : MergePlants(plants, material.get(), groups.sways))
            cluster.parts.push_back({std::move(model), texture, isUnderWater});
    }
    if (cluster.parts.empty())
        return;
    cluster.centre = {f32(column + ZN_BLOCK / 2) * TRN_CELL, f32(row + ZN_BLOCK / 2) * TRN_CELL};
    clusters.emplace(std::pair(column, row), std::move(cluster));
}
