#include "Engine/Text/Text.h"
#include "Game/Const/ConstKey.h"
#include "Host/HostIme.h"
#include "Host/HostInput.h"
#include "Tests/ClientProcess.h"
#include "Tests/Host/HostTestDesktop.h"
#include "Tests/Host/WindowRecorder.h"

#include <gmock/gmock.h>

#include <chrono>
#include <cstdlib>
#include <optional>

namespace {

// Positions of the login and of the character cards on the screen, as "width x height + left + top"
constexpr const char *LOGIN = "408x436+526+168", *CHARACTERS = "383x48+321+710";

// The game as a new player starts it, on a desktop of its own. It fills the screen.
class Game {
public:
    explicit Game(HostTestSystem system, std::vector<std::string> options = {}) {
        desktop.emplace(system);
        unsetenv("SDL_VIDEODRIVER");                // the client detects the desktop itself
        desktop->RunCommand("xdotool mousemove 10 10");
        client.emplace(std::move(options), ClientProcess::Setup{ClientProcess::ByScript});
    }

    // Waits up to three minutes until a part of the screen matches the image Tests/Ui/NAME.png. Pixels may differ by
    // 8 %, because dialogs are slightly transparent. If it never matches, the last screenshot is kept in "pictures",
    // next to the test program. After an intended change, replace the image with that part of the screenshot.
    testing::AssertionResult WaitForImage(const std::string& name, const char* part) const {
        const std::filesystem::path buildFolder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        const std::string screenshotFolder = buildFolder.string() + "/pictures/";
        const std::string testName = testing::UnitTest::GetInstance()->current_test_info()->name();
        const std::string screenshot = screenshotFolder + testName + "-" + name + ".png";
        std::filesystem::create_directories(screenshotFolder);
        const std::string expected = buildFolder.parent_path().string() + "/Tests/Ui/" + name + ".png";
        const auto endTime = std::chrono::steady_clock::now() + std::chrono::minutes(3);
        std::string differentPixels;                // their number; newer versions of `compare` add the fraction
        while (differentPixels != "0" && !differentPixels.starts_with("0 ")) {
            if (std::chrono::steady_clock::now() > endTime)
                return testing::AssertionFailure() << screenshot << " doesn't match Tests/Ui/" << name
                                                   << ".png. Different pixels: " << differentPixels << "\n"
                                                   << client->folder.Read("output");
            HostSleep(200);
            differentPixels =
                desktop->RunCommand("import -window root \"" + screenshot + "\"; compare -metric AE -fuzz 8% \"" +
                                    screenshot + "[" + part + "]\" \"" + expected + "\" null:");
        }
        std::filesystem::remove(screenshot);
        return testing::AssertionSuccess();
    }

    void LogIn() const {
        ASSERT_TRUE(WaitForImage("Login", LOGIN));
        for (const char* action : {"mousemove 750 228 click 1", "type player@practice", "key Tab", "type secret77",
                                   "key Return", "mousemove 10 10"})
            desktop->RunCommand(std::string("xdotool ") + action);
        EXPECT_TRUE(client->WaitForServerLog("\"Ada Practice\""));
        EXPECT_TRUE(WaitForImage("Characters", CHARACTERS));
    }

    std::optional<HostTestDesktop> desktop;
    std::optional<ClientProcess> client;
};

}  // namespace

TEST(ClientWindow, OpensAndLogsInUnderX11) {
    Game game(HostTestSystem::X11);
    game.LogIn();
    EXPECT_THAT(game.desktop->RunCommand("'" + game.client->folder.native + "/play'"),
                testing::HasSubstr("running already"));
    game.client->Signal(SIGTERM);
    EXPECT_EQ(game.client->Wait(), 0) << game.client->folder.Read("output");
}

TEST(ClientWindow, OpensAndLogsInUnderWayland) {
    Game game(HostTestSystem::Wayland);
    game.LogIn();
    game.desktop.reset();
    EXPECT_EQ(game.client->Wait(), 1) << "the end of the desktop should be an error";
    EXPECT_THAT(game.client->folder.Read("output"), testing::EndsWith("desktop has ended.\n"));
}

TEST(ClientWindow, LogsInWithEmptyArchive) {
    Game game(HostTestSystem::X11, {"-windowed", "-fresh"});
    game.LogIn();
}

