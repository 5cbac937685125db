#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the trade: each message by its code, called with its fields.

inline constexpr GameOut<0, u32> TrdMsgSend0;                       // trade with somebody
inline constexpr GameOut<1> TrdMsgSend1;                            // end the trade
inline constexpr GameOut<2, u32, u8> TrdMsgSend2;                   // offer an item
inline constexpr GameOut<3, u32> TrdMsgSend3;                       // submit the offer, with so much gold
inline constexpr GameOut<4> TrdMsgSend4;                            // take the agreement back
inline constexpr GameOut<5, u32, u8> TrdMsgSend5;                   // offer an item no longer
inline constexpr GameOut<6> TrdMsgSend6;                            // take the offer back
inline constexpr GameOut<7> TrdMsgSend7;                            // agree
