#include "Tests/Host/HostTest.h"
#include "Host/HostInternal.h"

void HostTestDiskFull(bool on) {
    HostFileDiskIsFull = on;
}

void HostTestFreeSpace(u64 most) {
    HostFileMostFree = most;
}

void HostTestAudioGone(bool on) {
    HostAudioIsGone = on;
}
