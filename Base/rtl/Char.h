#pragma once
#include "Base/rtl/Types.h"

// Character classes for names and chat.

bool CharIsLetter(u32 c);
u32 CharToUpperAscii(u32 c);
u32 CharToLowerAscii(u32 c);

// Returns the index of the Unicode range that contains the character (see the list in Char.cpp), or -1.
s32 CharRangeIndex(u32 c);
