#include "Host/HostDesktop.h"
#include "Tests/Host/HostTestDesktop.h"

#include <gtest/gtest.h>

#include <X11/Xatom.h>
#include <X11/Xlib.h>

#include <dlfcn.h>
#include <unistd.h>

namespace {

// On a desktop that shows each of its units as two pixels, and X11 programs with half as many.
s32 FindColumnsOfAScaledDesktop() {
    const HostTestDesktop desktop(HostTestSystem::Wayland, 2);
    setenv("DISPLAY", desktop.Screen().c_str(), 1);
    unsetenv("SDL_VIDEODRIVER");
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);
    return monitor.bounds.Width();
}

}  // namespace

// In a process of its own, which can still choose its window system.
TEST(HostDesktopDeathTest, AScaledDesktopIsUsedWithAllItsPixels) {
    EXPECT_EXIT(_exit(FindColumnsOfAScaledDesktop() == 2048 ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(HostDesktop, DialogsAreAsLargeAsOtherProgramsUnderX11) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    void* library = dlopen("libX11.so.6", RTLD_NOW);
    const auto open = reinterpret_cast<decltype(&XOpenDisplay)>(dlsym(library, "XOpenDisplay"));
    const auto set = reinterpret_cast<decltype(&XChangeProperty)>(dlsym(library, "XChangeProperty"));
    const auto close = reinterpret_cast<decltype(&XCloseDisplay)>(dlsym(library, "XCloseDisplay"));
    Display* display = open(nullptr);
    ASSERT_TRUE(display);
    constexpr char wish[] = "Xft.dpi:\t192\n";
    set(display, DefaultRootWindow(display), XA_RESOURCE_MANAGER, XA_STRING, 8, PropModeReplace,
        reinterpret_cast<const u8*>(wish), sizeof wish - 1);
    close(display);
    for (const u32 style : {u32(HostStyleFrame), u32(HostStyleGpu)}) {
        HostWindow* window = HostWindowCreate({"Test", u"Test", {10, 20, 330, 260}, style, nullptr, nullptr});
        EXPECT_EQ(HostWindowGetScale(window), style == HostStyleGpu ? 1 : 2);
        int width = 0;
        SDL_GetWindowSizeInPixels(window->sdl, &width, nullptr);
        EXPECT_EQ(width, style == HostStyleGpu ? 320 : 640);
        HostWindowDestroy(window);
    }
}
