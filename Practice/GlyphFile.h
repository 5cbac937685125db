#pragma once
#include "Engine/Graphics/FntRle.h"

// The stream of a picture of `width` x `height` coverage values; empty rows above and below it are left out. For glyphs
// drawn from an outline font. Sixteen levels.
void GlyphWrite(std::vector<u8>& out, const u8* pixels, u32 width, u32 height);
