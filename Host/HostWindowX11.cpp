#include "Host/Direct3D/HostD3d.h"
#include "Host/HostDesktop.h"
#include "Host/HostError.h"

#include <SDL_syswm.h>
#include <X11/Xatom.h>
#include <X11/Xutil.h>
#include <X11/extensions/XInput2.h>
#include <X11/extensions/Xrandr.h>
#include <xkbcommon/xkbcommon.h>

#include <dlfcn.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <limits>
#include <span>
#include <vector>

namespace {

template <typename Function>
Function* Find(const char* name, const char* file = "libX11.so.6") {
    void* library = dlopen(file, RTLD_NOW);
    return library ? reinterpret_cast<Function*>(dlsym(library, name)) : nullptr;
}

int OnError(Display*, XErrorEvent* error) {
    char text[96];
    std::snprintf(text, sizeof text, "The X server refused request %u.%u: error %u", error->request_code,
                  error->minor_code, error->error_code);
    HostDebugText(text);
    return 0;
}

// Beside SDL's, for what that would do otherwise. Null without a server.
Display* OwnConnection() {
    static auto open = Find<decltype(XOpenDisplay)>("XOpenDisplay");
    static Display* display = open ? open(nullptr) : nullptr;
    return display;
}

// Null when the window isn't one of the X server's.
Display* DisplayOf(HostWindow* window, Window& id) {
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_X11)
        return nullptr;
    id = info.info.x11.window;
    return info.info.x11.display;
}

// A window manager takes a new window's position for the corner of its frame, unless the window says otherwise: one
// that opens where it was closed would creep down by its title bar each time. For a window on the screen SDL reckons
// with the frame, so the wish holds only until the window has settled.
void PlaceClient(HostWindow* window, bool on) {
    static auto get = Find<decltype(XGetWMNormalHints)>("XGetWMNormalHints");
    static auto set = Find<decltype(XSetWMNormalHints)>("XSetWMNormalHints");
    Window id = None;
    Display* display = DisplayOf(window, id);
    XSizeHints hints = {};
    long supplied = 0;
    if (!display || !get || !set || !get(display, id, &hints, &supplied))
        return;
    hints.flags |= PWinGravity;
    hints.win_gravity = on ? StaticGravity : NorthWestGravity;
    set(display, id, &hints);
}

// The numbers that a window has under this name, at most four.
std::vector<long> ReadProperty(Display* display, Window window, const char* name) {
    static auto atom = Find<decltype(XInternAtom)>("XInternAtom");
    static auto get = Find<decltype(XGetWindowProperty)>("XGetWindowProperty");
    static auto release = Find<decltype(XFree)>("XFree");
    if (!atom || !get || !release)
        return {};
    Atom type = None;
    int format = 0;
    unsigned long count = 0, left = 0;
    unsigned char* data = nullptr;
    get(display, window, atom(display, name, False), 0, 4, False, AnyPropertyType, &type, &format, &count, &left,
        &data);
    const auto* numbers = reinterpret_cast<const long*>(data);
    std::vector<long> read(numbers, numbers + (format == 32 ? count : 0));
    if (data)
        release(data);
    return read;
}

// Metacity and its kin show only dialogs above the window that they belong to.
void CallDialog(HostWindow* window) {
    static auto atom = Find<decltype(XInternAtom)>("XInternAtom");
    static auto set = Find<decltype(XChangeProperty)>("XChangeProperty");
    Window id = None;
    Display* display = DisplayOf(window, id);
    if (!display || !atom || !set)
        return;
    const Atom kind = atom(display, "_NET_WM_WINDOW_TYPE_DIALOG", False);
    set(display, id, atom(display, "_NET_WM_WINDOW_TYPE", False), XA_ATOM, 32, PropModeReplace,
        reinterpret_cast<const unsigned char*>(&kind), 1);
}

