#pragma once
#include "Base/rtl/Types.h"

// Replaces the renderer's back end. Counts the bytes of the packets, and draws nothing.

u64 TakePacketBytes();                      // since the last call
