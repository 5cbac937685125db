#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about trading with another player. To send one, call it like a function, with its fields
// as arguments.

inline constexpr GameOut<0, u32> TrdMsgSendBegin;                   // propose a trade to a player
inline constexpr GameOut<1> TrdMsgSendEnd;
inline constexpr GameOut<2, u32, u8> TrdMsgSendAddItem;
inline constexpr GameOut<3, u32> TrdMsgSendSubmit;                  // submit the offer with this amount of gold
inline constexpr GameOut<4> TrdMsgSendDisagree;                     // withdraw the acceptance
inline constexpr GameOut<5, u32, u8> TrdMsgSendRemoveItem;
inline constexpr GameOut<6> TrdMsgSendTakeBack;                     // withdraw the offer
inline constexpr GameOut<7> TrdMsgSendAgree;
