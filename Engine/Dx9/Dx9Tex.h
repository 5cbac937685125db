#pragma once
#include "Engine/Dx9/DxRef.h"
#include "Engine/Dx9/Dx9State.h"
#include "Engine/Graphics/GrServices.h"

#include <array>
#include <limits>
#include <memory>

// The device's copies of textures, each created when the texture is first needed. If the textures of a frame don't fit
// into the video memory, the most distant ones are drawn without their largest mip level, until all of them fit.

struct DdiTexture {
    DxRef<IDirect3DTexture9> flat;                // either this or `cube` is set; neither if creating it has failed
    DxRef<IDirect3DCubeTexture9> cube;
    DxRef<IDirect3DTexture9> staging;             // in system memory, for writing and reading a render target

    u32       id;
    u32       kind;                               // GrTextureKind
    u32       flags;                              // as GrTextureGetInfoById returns them
    ImgSize   size;
    u32       levelCount;
    ImgFormat format = IMG_NONE;
    u32       bitsPerPixel = 16;
    u32       lod = 0;                            // the first mip level that is used
    u32       bytes = 0;                          // approximate size from that level on
    u32       lastUsedFrame = 0;
    f32       distance = std::numeric_limits<f32>::infinity();        // of the nearest object with it in that frame

    IDirect3DBaseTexture9* Get() const { return cube ? static_cast<IDirect3DBaseTexture9*>(cube.Get()) : flat.Get(); }
    bool IsRenderTarget() const;
    bool CanChangeLod() const;
};

struct Dx9Textures {
    std::vector<std::unique_ptr<DdiTexture>> byId;
    std::array<u32, DX9_STAGE_COUNT> bound;       // ids by texture stage, -1 for none
    u32 formats = 0, targetFormats = 0;           // bit n: ImgFormat n is supported for textures or render targets

    u32 budget = 0;                               // bytes, 0 for no limit
    u32 frameBytes = 0;                           // total size of the textures used in this frame
    u32 lodBias = 0;                              // number of mip levels that all textures skip
    u32 reducedCount = 0;                         // textures that skip more levels than that
    u32 lastReductionFrame = 0;

    Dx9Textures() { bound.fill(0xFFFFFFFF); }
};

// Binds textures to the first `count` stages, and unbinds all others. An id of -1 stands for no texture.
void Dx9TexSetStages(DdiDeviceContext& context, u32 count, const u32* ids, f32 distance);
void Dx9UnbindTextures(DdiDeviceContext& context);

void Dx9TexMarkUsedSet(DdiDeviceContext& context, const DdiTexturesUsed& packet);
void Dx9TexUpdate(DdiDeviceContext& context, const DdiTextureChanged& packet);
void Dx9TexRelease(DdiDeviceContext& context, u32 id);

void Dx9TexSetLodBias(DdiDeviceContext& context, u32 bias);
// Removes or restores mip levels to match the video memory. Called at the end of a frame, with the total size of the
// device's own surfaces.
void Dx9TexBudget(DdiDeviceContext& context, u32 surfaceBytes);

ImgFormat Dx9TexFormatFromD3d(D3DFORMAT format);
ImgSize Dx9TexGetSize(const DdiDeviceContext& context, u32 id);               // 0 x 0 if the device has no copy

struct Dx9TexSurface {
    DxRef<IDirect3DSurface9> surface;
    ImgFormat format = IMG_NONE;
    ImgSize   size;
};
enum class Dx9TexUse { Write, Target, ReadTarget };           // ReadTarget returns a copy in system memory
u32  Dx9TexGetSurfaceById(DdiDeviceContext& context, u32 id, Dx9TexUse use, Dx9TexSurface& out);       // DdiResult

// Called before and after a device reset, which destroys render targets.
void Dx9TexReleaseTargets(DdiDeviceContext& context);
void Dx9TexRestore(DdiDeviceContext& context);