TEST(ClientWindow, PasswordsAcceptCharactersOfEveryKeyboardLayout) {
    HostTestDesktop desktop(HostTestSystem::X11);
    desktop.RunCommand("setxkbmap fr");
    WindowRecorder recorder("x11");
    recorder.Open();                                // without an input method, as in password fields
    auto typeKeys = [&](const std::string& keys) {
        desktop.RunCommand("xdotool key " + keys);
        for (int tries = 0; tries < 1000; ++tries)
            for (const std::string& line : recorder.ReadFor(10))
                if (line.starts_with("char"))
                    return line;
        return std::string("nothing");
    };
    EXPECT_EQ(typeKeys("94"), "char 3c");           // < next to the left Shift key
    EXPECT_EQ(typeKeys("108+19"), "char 40");       // @ on the 0 key with AltGr; every account name has one
    EXPECT_EQ(typeKeys("66 key 11"), "char c9");    // É on the 2 key with Caps Lock
    desktop.RunCommand("xdotool key 66; setxkbmap es");
    EXPECT_EQ(typeKeys("shift+34 key 65"), "char 5e");    // ^: a dead key with Shift, then the space bar
    desktop.RunCommand("setxkbmap br");
    EXPECT_EQ(typeKeys("129"), "char 2e");          // the point on Brazilian number pads, which also have a comma
    desktop.RunCommand("setxkbmap us colemak");
    EXPECT_EQ(typeKeys("66"), "char 8");            // this layout has Backspace in place of Caps Lock
    desktop.RunCommand("setxkbmap de neo");
    EXPECT_EQ(typeKeys("bracketleft"), "char 5b");  // here, Caps Lock selects the third character of a key
}

TEST(ClientWindow, EveryKeyboardLayoutTypesItsCharacters) {
    HostTestDesktop desktop(HostTestSystem::X11);
    desktop.RunCommand("setxkbmap us,de,ru");
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    constexpr u32 rightAlt = 108, leftAlt = 64, q = 24;
    for (const bool hasInputMethod : {false, true}) {
        HostImeEnable(window, hasInputMethod);
        recorder.ReadFor(300);
        desktop.Press({rightAlt, q}, 1);
        EXPECT_THAT(recorder.ReadFor(300), testing::Contains("char 40"));
        EXPECT_EQ(HostKeyToChar('Y'), 'Z') << "shortcuts and key names should use the German layout";
        desktop.Press({leftAlt, q}, 2);
        EXPECT_THAT(recorder.ReadFor(300), testing::Contains("syschar 71")) << "shortcuts of dialogs are Latin letters";
        desktop.Press({rightAlt, q}, 0);
        EXPECT_THAT(recorder.ReadFor(300), testing::Contains("syschar 71"));
    }
}

TEST(ClientWindow, RespectsKeyboardOptions) {
    HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    constexpr u32 shift = 50, capsLock = 66, c = 54, super = 133, space = 65;
    const auto setOptions = [&](const std::string& layout) {
        desktop.RunCommand("setxkbmap -option " + layout);
        recorder.ReadFor(300);
        desktop.Press({shift});                     // some versions of SDL only report the change with the next key
        recorder.ReadFor(300);
    };
    setOptions("-option ctrl:nocaps -option grp:win_space_toggle us,ru");
    desktop.Press({capsLock, c});
    EXPECT_THAT(recorder.ReadFor(300), testing::ElementsAre("down 11", "down 43", "up 11", "up 43"));
    desktop.Press({super, space});
    EXPECT_THAT(recorder.ReadFor(300), testing::Not(testing::Contains("down 20"))) << "these keys change the layout";
    setOptions("-option caps:swapescape us");
    constexpr u32 escape = 9;
    desktop.Press({escape});
    EXPECT_THAT(recorder.ReadFor(300), testing::ElementsAre("down 14", "up 14"));
    desktop.Press({capsLock});
    EXPECT_THAT(recorder.ReadFor(300), testing::ElementsAre("down 1b", "char 1b", "up 1b"));
}

