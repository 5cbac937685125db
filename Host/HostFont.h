#pragma once
#include "Host/HostTypes.h"

// Text drawn without the renderer.

struct HostFont;

struct HostSurface { u8* pixels; u32 width, height, pitch, pixelBytes; };    // 3 or 4 bytes: blue, green, red, unused
HostFont* HostFontCreate(const char* family, s32 height, bool bold, bool underline);
void HostFontDestroy(HostFont* font);
u32  HostFontHeight(HostFont* font);                  // line height in pixels
u32  HostFontWidth(HostFont* font, const char16_t* text, u32 count);
u32  HostFontFit(HostFont* font, const char16_t* text, u32 count, u32 width);     // characters that fit
void HostFontDraw(HostSurface& to, HostFont* font, s32 x, s32 y, const HostRect* clip, u32 rgb, const char16_t* text, u32 count);
