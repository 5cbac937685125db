#pragma once
#include "Base/rtl/Types.h"

// Text between UTF-16 and the 8-bit code page of the user's language. n counts units of the destination with the
// terminator. Returns what was written without it; a text that does not fit is cut. With n = 0 nothing is written and
// the result is the length that the text needs.
u32 OsStrToAnsi(char* out, const char16_t* text, u32 n);
u32 OsStrToWide(char16_t* out, const char* text, u32 n);
