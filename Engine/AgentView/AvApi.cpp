/*
 * Takes reports about agents, looked up by agent id, and passes them to the views that show them.
 * Many changes to a character take two paths: the reported CCharData changes at once, while the
 * view's `shown` copy changes either with it or later, through a queued effect. Actions are queued
 * on the view, and some become the cause that later effects wait for. State getters prefer
 * `shown`, so they agree with the screen, and fall back to the reported data. In each frame
 * AgentViewTick advances time, then AgentViewCollectDrawModels gathers the models; both share the
 * undrawn state, which keeps animations from advancing twice.
 */
#include "Engine/AgentView/AvApi.h"

#include "Base/rtl/Log.h"
#include "Base/rtl/MusicCue.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvFootprint.h"
#include "Engine/AgentView/AvGadget.h"
#include "Engine/AgentView/AvItem.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/AgentView/AvMannequin.h"
#include "Engine/AgentView/AvMusic.h"
#include "Engine/AgentView/AvPick.h"
#include "Engine/AgentView/AvProj.h"
#include "Engine/AgentView/AvSelect.h"
#include "Engine/AgentView/AvSound.h"
#include "Engine/AgentView/AvStreak.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Model/MdlSeq.h"
#include "Game/Client/ChCliLook.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstEffect.h"
#include "Game/Const/ConstSkill.h"

using namespace IAgentView;

namespace {

// Team colours run from 1 to 7. 0 stands for none, and the setters below replace larger values
// with 0.
constexpr u32 TEAM_COLORS = 7;

f32  s_remainingSeconds;                // less than 1 ms, which is left for the next tick
f32  s_undrawnSeconds;                  // since the world was last drawn
bool s_wasUndrawn;                      // the last tick has updated the animations, because nothing is drawn
// One mark shared by all agents: AgentViewMarkSecondAttack sets it, and the next attack or skill
// activation takes it and clears it.
bool s_isSecondAttack;
// Has a value exactly while a cinematic runs, so it also serves as the flag for
// AgentViewIsCinematic.
std::optional<u32> s_shadowsBeforeCinematic;

// Logs an error and returns false if a value from the server is invalid.
bool CheckValue(bool isValid, u32 agent, const char* caller = __builtin_FUNCTION(), u32 line = __builtin_LINE()) {
    // The default arguments are evaluated where CheckValue is called, so the log names the
    // function and line that received the value, not this helper.
    if (!isValid)
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, line, "%s: invalid value for agent %u", caller, agent);
    return isValid;
}
// NaN fails both comparisons and is refused. 0 is accepted, so callers that need a positive
// duration test for it themselves.
bool IsValidDuration(f32 seconds) { return seconds >= 0 && seconds < 60; }
// Comparing absolute values with `<` also refuses NaN and infinity, which would otherwise spread
// through later calculations.
bool IsValidPoint(const MapPoint& point) { return std::fabs(point.x) < 1e6f && std::fabs(point.y) < 1e6f; }
bool IsValidFraction(f32 value) { return std::fabs(value) < 1e6f; }

// Replaces the agent's view. An item that is being picked up may still have the id of the new agent.
template <typename View, typename... Args>
bool CreateView(u32 agent, const Args&... args) {
    if (!ManagerExists() || !AgExists(agent))
        return false;
    // The replacement is only logged, not prevented: the new item still takes over the id.
    if (const auto* old = FindAgent(agent); old && View::KIND == AV_KIND_ITEM)
        LogPrintf(LOG_ERROR, "Agentview type %d replaced by item", old->kind);
    // The old view has to go before the new one is registered under the same id.
    DestroyAgent(agent);
    RegisterAgent(std::make_unique<View>(agent, args...));
    return true;
}

// The view class is deduced from the method, so passing a CGadget method looks for a gadget.
// Params and Args are separate packs so that arguments may convert: a plain nullptr can be passed
// where the method takes an HSound.
template <typename View, typename... Params, typename... Args>
void Command(u32 agent, void (View::*operation)(Params...), Args&&... args) {
    // Without a matching view the command is dropped, and nothing is kept for a view that is
    // created later.
    if (View* view = Find<View>(agent))
        (view->*operation)(std::forward<Args>(args)...);
}

// The action that the following effects wait for
enum EffectWait { WAIT_FOR_THIS, WAIT_AS_BEFORE, WAIT_FOR_NOTHING };
void QueueAction(u32 agent, EffectWait wait, const ActionChar& action) {
    CChar* view = Find<CChar>(agent);
    // Returning here also leaves the current effect cause as it was, even for WAIT_FOR_NOTHING.
    if (!view)
        return;
    ActionChar& queued = view->QueueAction(action);
    // The cause is the queued copy inside the view, not the caller's temporary. For example,
    // AgentViewCharHitTimed makes its hit the cause, and an AgentViewCharDamage that follows
    // queues an effect that waits for that hit. The cause isn't tied to an agent, so it also holds
    // for effects on others, such as the victim.
    if (wait != WAIT_AS_BEFORE)
        ActionSetEffectCause(wait == WAIT_FOR_THIS ? &queued : nullptr);
}
void QueueEffect(u32 agent, const EffectChar& effect) { Command(agent, &CChar::QueueEffect, effect); }

// Changes the state of a character and what its view shows, without waiting for queued effects.
template <typename Change>
void ChangeCharData(u32 agent, Change change) {
    // `change` runs once on the reported data and, if there is a view, again on the shown data, so
    // it must give the right result for both. The reported data is changed even without a view,
    // which is how values that arrive early are kept.
    change(CCharDataGet(agent));
    if (CChar* view = Find<CChar>(agent))
        change(view->shown);
}

