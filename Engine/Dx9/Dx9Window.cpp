#include "Engine/Dx9/Dx9Dev.h"
#include "Base/Platform/OsInput.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/ImeInput.h"
#include "Engine/Graphics/GrDev.h"

#include <algorithm>

namespace {

constexpr u32 CURSOR_SIZE = 32;

u32 s_shownCount;                                 // of the devices whose profile isn't the hidden one

// The user's doing: the renderer applies it with the next frame. Nobody moves a hidden window or one that fills the
// screen, so that what is told of them is late news of an earlier place.
void Change(const DdiDeviceContext& context, u32 setting, u32 value) {
    if (context.profile != GR_PROFILE_WINDOWED)
        return;
    GrDevSetProfileSettingById(context.deviceId, context.profile, setting, value, true);
}

void OnDestroy(DdiDeviceContext& context) {
    if (Dx9DevSetProfile(context, GR_PROFILE_HIDDEN) && s_shownCount == 0)
        HostMessageQuit();
    ImeInputDetachWindow(context.window.handle);
    context.window.handle = nullptr;
    HostPointerClip(nullptr);
}

void OnMove(DdiDeviceContext& context, const HostMessage& message) {
    if (Dx9DevIsApplying() || HostWindowGetState(message.window) & HostStateMinimised)
        return;
    Change(context, GR_SETTING_X, u32(message.x));
    Change(context, GR_SETTING_Y, u32(message.y));
    HostMonitor monitor = {};
    HostMonitorGet(message.window, monitor);
    // The device follows the window to another monitor.
    if (context.profile == GR_PROFILE_WINDOWED && monitor.id != context.window.monitor.id)
        Change(context, GR_SETTING_WIDTH, Dx9DevGetSetting(context, GR_SETTING_WIDTH));
}

void OnSize(DdiDeviceContext& context, const HostMessage& message) {
    if (Dx9DevIsApplying() || message.value != HostSizeNormal)
        return;
    // The first message tells what was asked for. To ask for it again would undo a tiling desktop's answer.
    const HostRect& client = context.window.client;
    if (message.x == client.Width() && message.y == client.Height() && !context.window.deferredChanges)
        return;
    Change(context, GR_SETTING_WIDTH, u32(message.x));
    Change(context, GR_SETTING_HEIGHT, u32(message.y));
}

void OnActivate(DdiDeviceContext& context, const HostMessage& message) {
    HostPointerClip(message.value && context.profile == GR_PROFILE_FULL_SCREEN ? message.window : nullptr);
}

void OnDisplayChange(DdiDeviceContext& context) {
    const bool isFilled = context.profile == GR_PROFILE_FULL_SCREEN &&
                          context.window.firstSize == HostD3dDefaultSize(context.window.handle);
    if (context.profile == GR_PROFILE_HIDDEN || isFilled)
        return;
    if (Dx9DevIsApplying())
        context.window.deferredChanges = DX9_CHANGE_DESKTOP;
    else
        Dx9DevApplySettings(context, DX9_CHANGE_DESKTOP);
}

bool SwitchTo(DdiDeviceContext& context, u32 profile) {
    GrDevSetProfileById(context.deviceId, profile, false);
    return Dx9DevApplySettings(context, DX9_CHANGE_PROFILE);
}

// What doesn't work is taken back: first the refresh rate asked for, then the switch.
void ToggleFullScreen(DdiDeviceContext& context) {
    u32 before = context.profile;
    u32 profile = before == GR_PROFILE_WINDOWED ? GR_PROFILE_FULL_SCREEN : GR_PROFILE_WINDOWED;
    bool done = SwitchTo(context, profile);
    if (!done && profile == GR_PROFILE_FULL_SCREEN) {
        u32 refreshRate = Dx9DevGetSetting(context, GR_SETTING_REFRESH_RATE);
        GrDevSetProfileSettingById(context.deviceId, profile, GR_SETTING_REFRESH_RATE, 0, false);
        done = Dx9DevApplySettings(context, DX9_CHANGE_PROFILE);
        if (!done)
            GrDevSetProfileSettingById(context.deviceId, profile, GR_SETTING_REFRESH_RATE, refreshRate, false);
    }
    if (!done)
        SwitchTo(context, before);
}

bool OnCommand(DdiDeviceContext& context, const HostMessage& message) {
    if (message.value == HostCommandMaximise) {
        u32 before = context.profile;
        if (HostWindowGetState(message.window) & HostStateMinimised)
            HostWindowShow(message.window, HostShow::Restore);
        if (!SwitchTo(context, GR_PROFILE_FULL_SCREEN))
            SwitchTo(context, before);
        return true;
    }
    if (message.value != HostCommandKeyMenu)
        return false;
    if (message.x == HostVkEnter && context.profile != GR_PROFILE_HIDDEN)
        ToggleFullScreen(context);
    return true;
}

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
    bool handled = false;
    switch (message.kind) {
        case HostMsgCreate:        Dx9DevQueryDisplayMode(context); break;
        case HostMsgDestroy:       OnDestroy(context); break;
        case HostMsgMove:          OnMove(context, message); break;
        case HostMsgSize:          OnSize(context, message); break;
        case HostMsgDisplayChange: OnDisplayChange(context); break;
        case HostMsgCommand:       handled = OnCommand(context, message); break;
        case HostMsgClose:         handled = true; break;     // it stays until the program has read the message
        case HostMsgActivateApp:   OnActivate(context, message); break;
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
        handled = true;
    return handled;
}

}  // namespace

