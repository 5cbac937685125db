#pragma once
#include "Base/rtl/Types.h"

#include <span>

// The initialisation data of the text engine: each language's string files, and which texts are encrypted.

constexpr u32 ConstTextStringsPerFile = 1024;
constexpr u32 ConstTextFileCount = 99;
constexpr u32 ConstTextStringCount = 100'298;      // the practice world has its own texts after these

std::span<const char16_t* const> ConstTextGetLanguageFiles(u32 language);       // empty for a language without texts
const u32* ConstTextGetSecurityBitmap();