// Prefers what the view shows over what was reported last; the two differ while effects are
// queued. Returns null if nothing is known about the agent.
const CCharData* FindShownData(u32 agent) {
    const CChar* view = Find<CChar>(agent);
    return view ? &view->shown : CCharDataFind(agent);
}

AvBar GetBar(u32 agent, u32 pool) {
    const CCharData* data = FindShownData(agent);
    // The default bar is full (fraction 1) but has a maximum of 0, by which callers can tell that
    // nothing is known yet.
    if (!data)
        return {};
    const PoolDisplay& shown = data->pools[pool];
    // A dead character has an empty bar that doesn't move, whatever its pool holds. The cap is
    // reported as 1 if the agent has a view, and otherwise as it was stored, but not below 0.
    if (data->IsDead())
        return {0, shown.maximum, 0, FindAgent(agent) ? 1 : std::max(shown.cap, 0.0f), data->state};
    // The fraction is limited here because the stored value may lie outside 0 to 1: 1.2 is
    // returned as 1. The rate is passed on unchanged.
    return {std::clamp(shown.Fraction(), 0.0f, 1.0f), shown.maximum, shown.rate, std::max(shown.cap, 0.0f),
            data->state};
}

// Gadgets and items are in the same list, and the check of the kind is what permits the cast.
template <typename Operation>
void ForEachChar(Operation operation) {
    for (auto& [agent, view] : GetViews())
        if (view->kind == CChar::KIND)
            operation(static_cast<CChar&>(*view));
}

}  // namespace

// ---- The world ----

void AgentViewInit() {
    ManagerInit();
    AgentViewMapLayerInit();
    TriggerClockReset();
    SeqRegisterFallbacks();
    AvFootprintInit();
    CShadow::Init();
    CCharBar::Init();
    SelectInit();
    AvSoundReset();
    BattleMusicInit();
}

void AgentViewShutdown() {
    AgRemoveAll(true);
    // Character data can exist without a manager, since AgentViewTick and the setters use it
    // regardless, so it is cleared on this path too.
    if (!ManagerExists())
        return CCharDataClear();
    // This has to happen while the views still exist, because ending a cinematic goes through the
    // characters. It also restores the user's shadow quality, which would otherwise stay at the
    // cinematic's value.
    if (AgentViewIsCinematic())
        AgentViewEndCinematic();
    ManagerShutdown();
    // AgentViewTick returns before its own call of this when there is no manager, so waiting
    // callbacks get their turn here.
    ActionsRunCallbacks();
    GhostShutdown();
    AvStreakShutdown();
    ProjShutdown();
    BattleMusicShutdown();
    SelectShutdown();
    PickReset();
    ItemShutdown();
    CCharBar::Shutdown();
    CCharDataClear();
    MannequinClearAll();
    CCharAnim::Shutdown();
    CShadow::Shutdown();
    AvFootprintShutdown();
    AgentViewMapLayerShutdown();
    // A mark that no attack has taken must not turn the first attack on the next map into a second
    // one.
    s_isSecondAttack = false;
}

// Arrows and trails only move when they are drawn. If nothing is drawn for a while, discards them, so that those of a
// whole fight don't appear at the same time.
static void DiscardUndrawn(f32 seconds) {
    constexpr f32 maxUndrawnSeconds = 1;
    // AgentViewCollectDrawModels sets this back to 0. While nothing is drawn it keeps growing, so
    // once it exceeds the limit, each further tick also discards what was added since the previous
    // one.
    s_undrawnSeconds += seconds;
    if (s_undrawnSeconds > maxUndrawnSeconds) {
        AvStreakShutdown();
        ProjShutdown();
    }
}

void AgentViewTick(f32 elapsedSeconds) {
    // Advance by whole milliseconds, and add the remaining time to the next tick.
    s_remainingSeconds += elapsedSeconds;
    // Rounds to the nearest millisecond, so the remainder can be negative. A frame of 16.6 ms
    // advances by 17 and leaves -0.4; the next one has 16.2, advances by 16 and leaves 0.2. No
    // time is lost over many frames.
    const s32 ms = s32(std::lround(s_remainingSeconds * 1000));
    // At very high frame rates a tick may do nothing. With frames of 0.3 ms, the first is only
    // saved up, and the second reaches 0.6 and advances by 1 ms.
    if (ms <= 0)
        return;
    const f32 seconds = f32(ms) / 1000;
    s_remainingSeconds -= seconds;
    // Agents and reported character data advance even without a manager, so they stay current
    // while there are no views.
    AgTick(ms);
    CCharDataAdvance(seconds);
    if (!ManagerExists())
        return;
    // Must be read before DiscardUndrawn adds this tick's time, or it would always be true. After
    // a draw the counter is 0, so the first tick gives false; a second tick without a draw in
    // between gives true.
    s_wasUndrawn = s_undrawnSeconds > 0;
    DiscardUndrawn(seconds);
    CCharBar::Advance(seconds);
    BattleMusicTick(seconds);
    TriggerTick(seconds);
    ManagerUpdate(seconds);
    // Drawing advances the animations. While nothing is drawn, this has to be done here.
    if (s_wasUndrawn)
        AdvanceUndrawn(seconds);
    ActionsRunCallbacks();
    GhostTick();
    SelectTick(seconds);
}

