#pragma once
#include "Base/rtl/Types.h"

// Countries and states, for addresses. Codes and names are null after the last. Names are coded texts.
const char16_t* ConstCountryGetCode(u32 index);
const char16_t* ConstCountryGetName(u32 index);
const char16_t* ConstRegionGetCode(u32 index);      // states with their own postal codes
const char16_t* ConstRegionGetName(u32 index);
