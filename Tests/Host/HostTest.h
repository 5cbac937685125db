#pragma once
#include "Base/rtl/Types.h"

// Simulates failures of the machine. Only linked into tests.

void HostTestDiskFull(bool isFull);     // all writes fail
void HostTestReadsFail(bool fail);      // all reads of files fail
void HostTestFreeSpace(u64 bytes);      // on every disk; initially unlimited; 0: the real value
void HostTestAudioGone(bool isGone);    // as if the sound server had exited
