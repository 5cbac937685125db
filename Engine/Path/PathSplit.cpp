#include "Engine/Path/PathBuild.h"

#include <algorithm>
#include <numeric>
#include <set>

using namespace IPath;

namespace {

using Cuts = std::vector<std::vector<Point>>;     // by segment

bool AreOpposite(s64 a, s64 b) { return (a < 0 && b > 0) || (a > 0 && b < 0); }

void Meet(const PathSegment& a, const PathSegment& b, std::vector<Point>& cutsOfA, std::vector<Point>& cutsOfB) {
    const auto cut = [](const PathSegment& segment, const Point& p, std::vector<Point>& cuts) {
        if (p != segment.upper && p != segment.lower)
            cuts.push_back(p);
    };
    const s64 above = b.Side(a.upper), below = b.Side(a.lower);
    if (AreOpposite(above, below) && AreOpposite(a.Side(b.upper), a.Side(b.lower))) {
        const f64 t = f64(above) / (f64(above) - f64(below));
        const Point crossing = {a.upper.y + s32(std::lround(t * (a.lower.y - a.upper.y))),
                                a.upper.x + s32(std::lround(t * (a.lower.x - a.upper.x)))};
        cut(a, crossing, cutsOfA);
        cut(b, crossing, cutsOfB);
        return;
    }
    const auto touch = [](const PathSegment& segment, const PathSegment& other, std::vector<Point>& cuts) {
        for (const Point& end : {other.upper, other.lower})
            if (end < segment.upper && end > segment.lower && segment.Side(end) == 0)
                cuts.push_back(end);
    };
    touch(a, b, cutsOfA);
    touch(b, a, cutsOfB);
}

// Sweeps upwards, so that each segment is held only against those beside it.
Cuts FindCuts(const std::vector<PathSegment>& segments) {
    std::vector<u32> order(segments.size()), beside;
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, {}, [&](u32 i) { return segments[i].lower.y; });
    Cuts cuts(segments.size());
    for (u32 i : order) {
        const PathSegment& a = segments[i];
        const auto [left, right] = std::minmax(a.upper.x, a.lower.x);
        std::erase_if(beside, [&](u32 j) { return segments[j].upper.y < a.lower.y; });
        for (u32 j : beside)
            if (const PathSegment& b = segments[j];
                std::min(b.upper.x, b.lower.x) <= right && std::max(b.upper.x, b.lower.x) >= left)
                Meet(a, b, cuts[i], cuts[j]);
        beside.push_back(i);
    }
    return cuts;
}

} // namespace

// A crossing is rounded, which bends both segments a little and may make them cross others: hence the rounds.
bool IPath::PathSplitSegments(std::vector<PathSegment>& segments) {
    constexpr u32 mostRounds = 50;
    constexpr size_t mostSegments = 2'000'000;
    for (u32 round = 0; round < mostRounds && segments.size() <= mostSegments; ++round) {
        Cuts cuts = FindCuts(segments);
        const bool isDone = std::ranges::all_of(cuts, &std::vector<Point>::empty);
        std::vector<PathSegment> pieces;
        std::set<std::pair<Point, Point>> known;
        for (size_t i = 0; i < segments.size(); ++i) {
            const PathSegment& whole = segments[i];
            std::ranges::sort(cuts[i], {}, [&](const Point& p) {
                return std::pair(
                    s64(p.x) * (whole.lower.x - whole.upper.x) + s64(p.y) * (whole.lower.y - whole.upper.y), p);
            });
            cuts[i].push_back(whole.lower);
            Point from = whole.upper;
            for (const Point& to : cuts[i]) {
                const PathSegment piece = PathSegment::Between(std::exchange(from, to), to, whole.portal);
                if (piece.upper != piece.lower && known.insert({piece.upper, piece.lower}).second)
                    pieces.push_back(piece);
            }
        }
        segments = std::move(pieces);
        if (isDone)
            return true;
    }
    return false;
}
