#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about cinematics. To send one, call it like a function, with its fields as arguments.

inline constexpr GameOut<REQUEST_SKIP_CINEMATIC> CiMsgSend104;
