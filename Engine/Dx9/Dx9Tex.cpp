#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrTexInt.h"

#include <algorithm>
#include <bit>

namespace {

// By ImgFormat.
constexpr D3DFORMAT FORMATS[IMG_FORMAT_COUNT + 1] = {
    D3DFMT_A8R8G8B8, D3DFMT_X8R8G8B8, D3DFMT_A4R4G4B4, D3DFMT_A1R5G5B5, D3DFMT_R8G8B8,  D3DFMT_R5G6B5,
    D3DFMT_X1R5G5B5, D3DFMT_R32F,     D3DFMT_A8L8,     D3DFMT_A4L4,     D3DFMT_UNKNOWN, D3DFMT_L8,
    D3DFMT_A8,       D3DFMT_UNKNOWN,  D3DFMT_V8U8,     D3DFMT_DXT1,     D3DFMT_DXT2,    D3DFMT_DXT3,
    D3DFMT_DXT4,     D3DFMT_DXT5,     D3DFMT_UNKNOWN,  D3DFMT_DXT5,     D3DFMT_DXT5,    D3DFMT_UNKNOWN};
constexpr u32 FORMATS_32_BIT = 1u << IMG_ARGB_8888 | 1u << IMG_XRGB_8888 | 1u << IMG_RGB_888;

constexpr u32 SMALL_SIZE = 4;                     // textures up to this size always have all mip levels
constexpr u32 MAX_REDUCTIONS = 4;                 // in one frame
constexpr u32 RESTORE_DELAY_FRAMES = 600;         // since the last reduction, before mip levels are restored
constexpr u32 SPARE_BYTES = 1 << 20;              // kept free when mip levels are restored

// Returns false if a format isn't available. Any other error ends the program.
bool IsAvailable(HRESULT result) {
    if (result == D3DERR_NOTAVAILABLE)
        return false;
    Dx9DevCheck(result);
    return true;
}

// Finds the formats that the device supports for textures and for render targets.
void Dx9TexProbeFormats(DdiDeviceContext& context) {
    Dx9Adapter& adapter = context.adapter;
    Dx9Textures& textures = context.textures;
    IDirect3D9* direct3d = Dx9BindGet(context.driver);
    ASSERT(direct3d);
    adapter.caps &= ~u32(DX_CAP_TARGETS | DX_CAP_ALPHA_TARGETS);
    textures.formats = textures.targetFormats = 0;
    for (u32 format = 0; format < IMG_FORMAT_COUNT; ++format) {
        if (!FORMATS[format] || (adapter.compat & DX9_COMPAT_NO_32_BIT_TEXTURES && FORMATS_32_BIT >> format & 1))
            continue;
        auto isSupported = [&](DWORD usage) {
            return IsAvailable(direct3d->CheckDeviceFormat(adapter.ordinal, D3DDEVTYPE_HAL, context.displayMode.Format,
                                                           usage, D3DRTYPE_TEXTURE, FORMATS[format]));
        };
        if (isSupported(0))
            textures.formats |= 1u << format;

        if (adapter.compat & DX9_COMPAT_NO_TARGETS || !isSupported(D3DUSAGE_RENDERTARGET))
            continue;
        const bool matchesDepthFormat = IsAvailable(direct3d->CheckDepthStencilMatch(
            adapter.ordinal, D3DDEVTYPE_HAL, context.displayMode.Format, FORMATS[format], context.depthFormat));
        if (!matchesDepthFormat)
            continue;
        textures.targetFormats |= 1u << format;
        adapter.caps |= DX_CAP_TARGETS;
        if (ImgFmtGetFlags(ImgFormat(format)) & IMG_FMT_ALPHA)
            adapter.caps |= DX_CAP_ALPHA_TARGETS;
    }
}

bool IsFormatUsable(const DdiDeviceContext& context, const DdiTexture& texture, ImgFormat format, u32 bitsPerPixel) {
    u32 compat = context.adapter.compat;
    if (texture.flags & GR_TEX_RENDER_TARGET) {
        bool has32Bits = context.displayMode.Format == D3DFMT_X8R8G8B8;
        return context.textures.targetFormats >> format & 1 &&
               !(compat & DX9_COMPAT_16_BIT_TARGETS && bitsPerPixel == 16 && has32Bits);
    }
    return context.textures.formats >> format & 1 &&
           !(format == IMG_DXT1 && texture.flags & GR_TEX_AVOID_DXT1 && compat & DX9_COMPAT_AVOID_DXT1);
}

// Selects the first format that the device supports, out of those in which the renderer can provide the texture.
void ChooseFormat(const DdiDeviceContext& context, DdiTexture& texture) {
    ImgFormat format;
    u32 bitsPerPixel;
    for (u32 i = 0; GrTextureGetCandidateById(texture.id, i, format, bitsPerPixel); ++i) {
        if (IsFormatUsable(context, texture, format, bitsPerPixel)) {
            texture.format = format;
            texture.bitsPerPixel = bitsPerPixel;
            return;
        }
    }
}

// Creates an empty texture on the device.
HRESULT CreateDeviceTexture(DdiDeviceContext& context, DdiTexture& texture) {
    IDirect3DDevice9& device = *context.device.Get();
    D3DFORMAT format = FORMATS[texture.format];
    if (texture.kind == GR_TEXTURE_CUBE)
        return device.CreateCubeTexture(texture.size.width, texture.levelCount, 0, format, D3DPOOL_MANAGED,
                                        texture.cube.Out(), nullptr);
    if (!texture.IsRenderTarget())
        return device.CreateTexture(texture.size.width, texture.size.height, texture.levelCount, 0, format,
                                    D3DPOOL_MANAGED, texture.flat.Out(), nullptr);

    // A render target needs a contiguous block of video memory. If there is none, release other resources and try
    // again.
    HRESULT result = E_FAIL;
    for (u32 attempt = 0; attempt < 2 && FAILED(result); ++attempt) {
        result = device.CreateTexture(texture.size.width, texture.size.height, texture.levelCount,
                                      D3DUSAGE_RENDERTARGET, format, D3DPOOL_DEFAULT, texture.flat.Out(), nullptr);
        if (FAILED(result)) {
            device.EvictManagedResources();
            if (!context.isInBatch)               // a batch still draws from its buffers
                Dx9BufferReleaseAll(context);
        }
    }
    return result;
}

// Creates a small transparent texture, as a replacement if the device doesn't support any of the formats.
void CreatePlaceholder(DdiDeviceContext& context, DdiTexture& texture) {
    IDirect3DDevice9& device = *context.device.Get();
    texture.flags &= ~u32(GR_TEX_RENDER_TARGET);
    texture.levelCount = 1;
    if (texture.kind == GR_TEXTURE_CUBE)
        device.CreateCubeTexture(SMALL_SIZE, 1, 0, D3DFMT_A4R4G4B4, D3DPOOL_MANAGED, texture.cube.Out(), nullptr);
    else
        device.CreateTexture(SMALL_SIZE, SMALL_SIZE, 1, 0, D3DFMT_A4R4G4B4, D3DPOOL_MANAGED, texture.flat.Out(),
                             nullptr);
}

void UploadFlat(DdiTexture& texture) {
    for (u32 level = 0; level < texture.levelCount; ++level) {
        D3DLOCKED_RECT locked;
        if (FAILED(texture.flat->LockRect(level, &locked, nullptr, 0)))
            continue;
        DdiTextureBlt(texture.id, locked.pBits, texture.format, u32(locked.Pitch), level);
        texture.flat->UnlockRect(level);
    }
}

void UploadCube(DdiTexture& texture) {
    constexpr u32 faceCount = 6;
    for (u32 face = 0; face < faceCount; ++face) {
        for (u32 level = 0; level < texture.levelCount; ++level) {
            D3DLOCKED_RECT locked;
            if (FAILED(texture.cube->LockRect(face, level, &locked, nullptr, 0)))
                continue;
            DdiTextureCubeBlt(texture.id, face, locked.pBits, texture.format, u32(locked.Pitch), level);
            texture.cube->UnlockRect(face, level);
        }
    }
}

// Writes all pixels of a new texture.
void Upload(DdiTexture& texture) {
    if (texture.flat)
        UploadFlat(texture);
    else if (texture.cube)
        UploadCube(texture);
    if (texture.flags & GR_TEX_DISCARDABLE)
        GrTextureDiscardById(texture.id);
}

// Returns the approximate size of a texture from the mip level `lod` on. All smaller levels together take a third of
// that level's size.
u32 Dx9TexCalcBytes(const DdiTexture& texture, u32 lod) {
    u32 level = texture.levelCount == 1 ? 0 : lod;
    u64 bytes = u64(std::max(texture.size.width >> level, 1u)) * std::max(texture.size.height >> level, 1u) *
                texture.bitsPerPixel / 8;
    return u32(texture.levelCount > 1 ? bytes * 4 / 3 : bytes);
}

// Returns the number of mip levels that a texture skips because of the player's setting, even if there is enough
// memory. Some textures skip one less than all others.
u32 GetLodBias(const Dx9Textures& textures, const DdiTexture& texture) {
    const bool skipsOneLess = textures.lodBias > 0 && texture.flags & GR_TEX_LESS_DETAIL_BIAS;
    return skipsOneLess ? textures.lodBias - 1 : textures.lodBias;
}

// Sets the first mip level that is used. Returns false if nothing has changed.
bool Dx9TexSetLod(Dx9Textures& textures, DdiTexture& texture, u32 lod) {
    lod = std::min(lod, texture.levelCount - 1);
    if (!texture.CanChangeLod() || lod == texture.lod)
        return false;
    // `reducedCount` is the number of textures with less detail than the player's setting requests.
    const bool wasReduced = texture.lod > textures.lodBias, isReduced = lod > textures.lodBias;
    textures.reducedCount -= wasReduced;
    textures.reducedCount += isReduced;
    texture.lod = lod;
    texture.Get()->SetLOD(lod);
    texture.bytes = Dx9TexCalcBytes(texture, lod);
    return true;
}

void Dx9TexDestroy(Dx9Textures& textures, u32 id) {
    textures.reducedCount -= textures.byId[id]->lod > textures.lodBias;
    textures.byId[id] = nullptr;
}

// Creates the device's copy of a texture.
DdiTexture& Dx9TexCreate(DdiDeviceContext& context, u32 id) {
    Dx9Textures& textures = context.textures;
    auto newTexture = std::make_unique<DdiTexture>();
    DdiTexture& texture = *newTexture;
    texture.id = id;
    texture.lastUsedFrame = context.frame;
    texture.kind = GrTextureGetKindById(id);
    ASSERT(texture.kind == GR_TEXTURE_2D || texture.kind == GR_TEXTURE_CUBE);
    GrTextureGetInfoById(id, texture.size, texture.levelCount, texture.flags);
    if (texture.kind == GR_TEXTURE_CUBE && !(context.adapter.caps & DX_CAP_CUBE_MIPS))
        texture.levelCount = 1;

    ChooseFormat(context, texture);
    if (texture.format == IMG_NONE)
        CreatePlaceholder(context, texture);
    else if (SUCCEEDED(CreateDeviceTexture(context, texture)) && !texture.IsRenderTarget())
        Upload(texture);
    if (texture.Get() && texture.flags & GR_TEX_HIGH_PRIORITY) {
        texture.Get()->SetPriority(1);
        texture.Get()->PreLoad();
    }

    texture.bytes = Dx9TexCalcBytes(texture, 0);
    Dx9TexSetLod(textures, texture, GetLodBias(textures, texture));
    if (textures.byId.size() <= id)
        textures.byId.resize(id + 1);
    textures.byId[id] = std::move(newTexture);
    GrIdMarkDevice(context.deviceId, GR_ID_TEXTURE, id);
    return texture;
}

DdiTexture& GetOrCreate(DdiDeviceContext& context, u32 id) {
    auto& byId = context.textures.byId;
    return id < byId.size() && byId[id] ? *byId[id] : Dx9TexCreate(context, id);
}

void Dx9TexMarkUsed(DdiDeviceContext& context, DdiTexture& texture) {
    if (texture.lastUsedFrame != context.frame) {
        texture.lastUsedFrame = context.frame;
        context.textures.frameBytes += texture.bytes;
    }
}

// Binds a texture to a stage. `distance` is the distance to the object that uses the texture.
void Dx9TexBind(DdiDeviceContext& context, u32 stage, DdiTexture& texture, f32 distance) {
    texture.distance = texture.lastUsedFrame == context.frame ? std::min(texture.distance, distance) : distance;
    Dx9TexMarkUsed(context, texture);
    Dx9DevCheck(context.device->SetTexture(stage, texture.Get()));
}

// Creates the staging texture if necessary. Returns false on failure.
bool CreateStaging(DdiDeviceContext& context, DdiTexture& texture) {
    if (!texture.staging)
        context.device->CreateTexture(texture.size.width, texture.size.height, texture.levelCount, 0,
                                      FORMATS[texture.format], D3DPOOL_SYSTEMMEM, texture.staging.Out(), nullptr);
    return bool(texture.staging);
}

// Writes a part of the renderer's pixels to all levels of `target`: the texture itself, or its staging texture.
void WriteRect(const DdiTexture& texture, IDirect3DTexture9& target, const GrRectU& rect) {
    u8* levels[32];
    u32 pitches[32];
    for (u32 level = 0; level < texture.levelCount; ++level) {
        D3DLOCKED_RECT locked;
        Dx9DevCheck(target.LockRect(level, &locked, nullptr, D3DLOCK_NO_DIRTY_UPDATE));
        levels[level] = static_cast<u8*>(locked.pBits);
        pitches[level] = u32(locked.Pitch);
    }
    DdiTextureBlt(texture.id, levels, texture.format, {rect.left, rect.top}, texture.size, pitches, rect,
                  texture.levelCount);
    for (u32 level = 0; level < texture.levelCount; ++level)
        target.UnlockRect(level);
    RECT dirty = {s32(rect.left), s32(rect.top), s32(rect.right), s32(rect.bottom)};
    Dx9DevCheck(target.AddDirtyRect(&dirty));
}

// Writes the changed part of a texture to the device.
void Dx9TexUpdateRect(DdiDeviceContext& context, DdiTexture& texture, GrRectU rect) {
    ASSERT(texture.kind == GR_TEXTURE_2D);
    rect.right = std::min(rect.right, texture.size.width);
    rect.bottom = std::min(rect.bottom, texture.size.height);
    const bool isEmpty = rect.right <= rect.left || rect.bottom <= rect.top;
    if (!texture.flat || texture.format == IMG_NONE || isEmpty)
        return;

    if (!texture.IsRenderTarget()) {
        WriteRect(texture, *texture.flat.Get(), rect);
        return;
    }
    // Render targets can't be written directly, but only through a staging texture.
    if (!CreateStaging(context, texture))
        return;
    WriteRect(texture, *texture.staging.Get(), rect);
    Dx9DevCheck(context.device->UpdateTexture(texture.staging.Get(), texture.flat.Get()));
}

// Returns the textures of this frame whose first mip level can change, and for which `isIncluded` returns true.
template <typename IsIncluded>
std::vector<DdiTexture*>& FindAdjustableTextures(const DdiDeviceContext& context, IsIncluded isIncluded) {
    static std::vector<DdiTexture*> found;        // static to reuse the memory
    found.clear();
    for (const auto& texture : context.textures.byId)
        if (texture && texture->lastUsedFrame == context.frame && texture->CanChangeLod() &&
            !(texture->flags & GR_TEX_SINGLE_LEVEL) && isIncluded(*texture))
            found.push_back(texture.get());
    return found;
}

// Removes the largest mip level of some textures, until all of them fit into the budget. Textures with the most detail
// come first, and among those, the most distant ones.
void ReduceTextures(DdiDeviceContext& context, s64 usedBytes) {
    std::vector<DdiTexture*>& candidates =
        FindAdjustableTextures(context, [](const DdiTexture& texture) { return texture.lod + 1 < texture.levelCount; });
    std::sort(candidates.begin(), candidates.end(), [](const DdiTexture* a, const DdiTexture* b) {
        return a->lod != b->lod ? a->lod < b->lod : a->distance > b->distance;
    });
    u32 reductionCount = 0;
    for (DdiTexture* texture : candidates) {
        if (usedBytes <= context.textures.budget || reductionCount == MAX_REDUCTIONS)
            return;
        const u32 previousBytes = texture->bytes;
        if (Dx9TexSetLod(context.textures, *texture, texture->lod + 1)) {
            usedBytes += s64(texture->bytes) - previousBytes;
            ++reductionCount;
        }
    }
}

// Restores a mip level of one texture, if it fits into the budget. The order is the opposite of that in ReduceTextures.
void RestoreTexture(DdiDeviceContext& context, s64 usedBytes) {
    Dx9Textures& textures = context.textures;
    const s64 available = s64(textures.budget) - SPARE_BYTES;
    std::vector<DdiTexture*>& candidates =
        FindAdjustableTextures(context, [&](const DdiTexture& texture) { return texture.lod > textures.lodBias; });
    std::sort(candidates.begin(), candidates.end(), [](const DdiTexture* a, const DdiTexture* b) {
        return a->lod != b->lod ? a->lod > b->lod : a->distance < b->distance;
    });
    for (DdiTexture* texture : candidates) {
        const u32 lod = texture->lod - 1;
        const s64 growth = s64(Dx9TexCalcBytes(*texture, lod)) - texture->bytes;
        if (usedBytes + growth < available && Dx9TexSetLod(textures, *texture, lod))
            return;
    }
}

}  // namespace

