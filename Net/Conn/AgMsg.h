#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the agents: each message by its code, called with its fields.

inline constexpr GameOut<12> AgMsgSendSilence;                      // nothing has come from the server for a while
inline constexpr GameOut<13> AgMsgSendSilenceEnds;                  // something has come again
