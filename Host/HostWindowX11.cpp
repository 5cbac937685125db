#include "Host/HostError.h"
#include "Host/HostWindowState.h"

#include <SDL_syswm.h>
#include <X11/Xutil.h>
#include <xkbcommon/xkbcommon.h>

#include <cstdio>
#include <cstring>
#include <dlfcn.h>

namespace {

template <typename Function>
Function* Find(const char* name) {
    static void* library = dlopen("libX11.so.6", RTLD_NOW);
    return library ? reinterpret_cast<Function*>(dlsym(library, name)) : nullptr;
}

int OnError(Display*, XErrorEvent* error) {
    char text[96];
    std::snprintf(text, sizeof text, "The X server refused request %u.%u: error %u", error->request_code,
                  error->minor_code, error->error_code);
    HostDebugText(text);
    return 0;
}

}  // namespace

bool HostOnX11() {
    const char* driver = SDL_GetCurrentVideoDriver();
    return driver && std::strcmp(driver, "x11") == 0;
}

// Xlib's own handler ends the program, without a report. A refusal is mostly about a window that has gone while the
// request was on its way.
void HostWindowsOutliveErrors() {
    static auto set = Find<decltype(XSetErrorHandler)>("XSetErrorHandler");
    if (set)
        set(OnError);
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

// A window manager takes a new window's position for the corner of its frame, unless the window says otherwise: one
// that opens where it was closed would creep down by its title bar each time. For a window on the screen SDL reckons
// with the frame, so the wish holds only until the window has settled.
void HostWindowPlaceClient(HostWindow* window, bool on) {
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_X11)
        return;
    static auto get = Find<decltype(XGetWMNormalHints)>("XGetWMNormalHints");
    static auto set = Find<decltype(XSetWMNormalHints)>("XSetWMNormalHints");
    XSizeHints hints = {};
    long supplied = 0;
    if (!get || !set || !get(info.info.x11.display, info.info.x11.window, &hints, &supplied))
        return;
    hints.flags |= PWinGravity;
    hints.win_gravity = on ? StaticGravity : NorthWestGravity;
    set(info.info.x11.display, info.info.x11.window, &hints);
}

// Desktops tell their programs by the resolution of texts, of which 96 dots to the inch is the usual one.
f64 HostWindowEnlarged(HostWindow* window) {
    constexpr f64 usual = 96, most = 4;
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    static auto get = Find<decltype(XGetDefault)>("XGetDefault");
    if (!SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_X11 || !get)
        return 1;
    const char* dots = get(info.info.x11.display, "Xft", "dpi");
    return dots ? std::clamp(std::strtod(dots, nullptr) / usual, 1.0, most) : 1;
}

// Without a window manager nobody gives a window the size of the screen when it asks for that.
bool HostWindowHasManager(HostWindow* window) {
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_X11)
        return true;
    static auto atom = Find<decltype(XInternAtom)>("XInternAtom");
    static auto get = Find<decltype(XGetWindowProperty)>("XGetWindowProperty");
    static auto release = Find<decltype(XFree)>("XFree");
    if (!atom || !get || !release)
        return true;
    Display* display = info.info.x11.display;
    Atom type = None;
    int format = 0;
    unsigned long count = 0, left = 0;
    unsigned char* data = nullptr;
    get(display, DefaultRootWindow(display), atom(display, "_NET_SUPPORTING_WM_CHECK", False), 0, 1, False,
        AnyPropertyType, &type, &format, &count, &left, &data);
    if (data)
        release(data);
    return count != 0;
}
