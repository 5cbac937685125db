#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/PostProc.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CommCli.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/GmLabel.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/GmWalk.h"
#include "Ui/Game/Mission/GmMission.h"
#include "Ui/UiCtlHelpers.h"

// Events in the world: labels over agents, the camera, and effects on the whole screen.

namespace {

constexpr s32 BEHIND_THE_WINDOWS = -7;

// A label that is removed under the pointer doesn't report that the pointer has left it.
void RemoveText(u32 firstChild, u32 agent) {
    GmViewDestroyChildren(firstChild + agent);
    if ((firstChild == GM_CHILD_AGENT_NAME || firstChild == GM_CHILD_AGENT_PLATE) && g_view.labelUnderPointer == agent)
        g_view.labelUnderPointer = 0;
}

// Adds a label over an agent. By default, it replaces the last one of the same type.
void AddText(u32 firstChild, u32 agent, u32 style, FrameProc procedure, const void* param, bool replaces = true) {
    if (agent >= GM_CHILD_AGENT_NUMBERS || !AgentViewGetKind(agent))
        return;
    if (replaces)
        RemoveText(firstChild, agent);
    const HFrame text = GmViewCreateChild(firstChild + agent, style, procedure, param);
    if (firstChild != GM_CHILD_AGENT_NAME && FrameIsValid(text))
        FrameSetPriority(text, BEHIND_THE_WINDOWS);
}

void ShowFloatingText(u32 agent, FrameProc procedure, const void* record) {
    AddText(GM_CHILD_AGENT_NUMBERS, agent, 0, procedure, record, false);
}

void ShowBubble(const AtMonologRecord& speech) {
    if (!CiCliIsCinematicRunning())
        AddText(GM_CHILD_AGENT_BUBBLE, speech.agent, 0, AtMonologProc, &speech);
}

void ShowChatBubble(u32 agent, const ChatMsg& line, bool isPlayer) {
    constexpr u32 shownMs = 3000;
    const bool isSpoken =
        line.channel == CHAT_ALLIES || line.channel == CHAT_TEAM || (isPlayer && line.channel == CHAT_ALL);
    const bool isInMatch = MsCliGetInstanceType() == MS_COMBAT && MsCliGetMapFlags() & MAP_PVP;
    if (isSpoken && !line.isCopy && !isInMatch)
        ShowBubble({agent, line.text, shownMs, isPlayer});
}

// Returns true if party leaders have plates (see ShowPlate). Crowded maps and maps without parties have none.
bool MapShowsPlates() {
    constexpr u32 firstWorld = 1, crowdedKinds[] = {13, 19}, noPlates = 0x10;
    return MsCliGetInstanceType() == MS_OUTPOST && MsCliGetMapWorld() != firstWorld &&
           !std::ranges::count(crowdedKinds, MsCliGetMapType()) && !(MsCliGetMapFlags() & (MAP_NO_PARTIES | noPlates));
}

// In outposts, a plate over the head of each party's leader shows the size of the party.
void ShowPlate(u32 player) {
    constexpr GrColor aloneColor = 0xFFFFFFFF, partyColor = 0xFF00FFFF;
    const u32 agent = CharCliGetPlayerAgentId(player);
    const bool hasChildId = agent < GM_CHILD_AGENT_NUMBERS;         // the ids of the plates contain the agent
    if (!MapShowsPlates() || !agent || !hasChildId || player == MsCliGetPlayerNumber())
        return;
    RemoveText(GM_CHILD_AGENT_PLATE, agent);
    const auto [leader, partySize, members] = CharCliGetLeaderLink(player);
    const AtPartyRecord plate = {player, partySize, partySize == 1 ? aloneColor : partyColor};
    if (leader == player && AgentViewIsLive(agent))
        AddText(GM_CHILD_AGENT_PLATE, agent, FRAME_STYLE_RELAYOUT_PARENT, AtPartyProc, &plate);
}

void ShakeFrom(const ShakeMsg& shake, const Vec3& source) {
    constexpr f32 lossPerUnit = 0.0032f;
    const f32 strength =
        shake.strength - lossPerUnit * Vec3Length(source - AgentViewGetPosition(AgentViewGetFocusAgent()));
    if (strength > 0)
        GmCamShake(strength, shake.seconds);
}

// Screen effects are hidden while the player is dead. ShowDeathEffects applies the last one after the revival.
void OnScreenEffect(const ScreenEffectMsg& effect) {
    if (effect.preset >= GM_SCREEN_EFFECT_COUNT)
        return;
    g_view.screenEffect = effect;
    if (!GmCamGetRequest(GM_CAM_DEAD))
        GmViewSetScreenEffect(effect.preset, effect.intensity);
}

// Begins or ends everything that depends on the followed character's death: the camera's mode, and a dark screen.
void ShowDeathEffects(bool isDead) {
    constexpr GrColor black = 0xFF000000;
    GmCamSetRequest(GM_CAM_DEAD, isDead);
    if (MsCliIsObserving())
        return;
    if (isDead) {
        PostProcManagerFadeIn(4);
        PostProcManagerSetTintTarget(black, 0, 0.4f);
    } else {
        OnScreenEffect(g_view.screenEffect);
    }
}

void OnDeathOrRevival(bool isDead) {
    constexpr u32 deathSound = 265625;
    ShowDeathEffects(isDead);
    if (isDead)
        GmWalkStopAutorun();
    else
        GmWalkReset();
    if (!MsCliIsObserving())
        SndPlay(FileIdToName(isDead ? deathSound : GM_SOUND_REVIVAL), SND_BACKGROUND | SND_NO_HANDLE);
}

// Called when the camera follows another agent, or when the one that it follows has appeared again.
void OnFocusChanged() {
    const bool isDead = AgentViewGetStateFlags(AgentViewGetFocusAgent()) & AV_STATE_DEAD;
    if (GmCamGetRequest(GM_CAM_DEAD) != isDead)
        ShowDeathEffects(isDead);
}

// Hides or shows the names of all agents.
void HideLabels(bool hide) {
    if (hide == g_view.hidesLabels)
        return;
    g_view.hidesLabels = hide;
    if (hide)
        AgentViewHideAll();
    else
        AgentViewShowAll();
}

// Called when a cinematic begins or ends.
void OnCinematic(bool isRunning) {
    GmCamSetRequest(GM_CAM_CINEMATIC, isRunning);
    GmViewHideGroup(GM_HIDE_CINEMATIC, isRunning);
    if (isRunning) {
        g_view.awaitsCinematic = false;
        FrameInvalidateLayout(g_view.frame);
        GmWalkStopAutorun();
        GmLabelRemoveAll();
    } else {
        GmWalkReadHeldKeys();
        GmViewOfferIntro();
        if (std::exchange(g_view.titleAwaitsCinematic, false))
            GmLabelShowMapTitle(g_view.frame, GM_CHILD_TITLE);
    }
    HideLabels(isRunning);
}

// Fills the whole frame with one colour, which is the create parameter.
intptr_t FlashProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 layer = 8;
    if (msg.message == FRAME_MSG_CREATE) {
        FrameSetMouseFlags(msg.frame, 0, ~0u);
        FrameSetUserData(msg.frame, a.Ref<FrameArg>());
    } else if (msg.message == FRAME_MSG_CONTENT_BUILT && a.Ref<const FrameContentMsg>().layers & 1 << layer) {
        CtlFillRect(msg.frame, a.Ref<const FrameContentMsg>().client, FrameGetUserData(msg.frame).U32(), layer);
    }
    return FrameDefaultProc(msg, a, b);
}