// Appends the models of the agents and of everything that belongs to them. Returns the range of the agents' own models.
AvModelSpan AgentViewCollectDrawModels(std::vector<HGrModel>& models, f32 seconds) {
    // The list may already have entries from the caller. They are left alone, and the returned
    // index counts them.
    const u32 firstModel = u32(models.size());
    // Reset before the check of the manager, so that a frame without views also counts as drawn.
    s_undrawnSeconds = 0;
    if (!ManagerExists())
        return {firstModel, 0};
    CompositePollPending();
    CShadow::Reassign(GetReferencePoint());
    AvFootprintCollect(GetReferencePoint(), models);
    GhostCollectModels(models, seconds);

    // Footprints and ghosts come before this index, projectiles and streaks after the counted
    // range. The order of these calls therefore decides what the returned span covers: the views'
    // models and the mannequins.
    const u32 firstAgentModel = u32(models.size());
    // If nothing was drawn between the last two ticks, the second one has already advanced the animations.
    const f32 animationSeconds = s_wasUndrawn ? 0 : seconds;
    // Cleared once it is used, so that a further draw before the next tick advances the animations
    // normally.
    s_wasUndrawn = false;
    CollectModels(models, animationSeconds);
    MannequinDrawNear(GetReferencePoint(), models);
    const u32 agentModelCount = u32(models.size()) - firstAgentModel;

    // These take the full `seconds` rather than `animationSeconds`, because undrawn ticks don't
    // move projectiles and streaks.
    ProjCollectModels(models, seconds);
    AvStreakStepAll(models, seconds);
    // Covers everything that this call has appended, including effects and footprints, but not the
    // caller's earlier entries.
    GrModelsCaptureView(u32(models.size()) - firstModel, models.data() + firstModel);
    return {firstAgentModel, agentModelCount};
}

void AgentViewSetMusicPreset(u32 preset) {
    // An unknown preset leaves the current music as it is.
    if (preset >= MusicCueCount)
        return;
    u32 state, flags;
    MusicCueGet(preset, &state, &flags);
    SndSetMusicState(state, flags);
}

void AgentViewSaveLog() { LogPrintf(LOG_ERROR, "AgentView log saved to disk"); }

void AgentViewBeginCinematic() {
    constexpr u32 bestShadows = 4;
    // A second call must not get further: it would save the cinematic's shadow quality as the
    // user's, and hide the labels once more than AgentViewEndCinematic shows them again.
    if (AgentViewIsCinematic())
        return;
    // Has to be read before the quality is changed below. Storing it is also what starts the
    // cinematic state.
    s_shadowsBeforeCinematic = AgentViewGetShadowPref();
    AgentViewHideAll();
    AgentViewSetShadowPref(bestShadows);
}

void AgentViewEndCinematic() {
    if (!AgentViewIsCinematic())
        return;
    // Takes the saved quality out of the optional, so AgentViewIsCinematic already returns false
    // during the steps that follow.
    AgentViewSetShadowPref(*std::exchange(s_shadowsBeforeCinematic, {}));
    AgentViewShowAll();
    // Undoes what a cinematic may have left on characters: a looping sequence, and hands emptied
    // by AgentViewCharRefreshWeapons.
    ForEachChar([](CChar& view) {
        view.StopEmote();
        AgentViewCharRefreshWeapons(view.agent, false);
    });
}

bool AgentViewIsCinematic() { return s_shadowsBeforeCinematic.has_value(); }

// ---- All views ----

u32  AgentViewGetKind(u32 agent) { return FindAgent(agent) ? FindAgent(agent)->kind : 0; }
// A view can outlast its agent, for example an item that is still being picked up, so both have to
// exist.
bool AgentViewIsLive(u32 agent) { return FindAgent(agent) && AgExists(agent); }
Vec3 AgentViewGetPosition(u32 agent) { return FindAgent(agent) ? FindAgent(agent)->Position() : Vec3{}; }
// The fallback is a unit vector rather than zero, so callers can use the result as a direction
// without a check.
Vec2 AgentViewGetDirection(u32 agent) { return FindAgent(agent) ? FindAgent(agent)->Direction() : Vec2{1, 0}; }
f32  AgentViewGetHeight(u32 agent) { return FindAgent(agent) ? FindAgent(agent)->Height() : 0; }

Vec3 AgentViewGetVelocity(u32 agent) {
    // Velocity is kept in the plane, so the vertical part is always 0.
    const Vec2 velocity = FindAgent(agent) ? FindAgent(agent)->Velocity() : Vec2{};
    return {velocity.x, velocity.y, 0};
}

void AgentViewSetAlpha(u32 agent, u32 alpha) {
    if (auto* view = FindAgent(agent))
        view->SetAlphaTarget(std::min(alpha, 255u));
}

// ---- The state of a character ----

bool AgentViewIsChar(u32 agent) {
    // Before there is a view, a reported level or a maximum health above 0 is enough to count as a
    // character. A maximum energy alone isn't.
    const CCharData* data = CCharDataFind(agent);
    const bool isReported = data && (data->level != AV_LEVEL_UNKNOWN || data->pools[AG_POOL_HEALTH].maximum);
    return Find<CChar>(agent) || isReported;
}
bool AgentViewIsOwned(u32 agent) { return AgentViewGetPlayerNumber(agent) != 0; }
bool AgentViewIsNpcFlag(u32 agent) {
    return Find<CChar>(agent) && Find<CChar>(agent)->Definition().flags & CHAR_HIREABLE;
}
AvBar AgentViewGetEnergyBar(u32 agent) { return GetBar(agent, AG_POOL_ENERGY); }
AvBar AgentViewGetHealthBar(u32 agent) { return GetBar(agent, AG_POOL_HEALTH); }
u32 AgentViewGetLevel(u32 agent) { return FindShownData(agent) ? FindShownData(agent)->level : AV_LEVEL_UNKNOWN; }
AvProfessions AgentViewGetProfessions(u32 agent) {
    return FindShownData(agent) ? FindShownData(agent)->professions : AvProfessions{};
}
u32 AgentViewGetStateFlags(u32 agent) { return FindShownData(agent) ? FindShownData(agent)->state : 0; }
u32 AgentViewGetTeamColor(u32 agent) { return FindShownData(agent) ? FindShownData(agent)->teamColor : 0; }
u32  AgentViewGetMarker(u32 agent) { return Find<CChar>(agent) ? Find<CChar>(agent)->Status() : 0; }
u32  AgentViewGetPlayerNumber(u32 agent) { return Find<CChar>(agent) ? Find<CChar>(agent)->player : 0; }

