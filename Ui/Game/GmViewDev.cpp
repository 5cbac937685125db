/*
 * Gives developers key combinations and messages for moving around a map, switching debug displays
 * and logging skills, props and animations. GmViewRegisterDevKeys registers the keys of the KEYS
 * table with the view's frame, and GmViewOnDevKeyDown looks a pressed key up in the same table and
 * runs its function. Messages arrive through HANDLERS, which is exported as a span. The examine
 * and skill log modes are flags in g_view, and OnInstanceFlags clears them when the instance lacks
 * map flag 8. The skill text key also acts on release, so key-up events must reach
 * GmViewOnDevKeyUp.
 */
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Str.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/Map.h"
#include "Engine/Map/MapDebug.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Model/MdlDraw.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/CommCli.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/DlgDev.h"
#include "Ui/Game/GmAnim.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/GmWalk.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

// Hotkeys and messages for developers. They only work in instances that the server has marked for them.

namespace {

constexpr u32 DEV_HOTKEY = FRAME_HOTKEY_FIRST | FRAME_HOTKEY_CONTROL | FRAME_HOTKEY_SHIFT;
constexpr u32 SKILL_TEXT_KEY = 'D', HELD_HOTKEY = FRAME_HOTKEY_FIRST | FRAME_HOTKEY_ANY;
// Relies on the codes of the function keys being consecutive: FunctionKey(5) is EvtKeyF1 + 4.
constexpr u32 FunctionKey(u32 number) { return EvtKeyF1 + number - 1; }

// Moves the character to the next or the previous spawn point. `index` may be from a map with more points.
void GoToSpawnPoint(s32 step) {
    constexpr u32 players = 1;
    static u32 index = 0;
    // With no such points, nothing is sent, and the modulo below can't divide by zero.
    if (const u32 count = MapGetMissionCount(players)) {
        // The first modulo brings an index from a larger map into range. Adding `count` before the
        // step keeps the unsigned sum from wrapping: with 5 points, index 0 and step -1, the
        // result is 4, the last point. Without it, 0 - 1 would become 4294967295, which is 0
        // modulo 5, and the index would never go back past 0.
        index = (index % count + count + u32(step)) % count;
        const MapMissionEntry& point = *MapGetMissionEntry(players, index);
        CharCliSendMapPoint({point.x, point.y, 0});
    }
}

void GoToPointer() {
    if (const std::optional<MapPoint> point = GmWalkPickGround(g_view.pointer))
        CharCliSendMapPoint(*point);
}

void ToggleFullDetail() {
    static bool isOn = false;
    // The state is kept here and not read from the model code, so both settings get the same value
    // at each press.
    isOn = !isOn;
    ModelForceFullDetail(isOn);
    ModelSuppressImpostors(isOn);
}

// Shows the next screen effect, or none after the last one.
void ShowNextScreenEffect() {
    static u32 next = 0;
    // With 3 effects, successive calls pass (0, true), (1, true), (2, true) and (0, false), then
    // start again. The modulo keeps the effect's number in range in the step that turns the effect
    // off.
    GmViewSetScreenEffect(next % GM_SCREEN_EFFECT_COUNT, next < GM_SCREEN_EFFECT_COUNT);
    next = (next + 1) % (GM_SCREEN_EFFECT_COUNT + 1);
}

void OpenDialog(u32 child, FrameProc procedure, const char16_t* name) {
    // A dialog that is already open is left as it is; the key doesn't close it.
    if (GmViewChildFrame(child))
        return;
    const HFrame dialog = GmViewCreateChild(child, FRAME_STYLE_WINDOW, procedure, {}, name);
    FrameAddProc(dialog, UiCtlDlgProc, UI_DIALOG_CLOSABLE | UI_DIALOG_TITLE);
    if (name)
        FrameApplyForm(g_view.frame, u"GmView-Dialog", dialog);
}

// Logs the model file of the prop under the pointer. MapGetPropEntry returns a file number in encoded form or a path.
void LogPropAtPointer() {
    Vec3 eye, direction;
    // Builds a ray through the pointer, from the eye into the world, for the intersection test
    // below.
    GrTransUnproject(eye, false, g_view.pointer);
    GrTransScreenDirection(direction, g_view.pointer);
    f32 distance = 25'000;
    u32 prop = 0;
    if (!MapIntersectProps(eye, direction, distance, prop))
        LogPrintf(LOG_DEBUG, "No prop intersection found");
    else if (const u32 file = FileNameToId(MapGetPropEntry(prop)))
        LogPrintf(LOG_DEBUG, "Intersection with prop file 0x%x found", file);
    else
        LogPrintfW(LOG_DEBUG, u"Intersection with prop file \"%s\" found", MapGetPropEntry(prop));
}

// Toggles concise skill descriptions while the key is held. During this time, the key is registered without Control and
// Shift, because they may be released first.
void ToggleSkillTexts(bool on) {
    // Key repeat can report the same key down again. Only a change of state may pass, because the
    // preference below is flipped, not set: a second flip while the key is held would undo the
    // first.
    if (std::exchange(g_view.flipsSkillTexts, on) == on)
        return;
    LogPrintf(LOG_DEBUG, "%s quick-toggle of concise skill descriptions.", on ? "Engaging" : "Disengaging");
    PrSetFlag(PrFlagConciseSkillText, !PrGetFlag(PrFlagConciseSkillText));
    // Exactly one of the two registrations exists at a time, so the old one is removed with the
    // same modifiers with which it was made.
    FrameUnregisterHotkey(g_view.frame, SKILL_TEXT_KEY, on ? DEV_HOTKEY : HELD_HOTKEY);
    FrameRegisterHotkey(g_view.frame, SKILL_TEXT_KEY, on ? HELD_HOTKEY : DEV_HOTKEY);
}

void ToggleFreeCamera() {
    GmCamSetRequest(GM_CAM_FREE, !GmCamGetRequest(GM_CAM_FREE));
    GmViewRegisterKeys();
}

void ToggleOverdrawDisplay() {
    constexpr u32 normal = 0, overdraw = 2;
    // Any mode other than normal goes back to normal, not just overdraw.
    GrDevSetDebugMode(nullptr, GrDevGetDebugMode(nullptr) == normal ? overdraw : normal);
}

void ToggleVisibilityDisplay() {
    MapSetDetailSetting(MAP_DETAIL_VISIBILITY_DISPLAY, !MapGetDetailSetting(MAP_DETAIL_VISIBILITY_DISPLAY));
    MapApplyTerrainPrefs();
}

// A key must occur only once: the lookup takes the first match, so the function of a second entry
// would never run. The functions get no arguments and work on g_view or on state of their own.
constexpr struct DevKey {
    u32 key;
    void (*press)();
} KEYS[] = {
    {EvtKeyPageDown, [] { GoToSpawnPoint(-1); }},
    {EvtKeyPageUp, [] { GoToSpawnPoint(1); }},
    {FunctionKey(2), MapTogglePathDisplay},
    {FunctionKey(3), ToggleFullDetail},
    {FunctionKey(5), [] { OpenDialog(GM_CHILD_DEV_SOUND, DlgDevSoundProc, nullptr); }},
    {FunctionKey(6), [] { OpenDialog(GM_CHILD_DEV_TEXT, DlgDevTextProc, u"DevText"); }},
    {FunctionKey(7), ShowNextScreenEffect},
    {FunctionKey(8), MapCyclePropDisplayMode},
    {FunctionKey(9), ToggleOverdrawDisplay},
    {FunctionKey(10), [] { CommCliSendChat(u"/.write", 0); }},
    {FunctionKey(11), LogPropAtPointer},
    {'A', AgentViewSaveLog},
    {SKILL_TEXT_KEY, [] { ToggleSkillTexts(true); }},
    {'E', [] {}},                                 // does nothing, but no other frame gets the key
    {'F', ToggleFreeCamera},
    {'K', MapToggleTerrainDisplay},
    {'L', [] { g_view.logsSkills = !g_view.logsSkills; }},
    {'O', MapToggleOccluderDisplay},
    {'P', [] { MapSetPathDebugDisplay(0x60FF0000); }},
    {'R', [] {}},
    {'T', GoToPointer},
    {'V', ToggleVisibilityDisplay},
    {'Z', [] { CommCliSendChat(u"/.hotkey 1 4", 0); }},
};

// The range check comes before ConstSkillGet, so a skill number from a message can't index past
// the skills. The text is the agent's name, the verb and the skill's name joined without
// separators, which is why the verbs begin and end with a space.
void LogSkill(u32 agent, const char16_t* verb, u32 skill) {
    constexpr u32 channel = 5, unknownName = 3;
    if (!g_view.logsSkills || skill >= SKILL_COUNT)
        return;
    const char16_t* name = CharCliGetAgentName(agent);
    CommCliPostText(channel, TextAppendId(TextConcat(name ? name : TextEncodeId(unknownName), TextEncodePlain(verb)),
                                          ConstSkillGet(skill).name));
}
void LogSkill(const AgentValueMsg& use, const char16_t* verb) { LogSkill(use.agent, verb, use.value); }

void ToggleExamining() {
    if (!MsCliHasMapFlag8())
        return;
    // Only sets the mode. The current target isn't examined now; the handler of
    // UI_MSG_SELECTION_CHANGED does that when the target next changes.
    g_view.examines = !g_view.examines;
    CommCliPostText(CHAT_NOTICE,
                    TextEncodePlain(g_view.examines ? u"Examine mode enabled." : u"Examine mode disabled."));
}

void OnInstanceFlags() {
    if (!MsCliHasMapFlag8()) {
        g_view.examines = g_view.logsSkills = false;
        // Gives the player's preference back if the key is held at this moment, and does nothing
        // otherwise. This comes before the keys are registered again, so that they are registered
        // for the final state.
        ToggleSkillTexts(false);
        GmCamSetRequest(GM_CAM_FREE, false);
    }
    GmViewRegisterKeys();
}

void ReportAnimation(const AnimationReport& report) {
    // The first report creates the monitor, and later ones reuse it. The message that ends the
    // reports doesn't create one.
    if (!GmViewChildFrame(GM_CHILD_ANIM_MONITOR)) {
        const HFrame monitor = GmViewCreateChild(GM_CHILD_ANIM_MONITOR, FRAME_STYLE_WINDOW, GmAnimProc);
        FrameSetRect(monitor, {8, g_view.size.height / 2}, {520, 260});
    }
    GmViewSendToChild(GM_CHILD_ANIM_MONITOR, GM_ANIM_REPORT, &report);
}

constexpr GmViewHandler HANDLERS[] = {
    {UI_MSG_INSTANCE_FLAGS, [] { OnInstanceFlags(); }},
    {UI_MSG_EXAMINE, [] { GmViewExamine(); }},
    {UI_MSG_EXAMINE_TOGGLE, [] { ToggleExamining(); }},
    {UI_MSG_ANIMATION_REPORT, [](const AnimationReport& report) { ReportAnimation(report); }},
    {UI_MSG_ANIMATION_REPORTS_END,
     [](u32 agent) { GmViewSendToChild(GM_CHILD_ANIM_MONITOR, GM_ANIM_END, agent); }},
    {UI_MSG_SKILL_HIT, [](const AgentValueMsg& use) { LogSkill(use, u" executed "); }},
    {UI_MSG_AGENT_SKILL_USED, [](const AgentValueMsg& use) { LogSkill(use, u" used "); }},
    {UI_MSG_SKILL_CANCELLED, [](const AgentValueMsg& use) { LogSkill(use, u" was interrupted while using "); }},
    {UI_MSG_SKILL_STARTED,
     [](const SkillStartedMsg& use) { LogSkill(use.agent, u" is warming up ", use.skill); }},
};

}  // namespace

