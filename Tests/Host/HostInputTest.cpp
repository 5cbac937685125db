#include "Base/Platform/OsInput.h"
#include "Tests/Host/HostTestDesktop.h"
#include "Tests/Host/WindowRecorder.h"

#include <gmock/gmock.h>

#include <X11/Xlib.h>
#undef FocusIn
#undef FocusOut

#include <dlfcn.h>

namespace {

// Another program of the desktop, which has the X server's own means.
class Neighbour {
public:
    Neighbour() : m_display(Find<decltype(XOpenDisplay)>("XOpenDisplay")(nullptr)) {}
    ~Neighbour() { Find<decltype(XCloseDisplay)>("XCloseDisplay")(m_display); }

    // From all programs, as desktops do for their menus.
    void TakeKeyboard() {
        const auto take = Find<decltype(XGrabKeyboard)>("XGrabKeyboard");
        EXPECT_EQ(take(m_display, DefaultRootWindow(m_display), False, GrabModeAsync, GrabModeAsync, CurrentTime),
                  GrabSuccess);
    }

    // Tells the focused window of a press that the server doesn't know.
    void SendPress(u32 serverKey, u32 modifiers = 0) {
        XEvent event = {};
        int ignored = 0;
        event.xkey = {.type = KeyPress, .root = DefaultRootWindow(m_display), .state = modifiers, .keycode = serverKey,
                      .same_screen = True};
        Find<decltype(XGetInputFocus)>("XGetInputFocus")(m_display, &event.xkey.window, &ignored);
        Find<decltype(XSendEvent)>("XSendEvent")(m_display, event.xkey.window, True, KeyPressMask, &event);
        Find<decltype(XSync)>("XSync")(m_display, False);
    }

private:
    template <typename Function>
    static Function* Find(const char* name) {
        return reinterpret_cast<Function*>(dlsym(dlopen("libX11.so.6", RTLD_NOW), name));
    }

    Display* m_display;
};

}  // namespace

TEST(HostInput, AKeyIsUpThatWasLetGoInADesktopsMenu) {
    HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    recorder.ReadFor(300);
    desktop.RunCommand("xdotool keydown w keydown d");
    EXPECT_THAT(recorder.ReadFor(500), testing::IsSupersetOf({"down 57", "down 44"}));
    Neighbour menu;
    menu.TakeKeyboard();
    desktop.RunCommand("xdotool keyup d");
    EXPECT_THAT(recorder.ReadFor(1000), testing::ElementsAre("up 44")) << "the other one is held";
    desktop.RunCommand("yes 'keyup w sleep 0.06 keydown w sleep 0.06' | head | xdotool - >/dev/null 2>&1 &");
    EXPECT_THAT(recorder.ReadFor(1500), testing::IsEmpty()) << "it is up for moments";

    constexpr u32 e = 26;
    menu.SendPress(e);
    EXPECT_THAT(recorder.ReadFor(1000), testing::ElementsAre("down 45", "char 65")) << "a program holds it";
}

TEST(HostInput, ShiftIsUpAgainThoughAnInputMethodKeptItsPress) {
    HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    recorder.ReadFor(300);
    Neighbour method;
    method.TakeKeyboard();
    desktop.RunCommand("xdotool keydown shift");
    recorder.ReadFor(300);                              // some versions of SDL tell the layout with the first key
    constexpr u32 end = 115, shift = 2;
    method.SendPress(end, ShiftMask);
    EXPECT_THAT(recorder.ReadFor(300), testing::ElementsAre("down 10", "down 80000023", "up 10"));
    EXPECT_FALSE(OsInputIsShiftDown(shift)) << "so that the last message counts";
}