u32 AgentViewGetAllegiance(u32 agent) {
    return Find<CChar>(agent) ? Find<CChar>(agent)->Allegiance() : AV_ALLEGIANCE_NONE;
}
GrColor AgentViewGetAllegianceColor(u32 agent, bool isLight) {
    return Find<CChar>(agent) ? Find<CChar>(agent)->NameColor(isLight) : 0;
}
const CharDefinition* AgentViewGetPlayerRecord(u32 agent) {
    // Being owned implies a nonzero player number, which comes from a CChar view, so the second
    // lookup can't be null.
    return AgentViewIsOwned(agent) ? &Find<CChar>(agent)->Definition() : nullptr;
}

bool AgentViewCharGetModels(u32 agent, HModel* model, HComposite* composite) {
    // release() hands the copied composite to the caller, who has to close it. The model is taken
    // from that copy, not from the view.
    const CChar* view = Find<CChar>(agent);
    *composite = view ? view->CopyLookForUi().release() : nullptr;
    *model = view ? CompositeGetModel(*composite) : nullptr;
    return view != nullptr;
}

void AgentViewCharRefreshPartyFlag(u32 agent) { Command(agent, &CChar::RefreshPartyFlag); }
void AgentViewRefreshAllPartyFlags() { ForEachChar([](CChar& view) { view.RefreshPartyFlag(); }); }

// ---- For cinematics ----

void AgentViewCharSetVisible(u32 agent, bool emblemShown) { Command(agent, &CChar::SetEmblemShown, emblemShown); }
void AgentViewCharRestartState(u32 agent) { Command(agent, &CChar::StopEmote); }
void AgentViewCharAttachSound(u32 agent, HSound sound) { Command(agent, &CChar::AttachLoopSound, sound); }
// Attaching null takes the place of the sound that is attached now.
void AgentViewCharDetachSound(u32 agent) { Command(agent, &CChar::AttachLoopSound, nullptr); }

void AgentViewCharSetFade(u32 agent, f32 alpha, u32 ms) {
    if (CheckValue(alpha >= 0 && alpha <= 1, agent))
        Command(agent, &CChar::SetFade, alpha, ms);
}
bool AgentViewCharPlaySequence(u32 agent, u32 name, bool loops, u32 variant) {
    return Find<CChar>(agent) && Find<CChar>(agent)->PlayEmote(name, loops, variant);
}
// Adds the sequence as a layer that is held. Unless it plays once it is also frozen, and
// AgentViewCharSetSequenceParam chooses the position to show.
void AgentViewCharSetSequenceSpeed(u32 agent, u32 name, bool playsOnce) {
    if (const CChar* view = Find<CChar>(agent))
        ModelLayerSequence(view->Model(), name, 1, MODEL_SEQ_HOLD | (playsOnce ? 0u : MODEL_SEQ_FROZEN));
}
void AgentViewCharSetSequenceParam(u32 agent, u32 name, f32 position) {
    // The view is tested first, so an agent without one doesn't cause an error in the log,
    // whatever the position.
    if (const CChar* view = Find<CChar>(agent); view && CheckValue(position >= 0 && position <= 1, agent))
        ModelSetLayerPosition(view->Model(), name, position);
}
void AgentViewCharRefreshWeapons(u32 agent, bool emptyHands) {
    // The agent must still exist because its equipment is looked up by its id. The change goes
    // through AgentViewCharEquip, so it is queued like any other change of equipment.
    if (Find<CChar>(agent) && AgExists(agent))
        for (u32 hand : {MAIN_HAND, OFF_HAND})
            AgentViewCharEquip(agent, hand, emptyHands ? 0 : CharCliGetAgentEquipment(agent, hand));
}

// ---- Characters ----

void AgentViewCreateChar(u32 agent, u32 definition) { AgentViewCreatePlayerChar(agent, definition, 0); }

// A player number of 0 means that the character doesn't belong to a player. The selection and the
// windows only hear of it if the view was really created.
void AgentViewCreatePlayerChar(u32 agent, u32 definition, u32 player) {
    if (!CreateView<CChar>(agent, definition, player))
        return;
    SelectAgentAppeared(agent);
    NotifyWindows(UI_MSG_AGENT_APPEARED, agent);
}

void AgentViewDestroyChar(u32 agent) {
    if (Find<CChar>(agent))
        DestroyAgent(agent);
    // Sent even if there was no view, since windows may already list a character that is known
    // only from its reported data.
    NotifyWindows(UI_MSG_AGENT_REMOVED, agent);
}

void AgentViewResetCharData(u32 agent) { CCharDataReset(agent); }

// The relation isn't stored in CCharData, so without a view it is lost and has to be sent again
// after the view is created.
void AgentViewCharSetAllegiance(u32 agent, u32 relation) {
    if (CheckValue(relation >= CHAR_RELATION_ALLY && relation <= CHAR_RELATION_RESIDENT, agent))
        QueueEffect(agent, {.type = EffectType::Allegiance, .id = relation});
}

void AgentViewCharSetProfessions(u32 agent, u32 primary, u32 secondary) {
    if (!CheckValue(primary < PROFESSION_COUNT && secondary < PROFESSION_COUNT, agent))
        return;
    ChangeCharData(agent, [&](CCharData& data) { data.professions = {primary, secondary}; });
    NotifyWindows(UI_MSG_AGENT_PROFESSIONS, ProfessionMsg{agent, primary, secondary});
}

