#pragma once
#include "Base/rtl/Types.h"

// Alerts for when there is no graphics device, or when it failed: a separate window with a link to the web page of that
// number.
void AlertShow(const char* message, u32 urlId);
bool AlertAsk(const char* message, const char* caption, u32 urlId);
