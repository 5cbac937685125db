#include "Engine/AgentView/AvManager.h"

#include "Base/rtl/Log.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvPick.h"
#include "Engine/AgentView/AvSelect.h"
#include "Engine/Map/Map.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/NotifyWindows.h"
#include "Game/Client/MsCli.h"

namespace IAgentView {

namespace {

struct Manager {
    Views views;
    IPartition::CPartition partition;
    std::vector<HandlePtr<HGrModel>> drawn;             // kept for picking, also when their figure goes
    s32  visibleMark = 0;
    bool exists = false;
    u32  focusAgent = 0, focusPoint = 0;
    Vec3 referencePoint;
    u32  labelMask = 0, nearLabelMask = 0;
    s32  hideCount = 0;                                 // these two outlast a map, as what they follow does
    bool namesSkills = false;
} s;

void Place(CAgent& view) { s.partition.UpdateSquare(view, Flat(view.Position()), std::max(view.Radius(), 1.0f)); }

// Uses the members' second marks; the first ones are those of queries by area.
void MarkVisible() {
    ++s.visibleMark;
    const Rect map = MapGetRect();
    const Vec2 eye = {std::clamp(CameraPosition().x, map.left, map.right),
                      std::clamp(CameraPosition().y, map.top, map.bottom)};
    const u32 level = s.partition.VisibilityLevel();
    for (IPartition::Cell* cell : s.partition.MarkVisibleCells(eye, VIEW_DISTANCE, MapGetVisibilityBits(0, level),
                                                               MapGetVisibilityBits(1, level)))
        for (IPartition::Member* member : cell->members)
            member->secondMark = s.visibleMark;
}

void SetFocus(u32 agent, u32 point) {
    s.focusAgent = agent;
    s.focusPoint = point;
    if (const CAgent* view = FindAgent(agent))
        s.referencePoint = view->Position();
    for (auto& [id, view] : s.views) {
        view->OnFocusChanged();
        view->RefreshLabelMasks();
    }
}

void SetMask(u32& mask, u32 value) {
    if (std::exchange(mask, value) != value)
        for (auto& [agent, view] : s.views)
            view->RefreshLabelMasks();
}

void SetHidden(bool on) {
    for (auto& [agent, view] : s.views)
        view->SetFlag(VIEW_HIDDEN, on);
}

}  // namespace

void ManagerInit() {
    constexpr u32 cellFactor = 8;
    ASSERT(!s.exists && MapContextExists());
    s.exists = true;
    s.partition.Init(MapGetRect(), cellFactor);
    s.focusAgent = s.focusPoint = s.labelMask = s.nearLabelMask = 0;
    s.referencePoint = {};
}

void ManagerShutdown() {
    while (!s.views.empty())
        DestroyAgent(s.views.begin()->first);
    s.drawn.clear();
    s.partition.Clear();
    s.exists = false;
}

bool ManagerExists() { return s.exists; }

void RegisterAgent(std::unique_ptr<CAgent> view) {
    ASSERT(s.exists && !FindAgent(view->agent));
    CAgent& added = *(s.views[view->agent] = std::move(view));
    Place(added);
    added.RefreshLabelMasks();
}

void DestroyAgent(u32 agent) {
    CAgent* view = FindAgent(agent);
    if (!view)
        return;
    view->Flush();
    PickForget(agent);
    SelectAgentLeaving(agent, view->kind == AV_KIND_CHARACTER);
    s.partition.Remove(*view);
    s.views.extract(agent);                             // it ends when it can't be found any more
}

const Views& AllViews() { return s.views; }

CAgent* FindAgent(u32 agent) {
    const auto found = s.views.find(agent);
    return found == s.views.end() ? nullptr : found->second.get();
}

void ManagerUpdate(f32 seconds) {
    ModelFinishLoading();                               // first, or figures would be put together twice
    // What one figure does may end another, but never itself.
    if (ActionsAreStuck()) {
        LogPrintf(LOG_ERROR, "Sequence queue congestion");
        for (auto& [agent, view] : s.views)
            view->Flush();
    }
    for (auto& [agent, view] : s.views) {
        view->Update(seconds);
        Place(*view);
        if (agent == s.focusAgent)
            s.referencePoint = view->Position();
    }
}

void CollectModels(std::vector<HGrModel>& models, f32 seconds) {
    const size_t start = models.size();
    MarkVisible();
    for (auto& [agent, view] : s.views) {
        const size_t first = models.size();
        const bool isDrawn = view->Render(!IsVisible(*view), seconds, models);
        view->drawn = {u32(first - start), isDrawn ? u32(models.size() - first) : 0};
    }
    s.drawn.clear();
    for (HGrModel& model : std::span(models).subspan(start))
        model = s.drawn.emplace_back(HandleDuplicate(model)).get();
}

void MoveUnseen(f32 seconds) {
    std::vector<HGrModel> none;
    for (auto& [agent, view] : s.views)
        view->Render(true, seconds, none);
}

bool IsVisible(const CAgent& view) { return view.secondMark == s.visibleMark; }
std::span<const HandlePtr<HGrModel>> DrawnModels(const CAgent& view) {
    return std::span(s.drawn).subspan(view.drawn.first, view.drawn.count);
}

bool IsShown() { return s.hideCount >= 0; }
bool IsObserving() { return s.focusPoint || s.focusAgent != CharCliGetPlayerAgentId(MsCliGetPlayerNumber()); }
bool NumbersNameSkills() { return s.namesSkills; }
const Vec3& GetReferencePoint() { return s.referencePoint; }
u32  GetLabelMask() { return s.labelMask; }
u32  GetNearLabelMask() { return s.nearLabelMask; }

}  // namespace IAgentView

