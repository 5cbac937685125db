#include "Host/HostInput.h"
#include "Tests/ClientProcess.h"
#include "Tests/Host/TestDesk.h"

#include <gmock/gmock.h>

#include <cstdio>
#include <cstdlib>

namespace {

// What a command prints
std::string Ask(const std::string& command) {
    std::string answer;
    if (FILE* pipe = popen((command + " 2>&1").c_str(), "r")) {
        char part[256];
        while (fgets(part, sizeof part, pipe))
            answer += part;
        pclose(pipe);
    }
    return answer;
}

// An X server of the test's own, without a window manager. The processes started after it draw there.
class Desktop {
public:
    Desktop() {
        int ends[2];
        if (pipe(ends))
            return;
        m_pid = fork();
        if (!m_pid) {
            dup2(open("/dev/null", O_WRONLY), STDERR_FILENO);
            const std::string number = std::to_string(ends[1]);
            execlp("Xvfb", "Xvfb", "-displayfd", number.c_str(), "-noreset", "-screen", "0", "1024x768x24", nullptr);
            _exit(99);
        }
        close(ends[1]);
        char display[16] = ":";
        for (char* at = display + 1; at < std::end(display) - 1 && read(ends[0], at, 1) == 1 && *at != '\n'; ++at)
            at[1] = 0;
        close(ends[0]);
        *strchrnul(display, '\n') = 0;
        setenv("DISPLAY", display, 1);
        setenv("SDL_VIDEODRIVER", "x11", 1);
        unsetenv("HOST_BATCH");
    }
    ~Desktop() {
        kill(m_pid, SIGTERM);
        waitpid(m_pid, nullptr, 0);
        unsetenv("DISPLAY");
        setenv("SDL_VIDEODRIVER", "offscreen", 1);
        setenv("HOST_BATCH", "1", 1);
    }

private:
    pid_t m_pid = 0;
};

// How many pixels in a part of the screen differ from a kept picture by more than 8 %, which is what shines through a
// dialog. Waits until it is none, a minute at most; the last picture stays beside the test program, to look at and,
// when the change is meant, to be kept instead. The part is given as "width x height + left + top".
u32 Differences(const std::string& name, const std::string& part) {
    const std::filesystem::path build = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const std::string kept = build.parent_path().string() + "/Tests/Ui/" + name + ".png";
    const std::string folder = build.string() + "/pictures/";
    std::filesystem::create_directories(folder);
    const std::string seen = folder + "client-" + name + ".png";
    u32 different = ~0u;
    for (int tries = 0; tries < 100 && different; ++tries) {
        Ask("import -window root -crop " + part + " +repage " + seen);
        const std::string answer = Ask("compare -metric AE -fuzz 8% " + seen + " " + kept + " null:");
        different = answer.empty() || answer[0] < '0' || answer[0] > '9' ? ~0u
                                                                         : u32(std::strtod(answer.c_str(), nullptr));
        if (different)
            HostSleep(200);
    }
    return different;
}

}  // namespace

TEST(ClientWindow, LogsInWithWhatThePlayerTypes) {
    Desktop desktop;
    Ask("xdotool mousemove 10 10");
    ClientProcess client({"-windowed", "-nosound"});
    EXPECT_EQ(Differences("Login", "408x436+526+176"), 0u);
    Ask("xdotool mousemove 750 232 click 1");
    Ask("xdotool type player@practice");
    Ask("xdotool key Tab");
    Ask("xdotool type secret77");
    Ask("xdotool key Return");
    EXPECT_TRUE(client.ServersSay("\"Ada Practice\""));
    Ask("xdotool mousemove 10 10");
    EXPECT_EQ(Differences("Characters", "383x48+321+708"), 0u);
    client.Signal(SIGTERM);
    EXPECT_EQ(client.Wait(), 0) << client.folder.Read("output");
}

TEST(ClientWindow, PasswordsTakeTheKeysOfEveryKeyboard) {
    Desktop desktop;
    Ask("setxkbmap fr");
    TestDesk desk("x11");
    desk.Open();                                    // without an input method, as for a password
    auto typed = [&](const std::string& keys) {
        Ask("xdotool key " + keys);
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
    Desktop desktop;
    TestDesk desk("x11");
    HostWindow* window = desk.Open();
    desk.ReadFor(300);
    ASSERT_TRUE(HostWindowSetFullScreen(window, 1024, 768));
    HostPointerClip(window);
    desk.ReadFor(300);
    EXPECT_THAT(Ask("xdotool search --name '^Test$' getwindowgeometry"), testing::HasSubstr("1024x768"));

    Ask("xdotool mousemove 300 200");
    desk.ReadFor(100);
    ASSERT_TRUE(HostPointerBeginRelative());
    for (u32 i = 0; i < 10; ++i) {
        Ask("xdotool mousemove_relative 20 5");
        desk.Read();
    }
    HostPointerEndRelative();
    desk.ReadFor(100);
    EXPECT_THAT(Ask("xdotool getmouselocation"), testing::HasSubstr("x:300 y:200"));
}
