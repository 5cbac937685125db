#pragma once
#include "Engine/Graphics/GrTypes.h"

// Fonts made of glyph files, and lines of text as models.

struct GrFontMetrics { u32 widest, height; };     // pixels

HGrFont GrFontCreate(u32 kind, const GrFontMetrics& metrics);
HGrFont GrFontCreateDefault();                    // the built-in glyphs
bool GrFontAddRange(HGrFont font, u32 first, u32 end, const char16_t* file);          // end is exclusive
void GrFontGetMetrics(GrFontMetrics& out, HGrFont font);

enum GrTextEffect : u32 { GR_TEXT_STRIKEOUT = 0x80, GR_TEXT_UNDERLINE = 0x100 };

// Widths are in the units of `size`, the height that the text is drawn with.
void GrFontMeasure(HGrFont font, const char16_t* text, u32 count, f32 width, f32 size, u32 effects, u32& fitting,
                   f32& fittingWidth);
// One line, its lower-left corner at `position`, clipped to the rectangle.
HGrModel GrFontBuildModel(HGrFont font, const char16_t* text, u32 count, f32 size, const Vec3& position,
                          const GrRect& clip, GrColor color, u32 effects);
