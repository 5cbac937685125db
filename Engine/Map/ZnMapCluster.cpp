#include "Engine/Graphics/GrGeo.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/ZnInt.h"
#include "Engine/Model/MdlCluster.h"

namespace {

constexpr u32 MOST_VERTICES = 0xFFFF;             // of one model

HandlePtr<HGrMaterial> MakeMaterial(HGrTexture texture) {
    constexpr u32 OP = 7, LAYER_FLAGS = 18, FLAGS = 0x10080;
    return HandlePtr<HGrMaterial>(GrMaterialCreate(1, &texture, &OP, &LAYER_FLAGS, nullptr, nullptr, FLAGS, 0));
}

} // namespace

void Zones::LoadClusterModels() {
    std::map<std::u16string, s32> numbers;
    std::vector<std::u16string> names;
    for (auto& [id, definition] : definitions)
        for (ZnLayer& layer : definition)
            for (ZnModel& model : layer.models) {
                if (layer.level != 0)
                    continue;
                const auto [at, isNew] = numbers.try_emplace(model.name, s32(names.size()));
                if (isNew)
                    names.push_back(model.name);
                model.cluster = at->second;
            }
    std::vector<HandlePtr<HGrTexture>> textures;
    for (ModelCluster& cluster : ClusterModelsLoad(names, textures))
        clusterModels.push_back({std::move(cluster.geoset), cluster.texture});
    for (const auto& texture : textures)
        clusterMaterials.push_back(MakeMaterial(texture.get()));
}

void Zones::BuildCluster(s32 column, s32 row) {
    struct Part { HGrGeoset geoset; GrPlacement placement; };
    std::vector<std::vector<Part>> byTexture(clusterMaterials.size());
    for (s32 y = row; y < row + ZN_BLOCK; ++y)
        for (s32 x = column; x < column + ZN_BLOCK; ++x)
            if (const ZnCell* cell = levels[0].Find(x, y))
                for (const ZnPlant& plant : cell->plants) {
                    const ClusterModel& model = clusterModels[size_t(plant.layer->models[plant.model].cluster)];
                    if (!model.geoset)
                        continue;                 // missing or unsuitable; the log told
                    const Vec3 &f = plant.forward, &u = plant.up, s = Vec3Cross(f, u), &p = plant.position;
                    byTexture[model.texture].push_back(
                        {model.geoset.get(), {{{-s.x, s.y, -s.z, p.x}, {-f.x, f.y, -f.z, p.y},
                                               {-u.x, u.y, -u.z, p.z}}}});
                }
    ZnCluster cluster;
    for (size_t texture = 0; texture < byTexture.size(); ++texture) {
        const std::vector<Part>& parts = byTexture[texture];
        for (size_t first = 0; first < parts.size();) {
            std::vector<HGrGeoset> geosets;
            std::vector<GrPlacement> placements;
            u32 vertices = 0;
            for (; first < parts.size(); ++first) {
                const u32 more = GrGeosetGetVertexCount(parts[first].geoset);
                if (vertices + more > MOST_VERTICES)
                    break;
                vertices += more;
                geosets.push_back(parts[first].geoset);
                placements.push_back(parts[first].placement);
            }
            if (geosets.empty())
                break;                            // one alone is too large
            const std::vector<GrUvRows> uv(geosets.size(), {{1, 0, 0}, {0, 1, 0}});
            cluster.models.emplace_back(GrModelCreateMerged(u32(geosets.size()), geosets.data(),
                                                            clusterMaterials[texture].get(),
                                                            placements.data(), uv.data(), 0));
            const HGrModel model = cluster.models.back().get();
            GrModelSetLayer(model, GR_LAYER_GROUND_COVER);
            GrTransPush(GR_TRANS_WORLD);
            GrTransIdentity(GR_TRANS_WORLD);
            GrModelSetTransform(model, 0);
            GrTransPop(GR_TRANS_WORLD, 1);
        }
    }
    if (cluster.models.empty())
        return;
    cluster.centre = {f32(column + ZN_BLOCK / 2) * ZN_CELL, f32(row + ZN_BLOCK / 2) * ZN_CELL};
    clusters.emplace(std::pair(column, row), std::move(cluster));
}
