#pragma once
#include "Net/Conn/GameMsg.h"

// Messages to the game server about the chat. To send one, call it like a function, with its fields as arguments.

inline constexpr GameOut<REQUEST_CHAT, MsgText<138>, MsgWord> CommMsgSendChat;
