/*
 * Drives windows with simulated events and compares the resulting messages, written as short lines
 * of text, with the expected ones in their exact order. A WindowRecorder opens the windows on a
 * chosen SDL driver and collects their messages. Reading also discards what was collected so far,
 * so many tests read once without a check before the step that matters. TakeSent is used for
 * messages that must exist as soon as a call returns, and ReadFor where late reactions of the
 * window system must have time to arrive. Tests that need an X server are skipped with other
 * drivers.
 */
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

namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

// Shared by all tests through the replaced function below, so a test that changes it must set it
// back to zero.
HostRect s_frame;         // the width of the window's frame on each side

bool IsOnX11() {
    const char* driver = std::getenv("SDL_VIDEODRIVER");
    return driver && std::strcmp(driver, "x11") == 0;
}

}  // namespace

// Replaces SDL's function, because the drivers that tests use don't draw frames.
int SDL_GetWindowBordersSize(SDL_Window*, int* top, int* left, int* bottom, int* right) {
    *top = s_frame.top, *left = s_frame.left, *bottom = s_frame.bottom, *right = s_frame.right;
    // Zero tells SDL's callers that the sizes are valid.
    return 0;
}

TEST(HostWindow, ReportsKeysAsVirtualKeysAndCharacters) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    // Held keys are pressed first and their messages dropped. In the expected lines, /1 marks a
    // repetition and /2 a held Alt key. Ctrl suppresses the character, and together with Alt also
    // the /2. The highest bit of a key code tells Enter on the number pad, 8000000d, from the main
    // one, d; both type the same character.
    struct { std::vector<u32> heldKeys; u32 key; bool isRepeated; std::vector<std::string> messages; } cases[] = {
        {{}, 'A', false, {"down 41", "char 61"}},
        {{}, 'A', true, {"down 41 /1", "char 61 /1"}},
        {{HostVkShift}, 'A', false, {"down 41", "char 41"}},
        {{HostVkShift}, '1', false, {"down 31", "char 21"}},
        {{HostVkShift}, 0xBA, false, {"down ba", "char 3a"}},    // semicolon
        {{HostVkCtrl}, 'A', false, {"down 41"}},
        {{HostVkAlt}, 'A', false, {"down 41 /2", "syschar 61"}},
        {{HostVkAlt}, HostVkLeft, false, {"down 80000025 /2"}},
        {{HostVkCtrl, HostVkAlt}, 'A', false, {"down 41"}},
        {{}, HostVkEnter, false, {"down d", "char d"}},
        {{}, 0x8000000D, false, {"down 8000000d", "char d"}},    // Enter on the number pad
        {{}, HostVkBackspace, false, {"down 8", "char 8"}},
        {{}, HostVkUp, false, {"down 80000026"}},
        {{}, 0x61, false, {"down 61"}},                          // 1 on the number pad
        {{}, HostVkPrintScreen, false, {"down 2c"}},
        {{}, HostVkPrintScreen, true, {}},
        {{}, HostVkUnknown, false, {"down ff"}},
    };
    for (const auto& c : cases) {
        for (u32 key : c.heldKeys)
            HostTestKey(window, key, true);
        recorder.Read();
        HostTestKey(window, c.key, true, c.isRepeated);
        EXPECT_EQ(recorder.Read(), c.messages) << std::hex << c.key;
        // Releases the keys, because a key left down would change the characters of the next case.
        HostTestKey(window, c.key, false);
        for (u32 key : c.heldKeys)
            HostTestKey(window, key, false);
        recorder.Read();
    }
    HostTestKey(window, HostVkCapsLock, true);
    HostTestKey(window, 'B', true);
    EXPECT_THAT(recorder.Read(), ElementsAre("down 14", "down 42", "char 42"));
    EXPECT_TRUE(HostKeyIsToggled(HostVkCapsLock));
    EXPECT_TRUE(HostKeyIsDown('B'));
    // The second press switches the lock off again, and is reported like the first.
    HostTestKey(window, HostVkCapsLock, true);
    HostTestKey(window, 'B', false);
    // This key was not pressed here. Its release is reported all the same.
    HostTestKey(window, HostVkPrintScreen, false);
    EXPECT_THAT(recorder.Read(), ElementsAre("down 14", "up 42", "up 2c"));
    EXPECT_FALSE(HostKeyIsDown('B'));
}

