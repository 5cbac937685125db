#include "Engine/Dx9/Dx9Dev.h"
#include "Base/Platform/OsInput.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/ImeInput.h"
#include "Engine/Graphics/GrDev.h"

#include <algorithm>

namespace {

constexpr u32 CURSOR_SIZE = 32;

u32 s_visibleCount;                               // devices with a profile other than GR_PROFILE_HIDDEN

// Stores a setting that the user has changed through the window. The renderer applies it with the next frame. Hidden
// and full-screen windows can't be moved or resized by the user, so messages about them are outdated and ignored.
void StoreUserChange(const DdiDeviceContext& context, u32 setting, u32 value) {
    if (context.profile != GR_PROFILE_WINDOWED)
        return;
    GrDevSetProfileSettingById(context.deviceId, context.profile, setting, value, true);
}

void OnDestroy(DdiDeviceContext& context) {
    if (Dx9DevSetProfile(context, GR_PROFILE_HIDDEN) && s_visibleCount == 0)
        HostMessageQuit();
    ImeInputDetachWindow(context.window.handle);
    context.window.handle = nullptr;
    HostPointerClip(nullptr);
}

void OnMove(DdiDeviceContext& context, const HostMessage& message) {
    if (Dx9DevIsApplyingSettings() || HostWindowGetState(message.window) & HostStateMinimised)
        return;
    StoreUserChange(context, GR_SETTING_X, u32(message.x));
    StoreUserChange(context, GR_SETTING_Y, u32(message.y));
    HostMonitor monitor = {};
    HostMonitorGet(message.window, monitor);
    // When the window has moved to another monitor, the device has to be reset. Storing the width does this, even if it
    // is the same.
    if (context.profile == GR_PROFILE_WINDOWED && monitor.id != context.window.monitor.id)
        StoreUserChange(context, GR_SETTING_WIDTH, Dx9DevGetSetting(context, GR_SETTING_WIDTH));
}

void OnSize(DdiDeviceContext& context, const HostMessage& message) {
    if (Dx9DevIsApplyingSettings() || message.value != HostSizeNormal)
        return;
    // The first message has the size that the program itself has requested. Ignore it, because storing it would request
    // this size again and override the one that a tiling desktop has chosen. But if changes were deferred while the
    // window was minimised, store the size in any case: the renderer then applies them as well.
    const HostRect& client = context.window.client;
    const bool isRequestedSize = message.x == client.Width() && message.y == client.Height();
    if (isRequestedSize && !context.window.deferredChanges)
        return;
    StoreUserChange(context, GR_SETTING_WIDTH, u32(message.x));
    StoreUserChange(context, GR_SETTING_HEIGHT, u32(message.y));
}

// In full screen, the pointer stays in the window while the program is active.
void OnActivate(DdiDeviceContext& context, const HostMessage& message) {
    HostPointerClip(message.value && context.profile == GR_PROFILE_FULL_SCREEN ? message.window : nullptr);
}

// Called when the window may be on another monitor, or the monitor's default resolution may have changed. A full-screen
// window is only affected if the default resolution is different.
void OnDisplayChange(DdiDeviceContext& context) {
    const bool isFullScreenUnaffected = context.profile == GR_PROFILE_FULL_SCREEN &&
                                        context.window.defaultSize == HostD3dDefaultSize(context.window.handle);
    if (context.profile == GR_PROFILE_HIDDEN || isFullScreenUnaffected)
        return;
    if (Dx9DevIsApplyingSettings())
        context.window.deferredChanges = DDI_CHANGE_DESKTOP;
    else
        Dx9DevApplySettings(context, DDI_CHANGE_DESKTOP);
}

bool SwitchTo(DdiDeviceContext& context, u32 profile) {
    GrDevSetProfileById(context.deviceId, profile, false);
    return Dx9DevApplySettings(context, DDI_CHANGE_PROFILE);
}

// If full screen fails, tries again with the default refresh rate. If that fails, too, returns to the previous profile.
void ToggleFullScreen(DdiDeviceContext& context) {
    u32 previousProfile = context.profile;
    u32 profile = previousProfile == GR_PROFILE_WINDOWED ? GR_PROFILE_FULL_SCREEN : GR_PROFILE_WINDOWED;
    bool isApplied = SwitchTo(context, profile);
    if (!isApplied && profile == GR_PROFILE_FULL_SCREEN) {
        u32 refreshRate = Dx9DevGetSetting(context, GR_SETTING_REFRESH_RATE);
        GrDevSetProfileSettingById(context.deviceId, profile, GR_SETTING_REFRESH_RATE, 0, false);
        isApplied = Dx9DevApplySettings(context, DDI_CHANGE_PROFILE);
        if (!isApplied)
            GrDevSetProfileSettingById(context.deviceId, profile, GR_SETTING_REFRESH_RATE, refreshRate, false);
    }
    if (!isApplied)
        SwitchTo(context, previousProfile);
}

// Switches to full screen when the window is maximised, and toggles it for Alt+Enter. Returns true for messages that
// the system must not handle.
bool OnCommand(DdiDeviceContext& context, const HostMessage& message) {
    if (message.value == HostCommandMaximise) {
        u32 previousProfile = context.profile;
        if (HostWindowGetState(message.window) & HostStateMinimised)
            HostWindowShow(message.window, HostShow::Restore);
        if (!SwitchTo(context, GR_PROFILE_FULL_SCREEN))
            SwitchTo(context, previousProfile);
        return true;
    }
    if (message.value != HostCommandKeyMenu)
        return false;
    if (message.x == HostVkEnter && context.profile != GR_PROFILE_HIDDEN)
        ToggleFullScreen(context);
    return true;
}

// Returns null if the texture doesn't have the size of a cursor.
HostCursor* BuildCursor(const DdiCursor& packet) {
    ImgSize size;
    u32 levelCount, flags;
    GrTextureGetInfoById(packet.textureId, size, levelCount, flags);
    if (size != ImgSize{CURSOR_SIZE, CURSOR_SIZE})
        return nullptr;
    u32 pixels[CURSOR_SIZE * CURSOR_SIZE] = {};
    DdiTextureBlt(packet.textureId, pixels, IMG_ARGB_8888, CURSOR_SIZE * sizeof(u32), 0);
    return HostCursorCreate(CURSOR_SIZE, CURSOR_SIZE, pixels, s32(packet.hotX), s32(packet.hotY));
}

bool Dx9DevWindowProc(const HostMessage& message, void* user) {
    auto& context = *static_cast<DdiDeviceContext*>(user);
    bool isHandled = false;
    switch (message.kind) {
        case HostMsgCreate:        Dx9DevQueryDisplayMode(context); break;
        case HostMsgDestroy:       OnDestroy(context); break;
        case HostMsgMove:          OnMove(context, message); break;
        case HostMsgSize:          OnSize(context, message); break;
        case HostMsgDisplayChange: OnDisplayChange(context); break;
        case HostMsgCommand:       isHandled = OnCommand(context, message); break;
        case HostMsgActivateApp:   OnActivate(context, message); break;
        case HostMsgClose:
            isHandled = true;                     // keep the window open until the program has read the message
            break;
        case HostMsgChar:
            if (message.value == '\t' && context.perfHud)
                Dx9PerfHudSelect(*context.perfHud, HostKeyIsDown(HostVkShift));
            break;
        case HostMsgSysChar:
            if (context.perfHud)
                Dx9PerfHudKey(*context.perfHud, message.value);
            break;
    }
    if (context.profile != GR_PROFILE_HIDDEN && OsInputOnWindowMessage(message))
        isHandled = true;
    return isHandled;
}

}  // namespace

