#include "Host/Direct3D/HostD3d.h"
#include "Host/HostDesktop.h"
#include "Host/HostError.h"

#include <SDL_syswm.h>
#include <X11/Xatom.h>
#include <X11/Xutil.h>
#include <X11/extensions/XInput2.h>
#include <X11/extensions/Xrandr.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <limits>
#include <span>
#include <vector>

namespace {

int OnError(Display*, XErrorEvent* error) {
    char text[96];
    std::snprintf(text, sizeof text, "The X server refused request %u.%u: error %u", error->request_code,
                  error->minor_code, error->error_code);
    HostDebugText(text);
    return 0;
}

// Returns a separate connection to the X server, for requests that SDL wouldn't make correctly, or null without a
// server.
Display* GetConnection() {
    static Display* display = XOpenDisplay(nullptr);
    return display;
}

// Returns null if the window isn't on the X server.
Display* GetDisplay(HostWindow* window, Window& id) {
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_X11)
        return nullptr;
    id = info.info.x11.window;
    return info.info.x11.display;
}

// Sets whether the window manager treats the window's position as the position of its client area or of its frame. By
// default it is the frame's, so a window that opens where it was closed would move down by its title bar each time. SDL
// allows for the frame once a window is visible, so this is only needed until the window has settled.
void UseClientPosition(HostWindow* window, bool isOn) {
    Window id = None;
    Display* display = GetDisplay(window, id);
    XSizeHints hints = {};
    long supplied = 0;
    if (!display || !XGetWMNormalHints(display, id, &hints, &supplied))
        return;
    hints.flags |= PWinGravity;
    hints.win_gravity = isOn ? StaticGravity : NorthWestGravity;
    XSetWMNormalHints(display, id, &hints);
}

// Returns the values of a window's property, at most four.
std::vector<long> ReadProperty(Display* display, Window window, const char* name) {
    Atom type = None;
    int format = 0;
    unsigned long count = 0, remaining = 0;
    unsigned char* data = nullptr;
    XGetWindowProperty(display, window, XInternAtom(display, name, False), 0, 4, False, AnyPropertyType, &type, &format,
                       &count, &remaining, &data);
    // Xlib returns 32-bit values as `long`, which has 64 bits here. Values of other sizes aren't supported.
    const auto* numbers = reinterpret_cast<const long*>(data);
    std::vector<long> values(numbers, numbers + (format == 32 ? count : 0));
    if (data)
        XFree(data);
    return values;
}

// Makes the window a dialog. Metacity and related window managers don't show other types above the window they belong
// to.
void SetDialogType(HostWindow* window) {
    Window id = None;
    Display* display = GetDisplay(window, id);
    if (!display)
        return;
    const Atom type = XInternAtom(display, "_NET_WM_WINDOW_TYPE_DIALOG", False);
    XChangeProperty(display, id, XInternAtom(display, "_NET_WM_WINDOW_TYPE", False), XA_ATOM, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(&type), 1);
}

// A window manager sets a property of the root window to a window of its own, which has the same property. After a
// crash of the window manager, only the root window still has it.
bool HasWindowManager(HostWindow* window) {
    Window id = None;
    Display* display = GetDisplay(window, id);
    if (!display)
        return true;
    constexpr char property[] = "_NET_SUPPORTING_WM_CHECK";
    const std::vector<long> managerWindow = ReadProperty(display, DefaultRootWindow(display), property);
    return !managerWindow.empty() && ReadProperty(display, Window(managerWindow[0]), property) == managerWindow;
}

// Desktops announce their scale as the resolution of text, which is normally 96 dots per inch.
f64 ReadDesktopScale(Display* display) {
    constexpr f64 normalDpi = 96, maxScale = 4;
    const char* dpi = display ? XGetDefault(display, "Xft", "dpi") : nullptr;
    return dpi ? std::clamp(std::strtod(dpi, nullptr) / normalDpi, 1.0, maxScale) : 1;
}

// SDL drops events when 65,535 are queued. A fast mouse can send 8,000 a second, even while a map loads, so only those
// of the server's events that are needed are queued.
int ShouldQueueEvent(void*, SDL_Event* event) {
    if (event->type != SDL_SYSWMEVENT || event->syswm.msg->subsystem != SDL_SYSWM_X11)
        return true;
    const int type = event->syswm.msg->msg.x11.event.type;
    return type == KeyPress || type == ButtonPress;
}

class X11 : public HostDesktop {
    void Begin() override {
        HostDesktop::Begin();
        SDL_EventState(SDL_SYSWMEVENT, SDL_ENABLE);           // for the functions at the end of this file
        SDL_SetEventFilter(ShouldQueueEvent, nullptr);
    }

