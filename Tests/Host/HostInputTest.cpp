#include "Base/Platform/OsInput.h"
#include "Tests/Host/HostTestDesktop.h"
#include "Tests/Host/WindowRecorder.h"

#include <gmock/gmock.h>

#include <X11/Xlib.h>
#undef FocusIn
#undef FocusOut

namespace {

// Another program on the desktop, which uses the X server directly.
class OtherProgram {
public:
    OtherProgram() : m_display(XOpenDisplay(nullptr)) {}
    ~OtherProgram() { XCloseDisplay(m_display); }

    // Receives all keys from now on. Desktops do the same while one of their menus is open.
    void GrabKeyboard() {
        const int result =
            XGrabKeyboard(m_display, DefaultRootWindow(m_display), False, GrabModeAsync, GrabModeAsync, CurrentTime);
        EXPECT_EQ(result, GrabSuccess);
    }

    // Sends a key press to the focused window, although the key isn't pressed on the server.
    void SendPress(u32 serverKey, u32 modifiers = 0) {
        XEvent event = {};
        int ignored = 0;
        event.xkey = {.type = KeyPress, .root = DefaultRootWindow(m_display), .state = modifiers, .keycode = serverKey,
                      .same_screen = True};
        XGetInputFocus(m_display, &event.xkey.window, &ignored);
        XSendEvent(m_display, event.xkey.window, True, KeyPressMask, &event);
        XSync(m_display, False);
    }

private:
    Display* m_display;
};

}  // namespace

TEST(HostInput, ReportsKeysReleasedInADesktopMenu) {
    HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    recorder.ReadFor(300);
    desktop.RunCommand("xdotool keydown w keydown d");
    EXPECT_THAT(recorder.ReadFor(500), testing::IsSupersetOf({"down 57", "down 44"}));
    OtherProgram menu;
    menu.GrabKeyboard();
    desktop.RunCommand("xdotool keyup d");
    EXPECT_THAT(recorder.ReadFor(1000), testing::ElementsAre("up 44")) << "w is still pressed";
    desktop.RunCommand("yes 'keyup w sleep 0.06 keydown w sleep 0.06' | head | xdotool - >/dev/null 2>&1 &");
    EXPECT_THAT(recorder.ReadFor(1500), testing::IsEmpty()) << "w is only released for moments";

    constexpr u32 keyE = 26;
    menu.SendPress(keyE);
    EXPECT_THAT(recorder.ReadFor(1000), testing::ElementsAre("down 45", "char 65")) << "a program keeps e pressed";
}

// The input method receives the press of Shift, and then sends the program only the key that was pressed with it.
TEST(HostInput, ReleasesShiftAfterAKeyFromAnInputMethod) {
    HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    recorder.ReadFor(300);
    OtherProgram inputMethod;
    inputMethod.GrabKeyboard();
    desktop.RunCommand("xdotool keydown shift");
    recorder.ReadFor(300);                              // some versions of SDL report the layout with the first key
    constexpr u32 keyEnd = 115, shift = 2;
    inputMethod.SendPress(keyEnd, ShiftMask);
    EXPECT_THAT(recorder.ReadFor(300), testing::ElementsAre("down 10", "down 80000023", "up 10"));
    EXPECT_FALSE(OsInputIsShiftDown(shift)) << "follows the messages, although the server has Shift pressed";
}