bool Dx9DevSetProfile(DdiDeviceContext& context, u32 profile) {
    if (profile == context.profile)
        return false;
    s_shownCount += (profile != GR_PROFILE_HIDDEN) - (context.profile != GR_PROFILE_HIDDEN);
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
    HostWindowSetFullScreen(window, 0, 0);
    constexpr u32 style = HostStyleClose | HostStyleMinimise | HostStyleResize;
    const bool isBorderless = Dx9DevGetSetting(context, GR_SETTING_BORDERLESS);
    HostWindowSetStyle(window, isBorderless ? style : style | HostStyleFrame);
}

// A window opens on the monitor on which it was closed, and so does full screen, which keeps no place of its own.
static void MoveToMonitor(DdiDeviceContext& context) {
    GrDevSetProfileById(context.deviceId, GR_PROFILE_WINDOWED, false);
    const f64 half = HostWindowGetScale(context.window.handle) / 2;
    const s32 middleX =
        s32(Dx9DevGetSetting(context, GR_SETTING_X)) + s32(Dx9DevGetSetting(context, GR_SETTING_WIDTH) * half);
    const s32 middleY =
        s32(Dx9DevGetSetting(context, GR_SETTING_Y)) + s32(Dx9DevGetSetting(context, GR_SETTING_HEIGHT) * half);
    GrDevSetProfileById(context.deviceId, context.profile, false);
    // It keeps its size: under Wayland full screen begins with the size of the first picture.
    HostRect client, insets;
    HostWindowGetClient(context.window.handle, client, insets);
    const s32 width = client.Width(), height = client.Height();
    const s32 left = middleX - s32(width * half), top = middleY - s32(height * half);
    HostWindowSetClient(context.window.handle, {left, top, left + width, top + height});
}