void AgentViewCharSetLevel(u32 agent, u32 level) {
    if (!CheckValue(level <= AV_LEVEL_UNKNOWN, agent))
        return;
    ChangeCharData(agent, [&](CCharData& data) { data.level = level; });
    NotifyWindows(UI_MSG_AGENT_LEVEL, AgentValueMsg{agent, level});
}

void AgentViewCharLevelUp(u32 agent, u32 level) {
    // Without a view no effect can show the new level later, so it is set directly. An invalid
    // level takes the same path, because AgentViewCharSetLevel logs and refuses it.
    if (!Find<CChar>(agent) || level > AV_LEVEL_UNKNOWN)
        return AgentViewCharSetLevel(agent, level);
    // The reported level changes now, while `shown` keeps the old one for the queued effect to
    // change.
    CCharDataGet(agent).level = level;
    QueueEffect(agent, {.type = EffectType::Level, .id = level});
}

void AgentViewCharSetAttackTiming(u32 agent, f32 seconds, f32 speedFactor) {
    // The product is checked as well, since two valid values can give an invalid one: 40 seconds
    // with a factor of 2 makes 80, which is over the limit.
    if (CheckValue(seconds > 0 && speedFactor > 0 && IsValidDuration(seconds) && IsValidDuration(seconds * speedFactor),
                   agent))
        Command(agent, &CChar::SetAttackTiming, seconds, speedFactor);
}

void AgentViewCharSetComposite(u32 agent, u32 definition) { Command(agent, &CChar::SetCostume, definition); }
void AgentViewCharClearComposite(u32 agent) { Command(agent, &CChar::SetCostume, 0u); }
void AgentViewCharRedress(u32 agent) { Command(agent, &CChar::Redress); }
void AgentViewCharCompositeChanged(u32 agent) {
    QueueAction(agent, WAIT_FOR_NOTHING, {.type = ActionType::CompositeChanged});
}

void AgentViewCharEquip(u32 agent, u32 slot, u32 item) {
    // Item 0 empties the slot. The slot is checked here because it is passed on as the action's
    // key.
    if (CheckValue(slot < COMPOSITE_SLOTS, agent))
        QueueAction(agent, WAIT_FOR_NOTHING, {.type = ActionType::Equip, .id = item, .key = slot});
}
void AgentViewCharUnequip(u32 agent, u32 slot) { AgentViewCharEquip(agent, slot, 0); }

void AgentViewCharSetTeamColor(u32 agent, u32 team) {
    // The colour must be stored before the emblem is refreshed, so that the refresh sees the new
    // one.
    ChangeCharData(agent, [&](CCharData& data) { data.teamColor = team <= TEAM_COLORS ? team : 0; });
    Command(agent, &CChar::RefreshEmblem);
}

void AgentViewCharSetPose(u32 agent, u32 pose) { ChangeCharData(agent, [&](CCharData& data) { data.pose = pose; }); }

void AgentViewCharSetGlow(u32 agent, u32 glow) {
    constexpr u32 glows = 11;
    if (glow < glows)
        Command(agent, &CChar::SetGlow, ConstGlowGet(glow).Argb());
}

void AgentViewCharSetGuildIndex(u32 agent, u32 guild) {
    CChar* view = Find<CChar>(agent);
    // Compared before ChangeCharData overwrites the shown guild; afterwards the two would always
    // be equal.
    const bool isNew = view && view->shown.guild != guild;
    ChangeCharData(agent, [&](CCharData& data) { data.guild = guild; });
    if (isNew)
        view->RefreshEmblem();
}

// Sets the guild of a character and redraws its emblem, even if the guild is the same: it may have changed its cape.
void AgentViewCharSetGuildIndexShort(u32 agent, u32 guild) {
    // Only the low 16 bits are the guild: 0x10005 selects guild 5.
    AgentViewCharSetGuildIndex(agent, guild & 0xFFFF);
    Command(agent, &CChar::RefreshEmblem);
}

void AgentViewCharPlaySound(u32 agent, const char16_t* file, u32 flags) {
    Command(agent, &CChar::PlayVoice, file, flags);
}

// ---- Health and energy ----

void AgentViewCharPoolValue(u32 agent, u32 pool, f32 fraction) {
    // The pool is used as an array index, so it is checked before any access. This and the other
    // pool setters rely on energy being 0 and health 1.
    if (CheckValue(pool <= AG_POOL_HEALTH && IsValidFraction(fraction), agent))
        ChangeCharData(agent, [&](CCharData& data) { data.pools[pool].value = fraction; });
}

void AgentViewCharPoolMax(u32 agent, u32 pool, u32 maximum) {
    if (!CheckValue(pool <= AG_POOL_HEALTH, agent))
        return;
    CCharData& data = CCharDataGet(agent);
    // SetMaximum is told whether the character is dead, according to the reported state rather
    // than the shown one.
    data.pools[pool].SetMaximum(maximum, data.IsDead());
    // A view that has no maximum yet gets it at once, so its bar needn't wait for queued effects.
    // A later change, say from 480 to 500, is only shown when its effect plays.
    if (CChar* view = Find<CChar>(agent); view && view->shown.pools[pool].maximum == 0)
        view->shown.pools[pool].maximum = maximum;
    QueueEffect(agent, {.type = EffectType::PoolMax, .id = maximum, .pool = pool});
}

void AgentViewCharPoolRate(u32 agent, u32 pool, f32 rate) {
    if (!CheckValue(pool <= AG_POOL_HEALTH && IsValidFraction(rate), agent))
        return;
    // The reported rate counts from now on, and the bar on screen follows when the effect plays.
    CCharDataGet(agent).pools[pool].rate = rate;
    QueueEffect(agent, {.type = EffectType::PoolRate, .pool = pool, .value = rate});
}

