#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about the chat. Call a message with its fields to send it.

inline constexpr GameOut<105, MsgText<138>, MsgWord> CommMsgSendChat;