TEST(HostWindow, ReportsComposedTextUntilItIsCommitted) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    HostImeEnable(window, true);
    HostTestKey(window, 'K', true);
    // SDL reports the key and its text as two events, but the character must appear once.
    HostTestText(window, "k");
    EXPECT_THAT(recorder.Read(), ElementsAre("down 4b", "char 6b")) << "without a composition";
    HostTestKey(window, 'K', false);
    recorder.Read();

    // The second character needs two UTF-16 units.
    HostTestEditing(window, "\u304b\U00020BB7\u3093", 2, 1);
    EXPECT_THAT(recorder.Read(), ElementsAre("compose 3,1 \u304b\U00020BB7\u3093"));
    // A length of -1 means that nothing is selected. Start 1 then gives the position after the
    // first character, which is 2 units long. Start 0 gives the end of the text, 2 + 1 = 3.
    HostTestEditing(window, "\U00020BB7\u3093", 1, -1);
    HostTestEditing(window, "\U00020BB7\u3093", 0, -1);
    EXPECT_THAT(recorder.Read(), ElementsAre("compose 2,0 \U00020BB7\u3093", "compose 3,0 \U00020BB7\u3093"))
        << "nothing selected";
    HostTestText(window, "\u9999");
    // The empty composition that follows a commit must not report a second end.
    HostTestEditing(window, "", 0, 0);
    EXPECT_THAT(recorder.Read(), ElementsAre("composed", "char 9999 /4"));

    // If a key ends a Korean syllable, the syllable is inserted before the character of that key.
    HostTestEditing(window, "\uae00", 0, 1);
    HostTestKey(window, HostVkSpace, true);
    // The space arrives before the syllable that it ends, so the key and its character have to be
    // held back until the syllable is known.
    HostTestText(window, " ");
    HostTestText(window, "\uae00");
    EXPECT_THAT(recorder.Read(), ElementsAre("compose 0,1 \uae00", "composed", "char ae00 /4", "down 20", "char 20"));
    HostTestEditing(window, "\ub155", 0, 1);
    HostTestKey(window, HostVkEnter, true);
    // Enter has no text event of its own. Its character comes from the key, and must still follow
    // the syllable.
    HostTestText(window, "\ub155");
    EXPECT_THAT(recorder.Read(), ElementsAre("compose 0,1 \ub155", "composed", "char b155 /4", "down d", "char d"));

    HostTestEditing(window, "ab", 2, 0);
    // An empty composition without committed text ends it, and no characters follow.
    HostTestEditing(window, "", 0, 0);
    EXPECT_THAT(recorder.Read(), ElementsAre("compose 2,0 ab", "composed")) << "cancelled by the user";

    HostTestEditing(window, "ab", 2, 0);
    recorder.Read();
    HostImeComplete();
    // The input method commits the same text that the program has just completed. Both letters
    // must arrive one time, not twice.
    HostTestText(window, "ab");
    EXPECT_THAT(recorder.Read(), ElementsAre("composed", "char 61 /4", "char 62 /4")) << "only once";

    HostTestEditing(window, "ab", 2, 0);
    recorder.Read();
    HostImeCancel();
    // The late text belongs to the cancelled composition and must be dropped.
    HostTestText(window, "ab");
    EXPECT_THAT(recorder.Read(), ElementsAre("composed")) << "some input methods commit cancelled text";
}

