#include "Host/HostMain.h"
#include "Host/HostInternal.h"

#include <fcntl.h>
#include <signal.h>

// Opens /dev/null for closed standard streams, since some scripts start programs without them. Otherwise, the next
// files that are opened would get their descriptors, and libraries would print into these files.
static void OpenStandardFiles() {
    int fd;
    do
        fd = open("/dev/null", O_RDWR);
    while (fd >= 0 && fd <= STDERR_FILENO);
    close(fd);
}

// Sets library options that can only be set through environment variables. Variables that the user has set are kept.
static void SetEnvironment() {
    // Desktops use these names to find the program's menu entry.
    HostProcessSetVariable("SDL_VIDEO_X11_WMCLASS", "tolvane");
    HostProcessSetVariable("SDL_VIDEO_WAYLAND_WMCLASS", "tolvane");
    HostAudioSetEnvironment();
}

int main(int argc, char** argv) {
    OpenStandardFiles();
    signal(SIGPIPE, SIG_IGN);                         // writing to a closed pipe or socket then returns an error
    SetEnvironment();
    HostMainRunTask(argc, argv);
    HostInterrupt();
    return HostProgramMain();
}