constexpr GmViewHandler HANDLERS[] = {
    {PrMessageFlag, [] { GmViewApplyPrefs(); }},
    {UI_MSG_OWN_PLAYER, [](u32 player) { GmWalkSetSubject(MsCliIsObserving() ? 0 : player); }},

    // Labels over agents
    {UI_MSG_AGENT_APPEARED,
     [](u32 agent) {
         ShowPlate(AgentViewGetPlayerNumber(agent));
         GmCamOnAgentAppeared(agent);
         if (agent == AgentViewGetFocusAgent())
             OnFocusChanged();
     }},
    {UI_MSG_PLAYER_GROUP, [](u32 player) { ShowPlate(player); }},
    {UI_MSG_FLOAT_TEXT, [](const AtFloatRecord& text) { ShowFloatingText(text.agent, AtFloatProc, &text); }},
    {UI_MSG_FLOAT_NUMBER,
     [](const AtModelNumberRecord& number) { ShowFloatingText(number.agent, AtModelNumberProc, &number); }},
    {UI_MSG_FLOAT_WORD,
     [](const AtModelTextRecord& word) { ShowFloatingText(word.agent, AtModelTextProc, &word); }},
    {UI_MSG_LABEL_SHOWN,
     [](const AtNameRecord& name) {
         AddText(GM_CHILD_AGENT_NAME, name.agent, FRAME_STYLE_RELAYOUT_PARENT, AtNameProc, &name);
     }},
    {UI_MSG_LABEL_HIDDEN, [](u32 agent) { RemoveText(GM_CHILD_AGENT_NAME, agent); }},
    {UI_MSG_LABEL_CHANGED,
     [](const AtNameRecord& name) {
         GmViewSendToChild(GM_CHILD_AGENT_NAME + name.agent, UI_MSG_LABEL_UPDATE, &name);
     }},
    {UI_MSG_AGENT_STATE,
     [](const AgentStateMsg& state) {
         if (state.changed & AV_STATE_MARKED)
             GmViewSendToChild(GM_CHILD_AGENT_NAME + state.agent, UI_MSG_AGENT_STATE, &state);
     }},
    {UI_MSG_AGENT_BUBBLE, [](const AgentTextMsg& speech) { ShowBubble({speech.agent, speech.text}); }},
    {UI_MSG_CHAT_AGENT, [](const ChatMsg& line) { ShowChatBubble(line.agent, line, false); }},
    {UI_MSG_CHAT_PLAYER,
     [](const ChatMsg& line) { ShowChatBubble(CharCliGetPlayerAgentId(line.player), line, true); }},
    {UI_MSG_AGENT_REMOVED,
     [](u32 agent) {
         GmCamOnAgentRemoved(agent);
         for (u32 firstChild : {GM_CHILD_AGENT_NUMBERS, GM_CHILD_AGENT_BUBBLE, GM_CHILD_AGENT_PLATE})
             RemoveText(firstChild, agent);
     }},

    // The camera
    {UI_MSG_FOCUS_AGENT_CHANGED,
     [](u32 agent) {
         GmCamSetFocusAgent(agent);
         OnFocusChanged();
     }},
    {UI_MSG_FOCUS_POINT_CHANGED,
     [](const FocusPointMsg& focus) {
         GmCamSetFocusMarker(focus.marker);
         OnFocusChanged();
     }},
    {UI_MSG_GET_CAMERA_VIEW, [](CameraView& view) { view = g_view.camera; }},
    {UI_MSG_FOCUS_DIED, [] { OnDeathOrRevival(true); }},
    {UI_MSG_FOCUS_REVIVED, [] { OnDeathOrRevival(false); }},
    {UI_MSG_CAMERA_SHAKE, [](const ShakeMsg& shake) { GmCamShake(shake.strength, shake.seconds); }},
    {UI_MSG_CAMERA_SHAKE_SMOOTH,
     [](const SmoothShakeMsg& shake) { GmCamShakeSmooth(shake.strength, shake.period, shake.seconds); }},
    {UI_MSG_CAMERA_SHAKE_AGENT,
     [](const ShakeMsg& shake) { ShakeFrom(shake, AgentViewGetPosition(shake.agent)); }},
    {UI_MSG_CAMERA_SHAKE_POINT,
     [](const ShakeMsg& shake) {
         ShakeFrom(shake, {shake.point.x, shake.point.y, AgentViewGetPosition(AgentViewGetFocusAgent()).z});
     }},

    // The whole screen
    {UI_MSG_CINEMATIC_BEGAN, [] { OnCinematic(true); }},
    {UI_MSG_CINEMATIC_ENDED, [] { OnCinematic(false); }},
    {UI_MSG_CAPTION, [](const CaptionMsg& caption) { GmLabelShow(g_view.frame, GM_CHILD_TITLE, caption); }},
    {UI_MSG_SCREEN_EFFECT, [](const ScreenEffectMsg& effect) { OnScreenEffect(effect); }},
    {UI_MSG_DAMAGED_WHILE_INVISIBLE,
     [](GrColor color) {
         const HFrame flash = GmViewCreateChild(GM_CHILD_FLASH, FRAME_STYLE_FILL, FlashProc, color);
         FrameSetPriority(flash, 1);
         FrameAnimateAlpha(flash, FRAME_FADE_DESTROY | FRAME_FADE_FROM_START, 0.5f, 0, 0.25f);
     }},
};

}  // namespace

