#pragma once
#include "Engine/Frame/Frame.h"

// An image in the archive that consists of cells of the same size, row by row.
struct UiSheet {
    enum BlendMode { PLAIN, SHADE, GLOW };          // SHADE multiplies the colours below, GLOW also doubles them
    u32       file;
    ImgSize   size;
    ImgSize   cell = size;
    BlendMode blendMode = PLAIN;

    // With a height below 1, only the upper part of the cell is drawn.
    void Draw(HFrame frame, const FrameRect& rect, u32 index, u32 layer, f32 height = 1,
              HGrModel* model = nullptr) const;
    Rect Uv(u32 index) const;                       // of a cell, in the form that UiTexels returns
};

// A frame that shows one cell in its original size. Create parameter: UiSheetCell.
intptr_t UiSheetCellProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct UiSheetCell {
    UiSheet sheet;
    u32 cell = 0;
};
constexpr u32 UI_CELL_BUTTON = 0x400;               // style: sends CTL_BTN_NOTIFY_CLICK
constexpr u32 UI_CELL_SET = 65;                     // a: the cell
