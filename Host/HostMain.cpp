#include "Host/HostMain.h"
#include "Host/HostInternal.h"

#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <string>
#include <string_view>

// Some settings of the libraries come only from the environment. What somebody has set stays.
static void SetEnvironment() {
    // By these a desktop finds the program's entry in its menu.
    HostProcessSetOwn("SDL_VIDEO_X11_WMCLASS", "tolvane");
    HostProcessSetOwn("SDL_VIDEO_WAYLAND_WMCLASS", "tolvane");

    // Debian's OpenAL forbids the desktop to move its sound to headphones.
    constexpr std::string_view settings = "[pulse]\nallow-moves = true\n";
    const int file = memfd_create("alsoft.conf", MFD_CLOEXEC);
    if (file >= 0 && write(file, settings.data(), settings.size()) == ssize_t(settings.size()))
        HostProcessSetOwn("ALSOFT_CONF", ("/proc/self/fd/" + std::to_string(file)).c_str());
}

int main(int argc, char** argv) {
    signal(SIGPIPE, SIG_IGN);                         // a closed pipe or socket is an error of its write
    SetEnvironment();
    HostMainRunTask(argc, argv);
    HostInterrupt();
    return HostProgramMain();
}
