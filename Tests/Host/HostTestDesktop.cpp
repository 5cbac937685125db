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

// Starts a program that ends with the test, even if the test is killed. Appends the program's error output to the file.
pid_t StartProcess(const std::vector<std::string>& command, const std::string& logPath) {
    std::vector<char*> arguments;
    for (const std::string& argument : command)
        arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);
    const pid_t process = fork();
    if (process)
        return process;
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    dup2(open(logPath.c_str(), O_CREAT | O_WRONLY | O_APPEND, 0600), STDERR_FILENO);
    execvp(arguments[0], arguments.data());
    _exit(99);
}

void StopProcess(pid_t process) {
    if (process <= 0)
        return;
    kill(process, SIGTERM);
    waitpid(process, nullptr, 0);
}

bool s_hasUsedWayland = false;

}  // namespace

// The leak sanitizer calls this function. SDL leaks its list of monitors each time it disconnects from Wayland.
extern "C" int __lsan_is_turned_off();
extern "C" int __lsan_is_turned_off() { return s_hasUsedWayland; }

HostTestDesktop::HostTestDesktop(HostTestSystem system, int scale, const std::string& keyboard) {
    char folder[] = "/tmp/tv-desktop-XXXXXX";
    m_folder = mkdtemp(folder);
    // The server chooses a free display number and writes it to the pipe when it is ready.
    int readyPipe[2] = {};
    if (pipe(readyPipe) != 0)
        return;
    const std::string log = m_folder + "/log";
    const char* screen = system == HostTestSystem::X11 && scale == 2 ? "2048x1536x24" : "1024x768x24";
    m_serverProcess = StartProcess(
        {"Xvfb", "-displayfd", std::to_string(readyPipe[1]), "-noreset", "-nolisten", "tcp", "-screen", "0", screen},
        log);
    close(readyPipe[1]);
    m_display = ":";
    for (char digit; read(readyPipe[0], &digit, 1) == 1 && digit != '\n';)
        m_display += digit;
    close(readyPipe[0]);
    EXPECT_GT(m_display.size(), 1u) << RunCommand("cat " + log);
    if (keyboard != "us")
        RunCommand("setxkbmap " + keyboard);
    SetVariable("DISPLAY", m_display.c_str());
    SetVariable("WAYLAND_DISPLAY", nullptr);
    SetVariable("HOST_BATCH", nullptr);
    SetVariable("SDL_VIDEODRIVER", system == HostTestSystem::X11 ? "x11" : "wayland");
    // SDL 3's name for the same variable. If SDL 2 is a layer over SDL 3, this one may still have the previous value.
    SetVariable("SDL_VIDEO_DRIVER", nullptr);
    if (system == HostTestSystem::X11)
        return;

    // Weston runs as a window of the X server. Its headless back end has no keyboard, which programs don't expect.
    const std::string socket = m_folder + "/wayland";
    m_westonProcess = StartProcess(
        {"env", "XDG_RUNTIME_DIR=" + m_folder, "weston", "--no-config", "--backend=x11-backend.so", "--use-pixman",
         "--idle-time=0", "--width=1024", "--height=768", "--scale=" + std::to_string(scale), "--socket=wayland"},
        log);
    for (int ms = 0; ms < 60'000 && m_westonProcess && !std::filesystem::exists(socket); ++ms) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (waitpid(m_westonProcess, nullptr, WNOHANG) != 0)
            m_westonProcess = 0;
    }
    EXPECT_TRUE(std::filesystem::exists(socket)) << RunCommand("cat " + log);
    // Weston adds up the pointer's motion, and may miss the first move. Its pointer and the server's are at the same
    // position once both have reached the corner.
    RunCommand("xdotool mousemove 1023 767 mousemove 0 0 mousemove 512 384");
    SetVariable("DISPLAY", nullptr);
    SetVariable("WAYLAND_DISPLAY", socket.c_str());
    // Without plugins, libdecor draws no window frames. Newer versions of Weston shift a full-screen window that had a
    // frame by half of that frame.
    SetVariable("LIBDECOR_PLUGIN_DIR", m_folder.c_str());
    s_hasUsedWayland = true;
    const char* options = std::getenv("ASAN_OPTIONS");              // for the programs that the test starts
    SetVariable("ASAN_OPTIONS", (std::string(options ? options : "") + ":detect_leaks=0").c_str());
}

HostTestDesktop::~HostTestDesktop() {
    StopProcess(m_westonProcess);
    StopProcess(m_serverProcess);
    for (const auto& [name, value] : m_originalVariables)
        value ? setenv(name.c_str(), value->c_str(), 1) : unsetenv(name.c_str());
    std::error_code ignored;
    std::filesystem::remove_all(m_folder, ignored);
}

std::string HostTestDesktop::RunCommand(const std::string& command) const {
    std::string output;
    if (FILE* pipe = popen(("export DISPLAY=" + m_display + "; (" + command + ") 2>&1").c_str(), "r")) {
        char buffer[256];
        while (fgets(buffer, sizeof buffer, pipe))
            output += buffer;
        pclose(pipe);
    }
    return output;
}

void HostTestDesktop::Press(std::initializer_list<unsigned> keys, unsigned layout, bool isSticky) const {
    // This library is installed with xdotool, but without its headers.
    using SendKey = int (*)(Display*, unsigned, Bool, unsigned long);
    const auto sendKey = reinterpret_cast<SendKey>(dlsym(dlopen("libXtst.so.6", RTLD_NOW), "XTestFakeKeyEvent"));
    Display* display = XOpenDisplay(m_display.c_str());
    ASSERT_TRUE(display && sendKey);
    XkbLockGroup(display, XkbUseCoreKbd, layout);
    XkbChangeEnabledControls(display, XkbUseCoreKbd, XkbStickyKeysMask, isSticky ? XkbStickyKeysMask : 0);
    for (const unsigned key : keys)
        sendKey(display, key, True, CurrentTime);
    for (const unsigned key : keys)
        sendKey(display, key, False, CurrentTime);
    XCloseDisplay(display);
}

void HostTestDesktop::SetVariable(const char* name, const char* valueOrNull) {
    const char* originalValue = std::getenv(name);
    m_originalVariables.try_emplace(name, originalValue ? std::optional<std::string>(originalValue) : std::nullopt);
    valueOrNull ? setenv(name, valueOrNull, 1) : unsetenv(name);
}
