#include "Host/Direct3D/Adapter.h"
#include "Host/HostDesktop.h"
#include "Host/HostFault.h"
#include "Tests/Host/Direct3D/Scene.h"
#include "Tests/Host/HostTestDesktop.h"
#include "Tests/Host/WindowRecorder.h"

#include <gtest/gtest.h>

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/extensions/XInput2.h>

#include <dlfcn.h>
#include <unistd.h>

namespace {

// Returns true if the program uses all pixels of a desktop with a scale of 200%. X11 programs only have half of them in
// each direction.
bool UsesAllPixelsOfAScaledDesktop() {
    const HostTestDesktop desktop(HostTestSystem::Wayland, 2);
    setenv("DISPLAY", desktop.GetDisplay().c_str(), 1);
    unsetenv("SDL_VIDEODRIVER");
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);
    return monitor.bounds.Width() == 2048 && monitor.scale == 2;
}

// Exits with 0 if a crash report can still be written after the desktop has exited.
[[noreturn]] void LoseTheDesktopDuringACrashReport() {
    static std::optional<HostTestDesktop> desktop;
    desktop.emplace(HostTestSystem::Wayland);
    WindowRecorder recorder("wayland");
    recorder.Open();
    HostContext context;
    HostContextCapture(context);
    HostDumpWipe(context, [] {
        desktop.reset();
        return std::span<const HostSecret>();
    });
    HostSleep(500);                                 // another thread could end the process in this time
    _exit(0);
}

bool HasDisplayIfWaylandIsMissing() {
    const HostTestDesktop desktop(HostTestSystem::X11);
    setenv("SDL_VIDEODRIVER", "wayland", 1);
    return HostDisplayPresent();
}

// Simulates a remote X server, whose own OpenGL is an old version. The program should still use this machine's graphics
// card instead of the processor.
bool DrawsWithoutOpenGlOfTheServer() {
    const HostTestDesktop desktop(HostTestSystem::X11);
    setenv("LIBGL_ALWAYS_INDIRECT", "1", 1);
    const bool canDraw = AdapterGet().usable;
    const bool usesProcessor = std::getenv("LIBGL_ALWAYS_SOFTWARE");
    return canDraw && !usesProcessor;
}

bool s_isGraphicsCardUnusable = false;

bool DrawsWithoutGraphicsCard(HostTestSystem system) {
    const HostTestDesktop desktop(system);
    s_isGraphicsCardUnusable = true;
    return AdapterGet().usable;
}

// Sets a property of the root window, which desktops use to inform all programs.
void SetRootProperty(const char* name, Atom type, int bits, const void* data, int count) {
    Display* display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    XChangeProperty(display, DefaultRootWindow(display), XInternAtom(display, name, False), type, bits, PropModeReplace,
                static_cast<const u8*>(data), count);
    XCloseDisplay(display);
}

// Sets the desktop's scale to 200%, as the user's settings do.
void EnlargePrograms() {
    constexpr char resources[] = "Xft.dpi:\t192\n";
    SetRootProperty("RESOURCE_MANAGER", XA_STRING, 8, resources, sizeof resources - 1);
}

// Moves the pointer of this connection by setting its position, as remote connections do.
void SendPosition(Display* display, int x, int y) {
    // This library is installed with xdotool, but without its headers.
    using SendMotion = int (*)(Display*, int, int, int, unsigned long);
    const auto sendMotion =
        reinterpret_cast<SendMotion>(dlsym(dlopen("libXtst.so.6", RTLD_NOW), "XTestFakeMotionEvent"));
    ASSERT_TRUE(sendMotion);
    sendMotion(display, 0, x, y, CurrentTime);
}

void SetPointer(const HostTestDesktop& desktop, int x, int y) {
    Display* display = XOpenDisplay(desktop.GetDisplay().c_str());
    ASSERT_TRUE(display);
    SendPosition(display, x, y);
    XCloseDisplay(display);
}

