#pragma once
#include "Base/rtl/Types.h"

// Replaces offensive words with hyphens. `level` is 1 to 3, from mild to strict; 0 turns the filter off.
void ConstFilterChatApply(char16_t* text, u32 level);
