#pragma once
#include "Base/rtl/Types.h"

// Simulates failures of the machine. Only linked into tests.

void HostTestDiskFull(bool on);         // all writes fail
void HostTestFreeSpace(u64 bytes);      // on every disk; initially unlimited; 0: the real value
void HostTestAudioGone(bool on);        // as if the sound server had exited
