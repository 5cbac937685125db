#include "Engine/AgentView/AvPick.h"

#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/MapQuery.h"

#include <algorithm>

namespace IAgentView {

namespace {

// The agents that the player cycles through. They keep the order in which they were visited, even if they move.
struct Cycle {
    u32 mask = 0;
    u32 current = 0;
    std::vector<u32> visited;
} s_cycle;

// Returns the cost of selecting an agent, which is lower for agents that are near and in front. Returns nothing if the
// agent can't be selected.
std::optional<f32> GetCost(u32 agent) {
    constexpr f32 costPerHalfTurn = 10, costPerRank = 750, maxCost = 4500;
    const CAgent *view = FindAgent(agent), *focus = FindAgent(AgentViewGetFocusAgent());
    const std::optional<f32> rank = view && focus ? view->CategoryTest(s_cycle.mask) : std::nullopt;
    if (!rank)
        return {};
    const Vec2 toAgent = Flat(view->Position() - focus->Position()), facing = focus->Direction();
    const f32 angle = std::fabs(std::atan2(facing.x * toAgent.y - facing.y * toAgent.x, Vec2Dot(facing, toAgent)));
    const f32 cost = angle / PI * costPerHalfTurn + costPerRank * *rank + Vec2Length(toAgent);
    return cost <= maxCost ? std::optional(cost) : std::nullopt;
}

// Of the agents that aren't in the cycle yet, returns the one with the lowest cost or, going backward, with the
// highest. Returns 0 if there is none.
u32 FindUnvisited(bool isBackward) {
    u32 best = 0;
    f32 bestOrder = NEVER;
    for (auto& [agent, view] : GetViews()) {
        const std::optional<f32> cost = GetCost(agent);
        if (!cost || std::ranges::count(s_cycle.visited, agent))
            continue;
        const f32 order = isBackward ? -*cost : *cost;
        if (order < bestOrder) {
            bestOrder = order;
            best = agent;
        }
    }
    return best;
}

// Removes the first agent of the cycle or, going backward, the last one. Returns it, or 0 if it can't be selected.
u32 TakeFromOtherEnd(bool isBackward) {
    std::vector<u32>& visited = s_cycle.visited;
    if (visited.empty())
        return 0;
    const auto otherEnd = isBackward ? visited.end() - 1 : visited.begin();
    const u32 agent = *otherEnd;
    visited.erase(otherEnd);
    return GetCost(agent) ? agent : 0;
}

// Adds an agent at the end of the cycle or, going backward, at the beginning, and returns it. If all agents have been
// visited, moves the one at the other end: A, B, C becomes B, C, A or, going backward, C, A, B. Returns 0 if there is
// none.
u32 ExtendCycle(bool isBackward) {
    std::vector<u32>& visited = s_cycle.visited;
    u32 next = FindUnvisited(isBackward);
    if (!next)
        next = TakeFromOtherEnd(isBackward);
    if (next)
        visited.insert(isBackward ? visited.begin() : visited.end(), next);
    return next;
}

// Returns the agent that follows the current one in the cycle or, going backward, the one before it. Returns 0 if the
// current one is the last in this direction.
u32 FindVisitedNeighbour(bool isBackward) {
    const std::vector<u32>& visited = s_cycle.visited;
    const auto current = std::ranges::find(visited, s_cycle.current);
    if (current == visited.end())
        return 0;
    if (isBackward)
        return current == visited.begin() ? 0 : current[-1];
    return current + 1 == visited.end() ? 0 : current[1];
}

// Selects the next or the previous agent. Starts from `selected`, if the mask includes it, otherwise from the agent
// that was visited last.
u32 SelectNext(u32 mask, bool isBackward, u32 selected) {
    if (mask != s_cycle.mask)
        s_cycle = {mask};
    std::vector<u32>& visited = s_cycle.visited;
    if (GetCost(selected)) {
        s_cycle.current = selected;
        if (!std::ranges::count(visited, selected))
            visited.push_back(selected);
    }
    // The current agent stays even if it can't be selected any more, because the search continues from its position.
    std::erase_if(visited, [](u32 agent) { return agent != s_cycle.current && !GetCost(agent); });

    u32 next = FindVisitedNeighbour(isBackward);
    if (!next)
        next = ExtendCycle(isBackward);
    s_cycle.current = next;
    AgentViewSelect(next);
    return next;
}

}  // namespace

void PickOnAgentRemoved(u32 agent) {
    std::vector<u32>& visited = s_cycle.visited;
    auto found = std::ranges::find(visited, agent);
    if (found == visited.end())
        return;
    found = visited.erase(found);                       // now the agent that followed
    if (s_cycle.current != agent)
        return;
    if (found != visited.end())
        s_cycle.current = *found;
    else
        s_cycle.current = visited.empty() ? 0 : visited.front();
}

void PickReset() { s_cycle = {}; }

}  // namespace IAgentView

