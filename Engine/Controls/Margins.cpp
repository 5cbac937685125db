#include "Engine/Controls/Margins.h"

#include <algorithm>

namespace {

struct Axis {
    bool isFull;
    u32  sizeFlags;                             // MARGINS_WIDTH_..., also for the height
    f32  available;
};

f32 GetLimitedSize(const Axis& axis, f32 desired, f32 limit) {
    f32 size = desired;
    if (axis.isFull)
        size = axis.available;
    else if (axis.sizeFlags & MARGINS_WIDTH_EXACT)
        size = limit;
    if (axis.sizeFlags & MARGINS_WIDTH_MAX)
        size = std::min(size, limit);
    if (axis.sizeFlags & MARGINS_WIDTH_MIN)
        size = std::max(size, limit);
    return std::min(size, axis.available);
}

// Returns the size of a child in the remaining area. If the width is limited, the child is measured with that width, so
// that wrapped text has the right height. With `isMeasuring`, a child that fills the area only counts with the size it
// needs.
FrameSize MeasureChild(HFrame frame, u32 flags, const FrameRect& remaining, const MarginsSize* size, bool isMeasuring) {
    constexpr u32 heightShift = 3;              // from MARGINS_WIDTH_... to MARGINS_HEIGHT_...
    const MarginsSize limits = size ? *size : MarginsSize{};
    // The remaining area can have a negative size if the window is smaller than its content.
    const Axis width{!!(flags & MARGINS_FULL_WIDTH), limits.flags, std::max(remaining.Width(), 0.f)};
    const Axis height{!!(flags & MARGINS_FULL_HEIGHT), limits.flags >> heightShift, std::max(remaining.Height(), 0.f)};
    const bool isWidthLimited = width.sizeFlags & (MARGINS_WIDTH_EXACT | MARGINS_WIDTH_MAX);
    const f32 maxWidth = isWidthLimited ? std::min(limits.width, width.available) : width.available;
    const FrameSize desired = FrameGetDesiredSize(frame, {maxWidth, height.available});
    FrameSize result = {GetLimitedSize(width, desired.width, limits.width),
                        GetLimitedSize(height, desired.height, limits.height)};
    if (isMeasuring && width.isFull)
        result.width = std::min(desired.width, width.available);
    if (isMeasuring && height.isFull)
        result.height = std::min(desired.height, height.available);
    return result;
}

void SubtractChild(u32 flags, FrameRect& remaining, FrameSize size) {
    if (flags & MARGINS_TAKE_WIDTH)
        MarginsShrink(flags & MARGINS_RIGHT ? MARGINS_RIGHT : MARGINS_LEFT, remaining, size.width);
    if (flags & MARGINS_TAKE_HEIGHT)
        MarginsShrink(flags & MARGINS_BOTTOM ? MARGINS_BOTTOM : MARGINS_TOP, remaining, size.height);
}

void StoreSize(MarginsSize* size, FrameSize result) {
    if (!size)
        return;
    size->width = result.width;
    size->height = result.height;
}

// Returns the lower left corner of a child. Without an alignment, the child is at the top left.
FramePoint GetPosition(u32 flags, const FrameRect& remaining, FrameSize size) {
    FramePoint position{remaining.left, remaining.top - size.height};
    if (flags & MARGINS_CENTRE)
        position = {(remaining.left + remaining.right - size.width) / 2,
                    (remaining.bottom + remaining.top - size.height) / 2};
    if (flags & MARGINS_LEFT)
        position.x = remaining.left;
    else if (flags & MARGINS_RIGHT)
        position.x = remaining.right - size.width;
    if (flags & MARGINS_BOTTOM)
        position.y = remaining.bottom;
    else if (flags & MARGINS_TOP)
        position.y = remaining.top - size.height;
    return position;
}

} // namespace

void MarginsPlaceFrame(HFrame frame, u32 flags, FrameRect& remaining, MarginsSize* size) {
    const FrameSize result = MeasureChild(frame, flags, remaining, size, false);
    FrameSetRect(frame, GetPosition(flags, remaining, result), result);
    SubtractChild(flags, remaining, result);
    StoreSize(size, result);
}

void MarginsMeasureFrame(HFrame frame, u32 flags, FrameRect& remaining, MarginsSize* size, FrameSize& totalSize) {
    const FrameSize result = MeasureChild(frame, flags, remaining, size, true);
    totalSize.width =
        flags & MARGINS_TAKE_WIDTH ? totalSize.width + result.width : std::max(totalSize.width, result.width);
    totalSize.height =
        flags & MARGINS_TAKE_HEIGHT ? totalSize.height + result.height : std::max(totalSize.height, result.height);
    SubtractChild(flags, remaining, result);
    StoreSize(size, result);
}

void MarginsShrink(u32 sides, FrameRect& remaining, f32 amount) {
    FrameSize ignored;
    MarginsShrinkMeasure(sides, remaining, amount, ignored);
}

void MarginsShrinkMeasure(u32 sides, FrameRect& remaining, f32 amount, FrameSize& totalSize) {
    ASSERT(sides & (MARGINS_LEFT | MARGINS_RIGHT | MARGINS_BOTTOM | MARGINS_TOP));
    const FrameSize previousSize = remaining.Size();
    if (sides & MARGINS_BOTTOM)
        remaining.bottom = std::min(remaining.bottom + amount, remaining.top);
    if (sides & MARGINS_TOP)
        remaining.top = std::max(remaining.top - amount, remaining.bottom);
    if (sides & MARGINS_LEFT)
        remaining.left = std::min(remaining.left + amount, remaining.right);
    if (sides & MARGINS_RIGHT)
        remaining.right = std::max(remaining.right - amount, remaining.left);
    totalSize.width += previousSize.width - remaining.Width();
    totalSize.height += previousSize.height - remaining.Height();
}