// A window manager names a window of its own to the root window. One that has crashed leaves the name there.
bool HasManager(HostWindow* window) {
    Window id = None;
    Display* display = DisplayOf(window, id);
    if (!display)
        return true;
    constexpr char mark[] = "_NET_SUPPORTING_WM_CHECK";
    const std::vector<long> own = ReadProperty(display, DefaultRootWindow(display), mark);
    return !own.empty() && ReadProperty(display, Window(own[0]), mark) == own;
}

// Desktops tell their programs by the resolution of texts, of which 96 dots to the inch is the usual one.
f64 ReadScale(Display* display) {
    constexpr f64 usual = 96, most = 4;
    static auto get = Find<decltype(XGetDefault)>("XGetDefault");
    const char* dots = display && get ? get(display, "Xft", "dpi") : nullptr;
    return dots ? std::clamp(std::strtod(dots, nullptr) / usual, 1.0, most) : 1;
}

// SDL keeps 65,535 events and loses what comes then. A quick mouse moves 8,000 times a second, also while a map loads, so
// that no move may count three times.
int IsWanted(void*, SDL_Event* event) {
    if (event->type != SDL_SYSWMEVENT || event->syswm.msg->subsystem != SDL_SYSWM_X11)
        return true;
    const int type = event->syswm.msg->msg.x11.event.type;
    return type == KeyPress || type == ButtonPress;
}

class X11 : public HostDesktop {
    void Begin() override {
        HostDesktop::Begin();
        SDL_EventState(SDL_SYSWMEVENT, SDL_ENABLE);           // for the functions below
        SDL_SetEventFilter(IsWanted, nullptr);
    }

    // SDL reads the monitors once. Later one is switched off, and others get its place or another size.
    bool FindMonitor(HostWindow* window, HostMonitor& out) override {
        static auto list = Find<decltype(XRRGetMonitors)>("XRRGetMonitors", "libXrandr.so.2");
        static auto release = Find<decltype(XRRFreeMonitors)>("XRRFreeMonitors", "libXrandr.so.2");
        static auto query = Find<decltype(XRRQueryExtension)>("XRRQueryExtension", "libXrandr.so.2");
        Display* display = OwnConnection();
        int base = 0;
        static const bool tellsMonitors =
            display && list && release && query && query(display, &base, &base);
        if (!HostDesktop::FindMonitor(window, out))
            return false;
        if (!display)
            return true;
        out.scale = ReadScale(display);
        int x = 0, y = 0, width = 0, height = 0, count = 0;
        if (window) {
            SDL_GetWindowPosition(window->sdl, &x, &y);
            SDL_GetWindowSize(window->sdl, &width, &height);
        }
        // For a window that fills the screen SDL tells where its monitor was at first, and how large.
        if (window && window->fills) {
            x = window->seen.left;
            y = window->seen.top;
            width = height = 0;
        }
        const s64 middleX = x + width / 2, middleY = y + height / 2;
        XRRMonitorInfo* monitors =
            tellsMonitors ? list(display, DefaultRootWindow(display), True, &count) : nullptr;
        s64 least = std::numeric_limits<s64>::max();
        s32 columns = 0;                          // of all monitors together
        for (const XRRMonitorInfo& monitor : std::span(monitors, size_t(std::max(count, 0)))) {
            const HostRect bounds = {monitor.x, monitor.y, monitor.x + monitor.width, monitor.y + monitor.height};
            columns = std::max(columns, bounds.right);
            const s64 awayX = middleX - std::clamp<s64>(middleX, bounds.left, bounds.right - 1);
            const s64 awayY = middleY - std::clamp<s64>(middleY, bounds.top, bounds.bottom - 1);
            const s64 away = window ? awayX * awayX + awayY * awayY : !monitor.primary;
            if (away >= least)
                continue;
            least = away;
            out.bounds = out.work = bounds;
            out.id = u32(monitor.name);
        }
        if (monitors)
            release(monitors);
        std::vector<long> area = ReadProperty(display, DefaultRootWindow(display), "_NET_WORKAREA");
        const std::vector<long> desktop = ReadProperty(display, DefaultRootWindow(display), "_NET_DESKTOP_GEOMETRY");
        // KDE tells the desktop's size in units of its own and, once its scale was changed, this area, too, until the
        // session ends.
        const bool isInUnits = area.size() == 4 && desktop.size() == 2 && area[0] + area[2] <= desktop[0] &&
                               area[1] + area[3] <= desktop[1];
        if (isInUnits && desktop[0] > 0 && desktop[0] < columns) {
            for (long& number : area)
                number = number * columns / desktop[0];
        }
        if (area.size() == 4) {
            const HostRect& all = out.bounds;
            const HostRect work = {std::max(all.left, s32(area[0])), std::max(all.top, s32(area[1])),
                                   std::min(all.right, s32(area[0] + area[2])),
                                   std::min(all.bottom, s32(area[1] + area[3]))};
            if (work.Width() > 0 && work.Height() > 0)
                out.work = work;
        }
        return true;
    }

