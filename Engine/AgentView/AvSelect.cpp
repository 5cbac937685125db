#include "Engine/AgentView/AvSelect.h"

#include "Base/rtl/File.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Item/ItCli.h"

namespace IAgentView {

namespace {

constexpr f32 SWITCH_COOLDOWN = 0.2f;

struct Selection {
    u32  target = 0, secondary = 0, highlight = 0;
    u32  remembered = 0;                        // selected again when it reappears
    u32  savedTarget = 0, savedHighlight = 0;   // restored when the selection is no longer hidden
    bool picksFacing = false, picksNear = false;        // the modes that select the secondary target
    f32  cooldown = 0;                          // seconds in which the secondary target is less likely to change
    bool skipsFrame = false;                    // the secondary target is only updated in every other frame
    HandlePtr<HGrTexture> hostileRing, ring;
} s_selection;

// The player selects the target, and the game suggests a secondary target. Actions apply to the effective target: the
// player's choice if there is one, otherwise the suggestion.
u32 GetEffective(u32 target, u32 secondary) { return target ? target : secondary; }

// Returns the secondary target if it gets a mark of its own, otherwise 0. It only gets one while the player has
// selected another agent that isn't an enemy.
u32 GetShownSecondary(u32 target, u32 secondary) {
    const bool isShown = target && target != secondary && AgentViewGetAllegiance(target) != CHAR_RELATION_ENEMY;
    return isShown ? secondary : 0;
}

// Calls `setMark` to remove a mark from one agent and add it to another. Either can be 0.
template <typename SetMark>
void MoveMark(u32 from, u32 to, SetMark setMark) {
    if (from == to)
        return;
    if (CAgent* view = FindAgent(from))
        setMark(*view, false);
    if (CAgent* view = FindAgent(to))
        setMark(*view, true);
}

// Removes the mark of the previous secondary target, and marks the current one if it has to be shown.
void UpdateSecondaryMark(u32 oldSecondary) {
    const CAgent* oldView = FindAgent(oldSecondary);
    const bool wasShown = oldView && oldView->Has(VIEW_SECONDARY);
    MoveMark(wasShown ? oldSecondary : 0, GetShownSecondary(s_selection.target, s_selection.secondary),
             [](CAgent& view, bool on) { view.SetFlag(VIEW_SECONDARY, on); });
}

// Changes the selection. Updates the marks of the agents, and notifies the windows.
void SelectSet(u32 target, u32 secondary) {
    if (target)
        s_selection.remembered = 0;
    const u32 oldTarget = s_selection.target, oldSecondary = s_selection.secondary;
    if (!IsShown() || (target == oldTarget && secondary == oldSecondary))
        return;
    s_selection.target = target;
    s_selection.secondary = secondary;

    const u32 effective = GetEffective(target, secondary), oldEffective = GetEffective(oldTarget, oldSecondary);
    MoveMark(oldEffective, effective, [](CAgent& view, bool on) { view.SetSelectHighlight(on); });
    UpdateSecondaryMark(oldSecondary);
    NotifyWindows(UI_MSG_SELECTION_CHANGED, SelectionMsg{.effective = effective,
                                                         .effectiveChanged = effective != oldEffective,
                                                         .secondary = secondary,
                                                         .secondaryChanged = secondary != oldSecondary,
                                                         .target = target,
                                                         .targetChanged = target != oldTarget});
}

// Returns how suitable an enemy is as a target. `cosine` is the cosine of the angle between the camera's direction and
// the direction to the enemy. Very close enemies score up to 1.2, depending on their distance. Others score up to 1 if
// they are straight ahead, and 0 if they are 60 degrees or more to the side.
f32 GetAheadScore(f32 distance, f32 cosine) {
    constexpr f32 closeDistance = 168, farDistance = 12500;
    const f32 closeness = std::max(1 - distance / closeDistance, 0.0f), farCloseness = 1 - distance / farDistance;
    const f32 ahead = std::max(2 * cosine - 1, 0.0f);
    const f32 closeScore = (1 - (1 - closeness) * (1 - closeness)) * 0.2f + closeness;
    const f32 aheadScore = ahead * ahead * ahead * (farCloseness - closeness);
    return closeScore + aheadScore;
}

// Returns the best enemy for the secondary target, or 0. Prefers enemies that are close, or in the direction that the
// camera looks. The current secondary target is only replaced by an enemy that is clearly better.
u32 FindEnemyAhead() {
    constexpr f32 maxDistance = 1250;
    // Just after a change, another enemy has to be 10% better.
    const f32 secondaryTargetFactor = 1 + 0.1f * s_selection.cooldown / SWITCH_COOLDOWN;
    u32 best = 0;
    f32 bestScore = 0;
    for (auto& [agent, view] : GetViews()) {
        const Vec2 toAgent = Flat(view->Position() - GetReferencePoint());
        const f32 distance = Vec2Length(toAgent);
        if (distance > maxDistance || !view->CategoryTest(AV_ENEMIES | AV_NO_DEAD))
            continue;
        f32 score = GetAheadScore(distance, Vec2Dot(Vec2Normalize(toAgent), CameraLookFlat()));
        if (agent == s_selection.secondary)
            score *= secondaryTargetFactor;
        if (score > bestScore) {
            best = agent;
            bestScore = score;
        }
    }
    return best;
}

// Returns the nearest agent that the player can use. If it is an item for which the bags have no space, returns the
// nearest item that the player can pick up instead, unless there is none.
u32 FindUsable() {
    constexpr u32 usable =
        AV_RESIDENTS | AV_KIND_GADGET | AV_KIND_ITEM | AV_NO_DEAD | AV_NO_RESERVED_ITEMS | AV_NO_FOCUS;
    constexpr f32 maxDistance = 200;
    struct Candidate {
        u32 agent = 0;
        f32 distance = maxDistance;
    } nearest, nearestLoot;
    for (auto& [agent, view] : GetViews()) {
        const f32 distance = Vec3Length(view->Position() - GetReferencePoint());
        if (distance >= maxDistance || !view->CategoryTest(usable))
            continue;
        if (distance < nearest.distance)
            nearest = {agent, distance};
        const u32 item = AgentViewItemGetList(agent);
        if (distance < nearestLoot.distance && item && ItCliHasSpaceFor(item))
            nearestLoot = {agent, distance};
    }
    const u32 nearestItem = AgentViewItemGetList(nearest.agent);
    const bool prefersLoot = nearestItem && !ItCliHasSpaceFor(nearestItem) && nearestLoot.agent;
    return prefersLoot ? nearestLoot.agent : nearest.agent;
}

// Chooses the secondary target: an enemy ahead, or else something usable nearby. Either search can be off.
void UpdateSecondary() {
    u32 candidate = IsShown() && s_selection.picksFacing ? FindEnemyAhead() : 0;
    if (!candidate && IsShown() && s_selection.picksNear)
        candidate = FindUsable();
    if (candidate != s_selection.secondary) {
        s_selection.cooldown = SWITCH_COOLDOWN;
        SelectSet(s_selection.target, candidate);
    }
}

}  // namespace

void SelectInit() {
    s_selection = {};
    s_selection.hostileRing.reset(GrTextureCreateFromFile(FileIdToName(AV_FILE_RING_HOSTILE), GR_TEX_SINGLE_LEVEL));
    s_selection.ring.reset(GrTextureCreateFromFile(FileIdToName(AV_FILE_RING), GR_TEX_SINGLE_LEVEL));
}
void SelectShutdown() { s_selection = {}; }

void SelectTick(f32 seconds) {
    s_selection.cooldown = std::max(s_selection.cooldown - seconds, 0.0f);
    if (!s_selection.skipsFrame)
        UpdateSecondary();
    s_selection.skipsFrame = !s_selection.skipsFrame;
}

// Clears the selection while the agents are hidden, and restores it afterwards.
void SelectSuspend(bool on) {
    if (on) {
        s_selection.savedTarget = s_selection.target;
        s_selection.savedHighlight = s_selection.highlight;
        SelectSet(0, 0);
        AgentViewSetHighlightTarget(0);
        return;
    }
    const u32 target = std::exchange(s_selection.savedTarget, 0);
    if (SelectIsSelectable(target))
        SelectSet(target, 0);
    const u32 highlight = std::exchange(s_selection.savedHighlight, 0);
    if (SelectIsSelectable(highlight))
        AgentViewSetHighlightTarget(highlight);
}

void SelectAgentAppeared(u32 agent) {
    if (agent == s_selection.remembered && SelectIsSelectable(agent))
        SelectSet(agent, s_selection.secondary);
}

void SelectAgentLeaving(u32 agent, bool isCharacter) {
    const bool wasTarget = agent == s_selection.target, wasSecondary = agent == s_selection.secondary;
    if (wasTarget || wasSecondary)
        SelectSet(wasTarget ? 0 : s_selection.target, wasSecondary ? 0 : s_selection.secondary);
    if (wasTarget && isCharacter)
        s_selection.remembered = agent;
    if (agent == s_selection.highlight)
        AgentViewSetHighlightTarget(0);
}

// Marks depend on the agent's allegiance and model. Removing and setting them again updates them.
void SelectAgentChanged(u32 agent) {
    const u32 target = s_selection.target, secondary = s_selection.secondary;
    if (agent == target || agent == secondary) {
        SelectSet(agent == target ? 0 : target, agent == secondary ? 0 : secondary);
        SelectSet(target, secondary);
    }
    if (agent == s_selection.highlight) {
        AgentViewSetHighlightTarget(0);
        AgentViewSetHighlightTarget(agent);
    }
}

// The usual ring consists of two layers, one of which swells.
HandlePtr<HMapOverlay> SelectRingCreate(bool isHostile, f32 radius) {
    const HGrTexture hostile[] = {s_selection.hostileRing.get()};
    const HGrTexture usual[] = {s_selection.ring.get(), s_selection.ring.get()};
    constexpr u32 hostileFlags[] = {MAP_OVERLAY_TINTED | MAP_OVERLAY_TURNS};
    constexpr u32 usualFlags[] = {MAP_OVERLAY_TINTED, MAP_OVERLAY_TINTED | MAP_OVERLAY_SWELLS};
    return HandlePtr<HMapOverlay>(isHostile ? MapOverlayCreate(hostile, radius, hostileFlags)
                                            : MapOverlayCreate(usual, radius, usualFlags));
}

}  // namespace IAgentView