bool DdiTexture::IsRenderTarget() const {
    return flags & GR_TEX_RENDER_TARGET;
}

bool DdiTexture::CanChangeLod() const {
    return Get() && !IsRenderTarget() && !(flags & GR_TEX_FIXED_DETAIL) && levelCount > 1 &&
           std::max(size.width, size.height) > SMALL_SIZE;
}

void Dx9TexSetStages(DdiDeviceContext& context, u32 count, const u32* ids, f32 distance) {
    auto& bound = context.textures.bound;
    ASSERT(count <= bound.size());
    constexpr u32 noTexture = 0xFFFFFFFF;
    for (u32 stage = 0; stage < bound.size(); ++stage) {
        u32 id = stage < count ? ids[stage] : noTexture;
        if (id == bound[stage])
            continue;
        if (id == noTexture)
            Dx9DevCheck(context.device->SetTexture(stage, nullptr));
        else
            Dx9TexBind(context, stage, GetOrCreate(context, id), distance);
        bound[stage] = id;
    }
}

void Dx9UnbindTextures(DdiDeviceContext& context) {
    Dx9TexSetStages(context, 0, nullptr, 0);
}

// The packet's header is followed by one bit for each texture id.
void Dx9TexMarkUsedSet(DdiDeviceContext& context, const DdiTexturesUsed& packet) {
    const u32* words = reinterpret_cast<const u32*>(&packet + 1);
    for (u32 i = 0; i < packet.wordCount; ++i)
        for (u32 word = words[i]; word; word &= word - 1)
            Dx9TexMarkUsed(context, GetOrCreate(context, 32 * i + u32(std::countr_zero(word))));
}