// Adds a pointer to the desktop, as programs do that give each remote user a pointer, and optionally moves it.
void AddPointer(const HostTestDesktop& desktop, std::string name, bool isMoved) {
    Display* display = XOpenDisplay(desktop.GetDisplay().c_str());
    ASSERT_TRUE(display);
    XIAnyHierarchyChangeInfo change = {.add = {XIAddMaster, name.data(), True, True}};
    XIChangeHierarchy(display, &change, 1);
    int count = 0;
    XIDeviceInfo* devices = XIQueryDevice(display, XIAllMasterDevices, &count);
    for (const XIDeviceInfo& device : std::span(devices, size_t(count)))
        if (device.name == name + " pointer")
            XISetClientPointer(display, None, device.deviceid);
    XIFreeDeviceInfo(devices);
    if (isMoved)
        SendPosition(display, 300, 200);
    XCloseDisplay(display);
}

s32 CountWhitePixels(const HostTestDesktop& desktop, const std::string& cropOption = {}) {
    return std::stoi("0" + desktop.RunCommand("import -window root " + cropOption + " png:- | convert - -fill black "
                                              "+opaque white -format '%[fx:w*h*mean]' info:"));
}

// Presses the mouse button twice after relative mode, each time followed by a long motion. Returns the messages about
// the presses.
std::vector<std::string> PressAfterRelativeMode(const HostTestDesktop& desktop) {
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open("Test", HostStyleFrame | HostStyleGpu);
    desktop.RunCommand("xdotool mousemove 100 100");
    recorder.ReadFor(300);
    EXPECT_TRUE(HostPointerBeginRelative());
    desktop.RunCommand("xdotool mousemove_relative 1 0");
    recorder.ReadFor(100);
    HostPointerEndRelative();
    recorder.ReadFor(100);
    std::vector<std::string> presses;
    for (int i = 0; i < 2; ++i) {
        HostTestButton(window, 100, 100, 0, true, 1);
        HostTestMouse(window, 300, 100);
        presses.push_back(recorder.Read().front());
    }
    return presses;
}

}  // namespace

// Replaces the C library's function. If the graphics card should be unusable, OpenGL gets a driver that doesn't exist,
// unless the processor draws.
extern "C" char* getenv(const char* name) noexcept {
    static char missingDriver[] = "none";
    const bool hidesGraphicsCard =
        s_isGraphicsCardUnusable && !std::strcmp(name, "GALLIUM_DRIVER") && !secure_getenv("LIBGL_ALWAYS_SOFTWARE");
    return hidesGraphicsCard ? missingDriver : secure_getenv(name);
}

