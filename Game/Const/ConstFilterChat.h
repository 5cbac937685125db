#pragma once
#include "Base/rtl/Types.h"

// Replaces offensive words by hyphens. Level 1 to 3; 0 changes nothing.
void ConstFilterChatApply(char16_t* text, u32 level);
