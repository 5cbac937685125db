/*
 * Keeps one view per agent in a map, and mirrors the views in a partition that finds them by area
 * and visibility. ManagerInit must run before views are registered, and ManagerShutdown destroys
 * those that are left. In between, ManagerUpdate advances the views and moves them in the
 * partition, while CollectModels marks the visible ones, renders them and records which models
 * belong to which view. The focus and the label masks are shared state: the functions that change
 * them also tell the views, which derive their labels and flags from them.
 */
#include "Engine/AgentView/AvManager.h"

#include "Base/rtl/Log.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvPick.h"
#include "Engine/AgentView/AvSelect.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Map/Map.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/MsCli.h"

namespace IAgentView {

namespace {

struct Manager {
    Views views;
    IPartition::CPartition partition;
    std::vector<HandlePtr<HGrModel>> drawn;             // owned, because picking uses them even if their view is gone
    // MarkVisible raises this and stamps it on the members of visible cells. Older stamps then no
    // longer match in IsVisible, so they never have to be cleared.
    s32  visibleMark = 0;
    bool exists = false;
    // At most one of these is nonzero, because SetFocus sets both and its callers pass 0 for the
    // other.
    u32  focusAgent = 0, focusPoint = 0;
    Vec3 referencePoint;
    u32  labelMask = 0, nearLabelMask = 0;
    // These two keep their values when the map changes.
    s32  hideCount = 0;                                 // negative while labels, rings and numbers are hidden
    bool namesSkills = false;
} s_manager;

// Must follow each change of a view's position, or searches by area find it at its old place. The
// minimum of 1 gives views without a radius a square of their own.
void UpdatePartition(CAgent& view) {
    s_manager.partition.UpdateSquare(view, Flat(view.Position()), std::max(view.Radius(), 1.0f));
}

// Marks the views in visible cells. This uses the second mark of the partition's members, because searches by area use
// the first.
void MarkVisible() {
    ++s_manager.visibleMark;
    const Rect map = MapGetRect();
    // The camera can be outside the map, so the nearest point within the map's bounds is used.
    const Vec2 camera = {std::clamp(CameraPosition().x, map.left, map.right),
                         std::clamp(CameraPosition().y, map.top, map.bottom)};
    const u32 level = s_manager.partition.VisibilityLevel();
    const MapVisibilityBits inView = MapGetVisibilityBits(0, level), inReflection = MapGetVisibilityBits(1, level);
    for (IPartition::Cell* cell :
         s_manager.partition.MarkVisibleCells(camera, VIEW_DISTANCE, inView, inReflection))
        for (IPartition::Member* member : cell->members)
            member->secondMark = s_manager.visibleMark;
}

void SetFocus(u32 agent, u32 point) {
    s_manager.focusAgent = agent;
    s_manager.focusPoint = point;
    // If the agent has no view, the reference point stays as it is. AgentViewSetFocusPoint relies
    // on this: it sets the point first and then passes agent 0.
    if (const CAgent* view = FindAgent(agent))
        s_manager.referencePoint = view->Position();
    // The focus has to be stored before this loop, because views compare themselves with it in
    // OnFocusChanged.
    for (auto& [id, view] : s_manager.views) {
        view->OnFocusChanged();
        view->RefreshLabelMasks();
    }
}

void SetLabelMask(u32& mask, u32 value) {
    if (std::exchange(mask, value) != value)
        for (auto& [agent, view] : s_manager.views)
            view->RefreshLabelMasks();
}

void SetHidden(bool on) {
    for (auto& [agent, view] : s_manager.views)
        view->SetFlag(VIEW_HIDDEN, on);
}

}  // namespace

void ManagerInit() {
    constexpr u32 cellFactor = 8;
    ASSERT(!s_manager.exists && MapContextExists());
    s_manager.exists = true;
    s_manager.partition.Init(MapGetRect(), cellFactor);
    s_manager.focusAgent = s_manager.focusPoint = s_manager.labelMask = s_manager.nearLabelMask = 0;
    s_manager.referencePoint = {};
}

void ManagerShutdown() {
    // DestroyAgent erases the entry, so each round starts again at the first view instead of
    // keeping an iterator. The partition is cleared only afterwards, because DestroyAgent still
    // removes each view from it.
    while (!s_manager.views.empty())
        DestroyAgent(s_manager.views.begin()->first);
    s_manager.drawn.clear();
    s_manager.partition.Clear();
    s_manager.exists = false;
}

bool ManagerExists() { return s_manager.exists; }

void RegisterAgent(std::unique_ptr<CAgent> view) {
    ASSERT(s_manager.exists && !FindAgent(view->agent));
    CAgent& added = *(s_manager.views[view->agent] = std::move(view));
    UpdatePartition(added);
    added.RefreshLabelMasks();
}

// Flushes the view and informs picking and selection while FindAgent can still find it. The
// pointer in the partition has to go before the view does.
void DestroyAgent(u32 agent) {
    CAgent* view = FindAgent(agent);
    if (!view)
        return;
    view->Flush();
    PickOnAgentRemoved(agent);
    SelectAgentLeaving(agent, view->kind == AV_KIND_CHARACTER);
    s_manager.partition.Remove(*view);
    s_manager.views.extract(agent);                     // destroys the view after it was removed from the map
}

const Views& GetViews() { return s_manager.views; }

CAgent* FindAgent(u32 agent) {
    const auto found = s_manager.views.find(agent);
    return found == s_manager.views.end() ? nullptr : found->second.get();
}

void ManagerUpdate(f32 seconds) {
    ModelFinishLoading();                               // first, or the views would assemble their models twice
    if (ActionsAreStuck()) {
        LogPrintf(LOG_ERROR, "Sequence queue congestion");
        for (auto& [agent, view] : s_manager.views)
            view->Flush();                              // plays everything that is queued
    }
    // Updating a view can destroy other views, but never itself.
    for (auto& [agent, view] : s_manager.views) {
        view->Update(seconds);
        UpdatePartition(*view);
        // The reference point follows a moving agent only through this line. It also catches up
        // here if the agent was focused before it had a view.
        if (agent == s_manager.focusAgent)
            s_manager.referencePoint = view->Position();
    }
}

// Adds the models of all visible agents to `models`, and remembers which belong to which view.
void CollectModels(std::vector<HGrModel>& models, f32 seconds) {
    const size_t firstModel = models.size();
    MarkVisible();
    for (auto& [agent, view] : s_manager.views) {
        const size_t firstOfView = models.size();
        // Culled views are rendered too, because their animations and actions must continue.
        const bool isDrawn = view->Render(!IsVisible(*view), seconds, models);
        // The range counts from the first model added by this call, since `drawn` holds only
        // those. If `models` had 3 entries at the start and has 7 before this view adds 2, the
        // range is {4, 2}.
        view->drawn = {u32(firstOfView - firstModel), isDrawn ? u32(models.size() - firstOfView) : 0};
    }
    // Keep the models alive until the next call, even if their views are destroyed in the meantime.
    s_manager.drawn.clear();
    for (HGrModel& model : std::span(models).subspan(firstModel)) {
        s_manager.drawn.emplace_back(HandleDuplicate(model));
        // The caller gets the duplicate that `drawn` owns, so its entries stay valid until the
        // next call or ManagerShutdown.
        model = s_manager.drawn.back().get();
    }
}

// Renders every view as culled into a list that is thrown away. The visibility marks and the
// ranges of drawn models stay those of the last CollectModels.
void AdvanceUndrawn(f32 seconds) {
    std::vector<HGrModel> none;
    for (auto& [agent, view] : s_manager.views)
        view->Render(true, seconds, none);
}

bool IsVisible(const CAgent& view) { return view.secondMark == s_manager.visibleMark; }
std::span<const HandlePtr<HGrModel>> GetDrawnModels(const CAgent& view) {
    return std::span(s_manager.drawn).subspan(view.drawn.first, view.drawn.count);
}

bool IsShown() { return s_manager.hideCount >= 0; }
bool IsObserving() {
    return s_manager.focusPoint || s_manager.focusAgent != CharCliGetPlayerAgentId(MsCliGetPlayerNumber());
}
bool ShowsSkillNames() { return s_manager.namesSkills; }
const Vec3& GetReferencePoint() { return s_manager.referencePoint; }
u32  GetLabelMask() { return s_manager.labelMask; }
u32  GetNearLabelMask() { return s_manager.nearLabelMask; }

}  // namespace IAgentView

