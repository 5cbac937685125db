/*
 * Creates the permanent windows of the game view and puts them where the player wants them.
 * GmViewCreateHud adds the parts for a player or an observer, then the common ones and the menu
 * icons, applies the view's form and finally calls GmViewPlaceHud. That function walks the table
 * of rows for the current role, which links a child id to its placement in the preferences. A part
 * that the player is to arrange therefore needs both a call that creates it and a row in the
 * table.
 */
#include "Base/Platform/Param.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliPlayer.h"
#include "Item/ItCli.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/Controls/UiCtlDistrict.h"
#include "Ui/Controls/UiFrameQueue.h"
#include "Ui/Game/Agent/GmAgentStatus.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/DnStat.h"
#include "Ui/Game/GmAgentSelection.h"
#include "Ui/Game/GmStartMenuIcon.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Mission/GmMission.h"
#include "Ui/Game/Notice/GmBundle.h"
#include "Ui/Game/Notice/GmMessageBlurb.h"
#include "Ui/Game/Notice/GmPerf.h"
#include "Ui/Game/Observe/Observe.h"
#include "Ui/Game/Skill/GmEffect.h"
#include "Ui/Game/Skill/GmSkBar.h"
#include "Ui/Game/Skill/GmSkMonitor.h"
#include "Ui/Game/Skill/GmWeaponBar.h"
#include "Ui/UiCtl.h"
#include "Ui/UiSkin.h"

// The permanent windows.

