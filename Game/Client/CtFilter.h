#pragma once
#include "Base/rtl/Types.h"

// Puts hyphens in place of bad words, those built in and those of the server's list. The length stays.
void CtFilterText(char16_t* text, u32 level);       // level: of PrGetChatFilterLevel
void CtFilterForget();                              // the server's list is read again when it is next needed
