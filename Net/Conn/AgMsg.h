#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about agents. Call a message with its fields to send it.

inline constexpr GameOut<12> AgMsgSendSilence;                      // no messages have arrived for a while
inline constexpr GameOut<13> AgMsgSendSilenceEnds;                  // messages arrive again
