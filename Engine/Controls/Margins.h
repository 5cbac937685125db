#pragma once
#include "Engine/Frame/Frame.h"

// Places the children of a window one after another in what is left of its client area. y goes up, so `top` is the
// larger one. Measuring goes the same way without moving anything, and adds up the size that the window needs.

enum : u32 {
    MARGINS_BOTTOM = 0x1, MARGINS_CENTRE = 0x2, MARGINS_LEFT = 0x4, MARGINS_RIGHT = 0x8, MARGINS_TOP = 0x10,
    MARGINS_FULL_WIDTH = 0x20, MARGINS_FULL_HEIGHT = 0x40,
    MARGINS_TAKE_WIDTH = 0x80,                  // what is left no longer has the child's width, at its side
    MARGINS_TAKE_HEIGHT = 0x100,
};
enum : u32 {
    MARGINS_WIDTH_EXACT = 0x1, MARGINS_WIDTH_AT_MOST = 0x2, MARGINS_WIDTH_AT_LEAST = 0x4,
    MARGINS_HEIGHT_EXACT = 0x8, MARGINS_HEIGHT_AT_MOST = 0x10, MARGINS_HEIGHT_AT_LEAST = 0x20,
};
struct MarginsSize {
    u32 flags = 0;
    f32 width = 0, height = 0;                  // afterwards the size that the child has
};

void MarginsPlaceFrame(HFrame frame, u32 flags, FrameRect& left, MarginsSize* size = nullptr);
void MarginsMeasureFrame(HFrame frame, u32 flags, FrameRect& left, MarginsSize* size, FrameSize& total);

// Moves the edges of the sides (left, right, bottom, top) inward.
void MarginsShrink(u32 sides, FrameRect& left, f32 amount);
void MarginsShrinkMeasure(u32 sides, FrameRect& left, f32 amount, FrameSize& total);
