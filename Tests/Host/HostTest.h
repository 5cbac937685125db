#pragma once
#include "Base/rtl/Types.h"

// Makes the machine misbehave. Linked into tests only.

void HostTestDiskFull(bool on);         // every write finds no room
void HostTestFreeSpace(u64 bytes);      // of every disk: no end of it at first; 0: what the disk has
void HostTestAudioGone(bool on);        // as when the sound server ends
