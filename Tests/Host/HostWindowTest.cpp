#include "Host/HostIme.h"
#include "Host/HostInput.h"
#include "Host/HostInternal.h"
#include "Tests/Host/HostTestWindow.h"
#include "Tests/Host/WindowRecorder.h"

#include <gtest/gtest.h>

#include <SDL.h>
#include <X11/Xatom.h>
#include <X11/extensions/Xrandr.h>
#undef FocusIn
#undef FocusOut

#include <csignal>
#include <cstring>
#include <dlfcn.h>

namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

HostRect s_frame;         // of all windows: no driver that tests use draws one

}  // namespace

int SDL_GetWindowBordersSize(SDL_Window*, int* top, int* left, int* bottom, int* right) {
    *top = s_frame.top, *left = s_frame.left, *bottom = s_frame.bottom, *right = s_frame.right;
    return 0;
}

TEST(HostWindow, KeysBecomeVirtualKeysAndCharacters) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    struct { std::vector<u32> held; u32 key; bool repeated; std::vector<std::string> messages; } cases[] = {
        {{}, 'A', false, {"down 41", "char 61"}},
        {{}, 'A', true, {"down 41 /1", "char 61 /1"}},
        {{HostVkShift}, 'A', false, {"down 41", "char 41"}},
        {{HostVkShift}, '1', false, {"down 31", "char 21"}},
        {{HostVkShift}, 0xBA, false, {"down ba", "char 3a"}},
        {{HostVkCtrl}, 'A', false, {"down 41"}},
        {{HostVkAlt}, 'A', false, {"down 41 /2", "syschar 61"}},
        {{HostVkAlt}, HostVkLeft, false, {"down 80000025 /2"}},
        {{HostVkCtrl, HostVkAlt}, 'A', false, {"down 41"}},
        {{}, HostVkEnter, false, {"down d", "char d"}},
        {{}, 0x8000000D, false, {"down 8000000d", "char d"}},
        {{}, HostVkBackspace, false, {"down 8", "char 8"}},
        {{}, HostVkUp, false, {"down 80000026"}},
        {{}, 0x61, false, {"down 61"}},
        {{}, HostVkPrintScreen, false, {"down 2c"}},
        {{}, HostVkPrintScreen, true, {}},
        {{}, HostVkUnknown, false, {"down ff"}},
    };
    for (const auto& c : cases) {
        for (u32 key : c.held)
            HostTestKey(window, key, true);
        recorder.Read();
        HostTestKey(window, c.key, true, c.repeated);
        EXPECT_EQ(recorder.Read(), c.messages) << std::hex << c.key;
        HostTestKey(window, c.key, false);
        for (u32 key : c.held)
            HostTestKey(window, key, false);
        recorder.Read();
    }
    HostTestKey(window, HostVkCapsLock, true);
    HostTestKey(window, 'B', true);
    EXPECT_THAT(recorder.Read(), ElementsAre("down 14", "down 42", "char 42"));
    EXPECT_TRUE(HostKeyIsToggled(HostVkCapsLock));
    EXPECT_TRUE(HostKeyIsDown('B'));
    HostTestKey(window, HostVkCapsLock, true);
    HostTestKey(window, 'B', false);
    HostTestKey(window, HostVkPrintScreen, false);
    EXPECT_THAT(recorder.Read(), ElementsAre("down 14", "up 42", "up 2c"));
    EXPECT_FALSE(HostKeyIsDown('B'));
}

