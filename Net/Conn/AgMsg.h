#pragma once
#include "Net/Conn/GameMsg.h"

// Notify the game server that its messages have stopped arriving, and that they arrive again. Call a message to send
// it.

inline constexpr GameOut<12> AgMsgSendSilence;                      // no messages have arrived for a while
inline constexpr GameOut<13> AgMsgSendSilenceEnds;                  // messages arrive again
