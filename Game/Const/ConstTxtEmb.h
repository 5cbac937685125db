#pragma once
#include "Base/rtl/Types.h"

// Strings that are needed before the archive with the string files is open: for the installer, the patcher, crash
// reports and alerts.

constexpr u32 ConstTxtEmbCount = 61;
// Returns a string in the user's language and 8-bit code page, or in English if that code page can't represent the
// language.
const char* ConstTxtEmbGetText(u32 id);