bool Dx9DevSetProfile(DdiDeviceContext& context, u32 profile) {
    if (profile == context.profile)
        return false;
    s_visibleCount += (profile != GR_PROFILE_HIDDEN) - (context.profile != GR_PROFILE_HIDDEN);
    context.profile = profile;
    return true;
}

bool Dx9DevCreateWindow(DdiDeviceContext& context) {
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);
    ImeInputInit();
    std::u16string title = StrFromUtf8(GrDevGetTitleById(context.deviceId));
    context.window.handle =
        HostWindowCreate({"Quillmark_Dx_Window_Class", title.c_str(), monitor.work,
                          HostStyleFrame | HostStyleClose | HostStyleMinimise | HostStyleResize | HostStyleGpu,
                          Dx9DevWindowProc, &context});
    if (context.window.handle)
        ImeInputAttachWindow(context.window.handle);
    return context.window.handle != nullptr;
}

void Dx9DevDestroyWindow(DdiDeviceContext& context) {
    if (context.window.handle)
        HostWindowDestroy(context.window.handle);
    ASSERT(!context.window.handle);
}

void Dx9DevQueryDisplayMode(DdiDeviceContext& context) {
    HRESULT result =
        Dx9BindGet(context.driver)->GetAdapterDisplayMode(context.adapter.ordinal, &context.window.desktop);
    if (result == D3DERR_DEVICELOST)
        context.window.desktop = {1024, 768, 0, D3DFMT_X8R8G8B8};
    else
        Dx9DevCheck(result);
}

