#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <string>
#include <string_view>
#include <vector>

// The markup of CtlTextMl.h, taken apart.
struct CtlMarkupRun {
    size_t  start, length;                      // in the block's text
    GrColor color = 0;                          // 0: none of its own
    bool    isLink = false;
    u32     link = 0;
};
// Lines in one text style.
struct CtlMarkupBlock {
    s32                       style;            // -1: the frame's own
    std::u16string            text;
    std::vector<CtlMarkupRun> runs;
};
std::vector<CtlMarkupBlock> CtlMarkupParse(std::u16string_view text);
