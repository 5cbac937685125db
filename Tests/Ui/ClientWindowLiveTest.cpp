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

// Where the login and one's characters stand on the screen, as "width x height + left + top".
constexpr const char *LOGIN = "408x436+526+168", *CHARACTERS = "383x48+321+710";

// The game as it starts for a new player on this machine, whose first look at it fills the screen.
class Game {
public:
    explicit Game(HostTestSystem system, std::vector<std::string> options = {}) {
        desktop.emplace(system);
        unsetenv("SDL_VIDEODRIVER");                // the client finds out where it is
        desktop->RunCommand("xdotool mousemove 10 10");
        client.emplace(std::move(options), ClientProcess::Setup{ClientProcess::ByScript});
    }

    // Whether a part of the screen becomes like a kept picture within three minutes. No pixel may differ by more than
    // 8 %, which is what shines through a dialog. The last picture of the whole screen stays beside the test program, to
    // look at and, when the change is meant, to keep that part of it instead.
    testing::AssertionResult Shows(const std::string& name, const char* part) const {
        const std::filesystem::path build = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        const std::string folder = build.string() + "/pictures/";
        const std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
        const std::string seen = folder + test + "-" + name + ".png";
        std::filesystem::create_directories(folder);
        const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(3);
        std::string answer;                         // how many pixels differ; newer versions tell the proportion, too
        while (answer != "0" && !answer.starts_with("0 ")) {
            if (std::chrono::steady_clock::now() > end)
                return testing::AssertionFailure() << "The screen shows no \"" << name << "\" but " << seen
                                                   << ". Pixels that differ: " << answer << "\n"
                                                   << client->folder.Read("output");
            HostSleep(200);
            answer = desktop->RunCommand("import -window root \"" + seen + "\"; compare -metric AE -fuzz 8% \"" + seen +
                                         "[" + part + "]\" \"" + build.parent_path().string() + "/Tests/Ui/" + name +
                                         ".png\" null:");
        }
        return testing::AssertionSuccess();
    }

    void LogsIn() const {
        ASSERT_TRUE(Shows("Login", LOGIN));
        for (const char* action : {"mousemove 750 228 click 1", "type player@practice", "key Tab", "type secret77",
                                   "key Return", "mousemove 10 10"})
            desktop->RunCommand(std::string("xdotool ") + action);
        EXPECT_TRUE(client->WaitForServerLog("\"Ada Practice\""));
        EXPECT_TRUE(Shows("Characters", CHARACTERS));
    }

    std::optional<HostTestDesktop> desktop;
    std::optional<ClientProcess> client;
};

}  // namespace

TEST(ClientWindow, IsSeenUnderX11) {
    Game game(HostTestSystem::X11);
    game.LogsIn();
    EXPECT_THAT(game.desktop->RunCommand("'" + game.client->folder.native + "/play'"),
                testing::HasSubstr("running already"));
    game.client->Signal(SIGTERM);
    EXPECT_EQ(game.client->Wait(), 0) << game.client->folder.Read("output");
}

TEST(ClientWindow, IsSeenUnderWayland) {
    Game game(HostTestSystem::Wayland);
    game.LogsIn();
    game.desktop.reset();
    EXPECT_EQ(game.client->Wait(), 1) << "the player has logged out";
    EXPECT_THAT(game.client->folder.Read("output"), testing::EndsWith("desktop has ended.\n"));
}

TEST(ClientWindow, LogsInWithoutAnyContentAtFirst) {
    Game game(HostTestSystem::X11, {"-windowed", "-fresh"});
    game.LogsIn();
}

TEST(ClientWindow, PasswordsTakeTheKeysOfEveryKeyboard) {
    HostTestDesktop desktop(HostTestSystem::X11);
    desktop.RunCommand("setxkbmap fr");
    WindowRecorder recorder("x11");
    recorder.Open();                                // without an input method, as for a password
    auto typed = [&](const std::string& keys) {
        desktop.RunCommand("xdotool key " + keys);
        for (int tries = 0; tries < 1000; ++tries)
            for (const std::string& line : recorder.ReadFor(10))
                if (line.starts_with("char"))
                    return line;
        return std::string("nothing");
    };
    EXPECT_EQ(typed("94"), "char 3c");              // beside the left Shift
    EXPECT_EQ(typed("108+19"), "char 40");          // the 0 with AltGr: every account has an @
    EXPECT_EQ(typed("66 key 11"), "char c9");       // the 2 with Caps Lock
    desktop.RunCommand("xdotool key 66; setxkbmap es");
    EXPECT_EQ(typed("shift+34 key 65"), "char 5e"); // a dead key with Shift, then the space bar
    desktop.RunCommand("setxkbmap br");
    EXPECT_EQ(typed("129"), "char 2e");             // the point of Brazilian number blocks, which have a comma, too
    desktop.RunCommand("setxkbmap us colemak");
    EXPECT_EQ(typed("66"), "char 8");               // Backspace instead
    desktop.RunCommand("setxkbmap de neo");
    EXPECT_EQ(typed("bracketleft"), "char 5b");     // and here the key for third characters
}

