#include "Engine/Dx9/Dx9Enum.h"
#include "Base/Platform/OsStr.h"
#include "Engine/Dx9/Dx9Dev.h"
#include "Engine/Dx9/DxTokens.h"
#include "Engine/Graphics/GrDev.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostSystem.h"

#include <algorithm>
#include <vector>

namespace {

using DxToken::VS_1_1, DxToken::PS_1_1, DxToken::PS_1_4;
constexpr DWORD PS_2_0 = 0xFFFF0200;
constexpr u32 VIDEO_MEMORY_MAX = 0x80000000;

struct Binding {
    DxRef<IDirect3D9> direct3d;
    u32 userCount = 0;
    std::vector<Dx9Adapter> adapters;
};
Binding s_bindings[2];

Binding& GetBinding(u32 driver) { return s_bindings[driver == GR_DRIVER_DX8]; }

u32 GetVideoMemory(u32 compat) {
    if (compat & DX9_COMPAT_MEMORY_16)
        return 16u << 20;
    if (compat & DX9_COMPAT_MEMORY_64)
        return 64u << 20;
    return std::min(HostVideoMemoryBytes(), VIDEO_MEMORY_MAX);
}

// Converts the driver's capabilities to DX_CAP flags. `compat` excludes those that don't work on this chip.
u32 GetTextureCaps(const D3DCAPS9& caps, u32 compat) {
    u32 flags = 0;
    if (caps.TextureFilterCaps & D3DPTFILTERCAPS_MINFANISOTROPIC && !(compat & DX9_COMPAT_NO_ANISOTROPY)) {
        constexpr struct { u32 minAnisotropy, cap; } levels[] = {
            {4, DX_CAP_ANISOTROPY_4}, {8, DX_CAP_ANISOTROPY_8}, {16, DX_CAP_ANISOTROPY_16}};
        for (const auto& level : levels)
            flags |= caps.MaxAnisotropy >= level.minAnisotropy ? level.cap : 0;
    }
    if (caps.TextureFilterCaps & D3DPTFILTERCAPS_MIPFLINEAR)
        flags |= DX_CAP_TRILINEAR;
    if (caps.CubeTextureFilterCaps & D3DPTFILTERCAPS_MIPFPOINT)
        flags |= DX_CAP_CUBE_MIPS;
    if (caps.TextureCaps & D3DPTEXTURECAPS_NONPOW2CONDITIONAL || !(caps.TextureCaps & D3DPTEXTURECAPS_POW2))
        flags |= DX_CAP_ANY_TEXTURE_SIZE;
    return flags;
}

// Converts the driver's shader versions to DX_CAP flags, without those that `compat` excludes.
u32 GetShaderCaps(const D3DCAPS9& caps, u32 compat) {
    u32 flags = 0;
    if (caps.PixelShaderVersion >= PS_1_1)
        flags |= DX_CAP_PIXEL_SHADERS;
    if (caps.PixelShaderVersion >= PS_1_4)
        flags |= DX_CAP_PIXEL_SHADERS_14;
    if (caps.PixelShaderVersion >= PS_2_0)
        flags |= DX_CAP_PIXEL_SHADERS_20;
    if (caps.VertexShaderVersion >= VS_1_1)
        flags |= DX_CAP_VERTEX_SHADERS;
    if (compat & DX9_COMPAT_FORCE_VERTEX_SHADERS) {
        ASSERT(compat & DX9_COMPAT_SOFTWARE_VERTICES);
        flags |= DX_CAP_VERTEX_SHADERS | DX_CAP_TRANSFORM;
    }
    // On chips without pixel shaders, vertex shaders aren't used either.
    if (!(flags & DX_CAP_PIXEL_SHADERS) || compat & DX9_COMPAT_NO_VERTEX_SHADERS)
        flags &= ~DX_CAP_VERTEX_SHADERS;
    // Disable pixel shaders only after the test above, because a chip that has them can still use vertex shaders.
    if (compat & DX9_COMPAT_NO_PIXEL_SHADERS)
        flags &= ~DX_CAP_PIXEL_SHADERS;
    // This flag says that vertex shaders are used, not just supported. Dx9DevClearCaps can clear it and leave
    // DX_CAP_VERTEX_SHADERS set.
    if (flags & DX_CAP_VERTEX_SHADERS)
        flags |= DX_CAP_USES_VERTEX_SHADERS;
    return flags;
}

// Selects the quality for each antialiasing setting on devices that have numbered qualities instead of sample counts.
// Nvidia's chips use the qualities 0 to 2, all others 0 and 1. `reportedQuality` is the number of qualities that the
// driver reports.
void SetAntialiasQuality(Dx9Adapter& adapter, u32 reportedQuality) {
    constexpr u32 nvidia = 0x10DE;
    // The values of GR_SETTING_ANTIALIAS, which are the indices of the two tables.
    enum { OFF, SAMPLES_2, SAMPLES_3, SAMPLES_4, SAMPLES_8, SETTING_COUNT };
    static constexpr u8 threeQualities[SETTING_COUNT] = {0, 0, 1, 2, 2}, twoQualities[SETTING_COUNT] = {0, 0, 0, 1, 1};
    const bool hasThreeQualities = adapter.vendorId == nvidia;
    adapter.antialiasQuality = hasThreeQualities ? threeQualities : twoQualities;
    // Offer each quality only for the lowest number of samples that uses it. Quality 0 always works.
    adapter.caps |= DX_CAP_ANTIALIAS_2;
    if (hasThreeQualities && reportedQuality >= threeQualities[SAMPLES_3])
        adapter.caps |= DX_CAP_ANTIALIAS_3;
    if (reportedQuality >= adapter.antialiasQuality[SAMPLES_4])
        adapter.caps |= DX_CAP_ANTIALIAS_4;
}

// Detects the supported antialiasing settings. Some devices have numbered qualities instead of sample counts.
void DetectAntialiasing(IDirect3D9& direct3d, Dx9Adapter& adapter) {
    if (adapter.compat & DX9_COMPAT_NO_ANTIALIAS)
        return;
    auto isSupported = [&](D3DMULTISAMPLE_TYPE type, DWORD* quality) {
        return SUCCEEDED(direct3d.CheckDeviceMultiSampleType(adapter.ordinal, D3DDEVTYPE_HAL, D3DFMT_X8R8G8B8, 0, type,
                                                             quality));
    };
    constexpr struct { u32 sampleCount, cap; } options[] = {
        {2, DX_CAP_ANTIALIAS_2}, {3, DX_CAP_ANTIALIAS_3}, {4, DX_CAP_ANTIALIAS_4}, {8, DX_CAP_ANTIALIAS_8}};
    for (const auto& option : options)
        if (isSupported(option.sampleCount, nullptr))
            adapter.caps |= option.cap;

    // Use numbered qualities only if the device supports none of the settings for 2 to 4 samples. They can't replace
    // the setting for 8 samples, so that one isn't checked.
    DWORD reportedQuality = 0;
    const bool hasSampleCounts = adapter.caps & (DX_CAP_ANTIALIAS_2 | DX_CAP_ANTIALIAS_3 | DX_CAP_ANTIALIAS_4);
    if (!hasSampleCounts && isSupported(D3DMULTISAMPLE_NONMASKABLE, &reportedQuality))
        SetAntialiasQuality(adapter, reportedQuality);
}

// Returns the DX_CAP flags of an adapter, except those for antialiasing.
u32 GetCaps(u32 driver, const D3DCAPS9& caps, u32 compat) {
    u32 flags = DX_CAP_WINDOWED | DX_CAP_CURSOR | DX_CAP_RASTERIZATION | GetTextureCaps(caps, compat) |
                GetShaderCaps(caps, compat);
    if (caps.DevCaps & D3DDEVCAPS_HWTRANSFORMANDLIGHT)
        flags |= DX_CAP_TRANSFORM;
    if (caps.Caps2 & D3DCAPS2_FULLSCREENGAMMA)
        flags |= DX_CAP_GAMMA;
    if (driver == GR_DRIVER_DX8)
        flags = (flags & ~DX_CAP_PIXEL_SHADERS_14) | DX_CAP_DIRECT3D_8;
    return flags;
}

// Adds an adapter with its capabilities, unless it has no hardware rasterisation.
void AddAdapter(u32 driver, u32 ordinal) {
    IDirect3D9& direct3d = *GetBinding(driver).direct3d.Get();
    std::vector<Dx9Adapter>& adapters = GetBinding(driver).adapters;
    D3DCAPS9 caps;
    if (FAILED(direct3d.GetDeviceCaps(ordinal, D3DDEVTYPE_HAL, &caps)) || !(caps.DevCaps & D3DDEVCAPS_HWRASTERIZATION))
        return;
    Dx9Adapter adapter{};
    D3DADAPTER_IDENTIFIER9 identifier;
    adapter.ordinal = ordinal;
    Dx9DevCheck(direct3d.GetAdapterIdentifier(ordinal, 0, &identifier));
    // Recommend this quality unless Dx9CompatInit knows the chip and sets another one.
    adapter.effectQuality = adapter.sceneQuality = driver == GR_DRIVER_DX8 ? 1 : 2;
    Dx9CompatInit(adapter, identifier, u16(HostSystemGet().word));
    if (HostD3dIsSoftware())
        adapter.effectQuality = adapter.sceneQuality = 0;

    adapter.caps = GetCaps(driver, caps, adapter.compat);
    DetectAntialiasing(direct3d, adapter);

    adapter.textureStages = std::min(caps.MaxTextureBlendStages, caps.MaxSimultaneousTextures);
    adapter.pixelShaderVersion = caps.PixelShaderVersion;
    adapter.vertexShaderVersion = adapter.compat & DX9_COMPAT_FORCE_VERTEX_SHADERS ? VS_1_1 : caps.VertexShaderVersion;
    if (adapter.caps & DX_CAP_VERTEX_SHADERS)
        adapter.vertexConstants = std::clamp(caps.MaxVertexShaderConst, 96u, 256u);
    adapter.videoMemory = adapters.empty() ? GetVideoMemory(adapter.compat) : adapters[0].videoMemory;
    adapters.push_back(adapter);
}

}  // namespace

