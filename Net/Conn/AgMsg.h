#pragma once
#include "Net/Conn/GameMsg.h"

// Notify the game server that its messages have stopped arriving, or that they are arriving again. To send a message,
// call it like a function.

inline constexpr GameOut<REQUEST_REPORT_SILENCE> AgMsgSendSilence;
inline constexpr GameOut<REQUEST_REPORT_SILENCE_ENDED> AgMsgSendSilenceEnds;