    // Places in virtual machines, from afar and with pens. SDL would take them for ways.
    HostMotion MouseTells() override {
        static auto query = Find<decltype(XIQueryDevice)>("XIQueryDevice", "libXi.so.6");
        static auto release = Find<decltype(XIFreeDeviceInfo)>("XIFreeDeviceInfo", "libXi.so.6");
        Window id = None;
        Display* display = HostWindowFocus() ? DisplayOf(HostWindowFocus(), id) : nullptr;
        int count = 0;
        XIDeviceInfo* devices = display && query && release ? query(display, XIAllDevices, &count) : nullptr;
        if (!devices)
            return HostMotion::Ways;
        bool isPlaced = false, isEither = false;
        int source = 0;    // of the last event: the screen's pointer, which is the first device, tells it
        f64 place = 0;     // and what the last motion told
        for (const XIDeviceInfo& device : std::span(devices, size_t(count))) {
            const auto isNamed = [&](const char* part) { return std::strstr(device.name, part) != nullptr; };
            for (const XIAnyClassInfo* part : std::span(device.classes, size_t(device.num_classes))) {
                const auto* axis = reinterpret_cast<const XIValuatorClassInfo*>(part);
                if (part->type != XIValuatorClass || axis->number != 0)
                    continue;
                if (device.use == XIMasterPointer) {
                    source = axis->sourceid;
                    place = axis->value;
                }
                // Wayland's X server has one device for places and another one for motions and all buttons. The former
                // never moves where the mouse tells motions.
                if (isNamed("xwayland-pointer:"))
                    isPlaced = axis->value != 0 && axis->value == place;
                // VNC and RDP call their places motions.
                else if (device.deviceid == source && !isNamed("xwayland"))
                    isPlaced = axis->mode == XIModeAbsolute || isNamed("VNC") || isNamed("xrdp");
                // Programs that move the pointer go through this one: x11vnc, and those that share a mouse.
                isEither |= device.deviceid == source && isNamed("XTEST");
            }
        }
        release(devices);
        return isPlaced ? HostMotion::Places : isEither ? HostMotion::Either : HostMotion::Ways;
    }

