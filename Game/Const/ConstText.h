#pragma once
#include "Base/rtl/Types.h"

#include <span>

// What the text engine is given at the start: each language's string files and which texts are enciphered.

constexpr u32 ConstTextStringsPerFile = 1024;
constexpr u32 ConstTextFileCount = 99;
constexpr u32 ConstTextStringCount = 100'298;      // the practice world has texts of its own behind them

std::span<const char16_t* const> ConstTextGetLanguageFiles(u32 language);       // none for a language without texts
const u32* ConstTextGetSecurityBitmap();
