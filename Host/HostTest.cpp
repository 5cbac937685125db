#include "Host/HostTest.h"
#include "Host/HostInternal.h"

void HostTestDiskFull(bool on) {
    HostFileDiskIsFull = on;
}
