#include "Engine/Dx9/Dx9Dev.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrId.h"
#include "Engine/Graphics/GrTexInt.h"

#include <algorithm>
#include <bit>

namespace {

constexpr D3DFORMAT FORMATS[IMG_FORMATS + 1] = {
    D3DFMT_A8R8G8B8, D3DFMT_X8R8G8B8, D3DFMT_A4R4G4B4, D3DFMT_A1R5G5B5, D3DFMT_R8G8B8,  D3DFMT_R5G6B5,
    D3DFMT_X1R5G5B5, D3DFMT_R32F,     D3DFMT_A8L8,     D3DFMT_A4L4,     D3DFMT_UNKNOWN, D3DFMT_L8,
    D3DFMT_A8,       D3DFMT_UNKNOWN,  D3DFMT_V8U8,     D3DFMT_DXT1,     D3DFMT_DXT2,    D3DFMT_DXT3,
    D3DFMT_DXT4,     D3DFMT_DXT5,     D3DFMT_UNKNOWN,  D3DFMT_DXT5,     D3DFMT_DXT5,    D3DFMT_UNKNOWN};
constexpr u32 FORMATS_32_BIT = 1u << IMG_ARGB_8888 | 1u << IMG_XRGB_8888 | 1u << IMG_RGB_888;

constexpr u32 SMALLEST_SIZE = 4;                  // textures up to this size keep their detail
constexpr u32 MOST_REDUCTIONS = 4;                // in one frame
constexpr u32 CALM_FRAMES = 600;                  // without a reduction, before detail returns
constexpr u32 SPARE_BYTES = 1 << 20;              // stay free when it does

// The device may not be asked at all for some results; the rest ends the program.
bool IsOffered(HRESULT result) {
    if (result == D3DERR_NOTAVAILABLE)
        return false;
    Dx9DevCheck(result);
    return true;
}

void Dx9TexProbeFormats(DdiDeviceContext& context) {
    Dx9Adapter& adapter = context.adapter;
    Dx9Textures& textures = context.textures;
    IDirect3D9* direct3d = Dx9BindGet(context.driver);
    ASSERT(direct3d);
    adapter.caps &= ~u32(DX_CAP_TARGETS | DX_CAP_ALPHA_TARGETS);
    textures.formats = textures.targetFormats = 0;
    for (u32 format = 0; format < IMG_FORMATS; ++format) {
        if (!FORMATS[format] || (adapter.compat & DX9_COMPAT_NO_32_BIT_TEXTURES && FORMATS_32_BIT >> format & 1))
            continue;
        auto offers = [&](DWORD usage) {
            return IsOffered(direct3d->CheckDeviceFormat(adapter.ordinal, D3DDEVTYPE_HAL, context.display.Format, usage,
                                                         D3DRTYPE_TEXTURE, FORMATS[format]));
        };
        if (offers(0))
            textures.formats |= 1u << format;
        if (adapter.compat & DX9_COMPAT_NO_TARGETS || !offers(D3DUSAGE_RENDERTARGET) ||
            !IsOffered(direct3d->CheckDepthStencilMatch(adapter.ordinal, D3DDEVTYPE_HAL, context.display.Format,
                                                        FORMATS[format], context.depthFormat)))
            continue;
        textures.targetFormats |= 1u << format;
        adapter.caps |= DX_CAP_TARGETS;
        if (ImgFmtGetFlags(ImgFormat(format)) & IMG_FMT_ALPHA)
            adapter.caps |= DX_CAP_ALPHA_TARGETS;
    }
}

bool IsUsable(const DdiDeviceContext& context, const DdiTexture& texture, ImgFormat format, u32 bits) {
    u32 compat = context.adapter.compat;
    if (texture.flags & GR_TEX_RENDER_TARGET) {
        bool has32Bits = context.display.Format == D3DFMT_X8R8G8B8;
        return context.textures.targetFormats >> format & 1 &&
               !(compat & DX9_COMPAT_16_BIT_TARGETS && bits == 16 && has32Bits);
    }
    return context.textures.formats >> format & 1 &&
           !(format == IMG_DXT1 && texture.flags & GR_TEX_AVOID_DXT1 && compat & DX9_COMPAT_AVOID_DXT1);
}

// The first of the formats in which the renderer can give the texture that the device takes.
void ChooseFormat(const DdiDeviceContext& context, DdiTexture& texture) {
    ImgFormat format;
    u32 bits;
    for (u32 i = 0; GrTextureGetCandidateById(texture.id, i, format, bits); ++i) {
        if (IsUsable(context, texture, format, bits)) {
            texture.format = format;
            texture.bits = bits;
            return;
        }
    }
}

HRESULT MakeTexture(DdiDeviceContext& context, DdiTexture& texture) {
    IDirect3DDevice9& device = *context.device.Get();
    D3DFORMAT format = FORMATS[texture.format];
    if (texture.kind == GR_TEXTURE_CUBE)
        return device.CreateCubeTexture(texture.size.width, texture.levelCount, 0, format, D3DPOOL_MANAGED,
                                        texture.cube.Out(), nullptr);
    if (!texture.IsTarget())
        return device.CreateTexture(texture.size.width, texture.size.height, texture.levelCount, 0, format,
                                    D3DPOOL_MANAGED, texture.flat.Out(), nullptr);

    // Render targets need one piece of video memory: make room when there is none.
    HRESULT result = E_FAIL;
    for (u32 attempt = 0; attempt < 2 && FAILED(result); ++attempt) {
        result = device.CreateTexture(texture.size.width, texture.size.height, texture.levelCount,
                                      D3DUSAGE_RENDERTARGET, format, D3DPOOL_DEFAULT, texture.flat.Out(), nullptr);
        if (FAILED(result)) {
            device.EvictManagedResources();
            if (!context.inBatch)
                Dx9BufferReleaseAll(context);
        }
    }
    return result;
}

// Transparent, for a texture in formats that the device doesn't know.
void MakePlaceholder(DdiDeviceContext& context, DdiTexture& texture) {
    IDirect3DDevice9& device = *context.device.Get();
    texture.flags &= ~u32(GR_TEX_RENDER_TARGET);
    texture.levelCount = 1;
    if (texture.kind == GR_TEXTURE_CUBE)
        device.CreateCubeTexture(SMALLEST_SIZE, 1, 0, D3DFMT_A4R4G4B4, D3DPOOL_MANAGED, texture.cube.Out(), nullptr);
    else
        device.CreateTexture(SMALLEST_SIZE, SMALLEST_SIZE, 1, 0, D3DFMT_A4R4G4B4, D3DPOOL_MANAGED, texture.flat.Out(),
                             nullptr);
}

void Upload(DdiTexture& texture) {
    D3DLOCKED_RECT locked;
    for (u32 level = 0; texture.flat && level < texture.levelCount; ++level) {
        if (FAILED(texture.flat->LockRect(level, &locked, nullptr, 0)))
            continue;
        DdiTextureBlt(texture.id, locked.pBits, texture.format, u32(locked.Pitch), level);
        texture.flat->UnlockRect(level);
    }
    for (u32 face = 0; texture.cube && face < 6; ++face) {
        for (u32 level = 0; level < texture.levelCount; ++level) {
            if (FAILED(texture.cube->LockRect(face, level, &locked, nullptr, 0)))
                continue;
            DdiTextureCubeBlt(texture.id, face, locked.pBits, texture.format, u32(locked.Pitch), level);
            texture.cube->UnlockRect(face, level);
        }
    }
    if (texture.flags & GR_TEX_DISCARDABLE)
        GrTextureDiscardById(texture.id);
}

u32 Dx9TexCalcBytes(const DdiTexture& texture, u32 detail) {
    u32 level = texture.levelCount == 1 ? 0 : detail;
    u64 bytes =
        u64(std::max(texture.size.width >> level, 1u)) * std::max(texture.size.height >> level, 1u) * texture.bits / 8;
    return u32(texture.levelCount > 1 ? bytes * 4 / 3 : bytes);
}

u32 BiasOf(const Dx9Textures& textures, const DdiTexture& texture) {
    return textures.detailBias - (textures.detailBias && texture.flags & GR_TEX_LESS_DETAIL_BIAS);
}

// Keeps the count of reduced textures. False when nothing changed.
bool Dx9TexSetLod(Dx9Textures& textures, DdiTexture& texture, u32 detail) {
    detail = std::min(detail, texture.levelCount - 1);
    if (!texture.CanChangeDetail() || detail == texture.detail)
        return false;
    textures.reducedCount -= texture.detail > textures.detailBias;
    textures.reducedCount += detail > textures.detailBias;
    texture.detail = detail;
    texture.Get()->SetLOD(detail);
    texture.bytes = Dx9TexCalcBytes(texture, detail);
    return true;
}

void Dx9TexDestroy(Dx9Textures& textures, u32 id) {
    textures.reducedCount -= textures.byId[id]->detail > textures.detailBias;
    textures.byId[id] = nullptr;
}

DdiTexture& Dx9TexCreate(DdiDeviceContext& context, u32 id) {
    Dx9Textures& textures = context.textures;
    auto made = std::make_unique<DdiTexture>();
    DdiTexture& texture = *made;
    texture.id = id;
    texture.lastFrame = context.frame;
    texture.kind = GrTextureGetKindById(id);
    ASSERT(texture.kind == GR_TEXTURE_2D || texture.kind == GR_TEXTURE_CUBE);
    GrTextureGetInfoById(id, texture.size, texture.levelCount, texture.flags);
    if (texture.kind == GR_TEXTURE_CUBE && !(context.adapter.caps & DX_CAP_CUBE_MIPS))
        texture.levelCount = 1;

    ChooseFormat(context, texture);
    if (texture.format == IMG_NONE)
        MakePlaceholder(context, texture);
    else if (SUCCEEDED(MakeTexture(context, texture)) && !texture.IsTarget())
        Upload(texture);
    if (texture.Get() && texture.flags & GR_TEX_HIGH_PRIORITY) {
        texture.Get()->SetPriority(1);
        texture.Get()->PreLoad();
    }

    texture.bytes = Dx9TexCalcBytes(texture, 0);
    Dx9TexSetLod(textures, texture, BiasOf(textures, texture));
    if (textures.byId.size() <= id)
        textures.byId.resize(id + 1);
    textures.byId[id] = std::move(made);
    GrIdMarkDevice(context.deviceId, GR_ID_TEXTURE, id);
    return texture;
}

DdiTexture& GetOrCreate(DdiDeviceContext& context, u32 id) {
    auto& byId = context.textures.byId;
    return id < byId.size() && byId[id] ? *byId[id] : Dx9TexCreate(context, id);
}

void Dx9TexMarkUsed(DdiDeviceContext& context, DdiTexture& texture) {
    if (texture.lastFrame != context.frame) {
        texture.lastFrame = context.frame;
        context.textures.frameBytes += texture.bytes;
    }
}

void Dx9TexBind(DdiDeviceContext& context, u32 stage, DdiTexture& texture, f32 distance) {
    texture.distance = texture.lastFrame == context.frame ? std::min(texture.distance, distance) : distance;
    Dx9TexMarkUsed(context, texture);
    Dx9DevCheck(context.device->SetTexture(stage, texture.Get()));
}

bool MakeStaging(DdiDeviceContext& context, DdiTexture& texture) {
    if (!texture.staging)
        context.device->CreateTexture(texture.size.width, texture.size.height, texture.levelCount, 0,
                                      FORMATS[texture.format], D3DPOOL_SYSTEMMEM, texture.staging.Out(), nullptr);
    return bool(texture.staging);
}

void Dx9TexUpdateRect(DdiDeviceContext& context, DdiTexture& texture, GrRectU rect) {
    ASSERT(texture.kind == GR_TEXTURE_2D);
    rect.right = std::min(rect.right, texture.size.width);
    rect.bottom = std::min(rect.bottom, texture.size.height);
    if (!texture.flat || texture.format == IMG_NONE || rect.right <= rect.left || rect.bottom <= rect.top ||
        (texture.IsTarget() && !MakeStaging(context, texture)))
        return;

    IDirect3DTexture9& target = texture.IsTarget() ? *texture.staging.Get() : *texture.flat.Get();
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
    if (texture.IsTarget())
        Dx9DevCheck(context.device->UpdateTexture(&target, texture.flat.Get()));
}

}  // namespace

