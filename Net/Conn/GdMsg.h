#pragma once
#include "Net/Conn/GameMsg.h"

// Long text arrives in pieces, one in each MSG_GADGET_SPEECH. Returns all pieces since the last call, joined together.
// Called by the handler of MSG_GADGET_SPEAKER, which uses the text.
std::u16string GdMsgTakeText();