void AgentViewCharPoolCap(u32 agent, u32 pool, f32 cap, f32 rate) {
    if (!CheckValue(pool <= AG_POOL_HEALTH && IsValidFraction(cap) && IsValidFraction(rate), agent))
        return;
    PoolDisplay& data = CCharDataGet(agent).pools[pool];
    data.cap = cap;
    data.capRate = rate;
    // The effect's `value` holds the cap, so the rate of the cap travels in `applied`. Whatever
    // plays a PoolCap effect has to read it from there.
    QueueEffect(agent, {.type = EffectType::PoolCap, .pool = pool, .value = cap, .applied = rate});
}

void AgentViewCharPool0Change(u32 agent, u32 pool, f32 change) {
    // Accepts energy alone; a change of health has to come through AgentViewCharPoolChange or
    // AgentViewCharDamage.
    if (!CheckValue(pool == AG_POOL_ENERGY && IsValidFraction(change), agent))
        return;
    CCharDataGet(agent).pools[pool].Change(change);
    QueueEffect(agent, {.type = EffectType::EnergySpent, .pool = pool, .value = change});
}

void AgentViewCharPoolChange(u32 agent, u32 source, u32 pool, f32 change, u32 extra, u32 flags) {
    if (!CheckValue(pool <= AG_POOL_HEALTH && IsValidFraction(change), agent))
        return;
    const bool isOnlyShown = flags & POOL_CHANGE_ONLY_EFFECT && !Find<CChar>(agent);
    // `change` is what was reported and `applied` is what Change returned for the pool. The effect
    // carries both, as they needn't be equal.
    const f32 applied = isOnlyShown ? 0 : CCharDataGet(agent).pools[pool].Change(change);
    QueueEffect(agent,
                {EffectType::PoolChange, source, extra < SKILL_COUNT ? extra : 0, pool, flags, 0, change, applied});
}

void AgentViewCharDamage(u32 agent, u32 source, f32 fraction, u32 extra, u32 flags) {
    const bool hasLoss = !(flags & DAMAGE_WITHOUT_LOSS);
    // Damage that costs health must not be positive: -0.25 is accepted, while 0.25 is only
    // accepted together with DAMAGE_WITHOUT_LOSS.
    if (!CheckValue(IsValidFraction(fraction) && (fraction <= 0 || !hasLoss), agent))
        return;
    // Without a loss the pool isn't touched and `applied` is 0, but the effect is still queued so
    // that the hit can be shown.
    const f32 applied = hasLoss ? CCharDataGet(agent).pools[AG_POOL_HEALTH].Change(fraction) : 0;
    // A skill number out of range becomes 0 instead of discarding the damage.
    QueueEffect(agent, {EffectType::Damage, source, extra < SKILL_COUNT ? extra : 0, AG_POOL_HEALTH, flags, 0, fraction,
                        applied});
}

static void SetStateFlags(u32 agent, u32 flags, EffectType type) {
    CCharData& data = CCharDataGet(agent);
    // The old state is kept for the notification below, and the new one must be in place before
    // IsDead is asked.
    const u32 oldState = std::exchange(data.state, flags);
    if (data.IsDead())
        data.EmptyPools();
    // With a view, the change is shown through the queued effect. Without one there is nothing to
    // wait for, so the change is announced immediately.
    if (Find<CChar>(agent))
        QueueEffect(agent, {.type = type, .flags = flags});
    else
        CCharDataNotifyState(agent, oldState, flags);
}
void AgentViewCharStateFlags(u32 agent, u32 flags) {
    // The view learns at once whether the character is dead, ahead of the queued effect.
    // AgentViewCharStateFlagsQueued leaves this step out.
    Command(agent, &CChar::SetDead, (flags & AV_STATE_DEAD) != 0);
    SetStateFlags(agent, flags, EffectType::State);
}
void AgentViewCharStateFlagsQueued(u32 agent, u32 flags) { SetStateFlags(agent, flags, EffectType::StateQueued); }

// ---- Actions ----

void AgentViewCharHitTimed(u32 agent) { QueueAction(agent, WAIT_FOR_THIS, {.type = ActionType::Hit}); }
void AgentViewCharReleaseTimed(u32 agent) { QueueAction(agent, WAIT_FOR_THIS, {.type = ActionType::Release}); }
void AgentViewCharCancelAttack(u32 agent) { QueueAction(agent, WAIT_AS_BEFORE, {.type = ActionType::CancelAttack}); }
// Call this just before the attack it refers to, since the next attack of any agent takes the
// mark. Agents without a view don't set it, but a mark that is already set stays.
void AgentViewMarkSecondAttack(u32 agent) { s_isSecondAttack |= Find<CChar>(agent) != nullptr; }
void AgentViewCharSkillHit17(u32 agent) { QueueAction(agent, WAIT_FOR_THIS, {.type = ActionType::SkillHit}); }
void AgentViewCharSkillHit18(u32 agent) { QueueAction(agent, WAIT_FOR_THIS, {.type = ActionType::SkillRelease}); }
void AgentViewCharSkillHit22(u32 agent) { QueueAction(agent, WAIT_FOR_THIS, {.type = ActionType::SkillEffect}); }
void AgentViewCharSkillInterrupted(u32 agent) {
    QueueAction(agent, WAIT_AS_BEFORE, {.type = ActionType::SkillInterrupted});
}
void AgentViewCharSkillFinished(u32 agent) { QueueAction(agent, WAIT_AS_BEFORE, {.type = ActionType::SkillFinished}); }
void AgentViewCharReaction(u32 agent, u32 itemAgent) {
    // The item gets its holder before the action is queued, so the character already holds a claim
    // on it when the action plays.
    AgentViewItemAttach(itemAgent, agent);
    QueueAction(agent, WAIT_FOR_NOTHING, {.type = ActionType::PickUp});
}

