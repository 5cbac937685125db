#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the trade: each message by its code, called with its fields.

inline constexpr GameOut<0, u32> TrdMsgSend0;
inline constexpr GameOut<1> TrdMsgSend1;
inline constexpr GameOut<2, u32, u8> TrdMsgSend2;
inline constexpr GameOut<3, u32> TrdMsgSend3;
inline constexpr GameOut<4> TrdMsgSend4;
inline constexpr GameOut<5, u32, u8> TrdMsgSend5;
inline constexpr GameOut<6> TrdMsgSend6;
inline constexpr GameOut<7> TrdMsgSend7;
