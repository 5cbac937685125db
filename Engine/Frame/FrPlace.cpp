#include "Engine/Frame/FrInternal.h"

#include <algorithm>
#include <array>

// Placement rules arrange the children of a container in a grid of three columns and three rows. Each rule places a
// child relative to the container or to a child that an earlier rule has placed. Rules only set anchors.

namespace {

constexpr u32 BESIDE = FRAME_RULE_RIGHT_OF | FRAME_RULE_LEFT_OF;
constexpr u32 ABOVE_OR_BELOW = FRAME_RULE_ABOVE | FRAME_RULE_BELOW;
// With these flags, the rule's size is a limit or a margin instead of the child's size.
constexpr u32 SIZE_IS_LIMIT = FRAME_RULE_MAXIMUM | FRAME_RULE_MINIMUM | FRAME_RULE_MARGIN;

struct PlacedChild {
    u32 childId;
    FrameRect rect;
    u32 regionFlags;                        // flags of its row and column
};

// The regions are numbered row by row, from the bottom left to the top right.
enum : u32 { LEFT_COLUMN, CENTRE_COLUMN, RIGHT_COLUMN };
enum : u32 { BOTTOM_ROW, MIDDLE_ROW, TOP_ROW };
constexpr u32 BAND_COUNT = 3;                   // number of rows, and of columns
u32 GetColumn(u32 flags) {
    if (flags & FRAME_RULE_LEFT)
        return LEFT_COLUMN;
    return flags & FRAME_RULE_RIGHT ? RIGHT_COLUMN : CENTRE_COLUMN;
}
u32 GetRow(u32 flags) {
    if (flags & FRAME_RULE_BOTTOM)
        return BOTTOM_ROW;
    return flags & FRAME_RULE_TOP ? TOP_ROW : MIDDLE_ROW;
}
u32 GetRegionIndex(u32 row, u32 column) { return row * BAND_COUNT + column; }
u32 GetRegionIndex(u32 flags) { return GetRegionIndex(GetRow(flags), GetColumn(flags)); }
bool IsInCentreColumn(u32 region) { return region % BAND_COUNT == CENTRE_COLUMN; }
bool IsInMiddleRow(u32 region) { return region / BAND_COUNT == MIDDLE_ROW; }

// The rectangle relative to which a child is placed, and the child's region. Without a reference, the
// rectangle is empty.
struct Reference {
    FrameRect rect;
    u32 regionFlags = 0;
};

// Applies a container's rules, either to place the children or to measure the container.
struct RuleRun {
    CFrame& container;
    FrameSize containerSize;
    bool isMeasuring;
    f32 gap;                                // the height of the standard font
    std::array<FrameRect, 9> regions;       // the part of each region that is in use
    std::vector<PlacedChild> placedChildren;

    RuleRun(CFrame& frame, FrameSize size, bool measure)
        : container(frame), containerSize(size), isMeasuring(measure), gap(FrameGetFontIdHeight(0)) {
        const f32 columns[] = {0, size.width / 2, size.width}, rows[] = {0, size.height / 2, size.height};
        for (u32 row = 0; row < BAND_COUNT; ++row) {
            for (u32 column = 0; column < BAND_COUNT; ++column)
                regions[GetRegionIndex(row, column)] = {columns[column], rows[row], columns[column], rows[row]};
        }
    }

    // Returns the first child that was placed with this id, or null.
    const PlacedChild* FindFirstPlaced(u32 childId) const {
        const auto found = std::ranges::find(placedChildren, childId, &PlacedChild::childId);
        return found == placedChildren.end() ? nullptr : &*found;
    }

    // Returns the child to which the rule refers: the last child that was placed with its id or, if the rule has no id,
    // the last child that was placed. Returns null if there is none.
    const PlacedChild* FindReference(const FramePlacementRule& rule) const {
        if (rule.reference < 0)
            return placedChildren.empty() ? nullptr : &placedChildren.back();
        auto found = std::find_if(placedChildren.rbegin(), placedChildren.rend(),
                                  [&](const PlacedChild& child) { return child.childId == u32(rule.reference); });
        return found == placedChildren.rend() ? nullptr : &*found;
    }