void Dx9DevPlaceWindow(DdiDeviceContext& context, u32 changes) {
    Dx9Window& window = context.window;
    const bool isOpening = !(HostWindowGetState(window.handle) & HostStateVisible);
    if (isOpening && context.profile != GR_PROFILE_HIDDEN)
        MoveToMonitor(context);
    const u32 monitorBefore = window.monitor.id;
    HostMonitorGet(window.handle, window.monitor);
    const HostRect& work = window.monitor.work;
    HostRect client, insets;
    HostWindowGetClient(window.handle, client, insets);

    s32 x = 0, y = 0, width = 256, height = 256;
    if (context.profile == GR_PROFILE_FULL_SCREEN) {
        width = s32(window.desktop.Width);
        height = s32(window.desktop.Height);
    } else if (context.profile == GR_PROFILE_WINDOWED) {
        x = s32(Dx9DevGetSetting(context, GR_SETTING_X, u32(client.left)));
        y = s32(Dx9DevGetSetting(context, GR_SETTING_Y, u32(client.top)));
        width = client.Width();
        height = client.Height();
    }
    width = s32(Dx9DevGetSetting(context, GR_SETTING_WIDTH, u32(width)));
    height = s32(Dx9DevGetSetting(context, GR_SETTING_HEIGHT, u32(height)));
    // The place and the monitors are in pixels.
    const f64 scale = context.profile == GR_PROFILE_WINDOWED ? HostWindowGetScale(window.handle) : 1;
    width = s32(std::lround(width * scale));
    height = s32(std::lround(height * scale));

    if (context.profile == GR_PROFILE_FULL_SCREEN) {
        // Who hasn't chosen a size has each monitor's first one.
        AdapterSize size = {u32(width), u32(height)};
        const AdapterSize before = std::exchange(window.firstSize, HostD3dDefaultSize(window.handle));
        if (size == before || size == HostD3dDefaultSize(nullptr))
            size = window.firstSize;
        width = s32(size.width);
        height = s32(size.height);
    } else if (context.profile == GR_PROFILE_WINDOWED && Dx9DevGetSetting(context, GR_SETTING_BORDERLESS)) {
        const HostRect& whole = window.monitor.bounds;
        x = whole.left;
        y = whole.top;
        // A tiling desktop may answer with less.
        constexpr u32 asks = (DX9_CHANGE_DESKTOP & ~DX9_CHANGE_SIZE) | DX9_CHANGE_PROFILE | DX9_CHANGE_BORDERLESS;
        if (isOpening || window.monitor.id != monitorBefore || changes & asks) {
            width = whole.Width();
            height = whole.Height();
        }
    } else if (context.profile == GR_PROFILE_WINDOWED) {
        // What fits the primary monitor may be wider than a smaller one that it was moved to.
        HostMonitor primary = window.monitor;
        HostMonitorGet(nullptr, primary);
        width = std::min(width, std::max(work.Width(), primary.work.Width()));
        height = std::min(height, work.Height() - insets.top);
        if (changes & DX9_CHANGE_BORDERLESS) {
            x = work.left;
            y = work.top + insets.top;
        } else {
            // One that opens, or whose own monitor has gone, comes into view as a whole, also when the desktop has
            // brought its edge there. Who moves it to another monitor does so with its middle.
            const s32 middleX = x + width / 2, middleY = y + height / 2;
            const bool isBrought = window.monitor.id != monitorBefore &&
                                   (middleX < work.left || middleX >= work.right || middleY >= work.bottom);
            if (isOpening || isBrought || x >= work.right || x + width <= work.left || y >= work.bottom) {
                x = std::clamp(x, work.left, std::max(work.right - width, work.left));
                y = std::clamp(y, work.top, std::max(work.bottom - height, work.top));
            }
            // Enough of the title bar stays on the monitor to take hold of it.
            x = std::min(std::max(x, work.left + insets.top - width), work.right - insets.top);
            y = std::min(std::max(y, work.top + insets.top), work.bottom);
        }
    }
    width = s32(std::lround(width / scale));
    height = s32(std::lround(height / scale));
    window.client = {x, y, x + width, y + height};
    Dx9DevWriteSetting(context, GR_SETTING_X, u32(x));
    Dx9DevWriteSetting(context, GR_SETTING_Y, u32(y));
    Dx9DevWriteSetting(context, GR_SETTING_WIDTH, u32(width));
    Dx9DevWriteSetting(context, GR_SETTING_HEIGHT, u32(height));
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
    HostCursor* before = std::exchange(context.window.cursor, nullptr);
    if (packet.textureId != 0xFFFFFFFF)
        context.window.cursor = BuildCursor(packet);
    if (context.window.handle)
        HostWindowSetCursor(context.window.handle, context.window.cursor);
    if (before)
        HostCursorDestroy(before);
    return DDI_OK;
}

void Dx9DevInputMethod(const DdiDeviceContext& context, const DdiInputMethod& packet) {
    if (!context.window.handle)
        return;
    switch (packet.operation) {
        case 0: return ImeInputDisable(context.window.handle);
        case 1: return ImeInputEnable(context.window.handle, packet.a);
        case 2: return ImeInputCloseCandidates(packet.a);
        case 3: return ImeInputSelectCandidate(packet.a, packet.b);
        case 4: return ImeInputSelectCandidatePage(packet.a, packet.b);
        case 5: return ImeInputCancelComposition();
        case 6: return ImeInputCompleteComposition();
        default: FATAL("Unknown input-method operation");
    }
}
