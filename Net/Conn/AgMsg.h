#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the agents: each message by its code, called with its fields.

inline constexpr GameOut<12> AgMsgSend12;
inline constexpr GameOut<13> AgMsgSend13;
