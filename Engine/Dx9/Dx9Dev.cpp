#include "Engine/Dx9/Dx9Dev.h"
#include "Base/Platform/EdError.h"
#include "Base/Platform/OsInput.h"
#include "Base/rtl/Math.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/ImeInput.h"
#include "Engine/Graphics/GrDev.h"

#include <cmath>
#include <cstring>

namespace {

bool s_isApplyingSettings;                        // of any device

void WriteCaps(const DdiDeviceContext& context) {
    bool hasStencil = context.device && context.depthFormat == D3DFMT_D24S8;
    Dx9DevWriteSetting(context, GR_SETTING_CAPS, context.adapter.caps | (hasStencil ? u32(DX_CAP_STENCIL) : 0));
}

// Adds the adapter's properties to crash reports. Only the first adapter is added.
void AddCrashReportNote(const DdiDeviceContext& context) {
    static bool s_isInCrashReport = false;
    if (s_isInCrashReport)
        return;
    s_isInCrashReport = true;
    const Dx9Adapter& adapter = context.adapter;
    D3DADAPTER_IDENTIFIER9 identifier;
    Dx9DevCheck(Dx9BindGet(context.driver)->GetAdapterIdentifier(adapter.ordinal, 0, &identifier));
    const u64 version = identifier.DriverVersion;
    constexpr u32 megabyte = 1 << 20;
    const u32 videoMegabytes = (adapter.videoMemory + megabyte / 2) / megabyte;       // rounded
    EdErrorAddNote("DirectX Device Info",
                   StrFormat("VendorId    = 0x%04x\r\nDeviceId    = 0x%04x\r\nVersion     = %u.%u.%04u.%04u\r\n"
                             "Description = %s\r\nCompat      = 0x%08x\r\nVidMem      = %u MB\r\n",
                             adapter.vendorId, adapter.deviceId, u32(version >> 48), u32(version >> 32 & 0xFFFF),
                             u32(version >> 16 & 0xFFFF), u32(version & 0xFFFF), identifier.Description, adapter.compat,
                             videoMegabytes).c_str());
}

// Writes the adapter's properties to the settings of all profiles, and to the crash report.
void ReportAdapter(const DdiDeviceContext& context) {
    const Dx9Adapter& adapter = context.adapter;
    for (u32 profile = 0; profile < GR_PROFILE_NONE; ++profile) {
        auto writeSetting = [&](u32 setting, u32 value) {
            GrDevSetProfileSettingById(context.deviceId, profile, setting, value, false);
        };
        writeSetting(GR_SETTING_VIDEO_MEMORY, adapter.videoMemory);
        writeSetting(GR_SETTING_EFFECT_QUALITY, adapter.effectQuality);
        writeSetting(GR_SETTING_SCENE_QUALITY, adapter.sceneQuality);
        writeSetting(GR_SETTING_DEVICE_ID, adapter.deviceId);
        writeSetting(GR_SETTING_VENDOR_ID, adapter.vendorId);
    }
    AddCrashReportNote(context);
}

void ApplyGamma(DdiDeviceContext& context) {
    u32 setting;
    if (!(context.adapter.caps & DX_CAP_GAMMA) || !GrDevGetSettingById(context.deviceId, GR_SETTING_GAMMA, setting))
        return;
    f32 gamma = setting ? f32(setting) / 65536 : 1;           // fixed point, 16.16
    D3DGAMMARAMP ramp;
    for (u32 i = 0; i < 256; ++i)
        ramp.red[i] = ramp.green[i] = ramp.blue[i] = u16(MathFloorU(65535 * std::pow(f32(i) / 255, 1 / gamma)));
    // Drivers ignore a ramp that they already have, even if the screen no longer uses it. Therefore, change one value
    // slightly.
    D3DGAMMARAMP currentRamp;
    context.device->GetGammaRamp(0, &currentRamp);
    if (std::memcmp(&currentRamp, &ramp, sizeof(ramp)) == 0)
        ramp.red[255] = ramp.green[255] = ramp.blue[255] ^= 1;
    context.device->SetGammaRamp(0, D3DSGR_NO_CALIBRATION, &ramp);
}

// Releases everything that a reset would destroy, or that would make it fail.
void ReleaseResources(DdiDeviceContext& context) {
    Dx9Scene& scene = context.scene;
    context.declarations.clear();
    Dx9BufferReleaseAll(context);
    Dx9TexReleaseTargets(context);
    scene.depthSurface.Reset();
    scene.largeDepthSurface.Reset();
    scene.largeDepthSize = {};
    scene.readBackSurface.Reset();
}

// Uses the antialiasing level that the player has selected, or the next lower one that the device supports. The setting
// may come from another device, which supported more.
void ChooseAntialiasing(const DdiDeviceContext& context, D3DPRESENT_PARAMETERS& parameters) {
    constexpr u32 sampleCounts[] = {0, 2, 3, 4, 8};           // by level
    constexpr u32 maxLevel = u32(std::size(sampleCounts)) - 1;
    const auto isLevelSupported = [&](u32 level) -> bool {
        const u32 levelCap = DX_CAP_ANTIALIAS_2 << (level - 1);       // each level has a flag, from the first one on
        return context.adapter.caps & levelCap;
    };
    u32 level = std::min(Dx9DevGetSetting(context, GR_SETTING_ANTIALIAS), maxLevel);
    while (level > 0 && !isLevelSupported(level))
        --level;
    if (level == 0)
        return;
    // Some devices have numbered qualities instead of sample counts.
    if (const u8* qualities = context.adapter.antialiasQuality) {
        parameters.MultiSampleType = D3DMULTISAMPLE_NONMASKABLE;
        parameters.MultiSampleQuality = qualities[level];
    } else {
        parameters.MultiSampleType = sampleCounts[level];
    }
}

// Uses the colour depth of the settings, which is 16 or 32 bits, or else that of the desktop.
D3DFORMAT ChooseFullScreenFormat(DdiDeviceContext& context) {
    const u32 desktopDepth = context.window.desktop.Format == D3DFMT_X8R8G8B8 ? 32 : 16;
    const bool is32Bit = Dx9DevGetSetting(context, GR_SETTING_COLOR_DEPTH, desktopDepth) > 16;
    Dx9DevWriteSetting(context, GR_SETTING_COLOR_DEPTH, is32Bit ? 32 : 16);
    return is32Bit ? D3DFMT_X8R8G8B8 : D3DFMT_R5G6B5;
}

// Chooses the properties of the back buffer from the window and the settings.
D3DPRESENT_PARAMETERS ChoosePresentParameters(DdiDeviceContext& context) {
    const HostRect& client = context.window.client;
    bool isFullScreen = context.profile == GR_PROFILE_FULL_SCREEN;
    D3DPRESENT_PARAMETERS parameters{};
    parameters.BackBufferWidth = u32(std::max(client.Width(), 1));
    parameters.BackBufferHeight = u32(std::max(client.Height(), 1));
    parameters.BackBufferFormat = context.window.desktop.Format;
    parameters.SwapEffect = D3DSWAPEFFECT_DISCARD;
    parameters.hDeviceWindow = context.window.handle;
    parameters.Windowed = !isFullScreen;
    parameters.EnableAutoDepthStencil = 1;
    if (isFullScreen) {
        parameters.BackBufferFormat = ChooseFullScreenFormat(context);
        parameters.FullScreen_RefreshRateInHz = Dx9DevGetSetting(context, GR_SETTING_REFRESH_RATE);
    }
    u32 sync;
    if (GrDevGetSettingById(context.deviceId, GR_SETTING_VERTICAL_SYNC, sync))
        parameters.PresentationInterval = sync ? D3DPRESENT_INTERVAL_ONE : D3DPRESENT_INTERVAL_IMMEDIATE;
    ChooseAntialiasing(context, parameters);
    return parameters;
}

// Creates the device with the fastest type of vertex processing that works.
bool CreateDevice(DdiDeviceContext& context, D3DPRESENT_PARAMETERS& parameters) {
    const Dx9Adapter& adapter = context.adapter;
    // The renderer draws with vertex shaders. If the chip has none, Direct3D has to run them on the CPU.
    bool isSoftware = adapter.compat & DX9_COMPAT_SOFTWARE_VERTICES || !(adapter.caps & DX_CAP_VERTEX_SHADERS);
    DWORD processing = isSoftware ? D3DCREATE_SOFTWARE_VERTEXPROCESSING : D3DCREATE_HARDWARE_VERTEXPROCESSING;
    for (DWORD behaviour : {processing | D3DCREATE_PUREDEVICE, processing, D3DCREATE_SOFTWARE_VERTEXPROCESSING}) {
        if (FAILED(Dx9BindGet(context.driver)->CreateDevice(adapter.ordinal, D3DDEVTYPE_HAL, context.window.handle,
                                                            behaviour, &parameters, context.device.Out())))
            continue;
        context.usesSoftwareVertices = behaviour & D3DCREATE_SOFTWARE_VERTEXPROCESSING;
        ReportAdapter(context);
        return true;
    }
    return false;
}

// Creates or resets the device, with a stencil buffer if possible.
bool TryCreateOrReset(DdiDeviceContext& context, D3DPRESENT_PARAMETERS& parameters) {
    bool needs16BitDepth = context.profile != GR_PROFILE_FULL_SCREEN && context.adapter.compat & DX9_COMPAT_DEPTH_16;
    for (D3DFORMAT depthFormat : {D3DFMT_D24S8, D3DFMT_D16}) {
        if (needs16BitDepth && depthFormat != D3DFMT_D16)
            continue;
        parameters.AutoDepthStencilFormat = depthFormat;
        const bool isReady =
            context.device ? SUCCEEDED(context.device->Reset(&parameters)) : CreateDevice(context, parameters);
        if (isReady)
            return true;
    }
    return false;
}

// Stores the properties of a new or reset device, and restores its states and textures.
void InitDevice(DdiDeviceContext& context, const D3DPRESENT_PARAMETERS& parameters) {
    IDirect3DDevice9& device = *context.device.Get();
    context.depthFormat = parameters.AutoDepthStencilFormat;
    context.sampleCount = parameters.MultiSampleType;
    context.backBufferSize = {parameters.BackBufferWidth, parameters.BackBufferHeight};
    context.textures.budget = context.adapter.videoMemory;
    Dx9DevCheck(device.GetDisplayMode(0, &context.displayMode));
    Dx9DevCheck(device.GetDepthStencilSurface(context.scene.depthSurface.Out()));
    device.SetRenderState(D3DRS_DITHERENABLE, context.displayMode.Format != D3DFMT_X8R8G8B8);

    context.drawState = {};
    Dx9ResetDeviceState(context);
    Dx9TexRestore(context);
    ApplyGamma(context);
    WriteCaps(context);
}

// Creates the device, or resets it if it exists, and restores everything that depends on it. Returns false if the
// device is lost.
bool CreateOrReset(DdiDeviceContext& context) {
    bool isReset = bool(context.device);
    ReleaseResources(context);
    D3DPRESENT_PARAMETERS parameters = ChoosePresentParameters(context);
    ImeInputSetFullScreen(!parameters.Windowed);
    context.isLost = !TryCreateOrReset(context, parameters);
    if (context.isLost)
        return false;
    InitDevice(context, parameters);
    if (isReset) {
        OsInputOnWindowMessage({context.window.handle, OsInputMsgDeviceReset});    // reports the reset
        GrDevNotifyResetById(context.deviceId);
    }
    // The reset has selected the back buffer as render target, but the renderer may be drawing to another one.
    Dx9DevApplyRenderTarget(context);
    return !context.isLost;                       // if setting the target has failed, the device is lost again
}

// Updates the window and the back buffer for the active profile.
bool ApplyWindowAndDevice(DdiDeviceContext& context, u32 changes) {
    Dx9DevSetWindowStyle(context);
    Dx9DevPlaceWindow(context, changes);
    // On Wayland, a window keeps the size of its first frame, so set the size before creating the device.
    if (!context.device && context.profile == GR_PROFILE_WINDOWED)
        Dx9DevMoveWindow(context);
    if (!CreateOrReset(context))
        return false;
    Dx9DevWriteSetting(context, GR_SETTING_WIDTH, context.backBufferSize.width);
    Dx9DevWriteSetting(context, GR_SETTING_HEIGHT, context.backBufferSize.height);
    Dx9DevMoveWindow(context);
    HostWindowShow(context.window.handle, context.profile == GR_PROFILE_HIDDEN ? HostShow::Hide : HostShow::Show);
    return true;
}

// Activates the profile that the renderer has selected, or full screen if windows don't work.
void ApplyProfile(DdiDeviceContext& context) {
    u32 profile = context.profile;
    GrDevGetProfileById(context.deviceId, profile);
    if (profile == GR_PROFILE_WINDOWED && context.adapter.compat & DX9_COMPAT_FULL_SCREEN_ONLY)
        profile = GR_PROFILE_FULL_SCREEN;
    GrDevSetProfileById(context.deviceId, profile, false);
    Dx9DevSetProfile(context, profile);
}

// Applies the changes that affect the window's position or the back buffer. A minimised window gets its new back buffer
// later, when settings are next applied. Returns false if the device is lost.
bool ApplyWindowChanges(DdiDeviceContext& context, u32 changes) {
    const bool isMinimised = HostWindowGetState(context.window.handle) & HostStateMinimised;
    const u32 deviceChanges = changes & DDI_CHANGE_DEVICE;
    if (deviceChanges && isMinimised) {
        context.window.deferredChanges = deviceChanges;
        return true;
    }
    if (deviceChanges)
        return ApplyWindowAndDevice(context, changes);
    if (changes & DDI_CHANGE_POSITION) {
        Dx9DevPlaceWindow(context, changes);
        Dx9DevMoveWindow(context);
    }
    return true;
}

// Applies the settings that `changes` (DdiChange) selects. Returns false if the device is lost.
bool ApplyChanges(DdiDeviceContext& context, u32 changes) {
    Dx9DevQueryDisplayMode(context);
    ApplyProfile(context);
    if (changes & DDI_CHANGE_TITLE)
        HostWindowSetTitle(context.window.handle, StrFromUtf8(GrDevGetTitleById(context.deviceId)).c_str());
    if (changes & DDI_CHANGE_FRAME_LIMIT) {
        u32 limit = Dx9DevGetSetting(context, GR_SETTING_FRAME_LIMIT);
        context.scene.minFrameMs = limit ? 1000 / limit : 0;
    }
    if (changes & DDI_CHANGE_SHADER_LEVEL)
        context.shaderLevel = Dx9DevGetSetting(context, GR_SETTING_SHADER_LEVEL, 3);
    if (changes & DDI_CHANGE_TRILINEAR)
        context.isTrilinear =
            Dx9DevGetSetting(context, GR_SETTING_TRILINEAR) && context.adapter.caps & DX_CAP_TRILINEAR;
    // The passes of materials depend on these settings.
    if (changes & (DDI_CHANGE_SHADER_LEVEL | DDI_CHANGE_TRILINEAR | DDI_CHANGE_ANISOTROPIC))
        Dx9ReleaseMaterialShaders(context);

    if (!ApplyWindowChanges(context, changes))
        return false;
    if (context.device && !context.isLost) {
        if (changes & DDI_CHANGE_GAMMA)
            ApplyGamma(context);
        if (changes & (DDI_CHANGE_VIEWPORT | DDI_CHANGE_DEVICE))
            Dx9DevApplyViewport(context);
    }
    if (changes & DDI_CHANGE_TEXTURE_DETAIL)
        Dx9TexSetLodBias(context, Dx9DevGetSetting(context, GR_SETTING_TEXTURE_DETAIL));
    return true;
}

}  // namespace