TEST(ClientWindow, EachOfTheKeyboardsLayoutsTypesAllItsCharacters) {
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
        EXPECT_EQ(HostKeyToChar('Y'), 'Z') << "as shortcuts and the names of keys have it";
        desktop.Press({leftAlt, q}, 2);
        EXPECT_THAT(recorder.ReadFor(300), testing::Contains("syschar 71")) << "dialogs have Latin letters underlined";
        desktop.Press({rightAlt, q}, 0);
        EXPECT_THAT(recorder.ReadFor(300), testing::Contains("syschar 71"));
    }
}

TEST(ClientWindow, AKeyIsWhatTheKeyboardsOptionsMakeOfIt) {
    HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    constexpr u32 shift = 50, capsLock = 66, c = 54, super = 133, space = 65;
    const auto takes = [&](const std::string& layout) {
        desktop.RunCommand("setxkbmap -option " + layout);
        recorder.ReadFor(300);
        desktop.Press({shift});                     // some versions of SDL tell the change with the next key
        recorder.ReadFor(300);
    };
    takes("-option ctrl:nocaps -option grp:win_space_toggle us,ru");
    desktop.Press({capsLock, c});
    EXPECT_THAT(recorder.ReadFor(300), testing::ElementsAre("down 11", "down 43", "up 11", "up 43"));
    desktop.Press({super, space});
    EXPECT_THAT(recorder.ReadFor(300), testing::Not(testing::Contains("down 20"))) << "it takes the other layout";
    takes("-option caps:swapescape us");
    constexpr u32 escape = 9;
    desktop.Press({escape});
    EXPECT_THAT(recorder.ReadFor(300), testing::ElementsAre("down 14", "up 14"));
    desktop.Press({capsLock});
    EXPECT_THAT(recorder.ReadFor(300), testing::ElementsAre("down 1b", "char 1b", "up 1b"));
}

TEST(ClientWindow, NumberKeysAreCalledByTheirDigits) {
    HostTestDesktop desktop(HostTestSystem::X11, 1, "fr");
    WindowRecorder recorder("x11");
    recorder.Open();
    EXPECT_EQ(HostKeyToChar('1'), '&');
    EXPECT_EQ(ConstKeyGetName('1'), std::u16string(TextEncodePlain(u"1")));
}

TEST(ClientWindow, AModifierThatSticksHoldsForTheNextKey) {
    for (const HostTestSystem system : {HostTestSystem::X11, HostTestSystem::Wayland}) {
        HostTestDesktop desktop(system);
        WindowRecorder recorder(system == HostTestSystem::X11 ? "x11" : "wayland");
        HostWindow* window = recorder.Open();
        const std::vector<u8> black(320 * 240 * 3);
        HostWindowPaint(window, black.data(), 320, 240);        // Wayland shows no window without a picture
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

TEST(ClientWindow, ADeadKeyIsAKeyUnderWaylandToo) {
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
        << "held, it types nothing";
}

TEST(ClientWindow, FullScreenHoldsThePointerAndGivesItBack) {
    HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    HostWindow* window = recorder.Open();
    recorder.ReadFor(300);
    HostWindowSetFullScreen(window, 1024, 768);
    HostPointerClip(window);
    recorder.ReadFor(300);
    EXPECT_THAT(desktop.RunCommand("xdotool search --name '^Test$' getwindowgeometry"), testing::HasSubstr("1024x768"));

    // A slow program sees the press late, and the pointer has gone on.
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

    // Who plays from another machine may have a mouse that tells places. SDL takes them for ways, as here.
    ASSERT_TRUE(HostPointerBeginRelative());
    desktop.RunCommand("xdotool mousemove_relative 310 200 mousemove_relative 330 195");
    EXPECT_THAT(recorder.ReadFor(300), testing::ElementsAre("mouse 30,-5 /8"));
    HostPointerEndRelative();
}

TEST(ClientWindow, AKeyIsHeardBehindManyMovesOfTheMouse) {
    HostTestDesktop desktop(HostTestSystem::X11);
    WindowRecorder recorder("x11");
    recorder.Open();
    recorder.ReadFor(300);
    desktop.RunCommand("(yes 'mousemove 100 100\nmousemove 110 100' | head -40000; echo key a) | xdotool -");
    EXPECT_THAT(recorder.ReadFor(500), testing::Contains("char 61"));
}