    // SDL reads the monitors only once. Later they may be switched off, moved or resized, so this asks the server.
    bool FindMonitor(HostWindow* window, HostMonitor& out) override {
        Display* display = GetConnection();
        if (!HostDesktop::FindMonitor(window, out))
            return false;
        if (!display)
            return true;
        out.scale = ReadDesktopScale(display);
        const std::vector<XRRMonitorInfo> monitors = ReadMonitors(display);
        if (!monitors.empty()) {
            const XRRMonitorInfo& monitor =
                window ? FindNearestMonitor(monitors, window) : FindPrimaryMonitor(monitors);
            out.bounds = out.work = GetBounds(monitor);
            out.id = u32(monitor.name);
        }
        s32 desktopWidth = 0;
        for (const XRRMonitorInfo& monitor : monitors)
            desktopWidth = std::max(desktopWidth, monitor.x + monitor.width);
        FindWorkArea(display, desktopWidth, out);
        return true;
    }

    static std::vector<XRRMonitorInfo> ReadMonitors(Display* display) {
        int ignored = 0;
        static const bool isSupported = XRRQueryExtension(display, &ignored, &ignored);
        int count = 0;
        XRRMonitorInfo* monitors =
            isSupported ? XRRGetMonitors(display, DefaultRootWindow(display), True, &count) : nullptr;
        if (!monitors)
            return {};
        const std::vector<XRRMonitorInfo> copy(monitors, monitors + std::max(count, 0));
        XRRFreeMonitors(monitors);
        return copy;
    }

    // Returns the square of the distance from the point to the rectangle's nearest pixel.
    static s64 GetSquaredDistance(const HostRect& rect, s64 x, s64 y) {
        const s64 distanceX = x - std::clamp<s64>(x, rect.left, rect.right - 1);
        const s64 distanceY = y - std::clamp<s64>(y, rect.top, rect.bottom - 1);
        return distanceX * distanceX + distanceY * distanceY;
    }

    static HostRect GetBounds(const XRRMonitorInfo& monitor) {
        return {monitor.x, monitor.y, monitor.x + monitor.width, monitor.y + monitor.height};
    }

    // Returns the monitor that is nearest to the window's centre.
    static const XRRMonitorInfo& FindNearestMonitor(std::span<const XRRMonitorInfo> monitors, HostWindow* window) {
        int x = 0, y = 0, width = 0, height = 0;
        if (window->fillsScreen) {
            // SDL would return the original position and size of the window's monitor. The corner is enough to find it.
            x = window->systemClient.left;
            y = window->systemClient.top;
        } else {
            SDL_GetWindowPosition(window->sdl, &x, &y);
            SDL_GetWindowSize(window->sdl, &width, &height);
        }
        const s64 centreX = x + width / 2, centreY = y + height / 2;
        return *std::ranges::min_element(monitors, {}, [&](const XRRMonitorInfo& monitor) {
            return GetSquaredDistance(GetBounds(monitor), centreX, centreY);
        });
    }

    // Returns the first monitor if none is marked as the primary one.
    static const XRRMonitorInfo& FindPrimaryMonitor(std::span<const XRRMonitorInfo> monitors) {
        const auto primary = std::ranges::find_if(monitors, [](const XRRMonitorInfo& m) { return m.primary != 0; });
        return primary == monitors.end() ? monitors.front() : *primary;
    }

    // Converts the work area to pixels if KDE has reported it in KDE's own units. KDE always reports the size of the
    // desktop in these units. After a change of the scale, it also reports the work area in them, until the session
    // ends. For example, at a scale of 2, a desktop that is 1920 pixels wide is reported as 960 units wide, and the
    // width of its work area as 1920 (pixels) or 960 (units). The work area is in units if it fits into the reported
    // desktop.
    static void ConvertKdeUnits(std::vector<long>& area, const std::vector<long>& desktop, s32 desktopWidth) {
        if (desktop.size() != 2)
            return;
        const bool fitsIntoDesktop = area[0] + area[2] <= desktop[0] && area[1] + area[3] <= desktop[1];
        const bool isDesktopInUnits = desktop[0] > 0 && desktop[0] < desktopWidth;
        if (!fitsIntoDesktop || !isDesktopInUnits)
            return;
        for (long& number : area)
            number = number * desktopWidth / desktop[0];
    }

