#pragma once
#include "Base/rtl/Types.h"

constexpr u32 UI_MSG_CHAT_FILTER_CHANGED = 0x1000013C;      // u32: the level that the player has chosen

// Puts hyphens in place of bad words, those built in and those of the server's list. The length stays.
void CtFilterText(char16_t* text, u32 level);       // level: of PrGetChatFilterLevel
void CtFilterReset();                               // the server's list is read again when it is next needed
