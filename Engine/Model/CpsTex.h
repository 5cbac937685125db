#pragma once
#include "Engine/Model/CpsApi.h"
#include "Game/Const/ConstColor.h"

// The textures of a composite character: one each for skin, armour and emblem. Every part of the body has some
// rectangles in them, where the textures of its components are painted.

enum CompositeBlit : u32 { COMPOSITE_BLIT_SKIN, COMPOSITE_BLIT_ARMOR, COMPOSITE_BLIT_EMBLEM };

// Returns the texture of a component, from the cache if possible. `fileId` is the file with the full resolution; the
// file with half the resolution has the next id. If the requested file is missing and `maySubstitute` is true, makes
// the texture from the other file. Returns null if both are missing.
HandlePtr<HGrTexture> CompositeTextureGet(u32 fileId, u32 resolution, bool maySubstitute, bool* isSubstitute);
// Returns the file's texture at half its resolution, which is made by dropping the largest mipmap level.
HandlePtr<HGrTexture> CompositeTextureGetHalved(u32 fileId);
bool CompositeTextureExists(u32 fileId);
std::vector<u32> CompositeGetEmblemFiles(const CompositeEmblemDesign* design);
void CompositeTexturesRelease();

HGrTexture CompositeCreateBlitTexture(u32 blit, u32 resolution, u32 textureFlags);

void CompositeTextureAdjust(HGrTexture texture, const ColorTransform& color);

// The rectangles of a part of the body in a character's textures.
struct CompositeTextureArea { u32 profession, sex, part, resolution; };
// Paints a texture onto an area of the model's own texture. With a tint, the texture is coloured where the mask's alpha
// is set, or everywhere if there is no mask.
void CompositeTextureBlit(HModel model, u32 blit, const CompositeTextureArea& area, HGrTexture texture, u32 flags,
                          const ColorTransform* tint = nullptr, HGrTexture mask = nullptr);
