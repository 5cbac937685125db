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
    if (axis.sizeFlags & MARGINS_WIDTH_MAX)
        size = std::min(size, wanted);
    if (axis.sizeFlags & MARGINS_WIDTH_MIN)
        size = std::max(size, wanted);
    return std::min(size, axis.room);
}

// What the child wants with the room that its flags leave it. A width that is fixed is given to it, so that wrapped
// text has its right height.
FrameSize Measure(HFrame frame, u32 flags, const FrameRect& remaining, const MarginsSize* size, bool countsFull) {
    constexpr u32 heightShift = 3;
    const MarginsSize wanted = size ? *size : MarginsSize{};
    // Nothing is left where a window is smaller than what it holds.
    const Axis width{!!(flags & MARGINS_FULL_WIDTH), wanted.flags, std::max(remaining.Width(), 0.f)};
    const Axis height{!!(flags & MARGINS_FULL_HEIGHT), wanted.flags >> heightShift, std::max(remaining.Height(), 0.f)};
    const bool isWidthExact = width.sizeFlags & MARGINS_WIDTH_EXACT;
    const FrameSize desired = FrameGetDesiredSize(
        frame,
        {isWidthExact || width.sizeFlags & MARGINS_WIDTH_MAX ? std::min(wanted.width, width.room) : width.room,
         height.room});
    FrameSize result = {Limit(width, desired.width, wanted.width), Limit(height, desired.height, wanted.height)};
    if (countsFull && width.isFull)
        result.width = std::min(desired.width, width.room);
    if (countsFull && height.isFull)
        result.height = std::min(desired.height, height.room);
    return result;
}

void Take(u32 flags, FrameRect& remaining, FrameSize size) {
    if (flags & MARGINS_TAKE_WIDTH)
        MarginsShrink(flags & MARGINS_RIGHT ? MARGINS_RIGHT : MARGINS_LEFT, remaining, size.width);
    if (flags & MARGINS_TAKE_HEIGHT)
        MarginsShrink(flags & MARGINS_BOTTOM ? MARGINS_BOTTOM : MARGINS_TOP, remaining, size.height);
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

void MarginsPlaceFrame(HFrame frame, u32 flags, FrameRect& remaining, MarginsSize* size) {
    const FrameSize result = Measure(frame, flags, remaining, size, false);
    const bool isCentred = flags & MARGINS_CENTRE;
    const f32 x = Place(remaining.left, remaining.right, result.width, flags & MARGINS_LEFT, flags & MARGINS_RIGHT,
                        isCentred, true);
    const f32 y = Place(remaining.bottom, remaining.top, result.height, flags & MARGINS_BOTTOM, flags & MARGINS_TOP,
                        isCentred, false);
    FrameSetRect(frame, {x, y}, result);
    Take(flags, remaining, result);
    Report(size, result);
}

void MarginsMeasureFrame(HFrame frame, u32 flags, FrameRect& remaining, MarginsSize* size, FrameSize& totalSize) {
    const FrameSize result = Measure(frame, flags, remaining, size, true);
    totalSize.width =
        flags & MARGINS_TAKE_WIDTH ? totalSize.width + result.width : std::max(totalSize.width, result.width);
    totalSize.height =
        flags & MARGINS_TAKE_HEIGHT ? totalSize.height + result.height : std::max(totalSize.height, result.height);
    Take(flags, remaining, result);
    Report(size, result);
}

void MarginsShrink(u32 sides, FrameRect& remaining, f32 amount) {
    FrameSize ignored;
    MarginsShrinkMeasure(sides, remaining, amount, ignored);
}

void MarginsShrinkMeasure(u32 sides, FrameRect& remaining, f32 amount, FrameSize& totalSize) {
    ASSERT(sides & (MARGINS_LEFT | MARGINS_RIGHT | MARGINS_BOTTOM | MARGINS_TOP));
    const FrameSize before = remaining.Size();
    if (sides & MARGINS_BOTTOM)
        remaining.bottom = std::min(remaining.bottom + amount, remaining.top);
    if (sides & MARGINS_TOP)
        remaining.top = std::max(remaining.top - amount, remaining.bottom);
    if (sides & MARGINS_LEFT)
        remaining.left = std::min(remaining.left + amount, remaining.right);
    if (sides & MARGINS_RIGHT)
        remaining.right = std::max(remaining.right - amount, remaining.left);
    totalSize.width += before.width - remaining.Width();
    totalSize.height += before.height - remaining.Height();
}
