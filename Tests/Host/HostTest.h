#pragma once
#include "Base/rtl/Types.h"

// Makes the machine misbehave. Linked into tests only.

void HostTestDiskFull(bool on);         // every write finds no room
void HostTestFreeSpace(u64 most);       // no disk has more free bytes
void HostTestAudioGone(bool on);        // as when the sound server ends
