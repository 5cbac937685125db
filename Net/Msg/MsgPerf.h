#pragma once
#include "Base/rtl/Types.h"

// Measures how many bytes per second are received and sent, on average over the last four seconds.

enum : u32 { MsgPerfReceived = 0, MsgPerfSent = 1 };
constexpr u32 MsgPerfOverhead = 52;         // bytes that the network adds to each block
void MsgPerfAdd(u32 direction, u32 bytes);
u32  MsgPerfGetRate(u32 direction);