void Dx9TexUpdate(DdiDeviceContext& context, const DdiTextureChanged& packet) {
    auto& byId = context.textures.byId;
    if (packet.textureId >= byId.size() || !byId[packet.textureId])
        return;
    // A lost device can't be written to. Destroy its copy instead: a new one will be created when it is needed.
    if (!context.isLost)
        Dx9TexUpdateRect(context, *byId[packet.textureId], {packet.left, packet.top, packet.right, packet.bottom});
    else if (packet.textureId != context.scene.targetId)
        Dx9TexDestroy(context.textures, packet.textureId);
}

void Dx9TexRelease(DdiDeviceContext& context, u32 id) {
    if (id >= context.textures.byId.size() || !context.textures.byId[id])
        return;
    ASSERT(id != context.scene.targetId);
    Dx9TexDestroy(context.textures, id);
}

void Dx9TexSetLodBias(DdiDeviceContext& context, u32 bias) {
    Dx9Textures& textures = context.textures;
    if (bias == textures.lodBias)
        return;
    textures.lodBias = bias;
    for (const auto& texture : textures.byId)
        if (texture && !context.isLost)
            Dx9TexSetLod(textures, *texture, GetLodBias(textures, *texture));
    // Count all textures again, because the old value refers to the previous bias.
    textures.reducedCount = 0;
    for (const auto& texture : textures.byId)
        textures.reducedCount += texture && texture->lod > bias;
}

