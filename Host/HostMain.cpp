#include "Host/HostMain.h"
#include "Host/HostInternal.h"

#include <fcntl.h>
#include <signal.h>

// Some scripts start a program with its input and outputs closed. The next files that are opened would take their
// places, and what any library prints would go there.
static void FillStandardFiles() {
    int fd;
    do
        fd = open("/dev/null", O_RDWR);
    while (fd >= 0 && fd <= STDERR_FILENO);
    close(fd);
}

// Some settings of the libraries come only from the environment. What somebody has set stays.
static void SetEnvironment() {
    // By these a desktop finds the program's entry in its menu.
    HostProcessSetOwn("SDL_VIDEO_X11_WMCLASS", "tolvane");
    HostProcessSetOwn("SDL_VIDEO_WAYLAND_WMCLASS", "tolvane");
    HostAudioSetEnvironment();
}

int main(int argc, char** argv) {
    FillStandardFiles();
    signal(SIGPIPE, SIG_IGN);                         // a closed pipe or socket is an error of its write
    SetEnvironment();
    HostMainRunTask(argc, argv);
    HostInterrupt();
    return HostProgramMain();
}
