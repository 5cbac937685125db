#pragma once
#include "Base/rtl/Types.h"

// What kind of character this is, for names and chat.

bool CharIsLetter(u32 c);
u32 CharToUpperAscii(u32 c);
u32 CharToLowerAscii(u32 c);

// The index of the Unicode block among those that names may use, or -1.
s32 CharRangeIndex(u32 c);
