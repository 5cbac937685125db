#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about trading with another player. To send one, call it like a function, with its fields
// as arguments.

inline constexpr GameOut<REQUEST_START_TRADE, u32> TrdMsgSendBegin;
inline constexpr GameOut<REQUEST_END_TRADE> TrdMsgSendEnd;
inline constexpr GameOut<REQUEST_ADD_TRADE_ITEM, u32, u8> TrdMsgSendAddItem;
inline constexpr GameOut<REQUEST_SUBMIT_TRADE_OFFER, u32> TrdMsgSendSubmit;    // with this amount of gold
inline constexpr GameOut<REQUEST_RETRACT_ACCEPTANCE> TrdMsgSendDisagree;
inline constexpr GameOut<REQUEST_REMOVE_TRADE_ITEM, u32, u8> TrdMsgSendRemoveItem;
inline constexpr GameOut<REQUEST_RETRACT_TRADE_OFFER> TrdMsgSendTakeBack;
inline constexpr GameOut<REQUEST_ACCEPT_TRADE> TrdMsgSendAgree;