void AgentViewCharAttack(u32 agent, u32 target, u32 variant) {
    // The mark is taken even if the agent has no view, so it can't pass to a later, unrelated
    // attack.
    QueueAction(agent, WAIT_FOR_NOTHING, {.type = ActionType::Attack, .target = target, .variant = variant,
                                  .isSecond = std::exchange(s_isSecondAttack, false)});
}
void AgentViewCharSkillActivate(u32 agent, u32 target, u32 skill) {
    // Taken before the check, so that an invalid skill uses up the mark as well.
    const bool isSecond = std::exchange(s_isSecondAttack, false);
    if (CheckValue(skill < SKILL_COUNT, agent))
        QueueAction(agent, WAIT_FOR_NOTHING,
                    {.type = ActionType::SkillActivate, .target = target, .id = skill, .isSecond = isSecond});
}
void AgentViewCharSkillUse(u32 agent, u32 target, u32 skill) {
    // Unlike AgentViewCharSkillActivate, this leaves the mark for a second attack untouched.
    if (CheckValue(skill < SKILL_COUNT, agent))
        QueueAction(agent, WAIT_FOR_NOTHING, {.type = ActionType::SkillUse, .target = target, .id = skill});
}
void AgentViewCharActivationOverride(u32 agent, f32 seconds) {
    // 0 seconds is valid here. The effect cause stays as it is, because this only adjusts an
    // activation.
    if (CheckValue(IsValidDuration(seconds), agent))
        QueueAction(agent, WAIT_AS_BEFORE, {.type = ActionType::ActivationOverride, .seconds = seconds});
}
void AgentViewCharKnockDown(u32 agent, f32 seconds) {
    // This is an effect and not an action, so it waits for the current cause, such as the hit that
    // knocks the character down.
    if (CheckValue(seconds > 0 && IsValidDuration(seconds), agent))
        QueueEffect(agent, {.type = EffectType::KnockDown, .value = seconds});
}
void AgentViewCharNamedSequence(u32 agent, u32 name, u32 flags, u32 variant) {
    QueueAction(agent, WAIT_FOR_NOTHING,
                {.type = ActionType::Sequence, .id = name, .flags = flags, .variant = variant});
}
// The name is ignored; only the variant selects the gesture.
void AgentViewCharGesture(u32 agent, u32, u32 variant) {
    QueueAction(agent, WAIT_FOR_NOTHING, {.type = ActionType::Gesture, .variant = variant});
}
void AgentViewCharGradedSequence7(u32 agent, u32 name, u32 grade) {
    QueueAction(agent, WAIT_FOR_NOTHING, {.type = ActionType::GradedFirst, .id = name, .variant = grade});
}
void AgentViewCharGradedSequence8(u32 agent, u32 name, u32 grade) {
    QueueAction(agent, WAIT_FOR_NOTHING, {.type = ActionType::GradedSecond, .id = name, .variant = grade});
}

// ---- Effects ----

void AgentViewCharAura(u32 agent, u32 aura, bool on) {
    if (aura < AURA_COUNT)
        QueueEffect(agent, {.type = EffectType::Aura, .id = aura, .flags = on});
}
void AgentViewCharShake(u32 agent) { QueueEffect(agent, {.type = EffectType::Shake}); }
void AgentViewCharShowMarker(u32 agent, u32 marker) {
    constexpr u32 markers = 8;
    if (marker < markers)
        Command(agent, &CChar::ShowMarker, marker);
    else
        AgentViewCharHideMarker(agent);
}
void AgentViewCharHideMarker(u32 agent) { Command(agent, &CChar::HideMarker); }
void AgentViewCharStatusByte(u32 agent, u32 status) {
    // Only the low byte counts. A status other than 0 is queued with the effects, while 0 clears
    // the current one at once, so 0x100 also clears it.
    if (status & 0xFF)
        QueueEffect(agent, {.type = EffectType::Status, .id = status & 0xFF});
    else
        Command(agent, &CChar::ClearStatus);
}
void AgentViewCharHitKind(u32 agent, u32 source, u32 kind) {
    QueueEffect(agent, {.type = EffectType::HitKind, .source = source, .id = kind});
}
void AgentViewCharAttachGhost(u32 agent, u32 source, u32 effect) {
    QueueEffect(agent, {.type = EffectType::Ghost, .source = source, .id = effect});
}
// The kind is ignored, and the number is reinterpreted as signed.
void AgentViewCharFloatingNumber(u32 agent, u32, u32 number) {
    QueueEffect(agent, {.type = EffectType::Number, .number = s32(number)});
}
void AgentViewCharNumberText4(u32 agent, s32 amount) {
    QueueEffect(agent, {.type = EffectType::Experience, .number = amount});
}
void AgentViewCharNumberText5(u32 agent, u32 kind, s32 amount) {
    QueueEffect(agent, {.type = EffectType::Points, .id = kind, .number = amount});
}

void AgentViewPlayFloatingEffect(const MapPoint& point, u32 effect, f32 percent, u32 tint, u32 agent) {
    constexpr f32 probeRadius = 5;
    // No view is needed for `agent`; it is only named in the log if a value is invalid.
    if (!ManagerExists() || !CheckValue(IsValidPoint(point) && percent >= 0 && percent <= 255, agent))
        return;
    // The point has no height, so the effect is placed at the altitude that the map gives for it.
    const Vec3 position = {point.x, point.y, MapQueryAltitudeValue(point, probeRadius)};
    // The percentage becomes a factor: 150 gives a scale of 1.5, and the largest accepted value,
    // 255, gives 2.55.
    GhostQueue({.file = EffectFile(effect), .position = position, .scale = percent / 100,
                .teamColor = tint <= TEAM_COLORS ? tint : 0});
}

// ---- Projectiles ----

