#pragma once
#include "Base/rtl/Types.h"

constexpr u32 ATTRIBUTE_COUNT = 51;
constexpr u32 ATTRIBUTE_NO_PROFESSION = 11;

u32  ConstAttribGetProfession(u32 attribute);
bool ConstAttribGetPrimaryOnly(u32 attribute);      // only for characters with its profession as the primary one
u32  ConstAttribGetName(u32 attribute);             // text ids
u32  ConstAttribGetDescription(u32 attribute);
u32  ConstAttribNextOfProfession(u32 profession, u32& cursor);      // ATTRIBUTE_COUNT after the last