bool Dx9BindAcquire(u32 driver) {
    ++GetBinding(driver).userCount;
    return Dx9BindGet(driver) != nullptr;
}

void Dx9BindRelease(u32 driver) {
    Binding& binding = GetBinding(driver);
    ASSERT(binding.userCount > 0);
    if (--binding.userCount == 0)
        binding = {};
}

IDirect3D9* Dx9BindGet(u32 driver) {
    DxRef<IDirect3D9>& direct3d = GetBinding(driver).direct3d;
    if (!direct3d) {
        direct3d = DxRef(driver == GR_DRIVER_DX8 ? Dx8Create() : Direct3DCreate9(D3D_SDK_VERSION));
        for (u32 i = 0; direct3d && i < direct3d->GetAdapterCount(); ++i)
            AddAdapter(driver, i);
    }
    return direct3d.Get();
}

bool Dx9EnumGetAdapter(u32 driver, u32 index, Dx9Adapter& out) {
    const std::vector<Dx9Adapter>& adapters = GetBinding(driver).adapters;
    if (index >= adapters.size())
        return false;
    out = adapters[index];
    return true;
}

static u32 LoadAdapter(u32 driver, u32 index, Dx9Adapter& out) {
    if (!Dx9BindGet(driver))
        return DDI_NO_DRIVER;
    return Dx9EnumGetAdapter(driver, index, out) ? DDI_OK : DDI_NO_DEVICE;
}