bool DdiTexture::IsTarget() const {
    return flags & GR_TEX_RENDER_TARGET;
}

bool DdiTexture::CanChangeDetail() const {
    return Get() && !IsTarget() && !(flags & GR_TEX_FIXED_DETAIL) && levelCount > 1 &&
           std::max(size.width, size.height) > SMALLEST_SIZE;
}

void Dx9TexSetStages(DdiDeviceContext& context, u32 count, const u32* ids, f32 distance) {
    auto& bound = context.textures.bound;
    ASSERT(count <= bound.size());
    for (u32 stage = 0; stage < bound.size(); ++stage) {
        u32 id = stage < count ? ids[stage] : 0xFFFFFFFF;
        if (id == bound[stage])
            continue;
        if (id == 0xFFFFFFFF)
            Dx9DevCheck(context.device->SetTexture(stage, nullptr));
        else
            Dx9TexBind(context, stage, GetOrCreate(context, id), distance);
        bound[stage] = id;
    }
}

void Dx9UnbindTextures(DdiDeviceContext& context) {
    Dx9TexSetStages(context, 0, nullptr, 0);
}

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
    // What can't be written now is made anew when it is next needed.
    if (!context.lost)
        Dx9TexUpdateRect(context, *byId[packet.textureId], {packet.left, packet.top, packet.right, packet.bottom});
    else if (packet.textureId != context.scene.target)
        Dx9TexDestroy(context.textures, packet.textureId);
}

