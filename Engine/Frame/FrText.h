#pragma once
#include "Engine/Frame/Frame.h"

#include <vector>

// Fonts, text styles, and text laid out in frames.

// Font definitions: for each font language, size level 0 to 2 and font id. Face i covers range i.
struct FontRange { u32 first, end; };
struct FontSizes { u32 a, b; };             // widest glyph, height; pixels
void FontRegister(u32 language, u32 level, u32 fontId, u32 effects, FontSizes sizes, u32 faceCount,
                  const char16_t* const* faceNames, const FontRange* ranges);
// The handle is the caller's to close. The height is in UI units.
void FontGet(u32 fontId, HGrFont* font, f32* height, u32* effects);
void FontSetLanguage(u32 language);
void FontSetSize(s32 level);
void FontFlushCache();
void FontShutdown();                        // forgets the fonts and styles too
f32  FontGetScale();

struct TextStyle {
    u32 fontId = 0;
    u32 effects = 0;
    Color32 color = {255, 255, 255, 0};     // an alpha of 0: there is no such style
    const char16_t* name = nullptr;
};
void TextStyleRegister(u32 style, u32 fontId, u32 effects, Color32 color, const char16_t* name);
const TextStyle& TextStyleGet(u32 style);
s32  TextStyleFind(const char16_t* name);   // -1 without one

void FrameSetFont(HFrame frame, u32 style);
f32  FrameGetFontHeight(HFrame frame);
f32  FrameGetFontIdHeight(u32 style);

enum : u32 {
    FRAME_TEXT_CENTRE = 0x1, FRAME_TEXT_RIGHT = 0x2, FRAME_TEXT_MIDDLE = 0x4, FRAME_TEXT_BOTTOM = 0x8,
    FRAME_TEXT_SINGLE_LINE = 0x10,
};
struct FrameTextLine {
    const char16_t* text;
    u32 drawn;
    u32 consumed;                           // with the space or line feed that ended the line
    FrameRect rect;
};
// What a layout call reports; null members are left out.
struct FrameTextOut {
    FrameRect* bounds = nullptr;
    u32* consumed = nullptr;
    std::vector<FrameTextLine>* lines = nullptr;
    Vec2* pen = nullptr;                    // where the text begins, and then where it ended
};
constexpr s32 FrameOwnStyle = -1;
struct FrameTextParams {
    const char16_t* text = nullptr;
    u32 count = 0xFFFFFFFF;
    FrameRect rect;
    u32 flags = 0;
    s32 style = FrameOwnStyle;
    u32 effects = 0;
    GrColor color = 0;                      // alpha 0: the style's
    FrameTextOut* out = nullptr;
    std::vector<HGrModel>* models = nullptr;    // one for each line
};
void FrameLayoutText(HFrame frame, const FrameTextParams& params);
FrameSize FrameMeasureText(HFrame frame, const char16_t* text, u32 count, const FrameRect& rect, u32 flags, s32 style,
                           u32 effects, FrameTextOut* out = nullptr);
void FrameAddText(HFrame frame, const FrameTextParams& params, u32 layer);
void FrameAddTextRecord(HFrame frame, const char16_t* text, u32 count, const FrameRect& rect, u32 flags, u32 effects,
                        FrameTextOut* out = nullptr, std::vector<HGrModel>* models = nullptr);
// The decoded text comes as message 48 with the key, maybe before this returns.
void FrameTextSetKeyed(HFrame frame, const char16_t* coded, uintptr_t key);
