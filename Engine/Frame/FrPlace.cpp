#include "Engine/Frame/FrInternal.h"

#include <algorithm>
#include <array>

// Placement rules put the children of a container one after another into three columns by three rows, each relative to
// the container or to a child that an earlier rule placed. They only write ordinary anchors into the children.

namespace {

constexpr u32 BESIDE = FRAME_RULE_RIGHT_OF | FRAME_RULE_LEFT_OF;
constexpr u32 OVER_OR_UNDER = FRAME_RULE_ABOVE | FRAME_RULE_BELOW;
constexpr u32 SIZE_IS_LIMIT = FRAME_RULE_MAXIMUM | FRAME_RULE_MINIMUM | FRAME_RULE_MARGIN;

struct Placed {
    u32 childId;
    FrameRect rect;
    u32 region;                             // flags that name it
};

// Column 0 is the middle one, 1 the left, 2 the right; row 0 the lowest.
u32 ColumnOf(u32 flags) { return flags & FRAME_RULE_LEFT ? 1 : flags & FRAME_RULE_RIGHT ? 2 : 0; }
u32 RowOf(u32 flags) { return flags & FRAME_RULE_BOTTOM ? 0 : flags & FRAME_RULE_TOP ? 2 : 1; }
constexpr u32 MIDDLE_ROW = 1;

struct Run {
    CFrame& container;
    FrameSize size;
    bool measuring;
    f32 gap;                                // the height of the standard font
    std::array<FrameRect, 9> regions;
    std::vector<Placed> placed;

    Run(CFrame& frame, FrameSize available, bool measure)
        : container(frame), size(available), measuring(measure), gap(FrameGetFontIdHeight(0)) {
        const f32 columns[] = {size.width / 2, 0, size.width}, rows[] = {0, size.height / 2, size.height};
        for (u32 i = 0; i < 9; ++i)
            regions[i] = {columns[i % 3], rows[i / 3], columns[i % 3], rows[i / 3]};
    }

    FrameRect& Region(u32 flags) { return regions[RowOf(flags) * 3 + ColumnOf(flags)]; }

    const Placed* Reference(const FramePlacementRule& rule) const {
        if (rule.reference < 0)
            return placed.empty() ? nullptr : &placed.back();
        auto found = std::find_if(placed.rbegin(), placed.rend(),
                                  [&](const Placed& p) { return p.childId == u32(rule.reference); });
        return found == placed.rend() ? nullptr : &*found;
    }

    // So that what stands beside a column clears all of it.
    void WidenToBand(FrameRect& rect, u32 ruleFlags, u32 region) const {
        for (u32 i = 0; i < 3; ++i) {
            const FrameRect& column = regions[i * 3 + ColumnOf(region)];
            const FrameRect& row = regions[RowOf(region) * 3 + i];
            if (ruleFlags & FRAME_RULE_RIGHT_OF)
                rect.right = std::max(rect.right, column.right);
            else if (ruleFlags & FRAME_RULE_LEFT_OF)
                rect.left = std::min(rect.left, column.left);
            else if (ruleFlags & FRAME_RULE_ABOVE)
                rect.top = std::max(rect.top, row.top);
            else if (ruleFlags & FRAME_RULE_BELOW)
                rect.bottom = std::min(rect.bottom, row.bottom);
        }
    }