void Dx9TexRelease(DdiDeviceContext& context, u32 id) {
    if (id >= context.textures.byId.size() || !context.textures.byId[id])
        return;
    ASSERT(id != context.scene.target);
    Dx9TexDestroy(context.textures, id);
}

void Dx9TexSetLodBias(DdiDeviceContext& context, u32 bias) {
    Dx9Textures& textures = context.textures;
    if (bias == textures.detailBias)
        return;
    textures.detailBias = bias;
    for (const auto& texture : textures.byId)
        if (texture && !context.lost)
            Dx9TexSetLod(textures, *texture, BiasOf(textures, *texture));
    textures.reducedCount = 0;
    for (const auto& texture : textures.byId)
        textures.reducedCount += texture && texture->detail > bias;
}

void Dx9TexBudget(DdiDeviceContext& context, u32 surfaceBytes) {
    Dx9Textures& textures = context.textures;
    s64 budget = textures.budget, used = s64(textures.frameBytes) + surfaceBytes;
    if (budget == 0 || surfaceBytes >= budget / 8 * 7)
        return;
    bool over = used > budget;
    if (over)
        textures.lastReduction = context.frame;
    else if (!textures.reducedCount || context.frame - textures.lastReduction <= CALM_FRAMES ||
             used >= budget - SPARE_BYTES)
        return;

    static std::vector<DdiTexture*> candidates;   // keeps its room
    candidates.clear();
    for (const auto& texture : textures.byId) {
        if (texture && texture->lastFrame == context.frame && texture->CanChangeDetail() &&
            !(texture->flags & GR_TEX_SINGLE_LEVEL) &&
            (over ? texture->detail + 1 < texture->levelCount : texture->detail > textures.detailBias))
            candidates.push_back(texture.get());
    }
    // Detail goes first where most of it is left and the eye is farthest away, and returns the other way round.
    std::sort(candidates.begin(), candidates.end(), [over](const DdiTexture* a, const DdiTexture* b) {
        if (a->detail != b->detail)
            return (a->detail < b->detail) == over;
        return over ? a->distance > b->distance : a->distance < b->distance;
    });
    u32 changes = 0;
    for (DdiTexture* texture : candidates) {
        if (over && (used <= budget || changes == MOST_REDUCTIONS))
            return;
        u32 detail = over ? texture->detail + 1 : texture->detail - 1;
        s64 growth = s64(Dx9TexCalcBytes(*texture, detail)) - texture->bytes;
        if ((over || used + growth < budget - SPARE_BYTES) && Dx9TexSetLod(textures, *texture, detail)) {
            used += growth;
            ++changes;
            if (!over)
                return;
        }
    }
}

