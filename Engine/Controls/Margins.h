#pragma once
#include "Engine/Frame/Frame.h"

// Places the children of a window one after another in the remaining part of its client area. y points up, so `top` is
// larger than `bottom`. The measuring functions do the same without moving anything, and add up the size that the
// window needs.

enum : u32 {
    MARGINS_BOTTOM = 0x1, MARGINS_CENTRE = 0x2, MARGINS_LEFT = 0x4, MARGINS_RIGHT = 0x8, MARGINS_TOP = 0x10,
    MARGINS_FULL_WIDTH = 0x20, MARGINS_FULL_HEIGHT = 0x40,
    MARGINS_TAKE_WIDTH = 0x80,                  // subtract the child's width from its side of the remaining area
    MARGINS_TAKE_HEIGHT = 0x100,
};
enum : u32 {
    MARGINS_WIDTH_EXACT = 0x1, MARGINS_WIDTH_MAX = 0x2, MARGINS_WIDTH_MIN = 0x4,
    MARGINS_HEIGHT_EXACT = 0x8, MARGINS_HEIGHT_MAX = 0x10, MARGINS_HEIGHT_MIN = 0x20,
};
struct MarginsSize {
    u32 flags = 0;
    f32 width = 0, height = 0;                  // receive the child's size
};

void MarginsPlaceFrame(HFrame frame, u32 flags, FrameRect& remaining, MarginsSize* size = nullptr);
void MarginsMeasureFrame(HFrame frame, u32 flags, FrameRect& remaining, MarginsSize* size, FrameSize& totalSize);

// Move some edges of the remaining area inwards by `amount`. `sides` combines MARGINS_LEFT, RIGHT, BOTTOM and TOP.
void MarginsShrink(u32 sides, FrameRect& remaining, f32 amount);
void MarginsShrinkMeasure(u32 sides, FrameRect& remaining, f32 amount, FrameSize& totalSize);