TEST(HostWindow, ReportsPointerEvents) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    // Two moves without a read between them become one message with the last position.
    HostTestMouse(window, 5, 6);
    HostTestMouse(window, 7, 8);
    HostTestButton(window, 7, 8, 2, true);
    HostTestButton(window, 7, 8, 2, false);
    // The flags hold the number of clicks minus 1, so a double click gives /1 and the third click
    // /2.
    HostTestButton(window, 7, 8, 2, true, 2);
    HostTestButton(window, 7, 8, 4, true, 3);
    // A notch counts as 120, towards the user negative. Half a notch gives 60.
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
    EXPECT_THAT(recorder.Read(), IsEmpty()) << "a captured pointer doesn't leave the window";
    // The leave event held back during the capture is delivered when the capture ends, otherwise
    // the program would believe that the pointer is still inside.
    HostWindowCapture(nullptr);
    EXPECT_THAT(recorder.Read(), ElementsAre("leave"));
}

TEST(HostWindow, ReportsGeometrySetByTheProgramImmediatelyAndOnce) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    // The rectangle holds edges, not a size: 900 - 100 = 800 and 650 - 50 = 600. The next call
    // keeps the corner, so it reports the size alone.
    HostWindowSetClient(window, {100, 50, 900, 650});
    EXPECT_THAT(recorder.TakeSent(), ElementsAre("move 100,50", "size 800,600 0"));
    HostWindowSetClient(window, {100, 50, 740, 530});
    EXPECT_THAT(recorder.TakeSent(), ElementsAre("size 640,480 0"));
    // The window system reports the previous size late, and then the new one.
    HostTestWindow(window, HostTestEvent::Size, 800, 600);
    HostTestWindow(window, HostTestEvent::Size, 640, 480);
    // The late 800 x 600 must not reach the program, which would take it for a change by the user.
    // The confirmation of 640 x 480 is no news either.
    EXPECT_THAT(recorder.ReadFor(300), IsEmpty());

    HostTestWindow(window, HostTestEvent::Size, 700, 500);
    HostTestWindow(window, HostTestEvent::Move, 1930, 10);
    // The position is reported before the size, although the events came in the other order.
    EXPECT_THAT(recorder.Read(), ElementsAre("move 1930,10", "size 700,500 0", "paint"));
    HostRect client, insets;
    HostWindowGetClient(window, client, insets);
    EXPECT_EQ(client.left, 1930);
    // The top edge at 10 plus the height of 500.
    EXPECT_EQ(client.bottom, 510);

    // The client area would have 10 x 9 pixels.
    HostWindowSetClient(window, {1930, 10, 1940, 19});
    EXPECT_THAT(recorder.ReadFor(300), Contains("size 320,240 0")) << "enlarges windows that are too small to find";
    HostWindowSetClient(window, {1930, 10, 2630, 510});
    recorder.ReadFor(300);

    HostTestWindow(window, HostTestEvent::Minimise);
    HostTestWindow(window, HostTestEvent::Restore);
    HostTestWindow(window, HostTestEvent::Maximise);
    // Minimising gives an empty size with the value 1, and restoring brings the old size back.
    // Maximising doesn't report a size here but asks the program with a command.
    EXPECT_THAT(recorder.Read(), ElementsAre("size 0,0 1", "size 700,500 0", "paint", "command f030,0"));
    recorder.ReadFor(300);
    // Without the focus, a maximised window can't come from the user's click, so the program gets
    // no command.
    HostTestWindow(window, HostTestEvent::FocusOut);
    HostTestWindow(window, HostTestEvent::Maximise);
    EXPECT_THAT(recorder.Read(), Not(Contains("command f030,0"))) << "tiling desktops maximise new windows";
}

