#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>
#include <string>
#include <vector>

// Loads models for ground cover. Thousands of them are drawn at once, so they are drawn from geosets and not as model
// instances. The model files may have only one part, with one plain material.

enum ModelClusterFlags : u32 { MODEL_CLUSTER_SWAYS = 0x1, MODEL_CLUSTER_TEXTURED = 0x2 };

struct ModelCluster {
    HandlePtr<HGrGeoset> geoset;                  // null if the file is missing or unsuitable
    u32 texture = 0;                              // index in `textures`
    u32 flags = 0;
    u32 missingFileId = 0;                        // the missing file if it may still arrive, or 0
};
// Returns a cluster for each name. Models with the same texture share it.
std::vector<ModelCluster> ClusterModelsLoad(std::span<const std::u16string> names,
                                            std::vector<HandlePtr<HGrTexture>>& textures);
