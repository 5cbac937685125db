#pragma once
#include "Host/HostTypes.h"

// Text drawn without the renderer, for dialogs and overlays. Characters are set one after the other at whole pixels,
// without kerning; one that the face lacks comes from another installed font. Without any font widths are 0 and nothing
// is drawn. May be used from any thread.

struct HostFont;

// A pixel has 3 or 4 bytes: blue, green, red, unused. Where scale isn't 1, places are given in units of so many pixels.
struct HostSurface { u8* pixels; u32 width, height, pitch, pixelBytes; f64 scale = 1; };

// "Courier New" gives the monospaced face, "Verdana" itself when it is installed, any other name (or none) the system's
// sans-serif face. A positive height is that of a line, a negative one that of the characters.
HostFont* HostFontCreate(const char* family, s32 height, bool bold, bool underline);
void HostFontDestroy(HostFont* font);
u32  HostFontHeight(HostFont* font);                  // line height in pixels
u32  HostFontWidth(HostFont* font, const char16_t* text, u32 count);
u32  HostFontFit(HostFont* font, const char16_t* text, u32 count, u32 width);     // characters that fit

// x, y is the top left corner of the line; the colour is 0xRRGGBB.
void HostFontDraw(HostSurface& to, HostFont* font, s32 x, s32 y, const HostRect* clip, u32 rgb, const char16_t* text,
                  u32 count);
