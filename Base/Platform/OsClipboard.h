#pragma once
#include "Base/rtl/Types.h"

#include <string>

std::u16string OsClipboardGetText(u32 limit);       // `limit` includes the terminator
bool OsClipboardSetText(const char16_t* text);