void Dx9DevSetWindowStyle(DdiDeviceContext& context) {
    HostWindow* window = context.window.handle;
    ASSERT(window);
    if (context.profile != GR_PROFILE_WINDOWED)
        return;
    HostPointerClip(nullptr);
    HostWindowSetFullScreen(window, 0, 0);        // leaves full screen
    constexpr u32 style = HostStyleClose | HostStyleMinimise | HostStyleResize;
    const bool isBorderless = Dx9DevGetSetting(context, GR_SETTING_BORDERLESS);
    HostWindowSetStyle(window, isBorderless ? style : style | HostStyleFrame);
}

namespace {

// Window positions are in pixels, but sizes are in units of the window's scale. This is true even within a HostRect for
// a client area: its left and top are in pixels, but its width and height are in units.

struct PixelPosition { s32 x, y; };

// Returns where the centre of the window was when it was last closed.
PixelPosition GetStoredCentre(const DdiDeviceContext& context, f64 scale) {
    // Select the window's profile, but only to read its settings.
    GrDevSetProfileById(context.deviceId, GR_PROFILE_WINDOWED, false);
    const s32 left = s32(Dx9DevGetSetting(context, GR_SETTING_X)), top = s32(Dx9DevGetSetting(context, GR_SETTING_Y));
    const u32 width = Dx9DevGetSetting(context, GR_SETTING_WIDTH);
    const u32 height = Dx9DevGetSetting(context, GR_SETTING_HEIGHT);
    GrDevSetProfileById(context.deviceId, context.profile, false);
    return {left + s32(width * (scale / 2)), top + s32(height * (scale / 2))};
}

// Before a window opens, moves it to the monitor on which it was last closed. Full screen has no position of its own
// and uses that of the window.
void MoveToLastMonitor(DdiDeviceContext& context) {
    const f64 scale = HostWindowGetScale(context.window.handle);
    const PixelPosition centre = GetStoredCentre(context, scale);
    // Move the window without changing its size. Otherwise, full screen would begin with the new size on Wayland.
    HostRect client, insets;
    HostWindowGetClient(context.window.handle, client, insets);
    const s32 width = client.Width(), height = client.Height();
    const s32 left = centre.x - s32(width * (scale / 2)), top = centre.y - s32(height * (scale / 2));
    HostWindowSetClient(context.window.handle, {left, top, left + width, top + height});
}

// A window's client area, in pixels.
struct Placement { s32 x, y, width, height; };

// Uses the default resolution of the window's monitor, unless the player has chosen another one.
void PlaceFullScreen(Dx9Window& window, Placement& placement) {
    AdapterSize size = {u32(placement.width), u32(placement.height)};
    const AdapterSize previousDefault = window.defaultSize;
    window.defaultSize = HostD3dDefaultSize(window.handle);
    if (size == previousDefault || size == HostD3dDefaultSize(nullptr))
        size = window.defaultSize;
    placement.width = s32(size.width);
    placement.height = s32(size.height);
}

void PlaceBorderless(const HostMonitor& monitor, bool isOnNewMonitor, u32 changes, Placement& placement) {
    placement.x = monitor.bounds.left;
    placement.y = monitor.bounds.top;
    // Only these changes make the window cover the monitor. After any other change, keep the size: a tiling desktop may
    // have made the window smaller. DDI_CHANGE_DESKTOP contains DDI_CHANGE_SIZE, which doesn't count on its own.
    constexpr u32 coverMonitor = (DDI_CHANGE_DESKTOP & ~DDI_CHANGE_SIZE) | DDI_CHANGE_PROFILE | DDI_CHANGE_BORDERLESS;
    if (isOnNewMonitor || changes & coverMonitor) {
        placement.width = monitor.bounds.Width();
        placement.height = monitor.bounds.Height();
    }
}

// `titleHeight` is the height of the title bar, which is above the client area.
void PlaceFramed(const HostMonitor& monitor, s32 titleHeight, bool isOpening, bool isOnNewMonitor, u32 changes,
                 Placement& placement) {
    auto& [x, y, width, height] = placement;
    const HostRect& work = monitor.work;
    // A window that fits the primary monitor keeps its width when it is moved to a smaller one.
    HostMonitor primary = monitor;
    HostMonitorGet(nullptr, primary);
    width = std::min(width, std::max(work.Width(), primary.work.Width()));
    height = std::min(height, work.Height() - titleHeight);
    if (changes & DDI_CHANGE_BORDERLESS) {
        x = work.left;
        y = work.top + titleHeight;
        return;
    }
    // If the user has moved the window to this monitor, its centre is here. Otherwise, the desktop has moved the window
    // because another monitor was removed, and perhaps only an edge of it is visible. Bring back all of it.
    const s32 centreX = x + width / 2, centreY = y + height / 2;
    const bool wasMovedByDesktop =
        isOnNewMonitor && (centreX < work.left || centreX >= work.right || centreY >= work.bottom);
    const bool isOffScreen = x >= work.right || x + width <= work.left || y >= work.bottom;
    if (isOpening || wasMovedByDesktop || isOffScreen) {
        x = std::clamp(x, work.left, std::max(work.right - width, work.left));
        y = std::clamp(y, work.top, std::max(work.bottom - height, work.top));
    }
    // Keep enough of the title bar on the monitor to drag the window.
    x = std::min(std::max(x, work.left + titleHeight - width), work.right - titleHeight);
    y = std::min(std::max(y, work.top + titleHeight), work.bottom);
}

// Returns the position and size that the settings request. `client` is the current client area, and `scale` that of the
// window: positions and monitors are in pixels, but the settings for the size are in units of this scale.
Placement GetRequestedPlacement(const DdiDeviceContext& context, const HostRect& client, f64 scale) {
    const bool isWindowed = context.profile == GR_PROFILE_WINDOWED;
    u32 defaultWidth = 256, defaultHeight = 256;
    if (context.profile == GR_PROFILE_FULL_SCREEN) {
        defaultWidth = context.window.desktop.Width;
        defaultHeight = context.window.desktop.Height;
    } else if (isWindowed) {
        defaultWidth = u32(client.Width());
        defaultHeight = u32(client.Height());
    }
    const s32 width = s32(Dx9DevGetSetting(context, GR_SETTING_WIDTH, defaultWidth));
    const s32 height = s32(Dx9DevGetSetting(context, GR_SETTING_HEIGHT, defaultHeight));
    Placement placement = {0, 0, s32(std::lround(width * scale)), s32(std::lround(height * scale))};
    if (isWindowed) {                             // only windows have a position of their own
        placement.x = s32(Dx9DevGetSetting(context, GR_SETTING_X, u32(client.left)));
        placement.y = s32(Dx9DevGetSetting(context, GR_SETTING_Y, u32(client.top)));
    }
    return placement;
}

// Updates the settings, so that they have the window's actual position and size. The position is in pixels, but the
// size is in units of the scale.
void StorePlacement(DdiDeviceContext& context, const Placement& placement, f64 scale) {
    const s32 width = s32(std::lround(placement.width / scale)), height = s32(std::lround(placement.height / scale));
    context.window.client = {placement.x, placement.y, placement.x + width, placement.y + height};
    Dx9DevWriteSetting(context, GR_SETTING_X, u32(placement.x));
    Dx9DevWriteSetting(context, GR_SETTING_Y, u32(placement.y));
    Dx9DevWriteSetting(context, GR_SETTING_WIDTH, u32(width));
    Dx9DevWriteSetting(context, GR_SETTING_HEIGHT, u32(height));
}

}  // namespace