// These tests run in new processes, which can still choose their window system.
TEST(HostDesktopDeathTest, UsesAllPixelsOfAScaledDesktop) {
    EXPECT_EXIT(_exit(UsesAllPixelsOfAScaledDesktop() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(HostDesktopDeathTest, CrashReportSurvivesLossOfTheDesktop) {
    EXPECT_EXIT(LoseTheDesktopDuringACrashReport(), testing::ExitedWithCode(0), "");
}

TEST(HostDesktopDeathTest, FallsBackToX11IfWaylandIsMissing) {
    EXPECT_EXIT(_exit(HasDisplayIfWaylandIsMissing() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(HostDesktopDeathTest, DrawsIfXServerLacksOpenGl) {
    EXPECT_EXIT(_exit(DrawsWithoutOpenGlOfTheServer() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(HostDesktopDeathTest, FallsBackToSoftwareRenderingWithoutGraphicsCard) {
    for (const HostTestSystem system : {HostTestSystem::X11, HostTestSystem::Wayland})
        EXPECT_EXIT(_exit(DrawsWithoutGraphicsCard(system) ? 0 : 1), testing::ExitedWithCode(0), "The processor draws");
}

TEST(HostDesktop, ReadingTheClipboardDoesNotTakeItFromItsOwnerOnX11) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    HostWindow* window = HostWindowCreate({"Test", u"Test", {10, 20, 330, 260}, 0, nullptr, nullptr});
    char16_t text[8] = {};
    ASSERT_TRUE(HostClipboardSet(u"secret"));
    for (u32 ms = 0; ms < 5000 && !HostClipboardGet(text, 8); ++ms)     // a busy server needs a moment
        HostSleep(1);
    EXPECT_EQ(HostClipboardGet(text, 8), 6u);

    Display* display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    const Atom clipboard = XInternAtom(display, "CLIPBOARD", False);
    const Window owner = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
    XSetSelectionOwner(display, clipboard, owner, CurrentTime);
    EXPECT_EQ(XGetSelectionOwner(display, clipboard), owner);
    const u64 startMs = HostNowMs();
    for (u32 i = 0; i < 20; ++i)                        // as if the key for pasting is held
        EXPECT_EQ(HostClipboardGet(text, 8), 0u);
    EXPECT_LT(HostNowMs() - startMs, 10'000u);
    EXPECT_EQ(XGetSelectionOwner(display, clipboard), owner);

    // If the owner answers late, the window that requested the text must still exist. Otherwise Xlib would end the
    // owner.
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);                   // sends the requests that are still queued
    XEvent request = {};
    do
        XNextEvent(display, &request);
    while (request.type != SelectionRequest);
    const std::string requestor = std::to_string(request.xselectionrequest.requestor);
    EXPECT_THAT(desktop.RunCommand("xdotool getwindowgeometry " + requestor), testing::HasSubstr("Geometry: 1x1"));
    XCloseDisplay(display);
    HostWindowDestroy(window);
}

TEST(HostDesktop, ConvertsKdeUnitsOfTheWorkArea) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    constexpr long size[] = {512, 384};
    SetRootProperty("_NET_DESKTOP_GEOMETRY", XA_CARDINAL, 32, size, 2);
    constexpr struct { long area[4]; s32 right, bottom; } cases[] = {
        {{0, 0, 512, 364}, 1024, 728},
        {{0, 0, 1024, 728}, 1024, 728},
        {{0, 0, 500, 768}, 500, 768},         // next to a wide panel
    };
    for (const auto& c : cases) {
        SetRootProperty("_NET_WORKAREA", XA_CARDINAL, 32, c.area, 4);
        HostMonitor monitor = {};
        ASSERT_TRUE(HostMonitorGet(nullptr, monitor));
        EXPECT_EQ(monitor.work.right, c.right);
        EXPECT_EQ(monitor.work.bottom, c.bottom);
    }
}

TEST(HostDesktop, DialogsFollowTheDesktopScaleOnX11) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    EnlargePrograms();
    for (const u32 style : {u32(HostStyleFrame), u32(HostStyleGpu)}) {
        HostWindow* window = HostWindowCreate({"Test", u"Test", {10, 20, 330, 260}, style, nullptr, nullptr});
        // The screen isn't high enough for a game of twice the size.
        EXPECT_EQ(HostWindowGetScale(window), style == HostStyleGpu ? 1 : 2);
        int width = 0;
        SDL_GetWindowSizeInPixels(window->sdl, &width, nullptr);
        EXPECT_EQ(width, style == HostStyleGpu ? 320 : 640);
        HostMonitor monitor = {};
        HostMonitorGet(window, monitor);
        EXPECT_EQ(monitor.scale, 2);
        HostWindowDestroy(window);
    }
}

TEST(HostDesktop, GameWindowsFollowTheDesktopScale) {
    for (const HostTestSystem system : {HostTestSystem::X11, HostTestSystem::Wayland}) {
        const HostTestDesktop desktop(system, 2);
        if (system == HostTestSystem::X11)
            EnlargePrograms();
        WindowRecorder recorder(system == HostTestSystem::X11 ? "x11" : "wayland");
        HostWindow* window = recorder.Open("Test", HostStyleFrame | HostStyleGpu | HostStyleResize);
        const auto checkWidth = [&](s32 pixels) {
            int width = 0;
            HostRect client, insets;
            SDL_GetWindowSizeInPixels(window->sdl, &width, nullptr);
            HostWindowGetClient(window, client, insets);
            EXPECT_EQ(width, pixels);
            EXPECT_EQ(client.Width(), 500);
        };
        HostWindowSetClient(window, {10, 20, 510, 420});
        recorder.ReadFor(300);
        checkWidth(1000);
        HostWindowSetFullScreen(window, 500, 400);
        recorder.ReadFor(300);
        checkWidth(2048);
        if (system == HostTestSystem::Wayland)
            return;                                 // there, the window only shrinks with its next frame
        HostWindowSetFullScreen(window, 0, 0);
        recorder.ReadFor(600);
        checkWidth(1000);
        HostWindowSetStyle(window, HostStyleResize);
        recorder.ReadFor(300);
        int width = 0;
        SDL_GetWindowSizeInPixels(window->sdl, &width, nullptr);
        EXPECT_EQ(width, 2048) << "a window without a frame fills the screen, too";
    }
}

TEST(HostDesktop, ClearsTheFullScreenStateAfterAllOtherRequests) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    Display* display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    XSelectInput(display, DefaultRootWindow(display), SubstructureNotifyMask);
    const long fullScreenState = long(XInternAtom(display, "_NET_WM_STATE_FULLSCREEN", False));
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    // Returns true if the last request of the program was to clear the window's full-screen state.
    const auto isClearedLast = [&] {
        recorder.Read();                            // sends the requests that are still queued
        XSync(display, False);
        XEvent lastEvent = {};
        while (XPending(display))
            XNextEvent(display, &lastEvent);
        constexpr long remove = 0;
        const long* data = lastEvent.xclient.data.l;
        return lastEvent.type == ClientMessage && data[0] == remove && data[1] == fullScreenState;
    };
    recorder.ReadFor(300);
    EXPECT_TRUE(isClearedLast()) << "some window managers set the state if a window is as large as the screen";
    HostWindowSetFullScreen(window, 1024, 768);
    EXPECT_FALSE(isClearedLast());
    HostWindowSetFullScreen(window, 0, 0);
    EXPECT_TRUE(isClearedLast());
    XCloseDisplay(display);
}

TEST(HostDesktop, GameRegainsFocusAfterADialogWithoutAWindowManager) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open("First", HostStyleFrame | HostStyleGpu);
    HostWindow* dialog = recorder.Open("Second", HostStyleFrame);
    recorder.ReadFor(200);
    HostWindowDestroy(dialog);
    recorder.windows.pop_back();
    recorder.ReadFor(200);
    desktop.RunCommand("xdotool key a");
    EXPECT_THAT(recorder.ReadFor(200), testing::Contains("First down 41"));
}

TEST(HostDesktop, GameIsRepaintedWhenDialogUncoversIt) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    Scene game;
    constexpr HostRect client = {480, 350, 544, 414};        // under the middle of the dialog
    HostWindowSetClient(game.window, client);
    HostWindowShow(game.window, HostShow::Show);
    game.Clear(0xFFFFFFFF);
    EXPECT_OK(game.device->Present(nullptr, nullptr, nullptr, nullptr));
    static constexpr u32 drawingMs = 50;                     // the dialog needs this long to be drawn
    HostTestOnDialog([](HostDialog* dialog) { HostDialogSetTimer(dialog, drawingMs); });
    // The dialog's timer checks whether the game's white image is visible.
    struct Watch { const HostTestDesktop& desktop; s32 checkCount = 0, whitePixels = 0; bool wasCovered = false; };
    Watch watch = {desktop};
    const HostDialogProc checkGame = [](HostDialog* dialog, HostDialogEvent event, u32, u32, void* user) {
        if (event != HostDialogEvent::Timer)
            return;
        Watch& watch = *static_cast<Watch*>(user);
        watch.whitePixels = CountWhitePixels(watch.desktop, "-crop 64x64+480+350");
        if (!watch.whitePixels && !watch.wasCovered) {
            watch.wasCovered = true;
            HostWindowSetClient(HostTestDialogWindow(dialog), {0, 0, 300, 162});      // uncovers the game
        } else if ((watch.whitePixels && watch.wasCovered) || ++watch.checkCount == 20) {
            HostDialogEnd(dialog, 0);
        }
        HostDialogSetTimer(dialog, drawingMs);
    };
    HostDialogRun({u"Dialog", 200, 100, 8, false, nullptr, 0, checkGame, &watch});
    HostTestOnDialog(nullptr);
    EXPECT_TRUE(watch.wasCovered);
    EXPECT_EQ(watch.whitePixels, 64 * 64);
}

TEST(HostDesktop, DialogsStayAboveTheGameOnWayland) {
    const HostTestDesktop desktop(HostTestSystem::Wayland);
    WindowRecorder recorder("wayland");
    HostWindow* game = recorder.Open("Game", HostStyleFrame | HostStyleGpu);
    const SDL_GLContext context = SDL_GL_CreateContext(game->sdl);
    ASSERT_TRUE(context) << SDL_GetError();
    HostWindowSetFullScreen(game, 1024, 768);
    const auto drawFrames = [&] {
        for (u32 i = 0; i < 10; ++i) {
            SDL_GL_SwapWindow(game->sdl);
            recorder.ReadFor(50);
        }
    };
    drawFrames();
    HostWindowPaint(recorder.Open("Dialog", HostStyleFrame), std::vector<u8>(320 * 240 * 3, 255).data(), 320, 240);
    drawFrames();
    EXPECT_GT(CountWhitePixels(desktop), 320 * 240 * 9 / 10);
    desktop.RunCommand("xdotool mousemove 0 0 mousemove 500 300 mousemove 1000 750 click 1");
    drawFrames();
    EXPECT_GT(CountWhitePixels(desktop), 320 * 240 * 9 / 10) << "after a click next to the dialog";
    SDL_GL_DeleteContext(context);
}

TEST(HostDesktop, KeepsTiledWindowSizeOnWayland) {
    const HostTestDesktop desktop(HostTestSystem::Wayland);
    WindowRecorder recorder("wayland");
    HostWindow* window = recorder.Open();
    constexpr HostRect size = {0, 0, 640, 480};
    HostWindowSetClient(window, size);
    recorder.ReadFor(300);
    HostTestWindow(window, HostTestEvent::Size, 700, 500);        // the desktop tiles the window
    recorder.ReadFor(50);
    HostWindowSetClient(window, {0, 0, 660, 480});
    int width = 0;
    SDL_GetWindowSize(window->sdl, &width, nullptr);
    EXPECT_EQ(width, size.Width()) << "doesn't request another size";
}

TEST(HostDesktop, AcceptsSizeImposedByWindowManager) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    HostWindowSetFullScreen(window, 800, 600);
    recorder.ReadFor(300);
    // A window manager that ignores all requests.
    Display* manager = XOpenDisplay(nullptr);
    ASSERT_TRUE(manager);
    XSelectInput(manager, DefaultRootWindow(manager), SubstructureRedirectMask);
    XSync(manager, False);
    HostWindowSetFullScreen(window, 0, 0);
    recorder.ReadFor(800);
    HostRect client, insets;
    HostWindowGetClient(window, client, insets);
    EXPECT_EQ(client.Width(), 1024) << "still as wide as the screen";
    XCloseDisplay(manager);
}

TEST(HostDesktop, SurvivesMouseMotionWithoutReadingMessagesOnWayland) {
    const HostTestDesktop desktop(HostTestSystem::Wayland);
    WindowRecorder recorder("wayland");
    HostWindow* window = recorder.Open();
    HostWindowSetFullScreen(window, 1024, 768);
    recorder.Read();
    HostWindowPaint(window, std::vector<u8>(1024 * 768 * 3).data(), 1024, 768);
    recorder.ReadFor(300);
    // 1,000 moves in a second, as from a fast mouse. The desktop sends each of them separately.
    desktop.RunCommand("(for x in $(seq 1000); do echo mousemove $x 300 sleep 0.001; done) | xdotool -");
    bool isPressed = false;
    for (u32 tries = 0; tries < 100 && !isPressed; ++tries) {
        desktop.RunCommand("xdotool click 1");      // on a busy machine, the window may only just have appeared
        isPressed = std::ranges::any_of(recorder.ReadFor(50), [](auto& line) { return line.starts_with("press"); });
    }
    EXPECT_TRUE(isPressed) << "the desktop has closed the connection";
}

// After relative mode, SDL must know where the pointer is. Otherwise the next motion would begin with a jump, and the
// next click would miss its target.
TEST(HostDesktop, ClicksLandAtPointerAfterRelativeMode) {
    for (const HostTestSystem system : {HostTestSystem::X11, HostTestSystem::Wayland}) {
        const HostTestDesktop desktop(system);
        WindowRecorder recorder(system == HostTestSystem::X11 ? "x11" : "wayland");
        HostWindow* window = recorder.Open();
        HostWindowSetFullScreen(window, 1024, 768);
        recorder.Read();
        HostWindowPaint(window, std::vector<u8>(1024 * 768 * 3).data(), 1024, 768);
        const auto readX = [&](const char* format) {
            int x = -1;
            for (const std::string& line : recorder.ReadFor(100))
                std::sscanf(line.c_str(), format, &x);
            return x;
        };
        const auto press = [&] {
            desktop.RunCommand("xdotool click 1");
            return readX("press 0 %d");
        };
        // Wait until the window has appeared, because some desktops crash at a click next to a window. The pointers of
        // Wayland and of the X server meet in the corner.
        for (int x = -1, tries = 0; x < 0 && tries < 100; ++tries) {
            SetPointer(desktop, 0, 0);
            SetPointer(desktop, 500, 300);
            x = readX("mouse %d");
        }
        press();                                    // the pointer can only be locked for the window in front
        ASSERT_TRUE(HostPointerBeginRelative());
        recorder.ReadFor(100);
        SetPointer(desktop, 700, 300);
        SetPointer(desktop, 800, 300);
        recorder.ReadFor(100);
        const int pressedInRelativeMode = press();
        HostPointerEndRelative();
        const int pressedAfterwards = press();
        EXPECT_EQ(pressedInRelativeMode, pressedAfterwards);
        SetPointer(desktop, 810, 300);
        EXPECT_EQ(readX("mouse %d"), pressedAfterwards + 10);
    }
}

// Otherwise the camera would spin for a remote user: relative mode would treat positions as motion.
TEST(HostDesktop, ConsidersAllPointersToFindMotionType) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    recorder.ReadFor(100);
    EXPECT_EQ(HostDesktopGet().GetMotionType(), HostMotion::Relative);
    AddPointer(desktop, "second", true);
    EXPECT_EQ(HostDesktopGet().GetMotionType(), HostMotion::Either);
    AddPointer(desktop, "VNC", true);
    EXPECT_EQ(HostDesktopGet().GetMotionType(), HostMotion::Absolute);
    AddPointer(desktop, "unused", false);
    EXPECT_EQ(HostDesktopGet().GetMotionType(), HostMotion::Absolute);
}

TEST(HostDesktop, PointerStaysWhenAWindowEntersAndLeavesFullScreen) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    HostWindowSetClient(window, {200, 100, 840, 580});
    recorder.ReadFor(300);
    SetPointer(desktop, 500, 300);
    recorder.ReadFor(100);
    for (const u32 style : {0u, u32(HostStyleFrame)}) {
        HostWindowSetStyle(window, style);
        recorder.ReadFor(300);
        int x = 0, y = 0;
        SDL_GetGlobalMouseState(&x, &y);
        EXPECT_EQ(x, 500);
        EXPECT_EQ(y, 300);
    }
}

