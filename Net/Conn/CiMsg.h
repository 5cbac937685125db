#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about cinematics. Call a message with its fields to send it.

inline constexpr GameOut<104> CiMsgSend104;                         // skip the cinematic
