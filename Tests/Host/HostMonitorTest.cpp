#include "Tests/Host/HostTestDesktop.h"
#include "Tests/Host/WindowRecorder.h"

#include <gtest/gtest.h>

#include <X11/Xatom.h>
#include <X11/extensions/Xrandr.h>

#include <dlfcn.h>

template <typename Function>
static Function* Find(const char* name, const char* file = "libX11.so.6") {
    return reinterpret_cast<Function*>(dlsym(dlopen(file, RTLD_NOW), name));
}

// Two monitors side by side, of which SDL knows nothing.
static void Halve() {
    Display* display = Find<decltype(XOpenDisplay)>("XOpenDisplay")(nullptr);
    ASSERT_TRUE(display);
    const Atom names[] = {XA_PRIMARY, XA_SECONDARY};
    for (const s32 i : {0, 1}) {
        XRRMonitorInfo half = {names[i], False, False, 0, i * 512, 0, 512, 768, 0, 0, nullptr};
        Find<decltype(XRRSetMonitor)>("XRRSetMonitor", "libXrandr.so.2")(display, DefaultRootWindow(display), &half);
    }
    Find<decltype(XCloseDisplay)>("XCloseDisplay")(display);
}

TEST(HostMonitor, FullScreenKnowsOneThatCameLater) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    Halve();
    for (const HostRect& place : {HostRect{300, 100, 500, 400}, HostRect{600, 100, 900, 400}}) {
        HostWindowSetClient(window, place);
        recorder.ReadFor(600);                        // it comes back from the first monitor
        HostWindowSetFullScreen(window, 512, 768);
        for (const u32 ms : {0, 300}) {               // at once, and when the window system has answered
            recorder.ReadFor(ms);
            HostMonitor monitor = {};
            HostMonitorGet(window, monitor);
            EXPECT_EQ(monitor.bounds.left, place.left < 512 ? 0 : 512) << ms;
        }
        HostWindowSetFullScreen(window, 0, 0);
    }
}

// The program says more than once what it wants, and looks for the monitor each time.
TEST(HostMonitor, AWindowLeavesTheScreenOnTheMonitorThatItFilled) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    Halve();
    HostWindowSetClient(window, {600, 100, 900, 400});
    recorder.ReadFor(300);
    HostWindowSetStyle(window, HostStyleResize);
    HostWindowSetClient(window, {512, 0, 1024, 768});
    recorder.ReadFor(300);
    HostWindowSetStyle(window, HostStyleFrame | HostStyleResize);
    HostWindowSetClient(window, {512, 20, 812, 320});
    HostMonitor monitor = {};
    HostMonitorGet(window, monitor);
    EXPECT_EQ(monitor.bounds.left, 512);
}