TEST(ClientWindow, NumberKeysAreNamedAfterDigits) {
    HostTestDesktop desktop(HostTestSystem::X11, 1, "fr");
    WindowRecorder recorder("x11");
    recorder.Open();
    EXPECT_EQ(HostKeyToChar('1'), '&');
    EXPECT_EQ(ConstKeyGetName('1'), std::u16string(TextEncodePlain(u"1")));
}

TEST(ClientWindow, StickyModifierAppliesToNextKey) {
    for (const HostTestSystem system : {HostTestSystem::X11, HostTestSystem::Wayland}) {
        HostTestDesktop desktop(system);
        WindowRecorder recorder(system == HostTestSystem::X11 ? "x11" : "wayland");
        HostWindow* window = recorder.Open();
        const std::vector<u8> black(320 * 240 * 3);
        HostWindowPaint(window, black.data(), 320, 240);        // Wayland shows no window without an image
        recorder.ReadFor(500);
        constexpr u32 ctrl = 37, v = 55;
        desktop.Press({ctrl}, 0, true);
        recorder.ReadFor(300);
        desktop.Press({v}, 0, true);
        EXPECT_THAT(recorder.ReadFor(300), testing::ElementsAre("down 11", "down 56", "up 11", "up 56"));
        desktop.Press({v}, 0, true);
        EXPECT_THAT(recorder.ReadFor(300), testing::ElementsAre("down 56", "char 76", "up 56"));
    }
}

TEST(ClientWindow, DeadKeysAreReportedUnderWayland) {
    HostTestDesktop desktop(HostTestSystem::Wayland, 1, "de");
    WindowRecorder recorder("wayland");
    HostWindow* window = recorder.Open();
    const std::vector<u8> black(320 * 240 * 3);
    HostWindowPaint(window, black.data(), 320, 240);
    HostImeEnable(window, true);
    recorder.ReadFor(500);
    constexpr u32 circumflex = 49, e = 26;
    desktop.Press({circumflex});
    const std::vector<std::string> lines = recorder.ReadFor(300);
    EXPECT_THAT(lines, testing::Contains("down c0"));
    EXPECT_THAT(lines, testing::Contains("up c0"));
    desktop.Press({e});
    EXPECT_THAT(recorder.ReadFor(300), testing::Contains("char ea"));
    desktop.RunCommand("xdotool keydown 49 sleep 1 keyup 49");
    EXPECT_THAT(recorder.ReadFor(300), testing::Not(testing::Contains(testing::StartsWith("char"))))
        << "a dead key that is held types nothing";
}

TEST(ClientWindow, LeavingRelativeMouseModeRestoresPointerPosition) {
    HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    recorder.ReadFor(300);
    HostWindowSetFullScreen(window, 1024, 768);
    HostPointerClip(window);
    recorder.ReadFor(300);
    EXPECT_THAT(desktop.RunCommand("xdotool search --name '^Test$' getwindowgeometry"), testing::HasSubstr("1024x768"));

    // A slow program handles the mouse button late, when the pointer has already moved on.
    desktop.RunCommand("xdotool mousemove 300 200 mousedown 3 mousemove 360 210");
    recorder.ReadFor(100);
    ASSERT_TRUE(HostPointerBeginRelative());
    for (u32 i = 0; i < 10; ++i) {
        desktop.RunCommand("xdotool mousemove_relative 20 5");
        recorder.Read();
    }
    HostPointerEndRelative();
    recorder.ReadFor(100);
    EXPECT_THAT(desktop.RunCommand("xdotool getmouselocation"), testing::HasSubstr("x:300 y:200"));

    // Remote desktops can have a mouse that reports absolute positions. SDL treats them as relative motion, as here.
    ASSERT_TRUE(HostPointerBeginRelative());
    desktop.RunCommand("xdotool mousemove_relative 310 200 mousemove_relative 330 195");
    EXPECT_THAT(recorder.ReadFor(300), testing::ElementsAre("mouse 30,-5 /8"));
    HostPointerEndRelative();
}

TEST(ClientWindow, KeyIsReceivedAfterManyMouseMoves) {
    HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    recorder.ReadFor(300);
    desktop.RunCommand("(yes 'mousemove 100 100\nmousemove 110 100' | head -40000; echo key a) | xdotool -");
    EXPECT_THAT(recorder.ReadFor(500), testing::Contains("char 61"));
}
