#include "Engine/Model/CpsTex.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Image/ImgUnpack.h"
#include "Engine/Model/CpsData.h"
#include "Engine/Model/MdlLoad.h"
#include "Game/Const/ConstGuild.h"

#include <algorithm>
#include <bit>
#include <unordered_map>

namespace {

constexpr u32 TEX_DYNAMIC = 0x40, TEX_HALVED = 0x8;
constexpr u32 HALVED = 0x80000000;                // set in the keys of textures with half the resolution

struct CachedTexture {
    HandlePtr<HGrTexture> texture;
    bool isSubstitute = false;
};
std::unordered_map<u32, CachedTexture> s_textures;

u32 GetDivisor(u32 resolution) { return resolution == COMPOSITE_HALF ? 2 : 1; }

HandlePtr<HGrTexture> ShareHandle(const HandlePtr<HGrTexture>& texture) {
    return HandlePtr<HGrTexture>(HandleDuplicate(texture.get()));
}

HandlePtr<HGrTexture> OpenTexture(u32 fileId) {
    if (!CompositeTextureExists(fileId))
        LogPrintf(LOG_ERROR, "Composite texture file %u missing.", fileId);
    return HandlePtr<HGrTexture>(GrTextureCreateFromFile(MdlFileIdToName(fileId).c_str(), TEX_DYNAMIC));
}

// Creates a texture that is twice as large as the image in the file. Returns null if the file is missing.
HandlePtr<HGrTexture> CreateEnlarged(u32 halfFileId) {
    ImgMipChain halfImage = nullptr;
    ImgFormat format = IMG_NONE;
    ImgSize size;
    u32 levels = 0;
    if (!CompositeTextureExists(halfFileId) ||
        !GrImageLoadFile(MdlFileIdToName(halfFileId).c_str(), &halfImage, nullptr, &format, &size, &levels))
        return nullptr;
    const ImgSize full{size.width * 2, size.height * 2};
    // Only the largest level has to be scaled. The levels of the half image become the smaller levels of the new one.
    ImgMipChain fullImage = GrImageAlloc(format, full, levels + 1, nullptr);
    GrImageScale(fullImage[0], nullptr, format, full, halfImage[0], nullptr, format, size, 1);
    GrImageBlt(fullImage + 1, nullptr, format, halfImage, nullptr, format, size, levels, 0);
    HandlePtr<HGrTexture> texture(GrTextureCreate(fullImage, format, full, levels + 1, TEX_DYNAMIC));
    GrImageFree(halfImage);
    GrImageFree(fullImage);
    return texture;
}

// Makes a texture from the file with the other resolution. Returns null if that file is missing, too.
HandlePtr<HGrTexture> CreateSubstitute(u32 fileId, bool isHalf) {
    if (!isHalf)
        return CreateEnlarged(fileId + 1);
    return CompositeTextureExists(fileId) ? CompositeTextureGetHalved(fileId) : nullptr;
}

// Returns the bounding box of a body part's rectangles. The textures of components have the size of this box.
CompositeRect GetBounds(std::span<const CompositeRect> rects) {
    CompositeRect bounds = rects[0];
    for (const CompositeRect& rect : rects) {
        bounds.left = std::min(bounds.left, rect.left);
        bounds.top = std::min(bounds.top, rect.top);
        bounds.right = std::max(bounds.right, rect.right);
        bounds.bottom = std::max(bounds.bottom, rect.bottom);
    }
    return bounds;
}

CompositeRect Divide(const CompositeRect& rect, u32 divisor) {
    return {rect.left / divisor, rect.top / divisor, rect.right / divisor, rect.bottom / divisor};
}

// The colours of emblem trims, for styles 1 to 13.
constexpr ColorTransform TRIMS[] = {
    {0.15f, 0.6f, 0.0f, 0.0f, 1.0f}, {0.15f, 1.0f, 0.8f, 0.65f, 1.0f}, {0.15f, 1.0f, 0.6f, 0.9f, 0.4f},
    {0.15f, 0.9f, 0.0f, 0.9f, 0.35f}, {0.15f, 1.0f, 3.8f, 0.8f, 0.5f}, {0.15f, 0.8f, 2.2f, 0.6f, 0.7f},
    {0.15f, 0.5f, 5.0f, 1.0f, 0.2f}, {0.15f, 1.0f, 0.5f, 0.8f, 0.7f}, {0.15f, 0.0f, 0.0f, 0.0f, 0.0f},
    {0.3f, 0.8f, 0.0f, 0.0f, 1.0f}, {0.15f, 1.0f, 5.8f, 0.7f, 0.6f}, {0.3f, 1.0f, 0.0f, 0.0f, 1.0f},
    {0.9f, 1.0f, 2.8f, 0.9f, 1.0f},
};

constexpr u32 BLEND_COLORS = IMG_BLT_BLEND | IMG_BLT_COLOR_ONLY, BLEND_ALPHA = IMG_BLT_BLEND | IMG_BLT_ALPHA_ONLY;

// An emblem that is being drawn.
struct EmblemTarget {
    HGrTexture texture;
    u32 resolution;
};

HandlePtr<HGrTexture> GetEmblemLayer(u32 fileId, u32 resolution) {
    return resolution == COMPOSITE_HALF ? CompositeTextureGetHalved(fileId)
                                        : CompositeTextureGet(fileId, COMPOSITE_FULL, false, nullptr);
}

// Draws a copy of the background in another colour, which is only visible where the pattern's mask is set.
void DrawEmblemPattern(const EmblemTarget& target, HGrTexture background, u32 maskFile, const ColorTransform& color) {
    const HandlePtr<HGrTexture> layer(GrTextureDuplicateHandle(background));
    GrTextureBltFull(layer.get(), {0, 0}, GetEmblemLayer(maskFile, target.resolution).get(), IMG_BLT_ALPHA_ONLY);
    CompositeTextureAdjust(layer.get(), color);
    GrTextureBltFull(target.texture, {0, 0}, layer.get(), BLEND_COLORS);
}

// Draws a layer that has its own image: the trim or the symbol.
void DrawEmblemImage(const EmblemTarget& target, u32 x, u32 file, const ColorTransform& color) {
    const HandlePtr<HGrTexture> layer(GrTextureDuplicateHandle(GetEmblemLayer(file, target.resolution).get()));
    // The image's alpha is used twice. It is first blended unchanged with the emblem's alpha. Then the lower half of
    // its range determines the opacity of the colours: 0 is transparent, and 127 and above are opaque.
    GrTextureBltFull(target.texture, {x, 0}, layer.get(), BLEND_ALPHA);
    CompositeTextureAdjust(layer.get(), color);
    GrTextureUnpack(layer.get(), IMG_UNPACK_LOW);
    GrTextureBltFull(target.texture, {x, 0}, layer.get(), BLEND_COLORS);
}

// Returns the left edge of an emblem's symbol. Its centre is at two thirds of the emblem's width, rounded down to
// blocks of 4 pixels.
u32 GetSymbolLeft(u32 resolution) {
    constexpr u32 halfSymbolWidth = 64;
    const u32 centre = ConstCompositeGetSize(COMPOSITE_BLIT_EMBLEM).width * 2 / 3 / 4 * 4;
    return (centre - halfSymbolWidth) / GetDivisor(resolution);
}

// Returns the colour of an emblem's pattern. In a team's emblem, this is a darker shade of the background's colour.
ColorTransform GetPatternColor(const CompositeEmblemDesign& design, u32 teamColor) {
    if (!teamColor)
        return ConstColorTabardByteTransform(design.patternColor);
    ColorTransform darkened = ConstColorGetTeamTint(teamColor);
    darkened.brightness -= 0.25f;
    return darkened;
}

// Loads the texture for a cache entry that doesn't have the real one yet. `fileId` is the file with the full
// resolution.
void LoadCachedTexture(CachedTexture& entry, u32 fileId, bool isHalf, bool maySubstitute) {
    const u32 textureFileId = isHalf ? fileId + 1 : fileId;
    const bool needsSubstitute = maySubstitute && !CompositeTextureExists(textureFileId);
    if (!needsSubstitute)
        entry.texture = OpenTexture(textureFileId);             // replaces a substitute if the file has just arrived
    else if (!entry.texture)
        entry.texture = CreateSubstitute(fileId, isHalf);
    entry.isSubstitute = needsSubstitute;
}

}  // namespace

