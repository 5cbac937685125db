#pragma once
#include "Base/rtl/Types.h"

// Converts text between UTF-16 and the 8-bit code page of the user's language. `n` is the size of the destination in
// units, including the terminator. Text that doesn't fit is truncated. Returns the number of units written, not
// counting the terminator. With n = 0, writes nothing and returns the length needed.
u32 OsStrToAnsi(char* out, const char16_t* text, u32 n);
u32 OsStrToWide(char16_t* out, const char* text, u32 n);
