/*
 * Creates textures of a single colour from one compressed block, and materials that show them.
 * SolidBlock chooses the format by the alpha of the colour and lets all levels point to the same
 * words. GrMaterialCreateSolid() builds on such a texture and caches its materials, so equal
 * requests share one.
 */
#include "Base/rtl/HandleCache.h"
#include "Engine/Graphics/GrMat.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Image/ImgDxt.h"

namespace {

constexpr ImgSize SOLID_SIZE{4, 4};
// 4 x 4, 2 x 2 and 1 x 1 pixels. Even the smaller levels take up a whole block.
constexpr u32 SOLID_LEVELS = 3;

// A compressed block of 4 x 4 pixels with a single colour. All levels use the same block.
struct SolidBlock {
    ImgFormat format = IMG_DXT1;
    u32 words[4];
    // These point into `words` of the same object, so a copied SolidBlock would still refer to the
    // original.
    const u8* levels[SOLID_LEVELS];

    explicit SolidBlock(GrColor color) {
        constexpr bool allowThreeColors = true;   // only DXT1 has blocks with three colours
        u32 alpha = color >> 24;
        if (alpha == 0) {
            // Two equal end colours select the DXT1 mode with three colours, in which the index 3,
            // here set for each texel, means transparent.
            words[0] = words[1] = 0xFFFFFFFF;     // transparent in every texel
        } else if (alpha == 255) {
            DxtEncodeSolidBlock(words, color, allowThreeColors);
        } else {
            format = IMG_DXT5;
            DxtSolidAlphaBlock(words, alpha);     // DXT5 has the alpha in front of the colour
            // For example, 0x80FF0000 has an alpha of 128: words 0 and 1 get the alpha, and words
            // 2 and 3 the colour.
            DxtEncodeSolidBlock(words + 2, color, !allowThreeColors);
        }
        for (const u8*& level : levels)
            level = reinterpret_cast<const u8*>(words);
    }
};

}  // namespace

HGrTexture GrTextureCreateSolid(GrColor color, u32 flags) {
    SolidBlock block(color);
    return GrTextureCreate(block.levels, block.format, SOLID_SIZE, SOLID_LEVELS, flags);
}

HGrTexture GrTextureCreateSolidDefault(GrColor color) {
    return GrTextureCreateSolid(color, 0);
}

HGrTextureCube GrTextureCubeCreateSolid(GrColor color, u32 flags) {
    SolidBlock block(color);
    const u8* const* faces[6] = {block.levels, block.levels, block.levels, block.levels, block.levels, block.levels};
    return GrTextureCubeCreate(faces, block.format, SOLID_SIZE, SOLID_LEVELS, flags);
}

HGrMaterial GrMaterialCreateSolid(GrColor color, u32 materialFlags, u32 textureFlags) {
    static auto& cache = *new THandleCache<HGrMaterial>;          // never destroyed, like the tables of ids
    std::string key;
    // All three values belong to the key, since each of them affects the result.
    for (u32 value : {color, materialFlags, textureFlags})
        AppendToKey(key, value);
    auto& materials = cache.Get(key);
    if (!materials.empty())
        return HandleDuplicate(materials[0].get());
    HandlePtr<HGrTexture> texture(GrTextureCreateSolid(color, textureFlags));
    HGrTexture handle = texture.get();
    u32 op = color >> 24 == 255 ? GR_BLEND_REPLACE : GR_BLEND_BY_ALPHA;
    materials.emplace_back(GrMaterialCreate(1, &handle, &op, nullptr, nullptr, nullptr, materialFlags, 0));
    // The cache keeps its own handle, so callers close only their duplicate.
    return HandleDuplicate(materials[0].get());
}

HGrMaterial GrMaterialCreateSolidDefault(GrColor color) {
    return GrMaterialCreateSolid(color, 0, 0);
}
