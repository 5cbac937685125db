#pragma once
#include "Base/rtl/Array.h"

// The language rules. Texts carry marks in square brackets where a word depends on its neighbours: "[the]" and "[der]"
// agree with the noun that follows, "[s]" with the number before it, and nouns say what they are with "[f]" or "[pm]".
// TextFixup.cpp lists them all.

// Appends the display text of a string that holds only literal items, and its terminator. Gender 1 takes the female
// forms. Markup in angle brackets stays.
void TextFixupRender(const char16_t* resolved, TArray<char16_t>& out, u32 language, u32 gender);
