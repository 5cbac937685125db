#pragma once
#include "Base/rtl/Types.h"

// The program's icon: alpha, red, green, blue from the highest byte down, top row first.

constexpr u32 HostIconSize = 64;
const u32* HostIconPixels();