using namespace IAgentView;

void AgentViewCollectAgents(u32 mask, std::vector<u32>& agents) {
    for (auto& [agent, view] : s_manager.views)
        if (view->CategoryTest(mask))
            agents.push_back(agent);
}

void AgentViewCollectInRect(const Rect& rect, u32 mask, std::vector<u32>& agents) {
    // The partition is only set up between ManagerInit and ManagerShutdown. AgentViewCollectAgents
    // needs no such test, because the map of views is empty then.
    if (!s_manager.exists)
        return;
    std::vector<IAgentView::CAgent*> views;
    s_manager.partition.QueryCells(s_manager.partition.GetCellRange(rect));
    s_manager.partition.GatherObjects(views);
    for (const auto* view : views)
        if (view->CategoryTest(mask))
            agents.push_back(view->agent);
}

void AgentViewSetFocusAgent(u32 agent) {
    SetFocus(agent, 0);
    NotifyWindows(UI_MSG_FOCUS_AGENT_CHANGED, agent);
}

// An unknown marker leaves the focus unchanged and notifies nobody.
void AgentViewSetFocusPoint(u32 marker) {
    MapMarker found;
    if (!CharCliGetMarker(marker, found))
        return;
    s_manager.referencePoint = {found.point.x, found.point.y, MapQueryAltitudeValue(found.point)};
    SetFocus(0, marker);
    NotifyWindows(UI_MSG_FOCUS_POINT_CHANGED, FocusPointMsg{marker, found.point});
}

// Returns 0 while the focused agent has no view, although its id stays stored and counts again
// once a view is registered.
u32  AgentViewGetFocusAgent() { return FindAgent(s_manager.focusAgent) ? s_manager.focusAgent : 0; }
u32  AgentViewGetFocusPointId() { return s_manager.focusPoint; }
void AgentViewSetLabelMask(u32 mask) { SetLabelMask(s_manager.labelMask, mask); }
void AgentViewSetNearLabelMask(u32 mask) { SetLabelMask(s_manager.nearLabelMask, mask); }
void AgentViewSetTextPoint(bool on) { s_manager.namesSkills = on; }

// Calls nest, and only the outermost pair changes the views. Two calls take the count from 0 to
// -2; the first AgentViewShowAll then makes it -1 and changes nothing, and the second reaches 0
// and shows everything again. The count survives a change of map, so each call needs its
// counterpart even across maps.
void AgentViewHideAll() {
    if (s_manager.hideCount == 0) {
        SelectSuspend(true);
        SetHidden(true);
    }
    --s_manager.hideCount;
}

void AgentViewShowAll() {
    if (++s_manager.hideCount == 0) {
        SetHidden(false);
        SelectSuspend(false);
    }
}