TEST(HostWindow, CorrectsWindowsMisplacedByTheSizeOfTheirFrame) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    SDL_Window* sdl = HostWindowSdl(window);
    // Changes the window as a window manager does, and returns the resulting messages.
    const auto setSystemGeometry = [&](const HostRect& client) {
        // Sets SDL's own state as well, because the checks below read the position and size from
        // SDL.
        SDL_SetWindowSize(sdl, client.Width(), client.Height());
        SDL_SetWindowPosition(sdl, client.left, client.top);
        HostTestWindow(window, HostTestEvent::Move, client.left, client.top);       // not reported by the dummy driver
        return recorder.ReadFor(500);
    };
    constexpr HostRect requested = {100, 50, 740, 530};
    HostWindowSetClient(window, requested);
    recorder.ReadFor(300);
    // The frame appears after the window has settled without one. The position and size shifted by
    // it, 101,78 and 638 x 451, must not be reported.
    s_frame = {1, 28, 1, 1};
    EXPECT_THAT(setSystemGeometry({101, 78, 739, 529}), ElementsAre("move 100,50"))
        << "on a busy machine, the frame appears late";
    // With a frame of 1 pixel and a title bar of 28, the requested corner 100,50 becomes 101,78 in
    // the first case. In the second, the size also shrinks to 640 - 1 - 1 = 638 and 480 - 28 - 1 =
    // 451. The last case moves the window down by 60 and leaves its left edge and size alone, so
    // it counts as the user's wish.
    struct { HostRect actual; bool isIntended; } cases[] = {
        {{101, 78, 741, 558}, false},         // the frame is at the requested position, not the client area
        {{101, 78, 739, 529}, false},         // and the requested size includes the frame
        {{101, 61, 741, 541}, false},         // limited by the edge of the screen
        {{102, 79, 742, 501}, false},         // as in Window Maker
        {{100, 110, 740, 590}, true},
    };
    for (const auto& c : cases) {
        // Moves the window away first, so that the requested geometry is a new request in each
        // case.
        HostWindowSetClient(window, {0, 0, 320, 240});
        recorder.ReadFor(300);
        HostWindowSetClient(window, requested);
        recorder.TakeSent();
        // A corrected misplacement stays invisible to the program, while an intended move must be
        // reported.
        EXPECT_EQ(setSystemGeometry(c.actual).empty(), !c.isIntended) << c.actual.top << ' ' << c.actual.Height();
        const HostRect& expected = c.isIntended ? c.actual : requested;
        int y = 0, height = 0;
        SDL_GetWindowPosition(sdl, nullptr, &y);
        SDL_GetWindowSize(sdl, nullptr, &height);
        // Silence isn't enough: the real window must also have been moved back, or left where the
        // user wanted it.
        EXPECT_EQ(y, expected.top);
        EXPECT_EQ(height, expected.Height());
    }
    // The user may continue to drag the window while the program applies its previous position.
    HostWindowSetClient(window, {100, 110, 740, 590});
    // The left edge stays at 100, while the frame would have moved it by 1.
    EXPECT_THAT(setSystemGeometry({100, 120, 740, 600}), ElementsAre("move 100,120"));
    s_frame = {};
    // Without the title bar, the client area moves up by its height: 120 - 28 = 92.
    setSystemGeometry({100, 92, 740, 572});
    s_frame = {1, 28, 1, 1};
    // The offset is exactly that of the frame, 1 and 28, as with a misplaced window. It must be
    // reported nevertheless, since the program requested nothing in the meantime.
    EXPECT_THAT(setSystemGeometry({101, 120, 741, 600}), ElementsAre("move 101,120"))
        << "the user has removed the title bar and restored it";
    // The other tests expect windows without a frame.
    s_frame = {};
}