    // Finds the part of the monitor that panels leave free. `desktopWidth` is the width of all monitors together.
    static void FindWorkArea(Display* display, s32 desktopWidth, HostMonitor& out) {
        std::vector<long> area = ReadProperty(display, DefaultRootWindow(display), "_NET_WORKAREA");
        const std::vector<long> desktop = ReadProperty(display, DefaultRootWindow(display), "_NET_DESKTOP_GEOMETRY");
        if (area.size() != 4)
            return;
        ConvertKdeUnits(area, desktop, desktopWidth);
        const HostRect& bounds = out.bounds;
        const HostRect work = {std::max(bounds.left, s32(area[0])), std::max(bounds.top, s32(area[1])),
                               std::min(bounds.right, s32(area[0] + area[2])),
                               std::min(bounds.bottom, s32(area[1] + area[3]))};
        if (work.Width() > 0 && work.Height() > 0)
            out.work = work;
    }

    static bool HasName(const XIDeviceInfo& device, const char* part) { return std::strstr(device.name, part); }

    // Returns the device's x axis, or null if it has none.
    static const XIValuatorClassInfo* FindXAxis(const XIDeviceInfo& device) {
        for (const XIAnyClassInfo* info : std::span(device.classes, size_t(device.num_classes))) {
            const auto* axis = reinterpret_cast<const XIValuatorClassInfo*>(info);
            if (info->type == XIValuatorClass && axis->number == 0)
                return axis;
        }
        return nullptr;
    }

    // Returns true if the device reports positions instead of its motion. `lastX` is the x value of the device that has
    // moved last.
    static bool ReportsPositions(const XIDeviceInfo& device, const XIValuatorClassInfo& xAxis, f64 lastX) {
        // XWayland has one device for positions, and another one for motion and all buttons. The first one never moves
        // if the mouse reports motion.
        if (HasName(device, "xwayland-pointer:"))
            return xAxis.value != 0 && xAxis.value == lastX;
        // VNC and RDP report positions, but declare them as motion.
        return xAxis.mode == XIModeAbsolute || HasName(device, "VNC") || HasName(device, "xrdp");
    }

    // Returns true if this device determines the motion type. That is the device that has moved last, except on
    // XWayland, where it is always the device for positions.
    static bool IsDecisive(const XIDeviceInfo& device, bool hasMovedLast) {
        if (HasName(device, "xwayland"))
            return HasName(device, "xwayland-pointer:");
        return hasMovedLast;
    }

    // Returns the x axis of the master pointer that the device moves, or null. The axis's `sourceid` is the device that
    // has moved the pointer last, and its `value` is that device's x value.
    static const XIValuatorClassInfo* FindMasterXAxis(std::span<const XIDeviceInfo> devices,
                                                      const XIDeviceInfo& device) {
        const auto master = std::ranges::find(devices, device.attachment, &XIDeviceInfo::deviceid);
        return master != devices.end() && master->use == XIMasterPointer ? FindXAxis(*master) : nullptr;
    }

    // Finds out whether the pointer's device reports positions or motion. Users can add more master pointers, each with
    // devices of its own. If the device of any pointer reports positions, the result is Absolute.
    static HostMotion FindMotionType(std::span<const XIDeviceInfo> devices) {
        bool isAbsolute = false, isMovedByProgram = false;
        for (const XIDeviceInfo& device : devices) {
            const XIValuatorClassInfo* xAxis = FindXAxis(device);
            const XIValuatorClassInfo* masterXAxis = FindMasterXAxis(devices, device);
            if (!xAxis || !masterXAxis)
                continue;
            const bool hasMovedLast = device.deviceid == masterXAxis->sourceid;
            if (IsDecisive(device, hasMovedLast))
                isAbsolute |= ReportsPositions(device, *xAxis, masterXAxis->value);
            // Programs that move the pointer use the XTEST device. Examples are x11vnc and programs that share a mouse
            // between computers. The device doesn't show whether they send positions or motion.
            if (hasMovedLast && HasName(device, "XTEST"))
                isMovedByProgram = true;
        }
        if (isAbsolute)
            return HostMotion::Absolute;
        return isMovedByProgram ? HostMotion::Either : HostMotion::Relative;
    }

    // In virtual machines, over remote connections and with pens, the pointer has absolute positions. SDL would treat
    // them as relative motion.
    HostMotion GetMotionType() override {
        Window id = None;
        Display* display = HostWindowActive() ? GetDisplay(HostWindowActive(), id) : nullptr;
        int count = 0;
        XIDeviceInfo* devices = display ? XIQueryDevice(display, XIAllDevices, &count) : nullptr;
        if (!devices)
            return HostMotion::Relative;
        const HostMotion type = FindMotionType({devices, size_t(count)});
        XIFreeDeviceInfo(devices);
        return type;
    }

