#pragma once
#include "Net/Conn/GameMsg.h"

// Long texts arrive in several messages 270. Message 271, which uses the text, takes everything since the previous
// call.
std::u16string GdMsgTakeText();
