#include "Host/HostMain.h"

const HostTask HostProgramTasks[] = {{}};

int HostProgramMain() {
    return 0;
}