void Dx9DevPlaceWindow(DdiDeviceContext& context, u32 changes) {
    Dx9Window& window = context.window;
    const bool isOpening = !(HostWindowGetState(window.handle) & HostStateVisible);
    if (isOpening && context.profile != GR_PROFILE_HIDDEN)
        MoveToLastMonitor(context);
    const u32 previousMonitorId = window.monitor.id;
    HostMonitorGet(window.handle, window.monitor);
    const bool isOnNewMonitor = window.monitor.id != previousMonitorId;
    HostRect client, insets;
    HostWindowGetClient(window.handle, client, insets);
    const bool isWindowed = context.profile == GR_PROFILE_WINDOWED;
    const f64 scale = isWindowed ? HostWindowGetScale(window.handle) : 1;
    Placement placement = GetRequestedPlacement(context, client, scale);

    // A hidden window needs no position.
    if (context.profile == GR_PROFILE_FULL_SCREEN)
        PlaceFullScreen(window, placement);
    else if (isWindowed && Dx9DevGetSetting(context, GR_SETTING_BORDERLESS))
        PlaceBorderless(window.monitor, isOpening || isOnNewMonitor, changes, placement);
    else if (isWindowed)
        PlaceFramed(window.monitor, insets.top, isOpening, isOnNewMonitor, changes, placement);
    StorePlacement(context, placement, scale);
}

