#include "Host/HostMain.h"
#include "Host/HostInternal.h"

#include <signal.h>

int main(int argc, char** argv) {
    signal(SIGPIPE, SIG_IGN);                         // a closed pipe or socket is an error of its write
    HostFaultPrepareThread();
    HostMainRunTask(argc, argv);
    HostInterrupt();
    return HostProgramMain();
}
