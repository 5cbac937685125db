/*
 * Picks the desktop object for the window system in use and supplies the default behaviour in
 * plain SDL calls, where FindMonitor asks the virtual GetMonitorScale, so a derived class can
 * change the pixel sizes alone.
 */
#include "Host/HostDesktop.h"

HostDesktop& HostDesktopGet() {
    static HostDesktop headless;                            // for SDL's drivers without a screen
    if (HostOnX11())
        return HostDesktopX11();
    return HostOnWayland() ? HostDesktopWayland() : headless;
}

// Prevents SDL from painting dialogs with OpenGL, which they don't need.
void HostDesktop::Begin() {
    // SDL looks at this hint when it first creates a window's surface, so it has to be set before
    // any dialog is painted.
    SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
}

bool HostDesktop::FindMonitor(HostWindow* windowOrNull, HostMonitor& out) {
    // SDL returns a negative index on failure, which becomes display 0, the same as for null.
    const s32 index = windowOrNull ? std::max(SDL_GetWindowDisplayIndex(windowOrNull->sdl), 0) : 0;
    SDL_Rect bounds = {}, work = {};
    SDL_DisplayMode mode = {};
    if (SDL_GetDisplayBounds(index, &bounds) != 0)
        return false;
    if (SDL_GetDisplayUsableBounds(index, &work) != 0)
        work = bounds;
    SDL_GetDesktopDisplayMode(index, &mode);
    const f64 scale = GetMonitorScale(index);
    // Scale only the sizes. The positions of monitors stay in SDL's units, like those of windows.
    const auto toPixels = [&](const SDL_Rect& rect) -> HostRect {
        // At scale 1.5, a monitor at x = 1280 that is 1280 units wide gets left 1280 and right
        // 1280 + 1920 = 3200.
        return {rect.x, rect.y, rect.x + s32(std::lround(rect.w * scale)), rect.y + s32(std::lround(rect.h * scale))};
    };
    // Monitor numbers start at 1, so display 0 becomes 1. The refresh rate is 0 if SDL doesn't
    // know it.
    out = {toPixels(bounds), toPixels(work), u32(index) + 1, u32(mode.refresh_rate), scale};
    return true;
}

std::string HostDesktop::GetClipboardText() {
    char* utf8 = SDL_GetClipboardText();
    // A std::string can't be built from null. The text is copied here because SDL's buffer is
    // freed next.
    const std::string text = utf8 ? utf8 : "";
    SDL_free(utf8);
    return text;
}

void HostDesktop::Show(HostWindow* window) {
    SDL_ShowWindow(window->sdl);
}

void HostDesktop::Settle(HostWindow* window, s32 x, s32 y) {
    SDL_SetWindowPosition(window->sdl, x, y);
}

void HostDesktop::Unmaximise(HostWindow* window) {
    SDL_RestoreWindow(window->sdl);
}

void HostDesktop::EnterFullScreen(HostWindow* window) {
    // This kind of full screen covers the desktop at its current resolution, without changing the
    // display mode.
    SDL_SetWindowFullscreen(window->sdl, SDL_WINDOW_FULLSCREEN_DESKTOP);
}

void HostDesktop::LeaveFullScreen(HostWindow* window) {
    SDL_SetWindowFullscreen(window->sdl, 0);
}

void HostDesktop::RequestGeometry(HostWindow* window) {
    HostWindowRequestSize(window, window->client);
    SDL_SetWindowPosition(window->sdl, window->client.left, window->client.top);
}