TEST(HostWindow, ComposedTextIsShownThenCommitted) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    HostImeEnable(window, true);
    HostTestKey(window, 'K', true);
    HostTestText(window, "k");
    EXPECT_THAT(recorder.Read(), ElementsAre("down 4b", "char 6b")) << "plain typing";
    HostTestKey(window, 'K', false);
    recorder.Read();

    // The second character is outside the first 65,536: two units.
    HostTestEditing(window, "\u304b\U00020BB7\u3093", 2, 1);
    EXPECT_THAT(recorder.Read(), ElementsAre("compose 3,1 \u304b\U00020BB7\u3093"));
    HostTestEditing(window, "\U00020BB7\u3093", 1, -1);
    HostTestEditing(window, "\U00020BB7\u3093", 0, -1);
    EXPECT_THAT(recorder.Read(), ElementsAre("compose 2,0 \U00020BB7\u3093", "compose 3,0 \U00020BB7\u3093"))
        << "nothing selected";
    HostTestText(window, "\u9999");
    HostTestEditing(window, "", 0, 0);
    EXPECT_THAT(recorder.Read(), ElementsAre("composed", "char 9999 /4"));

    // A syllable that a key ends comes behind that key.
    HostTestEditing(window, "\uae00", 0, 1);
    HostTestKey(window, HostVkSpace, true);
    HostTestText(window, " ");
    HostTestText(window, "\uae00");
    EXPECT_THAT(recorder.Read(), ElementsAre("compose 0,1 \uae00", "composed", "char ae00 /4", "down 20", "char 20"));
    HostTestEditing(window, "\ub155", 0, 1);
    HostTestKey(window, HostVkEnter, true);
    HostTestText(window, "\ub155");
    EXPECT_THAT(recorder.Read(), ElementsAre("compose 0,1 \ub155", "composed", "char b155 /4", "down d", "char d"));

    HostTestEditing(window, "ab", 2, 0);
    HostTestEditing(window, "", 0, 0);
    EXPECT_THAT(recorder.Read(), ElementsAre("compose 2,0 ab", "composed")) << "dropped by the user";

    HostTestEditing(window, "ab", 2, 0);
    recorder.Read();
    HostImeComplete();
    HostTestText(window, "ab");
    EXPECT_THAT(recorder.Read(), ElementsAre("composed", "char 61 /4", "char 62 /4")) << "committed once";

    HostTestEditing(window, "ab", 2, 0);
    recorder.Read();
    HostImeCancel();
    HostTestText(window, "ab");
    EXPECT_THAT(recorder.Read(), ElementsAre("composed")) << "an input method that commits what was dropped";
}

TEST(HostWindow, PointerMessages) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    HostTestMouse(window, 5, 6);
    HostTestMouse(window, 7, 8);
    HostTestButton(window, 7, 8, 2, true);
    HostTestButton(window, 7, 8, 2, false);
    HostTestButton(window, 7, 8, 2, true, 2);
    HostTestButton(window, 7, 8, 4, true, 3);
    HostTestWheel(window, -1);
    HostTestWheel(window, 0.5f);
    HostTestWindow(window, HostTestEvent::Leave);
    EXPECT_THAT(recorder.Read(), ElementsAre("mouse 7,8", "press 2 7,8", "release 2 7,8", "press 2 7,8 /1",
                                             "press 4 7,8 /2", "wheel -120", "wheel 60", "leave"));

    HostTestMouse(window, 5, 6);
    HostTestButton(window, 5, 6, 0, true);
    recorder.Read();
    HostWindowCapture(window);
    HostTestWindow(window, HostTestEvent::Leave);
    EXPECT_THAT(recorder.Read(), IsEmpty()) << "held, the pointer doesn't leave";
    HostWindowCapture(nullptr);
    EXPECT_THAT(recorder.Read(), ElementsAre("leave"));
}

