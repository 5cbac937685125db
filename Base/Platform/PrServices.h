#pragma once
#include "Base/rtl/Types.h"

#include <span>

// What the preferences ask of modules that are still being built. Each line moves to its module's own header with the
// module.

bool LangIsValid(s32 language);                         // of the spoken texts
s32  LangGetValid(s32 language);
s32  LangGetDistrictLanguage(s32 region, s32 language);

void CharCliSendServerPrefs(std::span<const u8> record);
