#include "Engine/Controls/Margins.h"

#include <algorithm>

namespace {

// MarginsSize::flags for one axis. The flags for the height follow those for the width.
enum : u32 {
    LIMIT_EXACT = MARGINS_WIDTH_EXACT, LIMIT_MAX = MARGINS_WIDTH_MAX, LIMIT_MIN = MARGINS_WIDTH_MIN,
};
constexpr u32 HEIGHT_SHIFT = 3;                 // from MARGINS_WIDTH_... to MARGINS_HEIGHT_...

struct Axis {
    bool isFull;                                // the child fills the available length
    u32  limitFlags;
    f32  available;
};

// Returns the width or height that a child gets when it is placed.
f32 GetPlacedLength(const Axis& axis, f32 desired, f32 limit) {
    f32 length = desired;
    if (axis.isFull)
        length = axis.available;
    else if (axis.limitFlags & LIMIT_EXACT)
        length = limit;
    if (axis.limitFlags & LIMIT_MAX)
        length = std::min(length, limit);
    if (axis.limitFlags & LIMIT_MIN)
        length = std::max(length, limit);
    return std::min(length, axis.available);
}

// Returns the width or height that a child adds to the measured size of the window. A child that fills the available
// length adds only what it needs, and its limits don't apply until it is placed.
f32 GetMeasuredLength(const Axis& axis, f32 desired, f32 limit) {
    return axis.isFull ? std::min(desired, axis.available) : GetPlacedLength(axis, desired, limit);
}

// Returns the size that a child gets in the remaining area. If `forWindowSize` is true, returns how much the child adds
// to the measured size of the window instead. If the width is limited, the child is measured with that width, so that
// wrapped text has the right height.
FrameSize GetChildSize(HFrame frame, u32 flags, const FrameRect& remaining, const MarginsSize* size,
                       bool forWindowSize) {
    const MarginsSize limits = size ? *size : MarginsSize{};
    // The remaining area can have a negative size if the window is smaller than its content.
    const Axis width{!!(flags & MARGINS_FULL_WIDTH), limits.flags, std::max(remaining.Width(), 0.f)};
    const Axis height{!!(flags & MARGINS_FULL_HEIGHT), limits.flags >> HEIGHT_SHIFT, std::max(remaining.Height(), 0.f)};
    const bool isWidthLimited = width.limitFlags & (LIMIT_EXACT | LIMIT_MAX);
    const f32 maxWidth = isWidthLimited ? std::min(limits.width, width.available) : width.available;
    const FrameSize desired = FrameGetDesiredSize(frame, {maxWidth, height.available});
    const auto getLength = forWindowSize ? GetMeasuredLength : GetPlacedLength;
    return {getLength(width, desired.width, limits.width), getLength(height, desired.height, limits.height)};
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
    const FrameSize result = GetChildSize(frame, flags, remaining, size, false);
    FrameSetRect(frame, GetPosition(flags, remaining, result), result);
    SubtractChild(flags, remaining, result);
    StoreSize(size, result);
}

void MarginsMeasureFrame(HFrame frame, u32 flags, FrameRect& remaining, MarginsSize* size, FrameSize& totalSize) {
    const FrameSize result = GetChildSize(frame, flags, remaining, size, true);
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
