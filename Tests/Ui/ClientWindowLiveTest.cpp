#include "Host/HostInput.h"
#include "Tests/ClientProcess.h"
#include "Tests/Host/HostTestDesktop.h"
#include "Tests/Host/TestDesk.h"

#include <gmock/gmock.h>

#include <cstdlib>

namespace {

// Whether a part of the screen looks like a kept picture: no pixel differs by more than 8 %, which is what shines through
// a dialog. Waits for it, a minute at most; the last picture of the whole screen stays beside the test program, to look
// at and, when the change is meant, to keep that part of it instead, given as "width x height + left + top".
testing::AssertionResult Shows(const HostTestDesktop& desktop, const std::string& name, const std::string& part) {
    const std::filesystem::path build = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const std::string kept = build.parent_path().string() + "/Tests/Ui/" + name + ".png";
    const std::string folder = build.string() + "/pictures/";
    std::filesystem::create_directories(folder);
    const std::string seen = folder + testing::UnitTest::GetInstance()->current_test_info()->name() + name + ".png";
    std::string different;
    for (int tries = 0; tries < 100 && different != "0"; ++tries) {
        if (tries)
            HostSleep(200);
        desktop.Ask("import -window root " + seen);
        different = desktop.Ask("compare -metric AE -fuzz 8% '" + seen + "[" + part + "]' " + kept + " null:");
        different = different.substr(0, different.find(' '));         // newer versions tell the proportion, too
    }
    if (different == "0")
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "The screen doesn't show " << kept << ", but what " << seen
                                       << " holds. Pixels that differ: " << different;
}

// Starts the game as a new player does, whose first look at it fills the screen, and logs in.
void PlayOn(HostTestSystem system, std::vector<std::string> options = {}) {
    const HostTestDesktop desktop(system);
    unsetenv("SDL_VIDEODRIVER");                    // the client finds out where it is
    desktop.Ask("xdotool mousemove 10 10");
    ClientProcess client(std::move(options), {ClientProcess::ByScript});
    ASSERT_TRUE(Shows(desktop, "Login", "408x436+526+176")) << client.folder.Read("output");
    desktop.Ask("xdotool mousemove 750 232 click 1");
    desktop.Ask("xdotool type player@practice");
    desktop.Ask("xdotool key Tab");
    desktop.Ask("xdotool type secret77");
    desktop.Ask("xdotool key Return");
    EXPECT_TRUE(client.ServersSay("\"Ada Practice\""));
    desktop.Ask("xdotool mousemove 10 10");
    EXPECT_TRUE(Shows(desktop, "Characters", "383x48+321+708"));
    client.Signal(SIGTERM);
    EXPECT_EQ(client.Wait(), 0) << client.folder.Read("output");
}

}  // namespace

TEST(ClientWindow, IsSeenUnderX11) {
    PlayOn(HostTestSystem::X11);
}

TEST(ClientWindow, IsSeenUnderWayland) {
    PlayOn(HostTestSystem::Wayland);
}

TEST(ClientWindow, LogsInWithWhatThePlayerTypes) {
    PlayOn(HostTestSystem::X11, {"-windowed"});
}

TEST(ClientWindow, PasswordsTakeTheKeysOfEveryKeyboard) {
    HostTestDesktop desktop(HostTestSystem::X11);
    desktop.Ask("setxkbmap fr");
    TestDesk desk("x11");
    desk.Open();                                    // without an input method, as for a password
    auto typed = [&](const std::string& keys) {
        desktop.Ask("xdotool key " + keys);
        for (int tries = 0; tries < 1000; ++tries)
            for (const std::string& line : desk.ReadFor(10))
                if (line.starts_with("char"))
                    return line;
        return std::string("nothing");
    };
    EXPECT_EQ(typed("94"), "char 3c");              // beside the left Shift
    EXPECT_EQ(typed("66 key 11"), "char c9");       // the 2 with Caps Lock
}

TEST(ClientWindow, FullScreenHoldsThePointerAndGivesItBack) {
    HostTestDesktop desktop(HostTestSystem::X11);
    TestDesk desk("x11");
    HostWindow* window = desk.Open();
    desk.ReadFor(300);
    ASSERT_TRUE(HostWindowSetFullScreen(window, 1024, 768));
    HostPointerClip(window);
    desk.ReadFor(300);
    EXPECT_THAT(desktop.Ask("xdotool search --name '^Test$' getwindowgeometry"), testing::HasSubstr("1024x768"));

    desktop.Ask("xdotool mousemove 300 200");
    desk.ReadFor(100);
    ASSERT_TRUE(HostPointerBeginRelative());
    for (u32 i = 0; i < 10; ++i) {
        desktop.Ask("xdotool mousemove_relative 20 5");
        desk.Read();
    }
    HostPointerEndRelative();
    desk.ReadFor(100);
    EXPECT_THAT(desktop.Ask("xdotool getmouselocation"), testing::HasSubstr("x:300 y:200"));
}
