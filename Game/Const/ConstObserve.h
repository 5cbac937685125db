#pragma once
#include "Base/rtl/Types.h"

// Strings about matches that can be observed, as text ids.
u32 ConstObserveGetCategory(u32 category);          // 0 to 9
u32 ConstObserveGetGameValue(u32 value);
