#include "Host/Direct3D/Adapter.h"
#include "Host/HostDesktop.h"
#include "Host/HostFault.h"
#include "Tests/Host/Direct3D/Scene.h"
#include "Tests/Host/HostTestDesktop.h"
#include "Tests/Host/WindowRecorder.h"

#include <gtest/gtest.h>

#include <X11/Xatom.h>
#include <X11/Xlib.h>

#include <dlfcn.h>
#include <unistd.h>

namespace {

// On a desktop that shows each of its units as two pixels, and X11 programs with half as many.
bool SeesTheScaledDesktop() {
    const HostTestDesktop desktop(HostTestSystem::Wayland, 2);
    setenv("DISPLAY", desktop.GetDisplay().c_str(), 1);
    unsetenv("SDL_VIDEODRIVER");
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);
    return monitor.bounds.Width() == 2048 && monitor.scale == 2;
}

[[noreturn]] void CrashWhileTheDesktopEnds() {
    static std::optional<HostTestDesktop> desktop;
    desktop.emplace(HostTestSystem::Wayland);
    WindowRecorder recorder("wayland");
    recorder.Open();
    HostContext here;
    HostContextCapture(here);
    HostDumpWipe(here, [] { return desktop.reset(), std::span<const HostSecret>(); });
    HostSleep(500);
    _exit(0);                                       // with the report
}

bool HasADisplayWhereWaylandIsMissing() {
    const HostTestDesktop desktop(HostTestSystem::X11);
    setenv("SDL_VIDEODRIVER", "wayland", 1);
    return HostDisplayPresent();
}

// As from afar, where the server's own OpenGL is an old one.
bool DrawsWithoutTheServersOpenGl() {
    const HostTestDesktop desktop(HostTestSystem::X11);
    setenv("LIBGL_ALWAYS_INDIRECT", "1", 1);
    return AdapterGet().usable && !std::getenv("LIBGL_ALWAYS_SOFTWARE");      // a card may still help
}

bool s_isCardUseless = false;

bool DrawsWhereTheCardCant(HostTestSystem system) {
    const HostTestDesktop desktop(system);
    s_isCardUseless = true;
    return AdapterGet().usable;
}

// Tells all programs of the desktop.
void Tell(const char* name, Atom type, int bits, const void* data, int count) {
    void* library = dlopen("libX11.so.6", RTLD_NOW);
    const auto open = reinterpret_cast<decltype(&XOpenDisplay)>(dlsym(library, "XOpenDisplay"));
    const auto atom = reinterpret_cast<decltype(&XInternAtom)>(dlsym(library, "XInternAtom"));
    const auto set = reinterpret_cast<decltype(&XChangeProperty)>(dlsym(library, "XChangeProperty"));
    const auto close = reinterpret_cast<decltype(&XCloseDisplay)>(dlsym(library, "XCloseDisplay"));
    Display* display = open(nullptr);
    ASSERT_TRUE(display);
    set(display, DefaultRootWindow(display), atom(display, name, False), type, bits, PropModeReplace,
        static_cast<const u8*>(data), count);
    close(display);
}

// To be twice as large, as a user's settings do.
void EnlargePrograms() {
    constexpr char wish[] = "Xft.dpi:\t192\n";
    Tell("RESOURCE_MANAGER", XA_STRING, 8, wish, sizeof wish - 1);
}

// Moves the pointer as somebody does who plays from afar: by telling its place.
void Point(const HostTestDesktop& desktop, int x, int y) {
    void* library = dlopen("libX11.so.6", RTLD_NOW);
    void* tester = dlopen("libXtst.so.6", RTLD_NOW);            // xdotool has it
    const auto open = reinterpret_cast<decltype(&XOpenDisplay)>(dlsym(library, "XOpenDisplay"));
    const auto close = reinterpret_cast<decltype(&XCloseDisplay)>(dlsym(library, "XCloseDisplay"));
    const auto move =
        reinterpret_cast<int (*)(Display*, int, int, int, unsigned long)>(dlsym(tester, "XTestFakeMotionEvent"));
    Display* display = open(desktop.GetDisplay().c_str());
    ASSERT_TRUE(display && move);
    move(display, 0, x, y, CurrentTime);
    close(display);
}

