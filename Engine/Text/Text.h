#pragma once
#include "Base/rtl/Types.h"

// Coded strings: numbers of texts with their parameters, which every module passes on and which become display text
// only when they are to be shown.

using TextDecodeProc = void (*)(void* parameter, const char16_t* text);

// The text comes once, maybe before this returns, unless it is cancelled.
void TextDecodeAsync(const char16_t* coded, TextDecodeProc callback, void* parameter);
void TextCancelDecode(TextDecodeProc callback, void* parameter);       // all requests made with this pair
