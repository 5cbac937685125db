#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Data for the text engine: the string files of each language, and which strings are encrypted.

constexpr u32 ConstTextStringsPerFile = 1024;
constexpr u32 ConstTextFileCount = 99;
constexpr u32 ConstTextStringCount = 100'298;      // the strings after these belong to the practice world

std::span<const char16_t* const> ConstTextGetLanguageFiles(u32 language);       // empty for a language without strings
const u32* ConstTextGetSecurityBitmap();