namespace {

// A row may name a child that isn't created on every map, such as the weapon bar or the district.
// The placement numbers index stored preferences, so changing one would attach a window to another
// window's settings.
constexpr GmHudRow PLAYER_ROWS[] = {
    {GM_CHILD_BUNDLE, true, 3},         {GM_CHILD_CHAT, false, 4},           {GM_CHILD_COMPASS, false, 6},
    {GM_CHILD_DAMAGE, false, 7},        {GM_CHILD_EFFECTS, false, 11},       {GM_CHILD_DISTRICT, false, 9},
    {GM_CHILD_CONNECTION, false, 10},   {GM_CHILD_LEVEL, false, 28},         {GM_CHILD_MISSION_PROGRESS, false, 13},
    {GM_CHILD_MISSION_STATUS, true, 14}, {GM_CHILD_DIALOGUE_1, false, 0},    {GM_CHILD_DIALOGUE_2, false, 1},
    {GM_CHILD_BLURB, false, 2},         {GM_CHILD_HINTS, false, 12},         {GM_CHILD_NOTICES, false, 16},
    {GM_CHILD_SKILL_BAR, false, 19},    {GM_CHILD_SKILL_MONITOR, false, 20}, {GM_CHILD_UPKEEP, false, 22},
    {GM_CHILD_WARMUP, false, 23},       {GM_CHILD_ENERGY, false, 27},        {GM_CHILD_HEALTH, false, 29},
    {GM_CHILD_START_MENU, true, 25},    {GM_CHILD_TARGET, false, 30},        {GM_CHILD_TRADE_BUTTON, false, 32},
    {GM_CHILD_WEAPON_BAR, false, 33},
};
// Observers have placements of their own for the windows that players also have: the chat is 5
// here and 4 for players. Moving it in one role leaves the other alone.
constexpr GmHudRow OBSERVER_ROWS[] = {
    {GM_CHILD_CHAT, false, 5},          {GM_CHILD_DAMAGE, false, 8},            {GM_CHILD_MISSION_STATUS, true, 15},
    {GM_CHILD_OBSERVE_AUTO, false, 17}, {GM_CHILD_OBSERVED_PARTIES, false, 18}, {GM_CHILD_SKILL_MONITOR, false, 21},
    {GM_CHILD_WARMUP, false, 24},       {GM_CHILD_START_MENU, true, 26},        {GM_CHILD_TARGET, false, 31},
};

// Callers name only the members that differ from the defaults. Designated initializers must follow
// the order of declaration, so reordering the members breaks those calls.
struct HudOptions {
    u32 style = 0;
    s32 priority = 0;
    FrameArg param = {};
};

// Adds a permanent window. `title` is the text id of the name that the options display.
HFrame AddPart(u32 child, const char16_t* name, u32 title, FrameProc procedure, const HudOptions& options = {}) {
    const HFrame frame = GmViewCreateChild(child, options.style, procedure, options.param, name);
    FrameSetTitle(frame, TextEncodeId(title));
    FrameSetPriority(frame, options.priority);
    return frame;
}

// The priorities of the queues: dialogue is displayed before hints.
enum QueuePriority : u32 { QUEUE_NOTICES = 0, QUEUE_HINTS = 2, QUEUE_DIALOGUE = 3 };

void AddEffects() {
    // The agent isn't a create parameter of this procedure; it is set by a message once the frame
    // exists.
    const HFrame effects =
        AddPart(GM_CHILD_EFFECTS, u"Effects", 737, GmEffectProc, {.style = EFFECTS_FIXED_SIZE, .priority = -2});
    FrameSendMessage(effects, EFFECTS_SET_AGENT, CharCliGetOwnAgentId());
}

void AddSkillBar() {
    const bool isOutpost = MsCliGetInstanceType() == MS_OUTPOST;
    // Only in an outpost does the bar get the style that opens the deck.
    const u32 style = SK_BAR_USABLE | SK_BAR_BACKGROUND | (isOutpost ? u32(SK_BAR_OPENS_DECK) : 0);
    const HFrame skillBar = AddPart(GM_CHILD_SKILL_BAR, u"SkillBar", 745, GmSkBarProc, {.style = style});
    FrameSendMessage(skillBar, SK_BAR_SET_AGENT, CharCliGetOwnAgentId());
}

void AddUpkeep() {
    // The same procedure as for the effects, and EFFECTS_UPKEEP is what tells the two windows
    // apart.
    const HFrame upkeep =
        AddPart(GM_CHILD_UPKEEP, u"SkillUpkeep", 748, GmEffectProc, {.style = EFFECTS_FIXED_SIZE | EFFECTS_UPKEEP});
    FrameSendMessage(upkeep, EFFECTS_SET_AGENT, CharCliGetOwnAgentId());
}

// Adds the energy and the health of the player's character.
void AddOwnBars() {
    // Both bars share this style and add the flag of the value they show. Unlike the skill bar,
    // they get their agent as the create parameter.
    constexpr u32 style = GM_STATUS_LARGE | GM_STATUS_NUMBERS;
    const u32 ownAgent = CharCliGetOwnAgentId();
    AddPart(GM_CHILD_ENERGY, u"StatEnergy", 738, GmAgentStatusProc,
            {.style = style | GM_STATUS_ENERGY, .priority = 1, .param = ownAgent});
    AddPart(GM_CHILD_HEALTH, u"StatHealth", 740, GmAgentStatusProc,
            {.style = style | GM_STATUS_HEALTH, .priority = 1, .param = ownAgent});
}

void AddDistrict() {
    const UiLocation location = UiDistrictGetCurrent();
    const HFrame district =
        AddPart(GM_CHILD_DISTRICT, u"District", 736, UiCtlDistrictProc, {.style = UI_DISTRICT_TRAVELS});
    // The message carries the address of a local variable, so the receiver must not keep the
    // pointer.
    FrameSendMessage(district, UI_DISTRICT_SET_LOCATION, &location);
}

// Adds the permanent windows that observers don't have. The numbers are the text ids of their names in the options.
void AddPlayerParts() {
    constexpr u32 tradeText = 1094;
    const bool isOutpost = MsCliGetInstanceType() == MS_OUTPOST;
    // Both dialogue queues have the same priority, so neither goes before the other on that
    // account.
    AddPart(GM_CHILD_DIALOGUE_1, u"NpcDialogue1", 731, UiFrameQueueProc, {.param = QUEUE_DIALOGUE});
    AddPart(GM_CHILD_DIALOGUE_2, u"NpcDialogue2", 732, UiFrameQueueProc, {.param = QUEUE_DIALOGUE});
    AddPart(GM_CHILD_BUNDLE, u"Bundle", 734, GmBundleProc, {.priority = 2});
    AddPart(GM_CHILD_COMPASS, u"Compass", 735, CompassProc, {.priority = -1});
    AddEffects();
    AddPart(GM_CHILD_HINTS, u"Hint", 741, UiFrameQueueProc, {.param = QUEUE_HINTS});
    AddPart(GM_CHILD_LEVEL, u"LevelProgress", 739, GmLevelProgressProc);
    AddPart(GM_CHILD_MISSION_PROGRESS, u"MissionProgress", 742, GmMissionProgressProc);
    AddSkillBar();
    AddPart(GM_CHILD_WARMUP, u"SkillWarmup", 747, GmSkWarmupProc, {.priority = 1});
    AddUpkeep();
    AddOwnBars();
    AddPart(GM_CHILD_TRADE_BUTTON, u"BtnTrade", 39368, UiCtlBtnProc,
            {.style = CTL_BTN_BACKGROUND, .param = TextEncodeId(tradeText)});
    // Must follow the creation of the button, whose first state it sets. Later updates come with
    // each change of selection.
    GmViewUpdateTradeButton();
    // Left out in just one case: a story map outside an outpost. An outpost has the bar even on a
    // story map.
    if (isOutpost || !GmViewIsStoryMap())
        AddPart(GM_CHILD_WEAPON_BAR, u"WeaponBar", 752, GmWeaponBarProc);
}

// Adds the permanent windows that both players and observers have.
void AddCommonParts() {
    const bool isOutpost = MsCliGetInstanceType() == MS_OUTPOST;
    const UiContainerChild blurb = {.procedure = GmMessageBlurbProc};
    const HFrame blurbs = AddPart(GM_CHILD_BLURB, u"Blurb", 733, UiFrameQueueProc, {.param = QUEUE_NOTICES});
    // The queue gets its first entry here, so the blurb's procedure runs inside the queue and not
    // as a direct child of the view.
    FrameSendMessage(blurbs, UI_QUEUE_ADD, &blurb);
    AddPart(GM_CHILD_CHAT, u"Chat", 845, GmChatProc);
    AddPart(GM_CHILD_DAMAGE, u"DamageMonitor", 51742, GmDmgMonitorProc, {.priority = 1});
    // Stricter than the test for the weapon bar: here both conditions must hold, so an outpost on
    // a story map has no district window.
    if (isOutpost && !GmViewIsStoryMap())
        AddDistrict();
    AddPart(GM_CHILD_CONNECTION, u"DnStat", 57883, DnStatProc);
    // Outside outposts, the bag isn't even looked at. In an outpost, the window opens by itself
    // each time the HUD is created while the bag holds something.
    const bool hasUnclaimedItems = isOutpost && ItCliGetBagItemCount(BAG_AUXILIARY);
    if (hasUnclaimedItems)
        GmViewOpenWindow(GM_WINDOW_UNCLAIMED_ITEMS);
    const UiContainerChild status = {.procedure = GmMissionStatusProc};
    // The permanent child is the container, and the status is added to it. Placement and hiding
    // therefore act on the container.
    const HFrame container =
        AddPart(GM_CHILD_MISSION_STATUS, u"MissionStatus", 59866, UiPlacementContainerProc, {.priority = 4});
    FrameSendMessage(container, UI_CONTAINER_ADD, &status);
    AddPart(GM_CHILD_NOTICES, u"NotifyText", 51771, UiFrameQueueProc, {.param = QUEUE_NOTICES});
    // Not made with AddPart: it has no title for the options and no row in the tables, so
    // GmViewPlaceHud leaves it alone.
    if (ParamGetFlag(ParamPerf))
        FrameSetPriority(GmViewCreateChild(GM_CHILD_PERFORMANCE, 0, GmPerfProc, {}, u"Perf"), 8);
    AddPart(GM_CHILD_SKILL_MONITOR, u"SkillMonitor", 746, GmSkMonitorProc, {.priority = 1});
    AddPart(GM_CHILD_START_MENU, u"StartMenuBar", 749, GmStartMenuButtonProc,
            {.style = FRAME_STYLE_WINDOW, .priority = 7});
    AddPart(GM_CHILD_TARGET, u"Target", 750, GmAgentSelectionProc);
}

}  // namespace

