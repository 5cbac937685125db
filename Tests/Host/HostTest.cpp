#include "Tests/Host/HostTest.h"
#include "Host/HostInternal.h"

void HostTestDiskFull(bool on) {
    HostFileDiskIsFull = on;
}

void HostTestFreeSpace(u64 bytes) {
    HostFileFreeSpace = bytes;
}

// The folder for temporary files is often in memory, and smaller than what the game needs.
[[maybe_unused]] static const bool s_hasRoom = (HostTestFreeSpace(~0ull), true);

void HostTestAudioGone(bool on) {
    HostAudioIsGone = on;
}
