#pragma once
#include "Base/rtl/Types.h"
#include "Engine/Frame/FrEvent.h"

constexpr FrameEvent<u32> UI_MSG_CHAT_FILTER_CHANGED = 0x1000013C;      // the level that the player has chosen

// Replaces offensive words with hyphens, using the built-in list and the server's. The length stays the same.
void CtFilterText(char16_t* text, u32 level);       // `level` as returned by PrGetChatFilterLevel
void CtFilterReset();                               // reloads the server's list when it is needed next