TEST(HostWindow, GeometrySetByTheProgramIsToldOnceAndAtOnce) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    HostWindowSetClient(window, {100, 50, 900, 650});
    EXPECT_THAT(recorder.TakeSent(), ElementsAre("move 100,50", "size 800,600 0"));
    HostWindowSetClient(window, {100, 50, 740, 530});
    EXPECT_THAT(recorder.TakeSent(), ElementsAre("size 640,480 0"));
    HostTestWindow(window, HostTestEvent::Size, 800, 600);        // a late echo, then the right one
    HostTestWindow(window, HostTestEvent::Size, 640, 480);
    EXPECT_THAT(recorder.ReadFor(300), IsEmpty());

    HostTestWindow(window, HostTestEvent::Size, 700, 500);
    HostTestWindow(window, HostTestEvent::Move, 1930, 10);
    EXPECT_THAT(recorder.Read(), ElementsAre("move 1930,10", "size 700,500 0", "paint"));
    HostRect client, insets;
    HostWindowGetClient(window, client, insets);
    EXPECT_EQ(client.left, 1930);
    EXPECT_EQ(client.bottom, 510);

    HostWindowSetClient(window, {1930, 10, 1940, 19});
    EXPECT_THAT(recorder.ReadFor(300), Contains("size 320,240 0")) << "nobody finds a window of 10 x 9 again";
    HostWindowSetClient(window, {1930, 10, 2630, 510});
    recorder.ReadFor(300);

    HostTestWindow(window, HostTestEvent::Minimise);
    HostTestWindow(window, HostTestEvent::Restore);
    HostTestWindow(window, HostTestEvent::Maximise);
    EXPECT_THAT(recorder.Read(), ElementsAre("size 0,0 1", "size 700,500 0", "paint", "command f030,0"));
    recorder.ReadFor(300);
    HostTestWindow(window, HostTestEvent::FocusOut);
    HostTestWindow(window, HostTestEvent::Maximise);
    EXPECT_THAT(recorder.Read(), Not(Contains("command f030,0"))) << "a new window's tile";
}

TEST(HostWindow, AWindowManagerMayReckonWithTheFrameTwice) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    SDL_Window* sdl = HostWindowSdl(window);
    const auto answer = [&](const HostRect& client) {
        SDL_SetWindowSize(sdl, client.Width(), client.Height());
        SDL_SetWindowPosition(sdl, client.left, client.top);
        HostTestWindow(window, HostTestEvent::Move, client.left, client.top);       // which the dummy doesn't tell
        return recorder.ReadFor(500);
    };
    constexpr HostRect place = {100, 50, 740, 530};
    HostWindowSetClient(window, place);
    recorder.ReadFor(300);
    s_frame = {1, 28, 1, 1};
    EXPECT_THAT(answer({101, 78, 739, 529}), ElementsAre("move 100,50")) << "a busy machine's frame comes late";
    struct { HostRect answer; bool isMeant; } cases[] = {
        {{101, 78, 741, 558}, false},
        {{101, 78, 739, 529}, false},         // and took the size for the frame's
        {{101, 61, 741, 541}, false},         // at the end of the screen
        {{102, 79, 742, 501}, false},         // Window Maker
        {{100, 110, 740, 590}, true},
    };
    for (const auto& c : cases) {
        HostWindowSetClient(window, {0, 0, 320, 240});
        recorder.ReadFor(300);
        HostWindowSetClient(window, place);
        recorder.TakeSent();
        EXPECT_EQ(answer(c.answer).empty(), !c.isMeant) << c.answer.top << ' ' << c.answer.Height();
        const HostRect& expected = c.isMeant ? c.answer : place;
        int y = 0, height = 0;
        SDL_GetWindowPosition(sdl, nullptr, &y);
        SDL_GetWindowSize(sdl, nullptr, &height);
        EXPECT_EQ(y, expected.top);
        EXPECT_EQ(height, expected.Height());
    }
    // Who drags a window goes on while the program still takes over where it was.
    HostWindowSetClient(window, {100, 110, 740, 590});
    EXPECT_THAT(answer({100, 120, 740, 600}), ElementsAre("move 100,120"));
    s_frame = {};
    answer({100, 92, 740, 572});
    s_frame = {1, 28, 1, 1};
    EXPECT_THAT(answer({101, 120, 741, 600}), ElementsAre("move 101,120")) << "the user gives the title bar back";
    s_frame = {};
}

TEST(HostWindow, FullScreenReadsAsTheSizeAskedFor) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    HostWindowSetClient(window, {100, 50, 740, 530});
    recorder.TakeSent();
    HostWindowSetFullScreen(window, 512, 384);               // half the dummy's monitor of 1024 x 768
    EXPECT_THAT(recorder.TakeSent(), ElementsAre("move 0,0", "size 512,384 0"));
    recorder.ReadFor(250);
    HostTestMouse(window, 1000, 300);
    EXPECT_THAT(recorder.Read(), ElementsAre("mouse 500,150"));
    HostWindowSetFullScreen(window, 0, 0);
    EXPECT_THAT(recorder.TakeSent(), ElementsAre("move 100,50", "size 640,480 0"));
    EXPECT_THAT(recorder.ReadFor(250), Each(StartsWith("mouse"))) << "SDL may put the pointer elsewhere";
}

