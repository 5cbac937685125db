#include "Tests/Host/HostTestDesktop.h"
#include "Tests/Host/WindowRecorder.h"

#include <gtest/gtest.h>

#include <X11/Xatom.h>
#include <X11/extensions/Xrandr.h>

// Splits the screen into two monitors side by side, which SDL doesn't detect.
static void SplitScreen() {
    Display* display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    const Atom names[] = {XA_PRIMARY, XA_SECONDARY};
    for (const s32 i : {0, 1}) {
        XRRMonitorInfo monitor = {names[i], False, False, 0, i * 512, 0, 512, 768, 0, 0, nullptr};
        XRRSetMonitor(display, DefaultRootWindow(display), &monitor);
    }
    XCloseDisplay(display);
}

TEST(HostMonitor, FullScreenUsesMonitorsAddedLater) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    SplitScreen();
    for (const HostRect& client : {HostRect{300, 100, 500, 400}, HostRect{600, 100, 900, 400}}) {
        HostWindowSetClient(window, client);
        recorder.ReadFor(600);                        // may still be leaving full screen on the first monitor
        HostWindowSetFullScreen(window, 512, 768);
        for (const u32 ms : {0, 300}) {               // immediately, and after the window system has responded
            recorder.ReadFor(ms);
            HostMonitor monitor = {};
            HostMonitorGet(window, monitor);
            EXPECT_EQ(monitor.bounds.left, client.left < 512 ? 0 : 512) << ms;
        }
        HostWindowSetFullScreen(window, 0, 0);
    }
}

// The program sets the style and the position in separate calls, and each of them determines the monitor.
TEST(HostMonitor, WindowStaysOnItsMonitorWhenLeavingFullScreen) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    SplitScreen();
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
