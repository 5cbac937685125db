#include "Engine/AgentView/AvPick.h"

#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/MapQuery.h"

#include <algorithm>

namespace IAgentView {

namespace {

// A round keeps the order in which it has met its agents, however they move meanwhile.
struct Round {
    u32 mask = 0;
    u32 current = 0;
    std::vector<u32> visited;
} s_round;

// Lower for who is nearer and more in front; nothing for who is out of the question.
std::optional<f32> Score(u32 agent) {
    constexpr f32 perHalfTurn = 10, perPriority = 750, worst = 4500;
    const CAgent *view = FindAgent(agent), *focus = FindAgent(AgentViewGetFocusAgent());
    const std::optional<f32> priority = view && focus ? view->CategoryTest(s_round.mask) : std::nullopt;
    if (!priority)
        return {};
    const Vec2 to = Flat(view->Position() - focus->Position()), ahead = focus->Direction();
    const f32 angle = std::fabs(std::atan2(ahead.x * to.y - ahead.y * to.x, Vec2Dot(ahead, to)));
    const f32 score = angle / PI * perHalfTurn + perPriority * *priority + Vec2Length(to);
    return score <= worst ? std::optional(score) : std::nullopt;
}

// From whom the player has selected, if the round is about such; else from the last one.
u32 StepRound(u32 mask, bool isBackward, u32 from) {
    if (mask != s_round.mask)
        s_round = {mask};
    std::vector<u32>& visited = s_round.visited;
    if (Score(from)) {
        s_round.current = from;
        if (!std::ranges::count(visited, from))
            visited.push_back(from);
    }
    std::erase_if(visited, [](u32 agent) { return agent != s_round.current && !Score(agent); });
    if (isBackward)
        std::ranges::reverse(visited);

    u32 next = 0;
    if (const auto at = std::ranges::find(visited, s_round.current); at != visited.end() && at + 1 != visited.end()) {
        next = at[1];
    } else {
        f32 best = NEVER;
        for (auto& [agent, view] : GetViews()) {
            const std::optional<f32> score = Score(agent);
            if (score && (isBackward ? -*score : *score) < best && !std::ranges::count(visited, agent)) {
                best = isBackward ? -*score : *score;
                next = agent;
            }
        }
        if (!next && !visited.empty()) {                // all have had their turn
            next = Score(visited.front()) ? visited.front() : 0;
            visited.erase(visited.begin());
        }
        if (next)
            visited.push_back(next);
    }

    if (isBackward)
        std::ranges::reverse(visited);
    s_round.current = next;
    AgentViewSelect(next);
    return next;
}

}  // namespace

void PickOnAgentRemoved(u32 agent) {
    std::vector<u32>& visited = s_round.visited;
    auto at = std::ranges::find(visited, agent);
    if (at == visited.end())
        return;
    at = visited.erase(at);
    if (s_round.current == agent)
        s_round.current = at != visited.end() ? *at : visited.empty() ? 0 : visited.front();
}

void PickReset() { s_round = {}; }

}  // namespace IAgentView

using namespace IAgentView;

u32 AgentViewTargetNearest(u32 mask) {
    PickReset();
    return StepRound(mask, false, 0);
}
u32 AgentViewTargetNext(u32 mask) { return StepRound(mask, false, AgentViewGetSelection()); }
u32 AgentViewTargetPrev(u32 mask) { return StepRound(mask, true, AgentViewGetSelection()); }

// A body that the ray passes counts before whatever is drawn of a figure beyond its body. Who stands between the camera
// and its subject is only found by what is drawn.
u32 AgentViewPick(u32 mask, Vec2 screen) {
    constexpr f32 perPriority = 200, nearestPart = 20, withoutFocus = 500, spread = 0.01f;
    constexpr f32 hoverBegins = 0.025f, hoverEnds = 0.125f;         // so that a name doesn't flicker
    Vec3 origin, direction;
    GrTransUnproject(origin, false, screen);
    GrTransScreenDirection(direction, screen);
    f32 length = VIEW_DISTANCE;
    MapIntersectTerrain(origin, direction, length);
    const auto* focus = FindAgent(AgentViewGetFocusAgent());
    const f32 nearestBody = focus ? 0.9f * Vec3Length(focus->Position() - origin) : withoutFocus;

    struct Best {
        u32 agent = 0;
        f32 score = NEVER;
    } body, part;
    for (auto& [agent, view] : GetViews()) {
        const std::optional<f32> priority = IsVisible(*view) && view->Alpha() ? view->CategoryTest(mask) : std::nullopt;
        const f32 tolerance = view->Has(VIEW_HOVERED) ? hoverEnds : hoverBegins;
        view->SetFlag(VIEW_HOVERED, priority && IsShown() && view->HitCylinder(origin, direction, length, tolerance));
        if (!priority)
            continue;
        const auto consider = [&, agent = agent](Best& best, f32 distance, f32 nearest) {
            const f32 score = std::min(length, perPriority * *priority + distance);
            if (score > nearest && score <= best.score)
                best = {agent, score};
        };
        if (f32 distance = length; view->HitTest(origin, direction, distance))
            consider(body, distance, nearestBody);
        if (!body.agent)
            for (const auto& model : GetDrawnModels(*view))
                if (f32 distance = length; GrModelIntersectRay(model.get(), origin, direction, spread, distance))
                    consider(part, distance, nearestPart);
    }
    return body.agent ? body.agent : part.agent;
}
