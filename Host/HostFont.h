#pragma once
#include "Host/HostTypes.h"

// Text drawing without the renderer, for dialogs and overlays. Characters are placed at whole pixels, without kerning.
// Characters missing in a font are taken from another installed one. Without any font, widths are 0 and nothing is
// drawn. Can be used from any thread.

struct HostFont;

// A pixel has 3 or 4 bytes: blue, green, red, unused. Positions are in units of `scale` pixels.
struct HostSurface { u8* pixels; u32 width, height, pitch, pixelBytes; f64 scale = 1; };

// "Courier New" selects a monospaced font, and "Verdana" selects Verdana if it is installed. Any other name selects the
// system's sans-serif font. A positive height is the height of a line, a negative one the height of the characters.
HostFont* HostFontCreate(const char* family, s32 height, bool bold, bool underline);
void HostFontDestroy(HostFont* font);
u32  HostFontHeight(HostFont* font);                  // line height in pixels
u32  HostFontWidth(HostFont* font, const char16_t* text, u32 count);
u32  HostFontFit(HostFont* font, const char16_t* text, u32 count, u32 width);     // number of characters that fit

// x, y is the top left corner of the line; the colour is 0xRRGGBB.
void HostFontDraw(HostSurface& surface, HostFont* font, s32 x, s32 y, const HostRect* clip, u32 rgb,
                  const char16_t* text, u32 count);