TEST(HostWindow, WithoutAFrameItFillsTheScreenUntilItHasItsPlaceAgain) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    SDL_Window* sdl = HostWindowSdl(window);
    const auto fills = [&] { return bool(SDL_GetWindowFlags(sdl) & SDL_WINDOW_FULLSCREEN); };
    HostWindowSetStyle(window, HostStyleResize);
    HostWindowSetClient(window, {0, 0, 1024, 768});
    recorder.ReadFor(250);
    EXPECT_TRUE(fills());
    HostWindowSetStyle(window, HostStyleFrame | HostStyleResize);
    HostWindowSetClient(window, {0, 28, 640, 508});
    HostWindowSetClient(window, {100, 50, 740, 530});
    EXPECT_TRUE(fills()) << "the desktop would still be busy with the first place";
    recorder.Read();
    EXPECT_FALSE(fills());
    recorder.ReadFor(300);
    int x = 0, width = 0;
    SDL_GetWindowPosition(sdl, &x, nullptr);
    SDL_GetWindowSize(sdl, &width, nullptr);
    EXPECT_EQ(x, 100);
    EXPECT_EQ(width, 640);
}

TEST(HostWindow, FocusMovesBetweenWindowsOfTheProgram) {
    WindowRecorder recorder("dummy");
    HostWindow* first = recorder.Open("First");
    HostWindow* second = recorder.Open("Second");
    HostTestWindow(second, HostTestEvent::FocusOut);
    recorder.Read();
    HostTestWindow(first, HostTestEvent::FocusIn);
    EXPECT_THAT(recorder.Read(), ElementsAre("First app 1", "First active 1", "First focus in"));
    HostTestWindow(first, HostTestEvent::FocusOut);
    HostTestWindow(second, HostTestEvent::FocusIn);
    EXPECT_THAT(recorder.Read(),
                ElementsAre("First active 0", "First focus out", "Second active 1", "Second focus in"));
    EXPECT_EQ(HostWindowActive(), second);
    EXPECT_FALSE(SDL_IsScreenSaverEnabled());
    HostTestWindow(second, HostTestEvent::FocusOut);
    EXPECT_THAT(recorder.Read(), ElementsAre("Second active 0", "Second app 0", "Second focus out"));
    EXPECT_TRUE(SDL_IsScreenSaverEnabled());
    EXPECT_EQ(HostWindowFind("Second"), second);
    EXPECT_EQ(HostWindowFind("Third"), nullptr);
}

TEST(HostWindow, ATitleComesAnewWhenAnotherWindowHadIt) {
    WindowRecorder recorder("dummy");
    SDL_Window* window = HostWindowSdl(recorder.Open());
    HostWindowDestroy(recorder.Open("Second"));
    recorder.windows.pop_back();
    EXPECT_STREQ(SDL_GetWindowTitle(window), "") << "for desktops that have numbered it";
    recorder.ReadFor(250);
    EXPECT_STREQ(SDL_GetWindowTitle(window), "Test");
}

TEST(HostWindow, DefaultHandling) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    HostTestKey(window, HostVkAlt, true);
    recorder.Read();
    HostTestKey(window, HostVkEnter, true);
    EXPECT_THAT(recorder.Read(), ElementsAre("down d /2", "command f100,13"));
    HostTestKey(window, 0x73, true);
    EXPECT_THAT(recorder.Read(), ElementsAre("down 73 /2", "close")) << "Alt+F4; the window has no close box";
    HostTestKey(window, HostVkAlt, false);
    HostWindowSetStyle(window, HostStyleFrame | HostStyleClose);
    HostTestWindow(window, HostTestEvent::Close);
    EXPECT_THAT(recorder.Read(), ElementsAre("up 12", "close", "destroy"));
    EXPECT_EQ(HostWindowFind("Test"), nullptr);
    recorder.windows.clear();
}