using namespace IAgentView;

void AgentViewCollectAgents(u32 mask, std::vector<u32>& agents) {
    for (auto& [agent, view] : s.views)
        if (view->CategoryTest(mask))
            agents.push_back(agent);
}

void AgentViewCollectInRect(const Rect& rect, u32 mask, std::vector<u32>& agents) {
    if (!s.exists)
        return;
    std::vector<IAgentView::CAgent*> views;
    s.partition.QueryCells(s.partition.GetCellRange(rect));
    s.partition.GatherObjects(views);
    for (const auto* view : views)
        if (view->CategoryTest(mask))
            agents.push_back(view->agent);
}

void AgentViewSetFocusAgent(u32 agent) {
    SetFocus(agent, 0);
    NotifyWindows(UI_MSG_FOCUS_AGENT_CHANGED, agent);
}

void AgentViewSetFocusPoint(u32 marker) {
    MapMarker found;
    if (!CharCliGetMarker(marker, found))
        return;
    s.referencePoint = {found.point.x, found.point.y, MapQueryAltitudeValue(found.point)};
    SetFocus(0, marker);
    NotifyWindows(UI_MSG_FOCUS_POINT_CHANGED, FocusPointMsg{marker, found.point});
}

u32  AgentViewGetFocusAgent() { return FindAgent(s.focusAgent) ? s.focusAgent : 0; }
u32  AgentViewGetFocusPointId() { return s.focusPoint; }
void AgentViewSetLabelMask(u32 mask) { SetMask(s.labelMask, mask); }
void AgentViewSetNearLabelMask(u32 mask) { SetMask(s.nearLabelMask, mask); }
void AgentViewSetTextPoint(bool on) { s.namesSkills = on; }

void AgentViewHideAll() {
    if (s.hideCount == 0) {
        SelectSuspend(true);
        SetHidden(true);
    }
    --s.hideCount;
}

void AgentViewShowAll() {
    if (++s.hideCount == 0) {
        SetHidden(false);
        SelectSuspend(false);
    }
}