bool CompositeTextureExists(u32 fileId) { return FileArchiveHasName(nullptr, MdlFileIdToName(fileId).c_str()); }

HandlePtr<HGrTexture> CompositeTextureGet(u32 fileId, u32 resolution, bool maySubstitute, bool* isSubstitute) {
    ASSERT(fileId != 0);
    const bool isHalf = resolution == COMPOSITE_HALF;
    CachedTexture& entry = s_textures[isHalf ? fileId | HALVED : fileId];
    const bool hasRealTexture = entry.texture && !entry.isSubstitute;
    if (!hasRealTexture)
        LoadCachedTexture(entry, fileId, isHalf, maySubstitute);
    if (isSubstitute)
        *isSubstitute = entry.isSubstitute;
    return entry.texture ? ShareHandle(entry.texture) : nullptr;
}

HandlePtr<HGrTexture> CompositeTextureGetHalved(u32 fileId) {
    CachedTexture& entry = s_textures[fileId | HALVED];
    if (!entry.texture) {
        entry.texture = OpenTexture(fileId);
        GrTextureRemoveLevel(entry.texture.get(), false);
    }
    return ShareHandle(entry.texture);
}

void CompositeTexturesRelease() { s_textures.clear(); }

HGrTexture CompositeCreateBlitTexture(u32 blit, u32 resolution, u32 textureFlags) {
    const CompositeSize size = ConstCompositeGetSize(blit);
    const u32 divisor = GetDivisor(resolution);
    return GrTextureCreateEmpty(ConstCompositeGetSizeValue(blit), {size.width / divisor, size.height / divisor}, 0,
                                textureFlags | (resolution == COMPOSITE_HALF ? TEX_HALVED : 0));
}

