#include "Engine/Graphics/FntGlyph.h"

// Drawn by Practice/GlyphsMain.cpp from DejaVu Sans, which is free to use and redistribute in any form
// (Copyright (c) 2003 by Bitstream, Inc. and the DejaVu changes, which are in the public domain).
static constexpr u8 GLYPHS[] = {
#include "Engine/Graphics/FntBuiltin.inc"
};

const FntBuiltinSet& FntBuiltinGlyphs() {
    static constexpr FntBuiltinSet set{33, GLYPHS, 18, 21};
    return set;
}
