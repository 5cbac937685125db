#pragma once
#include "Engine/Frame/Frame.h"

// A picture of the archive that holds cells of one size, from left to right and then down.
struct UiSheet {
    enum Look { PLAIN, SHADE, GLOW };               // a shade multiplies what is below it; a glow does twice, so that
                                                    // middle grey changes nothing
    u32     file;
    ImgSize size;
    ImgSize cell = size;
    Look    look = PLAIN;

    // With a height below 1 only the upper part of the cell is taken.
    void Draw(HFrame frame, const FrameRect& rect, u32 index, u32 layer, f32 height = 1,
              HGrModel* model = nullptr) const;
    Rect Uv(u32 index) const;                       // of a cell, as UiTexels
};

// A frame that shows one cell, as large as it is drawn there. Create parameter: UiSheetCell.
intptr_t UiSheetCellProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct UiSheetCell {
    UiSheet sheet;
    u32 cell = 0;
};
constexpr u32 UI_CELL_BUTTON = 0x400;               // style: it tells CTL_BTN_NOTIFY_CLICK
constexpr u32 UI_CELL_SET = 65;                     // a: the cell