void Dx9DevCheck(HRESULT result, const char* file, int line) {
    if (SUCCEEDED(result)) [[likely]]
        return;
    char message[64];
    StrPrintf(message, sizeof(message), "!FAILED(result), result = 0x%x", u32(result));
    EdAssertFailed(message, file, line);
}

IDirect3DDevice8* Dx9DevGetDevice8(const DdiDeviceContext& context) {
    return context.driver == GR_DRIVER_DX8 ? &Dx8GetDevice(*context.device.Get()) : nullptr;
}

u32 Dx9DevGetSetting(const DdiDeviceContext& context, u32 setting, u32 defaultValue) {
    u32 value = defaultValue;
    GrDevGetSettingById(context.deviceId, setting, value);
    return value;
}

void Dx9DevWriteSetting(const DdiDeviceContext& context, u32 setting, u32 value) {
    GrDevSetProfileSettingById(context.deviceId, context.profile, setting, value, false);
}

u32 Dx9DevInit(DdiDeviceContext& context, u32 adapterIndex) {
    context.profile = GR_PROFILE_HIDDEN;
    if (!Dx9BindAcquire(context.driver))
        return DDI_NO_DRIVER;
    if (!Dx9EnumGetAdapter(context.driver, adapterIndex, context.adapter) || !Dx9DevCreateWindow(context))
        return DDI_NO_DEVICE;
    Dx9DevSetProfile(context, GR_PROFILE_WINDOWED);
    constexpr u32 registersPerBone = 3;           // the rows of its matrix
    if (context.adapter.vertexConstants)
        context.maxBones = (context.adapter.vertexConstants - DX9_BONE_REGISTER) / registersPerBone;
    return DDI_OK;
}

