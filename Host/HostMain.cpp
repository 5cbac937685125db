#include "Host/HostMain.h"

#include <signal.h>

int main(int argc, char** argv) {
    signal(SIGPIPE, SIG_IGN);                         // a closed pipe or socket is an error of its write
    HostMainRunTask(argc, argv);
    HostInterrupt();
    return HostProgramMain();
}
