#pragma once
#include "Base/rtl/Types.h"

// Puts hyphens in place of bad words. Level 1 to 3; 0 leaves everything.
void ConstFilterChatApply(char16_t* text, u32 level);
