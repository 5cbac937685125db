#include "Engine/AgentView/AvSelect.h"

#include "Base/rtl/File.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Graphics/GrTexInt.h"
#include "Game/Client/NotifyWindows.h"

namespace IAgentView {

namespace {

constexpr f32 SWITCH_COOLDOWN = 0.2f;

struct Selection {
    u32  target = 0, secondary = 0, highlight = 0;
    u32  remembered = 0;
    u32  savedTarget = 0, savedHighlight = 0;
    bool picksFacing = false, picksNear = false;
    f32  cooldown = 0;
    bool skipsFrame = false;
    HandlePtr<HGrTexture> hostileRing, ring;
} s;

u32 Effective(u32 target, u32 secondary) { return target ? target : secondary; }

// Beside an enemy that is selected no second one is pointed out.
u32 ShownSecondary(u32 target, u32 secondary) {
    return target && target != secondary && AgentViewGetAllegiance(target) != CHAR_RELATION_ENEMY ? secondary : 0;
}

template <typename Mark>
void MoveMark(u32 from, u32 to, Mark mark) {
    if (from == to)
        return;
    if (CAgent* view = FindAgent(from))
        mark(*view, false);
    if (CAgent* view = FindAgent(to))
        mark(*view, true);
}

void SelectSet(u32 target, u32 secondary) {
    if (target)
        s.remembered = 0;
    if (!IsShown() || (target == s.target && secondary == s.secondary))
        return;
    const u32 oldTarget = std::exchange(s.target, target), oldSecondary = std::exchange(s.secondary, secondary);
    const u32 effective = Effective(target, secondary), oldEffective = Effective(oldTarget, oldSecondary);
    MoveMark(oldEffective, effective, [](CAgent& view, bool on) { view.SetSelectHighlight(on); });
    const CAgent* marked = FindAgent(oldSecondary);
    MoveMark(marked && marked->Has(VIEW_SECONDARY) ? oldSecondary : 0, ShownSecondary(target, secondary),
             [](CAgent& view, bool on) { view.SetFlag(VIEW_SECONDARY, on); });
    NotifyWindows(UI_MSG_SELECTION_CHANGED, SelectionMsg{effective, effective != oldEffective, secondary,
                                                         secondary != oldSecondary, target, target != oldTarget});
}

// An enemy counts for standing close, or for standing where the camera looks. The one that was chosen last is kept
// against one that is only a little better.
u32 FindFacing() {
    constexpr f32 reach = 1250, close = 168, horizon = 12500;
    const f32 loyalty = 1 + 0.1f * s.cooldown / SWITCH_COOLDOWN;
    u32 best = 0;
    f32 bestScore = 0;
    for (auto& [agent, view] : GetViews()) {
        const Vec2 to = Flat(view->Position() - GetReferencePoint());
        const f32 distance = Vec2Length(to);
        if (distance > reach || !view->CategoryTest(AV_ENEMIES | AV_NO_DEAD))
            continue;
        const f32 near = std::max(1 - distance / close, 0.0f), far = 1 - distance / horizon;
        const f32 ahead = std::max(2 * Vec2Dot(Vec2Normalize(to), CameraLookFlat()) - 1, 0.0f);
        f32 score = (1 - (1 - near) * (1 - near)) * 0.2f + near + ahead * ahead * ahead * (far - near);
        if (agent == s.secondary)
            score *= loyalty;
        if (score > bestScore) {
            best = agent;
            bestScore = score;
        }
    }
    return best;
}

u32 FindNear() {
    constexpr u32 usable =
        AV_RESIDENTS | AV_KIND_GADGET | AV_KIND_ITEM | AV_NO_DEAD | AV_NO_RESERVED_ITEMS | AV_NO_FOCUS;
    u32 best = 0;
    f32 reach = 200;
    for (auto& [agent, view] : GetViews())
        if (const f32 distance = Vec3Length(view->Position() - GetReferencePoint());
            distance < reach && view->CategoryTest(usable)) {
            best = agent;
            reach = distance;
        }
    return best;
}

void Recompute() {
    u32 candidate = IsShown() && s.picksFacing ? FindFacing() : 0;
    if (!candidate && IsShown() && s.picksNear)
        candidate = FindNear();
    if (candidate != s.secondary) {
        s.cooldown = SWITCH_COOLDOWN;
        SelectSet(s.target, candidate);
    }
}

}  // namespace

void SelectInit() {
    s = {};
    s.hostileRing.reset(GrTextureCreateFromFile(FileIdToName(AV_FILE_RING_HOSTILE), GR_TEX_SINGLE_LEVEL));
    s.ring.reset(GrTextureCreateFromFile(FileIdToName(AV_FILE_RING), GR_TEX_SINGLE_LEVEL));
}
void SelectShutdown() { s = {}; }

void SelectTick(f32 seconds) {
    s.cooldown = std::max(s.cooldown - seconds, 0.0f);
    if (!std::exchange(s.skipsFrame, !s.skipsFrame))
        Recompute();
}

void SelectSuspend(bool on) {
    if (on) {
        s.savedTarget = s.target;
        s.savedHighlight = s.highlight;
        SelectSet(0, 0);
        AgentViewSetHighlightTarget(0);
        return;
    }
    if (const u32 target = std::exchange(s.savedTarget, 0); SelectIsSelectable(target))
        SelectSet(target, 0);
    if (const u32 highlight = std::exchange(s.savedHighlight, 0); SelectIsSelectable(highlight))
        AgentViewSetHighlightTarget(highlight);
}

void SelectAgentAppeared(u32 agent) {
    if (agent == s.remembered && SelectIsSelectable(agent))
        SelectSet(agent, s.secondary);
}

void SelectAgentLeaving(u32 agent, bool isCharacter) {
    const bool wasTarget = agent == s.target;
    if (wasTarget || agent == s.secondary)
        SelectSet(wasTarget ? 0 : s.target, agent == s.secondary ? 0 : s.secondary);
    if (wasTarget && isCharacter)
        s.remembered = agent;
    if (agent == s.highlight)
        AgentViewSetHighlightTarget(0);
}

void SelectAgentChanged(u32 agent) {
    const u32 target = s.target, secondary = s.secondary;
    if (agent == target || agent == secondary) {
        SelectSet(agent == target ? 0 : target, agent == secondary ? 0 : secondary);
        SelectSet(target, secondary);
    }
    if (agent == s.highlight) {
        AgentViewSetHighlightTarget(0);
        AgentViewSetHighlightTarget(agent);
    }
}

HandlePtr<HMapOverlay> SelectRingCreate(bool isHostile, f32 radius) {
    const HGrTexture hostile[] = {s.hostileRing.get()}, usual[] = {s.ring.get(), s.ring.get()};
    constexpr u32 hostileFlags[] = {MAP_OVERLAY_ADDED | MAP_OVERLAY_TURNS};
    constexpr u32 usualFlags[] = {MAP_OVERLAY_ADDED, MAP_OVERLAY_ADDED | MAP_OVERLAY_SWELLS};
    return HandlePtr<HMapOverlay>(isHostile ? MapOverlayCreate(hostile, radius, hostileFlags)
                                            : MapOverlayCreate(usual, radius, usualFlags));
}

}  // namespace IAgentView

using namespace IAgentView;

bool SelectIsSelectable(u32 agent) {
    const CChar* character = Find<CChar>(agent);
    return character ? !(character->Definition().flags & CHAR_UNSELECTABLE) : FindAgent(agent) != nullptr;
}

void AgentViewSelect(u32 agent) { SelectSet(FindAgent(agent) ? agent : 0, s.secondary); }
u32  AgentViewGetSelection() { return s.target; }
u32  AgentViewGetSecondaryTarget() { return s.secondary; }
u32  AgentViewGetEffectiveTarget() { return Effective(s.target, s.secondary); }
u32  AgentViewGetHighlightTarget() { return s.highlight; }

void AgentViewSetHighlightTarget(u32 agent) {
    if (!FindAgent(agent))
        agent = 0;
    if (IsShown())
        MoveMark(std::exchange(s.highlight, agent), agent, [](auto& view, bool on) { view.SetTargetHighlight(on); });
}

void AgentViewSetAutoTarget(bool on) {
    if (std::exchange(s.picksFacing, on) != on)
        Recompute();
}
void AgentViewSetAutoTargetNear(bool on) {
    if (std::exchange(s.picksNear, on) != on)
        Recompute();
}
