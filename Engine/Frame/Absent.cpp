#include "Engine/Text/Text.h"

// Stands in for the text engine while it is being built. Weak: the engine replaces it by being there.

[[gnu::weak]] void TextDecodeAsync(const char16_t*, TextDecodeProc, void*) {}
[[gnu::weak]] void TextCancelDecode(TextDecodeProc, void*) {}