    void Place(const FramePlacementRule& rule);
};

// The flags that speak of one axis, and a rectangle's edges on it.
struct Axis {
    u32 behind, before;                     // the child stands past the reference's far edge, or ends at its near one
    u32 low, high;                          // it begins at the near edge, or ends at the far one
};
constexpr Axis HORIZONTAL = {FRAME_RULE_RIGHT_OF, FRAME_RULE_LEFT_OF, FRAME_RULE_LEFT, FRAME_RULE_RIGHT};
constexpr Axis VERTICAL = {FRAME_RULE_ABOVE, FRAME_RULE_BELOW, FRAME_RULE_BOTTOM, FRAME_RULE_TOP};
struct Edges { f32 low, high; };

f32 Available(u32 flags, const Axis& axis, Edges r, f32 whole, f32 margin, f32 gap) {
    f32 centre = (r.low + r.high) / 2, room = whole;
    if (flags & FRAME_RULE_CONTAINER)
        room = whole;
    else if (flags & axis.behind)
        room = whole - r.high - margin - gap;
    else if (flags & axis.before)
        room = margin + r.low - gap;
    else if (flags & axis.low)
        room = whole - r.low - margin;
    else if (flags & FRAME_RULE_CENTRE)
        room = 2 * std::min(margin + centre, whole - centre - margin);
    else if (flags & axis.high)
        room = margin + r.high;
    return std::min(room, whole);
}

f32 Position(u32 flags, u32 region, const Axis& axis, Edges r, f32 whole, f32 size, f32 gap) {
    auto inRegion = [&](u32 of) { return of & axis.low ? 0 : of & axis.high ? whole - size : (whole - size) / 2; };
    if (flags & FRAME_RULE_CONTAINER)
        return inRegion(flags);
    if (flags & axis.behind)
        return r.high + gap;
    if (flags & axis.before)
        return r.low - size - gap;
    if (flags & axis.low)
        return r.low;
    if (flags & FRAME_RULE_CENTRE)
        return (r.low + r.high) / 2 - size / 2;
    if (flags & axis.high)
        return r.high - size;
    return inRegion(region);
}

void Run::Place(const FramePlacementRule& rule) {
    CFrame* child = FrChildById(container, rule.childId);
    bool window = child && child->style & FRAME_STYLE_WINDOW;
    if (measuring && window)
        return;
    u32 flags = rule.flags;
    Vec2 margin = flags & FRAME_RULE_MARGIN ? Vec2{rule.sizeA.width, rule.sizeA.height} : Vec2{};
    f32 space = flags & FRAME_RULE_GAP ? gap : 0;
    const Placed* reference = Reference(rule);
    FrameRect r = reference ? reference->rect : FrameRect{};
    u32 region = flags & FRAME_RULE_CONTAINER ? flags : reference ? reference->region : 0;
    if (flags & FRAME_RULE_PAST_BAND && reference)
        WidenToBand(r, flags, reference->region);
    const Edges across{r.left, r.right}, up{r.bottom, r.top};

    FrameSize wanted;
    bool hidden = child && child->flags & FR_HIDE_MASK && flags & FRAME_RULE_SKIP_HIDDEN;
    if (child && !hidden) {
        if (!(flags & SIZE_IS_LIMIT))
            wanted = rule.sizeA;
        FrameSize room{1, 1};
        if (!window)
            room = {Available(flags, HORIZONTAL, across, size.width, margin.x, space),
                    Available(flags, VERTICAL, up, size.height, margin.y, space)};
        if (flags & FRAME_RULE_FILL_WIDTH && !measuring)
            wanted.width = room.width;
        if (flags & FRAME_RULE_FILL_HEIGHT && !measuring)
            wanted.height = room.height;
        if (flags & FRAME_RULE_MAXIMUM) {
            FrameSize most = flags & FRAME_RULE_MINIMUM ? rule.sizeB : rule.sizeA;
            room.width = most.width ? std::min(room.width, most.width) : room.width;
            room.height = most.height ? std::min(room.height, most.height) : room.height;
        }
        if (flags & FRAME_RULE_AT_MOST_REFERENCE) {
            if (flags & BESIDE)
                room.height = std::min(room.height, r.Height());
            else if (flags & OVER_OR_UNDER)
                room.width = std::min(room.width, r.Width());
        }
        if (flags & FRAME_RULE_MINIMUM)
            room = {std::max(room.width, rule.sizeA.width), std::max(room.height, rule.sizeA.height)};
        if (flags & FRAME_RULE_AT_LEAST_REFERENCE) {
            if (flags & BESIDE)
                room.height = std::max(room.height, r.Height());
            else if (flags & OVER_OR_UNDER)
                room.width = std::max(room.width, r.Width());
        }
        if (flags & FRAME_RULE_AS_REFERENCE) {
            if (flags & BESIDE)
                wanted.height = r.Height();
            else if (flags & OVER_OR_UNDER)
                wanted.width = r.Width();
        }
        if (!wanted.width || !wanted.height) {
            FrameSize measured = FrDesiredSize(*child, {wanted.width ? wanted.width : room.width,
                                                        wanted.height ? wanted.height : room.height});
            if (!FrAlive(container))
                return;
            if (!FrAlive(*child)) {
                child = nullptr;
            } else {
                wanted.width = wanted.width ? wanted.width : measured.width;
                wanted.height = wanted.height ? wanted.height : measured.height;
                // A new size of the child is from now on a matter of the container.
                child->style |= FRAME_STYLE_SIZE_PARENT | FRAME_STYLE_SIZE_PARENTS;
            }
        }
    }
    if (flags & FRAME_RULE_MINIMUM)
        wanted = {std::max(wanted.width, rule.sizeA.width), std::max(wanted.height, rule.sizeA.height)};
    if (flags & FRAME_RULE_AT_LEAST_REFERENCE) {
        if (flags & BESIDE)
            wanted.height = std::max(wanted.height, r.Height());
        else if (flags & OVER_OR_UNDER)
            wanted.width = std::max(wanted.width, r.Width());
    }
    if (measuring && flags & FRAME_RULE_NO_WIDTH)
        wanted.width = 0;
    if (measuring && flags & FRAME_RULE_NO_HEIGHT)
        wanted.height = 0;
    wanted = {std::max(wanted.width, 0.0f), std::max(wanted.height, 0.0f)};

    f32 x = Position(flags, region, HORIZONTAL, across, size.width, wanted.width, space) + margin.x;
    f32 y = Position(flags, region, VERTICAL, up, size.height, wanted.height, space) + margin.y;
    if (!window) {
        x = std::max(std::min(x, size.width - wanted.width), 0.0f);
        y = std::max(std::min(y, size.height - wanted.height), 0.0f);
    }
    FrameRect rect{x, y, x + wanted.width, y + wanted.height};
    FrameRect& grown = Region(region);
    grown = {std::min(grown.left, rect.left), std::min(grown.bottom, rect.bottom), std::max(grown.right, rect.right),
             std::max(grown.top, rect.top)};
    placed.push_back({rule.childId, rect, region});
    if (!measuring && child)
        FrPlaceLeftBottom(*child, {x, y}, wanted);
}

// Rules may be added by the procedures that are asked meanwhile.
bool PlaceAll(Run& run) {
    for (size_t i = 0; i < run.container.rules.size(); ++i) {
        FramePlacementRule rule = run.container.rules[i];
        run.Place(rule);
        if (!FrAlive(run.container))
            return false;
    }
    return true;
}

// What a region needs on one axis. One in the middle grows to both sides.
f32 Extent(f32 low, f32 high, f32 whole, bool middle) {
    return middle ? 2 * std::max(whole / 2 - low, high - whole / 2) : high - low;
}
f32 ExtentX(const Run& run, u32 region) {
    const FrameRect& r = run.regions[region];
    return Extent(r.left, r.right, run.size.width, region % 3 == 0);
}
f32 ExtentY(const Run& run, u32 region) {
    const FrameRect& r = run.regions[region];
    return Extent(r.bottom, r.top, run.size.height, region / 3 == MIDDLE_ROW);
}

f32 Band(f32 side, f32 middle, f32 otherSide, f32 gap) {
    s32 used = (side > 0) + (middle > 0) + (otherSide > 0);
    if (!used)
        return 0;
    f32 need = middle > 0 ? middle + 2 * std::max(side, otherSide) : side + otherSide;
    return need + f32(used - 1) * gap;
}

f32 Neighbours(f32 own, bool ownMiddle, f32 other, bool otherMiddle, f32 gap) {
    if (ownMiddle)
        return own + 2 * (other + gap);
    return otherMiddle ? other + 2 * (own + gap) : own + other + gap;
}

// A rule that counts from the container may still stand beside another one.
void RaiseForNeighbours(const Run& run, const FramePlacementRule& rule, FrameSize& need) {
    if (!(rule.flags & FRAME_RULE_CONTAINER) || !(rule.flags & (BESIDE | OVER_OR_UNDER)))
        return;
    auto own = std::find_if(run.placed.begin(), run.placed.end(),
                            [&](const Placed& p) { return p.childId == rule.childId; });
    if (own == run.placed.end())
        return;
    auto other = own;
    if (rule.reference < 0)
        other = own == run.placed.begin() ? run.placed.end() : own - 1;
    else
        other = std::find_if(run.placed.begin(), run.placed.end(),
                             [&](const Placed& p) { return p.childId == u32(rule.reference); });
    if (other == run.placed.end())
        return;
    u32 a = RowOf(own->region) * 3 + ColumnOf(own->region), b = RowOf(other->region) * 3 + ColumnOf(other->region);
    if (rule.flags & BESIDE)
        need.width = std::max(need.width, Neighbours(ExtentX(run, a), a % 3 == 0, ExtentX(run, b), b % 3 == 0,
                                                     run.gap));
    if (rule.flags & OVER_OR_UNDER)
        need.height = std::max(need.height, Neighbours(ExtentY(run, a), a / 3 == MIDDLE_ROW, ExtentY(run, b),
                                                       b / 3 == MIDDLE_ROW, run.gap));
}

}  // namespace

