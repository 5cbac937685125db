#pragma once
#include "Net/Conn/GameMsg.h"

// Long texts arrive in pieces, each in a message 270. Returns all pieces since the last call as one text. The handler
// of message 271, which uses the text, calls this.
std::u16string GdMsgTakeText();
