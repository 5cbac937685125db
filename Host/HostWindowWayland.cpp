#include "Host/HostWindowState.h"

#include <SDL_syswm.h>
#include <wayland-client-protocol.h>

#include <cstring>
#include <dlfcn.h>

namespace {

template <typename Function>
Function* Find(const char* library, const char* name) {
    void* loaded = dlopen(library, RTLD_NOW | RTLD_NOLOAD);       // by SDL, which needs it as long as there are windows
    if (!loaded)
        return nullptr;
    dlclose(loaded);
    return reinterpret_cast<Function*>(dlsym(loaded, name));
}

// Some desktops leave the drawing of frames to a library, libdecor. Its frame belongs to the window's object in the
// window system, which is all that SDL shows. Null where the desktop draws it.
void* FrameOf(HostWindow* window) {
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_WAYLAND || !info.info.wl.xdg_toplevel)
        return nullptr;
    const auto getListener = Find<const void*(void*)>("libwayland-client.so.0", "wl_proxy_get_listener");
    const auto getOwner = Find<void*(void*)>("libwayland-client.so.0", "wl_proxy_get_user_data");
    Dl_info library;
    const bool isMeant = getListener && getOwner && dladdr(getListener(info.info.wl.xdg_toplevel), &library) &&
                         std::strstr(library.dli_fname, "libdecor");
    return isMeant ? getOwner(info.info.wl.xdg_toplevel) : nullptr;
}

}  // namespace

bool HostOnWayland() {
    const char* driver = SDL_GetCurrentVideoDriver();
    return driver && std::strcmp(driver, "wayland") == 0;
}

// SDL tells a scaled monitor's own size only as the largest of its modes.
f64 HostMonitorScale(s32 index) {
    SDL_DisplayMode desktop = {}, largest = {};
    if (!HostOnWayland() || SDL_GetDesktopDisplayMode(index, &desktop) != 0 ||
        SDL_GetDisplayMode(index, 0, &largest) != 0 || desktop.w <= 0)
        return 1;
    return f64(largest.w) / desktop.w;
}

// The pixels of all monitors side by side, as a video driver sees them.
static s32 CountColumns(const char* driver) {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, driver);
    if (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0)
        return 0;
    f64 columns = 0;
    for (s32 i = 0; i < SDL_GetNumVideoDisplays(); ++i) {
        SDL_DisplayMode mode = {};
        SDL_GetDesktopDisplayMode(i, &mode);
        columns += mode.w * HostMonitorScale(i);
    }
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
    return s32(std::lround(columns));
}

// Most scaled desktops give X11 programs a screen of fewer pixels than the monitor has, and enlarge what they draw.
bool HostWaylandIsSharper() {
    const auto isSet = [](const char* name) { return std::getenv(name) && *std::getenv(name); };
    static const bool isSharper = isSet("DISPLAY") && isSet("WAYLAND_DISPLAY") && !isSet("SDL_VIDEODRIVER") &&
                                  CountColumns("x11") < CountColumns("wayland");
    return isSharper;
}

// SDL takes over a monitor's scale only when a window enters it. So it hears that the window has left and come back.
void HostWindowFollowScale(HostWindow* window) {
    SDL_SysWMinfo info = {};
    SDL_VERSION(&info.version);
    SDL_DisplayMode mode = {};
    if (!SDL_GetWindowWMInfo(window->sdl, &info) || info.subsystem != SDL_SYSWM_WAYLAND ||
        SDL_GetDesktopDisplayMode(SDL_GetWindowDisplayIndex(window->sdl), &mode) != 0 || !mode.driverdata)
        return;
    const auto getListener = Find<const void*(void*)>("libwayland-client.so.0", "wl_proxy_get_listener");
    const auto getOwner = Find<void*(void*)>("libwayland-client.so.0", "wl_proxy_get_user_data");
    wl_surface* surface = info.info.wl.surface;
    const void* listener = getListener && getOwner ? getListener(surface) : nullptr;
    if (!listener)
        return;
    auto* monitor = static_cast<wl_output*>(mode.driverdata);
    static_cast<const wl_surface_listener*>(listener)->leave(getOwner(surface), surface, monitor);
    static_cast<const wl_surface_listener*>(listener)->enter(getOwner(surface), surface, monitor);
}

bool HostWindowHasLibraryFrame(HostWindow* window) { return FrameOf(window); }

// SDL 2.26 forgets to give the frame of a destroyed window back, and the desktop's next news about it reads what is
// gone.
void HostWindowReleaseFrame(HostWindow* window) {
    SDL_HideWindow(window->sdl);            // the last thing that needs it
    void* frame = FrameOf(window);
    const auto release = Find<void(void*)>("libdecor-0.so.0", "libdecor_frame_unref");
    if (frame && release)
        release(frame);
}
