#include "Host/HostMain.h"
#include "Host/HostInternal.h"

#include <signal.h>

// Some settings of the libraries come only from the environment. What somebody has set stays.
static void SetEnvironment() {
    // By these a desktop finds the program's entry in its menu.
    HostProcessSetOwn("SDL_VIDEO_X11_WMCLASS", "tolvane");
    HostProcessSetOwn("SDL_VIDEO_WAYLAND_WMCLASS", "tolvane");
    HostAudioSetEnvironment();
}

int main(int argc, char** argv) {
    signal(SIGPIPE, SIG_IGN);                         // a closed pipe or socket is an error of its write
    SetEnvironment();
    HostMainRunTask(argc, argv);
    HostInterrupt();
    return HostProgramMain();
}