TEST(HostWindow, TimersPostsAndTheEnd) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    HostWindowSetTimer(window, 20);
    HostMessage message = {};
    ASSERT_TRUE(HostMessageGet(message));
    EXPECT_EQ(message.kind, HostMsgTimer);
    HostWindowSetTimer(window, 0);

    // Posts from elsewhere wake the reader, and the text goes with them.
    std::thread poster([window] {
        std::u16string text = u"text";
        HostMessagePost({window, HostMsgUser, 1, 2, 3, 4, text.c_str(), window});
        HostMessageQuit();
    });
    ASSERT_TRUE(HostMessageGet(message));
    EXPECT_EQ(message.kind, HostMsgUser);
    EXPECT_STREQ(reinterpret_cast<const wchar_t*>(std::u32string(message.text, message.text + 5).c_str()), L"text");
    EXPECT_EQ(message.extra, window);
    EXPECT_FALSE(HostMessageGet(message));
    poster.join();

    // The end is seen even by a program that needs longer for its timer than the timer's time.
    HostWindowSetTimer(window, 1);
    std::this_thread::sleep_for(std::chrono::milliseconds(3));
    std::raise(SIGTERM);
    EXPECT_FALSE(HostMessageGet(message));
}

TEST(HostWindow, WorksWithAnXServer) {
    const char* driver = std::getenv("SDL_VIDEODRIVER");
    if (!driver || std::strcmp(driver, "x11") != 0)
        GTEST_SKIP() << "runs on an X server";
    WindowRecorder recorder(driver);
    HostWindow* window = recorder.Open();
    recorder.ReadFor(300);
    constexpr u32 keyOfA = 38;
    HostTestServerKey(window, keyOfA);
    EXPECT_THAT(recorder.Read(), ElementsAre("down ff", "char 61", "up ff")) << "a key without a place types, too";
    HostTestServerKey(window, keyOfA);
    HostTestKey(window, HostVkUnknown, true);
    EXPECT_THAT(recorder.Read(), Contains("char 61").Times(1))
        << "also with newer versions of SDL, which have an event for it";
    HostTestServerKey(window, keyOfA);
    HostTestKey(window, 'A', true);
    EXPECT_THAT(recorder.Read(), ElementsAre("down 41", "char 61")) << "any other key types once";
    HostTestKey(window, 'A', false);

    // What the server refuses doesn't end the program.
    void* library = dlopen("libX11.so.6", RTLD_NOW);
    const auto open = reinterpret_cast<decltype(&XOpenDisplay)>(dlsym(library, "XOpenDisplay"));
    const auto destroy = reinterpret_cast<decltype(&XDestroyWindow)>(dlsym(library, "XDestroyWindow"));
    const auto close = reinterpret_cast<decltype(&XCloseDisplay)>(dlsym(library, "XCloseDisplay"));
    Display* display = open(nullptr);
    ASSERT_TRUE(display);
    destroy(display, 0xDEAD);                         // there is no such window

    // A monitor that came later, to the right of the screen.
    void* monitors = dlopen("libXrandr.so.2", RTLD_NOW);
    const auto set = reinterpret_cast<decltype(&XRRSetMonitor)>(dlsym(monitors, "XRRSetMonitor"));
    XRRMonitorInfo late = {};
    late.name = XA_WM_NAME;
    late.x = 1280, late.width = 700, late.height = 500;
    set(display, DefaultRootWindow(display), &late);
    close(display);                                   // waits for the answers
    HostWindowSetClient(window, {1300, 50, 1620, 290});
    HostMonitor monitor;
    ASSERT_TRUE(HostMonitorGet(window, monitor));
    EXPECT_EQ(monitor.bounds.left, 1280);
    EXPECT_EQ(monitor.work.bottom, 500);
}

