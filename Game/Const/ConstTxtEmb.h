#pragma once
#include "Base/rtl/Types.h"

// The texts needed before the archive with the string files is open: installer, patcher, crash reports, alerts.

constexpr u32 ConstTxtEmbCount = 61;
// In the user's language and 8-bit code page. English if that code page can't represent the language.
const char* ConstTxtEmbGetText(u32 id);