void Dx9DevMoveWindow(DdiDeviceContext& context) {
    const HostRect& client = context.window.client;
    if (context.profile == GR_PROFILE_FULL_SCREEN) {
        HostWindowSetFullScreen(context.window.handle, u32(client.Width()), u32(client.Height()));
        if (HostWindowGetState(context.window.handle) & HostStateActive)
            HostPointerClip(context.window.handle);
    } else if (context.profile == GR_PROFILE_WINDOWED) {
        HostWindowSetClient(context.window.handle, client);
    }
}

u32 Dx9DevSetCursor(DdiDeviceContext& context, const DdiCursor& packet) {
    if (!(context.adapter.caps & DX_CAP_CURSOR))
        return DDI_REFUSED;
    HostCursor* previousCursor = std::exchange(context.window.cursor, nullptr);
    if (packet.textureId != 0xFFFFFFFF)
        context.window.cursor = BuildCursor(packet);
    if (context.window.handle)
        HostWindowSetCursor(context.window.handle, context.window.cursor);
    if (previousCursor)
        HostCursorDestroy(previousCursor);
    return DDI_OK;
}

void Dx9DevInputMethod(const DdiDeviceContext& context, const DdiInputMethod& packet) {
    if (!context.window.handle)
        return;
    const bool isPlainText = packet.a != 0;       // for DDI_INPUT_ENABLE
    const u32 candidateList = packet.a, candidate = packet.b;         // for the operations with candidates
    switch (packet.operation) {
        case DDI_INPUT_DISABLE:          return ImeInputDisable(context.window.handle);
        case DDI_INPUT_ENABLE:           return ImeInputEnable(context.window.handle, isPlainText);
        case DDI_INPUT_CLOSE_CANDIDATES: return ImeInputCloseCandidates(candidateList);
        case DDI_INPUT_SELECT_CANDIDATE: return ImeInputSelectCandidate(candidateList, candidate);
        case DDI_INPUT_SELECT_PAGE:      return ImeInputSelectCandidatePage(candidateList, candidate);
        case DDI_INPUT_CANCEL:           return ImeInputCancelComposition();
        case DDI_INPUT_COMPLETE:         return ImeInputCompleteComposition();
        default: FATAL("Unknown input-method operation");
    }
}