// Twice, and both times the first motion is a long one.
std::vector<std::string> PressAfterATurn(const HostTestDesktop& desktop) {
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

// The graphics drivers ask it, too: here there is none for the card, only the one that draws on the processor.
extern "C" char* getenv(const char* name) noexcept {
    static char none[] = "none";
    const bool isCard =
        s_isCardUseless && !std::strcmp(name, "GALLIUM_DRIVER") && !secure_getenv("LIBGL_ALWAYS_SOFTWARE");
    return isCard ? none : secure_getenv(name);
}

// In a process of its own, which can still choose its window system.
TEST(HostDesktopDeathTest, AScaledDesktopIsUsedWithAllItsPixels) {
    EXPECT_EXIT(_exit(SeesTheScaledDesktop() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(HostDesktopDeathTest, ACrashIsReportedAlsoWithoutADesktop) {
    EXPECT_EXIT(CrashWhileTheDesktopEnds(), testing::ExitedWithCode(0), "");
}

TEST(HostDesktopDeathTest, AChoiceOfWaylandLeavesX11) {
    EXPECT_EXIT(_exit(HasADisplayWhereWaylandIsMissing() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(HostDesktopDeathTest, AnXServerNeedsNoOpenGl) {
    EXPECT_EXIT(_exit(DrawsWithoutTheServersOpenGl() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(HostDesktopDeathTest, WhereTheCardCantDrawTheProcessorDoes) {
    for (const HostTestSystem system : {HostTestSystem::X11, HostTestSystem::Wayland})
        EXPECT_EXIT(_exit(DrawsWhereTheCardCant(system) ? 0 : 1), testing::ExitedWithCode(0), "The processor draws");
}

TEST(HostDesktop, AProgramWithoutTextKeepsTheClipboardUnderX11) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    void* library = dlopen("libX11.so.6", RTLD_NOW);
    const auto open = reinterpret_cast<decltype(&XOpenDisplay)>(dlsym(library, "XOpenDisplay"));
    const auto atom = reinterpret_cast<decltype(&XInternAtom)>(dlsym(library, "XInternAtom"));
    const auto create = reinterpret_cast<decltype(&XCreateSimpleWindow)>(dlsym(library, "XCreateSimpleWindow"));
    const auto take = reinterpret_cast<decltype(&XSetSelectionOwner)>(dlsym(library, "XSetSelectionOwner"));
    const auto find = reinterpret_cast<decltype(&XGetSelectionOwner)>(dlsym(library, "XGetSelectionOwner"));
    const auto next = reinterpret_cast<decltype(&XNextEvent)>(dlsym(library, "XNextEvent"));
    const auto close = reinterpret_cast<decltype(&XCloseDisplay)>(dlsym(library, "XCloseDisplay"));
    HostWindow* window = HostWindowCreate({"Test", u"Test", {10, 20, 330, 260}, 0, nullptr, nullptr});
    char16_t text[8] = {};
    ASSERT_TRUE(HostClipboardSet(u"secret"));
    for (u32 ms = 0; ms < 5000 && !HostClipboardGet(text, 8); ++ms)     // a busy server learns of it a moment later
        HostSleep(1);
    EXPECT_EQ(HostClipboardGet(text, 8), 6u);

    Display* display = open(nullptr);
    ASSERT_TRUE(display);
    const Atom clipboard = atom(display, "CLIPBOARD", False);
    const Window owner = create(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
    take(display, clipboard, owner, CurrentTime);
    EXPECT_EQ(find(display, clipboard), owner);
    const u64 begin = HostNowMs();
    for (u32 repetition = 0; repetition < 20; ++repetition)     // of a held key
        EXPECT_EQ(HostClipboardGet(text, 8), 0u);
    EXPECT_LT(HostNowMs() - begin, 10'000u);
    EXPECT_EQ(find(display, clipboard), owner);

    // It answers later. Xlib would end it if nobody were there any more.
    HostMonitor monitor = {};
    HostMonitorGet(nullptr, monitor);                   // what waits to be sent goes out
    XEvent request = {};
    do
        next(display, &request);
    while (request.type != SelectionRequest);
    const std::string asking = std::to_string(request.xselectionrequest.requestor);
    EXPECT_THAT(desktop.RunCommand("xdotool getwindowgeometry " + asking), testing::HasSubstr("Geometry: 1x1"));
    close(display);
    HostWindowDestroy(window);
}

TEST(HostDesktop, KdeMayTellWhereThereIsRoomInItsOwnUnits) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    constexpr long size[] = {512, 384};
    Tell("_NET_DESKTOP_GEOMETRY", XA_CARDINAL, 32, size, 2);
    constexpr struct { long area[4]; s32 right, bottom; } cases[] = {
        {{0, 0, 512, 364}, 1024, 728},
        {{0, 0, 1024, 728}, 1024, 728},
        {{0, 0, 500, 768}, 500, 768},         // beside a wide panel
    };
    for (const auto& c : cases) {
        Tell("_NET_WORKAREA", XA_CARDINAL, 32, c.area, 4);
        HostMonitor monitor = {};
        ASSERT_TRUE(HostMonitorGet(nullptr, monitor));
        EXPECT_EQ(monitor.work.right, c.right);
        EXPECT_EQ(monitor.work.bottom, c.bottom);
    }
}

TEST(HostDesktop, DialogsAreAsLargeAsOtherProgramsUnderX11) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    EnlargePrograms();
    for (const u32 style : {u32(HostStyleFrame), u32(HostStyleGpu)}) {
        HostWindow* window = HostWindowCreate({"Test", u"Test", {10, 20, 330, 260}, style, nullptr, nullptr});
        // There are too few rows for a game of twice the size.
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

TEST(HostDesktop, AGameIsAsLargeAsOtherPrograms) {
    for (const HostTestSystem system : {HostTestSystem::X11, HostTestSystem::Wayland}) {
        const HostTestDesktop desktop(system, 2);
        if (system == HostTestSystem::X11)
            EnlargePrograms();
        WindowRecorder recorder(system == HostTestSystem::X11 ? "x11" : "wayland");
        HostWindow* window = recorder.Open("Test", HostStyleFrame | HostStyleGpu | HostStyleResize);
        const auto expectSize = [&](s32 pixels) {
            int width = 0;
            HostRect client, insets;
            SDL_GetWindowSizeInPixels(window->sdl, &width, nullptr);
            HostWindowGetClient(window, client, insets);
            EXPECT_EQ(width, pixels);
            EXPECT_EQ(client.Width(), 500);
        };
        HostWindowSetClient(window, {10, 20, 510, 420});
        recorder.ReadFor(300);
        expectSize(1000);
        HostWindowSetFullScreen(window, 500, 400);
        recorder.ReadFor(300);
        expectSize(2048);
        if (system == HostTestSystem::Wayland)
            return;                                 // there it comes back with its next picture
        HostWindowSetFullScreen(window, 0, 0);
        recorder.ReadFor(600);
        expectSize(1000);
        HostWindowSetStyle(window, HostStyleResize);
        recorder.ReadFor(300);
        int width = 0;
        SDL_GetWindowSizeInPixels(window->sdl, &width, nullptr);
        EXPECT_EQ(width, 2048) << "without a frame it fills the screen, too";
    }
}

TEST(HostDesktop, AWindowManagerHearsLastThatAWindowIsNoFullScreen) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    void* library = dlopen("libX11.so.6", RTLD_NOW);
    const auto open = reinterpret_cast<decltype(&XOpenDisplay)>(dlsym(library, "XOpenDisplay"));
    const auto atom = reinterpret_cast<decltype(&XInternAtom)>(dlsym(library, "XInternAtom"));
    const auto select = reinterpret_cast<decltype(&XSelectInput)>(dlsym(library, "XSelectInput"));
    const auto wait = reinterpret_cast<decltype(&XSync)>(dlsym(library, "XSync"));
    const auto count = reinterpret_cast<decltype(&XPending)>(dlsym(library, "XPending"));
    const auto next = reinterpret_cast<decltype(&XNextEvent)>(dlsym(library, "XNextEvent"));
    const auto close = reinterpret_cast<decltype(&XCloseDisplay)>(dlsym(library, "XCloseDisplay"));
    Display* display = open(nullptr);
    ASSERT_TRUE(display);
    select(display, DefaultRootWindow(display), SubstructureNotifyMask);
    const long full = long(atom(display, "_NET_WM_STATE_FULLSCREEN", False));
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    const auto hearsItLast = [&] {
        recorder.Read();                            // what waits to be sent goes out
        XEvent event = {};
        for (wait(display, False); count(display);)
            next(display, &event);
        constexpr long remove = 0;
        return event.type == ClientMessage && event.xclient.data.l[0] == remove && event.xclient.data.l[1] == full;
    };
    recorder.ReadFor(300);
    EXPECT_TRUE(hearsItLast()) << "it may be as large as the screen";
    HostWindowSetFullScreen(window, 1024, 768);
    EXPECT_FALSE(hearsItLast());
    HostWindowSetFullScreen(window, 0, 0);
    EXPECT_TRUE(hearsItLast());
    close(display);
}

TEST(HostDesktop, WithoutAWindowManagerADialogGivesTheKeyboardBack) {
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

TEST(HostDesktop, WhereADialogWasTheGameShowsAgain) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    Scene game;
    constexpr HostRect place = {480, 350, 544, 414};         // under the middle of the dialog
    HostWindowSetClient(game.window, place);
    HostWindowShow(game.window, HostShow::Show);
    game.Clear(0xFFFFFFFF);
    EXPECT_OK(game.device->Present(nullptr, nullptr, nullptr, nullptr));
    static constexpr u32 drawnMs = 50;
    HostTestOnDialog([](HostDialog* dialog) { HostDialogSetTimer(dialog, drawnMs); });
    struct Watch { const HostTestDesktop& desktop; s32 looks = 0, white = 0; bool wasCovered = false; };
    Watch watch = {desktop};
    const HostDialogProc look = [](HostDialog* dialog, HostDialogEvent event, u32, u32, void* user) {
        if (event != HostDialogEvent::Timer)
            return;
        auto& [desktop, looks, white, wasCovered] = *static_cast<Watch*>(user);
        white =
            std::stoi("0" + desktop.RunCommand("import -window root -crop 64x64+480+350 png:- | convert - -fill black "
                                               "+opaque white -format '%[fx:w*h*mean]' info:"));
        if (!white && !std::exchange(wasCovered, true))
            HostWindowSetClient(HostTestDialogWindow(dialog), {0, 0, 300, 162});
        else if ((white && wasCovered) || ++looks == 20)
            HostDialogEnd(dialog, 0);
        HostDialogSetTimer(dialog, drawnMs);
    };
    HostDialogRun({u"Dialog", 200, 100, 8, false, nullptr, 0, look, &watch});
    HostTestOnDialog(nullptr);
    EXPECT_TRUE(watch.wasCovered);
    EXPECT_EQ(watch.white, 64 * 64);
}

TEST(HostDesktop, UnderWaylandADialogStaysAboveTheGameThatWaitsForIt) {
    const HostTestDesktop desktop(HostTestSystem::Wayland);
    WindowRecorder recorder("wayland");
    HostWindow* game = recorder.Open("Game", HostStyleFrame | HostStyleGpu);
    const SDL_GLContext context = SDL_GL_CreateContext(game->sdl);
    ASSERT_TRUE(context) << SDL_GetError();
    HostWindowSetFullScreen(game, 1024, 768);
    const auto draw = [&] {
        for (u32 i = 0; i < 10; ++i) {
            SDL_GL_SwapWindow(game->sdl);
            recorder.ReadFor(50);
        }
    };
    draw();
    HostWindowPaint(recorder.Open("Dialog", HostStyleFrame), std::vector<u8>(320 * 240 * 3, 255).data(), 320, 240);
    const auto countWhite = [&] {
        return std::stoi("0" + desktop.RunCommand("import -window root png:- | convert - -fill black +opaque white "
                                                  "-format '%[fx:w*h*mean]' info:"));
    };
    draw();
    EXPECT_GT(countWhite(), 320 * 240 * 9 / 10);
    desktop.RunCommand("xdotool mousemove 0 0 mousemove 500 300 mousemove 1000 750 click 1");
    draw();
    EXPECT_GT(countWhite(), 320 * 240 * 9 / 10) << "a click beside it";
    SDL_GL_DeleteContext(context);
}

TEST(HostDesktop, UnderWaylandTheDesktopsSizeIsNewerThanTheProgramsWish) {
    const HostTestDesktop desktop(HostTestSystem::Wayland);
    WindowRecorder recorder("wayland");
    HostWindow* window = recorder.Open();
    constexpr HostRect size = {0, 0, 640, 480};
    HostWindowSetClient(window, size);
    recorder.ReadFor(300);
    HostTestWindow(window, HostTestEvent::Size, 700, 500);        // of its tile
    recorder.ReadFor(50);
    HostWindowSetClient(window, {0, 0, 660, 480});
    int width = 0;
    SDL_GetWindowSize(window->sdl, &width, nullptr);
    EXPECT_EQ(width, size.Width()) << "it asks for no other";
}

TEST(HostDesktop, ATilingWindowManagerKeepsAWindowsSize) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    HostWindowSetFullScreen(window, 800, 600);
    recorder.ReadFor(300);
    void* library = dlopen("libX11.so.6", RTLD_NOW);
    const auto open = reinterpret_cast<decltype(&XOpenDisplay)>(dlsym(library, "XOpenDisplay"));
    const auto select = reinterpret_cast<decltype(&XSelectInput)>(dlsym(library, "XSelectInput"));
    const auto close = reinterpret_cast<decltype(&XCloseDisplay)>(dlsym(library, "XCloseDisplay"));
    Display* manager = open(nullptr);
    ASSERT_TRUE(manager);
    select(manager, DefaultRootWindow(manager), SubstructureRedirectMask);        // and grants nothing
    reinterpret_cast<decltype(&XSync)>(dlsym(library, "XSync"))(manager, False);
    HostWindowSetFullScreen(window, 0, 0);
    recorder.ReadFor(800);
    HostRect client, insets;
    HostWindowGetClient(window, client, insets);
    EXPECT_EQ(client.Width(), 1024) << "as it was told on the way back";
    close(manager);
}

TEST(HostDesktop, UnderWaylandTheMouseMayMoveWhileNobodyReads) {
    const HostTestDesktop desktop(HostTestSystem::Wayland);
    WindowRecorder recorder("wayland");
    HostWindow* window = recorder.Open();
    HostWindowSetFullScreen(window, 1024, 768);
    recorder.Read();
    HostWindowPaint(window, std::vector<u8>(1024 * 768 * 3).data(), 1024, 768);
    recorder.ReadFor(300);
    // As fast as a good mouse: the desktop sends each move by itself.
    desktop.RunCommand("(for x in $(seq 1000); do echo mousemove $x 300 sleep 0.001; done) | xdotool -");
    bool isPressed = false;
    for (u32 tries = 0; tries < 100 && !isPressed; ++tries) {
        desktop.RunCommand("xdotool click 1");      // on a busy machine the window may just have come up
        isPressed = std::ranges::any_of(recorder.ReadFor(50), [](auto& line) { return line.starts_with("press"); });
    }
    EXPECT_TRUE(isPressed) << "the desktop has ended the connection";
}

// Else the next turn would begin with a jump, and the next click would go astray.
TEST(HostDesktop, AfterATurnThePointerPressesWhereItIs) {
    for (const HostTestSystem system : {HostTestSystem::X11, HostTestSystem::Wayland}) {
        const HostTestDesktop desktop(system);
        WindowRecorder recorder(system == HostTestSystem::X11 ? "x11" : "wayland");
        HostWindow* window = recorder.Open();
        HostWindowSetFullScreen(window, 1024, 768);
        recorder.Read();
        HostWindowPaint(window, std::vector<u8>(1024 * 768 * 3).data(), 1024, 768);
        const auto readColumn = [&](const char* form) {
            int x = -1;
            for (const std::string& line : recorder.ReadFor(100))
                std::sscanf(line.c_str(), form, &x);
            return x;
        };
        const auto press = [&] {
            desktop.RunCommand("xdotool click 1");
            return readColumn("press 0 %d");
        };
        for (int x = -1, tries = 0; x < 0 && tries < 100; ++tries) {
            Point(desktop, 0, 0);                   // where Wayland's pointer and the server's meet
            Point(desktop, 500, 300);
            x = readColumn("mouse %d");             // the window is there: some desktops crash at a click beside one
        }
        press();                                    // it is held only for the window in front
        ASSERT_TRUE(HostPointerBeginRelative());
        recorder.ReadFor(100);
        Point(desktop, 700, 300);
        Point(desktop, 800, 300);
        recorder.ReadFor(100);
        const int inTheSamePicture = press();
        HostPointerEndRelative();
        const int pressed = press();
        EXPECT_EQ(inTheSamePicture, pressed);
        Point(desktop, 810, 300);
        EXPECT_EQ(readColumn("mouse %d"), pressed + 10);
    }
}

TEST(HostDesktop, ThePointerStaysWhileTheWindowFillsTheScreenAndComesBack) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    HostWindowSetClient(window, {200, 100, 840, 580});
    recorder.ReadFor(300);
    Point(desktop, 500, 300);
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

// Else a character that runs while both buttons are held would run on.
TEST(HostDesktop, AfterATurnAButtonMayBeLetGoBesideTheWindow) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    Point(desktop, 100, 100);
    desktop.RunCommand("xdotool mousedown 1 mousedown 3");
    recorder.ReadFor(100);
    ASSERT_TRUE(HostPointerBeginRelative());
    Point(desktop, 600, 100);
    desktop.RunCommand("xdotool mouseup 3");
    recorder.ReadFor(100);
    HostPointerEndRelative();
    desktop.RunCommand("xdotool mouseup 1");
    EXPECT_THAT(recorder.ReadFor(100), testing::Contains(testing::StartsWith("release 0")));
}

TEST(HostDesktop, AQuickHandDrawsFromWhereItPresses) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    EXPECT_THAT(PressAfterATurn(desktop), testing::Each("press 0 100,100"));
}

TEST(HostDesktop, OnAnEnlargedDesktopTheFirstMotionAfterATurnTellsWhereThePressWas) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    EnlargePrograms();
    EXPECT_THAT(PressAfterATurn(desktop), testing::ElementsAre("press 0 300,100", "press 0 100,100"));
}
