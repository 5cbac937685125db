#pragma once
#include "Base/rtl/Types.h"

// The user's language and country as the client's own numbers.

u32 OsGetUserLanguage();        // 0 English, also for languages without strings
s32 OsGetUserRegion();          // 0 North America, 1 Korea, -1 any other
u32 OsGetCodePageId();          // of the 8-bit code page, 1 to 7; 0 any other
