#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the trade: each message by its code, called with its fields.

inline constexpr GameOut<0, u32> TrdMsgSendBegin;                   // trade with somebody
inline constexpr GameOut<1> TrdMsgSendEnd;
inline constexpr GameOut<2, u32, u8> TrdMsgSendAddItem;
inline constexpr GameOut<3, u32> TrdMsgSendSubmit;                  // submit the offer, with so much gold
inline constexpr GameOut<4> TrdMsgSendDisagree;                     // take the agreement back
inline constexpr GameOut<5, u32, u8> TrdMsgSendRemoveItem;
inline constexpr GameOut<6> TrdMsgSendTakeBack;                     // take the offer back
inline constexpr GameOut<7> TrdMsgSendAgree;
