#include "Engine/Model/MdlCluster.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/MdlBuild.h"
#include "Engine/Model/MdlLoad.h"

namespace {

constexpr u32 TEX_STRAIGHT_COLORS = 0x40000;

// Ground cover is drawn with a single texture, which is blended by its alpha. Returns whether the material is meant to
// be drawn in this way.
bool IsClusterMaterial(const MdlMaterial& material, std::span<const MdlStage> stages) {
    const bool hasOtherFlags = material.flags & ~GR_MATERIAL_TWO_SIDED;
    if (hasOtherFlags || material.stageCount == 0)
        return false;
    const MdlStage& stage = stages[material.firstStage];
    const bool hasOtherStageFlags = stage.flags & ~u32(GR_LAYER_ALPHA_TEST);
    return !hasOtherStageFlags && stage.op == GR_BLEND_BY_ALPHA;
}

// Returns whether a model has only one part, with a suitable material. Materials with programs aren't checked.
bool HasClusterContent(const ModelGeometry& geometry) {
    if (geometry.geosets.size() != 1 || geometry.MaterialCount() != 1 || geometry.hasBlitIds ||
        geometry.textureNames.empty())
        return false;
    return geometry.materials.empty() || IsClusterMaterial(geometry.materials[0], geometry.stages);
}

// Returns true if a model is suitable for ground cover. Otherwise, logs an error and returns false.
bool IsCluster(const ModelGeometry& geometry) {
    if (!HasClusterContent(geometry)) {
        LogPrintf(LOG_ERROR, "Model: GetClusterInfo failed on '%S' (undefined)",
                  FileNameForLog(geometry.name.c_str()));
        return false;
    }
    const bool isOneSided = !geometry.materials.empty() && !(geometry.materials[0].flags & GR_MATERIAL_TWO_SIDED);
    if (isOneSided)
        LogPrintf(LOG_PERF, "ClusterModel '%S' doesn't use GR_MATERIAL_DISABLE_CULLING",
                  FileNameForLog(geometry.name.c_str()));
    return true;
}

}  // namespace

std::vector<ModelCluster> ClusterModelsLoad(std::span<const std::u16string> names,
                                            std::vector<HandlePtr<HGrTexture>>& textures) {
    std::vector<ModelCluster> clusters;
    std::vector<std::u16string> textureNames;     // the name of each texture
    for (const std::u16string& name : names) {
        ModelCluster& cluster = clusters.emplace_back();
        const MdlRef<ModelGeometry> geometry = MdlLoadModelFile(name.c_str(), MDL_WANT_GEOMETRY).geometry;
        cluster.missingFileId = geometry->pendingFileId;
        if (geometry->IsEmpty() || !IsCluster(*geometry))
            continue;
        MdlCreateGeosets(*geometry);
        cluster.geoset.reset(HandleDuplicate(geometry->levels[0][0].get()));
        if (geometry->geosets[0].format & (GR_FVF_TEX0 | GR_FVF_TEX1))
            cluster.flags |= MODEL_CLUSTER_TEXTURED;
        if (geometry->flags & MDL_GEO_SWAYS)
            cluster.flags |= MODEL_CLUSTER_SWAYS;

        const std::u16string texture = MdlResolveName(name, geometry->textureNames[0].c_str());
        while (cluster.texture < textureNames.size() &&
               StrCompareNIW(textureNames[cluster.texture].c_str(), texture.c_str()) != 0)
            ++cluster.texture;
        if (cluster.texture == textureNames.size()) {
            textureNames.push_back(texture);
            textures.emplace_back(GrTextureCreateFromFile(texture.c_str(), TEX_STRAIGHT_COLORS));
        }
    }
    return clusters;
}