// Without the release, a character that runs while both buttons are held wouldn't stop.
TEST(HostDesktop, ReportsReleaseOutsideTheWindowAfterRelativeMode) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    SetPointer(desktop, 100, 100);
    desktop.RunCommand("xdotool mousedown 1 mousedown 3");
    recorder.ReadFor(100);
    ASSERT_TRUE(HostPointerBeginRelative());
    SetPointer(desktop, 600, 100);
    desktop.RunCommand("xdotool mouseup 3");
    recorder.ReadFor(100);
    HostPointerEndRelative();
    desktop.RunCommand("xdotool mouseup 1");
    EXPECT_THAT(recorder.ReadFor(100), testing::Contains(testing::StartsWith("release 0")));
}

TEST(HostDesktop, PressPositionIsUnaffectedByLaterMotion) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    EXPECT_THAT(PressAfterRelativeMode(desktop), testing::Each("press 0 100,100"));
}

// On a scaled desktop, the pointer may not return to its old position after relative mode. Its first motion shows where
// the press really was.
TEST(HostDesktop, CorrectsTheFirstPressAfterRelativeModeOnScaledDesktops) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    EnlargePrograms();
    EXPECT_THAT(PressAfterRelativeMode(desktop), testing::ElementsAre("press 0 300,100", "press 0 100,100"));
}
