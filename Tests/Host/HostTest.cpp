#include "Tests/Host/HostTest.h"
#include "Host/HostInternal.h"

void HostTestDiskFull(bool isFull) {
    HostFileDiskIsFull = isFull;
}

void HostTestReadsFail(bool fail) {
    HostFileReadsFail = fail;
}

void HostTestFreeSpace(u64 bytes) {
    HostFileFreeSpace = bytes;
}

// Tests start with unlimited free space, because the folder for temporary files is often in memory and smaller than the
// game.
[[maybe_unused]] static const bool s_hasUnlimitedSpace = (HostTestFreeSpace(~0ull), true);

void HostTestAudioGone(bool isGone) {
    HostAudioIsGone = isGone;
}
