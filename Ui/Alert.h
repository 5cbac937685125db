#pragma once
#include "Base/rtl/Types.h"

// Before there is a device, or when it failed: a window of its own, with a link to the page of that number.
void AlertShow(const char* message, u32 urlId);
bool AlertAsk(const char* message, const char* caption, u32 urlId);
