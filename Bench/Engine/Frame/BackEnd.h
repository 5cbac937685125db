#pragma once
#include "Base/rtl/Types.h"

// In place of the back end: takes every packet and draws nothing.

u64 TakePacketBytes();                      // since the last call
