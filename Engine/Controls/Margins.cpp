#include "Engine/Controls/Margins.h"

#include <algorithm>

namespace {

struct Axis {
    bool isFull;
    u32  sizeFlags;                             // of MarginsSize, shifted to those of the width
    f32  room;
};

f32 Limit(const Axis& axis, f32 size, f32 wanted) {
    if (axis.isFull)
        size = axis.room;
    else if (axis.sizeFlags & MARGINS_WIDTH_EXACT)
        size = wanted;
    if (axis.sizeFlags & MARGINS_WIDTH_AT_MOST)
        size = std::min(size, wanted);
    if (axis.sizeFlags & MARGINS_WIDTH_AT_LEAST)
        size = std::max(size, wanted);
    return std::min(size, axis.room);
}

// What the child wants with the room that its flags leave it. A width that is fixed is given to it, so that wrapped
// text has its right height.
FrameSize Measure(HFrame frame, u32 flags, const FrameRect& left, const MarginsSize* size, bool countsFull) {
    constexpr u32 heightShift = 3;
    const MarginsSize wanted = size ? *size : MarginsSize{};
    // Nothing is left where a window is smaller than what it holds.
    const Axis width{!!(flags & MARGINS_FULL_WIDTH), wanted.flags, std::max(left.Width(), 0.f)};
    const Axis height{!!(flags & MARGINS_FULL_HEIGHT), wanted.flags >> heightShift, std::max(left.Height(), 0.f)};
    const bool isWidthExact = width.sizeFlags & MARGINS_WIDTH_EXACT;
    const FrameSize desired = FrameGetDesiredSize(
        frame,
        {isWidthExact || width.sizeFlags & MARGINS_WIDTH_AT_MOST ? std::min(wanted.width, width.room) : width.room,
         height.room});
    FrameSize result = {Limit(width, desired.width, wanted.width), Limit(height, desired.height, wanted.height)};
    if (countsFull && width.isFull)
        result.width = std::min(desired.width, width.room);
    if (countsFull && height.isFull)
        result.height = std::min(desired.height, height.room);
    return result;
}

void Take(u32 flags, FrameRect& left, FrameSize size) {
    if (flags & MARGINS_TAKE_WIDTH)
        MarginsShrink(flags & MARGINS_RIGHT ? MARGINS_RIGHT : MARGINS_LEFT, left, size.width);
    if (flags & MARGINS_TAKE_HEIGHT)
        MarginsShrink(flags & MARGINS_BOTTOM ? MARGINS_BOTTOM : MARGINS_TOP, left, size.height);
}

void Report(MarginsSize* size, FrameSize result) {
    if (!size)
        return;
    size->width = result.width;
    size->height = result.height;
}

// Along one axis: at an edge, in the middle, or at the edge that comes first.
f32 Place(f32 low, f32 high, f32 size, bool isLow, bool isHigh, bool isCentred, bool startsLow) {
    if (isLow || isHigh)
        return isLow ? low : high - size;
    if (isCentred)
        return (low + high - size) / 2;
    return startsLow ? low : high - size;
}

} // namespace

void MarginsPlaceFrame(HFrame frame, u32 flags, FrameRect& left, MarginsSize* size) {
    const FrameSize result = Measure(frame, flags, left, size, false);
    const bool isCentred = flags & MARGINS_CENTRE;
    const f32 x =
        Place(left.left, left.right, result.width, flags & MARGINS_LEFT, flags & MARGINS_RIGHT, isCentred, true);
    const f32 y =
        Place(left.bottom, left.top, result.height, flags & MARGINS_BOTTOM, flags & MARGINS_TOP, isCentred, false);
    FrameSetRect(frame, {x, y}, result);
    Take(flags, left, result);
    Report(size, result);
}

void MarginsMeasureFrame(HFrame frame, u32 flags, FrameRect& left, MarginsSize* size, FrameSize& total) {
    const FrameSize result = Measure(frame, flags, left, size, true);
    total.width = flags & MARGINS_TAKE_WIDTH ? total.width + result.width : std::max(total.width, result.width);
    total.height = flags & MARGINS_TAKE_HEIGHT ? total.height + result.height : std::max(total.height, result.height);
    Take(flags, left, result);
    Report(size, result);
}

void MarginsShrink(u32 sides, FrameRect& left, f32 amount) {
    FrameSize ignored;
    MarginsShrinkMeasure(sides, left, amount, ignored);
}

void MarginsShrinkMeasure(u32 sides, FrameRect& left, f32 amount, FrameSize& total) {
    ASSERT(sides & (MARGINS_LEFT | MARGINS_RIGHT | MARGINS_BOTTOM | MARGINS_TOP));
    const FrameSize before = left.Size();
    if (sides & MARGINS_BOTTOM)
        left.bottom = std::min(left.bottom + amount, left.top);
    if (sides & MARGINS_TOP)
        left.top = std::max(left.top - amount, left.bottom);
    if (sides & MARGINS_LEFT)
        left.left = std::min(left.left + amount, left.right);
    if (sides & MARGINS_RIGHT)
        left.right = std::max(left.right - amount, left.left);
    total.width += before.width - left.Width();
    total.height += before.height - left.Height();
}
