#pragma once
#include "Base/rtl/Types.h"

// For addresses. Behind the last one codes and names are null. Names are coded texts.
const char16_t* ConstCountryGetCode(u32 index);
const char16_t* ConstCountryGetName(u32 index);
const char16_t* ConstRegionGetCode(u32 index);      // states that have postal codes of their own
const char16_t* ConstRegionGetName(u32 index);