void FrameAddPlacementRule(HFrame id, u32 childId, u32 flags, s32 reference, FrameSize sizeA, FrameSize sizeB) {
    CFrame& container = FrGet(id);
    if (container.rules.empty())
        flags |= FRAME_RULE_CONTAINER;
    container.rules.push_back({childId, flags, reference, sizeA, sizeB});
    FrUpdateSize(container);
    if (FrAlive(container))
        FrInvalidateLayout(container);
}

void FrRulesApply(CFrame& container) {
    if (container.rules.empty())
        return;
    Run run(container, container.clientRect.Size(), false);
    PlaceAll(run);
}

FrameSize FrRulesMeasure(CFrame& container, FrameSize available) {
    Run run(container, available, true);
    if (!PlaceAll(run))
        return {};
    FrameSize need;
    for (u32 i = 0; i < 3; ++i) {
        u32 row = i * 3;
        need.width = std::max(need.width,
                              Band(ExtentX(run, row + 1), ExtentX(run, row), ExtentX(run, row + 2), run.gap));
        need.height = std::max(need.height, Band(ExtentY(run, i), ExtentY(run, 3 + i), ExtentY(run, 6 + i), run.gap));
    }
    for (const FramePlacementRule& rule : container.rules)
        RaiseForNeighbours(run, rule, need);
    return need;
}