    // Extends the reference's rectangle to its whole column if the new child goes beside it, or to its whole row if the
    // child goes above or below it. So the child is placed past everything there.
    void ExtendToBand(FrameRect& rect, u32 ruleFlags, u32 regionFlags) const {
        if (ruleFlags & BESIDE) {
            for (u32 row = 0; row < BAND_COUNT; ++row) {
                const FrameRect& regionInColumn = regions[GetRegionIndex(row, GetColumn(regionFlags))];
                if (ruleFlags & FRAME_RULE_RIGHT_OF)
                    rect.right = std::max(rect.right, regionInColumn.right);
                else
                    rect.left = std::min(rect.left, regionInColumn.left);
            }
        } else if (ruleFlags & ABOVE_OR_BELOW) {
            for (u32 column = 0; column < BAND_COUNT; ++column) {
                const FrameRect& regionInRow = regions[GetRegionIndex(GetRow(regionFlags), column)];
                if (ruleFlags & FRAME_RULE_ABOVE)
                    rect.top = std::max(rect.top, regionInRow.top);
                else
                    rect.bottom = std::min(rect.bottom, regionInRow.bottom);
            }
        }
    }

    Reference GetReference(const FramePlacementRule& rule) const {
        const PlacedChild* child = FindReference(rule);
        Reference reference;
        if (child)
            reference = {child->rect, child->regionFlags};
        if (child && rule.flags & FRAME_RULE_PAST_BAND)
            ExtendToBand(reference.rect, rule.flags, child->regionFlags);
        if (rule.flags & FRAME_RULE_CONTAINER)
            reference.regionFlags = rule.flags;         // the rule itself chooses the region
        return reference;
    }