TEST(HostWindow, FullScreenReportsTheRequestedSize) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    HostWindowSetClient(window, {100, 50, 740, 530});
    recorder.TakeSent();
    HostWindowSetFullScreen(window, 512, 384);               // half of the dummy driver's monitor, which has 1024 x 768
    // The program gets the size it asked for, not the monitor's, and gets it before any event is
    // read.
    EXPECT_THAT(recorder.TakeSent(), ElementsAre("move 0,0", "size 512,384 0"));
    recorder.ReadFor(250);
    HostTestMouse(window, 1000, 300);
    // Positions are scaled from the monitor to the requested size: 1000 * 512 / 1024 = 500 and 300
    // * 384 / 768 = 150.
    EXPECT_THAT(recorder.Read(), ElementsAre("mouse 500,150"));
    // A size of zero ends full screen and restores the geometry from before.
    HostWindowSetFullScreen(window, 0, 0);
    EXPECT_THAT(recorder.TakeSent(), ElementsAre("move 100,50", "size 640,480 0"));
    EXPECT_THAT(recorder.ReadFor(250), Each(StartsWith("mouse"))) << "SDL may move the pointer";
}

TEST(HostWindow, BorderlessWindowsFillTheScreen) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    SDL_Window* sdl = HostWindowSdl(window);
    const auto fillsScreen = [&] { return bool(SDL_GetWindowFlags(sdl) & SDL_WINDOW_FULLSCREEN); };
    // Drops the frame. A window without one that covers the whole monitor is put into full screen
    // by itself.
    HostWindowSetStyle(window, HostStyleResize);
    HostWindowSetClient(window, {0, 0, 1024, 768});
    recorder.ReadFor(250);
    EXPECT_TRUE(fillsScreen());
    // Style and geometry change in three steps here. Leaving full screen at the first would show
    // the window at places that are soon obsolete.
    HostWindowSetStyle(window, HostStyleFrame | HostStyleResize);
    HostWindowSetClient(window, {0, 28, 640, 508});
    HostWindowSetClient(window, {100, 50, 740, 530});
    EXPECT_TRUE(fillsScreen()) << "stays in full screen until the program has set the final position";
    // Full screen ends when messages are read, and the last position counts: 100, not 0.
    recorder.Read();
    EXPECT_FALSE(fillsScreen());
    recorder.ReadFor(300);
    int x = 0, width = 0;
    SDL_GetWindowPosition(sdl, &x, nullptr);
    SDL_GetWindowSize(sdl, &width, nullptr);
    EXPECT_EQ(x, 100);
    EXPECT_EQ(width, 640);
}

TEST(HostWindow, ReportsFocusChangesBetweenWindows) {
    WindowRecorder recorder("dummy");
    HostWindow* first = recorder.Open("First");
    HostWindow* second = recorder.Open("Second");
    // Makes sure that no window has the focus, so that the next change activates the whole
    // program.
    HostTestWindow(second, HostTestEvent::FocusOut);
    recorder.Read();
    HostTestWindow(first, HostTestEvent::FocusIn);
    EXPECT_THAT(recorder.Read(), ElementsAre("First app 1", "First active 1", "First focus in"));
    // The focus is lost and gained before anything is read. The program therefore stays active,
    // and no app messages appear between the two windows.
    HostTestWindow(first, HostTestEvent::FocusOut);
    HostTestWindow(second, HostTestEvent::FocusIn);
    EXPECT_THAT(recorder.Read(),
                ElementsAre("First active 0", "First focus out", "Second active 1", "Second focus in"));
    EXPECT_EQ(HostWindowActive(), second);
    EXPECT_FALSE(SDL_IsScreenSaverEnabled());
    // No window takes over the focus this time, so the program as a whole becomes inactive.
    HostTestWindow(second, HostTestEvent::FocusOut);
    EXPECT_THAT(recorder.Read(), ElementsAre("Second active 0", "Second app 0", "Second focus out"));
    EXPECT_TRUE(SDL_IsScreenSaverEnabled());
    EXPECT_EQ(HostWindowFind("Second"), second);
    EXPECT_EQ(HostWindowFind("Third"), nullptr);
}