const std::span<const GmViewHandler> GmViewWorldHandlers = HANDLERS;

void GmViewApplyPrefs() {
    AgentViewSetTextPoint(PrGetFlag(PrFlagSkillNamesFloat));
    AgentViewSetAutoTarget(PrGetFlag(PrFlagAutoTargetFoes));
    AgentViewSetAutoTargetNear(PrGetFlag(PrFlagAutoTargetOthers));
    GmCamSetInvertY(PrGetFlag(PrFlagInvertMouse));
    GmWalkSetDoubleTap(PrGetFlag(PrFlagDoubleTapWalks));
    GmViewShowNames();
}

void GmViewShowNames() {
    constexpr u32 objects = AV_KIND_GADGET | AV_KIND_ITEM, others = AV_ALLIES | AV_FRIENDS | AV_RESIDENTS | objects;
    const u32 targets = MsCliGetInstanceType() == MS_COMBAT ? AV_ENEMIES | AV_ANIMALS | AV_NO_DEAD : u32(AV_PLAYERS);
    // Each of these preferences is inverted while its key is held.
    const bool showsOthers = bool(PrGetFlag(PrFlagNamesOfOthers)) != g_view.flipsOthersNames;
    const bool showsTargets = bool(PrGetFlag(PrFlagNamesOfTargets)) != g_view.flipsTargetNames;
    AgentViewSetLabelMask((showsOthers ? others : 0) | (showsTargets ? targets : 0) | AV_NO_FOCUS);
    AgentViewSetNearLabelMask(PrGetFlag(PrFlagNearNames) ? AV_RESIDENTS | objects : 0);
}

