#include "Host/HostWindowState.h"

#include <SDL_syswm.h>
#include <X11/Xutil.h>

#include <dlfcn.h>

// A window manager takes a new window's position for the corner of its frame, unless the window says otherwise: one that
// opens where it was closed would creep down by its title bar each time. For a window on the screen SDL reckons with the
// frame, so the wish holds only while the window appears.
void HostWindowPlaceClient(HostWindow* window, bool on) {
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_X11)
        return;
    static void* library = dlopen("libX11.so.6", RTLD_NOW);
    static auto get = library ? reinterpret_cast<decltype(&XGetWMNormalHints)>(dlsym(library, "XGetWMNormalHints")) : nullptr;
    static auto set = library ? reinterpret_cast<decltype(&XSetWMNormalHints)>(dlsym(library, "XSetWMNormalHints")) : nullptr;
    XSizeHints hints = {};
    long supplied = 0;
    if (!get || !set || !get(info.info.x11.display, info.info.x11.window, &hints, &supplied))
        return;
    hints.flags |= PWinGravity;
    hints.win_gravity = on ? StaticGravity : NorthWestGravity;
    set(info.info.x11.display, info.info.x11.window, &hints);
}
