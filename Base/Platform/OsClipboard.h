#pragma once
#include "Base/rtl/Types.h"

#include <string>

std::u16string OsClipboardGetText(u32 limit);       // at most limit - 1 units, room for the terminator
bool OsClipboardSetText(const char16_t* text);
