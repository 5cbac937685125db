#pragma once
#include "Engine/Model/CpsApi.h"
#include "Game/Const/ConstColor.h"

// The textures of a composite character. It has one each for skin, armor and emblem; every part of the body owns some
// rectangles of them, where the textures of its pieces are painted.

enum CompositeBlit : u32 { COMPOSITE_BLIT_SKIN, COMPOSITE_BLIT_ARMOR, COMPOSITE_BLIT_EMBLEM };

// Textures of pieces, kept once for all. Those of half the resolution are files of their own, with the next number.
// When `maySubstitute`, what the archive doesn't have yet is made from the other one; null: that isn't there either.
HandlePtr<HGrTexture> CompositeTextureGet(u32 fileId, u32 resolution, bool maySubstitute, bool* isSubstitute);
// At half resolution: the file itself without its largest level.
HandlePtr<HGrTexture> CompositeTextureGetHalved(u32 fileId);
bool CompositeTextureIsThere(u32 fileId);
std::vector<u32> CompositeEmblemFiles(const CompositeEmblemDesign* design);
void CompositeTexturesRelease();

HGrTexture CompositeCreateBlitTexture(u32 blit, u32 resolution, u32 textureFlags);

void CompositeTextureAdjust(HGrTexture texture, const ColorTransform& color);

struct CompositePlace { u32 profession, sex, part, resolution; };
// Paints a part's texture where it belongs. With a tint it is coloured, as far as the mask's alpha tells or, without a
// mask, everywhere.
void CompositeTextureBlit(HModel model, u32 blit, const CompositePlace& place, HGrTexture texture, u32 flags,
                          const ColorTransform* tint = nullptr, HGrTexture mask = nullptr);