using namespace IAgentView;

u32 AgentViewTargetNearest(u32 mask) {
    PickReset();
    return SelectNext(mask, false, 0);
}
u32 AgentViewTargetNext(u32 mask) { return SelectNext(mask, false, AgentViewGetSelection()); }
u32 AgentViewTargetPrev(u32 mask) { return SelectNext(mask, true, AgentViewGetSelection()); }

namespace {

// The ray from the camera through a point on the screen. It ends where it hits the terrain.
struct PointerRay {
    Vec3 origin, direction;
    f32 length = VIEW_DISTANCE;
};
struct Candidate {
    const IAgentView::CAgent& view;
    f32 rank;
};

// The hit with the lowest cost so far. The cost is the distance of the hit, plus a penalty for a higher rank, but at
// most the length of the ray.
struct BestHit {
    u32 agent = 0;
    f32 cost = NEVER;

    // Ignores a hit whose cost is at most `minDistance`, because it is too close to the camera.
    void Add(const Candidate& candidate, f32 distance, f32 minDistance, f32 rayLength) {
        constexpr f32 costPerRank = 200;
        const f32 newCost = std::min(rayLength, costPerRank * candidate.rank + distance);
        if (newCost > minDistance && newCost <= cost) {
            agent = candidate.view.agent;
            cost = newCost;
        }
    }
};

// Marks the agent as hovered if the pointer is on it. `isCandidate` is false for agents that can't be picked.
void UpdateHovered(IAgentView::CAgent& view, bool isCandidate, const PointerRay& ray) {
    // The tolerance is larger for agents that are already hovered, so that their names don't flicker.
    constexpr f32 hoverTolerance = 0.025f, hoveredTolerance = 0.125f;
    const f32 tolerance = view.Has(VIEW_HOVERED) ? hoveredTolerance : hoverTolerance;
    const bool isHovered =
        isCandidate && IsShown() && view.HitCylinder(ray.origin, ray.direction, ray.length, tolerance);
    view.SetFlag(VIEW_HOVERED, isHovered);
}

// Returns the visible agents in the categories of `mask`. Also updates which agents are hovered.
std::vector<Candidate> UpdateHoveredAndFindCandidates(u32 mask, const PointerRay& ray) {
    std::vector<Candidate> candidates;
    for (auto& [agent, view] : GetViews()) {
        std::optional<f32> rank;
        if (IsVisible(*view) && view->Alpha())
            rank = view->CategoryTest(mask);
        UpdateHovered(*view, rank.has_value(), ray);
        if (rank)
            candidates.push_back({*view, *rank});
    }
    return candidates;
}

// Returns the agent whose body is hit, or 0. The body is an upright cylinder. Agents between the camera and its subject
// are skipped.
u32 PickByBody(const std::vector<Candidate>& candidates, const PointerRay& ray) {
    constexpr f32 defaultMinDistance = 500;
    const auto* focus = FindAgent(AgentViewGetFocusAgent());
    f32 minDistance = defaultMinDistance;
    if (focus)                                          // the distance of a point a little in front of the subject
        minDistance = 0.9f * Vec3Length(focus->Position() - ray.origin);
    BestHit best;
    for (const Candidate& candidate : candidates) {
        f32 distance = ray.length;
        if (candidate.view.HitTest(ray.origin, ray.direction, distance))
            best.Add(candidate, distance, minDistance, ray.length);
    }
    return best.agent;
}

// Returns the agent that the ray hits in any drawn part, such as its weapon. Returns 0 if there is none.
u32 PickByDrawnPart(const std::vector<Candidate>& candidates, const PointerRay& ray) {
    constexpr f32 minDistance = 20, spread = 0.01f;     // the ray gets wider, so that thin parts are easier to hit
    BestHit best;
    for (const Candidate& candidate : candidates) {
        for (const auto& model : GetDrawnModels(candidate.view)) {
            f32 distance = ray.length;
            if (GrModelIntersectRay(model.get(), ray.origin, ray.direction, spread, distance))
                best.Add(candidate, distance, minDistance, ray.length);
        }
    }
    return best.agent;
}

}  // namespace

// Returns the agent under the pointer, or 0. Agents whose body is hit take precedence over agents of which only a
// weapon or another drawn part is hit. Also updates which agents are marked as hovered.
u32 AgentViewPick(u32 mask, Vec2 screen) {
    PointerRay ray;
    GrTransUnproject(ray.origin, false, screen);
    GrTransScreenDirection(ray.direction, screen);
    MapIntersectTerrain(ray.origin, ray.direction, ray.length);

    const std::vector<Candidate> candidates = UpdateHoveredAndFindCandidates(mask, ray);
    const u32 agent = PickByBody(candidates, ray);
    return agent ? agent : PickByDrawnPart(candidates, ray);
}
