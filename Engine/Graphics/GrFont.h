#pragma once
#include "Engine/Graphics/GrTypes.h"

// Fonts that are made of glyph files, and lines of text as models.

struct GrFontMetrics { u32 widest, height; };     // pixels; `widest` is the width of the widest glyph

HGrFont GrFontCreate(u32 kind, const GrFontMetrics& metrics);
HGrFont GrFontCreateDefault();                    // the built-in glyphs
bool GrFontAddRange(HGrFont font, u32 first, u32 end, const char16_t* file);          // end is exclusive
void GrFontGetMetrics(GrFontMetrics& metrics, HGrFont font);

enum GrTextEffect : u32 { GR_TEXT_STRIKEOUT = 0x80, GR_TEXT_UNDERLINE = 0x100 };

// Finds how many characters fit into `width`, and how wide these are. `size` is the height of the text, in the same
// units.
void GrFontMeasure(HGrFont font, const char16_t* text, u32 count, f32 width, f32 size, u32 effects, u32& fitting,
                   f32& fittingWidth);
// Creates a model of one line of text, clipped to `clip`. `position` is the lower-left corner of the text.
HGrModel GrFontBuildModel(HGrFont font, const char16_t* text, u32 count, f32 size, const Vec3& position,
                          const GrRect& clip, GrColor color, u32 effects);
