#pragma once
#include "Base/rtl/Types.h"

// Countries and states, for addresses. Names are encoded strings. All functions return null after the last entry.
const char16_t* ConstCountryGetCode(u32 index);
const char16_t* ConstCountryGetName(u32 index);
const char16_t* ConstRegionGetCode(u32 index);      // states and territories of the USA
const char16_t* ConstRegionGetName(u32 index);