ImgFormat Dx9TexFormatOf(D3DFORMAT format) {
    return ImgFormat(std::find(FORMATS, FORMATS + IMG_FORMATS, format) - FORMATS);
}

ImgSize Dx9TexGetSize(const DdiDeviceContext& context, u32 id) {
    const auto& byId = context.textures.byId;
    return id < byId.size() && byId[id] ? byId[id]->size : ImgSize{};
}

u32 Dx9TexGetSurfaceById(DdiDeviceContext& context, u32 id, Dx9TexUse use, Dx9TexSurface& out) {
    DdiTexture& texture = GetOrCreate(context, id);
    out.format = texture.format;
    out.size = texture.size;
    if (use != Dx9TexUse::Write && !texture.IsTarget())
        return DDI_REFUSED;
    ASSERT(texture.kind == GR_TEXTURE_2D);
    if (!texture.flat)
        return DDI_NO_VIDEO_MEMORY;
    Dx9DevCheck(texture.flat->GetSurfaceLevel(0, out.surface.Out()));
    if (use != Dx9TexUse::ReadTarget)
        return DDI_OK;

    DxRef<IDirect3DSurface9> target = std::move(out.surface);
    if (!MakeStaging(context, texture))
        return DDI_NO_VIDEO_MEMORY;
    DxRef<IDirect3DSurface9> copy;
    Dx9DevCheck(texture.staging->GetSurfaceLevel(0, copy.Out()));
    u32 result = Dx9DevReadTarget(context, target.Get(), copy.Get());
    if (result == DDI_OK)
        out.surface = std::move(copy);
    return result;
}

void Dx9TexReleaseTargets(DdiDeviceContext& context) {
    for (const auto& texture : context.textures.byId) {
        if (texture && texture->IsTarget()) {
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
    // What needs the largest pieces of memory comes first.
    std::sort(missing.begin(), missing.end(), [](const DdiTexture* a, const DdiTexture* b) {
        auto rank = [](const DdiTexture* t) { return t->IsTarget() * 2 + ((t->flags & GR_TEX_HIGH_PRIORITY) != 0); };
        return rank(a) != rank(b) ? rank(a) > rank(b) : a->bytes > b->bytes;
    });
    std::vector<u32> ids;
    for (const DdiTexture* texture : missing)
        ids.push_back(texture->id);
    for (u32 id : ids) {
        Dx9TexDestroy(context.textures, id);
        Dx9TexCreate(context, id);
    }
}