    // SDL repeats the text before where a program has none, as after a screenshot: the chat would show what was pasted
    // as a password. And from one that needs more than a second it takes the clipboard away.
    std::string ClipboardText() override {
        static auto atom = Find<decltype(XInternAtom)>("XInternAtom");
        static auto create = Find<decltype(XCreateSimpleWindow)>("XCreateSimpleWindow");
        static auto destroy = Find<decltype(XDestroyWindow)>("XDestroyWindow");
        static auto convert = Find<decltype(XConvertSelection)>("XConvertSelection");
        static auto check = Find<decltype(XCheckTypedWindowEvent)>("XCheckTypedWindowEvent");
        static auto get = Find<decltype(XGetWindowProperty)>("XGetWindowProperty");
        static auto release = Find<decltype(XFree)>("XFree");
        Display* display = OwnConnection();
        if (!display || !atom || !create || !destroy || !convert || !check || !get || !release)
            return HostDesktop::ClipboardText();
        constexpr u64 mostMs = 1000;
        SDL_PumpEvents();                         // the text may be the program's own: now the server knows,
        const Atom utf8 = atom(display, "UTF8_STRING", False);
        const Window to = create(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
        convert(display, atom(display, "CLIPBOARD", False), utf8, utf8, to, CurrentTime);
        XEvent answer = {.xselection = {}};
        const u64 end = HostNowMs() + mostMs;
        while (!check(display, to, SelectionNotify, &answer) && HostNowMs() < end) {
            SDL_PumpEvents();                     // and here it is given
            SDL_Delay(1);
        }
        Atom type = None;
        int format = 0;
        unsigned long count = 0, left = 0;
        unsigned char* data = nullptr;
        if (answer.xselection.property)
            get(display, to, utf8, 0, std::numeric_limits<int>::max() / 4, False, utf8, &type, &format, &count, &left,
                &data);
        const std::string text(reinterpret_cast<const char*>(data), data ? count : 0);
        if (data)
            release(data);
        if (answer.type)                          // else it may still come: its program could end without the window
            destroy(display, to);
        return text;
    }

    f64 Enlargement(HostWindow* window) override {
        Window id = None;
        const f64 scale = ReadScale(DisplayOf(window, id));
        if (!(window->style & HostStyleGpu))
            return scale;
        // All monitors have the same scale, also a small one that the window may come to.
        bool isHalved = !window->fullScreen;
        SDL_Rect bounds = {};
        for (s32 i = 0; i < SDL_GetNumVideoDisplays(); ++i)
            isHalved = isHalved && SDL_GetDisplayBounds(i, &bounds) == 0 && HostD3dUsesHalfResolution(scale, bounds.h);
        return isHalved ? 2 : 1;
    }

    void Show(HostWindow* window) override {
        // Some window managers show nothing over a full screen but what belongs to it, and SDL waits until they do.
        if (HostWindow* full = HostWindowThatFills(); full && full != window) {
            SDL_SetWindowModalFor(window->sdl, full->sdl);
            CallDialog(window);
        }
        PlaceClient(window, true);
        SDL_ShowWindow(window->sdl);
    }

    // The window manager reckons by the place that it was told last, so it hears the place again when that has another
    // meaning: else the window would jump by its frame with the next change of its size.
    void Settle(HostWindow* window, s32 x, s32 y) override {
        PlaceClient(window, !HasManager(window));
        SDL_SetWindowPosition(window->sdl, x, y);
        if (!window->fills)
            Unfill(window);
    }

    // SDL would take the wished size for the window's own until it hears of another one, and a tiling window manager
    // that leaves the window as it is tells none.
    void Place(HostWindow* window) override {
        static auto place = Find<decltype(XMoveResizeWindow)>("XMoveResizeWindow");
        Window id = None;
        Display* display = DisplayOf(window, id);
        if (!display || !place)
            return;
        HostRect client, frame;
        HostWindowGetClient(window, client, frame);
        place(display, id, client.left - frame.left, client.top - frame.top,
              unsigned(std::lround(client.Width() * window->enlarged)),
              unsigned(std::lround(client.Height() * window->enlarged)));
        Unfill(window);
    }

    // Without a window manager nobody gives the keyboard back to the game.
    void Forget(HostWindow* window) override {
        static auto set = Find<decltype(XSetInputFocus)>("XSetInputFocus");
        HostWindow* game = HostWindowDrawn();
        Window id = None;
        Display* display = game && game != window ? DisplayOf(game, id) : nullptr;
        if (display && set && !HasManager(game))
            set(display, id, RevertToNone, CurrentTime);
    }

    // Without a window manager nobody gives a window the size of the screen when it asks for that.
    void FillScreen(HostWindow* window) override {
        HostMonitor monitor = {};
        if (!HasManager(window) && FindMonitor(window, monitor)) {
            SDL_SetWindowPosition(window->sdl, monitor.bounds.left, monitor.bounds.top);
            SDL_SetWindowSize(window->sdl, monitor.bounds.Width(), monitor.bounds.Height());
        }
        HostDesktop::FillScreen(window);
    }

    void LeaveScreen(HostWindow* window) override {
        HostDesktop::LeaveScreen(window);
        Unfill(window);
    }

    // Metacity and its kin fill the screen with a window that asks for exactly its place, and then leave it there. On a
    // small screen, or after a start on the full one, a window has no other place yet.
    static void Unfill(HostWindow* window) {
        static auto atom = Find<decltype(XInternAtom)>("XInternAtom");
        static auto send = Find<decltype(XSendEvent)>("XSendEvent");
        Window id = None;
        Display* display = DisplayOf(window, id);
        if (!display || !atom || !send)
            return;
        constexpr long remove = 0;
        XEvent event = {.xclient = {.type = ClientMessage, .window = id, .format = 32}};
        event.xclient.message_type = atom(display, "_NET_WM_STATE", False);
        event.xclient.data.l[0] = remove;
        event.xclient.data.l[1] = long(atom(display, "_NET_WM_STATE_FULLSCREEN", False));
        send(display, DefaultRootWindow(display), False, SubstructureNotifyMask | SubstructureRedirectMask, &event);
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

// Xlib's own handler ends the program, without a report. A refusal is mostly about a window that has gone while the
// request was on its way.
void HostWindowsOutliveErrors() {
    static auto set = Find<decltype(XSetErrorHandler)>("XSetErrorHandler");
    if (set)
        set(OnError);
}

// SDL does so when the server tells it of all keys, as it does when the pointer comes into a window.
void HostWindowsCompareKeys() {
    static auto put = Find<decltype(XPutBackEvent)>("XPutBackEvent");
    Window id = None;
    Display* display = HostWindowFocus() ? DisplayOf(HostWindowFocus(), id) : nullptr;
    XEvent event = {.xkeymap = {.type = KeymapNotify, .display = display}};
    if (display && put)
        put(display, &event);
}

// What a key press types by the server's present layout.
std::string HostWindowTypedText(const SDL_SysWMmsg& message) {
    static auto look = Find<decltype(XLookupString)>("XLookupString");
    if (!look || message.subsystem != SDL_SYSWM_X11 || message.msg.x11.event.type != KeyPress)
        return {};
    XKeyEvent key = message.msg.x11.event.xkey;
    char latin[8], text[8] = {};
    KeySym symbol = NoSymbol;
    look(&key, latin, sizeof latin, &symbol, nullptr);
    return xkb_keysym_to_utf8(u32(symbol), text, sizeof text) > 0 && u8(text[0]) >= ' ' && text[0] != 127 ? text : "";
}

std::optional<HostServerKey> HostWindowKey(const SDL_SysWMmsg& message) {
    const XKeyEvent& key = message.msg.x11.event.xkey;
    const bool isOfAKey = message.subsystem == SDL_SYSWM_X11 && key.type == KeyPress && key.keycode;
    return isOfAKey ? std::optional(HostServerKey{u8(key.keycode), key.state}) : std::nullopt;
}

// In milliseconds. On this machine the server's clock is the program's, too; of another one's this tells nothing.
u32 HostWindowPressAge(const SDL_SysWMmsg& message) {
    if (message.subsystem != SDL_SYSWM_X11 || message.msg.x11.event.type != ButtonPress)
        return 0;
    return u32(HostNowMs()) - u32(message.msg.x11.event.xbutton.time);
}
