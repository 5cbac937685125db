#include "Engine/Path/PathBuild.h"

#include <algorithm>
#include <numeric>
#include <set>

using namespace IPath;

namespace {

using Cuts = std::vector<std::vector<Point>>;     // by segment

bool HaveOppositeSigns(s64 a, s64 b) { return (a < 0 && b > 0) || (a > 0 && b < 0); }

// Adds the points at which two segments have to be cut: either where they cross each other, or where an end of one lies
// on the other.
void AddCuts(const PathSegment& a, const PathSegment& b, std::vector<Point>& cutsOfA, std::vector<Point>& cutsOfB) {
    const auto addUnlessEnd = [](const PathSegment& segment, const Point& p, std::vector<Point>& cuts) {
        if (p != segment.upper && p != segment.lower)
            cuts.push_back(p);
    };
    const s64 upperSide = b.SideOf(a.upper), lowerSide = b.SideOf(a.lower);
    const bool doCross =
        HaveOppositeSigns(upperSide, lowerSide) && HaveOppositeSigns(a.SideOf(b.upper), a.SideOf(b.lower));
    if (doCross) {
        const f64 t = f64(upperSide) / (f64(upperSide) - f64(lowerSide));
        const Point crossing = {.y = a.upper.y + s32(std::lround(t * (a.lower.y - a.upper.y))),
                                .x = a.upper.x + s32(std::lround(t * (a.lower.x - a.upper.x)))};
        addUnlessEnd(a, crossing, cutsOfA);
        addUnlessEnd(b, crossing, cutsOfB);
        return;
    }
    const auto addEndsOnSegment = [](const PathSegment& segment, const PathSegment& other, std::vector<Point>& cuts) {
        for (const Point& end : {other.upper, other.lower})
            if (end < segment.upper && end > segment.lower && segment.SideOf(end) == 0)
                cuts.push_back(end);
    };
    addEndsOnSegment(a, b, cutsOfA);
    addEndsOnSegment(b, a, cutsOfB);
}

// Finds the points at which the segments have to be cut. Goes through the segments from the lowest to the highest, and
// compares each with the previous ones that reach up to its lower end.
Cuts FindCuts(const std::vector<PathSegment>& segments) {
    std::vector<u32> order(segments.size());
    std::vector<u32> active;                      // the segments before the current one that are high enough
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, {}, [&](u32 i) { return segments[i].lower.y; });
    Cuts cuts(segments.size());
    for (u32 i : order) {
        const PathSegment& a = segments[i];
        const auto [left, right] = std::minmax(a.upper.x, a.lower.x);
        std::erase_if(active, [&](u32 j) { return segments[j].upper.y < a.lower.y; });
        for (u32 j : active) {
            const PathSegment& b = segments[j];
            if (std::min(b.upper.x, b.lower.x) <= right && std::max(b.upper.x, b.lower.x) >= left)
                AddCuts(a, b, cuts[i], cuts[j]);
        }
        active.push_back(i);
    }
    return cuts;
}

// Cuts each segment at the points in `cuts`. If several pieces are the same, only the first one is returned.
std::vector<PathSegment> CutSegments(const std::vector<PathSegment>& segments, Cuts cuts) {
    std::vector<PathSegment> pieces;
    std::set<std::pair<Point, Point>> existing;
    for (size_t i = 0; i < segments.size(); ++i) {
        const PathSegment& segment = segments[i];
        // Sort the cuts along the segment.
        std::ranges::sort(cuts[i], {}, [&](const Point& p) {
            const s64 distance =
                s64(p.x) * (segment.lower.x - segment.upper.x) + s64(p.y) * (segment.lower.y - segment.upper.y);
            return std::pair(distance, p);
        });
        cuts[i].push_back(segment.lower);
        Point from = segment.upper;
        for (const Point& to : cuts[i]) {
            const PathSegment piece = PathSegment::Between(from, to, segment.portal);
            if (piece.upper != piece.lower && existing.insert({piece.upper, piece.lower}).second)
                pieces.push_back(piece);
            from = to;
        }
    }
    return pieces;
}

} // namespace

// Cuts the segments until none of them cross. This takes several rounds: the coordinates of crossings are rounded,
// which bends both segments a little, so that they may now cross others.
bool IPath::PathSplitSegments(std::vector<PathSegment>& segments) {
    constexpr u32 maxRounds = 50;
    constexpr size_t maxSegments = 2'000'000;
    for (u32 round = 0; round < maxRounds && segments.size() <= maxSegments; ++round) {
        Cuts cuts = FindCuts(segments);
        const bool isFinished = std::ranges::all_of(cuts, &std::vector<Point>::empty);
        segments = CutSegments(segments, std::move(cuts));
        if (isFinished)
            return true;
    }
    return false;
}
