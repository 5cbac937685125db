#pragma once
#include "Net/Conn/GameMsg.h"

// Notify the game server that its messages have stopped arriving, or that they are arriving again. To send a message,
// call it like a function.

inline constexpr GameOut<12> AgMsgSendSilence;                      // no messages have arrived for a while
inline constexpr GameOut<13> AgMsgSendSilenceEnds;                  // messages arrive again