using namespace IAgentView;

bool SelectIsSelectable(u32 agent) {
    const CChar* character = Find<CChar>(agent);
    return character ? !(character->Definition().flags & CHAR_UNSELECTABLE) : FindAgent(agent) != nullptr;
}

void AgentViewSelect(u32 agent) { SelectSet(FindAgent(agent) ? agent : 0, s_selection.secondary); }
u32  AgentViewGetSelection() { return s_selection.target; }
u32  AgentViewGetSecondaryTarget() { return s_selection.secondary; }
u32  AgentViewGetEffectiveTarget() { return GetEffective(s_selection.target, s_selection.secondary); }
u32  AgentViewGetHighlightTarget() { return s_selection.highlight; }

void AgentViewSetHighlightTarget(u32 agent) {
    if (!FindAgent(agent))
        agent = 0;
    if (IsShown())
        MoveMark(std::exchange(s_selection.highlight, agent), agent,
                 [](auto& view, bool on) { view.SetTargetHighlight(on); });
}

void AgentViewSetAutoTarget(bool on) {
    if (std::exchange(s_selection.picksFacing, on) != on)
        UpdateSecondary();
}
void AgentViewSetAutoTargetNear(bool on) {
    if (std::exchange(s_selection.picksNear, on) != on)
        UpdateSecondary();
}
