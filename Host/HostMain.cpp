#include "Host/HostMain.h"
#include "Host/HostInternal.h"

#include <SDL.h>
#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <string>

// Some settings of the libraries come only from the environment. What somebody has set stays.
static void SetEnvironment() {
    // By these a desktop finds the program's entry in its menu.
    HostProcessSetOwn("SDL_VIDEO_X11_WMCLASS", "tolvane");
    HostProcessSetOwn("SDL_VIDEO_WAYLAND_WMCLASS", "tolvane");
}

// How many the usual output has; 0 where nobody can tell.
static u32 CountLoudspeakers() {
    const char* drivers = std::getenv("ALSOFT_DRIVERS");
    if (drivers && std::string(drivers) == "null")
        return 0;                                     // there is no device, and SDL would write what it misses
    SDL_AudioSpec output = {};
    if (SDL_AudioInit(nullptr) == 0) {
        SDL_GetDefaultAudioInfo(nullptr, &output, false);
        SDL_AudioQuit();
    }
    return output.channels;
}

static void SetUpOpenAl() {
    // Debian's forbids the desktop to move its sound to headphones.
    std::string settings = "[pulse]\nallow-moves = true\n";
    // With a single loudspeaker, such as a headset's during a call, it would drop what is mixed for two. The sound
    // server makes one of both, and two again after the call.
    const u32 loudspeakers = CountLoudspeakers();
    if (loudspeakers == 1 || loudspeakers == 2)
        settings = "channels = stereo\n" + settings;
    const int file = memfd_create("alsoft.conf", MFD_CLOEXEC);
    if (file >= 0 && write(file, settings.data(), settings.size()) == ssize_t(settings.size()))
        HostProcessSetOwn("ALSOFT_CONF", ("/proc/self/fd/" + std::to_string(file)).c_str());
}

int main(int argc, char** argv) {
    signal(SIGPIPE, SIG_IGN);                         // a closed pipe or socket is an error of its write
    SetEnvironment();
    HostMainRunTask(argc, argv);
    SetUpOpenAl();
    HostInterrupt();
    return HostProgramMain();
}
