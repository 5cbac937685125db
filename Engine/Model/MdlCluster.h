#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>
#include <string>
#include <vector>

// Ground cover is drawn from bare geosets, thousands at once, and not as models. For that a model file may have only
// one part with one plain material.

enum ModelClusterFlags : u32 { MODEL_CLUSTER_SWAYS = 0x1, MODEL_CLUSTER_TEXTURED = 0x2 };

struct ModelCluster {
    HandlePtr<HGrGeoset> geoset;                  // null: the file is missing or unsuitable
    u32 texture = 0;                              // index in the list of textures
    u32 flags = 0;
    u32 awaited = 0;                              // the file, when it may still come
};
// One entry for each name; models with the same texture share it.
std::vector<ModelCluster> ClusterModelsLoad(std::span<const std::u16string> names,
                                            std::vector<HandlePtr<HGrTexture>>& textures);
