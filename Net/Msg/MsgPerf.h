#pragma once
#include "Base/rtl/Types.h"

// How many bytes a second come and go, over the last four seconds.

enum : u32 { MsgPerfReceived = 0, MsgPerfSent = 1 };
constexpr u32 MsgPerfOverhead = 52;         // what the network adds to each block
void MsgPerfAdd(u32 direction, u32 bytes);
u32  MsgPerfGetRate(u32 direction);