TEST(HostWindow, TitleLosesItsNumberWhenAWindowWithTheSameTitleCloses) {
    WindowRecorder recorder("dummy");
    SDL_Window* window = HostWindowSdl(recorder.Open());
    HostWindowDestroy(recorder.Open("Second"));
    // The recorder must not keep a pointer to the destroyed window.
    recorder.windows.pop_back();
    // The title is emptied for a moment and set again later, which gives the desktop the change it
    // needs.
    EXPECT_STREQ(SDL_GetWindowTitle(window), "") << "desktops number duplicates, and keep the number until a change";
    recorder.ReadFor(250);
    EXPECT_STREQ(SDL_GetWindowTitle(window), "Test");
}

TEST(HostWindow, HandlesAltEnterAltF4AndCloseByDefault) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    HostTestKey(window, HostVkAlt, true);
    recorder.Read();
    HostTestKey(window, HostVkEnter, true);
    // The 13 is the code of the Enter key, d in the line before. The pair gives this command
    // instead of a syschar message.
    EXPECT_THAT(recorder.Read(), ElementsAre("down d /2", "command f100,13"));
    HostTestKey(window, 0x73, true);    // F4
    EXPECT_THAT(recorder.Read(), ElementsAre("down 73 /2", "close")) << "works without a close button, too";
    HostTestKey(window, HostVkAlt, false);
    // With a close button, the request to close is followed by the destruction of the window.
    // After Alt and F4 above, only the request was expected.
    HostWindowSetStyle(window, HostStyleFrame | HostStyleClose);
    HostTestWindow(window, HostTestEvent::Close);
    EXPECT_THAT(recorder.Read(), ElementsAre("up 12", "close", "destroy"));
    EXPECT_EQ(HostWindowFind("Test"), nullptr);
    recorder.windows.clear();
}

TEST(HostWindow, DeliversTimersPostedMessagesAndQuitRequests) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open();
    HostWindowSetTimer(window, 20);
    HostMessage message = {};
    // Blocks until the timer fires.
    ASSERT_TRUE(HostMessageGet(message));
    EXPECT_EQ(message.kind, HostMsgTimer);
    // An interval of zero stops the timer, which could otherwise put its messages between those
    // checked below.
    HostWindowSetTimer(window, 0);

    // Messages from other threads wake the reader. Their text is copied.
    std::thread otherThread([window] {
        std::u16string text = u"text";
        HostMessagePost({window, HostMsgUser, 1, 2, 3, 4, text.c_str(), window});
        HostMessageQuit();
    });
    ASSERT_TRUE(HostMessageGet(message));
    EXPECT_EQ(message.kind, HostMsgUser);
    EXPECT_EQ(std::u16string(message.text), u"text");
    EXPECT_EQ(message.extra, window);
    // A quit request makes the function return false, but not before the message posted earlier.
    EXPECT_FALSE(HostMessageGet(message));
    otherThread.join();

    // A request to quit arrives even if the program needs longer for each timer message than the timer's interval.
    HostWindowSetTimer(window, 1);
    // The timer is overdue now, so its message and the quit request compete. The first read must
    // already return false.
    std::this_thread::sleep_for(std::chrono::milliseconds(3));
    std::raise(SIGTERM);
    EXPECT_FALSE(HostMessageGet(message));
}

// To type characters that the layout lacks, on-screen keyboards use keys without a scancode.
TEST(HostWindow, KeysWithoutAScancodeEnterTextOnX11) {
    if (!IsOnX11())
        GTEST_SKIP() << "requires an X server";
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    recorder.ReadFor(300);
    // The X server's own code for the key, unrelated to the virtual keys used elsewhere.
    constexpr u32 serverKeyA = 38;
    HostTestServerKey(window, serverKeyA);
    // From the server's event alone, an unknown key is pressed, typed and released.
    EXPECT_THAT(recorder.Read(), ElementsAre("down ff", "char 61", "up ff")) << "SDL has no event for such keys";
    HostTestServerKey(window, serverKeyA);
    HostTestKey(window, HostVkUnknown, true);
    EXPECT_THAT(recorder.Read(), Contains("char 61").Times(1))
        << "newer versions of SDL have one";
    // If SDL also reports the press, its event wins and the unknown key ff doesn't appear.
    HostTestServerKey(window, serverKeyA);
    HostTestKey(window, 'A', true);
    EXPECT_THAT(recorder.Read(), ElementsAre("down 41", "char 61")) << "other keys type once";
    HostTestKey(window, 'A', false);
}