static std::optional<ActionChar> MakeProjectile(u32 agent, const MapPoint& target, f32 seconds, u32 effect, u32 key) {
    // An empty result makes both callers queue nothing. A flight time of 0 is refused as well.
    if (!CheckValue(IsValidPoint(target) && seconds > 0 && IsValidDuration(seconds), agent))
        return {};
    return ActionChar{.type = ActionType::Projectile, .id = effect, .key = key, .seconds = seconds, .point = target};
}
void AgentViewCharProjectile(u32 agent, const MapPoint& target, f32 flightSeconds, u32 effect, u32 key) {
    if (const auto action = MakeProjectile(agent, target, flightSeconds, effect, key))
        QueueAction(agent, WAIT_FOR_THIS, *action);
}
void AgentViewGadgetFire(u32 agent, const MapPoint& target, f32 flightSeconds, u32 effect, u32 key) {
    // Goes to the gadget's own queue instead of QueueAction, so the effect cause doesn't change.
    if (const auto action = MakeProjectile(agent, target, flightSeconds, effect, key))
        Command(agent, &CGadget::QueueFire, *action);
}
void AgentViewCharProjectileHit(u32 agent, u32 key, u32 result) {
    QueueAction(agent, WAIT_FOR_THIS, {.type = ActionType::ProjectileHit, .id = result, .key = key});
}
void AgentViewGadgetProjectileHit(u32 agent, u32 key, u32 result) {
    Command(agent, &CGadget::QueueProjectileHit,
            ActionChar{.type = ActionType::ProjectileHit, .id = result, .key = key});
}

// ---- Gadgets ----

void AgentViewCreateGadget(u32 agent, const AvGadgetLook& look) { CreateView<CGadget>(agent, look); }
void AgentViewDestroyGadget(u32 agent) {
    if (Find<CGadget>(agent))
        DestroyAgent(agent);
}
void AgentViewGadgetActivate(u32 agent, u32 flags) { Command(agent, &CGadget::Activate, flags); }
void AgentViewGadgetDeactivate(u32 agent, u32 flags) { Command(agent, &CGadget::Deactivate, flags); }
void AgentViewGadgetLaunch(u32 agent) { Command(agent, &CGadget::Launch); }
void AgentViewGadgetSetTint(u32 agent, u32 teamColor) { Command(agent, &CGadget::SetTint, teamColor); }
void AgentViewGadgetSetEmblem(u32 agent, u32 teamKey) { Command(agent, &CGadget::SetEmblem, teamKey); }
void AgentViewGadgetSetDisabled(u32 agent, bool isDisabled) { Command(agent, &CGadget::SetDisabled, isDisabled); }
u32  AgentViewGadgetGetType(u32 agent) { return Find<CGadget>(agent) ? Find<CGadget>(agent)->typeFlags : 0; }

// ---- Items ----

void AgentViewLinkItem(u32 itemAgent, u32 dropper) {
    const CChar* character = Find<CChar>(dropper);
    CGadget* gadget = Find<CGadget>(dropper);
    // Uses the shown state, not the reported one. If the character already lies dead on screen, or
    // the gadget is open, there is nothing to wait for and the item is linked to 0.
    const bool willDrop = character ? !character->shown.IsDead() : gadget && !gadget->IsOpen();
    ItemLink(itemAgent, willDrop ? dropper : 0);
}

// Returns true if the server has reported that a character dies or a gadget opens, and the view hasn't shown it yet.
static bool IsAboutToDrop(u32 agent) {
    if (const CChar* character = Find<CChar>(agent))
        return CCharDataGet(agent).IsDead() && !character->shown.IsDead();
    CGadget* gadget = Find<CGadget>(agent);
    return gadget && gadget->IsOpening();
}

// Returns the agent that drops an item, or 0. The server doesn't say which agent it is, so this chooses the nearest one
// that is about to die or open.
static u32 FindDropper(u32 itemAgent) {
    u32 dropper = 0;
    // Also the greatest distance at which an agent is considered. With candidates at 80 and 30 the
    // one at 30 is chosen, and one at 120 never is.
    f32 minDistance = 100;
    for (const auto& [agent, view] : GetViews()) {
        // The item has no view yet when AgentViewCreateItem calls this, so its position comes from
        // the agent. Heights are ignored.
        const f32 distance = Vec2Length(Flat(view->Position()) - AgGetPosition2d(itemAgent));
        if (IsAboutToDrop(agent) && distance < minDistance) {
            dropper = agent;
            minDistance = distance;
        }
    }
    return dropper;
}

void AgentViewCreateItem(u32 agent, u32 item) {
    // The link must exist before the view is created. If no dropper is found, a link made earlier
    // through AgentViewLinkItem stays in place.
    if (const u32 dropper = FindDropper(agent))
        AgentViewLinkItem(agent, dropper);
    CreateView<CItem>(agent, item);
}

void AgentViewDestroyItem(u32 agent) {
    ItemLink(agent, 0);
    // An item with a holder keeps its view, so that it can still be seen while the character picks
    // it up.
    if (const CItem* view = Find<CItem>(agent); view && !view->Holder())
        DestroyAgent(agent);
}

void AgentViewItemAttach(u32 agent, u32 holder) {
    // A holder without a character view becomes 0, because nobody would play the action of picking
    // the item up.
    Command(agent, &CItem::SetHolder, Find<CChar>(holder) ? holder : 0);
}
void AgentViewItemSetOwner(u32 agent, u32 owner) { Command(agent, &CItem::SetOwner, owner); }
void AgentViewItemRefresh(u32 agent) { Command(agent, &CItem::Refresh); }
u32  AgentViewItemGetList(u32 agent) { return Find<CItem>(agent) ? Find<CItem>(agent)->item : 0; }