void Dx9DevDestroy(DdiDeviceContext& context) {
    ASSERT(!s_isApplyingSettings);
    s_isApplyingSettings = true;    // while the window is destroyed, don't store its last position and size
    Dx9DevEndScene(context);
    ReleaseResources(context);
    Dx9ReleaseMaterialShaders(context);
    context.textures = {};
    context.perfHud = nullptr;
    context.device.Reset();
    Dx9DevDestroyWindow(context);
    if (context.window.cursor)
        HostCursorDestroy(std::exchange(context.window.cursor, nullptr));
    s_isApplyingSettings = false;
    Dx9BindRelease(context.driver);
}

bool Dx9DevApplySettings(DdiDeviceContext& context, u32 changes) {
    if (!context.window.handle)
        return false;
    changes |= std::exchange(context.window.deferredChanges, 0);
    Dx9DevEndScene(context);
    ASSERT(!s_isApplyingSettings);
    s_isApplyingSettings = true;
    bool isApplied = ApplyChanges(context, changes);
    s_isApplyingSettings = false;
    return isApplied;
}

bool Dx9DevIsApplyingSettings() {
    return s_isApplyingSettings;
}

void Dx9DevResetPacket(DdiDeviceContext& context) {
    Dx9DevEndScene(context);
    if (!context.isLost && !(context.adapter.compat & DX9_COMPAT_NO_RESET))
        CreateOrReset(context);
}

void Dx9DevClearCaps(DdiDeviceContext& context, u32 mask) {
    ASSERT(mask & (DX_CAP_PIXEL_SHADERS | DX_CAP_USES_VERTEX_SHADERS | DX_CAP_VERTEX_SHADERS));
    if (mask & DX_CAP_VERTEX_SHADERS)
        mask |= DX_CAP_USES_VERTEX_SHADERS;
    context.adapter.caps &= ~mask;
    WriteCaps(context);
}

void Dx9DevGetDriverInfo(const DdiDeviceContext& context, const DdiDriverInfo& packet) {
    *packet.driverFlag = !(context.adapter.compat & DX9_COMPAT_OLD_DRIVER);
    StrCopyW(packet.family, context.adapter.driverFamily, packet.capacity);
}