u32 Dx9EnumQueryAdapter(u32 driver, const DdiQueryAdapter& packet) {
    Dx9Adapter adapter;
    if (const u32 result = LoadAdapter(driver, packet.adapter, adapter); result != DDI_OK)
        return result;
    D3DADAPTER_IDENTIFIER9 identifier;
    Dx9DevCheck(Dx9BindGet(driver)->GetAdapterIdentifier(adapter.ordinal, 0, &identifier));
    if (packet.name && packet.capacity)
        OsStrToWide(packet.name, identifier.Description, packet.capacity);
    if (packet.caps)
        *packet.caps = adapter.caps;
    if (packet.videoMemory)
        *packet.videoMemory = adapter.videoMemory;
    return DDI_OK;
}

u32 Dx9EnumQueryMode(u32 driver, const DdiQueryMode& packet) {
    Dx9Adapter adapter;
    if (const u32 result = LoadAdapter(driver, packet.adapter, adapter); result != DDI_OK)
        return result;
    IDirect3D9* direct3d = Dx9BindGet(driver);
    if (packet.mode >= direct3d->GetAdapterModeCount(adapter.ordinal, D3DFMT_X8R8G8B8))
        return DDI_NO_MODE;
    D3DDISPLAYMODE mode;
    Dx9DevCheck(direct3d->EnumAdapterModes(adapter.ordinal, D3DFMT_X8R8G8B8, packet.mode, &mode));
    *packet.width = mode.Width;
    *packet.height = mode.Height;
    *packet.colorBits = 24;                       // the fourth byte is unused
    *packet.refreshRate = mode.RefreshRate;
    return DDI_OK;
}