std::span<const GmHudRow> GmViewGetHudRows() {
    // One branch is converted explicitly because the tables are arrays of different lengths, and
    // the conditional operator needs a common type.
    return MsCliIsObserving() ? std::span<const GmHudRow>(OBSERVER_ROWS) : PLAYER_ROWS;
}

void GmViewCreateHud() {
    // The same test as in GmViewGetHudRows, so the parts created here fit the rows that
    // GmViewPlaceHud goes through afterwards.
    if (MsCliIsObserving()) {
        AddPart(GM_CHILD_OBSERVE_AUTO, u"ObserveAuto", 743, ObAutoPanelProc);
        AddPart(GM_CHILD_OBSERVED_PARTIES, u"ObservedPartiesHud", 744, PtObservedPartiesHudProc, {.priority = -3});
    } else {
        AddPlayerParts();
    }
    AddCommonParts();
    GmViewCreateMenuIcons();
    // The form comes after all the parts have been created, and the placement after the form, so
    // that the player's own arrangement has the last word.
    FrameApplyForm(g_view.frame, u"GmView");
    GmViewPlaceHud();
}

// Places the permanent windows, or only one of them, where the player wants them, and hides those that are turned off.
void GmViewPlaceHud(std::optional<u32> onlyPlacement) {
    for (const GmHudRow& row : GmViewGetHudRows()) {
        // Without an argument, every row is handled. With 4, a player's chat is placed and nothing
        // else; an observer has no row with that number, so nothing happens.
        if (onlyPlacement && row.placement != onlyPlacement)
            continue;
        // The child may not exist on this map, and then there is nothing to place.
        if (HFrame part = GmViewChildFrame(row.child))
            GmViewApplyPlacement(part, row.placement, UI_DIALOG_SIZE_X | UI_DIALOG_SIZE_Y);
        // For a locked row the result is false whatever the preferences say, so an old setting
        // can't hide the start menu. Other rows are hidden when their preference is off.
        GmViewSetHidden(row.child, GM_HIDE_PLAYER, !row.isLocked && !PrIsWindowVisible(row.placement));
    }
}

void GmViewCreateMenuIcons() {
    // Counts down from the last command to 0. The test comes before the decrement, so the unsigned
    // counter ends correctly: with 3 commands, the body sees 2, 1 and 0.
    for (u32 command = GM_MENU_COUNT; command--;) {
        // Commands must stay below 19, since command 19 would get the id of GM_CHILD_WORLD_MAP.
        const u32 child = GM_CHILD_MENU_ICON + command;
        // Icons that exist already are skipped, so this can be called again to add only those that
        // are missing. It doesn't remove any.
        if (GmStartMenuIsAvailable(command) && GmStartMenuIconIsPlaced(command) && !GmViewChildFrame(child))
            GmStartMenuIconShow(command, g_view.frame, child);
    }
}