TEST(HostWindow, SurvivesRequestsThatAnXServerRefuses) {
    if (!IsOnX11())
        GTEST_SKIP() << "requires an X server";
    WindowRecorder recorder("x11");
    recorder.Open();
    Display* display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    constexpr Window missingWindow = 0xDEAD;
    // The server answers with an error, for which Xlib's default handler ends the process.
    // Reaching the end of the test is therefore the whole check.
    XDestroyWindow(display, missingWindow);
    XCloseDisplay(display);                           // waits for the server's answer
}

TEST(HostWindow, FindsMonitorsAddedLaterOnX11) {
    if (!IsOnX11())
        GTEST_SKIP() << "requires an X server";
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    recorder.ReadFor(300);
    Display* display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    XRRMonitorInfo newMonitor = {};                   // to the right of the screen
    // A monitor's name is an atom. This predefined one saves creating another.
    newMonitor.name = XA_WM_NAME;
    newMonitor.x = 1280, newMonitor.width = 700, newMonitor.height = 500;
    XRRSetMonitor(display, DefaultRootWindow(display), &newMonitor);
    XCloseDisplay(display);                           // waits for the server
    // Lies inside the new monitor, which spans 1280 to 1980. The window was opened before that
    // monitor existed, so an old list of monitors would give the wrong one.
    HostWindowSetClient(window, {1300, 50, 1620, 290});
    HostMonitor monitor;
    ASSERT_TRUE(HostMonitorGet(window, monitor));
    EXPECT_EQ(monitor.bounds.left, 1280);
    EXPECT_EQ(monitor.work.bottom, 500);
}

TEST(HostWindow, OtherThreadsCanDestroyWindows) {
    WindowRecorder recorder("dummy");
    HostWindow* responsive = recorder.Open("Responsive");
    HostWindow* hung = recorder.Open("Hung");
    std::atomic<bool> isDone = false;
    std::thread otherThread([&] {
        HostWindowDestroy(responsive);
        isDone = true;
    });
    // The other thread needs this one to process its request, so joining it without reading would
    // test the second case instead.
    while (!isDone)
        recorder.Read();
    otherThread.join();
    // If the windows' own thread doesn't read messages, the other one destroys the window itself.
    std::thread([&] { HostWindowDestroy(hung); }).join();
    EXPECT_EQ(HostWindowFind("Responsive"), nullptr);
    EXPECT_EQ(HostWindowFind("Hung"), nullptr);
    // Both windows are gone, so the recorder must forget them.
    recorder.windows.clear();
}

TEST(HostWindow, PaintsImages) {
    WindowRecorder recorder("dummy");
    HostWindow* window = recorder.Open("Test", HostStyleFrame);
    HostWindowSetClient(window, {0, 0, 4, 2});
    // The bytes of a pixel are blue, green and red: 1, 2, 3 becomes 030201 below the full alpha. A
    // row takes 4 * 3 = 12 bytes, so 9, 8, 7 starts the second row, which is pixel 4.
    const u8 pixels[4 * 2 * 3] = {1, 2, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9, 8, 7};
    HostWindowPaint(window, pixels, 4, 2);
    HostTestImage image = HostTestPixels(window);
    ASSERT_EQ(image.pixels.size(), 8u);
    EXPECT_EQ(image.pixels[0], 0xFF030201);
    EXPECT_EQ(image.pixels[4], 0xFF070809);
}

