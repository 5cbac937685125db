#pragma once
#include "Net/Conn/GameMsg.h"

// A long text comes in several of message 270. The message that needs it, 271, takes what has come since the last.
std::u16string GdMsgTakeText();