void Dx9TexBudget(DdiDeviceContext& context, u32 surfaceBytes) {
    Dx9Textures& textures = context.textures;
    const s64 budget = textures.budget, usedBytes = s64(textures.frameBytes) + surfaceBytes;
    // If the device's own surfaces use nearly all memory, removing mip levels wouldn't help.
    if (budget == 0 || surfaceBytes >= budget / 8 * 7)
        return;
    if (usedBytes > budget) {
        textures.lastReductionFrame = context.frame;
        ReduceTextures(context, usedBytes);
    } else if (textures.reducedCount && context.frame - textures.lastReductionFrame > RESTORE_DELAY_FRAMES &&
               usedBytes < budget - SPARE_BYTES) {
        RestoreTexture(context, usedBytes);
    }
}

ImgFormat Dx9TexFormatFromD3d(D3DFORMAT format) {
    return ImgFormat(std::find(FORMATS, FORMATS + IMG_FORMAT_COUNT, format) - FORMATS);
}

ImgSize Dx9TexGetSize(const DdiDeviceContext& context, u32 id) {
    const auto& byId = context.textures.byId;
    return id < byId.size() && byId[id] ? byId[id]->size : ImgSize{};
}

// Returns the surface of a texture's largest mip level, or a copy of its pixels for Dx9TexUse::ReadTarget.
u32 Dx9TexGetSurfaceById(DdiDeviceContext& context, u32 id, Dx9TexUse use, Dx9TexSurface& out) {
    DdiTexture& texture = GetOrCreate(context, id);
    out.format = texture.format;
    out.size = texture.size;
    if (use != Dx9TexUse::Write && !texture.IsRenderTarget())
        return DDI_REFUSED;
    ASSERT(texture.kind == GR_TEXTURE_2D);
    if (!texture.flat)
        return DDI_NO_VIDEO_MEMORY;
    DxRef<IDirect3DSurface9> surface;
    Dx9DevCheck(texture.flat->GetSurfaceLevel(0, surface.Out()));
    if (use != Dx9TexUse::ReadTarget) {
        out.surface = std::move(surface);
        return DDI_OK;
    }

    // Copy the render target to system memory.
    if (!CreateStaging(context, texture))
        return DDI_NO_VIDEO_MEMORY;
    DxRef<IDirect3DSurface9> copy;
    Dx9DevCheck(texture.staging->GetSurfaceLevel(0, copy.Out()));
    u32 result = Dx9DevReadTarget(context, surface.Get(), copy.Get());
    if (result == DDI_OK)
        out.surface = std::move(copy);
    return result;
}

