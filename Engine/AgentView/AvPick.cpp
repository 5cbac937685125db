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

// Returns a score that is lower for agents that are near and in front. Returns nothing if the agent can't be selected.
std::optional<f32> Score(u32 agent) {
    constexpr f32 scorePerHalfTurn = 10, scorePerPriority = 750, maxScore = 4500;
    const CAgent *view = FindAgent(agent), *focus = FindAgent(AgentViewGetFocusAgent());
    const std::optional<f32> priority = view && focus ? view->CategoryTest(s_cycle.mask) : std::nullopt;
    if (!priority)
        return {};
    const Vec2 toAgent = Flat(view->Position() - focus->Position()), facing = focus->Direction();
    const f32 angle = std::fabs(std::atan2(facing.x * toAgent.y - facing.y * toAgent.x, Vec2Dot(facing, toAgent)));
    const f32 score = angle / PI * scorePerHalfTurn + scorePerPriority * *priority + Vec2Length(toAgent);
    return score <= maxScore ? std::optional(score) : std::nullopt;
}

// Selects the next or the previous agent. Starts from `selected`, if the mask includes it, otherwise from the agent
// that was visited last.
u32 SelectNext(u32 mask, bool isBackward, u32 selected) {
    if (mask != s_cycle.mask)
        s_cycle = {mask};
    std::vector<u32>& visited = s_cycle.visited;
    if (Score(selected)) {
        s_cycle.current = selected;
        if (!std::ranges::count(visited, selected))
            visited.push_back(selected);
    }
    std::erase_if(visited, [](u32 agent) { return agent != s_cycle.current && !Score(agent); });
    if (isBackward)
        std::ranges::reverse(visited);

    // Continue with the agents that were visited before. After the last one, look for another agent.
    u32 next = 0;
    const auto found = std::ranges::find(visited, s_cycle.current);
    if (found != visited.end() && found + 1 != visited.end()) {
        next = found[1];
    } else {
        f32 bestScore = NEVER;
        for (auto& [agent, view] : GetViews()) {
            const std::optional<f32> score = Score(agent);
            if (!score || std::ranges::count(visited, agent))
                continue;
            const f32 order = isBackward ? -*score : *score;
            if (order < bestScore) {
                bestScore = order;
                next = agent;
            }
        }
        if (!next && !visited.empty()) {                // all agents have been visited: start again
            next = Score(visited.front()) ? visited.front() : 0;
            visited.erase(visited.begin());
        }
        if (next)
            visited.push_back(next);
    }

    if (isBackward)
        std::ranges::reverse(visited);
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
    found = visited.erase(found);
    if (s_cycle.current == agent)
        s_cycle.current = found != visited.end() ? *found : visited.empty() ? 0 : visited.front();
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

// If the ray hits the cylinder of an agent's body, that has precedence over other drawn parts. Agents between the
// camera and its subject can only be picked by their drawn parts.
u32 AgentViewPick(u32 mask, Vec2 screen) {
    constexpr f32 scorePerPriority = 200, minPartDistance = 20, defaultBodyDistance = 500, spread = 0.01f;
    // The tolerance is larger for agents that are already hovered, so that their names don't flicker.
    constexpr f32 hoverTolerance = 0.025f, hoveredTolerance = 0.125f;
    Vec3 origin, direction;
    GrTransUnproject(origin, false, screen);
    GrTransScreenDirection(direction, screen);
    f32 length = VIEW_DISTANCE;
    MapIntersectTerrain(origin, direction, length);
    const auto* focus = FindAgent(AgentViewGetFocusAgent());
    const f32 minBodyDistance = focus ? 0.9f * Vec3Length(focus->Position() - origin) : defaultBodyDistance;

    struct Best {
        u32 agent = 0;
        f32 score = NEVER;
    } body, part;
    for (auto& [agent, view] : GetViews()) {
        const std::optional<f32> priority = IsVisible(*view) && view->Alpha() ? view->CategoryTest(mask) : std::nullopt;
        const f32 tolerance = view->Has(VIEW_HOVERED) ? hoveredTolerance : hoverTolerance;
        view->SetFlag(VIEW_HOVERED, priority && IsShown() && view->HitCylinder(origin, direction, length, tolerance));
        if (!priority)
            continue;
        const auto consider = [&, agent = agent](Best& best, f32 distance, f32 minDistance) {
            const f32 score = std::min(length, scorePerPriority * *priority + distance);
            if (score > minDistance && score <= best.score)
                best = {agent, score};
        };
        if (f32 distance = length; view->HitTest(origin, direction, distance))
            consider(body, distance, minBodyDistance);
        if (!body.agent)
            for (const auto& model : GetDrawnModels(*view))
                if (f32 distance = length; GrModelIntersectRay(model.get(), origin, direction, spread, distance))
                    consider(part, distance, minPartDistance);
    }
    return body.agent ? body.agent : part.agent;
}
