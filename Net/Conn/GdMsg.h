#pragma once
#include "Net/Conn/GameMsg.h"

// Long text arrives in pieces, one in each message 270. Returns all pieces since the last call, joined together. Called
// by the handler of message 271, which uses the text.
std::u16string GdMsgTakeText();
