#include "Tests/Host/HostTestDesktop.h"

#include <gtest/gtest.h>

#include <X11/XKBlib.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

// It ends with the test, also when that is killed. What it says goes to the file.
pid_t Start(const std::vector<std::string>& command, const std::string& output) {
    std::vector<char*> arguments;
    for (const std::string& argument : command)
        arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);
    const pid_t process = fork();
    if (process)
        return process;
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    dup2(open(output.c_str(), O_CREAT | O_WRONLY | O_APPEND, 0600), STDERR_FILENO);
    execvp(arguments[0], arguments.data());
    _exit(99);
}

void End(pid_t process) {
    if (process <= 0)
        return;
    kill(process, SIGTERM);
    waitpid(process, nullptr, 0);
}

bool s_wasWayland = false;

}  // namespace

// The leak sanitizer asks. SDL loses its list of monitors each time that it leaves Wayland.
extern "C" int __lsan_is_turned_off();
extern "C" int __lsan_is_turned_off() { return s_wasWayland; }

HostTestDesktop::HostTestDesktop(HostTestSystem system, int scale, const std::string& keyboard) {
    char folder[] = "/tmp/tv-desktop-XXXXXX";
    m_folder = mkdtemp(folder);
    // The server takes a number that is free and tells it when it is ready.
    int ends[2] = {};
    if (pipe(ends) != 0)
        return;
    const std::string log = m_folder + "/log";
    m_server = Start({"Xvfb", "-displayfd", std::to_string(ends[1]), "-noreset", "-nolisten", "tcp", "-screen", "0",
                      system == HostTestSystem::X11 && scale == 2 ? "2048x1536x24" : "1024x768x24"},
                     log);
    close(ends[1]);
    m_screen = ":";
    for (char c; read(ends[0], &c, 1) == 1 && c != '\n';)
        m_screen += c;
    close(ends[0]);
    EXPECT_GT(m_screen.size(), 1u) << RunCommand("cat " + log);
    if (keyboard != "us")
        RunCommand("setxkbmap " + keyboard);
    Set("DISPLAY", m_screen.c_str());
    Set("WAYLAND_DISPLAY", nullptr);
    Set("HOST_BATCH", nullptr);
    Set("SDL_VIDEODRIVER", system == HostTestSystem::X11 ? "x11" : "wayland");
    Set("SDL_VIDEO_DRIVER", nullptr);    // SDL 3's name, under which a layer over it keeps what the other was
    if (system == HostTestSystem::X11)
        return;

    // Its back end without any display has no keyboard, which programs don't expect.
    const std::string socket = m_folder + "/wayland";
    m_weston = Start({"env", "XDG_RUNTIME_DIR=" + m_folder, "weston", "--no-config", "--backend=x11-backend.so",
                      "--use-pixman", "--idle-time=0", "--width=1024", "--height=768", "--scale=" + std::to_string(scale),
                      "--socket=wayland"},
                     log);
    for (int ms = 0; ms < 60'000 && m_weston && !std::filesystem::exists(socket); ++ms) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (waitpid(m_weston, nullptr, WNOHANG) != 0)
            m_weston = 0;
    }
    EXPECT_TRUE(std::filesystem::exists(socket)) << RunCommand("cat " + log);
    // It adds up moves, and may miss the first one. In the corner its pointer and the server's are in the same place.
    RunCommand("xdotool mousemove 1023 767 mousemove 0 0 mousemove 512 384");
    Set("DISPLAY", nullptr);
    Set("WAYLAND_DISPLAY", socket.c_str());
    // No window has a frame: newer versions of this desktop move one that had a frame by half of it on the full screen.
    Set("LIBDECOR_PLUGIN_DIR", m_folder.c_str());
    s_wasWayland = true;
    const char* sanitizer = std::getenv("ASAN_OPTIONS");            // of the programs that the test starts
    Set("ASAN_OPTIONS", (std::string(sanitizer ? sanitizer : "") + ":detect_leaks=0").c_str());
}

HostTestDesktop::~HostTestDesktop() {
    End(m_weston);
    End(m_server);
    for (const auto& [variable, value] : m_before)
        value ? setenv(variable.c_str(), value->c_str(), 1) : unsetenv(variable.c_str());
    std::error_code ignored;
    std::filesystem::remove_all(m_folder, ignored);
}

std::string HostTestDesktop::RunCommand(const std::string& command) const {
    std::string answer;
    if (FILE* pipe = popen(("export DISPLAY=" + m_screen + "; (" + command + ") 2>&1").c_str(), "r")) {
        char part[256];
        while (fgets(part, sizeof part, pipe))
            answer += part;
        pclose(pipe);
    }
    return answer;
}

void HostTestDesktop::Press(std::initializer_list<unsigned> keys, unsigned layout, bool isSticky) const {
    void* library = dlopen("libX11.so.6", RTLD_NOW);
    void* tester = dlopen("libXtst.so.6", RTLD_NOW);            // xdotool has it
    const auto open = reinterpret_cast<decltype(&XOpenDisplay)>(dlsym(library, "XOpenDisplay"));
    const auto lock = reinterpret_cast<decltype(&XkbLockGroup)>(dlsym(library, "XkbLockGroup"));
    const auto control =
        reinterpret_cast<decltype(&XkbChangeEnabledControls)>(dlsym(library, "XkbChangeEnabledControls"));
    const auto close = reinterpret_cast<decltype(&XCloseDisplay)>(dlsym(library, "XCloseDisplay"));
    const auto press =
        reinterpret_cast<int (*)(Display*, unsigned, Bool, unsigned long)>(dlsym(tester, "XTestFakeKeyEvent"));
    Display* display = open(m_screen.c_str());
    ASSERT_TRUE(display && press);
    lock(display, XkbUseCoreKbd, layout);
    control(display, XkbUseCoreKbd, XkbStickyKeysMask, isSticky ? XkbStickyKeysMask : 0);
    for (const unsigned key : keys)
        press(display, key, True, CurrentTime);
    for (const unsigned key : keys)
        press(display, key, False, CurrentTime);
    close(display);
}

void HostTestDesktop::Set(const char* variable, const char* valueOrNull) {
    const char* before = std::getenv(variable);
    m_before.try_emplace(variable, before ? std::optional<std::string>(before) : std::nullopt);
    valueOrNull ? setenv(variable, valueOrNull, 1) : unsetenv(variable);
}