TEST(HostWindow, OtherThreadsMayDestroyWindows) {
    WindowRecorder recorder("dummy");
    HostWindow* answered = recorder.Open("Answered");
    HostWindow* hung = recorder.Open("Hung");
    std::atomic<bool> done = false;
    std::thread helped([&] {
        HostWindowDestroy(answered);
        done = true;
    });
    while (!done)
        recorder.Read();
    helped.join();
    std::thread([&] { HostWindowDestroy(hung); }).join();     // nobody reads messages: the caller does it
    EXPECT_EQ(HostWindowFind("Answered"), nullptr);
    EXPECT_EQ(HostWindowFind("Hung"), nullptr);
    recorder.windows.clear();
}

TEST(HostWindow, PaintsAndHasAClipboard) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open("Test", HostStyleFrame);
    HostWindowSetClient(window, {0, 0, 4, 2});
    const u8 pixels[4 * 2 * 3] = {1, 2, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9, 8, 7};
    HostWindowPaint(window, pixels, 4, 2);
    HostTestImage picture = HostTestPixels(window);
    ASSERT_EQ(picture.pixels.size(), 8u);
    EXPECT_EQ(picture.pixels[0], 0xFF030201);
    EXPECT_EQ(picture.pixels[4], 0xFF070809);

    ASSERT_TRUE(HostClipboardSet(u"\u00e4\u6f22\r\n"));
    recorder.Close();
    recorder.Open();
    char16_t text[3];
    EXPECT_EQ(HostClipboardGet(text, 3), 4u) << "lives longer than the windows";
    EXPECT_EQ(std::u16string(text), u"\u00e4\u6f22");
}

// Where SDL paints through an OpenGL context of its own
TEST(HostWindow, PaintingLeavesTheGamesPictureAlone) {
    WindowRecorder recorder(std::getenv("SDL_VIDEODRIVER"));
    SDL_Window* game = HostWindowSdl(recorder.Open("Game", HostStyleFrame | HostStyleGpu));
    const SDL_GLContext context = SDL_GL_CreateContext(game);
    ASSERT_TRUE(context) << SDL_GetError();
    SDL_GL_SetSwapInterval(1);
    const s32 interval = SDL_GL_GetSwapInterval();

    HostWindow* painted = recorder.Open("Test", HostStyleFrame);
    HostWindowPaint(painted, std::array<u8, 4 * 2 * 3>().data(), 4, 2);
    SDL_Event event = {};
    while (SDL_PollEvent(&event))
        EXPECT_FALSE(event.type == SDL_WINDOWEVENT && event.window.event == SDL_WINDOWEVENT_HIDDEN)
            << "one that is made anew forgets that its size is fixed";
    event.type = SDL_WINDOWEVENT;
    event.window.windowID = SDL_GetWindowID(HostWindowSdl(painted));
    event.window.event = SDL_WINDOWEVENT_DISPLAY_CHANGED;
    SDL_PushEvent(&event);
    EXPECT_EQ(SDL_GL_GetCurrentContext(), context) << "after it came to another monitor";
    HostWindowDestroy(std::exchange(recorder.windows.back(), nullptr));
    EXPECT_EQ(SDL_GL_GetCurrentContext(), context);
    EXPECT_EQ(SDL_GL_GetSwapInterval(), interval) << "it waits for the screen as before";
    SDL_GL_DeleteContext(context);
}

TEST(HostInput, ASignalHoldsTheReportKeys) {
    EXPECT_FALSE(HostKeyIsDown('D'));
    std::raise(SIGUSR1);
    for (u32 key : {u32('D'), u32('L'), u32(HostVkAlt), u32(HostVkShift), u32(HostVkCtrl)}) {
        EXPECT_TRUE(HostKeyIsDown(key));
        EXPECT_FALSE(HostKeyIsDown(key)) << "once";
    }
}

TEST(HostInput, KeysHaveTheirUsCharactersWithoutAWindow) {
    EXPECT_EQ(HostKeyToChar('Z'), u'Z');
    EXPECT_EQ(HostKeyToChar(0xC0), u'`');
    EXPECT_EQ(HostKeyToChar(0x6A), u'*');
    EXPECT_EQ(HostKeyToChar(HostVkLeft), u'\0');
}