    // Waits for the answer to XConvertSelection. Returns an event without a type if there is none within a second.
    static XEvent WaitForSelection(Display* display, Window receiver) {
        constexpr u64 timeoutMs = 1000;
        XEvent answer = {.xselection = {}};
        const u64 end = HostNowMs() + timeoutMs;
        while (!XCheckTypedWindowEvent(display, receiver, SelectionNotify, &answer) && HostNowMs() < end) {
            SDL_PumpEvents();                         // if the text is this program's own, SDL sends it here
            SDL_Delay(1);
        }
        return answer;
    }

    // Reads the text that another program has stored in this property of the window.
    static std::string ReadText(Display* display, Window window, Atom property, Atom textType) {
        Atom type = None;
        int format = 0;
        unsigned long count = 0, remaining = 0;
        unsigned char* data = nullptr;
        XGetWindowProperty(display, window, property, 0, std::numeric_limits<int>::max() / 4, False, textType, &type,
                           &format, &count, &remaining, &data);
        if (!data)
            return {};
        const std::string text(reinterpret_cast<const char*>(data), count);
        XFree(data);
        return text;
    }

    // Asks the X server for the text, because SDL has two faults. If a program offers no text, as after a screenshot,
    // SDL returns the previous text. The chat would then show a password that was pasted before. And if a program needs
    // more than a second, SDL takes the clipboard away from it.
    std::string GetClipboardText() override {
        Display* display = GetConnection();
        if (!display)
            return HostDesktop::GetClipboardText();
        SDL_PumpEvents();                             // if the text is this program's own, SDL announces it here
        // The other program stores its text in a property of the window `receiver`. The property is named after the
        // type of the text.
        const Atom utf8 = XInternAtom(display, "UTF8_STRING", False);
        const Window receiver = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
        XConvertSelection(display, XInternAtom(display, "CLIPBOARD", False), utf8, utf8, receiver, CurrentTime);
        const XEvent answer = WaitForSelection(display, receiver);
        const bool hasText = answer.xselection.property;
        const std::string text = hasText ? ReadText(display, receiver, utf8, utf8) : std::string();
        // Without an answer, keep the window: a late answer to a missing window could crash the other program.
        if (answer.type)
            XDestroyWindow(display, receiver);
        return text;
    }

    // Dialogs are enlarged by the desktop's scale. The game is only enlarged if it is drawn at half the resolution.
    f64 GetEnlargement(HostWindow* window) override {
        Window id = None;
        const f64 scale = ReadDesktopScale(GetDisplay(window, id));
        if (!(window->style & HostStyleGpu))
            return scale;
        constexpr f64 fullResolution = 1, halfResolution = 2;    // screen pixels for each pixel of the game
        if (window->isFullScreen)
            return fullResolution;
        // All monitors have the same scale. The window may be moved to any of them, so halve the resolution only if all
        // of them have enough rows.
        for (s32 i = 0; i < SDL_GetNumVideoDisplays(); ++i) {
            SDL_Rect bounds = {};
            if (SDL_GetDisplayBounds(i, &bounds) != 0 || !HostD3dUsesHalfResolution(scale, bounds.h))
                return fullResolution;
        }
        return halfResolution;
    }

    void Show(HostWindow* window) override {
        // Some window managers show a window above a full-screen one only if it is attached to the full-screen window.
        // Otherwise it would stay hidden, and SDL_ShowWindow would keep waiting for it to become visible.
        if (HostWindow* fullScreen = HostWindowFindFullScreen(); fullScreen && fullScreen != window) {
            SDL_SetWindowModalFor(window->sdl, fullScreen->sdl);
            SetDialogType(window);
        }
        UseClientPosition(window, true);
        SDL_ShowWindow(window->sdl);
    }

    // The window manager remembers the position that was last requested. UseClientPosition changes what that position
    // refers to, so request it again: otherwise the window would jump by its frame when it is next resized.
    void Settle(HostWindow* window, s32 x, s32 y) override {
        UseClientPosition(window, !HasWindowManager(window));
        SDL_SetWindowPosition(window->sdl, x, y);
        if (!window->fillsScreen)
            ClearFullScreenState(window);
    }