    f32 GetGap(const FramePlacementRule& rule) const { return rule.flags & FRAME_RULE_GAP ? gap : 0; }
    FrameSize GetAvailableSize(const FramePlacementRule& rule, const FrameRect& reference) const;
    FrameSize GetSizeByRule(const FramePlacementRule& rule, FrameSize available, const FrameRect& reference) const;
    FrameSize MeasureChild(const FramePlacementRule& rule, CFrame& child, const FrameRect& reference) const;
    FrameSize GetChildSize(const FramePlacementRule& rule, CFrame* child, const FrameRect& reference) const;
    Vec2 GetChildPosition(const FramePlacementRule& rule, const Reference& reference, FrameSize size) const;
    void Apply(const FramePlacementRule& rule);
};

// Changes the dimension that a child shares with its reference: the height if they are side by side, the width if one
// is above the other. `combine` computes the new value from the child's current one and the reference's.
template <typename Combine>
void RelateToReference(u32 flags, FrameSize& size, const FrameRect& reference, Combine combine) {
    if (flags & BESIDE)
        size.height = combine(size.height, reference.Height());
    else if (flags & ABOVE_OR_BELOW)
        size.width = combine(size.width, reference.Width());
}

// The flags for one axis. The low edge is the left or the bottom one.
struct Axis {
    u32 after, before;                      // the child begins at the reference's high edge, or ends at its low one
    u32 alignLow, alignHigh;                // both begin at the same low edge, or end at the same high one
};
constexpr Axis HORIZONTAL = {FRAME_RULE_RIGHT_OF, FRAME_RULE_LEFT_OF, FRAME_RULE_LEFT, FRAME_RULE_RIGHT};
constexpr Axis VERTICAL = {FRAME_RULE_ABOVE, FRAME_RULE_BELOW, FRAME_RULE_BOTTOM, FRAME_RULE_TOP};
struct Edges { f32 low, high; };
Edges GetHorizontalEdges(const FrameRect& rect) { return {rect.left, rect.right}; }
Edges GetVerticalEdges(const FrameRect& rect) { return {rect.bottom, rect.top}; }

bool IsWindow(const CFrame& frame) { return frame.style & FRAME_STYLE_WINDOW; }

// Returns how far the rule's margin moves the child to the right and up.
Vec2 GetOffset(const FramePlacementRule& rule) {
    return rule.flags & FRAME_RULE_MARGIN ? Vec2{rule.size.width, rule.size.height} : Vec2{};
}

// Returns the space that is available for the child on one axis. `length` is the length of the container. `offset`
// moves the child, which has the same effect as moving both edges of the reference.
f32 GetAvailableSpace(u32 flags, const Axis& axis, Edges reference, f32 length, f32 offset, f32 gap) {
    if (flags & FRAME_RULE_CONTAINER)
        return length;
    f32 space = length;
    if (flags & axis.after) {                   // from the reference to the container's high edge
        space = length - reference.high - offset - gap;
    } else if (flags & axis.before) {           // from the container's low edge to the reference
        space = offset + reference.low - gap;
    } else if (flags & axis.alignLow) {         // from the reference's low edge to the container's high edge
        space = length - reference.low - offset;
    } else if (flags & FRAME_RULE_CENTRE) {     // as much on both sides of the reference's centre
        const f32 centre = (reference.low + reference.high) / 2;
        space = 2 * std::min(offset + centre, length - centre - offset);
    } else if (flags & axis.alignHigh) {        // from the container's low edge to the reference's high edge
        space = offset + reference.high;
    }
    return std::min(space, length);
}

// Returns the position of the child's low edge on one axis. `length` is the container's, `size` the child's.
f32 GetPosition(u32 flags, u32 regionFlags, const Axis& axis, Edges reference, f32 length, f32 size, f32 gap) {
    auto getPositionInContainer = [&](u32 alignment) {
        if (alignment & axis.alignLow)
            return 0.0f;
        return alignment & axis.alignHigh ? length - size : (length - size) / 2;
    };
    if (flags & FRAME_RULE_CONTAINER)
        return getPositionInContainer(flags);
    if (flags & axis.after)
        return reference.high + gap;
    if (flags & axis.before)
        return reference.low - size - gap;
    if (flags & axis.alignLow)
        return reference.low;
    if (flags & FRAME_RULE_CENTRE)
        return (reference.low + reference.high) / 2 - size / 2;
    if (flags & axis.alignHigh)
        return reference.high - size;
    return getPositionInContainer(regionFlags);
}

// Returns the size that the rule determines. A dimension is 0 if the child has to be measured for it.
FrameSize RuleRun::GetSizeByRule(const FramePlacementRule& rule, FrameSize available,
                                 const FrameRect& reference) const {
    FrameSize size;
    if (!(rule.flags & SIZE_IS_LIMIT))
        size = rule.size;
    if (rule.flags & FRAME_RULE_FILL_WIDTH && !isMeasuring)
        size.width = available.width;
    if (rule.flags & FRAME_RULE_FILL_HEIGHT && !isMeasuring)
        size.height = available.height;
    if (rule.flags & FRAME_RULE_AS_REFERENCE)
        RelateToReference(rule.flags, size, reference, [](f32, f32 referenceLength) { return referenceLength; });
    return size;
}

FrameSize ApplyMinimum(const FramePlacementRule& rule, FrameSize size, const FrameRect& reference) {
    if (rule.flags & FRAME_RULE_MINIMUM)
        size = {std::max(size.width, rule.size.width), std::max(size.height, rule.size.height)};
    if (rule.flags & FRAME_RULE_AT_LEAST_REFERENCE)
        RelateToReference(rule.flags, size, reference, [](f32 a, f32 b) { return std::max(a, b); });
    return size;
}

FrameSize ApplyMaximum(const FramePlacementRule& rule, FrameSize size, const FrameRect& reference) {
    if (rule.flags & FRAME_RULE_MAXIMUM) {
        // If a rule has both a minimum and a maximum, the maximum is in `maxSize`. Otherwise, it is in `size`.
        const FrameSize maximum = rule.flags & FRAME_RULE_MINIMUM ? rule.maxSize : rule.size;
        if (maximum.width)
            size.width = std::min(size.width, maximum.width);
        if (maximum.height)
            size.height = std::min(size.height, maximum.height);
    }
    if (rule.flags & FRAME_RULE_AT_MOST_REFERENCE)
        RelateToReference(rule.flags, size, reference, [](f32 a, f32 b) { return std::min(a, b); });
    return size;
}

FrameSize RuleRun::GetAvailableSize(const FramePlacementRule& rule, const FrameRect& reference) const {
    const Vec2 offset = GetOffset(rule);
    return {GetAvailableSpace(rule.flags, HORIZONTAL, GetHorizontalEdges(reference), containerSize.width, offset.x,
                              GetGap(rule)),
            GetAvailableSpace(rule.flags, VERTICAL, GetVerticalEdges(reference), containerSize.height, offset.y,
                              GetGap(rule))};
}

// Replaces the dimensions that are 0 with those of the other size.
FrameSize FillMissing(FrameSize size, FrameSize other) {
    return {size.width ? size.width : other.width, size.height ? size.height : other.height};
}

// Returns the size that the rule determines. If it leaves out the width or the height, measures the child. This sends
// messages, which may destroy the child and the container.
FrameSize RuleRun::MeasureChild(const FramePlacementRule& rule, CFrame& child, const FrameRect& reference) const {
    // A window isn't a part of the container, so there is no space for it. 0 would mean that the space is unlimited.
    constexpr FrameSize availableForWindow{1, 1};
    const FrameSize available = IsWindow(child) ? availableForWindow : GetAvailableSize(rule, reference);
    const FrameSize sizeByRule = GetSizeByRule(rule, available, reference);
    if (sizeByRule.width && sizeByRule.height)
        return sizeByRule;
    const FrameSize limitByRule = ApplyMinimum(rule, ApplyMaximum(rule, available, reference), reference);
    const FrameSize measured = FrGetDesiredSize(child, FillMissing(sizeByRule, limitByRule));
    if (!FrIsAlive(child))
        return sizeByRule;
    // From now on, the container is laid out again when the child's size changes.
    child.style |= FRAME_STYLE_RELAYOUT_PARENT | FRAME_STYLE_RESIZE_PARENT;
    return FillMissing(sizeByRule, measured);
}

// Returns the size with which a child is placed. A child that doesn't exist or is skipped gets the rule's minimum size.
// Other children can still be placed relative to it.
FrameSize RuleRun::GetChildSize(const FramePlacementRule& rule, CFrame* child, const FrameRect& reference) const {
    const bool isSkipped = child && child->flags & FR_HIDE_MASK && rule.flags & FRAME_RULE_SKIP_HIDDEN;
    FrameSize size;
    if (child && !isSkipped)
        size = MeasureChild(rule, *child, reference);
    size = ApplyMinimum(rule, size, reference);
    if (isMeasuring && rule.flags & FRAME_RULE_NO_WIDTH)
        size.width = 0;
    if (isMeasuring && rule.flags & FRAME_RULE_NO_HEIGHT)
        size.height = 0;
    return {std::max(size.width, 0.0f), std::max(size.height, 0.0f)};
}

// Returns the child's lower left corner, which may be outside the container.
Vec2 RuleRun::GetChildPosition(const FramePlacementRule& rule, const Reference& reference, FrameSize size) const {
    const f32 x = GetPosition(rule.flags, reference.regionFlags, HORIZONTAL, GetHorizontalEdges(reference.rect),
                              containerSize.width, size.width, GetGap(rule));
    const f32 y = GetPosition(rule.flags, reference.regionFlags, VERTICAL, GetVerticalEdges(reference.rect),
                              containerSize.height, size.height, GetGap(rule));
    return Vec2{x, y} + GetOffset(rule);
}

// Determines the child's size and position. Places the child, unless this run only measures the container.
void RuleRun::Apply(const FramePlacementRule& rule) {
    CFrame* child = FrFindChildById(container, rule.childId);
    const bool isWindow = child && IsWindow(*child);
    if (isMeasuring && isWindow)
        return;
    const Reference reference = GetReference(rule);
    const FrameSize size = GetChildSize(rule, child, reference.rect);
    if (!FrIsAlive(container))
        return;
    Vec2 position = GetChildPosition(rule, reference, size);
    if (!isWindow)                              // keep the child in the container
        position = {std::max(std::min(position.x, containerSize.width - size.width), 0.0f),
                    std::max(std::min(position.y, containerSize.height - size.height), 0.0f)};

    // Later rules can refer to the child and to its region.
    const FrameRect rect{position.x, position.y, position.x + size.width, position.y + size.height};
    FrameRect& region = regions[GetRegionIndex(reference.regionFlags)];
    region = {std::min(region.left, rect.left), std::min(region.bottom, rect.bottom),
              std::max(region.right, rect.right), std::max(region.top, rect.top)};
    placedChildren.push_back({rule.childId, rect, reference.regionFlags});
    if (!isMeasuring && child && FrIsAlive(*child))
        FrPlaceFromBottomLeft(*child, position, size);
}

// Returns false if the container was destroyed. Measuring a child calls its procedures. They may destroy the container,
// or add rules to it, so this copies each rule before it applies it.
bool ApplyRules(RuleRun& run) {
    for (size_t i = 0; i < run.container.rules.size(); ++i) {
        const FramePlacementRule rule = run.container.rules[i];
        run.Apply(rule);
        if (!FrIsAlive(run.container))
            return false;
    }
    return true;
}

// The space that a region needs on one axis. A region in the centre stays centred, so its smaller side gets as much
// space as the larger one.
struct Extent {
    f32 length;
    bool isCentred;
};
Extent GetExtent(f32 low, f32 high, f32 containerLength, bool isCentred) {
    const f32 centre = containerLength / 2;
    return {isCentred ? 2 * std::max(centre - low, high - centre) : high - low, isCentred};
}
Extent GetRegionWidth(const RuleRun& run, u32 region) {
    const FrameRect& rect = run.regions[region];
    return GetExtent(rect.left, rect.right, run.containerSize.width, IsInCentreColumn(region));
}
Extent GetRegionHeight(const RuleRun& run, u32 region) {
    const FrameRect& rect = run.regions[region];
    return GetExtent(rect.bottom, rect.top, run.containerSize.height, IsInMiddleRow(region));
}

// Returns the space that the three regions of a row or column need, with gaps between those that are in use.
f32 GetBandLength(Extent side, Extent centre, Extent otherSide, f32 gap) {
    const s32 usedCount = (side.length > 0) + (centre.length > 0) + (otherSide.length > 0);
    if (!usedCount)
        return 0;
    const f32 length = centre.length > 0 ? centre.length + 2 * std::max(side.length, otherSide.length)
                                         : side.length + otherSide.length;
    return length + f32(usedCount - 1) * gap;
}

f32 GetRowWidth(const RuleRun& run, u32 row) {
    return GetBandLength(GetRegionWidth(run, GetRegionIndex(row, LEFT_COLUMN)),
                         GetRegionWidth(run, GetRegionIndex(row, CENTRE_COLUMN)),
                         GetRegionWidth(run, GetRegionIndex(row, RIGHT_COLUMN)), run.gap);
}
f32 GetColumnHeight(const RuleRun& run, u32 column) {
    return GetBandLength(GetRegionHeight(run, GetRegionIndex(BOTTOM_ROW, column)),
                         GetRegionHeight(run, GetRegionIndex(MIDDLE_ROW, column)),
                         GetRegionHeight(run, GetRegionIndex(TOP_ROW, column)), run.gap);
}

// Returns the space that two neighbouring regions need. If one of them is centred, the space for the other one is
// needed on both of its sides.
f32 GetPairLength(Extent a, Extent b, f32 gap) {
    if (a.isCentred)
        return a.length + 2 * (b.length + gap);
    if (b.isCentred)
        return b.length + 2 * (a.length + gap);
    return a.length + b.length + gap;
}

// Returns the child that is the rule's reference: the one with the given id, or the one placed before the rule's child.
const PlacedChild* FindNeighbour(const RuleRun& run, const FramePlacementRule& rule, const PlacedChild& child) {
    if (rule.reference >= 0)
        return run.FindFirstPlaced(u32(rule.reference));
    return &child == &run.placedChildren.front() ? nullptr : &child - 1;
}

// A child that is aligned with the container can also be next to a reference. For example, a button is at the right
// edge of the container and to the right of a list. The container then needs enough space for both.
void AddSpaceForNeighbour(const RuleRun& run, const FramePlacementRule& rule, FrameSize& size) {
    if (!(rule.flags & FRAME_RULE_CONTAINER) || !(rule.flags & (BESIDE | ABOVE_OR_BELOW)))
        return;
    const PlacedChild* child = run.FindFirstPlaced(rule.childId);
    const PlacedChild* neighbour = child ? FindNeighbour(run, rule, *child) : nullptr;
    if (!neighbour)
        return;
    const u32 region = GetRegionIndex(child->regionFlags), otherRegion = GetRegionIndex(neighbour->regionFlags);
    if (rule.flags & BESIDE) {
        const f32 width = GetPairLength(GetRegionWidth(run, region), GetRegionWidth(run, otherRegion), run.gap);
        size.width = std::max(size.width, width);
    }
    if (rule.flags & ABOVE_OR_BELOW) {
        const f32 height = GetPairLength(GetRegionHeight(run, region), GetRegionHeight(run, otherRegion), run.gap);
        size.height = std::max(size.height, height);
    }
}

}  // namespace

void FrameAddPlacementRule(HFrame id, u32 childId, u32 flags, s32 reference, FrameSize size, FrameSize maxSize) {
    CFrame& container = FrGet(id);
    if (container.rules.empty())
        flags |= FRAME_RULE_CONTAINER;
    container.rules.push_back({childId, flags, reference, size, maxSize});
    FrUpdateSize(container);
    if (FrIsAlive(container))
        FrInvalidateLayout(container);
}

void FrApplyRules(CFrame& container) {
    if (container.rules.empty())
        return;
    constexpr bool isMeasuring = false;
    RuleRun run(container, container.clientRect.Size(), isMeasuring);
    ApplyRules(run);
}

FrameSize FrMeasureRules(CFrame& container, FrameSize available) {
    constexpr bool isMeasuring = true;
    RuleRun run(container, available, isMeasuring);
    if (!ApplyRules(run))
        return {};
    FrameSize size;                         // of the widest row and the highest column
    for (u32 i = 0; i < BAND_COUNT; ++i)
        size = {std::max(size.width, GetRowWidth(run, i)), std::max(size.height, GetColumnHeight(run, i))};
    for (const FramePlacementRule& rule : container.rules)
        AddSpaceForNeighbour(run, rule, size);
    return size;
}
