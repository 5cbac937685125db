#pragma once
#include "Base/rtl/Types.h"

// Converts text between UTF-16 and the 8-bit code page of the user's language. `n` is the size of the destination in
// units, including the terminator. Returns the number of units written without it; longer texts are cut. With n = 0,
// nothing is written and the result is the length needed.
u32 OsStrToAnsi(char* out, const char16_t* text, u32 n);
u32 OsStrToWide(char16_t* out, const char* text, u32 n);