    // This doesn't go through SDL, which would treat the requested size as the real one until another size is reported.
    // A tiling window manager that ignores the request doesn't report any.
    void RequestGeometry(HostWindow* window) override {
        Window id = None;
        Display* display = GetDisplay(window, id);
        if (!display)
            return;
        HostRect client, frame;
        HostWindowGetClient(window, client, frame);
        XMoveResizeWindow(display, id, client.left - frame.left, client.top - frame.top,
                          unsigned(std::lround(client.Width() * window->enlargement)),
                          unsigned(std::lround(client.Height() * window->enlargement)));
        ClearFullScreenState(window);
    }

    // Without a window manager, the game doesn't get the keyboard focus back automatically.
    void OnDestroy(HostWindow* window) override {
        HostWindow* game = HostWindowFindGame();
        Window id = None;
        Display* display = game && game != window ? GetDisplay(game, id) : nullptr;
        if (display && !HasWindowManager(game))
            XSetInputFocus(display, id, RevertToNone, CurrentTime);
    }

    // Without a window manager, the window doesn't get the screen's size automatically.
    void EnterFullScreen(HostWindow* window) override {
        HostMonitor monitor = {};
        if (!HasWindowManager(window) && FindMonitor(window, monitor)) {
            SDL_SetWindowPosition(window->sdl, monitor.bounds.left, monitor.bounds.top);
            SDL_SetWindowSize(window->sdl, monitor.bounds.Width(), monitor.bounds.Height());
        }
        HostDesktop::EnterFullScreen(window);
    }

    void LeaveFullScreen(HostWindow* window) override {
        HostDesktop::LeaveFullScreen(window);
        ClearFullScreenState(window);
    }

    // Metacity and related window managers switch a window to full screen if it requests exactly the screen's geometry,
    // and never switch it back. That can happen on a small screen, or if the program has started in full screen.
    static void ClearFullScreenState(HostWindow* window) {
        Window id = None;
        Display* display = GetDisplay(window, id);
        if (!display)
            return;
        constexpr long remove = 0;
        XEvent event = {.xclient = {.type = ClientMessage, .window = id, .format = 32}};
        event.xclient.message_type = XInternAtom(display, "_NET_WM_STATE", False);
        event.xclient.data.l[0] = remove;
        event.xclient.data.l[1] = long(XInternAtom(display, "_NET_WM_STATE_FULLSCREEN", False));
        XSendEvent(display, DefaultRootWindow(display), False, SubstructureNotifyMask | SubstructureRedirectMask,
                   &event);
    }
};

}  // namespace

bool HostOnX11() {
    const char* driver = SDL_GetCurrentVideoDriver();
    return driver && std::strcmp(driver, "x11") == 0;
}

HostDesktop& HostDesktopX11() {
    static X11 desktop;
    return desktop;
}

// Xlib's own handler would end the program without a report. Most errors concern a window that was destroyed while a
// request for it was in transit.
void HostX11IgnoreErrors() {
    XSetErrorHandler(OnError);
}

// Makes SDL compare its pressed keys with the server's, by putting a KeymapNotify event into its queue. The server
// itself only sends one when the pointer enters a window.
void HostX11SyncKeys() {
    Window id = None;
    Display* display = HostWindowActive() ? GetDisplay(HostWindowActive(), id) : nullptr;
    XEvent event = {.xkeymap = {.type = KeymapNotify, .display = display}};
    if (display)
        XPutBackEvent(display, &event);
}

// Returns what the key types in the server's current layout.
std::string HostX11GetTypedText(const SDL_SysWMmsg& message) {
    if (message.subsystem != SDL_SYSWM_X11 || message.msg.x11.event.type != KeyPress)
        return {};
    XKeyEvent key = message.msg.x11.event.xkey;
    char latin[8], text[8] = {};
    KeySym symbol = NoSymbol;
    XLookupString(&key, latin, sizeof latin, &symbol, nullptr);
    return xkb_keysym_to_utf8(u32(symbol), text, sizeof text) > 0 && u8(text[0]) >= ' ' && text[0] != 127 ? text : "";
}

std::optional<HostServerKey> HostX11FindKey(const SDL_SysWMmsg& message) {
    const XKeyEvent& key = message.msg.x11.event.xkey;
    const bool isKeyPress = message.subsystem == SDL_SYSWM_X11 && key.type == KeyPress && key.keycode;
    return isKeyPress ? std::optional(HostServerKey{u8(key.keycode), key.state}) : std::nullopt;
}

// If the server is on another machine, its clock differs from the program's, and the result means nothing.
u32 HostX11GetPressAge(const SDL_SysWMmsg& message) {
    if (message.subsystem != SDL_SYSWM_X11 || message.msg.x11.event.type != ButtonPress)
        return 0;
    return u32(HostNowMs()) - u32(message.msg.x11.event.xbutton.time);
}
