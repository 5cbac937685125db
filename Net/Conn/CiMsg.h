#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the cinematics: each message by its code, called with its fields.

inline constexpr GameOut<104> CiMsgSend104;                         // skip the cinematic
