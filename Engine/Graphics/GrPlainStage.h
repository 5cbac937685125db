#pragma once
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrStage.h"

#include <span>
#include <vector>

// A step in which the graphics card combines a texture or a colour with the result of the previous steps.
struct GrPlainStage {
    HGrTexture texture = nullptr;
    u32 sources = 0;                              // GrStageSource
    u32 colorOp = GR_BLEND_MODULATE;
    u32 flags = 0;                                // GrLayerFlags
    s32 transform = -1;                           // of the texture: an index, or -1 for none
};

// Makes a material with a single pass. It is blended over the image by its alpha, the product of the stages' alphas.
inline HandlePtr<HGrMaterial> GrPlainStageMaterial(std::span<const GrPlainStage> stages, u32 materialFlags,
                                                   u32 sortOrder) {
    const u32 blend = GR_BLEND_BY_ALPHA, stageCount = u32(stages.size());
    std::vector<HGrTexture> textures;
    std::vector<u32> sources, colorOps, flags;
    std::vector<s32> transforms;
    for (const GrPlainStage& stage : stages) {
        textures.push_back(stage.texture);
        sources.push_back(stage.sources);
        colorOps.push_back(stage.colorOp);
        flags.push_back(stage.flags);
        transforms.push_back(stage.transform);
    }
    const std::vector<u32> alphaOps(stageCount, GR_BLEND_MODULATE);
    GrStageArrays arrays = {};
    arrays.passCount = 1;
    arrays.passBlends = &blend;
    arrays.stagesPerPass = &stageCount;
    arrays.stageCount = stageCount;
    arrays.sourceMasks = sources.data();
    arrays.textures = textures.data();
    arrays.colorOps = colorOps.data();
    arrays.alphaOps = alphaOps.data();
    arrays.stageFlags = flags.data();
    arrays.transforms = transforms.data();
    return HandlePtr<HGrMaterial>(GrMaterialCreateFromStages(arrays, materialFlags, sortOrder));
}
