#pragma once
#include "Net/Conn/GameMsg.h"

// What the client sends for the chat: each message by its code, called with its fields.

inline constexpr GameOut<105, MsgText<138>, MsgWord> CommMsgSendChat;
