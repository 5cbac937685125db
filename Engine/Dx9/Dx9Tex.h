#pragma once
#include "Engine/Dx9/DxRef.h"
#include "Engine/Dx9/Dx9State.h"
#include "Engine/Graphics/GrServices.h"

#include <array>
#include <limits>
#include <memory>

// The device's copies of textures. Each is made when a texture is first needed. When the textures of a frame don't fit
// into the video memory, the farthest ones lose their largest level until they do.

struct DdiTexture {
    DxRef<IDirect3DTexture9> flat;                // one of these two, or none when it could not be made
    DxRef<IDirect3DCubeTexture9> cube;
    DxRef<IDirect3DTexture9> staging;             // in system memory, for a render target that is written or read

    u32       id;
    u32       kind;                               // GrTextureKind
    u32       flags;                              // of the texture
    ImgSize   size;
    u32       levelCount;
    ImgFormat format = IMG_NONE;
    u32       bits = 16;                          // a pixel
    u32       detail = 0;                         // the first level that is used
    u32       bytes = 0;                          // about, from that level on
    u32       lastFrame = 0;
    f32       distance = std::numeric_limits<f32>::infinity();    // the nearest one that it was drawn at in that frame

    IDirect3DBaseTexture9* Get() const { return cube ? static_cast<IDirect3DBaseTexture9*>(cube.Get()) : flat.Get(); }
    bool IsTarget() const;
    bool CanChangeDetail() const;
};

struct Dx9Textures {
    std::vector<std::unique_ptr<DdiTexture>> byId;
    std::array<u32, DX9_STAGES> bound;            // ids, -1 none
    u32 formats = 0, targetFormats = 0;           // bit n: the device takes ImgFormat n

    u32 budget = 0;                               // bytes, 0 for no limit
    u32 frameBytes = 0;                           // of the textures used in this frame
    u32 detailBias = 0;                           // levels that every texture goes without
    u32 reducedCount = 0;                         // textures that go without more
    u32 lastReduction = 0;                        // frame

    Dx9Textures() { bound.fill(0xFFFFFFFF); }
};

// Stages from `count` on become empty. An id of -1 is no texture.
void Dx9TexSetStages(DdiDeviceContext& context, u32 count, const u32* ids, f32 distance);
void Dx9UnbindTextures(DdiDeviceContext& context);

void Dx9TexMarkUsedSet(DdiDeviceContext& context, const DdiTexturesUsed& packet);
void Dx9TexUpdate(DdiDeviceContext& context, const DdiTextureChanged& packet);
void Dx9TexRelease(DdiDeviceContext& context, u32 id);

void Dx9TexSetLodBias(DdiDeviceContext& context, u32 bias);
// At the end of a frame, with the bytes of the device's own surfaces.
void Dx9TexBudget(DdiDeviceContext& context, u32 surfaceBytes);

ImgFormat Dx9TexFormatOf(D3DFORMAT format);
ImgSize Dx9TexGetSize(const DdiDeviceContext& context, u32 id);               // 0 x 0 for a texture not yet met

struct Dx9TexSurface {
    DxRef<IDirect3DSurface9> surface;
    ImgFormat format = IMG_NONE;
    ImgSize   size;
};
enum class Dx9TexUse { Write, Target, ReadTarget };           // the last one gives a copy in system memory
u32  Dx9TexGetSurfaceById(DdiDeviceContext& context, u32 id, Dx9TexUse use, Dx9TexSurface& out);       // DdiResult

// Around a reset: render targets don't survive it.
void Dx9TexReleaseTargets(DdiDeviceContext& context);
void Dx9TexRestore(DdiDeviceContext& context);
