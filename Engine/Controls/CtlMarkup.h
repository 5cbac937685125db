#pragma once
#include "Engine/Frame/FrText.h"

#include <string>
#include <string_view>
#include <vector>

// A part of a text that has one style and colour, or is part of one link.
struct CtlMarkupRun {
    size_t  start, length;                      // in the text without markup
    s32     style = FrameOwnStyle;
    GrColor color = 0;                          // 0: the default colour
    bool    isLink = false;
    u32     link = 0;
};
struct CtlMarkup {
    std::u16string             text;            // without markup
    std::vector<CtlMarkupRun>  runs;
    std::vector<FrameTextPart> styles;          // divides the text where its style changes
};
// Parses the markup that CtlTextMl.h describes.
CtlMarkup CtlMarkupParse(std::u16string_view text);
