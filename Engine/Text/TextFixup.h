#pragma once
#include "Base/rtl/Array.h"

// The grammar rules of the languages. Strings contain tags in square brackets where a word depends on its neighbours:
// "[the]" and "[der]" agree with the following noun, "[s]" with the number before it, and nouns have tags such as "[f]"
// and "[pm]". TextFixup.cpp lists them all.

// Converts a string that contains only literal items for display, and appends the result and a terminator to `display`.
// Gender 1 selects the female forms. Markup in angle brackets is kept.
void TextFixupRender(const char16_t* resolved, TArray<char16_t>& display, u32 language, u32 gender);
