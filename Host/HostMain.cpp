#include "Host/HostMain.h"

#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <string>
#include <string_view>

// Some settings of the libraries come only from the environment. What somebody has set stays.
static void SetEnvironment() {
    // By these a desktop finds the program's entry in its menu.
    setenv("SDL_VIDEO_X11_WMCLASS", "tolvane", 0);
    setenv("SDL_VIDEO_WAYLAND_WMCLASS", "tolvane", 0);

    // Debian's OpenAL forbids the desktop to move its sound to headphones. The file is this process's own: a name that
    // another start of the program left means nothing.
    constexpr std::string_view settings = "[pulse]\nallow-moves = true\n", own = "/proc/self/fd/";
    const char* chosen = std::getenv("ALSOFT_CONF");
    if (chosen && !std::string_view(chosen).starts_with(own))
        return;
    const int file = memfd_create("alsoft.conf", MFD_CLOEXEC);
    if (file >= 0 && write(file, settings.data(), settings.size()) == ssize_t(settings.size()))
        setenv("ALSOFT_CONF", (std::string(own) + std::to_string(file)).c_str(), 1);
}

int main(int argc, char** argv) {
    signal(SIGPIPE, SIG_IGN);                         // a closed pipe or socket is an error of its write
    SetEnvironment();
    HostMainRunTask(argc, argv);
    HostInterrupt();
    return HostProgramMain();
}
