#pragma once
#include "Base/rtl/Types.h"

// The names of the languages, by their numbers in Text.h.
constexpr u32 LANG_COUNT = 11;
u32 LangGetNameTextId(u32 language);              // TextIdNone for an unknown one
u32 LangGetAbbrevTextId(u32 language);