void GmViewCreatePlates() {
    std::vector<u32> agents;
    AgentViewCollectAgents(AV_PLAYERS, agents);
    for (u32 agent : agents)
        ShowPlate(AgentViewGetPlayerNumber(agent));
}

void GmViewOfferIntro() {
    if (!std::exchange(g_view.hasOfferedIntro, true))
        GmMatchShowIntro(g_view.frame, GM_CHILD_MATCH_INTRO);
}

// Shows an effect, or fades out the current one if the intensity is 0.
void GmViewSetScreenEffect(u32 preset, f32 intensity) {
    struct Effect { f32 blur, zoom, amplitude, frequency, speed, tintStrength; GrColor tint; };
    static constexpr Effect presets[] = {
        {0.6f, 1.01f, 0.015f, 3.4f, 2, 0.75f, 0xFFFF5C00},          // orange
        {0.8f, 1.02f, 0.04f, 0.75757f, 1, 0, 0xFFFFFFFF},           // without a tint
        {0.6f, 1.01f, 0.01f, 2.5757f, 0.5f, 1, 0xFF009543},         // green
        {0.6f, 1.01f, 0.01f, 1.7575f, 0.5f, 1, 0xFFFC7878},         // light red
        {0.8f, 1.02f, 0.04f, 1.2f, 2, 1, 0xFFF8F01C},               // yellow
        {0.9f, 1.04f, 0.04f, 0.75757f, 1, 0, 0xFFFFFFFF},           // without a tint, stronger
        {0.7f, 1.04f, 0.02f, 1.6f, 1, 0.75f, 0xFFED5F12},           // orange, stronger but calmer
        {0.6f, 1.01f, 0.01f, 0.75757f, 0.5f, 1, 0xFF009543},        // green, slower
        {0.6f, 1.01f, 0.01f, 0.75757f, 0.5f, 1, 0xFFFC7878},        // light red, slower
    };
    static_assert(std::size(presets) == GM_SCREEN_EFFECT_COUNT);
    if (preset >= GM_SCREEN_EFFECT_COUNT)
        return;
    const bool isVisible = intensity > 0;               // also false if the server's value isn't a number
    if (!isVisible)
        return PostProcManagerFadeOut(1);
    const Effect& effect = presets[preset];
    // For all presets but the first, the strength is the square of the intensity, which makes weak effects weaker.
    const f32 strength = std::min(preset ? intensity * intensity : intensity, 1.0f);
    PostProcManagerSetMotionBlurTarget(strength * effect.blur, std::lerp(1.0f, effect.zoom, strength));
    PostProcManagerSetTintTarget(effect.tint, strength * effect.tintStrength, 1);
    PostProcManagerSetDistortTarget(strength * effect.amplitude, effect.frequency, effect.speed);
    PostProcManagerFadeIn(1);
}