const std::span<const GmViewHandler> GmViewDevHandlers = HANDLERS;

void GmViewRegisterDevKeys() {
    for (const DevKey& key : KEYS) {
        // The keys may be registered again while the skill text key is held. It must then keep the
        // registration without Control and Shift, which is the one that ToggleSkillTexts removes
        // on release.
        const bool isHeld = key.key == SKILL_TEXT_KEY && g_view.flipsSkillTexts;
        FrameRegisterHotkey(g_view.frame, key.key, isHeld ? HELD_HOTKEY : DEV_HOTKEY);
    }
}

// Returns true if the key was used up, even by an entry that does nothing. The modifiers must
// match exactly: with Alt held as well, the key is refused.
bool GmViewOnDevKeyDown(const FrameKeyMsg& pressed) {
    const DevKey* key = std::ranges::find(KEYS, pressed.code, &DevKey::key);
    if (!MsCliHasMapFlag8() || pressed.modifiers != (EvtModControl | EvtModShift) || key == std::end(KEYS))
        return false;
    key->press();
    return true;
}

// Checks neither the modifiers nor the map flag, so that releasing the key restores the preference
// in any case.
void GmViewOnDevKeyUp(u32 code) {
    if (code == SKILL_TEXT_KEY)
        ToggleSkillTexts(false);
}

void GmViewExamine() {
    // The flag is tested here because UI_MSG_EXAMINE and the selection handler call this without
    // testing it. For target 1234, the command is "/.examine 1234"; without a target, nothing is
    // sent.
    if (const u32 target = AgentViewGetEffectiveTarget(); target && MsCliHasMapFlag8())
        CommCliSendChat(StrFromUtf8(("/.examine " + std::to_string(target)).c_str()).c_str(), 0);
}