void CompositeTextureAdjust(HGrTexture texture, const ColorTransform& color) {
    GrTextureAdjust(texture, color.brightness, color.contrast, color.hue, color.saturation, color.lightness);
}

void CompositeTextureBlit(HModel model, u32 blit, const CompositeTextureArea& area, HGrTexture texture, u32 flags,
                          const ColorTransform* tint, HGrTexture mask) {
    const HandlePtr<HGrTexture> target(ModelGetTexture(model, blit, nullptr));
    const auto rects = ConstCompositeGetRects(area.profession, area.sex, blit, area.part);
    if (!target || rects.empty())
        return;
    const u32 divisor = GetDivisor(area.resolution);
    const CompositeRect bounds = Divide(GetBounds(rects), divisor);
    if (bounds.right <= bounds.left || bounds.bottom <= bounds.top)
        return;

    // Make a tinted copy of the texture. If there is a mask, it becomes the copy's alpha.
    HandlePtr<HGrTexture> tinted;
    if (tint && mask) {
        const u32 height = std::bit_ceil(bounds.bottom - bounds.top);
        const u32 width = std::max(std::bit_ceil(bounds.right - bounds.left), height);
        tinted.reset(GrTextureCreateEmpty(IMG_DXT5, {width, height}, 0, TEX_DYNAMIC));
        GrTextureBltFull(tinted.get(), {0, 0}, texture, 0);
        GrTextureBltFull(tinted.get(), {0, 0}, mask, IMG_BLT_ALPHA_ONLY);
    } else if (tint) {
        tinted.reset(GrTextureDuplicateHandle(texture));
    }
    if (tinted)
        CompositeTextureAdjust(tinted.get(), *tint);

    // The texture covers exactly the bounding box, so a rectangle's position in the texture is its position relative to
    // the box.
    for (const CompositeRect& rect : rects) {
        const CompositeRect targetRect = Divide(rect, divisor);
        const GrPointU targetPoint{targetRect.left, targetRect.top};
        const GrRectU sourceRect{targetRect.left - bounds.left, targetRect.top - bounds.top,
                                 targetRect.right - bounds.left, targetRect.bottom - bounds.top};
        // Without a mask, the tinted copy replaces the texture. Otherwise, it is drawn over the texture where the mask
        // is set.
        if (!tinted || mask)
            GrTextureBlt(target.get(), targetPoint, texture, sourceRect, 0, flags);
        if (tinted)
            GrTextureBlt(target.get(), targetPoint, tinted.get(), sourceRect, 0,
                         mask ? IMG_BLT_BLEND | IMG_BLT_COLOR_ONLY : flags);
    }
}

HGrTexture CompositeCreateEmblemTexture(u32 resolution) {
    return CompositeCreateBlitTexture(COMPOSITE_BLIT_EMBLEM, resolution, TEX_DYNAMIC);
}

std::vector<u32> CompositeGetEmblemFiles(const CompositeEmblemDesign* design) {
    const GuildPattern background = ConstGuildGetPattern(design ? design->background : 0);
    std::vector<u32> files = {background.baseFile};
    if (design)
        files.insert(files.end(), {ConstGuildGetTabardFile(design->pattern), design->trim ? background.trimFile : 0,
                                   ConstGuildGetEmblem(design->symbol)});
    std::erase(files, 0u);
    return files;
}

// Draws the layers of an emblem: the background, the pattern, the trim and the symbol. A team's colour replaces the
// colours of the background and the pattern. Without a design, only the background is drawn.
void CompositeDrawEmblem(HGrTexture texture, u32 resolution, const CompositeEmblemDesign* design, u32 teamColor) {
    ASSERT(design || teamColor);
    const EmblemTarget target{texture, resolution};
    const GuildPattern background = ConstGuildGetPattern(design ? design->background : 0);
    const ColorTransform backgroundColor =
        teamColor ? ConstColorGetTeamTint(teamColor) : ConstColorTabardByteTransform(design->backgroundColor);
    const HandlePtr<HGrTexture> backgroundLayer = GetEmblemLayer(background.baseFile, resolution);
    GrTextureBltFull(texture, {0, 0}, backgroundLayer.get(), 0);
    CompositeTextureAdjust(texture, backgroundColor);
    if (!design)
        return;

    if (const u32 maskFile = ConstGuildGetTabardFile(design->pattern))
        DrawEmblemPattern(target, backgroundLayer.get(), maskFile, GetPatternColor(*design, teamColor));
    if (design->trim && design->trim <= std::size(TRIMS))
        DrawEmblemImage(target, 0, background.trimFile, TRIMS[design->trim - 1]);
    if (const u32 symbolFile = ConstGuildGetEmblem(design->symbol))
        DrawEmblemImage(target, GetSymbolLeft(resolution), symbolFile,
                        ConstColorTabardByteTransform(design->symbolColor));
}