void Dx9TexReleaseTargets(DdiDeviceContext& context) {
    for (const auto& texture : context.textures.byId) {
        if (texture && texture->IsRenderTarget()) {
            texture->flat.Reset();
            texture->staging.Reset();
        }
    }
}

void Dx9TexRestore(DdiDeviceContext& context) {
    Dx9TexProbeFormats(context);
    std::vector<DdiTexture*> missing;
    for (const auto& texture : context.textures.byId)
        if (texture && !texture->Get())
            missing.push_back(texture.get());
    // Start with the textures that need the largest blocks of memory: render targets first.
    std::sort(missing.begin(), missing.end(), [](const DdiTexture* a, const DdiTexture* b) {
        auto getPriority = [](const DdiTexture* texture) {
            return texture->IsRenderTarget() * 2 + ((texture->flags & GR_TEX_HIGH_PRIORITY) != 0);
        };
        const int priorityA = getPriority(a), priorityB = getPriority(b);
        return priorityA != priorityB ? priorityA > priorityB : a->bytes > b->bytes;
    });
    // Copy the ids first, because the next loop destroys the objects in `missing`.
    std::vector<u32> ids;
    for (const DdiTexture* texture : missing)
        ids.push_back(texture->id);
    for (u32 id : ids) {
        Dx9TexDestroy(context.textures, id);
        Dx9TexCreate(context, id);
    }
}
