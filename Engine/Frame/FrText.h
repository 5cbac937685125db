#pragma once
#include "Engine/Frame/Frame.h"

#include <span>
#include <vector>

// Fonts, text styles, and text layout in frames.

struct FontRange { u32 first, end; };       // characters
struct FontSizes { u32 a, b; };             // width of the widest glyph, and height, in pixels
// Defines a font for a language, a size level (0 to 2) and a font id. Characters in `ranges[i]` use `faceNames[i]`.
void FontRegister(u32 language, u32 level, u32 fontId, u32 effects, FontSizes sizes, u32 faceCount,
                  const char16_t* const* faceNames, const FontRange* ranges);
// The caller closes the font. The height is in UI units.
void FontGet(u32 fontId, HGrFont* font, f32* height, u32* effects);
void FontSetLanguage(u32 language);
void FontSetSize(s32 level);
void FontFlushCache();
void FontShutdown();                        // also removes all fonts and styles
f32  FontGetScale();

struct TextStyle {
    u32 fontId = 0;
    u32 effects = 0;
    Color32 color = {255, 255, 255, 0};     // an alpha of 0: the style doesn't exist
    const char16_t* name = nullptr;
};
void TextStyleRegister(u32 style, u32 fontId, u32 effects, Color32 color, const char16_t* name);
const TextStyle& TextStyleGet(u32 style);
s32  TextStyleFind(const char16_t* name);   // -1 if no style has this name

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
    u32 consumed;                           // including the space or line feed at the end of the line
    FrameRect rect;
};
// The results of a layout call. Null members are ignored.
struct FrameTextOut {
    FrameRect* bounds = nullptr;
    u32* consumed = nullptr;
    std::vector<FrameTextLine>* lines = nullptr;
    Vec2* pen = nullptr;                    // in: where the text begins; out: where it ended
};
constexpr s32 FrameOwnStyle = -1;
// A part of a text that has several styles.
struct FrameTextPart {
    size_t length;
    s32    style;
};
struct FrameTextParams {
    const char16_t* text = nullptr;
    u32 count = 0xFFFFFFFF;
    FrameRect rect;
    u32 flags = 0;
    s32 style = FrameOwnStyle;
    u32 effects = 0;
    GrColor color = 0;                      // if alpha is 0, the style's colour is used
    FrameTextOut* out = nullptr;
    std::vector<HGrModel>* models = nullptr;    // one for each line
    // The parts of a text that has several styles. `style` and `count` are then ignored, and each line is as high as
    // its largest font. Such a text must be aligned to the top, and `models` must be null.
    std::span<const FrameTextPart> parts;
};
void FrameLayoutText(HFrame frame, const FrameTextParams& params);
FrameSize FrameMeasureText(HFrame frame, const char16_t* text, u32 count, const FrameRect& rect, u32 flags, s32 style,
                           u32 effects, FrameTextOut* out = nullptr);
void FrameAddText(HFrame frame, const FrameTextParams& params, u32 layer);
void FrameAddTextRecord(HFrame frame, const char16_t* text, u32 count, const FrameRect& rect, u32 flags, u32 effects,
                        FrameTextOut* out = nullptr, std::vector<HGrModel>* models = nullptr);
// The frame gets the decoded text in FRAME_MSG_TEXT with the key, possibly before this returns.
void FrameTextSetKeyed(HFrame frame, const char16_t* encoded, uintptr_t key);