TEST(HostWindow, ClipboardTextOutlivesTheWindows) {
    WindowRecorder recorder("dummy");
    recorder.Open();
    ASSERT_TRUE(HostClipboardSet(u"\u00e4\u6f22\r\n"));
    // No window is left to own the text at this point.
    recorder.Close();
    recorder.Open();
    char16_t text[3];
    // Returns the full length of 4 even if the buffer is shorter. The buffer gets 2 characters and
    // the terminating zero.
    EXPECT_EQ(HostClipboardGet(text, 3), 4u);
    EXPECT_EQ(std::u16string(text), u"\u00e4\u6f22");
}

// SDL may paint with an OpenGL context of its own.
TEST(HostWindow, PaintingKeepsTheGamesOpenGlContext) {
    WindowRecorder recorder(std::getenv("SDL_VIDEODRIVER"));
    SDL_Window* game = HostWindowSdl(recorder.Open("Game", HostStyleFrame | HostStyleGpu));
    const SDL_GLContext context = SDL_GL_CreateContext(game);
    ASSERT_TRUE(context) << SDL_GetError();
    SDL_GL_SetSwapInterval(1);
    // Reads the interval back, since the driver may not have accepted the 1.
    const s32 interval = SDL_GL_GetSwapInterval();

    HostWindow* painted = recorder.Open("Test", HostStyleFrame);
    HostWindowPaint(painted, std::array<u8, 4 * 2 * 3>().data(), 4, 2);
    SDL_Event event = {};
    while (SDL_PollEvent(&event))
        EXPECT_FALSE(event.type == SDL_WINDOWEVENT && event.window.event == SDL_WINDOWEVENT_HIDDEN)
            << "SDL would recreate the window, which loses its fixed size";
    event.type = SDL_WINDOWEVENT;
    event.window.windowID = SDL_GetWindowID(HostWindowSdl(painted));
    event.window.event = SDL_WINDOWEVENT_DISPLAY_CHANGED;
    // SDL calls event watchers before this returns, so the check needs no further polling.
    SDL_PushEvent(&event);
    EXPECT_EQ(SDL_GL_GetCurrentContext(), context) << "after a move to another monitor";
    // Leaves a null pointer in the recorder's list in place of the destroyed window.
    HostWindowDestroy(std::exchange(recorder.windows.back(), nullptr));
    EXPECT_EQ(SDL_GL_GetCurrentContext(), context);
    EXPECT_EQ(SDL_GL_GetSwapInterval(), interval) << "still waits for the monitor";
    // The recorder is destroyed at the end of the scope, so the context goes before its window.
    SDL_GL_DeleteContext(context);
}

TEST(HostInput, SignalSimulatesDeadlockReportShortcut) {
    EXPECT_FALSE(HostKeyIsDown('D'));
    // The signal's handler has run when this returns.
    std::raise(SIGUSR1);
    for (u32 key : {u32('D'), u32('L'), u32(HostVkAlt), u32(HostVkShift), u32(HostVkCtrl)}) {
        // Asking for a simulated key also uses it up, as the second question shows. Real keys stay
        // down until their release.
        EXPECT_TRUE(HostKeyIsDown(key));
        EXPECT_FALSE(HostKeyIsDown(key)) << "only once";
    }
}

TEST(HostInput, KeysHaveUsCharactersWithoutAWindow) {
    // Letters are given in upper case here, unlike the characters typed into a window. Keys
    // without a character give zero.
    EXPECT_EQ(HostKeyToChar('Z'), u'Z');
    EXPECT_EQ(HostKeyToChar(0xC0), u'`');
    EXPECT_EQ(HostKeyToChar(0x6A), u'*');
    EXPECT_EQ(HostKeyToChar(HostVkLeft), u'\0');
}
