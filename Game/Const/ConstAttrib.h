#pragma once
#include "Base/rtl/Types.h"

constexpr u32 ATTRIBUTE_COUNT = 51;
constexpr u32 ATTRIBUTE_NO_PROFESSION = 11;

u32  ConstAttribGetProfession(u32 attribute);
bool ConstAttribGetPrimaryOnly(u32 attribute);      // only for characters with this primary profession
u32  ConstAttribGetName(u32 attribute);             // text id, like the description
u32  ConstAttribGetDescription(u32 attribute);
// Returns the profession's next attribute, or ATTRIBUTE_COUNT after the last one. `cursor` starts at 0.
u32  ConstAttribNextOfProfession(u32 profession, u32& cursor);
