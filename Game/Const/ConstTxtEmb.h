#pragma once
#include "Base/rtl/Types.h"

// The texts that are needed before the archive with its string files is open: installer, patcher, crash report, alerts.

constexpr u32 ConstTxtEmbCount = 61;
// In the user's language and 8-bit code page; English where that code page cannot show the language.
const char* ConstTxtEmbGetText(u32 id);
