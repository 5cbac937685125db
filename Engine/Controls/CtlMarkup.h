#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <string>
#include <string_view>
#include <vector>

// A part of a block's text that has one colour, or is part of one link.
struct CtlMarkupRun {
    size_t  start, length;                      // in the text of the block
    GrColor color = 0;                          // 0: the default colour
    bool    isLink = false;
    u32     link = 0;
};
// Lines in one text style.
struct CtlMarkupBlock {
    s32                       style;            // -1: the frame's style
    std::u16string            text;
    std::vector<CtlMarkupRun> runs;
};
// Parses the markup that CtlTextMl.h describes.
std::vector<CtlMarkupBlock> CtlMarkupParse(std::u16string_view text);
