#pragma once
#include "Engine/Graphics/FntRle.h"

// Appends the stream of a glyph. `pixels` has `width` x `height` coverage values from an outline font, which are
// reduced to sixteen levels. Empty rows at the top and at the bottom are left out.
void GlyphWrite(std::vector<u8>& out, const u8* pixels, u32 width, u32 height);
